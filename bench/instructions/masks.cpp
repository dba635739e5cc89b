// Morphology, warps and plate edges.
#include <opencv2/imgproc.hpp>

#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// Compares the units with OpenCV on dilation and warps, and the ARM unit with the portable one
// alone on plate edges. Each lambda makes its matrices and control structure once and then lends
// them to each run. The dilation is written in place, while warp and plateEdges build lambdas for
// several types. In warp the number of map rows, 2 or 3, decides between affine and perspective on
// both sides of the comparison.
const Row dilation("dilation 5 x 5 of 8U, 640 x 640", "pixel", atMost(2), [](Count &count) {
  Matrix src({640, 640}, KEPO_MATRIX_8U), dst({640, 640}, KEPO_MATRIX_8U);
  zqyra_alg_utils_dilate_erode_param_tag ctrl{nullptr, 5, 5, 2, 2, 0, {}};
  count.units(640 * 640, [&](auto &unit) { return unit.DilateErode(src, 1, dst, &ctrl, 1); });
  // OpenCV centres a 5 x 5 kernel at (2, 2) by default, the same point that the control structure
  // names.
  count.openCv([&] { cv::dilate(src.mat, dst.mat, cv::Mat::ones(5, 5, CV_8U)); });
});

// A turn by 20 degrees, so that some tiles cross the edge of the source and some miss it.
auto warp(int mapRows, uint32_t precision, uint32_t type) {
  return [=](Count &count) {
    Matrix src({480, 640}, type), dst({480, 640}, type), M({mapRows, 3}, precision);
    const cv::Matx33d map(1.03, 0.38, -100, -0.38, 1.03, 112, 1e-4, 2e-4, 1);
    // Two rows give the 2 x 3 affine map and drop the perspective terms; three give the whole
    // matrix. M already has the right size and type, so the values land in the memory that its
    // handle refers to.
    cv::Mat(map).rowRange(0, mapRows).convertTo(M.mat, M.mat.type());
    zqyra_alg_utils_warp_param_tag ctrl{};
    count.units(480 * 640, [&](auto &unit) {
      return mapRows == 2 ? unit.WarpAffine(src, 1, M, dst, &ctrl) : unit.WarpPerspective(src, 1, M, dst, &ctrl);
    });
    // The two OpenCV functions have the same signature, so the choice between them can share one
    // argument list.
    count.openCv([&] {
      (mapRows == 2 ? cv::warpAffine : cv::warpPerspective)(src.mat, dst.mat, M.mat, dst.mat.size(), cv::INTER_LINEAR,
                                                            cv::BORDER_CONSTANT, {});
    });
  };
}

const Row warps[] = {
    {"affine warp of 8U", "pixel", atMost(25), warp(2, KEPO_MATRIX_32F, KEPO_MATRIX_8U)},
    {"affine warp of 8UC3", "pixel", {}, warp(2, KEPO_MATRIX_32F, KEPO_MATRIX_8UC3)},
    {"perspective warp of 8U", "pixel", atMost(35), warp(3, KEPO_MATRIX_32F, KEPO_MATRIX_8U)},
    {"perspective warp of 8U, map of 64F", "pixel", atMost(35), warp(3, KEPO_MATRIX_64F, KEPO_MATRIX_8U)}};

auto plateEdges(uint32_t type) {
  return [=](Count &count) {
    Matrix src({4, 3, 64, 192}, type), dst({4, 1, 64, 192}, type);
    zqyra_alg_utils_plate_gray_edge_param_tag ctrl{KEPO_YRA_COLORSPACE_RGBP, 0, {}};
    // Counts the pixels of the result, 4 x 64 x 192 = 49152, and not the three planes of each
    // source.
    count.units(dst.mat.total(), [&](auto &unit) { return unit.PlateGrayEdge(src, dst, &ctrl); });
  };
}

const Row plates[] = {{"plate edges of 8U, 192 x 64", "pixel", ofPortable(0.5), plateEdges(KEPO_MATRIX_8U)},
                      {"plate edges of 32F, 192 x 64", "pixel", ofPortable(0.5), plateEdges(KEPO_MATRIX_32F)}};

}  // namespace
}  // namespace instructions
