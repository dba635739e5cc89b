/*
 * Builds the list of a network's inputs or outputs and gives each one a buffer. For each
 * parameter, add asks the vendor for the record, computes the byte size, allocates and writes the
 * new addresses into the record, which later goes back to the vendor at each run. The buffers end
 * either through release, which frees them, or through detach, which gives up ownership.
 */
#include "platform/novatek/npu_blobs.h"

#include <algorithm>
#include <utility>

#include "platform/novatek/print.h"

namespace nvt {

namespace {

constexpr uint32_t kSizeStep = 64;
// Leaves room for rounding up to kSizeStep, so that the sum in add cannot overflow 32 bits.
constexpr uint32_t kLargestSize = UINT32_MAX - kSizeStep;

struct SideTexts {
  const char *create;
  const char *destroy;
  const char *buffer;
};
// Indexed by Side, so the input texts must come first.
constexpr SideTexts kTexts[] = {{"create_inputs", "destroy_inputs", "input_blobbuf_"},
                                {"create_outputs", "destroy_outputs", "output_blobbuf_"}};

// Bytes of the buffer; 0 for a format or a size that none can have.
uint32_t exactSize(Side side, const nvt_ai_buf_s &blob) {
  const bool isFloat = NpuBlobs::isFloatBuffer(side, blob.format);
  const bool isInputPicture = side == Side::Input && !isFloat;
  if (!isFloat && blob.format != NVT_PIXEL_Y8 && blob.format != NVT_PIXEL_NV12) return 0;

  uint64_t size = 1;
  for (const uint32_t factor :
       {blob.batch, blob.width, blob.height, isInputPicture ? 1u : blob.channels, isFloat ? 4u : 1u}) {
    // Both operands are below 2^32, so the 64-bit product cannot wrap before the check. A factor
    // of 0 makes the result 0, which add refuses.
    size *= factor;
    if (size > kLargestSize) return 0;
  }
  // NV12 adds a half-size chroma plane: 1920 x 1080 gives 2073600 x 3 / 2 = 3110400 bytes.
  if (isInputPicture && blob.format == NVT_PIXEL_NV12) size = size * 3 / 2;
  return size <= kLargestSize ? static_cast<uint32_t>(size) : 0;
}

}  // namespace

std::string userName(const std::string &vendorName) {
  if (vendorName.find("_Y") == std::string::npos) return vendorName;
  // "in_data_Y" becomes "in_data" and then "data". "data_Y" leaves a stem without "_" and is
  // returned whole.
  const std::string stem = vendorName.substr(0, vendorName.size() - 2);
  const size_t prefix = stem.find('_');
  return prefix == std::string::npos ? vendorName : stem.substr(prefix + 1);
}

bool NpuBlobs::isFloatBuffer(Side side, uint32_t format) {
  if (side == Side::Input && format == NVT_PIXEL_Y8) return false;
  const uint32_t bits = nvtBitWidth(format);
  return bits == 8 || bits == 16 || bits == 32;
}

int NpuBlobs::add(uint32_t net, uint32_t parameter) {
  const SideTexts &texts = kTexts[static_cast<int>(side_)];
  NpuBlob blob{side_, static_cast<uint32_t>(blobs_.size()), {}, {}, {}};
  nvt_ai_buf_s &record = blob.record;
  int status = NVT_CALL(vendor_ai3_net_get, net, parameter, &record);
  if (status != 0) {
    NVT_ERROR_IN(texts.create, "vendor_ai3_net_get %s fail s32Ret=%d\n\n", texts.buffer, status);
    return status;
  }
  record.exactSize = exactSize(side_, record);
  if (record.exactSize == 0) {
    NVT_ERROR_IN(texts.create, "Not support fmt = %x failed\n\n", record.format);
    return -1;
  }
  // Rounds up to a multiple of 64: 300 bytes become 320. The exact size is kept beside it, since
  // batches are cut from that one.
  record.size = (record.exactSize + kSizeStep - 1) / kSizeStep * kSizeStep;
  // From here on isPicture is false for such a blob, even for an output that the vendor reported
  // as Y8.
  if (isFloatBuffer(side_, record.format)) record.format = NVT_PIXEL_FLOAT32;

  const char *const vendorName = record.name ? record.name : "";
  blob.name = userName(vendorName);
  status = blob.own.allocate(record.size, blob.name.c_str());
  if (status != 0) {
    NVT_ERROR_IN(texts.create, "IT_SDK_memAlloc (%s:%d) failed! Ret:%d\n\n",
                 side_ == Side::Input ? blob.name.c_str() : vendorName, record.size, status);
    return -1;
  }
  record.signature = NVT_AI_BUF_SIGNATURE;
  record.phys = blob.own.memory().phys;
  record.virt = blob.own.memory().virt;
  memorySize_ += record.size;
  blobs_.push_back(std::move(blob));
  return 0;
}

int NpuBlobs::release() {
  const SideTexts &texts = kTexts[static_cast<int>(side_)];
  for (NpuBlob &blob : blobs_) {
    if (blob.own.release() == 0) continue;
    NVT_ERROR_IN(texts.destroy, "IT_SDK_memFree %s failed, please check!\n\n", texts.buffer);
    return -1;
  }
  // Reached only when each buffer has been given back. After a failure the list and the total stay
  // as they were.
  blobs_.clear();
  memorySize_ = 0;
  return 0;
}

void NpuBlobs::detach() {
  for (NpuBlob &blob : blobs_) blob.own.detach();
}

const NpuBlob *NpuBlobs::find(const std::string &name) const {
  const auto blob = std::find_if(blobs_.begin(), blobs_.end(), [&](const NpuBlob &b) { return b.name == name; });
  // Points into the vector, so a later add or release can make it invalid. Of equal names the
  // first one wins.
  return blob == blobs_.end() ? nullptr : &*blob;
}

}  // namespace nvt
