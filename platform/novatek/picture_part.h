// The part of a picture on which an image operation works, and what the operations have in common.
#pragma once

#include <cstdint>

#include "platform/novatek/image_ops.h"
#include "platform/novatek/print.h"

namespace nvt {

struct PicturePart {
  uint32_t left = 0, top = 0;
  uint32_t width, height;
  // Of its first sample, in the luma or only plane and in an interleaved chroma plane. 0: the picture has none.
  uint64_t phys[2];
  uint64_t virt[2];
  uint32_t stride[2];

  explicit PicturePart(const zqyra_pic_tag &picture, const int16_t *region = nullptr);
};

inline bool haveSameSize(const PicturePart &a, const PicturePart &b) {
  return a.width == b.width && a.height == b.height;
}

inline const int16_t *regionAt(const nvt_roi_t *regions, uint32_t index) {
  return regions ? regions[index] : nullptr;
}

// Whether the regions lie in their pictures; reported in the name of the function. Null does. Even ones begin at even
// places and have two rows and columns at least.
bool checkRegions(const char *function, const zqyra_pic_tag &src, const int16_t *srcRegion, const zqyra_pic_tag &dst,
                  const int16_t *dstRegion, bool even);

// Whether an array of pairs was handed over.
bool checkArrays(const char *function, const void *src, const void *dst, int64_t num);

// An engine leaves the work to the CPU.
template <class... Args>
int refuse(const char *function, int line, const char *format, Args... args) {
  if (Environment::get_npu_print_level() >= 4) print(Line::Info, function, line, format, args...);
  return -1;
}

}  // namespace nvt

#define NVT_REFUSE_IN(function, ...) ::nvt::refuse(function, __LINE__, __VA_ARGS__)
#define NVT_REFUSE(...) NVT_REFUSE_IN(__func__, __VA_ARGS__)
