// The checks of the feature matchers that entry points and kernels share.
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/matching/matching.h"

#define CHECK(condition) ALG_CHECK_AT(where, condition, #condition)
#define FLAW_UNLESS(condition) \
  if (!(condition)) return #condition

namespace yra::matching {
namespace {

bool hasPlainRows(kepo_matrix_t matrix) {
  const int32_t step = KEPO_Matrix_Step(matrix);
  return step > 0 && step % KEPO_Matrix_ElementSize(matrix) == 0;
}

const char *flawOfInputs(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table) {
  FLAW_UNLESS(hasPlainRows(query) && hasPlainRows(base));
  FLAW_UNLESS(KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(query)) == 1);
  FLAW_UNLESS(KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(base)) == 1);
  if (table) FLAW_UNLESS(KEPO_Matrix_Type(table) == KEPO_MATRIX_32F);
  return nullptr;
}

const char *flawOfRoom(const TopCall &call, int i) {
  kepo_matrix_t *const top_scores = call.top_scores, *const top_index = call.top_index;
  const int entries = call.top_number > 0 ? static_cast<int>(clampedTopNumber(call)) : activeRange(call.base, 0).length;
  FLAW_UNLESS(entries <= KEPO_Matrix_Size(top_index[i], 0));
  if (top_scores) FLAW_UNLESS(entries <= KEPO_Matrix_Size(top_scores[i], 0));
  return nullptr;
}

}  // namespace

const char *flawOf(const ScoreCall &call) {
  const kepo_matrix_t scores = call.scores;
  FLAW_UNLESS(KEPO_Matrix_Type(scores) == KEPO_MATRIX_32F);
  FLAW_UNLESS(hasPlainRows(scores));
  return flawOfInputs(call.query, call.base, call.table);
}

const char *flawOf(const TopCall &call) {
  const int queries = activeRange(call.query, 0).length;
  for (int i = 0; i < queries; ++i) {
    if (const char *const flaw = flawOfRoom(call, i)) return flaw;
  }
  return flawOfInputs(call.query, call.base, call.table);
}

int checkTopOperands(const Where &where, kepo_matrix_t query, kepo_matrix_t base, const Param *ctrl) {
  CHECK((ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS) ||
        (ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_EUCLID));
  CHECK(ctrl->table_mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TABLE_NEAREST_NEIGHBOUR);
  for (size_t i = 0; i < std::size(ctrl->reserved); ++i) CHECK(ctrl->reserved[i] == 0);
  CHECK(KEPO_Matrix_Ndims(query) == 2);
  CHECK(KEPO_Matrix_Ndims(base) == 2);
  ALG_CHECK_AT(where, ctrl->match_size <= static_cast<uint32_t>(KEPO_Matrix_Cols(query)),
               "ctrl->match_size <= (yra_uint32_t)KEPO_Matrix_Cols(query)");
  CHECK(KEPO_Matrix_Cols(query) == KEPO_Matrix_Cols(base));
  ALG_CHECK_AT(where, activeRange(query, 0).start == 0, "acvtive_query_row_start == 0");
  ALG_CHECK_AT(where, activeRange(query, 0).length > 0, "acvtive_query_row_length > 0");
  ALG_CHECK_AT(where, activeRange(query, 1).length == KEPO_Matrix_Cols(query),
               "acvtive_query_col_length == KEPO_Matrix_Cols(query)");
  ALG_CHECK_AT(where, activeRange(base, 1).length == KEPO_Matrix_Cols(base),
               "acvtive_base_col_length == KEPO_Matrix_Cols(base)");
  return 0;
}

int checkTopVectors(const Where &where, const TopCall &call) {
  kepo_matrix_t *const top_scores = call.top_scores, *const top_index = call.top_index;
  ALG_CHECK_AT(where, activeRange(call.base, 0).start == 0, "base_start == 0");
  const int queries = activeRange(call.query, 0).length, number = static_cast<int>(clampedTopNumber(call));
  for (int i = 0; i < queries; ++i) {
    if (top_scores) {
      CHECK(KEPO_Matrix_Ndims(top_scores[i]) == 1);
      CHECK(KEPO_Matrix_Is_Valid(top_scores[i]));
      CHECK(KEPO_Matrix_Type(top_scores[i]) == KEPO_MATRIX_32F);
    }
    CHECK(KEPO_Matrix_Is_Valid(top_index[i]));
    CHECK(KEPO_Matrix_Ndims(top_index[i]) == 1);
    CHECK(KEPO_Matrix_Type(top_index[i]) == KEPO_MATRIX_32S);
    ALG_CHECK_AT(where, number <= KEPO_Matrix_Size(top_index[i], 0), "(int)top_number_tmp <= top_index_sizes[0]");
    if (const char *const flaw = flawOfRoom(call, i)) return ALG_BAD_PARAMETER_AT(where, flaw);
  }
  return 0;
}

}  // namespace yra::matching
