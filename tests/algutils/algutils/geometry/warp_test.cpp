/*
 * Warps matrices and images by affine and perspective maps and compares the pixels with a slow
 * reference or with rows worked out by hand. Warp::warp() chooses the kind of map from the number
 * of coefficients and runs the unit, while interpolated() computes the expected value from the
 * source. Both read the fixture's ctrl, so a test sets the border there before it calls either.
 * Separate tests cover the inversion of coefficients, chroma planes, warping in place and refused
 * arguments.
 */
#include "algutils/include/kepo_owner.h"
#include "algutils/src/algutils/common/warp/coefficients.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

constexpr uint32_t kInverse = ZQYRA_ALG_UTILS_WARP_INVERSE_MAP, kPairs = ZQYRA_ALG_UTILS_WARP_POINT_PAIRS;
constexpr uint32_t kConstant = ZQYRA_ALG_UTILS_BORDER_CONSTANT, kReplicate = ZQYRA_ALG_UTILS_BORDER_REPLICATE;

struct Warp : TensorFixture {
  // On the unit itself, which takes floor interpolation too. Six coefficients make an affine map.
  int warp(Tensor &src, const Floats &map, Tensor &dst, uint32_t precision = KEPO_MATRIX_32F) {
    // Six values give a 2x3 matrix and nine give a 3x3 one.
    Tensor M({static_cast<int>(map.size()) / 3, 3}, map, precision);
    return map.size() == 6 ? unit.WarpAffine(src.list(), 1, M.list(), dst.list(), &ctrl)
                           : unit.WarpPerspective(src.list(), 1, M.list(), dst.list(), &ctrl);
  }

  // Of all channels.
  static double sample(const Tensor &tensor, int y, int x, int channel) {
    const auto view = yra::readView<uint8_t>(tensor);
    const bool floats = KEPO_MATRIX_TYPE_BASE(view.type()) == KEPO_MATRIX_32F;
    // The view counts in bytes whatever the type, hence the factor of 4 for the channels of a
    // float pixel.
    return floats ? yra::load<float>(view.at(y, x) + 4 * channel) : view.at(y, x)[channel];
  }
  void fillChannels(Tensor &tensor) {
    const auto view = yra::writeView<uint8_t>(tensor);
    const bool floats = KEPO_MATRIX_TYPE_BASE(view.type()) == KEPO_MATRIX_32F;
    for (int i = 0; i < view.rows() * view.cols() * view.channels(); ++i) {
      // Floats get whole numbers up to 255. Weighted by 1024ths, the product of two 32nds, their
      // sums still fit a float exactly, which lets the comparison be for equality.
      floats ? yra::store<float>(view.data() + 4 * i, random() % 256) : yra::store<uint8_t>(view.data() + i, random());
    }
  }

  yra::OwnedImage image(int colorSpace) {
    yra::OwnedImage made;
    EXPECT_EQ(KEPO_Image_Create(made.slot(), 12, 8, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
    for (const yra::ImagePlane &plane : yra::openImage(made, yra::Access::write).planes) {
      // Goes row by row, because a plane's rows need not follow each other directly in memory.
      for (int y = 0; y < plane.rows; ++y) std::generate_n(plane.row(y), plane.cols * plane.channels, std::ref(random));
    }
    return made;
  }

  // Bilinear interpolation by its definition, at the position rounded to 1/32.
  double interpolated(const Tensor &src, double u, double v, int channel) const {
    const int rows = KEPO_Matrix_Rows(src), cols = KEPO_Matrix_Cols(src);
    // Positions are snapped before weighting: 2/3 becomes 21/32, or 0.65625.
    u = std::round(u * 32) / 32;
    v = std::round(v * 32) / 32;
    double sum = 0;
    for (const int y : {std::floor(v), std::floor(v) + 1}) {
      for (const int x : {std::floor(u), std::floor(u) + 1}) {
        // Clamping finds the pixel that a replicated border repeats. If it moved the position, the
        // pixel lies outside and a constant border takes its own value instead.
        const int nearestY = std::clamp(y, 0, rows - 1), nearestX = std::clamp(x, 0, cols - 1);
        const bool border = ctrl.borderType == kConstant && (y != nearestY || x != nearestX);
        const double value = border ? ctrl.borderValue[channel] : sample(src, nearestY, nearestX, channel);
        // The weights fall linearly with distance: at u = 2.25, column 2 counts 0.75 and column 3
        // counts 0.25. At a whole position the second neighbour has weight 0, so it does not
        // matter whether it lies outside.
        sum += value * (1 - std::abs(u - x)) * (1 - std::abs(v - y));
      }
    }
    return sum;
  }

  // With the inverse flag as the default, a map is taken as leading from destination to source and
  // is not inverted.
  zqyra_alg_utils_warp_param_tag ctrl{kInverse, kConstant, {10, 20, 30, 40}, {}};
};

TEST_F(Warp, CoefficientsLeadFromTheDestinationToTheSource) {
  const struct {
    int rows;
    uint32_t flags;
    Floats M;
    // Without the inverse flag a matrix is inverted: doubling and adding 10 becomes halving and
    // subtracting 5. A singular affine map gives zeros. A determinant of 2^-43 gives the identity,
    // while 2^-37 is still inverted. In pairs the source point comes first, so (5, 7, 0, 0) says
    // that destination (0, 0) reads source (5, 7).
    Values coefficients;
  } cases[] = {{2, 0, {2, 0, 10, 0, 2, 20}, {0.5, 0, -5, 0, 0.5, -10}},
               {2, 0, {0, 1, 3, -2, 0, 4}, {0, -0.5, 2, 1, 0, -3}},
               {2, kInverse, {2, 0, 10, 0, 2, 20}, {2, 0, 10, 0, 2, 20}},
               {2, 0, {1, 2, 5, 2, 4, 7}, {0, 0, 0, 0, 0, 0}},
               {3, kPairs | kInverse, {5, 7, 0, 0, 7, 7, 1, 0, 6, 10, 0, 1}, {2, 1, 5, 0, 3, 7}},
               {3, 0, {2, 0, 4, 0, 4, 0, 0, 1, 1}, {0.5, 0.5, -2, 0, 0.25, 0, 0, -0.25, 1}},
               {3, 0, {1, 0, 0, 0, 1, 0, 0, 0, 0x1p-43}, {1, 0, 0, 0, 1, 0, 0, 0, 1}},
               {3, 0, {1, 0, 0, 0, 1, 0, 0, 0, 0x1p-37}, {1, 0, 0, 0, 1, 0, 0, 0, 0x1p37}},
               {4, kPairs, {2, 0, 0, 0, 4, 0, 1, 0, 0.5, 0.75, 0, 1, 1.6, 0.6, 1, 1}, {6, 0, 2, 0, 3, 0, 1, 3, 1}}};
  for (const auto &[rows, flags, values, expected] : cases) {
    const Ints sizes{rows, static_cast<int>(values.size()) / rows};
    // Rows of doubles start 64 bytes apart although they hold 24 or 32 bytes, so the reader has to
    // follow the matrix's step.
    Tensor floats(sizes, values), doubles(sizes, KEPO_MATRIX_64F, Tensor::Steps{{64, 8}});
    doubles.assign(values);
    float narrow[9];
    double wide[9];
    const bool affine = expected.size() == 6;
    ASSERT_EQ((affine ? get_warp_affine_coeffs_32f : get_warp_perspective_coeffs_32f)(floats, narrow, flags), 0);
    ASSERT_EQ((affine ? get_warp_affine_coeffs_64f : get_warp_perspective_coeffs_64f)(doubles, wide, flags), 0);
    for (size_t i = 0; i < expected.size(); ++i) {
      EXPECT_NEAR(narrow[i], expected[i], 1e-4) << testing::PrintToString(values) << i;
      EXPECT_NEAR(wide[i], expected[i], 1e-4) << testing::PrintToString(values) << i;
    }
    // Flipping the pairs flag makes the number of rows wrong for each case: affine maps take 2
    // rows or 3 pairs, perspective maps 3 rows or 4 pairs.
    EXPECT_EQ((affine ? get_warp_affine_coeffs_32f : get_warp_perspective_coeffs_32f)(floats, narrow, flags ^ kPairs),
              -1);
  }
}

// The maps are exact in 32nds, and have tiles inside the source, across its edge and outside it.
TEST_F(Warp, EveryFormatIsInterpolatedAsDefined) {
  for (const uint32_t type :
       {KEPO_MATRIX_8UC1, KEPO_MATRIX_8UC2, KEPO_MATRIX_8UC3, KEPO_MATRIX_8UC4, KEPO_MATRIX_32FC1, KEPO_MATRIX_32FC3}) {
    // A single row and a single column have no second neighbour in one direction.
    for (const Ints &sizes : {Ints{30, 41}, Ints{1, 9}, Ints{9, 1}}) {
      Tensor src(sizes, type), dst({35, 101}, type);
      fillChannels(src);
      // Variants 0 and 1 are affine, 2 and 3 perspective. Odd ones replicate the border. Variants
      // 0 and 3 pass doubles, so both kinds of map and both borders meet both precisions.
      for (int variant = 0; variant < 4; ++variant) {
        ctrl.borderType = variant % 2 ? kReplicate : kConstant;
        const float shift = sizes[0] == 30 ? 3 : -2;
        const Floats affine{21 / 32.f, 3 / 32.f, shift, -1 / 32.f, 19 / 32.f, shift};
        // This is the affine map times two with a constant divisor of 2, so it leads to the same
        // positions and one reference serves both.
        const Floats perspective{42 / 32.f, 6 / 32.f, 2 * shift, -2 / 32.f, 38 / 32.f, 2 * shift, 0, 0, 2};
        ASSERT_EQ(warp(src, variant < 2 ? affine : perspective, dst, variant % 3 ? KEPO_MATRIX_32F : KEPO_MATRIX_64F),
                  0);
        // As 101 is not a multiple of 3, the sampled columns shift from row to row and all of them
        // get their turn.
        for (int at = 0; at < 35 * 101; at += 3) {
          const int y = at / 101, x = at % 101, channel = random() % KEPO_MATRIX_TYPE_CHANNEL(type);
          const double exact = interpolated(src, (21 * x + 3 * y) / 32. + shift, (19 * y - x) / 32. + shift, channel);
          // The base of the byte type is 0, so bytes are compared with the rounded value and
          // floats with the exact one.
          ASSERT_EQ(sample(dst, y, x, channel), KEPO_MATRIX_TYPE_BASE(type) ? exact : std::round(exact))
              << "type " << type << ", variant " << variant << " at " << x << ", " << y;
        }
      }
    }
  }
}

TEST_F(Warp, WorkedOutRows) {
  constexpr uint32_t kFloor = ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR;
  const struct {
    uint32_t flags, border;
    Floats map;
    // Half a pixel to the right gives (0 + 101) / 2 = 50.5, stored as 51. With divisor x + 1,
    // pixel 4 reads position 0.8, which is snapped to 26/32 and gives 82, where 0.8 itself would
    // give 81. With divisor 0 the position 0/0 reads pixel 0, and other pixels fall beyond the
    // side given by their sign.
    Values row;
  } cases[] = {{0, kConstant, {1, 0, 1, 0, 1, 0}, {44, 0, 101, 200, 250}},
               {kInverse, kConstant, {1, 0, 0.5, 0, 1, 0}, {51, 151, 225, 147, 44}},
               {kInverse, kReplicate, {1, 0, 0.5, 0, 1, 0}, {51, 151, 225, 250, 250}},
               {kInverse, kConstant, {1, 0, 0, 0, 1, 0, 1, 0, 1}, {0, 51, 66, 76, 82}},
               {kInverse, kConstant, {1, 0, -1, 0, 0, 0, 0, 0, 0}, {44, 0, 44, 44, 44}},
               {kInverse, kReplicate, {1, 0, -1, 0, 0, 0, 0, 0, 0}, {0, 0, 250, 250, 250}},
               {kInverse | kFloor, kConstant, {1, 0, 0.99, 0, 1, 0}, {101, 200, 250, 44, 44}},
               {kInverse | kFloor, kConstant, {1, 0, 0.98, 0, 1, 0, 0, 0, 1}, {0, 101, 200, 250, 44}},
               {kInverse | kFloor, kReplicate, {1, 0, 0, 0, 1, 0}, {0, 101, 200, 200, 200}}};
  Tensor src({1, 4}, {0, 101, 200, 250}, KEPO_MATRIX_8U), dst({1, 5}, KEPO_MATRIX_8U);
  for (const auto &[flags, border, map, row] : cases) {
    // As a byte the border 300.9 loses its fraction and wraps: 300 - 256 = 44, the value in the
    // expected rows.
    ctrl = {flags, border, {300.9}, {}};
    ASSERT_EQ(warp(src, map, dst), 0);
    EXPECT_EQ(dst.stored(), row) << testing::PrintToString(map);
  }
}

TEST_F(Warp, ChromaOfImagesMovesHalfAsFarAndHasItsOwnBorder) {
  AlgUtilsACCUnit_ARM arm(&context);
  Tensor shift({3, 3}, {1, 0, -4, 0, 1, -2, 0, 0, 1}, KEPO_MATRIX_64F);
  ctrl.flags = 0;
  for (const int space : {KEPO_YRA_COLORSPACE_YUV420, KEPO_YRA_COLORSPACE_YUV420SP_VU, KEPO_YRA_COLORSPACE_BGR}) {
    for (const bool onArm : {false, true}) {
      yra::OwnedImage src = image(space), dst = image(space);
      ASSERT_EQ(onArm ? arm.WarpPerspectiveImage(src.slot(), 1, shift.list(), dst.slot(), &ctrl)
                      : ZQYRA_ALG_Utils_WarpPerspectiveImage(handle, src.slot(), 1, shift.list(), dst.slot(), &ctrl),
                0);
      const yra::ImageView from = yra::openImage(src, yra::Access::read), to = yra::openImage(dst, yra::Access::read);
      for (int k = 0; k < to.count; ++k) {
        const yra::ImagePlane &plane = to.planes[k];
        // The map moves the picture 4 left and 2 up, so a pixel reads 4 to the right and 2 down.
        // Chroma planes are half as large and move by 2 and 1. The horizontal distance is in
        // bytes, so interleaved chroma again counts 4.
        const int right = (k ? 2 : 4) * plane.channels, down = k ? 1 : 2, length = plane.cols * plane.channels;
        for (int at = 0; at < plane.rows * length; ++at) {
          const int y = at / length, x = at % length;
          const bool inside = y + down < plane.rows && x + right < length;
          // Border values go by component across the planes: Y is 10, U is 20 and V is 30, whether
          // U and V are separate planes or channels of one.
          ASSERT_EQ(plane.row(y)[x],
                    inside ? from.planes[k].row(y + down)[x + right] : 10 * (1 + k + x % plane.channels));
        }
      }
    }
  }
}

TEST_F(Warp, SourceMayBeItsOwnDestination) {
  Tensor row({1, 4}, {1, 2, 3, 4});
  // Pixel x reads pixel 3 - x. Writing straight into the row would destroy pixel 0 before pixel 3
  // reads it.
  ASSERT_EQ(warp(row, {-1, 0, 3, 0, 1, 0}, row), 0);
  EXPECT_EQ(row.stored(), (Values{4, 3, 2, 1}));

  yra::OwnedImage picture = image(KEPO_YRA_COLORSPACE_YUV420SP);
  const auto chromaAt = [&](int y) { return yra::openImage(picture, yra::Access::read).planes[1].row(y)[0]; };
  const uint8_t before = chromaAt(2);
  Tensor down({3, 3}, {1, 0, 0, 0, 1, -2, 0, 0, 1});
  ASSERT_EQ(ZQYRA_ALG_Utils_WarpPerspectiveImage(handle, picture.slot(), 1, down.list(), picture.slot(), &ctrl), 0);
  // Chroma moves down by one row, so row 3 must hold what row 2 held before the call, although row
  // 2 is a destination too.
  EXPECT_EQ(chromaAt(3), before);
}

TEST_F(Warp, RefusalsOfImages) {
  yra::OwnedImage planar = image(KEPO_YRA_COLORSPACE_RGBP), yuv = image(KEPO_YRA_COLORSPACE_YUV420SP);
  Tensor square({3, 3}), pairs({4, 4});
  const auto run = [&](yra::OwnedImage &src, Tensor &M, yra::OwnedImage &dst, uint32_t flags) {
    ctrl.flags = flags;
    return ZQYRA_ALG_Utils_WarpPerspectiveImage(handle, src.slot(), 1, M.list(), dst.slot(), &ctrl);
  };
  EXPECT_EQ(refusal(run(yuv, square, planar, ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR)), "src_cs == dst_cs");
  EXPECT_EQ(refusal(run(yuv, square, yuv, kPairs)), "KEPO_Matrix_Rows(M[i]) == 4");
  // Arguments that fail a check give -2. Combinations that pass the checks but have no
  // implementation give -1, as below.
  EXPECT_EQ(run(yuv, square, yuv, ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST), -2);
  EXPECT_EQ(run(planar, square, planar, 0), -1);
  EXPECT_TRUE(logged("not support colorspace: 5"));
  EXPECT_EQ(run(yuv, pairs, yuv, kPairs), -1);
  EXPECT_TRUE(logged("colorspace yuv not support flags = 32"));
}

TEST_F(Warp, HostileMapsReadNothingOutside) {
  Tensor src({5, 7}, KEPO_MATRIX_8UC3), dst({33, 40}, KEPO_MATRIX_8UC3);
  for (int round = 0; round < 200; ++round) {
    // Each third round passes point pairs, which take one more row and column than the matrix they
    // describe.
    const int more = round % 3 == 2, rows = 2 + random() % 2;
    Tensor M({rows + more, 3 + more}, random() % 2 ? KEPO_MATRIX_32F : KEPO_MATRIX_64F);
    spoil(M);
    // The product is 0, kInverse or twice kInverse, which is kPairs and so fits the larger
    // matrices. The border is NaN, negative and far above a byte on purpose.
    ctrl = {round % 3 * kInverse, static_cast<uint32_t>(random() % 2), {kNan, -1, 1e300}, {}};
    const auto entry = rows == 2 ? ZQYRA_ALG_Utils_WarpAffine : ZQYRA_ALG_Utils_WarpPerspective;
    ASSERT_EQ(entry(handle, src.list(), 1, M.list(), dst.list(), &ctrl), 0);
  }
}

TEST_F(Warp, Refusals) {
  Tensor bytes({4, 4}, KEPO_MATRIX_8U), result({4, 4}, KEPO_MATRIX_8U), words({4, 4}, KEPO_MATRIX_16U);
  Tensor part({4, 4}, KEPO_MATRIX_8U), affine({2, 3}), square({3, 3}), whole({2, 3}, KEPO_MATRIX_32S);
  part.activate(1, 1, 2);
  struct Call {
    decltype(&ZQYRA_ALG_Utils_WarpAffine) entry;
    void *handle;
    kepo_matrix_t src, M, dst;
    zqyra_alg_utils_warp_param_tag ctrl;
    // The members serve as lists of one element, so a change to src, M or dst changes what the
    // entry point is given.
    int run() { return entry(handle, &src, 1, &M, &dst, &ctrl); }
  };
  Call good{ZQYRA_ALG_Utils_WarpAffine, handle, bytes, affine, result, ctrl};
  // The default flags contain the inverse flag, which is refused together with pairs. The rows
  // that test pairs therefore replace the flags instead of adding to them.
  expectRefusals(good, -2,
                 {{"ctrl->borderType", [](Call &c) { c.ctrl.borderType = 2; }},
                  {"WARP_INTER_MASK", [](Call &c) { c.ctrl.flags = 3; }},
                  {"WARP_INVERSE_MAP) == 0", [](Call &c) { c.ctrl.flags = kInverse | kPairs; }},
                  {"ctrl->reserved[i] == 0", [](Call &c) { c.ctrl.reserved[5] = 1; }},
                  {"KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i])", [&](Call &c) { c.dst = words; }},
                  {"KEPO_Matrix_Rows(M[i]) == 2", [&](Call &c) { c.M = square; }},
                  {"KEPO_Matrix_Rows(M[i]) == 3", [](Call &c) { c.ctrl.flags = kPairs; }},
                  {"KEPO_Matrix_Rows(M[i]) == 3", [](Call &c) { c.entry = ZQYRA_ALG_Utils_WarpPerspective; }},
                  {"KEPO_MATRIX_64FC1", [&](Call &c) { c.M = whole; }},
                  {"Matrix_Has_Active((kepo_matrix_t *)dst, num) == false", [&](Call &c) { c.dst = part; }}});
  // Source and destination change together, as unequal types would already fail an earlier check
  // with -2.
  expectRefusals(good, -1, {{"current index[0] datatype is 2", [&](Call &c) { c.src = c.dst = words; }}});
  expectNoAllocationOnceWarm([&] { return good.run(); });
  expectAnnouncements({bytes, affine}, {}, [&] { return good.run(); });
}

}  // namespace
