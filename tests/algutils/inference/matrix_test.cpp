// How blobs are presented as matrices.
#include <gtest/gtest.h>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/inference/novanpu_v2/inference_novanpu_v2.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

using Ints = std::vector<int>;

// Holds one matrix at a time. Tests hand each new one to take(), check it with expect(), and leave
// the last one to the destructor.
class BlobMatrix : public testing::Test {
 protected:
  ~BlobMatrix() override { take(nullptr); }

  // The matrix before is destroyed first, so a test can take one after another without cleaning
  // up. A null matrix is accepted and only empties the fixture.
  void take(kepo_matrix_t matrix) {
    EXPECT_EQ(matrix_ ? KEPO_Matrix_Destroy(matrix_) : 0, 0);
    matrix_ = matrix;
  }
  void expect(const Ints &sizes, const Ints &steps, uint32_t type) const {
    ASSERT_TRUE(matrix_);
    const int ndims = KEPO_Matrix_Ndims(matrix_);
    EXPECT_EQ(Ints(KEPO_Matrix_Sizes(matrix_), KEPO_Matrix_Sizes(matrix_) + ndims), sizes);
    EXPECT_EQ(Ints(KEPO_Matrix_Steps(matrix_), KEPO_Matrix_Steps(matrix_) + ndims), steps);
    EXPECT_EQ(KEPO_Matrix_Type(matrix_), type);
  }

  const DataTypes services_;
  AlgLogCapture log_;
  alignas(64) uint8_t memory_[64];  // matrices here are never accessed
  kepo_matrix_t matrix_ = nullptr;
};

TEST_F(BlobMatrix, InputsAreLaidOutByColourSpace) {
  const uint32_t none = ZQYRA_COLORSPACE_NR;
  const struct {
    uint32_t cs, layout, dtype;
    Ints sizes, steps;
    uint32_t type;
  } rows[] = {
      {12, 0, FYN_DT_UINT8, {2, 1, 9, 8}, {120, 120, 10, 1}, KEPO_MATRIX_8U},
      {8, 0, FYN_DT_UINT8, {2, 1, 6, 8}, {240, 240, 30, 3}, KEPO_MATRIX_8UC3},
      {23, 0, FYN_DT_UINT8, {2, 1, 6, 8}, {320, 320, 40, 4}, KEPO_MATRIX_8UC4},
      {none, 0, FYN_DT_FLOAT32, {2, 5, 6, 8}, {1600, 320, 40, 4}, KEPO_MATRIX_32F},
      {none, 1, FYN_DT_INT16, {2, 5, 6, 8}, {800, 2, 100, 10}, KEPO_MATRIX_16S},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.cs << ", layout " << row.layout);
    const fyn::InferDims dims{2, 5, 6, 8, 10, 8, row.dtype, 5, 0};
    take(fyn::create_matrix_from_dims_cs(dims, memory_, 64, row.cs, row.layout));
    expect(row.sizes, row.steps, row.type);
    // The same shape with its strides listed dimension by dimension must give the same matrix.
    const fyn::InferDimsExt ext{4, {2, 5, 6, 8}, {2, 5, 8, 10}, row.dtype, 0};
    // The second function takes no layout, so it is compared for layout 0 only.
    if (row.layout != 0) continue;
    take(fyn::create_matrix_from_dims_cs_ext(ext, memory_, 64, row.cs));
    expect(row.sizes, row.steps, row.type);
  }
}

TEST_F(BlobMatrix, OutputsMayHaveGaps) {
  fyn::InferDims dims{2, 3, 4, 5, 8, 4, FYN_DT_INT16, 4, 8};
  take(fyn::create_matrix_from_dims(dims, memory_, 64, FYN_LAYOUT_NCHW));
  expect({2, 3, 4, 5}, {256, 64, 16, 2}, 0x8003);
  take(fyn::create_matrix_from_dims(dims, memory_, 64, FYN_LAYOUT_NHWC));
  expect({2, 3, 4, 5}, {256, 2, 64, 8}, 0x8003);
  take(fyn::create_matrix_from_dims(fyn::InferDimsExt{2, {3, 5}, {3, 8}, FYN_DT_FLOAT32, 0}, memory_, 64, 0));
  expect({3, 5}, {32, 4}, KEPO_MATRIX_32F);
  // Strides of zero mean no gaps, so a row step is 5 * 4 = 20 bytes. This form takes no device
  // address, hence no device pointer below.
  take(fyn::create_matrix_from_dims({3, 5}, {0, 0}, FYN_DT_FLOAT32, memory_));
  expect({3, 5}, {20, 4}, KEPO_MATRIX_32F);
  EXPECT_FALSE(KEPO_Matrix_Has_Ptr_HW(matrix_));
}

TEST_F(BlobMatrix, RefusesShapesThatNoMatrixHas) {
  // One plane takes 65536 * 65536 * 4 bytes, 2 to the power of 34, which does not fit the int
  // steps of a matrix.
  const fyn::InferDims huge{1, 4, 65536, 65536, 65536, 65536, FYN_DT_FLOAT32, 4, 0};
  EXPECT_EQ(fyn::create_matrix_from_dims_cs(huge, memory_, 64, ZQYRA_COLORSPACE_NR, 0), nullptr);
  EXPECT_EQ(fyn::create_matrix_from_dims(huge, memory_, 64, 0), nullptr);
  // Cut down to 32 bits this size would become 0, so it has to be checked before it is narrowed.
  EXPECT_EQ(fyn::create_matrix_from_dims({int64_t{1} << 32, 5}, {0, 0}, FYN_DT_FLOAT32, memory_), nullptr);
  // There must be a stride for every size.
  EXPECT_EQ(fyn::create_matrix_from_dims({5}, {}, FYN_DT_FLOAT32, memory_), nullptr);
  // Drops the messages of the refusals above, so that the next search sees only its own.
  log_.take();
  EXPECT_EQ(fyn::create_matrix_from_dims({5}, {5}, FYN_DT_UNSUPPORTED, memory_), nullptr);
  EXPECT_NE(log_.take().find("dt_infer2matrix mat_dt:-1 is < 0\n"), std::string::npos);
  EXPECT_EQ(fyn::create_matrix_from_dims(fyn::InferDimsExt{6, {}, {}, 0, 0}, memory_, 64, 0), nullptr);
  EXPECT_NE(log_.take().find("create_matrix_from_dims only support dims less than 5!\n"), std::string::npos);
}

TEST_F(BlobMatrix, PicturesOfTheNetworkBecomeOnePlane) {
  fyn::InferDims dims;
  const fyn::NpuTensorDesc nv12{0, FYN_DT_UINT8, 12, {1, 1, 480, 640}, {1, 1, 480, 640}, 64, memory_};
  ASSERT_EQ(fyn::fill_dim(nv12, dims), 0);
  take(fyn::create_matrix_from_dims_cs(dims, nv12.va, nv12.pa, nv12.cs, nv12.layout));
  // The 480 lines of brightness and the 240 of colour form one plane of 720 lines, and 720 * 640 =
  // 460800 bytes.
  expect({1, 1, 720, 640}, {460800, 460800, 640, 1}, KEPO_MATRIX_8U);

  fyn::NpuTensorDesc tensor{1, FYN_DT_FLOAT32, ZQYRA_COLORSPACE_NR, {2, 3, 4, 5}, {2, 3, 6, 7}, 64, memory_};
  ASSERT_EQ(fyn::fill_dim(tensor, dims), 0);
  // In layout 1 the channels come last: {2, 3, 4, 5} is read as two images of 3 rows, 4 columns
  // and 5 channels, and the strides likewise.
  EXPECT_EQ((Ints{int(dims.c), int(dims.h), int(dims.w), int(dims.c_stride), int(dims.h_stride), int(dims.w_stride)}),
            (Ints{5, 3, 4, 7, 3, 6}));
  tensor.layout = 2;
  EXPECT_EQ(fyn::fill_dim(tensor, dims), -1);
}

TEST_F(BlobMatrix, ComparisonsTellWhatDiffers) {
  // The sizes are passed as strides too, which leaves no gaps.
  const auto dense = [&](std::vector<int64_t> sizes, uint32_t dtype) {
    return fyn::create_matrix_from_dims(sizes, sizes, dtype, memory_);
  };
  // Without gaps the steps would be 24, 12 and 4, so wide differs from a in its steps alone.
  const int sizes[] = {4, 2, 3}, wideSteps[] = {64, 32, 4};
  kepo_matrix_t const a = dense({4, 2, 3}, FYN_DT_FLOAT32), alike = dense({4, 2, 3}, FYN_DT_FLOAT32);
  kepo_matrix_t const more = dense({8, 2, 3}, FYN_DT_FLOAT32), other = dense({4, 3, 3}, FYN_DT_FLOAT32);
  kepo_matrix_t const flat = dense({4, 6}, FYN_DT_FLOAT32), ints = dense({4, 2, 3}, FYN_DT_INT32);
  kepo_matrix_t wide = nullptr;
  ASSERT_EQ(KEPO_Matrix_Create2(&wide, 3, sizes, wideSteps, KEPO_MATRIX_32F, nullptr, nullptr, 0), 0);
  const struct {
    kepo_matrix_t b;
    // In the last column 1 means usable as it is, 0 the same shape but another type or other
    // steps, and -1 no match. More images in the first dimension count only for
    // check_matrix_dimensions, which is why more still gets 1.
    int sizes, steps, type, dimensions, diff;
  } rows[] = {{alike, 0, 0, 0, 0, 1}, {more, 0, 0, 0, -1, 1}, {other, -1, -1, 0, -1, -1}, {flat, -1, -1, 0, -1, -1},
              {ints, 0, 0, -1, 0, 0}, {wide, 0, -1, 0, 0, 0}, {nullptr, -1, -1, 0, 0, -1}};
  for (const auto &row : rows) {
    SCOPED_TRACE(&row - rows);
    EXPECT_EQ(fyn::check_matrix_sizes(a, row.b), row.sizes);
    EXPECT_EQ(fyn::check_matrix_steps(a, row.b), row.steps);
    EXPECT_EQ(fyn::check_matrix_type(a, row.b), row.type);
    EXPECT_EQ(fyn::check_matrix_dimensions(a, row.b), row.dimensions);
    EXPECT_EQ(fyn::check_matrix_diff(a, row.b), row.diff);
  }
  for (kepo_matrix_t const matrix : {a, alike, more, other, flat, ints, wide}) KEPO_Matrix_Destroy(matrix);
}

}  // namespace
