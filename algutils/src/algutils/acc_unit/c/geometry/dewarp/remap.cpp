// Resamples a 4:2:0 image through a dewarp map.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/map.h"

namespace yra::dewarp {
namespace {

constexpr int kLargestSide = 8192;
constexpr int kBlock = 256;  // pixels whose steps are done one after the other, each in a loop of its own

using ConstMap = MatrixView<const Entry>;

// A block of pixels: where the 2 x 2 samples of each begin, and the weights of the right and the lower ones in eighths.
struct Taps {
  uint32_t offset[kBlock];
  uint16_t right[kBlock], down[kBlock];
};

// A position in the last column or row takes the samples that end there, and all of its weight from that end.
template <class Position>
void findTaps(Taps &taps, int count, const ImagePlane &src, const Position &position) {
  const uint16_t lastX = (src.cols - 1) * 8, lastY = (src.rows - 1) * 8;
  const uint16_t lastColumn = std::max(src.cols - 2, 0), lastRow = std::max(src.rows - 2, 0);
  const auto step = static_cast<uint32_t>(src.step);
  for (int i = 0; i < count; ++i) {
    const Entry entry = position(i);
    const uint16_t x = std::min(entry.x, lastX), y = std::min(entry.y, lastY);
    const uint16_t column = std::min<uint16_t>(x >> 3, lastColumn), row = std::min<uint16_t>(y >> 3, lastRow);
    taps.offset[i] = row * step + column;
    taps.right[i] = x - column * 8;
    taps.down[i] = y - row * 8;
  }
}

void blend(uint8_t *__restrict dst, int count, const ImagePlane &src, const Taps &taps) {
  uint16_t upper[kBlock], lower[kBlock];  // pairs of samples, the left one in the low byte
  const uint8_t *const above = src.data, *const below = src.row(src.rows > 1);
  if (src.cols > 1) {
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
      upper[i] = load<uint16_t>(above + taps.offset[i]);
      lower[i] = load<uint16_t>(below + taps.offset[i]);
    }
  } else {
    for (int i = 0; i < count; ++i) upper[i] = above[taps.offset[i]], lower[i] = below[taps.offset[i]];
  }
  for (int i = 0; i < count; ++i) {
    const uint16_t up = 8 - taps.down[i], down = taps.down[i];
    const uint16_t left = (upper[i] & 255) * up + (lower[i] & 255) * down;
    const uint16_t right = (upper[i] >> 8) * up + (lower[i] >> 8) * down;
    dst[i] = static_cast<uint16_t>(left * (8 - taps.right[i]) + right * taps.right[i]) >> 6;
  }
}

// position(x, y) is that of a pixel of the destination plane in the source plane.
template <class Position>
void remapPlane(const ImagePlane &src, const ImagePlane &dst, const Position &position) {
  Taps taps;
  for (int y = 0; y < dst.rows; ++y) {
    for (int x = 0; x < dst.cols; x += kBlock) {
      const int count = std::min(kBlock, dst.cols - x);
      findTaps(taps, count, src, [&](int i) { return position(x + i, y); });
      blend(dst.row(y) + x, count, src, taps);
    }
  }
}

// Planar chroma is weighted by the eighths of its luma position, and blends two rows only from an odd row of luma.
Entry chromaPosition(Entry luma) {
  const int down = luma.y & 8 ? luma.y & 7 : 0;
  return {static_cast<uint16_t>((luma.x >> 4) * 8 + (luma.x & 7)), static_cast<uint16_t>((luma.y >> 4) * 8 + down)};
}

// Interleaved chroma is not blended.
void pickChromaPairs(const ConstMap &map, const ImagePlane src, const ImagePlane dst) {
  for (int y = 0; y < dst.rows; ++y) {
    const Entry *const entries = map.row(2 * y);
    uint8_t *const row = dst.row(y);
    for (int x = 0; x < dst.cols; ++x) {
      const int column = std::min(entries[2 * x].x >> 4, src.cols - 1),
                line = std::min(entries[2 * x].y >> 4, src.rows - 1);
      store(row + 2 * x, load<uint16_t>(src.row(line) + 2 * column));
    }
  }
}

bool offsetsFit(const ImageView &image) {
  return std::all_of(image.planes, image.planes + image.count,
                     [](const ImagePlane &plane) { return plane.rows * plane.step <= UINT32_MAX; });
}

}  // namespace

int ALG_DeWarpGeneral(const DewarpMapHandle *mapHandle, kepo_image_t src, kepo_image_t dst) {
  const kepo_matrix_t map = mapHandle->map;
  const uint32_t y_width = KEPO_Image_Width(src), y_height = KEPO_Image_Height(src);
  const uint32_t dst_width = KEPO_Image_Width(dst), dst_height = KEPO_Image_Height(dst);
  ALG_CHECK(KEPO_Matrix_Is_Valid(map) != 0);
  ALG_CHECK(y_width == mapHandle->src_width);
  ALG_CHECK(y_height == mapHandle->src_height);
  ALG_CHECK(dst_width <= mapHandle->dst_width);
  ALG_CHECK(dst_height <= mapHandle->dst_height);
  const ConstMap entries = readView<Entry>(map);
  const ImageView from = openImage(src, Access::read), to = openImage(dst, Access::write);
  if (!entries || !from || !to) return -1;
  ALG_CHECK_TEXT(from.planes[0].data != to.planes[0].data, "src != dst");
  if (std::max({y_width, dst_width, dst_height}) > kLargestSide || !offsetsFit(from)) {
    ALG_LOG_ERR("beyond max image size\n");
    return -1;
  }

  remapPlane(from.planes[0], to.planes[0], [&](int x, int y) { return entries.row(y)[x]; });
  switch (KEPO_Image_ColorSpace(src)) {
    case KEPO_YRA_COLORSPACE_YUV420:
      for (const int k : {1, 2}) {
        remapPlane(from.planes[k], to.planes[k],
                   [&](int x, int y) { return chromaPosition(entries.row(2 * y)[2 * x]); });
      }
      return 0;
    case KEPO_YRA_COLORSPACE_YUV420SP:
      pickChromaPairs(entries, from.planes[1], to.planes[1]);
      return 0;
    default:
      ALG_LOG_ERR("un support image format\n");
      return -1;
  }
}

}  // namespace yra::dewarp
