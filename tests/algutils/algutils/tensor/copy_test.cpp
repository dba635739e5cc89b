// Copies of matrices and images, transposition, and conversion into another storage order.
#include <algorithm>
#include <numeric>

#include "algutils/include/kepo_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Index = Tensor::Index;

struct CopyTest : TensorFixture {
  int copy(Tensor &src, Tensor &dst) { return ZQYRA_ALG_Utils_MatrixCopy(handle, src.list(), 1, dst.list()); }
  // The entry point is given no length for axis, so the vector needs an entry for each dimension
  // of src. Dimension i of the destination takes source dimension axis[i]: {0, 1, 3, 2} swaps the
  // last two.
  int transpose(Tensor &src, Tensor &dst, const std::vector<uint32_t> &axis) {
    return ZQYRA_ALG_Utils_TransPose(handle, src.list(), 1, dst.list(), axis.data());
  }
};

TEST_F(CopyTest, ActivePartGoesToActivePart) {
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_16S, KEPO_MATRIX_32F, KEPO_MATRIX_64F}) {
    Tensor src({4, 5}, type), dst({3, 4}, type);
    number(src);
    dst.fill(99);
    // The arguments are dimension, start and length. Rows 1 and 2, columns 2 to 4 of the source
    // hold 7 8 9 and 12 13 14; they go to rows 0 and 1, columns 1 to 3 of dst, and the cells
    // around them must keep their 99.
    src.activate(0, 1, 2);
    src.activate(1, 2, 3);
    dst.activate(0, 0, 2);
    dst.activate(1, 1, 3);
    ASSERT_EQ(copy(src, dst), 0);
    EXPECT_EQ(dst.stored(), (Values{99, 7, 8, 9, 99, 12, 13, 14, 99, 99, 99, 99}));
  }
}

TEST_F(CopyTest, ElementsKeepTheirIndexInEveryStorageOrder) {
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_16F, KEPO_MATRIX_32S, KEPO_MATRIX_64F}) {
    Index order{0, 1, 2};
    do {
      Tensor src({3, 18, 7}, type, order), dst({3, 18, 7}, type);
      // 378 elements are more than a byte can number, so the numbering gets a limit of 251, which
      // both 8U and 16F can hold exactly.
      number(src, 251);
      ASSERT_EQ(copy(src, dst), 0);
      EXPECT_EQ(dst.stored(), src.stored());
    } while (std::next_permutation(order.begin(), order.end()));
  }
}

TEST_F(CopyTest, AllChannelsAreCopiedAndGapsLeftAlone) {
  for (const int channels : {3, 4}) {
    const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels);
    // Steps are in bytes: rows start 11 apart and elements 5 apart, so the elements begin at 0, 5,
    // 11 and 16. With four channels the last one ends at the 20 bytes checked; with three, bytes
    // 3, 4, 8 to 10, 14, 15 and 19 must stay 0.
    Tensor src({2, 2}, type), dst({2, 2}, type, Tensor::Steps{{11, 5}});
    uint8_t *const from = yra::writeView<uint8_t>(src).data(), *const to = yra::writeView<uint8_t>(dst).data();
    std::iota(from, from + 4 * channels, 1);
    std::fill_n(to, 20, 0);
    ASSERT_EQ(copy(src, dst), 0);
    EXPECT_EQ(Values(to, to + 20), channels == 3
                                       ? (Values{1, 2, 3, 0, 0, 4, 5, 6, 0, 0, 0, 7, 8, 9, 0, 0, 10, 11, 12, 0})
                                       : (Values{1, 2, 3, 4, 0, 5, 6, 7, 8, 0, 0, 9, 10, 11, 12, 0, 13, 14, 15, 16}));
  }
}

TEST_F(CopyTest, MatrixCopyRefusals) {
  Tensor src({4, 6}), wider({4, 7}), bytes({4, 6}, KEPO_MATRIX_8U), deeper({4, 6, 1});
  EXPECT_EQ(refusal(copy(src, wider)), "src_length == dst_length");
  EXPECT_EQ(refusal(copy(src, bytes)), "KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i])");
  EXPECT_EQ(refusal(copy(src, deeper)), "ndims == KEPO_Matrix_Ndims(dst[i])");
  // The list holds a single matrix, so the count has to be turned down before the entries are
  // read.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_MatrixCopy(handle, src.list(), 1025, src.list())), "num > 0 && num <= 1024");
}

// Sizes below a square of the transposition, with a remainder, and above a band.
TEST_F(CopyTest, EveryPermutation) {
  for (const Index &sizes : {Index{2, 3, 5, 4}, Index{1, 67, 2, 9}, Index{5, 1, 6, 70}}) {
    Tensor src(sizes, KEPO_MATRIX_32S);
    number(src);
    std::vector<uint32_t> axis{0, 1, 2, 3};
    do {
      // It holds axis by reference and so follows next_permutation. It gives both the shape of dst
      // and the place where each source element must turn up.
      const auto permuted = [&](const Index &v) { return Index{v[axis[0]], v[axis[1]], v[axis[2]], v[axis[3]]}; };
      Tensor dst(permuted(sizes), KEPO_MATRIX_32S);
      ASSERT_EQ(transpose(src, dst, axis), 0);
      int wrong = 0;
      src.forEach([&](const Index &index) { wrong += dst.stored(permuted(index)) != src.stored(index); });
      EXPECT_EQ(wrong, 0) << testing::PrintToString(sizes) << testing::PrintToString(axis);
    } while (std::next_permutation(axis.begin(), axis.end()));
  }
}

TEST_F(CopyTest, TransposesWhatIsActiveIntoALargerDestination) {
  Tensor src({2, 1, 2, 3}), dst({2, 1, 3, 3});
  number(src);
  dst.fill(-1);
  // What stays active is the block 0 1 over 3 4. Transposed it is 0 3 over 1 4, at the start of
  // the first 3 x 3 plane of dst, whose other cells keep -1.
  src.activate(0, 0, 1);
  src.activate(3, 0, 2);
  ASSERT_EQ(transpose(src, dst, {0, 1, 3, 2}), 0);
  EXPECT_EQ(dst.stored(), (Values{0, 3, -1, 1, 4, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1}));
  // The call also narrows the active ranges of dst to what it wrote, 1 x 1 x 2 x 2.
  for (int d = 0; d < 4; ++d) {
    int32_t start, length;
    KEPO_Matrix_GetActiveRange(dst, d, &start, &length);
    EXPECT_EQ(Index({start, length}), Index({0, d < 2 ? 1 : 2}));
  }
  // The axis vector is built in the capture, because one built in the body would allocate on each
  // run.
  expectNoAllocationOnceWarm([&, axis = std::vector<uint32_t>{0, 1, 3, 2}] { return transpose(src, dst, axis); });
}

TEST_F(CopyTest, TransposeRefusals) {
  Tensor src({1, 2, 3, 3}), dst({1, 2, 3, 3}), cube({2, 2, 2}), shorts({1, 2, 3, 3}, KEPO_MATRIX_16S);
  EXPECT_EQ(refusal(transpose(cube, cube, {0, 2, 3})), "axis[j] < (yra_uint32_t)ndim");
  EXPECT_EQ(refusal(transpose(src, cube, {0, 1, 2, 3})), "KEPO_Matrix_Ndims(dst[i]) == ndim");
  EXPECT_EQ(refusal(transpose(src, shorts, {0, 1, 2, 3})), "KEPO_Matrix_Type(dst[i]) == KEPO_Matrix_Type(src[i])");
  EXPECT_EQ(refusal(transpose(shorts, shorts, {0, 1, 2, 3})), "4 == KEPO_Matrix_ElementSize(src[i])");
  EXPECT_EQ(refusal(transpose(src, dst, {1, 1, 1, 1})), "axis[j] != axis[k]");
  EXPECT_EQ(refusal(transpose(src, src, {0, 1, 3, 2})), "src[i] != dst[i]");
  // A matrix may be its own destination when no axis moves; the same call with two axes swapped is
  // refused just above.
  EXPECT_EQ(transpose(src, src, {0, 1, 2, 3}), 0);

  // From here on the arguments pass the checks and the work itself fails, with -1 and a log line
  // instead of a condition. Three dimensions get through the checks, but the transposition takes
  // only four.
  EXPECT_EQ(transpose(cube, cube, {0, 1, 2}), -1);
  EXPECT_TRUE(logged("ndims != 4, ndims = 3\n"));
  // Ones in the source make any element that reaches dst stand out from the zeros expected at the
  // end.
  src.fill(1);
  EXPECT_EQ(transpose(src, dst, {0, 2, 1, 3}), -1);
  EXPECT_TRUE(logged("Matrix_Size failed .dst matrix size = 2< sizes[axis[i] = 3\n"));
  EXPECT_EQ(dst.activeRows(), 0);
  src.activate(2, 2, 1);
  EXPECT_EQ(transpose(src, dst, {0, 1, 2, 3}), -1);
  EXPECT_TRUE(logged("i = 2, src_sizes[i]=3, sizes[i]=1\n"));
  EXPECT_EQ(dst.stored(), Values(18, 0));
}

// Both sides of a plane are more than one tile, and no whole number of them.
TEST_F(CopyTest, ConversionBetweenStorageOrders) {
  const Index sizes{2, 131, 5, 27}, channelsLast{0, 2, 3, 1};
  for (const uint32_t type : {KEPO_MATRIX_16F, KEPO_MATRIX_32S_Q12, KEPO_MATRIX_32F}) {
    for (const bool back : {false, true}) {
      Tensor src(sizes, type, back ? Index{} : channelsLast),
          dst(sizes, KEPO_MATRIX_32F, back ? channelsLast : Index{});
      Tensor expected(sizes);
      number(src, 2039);
      number(expected, 2039);
      ASSERT_EQ(ZQYRA_ALG_Utils_DataTypeConvert(handle, src.list(), 1, dst.list()), 0);
      EXPECT_TRUE(dst.stored() == expected.stored()) << type << " " << back;
    }
  }
}

// Owns one image and sets its region at once. Copying is off because two owners would destroy the
// same handle. The checks are EXPECT because a fatal assertion returns from its function, which a
// constructor does not allow in that form; a failed creation is reported and the test runs on.
struct Image {
  Image(int width, int height, int space, int type, const KEPO_Rect_t &region) {
    EXPECT_EQ(KEPO_Image_Create(&handle, width, height, space, type, nullptr, 0, 1), 0);
    EXPECT_EQ(KEPO_Image_SetROI(handle, &region), 0);
  }
  ~Image() { EXPECT_EQ(KEPO_Image_Destroy(handle), 0); }
  Image(const Image &) = delete;
  Image &operator=(const Image &) = delete;

  kepo_image_t handle = nullptr;
};

TEST_F(CopyTest, RegionGoesToRegion) {
  struct Case {
    int space, type, sampleSize, left;
  };
  for (const Case &c :
       {Case{KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, 1, 8}, Case{KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8U, 1, 8},
        Case{KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_16U, 2, 8}, Case{KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U, 1, 40000}}) {
    // Corners are inclusive, so both regions are 4 x 4: from row 4 and column left in src, from
    // row 0 and column 2 in dst. The left edge of 40000 is beyond a signed 16-bit number.
    Image src(c.left + 8, 8, c.space, c.type, {{c.left, 4}, {c.left + 3, 7}}),
        dst(8, 8, c.space, c.type, {{2, 0}, {5, 3}});
    const yra::ImageView from = yra::openImage(src.handle, yra::Access::write);
    const yra::ImageView to = yra::openImage(dst.handle, yra::Access::write);
    for (int k = 0; k < from.count; ++k) {
      // Source bytes run from 1 to 255, so a 0 in dst marks a byte that was not copied.
      std::generate_n(from.planes[k].data, from.planes[k].rows * from.planes[k].step,
                      [&] { return 1 + random() % 255; });
      std::fill_n(to.planes[k].data, to.planes[k].rows * to.planes[k].step, 0);
    }
    ASSERT_EQ(ZQYRA_ALG_Utils_ImageCopy(handle, &src.handle, 1, &dst.handle), 0);
    for (int k = 0; k < to.count; ++k) {
      const yra::ImagePlane &plane = to.planes[k];
      // dst is 8 pixels wide, so a quarter of a row is two pixels in every plane: 2 bytes for
      // 8-bit luma, 4 for 16U. half is the height of the region in this plane, 4 of 8 rows for
      // luma.
      const int half = plane.rows / 2, pair = plane.cols * plane.channels * c.sampleSize / 4;  // bytes of two pixels
      for (int y = 0; y < plane.rows; ++y) {
        Values expected(4 * pair);
        // An expected row is one pair of zeros, two copied pairs and one more pair of zeros; rows
        // from half down stay zero. The source offset is left / 2 pairs, for 16U 4 * 4 = 16 bytes.
        if (y < half) std::copy_n(from.planes[k].row(y + half) + c.left / 2 * pair, 2 * pair, &expected[pair]);
        EXPECT_EQ(Values(plane.row(y), plane.row(y) + 4 * pair), expected) << c.space << " plane " << k << " row " << y;
      }
    }
  }
}

TEST_F(CopyTest, ImageCopyRefusals) {
  const auto refusalOf = [&](int srcType, int space, int type, KEPO_Point_t corner) {
    Image src(16, 16, KEPO_YRA_COLORSPACE_Y, srcType, {{0, 0}, {9, 9}}), dst(16, 16, space, type, {{0, 0}, corner});
    return refusal(ZQYRA_ALG_Utils_ImageCopy(handle, &src.handle, 1, &dst.handle));
  };
  const int gray = KEPO_YRA_COLORSPACE_Y, bytes = KEPO_MATRIX_8U;
  EXPECT_EQ(refusalOf(bytes, gray, KEPO_MATRIX_16U, {9, 9}), "src_type == dst_type");
  // The two types agree here, so the call gets past the equality check and fails on the type
  // itself.
  EXPECT_EQ(refusalOf(KEPO_MATRIX_8S, gray, KEPO_MATRIX_8S, {9, 9}),
            "src_type == KEPO_MATRIX_8U || src_type == KEPO_MATRIX_16U");
  EXPECT_EQ(refusalOf(bytes, KEPO_YRA_COLORSPACE_RGB, bytes, {9, 9}),
            "KEPO_Image_ColorSpace(src[i]) == KEPO_Image_ColorSpace(dst[i])");
  EXPECT_EQ(refusalOf(bytes, gray, bytes, {10, 9}), "src_rect_w == dst_rect_w");
  EXPECT_EQ(refusalOf(bytes, gray, bytes, {9, 10}), "src_rect_h == dst_rect_h");
}

}  // namespace
