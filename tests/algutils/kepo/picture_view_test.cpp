// What pictures of images, of their regions and of the images of a batch say.
#include <gtest/gtest.h>

#include "algutils/include/alg_sync.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Turns images, regions of them and entries of batched matrices into pictures and checks the
// sizes, strides and addresses these report. A test makes matrices with make(), may put an image
// over them, fills the shared picture_ with a Construct call and reads it, often through fields(),
// which counts addresses from a base so that they can be written down in a table. Rows that make
// an image call clear() first, which destroys the image before the matrices it may stand on.
// picture_ keeps its contents between calls, so they must be read before the next Construct call.
class PictureViews : public testing::Test {
 protected:
  ~PictureViews() override { clear(); }
  void clear() {
    EXPECT_EQ(image_ ? KEPO_Image_Destroy(image_) : 0, 0);
    image_ = nullptr;
    for (kepo_matrix_t matrix : matrices_) EXPECT_EQ(KEPO_Matrix_Destroy(matrix), 0);
    matrices_.clear();
  }
  // Without steps the matrix is dense: {2, 1, 48, 64} in bytes gets the steps 3072, 3072, 64 and
  // 1. The fixture owns the handle until clear(). The caller gets a copy of it, which stays good
  // when the vector grows.
  kepo_matrix_t make(std::vector<int> sizes, uint32_t type = KEPO_MATRIX_8U, std::vector<int> steps = {}) {
    matrices_.push_back(nullptr);
    EXPECT_EQ(KEPO_Matrix_Create2(&matrices_.back(), static_cast<int>(sizes.size()), sizes.data(),
                                  steps.empty() ? nullptr : steps.data(), type, nullptr, nullptr, 0),
              0);
    return matrices_.back();
  }
  // Width, height, stride, chroma stride, and where the planes lie behind an address.
  std::vector<int64_t> fields(const void *base) const {
    const zqyra_image_info_tag &info = picture_.image_info;
    const zqyra_pic_addr_tag &cpu = picture_.buffer_addr1;
    std::vector<int64_t> all{info.width, info.height, info.stride, info.uv_stride};
    for (const void *const plane : {cpu.addr1, cpu.addr2, cpu.addr3}) {
      if (plane) all.push_back(static_cast<const uint8_t *>(plane) - static_cast<const uint8_t *>(base));
    }
    return all;
  }

  const DataTypes services_;
  AlgLogCapture log_;
  kepo_image_t image_ = nullptr;
  std::vector<kepo_matrix_t> matrices_;
  zqyra_pic_tag picture_{};
};

using Fields = std::vector<int64_t>;

// Of 64 x 32 pixels in one matrix, from the pixel (2, 4) on.
TEST_F(PictureViews, RegionsBeginWithTheirFirstSample) {
  const struct {
    int color_space;
    uint32_t type;
    std::vector<int> sizes;
    // At stride 64, pixel (2, 4) lies at 4 * 64 + 2 = 258. YUV420 halves both coordinates, so U
    // begins at 2048 + 2 * 32 + 1; interleaved chroma has two bytes a pair and begins at 2048 + 2
    // * 64 + 2. YUV422 keeps its rows and has 4 * 32 + 1. RGB takes 3 bytes a pixel, hence 4 * 192
    // + 6, and 16-bit samples give 4 * 128 + 4. The chroma stride is 64 for YUV444 but 0 for RGBP,
    // though their planes lie alike.
    Fields expected;
  } rows[] = {
      {KEPO_YRA_COLORSPACE_YUV420,
       KEPO_MATRIX_8U,
       {48, 64},
       {32, 16, 64, 32, 4 * 64 + 2, 64 * 32 + 2 * 32 + 1, 64 * 32 * 5 / 4 + 2 * 32 + 1}},
      {KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, {48, 64}, {32, 16, 64, 64, 258, 64 * 32 + 2 * 64 + 2}},
      {KEPO_YRA_COLORSPACE_YUV422,
       KEPO_MATRIX_8U,
       {64, 64},
       {32, 16, 64, 32, 258, 64 * 32 + 4 * 32 + 1, 64 * 48 + 4 * 32 + 1}},
      {KEPO_YRA_COLORSPACE_YUV444, KEPO_MATRIX_8U, {3, 32, 64}, {32, 16, 64, 64, 258, 2048 + 258, 4096 + 258}},
      {KEPO_YRA_COLORSPACE_RGBP, KEPO_MATRIX_8U, {96, 64}, {32, 16, 64, 0, 258, 2048 + 258, 4096 + 258}},
      {KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8U, {32, 64}, {32, 16, 192, 0, 4 * 192 + 6}},
      {KEPO_YRA_COLORSPACE_BGRA, KEPO_MATRIX_8U, {32, 64}, {32, 16, 256, 0, 4 * 256 + 8}},
      {KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_16U, {32, 64}, {32, 16, 128, 0, 4 * 128 + 4}},
      {KEPO_YRA_COLORSPACE_1P16, KEPO_MATRIX_16U, {32, 64}, {32, 16, 128, 0, 4 * 128 + 4}},
      {KEPO_YRA_COLORSPACE_2P16, KEPO_MATRIX_16U, {64, 64}, {32, 16, 128, 0, 516, 128 * 32 + 516}},
  };
  // Both corners belong to the region: columns 2 to 33 are 32, rows 4 to 19 are 16.
  const KEPO_Rect_t region{{2, 4}, {33, 19}};
  for (const auto &row : rows) {
    SCOPED_TRACE(row.color_space);
    clear();
    // Interleaved pixels are elements of 3 or 4 channels, so 64 columns stay 64 pixels. The matrix
    // gets its type with these channels, the image the type without them.
    const int samples = row.color_space == KEPO_YRA_COLORSPACE_RGB    ? 3
                        : row.color_space == KEPO_YRA_COLORSPACE_BGRA ? 4
                                                                      : 1;
    kepo_matrix_t matrix = make(row.sizes, KEPO_MATRIX_MAKETYPE(row.type, samples));
    ASSERT_EQ(KEPO_Image_Create(&image_, 64, 32, row.color_space, row.type, &matrix, 1, 0), 0);
    ASSERT_EQ(KEPO_Image_Construct_ZqyraPicImg_Rect(image_, &picture_, KEPO_PIC_ADDR_CPU, &region), 0);
    // Compared before the next call, which replaces the region's picture by one of the whole
    // image.
    EXPECT_EQ(fields(KEPO_Matrix_Ptr2(matrix, nullptr)), row.expected);
    // What a kernel reads through planes, another reads through pictures.
    EXPECT_EQ(KEPO_Image_Construct_ZqyraPicImg(image_, &picture_, KEPO_PIC_ADDR_CPU, 0), 0);
    const yra::ImageView view = yra::openImage(image_, yra::Access::read);
    const zqyra_pic_addr_tag &cpu = picture_.buffer_addr1;
    const void *const planes[] = {cpu.addr1, cpu.addr2, cpu.addr3};
    for (int i = 0; i < view.count; ++i) EXPECT_EQ(view.planes[i].data, planes[i]);
  }
}

TEST_F(PictureViews, AddressesAreThoseAskedFor) {
  ASSERT_EQ(KEPO_Image_Create(&image_, 64, 32, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  const auto has = [&](uint32_t flag) {
    EXPECT_EQ(KEPO_Image_Construct_ZqyraPicImg(image_, &picture_, flag, 0), 0);
    return std::pair(picture_.buffer_addr1.addr2 != nullptr, picture_.buffer_addr2.addr2 != nullptr);
  };
  // The order of these calls matters. PRESENT reports addresses that exist and finds none on a new
  // image. The HW request reports the device address alone, yet the next PRESENT finds both, so by
  // then there is a CPU address too.
  EXPECT_EQ(has(KEPO_PIC_ADDR_PRESENT), std::pair(false, false)) << "takes no memory";
  EXPECT_EQ(has(KEPO_PIC_ADDR_HW), std::pair(false, true));
  EXPECT_EQ(has(KEPO_PIC_ADDR_PRESENT), std::pair(true, true));
  EXPECT_EQ(has(KEPO_PIC_ADDR_CPU | KEPO_PIC_ADDR_HW), std::pair(true, true));

  // Memory without a device address.
  std::vector<uint8_t> memory(64);
  kepo_matrix_t matrix = nullptr;
  ASSERT_EQ(KEPO_Matrix_Create(&matrix, 8, 8, 0, KEPO_MATRIX_8U, memory.data(), nullptr, KEPO_BUFFER_F_PTR), 0);
  // Has to run before the new matrix enters matrices_, or it would be destroyed along with the old
  // image.
  clear();
  matrices_.push_back(matrix);
  ASSERT_EQ(KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U, &matrix, 1, 0), 0);
  // A value to recognise: it would be gone if the call had filled the picture before finding the
  // address missing.
  picture_.index = 77;
  EXPECT_EQ(KEPO_Image_Construct_ZqyraPicImg(image_, &picture_, KEPO_PIC_ADDR_HW, 0), -1);
  EXPECT_NE(log_.take().find("get phy_addr failed, ptrs is NULL\n"), std::string::npos);
  EXPECT_EQ(picture_.index, 77u) << "untouched";
}

TEST_F(PictureViews, ImagesThatAreNoPictures) {
  const struct {
    // Called after clear() in each row and not while the table is built, because all rows put
    // their image into image_. The status of the creation is ignored, and a failure shows at the
    // null check below.
    std::function<void()> make;
    int status;
    const char *text;
  } rows[] = {
      {[&] { KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_32F, nullptr, 0, 0); }, -2,
       "mat_type == KEPO_MATRIX_8U"},
      {[&] { ZQYRA_ALG_SyncImage_Create(&image_, 8, 8, 26, KEPO_MATRIX_8U, nullptr, 0, 0); }, -2,
       "mat_type == KEPO_MATRIX_16U"},
      {[&] { KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_YUV411, KEPO_MATRIX_8U, nullptr, 0, 0); }, -1,
       "unknown color_space = 28.\n"},
      {[&] { KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_GBRP, KEPO_MATRIX_8U, nullptr, 0, 0); }, -1,
       "unknown color_space = 74.\n"},
      {[&] {
         // The dense 4 x 4 plane has step 4, the last one 8. An image may have such planes, but in
         // a picture one uv_stride serves both U and V.
         kepo_matrix_t planes[] = {make({8, 8}), make({4, 4}), make({4, 4}, KEPO_MATRIX_8U, {8, 1})};
         KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, planes, 3, 0);
       },
       -2, "sync_image->sync_matrix(1)->step() == sync_image->sync_matrix(2)->step()"},
      {[&] {
         kepo_matrix_t gaps = make({8, 8}, KEPO_MATRIX_8U, {16, 2});
         KEPO_Image_Create(&image_, 8, 8, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U, &gaps, 1, 0);
       },
       -1, "pictures have no gaps between columns\n"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(row.text);
    clear();
    row.make();
    ASSERT_NE(image_, nullptr);
    EXPECT_EQ(KEPO_Image_Construct_ZqyraPicImg(image_, &picture_, KEPO_PIC_ADDR_CPU, 0), row.status);
    EXPECT_NE(log_.take().find(row.text), std::string::npos);
  }
}

TEST_F(PictureViews, Version2HasTheSizesOfItsPlanes) {
  const struct {
    int color_space;
    uint32_t channels;
    // Bytes per plane of a 16 x 8 image. 0 has 4 chroma rows of 8, so 32 each; 1 keeps all 8 rows
    // and has 64; 12 has 4 rows of 16 for both components together. 188 halves its second plane
    // alone. 17 packs 3 bytes a pixel into one plane, 16 * 8 * 3 = 384.
    std::vector<uint32_t> sizes;
  } rows[] = {
      {0, 3, {128, 32, 32}}, {1, 3, {128, 64, 64}},    {12, 3, {128, 64, 0}}, {7, 3, {128, 128, 128}},
      {3, 1, {128, 0, 0}},   {188, 0, {128, 64, 128}}, {17, 3, {384, 0, 0}},  {6, 2, {128, 128, 0}},
  };
  zqvis_pic_v2_tag picture;
  for (const auto &row : rows) {
    SCOPED_TRACE(row.color_space);
    clear();
    ASSERT_EQ(ZQYRA_ALG_SyncImage_Create(&image_, 16, 8, row.color_space, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
    // With this pattern, a field that the call leaves alone cannot pass for 0, such as fps, the
    // size on the CPU side or that of an absent plane.
    memset(&picture, 0x5A, sizeof picture);
    ASSERT_EQ(KEPO_Image_Construct_ZqyraPicV2Img(image_, &picture, KEPO_PIC_ADDR_HW, 0), 0);
    EXPECT_EQ(std::vector<uint32_t>(picture.buffer_size2, picture.buffer_size2 + 3), row.sizes);
    EXPECT_EQ(picture.buffer_size1[0], 0u);
    EXPECT_EQ(picture.buffer_addr2[0], KEPO_Matrix_Ptr2_HW(KEPO_Image_Matrix(image_, 0), nullptr));
    EXPECT_EQ(picture.image_info.channels, row.channels);
    EXPECT_EQ(picture.size, 536u);
    EXPECT_EQ(picture.fps, 0u);
  }
  clear();
  ASSERT_EQ(KEPO_Image_Create(&image_, 16, 8, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_16U, nullptr, 0, 0), 0);
  // A failure can leave a version 2 picture partly filled: the stride of 16 * 2 = 32 is already
  // there. Callers must go by the status, not by the contents.
  EXPECT_EQ(KEPO_Image_Construct_ZqyraPicV2Img(image_, &picture, KEPO_PIC_ADDR_CPU, 0), -1);
  EXPECT_NE(log_.take().find("unknown color_space = 25.\n"), std::string::npos);
  EXPECT_EQ(picture.image_info.stride, 32u) << "filled all the same";
}

// The second image of a batch.
TEST_F(PictureViews, BatchesHoldAPicturePerEntry) {
  const struct {
    int color_space;
    // In 4:2:0 the rows hold luma and chroma, so 48 rows make a height of 48 * 2 / 3 = 32, while
    // 50 cannot be divided by 3. Colour space 1 takes the 50 rows as its height. Planar 5 needs
    // columns without gaps. Interleaved 4 needs a type of 3 channels or channels 1 byte apart, as
    // in {384, 1, 48, 3}; dense channels are 8 * 16 = 128 apart and are refused.
    std::vector<int> sizes, steps;
    uint32_t type;
    // Offsets come from the steps: the second entry begins at 48 * 64 = 3072, or at 4096 where the
    // steps say so. With five sizes a second index, 2, is added: {2, 3, 3, 6, 8} gives 3 * 144 =
    // 432 for the entry and 2 * 48 = 96 for the index, with planes 144 apart. {2, 1, 3, 6, 8} in
    // 4:2:0 begins at 144 + 96 = 240, U follows after 4 rows of 8 and V after 8 bytes more.
    Fields expected;  // empty: refused
    const char *refusal;
  } rows[] = {
      {0, {2, 1, 48, 64}, {}, 0, {64, 32, 64, 32, 3072, 3072 + 2048, 3072 + 2560}, ""},
      {0, {2, 1, 50, 64}, {}, 0, {}, "height % 3 == 0"},
      {1, {2, 1, 50, 64}, {}, 0, {64, 50, 64, 0, 3200}, ""},
      {2, {2, 1, 48, 64}, {4096, 4096, 80, 1}, 0, {64, 32, 80, 80, 4096, 4096 + 80 * 32}, ""},
      {5, {2, 4, 8, 16}, {}, 0, {16, 8, 16, 0, 512, 640, 768}, ""},
      {5, {2, 3, 8, 16}, {384, 1, 48, 3}, 0, {}, "steps[last] == element_size * channel"},
      {4, {2, 1, 8, 16}, {}, KEPO_MATRIX_8UC3, {16, 8, 48, 0, 384}, ""},
      {4, {2, 3, 8, 16}, {384, 1, 48, 3}, 0, {16, 8, 48, 0, 384}, ""},
      {4, {2, 3, 8, 16}, {}, 0, {}, "steps[1] == element_size"},
      {0, {2, 1, 3, 6, 8}, {}, 0, {8, 4, 8, 4, 144 + 96, 240 + 32, 240 + 40}, ""},
      {7, {2, 3, 3, 6, 8}, {}, 0, {8, 6, 8, 0, 432 + 96, 432 + 96 + 144, 432 + 96 + 288}, ""},
      {4, {2, 1, 3, 6, 8}, {}, KEPO_MATRIX_8UC3, {8, 6, 24, 0, 432 + 288}, ""},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << " in " << testing::PrintToString(row.sizes));
    clear();
    kepo_matrix_t const matrix = make(row.sizes, row.type, row.steps);
    const int status =
        row.sizes.size() == 5
            ? KEPO_Matrix_Construct_ZqyraPicImg_Index5d(matrix, &picture_, KEPO_PIC_ADDR_CPU, 1, 2, row.color_space)
            : KEPO_Matrix_Construct_ZqyraPicImg_Index4d(matrix, &picture_, KEPO_PIC_ADDR_CPU, 1, row.color_space);
    EXPECT_EQ(log_.failedCheck(), row.refusal);
    EXPECT_EQ(status, *row.refusal ? -2 : 0);
    if (status != 0) continue;
    EXPECT_EQ(fields(KEPO_Matrix_Ptr2(matrix, nullptr)), row.expected);
  }
}

TEST_F(PictureViews, ChromaOfABatchMayHaveMatricesOfItsOwn) {
  const auto view = [&](std::vector<kepo_matrix_t> planes, int color_space) {
    for (kepo_matrix_t plane : planes) KEPO_Matrix_Write(plane);
    return KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(planes.data(), static_cast<int>(planes.size()), &picture_,
                                                          KEPO_PIC_ADDR_CPU, 1, color_space);
  };
  // u pads rows of 32 samples to 64 bytes and serves as both U and V. As chroma lies elsewhere,
  // all 32 rows of y are luma, and the height is 32 instead of two thirds of the rows. The 1024
  // below is the step to the second entry of u, so chroma follows the index as well.
  kepo_matrix_t const y = make({2, 1, 32, 64}), u = make({2, 1, 16, 32}, 0, {1024, 1024, 64, 1});
  ASSERT_EQ(view({y, u, u}, KEPO_YRA_COLORSPACE_YUV420), 0);
  EXPECT_EQ(picture_.image_info.height, 32u);
  EXPECT_EQ(picture_.image_info.uv_stride, 64u);
  EXPECT_EQ(picture_.buffer_addr1.addr3, static_cast<uint8_t *>(KEPO_Matrix_Ptr2(u, nullptr)) + 1024);
  EXPECT_EQ(log_.take(), "");

  // Chroma for 64 x 32 needs 32 / 2 = 16 rows and 64 / 2 * 2 = 64 columns. The first three rows
  // each miss one limit by one: a single entry where index 1 is asked for, 15 rows, 63 columns.
  const struct {
    std::vector<int> sizes;
    const char *condition;
  } rows[] = {
      {{1, 1, 16, 64}, "index < number"},
      {{2, 1, 15, 64}, "rows >= height / shape.rowDivisor"},
      {{2, 1, 16, 63}, "cols >= width / shape.colDivisor * shape.channels"},
      {{2, 1, 16, 64}, ""},
  };
  for (const auto &row : rows) {
    EXPECT_EQ(view({y, make(row.sizes)}, KEPO_YRA_COLORSPACE_YUV420SP), *row.condition ? -2 : 0);
    EXPECT_EQ(log_.failedCheck(), row.condition);
  }
  EXPECT_EQ(view({y, u, u}, KEPO_YRA_COLORSPACE_YUV420SP), -2);
  EXPECT_EQ(log_.failedCheck(), "(mat_num == 1) || (mat_num == 2)");

  // The same 8 columns with strides of 16 and 8. The dense call comes first and shows that sizes
  // and count are accepted, so the refusal after it is due to the stride.
  kepo_matrix_t const padded = make({2, 3, 4, 8}, 0, {192, 64, 16, 1}), dense = make({2, 3, 4, 8});
  EXPECT_EQ(view({dense, dense, dense}, KEPO_YRA_COLORSPACE_RGBP), 0);
  EXPECT_EQ(view({padded, dense, dense}, KEPO_YRA_COLORSPACE_RGBP), -2) << "a picture has one stride for these";
}

}  // namespace
