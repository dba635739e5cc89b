// Cosines and Euclidean distances of float features. All other types are left to the next unit.
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/features/matching/cosdist_kernels_arm.h"
#include "algutils/src/algutils/acc_unit/arm/features/matching/euclid_kernels_arm.h"

namespace {

using namespace yra::matching;

// Scores float query features against float base features, by cosine or by Euclidean distance.
// Each entry point answers -1 for other element types and for a call that flawOf() objects to, and
// hands the rest to writeScores() or writeBestMatches() with a Scorer. A Scorer pairs a kernel
// with the function that sizes its work floats, so both have to judge a Pairing alike.
bool areFloats(kepo_matrix_t query, kepo_matrix_t base) {
  return KEPO_Matrix_Type(query) == KEPO_MATRIX_32F && KEPO_Matrix_Type(base) == KEPO_MATRIX_32F;
}

int typesNotTaken(const yra::Where &where) {
  ALG_LOG_INFO_AT(where,
                  "query matrix type is not KEPO_MATRIX_32F and KEPO_MATRIX_16F, or query matrix type is not equal "
                  "base matrix type \n");
  return -1;
}

// The packed kernel loads four elements at a time and has no step for a remainder, so a length of
// 30 must go to the panels, while 32 is packed.
bool packsQueries(const Pairing &pairing) {
  return pairing.length > 23 && pairing.length % 4 == 0;
}

void featurematch_cosdist(const Pairing &pairing, float *work) {
  (packsQueries(pairing) ? scorePackedQueries : scoreQueryPanels)(pairing, work);
}

// Has to branch as featurematch_cosdist() does, which packs into these floats. Ten queries of
// length 128 need 8 * 128 = 1024, as the last two are scored in place.
uint64_t cosineWorkFloats(const Pairing &pairing) {
  return packsQueries(pairing) ? packedQueryFloats(pairing.query.count, pairing.length) : queryPanelFloats(pairing);
}

void reportNoBlock() {
  const yra::Where as{"euclid_dist_float_arm", __LINE__};
  ALG_LOG_ERR_AT(as, "base_pack_data malloc error!\n");
}

constexpr Scorer kCosine{featurematch_cosdist, cosineWorkFloats};
constexpr Scorer kEuclid{euclid_dist_float_arm, euclidWorkFloats, reportNoBlock};

}  // namespace

int AlgUtilsACCUnit_ARM::FeatureMatch_Cosdist(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                              kepo_matrix_t scores, Param *ctrl) {
  if (!areFloats(query, base)) return typesNotTaken(YRA_HERE);
  const ScoreCall call{query, base, table, scores, *ctrl};
  return flawOf(call) ? -1 : writeScores(*this, call, kCosine);
}

int AlgUtilsACCUnit_ARM::FeatureMatch_CosdistWithTopN(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                                      kepo_matrix_t *top_scores, kepo_matrix_t *top_index, Param *ctrl,
                                                      uint32_t top_number, float score_thresh) {
  if (!areFloats(query, base)) return typesNotTaken(YRA_HERE);
  const TopCall call{query, base, table, top_scores, top_index, *ctrl, top_number, score_thresh};
  return flawOf(call) ? -1 : writeBestMatches(*this, call, kCosine);
}

int AlgUtilsACCUnit_ARM::FeatureMatch_Euclid(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t,
                                             kepo_matrix_t scores, Param *ctrl) {
  // The table argument is dropped, and other element types return -1 without the log line of the
  // cosine calls.
  const ScoreCall call{query, base, nullptr, scores, *ctrl};
  return !areFloats(query, base) || flawOf(call) ? -1 : writeScores(*this, call, kEuclid);
}
