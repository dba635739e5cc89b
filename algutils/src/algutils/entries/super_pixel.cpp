// The entry points of the super-pixels, whose handle holds all working matrices of one picture.
#include <cstdlib>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

// Whatever the answer, the matrices that were made are the handle's.
int createMatrices(yra::Where where, SuperPixelHandle &h) {
  // The lambdas capture h by reference, so height, width and numlabels must be set in the handle
  // before createMatrices runs. Planes have the picture's size and are 32-bit float unless a type
  // is given.
  const auto plane = [&](kepo_matrix_t &matrix, uint32_t type = KEPO_MATRIX_32F) {
    return KEPO_Matrix_Create(&matrix, h.height, h.width, 0, type, nullptr, nullptr, 0);
  };
  // One dimension with numlabels floats, so each seed has one entry.
  const auto perSeed = [&](kepo_matrix_t &matrix) {
    return KEPO_Matrix_Create2(&matrix, 1, &h.numlabels, nullptr, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  };
  // Logs a non-zero status under the names of the group and hands the status back unchanged, so
  // the same expression serves for a check and for a return.
  const auto reported = [&](const char *names, int status) {
    if (status != 0) ALG_LOG_ERR_AT(where, "create %s failed, ret:%d\n", names, status);
    return status;
  };
  for (int c = 0; c < h.channels; ++c) {
    // The bitwise or, unlike ||, calls both creators even if one fails, and its result is zero
    // only if both returned zero. The log therefore names the group, not the single matrix.
    ALG_CHECK_STATUS(reported("chvec/kseeds", plane(h.chvec[c], KEPO_MATRIX_8U) | perSeed(h.kseeds[c])));
    // Keeps the raw address of the seeds beside their matrix. It belongs to kseeds[c] and holds
    // only as long as that matrix does; a null address ends creation with -1.
    h.kseeds_data[c] = yra::updateView<float>(h.kseeds[c]).data();
    if (!h.kseeds_data[c]) return reported("chvec/kseeds", -1);
  }
  ALG_CHECK_STATUS(reported("kseedsx/kseedsy", perSeed(h.kseedsx) | perSeed(h.kseedsy)));
  ALG_CHECK_STATUS(reported("m_dist/m_distchans", plane(h.m_dist) | plane(h.m_distchans)));
  return reported("m_edgemag/m_dx/m_dy/m_sum_dx/m_sum_dy",
                  plane(h.m_edgemag) | plane(h.m_dx) | plane(h.m_dy) | plane(h.m_sum_dx) | plane(h.m_sum_dy));
}

}  // namespace

int ZQYRA_ALG_Utils_SuperPixel_Create(SuperPixelHandle **superpixel_handle, kepo_matrix_t src_mat,
                                      zqyra_alg_utils_super_pixel_param_tag *ctrl, void *algutils_handle) {
  ALG_CHECK(superpixel_handle != NULL);
  ALG_CHECK(algutils_handle != NULL);
  ALG_CHECK(src_mat != NULL);
  ALG_CHECK(ctrl != NULL);
  // The lower bound also keeps the division in regionsAlong away from zero.
  ALG_CHECK(ctrl->region_size >= 1 && ctrl->region_size <= 40);
  ALG_CHECK(ctrl->method == ZQYRA_ALG_UTILS_SUPER_PIXEL_SLICO);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK_TEXT(KEPO_Matrix_Ndims(src_mat) == 2, "ndims == 2");
  const uint32_t dt_type = KEPO_Matrix_Type(src_mat);
  ALG_CHECK(dt_type == KEPO_MATRIX_8UC3 || dt_type == KEPO_MATRIX_8U);
  const int rows = KEPO_Matrix_Rows(src_mat), cols = KEPO_Matrix_Cols(src_mat);
  ALG_CHECK(rows > 0 && rows <= SUPER_PIXEL_SLIC_MAX_HEIGHT);
  ALG_CHECK(cols > 0 && cols <= SUPER_PIXEL_SLIC_MAX_WIDTH);

  // Zeroed memory matters: if createMatrices stops halfway, the fields it did not reach are still
  // null when Destroy gets the handle.
  auto *const sup_h = static_cast<SuperPixelHandle *>(calloc(1, sizeof(SuperPixelHandle)));
  if (!sup_h) {
    ALG_LOG_ERR("SuperPixel calloc fail!!!\n");
    return -1;
  }
  // Set before any matrix is made, because Destroy finds the platform through this field, also on
  // the failure path below.
  sup_h->algutils_handle = algutils_handle;
  sup_h->method = ctrl->method;
  sup_h->region_size = ctrl->region_size;
  sup_h->thick_line = ctrl->thick_line;
  sup_h->width = cols;
  sup_h->height = rows;
  sup_h->channels = dt_type == KEPO_MATRIX_8UC3 ? 3 : 1;
  // Rounds to the nearest whole number of regions. With region_size 30, 100 pixels give 3.33 +
  // 0.5, cut to 3, and 110 pixels give 3.67 + 0.5, cut to 4; a picture of 110 by 100 thus has 12
  // labels.
  const auto regionsAlong = [&](float pixels) { return static_cast<int>(pixels / ctrl->region_size + 0.5f); };
  sup_h->numlabels = regionsAlong(cols) * regionsAlong(rows);
  // Whatever status a matrix reported, the caller gets -1, and *superpixel_handle is left as it
  // was.
  if (createMatrices(YRA_HERE, *sup_h) != 0) {
    ZQYRA_ALG_Utils_SuperPixel_Destroy(sup_h);
    return -1;
  }
  *superpixel_handle = sup_h;
  // The caller's pointer is already filled here, so the platform's own creation step receives a
  // handle whose matrices exist.
  return algutils::run(algutils_handle, &AlgUtilsPlatform::SuperPixel_Create, superpixel_handle, src_mat);
}

int ZQYRA_ALG_Utils_SuperPixel_Process(SuperPixelHandle *superpixel_handle, uint32_t num_iterations,
                                       kepo_matrix_t label, kepo_matrix_t mask, uint32_t *label_num) {
  // The label matrix must match the picture size stored at creation, and the mask, when given,
  // must match the label. A handle therefore serves pictures of one size only.
  ALG_CHECK(superpixel_handle != NULL);
  ALG_CHECK(label != NULL);
  const SuperPixelHandle *const sup_h = superpixel_handle;
  const int ndims = KEPO_Matrix_Ndims(label), label_row = KEPO_Matrix_Rows(label), label_col = KEPO_Matrix_Cols(label);
  ALG_CHECK(ndims == 2);
  ALG_CHECK(sup_h->height == label_row);
  ALG_CHECK(sup_h->width == label_col);
  // The mask is optional: null skips these checks and is passed on as null.
  if (mask) {
    ALG_CHECK(ndims == KEPO_Matrix_Ndims(mask));
    ALG_CHECK(label_col == KEPO_Matrix_Cols(mask));
    ALG_CHECK(label_row == KEPO_Matrix_Rows(mask));
    ALG_CHECK(KEPO_Matrix_Type(mask) == KEPO_MATRIX_8U);
    ALG_CHECK_ROWS(mask);
  }
  ALG_CHECK(KEPO_Matrix_Type(label) == KEPO_MATRIX_32S);
  ALG_CHECK_ROWS(label);
  ALG_CHECK(label_num != NULL);
  // Zero iterations asks for the default of 10; other counts go through unchanged.
  return algutils::run(sup_h->algutils_handle, &AlgUtilsPlatform::SuperPixel_Process, superpixel_handle,
                       num_iterations == 0 ? 10 : num_iterations, label, mask, label_num);
}

// The platform comes from the super-pixel handle itself, here and in Process, so the utility
// handle given at creation must still exist at this point.
int ZQYRA_ALG_Utils_SuperPixel_Destroy(SuperPixelHandle *superpixel_handle) {
  ALG_CHECK(superpixel_handle != NULL);
  return algutils::run(superpixel_handle->algutils_handle, &AlgUtilsPlatform::SuperPixel_Destroy, superpixel_handle);
}
