/*
 * Turns a batch of matrix pairs into the flat arrays that a threshold kernel takes, and makes one
 * kernel call for the whole batch. img_thresh_base tests the arguments and fetches the unit's
 * kernels for the mode, one per element type; img_thresh then picks by the type of the matrices.
 * Each pair is described, checked and opened in turn, and the description must come first because
 * opening relies on its size and type. The threshold values are checked last, when the type and
 * with it their range is known, so accesses may have been announced although no kernel runs.
 */
#include "algutils/src/algutils/common/ImgThresh_common.h"

#include <cstdio>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

constexpr uint32_t kMaxBatch = 32, kDeviceAccess = 2;

// Indexed by element type. The kernels cast the values to that type, so a value outside it must
// not get through. The ranges can be narrower than the type: -128 is refused for type 1, and
// negative values for types 3 to 5.
constexpr struct {
  float lo, hi;
} kRanges[yra::thresh::kTypes] = {{0, 255}, {-127, 127}, {0, 65535}, {0, 32767}, {0, 32767}, {0, 32767}};

// The sources or the destinations of a batch.
struct Side {
  void *ptr[kMaxBatch], *ptrHw[kMaxBatch];
  uint32_t width[kMaxBatch], height[kMaxBatch], stride[kMaxBatch];

  void set(uint32_t k, const img_thresh_desc_t &desc) {
    ptr[k] = desc.ptr;
    ptrHw[k] = desc.ptr_hw;
    width[k] = desc.img_w;
    height[k] = desc.img_h;
    stride[k] = desc.stride;
  }
};

// All but the addresses and the stride, which only a matrix that has passed the checks has.
img_thresh_desc_t describe(kepo_matrix_t matrix) {
  img_thresh_desc_t desc{};
  desc.pix_type = KEPO_Matrix_Type(matrix);
  desc.dims = KEPO_Matrix_Ndims(matrix);
  desc.img_h = yra::activeRange(matrix, 0).length;
  // A matrix of one dimension keeps a width of 0; img_thresh refuses it later by its dims.
  if (desc.dims > 1) desc.img_w = yra::activeRange(matrix, 1).length;
  return desc;
}

// Announces the access and completes the description. The window has no address when one of the two steps failed.
yra::MatrixWindow open(kepo_matrix_t matrix, yra::Access access, uint32_t syncMode, img_thresh_desc_t &desc) {
  const int size = KEPO_Matrix_ElementSize(matrix), step = KEPO_Matrix_Stepi(matrix, 0);
  yra::MatrixWindow window;
  if (syncMode != kDeviceAccess) {
    window = yra::openMatrix(matrix, access, yra::Extent::active);
  } else if ((access == yra::Access::read ? KEPO_Matrix_Read_HW(matrix) : KEPO_Matrix_Write_HW(matrix)) == 0) {
    // Asks for dimension 1, so the matrix must have passed the test for two dimensions.
    const int row = yra::activeRange(matrix, 0).start, col = yra::activeRange(matrix, 1).start;
    desc.ptr_hw = KEPO_Matrix_Ptr_HW(matrix, row, col);
    // Without a device address the CPU's is not fetched either. The window then has no data, and
    // the caller's null test catches both cases.
    auto *const data = desc.ptr_hw ? static_cast<uint8_t *>(KEPO_Matrix_Ptr(matrix, row, col)) : nullptr;
    const int rows = desc.img_h, cols = desc.img_w;
    window = {data, 2, desc.pix_type, 1, {rows, cols}, {step, KEPO_Matrix_Stepi(matrix, 1)}};
  }
  desc.ptr = window.data;
  // Bytes become elements: a row step of 256 with elements of 4 bytes is a stride of 64.
  desc.stride = step / size;
  return window;
}

bool checkValues(const zqyra_alg_utils_thresh_param_tag &param, uint32_t type) {
  if (param.mode < yra::thresh::kModes) return check_thresh_param(&param, kRanges[type].lo, kRanges[type].hi) == 0;
  printf("not support thresh mode %d [%d -%d]\n", param.mode, 0, yra::thresh::kModes - 1);
  return false;
}

}  // namespace

int check_thresh_param(const zqyra_alg_utils_thresh_param_tag *param, float lo, float hi) {
  if (param->mode == ZQYRA_ALG_UTILS_THRESH_MODE_BINARY && param->max_val < param->min_val) {
    printf("ALG_UTILS_THRESH_MODE_BINARY require max %f > min %f\n", param->max_val, param->min_val);
    return -1000;
  }
  // Modes before this one are not asked for an order of their thresholds. Equal thresholds pass.
  if (param->mode >= ZQYRA_ALG_UTILS_THRESH_MODE_MIN_MID_MAX && param->high_thresh < param->low_thresh) {
    printf("ALG_UTILS_THRESH_MODE_ORI_MID_ORI thres high %f > thresh low %f\n", param->high_thresh, param->low_thresh);
    return -1001;
  }
  // All five values are tested, even those the mode does not use: with a range of 0 to 255, a
  // mid_val of 300 gives -2 in any mode. The first one outside, in this order, decides the answer.
  for (const float value : {param->high_thresh, param->low_thresh, param->min_val, param->max_val, param->mid_val}) {
    if (value >= lo && value <= hi) continue;
    printf("value %f is not in [%f %f]\n", value, lo, hi);
    return value > hi ? -2 : -1;
  }
  return 0;
}

int img_thresh(const kepo_matrix_t *srcs, kepo_matrix_t *dsts, uint32_t num, img_thresh_param_t param,
               const img_thresh_kernel_fn kernels[6], uint32_t sync_mode) {
  // Must come before the loop, which would otherwise write past the arrays of Side.
  if (num > kMaxBatch) {
    printf("too many num %d,this num is larger than 32!\n", num);
    return -2;
  }
  Side from{}, to{};
  uint32_t type = KEPO_MATRIX_8U;
  for (uint32_t k = 0; k < num; ++k) {
    img_thresh_desc_t src = describe(srcs[k]), dst = describe(dsts[k]);
    // The type serves as an index into kRanges and kernels below, so it is bounded here.
    ALG_CHECK_TEXT(src.pix_type < yra::thresh::kTypes, "src.pix_type < ZQYRA_ALG_SYNCMAT_64F");
    ALG_CHECK(src.img_w == dst.img_w);
    ALG_CHECK(src.img_h == dst.img_h);
    ALG_CHECK(src.dims == 2);
    ALG_CHECK(src.dims == dst.dims);
    ALG_CHECK(src.pix_type == dst.pix_type);
    // One kernel serves the whole batch, so later pairs must have the type of the first.
    ALG_CHECK_TEXT(k == 0 || src.pix_type == type, "flag_type == src_type");
    type = src.pix_type;
    const yra::MatrixWindow source = open(srcs[k], yra::Access::read, sync_mode, src);
    const yra::MatrixWindow result = open(dsts[k], yra::Access::write, sync_mode, dst);
    ALG_CHECK(src.ptr != NULL && dst.ptr != NULL);
    ALG_CHECK_STATUS(yra::filter::checkSideInput(source, type, result));
    from.set(k, src);
    to.set(k, dst);
  }
  ALG_CHECK_TEXT(checkValues(param.base_param, type), "check_thresh_param(&(param.base_param), src_type) == 0");
  if (!kernels[type]) return -1;
  param.src_type = param.dst_type = type;
  return kernels[type](from.ptr, to.ptr, from.ptrHw, to.ptrHw, from.width, from.height, from.stride, to.width,
                       to.height, to.stride, num, &param);
}

int yra::thresh::img_thresh_base(const kepo_matrix_t *srcImage, kepo_matrix_t *dstImage, uint32_t num,
                                 const zqyra_alg_utils_thresh_param_tag *ctrl,
                                 int (*getKernels)(uint32_t, img_thresh_kernel_fn *), uint32_t syncMode) {
  ALG_CHECK(srcImage != NULL);
  ALG_CHECK(dstImage != NULL);
  ALG_CHECK(num > 0);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK_TEXT(ctrl->mode < kModes, "0");
  // Starts as nulls, so a type for which getKernels enters nothing ends as -1 in img_thresh.
  img_thresh_kernel_fn kernels[kTypes] = {};
  getKernels(ctrl->mode, kernels);
  return img_thresh(srcImage, dstImage, num, {*ctrl, 0, 0, {}}, kernels, syncMode);
}
