/*
 * Finds straight lines in an edge picture by the standard Hough transform. A job is opened first
 * and holds the checked windows; its points are counted to size the scratch memory, then
 * collected, and the unit's own function turns them into votes. The peaks among the votes are cut
 * to the limit, put in the order the unit wants, and written as end points, with rho and theta if
 * a table is given.
 */
#include "algutils/src/algutils/common/filter/hough.h"

#include <functional>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::hough {

// Summing carries the rounding error of each step into the next angle, so the two ways can differ
// in the last bits.
Angles::Angles(bool summed) {
  float angle = 0;
  for (int n = 0; n < kAngles; ++n) {
    cos[n] = std::cos(angle);
    sin[n] = std::sin(angle);
    angle = summed ? angle + kAngleStep : static_cast<float>(n + 1) * kAngleStep;
  }
}

int Job::open(kepo_matrix_t src, kepo_matrix_t dst, uint32_t maxLines) {
  const MatrixWindow edges = openMatrix(src, Access::read, Extent::whole);
  lines_ = openMatrix(dst, Access::readWrite, Extent::whole);
  if (!edges.data || !lines_.data) return -1;
  // A line takes four elements, and a remainder of fewer is left unused.
  const int64_t room = filter::elementCount(dst) / 4;
  ALG_CHECK(edges.type == KEPO_MATRIX_8U && filter::isPlane(edges));
  ALG_CHECK(lines_.type == KEPO_MATRIX_32S && room > 0);
  edges_ = filter::GreyView(edges);
  maxLines_ = static_cast<uint32_t>(std::min<int64_t>(maxLines == 0 ? INT32_MAX : maxLines, room));
  return 0;
}

// Must test pixels just as collectPoints does, since this number is the room that its arrays get.
int64_t Job::countPoints() const {
  int64_t count = 0;
  for (int y = 0, cols = edges_.cols(); y < edges_.rows(); ++y) {
    const uint8_t *const row = edges_.row(y);
    int inRow = 0;
    for (int x = 0; x < cols; ++x) inRow += row[x] != 0;
    count += inRow;
  }
  return count;
}

void Job::collectPoints(float *xs, float *ys) const {
  constexpr int kWord = sizeof(uint64_t);
  for (int y = 0, cols = edges_.cols(); y < edges_.rows(); ++y) {
    const uint8_t *const row = edges_.row(y);
    for (int first = 0, count = 0; first < cols; first += count) {
      count = std::min(cols - first, kWord);
      // Eight black pixels are skipped at once. A shorter rest is never loaded as a word, which
      // could read past the row: 20 columns go as 8, 8 and 4.
      if (count == kWord && load<uint64_t>(row + first) == 0) continue;
      for (int x = first; x < first + count; ++x) {
        if (row[x] == 0) continue;
        *xs++ = static_cast<float>(x);
        *ys++ = static_cast<float>(y);
      }
    }
  }
}

void Job::writeLine(uint32_t index, const int32_t (&ends)[4]) const {
  for (int k = 0; k < 4; ++k) {
    int64_t element = 4 * int64_t{index} + k, offset = 0;
    for (int d = lines_.ndims - 1; d >= 0; element /= lines_.sizes[d--]) {
      offset += element % lines_.sizes[d] * lines_.steps[d];
    }
    store(lines_.data + offset, ends[k]);
  }
}

uint32_t Accumulator::findPeaks(uint32_t limit, int32_t *cells) const {
  const int64_t down = step();
  uint32_t count = 0;
  for (int angle = 0; angle < kAngles; ++angle) {
    for (const int32_t *at = zeroDistance(angle) - reach, *const last = at + 2 * reach; at <= last; ++at) {
      // Strict on one side and not on the other, so that of two equal neighbours only the earlier
      // counts as a peak. The frame of zeros makes the reads beyond the outermost cells valid.
      if (*at > kPeakVotes && *at > at[-1] && *at >= at[1] && *at > at[-down] && *at >= at[down]) {
        cells[count++] = static_cast<int32_t>(at - votes);
      }
    }
  }
  const uint32_t kept = std::min(count, limit);
  std::partial_sort(cells, cells + kept, cells + count,
                    [this](int32_t a, int32_t b) { return votes[a] != votes[b] ? votes[a] > votes[b] : a < b; });
  return kept;
}

int findLines(AlgUtilsACCUnit &unit, const Job &job, const Method &method,
              zqyra_alg_utils_line_detect_info_param_tag &param) {
  Accumulator accumulator{method.reach};
  const int64_t points = job.countPoints();
  float *xs, *ys;
  int32_t *peaks;
  if (!takeScratch(unit, span(accumulator.votes, accumulator.size()), span(xs, points), span(ys, points),
                   span(peaks, accumulator.mostPeaks(points)))) {
    return -1;
  }
  job.collectPoints(xs, ys);
  method.vote(xs, ys, points, accumulator);

  const uint32_t count = accumulator.findPeaks(job.maxLines(), peaks);
  // The strongest are already chosen, so this changes only their order. Cells are numbered angle
  // by angle, so falling numbers mean falling angle, then falling distance.
  if (!method.strongestFirst) std::sort(peaks, peaks + count, std::greater<>());
  for (uint32_t k = 0; k < count; ++k) {
    const auto rho = static_cast<float>(accumulator.distanceOf(peaks[k]));
    const float theta = static_cast<float>(accumulator.angleOf(peaks[k])) * kAngleStep;
    int32_t ends[4];
    method.findEnds(job, rho, std::cos(theta), std::sin(theta), ends);
    job.writeLine(k, ends);
    if (!param.hough_rho_theta_table) continue;
    param.hough_rho_theta_table[2 * size_t{k}] = rho;
    param.hough_rho_theta_table[2 * size_t{k} + 1] = theta;
  }
  param.detected_line_number = count;
  return 0;
}

}  // namespace yra::hough
