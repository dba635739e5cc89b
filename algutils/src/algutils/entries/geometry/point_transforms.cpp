// The entry points that send points through a transform, and that find the transform between points.
#include "algutils/src/algutils/entries/entry.h"

namespace {

using EstimateParam = zqyra_alg_utils_estimate_transform_param_tag;
using yra::Where;

// Tests pair i of src, M and dst. A point's coordinates are the channels of one element, and M
// works on them with a 1 appended, so its shape follows from the two channel counts. src and dst
// may differ in channels, but not in depth, dimensions or sizes.
int checkPointPair(const Where &where, const kepo_matrix_t *src, const kepo_matrix_t *M, const kepo_matrix_t *dst,
                   int i) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(M[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(M[i]) == 2);
  // M may be float or double whatever the points are: nothing compares its type with theirs.
  ALG_CHECK_IN(where, KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_32F || KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_64F);
  const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]);
  // The bases are compared, not the whole types, because 3-D points may become 2-D ones and then
  // the channel counts differ.
  ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(src_type) == KEPO_MATRIX_TYPE_BASE(dst_type));
  ALG_CHECK_IN(
      where, KEPO_MATRIX_TYPE_BASE(src_type) == KEPO_MATRIX_32F || KEPO_MATRIX_TYPE_BASE(src_type) == KEPO_MATRIX_64F);
  ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_CHANNEL(src_type) >= 2);
  ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_CHANNEL(dst_type) >= 2);
  // Columns go with the source and rows with the destination. For points of 32FC3 that become
  // 32FC2, M has 3 + 1 = 4 columns and 2 + 1 = 3 rows; for 32FC2 to 32FC2 it is 3 x 3.
  ALG_CHECK_IN(where, (KEPO_MATRIX_TYPE_CHANNEL(src_type) + 1) == KEPO_Matrix_Cols(M[i]));
  ALG_CHECK_IN(where, (KEPO_MATRIX_TYPE_CHANNEL(dst_type) + 1) == KEPO_Matrix_Rows(M[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src[i]) > 0);
  // This has to come before the loop, which uses the dimensions of src to index the sizes of dst.
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src[i]) == KEPO_Matrix_Ndims(dst[i]));
  for (int j = 0; j < KEPO_Matrix_Ndims(src[i]); ++j)
    ALG_CHECK_IN(where, KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j));
  return 0;
}

// A negative type or method passes, and is the kernel's to refuse.
int checkEstimateParam(const Where &where, const EstimateParam *param) {
  // The type is bounded from above alone; checkSameSizes, checkModel and the entry point treat a
  // negative one as a case of its own.
  ALG_CHECK_IN(where, param->type < ZQYRA_ALG_UTILS_TRANSFORM_TYPE_NUM);
  ALG_CHECK_IN(where, param->method <= ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC);
  // The three fields below belong to RANSAC, so for another method they may hold anything.
  if (param->method != ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC) return 0;
  ALG_CHECK_IN(where, param->ransacReprojThreshold >= 0.0f);
  // The range is half open: 0.99 passes and 1.0 does not. A NaN fails both this test and the one
  // on the threshold, since comparisons with it are false.
  ALG_CHECK_IN(where, param->confidence >= 0 && param->confidence < 1.0f);
  ALG_CHECK_IN(where, param->maxIters >= 0);
  return 0;
}

// Holds dst, and the mask if there is one, to the dimensions of src. Types are not compared here,
// and the matrices must already be known to be valid, as their sizes are read at once.
int checkSameSizes(const Where &where, kepo_matrix_t src, kepo_matrix_t dst, kepo_matrix_t mask) {
  const int ndims = KEPO_Matrix_Ndims(src);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(dst) == ndims);
  // A null mask means that there is none. As with dst, the number of dimensions is settled first
  // so that the loop may index the mask by those of src.
  if (mask) ALG_CHECK_IN(where, KEPO_Matrix_Ndims(mask) == ndims);
  for (int i = 0; i < ndims; ++i) {
    const int dim_size = KEPO_Matrix_Size(src, i);
    ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, i) == dim_size);
    if (mask) ALG_CHECK_IN(where, KEPO_Matrix_Size(mask, i) == dim_size);
  }
  return 0;
}

// Holds the result matrix to the shape of the model: 3 x 3 for a homography, 2 x 3 for the types
// numbered above it. For a negative type the shape is left open, and just the two dimensions and
// the float or double elements are required.
int checkModel(const Where &where, kepo_matrix_t M, int type) {
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(M) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(M) == KEPO_MATRIX_32F || KEPO_Matrix_Type(M) == KEPO_MATRIX_64F);
  if (type == ZQYRA_ALG_UTILS_TRANSFORM_TYPE_HOMOGRAPHY) ALG_CHECK_IN(where, KEPO_Matrix_Rows(M) == 3);
  // This leans on the order of the enumeration: a type added above the homography is held to two
  // rows as well.
  if (type > ZQYRA_ALG_UTILS_TRANSFORM_TYPE_HOMOGRAPHY) ALG_CHECK_IN(where, KEPO_Matrix_Rows(M) == 2);
  if (type >= 0) ALG_CHECK_IN(where, KEPO_Matrix_Cols(M) == 3);
  return 0;
}

}  // namespace

// Sends num lists of points through num matrices, one matrix to a list. The pointers and the count
// are settled before the first element is read, and the last pair has passed before the kernel
// sees the first.
int ZQYRA_ALG_Utils_PerspectiveTransform(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                                         kepo_matrix_t *dst) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(M != NULL);
  ALG_CHECK(dst != NULL);
  for (int32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(checkPointPair(YRA_HERE, src, M, dst, i));
  return algutils::run(handle, &AlgUtilsPlatform::PerspectiveTransform, src, num, M, dst);
}

// Finds the matrix M that takes the points of src to those of dst. The order of the checks
// matters: param is tested before its type steers the later ones, and the matrices are found valid
// before their sizes and types are read.
int ZQYRA_ALG_Utils_EstimateTransform(void *handle, kepo_matrix_t src, kepo_matrix_t dst, kepo_matrix_t mask,
                                      kepo_matrix_t M, EstimateParam *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(M != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK_STATUS(checkEstimateParam(YRA_HERE, param));
  ALG_CHECK(KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(KEPO_Matrix_Is_Valid(M));
  if (mask) ALG_CHECK(KEPO_Matrix_Is_Valid(mask));
  ALG_CHECK_STATUS(checkSameSizes(YRA_HERE, src, dst, mask));
  // A known type needs points as pairs of floats. A negative type skips this and goes on to the
  // kernel with whatever element type the matrices have.
  if (param->type >= 0) {
    ALG_CHECK(KEPO_Matrix_Type(src) == KEPO_MATRIX_32FC2);
    ALG_CHECK(KEPO_Matrix_Type(dst) == KEPO_MATRIX_32FC2);
  }
  // The partial affine model is accepted with RANSAC alone, so for it the threshold, confidence
  // and iteration count have been checked above.
  if (param->type == ZQYRA_ALG_UTILS_TRANSFORM_TYPE_AFFINE_PARTIAL)
    ALG_CHECK(param->method == ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC);
  ALG_CHECK_STATUS(checkModel(YRA_HERE, M, param->type));
  return algutils::run(handle, &AlgUtilsPlatform::EstimateTransform, src, dst, mask, M, param);
}
