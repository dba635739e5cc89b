// What the inference layer asks of a network and its blobs.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/novatek/npu_net.h"
#include "platform/novatek/print.h"

using nvt::checked;
using nvt::NpuBlob;
using nvt::NpuBlobs;
using nvt::Side;

namespace {

// Codes of the inference layer and of pictures.
enum : uint32_t { kFloat32 = 0, kUint8 = 4 };
enum : uint32_t { kGray = 3, kNv12 = 12, kNoColorSpace = 190 };

constexpr char kStateInput[] = "lstm_indicator";  // no user feeds it
constexpr char kNoIndex[] = "can't find index by name %s failed\n\n";
constexpr char kNoInput[] = "get input index by name %s failed\n\n";
constexpr char kNoOutput[] = "get output index by name %s failed\n\n";

template <class Blob>
Blob *reported(Blob *blob, const std::string &name, const char *function, const char *failure) {
  if (!blob) nvt::print(nvt::Line::Error, function, __LINE__, failure, name.c_str());
  return blob;
}

uint64_t addressOf(const NpuBlob *blob, int physical) {
  if (!blob) return 0;
  return physical ? blob->record.phys : blob->record.virt;
}

int setAddresses(NpuBlobs &blobs, const std::string &name, uint64_t virt, uint64_t phys, const char *function) {
  if (virt == 0 || phys == 0) {
    NVT_ERROR_IN(function, "input ptr(%p) or ptr_hw(%p)\n\n", reinterpret_cast<void *>(virt),
                 reinterpret_cast<void *>(phys));
    return -1;
  }
  NpuBlob *const blob = reported(blobs.find(name), name, function, kNoIndex);
  if (!blob) return -1;
  blob->record.virt = virt;
  blob->record.phys = phys;
  return 0;
}

}  // namespace

const NpuBlob *NovaNpuNetImpl::findBlob(const std::string &name, Side first, const char *function,
                                        const char *failure) const {
  const NpuBlob *const input = inputs_.find(name), *const output = outputs_.find(name);
  return reported(!output || (input && first == Side::Input) ? input : output, name, function, failure);
}

int NovaNpuNetImpl::get_meminfo(uint32_t *size, uint32_t type) const {
  if (!size) {
    NVT_ERROR("input param mem_size is null!!!!!\n\n");
    return -1;
  }
  *size = type ? inputs_.memorySize() + outputs_.memorySize() + cmmUsage_ : 0;
  return 0;
}

int NovaNpuNetImpl::get_caps(NpuCaps *caps) const {
  const uint32_t head[4] = {2, 1, 0, 32};
  std::copy(std::begin(head), std::end(head), caps->head);
  caps->tail0 = 32;
  caps->data_order = 0;
  caps->tail1[0] = 0;
  caps->tail1[1] = 12;
  return 0;
}

int NovaNpuNetImpl::get_input_name(std::vector<std::string> &names) const {
  names.clear();
  for (const NpuBlob &blob : inputs_.all()) {
    if (blob.name != kStateInput) names.push_back(blob.name);
  }
  return 0;
}

int NovaNpuNetImpl::get_output_name(std::vector<std::string> &names) const {
  names.clear();
  for (const NpuBlob &blob : outputs_.all()) names.push_back(blob.name);
  return 0;
}

uint64_t NovaNpuNetImpl::get_input_data(const std::string &name, int physical) const {
  return addressOf(reported(inputs_.find(name), name, __func__, kNoInput), physical);
}

uint64_t NovaNpuNetImpl::get_output_data(const std::string &name, int physical) const {
  return addressOf(reported(outputs_.find(name), name, __func__, kNoOutput), physical);
}

int NovaNpuNetImpl::set_input_data(const std::string &name, uint64_t virt, uint64_t phys) {
  return setAddresses(inputs_, name, virt, phys, __func__);
}

int NovaNpuNetImpl::set_output_data(const std::string &name, uint64_t virt, uint64_t phys) {
  return setAddresses(outputs_, name, virt, phys, __func__);
}

int NovaNpuNetImpl::get_blob_shape(const std::string &name, std::vector<uint32_t> &shape, Side first) const {
  const NpuBlob *const blob = findBlob(name, first, __func__, "can't find shape by name %s failed\n\n");
  if (!blob) return -1;
  const nvt_ai_buf_s &record = blob->record;
  const bool isInputPicture = blob->side == Side::Input && blob->isPicture();
  shape = {record.batch, isInputPicture ? 1 : record.channels, record.height, record.width};
  return 0;
}

int NovaNpuNetImpl::get_blob_stride(const std::string &name, std::vector<uint32_t> &stride, Side first) const {
  return get_blob_shape(name, stride, first);
}

int NovaNpuNetImpl::get_blob_layout(const std::string &name, uint32_t *layout, Side first) const {
  const NpuBlob *const blob = findBlob(name, first, __func__, kNoIndex);
  if (!blob) return -1;
  const nvt_ai_buf_s &record = blob->record;
  const std::string text(record.layout, strnlen(record.layout, sizeof record.layout));
  const bool isInput = blob->side == Side::Input;
  const bool isKnown = text.compare(0, 4, "whcn") == 0 || text.compare(0, 4, "nchw") == 0 ||
                       (isInput && (blob->isPicture() || record.format == NVT_PIXEL_FLOAT32));
  if (!isKnown) {
    NVT_ERROR("can't support %s blob lay_fmt=%s, fmt=%x, please_check!!\n\n", isInput ? "input" : "output",
              text.c_str(), record.format);
    return -1;
  }
  *layout = 0;
  return 0;
}

int NovaNpuNetImpl::get_blob_dtype(const std::string &name, uint32_t *dtype, Side first) const {
  const NpuBlob *const blob = findBlob(name, first, __func__, kNoIndex);
  if (!blob) return -1;
  const uint32_t format = blob->record.format, bits = nvtBitWidth(format);
  const bool isOutput = blob->side == Side::Output;
  if (format == NVT_PIXEL_FLOAT32 || (isOutput && (bits == 8 || bits == 16))) {
    *dtype = kFloat32;
    return 0;
  }
  if (!isOutput && blob->isPicture()) {
    *dtype = kUint8;
    return 0;
  }
  NVT_ERROR("Not support fmt = %x failed\n\n", format);
  return -1;
}

int NovaNpuNetImpl::get_blob_cs(const std::string &name, uint32_t *colorSpace) const {
  const NpuBlob *const blob = reported(inputs_.find(name), name, __func__, kNoInput);
  if (!blob) return -1;
  const uint32_t format = blob->record.format;
  *colorSpace = format == NVT_PIXEL_Y8 ? kGray : format == NVT_PIXEL_NV12 ? kNv12 : kNoColorSpace;
  if (*colorSpace == kNoColorSpace) {
    NVT_INFO("input fmt %x is not Y/NV12, maybe float input data_type!\n", format);
  }
  return 0;
}

int NovaNpuNetImpl::get_blob_qvalue(const std::string &name, int32_t *fractionBits) const {
  const NpuBlob *const blob = findBlob(name, Side::Output, __func__, "con't find blob name %s\n\n");
  if (!blob) return -1;
  const auto *const info = static_cast<const nvt_ai_buf_info_s *>(inputInfo_.virt());
  *fractionBits =
      blob->side == Side::Input ? nvtFractionBits(info[size_t(blob->index) * max_dynamic_batchsize_].format) : 0;
  return 0;
}

int NovaNpuNetImpl::fill_input_data() const {
  NVT_ERROR("[%s] unsupported now!\n\n", __func__);
  return -1;
}

int NovaNpuNetImpl::transform(const NovaNpuData &src, const NovaNpuData &dst, int direction) const {
  void *const from = reinterpret_cast<void *>(src.address), *const to = reinterpret_cast<void *>(dst.address);
  const uint32_t count = dst.size / sizeof(float);
  if (direction == 1) {
    const int status = checked(NVT_CALL(vendor_ai_cpu_util_float2fixed, from, to, dst.format, count, 0, 1.0f), __func__,
                               "vendor_ai_cpu_util_float2fixed input_blobbuf_ fail iRet=%d\n\n");
    if (status != 0) return status;
    return checked(NVT_CALL(hd_common_mem_flush_cache, to, dst.size), __func__,
                   "hd_common_mem_flush_cache fixed input_blobbuf_ fail iRet=%d\n\n");
  }
  int status = checked(NVT_CALL(hd_common_mem_flush_cache, from, src.size), __func__,
                       "hd_common_mem_flush_cache fixed input_blobbuf_ fail iRet=%d\n\n");
  if (status != 0) return status;
  status = checked(NVT_CALL(vendor_ai_cpu_util_fixed2float, from, src.format, to, count, src.zeroPoint, src.scale),
                   __func__, "vendor_ai_cpu_util_fixed2float output_blobbuf_ fail iRet=%d\n\n");
  if (status != 0) return status;
  return checked(NVT_CALL(hd_common_mem_flush_cache, to, dst.size), __func__,
                 "hd_common_mem_flush_cache float pOutInfo fail iRet=%d\n\n");
}

// --- The overview of a new network, at information level

namespace {

void printNumbers(const char *direction, const char *name, const char *what, const std::vector<uint32_t> &numbers) {
  printf("[%s][%s] %s[%zu]:", direction, name, what, numbers.size());
  for (const uint32_t number : numbers) printf("%d ", number);
  printf("\n");
}

}  // namespace

void NovaNpuNetImpl::printBlob(const NpuBlob &blob) const {
  const char *const name = blob.name.c_str();
  const bool isInput = blob.side == Side::Input;
  const char *const direction = isInput ? "in" : "out";
  uint32_t colorSpace = 0, dtype = 0;
  int32_t fractionBits = 0;
  std::vector<uint32_t> shape;
  if (isInput) {
    get_blob_cs(blob.name, &colorSpace);
    if (colorSpace == kNoColorSpace) {
      printf("[%s][%s] input mode: feature\n", direction, name);
    } else {
      printf("[%s][%s] input mode: JPG, cs:%d\n", direction, name, colorSpace);
    }
  }
  get_blob_dtype(blob.name, &dtype, blob.side);
  get_blob_shape(blob.name, shape, blob.side);
  get_blob_qvalue(blob.name, &fractionBits);
  printf("[%s][%s] layout: %s\n", direction, name, "NCHW");
  printNumbers(direction, name, "shape", shape);
  printNumbers(direction, name, "stride", shape);
  printf("[%s][%s] va:%p, pa:%p, dtype:%s", direction, name, reinterpret_cast<void *>(blob.record.virt),
         reinterpret_cast<void *>(blob.record.phys), dtype == kUint8 ? "U8" : "FP32");
  if (!isInput) printf(", qValue:%d", fractionBits);
  printf("\n");
}

void NovaNpuNetImpl::printOverview() const {
  constexpr char line[] = "-------------------------------------------\n";
  printf("\n%s-------------------%s-------------------\n%s", line, param_.model_name, line);
  for (const NpuBlob &blob : inputs_.all()) {
    if (blob.name != kStateInput) printBlob(blob);
  }
  for (const NpuBlob &blob : outputs_.all()) printBlob(blob);
  const uint32_t inputSize = inputs_.memorySize(), outputSize = outputs_.memorySize();
  printf("[mem statistics] host:0x%x, dev:0x%x\n", 0, inputSize + outputSize + cmmUsage_);
  printf("[%s] input memsize=%d, output memsize=%d, CmmUsage=%d\n", param_.model_name, inputSize, outputSize,
         cmmUsage_);
  printf("%s%s%s", line, line, line);
}
