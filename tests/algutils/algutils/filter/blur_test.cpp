// The template blur and the median.
#include <cfloat>

#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

// A negative anchor stands for the centre of the window, rounded down: width 3 gives left() 1,
// width 4 gives 2.
struct Window {
  int width, height, pointX, pointY;

  int left() const { return pointX < 0 ? width / 2 : pointX; }
  int top() const { return pointY < 0 ? height / 2 : pointY; }
  // True when the whole window fits around (y, x). With width 3, left() 1 and 4 columns, x may be
  // 1 or 2.
  bool inside(int y, int x, int rows, int cols) const {
    return y >= top() && y - top() + height <= rows && x >= left() && x - left() + width <= cols;
  }
};

struct Blur : FilterFixture {
  // Runs one pair. The 1 after the divisor is the border, so expectations for mode 3 must fold
  // with border 1 as well.
  int blur(Picture &src, Picture &dst, const Floats &weights, Window w, int divisor, uint32_t mode) {
    zqyra_alg_utils_blur_param_tag param{weights.data(), mode, w.width, w.height, w.pointX, w.pointY, divisor, 1, {}};
    return ZQYRA_ALG_Utils_Blur(handle, src.list(), 1, dst.list(), &param);
  }
  int median(Picture &src, Picture &dst, Window w, const uint8_t *mask = nullptr) {
    zqyra_alg_utils_medianblur_param_tag param{mask, 2, w.width, w.height, w.pointX, w.pointY, {}};
    return ZQYRA_ALG_Utils_MedianBlur(handle, src.list(), 1, dst.list(), &param);
  }
  // Builds the expected picture by sorting each window, then compares. Positions whose window does
  // not fit keep their source value, and any nonzero mask entry takes its sample.
  void expectMedians(uint32_t type, int rows, int cols, Window w, const std::vector<uint8_t> &mask = {}) {
    SCOPED_TRACE(testing::Message() << "type " << type << ", " << w.width << " x " << w.height);
    const bool isSigned = type != k8U && type != k16U;
    const Values values = noise(rows * cols, isSigned ? -128 : 0, isSigned ? 127 : type == k8U ? 255 : 65535);
    const Values expected = table(rows, cols, [&](int y, int x) {
      if (!w.inside(y, x, rows, cols)) return values[y * cols + x];
      Values taken;
      // k walks the window row by row: k / width is the row and k % width the column.
      for (int k = 0; k < w.width * w.height; ++k) {
        if (mask.empty() || mask[k])
          taken.push_back(values[(y - w.top() + k / w.width) * cols + x - w.left() + k % w.width]);
      }
      std::sort(taken.begin(), taken.end());
      // With an odd number of samples this is the true middle, such as index 4 of 9.
      return taken[taken.size() / 2];
    });
    Picture src(rows, cols, type, values), dst(rows, cols, type);
    // The separate destination comes first, because the second round overwrites src with its own
    // result.
    for (Picture *const result : {&dst, &src}) {
      ASSERT_EQ(median(src, *result, w, mask.empty() ? nullptr : mask.data()), 0);
      EXPECT_EQ(result->values(), expected);
    }
  }
};

TEST_F(Blur, IsTheRoundedCorrelationAlsoInPlace) {
  const struct {
    uint32_t type;
    int rows, cols;
    // The 15 x 15 window on 5 x 9 and the 5 x 1 window on 4 columns fit nowhere, so modes 0 and 2
    // must hand back the source unchanged there.
    Window window;
  } cases[] = {{k8U, 4, 1100, {3, 3, -1, -1}}, {k8U, 5, 9, {15, 15, -1, -1}}, {KEPO_MATRIX_8UC2, 6, 19, {4, 2, 3, 0}},
               {k8S, 7, 21, {3, 5, 0, 4}},     {k16U, 3, 4, {5, 1, -1, -1}},  {k16S, 9, 1, {1, 3, 0, 0}},
               {k32S, 6, 11, {2, 2, 1, 1}}};
  for (const auto &c : cases) {
    const Window w = c.window;
    const int channels = KEPO_MATRIX_TYPE_CHANNEL(c.type);
    const bool isSigned = c.type == k8S || c.type == k16S || c.type == k32S;
    const Values values = noise(c.rows * c.cols * channels, isSigned ? -120 : 0, 120);
    const Values weights = noise(w.width * w.height, 0, 2);
    // Weights reach 2 and values 120, so the quotient stays within 120 and saturation cannot blur
    // the comparison: for 3 x 3, at most 2160 / 18 = 120.
    const int divisor = 2 * w.width * w.height;
    for (const uint32_t mode : {0, 2, 3}) {
      const Values expected = table(c.rows, c.cols * channels, [&](int y, int x) {
        // Modes 0 and 2 copy the positions where the window sticks out; mode 3 computes them from
        // folded indices. Columns are counted in elements here, hence x / channels.
        if (mode != 3 && !w.inside(y, x / channels, c.rows, c.cols)) return values[y * c.cols * channels + x];
        double sum = 0;
        for (int k = 0; k < w.width * w.height; ++k) {
          const int row = folded(y - w.top() + k / w.width, c.rows, 1);
          const int col = folded(x / channels - w.left() + k % w.width, c.cols, 1);
          sum += weights[k] * values[(row * c.cols + col) * channels + x % channels];
        }
        // Halves go away from zero, so 2.5 becomes 3 and -2.5 becomes -3.
        return std::round(sum / divisor);
      });
      Picture src(c.rows, c.cols, c.type, values), dst(c.rows, c.cols, c.type);
      for (Picture *const result : {&dst, &src}) {
        ASSERT_EQ(blur(src, *result, Floats(weights.begin(), weights.end()), w, divisor, mode), 0);
        EXPECT_EQ(result->values(), expected) << "type " << c.type << ", mode " << mode;
      }
    }
  }
}

// A single weight makes each result one product. Integer types round and then clamp: 1 * 2.5 gives
// 3 and 120 * 2.5 = 300 gives 255. Floating types keep fractions, as -0.5 * 7 = -3.5, but stop at
// a finite limit: 70000 becomes 65504 for k16F. The k64F row expects only single precision, so
// 2^-30 is lost beside 1 and 1e300 ends at DBL_MAX.
TEST_F(Blur, RoundsAndSaturatesByType) {
  const struct {
    uint32_t type;
    float weight;
    Values values, expected;
  } cases[] = {{k8U, 2.5, {1, 120}, {3, 255}},
               {k8S, -0.5, {1, -128}, {-1, 64}},
               {k16U, -1, {5, 0}, {0, 0}},
               {k32S, 2, {1 << 30, -2e9}, {INT32_MAX, INT32_MIN}},
               {k32F, 1e30f, {1e30, -1e30}, {FLT_MAX, -FLT_MAX}},
               {k64F, 1, {1 + 0x1p-30, 1e300}, {1, DBL_MAX}},
               {k16F, 7, {10000, -0.5}, {65504, -3.5}}};
  for (const auto &c : cases) {
    Picture src(1, 2, c.type, c.values), dst(1, 2, c.type);
    ASSERT_EQ(blur(src, dst, {c.weight}, {1, 1, 0, 0}, 1, 2), 0);
    EXPECT_EQ(dst.values(), c.expected) << "type " << c.type;
  }
}

// One bad pair makes the call return an error, yet the pairs after it are still processed. The
// good pair therefore stands second in both calls.
TEST_F(Blur, APairOfAnotherTypeIsLeftOutAndFailsTheCall) {
  Picture odd(1, 1, KEPO_MATRIX_32SC2), half(1, 1, k16F), src(1, 1, k8U, {4}), dst(1, 1);
  kepo_matrix_t sources[] = {odd, src}, results[] = {odd, dst};
  const float weight = 2;
  zqyra_alg_utils_blur_param_tag param{&weight, 2, 1, 1, 0, 0, 1, 0, {}};
  EXPECT_EQ(ZQYRA_ALG_Utils_Blur(handle, sources, 2, results, &param), -1);
  EXPECT_TRUE(logged("unsupport datatype:20"));
  // 4 * 2 = 8 shows that the second pair was reached.
  EXPECT_EQ(dst.values(), Values{8});

  // k16F is accepted by the blur but not by the median. A 1 x 1 median returns the sample itself,
  // so dst must turn from 8 into 4.
  sources[0] = results[0] = half;
  zqyra_alg_utils_medianblur_param_tag one{nullptr, 2, 1, 1, 0, 0, {}};
  EXPECT_EQ(ZQYRA_ALG_Utils_MedianBlur(handle, sources, 2, results, &one), -3);
  EXPECT_TRUE(logged("input/output data type must be u8/f32"));
  EXPECT_EQ(dst.values(), Values{4});
}

TEST_F(Blur, TheMedianIsTheMiddleOfTheSortedWindow) {
  for (const uint32_t type : {k8U, k8S, k16U, k16S, k32S, k32F, k64F}) {
    expectMedians(type, 4, 270, {3, 3, -1, -1});
    // The mask takes k = 0, 3 and 6, three samples of eight, and the 9 counts as one sample like
    // the 1s.
    expectMedians(type, 5, 8, {4, 2, 1, 0}, {1, 0, 0, 9, 0, 0, 1, 0});
  }
  for (const int side : {1, 5, 7, 9, 11}) expectMedians(k8U, 12, 50, {side, side, 0, side / 2});
  expectMedians(k16S, 12, 14, {11, 11, -1, -1});
  // Five rows of window never fit into four, so this expects a plain copy.
  expectMedians(k8U, 4, 50, {3, 5, -1, -1});
  std::vector<uint8_t> holes(13 * 13, 1);
  // Clears the 20 entries 0, 7, ... 133, which leaves 149 of 169, an odd count with a middle at
  // index 74.
  for (size_t k = 0; k < 20 * 7; k += 7) holes[k] = 0;
  expectMedians(k8U, 15, 30, {13, 13, -1, -1}, holes);
}

TEST_F(Blur, BadWindowsAndModesAreRefused) {
  Picture src(4, 4), dst(4, 4);
  const Floats ones(16, 1);
  EXPECT_EQ(refusal(blur(src, dst, ones, {16, 1, 0, 0}, 1, 2)),
            "ctrl->point_x < ctrl->kernel_x && 0 < ctrl->kernel_x && ctrl->kernel_x < 16 && ctrl->point_x >= -1");
  // The even width is refused while one anchor is -1; with both anchors given, the 4 x 2 window of
  // the correlation test is accepted.
  EXPECT_EQ(refusal(blur(src, dst, ones, {4, 3, 1, -1}, 1, 2)), "(ctrl->kernel_x & 1) == 1");
  EXPECT_EQ(refusal(blur(src, dst, ones, {3, 3, 1, 1}, 0, 2)), "ctrl->alpha != 0");
  EXPECT_EQ(blur(src, dst, ones, {3, 3, 1, 1}, 1, 1), -2);
  EXPECT_TRUE(logged("Do not support mode 1 or src_border 1"));
  // Four entries are set, and an even count has no middle sample.
  const uint8_t four[] = {1, 1, 0, 0, 0, 0, 0, 1, 1};
  EXPECT_EQ(refusal(median(src, dst, {3, 3, 1, 1}, four)), "(templates_num & 1) == 1");
  EXPECT_EQ(refusal(median(src, dst, {3, 2, 1, 1})), "(ctrl->kernel_y & 1) == 1");
  // Unlike the blur, the median takes a window of any such size and an anchor below -1 without an
  // error.
  EXPECT_EQ(median(src, dst, {INT32_MAX, INT32_MAX, -9, -9}), 0);
}

}  // namespace
