// Blur, median, derivatives, edges, labelling, equalisation and clipping.
#include "algutils/include/kepo_buffer.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/filter/BlurKernels_arm.h"
#include "algutils/src/algutils/acc_unit/arm/filter/root_estimate.h"
#include "tests/algutils/algutils/arm/twins.h"

namespace {

// Runs the filters of the arm unit against a second implementation on generated operands, and
// against small results worked out by hand. A test hands expectTwins a generic lambda that gets
// the unit as its first argument, so one body serves both sides; a tolerance follows where the
// arithmetic may differ. blurOf and Pair build the parameters and operands that many tests share.
// Refusal tests put a valid pair beside an invalid one and then look at what was written.
constexpr uint32_t k8U = KEPO_MATRIX_8U, k16S = KEPO_MATRIX_16S, k32F = KEPO_MATRIX_32F;

// The height follows from the number of taps: six taps with width 3 make two rows. The result
// keeps a pointer to the taps, so they must outlive it.
zqyra_alg_utils_blur_param_tag blurOf(const Floats &taps, int width, int alpha, int x = -1, int y = -1) {
  return {taps.data(), ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER,
          width,       int(taps.size()) / width,
          x,           y,
          alpha,       ZQYRA_ALG_UTILS_BORDER_REPLICATE,
          {}};
}

// A source of a few rows and its destination, which is the same matrix in one of three calls where the types allow it.
struct Pair {
  // With rows left at 0 the height is drawn from 1 to 9, so pictures lower than the window occur
  // too.
  Pair(Operands &make, uint32_t from, uint32_t to, int rows = 0)
      : sizes{rows > 0 ? rows : 1 + int(make.random() % 9), make.width},
        dst(make.output(sizes, to)),
        src(from == to && make.random() % 3 == 0 ? dst : make.input(sizes, from)) {}

  Ints sizes;
  // Members are initialised in this order, and src may be a copy of dst, so dst must stay declared
  // before it.
  Operand dst, src;
};

const Floats kGauss{1, 2, 1, 2, 4, 2, 1, 2, 1};

TEST_F(Twins, BlurIsExactForWholeTapsAndWithinOneForFractions) {
  struct Case {
    Floats taps;
    int width, alpha, x, y, tolerance;
  };
  // Each tap is divided by alpha. The taps of kGauss add up to 16, so alpha 16 keeps a flat
  // picture as it is, while the second case has 36 / 32 and drives bright pixels into saturation.
  const Case cases[] = {{kGauss, 3, 16, -1, -1, 0},
                        {{2, 4, 6, 4, 8, 12}, 3, 32, 0, 1, 0},           // a common divisor, and sums above 255
                        {{1, 0, 1, 2, 0, 2, 1, 3, 1}, 3, 8, 2, 0, 0},    // one pass
                        {{255, 1}, 1, 256, -1, -1, 0},                   // the largest sum
                        {Floats(15 * 15, 1), 15, 256, -1, 14, 0},        // the largest window
                        {{0, 0}, 2, 1, -1, -1, 0},                       // zeros
                        {Floats(9, 1), 3, 9, -1, -1, 1},                 // fractions in two passes
                        {Floats(9 * 15, 0.1f), 9, 1000, 7, 2, 1},        // the longest shift
                        {{-1, 3, 0, 2, -6, 0}, 3, -4, 0, 0, 1},          // a column of zeros
                        {{0, 1, 0, 1, 1, 1, 0, 1, 0}, 3, 5, -1, -1, 1},  // fractions in one pass
                        {{0, -1, 0, -1, 5, -1, 0, -1, 0}, 3, 1, 1, 2, 0}};
  for (const Case &c : cases) {
    SCOPED_TRACE(&c - cases);
    // The parameters point into the taps of the case, which live as long as the table does.
    auto ctrl = blurOf(c.taps, c.width, c.alpha, c.x, c.y);
    expectTwins(
        [&](auto &on, Operands &make) {
          const Pair pair(make, k8U, k8U);
          return on.Blur(pair.src, 1, pair.dst, &ctrl);
        },
        c.tolerance);
  }
}

TEST_F(Twins, BlurReplicatesInModeZeroAndRefusesWholeBatches) {
  Tensor src({2, 2}, {255, 0, 0, 0}, k8U), dst({2, 2}, k8U), words({2, 2}, KEPO_MATRIX_16U);
  kepo_matrix_t from[] = {src, words}, to[] = {dst, words};
  Floats disc(25, 1), nine(9, 1), zero{0}, nan{kNan}, huge{20000};
  // Without one corner the window is no longer a column times a row. At 5 x 5 that is refused,
  // though the 3 x 3 windows of this kind are computed in the test above.
  disc[0] = 0;
  auto gauss = blurOf(kGauss, 3, 16), copying = gauss, withZeros = gauss;
  copying.mode = ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY;
  withZeros.src_border = ZQYRA_ALG_UTILS_BORDER_CONSTANT;
  // Anchors 0 and 8 in a row of nine taps reach eight pixels to one side. The longest sideways
  // reach among the accepted cases above is seven.
  for (auto ctrl : {copying, withZeros, blurOf(disc, 5, 24), blurOf(nine, 9, 16, 0), blurOf(nine, 9, 16, 8),
                    blurOf(zero, 1, 3), blurOf(nan, 1, 1), blurOf(huge, 1, 1)}) {
    EXPECT_EQ(arm.Blur(from, 1, to, &ctrl), -1);
  }
  // The second pair has 16-bit elements, and its failure must keep the first from being blurred.
  EXPECT_EQ(arm.Blur(from, 2, to, &gauss), -1);
  EXPECT_EQ(dst.stored(), Values(4, 0));
  gauss.mode = 0;
  expectNoAllocationOnceWarm([&] { return arm.Blur(from, 1, to, &gauss); });
  // With the edge repeated, the 255 counts for (1 + 2) * (1 + 2) = 9 of 16 parts at its own place,
  // which is 143.4. Its side neighbours get 3 parts, 47.8, and the opposite corner 1 part, 15.9.
  EXPECT_EQ(dst.stored(), (Values{143, 48, 48, 16}));
}

// A window of one tap, so that each instance of a family shows its rounding and saturation.
template <class In, class Coefficient, class Out, class Context, size_t kCount>
void expectShifts(const std::array<yra::arm::RowKernelFn, kCount> &family, Context context, int largest) {
  // The seed is the size of the family, so a failing value comes back on the next run.
  std::mt19937 random(kCount);
  for (int shift = 0; shift < int(kCount); ++shift) {
    // The factors are small ones, one just above half the range and the largest; signed
    // coefficients add the negative end.
    for (const int factor : {1, 3, largest / 2 + 1, largest, std::is_signed_v<Coefficient> ? -largest : 2}) {
      std::array<In, 64> in;
      std::array<Out, 64> out;
      // The random right shift of up to seven bits mixes small values with large ones, so that not
      // everything saturates.
      for (In &value : in) value = In(random()) >> random() % 8;
      // The remaining lanes are zero. The context points at this array, so the kernel has to run
      // before the iteration ends.
      const Coefficient lanes[16] = {Coefficient(factor)};
      context.coefficients = lanes;
      uint8_t *const from = reinterpret_cast<uint8_t *>(in.data()), *const to = reinterpret_cast<uint8_t *>(out.data());
      const yra::arm::RowTable inputs = &from, outputs = &to;
      // The place in the family is the shift. Both tables hold one row pointer, which is enough
      // for a window of one tap.
      family[shift](&inputs, &outputs, 0, 0, 64, &context);
      for (int x = 0; x < 64; ++x) {
        // Unsigned sums are kept in 16 bits and wrap: 300 * 255 = 76500 becomes 10964. Signed
        // products stay whole, and the largest still fits an int.
        const int sum = std::is_signed_v<Coefficient> ? in[x] * factor : in[x] * factor % 65536;
        // Adding a half and taking the floor rounds halves upwards for negative sums too: 3 >> 1
        // gives 2, and -3 >> 1 gives -1. Saturation comes after the rounding.
        ASSERT_EQ(out[x], yra::saturate<Out>(std::floor(std::ldexp(sum, -shift) + 0.5))) << sum << " >> " << shift;
      }
    }
  }
}

TEST(BlurRows, RoundHalvesUpAndSaturateAtEveryShift) {
  using Table = yra::arm::BlurKernelTable_arm;
  // The null pointer is a placeholder: expectShifts gets its own copy of the context and sets the
  // coefficients there for each factor.
  const yra::arm::BlurPassContext pass{1, 0, nullptr};
  const yra::arm::Blur2DContext window{1, 1, 0, 0, nullptr};
  // The last argument bounds the factors. It is 255 here although the coefficients have 16 bits.
  expectShifts<uint16_t, uint16_t, uint8_t>(Table::integerVertical, pass, 255);
  expectShifts<uint8_t, uint8_t, uint8_t>(Table::integer2D, window, 255);
  expectShifts<uint8_t, int16_t, int16_t>(Table::fractionalVertical, pass, 32767);
  expectShifts<int16_t, int16_t, uint8_t>(Table::fractionalHorizontal, pass, 32767);
  expectShifts<uint8_t, int16_t, uint8_t>(Table::fractional2D, window, 32767);
}

template <class T>
int medianByDefinition(const Pair &pair, int side) {
  const auto src = yra::readView<T>(pair.src);
  std::vector<T> medians, window(side * side);
  for (int i = 0; i < src.rows() * src.cols(); ++i) {
    for (int k = 0; k < side * side; ++k) {
      // k runs through the window row by row, and clamping repeats the edge. With side 3, k = 5 is
      // row 5 / 3 - 1 = 0 and column 5 % 3 - 1 = 1, the right-hand neighbour.
      window[k] =
          src.row(std::clamp(i / src.cols() + k / side - side / 2, 0,
                             src.rows() - 1))[std::clamp(i % src.cols() + k % side - side / 2, 0, src.cols() - 1)];
    }
    std::nth_element(window.begin(), window.begin() + side * side / 2, window.end());
    medians.push_back(window[side * side / 2]);
  }
  // Writing starts only when the medians are complete, because source and destination may be the
  // same matrix.
  const auto dst = yra::writeView<T>(pair.dst);
  for (int y = 0; y < dst.rows(); ++y) std::copy_n(&medians[y * dst.cols()], dst.cols(), dst.row(y));
  return 0;
}

// The portable kernel copies the margins, so it is no reference here.
TEST_F(Twins, MedianFiltersTheMarginsToo) {
  for (const uint32_t type : {k8U, k32F}) {
    for (const int side : {3, 5, 7}) {
      zqyra_alg_utils_medianblur_param_tag ctrl{nullptr, 0, side, side, 0, side / 2, {}};
      expectSame(
          [&](Operands &make) {
            const Pair pair(make, type, type);
            return arm.MedianBlur(pair.src, 1, pair.dst, &ctrl);
          },
          [&](Operands &make) {
            // The braces build a Pair from the same arguments as in the first lambda, so both take
            // the same draws from make. An extra draw on one side would give them different
            // pictures.
            return (type == k8U ? medianByDefinition<uint8_t> : medianByDefinition<float>)({make, type, type}, side);
          });
    }
  }
}

TEST_F(Twins, MedianSpreadsNanAndPutsMinusZeroFirst) {
  for (const int side : {3, 5, 7}) {
    Tensor src({9, 9}), dst({9, 9});
    src.set({4, 4}, kNan);
    zqyra_alg_utils_medianblur_param_tag ctrl{nullptr, 0, side, side, -1, -1, {}};
    ASSERT_EQ(arm.MedianBlur(src.list(), 1, dst.list(), &ctrl), 0);
    dst.forEach([&](const Ints &at) {
      // The NaN must reach exactly those pixels whose window contains it. With side 5 these are
      // rows and columns 2 to 6.
      EXPECT_EQ(std::isnan(dst.at(at)), std::max(std::abs(at[0] - 4), std::abs(at[1] - 4)) <= side / 2);
    });
    // The zeros form a chessboard, with minus zero where row plus column is even.
    src.forEach([&](const Ints &at) { src.set(at, (at[0] + at[1]) % 2 ? 0.f : -0.f); });
    ASSERT_EQ(arm.MedianBlur(src.list(), 1, dst.list(), &ctrl), 0);
    // A window of odd side has one more cell of its centre's colour than of the other: with side
    // 3, five minus zeros precede four plus zeros and the fifth is the median. One column further
    // the counts are swapped.
    EXPECT_TRUE(std::signbit(dst.at({4, 4})));
    EXPECT_FALSE(std::signbit(dst.at({4, 5})));
  }
}

TEST_F(Twins, MedianHandsOnOtherWindowsAndTypes) {
  const uint8_t cross[] = {0, 1, 0, 1, 1, 1, 0, 1, 0};
  const std::pair<zqyra_alg_utils_medianblur_param_tag, uint32_t> cases[] = {{{cross, 2, 3, 3, 1, 1, {}}, k8U},
                                                                             {{nullptr, 2, 3, 5, -1, -1, {}}, k8U},
                                                                             {{nullptr, 2, 9, 9, -1, -1, {}}, k8U},
                                                                             {{nullptr, 2, 5, 5, 1, 0, {}}, k32F},
                                                                             {{nullptr, 2, 3, 3, -1, -1, {}}, k16S}};
  // Twenty columns by twelve rows leave pixels around which even the 9 x 9 window lies wholly
  // inside the picture.
  widths = {20};
  for (auto c : cases) {
    expectTwins([&](auto &on, Operands &make) {
      const Pair pair(make, c.second, c.second, 12);
      return on.MedianBlur(pair.src, 1, pair.dst, &c.first);
    });
  }
}

TEST_F(Twins, MedianOfAPairDoesNotDependOnItsNeighbour) {
  Tensor bytes({5, 5}, k8U), alone({5, 5}, k8U), beside({5, 5}, k8U), shorts({5, 5}, k16S), results({5, 5}, k16S);
  scatter(bytes, 0, 255);
  zqyra_alg_utils_medianblur_param_tag ctrl{nullptr, 2, 3, 3, -1, -1, {}};
  // The picture filtered alone is the reference. The portable kernel copies the margins, so
  // passing the whole mixed batch to it would show at the border.
  ASSERT_EQ(arm.MedianBlur(bytes.list(), 1, alone.list(), &ctrl), 0);
  kepo_matrix_t sources[] = {bytes, shorts}, both[] = {beside, results};
  ASSERT_EQ(arm.MedianBlur(sources, 2, both, &ctrl), 0);
  EXPECT_EQ(beside.stored(), alone.stored());
}

TEST_F(Twins, SobelAtEveryBorderAndHandedOn) {
  for (const uint32_t border : {0, 1, 2, 3, 4, 16}) {
    for (const int dx : {0, 1}) {
      expectTwins([=](auto &on, Operands &make) {
        const Pair pair(make, k8U, k16S);
        // The offsets go to the end of the 16-bit range and beyond it, so the sums have to
        // saturate.
        zqyra_alg_utils_sobel_param_tag ctrl{3, 1, Floats{0, -7, 32767, 70000}[make.random() % 4], border};
        return on.Sobel(pair.src, 1, pair.dst, dx, 1 - dx, &ctrl);
      });
    }
  }
  widths = {20};
  // Each triple is aperture, scale and order in y. They vary one thing at a time: an aperture of
  // 5, a scale of 2, and a mixed derivative.
  for (const Ints &c : {Ints{5, 1, 0}, {3, 2, 0}, {3, 1, 1}}) {
    expectTwins([&](auto &on, Operands &make) {
      const Pair pair(make, k8U, k16S);
      zqyra_alg_utils_sobel_param_tag ctrl{c[0], float(c[1]), 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
      return on.Sobel(pair.src, 1, pair.dst, 1, c[2], &ctrl);
    });
  }
}

TEST_F(Twins, SobelTruncatesTheDeltaAndDoesItsOwnPairsOfAMixedBatch) {
  Tensor src({1, 3}, {0, 1, 3}, k8U), dst({1, 3}, k16S), floats({1, 3});
  kepo_matrix_t from[] = {floats, src}, to[] = {floats, dst};
  zqyra_alg_utils_sobel_param_tag ctrl{3, 1, -2.7f, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
  EXPECT_EQ(arm.Sobel(from, 2, to, 1, 0, &ctrl), -1);
  // The call reports the failed float pair, yet the second pair is computed. The rows weigh 1 + 2
  // + 1 = 4, so the differences 1, 3 and 2 become 4, 12 and 8. The offset -2.7 is cut to -2;
  // rounding it would give 1, 9 and 5.
  EXPECT_EQ(dst.stored(), (Values{2, 10, 6}));
  ctrl.border_type = 5;
  EXPECT_EQ(arm.Sobel(src.list(), 1, dst.list(), 1, 0, &ctrl), -1);
  EXPECT_TRUE(logged("copyMakeBorder failed."));
}

TEST_F(Twins, LaplacianAlsoOfABlurredPicture) {
  auto blur = blurOf(kGauss, 3, 16);
  for (const int ksize : {1, 3}) {
    // Of the three scalings, the last multiplies by 100, which takes strong edges beyond 16 bits.
    for (const Floats &scaling : {Floats{1, 0}, {0.5, -0.25}, {100, 3}}) {
      expectTwins([&](auto &on, Operands &make) {
        const Pair pair(make, k8U, k16S);
        zqyra_alg_utils_laplace_param_tag param{ksize, scaling[0], scaling[1], uint32_t(make.random() % 2)};
        // About one call in four goes through LoG instead, which also writes the blurred picture
        // between its two steps.
        if (make.random() % 4 != 0) return on.Laplacian(pair.src, 1, pair.dst, &param);
        return on.LoG(pair.src, 1, make.output(pair.sizes, k8U), pair.dst, &blur, &param);
      });
    }
  }
}

TEST_F(Twins, LaplacianRefusesBeforeAnythingIsWritten) {
  Tensor src({1, 3}, {0, 16, 0}, k8U), dst({1, 3}, k16S);
  kepo_matrix_t from[] = {src, dst}, to[] = {dst, dst};
  auto blur = blurOf(kGauss, 3, 16);
  zqyra_alg_utils_laplace_param_tag covered{1, 1, 0, 0}, reflecting{1, 1, 0, ZQYRA_ALG_UTILS_BORDER_REFLECT};
  EXPECT_EQ(arm.Laplacian(from, 2, to, &covered), -1);
  EXPECT_EQ(arm.Laplacian(from, 1, to, &reflecting), -1);
  // The source is also the place for the blurred picture, so blurring before the check of the
  // second step would destroy it.
  EXPECT_EQ(arm.LoG(from, 1, from, to, &blur, &reflecting), -1);
  blur.mode = ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY;
  EXPECT_EQ(arm.LoG(from, 1, from, to, &blur, &covered), -1);
  // A blur that had run would have left 4, 8 and 4 here.
  EXPECT_EQ(src.stored(), (Values{0, 16, 0}));
  EXPECT_EQ(dst.stored(), Values(3, 0));
}

TEST_F(Twins, CannyWithTheSumOfDerivativesAndHandedOn) {
  const zqyra_alg_utils_canny_param_tag cases[] = {
      {700.9f, 300, 3, 0}, {0, 0, 3, 0}, {3000, 7000, 5, 0}, {10, 65535, 5, 0}, {20000, 60000, 7, 1}};
  // The first case has a fraction and its first threshold above the second, the second has both at
  // zero, and the last takes aperture 7 with Euclidean lengths.
  for (auto ctrl : cases) {
    expectTwins([&](auto &on, Operands &make) {
      Pair pair(make, k8U, k8U);
      // Few levels make equal neighbours.
      if (make.random() % 2) pair.src = make.input(pair.sizes, k8U, 0, 2);
      return on.Canny(pair.src, 1, pair.dst, &ctrl);
    });
  }
}

// A step of 10 has the gradient 40 with the aperture 3, which is estimated as 1600 * 409 / 2^14 = 39.9, and 480 with 5.
TEST_F(Twins, CannyEstimatesEuclideanMagnitudes) {
  Tensor step({3, 20}, k8U), dst({3, 20}, k8U);
  step.forEach([&](const Ints &at) { step.set(at, at[1] < 13 ? 0 : 10); });
  const auto edges = [&](zqyra_alg_utils_canny_param_tag ctrl) {
    EXPECT_EQ(arm.Canny(step.list(), 1, dst.list(), &ctrl), 0);
    const Values all = dst.stored();
    // Columns 12 and 13 have the same gradient on either side of the step. One of them must
    // survive the thinning, which makes one pixel in each of the three rows.
    EXPECT_EQ(std::count(all.begin(), all.end(), 255), dst.stored({1, 12}) == 255 ? 3 : 0);
    return dst.stored({1, 12}) == 255;
  };
  EXPECT_TRUE(edges({38, 38, 3, 1}));
  // The estimate 39.9 counts as 39: it passes a threshold of 38 but not one of 39. The sum of
  // absolute derivatives in the next line is a full 40 and passes.
  EXPECT_FALSE(edges({39, 39, 3, 1}));
  EXPECT_TRUE(edges({39, 39, 3, 0}));
  // The thresholds 477 and 482 enclose the gradient of 480 and leave the estimate a little room.
  EXPECT_TRUE(edges({477, 477, 5, 1}));
  EXPECT_FALSE(edges({482, 482, 5, 1}));
  // On a diagonal step both derivatives are 30: the length is 42.4.
  step.forEach([&](const Ints &at) { step.set(at, at[0] + at[1] < 13 ? 0 : 10); });
  // The thresholds lie on both sides of 42.4. The sum of the derivatives, 60, would pass both.
  for (const float threshold : {41, 43}) {
    zqyra_alg_utils_canny_param_tag ctrl{threshold, threshold, 3, 1};
    ASSERT_EQ(arm.Canny(step.list(), 1, dst.list(), &ctrl), 0);
    EXPECT_EQ(dst.stored({1, 12}), threshold == 41 ? 255 : 0);
  }
  // Thresholds below 0, above 65535 or NaN are refused; 65535 itself is accepted in the test
  // before.
  for (const float threshold : {-1.f, 65536.f, kNan}) {
    zqyra_alg_utils_canny_param_tag ctrl{10, threshold, 3, 0};
    EXPECT_EQ(arm.Canny(step.list(), 1, dst.list(), &ctrl), -1);
  }
}

TEST(RootEstimate, IsTheInstructions) {
  EXPECT_EQ(yra::arm::reciprocalRootEstimate(1), 511.f / 512);
  // Multiplying rather than adding spreads the samples evenly over the magnitudes, about 230 to
  // each doubling.
  for (float value = 1; value < 4e8f; value *= 1.003f) {
    ASSERT_NEAR(yra::arm::reciprocalRootEstimate(value) * std::sqrt(value), 1, 1. / 256) << value;
#if defined(__ARM_NEON)
    ASSERT_EQ(yra::arm::reciprocalRootEstimate(value), vrsqrteq_f32(vdupq_n_f32(value))[0]) << value;
#endif
  }
}

TEST_F(Twins, Labelling) {
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_16U, KEPO_MATRIX_32S}) {
    // Of the range drawn from, about 61, 28 and 2 percent lie below 0, so the pictures go from
    // scattered islands to nearly solid areas.
    for (const double lowest : {-400, -100, -5}) {  // what is below 0 becomes background
      expectTwins([=](auto &on, Operands &make) {
        const Ints sizes{1 + int(make.random() % 12), make.width};
        // The room for statistics runs from 32 to 2560 bytes, independently of the picture's size,
        // so it can be scant or ample for the labels found.
        const size_t bytes = 32 * (1 + make.random() % 80);
        yra::OwnedBuffer stats;
        EXPECT_EQ(KEPO_Buffer_Create(stats.slot(), bytes, make.bytes(bytes), nullptr, KEPO_BUFFER_F_PTR), 0);
        const Operand src = make.input(sizes, k8U, lowest, 255), labels = make.output(sizes, type);
        const int connectivity = make.random() % 2 ? 4 : 8;
        return on.CCL(src, 1, connectivity, make.random() % 3, 0, labels, stats.slot());
      });
    }
  }
}

TEST_F(Twins, LabellingLeavesBatchesWithWordsToThePortableUnit) {
  Tensor bytes({1, 3}, {1, 0, 1}, k8U), words({1, 3}, KEPO_MATRIX_16U), labels({1, 3}, k8U);
  yra::OwnedBuffer records;
  ASSERT_EQ(KEPO_Buffer_Create(records.slot(), 64, nullptr, nullptr, 0), 0);
  kepo_matrix_t from[] = {bytes, words}, to[] = {labels, labels};
  kepo_buffer_t stats[] = {records, records};
  // The first pair is valid, but the 16-bit source beside it sends both away, and the labels stay
  // zero.
  EXPECT_EQ(arm.CCL(from, 2, 8, 0, 0, to, stats), -1);
  EXPECT_EQ(labels.stored(), Values(3, 0));
  EXPECT_EQ(arm.CCL(from, 1, 8, 0, 0, to, stats), 0);
  // The gap of one pixel separates the two ones even when diagonals connect, so they get labels 1
  // and 2.
  EXPECT_EQ(labels.stored(), (Values{1, 0, 2}));
}

// Weights of 12 bits are exact for tiles whose sides are powers of two.
TEST_F(Twins, ClaheIsWithinOneAndExactWhereItsWeightsAre) {
  for (const int tolerance : {1, 0}) {
    if (tolerance == 0) widths = {1, 2, 8, 16, 512};
    expectTwins(
        [=](auto &on, Operands &make) {
          zqyra_alg_utils_CLAHE_param_tag ctrl{0, 255, 3, 2, 256, 3, {}};
          if (tolerance > 0) ctrl = {20, 230, 3, 2, 50, 1.5, {}};
          // The sizes divide evenly into three tiles across and two down. In the exact round a
          // tile is 16 / 2 = 8 rows high and make.width columns wide, both powers of two.
          const Ints sizes{tolerance > 0 ? 2 + 2 * int(make.random() % 7) : 16, 3 * make.width};
          // The destination is made first, so that half of the calls can use it as the source too.
          const Operand dst = make.output(sizes, k8U), src = make.random() % 2 ? dst : make.input(sizes, k8U);
          return on.CLAHE(src, 1, dst, &ctrl);
        },
        tolerance);
  }
}

TEST_F(Twins, Clipping) {
  for (const uint32_t border : {1, 2, 4}) {
    for (const int channels : {1, 2, 3, 4, 5}) {
      expectTwins([=](auto &on, Operands &make) {
        const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels);
        const Operand src = make.input({3, make.width}, type), dst = make.output({6, 3 * make.width + 5}, type);
        zqyra_rect_tag rect{{5, 1}, {int16_t(3 * make.width + 3), 4}};
        // The offset runs from -4 to just under +2 source widths, so the clip may start far
        // outside the picture on either side.
        const int left = int(make.random() % (6 * make.width)) - 4 * make.width;
        // One call in four passes the largest int, with which a plain addition to the coordinate
        // would overflow.
        zqyra_alg_utils_clip_rectangle_param_tag ctrl{left, make.random() % 4 ? -2 : INT32_MAX, border, {}};
        return on.ClipRectangle(src, 1, dst, &rect, make.random() % 2, &ctrl, 1);
      });
    }
  }
}

}  // namespace
