// What lies outside a matrix: the indices, the bordered copy, and the clipping of windows.
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

struct Border : FilterFixture {
  // copyMakeBorder fills the owner's slot itself, so its result is no Picture and is read through
  // a view, channels side by side.
  static Values bytesOf(kepo_matrix_t matrix) {
    const auto view = yra::readView<uint8_t>(matrix);
    return table(view.rows(), view.cols() * view.channels(), [&](int y, int x) { return view.row(y)[x]; });
  }
};

// Positions from -23 to 22 lie several lengths outside, so one fold is not enough. The reference
// is folded(), which takes one step at a time.
TEST_F(Border, IndicesAreThoseOfRepeatedFolding) {
  for (const int length : {1, 2, 5}) {
    for (int mode = 0; mode <= 4; ++mode) {
      for (int p = -23; p < 23; ++p) ASSERT_EQ(borderInterpolate(p, length, mode), folded(p, length, mode)) << p;
    }
  }
  // Worked by hand, since 2 * length would overflow in folded(): -1 - INT32_MIN is INT32_MAX,
  // equal to the length, and the second fold gives length - 1.
  EXPECT_EQ(borderInterpolate(INT32_MIN, INT32_MAX, ZQYRA_ALG_UTILS_BORDER_REFLECT), INT32_MAX - 1);
  // An unknown mode answers -1, just as a constant border does for a position outside.
  EXPECT_EQ(borderInterpolate(-1, 5, 7), -1);
  EXPECT_EQ(refusal(borderInterpolate(0, 0, 1)), "len > 0");
}

TEST_F(Border, CopiesFollowTheModeInBothDirections) {
  const uint8_t colour[] = {1, 2, 3};
  for (const int channels : {1, 3}) {
    for (const int cols : {1, 2, 4}) {
      const Values values = noise(3 * cols * channels);
      Picture src(3, cols, KEPO_MATRIX_MAKETYPE(k8U, channels), values);
      for (int mode = 0; mode <= 4; ++mode) {
        yra::OwnedMatrix dst;
        // One row above and 7 below make 3 rows into 11, and 9 + 10 columns are added. The borders
        // exceed the source, so indices fold repeatedly. Adding 16 to the mode must not change the
        // result.
        ASSERT_EQ(copyMakeBorder(src.list(), dst.slot(), 1, 7, 9, 10, mode | 16, colour), 0);
        const Values expected = table(11, (cols + 19) * channels, [&](int y, int x) {
          const int row = folded(y - 1, 3, mode), col = folded(x / channels - 9, cols, mode);
          // Only the constant border yields -1, and then each channel takes its own entry of
          // colour.
          return row < 0 || col < 0 ? colour[x % channels] : values[(row * cols + col) * channels + x % channels];
        });
        EXPECT_EQ(bytesOf(dst), expected) << "mode " << mode << ", " << cols << " x " << channels;
      }
    }
  }
}

TEST_F(Border, BadCopiesAreRefused) {
  Picture src(3, 4);
  yra::OwnedMatrix dst;
  EXPECT_EQ(refusal(copyMakeBorder(src.list(), dst.slot(), 0, 0, -1, 0, 1, nullptr)),
            "top >= 0 && bottom >= 0 && left >= 0 && right >= 0 && src_ndims <= 2");
  // The enlarged height does not fit an int; the call is refused and must leave the slot empty.
  EXPECT_EQ(refusal(copyMakeBorder(src.list(), dst.slot(), INT32_MAX, INT32_MAX, 0, 0, 1, nullptr)), "ret == 0");
  EXPECT_EQ(dst.get(), nullptr);
  EXPECT_EQ(copyMakeBorder(src.list(), dst.slot(), 1, 1, 1, 1, 7, nullptr), -1);
}

// The output covers source columns -2 to 5. With border 2, column -2 folds to 1 and 5 to 2, giving
// values 2 and 3; with border 4 they fold to 2 and 1. The huge row offset is harmless because a
// single row always folds to 0.
TEST_F(Border, ClippingExtendsTheSource) {
  Picture src(1, 4, k8U, {1, 2, 3, 4}), dst(1, 8);
  const std::pair<uint32_t, Values> cases[] = {
      {1, {1, 1, 1, 2, 3, 4, 4, 4}}, {2, {2, 1, 1, 2, 3, 4, 4, 3}}, {4, {3, 2, 1, 2, 3, 4, 3, 2}}};
  for (const auto &[border, expected] : cases) {
    zqyra_alg_utils_clip_rectangle_param_tag param{-2, INT32_MAX, border, {}};
    ASSERT_EQ(ZQYRA_ALG_Utils_ClipRectangle(handle, src.list(), 1, dst.list(), nullptr, 0, &param, 1), 0);
    EXPECT_EQ(dst.values(), expected);
  }
}

TEST_F(Border, ClippingFillsOnlyEachPairsRectangle) {
  Picture src(2, 1, KEPO_MATRIX_8UC3, {1, 2, 3, 4, 5, 6});
  Picture a(2, 2, KEPO_MATRIX_8UC3, {0}), b(2, 2, KEPO_MATRIX_8UC3, {9});
  kepo_matrix_t sources[] = {src, src}, results[] = {a, b};
  // Both corners belong to the rectangle: the first covers column 1 of both rows, the second
  // covers row 1 alone.
  zqyra_rect_tag rects[] = {{{1, 0}, {1, 1}}, {{0, 1}, {1, 1}}};
  zqyra_alg_utils_clip_rectangle_param_tag params[] = {{100, -1, 4, {}}, {0, 0, 1, {}}};
  ASSERT_EQ(ZQYRA_ALG_Utils_ClipRectangle(handle, sources, 2, results, rects, 2, params, 2), 0);
  // The offset row -1 mirrors to source row 1, so 4, 5, 6 lands above 1, 2, 3. The left column
  // keeps its 0.
  EXPECT_EQ(a.values(), (Values{0, 0, 0, 4, 5, 6, 0, 0, 0, 1, 2, 3}));
  EXPECT_EQ(b.values(), (Values{9, 9, 9, 9, 9, 9, 1, 2, 3, 1, 2, 3}));

  rects[0].lr.x = 2;
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ClipRectangle(handle, sources, 2, results, rects, 1, params, 1)),
            "dst_rect->lr.x < KEPO_Matrix_Cols(dst[i])");
}

// Each output is the source one step up and left. The last row must come from the original second
// row, {3, 4}, which the result itself replaces with {1, 1}; so input still needed must be read
// before it is overwritten.
TEST_F(Border, ClippingOntoItselfShiftsThePicture) {
  Picture picture(3, 2, k8U, {1, 2, 3, 4, 5, 6});
  zqyra_alg_utils_clip_rectangle_param_tag param{-1, -1, ZQYRA_ALG_UTILS_BORDER_REPLICATE, {}};
  ASSERT_EQ(ZQYRA_ALG_Utils_ClipRectangle(handle, picture.list(), 1, picture.list(), nullptr, 0, &param, 1), 0);
  EXPECT_EQ(picture.values(), (Values{1, 1, 1, 1, 3, 3}));
}

}  // namespace
