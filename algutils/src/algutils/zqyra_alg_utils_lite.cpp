// Entry points of what every network and every model file needs: a handle, conversion and checksums.
#include <cstdio>

#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/operation_vocabulary.h"

using algutils::platformOf;

namespace {

// Lists dimensions from the last down to 1; dimension 0 stays out because its active part, not its
// size, is what gets compared. It indexes dst with the dimensions of src, so both must have
// equally many.
void printSizes(kepo_matrix_t src, kepo_matrix_t dst) {
  for (int d = KEPO_Matrix_Ndims(src) - 1; d > 0; --d) {
    printf("ALG_Utils_DataTypeConvert Matrix_Size src [%d]:%d    dst [%d]:%d\n", d, KEPO_Matrix_Size(src, d), d,
           KEPO_Matrix_Size(dst, d));
  }
}

}  // namespace

int ZQYRA_ALG_Utils_Create(void **handle, const zqyra_alg_utils_create_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(param->platform_config != NULL);
  ALG_CHECK_RESERVED(param);
  *handle = AlgUtilsPlatform::create(param);
  // A create that fails leaves null in *handle, and the answer is -1.
  return *handle ? 0 : -1;
}

int ZQYRA_ALG_Utils_Destroy(void *handle) {
  ALG_CHECK(handle != NULL);
  AlgUtilsPlatform::destroy(platformOf(handle));
  return 0;
}

int ZQYRA_ALG_Utils_SetAccUnit(void *algutils_handle, const char *opr, const char *unit) {
  ALG_CHECK(algutils_handle != NULL);
  ALG_CHECK(opr != NULL);
  ALG_CHECK(unit != NULL);
  return algutils::guarded([&] { return platformOf(algutils_handle)->set_accunit(opr, fullUnitName(unit)); });
}

int ZQYRA_ALG_Utils_DataTypeConvert(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  // One call takes between 1 and 1024 pairs of matrices.
  ALG_CHECK(num > 0 && num <= 1024);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]) == 1);
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]) == 1);
    const int ndims = KEPO_Matrix_Ndims(src[i]);
    // Must come before the loop over the dimensions, which counts by src alone and reads the sizes
    // and steps of dst with the same index.
    ALG_CHECK(ndims == KEPO_Matrix_Ndims(dst[i]));
    const int32_t *const src_steps = KEPO_Matrix_Steps(src[i]);
    const int32_t *const dst_steps = KEPO_Matrix_Steps(dst[i]);
    int32_t start, active_src_length, active_dst_length;
    for (int dim = ndims - 1; dim > 0; --dim) {
      KEPO_Matrix_GetActiveRange(src[i], dim, &start, &active_src_length);
      // Above dimension 0 a matrix has to be active in full: an active length of 60 in a dimension
      // of 64 is refused.
      ALG_CHECK(active_src_length == KEPO_Matrix_Size(src[i], dim));
      KEPO_Matrix_GetActiveRange(dst[i], dim, &start, &active_dst_length);
      ALG_CHECK(active_dst_length == KEPO_Matrix_Size(dst[i], dim));
      if (active_src_length != active_dst_length) printSizes(src[i], dst[i]);
      ALG_CHECK(active_src_length == active_dst_length);
      // Dimension 0 has to be the outermost one in memory, so no other step may exceed its step.
      ALG_CHECK(src_steps[0] >= src_steps[dim]);
      ALG_CHECK(dst_steps[0] >= dst_steps[dim]);
    }
    KEPO_Matrix_GetActiveRange(src[i], 0, &start, &active_src_length);
    // Dimension 0 may be active in part, but from 0 on, and equally long in both.
    ALG_CHECK(start == 0);
    KEPO_Matrix_GetActiveRange(dst[i], 0, &start, &active_dst_length);
    ALG_CHECK(start == 0);
    ALG_CHECK(active_src_length == active_dst_length);
    const int src_channels = KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(src[i]));
    const int dst_channels = KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(dst[i]));
    // A source of one channel goes with any number of channels in dst; otherwise the numbers must
    // match, so 1 to 3 passes and 3 to 1 does not.
    ALG_CHECK(src_channels == 1 || src_channels == dst_channels);
  }
  return algutils::run(handle, &AlgUtilsPlatform::DataTypeConvert, src, num, dst);
}

int ZQYRA_ALG_Utils_CRC32_u64(void *handle, const void *buf, uint64_t len, uint32_t *crc) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(buf != NULL);
  ALG_CHECK(len > 0);
  ALG_CHECK(crc != NULL);
  return algutils::run(handle, &AlgUtilsPlatform::CRC32, buf, len, crc);
}

int ZQYRA_ALG_Utils_CRC32(void *handle, const void *buf, uint32_t len, uint32_t *crc) {
  // The length widens to 64 bits, and the checks of the arguments are those of the function
  // called.
  return ZQYRA_ALG_Utils_CRC32_u64(handle, buf, len, crc);
}
