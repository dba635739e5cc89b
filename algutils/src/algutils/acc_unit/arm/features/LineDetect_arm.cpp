// The standard Hough transform, four angles at a time. Unlike the portable unit's, its lines come strongest first and
// end at the edges of the picture.
#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/filter/hough.h"
#include "algutils/src/algutils/common/float4.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::float4;
using namespace yra::hough;

constexpr int kLanes = 4;
static_assert(kAngles % kLanes == 0);

// Four angles, whose rows of votes stay in the cache while all points pass.
class AngleGroup {
 public:
  AngleGroup(const Angles &angles, int first, const Accumulator &accumulator)
      : cos_(loadFloat4(angles.cos + first)),
        sin_(loadFloat4(angles.sin + first)),
        rows_(accumulator.votes + (first + 1) * accumulator.step()) {
    for (int k = 0; k < kLanes; ++k) zero_[k] = static_cast<int32_t>(accumulator.zeroDistance(first + k) - rows_);
    std::fill_n(rows_, kLanes * accumulator.step(), 0);
  }

  // The sums are cell numbers and so are positive: with a half added, dropping the fraction rounds them.
  void voteFour(Float4 xs, Float4 ys) const {
    const Float4 start = __builtin_convertvector(zero_, Float4) + 0.5f;
    const Float4 cells[] = {cellsOf<0>(xs, ys, start), cellsOf<1>(xs, ys, start), cellsOf<2>(xs, ys, start),
                            cellsOf<3>(xs, ys, start)};
    for (const Float4 four : cells) {
      const auto whole = __builtin_convertvector(four, Vector<int32_t>);
      for (int k = 0; k < kLanes; ++k) ++rows_[whole[k]];
    }
  }
  void voteOne(float x, float y) const {
    for (int k = 0; k < kLanes; ++k) ++rows_[zero_[k] + roundTo<int32_t>(std::fma(x, cos_[k], y * sin_[k]))];
  }

 private:
  template <int kPoint>
  Float4 cellsOf(Float4 xs, Float4 ys, Float4 start) const {
    return fmaByLane<kPoint>(sin_, ys, fmaByLane<kPoint>(cos_, xs, start));
  }

  const Float4 cos_, sin_;
  int32_t *const rows_;
  Vector<int32_t> zero_ = {};  // the cell of distance 0 of each angle, counted from rows_
};

void voteAll(const float *xs, const float *ys, int64_t points, const Accumulator &accumulator) {
  const Angles angles(true);
  const int64_t whole = points - points % kLanes;
  for (int first = 0; first < kAngles; first += kLanes) {
    const AngleGroup group(angles, first, accumulator);
    for (int64_t i = 0; i < whole; i += kLanes) group.voteFour(loadFloat4(xs + i), loadFloat4(ys + i));
    for (int64_t i = whole; i < points; ++i) group.voteOne(xs[i], ys[i]);
  }
  for (const int frame : {0, kAngles + 1})
    std::fill_n(accumulator.votes + frame * accumulator.step(), accumulator.step(), 0);
}

// A steep line runs from the first row to the last, any other from the first column to the last.
void findEnds(const Job &job, float rho, float cos, float sin, int32_t (&ends)[4]) {
  const bool steep = std::abs(cos) > std::abs(sin);
  const int32_t last = (steep ? job.edges().rows() : job.edges().cols()) - 1;
  const float across = steep ? cos : sin, along = steep ? sin : cos;
  const int run = steep ? 1 : 0, found = 1 - run;  // which coordinate of an end
  ends[run] = 0;
  ends[found] = roundTo<int32_t>(rho / across);
  ends[2 + run] = last;
  ends[2 + found] = roundTo<int32_t>(rho / across - along * static_cast<float>(last) / across);
}

}  // namespace

int AlgUtilsACCUnit_ARM::LineDetect(kepo_matrix_t src, kepo_matrix_t dst,
                                    zqyra_alg_utils_line_detect_info_param_tag *line_detect_param) {
  auto &param = *line_detect_param;
  if (param.mode != ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH) return AlgUtilsACCUnit::LineDetect(src, dst, &param);
  param.detected_line_number = 0;
  Job job;
  ALG_CHECK_STATUS(job.open(src, dst, param.max_line_number));
  const auto width = static_cast<float>(job.edges().cols()), height = static_cast<float>(job.edges().rows());
  const auto diagonal = static_cast<int64_t>(std::ceil(std::sqrt(width * width + height * height)));
  return findLines(*this, job, {diagonal, voteAll, true, findEnds}, param);
}
