// The convert layer: a whole picture from one pixel format to another of the same size. Colours are those of BT.601 in
// the limited range.
//
// Handles hold no buffers, and any threads may convert at once. Refusals are printed on the standard output.
#pragma once

#include <array>
#include <cstdint>

#include "algutils/include/scaler/formats.h"

struct CONVERT_config {
  int32_t width, height;           // a negative height turns nv21 over on its way to yuyv422
  int32_t src_format, dst_format;  // ConvertFormat
};

// Of the sizes only the source's first width and height are read.
struct CONVERT_picture {
  uint8_t *plane[4];
  uint32_t width[4];
  uint32_t height[4];
  uint32_t stride[4];  // pixels of a packed format, else bytes
};
static_assert(sizeof(CONVERT_picture) == 80);

struct CONVERT_handle;

namespace yra::scaler {

// Two pictures that were tested, with steps in bytes.
struct Conversion;

struct ConvertPair {
  const char *name = nullptr;  // of the converter
  void (*convert)(const Conversion &conversion) = nullptr;
};

constexpr int32_t kConvertFormatCount = CONVERT_FMT_RGBA + 1;

}  // namespace yra::scaler

extern "C" {

// By source * 11 + destination; 90 cells have a converter.
extern const std::array<yra::scaler::ConvertPair, 121> ConvertPairTable;

// 0; -3 for formats without a converter, and then too the handle is the caller's to close; -4 without memory.
int CONVERT_open(CONVERT_handle **handle, const CONVERT_config *config);
// 0, or -1 with the destination untouched: for another size than was configured, a side of 0 or above 32767, an odd
// side along which chroma is shared, a missing plane, a stride below the row, and a destination that is a plane of the
// source.
int CONVERT_process(CONVERT_handle *handle, const CONVERT_picture *src, CONVERT_picture *dst);
// Always 0; null is ignored.
int CONVERT_close(CONVERT_handle *handle);

}  // extern "C"
