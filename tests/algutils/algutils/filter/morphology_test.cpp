/*
 * Checks dilation and erosion against a slow reference that applies the definition pixel by pixel.
 * The fixture's helper picks one of the two public entries by a flag and passes a copied window,
 * while the reference computes the result from the source values alone. It must therefore run
 * before an in-place call destroys them. The reference begins with the pixel itself, so it holds
 * just for windows whose anchor takes part; masks without the anchor, NaN and overlapping matrices
 * have hand-computed results. The remaining tests cover refused parameters, the condition checkers
 * of two units, and allocation.
 */
#include "algutils/include/inner/algutils/param_checker.h"
#include "algutils/include/kepo_owner.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Window = zqyra_alg_utils_dilate_erode_param_tag;

// An anchor of -1 stands for the centre, which needs an odd size. The mask is kept as a bare
// pointer, so its array must outlive the call.
Window window(int width, int height, int anchorX = -1, int anchorY = -1, const uint8_t *mask = nullptr) {
  return {mask, width, height, anchorX, anchorY, 0, {}};
}

struct Morphology : TensorFixture {
  int run(bool dilate, Tensor &src, Tensor &dst, Window ctrl) {
    return (dilate ? ZQYRA_ALG_Utils_Dilate : ZQYRA_ALG_Utils_Erode)(handle, src.list(), 1, dst.list(), &ctrl);
  }

  // By the definition. The anchor is given, and takes part.
  static Values expected(bool dilate, const Values &src, int cols, const Window &ctrl) {
    const int rows = src.size() / cols;
    // The pixel's own value is the start, which is right just because the anchor is part of the
    // window. No start value per type is needed this way.
    Values result = src;
    for (int at = 0; at < rows * cols; ++at) {
      for (int k = 0; k < ctrl.kernel_x * ctrl.kernel_y; ++k) {
        // k walks the window row by row. In a 3 x 3 window anchored at (1, 1), k = 5 is row 1 and
        // column 2, so it reads the right-hand neighbour.
        const int y = at / cols + k / ctrl.kernel_x - ctrl.point_y, x = at % cols + k % ctrl.kernel_x - ctrl.point_x;
        const int byte = ctrl.templates ? ctrl.templates[k] : 1;
        // Positions outside the picture are skipped rather than read as some border value. Of the
        // mask bytes, 1 and 255 select a position; others, such as 2 or 128, do not.
        if (y < 0 || y >= rows || x < 0 || x >= cols || (byte != 1 && byte != 255)) continue;
        result[at] = dilate ? std::max(result[at], src[y * cols + x]) : std::min(result[at], src[y * cols + x]);
      }
    }
    return result;
  }
};

TEST_F(Morphology, WindowIsCentredAndCutAtTheBorder) {
  // The 9 in the corner can spread to a 2 x 2 block and the 5 in the opposite corner likewise, as
  // the rest of their windows lies outside.
  Tensor src({3, 4}, {9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5}, KEPO_MATRIX_8U), dst({3, 4}, KEPO_MATRIX_8U);
  ASSERT_EQ(run(true, src, dst, window(3, 3)), 0);
  EXPECT_EQ(dst.stored(), (Values{9, 9, 0, 0, 9, 9, 5, 5, 0, 0, 5, 5}));
  src.fill(255);
  // If the outside counted as 0, the erosion would darken the rim; an all-white picture has to
  // stay white.
  ASSERT_EQ(run(false, src, dst, window(3, 3)), 0);
  EXPECT_EQ(dst.stored(), Values(12, 255));
}

TEST_F(Morphology, EveryTypeWindowAndMaskGivesTheExtremeAlsoInPlace) {
  // 140 rounds give each of the seven types 20 random cases.
  for (int round = 0; round < 140; ++round) {
    SCOPED_TRACE(round);
    const uint32_t type = round % 7;
    // Windows go up to 15 x 15 and pictures down to 1 x 1, so a window may reach beyond both
    // borders at once. Even sizes are fine since the anchor is given.
    const int rows = 1 + random() % 18, cols = 1 + random() % 40, width = 1 + random() % 15, height = 1 + random() % 15;
    Window ctrl = window(width, height, random() % width, random() % height);
    std::vector<uint8_t> mask(width * height);
    for (uint8_t &byte : mask) byte = std::array{0, 1, 2, 128, 255}[random() % 5];
    // Without this the reference, which starts from the anchor's pixel, would not match a mask
    // that leaves it out.
    mask[ctrl.point_y * width + ctrl.point_x] = 1;
    if (random() % 2) ctrl.templates = mask.data();

    const int size = KEPO_Matrix_ElementSizeFromType(type);
    Tensor src({rows, cols}, type, Tensor::Steps{{(cols + 3) * size, size}}), dst({rows, cols}, type);
    scatter(src, type == KEPO_MATRIX_8U || type == KEPO_MATRIX_16U ? 0 : -128, size == 1 ? 255 - 128 * type : 40000);
    const bool dilate = random() % 2;
    // Taken before the calls, because the second one writes over the source.
    const Values result = expected(dilate, src.stored(), cols, ctrl);
    ASSERT_EQ(run(dilate, src, dst, ctrl), 0);
    ASSERT_EQ(dst.stored(), result);
    ASSERT_EQ(run(dilate, src, src, ctrl), 0);
    ASSERT_EQ(src.stored(), result);
  }
}

TEST_F(Morphology, DestinationMayLieARowBelowItsSource) {
  // The matrices share rows 1 and 2. An erosion by 1 x 1 is a copy, so 1, 2, 3 must arrive one row
  // lower; a plain loop from the top would read its own output and leave 1, 1, 1, 1.
  Tensor whole({4, 1}, {1, 2, 3, 4}, KEPO_MATRIX_8U);
  yra::OwnedMatrix upper, lower;
  const int32_t first[] = {0, 0}, second[] = {1, 0}, sizes[] = {3, 1};
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(upper.slot(), whole, first, sizes, 1), 0);
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(lower.slot(), whole, second, sizes, 1), 0);
  Window ctrl = window(1, 1);
  ASSERT_EQ(ZQYRA_ALG_Utils_Erode(handle, upper.slot(), 1, lower.slot(), &ctrl), 0);
  EXPECT_EQ(whole.stored(), (Values{1, 1, 2, 3}));
}

TEST_F(Morphology, EmptyWindowsAndNanLeaveTheStartValue) {
  // The mask selects the left neighbour alone. Pixel 0 has none, so the dilation keeps its start
  // value, -128 for 8S, and pixel 1 takes the 7 rather than its own 8.
  const uint8_t leftOnly[] = {1, 0, 0};
  Tensor bytes({1, 2}, {7, 8}, KEPO_MATRIX_8S), floats({1, 3}, {kNan, kInfinity, 2});
  ASSERT_EQ(run(true, bytes, bytes, window(3, 1, -1, -1, leftOnly)), 0);
  EXPECT_EQ(bytes.stored(), (Values{-128, 7}));
  // The erosion starts at 1e38 and replaces it by smaller values. NaN compares false and infinity
  // is not smaller, so the first pixel, which sees just those two, keeps 1e38.
  ASSERT_EQ(run(false, floats, floats, window(3, 1)), 0);
  EXPECT_EQ(floats.stored(), (Values{1e38f, 2, 2}));
}

TEST_F(Morphology, UnknownTypeFailsAndWritesNothing) {
  for (const uint32_t type : {KEPO_MATRIX_16F, KEPO_MATRIX_32S_Q12}) {
    Tensor src({1, 2}, {1, 2}, type), dst({1, 2}, type);
    EXPECT_EQ(run(true, src, dst, window(1, 1)), -1);
    EXPECT_EQ(dst.stored(), (Values{0, 0}));
  }
}

TEST_F(Morphology, Refusals) {
  Tensor words({4, 4}, KEPO_MATRIX_16S), wider({4, 5}, KEPO_MATRIX_16S), bytes({4, 4}, KEPO_MATRIX_8U);
  Tensor pairs({4, 4}, KEPO_MATRIX_8UC2), gaps({4, 4}, KEPO_MATRIX_16S, Tensor::Steps{{16, 4}});
  Tensor part({4, 4}, KEPO_MATRIX_16S);
  part.activate(0, 0, 3);
  struct Call {
    void *handle;
    kepo_matrix_t src, dst;
    int num;
    Window ctrl;
    int run() { return ZQYRA_ALG_Utils_Erode(handle, &src, num, &dst, &ctrl); }
  };
  // The base call has an even width, allowed since both anchors are given, and a height of 15 with
  // the anchor on the last row, which is the limit. Each entry then breaks one condition: setting
  // one anchor to -1, for instance, is enough to demand an odd width.
  expectRefusals(Call{handle, words, words, 1, window(4, 15, 0, 14)}, -2,
                 {{"num > 0 && num <= 1024", [](Call &c) { c.num = 0; }},
                  {"ctrl->reserved[i] == 0", [](Call &c) { c.ctrl.reserved[4] = 1; }},
                  {"ctrl->kernel_x < 16", [](Call &c) { c.ctrl.kernel_x = 16; }},
                  {"ctrl->point_y < ctrl->kernel_y", [](Call &c) { c.ctrl.point_y = 15; }},
                  {"(ctrl->kernel_x & 1) == 1", [](Call &c) { c.ctrl.point_y = -1; }},
                  {"ctrl->binary_value <= 255", [](Call &c) { c.ctrl.binary_value = 256; }},
                  {"src_type == KEPO_MATRIX_8U", [](Call &c) { c.ctrl.binary_value = 1; }},
                  {"KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(dst[i])", [&](Call &c) { c.dst = wider; }},
                  {"src_type == dst_type", [&](Call &c) { c.dst = bytes; }},
                  {"KEPO_MATRIX_TYPE_CHANNEL(src_type) == 1", [&](Call &c) { c.src = c.dst = pairs; }},
                  {"KEPO_Matrix_Step(dst[i])", [&](Call &c) { c.dst = gaps; }},
                  {"Matrix_Has_Active((kepo_matrix_t *)src, num) == false", [&](Call &c) { c.src = part; }}});
}

TEST_F(Morphology, CheckersTellAndTestTheirConditions) {
  const ParamChecker portable = GetParamCheckerRegistry(ACC_UNIT_C).at("DilateErode");
  // Both units register under one name, but the ARM conditions are narrower: no mask, and 8U
  // pixels alone.
  const ParamChecker arm = GetParamCheckerRegistry(ACC_UNIT_ARM).at("DilateErode");
  std::string text;
  EXPECT_EQ(arm(&text, 1), 0);
  EXPECT_EQ(text, "ctrl->templates == NULL\nfor i in range(num):\n    KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U\n");
  EXPECT_EQ(portable(&text, 1), 0);
  EXPECT_PRED_FORMAT2(testing::IsSubstring,
                      "    if ctrl->binary_value != 0:\n        KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U\n", text);

  Tensor bytes({2, 2}, KEPO_MATRIX_8U), words({2, 2}, KEPO_MATRIX_16U);
  const auto check = [&](ParamChecker checker, Tensor &matrix, Window ctrl) {
    return checker(&text, 0, matrix.list(), 1u, matrix.list(), &ctrl);
  };
  // A width of 17 passes here although the public entry stops at 15: this checker does not repeat
  // that limit. The even width 4 fails because the anchor is left to the centre.
  EXPECT_EQ(check(portable, words, window(17, 3)), 0);
  EXPECT_EQ(check(portable, words, window(4, 3)), -2);
  EXPECT_EQ(check(arm, bytes, window(3, 3)), 0);
  EXPECT_EQ(check(arm, words, window(3, 3)), -2);
}

TEST_F(Morphology, AnnouncesItsAccessesAndAllocatesNothingOnceWarm) {
  Tensor src({8, 8}, KEPO_MATRIX_8U), dst({8, 8}, KEPO_MATRIX_8U);
  const auto call = [&] { return run(true, src, dst, window(5, 5)); };
  // The first call may still allocate working memory; repeated calls of the same size must manage
  // with it.
  expectNoAllocationOnceWarm(call);
  expectAnnouncements({src}, {}, call);
}

}  // namespace
