// The entry point that finds and describes keypoints.
#include "algutils/src/algutils/entries/entry.h"

namespace {

using Param = zqyra_alg_utils_feature_detect_param_tag;
using yra::Where;

// The mask is optional, but one that is given must match the source row for row and column for
// column, so that each mask element belongs to one source element. Validity is asked first in both
// groups, because the dimension, type and size queries after it need a usable matrix.
int checkPictures(const Where &where, kepo_matrix_t src, kepo_matrix_t mask) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(src) == KEPO_MATRIX_8U);
  // A missing mask ends the work here with success, before any query below is made on a null
  // matrix.
  if (!mask) return 0;
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(mask));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(mask) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(mask) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(mask) == KEPO_Matrix_Rows(src));
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(mask) == KEPO_Matrix_Cols(src));
  return 0;
}

// Keypoints are rows of seven floats, and row i of the descriptors belongs to row i of the
// keypoints. The element type and width of the descriptors are left open here because they depend
// on the detector; checkSurf and checkOrb settle them.
int checkResults(const Where &where, kepo_matrix_t keypoints, kepo_matrix_t descriptors, const Param *param) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(keypoints));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(keypoints) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(keypoints) == KEPO_MATRIX_32F);
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(keypoints) == 7);
  // With useProvidedKeypoints set, descriptors are no longer optional, so the early return below
  // is then out of reach.
  if (param->useProvidedKeypoints) ALG_CHECK_AT(where, descriptors, "descriptors != NULL");
  if (!descriptors) return 0;
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(descriptors));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(descriptors) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(descriptors) == KEPO_Matrix_Rows(keypoints));
  return 0;
}

// The parameters are checked even when no descriptors are wanted. The descriptors' validity and
// row count are not repeated, so checkResults has to run before this.
int checkSurf(const Where &where, kepo_matrix_t descriptors, const Param *param) {
  ALG_CHECK_IN(where, param->surf.threshold >= 0);
  ALG_CHECK_IN(where, param->surf.nOctaves > 0);
  ALG_CHECK_IN(where, param->surf.nOctaveLayers > 0);
  if (!descriptors) return 0;
  ALG_CHECK_IN(where, KEPO_Matrix_Type(descriptors) == KEPO_MATRIX_32F);
  // The extended flag doubles the width: 500 keypoints need a 500 x 128 matrix with it and 500 x
  // 64 without.
  if (param->surf.extended) {
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(descriptors) == 128);
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(descriptors) == 64);
  }
  return 0;
}

// Several fields accept 0 beside their one supported value, so a record with zeros in them passes.
// A mask is refused outright, although checkPictures has already accepted its shape.
int checkOrb(const Where &where, kepo_matrix_t mask, kepo_matrix_t descriptors, const Param *param) {
  ALG_CHECK_AT(where, !mask, "mask == NULL");
  ALG_CHECK_IN(where, param->orb.nfeatures >= 0);
  // Either a real step between levels or exactly 0: 1.2 and 0 pass, 1.0 and 0.5 do not.
  ALG_CHECK_IN(where, param->orb.scaleFactor > 1.0f || param->orb.scaleFactor == 0);
  ALG_CHECK_IN(where, param->orb.nlevels >= 0);
  ALG_CHECK_IN(where, param->orb.edgeThreshold == 31 || param->orb.edgeThreshold == 0);
  ALG_CHECK_IN(where, param->orb.firstLevel >= 0);
  ALG_CHECK_IN(where, param->orb.wta_k == 2 || param->orb.wta_k == 0);
  ALG_CHECK_IN(where, param->orb.scoreType == 0 || param->orb.scoreType == 1);
  ALG_CHECK_IN(where, param->orb.patchSize == 31 || param->orb.patchSize == 0);
  ALG_CHECK_IN(where, param->orb.fastThreshold >= 0);
  if (!descriptors) return 0;
  ALG_CHECK_IN(where, KEPO_Matrix_Type(descriptors) == KEPO_MATRIX_8U);
  // Each row is 32 bytes, that is 256 bits for one keypoint.
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(descriptors) == 32);
  return 0;
}

}  // namespace

// The null tests come before the first read of a field, and the general shape checks before those
// of a detector, which build on them. A type that is neither SURF nor ORB but below the limit gets
// the general checks only.
int ZQYRA_ALG_Utils_FeatureDetect(void *handle, kepo_matrix_t src, kepo_matrix_t mask, kepo_matrix_t keypoints,
                                  kepo_matrix_t descriptors, Param *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(param->type < ZQYRA_ALG_UTILS_FEATURE_TYPE_NUM);
  ALG_CHECK_RESERVED(param);
  ALG_CHECK_STATUS(checkPictures(YRA_HERE, src, mask));
  ALG_CHECK_STATUS(checkResults(YRA_HERE, keypoints, descriptors, param));
  if (param->type == ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF) ALG_CHECK_STATUS(checkSurf(YRA_HERE, descriptors, param));
  if (param->type == ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB) ALG_CHECK_STATUS(checkOrb(YRA_HERE, mask, descriptors, param));
  ALG_CHECK_ROWS(src);
  // Only the mask and the descriptors can still be null at this point, hence the conditions on
  // these two.
  if (mask) ALG_CHECK_ROWS(mask);
  ALG_CHECK_ROWS(keypoints);
  if (descriptors) ALG_CHECK_ROWS(descriptors);
  return algutils::run(handle, &AlgUtilsPlatform::FeatureDetect, src, mask, keypoints, descriptors, param);
}
