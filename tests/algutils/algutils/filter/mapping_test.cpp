// The operations element by element: arithmetic, thresholds, mappings and masks; and the parameter checkers.
#include <cfloat>

#include "algutils/include/inner/algutils/param_checker.h"
#include "algutils/src/algutils/common/ImgThresh_common.h"
#include "tests/algutils/algutils/filter/filter_fixture.h"

#define MODE(NAME) ZQYRA_ALG_UTILS_ARITHMETIC_MODE_##NAME

namespace {

struct Mapping : FilterFixture {
  static constexpr int kRows = 2, kCols = 70;  // whole vectors and a rest

  // Row y starts y places further into the pattern, so a result taken from the wrong row shows.
  // With two channels the row has twice as many elements and the pattern runs across the channels.
  static Values repeated(const Values &values, int channels = 1) {
    return table(kRows, kCols * channels, [&](int y, int x) { return values[(x + y) % values.size()]; });
  }
  // Calls the unit's own function directly, whereas other tests enter through the public
  // ZQYRA_ALG_Utils_Thresh.
  int thresh(Picture &src, Picture &dst, zqyra_alg_utils_thresh_param_tag param) {
    return unit.img_thresh_base(src.list(), dst.list(), 1, &param);
  }
  int linear(Picture &src, Picture &dst, zqyra_alg_utils_linear_mapping_param_tag param) {
    return ZQYRA_ALG_Utils_LinearMapping(handle, src.list(), 1, nullptr, 0, dst.list(), &param);
  }
};

TEST_F(Mapping, ArithmeticSaturates) {
  // Integer results are cut toward zero and then held in the type's range: 0.5 x 1 + 0.5 x 2 gives
  // 1, and -0.75 - 3 gives -3. 32F is not limited, so 3e38 + 3e38 becomes infinity. An infinite
  // alpha times 0 is NaN, which 32S stores as 0.
  const struct {
    uint32_t mode, type;
    Values a, b, expected;
    float alpha = 0.5, beta = 0.5;
  } cases[] = {{MODE(ADD), k8U, {200, 1}, {100, 2}, {255, 3}},
               {MODE(ADD), KEPO_MATRIX_8UC2, {200, 1, 7}, {100, 2, 0}, {255, 3, 7}},
               {MODE(ADD), k8S, {100, -100}, {100, -100}, {127, -128}},
               {MODE(ADD), k16U, {65000, 1}, {1000, 2}, {65535, 3}},
               {MODE(ADD), k32S, {INT32_MAX, -5}, {1, 2}, {INT32_MAX, -3}},
               {MODE(ADD), k32F, {3e38, 0.25}, {3e38, 1}, {kInfinity, 1.25}},
               {MODE(SUBTRACT), k8U, {5, 10}, {10, 4}, {0, 6}},
               {MODE(SUBTRACT), k16S, {-30000, 3}, {10000, 5}, {-32768, -2}},
               {MODE(ABSDIFF), k8S, {100, -128, -3}, {-100, 127, 4}, {127, 127, 7}},
               {MODE(ABSDIFF), k16U, {3, 9}, {65535, 2}, {65532, 7}},
               {MODE(ABSDIFF), k32S, {INT32_MIN, 1}, {INT32_MAX, -1}, {INT32_MAX, 2}},
               {MODE(ABSDIFF), k32F, {1}, {3.5}, {2.5}},
               {MODE(ADDWEIGHTED), k8U, {1, 255}, {2, 255}, {1, 255}},
               {MODE(ADDWEIGHTED), k16S, {-3, 100}, {-4, 0}, {-3, 25}, 0.25, 0.75},
               {MODE(MULACC), k8U, {20, 3}, {20, 3}, {255, 47}, 1, 0.5},  // onto 77
               {MODE(MULACC), k32F, {20}, {20}, {723}, 2, -1},
               {MODE(MULACC), k32S, {0}, {1}, {0}, kInfinity, 1},
               {MODE(BITAND), k8U, {0x3C}, {0x0F}, {0x0C}},
               {MODE(BITOR), k16S, {-256}, {1}, {-255}},
               {MODE(BITXOR), k32S, {-1}, {5}, {-6}},
               {MODE(BITNOT), k16U, {0x0F}, {0}, {0xFFF0}}};
  for (const auto &c : cases) {
    SCOPED_TRACE(testing::Message() << "mode " << c.mode << ", type " << c.type);
    const int channels = KEPO_MATRIX_TYPE_CHANNEL(c.type);
    // The three matrices get different row padding, so one stride used for another would misplace
    // the second row.
    Picture a(kRows, kCols, c.type, repeated(c.a, channels)), b(kRows, kCols, c.type, repeated(c.b, channels), 9);
    Picture dst(kRows, kCols, c.type, {77}, 1);
    zqyra_alg_utils_arithmetic_param_tag param{c.mode, c.alpha, c.beta, {}};
    // The run into b must come last, since it overwrites an operand.
    for (Picture *const result : {&dst, &b}) {
      // MULACC also reads its destination: 3 x 3 x 1 + 77 x 0.5 = 47.5, stored as 47. Written over
      // b, it would add b's old values instead of 77, and the expected values would not apply.
      if (result == &b && c.mode == MODE(MULACC)) continue;
      ASSERT_EQ(ZQYRA_ALG_Utils_Arithmetic(handle, a.list(), b.list(), 1, result->list(), &param), 0);
      EXPECT_EQ(result->values(), repeated(c.expected, channels));
    }
  }
}

TEST_F(Mapping, TheAbsoluteValueTakesTheDestinationsType) {
  // The magnitude is formed before it is fitted to the destination, so -128 gives 127 in 8S but
  // 128 in 8U, and INT32_MIN reaches 2^31 in 32F. From 32F the fraction is cut off, NaN becomes 0
  // and infinity is limited to FLT_MAX.
  const struct {
    uint32_t from, to;
    Values values, expected;
  } cases[] = {{k8S, k8S, {-128, -3}, {127, 3}},     {k8S, k8U, {-128, 5}, {128, 5}},
               {k16S, k8U, {-32768}, {255}},         {k32S, k32S, {INT32_MIN}, {INT32_MAX}},
               {k32S, k32F, {INT32_MIN}, {0x1p31}},  {k32F, k16U, {-300.7, kNan, 1e9}, {300, 0, 65535}},
               {k32F, k32F, {-kInfinity}, {FLT_MAX}}};
  zqyra_alg_utils_arithmetic_param_tag param{MODE(ABS), 0, 0, {}};
  for (const auto &c : cases) {
    Picture src(kRows, kCols, c.from, repeated(c.values)), dst(kRows, kCols, c.to);
    // This mode has one operand, so a null second source is accepted here, unlike for ADDWEIGHTED
    // below.
    ASSERT_EQ(ZQYRA_ALG_Utils_Arithmetic(handle, src.list(), nullptr, 1, dst.list(), &param), 0);
    EXPECT_EQ(dst.values(), repeated(c.expected)) << c.from << " to " << c.to;
  }
}

TEST_F(Mapping, ArithmeticReportsItsFirstFailure) {
  Picture floats(1, 1, k32F), bytes(1, 1);
  kepo_matrix_t both[] = {floats, bytes};
  zqyra_alg_utils_arithmetic_param_tag param{MODE(BITNOT), 0.5, 0.6, {}};
  // The 32F matrix at the front fails with -2, but the loop goes on: the 8U matrix is still
  // inverted from 77 to 178. A failed call may therefore have written part of its results.
  EXPECT_EQ(unit.Arithmetic(both, nullptr, 2, both, &param), -2);
  EXPECT_TRUE(logged("data_type = KEPO_MATRIX_32F && mode = ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITNOT is not supported."));
  EXPECT_EQ(bytes.values(), Values{255 - 77});
  param.mode = MODE(NUMBER);
  EXPECT_EQ(ZQYRA_ALG_Utils_Arithmetic(handle, both, both, 2, both, &param), -1);
  EXPECT_TRUE(logged("mode = 12 is not supported."));
  param.mode = MODE(ADDWEIGHTED);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_Arithmetic(handle, both, nullptr, 2, both, &param)), "src2 != NULL");
  // The weights 0.5 and 0.6 were there during the BITNOT call as well; their sum matters once the
  // mode is ADDWEIGHTED.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_Arithmetic(handle, both, both, 2, both, &param)),
            "(ctrl->alpha + ctrl->beta) == 1");
}

TEST_F(Mapping, WindowsOfOneMatrixMayStandSideBySideOrOverlap) {
  Picture whole(2, 4, k8U, {1, 2, 3, 4, 5, 6, 7, 8});
  yra::OwnedMatrix windows[3];
  for (int32_t k = 0; k < 3; ++k) {
    // Window k covers columns k and k + 1 of both rows, so windows 0 and 2 are disjoint and window
    // 1 shares a column with either.
    const int32_t start[] = {0, k}, sizes[] = {2, 2};
    ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(windows[k].slot(), whole, start, sizes, 1), 0);
  }
  zqyra_alg_utils_arithmetic_param_tag add{MODE(ADD), 0, 0, {}};
  ASSERT_EQ(unit.Arithmetic(windows[0].slot(), windows[0].slot(), 1, windows[2].slot(), &add), 0);
  EXPECT_EQ(whole.values(), (Values{1, 2, 2, 4, 5, 6, 10, 12}));
  // Column 1 is both read through window 0 and written through window 1. The sums must use the old
  // values: 2 + 2 = 4 at column 2. A plain loop would first store 1 + 2 = 3 in column 1 and then
  // get 3 + 2 = 5.
  ASSERT_EQ(unit.Arithmetic(windows[0].slot(), windows[1].slot(), 1, windows[1].slot(), &add), 0);
  EXPECT_EQ(whole.values(), (Values{1, 3, 4, 4, 5, 11, 16, 12}));
  // With the operands swapped, the source shifted against the destination is the second one, and
  // that is refused.
  EXPECT_EQ(unit.Arithmetic(windows[1].slot(), windows[0].slot(), 1, windows[1].slot(), &add), -2);
}

TEST_F(Mapping, EachThresholdModeFillsItsBands) {
  // One row per mode, for the inputs 49, 50, 51, 100 and 101. A value equal to a threshold belongs
  // to the band below it: in mode 3, 50 becomes 1 and 100 becomes 2.
  const Values expected[] = {{1, 1, 3, 3, 3},   {49, 50, 3, 3, 3}, {1, 1, 51, 100, 101}, {1, 1, 2, 2, 3},
                             {49, 50, 2, 2, 3}, {1, 1, 2, 2, 101}, {1, 1, 51, 100, 3},   {49, 50, 2, 2, 101}};
  for (uint32_t type = k8U; type <= k32F; ++type) {
    Picture src(kRows, kCols, type, repeated({49, 50, 51, 100, 101})), dst(kRows, kCols, type, {0}, 5);
    for (uint32_t mode = 0; mode < 8; ++mode) {
      // For integer types 50.9 acts as 50 and the fill 2.9 as 2. In 32F the threshold stays 50.9,
      // which still parts 50 from 51, but the fill would stay 2.9, so 2 is given there to let one
      // table serve the six types.
      zqyra_alg_utils_thresh_param_tag param{mode, 100, 50.9, 1, type == k32F ? 2 : 2.9f, 3, {}};
      ASSERT_EQ(ZQYRA_ALG_Utils_Thresh(handle, src.list(), dst.list(), 1, &param), 0);
      EXPECT_EQ(dst.values(), repeated(expected[mode])) << "type " << type << ", mode " << mode;
    }
  }
  // Columns 2 and 3 alone are active, so the first two keep their values. The threshold -1.5 is
  // rounded down to -2, which puts -1 above it, while the fill -7.9 is cut toward zero to -7.
  Picture signs(1, 4, k8S, {-2, -1, -2, -1});
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(signs, 1, 2, 2), 0);
  ASSERT_EQ(thresh(signs, signs, {0, 0, -1.5, -7.9, 0, 9, {}}), 0);
  EXPECT_EQ(signs.values(), (Values{-2, -1, -7, 9}));
}

TEST_F(Mapping, ThresholdsOutOfRangeOrOrderAreRefused) {
  Picture bytes(1, 1), signs(1, 1, k8S), colour(1, 1, KEPO_MATRIX_8UC3);
  const std::string badValues = "check_thresh_param(&(param.base_param), src_type) == 0";
  EXPECT_EQ(refusal(thresh(signs, signs, {1, 0, -128, 0, 0, 0, {}})), badValues);
  EXPECT_EQ(refusal(thresh(bytes, bytes, {1, 0, 0, 0, kNan, 0, {}})), badValues);
  // An unknown mode ends in a check whose condition is the literal 0, hence the short text.
  EXPECT_EQ(refusal(thresh(bytes, bytes, {9, 0, 0, 0, 0, 0, {}})), "0");
  EXPECT_EQ(refusal(thresh(colour, colour, {})), "src.pix_type < ZQYRA_ALG_SYNCMAT_64F");
  // In order: the first fill 2 exceeds the last fill 1; mode 3 uses both thresholds and the first
  // lies below the second; mode 2 uses just one, so the same pair passes; the last set leaves the
  // range 0 to 255.
  const std::pair<zqyra_alg_utils_thresh_param_tag, int> cases[] = {{{0, 0, 0, 2, 0, 1, {}}, -1000},
                                                                    {{3, 1, 2, 0, 0, 0, {}}, -1001},
                                                                    {{2, 1, 2, 0, 0, 0, {}}, 0},
                                                                    {{0, 300, -1, 0, 0, 0, {}}, -2}};
  for (const auto &[param, status] : cases) EXPECT_EQ(check_thresh_param(&param, 0, 255), status);

  // The 33 handles name one matrix, which is enough to exceed the number allowed. Its value must
  // still be 77 after the refused calls.
  std::vector<kepo_matrix_t> many(33, bytes);
  zqyra_alg_utils_thresh_param_tag param{};
  EXPECT_EQ(ZQYRA_ALG_Utils_Thresh(handle, many.data(), many.data(), 33, &param), -1);
  // A list must have one type throughout; the second entry now differs from the first.
  many[1] = signs;
  log.take();
  EXPECT_EQ(refusal(unit.img_thresh_base(many.data(), many.data(), 2, &param)), "flag_type == src_type");
  EXPECT_EQ(bytes.values(), Values{77});
}

TEST_F(Mapping, TheThresholdsFrontEndServesADevice) {
  Picture src(2, 5, k16U), dst(2, 5, k16U, {0}, 1);
  // The kernels are looked up by the pixel type's number. While the entry for 16U is null, the
  // call fails with -1.
  img_thresh_kernel_fn kernels[6] = {};
  EXPECT_EQ(img_thresh(src.list(), dst.list(), 1, {}, kernels, 2), -1);
  // A lambda converted to a plain function pointer cannot capture, so the expected address has to
  // be static.
  static void *expected;
  expected = KEPO_Matrix_Ptr_HW(dst, 0, 0);
  kernels[k16U] = [](auto, auto, auto, auto dstHw, auto width, auto, auto srcStride, auto, auto height, auto dstStride,
                     uint32_t, const img_thresh_param_t *param) {
    EXPECT_EQ(dstHw[0], expected);
    // Strides are counted in elements, not bytes: 5 columns + 3 of padding for the source, 5 + 1
    // for the destination.
    EXPECT_EQ((std::vector{width[0], height[0], srcStride[0], dstStride[0], param->dst_type}),
              (std::vector{5u, 2u, 8u, 6u, k16U}));
    // The kernel's return value comes back to the caller unchanged.
    return 42;
  };
  EXPECT_EQ(img_thresh(src.list(), dst.list(), 1, {}, kernels, 2), 42);
}

TEST_F(Mapping, LinearMappingsWrapInThreeWays) {
  // Mode 0 limits to 0 and 255, mode 1 wraps modulo 256 and mode 2 reflects at both ends. So 200 +
  // 100 = 300 gives 255, 44 or 510 - 300 = 210, and -10 - 255 = -265 gives 0, 247 or, by way of
  // 265, 245.
  const struct {
    float scale, bias;
    uint32_t wrap;
    Values expected;
  } cases[] = {{1, 100, 0, {100, 110, 255, 255}}, {1, 100, 1, {100, 110, 44, 99}}, {1, 100, 2, {100, 110, 210, 155}},
               {-1, 0, 0, {0, 0, 0, 0}},          {-1, -255, 1, {1, 247, 57, 2}},  {-1, -255, 2, {255, 245, 55, 0}}};
  Picture src(kRows, kCols, k8U, repeated({0, 10, 200, 255})), dst(kRows, kCols);
  for (const auto &c : cases) {
    ASSERT_EQ(linear(src, dst, {c.scale, c.bias, 0, c.wrap, {}}), 0);
    EXPECT_EQ(dst.values(), repeated(c.expected)) << c.scale << " x + " << c.bias << ", mode " << c.wrap;
  }
  EXPECT_EQ(refusal(linear(src, dst, {1, 0.5, 0, 0, {}})), "(int)bias == bias && bias >= -255 && bias <= 255");

  // In 16S the truncating mode wraps modulo 65536: 32767 + 3 = 32770 becomes -32766.
  Picture signs(1, 2, k16S, {32767, -5});
  zqyra_alg_utils_linear_mapping_param_tag param{1, 3, 0, ZQYRA_ALG_UTILS_DATA_WRAP_MODE_TRUNCATE, {}};
  ASSERT_EQ(unit.LinearMapping(signs.list(), 1, nullptr, 0, signs.list(), &param), 0);
  EXPECT_EQ(signs.values(), (Values{-32766, -2}));
}

TEST_F(Mapping, SixteenBitsBecomeEight) {
  // Halves are rounded away from zero: 384 / 256 = 1.5 gives 2 and -3 / 2 gives -2. From 16S to 8U
  // without a bias the magnitude is stored, so -40 gives 40. With the bias -5 negative results
  // become 0, as -40 / 2 - 5 = -25 does.
  const struct {
    uint32_t from, to, divisor;
    float bias;
    Values values, expected;
  } cases[] = {{k16U, k8U, 256, 0, {65535, 384, 100}, {255, 2, 0}},
               {k16S, k8S, 2, 0, {-300, -6, -3, 3, 300}, {-128, -3, -2, 2, 127}},
               {k16S, k8U, 1, 0, {-40, -400}, {40, 255}},
               {k16S, k8U, 2, -5, {-40, 21, 600}, {0, 6, 255}}};
  for (const auto &c : cases) {
    Picture src(kRows, kCols, c.from, repeated(c.values)), dst(kRows, kCols, c.to);
    // Scale and divisor are both multiplied by 3, which cancels in the gain but needs both to be
    // applied.
    ASSERT_EQ(linear(src, dst, {3, c.bias, 3 * c.divisor, 0, {}}), 0);
    EXPECT_EQ(dst.values(), repeated(c.expected));
  }
  Picture src(1, 1, k16U), dst(1, 1, k8S);
  EXPECT_EQ(linear(src, dst, {1, 0, 1, 0, {}}), -1);
  // The type pair is the same as above, but the status is now -2: the scale is judged before the
  // types.
  EXPECT_EQ(linear(src, dst, {0.5, 0, 1, 0, {}}), -2);
}

// A large picture goes through fixed point at some gains, and must not at the others.
TEST_F(Mapping, EveryMagnitudeIsRoundedAsInSinglePrecision) {
  // 512 x 512 is four times 65536, so the picture holds each 16-bit value exactly four times.
  constexpr int kSide = 512;
  for (const uint32_t type : {k16U, k16S}) {
    const auto value = [type](int y, int x) { return (y * kSide + x) % 65536 - (type == k16S ? 32768 : 0); };
    Picture src(kSide, kSide, type, table(kSide, kSide, value)), dst(kSide, kSide);
    for (const auto &[scale, divisor] : {std::pair{1.f, 1u}, {1, 200}, {3, 4}, {1, 1024}, {255, 4095}, {1, 999}}) {
      // The quotient is formed in double and narrowed once; the result near a half depends on
      // exactly this float.
      const auto gain = static_cast<float>(double{scale} / divisor);
      const auto rounded = [&](int y, int x) { return std::min(std::round(std::abs(value(y, x)) * gain), 255.f); };
      ASSERT_EQ(linear(src, dst, {scale, 0, divisor, 0, {}}), 0);
      EXPECT_TRUE(dst.values() == table(kSide, kSide, rounded)) << scale << " / " << divisor;
    }
  }
}

TEST_F(Mapping, MasksChooseWhatIsMapped) {
  constexpr int kWide = 2100;
  const Values values = noise(kWide), chosen = noise(kWide, 0, 1);
  Picture a(1, kWide, k8U, values), b(1, kWide, k8U, values), dst(1, kWide), mask(1, kWide, k8U, chosen), all(1, kWide);
  Picture lut(1, 256, k8U, table(1, 256, [](int, int x) { return 255 - x; }));
  // The second source is also its own destination, so masked-out pixels must survive in place,
  // while in the first pair they must be copied across.
  kepo_matrix_t sources[] = {a, b}, results[] = {dst, b}, masks[] = {mask, all};
  const Values inverted = table(1, kWide, [&](int, int x) { return chosen[x] ? 255 - values[x] : values[x]; });
  // With a mask count of 1 the first mask serves both sources, and the second entry of the list is
  // not used.
  ASSERT_EQ(ZQYRA_ALG_Utils_LutMapping(handle, sources, 2, masks, 1, results, lut), 0);
  EXPECT_EQ(dst.values(), inverted);
  EXPECT_EQ(b.values(), inverted);

  zqyra_alg_utils_linear_mapping_param_tag param{-1, 255, 0, 0, {}};
  // Now there is a mask per source, and the second one is nonzero everywhere. Since b was
  // overwritten by the call before, its expected values start from inverted, not from the original
  // noise.
  ASSERT_EQ(ZQYRA_ALG_Utils_LinearMapping(handle, sources, 2, masks, 2, results, &param), 0);
  EXPECT_EQ(dst.values(), inverted);
  EXPECT_EQ(b.values(), table(1, kWide, [&](int, int x) { return 255 - inverted[x]; }));

  masks[1] = lut;
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_LutMapping(handle, sources, 2, masks, 2, results, lut)),
            "mask_width == KEPO_Matrix_Cols(src[i])");
  // A count of 0 has to go with a null mask pointer.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_LutMapping(handle, sources, 2, masks, 0, results, lut)), "mask == NULL");

  // Signed values index the table from their minimum: -128 reads entry 0 and 127 reads entry 255,
  // which is 255 / 4 = 63.
  Picture signs(1, 2, k8S, {-128, 127}), signedLut(1, 256, k8S, table(1, 256, [](int, int x) { return x / 4; }));
  ASSERT_EQ(unit.LutMapping(signs.list(), 1, nullptr, 0, signs.list(), signedLut), 0);
  EXPECT_EQ(signs.values(), (Values{0, 63}));
}

TEST_F(Mapping, LabelledRegionsAreHidden) {
  Picture mask(kRows, kCols, k8U, repeated({0, 3, 5, 7})), src(kRows, kCols, k8U, {1}), a(kRows, kCols),
      b(kRows, kCols);
  Picture reference(kRows, kCols, k8U, repeated({10, 20, 30, 40}), 8);
  // The labels are neither sorted nor unique, so both must be tolerated. Pixels marked 3 or 7 are
  // hidden; those marked 0 or 5 keep the source value 1.
  Tensor labels({3}, {7, 3, 7}, k8U);
  kepo_matrix_t sources[] = {src, src}, results[] = {a, b};
  // One fill per source. 300.5 ends up as 300 - 256 = 44, and -4 as 0.
  const float fills[] = {300.5, -4};
  ASSERT_EQ(ZQYRA_ALG_Utils_MaskHideOut(handle, sources, 2, mask, results, nullptr, 0, fills, 2, labels), 0);
  EXPECT_EQ(a.values(), repeated({1, 44, 1, 44}));
  EXPECT_EQ(b.values(), repeated({1, 0, 1, 0}));
  // A single reference serves both sources, and hidden pixels take its value at the same position.
  ASSERT_EQ(ZQYRA_ALG_Utils_MaskHideOut(handle, sources, 2, mask, results, reference.list(), 1, nullptr, 0, labels), 0);
  EXPECT_EQ(b.values(), repeated({1, 20, 1, 40}));
  // References and fill values exclude each other; exactly one of the two must be given.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_MaskHideOut(handle, sources, 2, mask, results, sources, 1, fills, 1, labels)),
            "(refNum != 0) + (refValueNum != 0) == 1");
}

TEST_F(Mapping, ACheckerTellsOrTestsItsConditions) {
  const ParamChecker checker = GetParamCheckerRegistry(ACC_UNIT_C).at("LinearMapping");
  std::string text;
  // With 1 as second argument the checker writes its conditions as text and tests nothing, so no
  // call arguments follow. With 0 it tests the arguments given.
  ASSERT_EQ(checker(&text, 1), 0);
  EXPECT_EQ(text.find("ctrl->scale == 1.0f || ctrl->scale == -1.0f\nnum > 0 && num <= 1024\n"), 0u);
  EXPECT_PRED_FORMAT2(testing::IsSubstring,
                      "\nif maskNum != 1 && maskNum == num:\n    for i in range(num):\n"
                      "        KEPO_Matrix_Is_Valid(mask[i])\n",
                      text);

  Picture picture(2, 2), wrong(2, 3);
  zqyra_alg_utils_linear_mapping_param_tag param{1, 0, 0, 0, {}};
  const kepo_matrix_t *const none = nullptr;
  EXPECT_EQ(checker(nullptr, 0, picture.list(), 1u, picture.list(), 1u, picture.list(), &param), 0);
  testing::internal::CaptureStdout();
  // The count is tested first and testing stops at the first broken condition, so one line is
  // printed although the matrices are null as well.
  EXPECT_EQ(checker(nullptr, 0, none, 2000u, none, 0u, none, &param), -2);
  EXPECT_EQ(checker(nullptr, 0, picture.list(), 1u, wrong.list(), 1u, picture.list(), &param), -2);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Check: num > 0 && num <= 1024\nCheck: KEPO_Matrix_Cols(mask[0]) == KEPO_Matrix_Cols(src[i])\n");
}

}  // namespace
