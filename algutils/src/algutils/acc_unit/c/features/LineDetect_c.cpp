// Straight lines by the standard Hough transform, and segments by the progressive probabilistic one.
#include <random>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/hough.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra;
using namespace yra::hough;
using Param = zqyra_alg_utils_line_detect_info_param_tag;

constexpr float kHalfLength = 1000;    // of a line as it is written
constexpr int32_t kSegmentVotes = 50;  // from which on a segment is looked for

// The distance from the origin of the line through a point whose normal has the given angle.
inline int32_t distanceBin(float x, float y, float cos, float sin) {
  const float distance = std::fma(cos, x, y * sin);
  return static_cast<int32_t>(distance + std::copysign(0x1.fffffep-2f, distance));
}

// Angle by angle, so that the row of votes stays in the cache.
void voteAll(const float *xs, const float *ys, int64_t points, const Accumulator &accumulator) {
  constexpr int kBlock = 256;
  const Angles angles(true);
  std::fill_n(accumulator.votes, accumulator.size(), 0);
  for (int n = 0; n < kAngles; ++n) {
    int32_t *const votes = accumulator.zeroDistance(n);
    for (int64_t first = 0; first < points; first += kBlock) {
      const int count = static_cast<int>(std::min<int64_t>(points - first, kBlock));
      int32_t bins[kBlock];
      for (int k = 0; k < count; ++k) bins[k] = distanceBin(xs[first + k], ys[first + k], angles.cos[n], angles.sin[n]);
      for (int k = 0; k < count; ++k) ++votes[bins[k]];
    }
  }
}

// To either side of the line's point nearest to the origin.
void findEnds(const Job &, float rho, float cos, float sin, int32_t (&ends)[4]) {
  const auto at = [rho](float normal, float along) {
    return roundTo<int32_t>(std::fma(rho, normal, kHalfLength * along));
  };
  ends[0] = at(cos, -sin), ends[1] = at(sin, cos);
  ends[2] = at(cos, sin), ends[3] = at(sin, -cos);
}

// Pixels vote one by one. As soon as a line has enough votes, its unbroken stretch through the last pixel is a segment,
// whose pixels leave the picture and take their votes back.
class SegmentFinder {
 public:
  SegmentFinder(const filter::GreyView &edges, const Accumulator &accumulator, uint8_t *unused)
      : cols_(edges.cols()), rows_(edges.rows()), accumulator_(accumulator), unused_(unused) {
    for (int y = 0; y < rows_; ++y) memcpy(unused + y * cols_, edges.row(y), cols_);
  }

  // True when the pixel's vote has made a segment, with these ends.
  bool add(int x, int y, int32_t (&ends)[4]) {
    if (!isUnused(x, y)) return false;
    const int angle = vote(x, y, 1);
    if (angle < 0) return false;
    // A step goes one pixel along the axis nearer to the line, and a fraction of one, in 16 bits, along the other.
    const float a = -angles_.sin[angle], b = angles_.cos[angle], longer = std::max(std::abs(a), std::abs(b));
    const int32_t dx = roundTo<int32_t>(a * 65536 / longer), dy = roundTo<int32_t>(b * 65536 / longer);
    take(x, y);
    takeAlong(x, y, dx, dy, ends);
    takeAlong(x, y, -dx, -dy, ends + 2);
    return true;
  }

 private:
  bool isUnused(int64_t x, int64_t y) const {
    return x >= 0 && x < cols_ && y >= 0 && y < rows_ && unused_[y * cols_ + x] != 0;
  }

  // Answers the first angle with the most votes, or -1 when they are too few.
  int vote(int x, int y, int32_t votes) {
    int32_t bins[kAngles];
    for (int n = 0; n < kAngles; ++n) {
      bins[n] = distanceBin(static_cast<float>(x), static_cast<float>(y), angles_.cos[n], angles_.sin[n]);
    }
    int best = -1;
    int32_t most = kSegmentVotes - 1;
    for (int n = 0; n < kAngles; ++n) {
      const int32_t count = accumulator_.zeroDistance(n)[bins[n]] += votes;
      if (count > most) most = count, best = n;
    }
    return best;
  }

  void take(int x, int y) {
    unused_[y * cols_ + x] = 0;
    vote(x, y, -1);
  }

  // Takes the pixels behind (x, y) up to the first gap. The end is the last one, or (x, y).
  void takeAlong(int x, int y, int32_t dx, int32_t dy, int32_t *end) {
    int64_t fineX = int64_t{x} << 16 | 0x8000, fineY = int64_t{y} << 16 | 0x8000;
    for (end[0] = x, end[1] = y;; take(end[0], end[1])) {
      fineX += dx, fineY += dy;
      if (!isUnused(fineX >> 16, fineY >> 16)) return;
      end[0] = static_cast<int32_t>(fineX >> 16), end[1] = static_cast<int32_t>(fineY >> 16);
    }
  }

  const int64_t cols_, rows_;
  const Angles angles_{false};
  const Accumulator accumulator_;
  uint8_t *const unused_;
};

int findSegments(AlgUtilsACCUnit &unit, const Job &job, Param &param) {
  const int64_t cols = job.edges().cols(), rows = job.edges().rows(), points = job.countPoints();
  Accumulator accumulator{cols + rows};
  float *xs, *ys;
  uint8_t *unused;
  if (!takeScratch(unit, span(accumulator.votes, accumulator.size()), span(xs, points), span(ys, points),
                   span(unused, cols * rows))) {
    return -1;
  }
  std::fill_n(accumulator.votes, accumulator.size(), 0);
  job.collectPoints(xs, ys);
  SegmentFinder finder(job.edges(), accumulator, unused);

  std::minstd_rand random;  // the same picture gives the same segments
  uint32_t count = 0;
  for (int64_t left = points; left > 0 && count < job.maxLines(); --left) {
    const int64_t k = random() % left;
    int32_t ends[4];
    if (finder.add(static_cast<int>(xs[k]), static_cast<int>(ys[k]), ends)) job.writeLine(count++, ends);
    xs[k] = xs[left - 1], ys[k] = ys[left - 1];
  }
  param.detected_line_number = count;
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::LineDetect(kepo_matrix_t src, kepo_matrix_t dst, Param *line_detect_param) {
  Param &param = *line_detect_param;
  ALG_CHECK(param.mode <= ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP);
  param.detected_line_number = 0;
  Job job;
  ALG_CHECK_STATUS(job.open(src, dst, param.max_line_number));
  if (param.mode == ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP) return findSegments(*this, job, param);
  return findLines(*this, job, {int64_t{job.edges().cols()} + job.edges().rows(), voteAll, false, findEnds}, param);
}
