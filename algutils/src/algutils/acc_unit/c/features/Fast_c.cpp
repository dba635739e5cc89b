#include "algutils/src/algutils/acc_unit/c/features/Fast_c.h"

#include <array>
#include <cstring>

#include "algutils/include/numbers.h"

namespace yra::features {
namespace {

struct Offset {
  int x, y;
};

constexpr Offset kCircle16[] = {{0, 3},  {1, 3},   {2, 2},   {3, 1},   {3, 0},  {3, -1}, {2, -2}, {1, -3},
                                {0, -3}, {-1, -3}, {-2, -2}, {-3, -1}, {-3, 0}, {-3, 1}, {-2, 2}, {-1, 3}};
constexpr Offset kCircle12[] = {{0, 2},  {1, 2},   {2, 1},   {2, 0},  {2, -1}, {1, -2},
                                {0, -2}, {-1, -2}, {-2, -1}, {-2, 0}, {-2, 1}, {-1, 2}};
constexpr Offset kCircle8[] = {{0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}};

constexpr int kMargin = 3;
enum : uint8_t { kDarker = 1, kBrighter = 2 };

// In bytes from the centre. A smaller circle goes on around.
using CircleOffsets = std::array<int64_t, 16>;

template <int kPixels>
CircleOffsets makeCircleOffsets(const Offset (&circle)[kPixels], int64_t step) {
  CircleOffsets offsets;
  for (int k = 0; k < 16; ++k) offsets[k] = circle[k % kPixels].x + circle[k % kPixels].y * step;
  return offsets;
}

// The quick test, which most pixels fail: a run needs one of each two offsets that are 8 apart.
void markCandidates(const uint8_t *row, int count, const CircleOffsets offsets, uint8_t threshold,
                    uint8_t *__restrict kinds) {
  for (int64_t x = 0; x < count; ++x) {
    uint8_t darker = 0, brighter = 255;
    for (int k = 0; k < 8; ++k) {
      const uint8_t a = row[x + offsets[k]], b = row[x + offsets[k + 8]];
      darker = std::max(darker, std::min(a, b));
      brighter = std::min(brighter, std::max(a, b));
    }
    const uint8_t centre = row[x];
    const uint8_t below = centre - std::min(centre, darker), above = brighter - std::min(centre, brighter);
    kinds[x] = (below > threshold ? kDarker : 0) | (above > threshold ? kBrighter : 0);
  }
}

// By how much the best run is darker than the centre in all its pixels, and by how much brighter.
struct Contrast {
  int darker, brighter;
};

template <int kPixels>
Contrast contrastOfRuns(const uint8_t *centre, const CircleOffsets &offsets) {
  constexpr int kRun = kPixels / 2 + 1;
  uint8_t circle[2 * kPixels];
  for (int k = 0; k < kPixels; ++k) circle[k] = centre[offsets[k]];
  memcpy(circle + kPixels, circle, kPixels);
  uint8_t darkest = 255, brightest = 0;
#pragma GCC unroll 1  // so that the runs become the lanes of a vector
  for (int start = 0; start < kPixels; ++start) {
    uint8_t low = 255, high = 0;
    for (int k = 0; k < kRun; ++k) {
      low = std::min(low, circle[start + k]);
      high = std::max(high, circle[start + k]);
    }
    darkest = std::min(darkest, high);
    brightest = std::max(brightest, low);
  }
  return {*centre - darkest, brightest - *centre};
}

// visit(x) for the bytes other than 0, which are few.
template <class Visit>
void forEachSet(const uint8_t *bytes, int begin, int end, const Visit &visit) {
  int x = begin;
  for (; x + 8 <= end; x += 8) {
    for (auto word = load<uint64_t>(bytes + x); word != 0;) {
      const int byte = __builtin_ctzll(word) / 8;
      visit(x + byte);
      word &= ~(uint64_t{255} << 8 * byte);
    }
  }
  for (; x < end; ++x) {
    if (bytes[x]) visit(x);
  }
}

KeyPoint cornerAt(int x, int y, int score) {
  return {static_cast<float>(x), static_cast<float>(y), 7, -1, static_cast<float>(score), 0, -1};
}

void keepPeaks(const uint8_t *above, const uint8_t *scores, const uint8_t *below, int cols, int y,
               KeyPointList &keypoints) {
  forEachSet(scores, kMargin, cols - kMargin, [&](int x) {
    const uint8_t around = std::max(
        {above[x - 1], above[x], above[x + 1], scores[x - 1], scores[x + 1], below[x - 1], below[x], below[x + 1]});
    if (scores[x] > around) keypoints.push_back(cornerAt(x, y, scores[x]));
  });
}

// The scores of three rows are kept in turn; a row is judged when the one below it is known.
template <int kPixels>
void detect(const Offset (&circle)[kPixels], const Mat &image, KeyPointList &keypoints, const FastOptions &options) {
  const int cols = image.cols, endRow = image.rows - kMargin;
  if (cols <= 2 * kMargin) return;
  const uint8_t threshold = saturate<uint8_t>(options.threshold);
  const CircleOffsets offsets = makeCircleOffsets(circle, image.step);
  const auto scoresOf = [&](int y) { return options.work + int64_t{y % 3} * cols; };
  uint8_t *const kinds = options.work + int64_t{3} * cols;
  memset(options.work, 0, fastWorkBytes(cols));
  for (int y = kMargin; y <= endRow; ++y) {
    uint8_t *const scores = scoresOf(y);
    memset(scores, 0, cols);
    if (y < endRow) {
      const uint8_t *const row = image.row(y);
      markCandidates(row + kMargin, cols - 2 * kMargin, offsets, threshold, kinds + kMargin);
      forEachSet(kinds, kMargin, cols - kMargin, [&](int x) {
        const auto [darker, brighter] = contrastOfRuns<kPixels>(row + x, offsets);
        if (!((kinds[x] & kDarker) && darker > threshold) && !((kinds[x] & kBrighter) && brighter > threshold)) return;
        scores[x] = std::max(darker, brighter) - 1;
        if (!options.nonmax) keypoints.push_back(cornerAt(x, y, 0));
      });
    }
    if (options.nonmax) keepPeaks(scoresOf(y - 2), scoresOf(y - 1), scores, cols, y - 1, keypoints);
  }
}

}  // namespace

void detectFast16(const Mat &image, KeyPointList &keypoints, const FastOptions &options) {
  detect(kCircle16, image, keypoints, options);
}

void detectFast12(const Mat &image, KeyPointList &keypoints, const FastOptions &options) {
  detect(kCircle12, image, keypoints, options);
}

void detectFast8(const Mat &image, KeyPointList &keypoints, const FastOptions &options) {
  detect(kCircle8, image, keypoints, options);
}

void detectFast(const Mat &image, KeyPointList &keypoints, const FastOptions &options, int type) {
  constexpr decltype(&detectFast8) kByType[] = {detectFast8, detectFast12, detectFast16};
  if (type >= 0 && type < static_cast<int>(std::size(kByType))) kByType[type](image, keypoints, options);
}

}  // namespace yra::features
