// The two numberings of pixel formats in the scaler library: ScalerPixFmt for the scaler and its picture interface,
// ConvertFormat for the convert layer.
#pragma once

#include <array>
#include <cstdint>

enum ScalerPixFmt : int32_t {
  SCALER_FMT_YUV420P = 0,
  SCALER_FMT_YUYV422 = 1,
  SCALER_FMT_RGB24 = 2,
  SCALER_FMT_BGR24 = 3,
  SCALER_FMT_YUV422P = 4,
  SCALER_FMT_YUV444P = 5,
  SCALER_FMT_YUV410P = 6,
  SCALER_FMT_YUV411P = 7,
  SCALER_FMT_GRAY8 = 8,
  SCALER_FMT_MONO_WHITE = 9,
  SCALER_FMT_MONO_BLACK = 10,
  SCALER_FMT_PALETTE = 11,
  SCALER_FMT_YUV420P_FULL = 12,
  SCALER_FMT_YUV422P_FULL = 13,
  SCALER_FMT_YUV444P_FULL = 14,
  SCALER_FMT_RESERVED15 = 15,
  SCALER_FMT_RESERVED16 = 16,
  SCALER_FMT_UYVY422 = 17,
  SCALER_FMT_PACKED411 = 18,
  SCALER_FMT_BGR8 = 19,
  SCALER_FMT_BGR4 = 20,
  SCALER_FMT_BGR4_BYTE = 21,
  SCALER_FMT_RGB8 = 22,
  SCALER_FMT_RGB4 = 23,
  SCALER_FMT_RGB4_BYTE = 24,
  SCALER_FMT_NV12 = 25,
  SCALER_FMT_NV21 = 26,
  SCALER_FMT_ARGB = 27,
  SCALER_FMT_RGBA = 28,
  SCALER_FMT_ABGR = 29,
  SCALER_FMT_BGRA = 30,
  SCALER_FMT_RGB32 = 31,  // a word with red in bits 16 to 23
  SCALER_FMT_RESERVED32 = 32,
  SCALER_FMT_BGR32 = 33,
  SCALER_FMT_RESERVED34 = 34,
  SCALER_FMT_RGB565 = 37,  // the scaler has red in the low bits of these two, the convert layer in the high ones
  SCALER_FMT_RGB555 = 38,
  SCALER_FMT_BGR565 = 41,
  SCALER_FMT_BGR555 = 42,
  SCALER_FMT_GRAY16BE = 49,
  SCALER_FMT_GRAY16LE = 50,
  SCALER_FMT_YUV440P = 51,
  SCALER_FMT_YUV440P_FULL = 52,
  SCALER_FMT_YUVA420P = 53,
  SCALER_FMT_NONE = 91,
};

enum ConvertFormat : int32_t {
  CONVERT_FMT_NONE = -2,
  CONVERT_FMT_ARGB = 0,
  CONVERT_FMT_BGRA = 1,
  CONVERT_FMT_RGB = 2,
  CONVERT_FMT_YUV420P = 3,
  CONVERT_FMT_YUYV422 = 4,
  CONVERT_FMT_RGB565 = 5,
  CONVERT_FMT_NV12 = 6,
  CONVERT_FMT_RGB555 = 7,
  CONVERT_FMT_BGR = 8,
  CONVERT_FMT_NV21 = 9,
  CONVERT_FMT_RGBA = 10,
  CONVERT_FMT_ABGR = 11,  // has a name, and no pair
};

namespace yra::scaler {

constexpr int32_t kMaxSide = 32767;  // the positions of filters have 16 bits

enum FormatTraits : uint32_t {
  kSource = 1,  // the scaler reads it
  kTarget = 2,  // and writes it
  kBoth = kSource | kTarget,
  kPlanarYuv = 4,  // semi-planar too
  kPackedYuv = 8,
  kGray = 16,
  kRgb = 32,
  kRedHigh = 64,   // as a little-endian word it has red in the high bits
  kIndexed = 128,  // as a source, plane 1 is a palette of 256 words
};

// Sizes of subsampled planes are rounded up.
constexpr int32_t shrink(int32_t size, int shift) {
  return -(-size >> shift);
}

struct FormatDesc {
  const char *name = nullptr;
  int32_t planes = 0;              // a palette is not counted
  int32_t pixelBits = 0;           // of the first plane, in memory
  int32_t hShift = 0, vShift = 0;  // of chroma
  uint32_t traits = 0;
  int32_t depth = 0;  // the bits of colour by which RGB formats are repacked and dithered

  constexpr bool is(uint32_t any) const { return (traits & any) != 0; }
  constexpr bool isSinglePlane() const { return is(kPackedYuv | kRgb | kIndexed); }
  constexpr bool isSemiPlanar() const { return planes == 2; }
  // What the strides of the picture interface and of the convert layer count, in bytes.
  constexpr int32_t strideUnit() const { return pixelBits > 8 ? pixelBits / 8 : 1; }
  constexpr int32_t rowBytes(int plane, int32_t width) const {
    return plane == 0 ? shrink(width * pixelBits, 3) : shrink(width, hShift) * (isSemiPlanar() ? 2 : 1);
  }
};

// An empty row for a number without a format.
const FormatDesc &describe(int32_t format);

}  // namespace yra::scaler

extern "C" {

extern const std::array<yra::scaler::FormatDesc, 54> scaler_format_desc;

// "Unknown format" where there is no name.
const char *scaler_format_name(int32_t format);
const char *CONVERT_format_name(int32_t format);

// From a ScalerPixFmt to a ConvertFormat and back; CONVERT_FMT_NONE and SCALER_FMT_NONE where there is none.
int32_t scale_format_to_convert(int32_t format);
int32_t scale_format_from_convert(int32_t format);

}  // extern "C"
