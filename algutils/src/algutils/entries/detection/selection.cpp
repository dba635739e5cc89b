// Entry points that select from a network's outputs: the best entries, the features of regions, and the boxes that do
// not overlap better ones.
#include "algutils/src/algutils/entries/detection/detection_checks.h"

namespace {

using yra::Where;

// A row is a header, then one 32-bit index and one float for each entry, so 5 entries add 40 bytes
// to the header. With 0 entries it gives the header alone, which ZQYRA_ALG_Utils_TopN_result uses.
// The count is widened first so that large values do not wrap in 32 bits.
constexpr int64_t topnRowSize(uint32_t entries) {
  return sizeof(topn_result_row) + int64_t{entries} * (sizeof(int32_t) + sizeof(float));
}

// That they can be joined along dimension 1, which is then so long.
int checkTopnInputs(Where where, const kepo_matrix_t *in_data, int32_t in_num, int64_t &total_s1) {
  // All inputs are tested in a loop of their own, because the sizes of the first one are read next
  // as the reference for the rest.
  for (int32_t i = 0; i < in_num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(in_data[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(in_data[i]) <= 4 && KEPO_Matrix_Ndims(in_data[i]) >= 2);
  }
  const int s0 = yra::activeImages(in_data[0]).count();
  const int s2 = KEPO_Matrix_Size(in_data[0], 2), s3 = KEPO_Matrix_Size(in_data[0], 3);
  for (int32_t i = 0; i < in_num; ++i) {
    const auto [start, h] = yra::activeRange(in_data[i], 0);
    // The active images must begin at 0, so a count alone describes them from here on.
    ALG_CHECK_IN(where, start == 0);
    ALG_CHECK_IN(where, s0 == h);
    ALG_CHECK_IN(where, s2 == KEPO_Matrix_Size(in_data[i], 2));
    ALG_CHECK_IN(where, s3 == KEPO_Matrix_Size(in_data[i], 3));
    // Adds to what the caller passes in, so total_s1 must start at 0. Inputs of 10 and 20 along
    // dimension 1 give 30.
    total_s1 += KEPO_Matrix_Size(in_data[i], 1);
  }
  return 0;
}

// The splits may repeat along the joined dimension, but only in whole rounds: splits of 20 and 10
// make 30, so a total of 90 passes and 80 fails. split_num must be at least 1, or the remainder
// would be taken by zero.
int checkSplits(Where where, const uint32_t *split_array, uint32_t split_num, int64_t total_s1) {
  ALG_CHECK_IN(where, split_array != NULL);
  int64_t total_split = 0;
  for (uint32_t i = 0; i < split_num; ++i) {
    // Besides ruling out empty splits, this keeps the sum, the later divisor, above zero.
    ALG_CHECK_IN(where, split_array[i] > 0);
    total_split += split_array[i];
  }
  ALG_CHECK_IN(where, total_s1 % total_split == 0);
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_TopN_process(void *handle, const kepo_matrix_t *in_data, int32_t in_num, uint32_t split_num,
                                 const uint32_t *split_array, const uint32_t *top_number, const float *score_thresh,
                                 kepo_matrix_t result_mat) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(in_num > 0 && in_num <= 1024);
  ALG_CHECK(split_num <= 1024);
  ALG_CHECK(in_data != NULL);
  int64_t total_s1 = 0;
  ALG_CHECK_STATUS(checkTopnInputs(YRA_HERE, in_data, in_num, total_s1));
  // With 0 or 1 splits there is nothing to divide, and split_array may then be null.
  if (split_num >= 2) ALG_CHECK_STATUS(checkSplits(YRA_HERE, split_array, split_num, total_s1));
  ALG_CHECK(top_number != NULL);
  // Zero splits count as one over the whole dimension. top_number therefore needs at least one
  // entry, and the operation receives the raised number.
  split_num = std::max(split_num, 1u);
  for (uint32_t i = 0; i < split_num; ++i) ALG_CHECK(top_number[i] > 0);
  // All rows share one width, so the largest request decides: 5 and 10 entries need the header and
  // 80 bytes.
  const int64_t rowSize = topnRowSize(*std::max_element(top_number, top_number + split_num));
  ALG_CHECK(KEPO_Matrix_Is_Valid(result_mat));
  ALG_CHECK(KEPO_Matrix_Ndims(result_mat) == 2);
  ALG_CHECK_TEXT(algutils::bytesOfRow(result_mat) >= rowSize,
                 "(unsigned)KEPO_Matrix_Size(result_mat, 1) * KEPO_Matrix_ElementSize(result_mat) >= max_top_num * "
                 "(sizeof(int) + sizeof(float)) + 4 * sizeof(int)");
  const int64_t s0 = yra::activeImages(in_data[0]).count();
  // One row for each pair of image and split: 4 images with 2 splits need 8 rows.
  ALG_CHECK((unsigned)KEPO_Matrix_Size(result_mat, 0) >= s0 * split_num);

  yra::clearRows(result_mat);
  // The width has been tested above; what this adds is that the step is positive and a multiple of
  // 4, as the rows are made of 32-bit words.
  ALG_CHECK_STATUS(algutils::checkRowSize(YRA_HERE, result_mat, rowSize));
  return algutils::run(handle, &AlgUtilsPlatform::TopN, in_data, in_num, split_num, split_array, top_number,
                       score_thresh, result_mat);
}

// Searches the active rows one by one for the header with both indices and takes the first match.
// The pointers it returns lead into result_mat itself, so they can be used only as long as its
// memory is, and the caller must not free them.
int ZQYRA_ALG_Utils_TopN_result(kepo_matrix_t result_mat, uint32_t batchIndex, uint32_t splitIndex, uint32_t *topNumber,
                                float **topValues, int32_t **topIndex) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(result_mat));
  ALG_CHECK(topNumber != NULL);
  ALG_CHECK(topValues != NULL);
  ALG_CHECK(topIndex != NULL);
  int32_t start = 0, num = 0;
  const int s32Ret = KEPO_Matrix_GetActiveRange(result_mat, 0, &start, &num);
  ALG_CHECK(s32Ret == 0 && num > 0);
  // The header must fit before a row can be read as one; the entries are tested once their number
  // is known.
  ALG_CHECK_STATUS(algutils::checkRowSize(YRA_HERE, result_mat, topnRowSize(0)));
  for (int32_t r = 0; r < num; ++r) {
    auto *const row = static_cast<topn_result_row *>(KEPO_Matrix_Ptr(result_mat, r, 0));
    if (!row) return -1;
    if (row->batchIndex != batchIndex || row->splitIndex != splitIndex) continue;
    // topNumber comes from the matrix, so the row must be shown to hold that many entries before
    // pointers are formed. The indices follow the header and the values follow the indices: with 5
    // entries the values begin 20 bytes after the first index.
    ALG_CHECK_STATUS(algutils::checkRowSize(YRA_HERE, result_mat, topnRowSize(row->topNumber)));
    *topNumber = row->topNumber;
    *topIndex = reinterpret_cast<int32_t *>(row + 1);
    *topValues = reinterpret_cast<float *>(*topIndex + row->topNumber);
    return 0;
  }
  // No row matched, and the three outputs have not been written.
  ALG_LOG_ERR("can't find the batchIndex:%d splitIndex:%d form mat:%p\n", batchIndex, splitIndex,
              static_cast<void *>(result_mat));
  return -1;
}

int ZQYRA_ALG_Utils_RoiAlign(void *handle, const kepo_matrix_t src[2], kepo_matrix_t dst,
                             const zqyra_alg_utils_roialign_param_tag *roi_align_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src[0]));
  ALG_CHECK(KEPO_Matrix_Is_Valid(src[1]));
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(roi_align_param != NULL);
  ALG_CHECK(4 == KEPO_Matrix_Ndims(src[0]));
  ALG_CHECK(2 <= KEPO_Matrix_Ndims(src[1]));
  ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(src[0]));
  ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(src[1]));
  ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(dst));
  // Pooled sizes run from 1 to 56 in both directions.
  ALG_CHECK(roi_align_param->pooled_h > 0 && roi_align_param->pooled_h < 57);
  ALG_CHECK(roi_align_param->pooled_w > 0 && roi_align_param->pooled_w < 57);
  // Both ends are excluded: 0.0625 passes, 1 does not.
  ALG_CHECK(roi_align_param->spatial_scale > 0 && roi_align_param->spatial_scale < 1);
  ALG_CHECK(roi_align_param->sampling_ratio == 0 ||
            (roi_align_param->sampling_ratio > 0 && roi_align_param->sampling_ratio < 10));

  yra::clearRows(dst);
  for (const kepo_matrix_t matrix : {src[0], src[1], dst}) ALG_CHECK(yra::isTensorOf(matrix, KEPO_MATRIX_32F));
  return algutils::run(handle, &AlgUtilsPlatform::RoiAlign, src, dst, roi_align_param);
}

int ZQYRA_ALG_Utils_Multiclass_Nms(void *handle, const kepo_matrix_t src[2], kepo_matrix_t dst, kepo_matrix_t index,
                                   const zqyra_alg_utils_multiclass_nms_param_tag *multiclass_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(multiclass_param != NULL);
  ALG_CHECK(3 == KEPO_Matrix_Ndims(src[0]) || 2 == KEPO_Matrix_Ndims(src[0]));
  ALG_CHECK(3 == KEPO_Matrix_Ndims(src[1]));
  ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(src[0]));
  ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(src[1]));
  // index matters only when it is asked for; otherwise it is passed on untested and may be null.
  if (multiclass_param->output_index) {
    ALG_CHECK(index != NULL);
    ALG_CHECK(KEPO_Matrix_Is_Valid(index));
    ALG_CHECK(KEPO_Matrix_Ndims(index) == 1);
    ALG_CHECK(KEPO_Matrix_Type(index) == KEPO_MATRIX_32S);
  }
  ALG_CHECK(KEPO_Matrix_Size(src[0], 2) == 4 || KEPO_Matrix_Size(src[0], 2) == 8);
  // Both tensors must speak of the same number of boxes: 1000 along dimension 1 of src[0] need
  // 1000 along dimension 2 of src[1].
  ALG_CHECK(KEPO_Matrix_Size(src[1], 2) == KEPO_Matrix_Size(src[0], 1));
  return algutils::run(handle, &AlgUtilsPlatform::Multiclass_Nms, src, dst, index, multiclass_param);
}
