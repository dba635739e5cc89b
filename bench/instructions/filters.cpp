// Blur, median, derivatives, edges, labelling, equalisation and clipping, of 1280 x 720 pixels.
#include <opencv2/imgproc.hpp>

#include "algutils/include/kepo_buffer.h"
#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// Each function here, or the lambda it returns, fills 1280 x 720 pictures with noise, prepares a
// control structure and hands count.units a generic lambda, so that one call serves each unit it
// is given. Where OpenCV is compared, it works on the same pictures and comes after units, because
// only units is told the number of pixels to divide by. The table at the end ties the functions to
// names and limits. Its rows register themselves when they are constructed and are measured later
// from main, so the lambdas keep their parameters by value.
constexpr int kRows = 720, kCols = 1280, kPixels = kRows * kCols;
constexpr uint32_t kReplicate = ZQYRA_ALG_UTILS_BORDER_REPLICATE;
const Limit kTwoThirds = ofPortable(2. / 3);

// Pictures of one type start with the same noise, because Matrix seeds the generator with the
// number of elements. The handle made by Matrix points at the memory of mat, so whatever writes to
// mat has to keep its size and type; otherwise OpenCV would allocate anew and the units would go
// on seeing the old pixels. makeBlobs enlarges the top left 80 x 45 pixels over the whole picture,
// and clones them first because the output covers them.
struct Picture : Matrix {
  explicit Picture(uint32_t type = KEPO_MATRIX_8U) : Matrix({kRows, kCols}, type) {}

  // Turns the noise into blobs of about 16 pixels, for the kernels whose work depends on what they see.
  void makeBlobs() { cv::resize(mat(cv::Rect(0, 0, kCols / 16, kRows / 16)).clone(), mat, mat.size()); }
};

// The result points at the first row of taps and owns nothing, so the caller keeps taps alive
// until the last call that uses the result.
zqyra_alg_utils_blur_param_tag blurOf(const cv::Mat1f &taps) {
  // The sum of the taps: 4 x 4 = 16 for {1, 2, 1}, 16 x 16 = 256 for {1, 4, 6, 4, 1}, 9 for the
  // box, and 8 or 5 for the crosses. The cast loses nothing while the taps are whole numbers.
  const int alpha = static_cast<int>(cv::sum(taps)[0]);
  return {taps[0], ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER, taps.cols, taps.rows, -1, -1, alpha, kReplicate, {}};
}

// Multiplies the factors as a column by themselves as a row: {1, 2, 1} gives the rows 1 2 1, 2 4 2
// and 1 2 1. The product has its own memory and does not refer to the vector.
cv::Mat1f squareOf(const std::vector<float> &factors) {
  return cv::Mat(cv::Mat(factors) * cv::Mat(factors).t());
}

auto blur(std::vector<float> factors) {
  return [=](Count &count) {
    Picture src, dst;
    const cv::Mat1f taps = squareOf(factors);
    auto ctrl = blurOf(taps);
    count.units(kPixels, [&](auto &unit) { return unit.Blur(src, 1, dst, &ctrl); });
    count.openCv([&] {
      // The second factor tells the box from the Gaussians: it is 1 in {1, 1, 1} but 2 or 4 in the
      // others. A new kernel with 1 in that place would be compared with the box blur.
      if (factors[1] == 1) return cv::blur(src.mat, dst.mat, taps.size(), {-1, -1}, cv::BORDER_REPLICATE);
      // With a sigma of 0 OpenCV derives it from the size, and for sides 3 and 5 uses 1 2 1 and 1
      // 4 6 4 1, the same weights as the rows.
      cv::GaussianBlur(src.mat, dst.mat, taps.size(), 0, 0, cv::BORDER_REPLICATE);
    });
  };
}

// The four neighbours weigh 1 each. A centre of 4 makes the sum 8, so the centre counts for half;
// a centre of 1 makes it 5, so all five pixels weigh the same.
auto crossBlur(float centre) {
  return [=](Count &count) {
    Picture src, dst;
    const cv::Mat1f taps({3, 3}, {0, 1, 0, 1, centre, 1, 0, 1, 0});
    auto ctrl = blurOf(taps);
    count.units(kPixels, [&](auto &unit) { return unit.Blur(src, 1, dst, &ctrl); });
  };
}

auto median(int side, uint32_t type) {
  return [=](Count &count) {
    Picture src(type), dst(type);
    zqyra_alg_utils_medianblur_param_tag ctrl{nullptr, ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY, side, side, -1, -1, {}};
    count.units(kPixels, [&](auto &unit) { return unit.MedianBlur(src, 1, dst, &ctrl); });
    // OpenCV takes 32F only with sides 3 and 5, so a larger side of that type has to stay out of
    // this call.
    if (side < 7) count.openCv([&] { cv::medianBlur(src.mat, dst.mat, side); });
  };
}

auto sobel(int dx) {
  return [=](Count &count) {
    // Differences of 8U pixels can be negative and reach 4 x 255 = 1020 with the 3 x 3 kernel,
    // which 8U cannot hold.
    Picture src, dst(KEPO_MATRIX_16S);
    zqyra_alg_utils_sobel_param_tag ctrl{3, 1, 0, kReplicate};
    // dx is 1 or 0, and the order along y is the rest: 1 gives the orders (1, 0), 0 gives (0, 1).
    count.units(kPixels, [&](auto &unit) { return unit.Sobel(src, 1, dst, dx, 1 - dx, &ctrl); });
    count.openCv([&] { cv::Sobel(src.mat, dst.mat, CV_16S, dx, 1 - dx, 3, 1, 0, cv::BORDER_REPLICATE); });
  };
}

auto laplacian(float scale) {
  return [=](Count &count) {
    Picture src, dst(KEPO_MATRIX_16S);
    zqyra_alg_utils_laplace_param_tag param{3, scale, 0, kReplicate};
    count.units(kPixels, [&](auto &unit) { return unit.Laplacian(src, 1, dst, &param); });
    count.openCv([&] { cv::Laplacian(src.mat, dst.mat, CV_16S, 3, scale, 0, cv::BORDER_REPLICATE); });
  };
}

// One call does both steps, so it takes both control structures and a picture for the blurred
// result between them.
void laplacianOfGaussian(Count &count) {
  Picture src, blurred, dst(KEPO_MATRIX_16S);
  const cv::Mat1f taps = squareOf({1, 2, 1});
  auto ctrl = blurOf(taps);
  zqyra_alg_utils_laplace_param_tag param{3, 1, 0, kReplicate};
  count.units(kPixels, [&](auto &unit) { return unit.LoG(src, 1, blurred, dst, &ctrl, &param); });
}

// L2 chooses how the two derivatives make a magnitude: for 30 and 40 the plain sum is 70, the
// Euclidean length 50. The thresholds stay at 50 and 100 in both rows.
auto canny(int L2) {
  return [=](Count &count) {
    Picture src, dst;
    src.makeBlobs();
    zqyra_alg_utils_canny_param_tag ctrl{50, 100, 3, L2};
    count.units(kPixels, [&](auto &unit) { return unit.Canny(src, 1, dst, &ctrl); });
    count.openCv([&] { cv::Canny(src.mat, dst.mat, 50, 100, 3, L2); });
  };
}

void labelling(Count &count) {
  Picture src, labels(KEPO_MATRIX_32S);
  src.makeBlobs();
  // Works in place, after the blobs are made, and leaves only 0 and 255. Size and type stay, so
  // the handle of src sees the result.
  cv::threshold(src.mat, src.mat, 150, 255, cv::THRESH_BINARY);
  std::vector<zqyra_alg_utils_CCL_output_label_info_t> records(4096);
  yra::OwnedBuffer stats;
  // The buffer borrows the memory of records and its size is in bytes. As records is declared
  // first, it is destroyed after the buffer.
  KEPO_Buffer_Create(stats.slot(), records.size() * sizeof records[0], records.data(), nullptr, KEPO_BUFFER_F_PTR);
  count.units(kPixels, [&](auto &unit) { return unit.CCL(src, 1, 8, 0, kPixels, labels, stats.slot()); });
  cv::Mat boxes, centres;
  count.openCv([&] { cv::connectedComponentsWithStats(src.mat, labels.mat, boxes, centres); });
}

void clahe(Count &count) {
  Picture src, dst;
  src.makeBlobs();
  zqyra_alg_utils_CLAHE_param_tag ctrl{0, 255, 8, 8, 256, 2, {}};
  count.units(kPixels, [&](auto &unit) { return unit.CLAHE(src, 1, dst, &ctrl); });
  // OpenCV divides the picture into 8 x 8 tiles by default, here of 160 x 90 pixels each, and has
  // the same clip limit of 2.
  count.openCv([&] { cv::createCLAHE(2)->apply(src.mat, dst.mat); });
}

// Half of the window is mirrored.
auto clipping(uint32_t type) {
  return [=](Count &count) {
    Picture src(type), dst(type);
    // The window begins 640 columns to the left of the picture and 8 rows above it. As dst is 1280
    // wide, its left half lies outside the source and its right half shows source columns 0 to
    // 639.
    zqyra_alg_utils_clip_rectangle_param_tag ctrl{-kCols / 2, -8, ZQYRA_ALG_UTILS_BORDER_REFLECT, {}};
    count.units(kPixels, [&](auto &unit) { return unit.ClipRectangle(src, 1, dst, nullptr, 0, &ctrl, 1); });
  };
}

// The rows are built in place in the array, so the addresses that their constructor stores stay
// valid. Within the table they are printed in this order.
const Row filters[] = {{"filter: Gaussian blur 3 x 3", "pixel", atMost(4), blur({1, 2, 1})},
                       {"filter: Gaussian blur 5 x 5", "pixel", atMost(6), blur({1, 4, 6, 4, 1})},
                       {"filter: box blur 3 x 3", "pixel", atMost(12), blur({1, 1, 1})},
                       {"filter: blur by a cross of eighths", "pixel", kTwoThirds, crossBlur(4)},
                       {"filter: blur by a cross of fifths", "pixel", kTwoThirds, crossBlur(1)},
                       {"filter: median 3 x 3 of 8U", "pixel", atMost(4.5), median(3, KEPO_MATRIX_8U)},
                       {"filter: median 5 x 5 of 8U", "pixel", atMost(31), median(5, KEPO_MATRIX_8U)},
                       {"filter: median 7 x 7 of 8U", "pixel", kTwoThirds, median(7, KEPO_MATRIX_8U)},
                       {"filter: median 3 x 3 of 32F", "pixel", kTwoThirds, median(3, KEPO_MATRIX_32F)},
                       {"filter: Sobel along x", "pixel", atMost(3.6), sobel(1)},
                       {"filter: Sobel along y", "pixel", atMost(3.6), sobel(0)},
                       {"filter: Laplacian", "pixel", atMost(7.7), laplacian(1)},
                       {"filter: Laplacian, scaled", "pixel", atMost(7.7), laplacian(0.5)},
                       {"filter: Laplacian of a Gaussian", "pixel", kTwoThirds, laplacianOfGaussian},
                       {"filter: Canny", "pixel", atMost(17), canny(0)},
                       {"filter: Canny, Euclidean", "pixel", atMost(17), canny(1)},
                       {"filter: labelling with boxes", "pixel", atMost(23), labelling},
                       {"filter: CLAHE", "pixel", atMost(47), clahe},
                       {"filter: mirrored clipping of 8U", "pixel", kTwoThirds, clipping(KEPO_MATRIX_8U)},
                       {"filter: mirrored clipping of 8UC3", "pixel", kTwoThirds, clipping(KEPO_MATRIX_8UC3)}};

}  // namespace
}  // namespace instructions
