// A gallery of features: a matrix of fixed capacity whose active rows are the stored ones. An id is a row number.
#include <algorithm>
#include <cstring>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_owner.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/matching/matching.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

// Logs under the database's own module tag and gives -1.
#define DATABASE_FAILURE_AT(where, ...)                                                            \
  (ZQYRA_ALG_Log_GetModuleLevel("vorpane") >= ZQYRA_ALG_LOG_ERROR &&                               \
       ZQYRA_ALG_Log_Print("vorpane", "Error", __FILE__, __LINE__, (where).function, __VA_ARGS__), \
   -1)
#define DATABASE_FAILURE(...) DATABASE_FAILURE_AT((YRA_HERE), __VA_ARGS__)
// Needs a variable called where in scope, so that a failure is reported for the method that
// called, not for the helper.
#define CHECK(condition) ALG_CHECK_AT(where, condition, #condition)

namespace {

using yra::Access;
using yra::Extent;
using yra::MatrixWindow;

// The active range is the only record of how many rows are in use. It also gives the number of
// rows to take from a matrix that is being added.
int storedRows(kepo_matrix_t database) {
  return yra::activeRange(database, 0).length;
}

// Works on a copy of the window, so the caller's stays as it was and can be used again for the
// next row. There is no bounds check here: callers compare counts or ids with the limits first.
MatrixWindow rowsOf(MatrixWindow window, int first, int count) {
  window.data += first * window.steps[0];
  window.sizes[0] = count;
  return window;
}

// An empty database takes the scale and bias of what is added; later rows must have the same.
int update_and_check_scale_bias(kepo_matrix_t added, kepo_matrix_t database) {
  float scale, bias, addedScale, addedBias;
  KEPO_Matrix_GetScaleAndBias(database, &scale, &bias);
  KEPO_Matrix_GetScaleAndBias(added, &addedScale, &addedBias);
  // The database has one scale and bias for all its rows, so they can change only while it is
  // empty. This happens before the callers check capacity or ids, so a call refused later may
  // already have set them; the next one on an empty database sets them again.
  if (storedRows(database) == 0) return KEPO_Matrix_SetScaleAndBias(database, addedScale, addedBias);
  // Compared exactly, as even a small difference would give the stored integers another meaning.
  if (scale == addedScale && bias == addedBias) return 0;
  return DATABASE_FAILURE("database_scale: (%f) != add_scale: (%f) || database_bias: (%f) != add_bias: (%f)\n", scale,
                          addedScale, bias, addedBias);
}

// The ids are null for rows that are appended.
int admitRows(const yra::Where &where, kepo_matrix_t base, kepo_matrix_t idx, kepo_matrix_t database_matrix) {
  CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(base)) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(database_matrix)));
  CHECK(KEPO_Matrix_Cols(base) == KEPO_Matrix_Cols(database_matrix));
  if (idx) CHECK(KEPO_Matrix_Type(idx) == KEPO_MATRIX_32S);
  CHECK(KEPO_Matrix_Type(base) == KEPO_Matrix_Type(database_matrix));
  // Only 16S rows depend on a scale; 32F rows are taken as they are.
  if (KEPO_Matrix_Type(base) == KEPO_MATRIX_16S && update_and_check_scale_bias(base, database_matrix) != 0)
    return DATABASE_FAILURE_AT(where, "update_and_check_scale_bias failed\n");
  // The callers copy from row 0 of the whole matrix, so with an active range that starts later
  // they would take the wrong rows.
  ALG_CHECK_AT(where, yra::activeRange(base, 0).start == 0, "start == 0");
  return 0;
}

// One id in each row of a matrix.
class Ids {
 public:
  // The ids are viewed as bytes and loaded as int32, so callers check for KEPO_MATRIX_32S before.
  // A failed view makes the object false.
  explicit Ids(kepo_matrix_t idx) : view_(yra::readView<uint8_t>(idx)) {}
  explicit operator bool() const { return static_cast<bool>(view_); }
  int size() const { return view_.size(0); }
  int32_t operator[](int row) const { return yra::load<int32_t>(view_.at(row)); }

  // These bounds suit an empty list: min passes the test for negative ids, and max + 1 is 0 rows.
  // As min starts at 0, ids 5 and 9 give 0 and 9; it serves only to find negative ones.
  struct Range {
    int32_t min = 0, max = -1;
  };
  Range rangeOfFirst(int count) const {
    Range range;
    for (int row = 0; row < count; ++row)
      range = {std::min(range.min, (*this)[row]), std::max(range.max, (*this)[row])};
    return range;
  }

 private:
  const yra::MatrixView<const uint8_t> view_;
};

}  // namespace

int AlgUtilsACCUnit::FeatureMatch_Create(FeatureMatchHandle **fm_handle,
                                         zqyra_alg_utils_feature_match_create_param_tag *param) {
  if (param->mode != ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS)
    return DATABASE_FAILURE("not support mode: %d, just support COSINE!!! \n", param->mode);
  if (param->data_type != KEPO_MATRIX_16S && param->data_type != KEPO_MATRIX_32F)
    return DATABASE_FAILURE("not support data_type: %d, just support 32F or 16S!!! \n", param->data_type);

  // Owns the matrix until release(), so the early return below leaves nothing behind.
  yra::OwnedMatrix database;
  KEPO_Matrix_Create(database.slot(), param->base_max_num, param->feature_length, 0, param->data_type, nullptr, nullptr,
                     0);
  // A failed creation and a failed view both end as a null view, so one test covers them.
  const auto rows = database ? yra::writeView<uint8_t>(database) : yra::MatrixView<uint8_t>();
  if (!rows) {
    return DATABASE_FAILURE("KEPO_Matrix_Create failed!!! base_max_num: %d, feature_length: %d, data_type: %d \n",
                            param->base_max_num, param->feature_length, param->data_type);
  }
  // An update may skip rows, which are searched from then on.
  memset(rows.data(), 0, rows.rows() * rows.step());
  // All rows exist from the start, but none counts as stored until it is added or updated.
  KEPO_Matrix_SetActiveRange(database, 0, 0, 0);
  (*fm_handle)->base = database.release();
  return 0;
}

int AlgUtilsACCUnit::FeatureMatch_Destroy(FeatureMatchHandle *fm_handle) {
  if (fm_handle->base) KEPO_Matrix_Destroy(fm_handle->base);
  // Makes a second call do nothing.
  fm_handle->base = nullptr;
  return 0;
}

// The active rows of the base are added, whatever the count says. The id is that of the first.
int AlgUtilsACCUnit::FeatureMatch_AddBase(FeatureMatchHandle *fm_handle, kepo_matrix_t base, uint32_t, uint32_t *id) {
  const kepo_matrix_t database = fm_handle->base;
  ALG_CHECK_STATUS(admitRows(YRA_HERE, base, nullptr, database));
  const int stored = storedRows(database), added = storedRows(base), capacity = KEPO_Matrix_Rows(database);
  // Written as a subtraction so that no sum can overflow. With 990 of 1000 rows stored, 10 more
  // fit and 11 are refused as a whole.
  if (added > capacity - stored) {
    return DATABASE_FAILURE("current_database_num: (%d) + add_base_num: (%d) > max_database_num: (%d)\n", stored, added,
                            capacity);
  }
  const MatrixWindow from = yra::openMatrix(base, Access::read, Extent::whole);
  // Opened whole, because the new rows lie behind the active ones.
  const MatrixWindow to = yra::openMatrix(database, Access::readWrite, Extent::whole);
  if (!from.data || !to.data) return -1;
  if (added > 0) yra::copy_strided_dims(rowsOf(from, 0, added), rowsOf(to, stored, added));
  // When nothing was added this is the row that the next add will fill.
  if (id) *id = stored;
  // Comes last, so that rows count as stored only after they have been copied.
  return KEPO_Matrix_SetActiveRange(database, 0, 0, stored + added);
}

// Overwrites rows by id. An id may also lie beyond the stored rows, up to the capacity, and the
// active range then grows to include it.
int AlgUtilsACCUnit::FeatureMatch_Update(FeatureMatchHandle *fm_handle, kepo_matrix_t base, kepo_matrix_t idx) {
  const kepo_matrix_t database = fm_handle->base;
  ALG_CHECK_STATUS(admitRows(YRA_HERE, base, idx, database));
  const Ids ids(idx);
  if (!ids) return -1;
  const int count = storedRows(base), lastRow = KEPO_Matrix_Rows(database) - 1;
  // Ids beyond the number of features are allowed, and neither checked nor used.
  ALG_CHECK(count <= ids.size());
  // Every id in use is checked before the first copy, so one bad id leaves all stored rows
  // unchanged.
  const Ids::Range range = ids.rangeOfFirst(count);
  ALG_CHECK_TEXT(range.min >= 0, "id >= 0");
  if (range.max > lastRow)
    return DATABASE_FAILURE("current_max_matrix_id: (%d) > max_database_id: (%d)\n", range.max, lastRow);

  const MatrixWindow from = yra::openMatrix(base, Access::read, Extent::whole);
  const MatrixWindow to = yra::openMatrix(database, Access::readWrite, Extent::whole);
  if (!from.data || !to.data) return -1;
  // Copied in order, so of features with the same id the last one stays.
  for (int row = 0; row < count; ++row) yra::copy_strided_dims(rowsOf(from, row, 1), rowsOf(to, ids[row], 1));
  // The range never shrinks. With 3 rows stored, ids 1 and 7 make 8 active rows, and 3 to 6 are
  // then active without having been given a feature by this call.
  return KEPO_Matrix_SetActiveRange(database, 0, 0, std::max(range.max + 1, storedRows(database)));
}

int AlgUtilsACCUnit::FeatureMatch_GetFeatures(FeatureMatchHandle *fm_handle, kepo_matrix_t idx, kepo_matrix_t feature) {
  const kepo_matrix_t database_matrix = fm_handle->base;
  ALG_CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(feature)) ==
            KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(database_matrix)));
  ALG_CHECK(KEPO_Matrix_Cols(feature) == KEPO_Matrix_Cols(database_matrix));
  ALG_CHECK(KEPO_Matrix_Type(idx) == KEPO_MATRIX_32S);
  ALG_CHECK(KEPO_Matrix_ElementSize(feature) == KEPO_Matrix_ElementSize(database_matrix));
  // There must be an id for each feature row, as the copy runs over the rows of feature.
  ALG_CHECK(KEPO_Matrix_Rows(feature) <= KEPO_Matrix_Size(idx, 0));
  const Ids ids(idx);
  if (!ids) return -1;
  // Unlike in an update all ids are checked, so a bad one fails the call even if feature has no
  // row for it.
  const Ids::Range range = ids.rangeOfFirst(ids.size());
  // The limit is what is stored, not the capacity. An empty database gives -1, which refuses every
  // id.
  const int lastStored = storedRows(database_matrix) - 1;
  ALG_CHECK_TEXT(range.min >= 0, "id >= 0");
  if (range.max > lastStored)
    return DATABASE_FAILURE("current_idx_max_id: (%d) > max_database_id: (%d)\n", range.max, lastStored);

  const MatrixWindow from = yra::openMatrix(database_matrix, Access::read, Extent::active);
  const MatrixWindow to = yra::openMatrix(feature, Access::write, Extent::whole);
  if (!from.data || !to.data) return -1;
  for (int row = 0; row < to.sizes[0]; ++row) yra::copy_strided_dims(rowsOf(from, ids[row], 1), rowsOf(to, row, 1));
  return 0;
}

// Checks the operands against the database and leaves the search itself to
// FeatureMatch_CosdistWithTopN. The database matrix is passed on directly, not copied.
int AlgUtilsACCUnit::FeatureMatch_Search(FeatureMatchHandle *fm_handle, kepo_matrix_t query, kepo_matrix_t table,
                                         kepo_matrix_t *top_scores, kepo_matrix_t *top_index,
                                         zqyra_alg_utils_feature_match_param_tag *ctrl, uint32_t top_number,
                                         float score_thresh) {
  const kepo_matrix_t database_matrix = fm_handle->base;
  ALG_CHECK(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(query)) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(database_matrix)));
  ALG_CHECK(KEPO_Matrix_Cols(query) == KEPO_Matrix_Cols(database_matrix));
  ALG_CHECK(top_index != NULL);
  ALG_CHECK_STATUS(yra::matching::checkTopOperands(YRA_HERE, query, database_matrix, ctrl));
  // FeatureMatch_Create accepts no other mode, so a search must ask for the same.
  ALG_CHECK(ctrl->mode == ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS);
  ALG_CHECK_STATUS(yra::matching::checkTopVectors(
      YRA_HERE, {query, database_matrix, table, top_scores, top_index, *ctrl, top_number, score_thresh}));
  return FeatureMatch_CosdistWithTopN(query, database_matrix, table, top_scores, top_index, ctrl, top_number,
                                      score_thresh);
}
