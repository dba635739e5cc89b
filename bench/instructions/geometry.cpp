// Flips, grid sampling, optical flow and rays.
#include <opencv2/imgproc.hpp>

#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "bench/instructions/rows.h"

namespace instructions {
namespace {

auto flip(int colorSpace, uint32_t type) {
  return [=](Count &count) {
    Matrix src({720, 1280}, type), dst({720, 1280}, type);
    yra::OwnedImage from, to;
    // An image takes its width first, a matrix its rows. It gets the base type even for 8UC3, so
    // the colour space has to agree with the channels of the matrix type.
    KEPO_Image_Create(from.slot(), 1280, 720, colorSpace, KEPO_MATRIX_8U, src, 1, 0);
    KEPO_Image_Create(to.slot(), 1280, 720, colorSpace, KEPO_MATRIX_8U, dst, 1, 0);
    zqyra_alg_utils_image_flip_param_tag ctrl{0, 1, 0, 0, {}};
    count.units(720 * 1280, [&](auto &unit) { return unit.ImageFlip(from.slot(), 1, to.slot(), &ctrl); });
    count.openCv([&] { cv::flip(src.mat, dst.mat, 1); });
  };
}

const Row flips[] = {{"flip of grey", "pixel", atMost(0.39), flip(KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U)},
                     {"flip of RGB", "pixel", ofPortable(2. / 3), flip(KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8UC3)}};

// Misses its limit: the portable unit blends four channels at a time too.
const Row gridSample("grid sample of 64 channels", "element", ofPortable(2. / 3), [](Count &count) {
  // The steps are in bytes and put the channels innermost: 64 floats make 256 bytes for a pixel,
  // 40 pixels make 10240 for a row. Channel 3 at row 1, column 2 lies at 12 + 10240 + 512 = 10764.
  const int32_t sizes[] = {1, 64, 40, 40}, steps[] = {40 * 40 * 256, 4, 40 * 256, 256};
  yra::OwnedMatrix src, dst;
  KEPO_Matrix_Create2(src.slot(), 4, sizes, steps, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  KEPO_Matrix_Create2(dst.slot(), 4, sizes, steps, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  Matrix grid({1, 40, 40, 2}, KEPO_MATRIX_32F, -1, 1);
  count.units(64 * 40 * 40, [&](auto &unit) { return unit.GridSample(src.slot(), 1, dst.slot(), grid, nullptr); });
});

const Row flow("optical flow, 15 x 15, 640 x 480", "point", ofPortable(2. / 3), [](Count &count) {
  constexpr int kPoints = 300;
  Matrix prev({480, 640}, KEPO_MATRIX_8U), next({480, 640}, KEPO_MATRIX_8U), status({kPoints, 1}, KEPO_MATRIX_8U);
  // Both coordinates come from 40 to 440, which keeps the points at least 40 pixels from each edge
  // of the picture.
  Matrix from({kPoints, 1}, KEPO_MATRIX_32FC2, 40, 440), to({kPoints, 1}, KEPO_MATRIX_32FC2);
  // Raw noise has no smooth gradients to follow, so it is blurred before the second picture is
  // made from it.
  cv::GaussianBlur(prev.mat, prev.mat, {}, 2);
  // Shifts the picture by a fraction of a pixel: what lay at (100, 100) moves to (103.3, 97.4).
  cv::warpAffine(prev.mat, next.mat, cv::Matx23d(1, 0, 3.3, 0, 1, -2.6), next.mat.size());
  zqyra_alg_utils_opticalflow_pyrlk_param_tag ctrl{15, 15, 2, 0, 0, 0, 0, 0};
  count.units(kPoints, [&](auto &unit) { return unit.OpticalFlowPyrLK(prev, next, from, to, status, nullptr, &ctrl); });
});

const Row rays("rays against 200 triangles", "ray and triangle", ofPortable(2. / 3), [](Count &count) {
  Matrix mesh({200, 3, 3}, KEPO_MATRIX_32F), hits({100, 3}, KEPO_MATRIX_32F);
  Matrix origins({100, 3}, KEPO_MATRIX_32F), directions({100, 3}, KEPO_MATRIX_32F, -1, 1);
  // The units take their handles from the memory of a utility handle.
  const kepo_grv_platform_config_t config{};
  const zqyra_alg_utils_create_param_tag param{&config, "rays", nullptr, 0, 0, {}};
  // Has to outlive the call of units below, since the memory handle in count.context comes from
  // it.
  yra::Owned<void *, ZQYRA_ALG_Utils_Destroy> utilities;
  if (ZQYRA_ALG_Utils_Create(utilities.slot(), &param) == 0) {
    count.context.mem_handle = static_cast<AlgUtilsPlatform *>(utilities.get())->memHandle();
  }
  count.units(200 * 100, [&](auto &unit) {
    RayIntersectAccelHandle *accel = nullptr;
    // A failed build returns at once, as there is nothing to trace or destroy.
    if (unit.RayIntersect_AccelBuild(&accel, mesh, 1, {}, nullptr) != 0) return -1;
    const int status = unit.RayIntersect_Trace(accel, origins, directions, hits, nullptr);
    // The structure is destroyed even after a failed trace, and the OR keeps a failure of either
    // step. Building and destroying count towards the cost of the 20000 pairs.
    return status | unit.RayIntersect_AccelDestroy(accel);
  });
});

}  // namespace
}  // namespace instructions
