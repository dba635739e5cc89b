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

// In bytes from the centre. A smaller circle goes on around.
using CircleOffsets = std::array<int64_t, 16>;

template <int kPixels>
CircleOffsets makeCircleOffsets(const Offset (&circle)[kPixels], int64_t step) {
  CircleOffsets offsets;
  for (int k = 0; k < 16; ++k) offsets[k] = circle[k % kPixels].x + circle[k % kPixels].y * step;
  return offsets;
}

// What follows is written for one pixel, as a byte, and for 16 neighbours, as the lanes of a vector.
using Bytes16 = uint8_t __attribute__((vector_size(16)));

template <class T>
T lesser(T a, T b) {
  return a < b ? a : b;
}
template <class T>
T greater(T a, T b) {
  return a > b ? a : b;
}
// a - b, or 0.
template <class T>
T excess(T a, T b) {
  return a - lesser(a, b);
}
bool any(uint8_t value) {
  return value != 0;
}
bool any(Bytes16 values) {
  const auto halves = bitCast<std::array<uint64_t, 2>>(values);
  return (halves[0] | halves[1]) != 0;
}

// Over all runs of more than half the circle, the best of each run's worst pixel. Two runs that follow each other share
// all but their ends.
template <int kPixels, class T, class Worse, class Better>
[[gnu::always_inline]] inline T bestRun(const T (&circle)[16], const Worse &worse, const Better &better) {
  const auto at = [&](int k) { return circle[k % kPixels]; };
  T best{};
#pragma GCC unroll 8
  for (int k = 0; k < kPixels; k += 2) {
    T shared = worse(at(k + 1), at(k + 2));
    for (int i = 3; i < kPixels / 2; i += 2) shared = worse(shared, worse(at(k + i), at(k + i + 1)));
    const T run = worse(shared, better(at(k), at(k + kPixels / 2 + 1)));
    best = k == 0 ? run : better(best, run);
  }
  return best;
}

// By how much the best run of a corner is darker or brighter than its centre, which is its score plus 1. 0 for a pixel
// that is no corner.
template <int kPixels, class T>
[[gnu::flatten]] T contrastAt(const uint8_t *pixel, const CircleOffsets &offsets, uint8_t threshold) {
  const T centre = load<T>(pixel), none{};
  T circle[16];
#pragma GCC unroll 16
  for (int k = 0; k < 16; ++k) circle[k] = load<T>(pixel + offsets[k]);
  // The quick test, which most pixels fail: a run needs one of each two offsets that are 8 apart.
  T dark = none, bright = ~none;
#pragma GCC unroll 8
  for (int k = 0; k < 8; ++k) {
    dark = greater(dark, lesser(circle[k], circle[k + 8]));
    bright = lesser(bright, greater(circle[k], circle[k + 8]));
  }
  const T limit = none + threshold;
  const T mayBeDarker = excess(excess(centre, dark), limit), mayBeBrighter = excess(excess(bright, centre), limit);
  if (!any(T(mayBeDarker | mayBeBrighter))) return none;

  const T darker = excess(centre, bestRun<kPixels>(circle, greater<T>, lesser<T>));
  const T brighter = excess(bestRun<kPixels>(circle, lesser<T>, greater<T>), centre);
  const T passes = lesser(mayBeDarker, excess(darker, limit)) | lesser(mayBeBrighter, excess(brighter, limit));
  return passes != 0 ? greater(darker, brighter) : none;
}

template <int kPixels>
void measureRow(const uint8_t *row, int cols, const CircleOffsets offsets, uint8_t threshold, uint8_t *contrasts) {
  constexpr int kLanes = sizeof(Bytes16);
  const int end = cols - kMargin;
  if (end - kMargin < kLanes) {
    for (int x = kMargin; x < end; ++x) contrasts[x] = contrastAt<kPixels, uint8_t>(row + x, offsets, threshold);
    return;
  }
  for (int next = kMargin; next < end; next += kLanes) {
    const int x = std::min(next, end - kLanes);
    store(contrasts + x, contrastAt<kPixels, Bytes16>(row + x, offsets, threshold));
  }
}

// The contrasts above those of their eight neighbours stay, unless they stand for a score of 0.
void keepPeaks(const uint8_t *above, const uint8_t *row, const uint8_t *below, int cols, uint8_t *__restrict peaks) {
  for (int x = kMargin; x < cols - kMargin; ++x) {
    uint8_t around = greater<uint8_t>(1, greater(row[x - 1], row[x + 1]));
    for (int i = -1; i <= 1; ++i) around = greater(around, greater(above[x + i], below[x + i]));
    peaks[x] = row[x] > around ? row[x] : 0;
  }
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

// The contrasts of three rows are kept in turn; a row is judged when the one below it is known.
template <int kPixels>
void detect(const Offset (&circle)[kPixels], const Mat &image, KeyPointList &keypoints, const FastOptions &options) {
  const int cols = image.cols, endRow = image.rows - kMargin;
  const uint8_t threshold = saturate<uint8_t>(options.threshold);
  const CircleOffsets offsets = makeCircleOffsets(circle, image.step);
  const auto contrastsOf = [&](int y) { return options.work + int64_t{y % 3} * cols; };
  uint8_t *const peaks = options.work + int64_t{3} * cols;
  memset(options.work, 0, fastWorkBytes(cols));
  for (int y = kMargin - 1; y < endRow; ++y) {
    if (y + 1 < endRow) {
      measureRow<kPixels>(image.row(y + 1), cols, offsets, threshold, contrastsOf(y + 1));
    } else {
      memset(contrastsOf(y + 1), 0, cols);
    }
    if (options.nonmax) keepPeaks(contrastsOf(y - 1), contrastsOf(y), contrastsOf(y + 1), cols, peaks);
    forEachSet(options.nonmax ? peaks : contrastsOf(y), kMargin, cols - kMargin, [&](int x) {
      const float score = options.nonmax ? peaks[x] - 1 : 0;
      keypoints.push_back({static_cast<float>(x), static_cast<float>(y), 7, -1, score, 0, -1});
    });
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
