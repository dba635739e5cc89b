// The entry points for triangle meshes: rays cast against them, and rasters painted from them.
#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

using yra::Where;

// Origins, directions and results are float matrices of one row per ray and three columns, so 100
// rays need three matrices of 100x3. The number of dimensions is settled before any size or step
// is indexed.
int checkRays(Where where, kepo_matrix_t orig_mat, kepo_matrix_t dir_mat, kepo_matrix_t dst_mat) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(orig_mat));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dir_mat));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst_mat));
  ALG_CHECK_AT(where, KEPO_Matrix_Type(orig_mat) == KEPO_MATRIX_32F, "orig_type == KEPO_MATRIX_32F");
  ALG_CHECK_AT(where, KEPO_Matrix_Type(dir_mat) == KEPO_MATRIX_32F, "dir_type == KEPO_MATRIX_32F");
  ALG_CHECK_AT(where, KEPO_Matrix_Type(dst_mat) == KEPO_MATRIX_32F, "dst_type == KEPO_MATRIX_32F");
  const int orig_dims = KEPO_Matrix_Ndims(orig_mat), dir_dims = KEPO_Matrix_Ndims(dir_mat);
  const int dst_dims = KEPO_Matrix_Ndims(dst_mat);
  ALG_CHECK_IN(where, orig_dims == 2);
  ALG_CHECK_IN(where, dir_dims == 2);
  ALG_CHECK_IN(where, dst_dims == 2);
  const int32_t *const orig_step = KEPO_Matrix_Steps(orig_mat), *const orig_sizes = KEPO_Matrix_Sizes(orig_mat);
  const int32_t *const dir_step = KEPO_Matrix_Steps(dir_mat), *const dir_sizes = KEPO_Matrix_Sizes(dir_mat);
  const int32_t *const dst_step = KEPO_Matrix_Steps(dst_mat), *const dst_sizes = KEPO_Matrix_Sizes(dst_mat);
  // A last step equal to the element size means that the three numbers of a row lie side by side.
  // The step from row to row is not restricted, so rows may be padded.
  ALG_CHECK_IN(where, KEPO_Matrix_ElementSize(orig_mat) == orig_step[orig_dims - 1]);
  ALG_CHECK_IN(where, KEPO_Matrix_ElementSize(dir_mat) == dir_step[dir_dims - 1]);
  ALG_CHECK_IN(where, KEPO_Matrix_ElementSize(dst_mat) == dst_step[dst_dims - 1]);
  ALG_CHECK_IN(where, orig_sizes[0] == dir_sizes[0]);
  ALG_CHECK_IN(where, orig_sizes[0] == dst_sizes[0]);
  ALG_CHECK_IN(where, orig_sizes[1] == 3);
  ALG_CHECK_IN(where, dir_sizes[1] == 3);
  ALG_CHECK_IN(where, dst_sizes[1] == 3);
  return 0;
}

// Has to pass before checkFaceShapes is called for the same index, because that function reads
// three sizes and steps from each matrix without looking at the number of dimensions.
int checkFaceTypes(Where where, const kepo_matrix_t *vertices_coord, const kepo_matrix_t *vertices_value,
                   const kepo_matrix_t *dst, uint32_t i) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(vertices_coord[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(vertices_value[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Type(vertices_coord[i]) == KEPO_MATRIX_32F);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(vertices_value[i]) == KEPO_MATRIX_32F);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_32F);
  ALG_CHECK_AT(where, KEPO_Matrix_Ndims(vertices_coord[i]) == 3, "vertices_coord_ndims == 3");
  ALG_CHECK_AT(where, KEPO_Matrix_Ndims(vertices_value[i]) == 3, "vertices_value_ndims == 3");
  ALG_CHECK_AT(where, KEPO_Matrix_Ndims(dst[i]) == 3, "dst_ndims == 3");
  return 0;
}

// Works out the steps that the sizes alone would give in row-major order and compares them with
// the real ones, so any gap between elements, corners or faces is refused. Floats of 100x3x2 must
// have steps of 24, 8 and 4 bytes.
int checkPacked(Where where, kepo_matrix_t coords, kepo_matrix_t values) {
  constexpr int32_t kRowMajor[] = {0, 1, 2};
  int32_t coordSteps[3], valueSteps[3];
  // A failure to compute the reference steps counts as a failed check, so the loop below never
  // compares against unset arrays.
  ALG_CHECK_AT(where, KEPO_Matrix_CalcSteps(coordSteps, KEPO_Matrix_Sizes(coords), kRowMajor, KEPO_MATRIX_32F, 3) == 0,
               "ZQYRA_OK == KEPO_Matrix_CalcSteps( vertices_coord_steps_ref, vertices_coord_sizes, storage_order, "
               "KEPO_MATRIX_32F, 3)");
  ALG_CHECK_AT(where, KEPO_Matrix_CalcSteps(valueSteps, KEPO_Matrix_Sizes(values), kRowMajor, KEPO_MATRIX_32F, 3) == 0,
               "ZQYRA_OK == KEPO_Matrix_CalcSteps( vertices_value_steps_ref, vertices_value_sizes, storage_order, "
               "KEPO_MATRIX_32F, 3)");
  for (int j = 0; j < 3; ++j) {
    ALG_CHECK_AT(where, coordSteps[j] == KEPO_Matrix_Stepi(coords, j),
                 "vertices_coord_steps_ref[j] == vertices_coord_steps[j]");
    ALG_CHECK_AT(where, valueSteps[j] == KEPO_Matrix_Stepi(values, j),
                 "vertices_value_steps_ref[j] == vertices_value_steps[j]");
  }
  return 0;
}

// Coordinates are faces x 3 corners x 2, values are faces x 3 corners x channels, and the output
// is rows x columns x channels. The faces and corners must agree between the two inputs, and the
// channels between values and output.
int checkFaceShapes(Where where, kepo_matrix_t coords, kepo_matrix_t values, kepo_matrix_t dst) {
  const int32_t *const vertices_coord_sizes = KEPO_Matrix_Sizes(coords);
  const int32_t *const vertices_value_sizes = KEPO_Matrix_Sizes(values);
  const int32_t *const dst_sizes = KEPO_Matrix_Sizes(dst), *const dst_steps = KEPO_Matrix_Steps(dst);
  ALG_CHECK_IN(where, vertices_coord_sizes[0] == vertices_value_sizes[0]);
  ALG_CHECK_IN(where, vertices_coord_sizes[1] == vertices_value_sizes[1] && vertices_value_sizes[1] == 3);
  ALG_CHECK_IN(where, dst_sizes[2] == vertices_value_sizes[2]);
  ALG_CHECK_STATUS(checkPacked(where, coords, values));
  // Also makes the last step the size of a float, and so not zero, before it is used as a divisor
  // below.
  ALG_CHECK_AT(where, KEPO_Matrix_ElementSize(dst) == dst_steps[2],
               "KEPO_Matrix_ElementSize(dst[i]) == dst_steps[vertices_value_ndims - 1]");
  // Rows of the output must follow each other without a gap. With 640 columns and a pixel step of
  // 12 bytes, the row step has to be 7680. The product is 64 bits wide so that it cannot wrap into
  // a match.
  ALG_CHECK_AT(where, int64_t{dst_sizes[1]} * dst_steps[1] == dst_steps[0],
               "dst_sizes[1] * dst_steps[1] == dst_steps[0]");
  // Pixels may be padded, but only by whole elements: three floats in a step of 16 bytes pass, as
  // 16 is a multiple of 4.
  ALG_CHECK_IN(where, dst_steps[1] % dst_steps[2] == 0);
  ALG_CHECK_IN(where, vertices_coord_sizes[2] == 2);
  return 0;
}

}  // namespace

// The triangles come as one float matrix of triangles x 3 x 3 in input_mats[0]. The structure that
// is built remembers the library handle, since the calls that trace and destroy it are given
// nothing else.
int ZQYRA_ALG_Utils_RayIntersect_AccelBuild(void *handle, RayIntersectAccelHandle **accel_handle,
                                            const kepo_matrix_t *input_mats, int32_t num,
                                            zqyra_alg_utils_ray_intersect_build_type build_type, void *build_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(accel_handle != NULL);
  ALG_CHECK(input_mats != NULL);
  ALG_CHECK(build_type == ZQYRA_ALG_UTILS_RAY_INTERSECT_BUILD_TYPE_TRIANGLE_DIRECT);
  ALG_CHECK(build_param == NULL);
  const kepo_matrix_t triangle_mat = input_mats[0];
  ALG_CHECK(KEPO_Matrix_Is_Valid(triangle_mat));
  ALG_CHECK_TEXT(KEPO_Matrix_Type(triangle_mat) == KEPO_MATRIX_32F, "triangle_type == KEPO_MATRIX_32F");
  const int triangle_dims = KEPO_Matrix_Ndims(triangle_mat);
  const int32_t *const triangle_step = KEPO_Matrix_Steps(triangle_mat);
  const int32_t *const triangle_sizes = KEPO_Matrix_Sizes(triangle_mat);
  ALG_CHECK(triangle_dims == 3);
  ALG_CHECK(KEPO_Matrix_ElementSize(triangle_mat) == triangle_step[triangle_dims - 1]);
  ALG_CHECK(triangle_sizes[1] == 3 && triangle_sizes[2] == 3);
  // Both later operations are bound before the build, so they are in place by the time a structure
  // exists to be used with them.
  algutils::platformOf(handle)->lazy_bind_RayIntersect_Trace();
  algutils::platformOf(handle)->lazy_bind_RayIntersect_AccelDestroy();
  const int status = algutils::run(handle, &AlgUtilsPlatform::RayIntersect_AccelBuild, accel_handle, input_mats, num,
                                   build_type, nullptr);
  // Any status that is not negative counts as success. After a failure *accel_handle is not
  // touched here, as there may be no structure behind it.
  if (status >= 0) (*accel_handle)->algutils_handle = handle;
  return status;
}

int ZQYRA_ALG_Utils_RayIntersect_Trace(RayIntersectAccelHandle *accel_handle, kepo_matrix_t orig_mat,
                                       kepo_matrix_t dir_mat, kepo_matrix_t dst_mat, void *param) {
  ALG_CHECK(accel_handle != NULL);
  ALG_CHECK(orig_mat != NULL);
  ALG_CHECK(dir_mat != NULL);
  ALG_CHECK(dst_mat != NULL);
  ALG_CHECK(param == NULL);
  ALG_CHECK_STATUS(checkRays(YRA_HERE, orig_mat, dir_mat, dst_mat));
  // Set by a successful build. Without it there is no platform to run the trace on.
  ALG_CHECK_TEXT(accel_handle->algutils_handle != NULL, "handle_inner->algutils_handle != NULL");
  return algutils::run(accel_handle->algutils_handle, &AlgUtilsPlatform::RayIntersect_Trace, accel_handle, orig_mat,
                       dir_mat, dst_mat, nullptr);
}

// Reads the platform through the handle stored by the build, so the library handle has to outlive
// the structure.
int ZQYRA_ALG_Utils_RayIntersect_AccelDestroy(RayIntersectAccelHandle *accel_handle) {
  ALG_CHECK(accel_handle != NULL);
  ALG_CHECK_TEXT(accel_handle->algutils_handle != NULL, "handle_inner->algutils_handle != NULL");
  AlgUtilsPlatform *const platform = algutils::platformOf(accel_handle->algutils_handle);
  // The structure has to go back to the unit that built it. The normal path through the platform
  // is taken only while the operation is still bound to that unit.
  if (platform->get_accunit(operation::RayIntersect_AccelDestroy::id) == accel_handle->accunit) {
    return platform->RayIntersect_AccelDestroy(accel_handle);
  }
  // The operation has been bound to another unit since the build, and that one would refuse the handle.
  IAlgUtils &slots = *accel_handle->accunit;
  return algutils::guarded([&] { return slots.RayIntersect_AccelDestroy(accel_handle); });
}

int ZQYRA_ALG_Utils_FacesInterpolation(void *handle, const kepo_matrix_t *vertices_coord,
                                       const kepo_matrix_t *vertices_value, uint32_t num, kepo_matrix_t *dst,
                                       zqyra_alg_utils_faces_interpolation_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(vertices_coord != NULL);
  ALG_CHECK(vertices_value != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(num > 0);
  ALG_CHECK(param->mode == ZQYRA_ALG_UTILS_FACES_INTERPOLATION_TRIANGLE_PLANE);
  // The two checks run in this order for each index, and all indices are done before anything is
  // painted.
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkFaceTypes(YRA_HERE, vertices_coord, vertices_value, dst, i));
    ALG_CHECK_STATUS(checkFaceShapes(YRA_HERE, vertices_coord[i], vertices_value[i], dst[i]));
  }
  return algutils::run(handle, &AlgUtilsPlatform::FacesInterpolation, vertices_coord, vertices_value, num, dst, param);
}
