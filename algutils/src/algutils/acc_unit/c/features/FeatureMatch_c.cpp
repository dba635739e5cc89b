// Scores of query features against base features: Hamming similarity, cosine and Euclidean distance.
//
// Each sum runs in element order. So the lanes of a vector hold the sums of four base rows, not parts of one.
#include <algorithm>
#include <array>
#include <cmath>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/matching/matching.h"

namespace {

using namespace yra::matching;
using namespace yra::float4;

// A measure tells how four elements of a query and of four base rows are added to four sums, how a single element is
// added to one, and which score a sum gives.

// Terms of whole groups of four are rounded before they are added; the remaining ones are fused.
template <class Terms>
struct FloatMeasure : Terms {
  using Element = float;
  explicit FloatMeasure(const Pairing &) {}

  Float4 addFour(Float4 sums, const float *query, const float *const *rows, int at) const {
    Float4 terms[4];
    for (int r = 0; r < 4; ++r) {
      const auto [a, b] = Terms::factors(loadFloat4(query + at), loadFloat4(rows[r] + at));
      terms[r] = a * b;
    }
    transpose(terms);
    return sums + terms[0] + terms[1] + terms[2] + terms[3];
  }
  float addOne(float sum, float query, float base) const {
    const auto [a, b] = Terms::factors(query, base);
    return std::fma(a, b, sum);
  }
};

struct Products {
  template <class T>
  static std::array<T, 2> factors(T query, T base) {
    return {query, base};
  }
  static float score(float sum) { return cosineScore(sum); }
};

struct SquaredDifferences {
  template <class T>
  static std::array<T, 2> factors(T query, T base) {
    return {query - base, query - base};
  }
  static float score(float sum) { return std::sqrt(sum); }
};

// Every product is fused.
template <bool kClamps>
struct FixedPointCosine {
  using Element = int16_t;
  explicit FixedPointCosine(const Pairing &pairing) : queryScale(pairing.query.scale), baseScale(pairing.base.scale) {}

  Float4 addFour(Float4 sums, const int16_t *query, const int16_t *const *rows, int at) const {
    Float4 base[4];
    for (int r = 0; r < 4; ++r) base[r] = widen(rows[r] + at) * baseScale;
    transpose(base);
    const Float4 factors = widen(query + at) * queryScale;
    for (int k = 0; k < 4; ++k) sums = fma4(base[k], splat(factors[k]), sums);
    return sums;
  }
  float addOne(float sum, int16_t query, int16_t base) const {
    return std::fma(query * queryScale, base * baseScale, sum);
  }
  static float score(float sum) { return cosineScore(kClamps ? std::clamp(sum, -1.0f, 1.0f) : sum); }

  static Float4 widen(const int16_t *values) {
    using Int4 = int32_t __attribute__((vector_size(16)));
    return __builtin_convertvector(Int4{values[0], values[1], values[2], values[3]}, Float4);
  }

  const float queryScale, baseScale;
};

// Two vectors of sums, so that one addition need not wait for the other.
constexpr int kBlockRows = 8;

// Meanwhile `next`, the rows of the following block, are fetched: the processor does not foresee eight short streams.
template <class Measure, class T>
void scoreBlock(const Measure &measure, const T *query, const T *const *rows, const T *const *next, int length,
                float *scores, int count) {
  constexpr int kLine = 64 / sizeof(T);
  Float4 low = {}, high = {};
  const int whole = length & ~3;
  for (int at = 0; at < whole; at += 4) {
    if (next && at % kLine == 0) {
      for (int r = 0; r < kBlockRows; ++r) __builtin_prefetch(next[r] + at);
    }
    low = measure.addFour(low, query, rows, at);
    high = measure.addFour(high, query, rows + 4, at);
  }
  float sums[kBlockRows];
  storeFloat4(sums, low);
  storeFloat4(sums + 4, high);
  for (int r = 0; r < count; ++r) {
    for (int at = whole; at < length; ++at) sums[r] = measure.addOne(sums[r], query[at], rows[r][at]);
    scores[r] = Measure::score(sums[r]);
  }
}

// A block of base rows stays in the cache for all queries. The last row stands in for those that a block lacks.
template <class Measure>
void scorePairs(const Pairing &pairing, float *) {
  using T = typename Measure::Element;
  const Measure measure(pairing);
  const int64_t bases = pairing.base.count;
  for (int64_t first = 0; first < bases; first += kBlockRows) {
    const T *rows[2 * kBlockRows];
    for (int r = 0; r < 2 * kBlockRows; ++r) rows[r] = pairing.base.row<T>(std::min(first + r, bases - 1));
    for (int q = 0; q < pairing.query.count; ++q) {
      scoreBlock(measure, pairing.query.row<T>(q), rows, q == 0 ? rows + kBlockRows : nullptr, pairing.length,
                 pairing.scoresOf(q) + first, std::min<int64_t>(kBlockRows, bases - first));
    }
  }
}

// The share of equal bits.
float hamming_match_score(const uint32_t *query, const uint32_t *base, int words) {
  uint64_t differing = 0;
  for (int i = 0; i < words; ++i) differing += __builtin_popcount(query[i] ^ base[i]);
  const uint64_t bits = uint64_t{32} * words;
  return static_cast<float>(bits - differing) / static_cast<float>(bits);
}

void scoreBits(const Pairing &pairing, float *) {
  for (int q = 0; q < pairing.query.count; ++q) {
    float *const scores = pairing.scoresOf(q);
    for (int b = 0; b < pairing.base.count; ++b)
      scores[b] = hamming_match_score(pairing.query.row<uint32_t>(q), pairing.base.row<uint32_t>(b), pairing.length);
  }
}

template <bool kClamps>
Scorer cosineScorer(kepo_matrix_t query) {
  if (KEPO_Matrix_Type(query) == KEPO_MATRIX_32F) return {scorePairs<FloatMeasure<Products>>};
  return {scorePairs<FixedPointCosine<kClamps>>};
}

float biasOf(kepo_matrix_t matrix) {
  float scale = 1, bias = 0;
  KEPO_Matrix_GetScaleAndBias(matrix, &scale, &bias);
  return bias;
}

}  // namespace

int AlgUtilsACCUnit::FeatureMatch_Hamming(kepo_matrix_t queries, kepo_matrix_t bases, kepo_matrix_t table,
                                          kepo_matrix_t scores, Param *ctrl) {
  ALG_CHECK(KEPO_Matrix_Type(queries) == KEPO_Matrix_Type(bases) && KEPO_Matrix_Type(queries) == KEPO_MATRIX_32S);
  const ScoreCall call{queries, bases, table, scores, *ctrl};
  if (const char *const flaw = flawOf(call)) return ALG_BAD_PARAMETER(flaw);
  if (ctrl->match_size > INT32_MAX) return -1;
  return writeScores(*this, call, {scoreBits});
}

int AlgUtilsACCUnit::FeatureMatch_Cosdist(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                          kepo_matrix_t scores, Param *ctrl) {
  ALG_CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(base)));
  ALG_CHECK(KEPO_Matrix_Type(query) == KEPO_MATRIX_32F ||
            KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_16S);
  const ScoreCall call{query, base, table, scores, *ctrl};
  if (const char *const flaw = flawOf(call)) return ALG_BAD_PARAMETER(flaw);
  return writeScores(*this, call, cosineScorer<false>(query));
}

int AlgUtilsACCUnit::FeatureMatch_Euclid(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t, kepo_matrix_t scores,
                                         Param *ctrl) {
  ALG_CHECK(KEPO_Matrix_Type(query) == KEPO_Matrix_Type(scores));
  const ScoreCall call{query, base, nullptr, scores, *ctrl};
  if (const char *const flaw = flawOf(call)) return ALG_BAD_PARAMETER(flaw);
  ALG_CHECK(KEPO_Matrix_Type(base) == KEPO_MATRIX_32F);
  return writeScores(*this, call, {scorePairs<FloatMeasure<SquaredDifferences>>});
}

int AlgUtilsACCUnit::FeatureMatch_CosdistWithTopN(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                                  kepo_matrix_t *top_scores, kepo_matrix_t *top_index, Param *ctrl,
                                                  uint32_t top_number, float score_thresh) {
  ALG_CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(base)));
  ALG_CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_32F ||
            KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_16S);
  const uint32_t type = KEPO_Matrix_Type(query);
  if (KEPO_MATRIX_TYPE_BASE(type) == KEPO_MATRIX_32F) ALG_CHECK(KEPO_Matrix_Type(query) == KEPO_MATRIX_32F);
  if (type == KEPO_MATRIX_16S) {
    ALG_CHECK_TEXT(biasOf(query) == 0, "query_bias == 0.0");
    ALG_CHECK_TEXT(biasOf(base) == 0, "base_bias == 0.0");
  }
  const TopCall call{query, base, table, top_scores, top_index, *ctrl, top_number, score_thresh};
  if (const char *const flaw = flawOf(call)) return ALG_BAD_PARAMETER(flaw);
  return writeBestMatches(*this, call, cosineScorer<true>(query));
}

// No unit has this operation.
int AlgUtilsACCUnit::FeatureMatch_EuclidWithTopN(kepo_matrix_t, kepo_matrix_t, kepo_matrix_t, kepo_matrix_t *,
                                                 kepo_matrix_t *, Param *, uint32_t, float) {
  return -1;
}
