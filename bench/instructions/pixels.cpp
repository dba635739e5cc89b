// Thresholds, arithmetic, mappings, integrals, histograms, background segmentation, stereo mapping and lines.
#include <opencv2/imgproc.hpp>

#include "algutils/include/kepo_buffer.h"
#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// Counts the work of per-pixel operations on 720p pictures, together with a few that gather pixels
// into sums, bins or lines. Most lambdas make Grey pictures of noise, fill a control structure and
// give units the call; for some, the same data then goes to OpenCV. The inputs are shaped so that
// the paths of interest are taken: masks hold few values, the scene for ViBe has a known
// foreground, and the edges for the line search are drawn. Buffers and handles borrow memory from
// matrices declared before them.
constexpr int kRows = 720, kCols = 1280, kPixels = kRows * kCols;
constexpr Limit kTwoThirds = ofPortable(2.0 / 3);

// The upper bound is excluded, so the default range covers 0 to 255, and (0, 2) makes a mask of
// zeros and ones.
struct Grey : Matrix {
  explicit Grey(double low = 0, double high = 256) : Matrix({kRows, kCols}, KEPO_MATRIX_8U, low, high) {}
};

const Row threshold("threshold of 8U", "pixel", atMost(0.44), [](Count &count) {
  Grey src, dst;
  // The threshold 100 and the value 255 are the ones OpenCV gets below. About 155 of 256 noise
  // values lie above the threshold.
  zqyra_alg_utils_thresh_param_tag ctrl{ZQYRA_ALG_UTILS_THRESH_MODE_BINARY, 0, 100, 0, 0, 255, {}};
  count.units(kPixels, [&](auto &unit) { return unit.img_thresh_base(src, dst, 1, &ctrl); });
  count.openCv([&] { cv::threshold(src.mat, dst.mat, 100, 255, cv::THRESH_BINARY); });
});

auto arithmetic(uint32_t mode) {
  return [=](Count &count) {
    // a and b hold the same noise, since both are seeded with the same number of elements. A pixel
    // of 100 therefore sums to 200, and from 128 on the sum saturates at 255; the weighted sum
    // gives back the pixel itself.
    Grey a, b, dst;
    zqyra_alg_utils_arithmetic_param_tag ctrl{mode, 0.25, 0.75, {}};
    count.units(kPixels, [&](auto &unit) { return unit.Arithmetic(a, b, 1, dst, &ctrl); });
    count.openCv([&] {
      if (mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD) return cv::add(a.mat, b.mat, dst.mat);
      cv::addWeighted(a.mat, ctrl.alpha, b.mat, ctrl.beta, 0, dst.mat);
    });
  };
}

const Row sums[] = {
    {"saturating sum of 8U", "pixel", atMost(0.44), arithmetic(ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD)},
    {"weighted sum of two 8U", "pixel", ofPortable(2. / 3), arithmetic(ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED)}};

const Row integral("integral of 8U in 32S", "pixel", atMost(2.3), [](Count &count) {
  Grey src;
  // An integral has one more row and column than the picture, for the zeros at its top and left.
  // The largest sum, 255 x 921600 = 235008000, fits in 32S.
  Matrix sum({kRows + 1, kCols + 1}, KEPO_MATRIX_32S);
  count.units(kPixels, [&](auto &unit) { return unit.Integral(src, 1, sum, nullptr); });
  count.openCv([&] { cv::integral(src.mat, sum.mat); });
});

const Row squares("integral of squares in 64F", "pixel", {}, [](Count &count) {
  Grey src;
  // The squares can add up to 65025 x 921600, about 6 x 10^10. That is too much for 32S but still
  // exact in 64F.
  Matrix sum({kRows + 1, kCols + 1}, KEPO_MATRIX_64F);
  count.units(kPixels, [&](auto &unit) { return unit.Integral(src, 1, nullptr, sum); });
});

const Row histogram("histogram", "pixel", atMost(4.8), [](Count &count) {
  Grey src;
  Matrix bins({256}, KEPO_MATRIX_32S);
  zqyra_alg_utils_calchist_info_tag ctrl{1, 1, {}};
  count.units(kPixels, [&](auto &unit) { return unit.calc_hist(src, 1, nullptr, 0, bins, &ctrl); });
  // OpenCV writes its histogram as 32F, so it gets a matrix of its own; bins.mat would be
  // reallocated and lose touch with its handle.
  cv::Mat theirs;
  count.openCv([&] { cv::calcHist(std::vector{src.mat}, {0}, cv::noArray(), theirs, {256}, {0, 256}); });
});

const Row table("table mapping", "pixel", atMost(3), [](Count &count) {
  Grey src, dst;
  // One entry for each value of an 8U pixel, so no index can fall outside.
  Matrix lut({1, 256}, KEPO_MATRIX_8U);
  count.units(kPixels, [&](auto &unit) { return unit.LutMapping(src, 1, nullptr, 0, dst, lut); });
  count.openCv([&] { cv::LUT(src.mat, lut.mat, dst.mat); });
});

auto linear(uint32_t wrapMode, uint32_t masks) {
  return [=](Count &count) {
    // The mask is passed in both rows, and masks, 0 or 1, goes along with it.
    Grey src, mask(0, 2), dst;
    zqyra_alg_utils_linear_mapping_param_tag ctrl{-1, 100, 0, wrapMode, {}};
    count.units(kPixels, [&](auto &unit) { return unit.LinearMapping(src, 1, mask, masks, dst, &ctrl); });
  };
}

const Row linears[] = {
    {"linear mapping, saturating", "pixel", kTwoThirds, linear(ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE, 0)},
    {"linear mapping, zigzag under a mask", "pixel", kTwoThirds, linear(ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG, 1)}};

auto hideOut(int spacing) {
  return [=](Count &count) {
    Grey src, mask(0, 12), dst;
    Matrix labels({3}, KEPO_MATRIX_8U);
    // A spacing of 1 gives the labels 1, 2, 3, which form a range; 3 gives 1, 4, 7. The mask holds
    // 0 to 11, so about a quarter of the pixels match in either case and the rows differ only in
    // how the labels lie.
    for (int k = 0; k < 3; ++k) labels.mat.data[k] = 1 + k * spacing;
    const float fill = 128;
    count.units(kPixels, [&](auto &unit) { return unit.MaskHideOut(src, 1, mask, dst, nullptr, 0, &fill, 1, labels); });
  };
}

const Row hideOuts[] = {{"hide-out of a range of 3 labels", "pixel", kTwoThirds, hideOut(1)},
                        {"hide-out of 3 scattered labels", "pixel", kTwoThirds, hideOut(3)}};

// A tenth of the picture is foreground.
auto vibe(int channels) {
  return [=](Count &count) {
    constexpr int kOthers = 16;
    Matrix frame({kRows, kCols}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels), 90, 110);
    // 384 x 240 = 92160 of the 921600 pixels. Their value of 200 is at least 91 away from each
    // sample in the model, which holds 90 to 109, while the rest of the frame comes from that same
    // range.
    frame.mat(cv::Rect(100, 100, 384, 240)).setTo(cv::Scalar::all(200));
    Grey fg;
    // Each of the 20 rows holds one sample for every channel of every pixel.
    Matrix model({4 + kOthers, kPixels * channels}, KEPO_MATRIX_8U, 90, 110);
    yra::OwnedBuffer images, others;
    // Two views of the model without a copy: images covers rows 0 to 3 and others rows 4 to 19,
    // with sizes in bytes. They adjoin because the matrix is continuous.
    KEPO_Buffer_Create(images.slot(), 4 * model.mat.cols, model.mat.ptr(0), nullptr, KEPO_BUFFER_F_PTR);
    KEPO_Buffer_Create(others.slot(), kOthers * model.mat.cols, model.mat.ptr(4), nullptr, KEPO_BUFFER_F_PTR);
    vibe_seq_i state{0, kCols, kRows, channels, 4 + kOthers, 20, 2, 0, images, others, 0};
    count.units(kPixels, [&](auto &unit) { return unit.VibeSeq_Segmentation(&state, frame, fg); });
  };
}

const Row vibes[] = {{"ViBe of grey, 20 samples", "pixel", kTwoThirds, vibe(1)},
                     {"ViBe of colour, 20 samples", "pixel", kTwoThirds, vibe(3)}};

// The rectification leaves every point where it is, so that all runs meet the same.
const Row stereo("stereo mapping", "point", kTwoThirds, [](Count &count) {
  constexpr int kLines = 64;
  // Each line has room for 1280 points of two numbers. Both stay below 720, so they lie inside the
  // picture whichever axis they belong to.
  Matrix points({kLines, 2 * kCols}, KEPO_MATRIX_16S, 0, kRows), references({kLines, 2}, KEPO_MATRIX_16S);
  // The range holds a single whole number, so each line has exactly 1280 points, as many as units
  // divides by.
  Matrix counts({kLines}, KEPO_MATRIX_16S, kCols, kCols + 1), scores({kLines, kCols}, KEPO_MATRIX_32F);
  Matrix disparities({kRows, kCols}, KEPO_MATRIX_16U, 16, 1024);
  zqyra_alg_utils_stereo_mapping_param_tag param{kCols,
                                                 kRows,
                                                 kCols,
                                                 kRows,
                                                 kLines,
                                                 1,
                                                 1,
                                                 0,
                                                 0,
                                                 0,
                                                 0,
                                                 800,
                                                 1,
                                                 640,
                                                 360,
                                                 800,
                                                 800,
                                                 640,
                                                 360,
                                                 {1, 0, 0, 0, 1, 0, 0, 0, 1},
                                                 {1, 0, 0, 1, 0, 1, 0, 0, 0, 0, 1, 0}};
  count.units(kLines * kCols, [&](auto &unit) {
    // scores is passed twice, so the results are written over the input.
    return unit.StereoMapping(points, references, counts, scores, scores, disparities.mat.ptr<uint16_t>(), &param);
  });
});

const Row lines("Hough lines, 2 % edges", "pixel", kTwoThirds, [](Count &count) {
  // The upper bound is excluded, so this picture is entirely black until the lines are drawn.
  Grey edges(0, 1);
  // The lines run from (0, 0) to (1279, 719) for k = 0 and from (0, 675) to (1279, 269) for k =
  // 15, so both ends stay inside. Each is flatter than 45 degrees and sets 1280 pixels; 16 of them
  // make 20480, about 2 % of the picture.
  for (int k = 0; k < 16; ++k) cv::line(edges.mat, {0, 45 * k}, {kCols - 1, kRows - 1 - 30 * k}, 255);
  Matrix found({64, 4}, KEPO_MATRIX_32S);
  zqyra_alg_utils_line_detect_info_param_tag param{ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH, 64, 0, nullptr};
  count.units(kPixels, [&](auto &unit) { return unit.LineDetect(edges, found, &param); });
});

}  // namespace
}  // namespace instructions
