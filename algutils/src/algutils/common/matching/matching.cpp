#include "algutils/src/algutils/common/matching/matching.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::matching {
namespace {

// The table may be absent.
struct Inputs {
  Inputs(kepo_matrix_t queryMatrix, kepo_matrix_t baseMatrix, kepo_matrix_t tableMatrix)
      : query(readView<uint8_t>(queryMatrix)),
        base(readView<uint8_t>(baseMatrix)),
        table(tableMatrix ? readView<uint8_t>(tableMatrix) : MatrixView<const uint8_t>()),
        opened(query && base && (table || !tableMatrix)) {}

  const MatrixView<const uint8_t> query, base, table;
  const bool opened;
};

float fractionScale(uint32_t type) {
  return std::ldexp(1.0f, -KEPO_MATRIX_TYPE_QVAL(type));
}

float matrixScale(kepo_matrix_t matrix) {
  float scale = 1, bias = 0;
  KEPO_Matrix_GetScaleAndBias(matrix, &scale, &bias);
  return scale;
}

// It has no place for the scores yet.
Pairing pairingOf(const Inputs &in, int queries, int bases, const Param &ctrl) {
  return {{in.query.data(), in.query.step(), queries, fractionScale(in.query.type())},
          {in.base.data(), in.base.step(), bases, fractionScale(in.base.type())},
          ctrl.match_size != 0 ? static_cast<int>(ctrl.match_size) : in.query.cols(),
          nullptr,
          0};
}

uint64_t workFloats(const Scorer &scorer, const Pairing &pairing) {
  return scorer.workFloats ? scorer.workFloats(pairing) : 0;
}

int noMemory(const Scorer &scorer) {
  if (scorer.reportNoMemory) scorer.reportNoMemory();
  return -1;
}

void scoreAndMap(const Scorer &scorer, const Pairing &pairing, float *work, const MatrixView<const uint8_t> &table) {
  scorer.score(pairing, work);
  if (!table) return;
  for (int q = 0; q < pairing.query.count; ++q) {
    float *const scores = pairing.scoresOf(q);
    for (int b = 0; b < pairing.base.count; ++b)
      scores[b] = load<float>(table.at(tableIndex(scores[b], table.size(0))));
  }
}

// The result vectors of one query.
class MatchList {
 public:
  MatchList(const TopCall &call, int query)
      : indexMatrix_(call.top_index[query]),
        scoreMatrix_(call.top_scores ? call.top_scores[query] : nullptr),
        indices_(writeView<uint8_t>(indexMatrix_)),
        scores_(scoreMatrix_ ? writeView<uint8_t>(scoreMatrix_) : MatrixView<uint8_t>()) {}

  explicit operator bool() const { return indices_ && (scores_ || !scoreMatrix_); }

  void append(const Match &match) {
    store(indices_.at(count_), match.index);
    if (scores_) store(scores_.at(count_), match.score);
    ++count_;
  }
  void close() const {
    KEPO_Matrix_SetActiveRange(indexMatrix_, 0, 0, count_);
    if (scoreMatrix_) KEPO_Matrix_SetActiveRange(scoreMatrix_, 0, 0, count_);
  }

 private:
  const kepo_matrix_t indexMatrix_, scoreMatrix_;
  const MatrixView<uint8_t> indices_, scores_;
  int count_ = 0;
};

void listMatches(const float *scores, int count, int number, float threshold, Match *best, MatchList &list) {
  const bool cuts = threshold > 0;
  if (number > 0) {
    select_topn_by_heap(best, number, scores, count);
    for (int i = 0; i < number && !(cuts && best[i].score < threshold); ++i) list.append(best[i]);
  } else {
    for (int b = 0; b < count; ++b) {
      if (!cuts || scores[b] >= threshold) list.append({static_cast<uint32_t>(b), scores[b]});
    }
  }
  list.close();
}

// Puts a match in the place of the root of a min-heap.
void siftDown(Match *heap, int64_t size, const Match match) {
  int64_t at = 0;
  for (int64_t child = 1; child < size; child = 2 * at + 1) {
    if (child + 1 < size && heap[child + 1].score < heap[child].score) ++child;
    if (!(match.score > heap[child].score)) break;
    heap[at] = heap[child];
    at = child;
  }
  heap[at] = match;
}

}  // namespace

int tableIndex(float similarity, int size) {
  return std::clamp(roundTo<int32_t>(static_cast<float>(size - 1) * similarity), 0, size - 1);
}

int writeScores(AlgUtilsACCUnit &unit, const ScoreCall &call, const Scorer &scorer) {
  const Inputs in(call.query, call.base, call.table);
  const auto scores = writeView<float>(call.scores);
  if (!in.opened || !scores) return -1;
  Pairing pairing = pairingOf(in, activeRange(call.query, 0).length, in.base.rows(), call.ctrl);
  pairing.scores = scores.data();
  pairing.scoreStride = scores.step() / static_cast<int64_t>(sizeof(float));
  float *work = nullptr;
  const uint64_t floats = workFloats(scorer, pairing);
  if (floats > 0 && !takeScratch(unit, span(work, floats))) return noMemory(scorer);
  scoreAndMap(scorer, pairing, work, in.table);
  return 0;
}

int writeBestMatches(AlgUtilsACCUnit &unit, const TopCall &call, const Scorer &scorer) {
  const Inputs in(call.query, call.base, call.table);
  if (!in.opened) return -1;
  const int queries = activeRange(call.query, 0).length, bases = activeRange(call.base, 0).length;
  const auto number = static_cast<int>(clampedTopNumber(call));
  Pairing pairing = pairingOf(in, queries, bases, call.ctrl);
  if (KEPO_MATRIX_TYPE_QVAL(in.query.type()) == 0) {
    pairing.query.scale = matrixScale(call.query);
    pairing.base.scale = matrixScale(call.base);
  }
  pairing.scoreStride = bases;
  Match *best;
  float *work;
  if (!takeScratch(unit, span(pairing.scores, int64_t{queries} * bases), span(best, number),
                   span(work, workFloats(scorer, pairing)))) {
    return noMemory(scorer);
  }
  for (int q = 0; q < queries; ++q) {
    if (MatchList(call, q)) continue;
    ALG_LOG_ERR("top_index or top_scores write failed \n");
    return -1;
  }

  scoreAndMap(scorer, pairing, work, in.table);
  for (int q = 0; q < queries; ++q) {
    MatchList list(call, q);
    if (!list) return -1;
    listMatches(pairing.scoresOf(q), bases, number, call.threshold, best, list);
  }
  KEPO_Buffer_Discard(unit.scratch_buffer);
  return 0;
}

uint32_t clampedTopNumber(const TopCall &call) {
  return std::min<uint32_t>(call.top_number, activeRange(call.base, 0).length);
}

void select_topn_by_heap(Match *best, int number, const float *scores, int count) {
  const auto matchAt = [scores](int index) { return Match{static_cast<uint32_t>(index), scores[index]}; };
  for (int i = 0; i < number; ++i) {
    int at = i;
    for (; at > 0 && scores[i] < best[(at - 1) / 2].score; at = (at - 1) / 2) best[at] = best[(at - 1) / 2];
    best[at] = matchAt(i);
  }
  for (int i = number; i < count; ++i) {
    if (scores[i] > best[0].score) siftDown(best, number, matchAt(i));
  }
  for (int size = number - 1; size > 0; --size) siftDown(best, size, std::exchange(best[size], best[0]));
}

}  // namespace yra::matching
