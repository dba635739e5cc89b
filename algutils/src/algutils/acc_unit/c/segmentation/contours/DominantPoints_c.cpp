#include "algutils/src/algutils/acc_unit/c/segmentation/contours/DominantPoints_c.h"

#include <algorithm>
#include <cmath>

namespace yra::contours {

namespace {

// The turn between two steps in eighths, by the difference of their chain codes + 7.
constexpr int contour_curvature_absdiff[15] = {1, 2, 3, 4, 3, 2, 1, 0, 1, 2, 3, 4, 3, 2, 1};

struct Step {
  int64_t x, y;

  int chainCode() const {
    constexpr int kCodes[3][3] = {{3, 2, 1}, {4, 0, 0}, {5, 6, 7}};
    return kCodes[y + 1][x + 1];
  }
  int64_t dot(const Step &other) const { return x * other.x + y * other.y; }
  int64_t cross(const Step &other) const { return x * other.y - y * other.x; }
};

struct Measure {
  float curvature;  // 0 for a point that is out
  int32_t support;  // so many points to either side belong to its corner
};

// The candidates are the indices of the points that are still in, ascending.
class Curve {
 public:
  Curve(KEPO_Point_t *points, int64_t count)
      : count_(count),
        points_(points),
        measures_(reinterpret_cast<Measure *>(points + count + 1)),
        begin_(reinterpret_cast<int32_t *>(measures_ + count + 1)),
        end_(begin_) {}

  void measure(bool byCosine) {
    for (int64_t i = 0; i < count_; ++i) {
      const int turn = contour_curvature_absdiff[step(i, i + 1).chainCode() - step(i - 1, i).chainCode() + 7];
      measures_[i] = {};
      if (turn == 0) continue;
      const int32_t support = supportOf(i);
      measures_[i] = {byCosine ? cosineOf(i, support) : turn, support};
      *end_++ = i;
    }
  }

  // Non-maximum suppression: first within half the support, then among the points with a support of 1.
  void suppress() {
    dropIf([&](int64_t i) {
      for (int j = 1; j <= measures_[i].support / 2; ++j) {
        if (sharperAt(i, j) > curvature(i)) return true;
      }
      return false;
    });
    dropIf([&](int64_t i) { return measures_[i].support == 1 && sharperAt(i, 1) >= curvature(i); });
  }

  // Of two candidates in a row the better one stays, of more the first and the last.
  void thinRuns() {
    if (end_ - begin_ == count_) return;
    if (curvature(0) != 0 && curvature(count_ - 1) != 0) thinRunOverOrigin();
    int32_t *kept = begin_;
    for (const int32_t *run = begin_; run != end_;) {
      const int32_t first = *run;
      int32_t last = first;
      while (++run != end_ && *run == last + 1) ++last;
      if (last == first + 1) {
        *kept++ = beats(measures_[first], measures_[last]) ? first : last;
      } else {
        *kept++ = first;
        if (last != first) *kept++ = last;
      }
    }
    end_ = kept;
  }

  uint32_t gather() {
    std::transform(begin_, end_, points_, [&](int32_t i) { return points_[i]; });
    return end_ - begin_;
  }

 private:
  // For indices up to one round off.
  int64_t wrap(int64_t i) const { return i < 0 ? i + count_ : i >= count_ ? i - count_ : i; }
  float curvature(int64_t i) const { return measures_[wrap(i)].curvature; }
  float sharperAt(int64_t i, int distance) const { return std::max(curvature(i - distance), curvature(i + distance)); }
  Step step(int64_t from, int64_t to) const {
    const KEPO_Point_t a = points_[wrap(from)], b = points_[wrap(to)];
    return {b.x - a.x, b.y - a.y};
  }
  static bool beats(const Measure &a, const Measure &b) {
    return a.curvature > b.curvature || (a.curvature == b.curvature && a.support <= b.support);
  }

  // The chord around a point grows while it gets longer and the point's distance from it, over its length, does too.
  // After one round it has no length, so k never exceeds the count.
  int32_t supportOf(int64_t i) const {
    double lastLength = 0, lastDistance = 0;
    for (int32_t k = 1;; ++k) {
      const Step chord = step(i - k, i + k);
      const double length = chord.dot(chord), distance = step(i - k, i).cross(chord);
      const double change = lastDistance * length - distance * lastLength;
      const bool ends = length <= lastLength || (lastDistance > 0 && change <= 0) || (lastDistance < 0 && change >= 0);
      if (k > 1 && ends) return k - 1;
      lastLength = length;
      lastDistance = distance;
    }
  }

  // The cosine between the arms to either side, which are shortened while it grows; raised to be positive.
  float cosineOf(int64_t i, int32_t support) const {
    float best = 0;
    for (int32_t j = support; j > 0; --j) {
      const Step a = step(i, i - j), b = step(i, i + j);
      const double lengths = static_cast<double>(a.dot(a)) * b.dot(b);
      if (lengths == 0) break;
      const float cosine = a.dot(b) / std::sqrt(lengths), raised = cosine + 1.1;
      if (raised <= best) break;
      best = raised;
    }
    return best;
  }

  // Later candidates see that earlier ones are out.
  template <class Test>
  void dropIf(const Test &test) {
    int32_t *kept = begin_;
    for (const int32_t *i = begin_; i != end_; ++i) {
      if (test(*i)) {
        measures_[*i].curvature = 0;
      } else {
        *kept++ = *i;
      }
    }
    end_ = kept;
  }

  // Its two ends stay. A mere pair moves to the end of the list, to be judged like any other.
  void thinRunOverOrigin() {
    const int32_t *const oldBegin = begin_, *const oldEnd = end_;
    while (begin_[1] == begin_[0] + 1) ++begin_;
    while (end_[-2] == end_[-1] - 1) --end_;
    if (begin_ != oldBegin || end_ != oldEnd) return;
    points_[count_] = points_[0];
    measures_[count_] = measures_[0];
    ++begin_;
    *end_++ = count_;
  }

  const int64_t count_;
  KEPO_Point_t *const points_;  // these arrays have room for one more
  Measure *const measures_;
  int32_t *begin_, *end_;
};

}  // namespace

uint64_t dominantPointsRoom(uint64_t count) {
  static_assert(sizeof(Measure) + sizeof(int32_t) <= 2 * sizeof(KEPO_Point_t));
  return 3 * (count + 1);
}

uint32_t keepDominantPoints(KEPO_Point_t *points, uint32_t count, bool byCosine) {
  if (count == 1) return 1;
  Curve curve(points, count);
  curve.measure(byCosine);
  curve.suppress();
  if (!byCosine) curve.thinRuns();
  return curve.gather();
}

}  // namespace yra::contours
