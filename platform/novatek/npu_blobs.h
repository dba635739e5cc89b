// The inputs or the outputs of one network, each with its buffer in platform memory.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "platform/novatek/block.h"
#include "platform/novatek/novatek_api.h"

namespace nvt {

// A vendor's name made of a prefix, "_", a name and "_Y" yields the name; any other one stays.
std::string userName(const std::string &vendorName);

enum class Side { Input, Output };

struct NpuBlob {
  Side side;
  uint32_t index;
  nvt_ai_buf_s record;  // as the vendor tells of it, with the buffer that runs use
  std::string name;     // as users know it
  Block own;            // the buffer made for it; a caller's may stand in the record

  bool isPicture() const { return record.format == NVT_PIXEL_Y8 || record.format == NVT_PIXEL_NV12; }
};

class NpuBlobs {
 public:
  explicit NpuBlobs(Side side) : side_(side) {}

  // Whether buffers of a blob in this format hold 32-bit floats.
  static bool isFloatBuffer(Side side, uint32_t format);

  // Adds the blob that the vendor tells of under the parameter. 0, -1 or the vendor's failure.
  int add(uint32_t net, uint32_t parameter);
  // Gives the buffers back in order. One that fails ends it with -1.
  int release();
  // The buffers are never given back.
  void detach();

  // Null when no blob has the name.
  const NpuBlob *find(const std::string &name) const;
  NpuBlob *find(const std::string &name) { return const_cast<NpuBlob *>(std::as_const(*this).find(name)); }

  const std::vector<NpuBlob> &all() const { return blobs_; }
  uint32_t memorySize() const { return memorySize_; }

 private:
  const Side side_;
  std::vector<NpuBlob> blobs_;
  uint32_t memorySize_ = 0;
};

}  // namespace nvt
