// Pictures without gaps in one block, and the units of their strides.
#include <algorithm>

#include "algutils/include/scaler/scaler_api.h"
#include "algutils/include/scaler/utils.h"

namespace {

using namespace yra::scaler;

// The factor between a stride as callers count it and bytes. Formats without a ConvertFormat twin,
// and the two exceptions, already count in bytes and get 1.
int32_t convertedUnit(int32_t format) {
  const bool isConverted = scale_format_to_convert(format) != CONVERT_FMT_NONE;
  return isConverted && format != SCALER_FMT_BGR24 && format != SCALER_FMT_RGBA ? describe(format).strideUnit() : 1;
}

struct PlaneSize {
  int64_t lineSize, bytes;
};

// The planes as they follow each other; a line size of 0 ends them.
std::array<PlaneSize, 4> planeSizes(int32_t format, int32_t width, int64_t height) {
  const FormatDesc &desc = describe(format);
  const int64_t pixels = width * height;
  const PlaneSize full{width, pixels};
  if (format == SCALER_FMT_YUVA420P) return {full, full, full, full};
  // The indices are padded to a multiple of 4 before the palette of 256 entries of 4 bytes: 5 by 3
  // pixels take 16 bytes, so the palette starts at offset 16.
  if (format == SCALER_FMT_PALETTE) return {PlaneSize{width, (pixels + 3) / 4 * 4}, PlaneSize{4, 1024}};
  // For 4 or 12 bits a pixel, the size comes from the pixel count of the whole picture: 4 by 2
  // pixels of 12 bits give lines of 6 bytes and 12 in all.
  if (desc.pixelBits % 8 == 4) return {PlaneSize{width * desc.pixelBits / 8, pixels * desc.pixelBits / 8}};
  std::array<PlaneSize, 4> sizes{};
  for (int p = 0; p < desc.planes; ++p) {
    const int64_t lineSize = desc.rowBytes(p, width);
    sizes[p] = {lineSize, lineSize * shrink(height, p ? desc.vShift : 0)};
  }
  return sizes;
}

}  // namespace

void scale_stride_to_bytes(int32_t format, int32_t stride[3]) {
  for (int p = 0; p < 3; ++p) stride[p] = static_cast<int32_t>(int64_t{stride[p]} * convertedUnit(format));
}

void scale_stride_to_pixels(int32_t format, int32_t stride[3]) {
  // The division drops a remainder, so only strides that are whole multiples of the unit survive
  // the way there and back.
  for (int p = 0; p < 3; ++p) stride[p] /= convertedUnit(format);
}

// Answers the total size in bytes, or -1 with the set cleared. A null buffer is allowed: line
// sizes are filled in and the pointers stay null.
int scale_plane_layout(scale_plane_set *set, uint8_t *buffer, int32_t format, int32_t width, int32_t height) {
  *set = {};
  const bool hasLayout = describe(format).planes > 0 && (format < SCALER_FMT_ARGB || format > SCALER_FMT_BGRA);
  if (!hasLayout || std::min(width, height) < 0 || std::max(width, height) > kMaxSide) return -1;
  const std::array<PlaneSize, 4> sizes = planeSizes(format, width, height);
  // Added up in 64 bits, which keeps the 32-bit offsets below from overflowing.
  if (sizes[0].bytes + sizes[1].bytes + sizes[2].bytes + sizes[3].bytes > INT32_MAX) return -1;
  int32_t offset = 0;
  for (int p = 0; p < 4; ++p) {
    // Plane 0 gets its pointer even if its lines are empty, so that scale_plane_release still
    // finds the block.
    set->plane[p] = buffer && (p == 0 || sizes[p].lineSize > 0) ? buffer + offset : nullptr;
    set->line_size[p] = static_cast<int32_t>(sizes[p].lineSize);
    offset += static_cast<int32_t>(sizes[p].bytes);
  }
  return offset;
}

int scale_plane_bytes(int32_t format, int32_t width, int32_t height) {
  scale_plane_set scratch;
  return scale_plane_layout(&scratch, nullptr, format, width, height);
}

int scale_plane_alloc(scale_plane_set *set, int32_t format, int32_t width, int32_t height) {
  *set = {};
  const int bytes = scale_plane_bytes(format, width, height);
  void *const buffer = bytes >= 0 ? scaler_malloc(bytes) : nullptr;
  if (!buffer) return -1;
  scale_plane_layout(set, static_cast<uint8_t *>(buffer), format, width, height);
  return 0;
}

void scale_plane_release(scale_plane_set *set) {
  // The planes share one block that starts at plane 0. The other pointers are left as they were
  // and must not be used afterwards.
  scaler_free_and_null(&set->plane[0]);
}
