// The sum of up to 32 tensors of floats, each times its weight.
//
// Sources are summed in groups of four with fused multiply-adds, the odd ones first, and the groups are added up. An
// element is written once, after all its sources were read, so the destination may be any of them.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"

namespace {

using yra::MatrixWindow;

// Finds how the memory of all the matrices can be run through together, then sums it block by
// block. WeightedSum opens every matrix before anything is written. The constructor of Summation
// splits the dimensions into those to loop over and one gapless line; walk then recurses through
// the loops with a pointer for each source, and sumLine hands the line to sumGroup in blocks. Loop
// counts come from the destination, so the sources must have its sizes.
constexpr int kMaxSources = 32, kGroup = 4;
constexpr int64_t kFloat = sizeof(float);

// The number of sources is a template argument, so the inner loop has a fixed length. before is
// read only with kAdds, which lets the first group pass null.
template <int kSources, bool kAdds>
void sumGroup(const uint8_t *const *sources, int64_t offset, const float *weights, const uint8_t *before, uint8_t *out,
              int64_t bytes) {
  const uint8_t *from[kSources];
  float weight[kSources];
  for (int k = 0; k < kSources; ++k) {
    from[k] = sources[k] + offset;
    weight[k] = weights[k];
  }
  const int64_t count = bytes / kFloat;
#pragma GCC ivdep
  for (int64_t i = 0; i < count; ++i) {
    float sum = 0;
    for (int k = 0; k < kSources; ++k) sum = std::fma(weight[k], yra::load<float>(from[k] + i * kFloat), sum);
    yra::store(out + i * kFloat, kAdds ? yra::load<float>(before + i * kFloat) + sum : sum);
  }
}

class Summation {
 public:
  Summation(const MatrixWindow *src, int count, const float *weights, const MatrixWindow &dst)
      : src_(src), count_(count), weights_(weights), dst_(dst) {
    // Sorts the dimensions by falling step, without those of size 1, then folds the innermost into
    // the line while they continue it. For 2 x 3 x 4 dense floats the line grows from 4 bytes to
    // 16, 48 and 96, and no loop is left. If one source has gaps between its rows of 4, the line
    // stops at 16 bytes and two loops stay.
    for (int d = 0; d < dst.ndims; ++d) {
      if (dst.sizes[d] == 1) continue;
      int at = levels_++;
      for (; at > 0 && dst.steps[order_[at - 1]] < dst.steps[d]; --at) order_[at] = order_[at - 1];
      order_[at] = d;
    }
    while (levels_ > 0 && continuesLine(order_[levels_ - 1])) lineBytes_ *= dst.sizes[order_[--levels_]];
  }

  void run() const {
    const uint8_t *sources[kMaxSources];
    for (int k = 0; k < count_; ++k) sources[k] = src_[k].data;
    walk(0, sources, dst_.data);
  }

 private:
  bool continuesLine(int dimension) const {
    const auto continues = [&](const MatrixWindow &window) { return window.steps[dimension] == lineBytes_; };
    return continues(dst_) && std::all_of(src_, src_ + count_, continues);
  }

  void walk(int level, const uint8_t *const *sources, uint8_t *out) const {
    if (level == levels_) return sumLine(sources, out);
    const int d = order_[level];
    const uint8_t *inner[kMaxSources];
    for (int64_t i = 0; i < dst_.sizes[d]; ++i) {
      for (int k = 0; k < count_; ++k) inner[k] = sources[k] + i * src_[k].steps[d];
      walk(level + 1, inner, out + i * dst_.steps[d]);
    }
  }

  void sumLine(const uint8_t *const *sources, uint8_t *out) const {
    constexpr decltype(&sumGroup<1, false>) kFirstGroups[] = {sumGroup<1, false>, sumGroup<2, false>,
                                                              sumGroup<3, false>, sumGroup<4, false>};
    // From 1 to 4, so that the rest divides by four: 5 sources make groups of 1 and 4, and 8 make
    // 4 and 4.
    const int first = (count_ - 1) % kGroup + 1;
    alignas(64) uint8_t partial[4096];
    for (int64_t at = 0; at < lineBytes_; at += sizeof partial) {
      const int64_t bytes = std::min<int64_t>(sizeof partial, lineBytes_ - at);
      // Just the last group writes to the result. Earlier sums wait in partial, because the result
      // may share memory with a source that a later group has yet to read.
      const auto target = [&](int summed) { return summed == count_ ? out + at : partial; };
      kFirstGroups[first - 1](sources, at, weights_, nullptr, target(first), bytes);
      for (int k = first; k < count_; k += kGroup) {
        sumGroup<kGroup, true>(sources + k, at, weights_ + k, partial, target(k + kGroup), bytes);
      }
    }
  }

  const MatrixWindow *const src_;
  const int count_;
  const float *const weights_;
  const MatrixWindow &dst_;
  int order_[KEPO_MATRIX_MAX_DIMS] = {};  // the dimensions that are looped over, the outermost first
  int levels_ = 0;
  int64_t lineBytes_ = kFloat;  // what the others make up, without a gap in any matrix
};

}  // namespace

int AlgUtilsACCUnit::WeightedSum(const kepo_matrix_t *src, uint32_t src_num, kepo_matrix_t dst, const float *weights,
                                 zqyra_alg_utils_weighted_sum_param_tag *) {
  if (src_num < 1 || src_num > kMaxSources) return -1;
  const auto holdsFloats = [](kepo_matrix_t matrix) { return KEPO_Matrix_Type(matrix) == KEPO_MATRIX_32F; };
  if (!holdsFloats(dst) || !std::all_of(src, src + src_num, holdsFloats)) {
    ALG_LOG_ERR("Data type not supported.\n");
    return -1;
  }
  MatrixWindow from[kMaxSources];
  for (uint32_t k = 0; k < src_num; ++k) {
    from[k] = yra::openMatrix(src[k], yra::Access::read, yra::Extent::active);
    if (!from[k].data) return -1;
  }
  const MatrixWindow to = yra::openMatrix(dst, yra::Access::write, yra::Extent::active);
  if (!to.data) return -1;
  Summation(from, src_num, weights, to).run();
  return 0;
}
