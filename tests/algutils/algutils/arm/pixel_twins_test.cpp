// Thresholds, arithmetic, mappings, integrals and histograms.
#include "algutils/include/inner/algutils/param_checker.h"
#include "tests/algutils/algutils/arm/twins.h"

namespace {

constexpr uint32_t k8U = KEPO_MATRIX_8U, k8S = KEPO_MATRIX_8S, k16U = KEPO_MATRIX_16U, k16S = KEPO_MATRIX_16S;
constexpr uint32_t k32S = KEPO_MATRIX_32S, k32F = KEPO_MATRIX_32F, k64F = KEPO_MATRIX_64F;
constexpr uint32_t kSaturate = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE;
constexpr uint32_t kTruncate = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_TRUNCATE, kZigzag = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG;

// Three rows; every other time the source is the destination.
struct Pair {
  Pair(Operands &make, uint32_t type)
      : sizes{3, make.width}, dst(make.output(sizes, type)), src(make.random() % 2 ? dst : make.input(sizes, type)) {}

  // Members are initialized in the order of their declaration: the sizes are needed for dst, and
  // dst has to exist before src can become the same operand.
  const Ints sizes;
  const Operand dst, src;
};

// None, or one with single zeros and with runs that are longer than a vector.
struct Mask {
  // Without a mask count is 0 and list stays null, so both can be passed on as they are.
  Mask(Operands &make, const Ints &sizes) : count(make.random() % 2) {
    Values values{0, 1, 255, 0, 0, 128, 2, 9, 0, 7, 7};
    // This appends 36 zeros to the 11 values, more than two vectors of 16 bytes.
    values.resize(47);
    if (count != 0) list = make.input(sizes, k8U, values);
  }

  const uint32_t count;
  kepo_matrix_t *list = nullptr;
};

TEST_F(Twins, Thresholds) {
  widths = {1, 3, 4, 15, 16, 17, 63, 64, 65, 150};
  for (const uint32_t type : {k8U, k8S, k16U, k16S, k32S}) {
    // These are the modes the units know; the next test passes 8 as an unknown one.
    for (uint32_t mode = 0; mode < 8; ++mode) {
      expectTwins([=](auto &on, Operands &make) {
        zqyra_alg_utils_thresh_param_tag ctrl{mode, 100.7, 40, type == k8S ? -1.5f : 10.9f, 77, 120, {}};
        const Ints sizes{3, make.width};
        // The values lie directly beside the 100.7 and 40 of ctrl: 100 and 101, then 39, 40 and
        // 41. The two of 3e9 in size are beyond 32 bits with a sign.
        const Operand src = make.input(sizes, type, {40, 41, 100, 101, -3e9, 3e9, -1, 39, 70, 200, 0});
        return on.img_thresh_base(src, make.output(sizes, type), 1, &ctrl);
      });
    }
  }
}

TEST_F(Twins, ThresholdWorksInPlaceAndLeavesFloatsToThePortableUnit) {
  zqyra_alg_utils_thresh_param_tag ctrl{ZQYRA_ALG_UTILS_THRESH_MODE_BINARY, 0, 100, 101, 0, 120, {}};
  expectTwins([&](auto &on, Operands &make) {
    const Operand both = make.output({2, make.width}, k8U);
    return on.img_thresh_base(both, both, 1, &ctrl);
  });
  Tensor floats({1, 2}, {1, 200});
  // Floats are turned down with -1, and the 200, which is above the threshold, stays as it was.
  EXPECT_EQ(arm.img_thresh_base(floats.list(), floats.list(), 1, &ctrl), -1);
  EXPECT_EQ(floats.stored(), (Values{1, 200}));
  ctrl.mode = 8;
  EXPECT_EQ(refusal(arm.img_thresh_base(floats.list(), floats.list(), 1, &ctrl)), "0");
}

TEST_F(Twins, Arithmetic) {
  widths = {1, 3, 4, 7, 15, 16, 17, 63, 64, 65, 150};
  for (const uint32_t type : {k8U, k8S, k16U, k16S, k32S, uint32_t{KEPO_MATRIX_8UC2}}) {
    // The modes missing here, 4, 5 and those from 8 to 12, are the ones the ARM unit must refuse
    // in the next test.
    for (const uint32_t mode : {0, 1, 2, 3, 6, 7}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", mode " << mode);
      expectTwins([=](auto &on, Operands &make) {
        zqyra_alg_utils_arithmetic_param_tag ctrl{mode, make.random() % 2 ? 0.3f : -1.5f, 0.7f, {}};
        const Pair pair(make, type);
        make.dense = true;  // the second source has a step of its own
        return on.Arithmetic(pair.src, make.input(pair.sizes, type), 1, pair.dst, &ctrl);
      });
    }
  }
}

TEST_F(Twins, ArithmeticRefusesABatchBeforeItsFirstWrite) {
  Tensor bytes({1, 2}, {1, 2}, k8U), floats({1, 2}), longer({1, 3}, k8U);
  // In both batches the first pair is fine and the second is not. Had the first been added in
  // place before the check, bytes would hold 2, 4.
  kepo_matrix_t same[] = {bytes, bytes}, withFloats[] = {bytes, floats}, withLonger[] = {bytes, longer};
  zqyra_alg_utils_arithmetic_param_tag ctrl{ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD, 0, 0, {}};
  EXPECT_EQ(arm.Arithmetic(withFloats, withFloats, 2, withFloats, &ctrl), -1);
  EXPECT_EQ(arm.Arithmetic(same, withLonger, 2, same, &ctrl), -1);
  for (const uint32_t mode : {4, 5, 8, 9, 10, 11, 12}) {
    ctrl.mode = mode;
    // Mode 9 is called without a second source and has to be refused just the same.
    EXPECT_EQ(arm.Arithmetic(same, mode == 9 ? nullptr : same, 1, same, &ctrl), -1) << mode;
  }
  EXPECT_EQ(bytes.stored(), (Values{1, 2}));
}

TEST_F(Twins, LinearMappingAlsoWhereItIsHandedOver) {
  widths = {1, 15, 16, 17, 63, 64, 65, 100, 259};
  // Zigzag is done on the ARM unit while the line stays within 16 bits with a sign, for bytes from
  // 0 to 255. 250 * 255 - 32000 = 31750 still fits, but 200 * 255 = 51000 does not and is handed
  // over, as is the line for 16-bit elements.
  const struct {
    uint32_t type;
    float scale, bias;
  } lines[] = {{k8U, 1, 100},      {k8U, -1, -255}, {k8U, -1, 255}, {k8U, 250, -32000},
               {k8U, 0.5f, 0.25f}, {k8U, 200, 0},   {k16U, 3, -100}};
  for (const auto &line : lines) {
    for (const uint32_t mode : {kSaturate, kTruncate, kZigzag}) {
      SCOPED_TRACE(testing::Message() << line.scale << " x + " << line.bias << ", mode " << mode);
      expectTwins([&](auto &on, Operands &make) {
        zqyra_alg_utils_linear_mapping_param_tag ctrl{line.scale, line.bias, 0, mode, {}};
        const Pair pair(make, line.type);
        const Mask mask(make, pair.sizes);
        return on.LinearMapping(pair.src, 1, mask.list, mask.count, pair.dst, &ctrl);
      });
    }
  }
}

TEST_F(Twins, LinearMappingDropsTheFractionBeforeItWraps) {
  Tensor zeros({1, 17}, k8U), dst({1, 17}, k8U);
  // -0.5 must become 0, not -1, which would wrap to 255. 300.7 becomes 300 and is reflected at
  // 255: 510 - 300 = 210, where keeping the fraction would give 209.3. Seventeen elements are one
  // vector of 16 and one left over.
  for (const auto &[mode, bias, expected] : {std::tuple{kTruncate, -0.5f, 0}, {kZigzag, 300.7f, 210}}) {
    zqyra_alg_utils_linear_mapping_param_tag ctrl{1, bias, 0, mode, {}};
    ASSERT_EQ(arm.LinearMapping(zeros.list(), 1, nullptr, 0, dst.list(), &ctrl), 0);
    EXPECT_EQ(dst.stored(), Values(17, expected));
  }
}

TEST_F(Twins, LinearMappingCheckerTellsAndTestsItsConditions) {
  const ParamChecker checker = GetParamCheckerRegistry(ACC_UNIT_ARM).at("LinearMapping");
  std::string text;
  // With 1 as its second argument the checker writes its conditions into the text. With 0, as in
  // check below, it tests them on the arguments that follow.
  EXPECT_EQ(checker(&text, 1), 0);
  EXPECT_EQ(text,
            "for i in range(num):\n    KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U\n"
            "if ctrl->wrap_mode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG:\n"
            "    ctrl->bias >= -SHRT_MAX && ctrl->bias <= SHRT_MAX\n"
            "    (ctrl->scale*255+ctrl->bias) >= -SHRT_MAX && (ctrl->scale*255+ctrl->bias) <= SHRT_MAX\n");
  Tensor bytes({1, 1}, k8U), words({1, 1}, k16U);
  const auto check = [&](Tensor &matrix, float scale, float bias, uint32_t mode) {
    zqyra_alg_utils_linear_mapping_param_tag ctrl{scale, bias, 0, mode, {}};
    return checker(&text, 0, matrix.list(), 1u, nullptr, 0u, matrix.list(), &ctrl);
  };
  // 200 * 255 = 51000 is no obstacle here, since the range is a condition of the zigzag mode
  // alone.
  EXPECT_EQ(check(bytes, 200, 0, kSaturate), 0);
  // The bias is exactly SHRT_MAX and the other end is 32767 - 255 = 32512, so both are just
  // inside. Half a step more in the next line is outside.
  EXPECT_EQ(check(bytes, -1, 32767, kZigzag), 0);
  EXPECT_EQ(check(bytes, -1, 32767.5, kZigzag), -2);
  EXPECT_EQ(check(bytes, 200, 0, kZigzag), -2);
  // The condition on the type holds for the other modes too.
  EXPECT_EQ(check(words, 1, 0, kSaturate), -2);
}

TEST_F(Twins, TableMappingAlsoWhereItIsHandedOver) {
  for (const uint32_t type : {k8U, k8S}) {
    expectTwins([=](auto &on, Operands &make) {
      const Pair pair(make, type);
      const Mask mask(make, pair.sizes);
      return on.LutMapping(pair.src, 1, mask.list, mask.count, pair.dst, make.input({256}, type));
    });
  }
  Tensor bytes({1, 2}, {1, 2}, k8U), floats({1, 2}), table({256}, k8U);
  kepo_matrix_t batch[] = {bytes, floats};
  // The floats come second, so the bytes before them show whether something was written before the
  // refusal.
  EXPECT_EQ(arm.LutMapping(batch, 2, nullptr, 0, batch, table), -1);
  EXPECT_EQ(bytes.stored(), (Values{1, 2}));
}

TEST_F(Twins, HideOutAlsoWhereItIsHandedOver) {
  widths = {1, 15, 16, 17, 63, 64, 65, 150};
  // The lists have a label twice, labels out of order, neighbours on both sides of 127, a gap
  // between 3 and 7, and the ends 0 and 255. The mask below holds these labels as well as values
  // next to them.
  for (const Values &labels : {Values{5, 5}, {6, 3, 5, 4}, {127, 128}, {3, 7}, {0, 129, 255}}) {
    for (const uint32_t type : {k8U, k8S, k16U}) {
      expectTwins([&](auto &on, Operands &make) {
        const Pair pair(make, type);
        const Operand mask = make.input(pair.sizes, k8U, {0, 2, 3, 4, 5, 6, 7, 126, 127, 128, 129, 131, 255});
        const Operand ref = make.input(pair.sizes, type), list = make.input({int(labels.size())}, k8U, labels);
        // Neither number fits into an unsigned byte, so the units must also agree on how the fill
        // is converted.
        const float fill = make.random() % 2 ? 300 : -3;
        // refs is 0 or 1 and the number of fill values is 1 - refs, so a call has either a
        // reference or a fill value.
        const uint32_t refs = make.random() % 2;
        return on.MaskHideOut(pair.src, 1, mask, pair.dst, ref, refs, &fill, 1 - refs, list);
      });
    }
  }
  // Mask and labels are all zeros here, so if the 17 labels were accepted, the 9 would appear in
  // bytes.
  Tensor bytes({1, 2}, k8U), tooMany({17}, k8U);
  const float fill = 9;
  EXPECT_EQ(arm.MaskHideOut(bytes.list(), 1, bytes, bytes.list(), nullptr, 0, &fill, 1, tooMany), -1);
  EXPECT_EQ(bytes.stored(), (Values{0, 0}));
}

TEST_F(Twins, Integrals) {
  // In the longer rows the sums of squares round as floats, and no longer fit into 32 bits.
  widths = {1, 15, 16, 17, 33, 600, 67000};
  for (const uint32_t type : {k32S, k32F, k64F}) {
    expectTwins([=](auto &on, Operands &make) {
      const int rows = make.width < 1000 ? 4 : 1;
      // The results are as large as the source or have one more row and column, chosen separately
      // for the sums and the squares.
      const auto result = [&](int margin) { return make.output({rows + margin, make.width + margin}, type); };
      // At 254 in each pixel the squares of 67000 columns add up to 4322572000, which is above
      // 2^32 = 4294967296.
      const Operand src = make.input({rows, make.width}, k8U, rows > 1 ? 0 : 254.4, 255);
      const Operand sums = result(make.random() % 2), squares = result(make.random() % 2);
      return on.Integral(src, 1, sums, squares);
    });
  }
}

TEST_F(Twins, IntegralRefusesABatchBeforeItsFirstWrite) {
  Tensor bytes({1, 1}, {200}, k8U), words({1, 1}, k16U), sums({1, 1}, k32S);
  // Both entries share one result, so a sum written for the first source would leave 200 where 0
  // is expected.
  kepo_matrix_t sources[] = {bytes, words}, results[] = {sums, sums};
  EXPECT_EQ(arm.Integral(sources, 2, results, nullptr), -1);
  EXPECT_TRUE(logged("integral process failed."));
  // With neither result asked for the call succeeds, although the same sources were refused above.
  EXPECT_EQ(arm.Integral(sources, 2, nullptr, nullptr), 0);
  EXPECT_EQ(sums.stored(), Values{0});
}

TEST_F(Twins, HistogramsUpToEveryThirdColumn) {
  for (const uint32_t step : {1, 2, 3}) {
    expectTwins([=](auto &on, Operands &make) {
      zqyra_alg_utils_calchist_info_tag ctrl{step, uint32_t(1 + make.random() % 2), {}};
      const Ints sizes{5, make.width};
      const Operand src = make.input(sizes, k8U);
      const Mask mask(make, sizes);
      return on.calc_hist(src, 1, mask.list, mask.count, make.output({256}, k32S), &ctrl);
    });
  }
  Tensor src({5, 5}, k8U), bins({256}, k32S);
  // Both steps are refused, but only 0 leaves the message in the log; 4 goes to the next unit
  // silently.
  for (const uint32_t step : {4, 0}) {
    zqyra_alg_utils_calchist_info_tag ctrl{step, 1, {}};
    EXPECT_EQ(arm.calc_hist(src.list(), 1, nullptr, 0, bins.list(), &ctrl), -1);
    EXPECT_EQ(logged("not support uiWSampStepM:0"), step == 0);
  }
}

}  // namespace
