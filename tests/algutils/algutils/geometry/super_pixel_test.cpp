/*
 * Segments small synthetic pictures into superpixels and checks region sizes, seeds, outlines and
 * refusals. The fixture owns one segmentation at a time: create() frees the previous one and
 * builds the next from the current ctrl, then process() fills the labels, mask and count that the
 * assertions read. A change to ctrl is therefore followed by a new create().
 */
#include <set>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/support/array_matrix.h"

namespace {

struct SuperPixels : TensorFixture {
  static constexpr int kRows = 60, kCols = 100;

  ~SuperPixels() override { release(); }
  void release() {
    if (!segments) return;
    // The exchange clears the member before the handle is destroyed, so a second release(), as in
    // the destructor, does nothing.
    EXPECT_EQ(ZQYRA_ALG_Utils_SuperPixel_Destroy(std::exchange(segments, nullptr)), 0);
  }
  int create(kepo_matrix_t picture) {
    release();
    return ZQYRA_ALG_Utils_SuperPixel_Create(&segments, picture, &ctrl, handle);
  }
  int process(uint32_t iterations) {
    return ZQYRA_ALG_Utils_SuperPixel_Process(segments, iterations, labels, mask, &count);
  }
  static bool inDisc(int i) { return std::hypot(i % kCols - 47, i / kCols - 31) < 21; }

  zqyra_alg_utils_super_pixel_param_tag ctrl{ZQYRA_ALG_UTILS_SUPER_PIXEL_SLICO, 10, 0, {}};
  SuperPixelHandle *segments = nullptr;
  ArrayMatrix<int32_t> labels{{kRows, kCols}, KEPO_MATRIX_32S};
  ArrayMatrix<uint8_t> mask{{kRows, kCols}, KEPO_MATRIX_8U};
  uint32_t count = 0;
};

TEST_F(SuperPixels, AreCompactAndKeepToOneSideOfAnEdge) {
  for (const int channels : {1, 3}) {
    // Only the last channel shows the disc.
    ArrayMatrix<uint8_t> picture({kRows, kCols}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels));
    // Writes the last sample of pixel i: with three channels, pixel 0 is index 2 and pixel 1 is
    // index 5.
    for (int i = 0; i < kRows * kCols; ++i) picture[(i + 1) * channels - 1] = inDisc(i) ? 200 : 40;
    ASSERT_EQ(create(picture), 0);
    ASSERT_EQ(process(0), 0);
    // Zero iterations ask for the default, which is 10.
    EXPECT_EQ(segments->iterations, 10);
    ASSERT_EQ(count, 57u);
    Ints inside(count), outside(count);
    // at() throws for a label outside 0 to count - 1, so this also checks the range of the labels.
    for (int i = 0; i < kRows * kCols; ++i) ++(inDisc(i) ? inside : outside).at(labels[i]);
    int strays = 0;
    for (uint32_t n = 0; n < count; ++n) {
      // A superpixel belongs to the side holding more of its pixels, and the rest are strays.
      // Fewer than 60 of the 6000 pixels may be.
      strays += std::min(inside[n], outside[n]);
      EXPECT_GT(inside[n] + outside[n], 30) << n;
      EXPECT_LT(inside[n] + outside[n], 250) << n;
    }
    EXPECT_LT(strays, kRows * kCols / 100);
    expectNoAllocationOnceWarm([&] { return process(1); });
    EXPECT_EQ(std::set(labels.values.begin(), labels.values.end()).size(), count);
  }
}

TEST_F(SuperPixels, ASeedLeavesAnEdgeOnlyDiagonally) {
  ArrayMatrix<uint8_t> picture({kRows, kCols}, KEPO_MATRIX_8U);
  picture[5 * kCols + 6] = 90;  // beside the first seed: its left neighbour is the first without a gradient
  picture[5 * kCols + 16] = picture[5 * kCols + 13] = 90;  // the second seed's left neighbour has one too
  ASSERT_EQ(create(picture), 0);
  // The seeds are read without a call of process(), since create() already places them.
  const auto x = yra::readView<float>(segments->kseedsx), y = yra::readView<float>(segments->kseedsy);
  EXPECT_EQ(Floats(x.data(), x.data() + 3), (Floats{5, 14, 25}));
  EXPECT_EQ(Floats(y.data(), y.data() + 3), (Floats{5, 4, 5}));
  // Ten seeds fill the first row, so number 10 starts the second, which is shifted by half a
  // region: x is 10, not 5.
  EXPECT_EQ(std::pair(*x.at(10), *y.at(10)), std::pair(10.f, 15.f));
}

TEST_F(SuperPixels, TheOutlineOfAStraightBorderTakesOneSideOfIt) {
  ArrayMatrix<uint8_t> picture({4, 8}, KEPO_MATRIX_8U), outline({4, 8}, KEPO_MATRIX_8U);
  ArrayMatrix<int32_t> halves({4, 8}, KEPO_MATRIX_32S);
  for (int i = 0; i < 32; ++i) picture[i] = i % 8 < 4 ? 0 : 200;
  ctrl.region_size = 4;
  const auto marked = [&] {
    EXPECT_EQ(create(picture), 0);
    EXPECT_EQ(ZQYRA_ALG_Utils_SuperPixel_Process(segments, 1, halves, outline, &count), 0);
    Ints places;
    for (int i = 0; i < 32; ++i) {
      if (outline[i] == 255) places.push_back(i);
    }
    return places;
  };
  EXPECT_EQ(marked(), (Ints{3, 11, 19, 27}));
  ctrl.thick_line = 1;
  // Index 11 is column 3 of row 1, and 19 the same column of row 2. The first and last rows are no
  // longer marked.
  EXPECT_EQ(marked(), (Ints{11, 19}));
}

TEST_F(SuperPixels, Refusals) {
  EXPECT_EQ(refusal(create(ArrayMatrix<uint8_t>({1, 1081}, KEPO_MATRIX_8U))),
            "cols > 0 && cols <= SUPER_PIXEL_SLIC_MAX_WIDTH");
  ASSERT_EQ(create(mask), 0);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_SuperPixel_Process(segments, 1, mask, nullptr, &count)),
            "KEPO_Matrix_Type(label) == KEPO_MATRIX_32S");
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_SuperPixel_Process(segments, 1, labels, nullptr, nullptr)), "label_num != NULL");
  ctrl.region_size = 40;
  EXPECT_EQ(create(ArrayMatrix<uint8_t>({19, 19}, KEPO_MATRIX_8U)), -1);
  EXPECT_EQ(create(ArrayMatrix<uint8_t>({20, 20}, KEPO_MATRIX_8U)), -1);
  // A failed creation can still leave a handle, which the fixture must destroy.
  ASSERT_NE(segments, nullptr);
  EXPECT_EQ(ZQYRA_ALG_Utils_SuperPixel_Process(segments, 1, Tensor({20, 20}, KEPO_MATRIX_32S), nullptr, &count), -1);
}

}  // namespace
