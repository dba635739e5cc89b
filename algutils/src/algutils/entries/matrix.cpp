// Entry points of the matrix product and the reduction, whose kernels rely on active ranges and layouts.
#include <algorithm>

#include "algutils/src/algutils/entries/entry.h"

namespace {

using yra::activeRange;
using yra::Where;

// The starts of the factors' ranges need no check: a range as long as its dimension starts at 0.
int checkLeftFactor(Where where, kepo_matrix_t matrix, bool transposed) {
  // The dimension summed over, columns normally and rows if transposed, must be active in full.
  // The other one may be partial, which lets a caller multiply some rows: with A of 100 x 64 and
  // ten active rows, ten rows of the product are made.
  const int32_t length = activeRange(matrix, transposed ? 0 : 1).length;
  const int32_t rowA = KEPO_Matrix_Rows(matrix), colA = KEPO_Matrix_Cols(matrix);
  if (transposed) {
    ALG_CHECK_IN(where, length == rowA);
  } else {
    ALG_CHECK_IN(where, length == colA);
  }
  return 0;
}

// Unlike the left factor, the right one must be active in full in both dimensions. Transposing
// changes just which of them is summed over.
int checkRightFactor(Where where, kepo_matrix_t matrix, bool transposed) {
  // lenB is the range along the dimension that meets the left factor, length the one along the
  // dimension that becomes the columns of the product.
  const int32_t lenB = activeRange(matrix, transposed ? 1 : 0).length;
  const int32_t length = activeRange(matrix, transposed ? 0 : 1).length;
  const int32_t rowB = KEPO_Matrix_Rows(matrix), colB = KEPO_Matrix_Cols(matrix);
  if (transposed) {
    ALG_CHECK_IN(where, lenB == colB);
    ALG_CHECK_IN(where, length == rowB);
  } else {
    ALG_CHECK_IN(where, lenB == rowB);
    ALG_CHECK_IN(where, length == colB);
  }
  return 0;
}

// Holds the three matrices to one another. With A of 100 x 64 and B of 64 x 32, C is 100 x 32;
// with transA set, A would be 64 x 100 for the same product.
int checkProduct(Where where, kepo_matrix_t a, kepo_matrix_t b, kepo_matrix_t c,
                 const zqyra_alg_utils_matrix_multiply_param_tag *ctrl) {
  const int32_t rowA = KEPO_Matrix_Rows(a), colA = KEPO_Matrix_Cols(a);
  const int32_t rowB = KEPO_Matrix_Rows(b), colB = KEPO_Matrix_Cols(b);
  const int32_t rowC = KEPO_Matrix_Rows(c), colC = KEPO_Matrix_Cols(c);
  // transA serves as the dimension's index: 0 picks the rows of A and 1 its columns, whichever
  // become the rows of C. That is why the entry point first requires it to be 0 or 1.
  ALG_CHECK_AT(where, activeRange(c, 0).length == activeRange(a, ctrl->transA).length, "lenC == lenA");
  // The columns of C come from the right factor, which is active in full, so C must be so along
  // them too.
  const auto [startC, lenC] = activeRange(c, 1);
  ALG_CHECK_IN(where, startC == 0);
  ALG_CHECK_IN(where, lenC == colC);
  // The full sizes are compared as well as the ranges: with ten active rows out of 100, C still
  // needs 100 rows.
  ALG_CHECK_IN(where, (ctrl->transA == 0 ? rowA : colA) == rowC);
  ALG_CHECK_IN(where, (ctrl->transB == 0 ? colB : rowB) == colC);
  ALG_CHECK_IN(where, (ctrl->transA == 0 ? colA : rowA) == (ctrl->transB == 0 ? rowB : colB));
  // In place, elements would be overwritten before they are read.
  ALG_CHECK_AT(where, c != a && c != b, "matC[i] != matA[ia] && matC[i] != matB[ib]");
  return 0;
}

// Whether dimension j + 1 fills dimension j.
bool isContiguous(kepo_matrix_t matrix, int j) {
  // With 640 floats in a row and a step of 4, the row takes 2560 bytes: a row step of 2560 is
  // contiguous, one of 2688 has a gap. The product is made in 64 bits so that it cannot overflow,
  // and j must not be the last dimension.
  return int64_t{KEPO_Matrix_Size(matrix, j + 1)} * KEPO_Matrix_Stepi(matrix, j + 1) == KEPO_Matrix_Stepi(matrix, j);
}

// Compares the length alone; a range as long as its dimension can start nowhere but at 0.
bool isWhole(kepo_matrix_t matrix, int j) {
  return activeRange(matrix, j).length == KEPO_Matrix_Size(matrix, j);
}

// Sets what ranges and gaps a source may have. A 2-D source reduced along one axis is the loosest:
// its ranges need just start at 0, and its steps are free. With more dimensions, or several axes
// reduced, all dimensions after the first must be active in full and gaps are mostly refused.
int checkReduceSource(Where where, kepo_matrix_t src, const zqyra_alg_utils_reduce_param_tag *ctrl) {
  const int ndim = KEPO_Matrix_Ndims(src);
  ALG_CHECK_AT(where, activeRange(src, 0).start == 0, "start == 0");
  if (ndim == 2 && !ctrl->use_multi_axis) {
    ALG_CHECK_AT(where, activeRange(src, 1).start == 0, "start == 0");
    return 0;
  }
  for (int j = 1; j < ndim; ++j) ALG_CHECK_AT(where, isWhole(src, j), "length == src_sizes[j]");
  if (ndim == 2) {
    // Reducing from axis 0 runs through both dimensions as one stretch, so no gap may stand
    // between rows. From axis 1 on, each row is a run of its own and gaps do no harm.
    ALG_CHECK_AT(where, ctrl->axis != 0 || isContiguous(src, 0), "src_sizes[1] * src_steps[1] == src_steps[0]");
    return 0;
  }
  // A single reduced dimension may have gaps. If that is dimension 1 and it has some, so may dimension 0.
  for (int j = ndim - 2; j >= 0; --j) {
    // For N x C x H x W reduced along axis 2, dimension 2 may have gaps, but 1 and 0 may not.
    // Along axis 1, dimension 1 may have them, and if it does, so may dimension 0. With
    // use_multi_axis none of them is free.
    const bool free = j == ctrl->axis || (j == 0 && ctrl->axis == 1 && !isContiguous(src, 1));
    ALG_CHECK_AT(where, (free && !ctrl->use_multi_axis) || isContiguous(src, j),
                 "src_sizes[j + 1] * src_steps[j + 1] == src_steps[j]");
  }
  return 0;
}

// The destination must be dense inside its first dimension. Dimension 0 may be partly active from
// its start and may have gaps: an 8 x 10 matrix of floats needs a step of 4 within a row, but its
// row step may be 64 rather than 40.
int checkReduceDestination(Where where, kepo_matrix_t dst) {
  const int last = KEPO_Matrix_Ndims(dst) - 1;
  const bool dense = KEPO_Matrix_ElementSize(dst) == KEPO_Matrix_Stepi(dst, last);
  // With one dimension there is just the step between elements to test; the range is left to
  // checkReducedSizes.
  if (last == 0) {
    ALG_CHECK_AT(where, dense, "KEPO_Matrix_ElementSize(dst[i]) == dst_steps[0]");
    return 0;
  }
  ALG_CHECK_AT(where, activeRange(dst, 0).start == 0, "start == 0");
  // Stops before dimension 0, whose step is thereby left open.
  for (int j = last; j > 0; --j) {
    ALG_CHECK_AT(where, isWhole(dst, j), "length == dst_sizes[j]");
    if (j == last) {
      ALG_CHECK_AT(where, dense, "KEPO_Matrix_ElementSize(dst[i]) == dst_steps[j]");
    } else {
      ALG_CHECK_AT(where, isContiguous(dst, j), "dst_sizes[j + 1] * dst_steps[j + 1] == dst_steps[j]");
    }
  }
  return 0;
}

// The axis, the dimensions that are left, and whether the destination's type holds every position.
int checkReducedRun(Where where, kepo_matrix_t src, kepo_matrix_t dst, const zqyra_alg_utils_reduce_param_tag *ctrl) {
  const int src_ndim = KEPO_Matrix_Ndims(src), dst_ndim = KEPO_Matrix_Ndims(dst);
  // This guards the sizes read from axis on below.
  ALG_CHECK_IN(where, ctrl->axis >= 0 && ctrl->axis < src_ndim);
  // One reduced axis disappears, so 4-D gives 3-D. With use_multi_axis the dimensions from axis to
  // the last go: 4-D with axis 2 gives 2-D, and axis 0 reduces everything to a 1-D destination.
  if (!ctrl->use_multi_axis) {
    ALG_CHECK_IN(where, src_ndim == dst_ndim + 1);
  } else if (ctrl->axis == 0) {
    ALG_CHECK_IN(where, dst_ndim == 1);
  } else {
    ALG_CHECK_IN(where, dst_ndim == ctrl->axis);
  }
  // Counts the elements that one result is chosen from. For 8 x 3 x 20 x 20 reduced from axis 2 on
  // with use_multi_axis this is 20 * 20 = 400, too many for an 8-bit destination and fine for a
  // 16-bit one. It is kept in 64 bits because several sizes may be multiplied.
  int64_t sum_size = 1;
  const int end = ctrl->use_multi_axis ? src_ndim : ctrl->axis + 1;
  for (int j = ctrl->axis; j < end; ++j) sum_size *= KEPO_Matrix_Size(src, j);
  const uint32_t type = KEPO_Matrix_Type(dst);
  // The limits hold for whichever mode is set, as the mode is not looked at. Types not listed here
  // have no limit.
  if (type == KEPO_MATRIX_8U) ALG_CHECK_IN(where, sum_size <= 255);
  if (type == KEPO_MATRIX_8S) ALG_CHECK_IN(where, sum_size <= 127);
  if (type == KEPO_MATRIX_16S) ALG_CHECK_IN(where, sum_size <= 32768);
  if (type == KEPO_MATRIX_16U) ALG_CHECK_IN(where, sum_size <= 65535);
  return 0;
}

// Compares the dimensions that remain. It relies on checkReducedRun for the number of dimensions
// in dst, without which the indices below could run past the sizes.
int checkReducedSizes(Where where, kepo_matrix_t src, kepo_matrix_t dst, const zqyra_alg_utils_reduce_param_tag *ctrl) {
  const int32_t *const src_sizes = KEPO_Matrix_Sizes(src), *const dst_sizes = KEPO_Matrix_Sizes(dst);
  const int dst_ndim = KEPO_Matrix_Ndims(dst);
  if (!ctrl->use_multi_axis) {
    // The first dimension that remains is 0, or 1 if 0 is the one reduced. Its active length must
    // fit, so the destination may be longer than needed.
    const int32_t length = activeRange(src, ctrl->axis == 0 ? 1 : 0).length;
    ALG_CHECK_IN(where, length <= dst_sizes[0]);
    // Adding 1 from the axis on skips the reduced dimension. For a source of 2 x 3 x 4 x 5 and
    // axis 2, dst_sizes[1] is held to 3 and dst_sizes[2] to 5.
    for (int j = 1; j < dst_ndim; ++j) ALG_CHECK_IN(where, src_sizes[j + (j >= ctrl->axis)] == dst_sizes[j]);
  } else if (ctrl->axis == 0) {
    // The whole source becomes one element, so one active place is enough.
    const int32_t length = activeRange(dst, 0).length;
    ALG_CHECK_IN(where, length >= 1);
  } else {
    // The dimensions before the axis are kept in their places, so here the indices need no shift.
    const int32_t src_length = activeRange(src, 0).length;
    ALG_CHECK_IN(where, dst_sizes[0] >= src_length);
    for (int j = 1; j < dst_ndim; ++j) ALG_CHECK_IN(where, src_sizes[j] == dst_sizes[j]);
  }
  return 0;
}

}  // namespace

// Multiplies lists pairwise, or one matrix with each of the other list. matC must hold as many
// matrices as the longer list has.
int ZQYRA_ALG_Utils_MatrixMultiply(void *handle, const kepo_matrix_t *matA, uint32_t numA, const kepo_matrix_t *matB,
                                   uint32_t numB, kepo_matrix_t *matC,
                                   zqyra_alg_utils_matrix_multiply_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(matA != NULL);
  ALG_CHECK(matB != NULL);
  ALG_CHECK(matC != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(numA == 1 || numB == 1 || numA == numB);
  ALG_CHECK(numA > 0 && numA <= 1024);
  ALG_CHECK(numB > 0 && numB <= 1024);
  // The flags are also used as dimension indices in checkProduct, so any other value has to be
  // refused before the loop.
  ALG_CHECK(ctrl->transA == 0 || ctrl->transA == 1);
  ALG_CHECK(ctrl->transB == 0 || ctrl->transB == 1);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK(KEPO_Matrix_Is_Valid(matA[0]));
  ALG_CHECK(KEPO_Matrix_Ndims(matA[0]) == 2);
  ALG_CHECK(KEPO_Matrix_Is_Valid(matB[0]));
  ALG_CHECK(KEPO_Matrix_Ndims(matB[0]) == 2);
  for (uint32_t i = 0; i < std::max(numA, numB); ++i) {
    // A list of one stays at index 0 while the longer one advances: with numA 1 and numB 4, ia is
    // 0 throughout and ib runs from 0 to 3. With equal counts both follow i.
    const uint32_t ia = numA >= numB ? i : 0, ib = numB >= numA ? i : 0;
    ALG_CHECK(KEPO_Matrix_Is_Valid(matA[ia]));
    ALG_CHECK(KEPO_Matrix_Ndims(matA[ia]) == 2);
    ALG_CHECK_STATUS(checkLeftFactor(YRA_HERE, matA[ia], ctrl->transA));
    ALG_CHECK(KEPO_Matrix_Is_Valid(matB[ib]));
    ALG_CHECK(KEPO_Matrix_Ndims(matB[ib]) == 2);
    ALG_CHECK_STATUS(checkRightFactor(YRA_HERE, matB[ib], ctrl->transB));
    ALG_CHECK(KEPO_Matrix_Is_Valid(matC[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(matC[i]) == 2);
    ALG_CHECK_STATUS(checkProduct(YRA_HERE, matA[ia], matB[ib], matC[i], ctrl));
  }
  return algutils::run(handle, &AlgUtilsPlatform::MatrixMultiply, matA, numA, matB, numB, matC, ctrl);
}

// Finds maxima, minima or their positions along one axis, or along the axis and those after it.
// Each pair passes through four checks, and the whole list is done before the kernel starts.
int ZQYRA_ALG_Utils_Reduce(void *handle, const kepo_matrix_t *ssrc, int32_t num, kepo_matrix_t *dst,
                           zqyra_alg_utils_reduce_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(ssrc != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MAX || ctrl->mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MIN ||
            ctrl->mode == ZQYRA_ALG_UTILS_REDUCE_MAX || ctrl->mode == ZQYRA_ALG_UTILS_REDUCE_MIN);
  ALG_CHECK(ctrl->select_last_index == 0 || ctrl->select_last_index == 1);
  ALG_CHECK(ctrl->use_multi_axis == 0 || ctrl->use_multi_axis == 1);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(ssrc[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    // The axis has not been bounded yet at this point, which is harmless because checkReduceSource
    // compares it with indices and does not index by it.
    ALG_CHECK_STATUS(checkReduceSource(YRA_HERE, ssrc[i], ctrl));
    ALG_CHECK_STATUS(checkReduceDestination(YRA_HERE, dst[i]));
    // Must come before checkReducedSizes, which relies on the axis and the number of dimensions
    // established here.
    ALG_CHECK_STATUS(checkReducedRun(YRA_HERE, ssrc[i], dst[i], ctrl));
    ALG_CHECK_STATUS(checkReducedSizes(YRA_HERE, ssrc[i], dst[i], ctrl));
  }
  return algutils::run(handle, &AlgUtilsPlatform::Reduce, ssrc, num, dst, ctrl);
}
