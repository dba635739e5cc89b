// What the feature matchers of all units share: the views, the mapping table and the choice of the best matches. A
// unit tests the element types and brings a Scorer.
#pragma once

#include <cstdint>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

namespace yra::matching {

using Param = zqyra_alg_utils_feature_match_param_tag;

// One feature in each row.
struct Features {
  const uint8_t *data;
  int64_t step;  // bytes
  int count;
  float scale;  // what one step of a 16-bit element stands for

  template <class T = float>
  const T *row(int64_t index) const {
    return reinterpret_cast<const T *>(data + index * step);
  }
};

// Every query against every base feature, over their first `length` elements.
struct Pairing {
  Features query, base;
  int length;
  float *scores;
  int64_t scoreStride;  // floats from one query's scores to the next one's

  float *scoresOf(int64_t queryRow) const { return scores + queryRow * scoreStride; }
  // The ranges of rows are half open.
  Pairing part(int queryBegin, int queryEnd, int baseBegin, int baseEnd) const {
    return {{query.row<uint8_t>(queryBegin), query.step, queryEnd - queryBegin, query.scale},
            {base.row<uint8_t>(baseBegin), base.step, baseEnd - baseBegin, base.scale},
            length,
            scoresOf(queryBegin) + baseBegin,
            scoreStride};
  }
};

struct Scorer {
  void (*score)(const Pairing &pairing, float *work);
  uint64_t (*workFloats)(const Pairing &pairing) = nullptr;  // null: it needs no work memory
  void (*reportNoMemory)() = nullptr;
};

// The cosine of two unit vectors, brought to the range from 0 to 1.
template <class Floats>
Floats cosineScore(Floats dot) {
  return (dot + 1.0f) * 0.5f;
}

// The entry of a table of `size` entries that stands for a similarity.
int tableIndex(float similarity, int size);

struct ScoreCall {
  kepo_matrix_t query, base;
  kepo_matrix_t table;  // may be null
  kepo_matrix_t scores;
  const Param &ctrl;
};

// The vectors are lists with one matrix for each active query row.
struct TopCall {
  kepo_matrix_t query, base;
  kepo_matrix_t table;        // may be null
  kepo_matrix_t *top_scores;  // may be null
  kepo_matrix_t *top_index;
  const Param &ctrl;
  uint32_t top_number;  // 0: all, in the order of the base
  float threshold;      // holds when it is above 0
};

// The condition that the layouts, the table's type or the room for the results fail; null when they fail none.
const char *flawOf(const ScoreCall &call);
const char *flawOf(const TopCall &call);

// For calls without a flaw. The active query rows against all base rows; 0, or -1 with nothing written.
int writeScores(AlgUtilsACCUnit &unit, const ScoreCall &call, const Scorer &scorer);
// The same against the active base rows. Each vector's active range becomes that of its matches.
int writeBestMatches(AlgUtilsACCUnit &unit, const TopCall &call, const Scorer &scorer);

// The checks that a search for the best matches makes in the name of `where`, whether its base is the caller's or a
// database: first of the features and the record, then, for cosines, of the vectors. 0 or -2.
int checkTopOperands(const Where &where, kepo_matrix_t query, kepo_matrix_t base, const Param *ctrl);
int checkTopVectors(const Where &where, const TopCall &call);
// The top number of a call, lowered to the active base rows.
uint32_t clampedTopNumber(const TopCall &call);

struct Match {
  uint32_t index;
  float score;
};

// The `number` best of `count` scores, best first; 1 <= number <= count. Of equal scores that compete for the last
// places, the earlier ones stay.
void select_topn_by_heap(Match *best, int number, const float *scores, int count);

}  // namespace yra::matching
