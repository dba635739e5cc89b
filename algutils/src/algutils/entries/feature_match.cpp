// The entry points that compare features with a gallery: the caller's matrix, or a database kept in a handle.
#include <memory>
#include <new>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/common/matching/matching.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

using yra::activeRange;
using yra::matching::Param;

// Null is a valid table and means there is none to check. A given one must have a single
// dimension; its length and element type are not looked at here.
int checkTable(const yra::Where &where, kepo_matrix_t table) {
  if (!table) return 0;
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(table));
  ALG_CHECK_IN(where, 1 == KEPO_Matrix_Ndims(table));
  return 0;
}

// The scores have one column for each base row and at least one row for each active query row.
// With 10 active queries against 1000 base rows, a 10 x 1000 matrix fits, and so does 32 x 1000,
// but 10 x 1024 does not.
int checkScoreShapes(const yra::Where &where, kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t scores,
                     const Param *ctrl) {
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(query) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(base) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(scores) == 2);
  // The column count is signed, so it is cast to compare like with like. A match_size below the
  // width is allowed: 256 passes for features of 512 columns.
  ALG_CHECK_AT(where, ctrl->match_size <= static_cast<uint32_t>(KEPO_Matrix_Cols(query)),
               "ctrl->match_size <= (yra_uint32_t)KEPO_Matrix_Cols(query)");
  // The active query rows must start at 0 because ZQYRA_ALG_Utils_FeatureMatch later marks the
  // scores active from row 0 for the same number of rows.
  ALG_CHECK_AT(where, activeRange(query, 0).start == 0, "acvtive_query_row_start == 0");
  // Rows of the query may be narrowed by an active range, but columns may not, neither here nor in
  // the base: a feature is compared from its first column.
  ALG_CHECK_AT(where, activeRange(query, 1).length == KEPO_Matrix_Cols(query),
               "acvtive_query_col_length == KEPO_Matrix_Cols(query)");
  ALG_CHECK_AT(where, activeRange(base, 1).length == KEPO_Matrix_Cols(base),
               "acvtive_base_col_length == KEPO_Matrix_Cols(base)");
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(query) > 0);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(query) > 0);
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(base) > 0);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(base) > 0);
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(query) == KEPO_Matrix_Cols(base));
  // Only the active rows count here, so a score matrix can be smaller than the full query and can
  // also have rows to spare.
  ALG_CHECK_AT(where, activeRange(query, 0).length <= KEPO_Matrix_Rows(scores),
               "acvtive_query_row_length <= KEPO_Matrix_Rows(scores)");
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(base) == KEPO_Matrix_Cols(scores));
  return 0;
}

// Distances go into one pair of matrices for all queries.
int checkTopMatrices(const yra::Where &where, const kepo_matrix_t *top_scores, const kepo_matrix_t *top_index) {
  // The caller has to have tested top_index already, since only top_scores is tested here. Just
  // element 0 of either array is read, so an array of one is enough for this form.
  ALG_CHECK_AT(where, top_scores, "top_scores != NULL");
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(top_scores[0]) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(top_scores[0]));
  ALG_CHECK_IN(where, KEPO_Matrix_Type(top_scores[0]) == KEPO_MATRIX_32F);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(top_index[0]) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(top_index[0]));
  ALG_CHECK_IN(where, KEPO_Matrix_Type(top_index[0]) == KEPO_MATRIX_32S);
  return 0;
}

}  // namespace

// The handles are shown to be valid before checkScoreShapes asks for their sizes, and ctrl is
// tested before its fields are read. After a successful run the scores' active range tells the
// caller which rows were filled.
int ZQYRA_ALG_Utils_FeatureMatch(void *handle, kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                 kepo_matrix_t scores, Param *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(query));
  ALG_CHECK(KEPO_Matrix_Is_Valid(base));
  ALG_CHECK_STATUS(checkTable(YRA_HERE, table));
  ALG_CHECK(KEPO_Matrix_Is_Valid(scores));
  ALG_CHECK(ctrl != NULL);
  // The mode is used as an index into kByMode further down, so no other value may get past this
  // line.
  ALG_CHECK(ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS ||
            ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_HAMMING ||
            ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_EUCLID);
  ALG_CHECK(ctrl->table_mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TABLE_NEAREST_NEIGHBOUR);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK_STATUS(checkScoreShapes(YRA_HERE, query, base, scores, ctrl));
  // The Euclidean mode takes no table; the other two modes may have one or leave it null.
  if (ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_EUCLID) ALG_CHECK(table == NULL);
  ALG_CHECK_ROWS(query);
  ALG_CHECK_ROWS(base);
  ALG_CHECK_ROWS(scores);

  // The order of the entries must agree with the numeric values of the mode constants, because
  // ctrl->mode picks the entry directly. A new mode needs its place here as well as in the check
  // above.
  constexpr decltype(&AlgUtilsPlatform::FeatureMatch_Cosdist) kByMode[] = {&AlgUtilsPlatform::FeatureMatch_Cosdist,
                                                                           &AlgUtilsPlatform::FeatureMatch_Hamming,
                                                                           &AlgUtilsPlatform::FeatureMatch_Euclid};
  const int status = algutils::run(handle, kByMode[ctrl->mode], query, base, table, scores, ctrl);
  // With 10 active queries and a 32-row matrix, rows 0 to 9 become the active ones. On a negative
  // status the range stays as the caller set it.
  if (status >= 0) KEPO_Matrix_SetActiveRange(scores, 0, 0, activeRange(query, 0).length);
  return status;
}

// Two layouts of the results share this entry point. The Euclidean mode writes to the first matrix
// of each array and is sent off early; what remains goes through TopCall and the cosine method.
// The checks above the branch hold for both.
int ZQYRA_ALG_Utils_FeatureMatchWithTopN(void *handle, kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                         kepo_matrix_t *top_scores, kepo_matrix_t *top_index, Param *ctrl,
                                         uint32_t top_number, float score_thresh) {
  ALG_CHECK(handle != NULL);
  // This serves both branches, and checkTopMatrices relies on it when it reads top_index[0].
  ALG_CHECK(top_index != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(query));
  ALG_CHECK(KEPO_Matrix_Is_Valid(base));
  ALG_CHECK_STATUS(checkTable(YRA_HERE, table));
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK_STATUS(yra::matching::checkTopOperands(YRA_HERE, query, base, ctrl));
  if (ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_EUCLID) {
    ALG_CHECK_STATUS(checkTopMatrices(YRA_HERE, top_scores, top_index));
    // The Euclidean method receives top_number as the caller gave it, while the branch below
    // passes a clamped one.
    return algutils::run(handle, &AlgUtilsPlatform::FeatureMatch_EuclidWithTopN, query, base, table, top_scores,
                         top_index, ctrl, top_number, score_thresh);
  }
  // The arguments are gathered once so that checkTopVectors and clampedTopNumber judge the very
  // same call. The order of the values must follow the fields of TopCall.
  const yra::matching::TopCall call{query, base, table, top_scores, top_index, *ctrl, top_number, score_thresh};
  ALG_CHECK_STATUS(yra::matching::checkTopVectors(YRA_HERE, call));
  ALG_CHECK_ROWS(query);
  ALG_CHECK_ROWS(base);
  return algutils::run(handle, &AlgUtilsPlatform::FeatureMatch_CosdistWithTopN, query, base, table, top_scores,
                       top_index, ctrl, yra::matching::clampedTopNumber(call), score_thresh);
}

// The new record belongs to this function until the platform has accepted it, and to the caller
// afterwards, who gives it back through ZQYRA_ALG_Utils_FeatureMatch_Destroy.
int ZQYRA_ALG_Utils_FeatureMatch_Create(FeatureMatchHandle **fm_handle,
                                        zqyra_alg_utils_feature_match_create_param_tag *param, void *algutils_handle) {
  ALG_CHECK(fm_handle != NULL);
  *fm_handle = nullptr;
  // The output has been cleared by now, so a failure from here on leaves the caller with a null
  // handle and not with an old value.
  ALG_CHECK(algutils_handle != NULL);
  ALG_CHECK(param != NULL);
  // The nothrow form turns a lack of memory into a null pointer, answered with -1 below, so no
  // exception leaves the entry point. The record keeps algutils_handle because the later calls
  // receive only the record and find their platform through it.
  std::unique_ptr<FeatureMatchHandle> database(new (std::nothrow) FeatureMatchHandle{nullptr, algutils_handle});
  if (!database) return -1;
  // The platform method wants the address of a pointer, which a unique_ptr does not give, so a
  // plain copy is passed. The caller gets the pointer held by database and not this copy, so the
  // method must fill in the record it is handed and not replace it.
  FeatureMatchHandle *record = database.get();
  const int status = algutils::run(algutils_handle, &AlgUtilsPlatform::FeatureMatch_Create, &record, param);
  // On failure the unique_ptr frees the record. Only negative values count as failure; a positive
  // status is reported as 0.
  if (status < 0) return status;
  *fm_handle = database.release();
  return 0;
}

int ZQYRA_ALG_Utils_FeatureMatch_Destroy(FeatureMatchHandle *fm_handle) {
  ALG_CHECK(fm_handle != NULL);
  // Taking ownership here means the record is deleted when the function returns, after the
  // platform has finished with it and whatever status it gave. The caller must not use the handle
  // again, even after a failure.
  const std::unique_ptr<FeatureMatchHandle> database(fm_handle);
  return algutils::run(fm_handle->algutils_handle, &AlgUtilsPlatform::FeatureMatch_Destroy, fm_handle);
}

// Only the handle and the matrix are tested here; count and id go to the platform method as they
// came.
int ZQYRA_ALG_Utils_FeatureMatch_AddBase(FeatureMatchHandle *fm_handle, kepo_matrix_t base, uint32_t count,
                                         uint32_t *id) {
  ALG_CHECK(fm_handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(base));
  return algutils::run(fm_handle->algutils_handle, &AlgUtilsPlatform::FeatureMatch_AddBase, fm_handle, base, count, id);
}

// The index matrix is a single column with one entry for each row of base, so 20 replaced features
// need a 20 x 1 matrix.
int ZQYRA_ALG_Utils_FeatureMatch_Update(FeatureMatchHandle *fm_handle, kepo_matrix_t base, kepo_matrix_t idx) {
  ALG_CHECK(fm_handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(base));
  ALG_CHECK(KEPO_Matrix_Is_Valid(idx));
  ALG_CHECK(KEPO_Matrix_Rows(base) == KEPO_Matrix_Rows(idx));
  ALG_CHECK(KEPO_Matrix_Cols(idx) == 1);
  return algutils::run(fm_handle->algutils_handle, &AlgUtilsPlatform::FeatureMatch_Update, fm_handle, base, idx);
}

// The shapes, the mode and top_number are passed on as given, without the clamping that
// ZQYRA_ALG_Utils_FeatureMatchWithTopN applies.
int ZQYRA_ALG_Utils_FeatureMatch_Search(FeatureMatchHandle *fm_handle, kepo_matrix_t query, kepo_matrix_t table,
                                        kepo_matrix_t *top_scores, kepo_matrix_t *top_index, Param *ctrl,
                                        uint32_t top_number, float score_thresh) {
  ALG_CHECK(fm_handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(query));
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK_STATUS(checkTable(YRA_HERE, table));
  return algutils::run(fm_handle->algutils_handle, &AlgUtilsPlatform::FeatureMatch_Search, fm_handle, query, table,
                       top_scores, top_index, ctrl, top_number, score_thresh);
}

int ZQYRA_ALG_Utils_FeatureMatch_GetFeatures(FeatureMatchHandle *fm_handle, kepo_matrix_t idx, kepo_matrix_t feature) {
  ALG_CHECK(fm_handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(idx));
  ALG_CHECK(KEPO_Matrix_Is_Valid(feature));
  return algutils::run(fm_handle->algutils_handle, &AlgUtilsPlatform::FeatureMatch_GetFeatures, fm_handle, idx,
                       feature);
}
