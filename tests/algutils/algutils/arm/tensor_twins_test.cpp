// Conversion, transposition, softmax, ROI align and the CRC.
#include "tests/algutils/algutils/arm/twins.h"

namespace {

// By the rule: times the scale in single precision, toward zero, then into the range.
double converted(double value, int shift, uint32_t type) {
  // Integers with no shift skip the float step, which would turn 16777217 into 16777216.
  if (shift != 0 || type == KEPO_MATRIX_32F) value = std::ldexp(static_cast<float>(value), shift);
  if (type == KEPO_MATRIX_32F) return value;
  // Indexed by the type number; floats have already returned, so five entries are enough.
  constexpr double kLowest[] = {0, -128, 0, -32768, INT32_MIN}, kHighest[] = {255, 127, 65535, 32767, INT32_MAX};
  return std::isnan(value) ? 0 : std::clamp(std::trunc(value), kLowest[type], kHighest[type]);
}

TEST_F(Twins, ConversionTruncatesAndSaturatesForEveryPairOfTypes) {
  const Values values{2.9, -2.9, -0.5, 300.7, -17, 40000.5, -40000, 16777217, 3e9, -3e9, 127, 255, 70000, 1};
  // Six types on each side make 36 pairs: the quotient is the source type and the remainder the
  // result type.
  for (uint32_t pair = 0; pair < 36; ++pair) {
    for (const int shift : {0, -4, 2}) {
      const uint32_t from = pair / 6, to = pair % 6;
      // The round without a shift uses gaps between rows; the shifted ones use dense rows.
      Operands make(0, shift == 0);
      // Shift 2 runs on six elements in all, the others on 111.
      const Ints sizes{3, shift == 2 ? 2 : 37};
      // The scale sits from bit 12 of the type. The source has 4 there and the result 4, 0 or 6,
      // and the difference is the power of two to multiply by.
      const Operand src = make.input(sizes, from | 4 << 12, values), dst = make.output(sizes, to | (4 + shift) << 12);
      ASSERT_EQ(arm.DataTypeConvert(src, 1, dst), 0);
      const auto stored = [](kepo_matrix_t matrix, uint32_t type, int y, int x) {
        double value = 0;
        yra::visitElement<KEPO_MATRIX_32F>(type,
                                           [&](auto zero) { value = *yra::readView<decltype(zero)>(matrix).at(y, x); });
        return value;
      };
      for (int at = 0; at < 3 * sizes[1]; ++at) {
        // The expectation starts from what the source holds, since the listed values were already
        // converted to its type.
        ASSERT_EQ(stored(dst, to, at % 3, at / 3), converted(stored(src, from, at % 3, at / 3), shift, to))
            << from << " to " << to << ", shift " << shift << ", at " << at;
      }
    }
  }
}

TEST_F(Twins, ConversionKeepsToItsRowsAndChannels) {
  expectTwins([](auto &on, Operands &make) {
    const Ints sizes{2, 3, make.width};
    return on.DataTypeConvert(make.input(sizes, KEPO_MATRIX_8UC3), 1, make.output(sizes, KEPO_MATRIX_32FC3));
  });
  Tensor broken({20}), bytes({20}, KEPO_MATRIX_8S);
  broken.fill(kNan);
  // Filled with ones first, so the zeros expected for NaN must have been written.
  bytes.fill(1);
  ASSERT_EQ(arm.DataTypeConvert(broken.list(), 1, bytes.list()), 0);
  EXPECT_EQ(bytes.stored(), Values(20, 0));
}

TEST_F(Twins, ConversionRefusesWholeBatches) {
  Tensor floats({2, 2}, {1, 2, 3, 4}), first({2, 2}, KEPO_MATRIX_8U), halves({2, 2}, KEPO_MATRIX_16F);
  Tensor scaled({2, 2}, KEPO_MATRIX_16S, {}, 0.5), turned({2, 2}, KEPO_MATRIX_32F, {1, 0});
  const std::tuple<kepo_matrix_t, kepo_matrix_t, int> seconds[] = {{scaled, floats, -1}, {floats, scaled, -3},
                                                                   {halves, floats, -3}, {floats, turned, -1},
                                                                   {scaled, scaled, -1}, {floats, floats, 0}};
  // Each batch begins with a pair that fits and ends with the one under test.
  for (const auto &[src, dst, status] : seconds) {
    // Checked before each call, so it sees what the refused batches before it left: not even their
    // first, valid pair was converted. The last batch is the one that passes.
    EXPECT_EQ(first.stored(), Values(4, 0));
    kepo_matrix_t sources[] = {floats, src}, results[] = {first, dst};
    EXPECT_EQ(arm.DataTypeConvert(sources, 2, results), status);
  }
  EXPECT_EQ(first.stored(), (Values{1, 2, 3, 4}));
}

TEST_F(Twins, TranspositionHandsOverWhatItDoesNotCover) {
  // Dimension d of the result is dimension axis[d] of the source, so {2, 7, 2, w} becomes {2, 2,
  // w, 7}.
  const uint32_t axis[] = {0, 2, 3, 1}, kept[] = {1, 0, 2, 3}, repeated[] = {0, 3, 3, 1};
  expectTwins([&](auto &on, Operands &make) {
    return on.Transpose(make.input({2, 7, 2, make.width}, KEPO_MATRIX_32S), 1,
                        make.output({2, 2, make.width, 7}, KEPO_MATRIX_32S), axis);
  });
  Tensor src({1, 2, 1, 3}), dense({1, 1, 3, 2}), turned({1, 1, 3, 2}, KEPO_MATRIX_32F, {0, 1, 3, 2});
  number(src);
  kepo_matrix_t sources[] = {src, src}, results[] = {turned, dense};
  EXPECT_EQ(arm.Transpose(sources, 1, results, axis), -1);
  EXPECT_EQ(arm.Transpose(sources, 2, results, kept), -1);
  EXPECT_EQ(arm.Transpose(sources, 2, results, repeated), -2);
  ASSERT_EQ(arm.Transpose(sources, 2, results, axis), 0);
  // The rows 0 1 2 and 3 4 5 come out as columns, hence the pairs 0 3, 1 4 and 2 5.
  EXPECT_EQ(dense.stored(), (Values{0, 3, 1, 4, 2, 5}));
  EXPECT_EQ(turned.stored(), dense.stored());
}

constexpr zqyra_alg_utils_softmax_approximate_mode_tag kModes[] = {
    ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF, ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256, ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2};

TEST_F(Twins, SoftmaxDiffersInTheLastBitsOnly) {
  for (const auto mode : kModes) {
    expectTwins(
        [=](auto &on, Operands &make) {
          const Ints sizes{2, 3, make.width};
          // Widths divisible by three use fixed-point input, the others floats.
          const Operand src = make.width % 3 ? make.input(sizes, KEPO_MATRIX_32F, -5, 5)
                                             : make.input(sizes, KEPO_MATRIX_32S_Q12, -9e5, 0);
          return on.Approximate_SoftMax(src, 1, make.output(sizes, KEPO_MATRIX_32F), 1 + make.random() % 2, mode);
        },
        mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2 ? 1e-5 : 3e-7);
  }
}

TEST_F(Twins, SoftmaxGivesZeroFarBelowTheMaximumAndBearsAnything) {
  Tensor src({23}), dst({23}), bytes({23}, KEPO_MATRIX_8U);
  for (const auto mode : kModes) {
    for (const int winner : {3, 17, 22}) {
      // The exponential of -128 is about 3e-56, below the smallest float, so the losers must come
      // out as zero and the winner as one.
      src.fill(-128);
      src.set({winner}, 0);
      // None of the winners is element 0, so the infinity never replaces the maximum.
      src.set({0}, -kInfinity);
      ASSERT_EQ(arm.Approximate_SoftMax(src.list(), 1, dst.list(), 0, mode), 0);
      for (int i = 0; i < 23; ++i) EXPECT_FLOAT_EQ(dst.at({i}), i == winner) << mode << ", " << i;
    }
    spoil(src);
    // After spoiling, just the status is checked, not the values.
    EXPECT_EQ(arm.Approximate_SoftMax(src.list(), 1, dst.list(), 0, mode), 0);
    EXPECT_EQ(arm.Approximate_SoftMax(src.list(), 1, bytes.list(), 0, mode), -3);
  }
}

TEST_F(Twins, RoiAlignDiffersInRoundingOnly) {
  widths = {1, 2, 3, 5, 8, 16, 17, 35};
  for (const int height : {1, 6}) {
    expectTwins(
        [=](auto &on, Operands &make) {
          const int channels = 1 + make.random() % 9, rows = 1 + make.random() % 4, cols = 1 + make.random() % 6;
          const zqyra_alg_utils_roialign_param_tag param{rows, cols, 0.5f, int(make.random() % 3)};
          // Five boxes of five numbers, the picture index first. Among them are an empty box,
          // fractional indices, corners outside the map, a NaN and a corner at 3e38.
          const Values boxes{1.9,  0,  0, 0, 0,    -0.5, -7, -3, 21.3, 9.1, 1,    1.5, 0.7,
                             70.1, 14, 0, 0, kNan, 3,    3,  1,  0,    0,   3e38, 4};
          const kepo_matrix_t src[] = {make.input({2, channels, height, make.width}, KEPO_MATRIX_32F),
                                       make.input({5, 5}, KEPO_MATRIX_32F, boxes)};
          return on.RoiAlign(src, make.output({5, channels, rows, cols}, KEPO_MATRIX_32F), &param);
        },
        1e-4);
  }
}

TEST_F(Twins, RoiAlignPoolsTheActiveRegionsIntoTheirOwnRows) {
  Tensor map({1, 2, 2, 2}), channelsLast({1, 2, 2, 2}, KEPO_MATRIX_32F, {0, 2, 3, 1}), dst({2, 2, 1, 1}),
      wrong({2, 3, 1, 1});
  Tensor rois({2, 5}, {0, 0, 0, 2, 2, 0, 1, 1, 3, 3});
  number(map);
  number(channelsLast);
  const zqyra_alg_utils_roialign_param_tag param{1, 1, 0.5f, 1};
  const kepo_matrix_t src[] = {map, rois}, otherOrder[] = {channelsLast, rois};
  ASSERT_EQ(arm.RoiAlign(otherOrder, dst, &param), 0);
  // At scale 0.5 the first box becomes (0, 0, 1, 1); its one sample in the middle averages 0 to 3
  // into 1.5. The second is sampled at (1, 1), which holds 3. The other channel lies 4 higher.
  EXPECT_EQ(dst.stored(), (Values{1.5, 5.5, 3, 7}));
  dst.fill(-1);
  // There is one picture, so index 1 is out of range and the call is refused until that row is
  // made inactive.
  rois.set({0, 0}, 1);
  EXPECT_EQ(arm.RoiAlign(src, dst, &param), -1);
  rois.activate(0, 1, 1);
  EXPECT_EQ(arm.RoiAlign(src, wrong, &param), -1);
  expectNoAllocationOnceWarm([&] { return arm.RoiAlign(src, dst, &param); });
  // The inactive first row keeps its -1, and the result takes over the active range of the boxes.
  EXPECT_EQ(dst.stored(), (Values{-1, -1, 3, 7}));
  EXPECT_EQ(yra::activeRange(dst, 0).start, 1);
  EXPECT_EQ(yra::activeRange(dst, 0).length, 1);
}

TEST_F(Twins, Crc32) {
  uint32_t untouched = 7;
  // A unit without the instructions must fail without touching the result.
  if (arm.CRC32("a", 1, &untouched) != 0) {
    EXPECT_EQ(untouched, 7u);
    GTEST_SKIP() << "the processor has no instructions for it";
  }
  widths.insert(widths.end(), {2047, 2048, 2049, 2055, 4096, 5003, 9001});
  expectTwins([](auto &on, Operands &make) {
    // The checksum is written into a block of the operands, so the comparison covers it.
    return on.CRC32(make.bytes(make.width), make.width, reinterpret_cast<uint32_t *>(make.bytes(sizeof(uint32_t))));
  });
}

}  // namespace
