// Sobel, the Laplacians, the gradient in polar form, and Canny's edges.
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

// Builds a separable kernel row by row from its column and row factors.
Values outer(const Values &down, const Values &across) {
  return FilterFixture::table(down.size(), across.size(), [&](int y, int x) { return down[y] * across[x]; });
}

// Drops the fraction towards zero and keeps the low 16 bits, so large values wrap instead of
// saturating: 163200 becomes 163200 - 131072 = 32128.
double low16(double value) {
  return static_cast<int16_t>(static_cast<int64_t>(value));
}

const Values kAlongX = outer({1, 2, 1}, {-1, 0, 1}), kAlongY = outer({-1, 0, 1}, {1, 2, 1});

struct Derivatives : FilterFixture {
  int canny(Picture &src, Picture &dst, zqyra_alg_utils_canny_param_tag param) {
    return ZQYRA_ALG_Utils_Canny(handle, src.list(), 1, dst.list(), &param);
  }
};

TEST_F(Derivatives, SobelIsTheCorrelationKeptTo16Bits) {
  // The 7 x 7 kernels are the ones that can leave 16 bits: their positive weights sum to 64 * 10 =
  // 640, and 640 * 255 = 163200. With scale 1.5 the wrap must follow the scaling.
  const struct {
    int dx, dy;
    Values weights;
    float scale, delta;
  } cases[] = {{1, 0, kAlongX, 1, 0},
               {0, 2, outer({1, -2, 1}, {1, 2, 1}), -3, 2.5},
               {0, 1, kAlongY, 0.5, -0.25},
               {1, 2, outer({1, 0, -2, 0, 1}, {-1, -2, 0, 2, 1}), 1, 0},
               {1, 0, outer({1, 6, 15, 20, 15, 6, 1}, {-1, -4, -5, 0, 5, 4, 1}), 1, 0},
               {1, 0, outer({1, 6, 15, 20, 15, 6, 1}, {-1, -4, -5, 0, 5, 4, 1}), 1.5, 0}};
  // The smallest sizes are narrower than the apertures, so nearly every sample comes from the
  // border.
  for (const Ints &size : {Ints{1, 1}, {5, 2}, {2, 2051}}) {
    const int rows = size[0], cols = size[1];
    const Values values = noise(rows * cols);
    Picture src(rows, cols, k8U, values), dst(rows, cols, k16S);
    for (const auto &c : cases) {
      for (uint32_t border = 0; border <= 4; ++border) {
        // The aperture is the side of the square of weights: 9, 25 and 49 weights give 3, 5 and 7.
        // Adding 16 to the border must make no difference.
        zqyra_alg_utils_sobel_param_tag param{static_cast<int>(std::sqrt(c.weights.size())), c.scale, c.delta,
                                              border | 16};
        ASSERT_EQ(ZQYRA_ALG_Utils_Sobel(handle, src.list(), 1, dst.list(), c.dx, c.dy, &param), 0);
        const auto at = [&](int y, int x) {
          return low16(correlate(values, cols, y, x, c.weights, border) * c.scale + c.delta);
        };
        ASSERT_EQ(dst.values(), table(rows, cols, at)) << "size " << param.ksize << ", border " << border;
      }
    }
  }
}

// First checks the Laplacian alone with a delta of 3, then LoG, where the second step works on the
// rounded blur left in tmp.
TEST_F(Derivatives, TheLaplacianHasTwoFormsAndFollowsABlur) {
  const Values values = noise(5 * 37), box(9, 1);
  const Floats ones(9, 1);
  const Values blurred =
      table(5, 37, [&](int y, int x) { return std::round(correlate(values, 37, y, x, box, 1) / 9); });
  Picture src(5, 37, k8U, values), tmp(5, 37), dst(5, 37, k16S);
  // Mode 3 with border 1 and divisor 9 is the plain mean at every position, which is what blurred
  // holds.
  zqyra_alg_utils_blur_param_tag blur{ones.data(), 3, 3, 3, -1, -1, 9, 1, {}};
  for (const int ksize : {1, 3}) {
    const Values weights = ksize == 1 ? Values{0, 1, 0, 1, -4, 1, 0, 1, 0} : Values{2, 0, 2, 0, -8, 0, 2, 0, 2};
    zqyra_alg_utils_laplace_param_tag param{ksize, 1, 3, 0};
    ASSERT_EQ(ZQYRA_ALG_Utils_Laplacian(handle, src.list(), 1, dst.list(), &param), 0);
    EXPECT_EQ(dst.values(), table(5, 37, [&](int y, int x) { return correlate(values, 37, y, x, weights, 0) + 3; }));
    param = {ksize, 0.25, 0, 4};
    ASSERT_EQ(unit.LoG(src.list(), 1, tmp.list(), dst.list(), &blur, &param), 0);
    EXPECT_EQ(tmp.values(), blurred);
    // A scale of 0.25 leaves fractions, which are cut towards zero: -7 / 4 gives -1.
    EXPECT_EQ(dst.values(),
              table(5, 37, [&](int y, int x) { return std::trunc(correlate(blurred, 37, y, x, weights, 4) / 4); }));
  }
  EXPECT_EQ(unit.scratch_buffer, nullptr) << "the kernels that call these may hold it";
}

TEST_F(Derivatives, BadOrdersTypesAndBordersAreRefused) {
  Picture src(3, 3), dst(3, 3, k16S);
  zqyra_alg_utils_sobel_param_tag sobel{3, 1, 0, 1};
  const auto run = [&](Picture &to, int dx, int dy) {
    return ZQYRA_ALG_Utils_Sobel(handle, src.list(), 1, to.list(), dx, dy, &sobel);
  };
  EXPECT_EQ(refusal(run(dst, 0, 0)), "dx >= 0 && dy >= 0 && dx + dy > 0");
  EXPECT_EQ(refusal(run(dst, INT32_MAX, 1)), "dx < ctrl->ksize && dy < ctrl->ksize");
  // Passing src as the destination supplies an 8-bit output where 16 bits signed are required.
  EXPECT_EQ(refusal(run(src, 1, 0)), "src_type == KEPO_MATRIX_8U && dst_type == KEPO_MATRIX_16S");
  sobel.border_type = 9;
  EXPECT_EQ(run(dst, 1, 0), -1);
  EXPECT_TRUE(logged("copyMakeBorder failed."));

  const float one = 1;
  zqyra_alg_utils_blur_param_tag blur{&one, 2, 1, 1, 0, 0, 1, 0, {}};
  zqyra_alg_utils_laplace_param_tag laplace{1, 1, 0, 1};
  EXPECT_EQ(ZQYRA_ALG_Utils_LoG(handle, dst.list(), 1, dst.list(), dst.list(), &blur, &laplace), -1);
  EXPECT_TRUE(logged("input type must be u8, output type must be s16"));
  // 77 is the fill of a new Picture, so none of the failed calls wrote to dst.
  EXPECT_EQ(dst.values(), Values(9, 77));
}

TEST_F(Derivatives, MagnitudesAndAnglesFollowTheirFormulas) {
  constexpr int kRows = 60, kCols = 333;
  Values values = noise(kRows * kCols);
  for (int i = 0; i < 10 * kCols; ++i) values[i] = values[i] > 200;  // for gradients along axes and diagonals, and none
  Picture src(kRows, kCols, k8U, values), mag(kRows, kCols, k16U), ang(kRows, kCols);
  const Values dx = table(kRows, kCols, [&](int y, int x) { return correlate(values, kCols, y, x, kAlongX, 2); });
  const Values dy = table(kRows, kCols, [&](int y, int x) { return correlate(values, kCols, y, x, kAlongY, 2); });
  for (const uint32_t fine : {0, 1}) {
    Values magnitudes, angles;
    for (size_t i = 0; i < dx.size(); ++i) {
      // The fine form is the Euclidean length, cut to a whole number by the int; the other is the
      // sum of absolute values. Lengths below 100 then become 0.
      const int magnitude = fine ? std::sqrt(dx[i] * dx[i] + dy[i] * dy[i]) : std::abs(dx[i]) + std::abs(dy[i]);
      magnitudes.push_back(magnitude < 100 ? 0 : magnitude);
      // atan2(0, 0) is 0, so a position without a gradient gets angle 0. Negative angles are moved
      // into the range up to 360 next.
      float degrees = std::atan2(dy[i], dx[i]) * 180 / 3.14159265;
      if (degrees < 0) degrees += 360;
      // Fine angles have 256 steps to the circle, coarse ones 8 sectors of 45 degrees. The
      // remainder closes the circle: 359.9 degrees gives 256 and then 0, and 350 / 45 rounds to 8
      // and then 0.
      angles.push_back(fine ? static_cast<int>(degrees * 0.7111111 + 0.5) % 256 : std::lround(degrees / 45) % 8);
    }
    zqyra_alg_utils_mag_and_ang_param_tag param{100, 0, 3, fine, fine};
    // Without an angle output the magnitudes must still be written.
    ASSERT_EQ(ZQYRA_ALG_Utils_MagAndAng(handle, src.list(), 1, mag.list(), nullptr, &param), 0);
    EXPECT_EQ(mag.values(), magnitudes);
    // The fine round writes its angles over the source, so it has to be the last one to use src.
    Picture &result = fine ? src : ang;
    ASSERT_EQ(ZQYRA_ALG_Utils_MagAndAng(handle, src.list(), 1, mag.list(), result.list(), &param), 0);
    EXPECT_EQ(result.values(), angles);
  }
}

// The two positions beside the step have equal gradients, and only the first of them may survive:
// column 5 of the upright step, row 3 of the level one.
TEST_F(Derivatives, AStepIsOneLineOnItsFirstSide) {
  Picture upright(9, 12, k8U, table(9, 12, [](int, int x) { return x < 6 ? 0 : 255; })), dst(9, 12);
  Picture level(9, 12, k8U, table(9, 12, [](int y, int) { return y < 4 ? 255 : 0; }));
  // The step's gradient is 1020, 12240 and 163200 by aperture.
  const struct {
    zqyra_alg_utils_canny_param_tag param;
    // The line is found just when the gradient exceeds the larger threshold, whichever of the two
    // comes first. Equality is not enough: 1019.9 lets 1020 through, 1020 does not.
    bool found;
  } cases[] = {{{50, 1019.9, 3, 0}, true}, {{1020, 50, 3, 0}, false}, {{50, 1019, 3, 1}, true},
               {{50, 40000, 3, 1}, false}, {{12239, 9, 5, 1}, true},  {{9, 163199, 7, 0}, true},
               {{9, 163200, 7, 0}, false}};
  for (const auto &c : cases) {
    ASSERT_EQ(canny(upright, dst, c.param), 0);
    EXPECT_EQ(dst.values(), table(9, 12, [&](int, int x) { return c.found && x == 5 ? 255 : 0; }));
    ASSERT_EQ(canny(level, dst, c.param), 0);
    EXPECT_EQ(dst.values(), table(9, 12, [&](int y, int) { return c.found && y == 3 ? 255 : 0; }));
  }
}

// Recomputes the edges in three stages: gradient sizes, peaks across the gradient's direction,
// then a spread from strong peaks through weak ones.
TEST_F(Derivatives, EdgesAreThePeaksThatAChainJoinsToAStrongOne) {
  constexpr int kRows = 14, kCols = 1030, kLow = 300, kHigh = 1000;
  const Values values = noise(kRows * kCols);
  const auto gradient = [&](int y, int x, const Values &weights) { return correlate(values, kCols, y, x, weights, 1); };
  // Neighbours outside the picture count as 0, so a position on the rim can still be a peak.
  const auto at = [](const Values &plane, int y, int x) {
    return y < 0 || y >= kRows || x < 0 || x >= kCols ? 0 : plane[y * kCols + x];
  };
  const Values sizes = table(kRows, kCols, [&](int y, int x) {
    return std::abs(gradient(y, x, kAlongX)) + std::abs(gradient(y, x, kAlongY));
  });
  const Values peaks = table(kRows, kCols, [&](int y, int x) {
    // A zero dx with a nonzero dy gives an infinite slope and the vertical comparison. If both are
    // 0 the slope is not a number and falls to the diagonal case, where m = 0 cannot be a peak.
    const double dx = gradient(y, x, kAlongX), dy = gradient(y, x, kAlongY), slope = std::abs(dy / dx);
    const double m = at(sizes, y, x), tan22 = 13573 / 32768.0;
    // Chooses the diagonal: with equal signs the neighbours are upper left and lower right, with
    // opposite signs upper right and lower left.
    const int s = dx * dy < 0 ? -1 : 1;
    // Along the axes a tie keeps the first position, because only one comparison is strict. On the
    // diagonals both are strict, so a tie removes both.
    const bool peak = slope < tan22       ? m > at(sizes, y, x - 1) && m >= at(sizes, y, x + 1)
                      : slope > 2 + tan22 ? m > at(sizes, y - 1, x) && m >= at(sizes, y + 1, x)
                                          : m > at(sizes, y - 1, x - s) && m > at(sizes, y + 1, x + s);
    return peak && m > kLow ? m : 0;
  });
  Values edges(kRows * kCols, 0);
  // Marks a peak and goes on to its eight neighbours. Marking before the recursion is what ends
  // it, since a marked position returns at once.
  const std::function<void(int, int)> spread = [&](int y, int x) {
    if (at(peaks, y, x) == 0 || at(edges, y, x) != 0) return;
    edges[y * kCols + x] = 255;
    for (int k = 0; k < 9; ++k) spread(y + k / 3 - 1, x + k % 3 - 1);
  };
  for (int i = 0; i < kRows * kCols; ++i) {
    if (peaks[i] > kHigh) spread(i / kCols, i % kCols);
  }
  // Ensures that the noise holds weak peaks which no chain joins to a strong one; otherwise the
  // joining would go untested.
  ASSERT_GT(std::count(edges.begin(), edges.end(), 0), std::count(peaks.begin(), peaks.end(), 0));
  Picture picture(kRows, kCols, k8U, values);
  ASSERT_EQ(canny(picture, picture, {kLow, kHigh, 3, 0}), 0);
  EXPECT_EQ(picture.values(), edges);
}

}  // namespace
