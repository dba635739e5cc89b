// What the application and other layers may hand over wrongly: each is refused with its condition in the log, and
// nothing is made or changed.
#include <gtest/gtest.h>

#include <functional>

#include "algutils/include/alg_sync.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Calls the buffer, matrix and image functions with handles, sizes, flags and ranges they must
// refuse, and compares the status and the logged condition. A test lists calls, each with the text
// of the condition it breaks; refuses() runs them in order on the handles that SetUp made and
// expects -2 with exactly that text. The lambdas capture locals and fixture members by reference,
// so they must run while these live. TearDown has to destroy all three handles with success, which
// shows that the refused calls left them valid. Silent answers and refusals with -1 are checked
// outside refuses().
struct Refusal {
  std::function<int64_t()> call;
  const char *condition;
};

class Refusals : public testing::Test {
 protected:
  void SetUp() override {
    // 100 bytes, 4 rows of 6 columns, and an image 6 wide and 4 high: the limits in the tests
    // below are counted from these. Matrices take rows first, images take the width first.
    ASSERT_EQ(KEPO_Buffer_Create(&buffer, 100, nullptr, nullptr, 0), 0);
    ASSERT_EQ(KEPO_Matrix_Create(&matrix, 4, 6, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
    ASSERT_EQ(KEPO_Image_Create(&image, 6, 4, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  }
  void TearDown() override {
    EXPECT_EQ(KEPO_Image_Destroy(image), 0);
    EXPECT_EQ(KEPO_Matrix_Destroy(matrix), 0);
    EXPECT_EQ(KEPO_Buffer_Destroy(buffer), 0);
  }

  // The condition is read right after its call, before another one can log. EXPECT lets the
  // remaining entries run after a wrong one. The result is an int64_t, in which an unsigned 32-bit
  // -2 would be 4294967294, so calls that return unsigned numbers need a cast to int first.
  void refuses(std::initializer_list<Refusal> refusals) {
    for (const Refusal &refusal : refusals) {
      EXPECT_EQ(refusal.call(), -2) << refusal.condition;
      EXPECT_EQ(log.failedCheck(), refusal.condition);
    }
  }

  // What stands where a handle was damaged or freed.
  template <class Handle>
  Handle damaged() {
    return reinterpret_cast<Handle>(zeros_);
  }

  const DataTypes services;
  AlgLogCapture log;
  kepo_buffer_t buffer = nullptr;
  kepo_matrix_t matrix = nullptr;
  kepo_image_t image = nullptr;

 private:
  alignas(16) uint8_t zeros_[256] = {};
};

// A function of one handle, called with none and with a damaged one.
#define REFUSES_HANDLE(function, prefix, name, type)                                   \
  {[&] { return int(function(nullptr)); }, #name " != NULL"}, {                        \
    [&] { return int(function(damaged<type>())); }, #prefix "Is_Valid(" #name ") != 0" \
  }

// Each line becomes two entries. Prefix and parameter name are turned into text, so they must
// match the function's own check: KEPO_Buffer_ and buffer give "buffer != NULL" and
// "KEPO_Buffer_Is_Valid(buffer) != 0", while the ZQYRA_ALG functions name theirs sync_buffer. Null
// has to be checked before validity, or the first text would not be the one logged.
TEST_F(Refusals, Handles) {
  refuses({
      REFUSES_HANDLE(KEPO_Buffer_Destroy, KEPO_Buffer_, buffer, kepo_buffer_t),
      REFUSES_HANDLE(KEPO_Buffer_Read, KEPO_Buffer_, buffer, kepo_buffer_t),
      REFUSES_HANDLE(KEPO_Buffer_ReadWrite_HW, KEPO_Buffer_, buffer, kepo_buffer_t),
      REFUSES_HANDLE(ZQYRA_ALG_SyncBuffer_Read, ZQYRA_ALG_SyncBuffer_, sync_buffer, kepo_buffer_t),
      REFUSES_HANDLE(KEPO_Matrix_Destroy, KEPO_Matrix_, matrix, kepo_matrix_t),
      REFUSES_HANDLE(KEPO_Matrix_Type, KEPO_Matrix_, matrix, kepo_matrix_t),
      REFUSES_HANDLE(KEPO_Matrix_Ndims, KEPO_Matrix_, matrix, kepo_matrix_t),
      REFUSES_HANDLE(KEPO_Matrix_Write, KEPO_Matrix_, matrix, kepo_matrix_t),
      REFUSES_HANDLE(ZQYRA_ALG_SyncMatrix_Rows, ZQYRA_ALG_SyncMatrix_, sync_matrix, kepo_matrix_t),
      REFUSES_HANDLE(KEPO_Image_Destroy, KEPO_Image_, image, kepo_image_t),
      REFUSES_HANDLE(KEPO_Image_Width, KEPO_Image_, image, kepo_image_t),
      REFUSES_HANDLE(KEPO_Image_Stride, KEPO_Image_, image, kepo_image_t),
      REFUSES_HANDLE(ZQYRA_ALG_SyncImage_ColorSpace, ZQYRA_ALG_SyncImage_, sync_image, kepo_image_t),
  });
  // The same refusal without the macro's cast: -2 as an unsigned 32-bit number. A test for a value
  // below 0 would miss it. The log is emptied next, because this call wrote to it and the check at
  // the end expects silence.
  EXPECT_EQ(KEPO_Matrix_Type(nullptr), 0xFFFFFFFEu);
  log.take();

  // Results that are pointers or yes and no leave no room for -2, so both kinds of bad handle give
  // null or 0.
  for (const kepo_matrix_t bad : {kepo_matrix_t(), damaged<kepo_matrix_t>()}) {
    EXPECT_EQ(KEPO_Matrix_Ptr(bad, 0, 0), nullptr);
    EXPECT_EQ(KEPO_Matrix_Ptr2(bad, nullptr), nullptr);
    EXPECT_EQ(KEPO_Matrix_GetBuffer(bad), nullptr);
    EXPECT_EQ(KEPO_Matrix_Sizes(bad), nullptr);
    EXPECT_EQ(KEPO_Matrix_Has_Ptr(bad), 0);
  }
  EXPECT_EQ(KEPO_Buffer_Size(damaged<kepo_buffer_t>()), 0u);
  EXPECT_EQ(KEPO_Image_Matrix(damaged<kepo_image_t>(), 0), nullptr);
  // An image of colour space Y has one matrix, so index 1 is the first behind the end. Dimension 5
  // of a matrix with two is out of range as well and gives -1, which is no size.
  EXPECT_EQ(KEPO_Image_Matrix(image, 1), nullptr);
  EXPECT_EQ(KEPO_Image_HasValidROI(nullptr), 0);
  EXPECT_EQ(KEPO_Matrix_Size(matrix, 5), -1);
  EXPECT_EQ(log.take(), "") << "these answer without a word";
}

TEST_F(Refusals, Creation) {
  kepo_buffer_t newBuffer;
  kepo_matrix_t newMatrix;
  kepo_image_t newImage;
  // The output starts as a live handle and must be null after the refusal, so an old handle cannot
  // pass for a new one. For the same reason a caller must not pass in its last copy of a handle it
  // still owns.
  const auto makeBuffer = [&](uint64_t size, uint32_t flag) {
    newBuffer = buffer;
    const int status = KEPO_Buffer_Create(&newBuffer, size, nullptr, nullptr, flag);
    EXPECT_EQ(newBuffer, nullptr);
    return status;
  };
  // 2^30 columns of 4 bytes make 2^32 bytes a row. In 32 bits that would be 0, and a step of 4
  // would pass as long enough, so the product has to be formed in a wider type. With step 0 the
  // same row fails later, as a step above INT32_MAX.
  const auto makeMatrix = [&](int rows, int cols, int step, uint32_t type, uint32_t flag) {
    newMatrix = matrix;
    const int status = KEPO_Matrix_Create(&newMatrix, rows, cols, step, type, nullptr, nullptr, flag);
    EXPECT_EQ(newMatrix, nullptr);
    return status;
  };
  const auto makeMatrix2 = [&](int ndims, const int *sizes, uint32_t type) {
    newMatrix = matrix;
    const int status = KEPO_Matrix_Create2(&newMatrix, ndims, sizes, nullptr, type, nullptr, nullptr, 0);
    EXPECT_EQ(newMatrix, nullptr);
    return status;
  };
  const auto makeImage = [&](int width, int height, int color_space, int type, int num_matrix = 0) {
    newImage = image;
    const int status = KEPO_Image_Create(&newImage, width, height, color_space, type, nullptr, num_matrix, 0);
    EXPECT_EQ(newImage, nullptr);
    return status;
  };
  // Each size fits an int, but the dense steps are 1, 65536 and 65536 * 65536 = 2^32, which is
  // above INT32_MAX. withZero has its fault in the second place, so checking the first size is not
  // enough.
  const int sizes[] = {1 << 16, 1 << 16, 1 << 16}, withZero[] = {3, 0};
  // Two separate ranges are allowed. 9 is not below KEPO_YRA_COLORSPACE_NR, and 200 misses the
  // open end of the second range by one.
  const char *const colorSpaces =
      "(color_space >= 0 && color_space < KEPO_YRA_COLORSPACE_NR) || (color_space > 100 && color_space < 200)";
  // A call may break several conditions, and the first one checked is logged, so the order of the
  // checks is part of what is tested. A 6 x 3 image in YUV4X2 has a wrong width and a wrong
  // height, and the height is named; with 4 rows the width is. Flag 3 joins the bits that ask for
  // ptr and ptr_HW and is refused before either pointer is looked at.
  refuses({
      {[&] { return KEPO_Buffer_Create(nullptr, 1, nullptr, nullptr, 0); }, "buffer != NULL"},
      {[&] { return makeBuffer(0, 0); }, "size != 0"},
      {[&] { return makeBuffer(1, 3); }, "(flag & mask) != mask"},
      {[&] { return makeBuffer(1, 1); }, "ptr != NULL"},
      {[&] { return makeBuffer(1, 2); }, "ptr_HW != NULL"},

      {[&] { return KEPO_Matrix_SmartCreate(nullptr, 1, 1, 0, 0, nullptr, nullptr, 0); }, "matrix != NULL"},
      {[&] { return makeMatrix(0, 1, 0, KEPO_MATRIX_8U, 0); }, "rows > 0"},
      {[&] { return makeMatrix(1, -1, 0, KEPO_MATRIX_8U, 0); }, "cols > 0"},
      {[&] { return makeMatrix(1, 1, 0, 8, 0); }, "SyncMatrix::element_size(type) > 0"},
      {[&] { return makeMatrix(2, 0x40000000, 4, KEPO_MATRIX_32F, 0); },
       "step == 0 || step >= cols * SyncMatrix::element_size(type)"},
      {[&] { return makeMatrix(2, 0x40000000, 0, KEPO_MATRIX_32F, 0); }, "steps[d] <= INT32_MAX"},
      {[&] { return makeMatrix(1, 1, 0, KEPO_MATRIX_8U, 1); }, "ptr != NULL"},
      {[&] { return makeMatrix2(2, nullptr, KEPO_MATRIX_8U); }, "sizes != NULL"},
      {[&] { return makeMatrix2(0, sizes, KEPO_MATRIX_8U); }, "ndims > 0"},
      {[&] { return makeMatrix2(6, sizes, KEPO_MATRIX_8U); }, "1 <= ndims && ndims <= SyncMatrix::max_dim"},
      {[&] { return makeMatrix2(2, withZero, KEPO_MATRIX_8U); }, "sizes[i] > 0"},
      {[&] { return makeMatrix2(3, sizes, KEPO_MATRIX_8U); }, "steps[d] <= INT32_MAX"},

      {[&] { return makeImage(0, 1, 0, 0); }, "width > 0"},
      {[&] { return makeImage(1, 0, 0, 0); }, "height > 0"},
      {[&] { return makeImage(4, 4, 9, 0); }, colorSpaces},
      {[&] { return makeImage(4, 4, 200, 0); }, colorSpaces},
      {[&] { return makeImage(4, 4, 0, KEPO_MATRIX_8UC3); }, "KEPO_MATRIX_TYPE_CHANNEL(type) == 1"},
      {[&] { return makeImage(4, 4, 0, 8); }, "SyncMatrix::element_size(type) > 0"},
      {[&] { return makeImage(4, 4, 0, 0, 5); }, "num_matrix >= 0 && num_matrix <= SyncImage::max_matrix"},
      {[&] { return makeImage(7, 4, 0, 0); }, "width % 2 == 0 && height % 2 == 0"},
      {[&] { return makeImage(7, 4, KEPO_YRA_COLORSPACE_YUYV, 0); }, "width % 2 == 0"},
      {[&] { return makeImage(6, 3, KEPO_YRA_COLORSPACE_YUV4X2, 0); }, "height % 2 == 0"},
      {[&] { return makeImage(6, 4, KEPO_YRA_COLORSPACE_YUV4X2, 0); }, "width % 4 == 0"},
      {[&] { return makeImage(0x7FFFFFFF, 1, KEPO_YRA_COLORSPACE_RGB, 0); }, "steps[d] <= INT32_MAX"},
      {[&] { return KEPO_Image_CreateWithStride(&newImage, 8, 2, 7, KEPO_YRA_COLORSPACE_RGB, 0, 0); },
       "stride >= width"},
      {[&] { return KEPO_Image_CreateWithStride(&newImage, 8, 2, 9, KEPO_YRA_COLORSPACE_YUV420, 0, 0); },
       "width % 2 == 0 && height % 2 == 0 && stride % 2 == 0"},
      {[&] { return KEPO_Image_CreateWithStrides(&newImage, 8, 2, KEPO_YRA_COLORSPACE_RGB, 0, 0, nullptr, 1); },
       "strides != NULL && num_stride >= 1"},
      {[&] {
         // 8 pixels of 3 bytes need 24 bytes a row, and 23 misses that by one. CreateWithStride
         // above names the plain width as its limit instead, so there 7 is refused against 8.
         return KEPO_Image_CreateWithStrides(&newImage, 8, 2, KEPO_YRA_COLORSPACE_RGB, 0, 0, (const int[]){23}, 1);
       },
       "strides[0] >= width * 3"},
      {[&] { return ZQYRA_ALG_SyncImage_Create(&newImage, 4, 4, 190, 0, nullptr, 0, 0); },
       "color_space >= 0 && color_space < ZQYRA_COLORSPACE_NR"},
      {[&] { return ZQYRA_ALG_SyncImage_Create(&newImage, 4, 4, 188, 0, &matrix, 1, 0); }, "0"},
  });
}

TEST_F(Refusals, Parameters) {
  int value;
  uint64_t start;
  float scale;
  // Starts and sizes for views of the 4 x 6 matrix. outside begins at row 4, just behind the last.
  // some asks for rows 3 to 5 of 4, although columns 3 to 5 would fit. large must be refused by
  // its size alone, before a start is added to it and the sum can overflow.
  const int zero[] = {0, 0}, outside[] = {4, 0}, large[] = {0x7FFFFFFF, 1}, some[] = {3, 3}, one[] = {1, 1};
  kepo_matrix_t view = nullptr;
  const char *const dimension = "0 <= index && index < ((SyncMatrix *)matrix)->ndim()";
  // 100 is no start in a buffer of 100 bytes even with length 0, 101 is too long by itself, and 90
  // and 20 pass both limits but end at 110. The 4 matrix rows follow the same pattern with start
  // 4, length 5, and 1 + 4. Dimensions 2 and -1 lie on either side of the valid 0 and 1. Sizes of
  // zero pass the limits for a view and are refused afterwards, as no dimension is left.
  refuses({
      {[&] { return KEPO_Buffer_ReplacePtrs(buffer, nullptr, nullptr); }, "ptr != NULL || ptr_HW != NULL"},
      {[&] { return KEPO_Buffer_SetActiveRange(buffer, 100, 0); }, "start < buffer_size"},
      {[&] { return KEPO_Buffer_SetActiveRange(buffer, 0, 101); }, "length <= buffer_size"},
      {[&] { return KEPO_Buffer_SetActiveRange(buffer, 90, 20); },
       "start + length >= start && start + length <= buffer_size"},
      {[&] { return KEPO_Buffer_GetActiveRange(buffer, &start, nullptr); }, "length != NULL"},

      {[&] { return KEPO_Matrix_AddMemHandle(matrix, nullptr); }, "mem_handle != NULL"},
      {[&] { return KEPO_Matrix_GetScaleAndBias(matrix, &scale, nullptr); }, "scale != NULL && bias != NULL"},
      {[&] { return KEPO_Matrix_SetActiveRange(matrix, 2, 0, 1); }, dimension},
      {[&] { return KEPO_Matrix_SetActiveRange(matrix, 0, 4, 0); }, "start < dim_size"},
      {[&] { return KEPO_Matrix_SetActiveRange(matrix, 0, -1, 1); }, "start >= 0"},
      {[&] { return KEPO_Matrix_SetActiveRange(matrix, 0, 0, 5); }, "0 <= length && length <= dim_size"},
      {[&] { return KEPO_Matrix_SetActiveRange(matrix, 0, 1, 4); },
       "start + length >= start && start + length <= dim_size"},
      {[&] { return KEPO_Matrix_GetActiveRange(matrix, -1, &value, &value); }, dimension},

      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, nullptr, zero, one, 0); }, "parent != NULL"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, damaged<kepo_matrix_t>(), zero, one, 0); },
       "KEPO_Matrix_Is_Valid(parent)"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, matrix, zero, one, 2); }, "share == 0 || share == 1"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, matrix, outside, one, 0); },
       "start[i] >= 0 && start[i] < parent_size[i]"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, matrix, zero, large, 0); },
       "sizes[i] >= 0 && sizes[i] <= parent_size[i]"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, matrix, some, some, 0); },
       "start[i] + sizes[i] <= parent_size[i]"},
      {[&] { return KEPO_Matrix_CreateSubMatrix(&view, matrix, zero, zero, 0); }, "new_dim > 0"},
      {[&] { return KEPO_Matrix_SyncSubMatrix(matrix, 3); }, "direction == 0 || direction == 1 || direction == 2"},

      {[&] { return KEPO_Image_ForEachMatrix(image, nullptr, 0); }, "fn != NULL"},
      {[&] { return KEPO_Image_GetROI(image, nullptr); }, "rect != NULL"},
      {[&] { return KEPO_Image_AddMemHandle(image, nullptr); }, "mem_handle != NULL"},
  });
  EXPECT_EQ(view, nullptr);
}

TEST_F(Refusals, AnotherMemoryHandle) {
  const auto handle = [](uintptr_t at) { return reinterpret_cast<zqyra_utils_mem_hndl_s *>(at); };
  // The first call sets the handle; the second brings the same one again and has to succeed too.
  for (const int status : {0, 0}) EXPECT_EQ(KEPO_Image_AddMemHandle(image, handle(16)), status);
  EXPECT_EQ(KEPO_Image_AddMemHandle(image, handle(32)), -1);
  // The image has passed its handle on to its matrix, which therefore refuses 32 and accepts 16 as
  // the one it has. That 16 still works also shows that the refused handle did not replace it.
  EXPECT_EQ(KEPO_Matrix_AddMemHandle(KEPO_Image_Matrix(image, 0), handle(32)), -1);
  EXPECT_EQ(KEPO_Matrix_AddMemHandle(KEPO_Image_Matrix(image, 0), handle(16)), 0);
}

}  // namespace
