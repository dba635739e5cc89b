/*
 * Opens, runs and closes a converter between two picture formats. Opening looks up the function
 * for the pair in ConvertPairTable and stores it in the handle with a copy of the configuration.
 * Processing checks both pictures against that copy, describes them as planes with byte steps and
 * calls the function; no pixel is written before all checks have passed. An open that fails after
 * the allocation still hands out a handle, but one without a function: processing refuses it, and
 * it has to be closed like any other.
 */
#include "algutils/include/scaler/convert.h"

#include <algorithm>
#include <cstdio>
#include <new>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/planes.h"

using namespace yra::scaler;

struct CONVERT_handle {
  void (*convert)(const Conversion &);  // null: the open was refused
  CONVERT_config config;
};

namespace {

int refuse(const char *message) {
  printf("%s", message);
  return -1;
}

bool suits(const FormatDesc &format, int32_t width, int32_t height) {
  // A side must be a multiple of its chroma block: with a shift of 1, a width of 641 is refused.
  const auto fits = [](int32_t side, int shift) { return side > 0 && side <= kMaxSide && side % (1 << shift) == 0; };
  return fits(width, format.hShift) && fits(height, format.vShift);
}

template <class Byte>
Planes<Byte> planesOf(const CONVERT_picture &picture, const FormatDesc &format) {
  Planes<Byte> planes;
  for (int p = 0; p < format.planes; ++p) {
    planes.data[p] = picture.plane[p];
    // Widened before the product, so a large stride cannot overflow 32 bits.
    planes.step[p] = ptrdiff_t{picture.stride[p]} * format.strideUnit();
  }
  return planes;
}

void turnOver(Planes<const uint8_t> &planes, const FormatDesc &format, int32_t height) {
  for (int p = 0; p < format.planes; ++p) {
    // Starts at the last row and steps backwards, so that converters read the picture from the
    // bottom up. For a height of 480 and a vShift of 1 these are luma row 479 and chroma row 239.
    // The address must be taken while the step still points down.
    planes.data[p] = planes.at(p, (p == 0 ? height : height >> format.vShift) - 1);
    planes.step[p] = -planes.step[p];
  }
}

}  // namespace

int CONVERT_open(CONVERT_handle **handle, const CONVERT_config *config) {
  if (!handle || !config) return -1;
  auto *const opened = new (std::nothrow) CONVERT_handle{nullptr, *config};
  if (!opened) {
    printf("[ERROR: Can not alloc memory for Convert Handle]\n");
    return -4;
  }
  *handle = opened;
  const char *const from = CONVERT_format_name(config->src_format), *const to = CONVERT_format_name(config->dst_format);
  if (config->src_format < 0 || config->src_format >= kConvertFormatCount) {
    printf("[Error: %s as the source format is not supported]\n", from);
    return -3;
  }
  if (config->dst_format < 0 || config->dst_format >= kConvertFormatCount) {
    printf("[Error: %s as the destation format is not supported]\n", to);
    return -3;
  }
  // The source format picks the row of the table, the destination the column.
  opened->convert = ConvertPairTable[config->src_format * kConvertFormatCount + config->dst_format].convert;
  if (!opened->convert) {
    printf("[Error: %s convert to %s is not supported]\n", from, to);
    return -3;
  }
  return 0;
}

int CONVERT_process(CONVERT_handle *handle, const CONVERT_picture *src, CONVERT_picture *dst) {
  if (!handle || !handle->convert) return refuse("[Error: Convert handle is empty]\n");
  if (!src || !dst) return refuse("[Error: Convert picture is empty]\n");
  const auto [width, givenHeight, src_format, dst_format] = handle->config;
  if (src->width[0] != static_cast<uint32_t>(width)) {
    return refuse("[Error: Buffer Width is not equal init configuration]");
  }
  // Compared as unsigned, so a configured height of -480 matches a picture whose height field
  // holds 4294966816.
  if (src->height[0] != static_cast<uint32_t>(givenHeight)) {
    return refuse("[Error: Buffer Height is not equal init configuration]");
  }
  // Only this pair takes a negative height, meaning a picture to be turned over. The lower bound
  // keeps the negation from overflowing; for other pairs a negative height fails in suits.
  const bool turns = src_format == CONVERT_FMT_NV21 && dst_format == CONVERT_FMT_YUYV422 && givenHeight < 0 &&
                     givenHeight >= -kMaxSide;
  const int32_t height = turns ? -givenHeight : givenHeight;
  const FormatDesc &from = describe(scale_format_from_convert(src_format));
  const FormatDesc &to = describe(scale_format_from_convert(dst_format));
  if (!suits(from, width, height) || !suits(to, width, height)) {
    return refuse("[Error: Buffer size does not suit the formats]\n");
  }
  if (!holdsRows(*src, from, from.planes, width) || !holdsRows(*dst, to, to.planes, width)) {
    return refuse("[Error: Buffer lacks a plane, or its stride is below the width]\n");
  }
  // Only a copy between equal formats may have the same buffer on both sides.
  if (src_format != dst_format && std::count(src->plane, src->plane + from.planes, dst->plane[0]) != 0) {
    return refuse("[Error: Please use different Buffers for Input and Output]\n");
  }

  Conversion conversion{planesOf<const uint8_t>(*src, from), planesOf<uint8_t>(*dst, to), width, height};
  // Changes the local planes only; the caller's picture keeps its pointers.
  if (turns) turnOver(conversion.src, from, height);
  handle->convert(conversion);
  return 0;
}

int CONVERT_close(CONVERT_handle *handle) {
  delete handle;
  return 0;
}
