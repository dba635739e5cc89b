// What the Hough transforms of all units share: the edge pixels, the accumulator with its peaks, and the list of lines.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::hough {

constexpr int kAngles = 180;
constexpr float kAngleStep = 0.017453292f;
constexpr int32_t kPeakVotes = 100;  // a peak has more

struct Angles {
  // Each angle is the one before plus a step, or else a multiple of the step.
  explicit Angles(bool summed);

  float cos[kAngles], sin[kAngles];
};

// The picture and the result of a call.
class Job {
 public:
  // Announces the accesses. 0; -1 without access; -2 unless the edges are a plane of 8U and the lines 32S with room for
  // one. A max_line_number of 0 sets no limit but that room.
  int open(kepo_matrix_t src, kepo_matrix_t dst, uint32_t maxLines);

  const filter::GreyView &edges() const { return edges_; }
  uint32_t maxLines() const { return maxLines_; }

  // The pixels that are not 0, and their coordinates in raster order.
  int64_t countPoints() const;
  void collectPoints(float *xs, float *ys) const;

  // x1, y1, x2, y2 as the next four elements after those of the lines before, whatever the result's shape.
  void writeLine(uint32_t index, const int32_t (&ends)[4]) const;

 private:
  filter::GreyView edges_;
  MatrixWindow lines_;
  uint32_t maxLines_ = 0;
};

// A row of votes for each angle and a column for each distance from -reach to reach, inside a frame of zeros.
struct Accumulator {
  int64_t step() const { return 2 * reach + 3; }
  // More than any memory when cells cannot be numbered in 32 bits.
  uint64_t size() const { return (kAngles + 2) * step() <= INT32_MAX ? (kAngles + 2) * step() : UINT64_MAX; }
  int32_t *zeroDistance(int angle) const { return votes + (angle + 1) * step() + reach + 1; }
  int angleOf(int32_t cell) const { return static_cast<int>(cell / step() - 1); }
  int distanceOf(int32_t cell) const { return static_cast<int>(cell % step() - reach - 1); }

  // The room that findPeaks needs when so many points have voted.
  uint64_t mostPeaks(int64_t points) const { return std::min<uint64_t>(kAngles * points / kPeakVotes, size() / 2); }
  // The cells of the strongest local maxima, at most `limit`: by falling votes, equal ones by rising cell. Answers
  // their number.
  uint32_t findPeaks(uint32_t limit, int32_t *cells) const;

  int64_t reach;
  int32_t *votes = nullptr;
};

// How a unit does the standard transform.
struct Method {
  int64_t reach;  // of the accumulator
  // Sets every cell of the accumulator.
  void (*vote)(const float *xs, const float *ys, int64_t points, const Accumulator &accumulator);
  bool strongestFirst;  // or else the strongest lines go by falling angle and distance
  // x1, y1, x2, y2 of the line at the distance rho from the origin, along a normal of this cosine and sine.
  void (*findEnds)(const Job &job, float rho, float cos, float sin, int32_t (&ends)[4]);
};

// The standard transform, in the unit's scratch memory. Writes the lines, their number and the table of rho and theta.
// 0, or -1 without memory.
int findLines(AlgUtilsACCUnit &unit, const Job &job, const Method &method,
              zqyra_alg_utils_line_detect_info_param_tag &param);

}  // namespace yra::hough
