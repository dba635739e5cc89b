// The kernels of the chip's image engines, on the stand-in. They announce their accesses, so the CPU sees the results.
#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"

namespace {

using Sizes = std::vector<int>;

// A value tells where in the picture it stood, which is how the tests see whether a region or an
// offset was right.
class Image {
 public:
  // Luma x + 2 y, chroma 100 + x and 200 + x of each pair.
  Image(int width, int height, int colorSpace = KEPO_YRA_COLORSPACE_YUV420SP) {
    EXPECT_EQ(KEPO_Image_Create(&image_, width, height, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 1), 0);
    const auto view = yra::openImage(image_, yra::Access::write);
    for (int i = 0; i < view.count; ++i) {
      const yra::ImagePlane &plane = view.planes[i];
      for (int y = 0; y < plane.rows; ++y) {
        for (int x = 0; x < plane.cols * plane.channels; ++x) {
          // In a plane of two channels, x = 10 gives 100 + 5 and x = 11 gives 200 + 5. The sum is
          // cut to a byte: x = 127 would give 263 and is stored as 7.
          plane.row(y)[x] = i == 0 ? x + 2 * y : 100 * (1 + x % plane.channels) + x / plane.channels;
        }
      }
    }
  }
  ~Image() { EXPECT_EQ(KEPO_Image_Destroy(image_), 0); }
  Image(const Image &) = delete;
  Image &operator=(const Image &) = delete;
  operator kepo_image_t() const { return image_; }

  void setRegion(int left, int top, int right, int bottom) const {
    // Both corners belong to the region: (32, 16) to (95, 47) is 64 by 32 pixels.
    const KEPO_Rect_t region{{left, top}, {right, bottom}};
    ASSERT_EQ(KEPO_Image_SetROI(image_, &region), 0);
  }
  // Here x counts bytes, not pixels, so in the chroma of NV12 the even places hold the first
  // channel and the odd ones the second.
  int at(int plane, int x, int y) const { return yra::openImage(image_, yra::Access::read).planes[plane].row(y)[x]; }

 private:
  kepo_image_t image_ = nullptr;
};

class Matrix {
 public:
  // Fills a new matrix, gaps between rows included. A byte that still has this value afterwards
  // was not written.
  static constexpr int kOld = 0xEE;

  explicit Matrix(const Sizes &sizes, uint32_t type = KEPO_MATRIX_8U, const int *steps = nullptr) {
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, sizes.size(), sizes.data(), steps, type, nullptr, nullptr, 0), 0);
    const auto view = yra::writeView<uint8_t>(matrix_);
    memset(view.data(), kOld, size_t(view.step(0)) * view.size(0));
  }
  ~Matrix() { EXPECT_EQ(KEPO_Matrix_Destroy(matrix_), 0); }
  Matrix(const Matrix &) = delete;
  Matrix &operator=(const Matrix &) = delete;
  operator kepo_matrix_t() const { return matrix_; }

  template <class... Index>
  int at(Index... index) const {
    return *yra::readView<uint8_t>(matrix_).at(index...);
  }

 private:
  kepo_matrix_t matrix_ = nullptr;
};

// The units are called directly, so a refusal comes back as -1 and no other unit steps in. The
// context is declared before the units because they are given its address.
class NvtUnits : public testing::Test {
 protected:
  const DataTypes services_;
  AlgLogCapture log_;
  AlgUtilsUnitContext context_;
  AlgUtilsACCUnit_NVT_NUE2 nue2_{&context_};
  AlgUtilsACCUnit_NVT_IVE ive_{&context_};
};

class NetworkInput : public NvtUnits {
 protected:
  NetworkInput() {
    param_.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
    ctrl_.dst_cs = KEPO_YRA_COLORSPACE_YUV420SP;
    ctrl_.disable_roi = 1;
  }
  int run(const std::vector<kepo_image_t> &images, kepo_matrix_t dst, KEPO_Rect_t *rects = nullptr) {
    // The parameters go in by address, so a test changes their fields between runs. ctrl_ also
    // brings back dst_fill_result.
    return nue2_.CnnPreProcess(images.data(), rects, images.size(), dst, &param_, &ctrl_);
  }

  CNNPreProcessCscParam csc_{};
  CNNPreProcessParam param_{};
  zqyra_alg_utils_cnnpre_param_tag ctrl_{};
};

TEST_F(NetworkInput, KeepsThePicturesShapeOnAColouredGround) {
  const Image wide(128, 64), high(32, 64);
  // The 96 rows are 64 of luma and 32 of chroma. There is room for three pictures, of which two
  // are given.
  const Matrix input({3, 1, 96, 64});  // 64 x 64 pixels in NV12
  csc_.is_fixed_scale = 1;
  csc_.csc_mode = 1;
  param_.csc_param = &csc_;
  // The second run finds what the engine has left of the first one.
  for (const uint32_t colour : {0xFFFFFF, 0}) {
    // param_ points to csc_, so the new colour reaches the next run by itself. The last round
    // leaves a black ground, with luma 16 and chroma 128.
    csc_.fill_color = colour;
    ASSERT_EQ(run({wide, high}, input), 0);
  }
  EXPECT_EQ(ctrl_.dst_fill_result, 2u);
  // The first picture fills rows 16 to 47, the second one columns 16 to 47.
  for (const auto &[row, column, isPicture] :
       {std::tuple(15, 32, false), {16, 0, true}, {47, 63, true}, {48, 32, false}}) {
    EXPECT_EQ(input.at(0, 0, row, column) != 16, isPicture) << row;
    // The second picture has its ground at the sides, where the first has it above and below, so
    // row and column change places.
    EXPECT_EQ(input.at(1, 0, column, row) != 16, isPicture) << row;
  }
  // The picture begins at column 16, so column 20 is its column 4. Chroma keeps that offset in
  // bytes but has half the rows: the first picture's chroma fills rows 8 to 23, and row 7 is still
  // ground.
  EXPECT_EQ(input.at(1, 0, 20, 20), high.at(0, 4, 20));
  EXPECT_EQ(input.at(1, 0, 64 + 10, 20), high.at(1, 4, 10));
  EXPECT_EQ(input.at(1, 0, 64 + 10, 14), 128);
  EXPECT_EQ(input.at(0, 0, 64 + 7, 33), 128);

  int start = 0, length = 0;
  EXPECT_EQ(KEPO_Matrix_GetActiveRange(input, 0, &start, &length), 0);
  EXPECT_EQ(length, 2);
  EXPECT_EQ(input.at(2, 0, 0, 0), int(Matrix::kOld));
}

TEST_F(NetworkInput, TakesAndGivesRectangles) {
  const Image image(128, 64);
  ctrl_.dst_cs = KEPO_YRA_COLORSPACE_Y;
  ctrl_.dst_rect_flag = 2;
  // The first rectangle is cut from the image and the second is where it goes, both 32 by 16.
  // Corner (63, 31) lands on (39, 19), so row 20 is the first one outside.
  KEPO_Rect_t rects[] = {{{32, 16}, {63, 31}}, {{8, 4}, {39, 19}}};
  for (const uint32_t paints : {0u, 1u}) {
    SCOPED_TRACE(paints);
    const Matrix input({1, 1, 32, 64});
    ctrl_.dst_fill_flag = paints;
    ASSERT_EQ(run({image}, input, rects), 0);
    EXPECT_EQ(input.at(0, 0, 4, 8), image.at(0, 32, 16));
    EXPECT_EQ(input.at(0, 0, 19, 39), image.at(0, 63, 31));
    EXPECT_EQ(input.at(0, 0, 20, 39), paints ? 0x80 : int(Matrix::kOld));
    EXPECT_EQ(ctrl_.dst_fill_result, 0u);
  }
  // Without rectangles the image's region counts.
  const Matrix input({1, 1, 16, 32});
  image.setRegion(32, 16, 63, 31);
  ctrl_ = {};
  ctrl_.dst_cs = KEPO_YRA_COLORSPACE_Y;
  ASSERT_EQ(run({image}, input), 0);
  EXPECT_EQ(input.at(0, 0, 15, 31), image.at(0, 63, 31));
}

TEST_F(NetworkInput, LeavesToOthersWhatTheEngineCannotDo) {
  const Image nv12(64, 32), i420(64, 32, KEPO_YRA_COLORSPACE_YUV420), rgb(64, 32, KEPO_YRA_COLORSPACE_RGB);
  const Image narrow(40, 32), tooWide(4112, 160);
  // 48 rows of 64 bytes are just what nv12 needs, 32 of luma and 16 of chroma.
  const Matrix input({2, 1, 48, 64}), odd({2, 1, 48, 40}), five({1, 1, 2, 48, 64}), scaled({2, 1, 48, 64});
  KEPO_Matrix_SetScaleAndBias(scaled, 0.5f, 0);
  KEPO_Rect_t outside{{32, 16}, {95, 31}};
  const std::vector<kepo_image_t> tooMany(129, nv12);
  nvt_host::reset();
  EXPECT_EQ(run({i420}, input), -1);
  EXPECT_EQ(run({nv12, rgb}, input), -1);
  EXPECT_EQ(run({narrow}, input), -1);
  EXPECT_EQ(run({nv12}, odd), -1);
  EXPECT_EQ(run({nv12}, five), -1);
  EXPECT_EQ(run({nv12}, scaled), -1);
  EXPECT_EQ(run({nv12}, input, &outside), -1);
  EXPECT_EQ(run(tooMany, input), -1);
  param_.default_fixed_scale = 1;
  EXPECT_EQ(run({Image(32, 32), tooWide}, input), -1);
  param_.dest_data_type = CNN_PREPROCESS_DEST_32F;
  EXPECT_EQ(run({nv12}, input), -1);
  param_.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
  ctrl_.dst_fill_flag = 2;
  EXPECT_EQ(run({nv12}, input), -1);
  // No call has reached the engine, so the checks come before the work. For nv12 followed by rgb
  // this means that the second picture is looked at before the first is processed.
  EXPECT_EQ(nvt_host::calls("vendor_ai3_op_do_preprocess"), 0u);
  EXPECT_EQ(input.at(0, 0, 0, 0), int(Matrix::kOld));
}

TEST_F(NetworkInput, AWarmCallAllocatesNothing) {
  const Image image(128, 64);
  const Matrix input({1, 1, 96, 64});
  param_.default_fixed_scale = 1;
  // Built before the count starts, as a braced list in the call would allocate a vector each time.
  const std::vector<kepo_image_t> images{image};
  ASSERT_EQ(run(images, input), 0);
  const int before = allocationCount();
  ASSERT_EQ(run(images, input), 0);
  EXPECT_EQ(allocationCount(), before);
}

TEST_F(NetworkInput, AFailureOfTheChipIsTold) {
  const Image image(128, 64);
  param_.default_fixed_scale = 1;
  bool isOver = false;
  for (uint32_t step = 0; !isOver; ++step) {
    SCOPED_TRACE(step);
    ASSERT_LT(step, 50u);
    const Matrix input({1, 1, 96, 64});
    // Announces a write by the CPU, so that the round does not start from the state in which the
    // last one left the picture.
    ASSERT_EQ(KEPO_Matrix_Write(KEPO_Image_Matrix(image, 0)), 0);
    nvt_host::failCalls(nullptr, step, 1);
    const int status = run({image}, input);
    isOver = nvt_host::failedCalls() == 0;
    // The failures are counted before this reset, which would clear them, and the result is read
    // after it, so that a pending failure cannot disturb the reading.
    nvt_host::reset();
    // Some failures have a remedy, such as another memory.
    EXPECT_EQ(status, !isOver && input.at(0, 0, 16, 63) == Matrix::kOld ? -1 : 0);
  }
}

TEST_F(NvtUnits, CopyImagesRegionToRegion) {
  const Image src(128, 64), dst(96, 48), gray(128, 64, KEPO_YRA_COLORSPACE_Y);
  src.setRegion(32, 16, 95, 47);
  dst.setRegion(0, 0, 63, 31);
  kepo_image_t from[] = {src}, to[] = {dst};
  const int below = dst.at(0, 0, 32), beside = dst.at(1, 64, 0);
  ASSERT_EQ(ive_.ImageCopy(from, 1, to), 0);
  EXPECT_EQ(dst.at(0, 0, 0), src.at(0, 32, 16));
  EXPECT_EQ(dst.at(0, 63, 31), src.at(0, 95, 47));
  // The regions are 32 columns and 16 rows apart. In chroma that is 32 bytes and 8 rows, so (63,
  // 15) comes from (95, 23).
  EXPECT_EQ(dst.at(1, 63, 15), src.at(1, 95, 23));
  EXPECT_EQ(dst.at(0, 0, 32), below);
  EXPECT_EQ(dst.at(1, 64, 0), beside);

  nvt_host::reset();
  from[0] = gray;
  EXPECT_EQ(ive_.ImageCopy(from, 1, to), -1);
  from[0] = src;
  dst.setRegion(0, 0, 61, 31);
  EXPECT_EQ(ive_.ImageCopy(from, 1, to), -1) << "regions of different sizes";
  EXPECT_EQ(nvt_host::calls("NVT_IVE_DMA"), 0u);
}

TEST_F(NvtUnits, CopyTheActivePartsOfMatrices) {
  const Matrix src({20, 64}), dst({10, 96}), cube({2, 10, 64});
  *yra::updateView<uint8_t>(src).at(8, 0) = 7;
  *yra::updateView<uint8_t>(src).at(15, 63) = 9;
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(src, 0, 8, 8), 0);
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(dst, 0, 1, 8), 0);
  // Rows 8 to 15 of the source go to rows 1 to 8 and columns 16 to 79 of the target. The mark at
  // (15, 63) therefore lands in row 15 - 8 + 1 = 8 and column 63 + 16 = 79.
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(dst, 1, 16, 64), 0);
  kepo_matrix_t from[] = {src}, to[] = {dst};
  ASSERT_EQ(ive_.MatrixCopy(from, 1, to), 0);
  EXPECT_EQ(dst.at(1, 16), 7);
  EXPECT_EQ(dst.at(8, 79), 9);
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(dst, 0, 1, 9), 0);
  EXPECT_EQ(ive_.MatrixCopy(from, 1, to), -1) << "parts of different sizes";
  const int everyOther[] = {128, 2};
  // Its size equals the target's active part, 9 by 64, so what is refused here is the gap after
  // each element.
  const Matrix gaps({9, 64}, KEPO_MATRIX_8U, everyOther);
  from[0] = gaps;
  EXPECT_EQ(ive_.MatrixCopy(from, 1, to), -1);
  from[0] = cube;
  EXPECT_EQ(ive_.MatrixCopy(from, 1, to), -1);
  // Without pairs there is nothing to refuse, although from still holds the cube.
  EXPECT_EQ(ive_.MatrixCopy(from, 0, to), 0);
}

TEST_F(NvtUnits, DilateAndErodeWithMasksOfFiveByFive) {
  const int steps[] = {80, 1};
  const Matrix src({32, 64}, KEPO_MATRIX_8U, steps), dst({32, 64}), wide({32, 64}, KEPO_MATRIX_16S);
  *yra::updateView<uint8_t>(src).at(10, 20) = 0xFF;
  uint8_t mask[25] = {};
  // A mask of the middle row alone spreads the one 0xFF over columns 18 to 22 of row 10 and leaves
  // row 11 as it was. Eroding takes the lowest value in reach, so the 0xFF goes.
  std::fill_n(mask + 10, 5, uint8_t(1));
  zqyra_alg_utils_dilate_erode_param_tag param{};
  param.templates = mask;
  param.kernel_x = param.kernel_y = 5;
  // In a mask of five, 2 and -1 both name the centre. Column 0 is refused further down.
  param.point_x = 2;
  param.point_y = -1;
  kepo_matrix_t from[] = {src}, to[] = {dst};
  ASSERT_EQ(ive_.DilateErode(from, 1, to, &param, 1), 0);
  EXPECT_EQ(dst.at(10, 22), 0xFF);
  EXPECT_EQ(dst.at(11, 20), int(Matrix::kOld));
  ASSERT_EQ(ive_.DilateErode(from, 1, to, &param, 0), 0);
  EXPECT_EQ(dst.at(10, 20), int(Matrix::kOld));

  nvt_host::reset();
  zqyra_alg_utils_dilate_erode_param_tag small = param, noMask = param, offCentre = param, corner = param;
  small.kernel_x = 3;
  noMask.templates = nullptr;
  offCentre.point_x = 0;
  uint8_t unlikeTheFirst[25] = {};  // the engine has no last element
  unlikeTheFirst[24] = 1;
  corner.templates = unlikeTheFirst;
  for (zqyra_alg_utils_dilate_erode_param_tag *bad : {&small, &noMask, &offCentre, &corner}) {
    EXPECT_EQ(ive_.DilateErode(from, 1, to, bad, 1), -1);
  }
  // The second pair would work in place. The whole call is refused before the first pair is
  // started, as the count at the end shows.
  kepo_matrix_t twice[] = {src, src}, thenInPlace[] = {dst, src};
  EXPECT_EQ(ive_.DilateErode(twice, 2, thenInPlace, &param, 1), -1);
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(src, 0, 0, 8), 0);
  EXPECT_EQ(ive_.DilateErode(from, 1, to, &param, 1), -1);
  from[0] = wide;
  EXPECT_EQ(ive_.DilateErode(from, 1, to, &param, 1), -1);
  EXPECT_EQ(nvt_host::calls("NVT_IVE_Dilate"), 0u);
}

}  // namespace
