// The portable filters on 1280 x 720 grey pixels beside OpenCV's, on one thread, each through its checked entry point.
// Those that the ARM unit has a twin of are meant to take at most three times OpenCV's time, the others (*) at most
// the same. With an argument, only the rows that contain it.
#include <cstring>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/kepo_owner.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "bench/beside_opencv.h"
#include "bench/utility.h"

namespace {

constexpr int kRows = 720, kCols = 1280;

void *handle;
const char *wanted = "";

// The same memory for both libraries, whose codes for the base types agree.
struct Picture : cv::Mat {
  // The base is a header on the pixels of `values`, and `matrix` is built on the same `data`, so
  // what one library writes the other sees. An OpenCV call that wants another size or type for its
  // output would allocate new memory and leave `matrix` on the old, so outputs must be made with
  // the exact shape and depth beforehand. Step and channel count are not handed over: the values
  // have to be continuous and of one channel.
  explicit Picture(const cv::Mat &values) : cv::Mat(values) {
    KEPO_Matrix_Create2(matrix.slot(), dims, size.p, nullptr, depth(), data, nullptr, KEPO_BUFFER_F_PTR);
  }
  // The zeros live in a temporary, but copying its header raises the reference count, so the
  // memory stays as long as the Picture does.
  explicit Picture(int type) : Picture(cv::Mat::zeros(kRows, kCols, type)) {}
  kepo_matrix_t *list() { return matrix.slot(); }

  yra::OwnedMatrix matrix;
};

// Smooth shapes under a little noise.
cv::Mat scene() {
  // The coarse grid is 30 x 53 values, enlarged to the full size. Coarse values and rectangles
  // stay below 240 and the noise below 12, so a flat part reaches at most 239 + 11 = 250 and is
  // not cut off at 255.
  cv::Mat coarse(kRows / 24, kCols / 24, CV_8U), noise(kRows, kCols, CV_8U), picture;
  cv::randu(coarse, 0, 240);
  cv::randu(noise, 0, 12);
  cv::resize(coarse, picture, noise.size(), 0, 0, cv::INTER_CUBIC);
  for (int k = 0; k < 40; ++k) {
    cv::RNG &random = cv::theRNG();
    // A box may reach beyond the picture, where OpenCV clips it. The draws advance the generator
    // that randu uses too, so a second call of scene() gives another picture.
    const cv::Rect box(random(kCols), random(kRows), random(300), random(200));
    cv::rectangle(picture, box, random(240), cv::FILLED);
  }
  return picture + noise;
}

void row(const char *what, const std::function<int()> &own, const std::function<void()> &openCv) {
  if (!strstr(what, wanted)) return;
  const auto checked = [&] {
    // A call that fails may return early and would pass for a fast one, so a status other than 0
    // ends the program.
    if (own() != 0) exit(1);
  };
  compare(what, checked, openCv, 40);
}

void measureElements(Picture &a) {
  // The mask holds 255 where b is above 128 and 0 elsewhere. The table is simply the first 256
  // pixels of b, copied into memory of its own.
  Picture b(scene()), out(CV_8U), mask(cv::Mat(b > 128)), lut(b.row(0).colRange(0, 256).clone());
  // The inner closure outlives this call, so it takes `mode` by value, while the pictures belong
  // to the enclosing function and can be taken by reference. The weights 0.25 and 0.75 are those
  // of the weighted sum below.
  const auto arithmetic = [&](uint32_t mode) {
    return [&, mode] {
      zqyra_alg_utils_arithmetic_param_tag param{mode, 0.25f, 0.75f, {}};
      return ZQYRA_ALG_Utils_Arithmetic(handle, a.list(), b.list(), 1, out.list(), &param);
    };
  };
  row("add", arithmetic(ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD), [&] { cv::add(a, b, out); });
  row("absolute difference", arithmetic(ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABSDIFF), [&] { cv::absdiff(a, b, out); });
  row("weighted sum", arithmetic(ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED),
      [&] { cv::addWeighted(a, 0.25, b, 0.75, 0, out); });
  zqyra_alg_utils_thresh_param_tag thresh{ZQYRA_ALG_UTILS_THRESH_MODE_BINARY, 0, 128, 0, 0, 255, {}};
  row(
      "threshold", [&] { return ZQYRA_ALG_Utils_Thresh(handle, a.list(), out.list(), 1, &thresh); },
      [&] { cv::threshold(a, out, 128, 255, cv::THRESH_BINARY); });
  // With factor -1 and offset 200, a pixel of 30 becomes 170, and one of 250 becomes -50, which
  // saturates to 0.
  zqyra_alg_utils_linear_mapping_param_tag linear{-1, 200, 0, ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE, {}};
  row(
      "linear mapping",
      [&] { return ZQYRA_ALG_Utils_LinearMapping(handle, a.list(), 1, nullptr, 0, out.list(), &linear); },
      [&] { a.convertTo(out, CV_8U, -1, 200); });
  Picture wide(CV_16U);
  // Even 255 x 200 = 51000 fits in 16 bits, so nothing saturates here and the division by 200
  // leads back to the pixels of a.
  a.convertTo(wide, CV_16U, 200);
  zqyra_alg_utils_linear_mapping_param_tag narrow{1, 0, 200, 0, {}};
  row(
      "* 16 to 8 bits",
      [&] { return ZQYRA_ALG_Utils_LinearMapping(handle, wide.list(), 1, nullptr, 0, out.list(), &narrow); },
      [&] { wide.convertTo(out, CV_8U, 1.0 / 200); });
  row(
      "table", [&] { return ZQYRA_ALG_Utils_LutMapping(handle, a.list(), 1, nullptr, 0, out.list(), lut.matrix); },
      [&] { cv::LUT(a, lut, out); });
  yra::OwnedMatrix label;
  // The label matrix has this one variable as its memory. 255 is what the mask holds where b is
  // above 128, the same pixels that OpenCV's masked copy takes from b.
  uint8_t hidden = 255;
  const int32_t one = 1;
  KEPO_Matrix_Create2(label.slot(), 1, &one, nullptr, KEPO_MATRIX_8U, &hidden, nullptr, KEPO_BUFFER_F_PTR);
  row(
      "hide out",
      [&] {
        return ZQYRA_ALG_Utils_MaskHideOut(handle, a.list(), 1, mask.matrix, out.list(), b.list(), 1, nullptr, 0,
                                           label);
      },
      [&] { a.copyTo(out), b.copyTo(out, mask); });
  zqyra_alg_utils_clip_rectangle_param_tag clip{-40, -40, ZQYRA_ALG_UTILS_BORDER_REFLECT, {}};
  // The clip starts 40 pixels above and left of the picture. OpenCV gets the same from the upper
  // left 1240 x 680 pixels with 40 reflected rows and columns put before them, which is again 1280
  // x 720, so `out` keeps its memory.
  const cv::Mat inner = a(cv::Rect(0, 0, kCols - 40, kRows - 40));
  row(
      "clip", [&] { return ZQYRA_ALG_Utils_ClipRectangle(handle, a.list(), 1, out.list(), nullptr, 0, &clip, 1); },
      [&] { cv::copyMakeBorder(inner, out, 40, 0, 40, 0, cv::BORDER_REFLECT | cv::BORDER_ISOLATED); });
}

void measureStatistics(Picture &a) {
  // An integral has one leading row and column of zeros, hence the + 1. The greatest sum, 255 x
  // 921600 = 235008000, fits in 32 bits.
  Picture bins(cv::Mat(1, 256, CV_32S)), sums(cv::Mat(kRows + 1, kCols + 1, CV_32S)), out(CV_8U);
  // Sums of squares can reach 65025 x 921600, about 6e10, too much for 32 bits.
  Picture squares(cv::Mat(kRows + 1, kCols + 1, CV_64F));
  zqyra_alg_utils_calchist_info_tag every{1, 1, {}};
  // OpenCV writes its histogram as 32F. Given `bins`, which is 32S, it would allocate anew and
  // part the two views of that picture.
  cv::Mat theirs;
  row(
      "histogram", [&] { return ZQYRA_ALG_Utils_CalcHist(handle, a.list(), 1, nullptr, 0, bins.list(), &every); },
      [&] {
        cv::calcHist(std::vector<cv::Mat>{a}, {0}, cv::noArray(), theirs, {256}, {0, 256});
      });
  row(
      "integral", [&] { return ZQYRA_ALG_Utils_Integral(handle, a.list(), 1, sums.list(), nullptr, nullptr); },
      [&] { cv::integral(a, sums); });
  row(
      "integral with squares",
      [&] { return ZQYRA_ALG_Utils_Integral(handle, a.list(), 1, sums.list(), squares.list(), nullptr); },
      [&] { cv::integral(a, sums, squares); });
  zqyra_alg_utils_CLAHE_param_tag clahe{0, 255, 8, 8, 256, 4, {}};
  // OpenCV's default grid is 8 x 8 tiles, as in the parameters above, so just the clip limit of 4
  // is passed.
  const auto equaliser = cv::createCLAHE(4);
  row(
      "CLAHE 8 x 8", [&] { return ZQYRA_ALG_Utils_CLAHE(handle, a.list(), 1, out.list(), &clahe); },
      [&] { equaliser->apply(a, out); });
}

void measureBlurs(Picture &a) {
  Picture out(CV_8U);
  char what[40];
  for (const int side : {3, 5, 7}) {
    cv::Mat weights(side, side, CV_32F);
    // Weights drawn from 0 to 2 / side² average 1 / side², so they sum to about 1 and the
    // brightness stays roughly the same. For side 3 they lie below 0.222 and average 0.111.
    cv::randu(weights, 0, 2.0 / side / side);
    zqyra_alg_utils_blur_param_tag blur{weights.ptr<float>(), 3, side, side, -1, -1, 1, 1, {}};
    snprintf(what, sizeof what, "blur %d x %d", side, side);
    row(
        what, [&] { return ZQYRA_ALG_Utils_Blur(handle, a.list(), 1, out.list(), &blur); },
        [&] {
          cv::filter2D(a, out, -1, weights, {-1, -1}, 0, cv::BORDER_REPLICATE);
        });
  }
  // cv::medianBlur wants odd sides, and above 5 it takes 8-bit pixels alone.
  for (const int side : {3, 5, 7, 9, 15, 31}) {
    zqyra_alg_utils_medianblur_param_tag median{nullptr, 2, side, side, -1, -1, {}};
    snprintf(what, sizeof what, "median %d x %d", side, side);
    row(
        what, [&] { return ZQYRA_ALG_Utils_MedianBlur(handle, a.list(), 1, out.list(), &median); },
        [&] { cv::medianBlur(a, out, side); });
  }
  cv::Mat floats, weights(3, 3, CV_32F), theirs;
  a.convertTo(floats, CV_32F);
  cv::randu(weights, -1, 1);
  // Our convolution gets four dimensions, OpenCV the two-dimensional `floats` and `weights`;
  // reshaping copies nothing, so both read the same values. The clone gives the output the right
  // shape with its own memory. filter2D does not turn the kernel round, as convolutions in
  // networks don't either.
  Picture input(floats.reshape(1, {1, 1, kRows, kCols})), output(input.clone()), taps(weights.reshape(1, {1, 1, 3, 3}));
  zqyra_alg_utils_conv2d_param_tag convolution{1, 1, 1, 1, 1, 1, 1, {}};
  row(
      "* convolution 3 x 3, 32F",
      [&] {
        return ZQYRA_ALG_Utils_Convolution2D(handle, input.matrix, output.matrix, taps.matrix, nullptr, nullptr,
                                             &convolution);
      },
      [&] {
        cv::filter2D(floats, theirs, -1, weights, {-1, -1}, 0, cv::BORDER_CONSTANT);
      });
}

void measureDerivatives(Picture &a) {
  Picture out(CV_8U), derivative(CV_16S), magnitudes(CV_16U);
  char what[40];
  for (const int side : {3, 5, 7}) {
    zqyra_alg_utils_sobel_param_tag sobel{side, 1, 0, ZQYRA_ALG_UTILS_BORDER_REFLECT_101};
    snprintf(what, sizeof what, "Sobel %d", side);
    row(
        what, [&] { return ZQYRA_ALG_Utils_Sobel(handle, a.list(), 1, derivative.list(), 1, 0, &sobel); },
        [&] { cv::Sobel(a, derivative, CV_16S, 1, 0, side); });
    // The shift comes after the product: side 3 gives 40, side 5 gives 40 << 4 = 640 and side 7
    // gives 40 << 8 = 10240. The thresholds have to grow because the positive weights of the Sobel
    // kernels sum to 4, 48 and 640.
    const float low = 40 << 2 * (side - 3);
    zqyra_alg_utils_canny_param_tag canny{low, 3 * low, side, 0};
    snprintf(what, sizeof what, "Canny %d", side);
    row(
        what, [&] { return ZQYRA_ALG_Utils_Canny(handle, a.list(), 1, out.list(), &canny); },
        [&] { cv::Canny(a, out, low, 3 * low, side); });
  }
  zqyra_alg_utils_sobel_param_tag halved{3, 0.5f, 0, ZQYRA_ALG_UTILS_BORDER_REFLECT_101};
  row(
      "Sobel 3, halved", [&] { return ZQYRA_ALG_Utils_Sobel(handle, a.list(), 1, derivative.list(), 1, 0, &halved); },
      [&] { cv::Sobel(a, derivative, CV_16S, 1, 0, 3, 0.5); });
  zqyra_alg_utils_laplace_param_tag laplace{3, 1, 0, ZQYRA_ALG_UTILS_BORDER_REFLECT_101};
  row(
      "Laplacian", [&] { return ZQYRA_ALG_Utils_Laplacian(handle, a.list(), 1, derivative.list(), &laplace); },
      [&] { cv::Laplacian(a, derivative, CV_16S, 3); });
  zqyra_alg_utils_mag_and_ang_param_tag polar{0, 0, 3, 1, 1};
  // cartToPolar needs floating-point input and gives floating-point output, so OpenCV's side works
  // in matrices of its own instead of `magnitudes` and `out`.
  cv::Mat dx, dy, lengths, angles;
  row(
      "* magnitude and angle",
      [&] { return ZQYRA_ALG_Utils_MagAndAng(handle, a.list(), 1, magnitudes.list(), out.list(), &polar); },
      [&] {
        cv::Sobel(a, dx, CV_32F, 1, 0), cv::Sobel(a, dy, CV_32F, 0, 1);
        cv::cartToPolar(dx, dy, lengths, angles);
      });
}

void measureLabelling(const char *what, const cv::Mat &pixels) {
  // connectedComponentsWithStats joins eight neighbours and writes 32S labels by default, so it
  // fills `labels` in place.
  Picture mask(pixels), labels(CV_32S);
  yra::OwnedBuffer stats;
  KEPO_Buffer_Create(stats.slot(), 100000 * sizeof(zqyra_alg_utils_CCL_output_label_info_t), nullptr, nullptr, 0);
  zqyra_alg_utils_ccl2_param_tag param{8, 1, 1, 0, 0};
  cv::Mat theirStats, centres;
  row(
      what, [&] { return ZQYRA_ALG_Utils_CCL2(handle, mask.list(), 1, labels.list(), stats.slot(), &param); },
      [&] { cv::connectedComponentsWithStats(mask, labels, theirStats, centres); });
}

void measureShapes(Picture &a) {
  measureLabelling("* labelling of blobs", a > 128);
  cv::Mat comb = cv::Mat::zeros(kRows, kCols, CV_8U), noise(kRows, kCols, CV_8U);
  // The 640 teeth look separate in a scan from the top until row 360 joins them, so hundreds of
  // provisional labels have to be merged into one.
  for (int x = 0; x < kCols; x += 2) comb.col(x) = 1;
  comb.row(kRows / 2) = 1;
  measureLabelling("* labelling of a comb", comb);
  // The upper bound is exclusive: pixels are 0 or 1 with equal chance, which makes many small
  // components that meet in irregular ways.
  cv::randu(noise, 0, 2);
  measureLabelling("* labelling of noise", noise);

  Picture edges(CV_8U), lines(cv::Mat(4000, 4, CV_32S));
  cv::Canny(a, edges, 100, 300);
  // Two floats for each of the 4000 rows of `lines`. The 4000 in the parameters below has to
  // change together with those rows, and the vector must not be resized while its data() is in
  // use.
  std::vector<float> table(2 * lines.rows);
  const auto detect = [&](uint32_t mode) {
    return [&, mode] {
      zqyra_alg_utils_line_detect_info_param_tag param{mode, 4000, 0, table.data()};
      return ZQYRA_ALG_Utils_LineDetect(handle, edges.matrix, lines.matrix, &param);
    };
  };
  cv::Mat theirs;
  row("Hough lines", detect(ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH),
      [&] { cv::HoughLines(edges, theirs, 1, CV_PI / 180, 100); });
  row("Hough segments", detect(ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP),
      [&] { cv::HoughLinesP(edges, theirs, 1, CV_PI / 180, 50); });
}

}  // namespace

int main(int argc, char **argv) {
  if (argc > 1) wanted = argv[1];
  // The rows read the global handle, so it has to be there before the first measurement. Its
  // destruction comes last and gives the exit code.
  handle = startPortableUnit();
  Picture picture(scene());
  measureElements(picture);
  measureStatistics(picture);
  measureBlurs(picture);
  measureDerivatives(picture);
  measureShapes(picture);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
