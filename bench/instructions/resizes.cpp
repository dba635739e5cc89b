// Resizes of matrices and tensors, and extremes along an axis.
#include <opencv2/imgproc.hpp>

#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// Measures resizing and the search for extremes with builders that take the type, the size or the
// method and return the lambda for a row. Resizes divide by the size of the result, extremes by
// the size of the input. Only matrixResize also calls OpenCV, on the same matrices and after
// units. The other rows are judged by the ratio of the ARM count to the portable one.
constexpr Limit kTwoThirds = ofPortable(2.0 / 3);
constexpr int kBilinear = ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR, kNearest = ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST;

// Images go through the same loops, plane by plane.
auto matrixResize(uint32_t type, int cols, int rows, int method) {
  return [=](Count &count) {
    // The parameters name the columns first, as the row names do, while a matrix takes its rows
    // first.
    Matrix src({720, 1280}, type), dst({rows, cols}, type);
    count.units(rows * cols, [&](auto &unit) { return unit.MatrixResize(src, 1, dst, method); });
    count.openCv([&] {
      // Any method other than nearest is compared with the bilinear resize of OpenCV.
      cv::resize(src.mat, dst.mat, dst.mat.size(), 0, 0, method == kNearest ? cv::INTER_NEAREST : cv::INTER_LINEAR);
    });
  };
}

auto resizeByTables(int method) {
  return [=](Count &count) {
    Matrix src({720, 1280}, KEPO_MATRIX_8U), dst({360, 640}, KEPO_MATRIX_8U);
    // The source rows are random and unordered, so neighbouring rows of the result seldom share a
    // source row.
    Matrix xs({640}, KEPO_MATRIX_32F), ys({360}, KEPO_MATRIX_32F, 0, 720);
    // The columns lie ever further apart, from about 1 to about 3 source pixels: x = 320 gives
    // 480, and the last, 639, gives about 1277, still inside the 1280. The float divisor matters,
    // as x / 640 in whole numbers would be 0 throughout.
    for (int x = 0; x < 640; ++x) xs.mat.ptr<float>()[x] = x * (1 + x / 640.f);
    count.units(360 * 640, [&](auto &unit) { return unit.MatrixResizeWithLut(src, 1, dst, method, xs, ys); });
  };
}

auto interpolation(int method) {
  return [=](Count &count) {
    Matrix src({1, 8, 80, 80}, KEPO_MATRIX_32F), dst({1, 8, 160, 160}, KEPO_MATRIX_32F);
    zqyra_alg_utils_interpolate_param_tag param{};
    // Repeats the last two sizes of dst, and has to change with them.
    param.out_h = param.out_w = 160;
    param.interp_method = method;
    count.units(dst.mat.total(), [&](auto &unit) { return unit.InterPolate(src, 1, dst, &param); });
  };
}

const Row resizes[] = {
    {"matrix resize of 8U, 720p to 416 x 234", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8U, 416, 234, kBilinear)},
    {"matrix resize of 8UC3, to 416 x 234", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8UC3, 416, 234, kBilinear)},
    {"matrix resize of 8U, to 1080p", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8U, 1920, 1080, kBilinear)},
    {"matrix resize of 8U, to 112 x 63", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8U, 112, 63, kBilinear)},
    {"matrix resize of 8U, halved", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8U, 640, 360, kBilinear)},
    {"matrix resize of 8U, nearest", "pixel", kTwoThirds, matrixResize(KEPO_MATRIX_8U, 416, 234, kNearest)},
    {"matrix resize by tables", "pixel", kTwoThirds, resizeByTables(kBilinear)},
    {"matrix resize by tables, nearest", "pixel", kTwoThirds, resizeByTables(kNearest)},
    {"interpolation of 32F, doubled", "element", kTwoThirds, interpolation(kBilinear)},
    {"interpolation of 32F, nearest", "element", kTwoThirds, interpolation(kNearest)}};

// Scores of 20 classes for 96 x 96 pixels, or of 80 classes for 1152 boxes.
auto extremes(bool alongRows, uint32_t type, bool byReduction) {
  return [=](Count &count) {
    // The extremes run along axis 1 in both shapes. In rows of 80 the compared scores are
    // neighbours in memory and give 1152 results; in planes they lie 9216 elements apart and give
    // 9216 results.
    Matrix src(alongRows ? std::vector{1152, 80} : std::vector{1, 20, 96 * 96}, KEPO_MATRIX_32F);
    Matrix dst(alongRows ? std::vector{1152} : std::vector{1, 96 * 96}, type);
    zqyra_alg_utils_reduce_param_tag ctrl{ZQYRA_ALG_UTILS_REDUCE_ARG_MIN, 1, 0, 1};
    // For a reduction, the type of the result decides what is asked: 32F takes the largest values,
    // a whole-number type the positions of the smallest. ArgMax does not use ctrl.
    if (type == KEPO_MATRIX_32F) ctrl.mode = ZQYRA_ALG_UTILS_REDUCE_MAX;
    count.units(src.mat.total(), [&](auto &unit) {
      return byReduction ? unit.Reduce(src, 1, dst, &ctrl) : unit.ArgMax(src, 1, dst, 1);
    });
  };
}

// Positions stay below 20 in the planes and below 80 in the rows, so even 8U can hold them.
const Row extremeRows[] = {
    {"arg-max of 20 planes into 8U", "element", kTwoThirds, extremes(false, KEPO_MATRIX_8U, false)},
    {"arg-max of rows of 80", "element", kTwoThirds, extremes(true, KEPO_MATRIX_32S, false)},
    {"reduction of 20 planes, positions", "element", kTwoThirds, extremes(false, KEPO_MATRIX_16U, true)},
    {"reduction of 20 planes, values", "element", kTwoThirds, extremes(false, KEPO_MATRIX_32F, true)},
    {"reduction of rows of 80, values", "element", kTwoThirds, extremes(true, KEPO_MATRIX_32F, true)}};

}  // namespace
}  // namespace instructions
