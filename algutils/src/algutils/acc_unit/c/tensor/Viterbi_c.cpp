// The best path of tags through a sequence, by the scores of a linear-chain conditional random field. Of equal scores
// the lowest tag wins; every score, even NaN, leads to a tag that exists.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

using yra::load;
using Input = yra::MatrixView<const uint8_t>;

// The best way into each tag from the scores of the step before.
void advance(const float *__restrict transitions, const float *__restrict scores, int64_t tags, float *__restrict best,
             int32_t *__restrict from) {
  // Element j * tags + k is the score of going from tag j to tag k. Starting with tag 0 as the way
  // into every tag keeps from valid even if no comparison succeeds. With scores 1, 2 and
  // transitions 0, 3 and 1, 0, tag 0 is best reached from tag 1 with 3, and tag 1 from tag 0 with
  // 4.
  for (int64_t k = 0; k < tags; ++k) best[k] = transitions[k] + scores[0];
  std::fill_n(from, tags, 0);
  for (int32_t j = 1; j < tags; ++j) {
    for (int64_t k = 0; k < tags; ++k) {
      const float score = transitions[j * tags + k] + scores[j];
      // Strictly greater, so an equal score keeps the lower tag and a NaN never replaces what is
      // there.
      const bool better = score > best[k];
      from[k] = better ? j : from[k];
      best[k] = better ? score : best[k];
    }
  }
}

// prepare has to succeed once before decode is called for each sequence. Although decode is const,
// it overwrites the shared scratch memory, so two sequences cannot be decoded with one object at
// the same time.
class Decoder {
 public:
  // For sequences of up to so many steps. False when there is no memory.
  bool prepare(AlgUtilsACCUnit &unit, kepo_matrix_t transitions, kepo_matrix_t start, kepo_matrix_t end,
               int64_t steps) {
    // The transitions set the number of tags, and all the other buffers are sized by it.
    tags_ = KEPO_Matrix_Size(transitions, 0);
    return yra::takeScratch(unit, yra::span(transitions_, tags_ * tags_), yra::span(start_, tags_),
                            yra::span(end_, tags_), yra::span(scores_, tags_), yra::span(best_, tags_),
                            yra::span(from_, steps * tags_)) &&
           fetch(transitions, transitions_) && fetch(start, start_) && fetch(end, end_);
  }

  void decode(const Input &emissions, int sequence, int length, const yra::MatrixView<uint8_t> &path) const {
    const auto emit = [&](int t, const float *before) {
      for (int64_t k = 0; k < tags_; ++k) scores_[k] = before[k] + load<float>(emissions.at(sequence, t, k));
    };
    emit(0, start_);
    // advance reads all the old scores for every tag, so it writes to best_, and only then does
    // emit replace scores_. Row 0 of from_ stays unused, because the first step has no tag before
    // it.
    for (int t = 1; t < length; ++t) {
      advance(transitions_, scores_, tags_, best_, from_ + t * tags_);
      emit(t, best_);
    }
    // The end scores count once, after the last step and before the best final tag is chosen.
    for (int64_t k = 0; k < tags_; ++k) scores_[k] += end_[k];
    auto tag = static_cast<int32_t>(std::max_element(scores_, scores_ + tags_) - scores_);
    // Walks back from the last step: each row of from_ tells which tag led to the current one. A
    // sequence of one step skips this loop and stores only its best tag below.
    for (int t = length - 1; t > 0; --t) {
      yra::store(path.at(sequence, t), tag);
      tag = from_[t * tags_ + tag];
    }
    yra::store(path.at(sequence, 0), tag);
  }

 private:
  static bool fetch(kepo_matrix_t matrix, float *values) {
    const yra::MatrixWindow window = yra::openMatrix(matrix, yra::Access::read, yra::Extent::whole);
    // The copy is dense and of floats whatever the steps of the matrix are, as advance finds its
    // elements by j * tags + k alone.
    if (window.data) yra::copy_strided_dims(window, yra::denseLike(window, KEPO_MATRIX_32F, values));
    return window.data != nullptr;
  }

  int64_t tags_ = 0;
  float *transitions_ = nullptr, *start_ = nullptr, *end_ = nullptr;
  float *scores_ = nullptr, *best_ = nullptr;
  int32_t *from_ = nullptr;  // for each step and tag, the tag before it
};

}  // namespace

int AlgUtilsACCUnit::Viterbi(const kepo_matrix_t *src, const kepo_matrix_t *len, kepo_matrix_t transitions_net,
                             kepo_matrix_t start_transitions, kepo_matrix_t end_transitions, uint32_t num,
                             kepo_matrix_t *dst) {
  // A first pass checks all the lengths before any path is written, and finds the largest number
  // of steps, so that one set of buffers serves every sequence.
  int mostSteps = 0;
  for (uint32_t i = 0; i < num; ++i) {
    const Input lengths = yra::readView<uint8_t>(len[i]);
    if (!lengths) return -1;
    const int steps = KEPO_Matrix_Size(src[i], 1);
    for (int b = 0; b < lengths.size(0); ++b) {
      const int32_t length = load<int32_t>(lengths.at(b));
      if (length <= steps) continue;
      ALG_LOG_ERR("len[%u][%d] = %d is above the %d steps of src.\n", i, b, length, steps);
      return -1;
    }
    mostSteps = std::max(mostSteps, steps);
  }
  Decoder decoder;
  if (!decoder.prepare(*this, transitions_net, start_transitions, end_transitions, mostSteps)) return -1;

  for (uint32_t i = 0; i < num; ++i) {
    const Input emissions = yra::readView<uint8_t>(src[i]), lengths = yra::readView<uint8_t>(len[i]);
    const auto path = yra::writeView<uint8_t>(dst[i]);
    if (!emissions || !lengths || !path) return -1;
    for (int b = 0; b < lengths.size(0); ++b) {
      const int32_t length = load<int32_t>(lengths.at(b));
      // decode always stores a tag for step 0, so an empty sequence must not reach it; its row of
      // the destination stays unchanged, as do the steps beyond the length of any other.
      if (length > 0) decoder.decode(emissions, b, length, path);
    }
  }
  return 0;
}
