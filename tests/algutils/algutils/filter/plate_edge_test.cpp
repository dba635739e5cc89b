/*
 * Checks ZQYRA_ALG_Utils_PlateGrayEdge, which takes the gradient magnitude of the grey picture and
 * stretches it between its smallest and largest value. The tests build small pictures, call the
 * function through run() and compare with values worked out by hand. framed() sets these into a
 * border of zeros, since border pixels get no gradient. Byte pictures yield one plane of edges.
 * Float pictures yield four planes, the three colours followed by the edges, and can be worked on
 * in place by passing no source.
 */
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

struct PlateEdge : TensorFixture {
  // A null src means that dst already holds the colours. For floats, range 1 asks for edges from 0
  // to 1 and range 0 for edges from -1 to 1; bytes accept 0 alone.
  int run(kepo_matrix_t src, kepo_matrix_t dst, uint32_t colorSpace, uint32_t range = 0) {
    zqyra_alg_utils_plate_gray_edge_param_tag ctrl{colorSpace, range, {}};
    return ZQYRA_ALG_Utils_PlateGrayEdge(handle, src, dst, &ctrl);
  }

  // Three rows, of which only the middle one has an interior.
  static Values framed(const Values &interior) {
    // For {0, 255, 159} the width is 5 and the values land at indices 6 to 8 of 15, that is in row
    // 1, columns 1 to 3.
    const size_t width = interior.size() + 2;
    Values values(3 * width);
    std::copy(interior.begin(), interior.end(), values.begin() + width + 1);
    return values;
  }
  static void expectNear(const Values &values, const Values &expected, double tolerance) {
    ASSERT_EQ(values.size(), expected.size());
    for (size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], expected[i], tolerance) << i;
  }
  static Values plane(const Tensor &tensor, int image, int channel) {
    Values values;
    tensor.forEach([&](const Ints &at) {
      if (at[0] == image && at[1] == channel) values.push_back(tensor.stored(at));
    });
    return values;
  }
  // 3 x 6 pixels whose interior has a gradient of 100 in red, then in green, then in blue, then none. The channels are
  // planes, or the bytes of an element.
  static void paint(Tensor &picture, const Ints &channelOfColour) {
    // The 100 goes into row 0, right above the interior pixel (1, 1 + colour). Row 1 stays zero,
    // so it shows just in the vertical difference of that one pixel.
    for (int colour = 0; colour < 3; ++colour) {
      const int channel = channelOfColour[colour];
      if (KEPO_Matrix_Size(picture, 1) > 1) {
        picture.set({0, channel, 0, 1 + colour}, 100);
      } else {
        yra::writeView<uint8_t>(picture).at(0, 0, 0, 1 + colour)[channel] = 100;
      }
    }
  }
};

TEST_F(PlateEdge, LumaIsStretchedBetweenItsWeakestAndStrongestEdge) {
  // The magnitudes are 5, 13 and 10.
  Tensor gray({1, 1, 3, 5}, {0, 4, 12, 6, 0, 0, 0, 3, 5, 11, 0, 0, 0, 0, 0}, KEPO_MATRIX_8U);
  Tensor dst({1, 1, 3, 5}, KEPO_MATRIX_8U);
  // The 9s would show a border that is left alone instead of being set to zero.
  dst.fill(9);
  ASSERT_EQ(run(gray, dst, KEPO_YRA_COLORSPACE_Y), 0);
  // Pixel (1, 1) has the differences 3 - 0 and 0 - 4, hence 5; 13 comes from 5 and -12, and 10
  // from 8 and -6. Stretched, 10 becomes (10 - 5) / (13 - 5) * 255 = 159.4.
  EXPECT_EQ(dst.stored(), framed({0, 255, 159}));

  Tensor yuv({1, 1, 6, 4}, KEPO_MATRIX_8U), edges({1, 1, 4, 4}, KEPO_MATRIX_8U);
  // Row 4 is chroma, below the four rows of luma. If it were read, the weak edge under the 1 in
  // row 0 would no longer be the strongest and would not reach 255.
  yuv.set({0, 0, 4, 1}, 200);
  yuv.set({0, 0, 0, 2}, 1);
  ASSERT_EQ(run(yuv, edges, KEPO_YRA_COLORSPACE_YUV420SP), 0);
  EXPECT_EQ(edges.stored(), (Values{0, 0, 0, 0, 0, 0, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(PlateEdge, ColoursInBytesAreWeightedInEveryLayout) {
  const struct {
    uint32_t colorSpace, type;
    int planes;
    Ints channels;
  } layouts[] = {{KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8UC3, 1, {0, 1, 2}},
                 {KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8U, 3, {0, 1, 2}},
                 {KEPO_YRA_COLORSPACE_ARGB, KEPO_MATRIX_8UC4, 1, {1, 2, 3}},
                 {KEPO_YRA_COLORSPACE_ARGB, KEPO_MATRIX_8U, 4, {1, 2, 3}}};
  for (const auto &layout : layouts) {
    for (const Ints &order : {Ints{}, Ints{0, 2, 3, 1}}) {
      Tensor src({1, layout.planes, 3, 6}, layout.type, order), dst({1, 1, 3, 6}, KEPO_MATRIX_8U);
      // An element can have three or four bytes, so the 3 x 6 pixels are cleared as raw memory.
      memset(yra::writeView<uint8_t>(src).data(), 0, 18 * layout.planes * KEPO_Matrix_ElementSize(src));
      paint(src, layout.channels);
      ASSERT_EQ(run(src, dst, layout.colorSpace), 0);
      // The weights are in the ratio 299 : 587 : 114. Green is the maximum, so red gives 299 / 587
      // * 255 = 129.9 and blue 49.5; the tolerance of 1 leaves the rounding open.
      expectNear(dst.stored(), framed({129, 255, 49, 0}), 1);
    }
  }
}

TEST_F(PlateEdge, FloatsGetTheirColoursAndEdgesInEitherRange) {
  for (const Ints &order : {Ints{}, Ints{0, 2, 3, 1}}) {
    Tensor src({1, 3, 3, 6}, KEPO_MATRIX_32F, order), dst({1, 4, 3, 6}, KEPO_MATRIX_32F, order);
    paint(src, {2, 1, 0});
    dst.fill(9);
    ASSERT_EQ(run(src, dst, KEPO_YRA_COLORSPACE_BGRP, 1), 0);
    for (int channel = 0; channel < 3; ++channel) EXPECT_EQ(plane(dst, 0, channel), plane(src, 0, channel));
    expectNear(plane(dst, 0, 3), framed({299 / 587., 1, 114 / 587., 0}), 1e-6);
    // In place, and read with red and blue exchanged.
    ASSERT_EQ(run(nullptr, dst, KEPO_YRA_COLORSPACE_RGBP, 0), 0);
    // The plane that was red now counts as blue, which gives 2 * 114 / 587 - 1 for the first pixel
    // and 2 * 299 / 587 - 1 for the third. The border is 0 although the range begins at -1.
    expectNear(plane(dst, 0, 3), framed({228 / 587. - 1, 1, 598 / 587. - 1, -1}), 1e-6);
  }
}

TEST_F(PlateEdge, EqualMagnitudesStayInRange) {
  Tensor ramp({1, 1, 3, 4}, KEPO_MATRIX_8U), bytes({1, 1, 3, 4}, KEPO_MATRIX_8U), floats({1, 4, 3, 4});
  number(ramp, 4);
  ASSERT_EQ(run(ramp, bytes, KEPO_YRA_COLORSPACE_Y), 0);
  // The minimum equals the maximum, so plain stretching would divide by zero. Equal magnitudes
  // above zero come out at the top of the range, and a picture without gradient at its bottom.
  EXPECT_EQ(bytes.stored(), framed({255, 255}));
  ASSERT_EQ(run(nullptr, floats, KEPO_YRA_COLORSPACE_RGBP), 0);
  EXPECT_EQ(plane(floats, 0, 3), framed({-1, -1}));
  number(floats, 4);
  ASSERT_EQ(run(nullptr, floats, KEPO_YRA_COLORSPACE_RGBP), 0);
  EXPECT_EQ(plane(floats, 0, 3), framed({1, 1}));
  spoil(floats);
  ASSERT_EQ(run(nullptr, floats, KEPO_YRA_COLORSPACE_RGBP), 0);
  // A NaN fails this comparison as well.
  for (const double value : plane(floats, 0, 3)) EXPECT_LE(std::abs(value), 1);
}

TEST_F(PlateEdge, OnlyActiveImagesAreDoneAndThoseWithoutInteriorAreZero) {
  for (const Ints &sizes : {Ints{2, 1, 2, 5}, Ints{2, 1, 5, 2}, Ints{2, 1, 10, 1}}) {
    Tensor src(sizes, KEPO_MATRIX_8U), dst(sizes, KEPO_MATRIX_8U);
    number(src);
    dst.fill(9);
    // The arguments are dimension, start and length, so image 1 alone is active. It has fewer than
    // three rows or columns and becomes zero, while image 0 keeps its 9s.
    src.activate(0, 1, 1);
    ASSERT_EQ(run(src, dst, KEPO_YRA_COLORSPACE_Y), 0);
    EXPECT_EQ(plane(dst, 0, 0), Values(10, 9));
    EXPECT_EQ(plane(dst, 1, 0), Values(10, 0));
  }
}

TEST_F(PlateEdge, Refusals) {
  Tensor gray({1, 1, 4, 4}, KEPO_MATRIX_8U), four({1, 4, 4, 4}, KEPO_MATRIX_8U), floats({1, 1, 4, 4});
  Tensor flat({1, 1}, KEPO_MATRIX_8U);
  EXPECT_EQ(run(gray, gray, KEPO_YRA_COLORSPACE_BGR), -2);
  log.take();
  EXPECT_EQ(refusal(run(gray, flat, KEPO_YRA_COLORSPACE_Y)), "KEPO_Matrix_Ndims(dst) == 4");
  EXPECT_EQ(refusal(run(flat, gray, KEPO_YRA_COLORSPACE_Y)), "src_sizes[3] == dst_sizes[3]");
  EXPECT_EQ(refusal(run(gray, floats, KEPO_YRA_COLORSPACE_Y)), "KEPO_MATRIX_TYPE_BASE(src_type) == dst_type");
  EXPECT_EQ(refusal(run(nullptr, gray, KEPO_YRA_COLORSPACE_Y)), "src != NULL");
  EXPECT_EQ(refusal(run(gray, gray, KEPO_YRA_COLORSPACE_Y, 1)), "ctrl->normalize_range == 0");
  // For 4 rows of edges the source would need 6 rows, 4 of luma and 2 of chroma.
  EXPECT_EQ(refusal(run(gray, gray, KEPO_YRA_COLORSPACE_YUV420)), "src_sizes[2] * 2 == dst_sizes[2] * 3");
  EXPECT_EQ(refusal(run(nullptr, floats, KEPO_YRA_COLORSPACE_RGBP)), "dst_sizes[1] == 4");
  EXPECT_EQ(refusal(run(gray, gray, KEPO_YRA_COLORSPACE_RGB)), "src_sizes[1] == 3");
  EXPECT_EQ(refusal(run(nullptr, four, KEPO_YRA_COLORSPACE_ARGB)), "src != NULL");
  EXPECT_EQ(run(nullptr, four, KEPO_YRA_COLORSPACE_RGBP), -1);
  expectAnnouncements({four}, {}, [&] { return run(four, gray, KEPO_YRA_COLORSPACE_ARGB); });
}

}  // namespace
