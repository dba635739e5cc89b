/*
 * Fills tiles of a destination image with samples of a source image, at positions given in fixed
 * point. Sampler::sample picks the sampleTile for the element type and channel count; this picks
 * one RowSampler function for the whole tile, by its edge case and the interpolation, and calls it
 * for each row. The masked functions test every pixel and put the border where the source ends,
 * the clamped ones move positions inside, and fill writes only the border. The type must be one
 * that isServed accepts, since the choice of sampleTile relies on it.
 */
#include "algutils/src/algutils/common/warp/sampler.h"

#include <cmath>

#include "algutils/include/numbers.h"

namespace yra::warp {

namespace {

constexpr int kSide = Tile::kSide;

// The upper left, upper right, lower left and lower right sample, by the fractions of a position.
uint8_t blend(uint8_t p00, uint8_t p10, uint8_t p01, uint8_t p11, uint16_t fx, uint16_t fy) {
  // upper and lower reach 255 * kOne, which has to fit into 16 bits; this limits the number of
  // fraction bits to 8. They stay unrounded until the end.
  const uint16_t gx = kOne - fx, gy = kOne - fy, upper = p00 * gx + p10 * fx, lower = p01 * gx + p11 * fx;
  // Adding half of kOne * kOne rounds to nearest: halfway between 10 and 21 gives 16.
  return (uint32_t{upper} * gy + uint32_t{lower} * fy + kOne * kOne / 2) >> 2 * kFractionBits;
}

float blend(float p00, float p10, float p01, float p11, uint16_t fx, uint16_t fy) {
  // The four weights add up to kOne * kOne, which the last factor takes out again.
  const float gx = kOne - fx, gy = kOne - fy;
  float sum = std::fma(gx * gy, p00, fx * gy * p10);
  sum = std::fma(gx * fy, p01, sum);
  return std::fma(static_cast<float>(fx * fy), p11, sum) * (1.0f / (kOne * kOne));
}

// Positions along one side of the source, moved inside.
struct ClampedAxis {
  explicit ClampedAxis(int64_t length)
      : lastPosition(saturate<int32_t>((length - 1) * kOne)), lastFirst(std::max<int64_t>(length - 2, 0)) {}

  // The first of the two pixels around a position, and the weight of the second: all of it at the far edge.
  int32_t first(int32_t position) const { return std::min(std::max(position, 0) >> kFractionBits, lastFirst); }
  uint16_t fraction(int32_t position) const {
    // Up to kOne inclusive, not just below it. For a length of 5, a position of 4.5 pixels is held
    // at 4; first is 3, and the weight kOne takes all of pixel 4.
    return std::min(std::max(position, 0), lastPosition) - first(position) * kOne;
  }

  int32_t lastPosition, lastFirst;
};

// Each function fills `count` pixels of one row of a tile.
template <class T, int kChannels>
class RowSampler {
 public:
  RowSampler(const ImagePlane &src, const uint8_t *border)
      : data_(src.data),
        step_(src.step),
        cols_(src.cols),
        rows_(src.rows),
        across_(cols_),
        down_(rows_),
        border_(border) {}

  void fill(const int32_t *, const int32_t *, int count, uint8_t *__restrict out) const {
    uint8_t pixel[kPixel];
    // The local copy cannot overlap out, so the border need not be loaded again after each write.
    memcpy(pixel, border_, kPixel);
    for (int i = 0; i < count; ++i) memcpy(out + i * kPixel, pixel, kPixel);
  }

  void floorMasked(const int32_t *x, const int32_t *y, int count, uint8_t *__restrict out) const {
    for (int i = 0; i < count; ++i) {
      // The shift rounds down, also below 0: a position just left of the image gives column -1 and
      // so the border, not column 0.
      memcpy(out + i * kPixel, pixelOrBorder(x[i] >> kFractionBits, y[i] >> kFractionBits), kPixel);
    }
  }

  void floorClamped(const int32_t *x, const int32_t *y, int count, uint8_t *__restrict out) const {
    int64_t offsets[kSide];
    for (int i = 0; i < kSide; ++i) offsets[i] = offsetOf(across_.first(x[i]), down_.first(y[i]));
    for (int i = 0; i < count; ++i) memcpy(out + i * kPixel, data_ + offsets[i], kPixel);
  }

  void blendMasked(const int32_t *x, const int32_t *y, int count, uint8_t *__restrict out) const {
    for (int i = 0; i < count; ++i, out += kPixel) {
      const int32_t col = x[i] >> kFractionBits, row = y[i] >> kFractionBits;
      const uint16_t fx = x[i] & (kOne - 1), fy = y[i] & (kOne - 1);
      // Both neighbours in each direction are inside, so no further test is needed.
      if (isBelow(col, cols_ - 1) && isBelow(row, rows_ - 1)) {
        const uint8_t *const upper = data_ + offsetOf(col, row), *const lower = upper + step_;
        blendPixels(upper, upper + kPixel, lower, lower + kPixel, fx, fy, out);
      } else if (std::is_integral_v<T> && !(isBelow(col + 1, cols_ + 1u) && isBelow(row + 1, rows_ + 1u))) {
        memcpy(out, border_, kPixel);
      } else {
        blendPixels(pixelOrBorder(col, row), pixelOrBorder(col + 1, row), pixelOrBorder(col, row + 1),
                    pixelOrBorder(col + 1, row + 1), fx, fy, out);
      }
    }
  }

  void blendClamped(const int32_t *x, const int32_t *y, int count, uint8_t *__restrict out) const {
    int64_t offsets[kSide];
    uint16_t fx[kSide], fy[kSide];
    // All kSide positions are used, even if count is lower, so x and y must be readable to their
    // full length. Clamping gives the surplus ones offsets inside the image too.
    for (int i = 0; i < kSide; ++i) {
      offsets[i] = offsetOf(across_.first(x[i]), down_.first(y[i]));
      fx[i] = across_.fraction(x[i]);
      fy[i] = down_.fraction(y[i]);
    }
    // With a single row the lower neighbours are the upper ones again, so nothing below the image
    // is read.
    const uint8_t *const upper = data_, *const lower = upper + (rows_ > 1 ? step_ : 0);
    if constexpr (std::is_integral_v<T>) {
      // blendBytes loads two neighbouring pixels at once, which a source of one column does not
      // have.
      if (cols_ > 1) return blendBytes(upper, lower, offsets, fx, fy, count, out);
    }
    const int right = cols_ > 1 ? kPixel : 0;
    for (int i = 0; i < count; ++i) {
      const int64_t at = offsets[i];
      blendPixels(upper + at, upper + at + right, lower + at, lower + at + right, fx[i], fy[i], out + i * kPixel);
    }
  }

 private:
  static constexpr int kPixel = kChannels * sizeof(T);

  // A negative index becomes a huge unsigned number, so one comparison tests both ends.
  static bool isBelow(int32_t index, uint32_t length) { return static_cast<uint32_t>(index) < length; }
  // The row is widened before the multiplication, as the offset in a large image may exceed 32
  // bits.
  int64_t offsetOf(int32_t col, int32_t row) const { return int64_t{row} * step_ + col * kPixel; }
  const uint8_t *pixelOrBorder(int32_t col, int32_t row) const {
    return isBelow(col, cols_) && isBelow(row, rows_) ? data_ + offsetOf(col, row) : border_;
  }

  static void blendPixels(const uint8_t *p00, const uint8_t *p10, const uint8_t *p01, const uint8_t *p11, uint16_t fx,
                          uint16_t fy, uint8_t *out) {
    for (size_t at = 0; at < kPixel; at += sizeof(T)) {
      store(out + at, blend(load<T>(p00 + at), load<T>(p10 + at), load<T>(p01 + at), load<T>(p11 + at), fx, fy));
    }
  }

  // Only the loads are scalar: they put each pair of neighbours into one word, or two that overlap if need be.
  static void blendBytes(const uint8_t *upper, const uint8_t *lower, const int64_t *offsets, const uint16_t *fx,
                         const uint16_t *fy, int count, uint8_t *__restrict out) {
    using Word = std::conditional_t<kChannels == 1, uint16_t, uint32_t>;
    // The pair takes 2 * kChannels bytes, and no load goes beyond it. One or two channels fit into
    // one word; three need words at bytes 0 and 2, which overlap, and four need words at 0 and 4.
    constexpr int kLastWordAt = 2 * kChannels - sizeof(Word), kWords = kLastWordAt > 0 ? 2 : 1;
    Word above[kWords][kSide], below[kWords][kSide];
#pragma GCC unroll 32
    for (int i = 0; i < kSide; ++i) {
      for (int word = 0; word < kWords; ++word) {
        above[word][i] = load<Word>(upper + word * kLastWordAt + offsets[i]);
        below[word][i] = load<Word>(lower + word * kLastWordAt + offsets[i]);
      }
    }
    uint8_t pixels[kSide * kChannels];
    for (int i = 0; i < kSide; ++i) {
      for (int k = 0; k < kChannels; ++k) {
        // Bit positions of channel k in the left and the right pixel, counted for little-endian
        // loads. With three channels the last word begins at byte 2 and the right pixel at byte 3,
        // hence shifts of 8, 16 and 24.
        const int left = 8 * k, right = 8 * (kChannels + k - kLastWordAt);
        // The cast of the first sample selects the blend for bytes; the other samples are narrowed
        // to their lowest byte by the call.
        pixels[i * kChannels + k] = blend(static_cast<uint8_t>(above[0][i] >> left), above[kWords - 1][i] >> right,
                                          below[0][i] >> left, below[kWords - 1][i] >> right, fx[i], fy[i]);
      }
    }
    if (count == kSide) {
      memcpy(out, pixels, sizeof pixels);
    } else {
      // The surplus pixels were computed too but must not be written, as they lie beyond the tile.
      memcpy(out, pixels, count * kChannels);
    }
  }

  const uint8_t *const data_;
  const int32_t step_, cols_, rows_;
  const ClampedAxis across_, down_;
  const uint8_t *const border_;
};

template <class T, int kChannels>
void sampleTile(const Planes &planes, const uint8_t *border, bool floors, const Tile &tile, Edge edge) {
  using Rows = RowSampler<T, kChannels>;
  // Floats keep this choice: an outside tile takes the masked blend, which finds the border in all
  // four places.
  auto sampleRow = edge == Edge::clamped ? &Rows::blendClamped : &Rows::blendMasked;
  // A blend of four equal floats may be another number, so they take no short cut outside.
  if constexpr (std::is_integral_v<T>) {
    if (floors) sampleRow = edge == Edge::clamped ? &Rows::floorClamped : &Rows::floorMasked;
    // Comes after the choice by interpolation, because outside the source both kinds give the
    // border.
    if (edge == Edge::outside) sampleRow = &Rows::fill;
  }
  const Rows rows(planes.src, border);
  for (int j = 0; j < tile.rows; ++j) {
    (rows.*sampleRow)(tile.x[j], tile.y[j], tile.cols,
                      planes.dst.row(tile.top + j) + tile.left * kChannels * sizeof(T));
  }
}

}  // namespace

// Must agree with the functions that Sampler::sample can choose from: one to four channels of
// bytes, one or three of floats.
bool isServed(uint32_t type) {
  return type == KEPO_MATRIX_8UC1 || type == KEPO_MATRIX_8UC2 || type == KEPO_MATRIX_8UC3 || type == KEPO_MATRIX_8UC4 ||
         type == KEPO_MATRIX_32FC1 || type == KEPO_MATRIX_32FC3;
}

// A border value of 256 or more keeps its lowest byte.
Sampler::Sampler(const Planes &planes, const zqyra_alg_utils_warp_param_tag &ctrl)
    : planes_(planes),
      floors_(!planes.holdFloats &&
              (ctrl.flags & ZQYRA_ALG_UTILS_WARP_INTER_MASK) == ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR) {
  // All four values are stored, whatever the channel count; a pixel reads only its first ones. For
  // bytes, 300 becomes 44.
  for (int k = 0; k < 4; ++k) {
    if (planes.holdFloats) {
      store<float>(border_ + k * sizeof(float), ctrl.borderValue[k]);
    } else {
      border_[k] = saturate<uint32_t>(ctrl.borderValue[k]);
    }
  }
}

void Sampler::sample(const Tile &tile, Edge edge) const {
  constexpr decltype(&sampleTile<uint8_t, 1>) kOfBytes[] = {sampleTile<uint8_t, 1>, sampleTile<uint8_t, 2>,
                                                            sampleTile<uint8_t, 3>, sampleTile<uint8_t, 4>};
  const int channels = planes_.src.channels;
  // Any float channel count but 1 is taken as 3, and for bytes the count serves as an index, so
  // both need a type that was checked before.
  const auto ofFloats = channels == 1 ? sampleTile<float, 1> : sampleTile<float, 3>;
  (planes_.holdFloats ? ofFloats : kOfBytes[channels - 1])(planes_, border_, floors_, tile, edge);
}

}  // namespace yra::warp
