// What the entry point of a network's input refuses, and in which words.
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Owns one handle and destroys it exactly once, which is why it cannot be copied.
struct Matrix {
  explicit Matrix(const std::vector<int> &sizes, uint32_t type = KEPO_MATRIX_8U) {
    EXPECT_EQ(KEPO_Matrix_Create2(&handle, sizes.size(), sizes.data(), nullptr, type, nullptr, nullptr, 0), 0);
  }
  ~Matrix() { EXPECT_EQ(KEPO_Matrix_Destroy(handle), 0); }
  Matrix(const Matrix &) = delete;
  Matrix &operator=(const Matrix &) = delete;

  kepo_matrix_t handle = nullptr;
};

// The arguments of a call that succeeds, until a test changes them.
struct Call {
  // Lends the same picture twice and owns neither it nor the matrix, so both must outlive the
  // call.
  Call(void *handle_, kepo_image_t image, const Matrix &input) : handle(handle_), images(2, image), dst(input.handle) {
    param.size = sizeof param;
    param.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
    ctrl.dst_cs = KEPO_YRA_COLORSPACE_RGBP;
  }
  int run() {
    // The entry point takes either a matrix or an array of matrices through the same untyped
    // pointer. The number in ctrl tells them apart, so into() has to set both.
    void *const matrices = list.empty() ? static_cast<void *>(dst) : list.data();
    // The number is passed on its own and not taken from the images. A test can thus claim 513
    // pictures with two in the list, provided that the number is refused before the list is read.
    return ZQYRA_ALG_Utils_CnnPreProcess(handle, images.data(), rects.empty() ? nullptr : rects.data(), num, matrices,
                                         &param, &ctrl);
  }
  // Into a list in place of one matrix.
  void into(std::vector<kepo_matrix_t> matrices) {
    list = std::move(matrices);
    // Counts the member, as the argument has been moved from.
    ctrl.dst_matrix_num = list.size();
  }
  void drawInto(const KEPO_Rect_t &second) {
    // The first rectangle is good and the second is the one under test, so a check of just the
    // first would be noticed.
    rects = {{{0, 0}, {7, 7}}, second};
    // Turns the rectangles from regions of the sources into places in the destination.
    ctrl.dst_rect_flag = 1;
  }

  void *handle;
  std::vector<kepo_image_t> images;
  uint32_t num = 2;
  kepo_matrix_t dst;
  std::vector<kepo_matrix_t> list;
  std::vector<KEPO_Rect_t> rects;
  // A row may point param at this member, so the Call must stay where it is until run() returns.
  CNNPreProcessCscParam csc{};
  CNNPreProcessParam param{};
  zqyra_alg_utils_cnnpre_param_tag ctrl{};
};

struct NetworkInputEntryTest : testing::Test {
  NetworkInputEntryTest() {
    kepo_grv_platform_config_t config{};
    zqyra_alg_utils_create_param_tag param{&config, "input", nullptr, 0, 0, {}};
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), 0);
    EXPECT_EQ(KEPO_Image_Create(&image, 32, 16, KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8U, nullptr, 0, 1), 0);
  }
  ~NetworkInputEntryTest() override {
    // The members are still alive in this body, so the picture and the handle go before the
    // services and the log do.
    EXPECT_EQ(KEPO_Image_Destroy(image), 0);
    EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle), 0);
  }

  const DataTypes services;
  AlgLogCapture log;
  void *handle = nullptr;
  kepo_image_t image = nullptr;
};

TEST_F(NetworkInputEntryTest, RefusalsNameTheCondition) {
  // Four sizes are pictures, channels, rows and columns. In five, the third is the number of
  // pictures that share an index.
  const Matrix planes({2, 3, 12, 16}), single({2, 1, 12, 16}), odd({2, 1, 10, 16}), luma({2, 1, 8, 16}),
      chroma({2, 1, 4, 16}), floats({2, 3, 12, 16}, KEPO_MATRIX_32F), matrix({12, 16}), five({1, 3, 2, 12, 16}),
      one({1, 3, 12, 16}), quantised({2, 3, 12, 16});
  // A scale and bias make 8-bit elements depend on the mean and the normalisation, so those
  // pointers are then required as they are for floats.
  ASSERT_EQ(KEPO_Matrix_SetScaleAndBias(quantised.handle, 64, 5), 0);
  const float mean = 1;
  const struct {
    const char *condition;
    std::function<void(Call &)> change;
  } rows[] = {
      {"handle != NULL", [](Call &c) { c.handle = nullptr; }},
      {"src_num > 0 && src_num <= 512", [](Call &c) { c.num = 513; }},
      {"ctrl->dst_rect_flag == 0 || ctrl->dst_rect_flag == 1 || ctrl->dst_rect_flag == 2",
       [](Call &c) { c.ctrl.dst_rect_flag = 3; }},
      {"ctrl->dst_fill_flag == 0 || ctrl->dst_fill_flag == 2", [](Call &c) { c.ctrl.dst_fill_flag = 1; }},
      {"rect != NULL", [](Call &c) { c.ctrl.dst_rect_flag = 1; }},
      {"param->csc_param->is_fixed_scale == 0 && ctrl->dst_rect_flag != 0",
       [](Call &c) {
         // Keeping the proportions and drawing into given places exclude each other, whether asked
         // for here or by the default below.
         c.drawInto({{0, 0}, {7, 7}});
         c.csc.is_fixed_scale = 1;
         c.param.csc_param = &c.csc;
       }},
      {"param->default_fixed_scale != 1",
       [](Call &c) {
         c.drawInto({{0, 0}, {7, 7}});
         c.param.default_fixed_scale = 1;
       }},
      {"KEPO_Image_Is_Valid(src_image[i])", [](Call &c) { c.images[1] = nullptr; }},
      {"src_rect[i].ul.x < src_rect[i].lr.x && src_rect[i].ul.y < src_rect[i].lr.y",
       [](Call &c) {
         // Equal top and bottom rows count as empty.
         c.rects = {{{0, 0}, {7, 7}}, {{3, 4}, {7, 4}}};
       }},
      {"src_rect[i].ul.x >= 0 && src_rect[i].lr.x < KEPO_Image_Width(src_image[i])",
       [](Call &c) {
         // Corners are inclusive: 31 is the last column of a picture 32 wide, so 32 is one too
         // far.
         c.rects = {{{0, 0}, {31, 15}}, {{0, 0}, {32, 15}}};
       }},
      {"KEPO_Matrix_Is_Valid(dst)", [](Call &c) { c.dst = nullptr; }},
      {"KEPO_Matrix_Ndims(dst) == 4 || KEPO_Matrix_Ndims(dst) == 5", [&](Call &c) { c.dst = matrix.handle; }},
      {"KEPO_Matrix_Size(dst, 0) >= (int)src_num", [&](Call &c) { c.dst = one.handle; }},
      {"(src_num % KEPO_Matrix_Size(dst, 2)) == 0",
       [&](Call &c) {
         c.dst = five.handle;
         // Each index of this matrix holds two pictures, and 1 % 2 leaves one over.
         c.num = 1;
       }},
      {"dst_rect[i].ul.x < dst_rect[i].lr.x && dst_rect[i].ul.y < dst_rect[i].lr.y",
       [](Call &c) {
         c.drawInto({{5, 0}, {5, 7}});
       }},
      {"dst_rect[i].ul.x >= 0 && dst_rect[i].lr.x < dst_width",
       [](Call &c) {
         c.drawInto({{5, 0}, {16, 7}});
       }},
      {"dst_rect[i].ul.y >= 0 && dst_rect[i].lr.y < dst_height",
       [&](Call &c) {
         // In a matrix of five dimensions the height is the fourth size, here 12, so row 12 is the
         // first one outside.
         c.drawInto({{5, 0}, {15, 12}});
         c.dst = five.handle;
       }},
      {"dst_rect[i].ul.y >= 0 && dst_rect[i].lr.y < dst_height",  // 8 rows of luma, 4 of chroma
       [&](Call &c) {
         // Row 8 exists in the matrix of 12 rows but belongs to the chroma.
         c.drawInto({{5, 0}, {15, 8}});
         c.dst = single.handle;
         c.ctrl.dst_cs = KEPO_YRA_COLORSPACE_YUV420SP;
       }},
      {"(dst_height * 3 / 2) == dst_height15 && dst_height % 2 == 0",
       [&](Call &c) {
         // No even height makes 10 rows with its chroma: 6 gives 9 and 8 gives 12.
         c.dst = odd.handle;
         c.ctrl.dst_cs = KEPO_YRA_COLORSPACE_YUV420;
       }},
      {"ctrl->dst_matrix_num == 2",
       [&](Call &c) {
         // Interleaved chroma takes two matrices, one for luma and one for chroma, so a third is
         // refused.
         c.into({luma.handle, chroma.handle, chroma.handle});
         c.ctrl.dst_cs = KEPO_YRA_COLORSPACE_YUV420SP;
       }},
      {"ctrl->dst_matrix_num <= 3",
       [&](Call &c) {
         c.into(std::vector<kepo_matrix_t>(4, luma.handle));
         c.ctrl.dst_cs = KEPO_YRA_COLORSPACE_ARGB;
       }},
      {"KEPO_Matrix_Size(dst, 1) * KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 3",
       [&](Call &c) {
         c.dst = single.handle;
         c.ctrl.dst_cs = KEPO_YRA_COLORSPACE_BGR;
       }},
      {"KEPO_Matrix_Size(dst, 1) >= 3", [&](Call &c) { c.dst = single.handle; }},
      {"param->size == sizeof(*param)", [](Call &c) { c.param.size = 64; }},
      {"param->dest_data_type != CNN_PREPROCESS_DEST_DEFAULT", [](Call &c) { c.param.dest_data_type = 0; }},
      {"KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_32F", [](Call &c) { c.param.dest_data_type = 1; }},
      {"KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_16F", [](Call &c) { c.param.dest_data_type = 4; }},
      {"param->mean != NULL",
       [&](Call &c) {
         c.dst = floats.handle;
         c.param.dest_data_type = 1;
         c.param.mean_mode = 1;
       }},
      {"param->normalize_value != NULL",
       [&](Call &c) {
         c.dst = floats.handle;
         c.param.dest_data_type = 1;
         c.param.mean_mode = 1;
         // The mean is given here, so that the check reached is the one for the normalisation.
         c.param.mean = &mean;
         c.param.norm_mode = 4;
       }},
      {"param->mean != NULL",
       [&](Call &c) {
         c.dst = quantised.handle;
         c.param.mean_mode = 2;
       }},
      {"param->normalize_value != NULL",
       [&](Call &c) {
         c.dst = quantised.handle;
         // Even the type for bytes only needs its values when the matrix is quantised.
         c.param.dest_data_type = CNN_PREPROCESS_DEST_8U_ONLY;
         c.param.norm_mode = 3;
       }},
      {"ctrl->disable_roi == 0 || ctrl->disable_roi == 1", [](Call &c) { c.ctrl.disable_roi = 2; }},
      {"ctrl->reserved[i] == 0", [](Call &c) { c.ctrl.reserved[9] = 1; }},
  };
  // The unchanged call has to succeed. Otherwise a refusal below might not come from the row's own
  // change.
  EXPECT_EQ(Call(handle, image, planes).run(), 0);
  // Drops the lines of the good call, so that failedCheck() sees those of the rows.
  log.take();
  for (const auto &row : rows) {
    // A fresh call for each row keeps changes from adding up.
    Call call(handle, image, planes);
    row.change(call);
    EXPECT_EQ(call.run(), -2) << row.condition;
    EXPECT_EQ(log.failedCheck(), row.condition);
  }
}

}  // namespace
