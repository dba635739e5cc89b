// Pictures of the application as images and matrices, and back.
#include <gtest/gtest.h>

#include <algorithm>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/algutils/kepo/picture_forms.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"

namespace {

// Wraps application pictures in images and matrices, turns images back into pictures, and checks
// samples, strides and addresses on the way. The tests fill the fixture's image_ or matrix_ with a
// create call, read it through views or the HW calls, and give it back with clear() before the
// next row of a table. The free helpers turn planes, pictures and images into strings or number
// lists, so that one comparison covers many values and a failure prints both sides. A new handle
// over a frame's own memory gets kKeep, while frames with a descriptor are copied and get 0.
constexpr uint32_t kKeep = KEPO_BUFFER_F_READ_KEEP;

// Holds at most one image and one matrix. When a failed ASSERT leaves a test early, the destructor
// still gives them back, with log_ and services_ alive because members are destroyed after its
// body.
class Pictures : public testing::Test {
 protected:
  ~Pictures() override { clear(); }
  void clear() {
    // Null is skipped because destroying null is itself an error. Nulling both handles afterwards
    // lets clear() run twice in a row.
    EXPECT_EQ(image_ ? KEPO_Image_Destroy(image_) : 0, 0);
    EXPECT_EQ(matrix_ ? KEPO_Matrix_Destroy(matrix_) : 0, 0);
    image_ = nullptr;
    matrix_ = nullptr;
  }

  const DataTypes services_;
  AlgLogCapture log_;
  kepo_image_t image_ = nullptr;
  kepo_matrix_t matrix_ = nullptr;
};

// Joins the rows of a plane without their padding. 16 rows of 32 chroma pairs with 8-bit samples
// give 16 * 32 * 2 * 1 = 1024 bytes, whatever the stride. The length is passed along, so zero
// bytes among the samples count too.
std::string samples(const yra::ImagePlane &plane, int sampleSize) {
  std::string text;
  for (int y = 0; y < plane.rows; ++y) text.append(plane.row<char>(y), plane.cols * plane.channels * sampleSize);
  return text;
}

// What matters to a reader of pictures.
std::vector<uint64_t> fields(const zqyra_pic_tag &picture) {
  const auto number = [](const void *address) { return reinterpret_cast<uint64_t>(address); };
  const zqyra_image_info_tag &info = picture.image_info;
  const zqyra_pic_addr_tag &cpu = picture.buffer_addr1;
  return {info.width,        info.height,       info.stride,      info.color_space,
          number(cpu.addr1), number(cpu.addr2), number(cpu.addr3)};
}

TEST_F(Pictures, EveryColourSpaceGoesInAndComesOut) {
  for (const PictureForm &form : kPictureForms) {
    for (const uint32_t color_space : form.color_spaces) {
      SCOPED_TRACE(color_space);
      clear();
      TestPicture picture(form, color_space);
      ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image_, picture.get(), kKeep), 0);
      const yra::ImageView view = yra::openImage(image_, yra::Access::read);
      ASSERT_EQ(view.count, static_cast<int>(form.planes.size()));
      // The element size covers all channels, so the division leaves the bytes of one sample: two
      // channels of 16 bits give 4 / 2 = 2. The first plane's result serves for the others.
      const int sampleSize = KEPO_Matrix_ElementSize(KEPO_Image_Matrix(image_, 0)) / view.planes[0].channels;
      for (int i = 0; i < view.count; ++i) EXPECT_EQ(samples(view.planes[i], sampleSize), picture.samples(i));
      EXPECT_EQ(KEPO_Image_Type(image_), color_space == 25 || color_space == 26 ? KEPO_MATRIX_16U : KEPO_MATRIX_8U);

      zqyra_pic_tag out{};
      const int status = KEPO_Image_Construct_ZqyraPicImg(image_, &out, KEPO_PIC_ADDR_CPU, 0);
      if (color_space == 13 || color_space == 180) {
        // Images over these pictures count as images of 8 bits, which are no such pictures.
        EXPECT_EQ(status, -2);
        EXPECT_EQ(log_.failedCheck(), "mat_type == KEPO_MATRIX_16U");
        continue;
      }
      ASSERT_EQ(status, 0);
      EXPECT_EQ(fields(out), fields(picture));
      EXPECT_TRUE(!form.subsampled || out.image_info.uv_stride == picture->image_info.uv_stride);
    }
  }
}

TEST_F(Pictures, OneNeutralPlaneServesAsUAndV) {
  TestPicture picture(kPictureForms[0], ZQYRA_COLORSPACE_I420);
  picture->buffer_addr1.addr3 = picture->buffer_addr1.addr2;
  ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image_, picture.get(), kKeep), 0);
  const yra::ImageView view = yra::openImage(image_, yra::Access::read);
  ASSERT_EQ(view.count, 3);
  EXPECT_EQ(samples(view.planes[1], 1), picture.samples(1));
  EXPECT_EQ(samples(view.planes[2], 1), picture.samples(1));
}

// Rows, columns, channels and steps, such as "32x64c1/64 16x32c2/64".
std::string shapes(kepo_image_t image) {
  std::string text;
  for (int i = 0; i < KEPO_Image_MatrixNumber(image); ++i) {
    kepo_matrix_t const plane = KEPO_Image_Matrix(image, i);
    text += (i ? " " : "") + std::to_string(KEPO_Matrix_Rows(plane)) + "x" + std::to_string(KEPO_Matrix_Cols(plane)) +
            "c" + std::to_string(KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(plane))) + "/" +
            std::to_string(KEPO_Matrix_Step(plane));
  }
  return text;
}

// Only where uv_stride tells none: 0, or too few bytes for a row of interleaved chroma and half of stride.
TEST_F(Pictures, ChromaStrideFollowsFromTheLuma) {
  std::vector<uint8_t> memory(128 * 96);
  // Planar chroma gets half of stride, 64 / 2 = 32, unless a value such as 40 is given.
  // Interleaved chroma of 64 pixels needs 32 pairs, or 64 bytes: at stride 64 a uv_stride of 32 is
  // too short and becomes 64, while at stride 128 a uv_stride of 64 is enough and stays. Width 65
  // still has 32 pairs, but 66 has 33, or 66 bytes, so there 64 gives way to 128. Colour space 7
  // has chroma of full width and uses stride, not the 80.
  const struct {
    uint32_t color_space, width, stride, uv_stride;
    const char *planes;
  } rows[] = {
      {0, 64, 64, 0, "32x64c1/64 16x32c1/32 16x32c1/32"},
      {0, 64, 64, 40, "32x64c1/64 16x32c1/40 16x32c1/40"},
      {0, 64, 128, 32, "32x64c1/128 16x32c1/32 16x32c1/32"},
      {1, 64, 64, 0, "32x64c1/64 32x32c1/32 32x32c1/32"},
      {12, 64, 64, 0, "32x64c1/64 16x32c2/64"},
      {12, 64, 64, 32, "32x64c1/64 16x32c2/64"},
      {12, 64, 64, 80, "32x64c1/64 16x32c2/80"},
      {12, 64, 128, 64, "32x64c1/128 16x32c2/64"},
      {15, 65, 128, 64, "32x65c1/128 16x32c2/64"},
      {15, 66, 128, 64, "32x66c1/128 16x33c2/128"},
      {7, 64, 64, 80, "32x64c1/64 32x64c1/64 32x64c1/64"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << " with " << row.width << ", " << row.uv_stride);
    clear();
    zqyra_pic_tag picture{};
    picture.image_info = {row.width, 32, row.stride, 0, row.color_space, row.uv_stride, 0, 0, 0, 0};
    // Nobody reads these.
    uint8_t *const data = memory.data();
    picture.buffer_addr1 = {data, data + (1 << 20), data + (2 << 20)};
    ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image_, &picture, kKeep), 0);
    EXPECT_EQ(shapes(image_), row.planes);
  }
}

TEST_F(Pictures, OneMatrixHoldsPlanesThatFollowEachOther) {
  std::vector<uint8_t> memory(64 * 32 * 4);
  constexpr int64_t kLuma = 64 * 32;
  const char *const addr = "addr and stride.\n";
  // Chroma becomes further rows of the luma's matrix if it follows without a gap and fills whole
  // rows: 32 + 16 rows for 12 and 0, 32 + 32 for 1. For 0, U begins at 2048 and V at 2048 + 16 *
  // 32 = 2560. With uv_stride 64 nothing lies between the planes either, V being at 3072, but U
  // and V are then padded and the frame is refused.
  const struct {
    uint32_t color_space, uv_stride;
    // Planes of full size become an outer dimension whose step is their distance. 2112 is a valid
    // step for 6, while 1984 would let the planes overlap. 7 needs equal distances, and 2048
    // followed by 4096 are not; planes before the first one are refused too. The offset with 2^32
    // added would look right if distances were cut to 32 bits.
    int64_t second, third;  // planes, behind the first
    std::vector<int> sizes, steps;
    const char *refusal;
  } rows[] = {
      {12, 0, kLuma, 0, {48, 64}, {64, 1}, nullptr},
      {15, 32, kLuma, 0, {48, 64}, {64, 1}, nullptr},
      {12, 0, kLuma + 16, 0, {}, {}, addr},
      {12, 0, kLuma + (int64_t{1} << 32), 0, {}, {}, addr},
      {12, 96, kLuma, 0, {}, {}, addr},
      {0, 0, kLuma, kLuma * 5 / 4, {48, 64}, {64, 1}, nullptr},
      {0, 64, kLuma, kLuma * 3 / 2, {}, {}, addr},
      {1, 32, kLuma, kLuma * 3 / 2, {64, 64}, {64, 1}, nullptr},
      {6, 0, kLuma + 64, 0, {2, 32, 64}, {kLuma + 64, 64, 1}, nullptr},
      {6, 0, kLuma - 64, 0, {}, {}, "not supported with specified stride.\n"},
      {7, 0, kLuma, kLuma * 2, {3, 32, 64}, {kLuma, 64, 1}, nullptr},
      {7, 0, kLuma, kLuma * 3, {}, {}, "not supported with specified stride.\n"},
      {16, 0, -kLuma, -kLuma * 2, {}, {}, "not supported with specified stride.\n"},
      {13, 0, 0, 0, {32, 32}, {64, 2}, nullptr},
      {25, 0, 0, 0, {}, {}, "unknown color_space = 25.\n"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << ": " << row.second << " " << row.third);
    clear();
    zqyra_pic_tag picture{};
    picture.image_info = {row.color_space == 13 ? 32u : 64u, 32, 64, 0, row.color_space, row.uv_stride, 0, 0, 0, 0};
    // Offsets are added to a number, since several leave the memory or go backwards, where pointer
    // arithmetic would be undefined.
    const auto first = reinterpret_cast<uintptr_t>(memory.data());
    picture.buffer_addr1 = {memory.data(), reinterpret_cast<void *>(first + row.second),
                            reinterpret_cast<void *>(first + row.third)};
    EXPECT_EQ(KEPO_Matrix_Create_FromZqyraPicImg(&matrix_, &picture, kKeep), row.refusal ? -1 : 0);
    if (row.refusal) {
      EXPECT_EQ(matrix_, nullptr);
      EXPECT_NE(log_.take().find(row.refusal), std::string::npos);
      continue;
    }
    const int ndims = KEPO_Matrix_Ndims(matrix_);
    const int *const sizes = KEPO_Matrix_Sizes(matrix_), *const steps = KEPO_Matrix_Steps(matrix_);
    EXPECT_EQ(std::vector<int>(sizes, sizes + ndims), row.sizes);
    EXPECT_EQ(std::vector<int>(steps, steps + ndims), row.steps);

    // Re-creation does not know planes as further rows; the smart form takes every frame.
    const bool stacked = ndims == 2 && row.second != 0;
    EXPECT_EQ(KEPO_Matrix_ReCreate_FromZqyraPicImg(matrix_, &picture), stacked ? -1 : 0);
    EXPECT_EQ(KEPO_Matrix_SmartCreate_FromZqyraPicImg(&matrix_, &picture, 0), 0);
    EXPECT_EQ(KEPO_Matrix_Ptr2(matrix_, nullptr), memory.data());
    // Drops what a refused re-creation logged, so that the search in the next row finds that row's
    // own message.
    log_.take();
  }
}

// The second plane begins beside the first one's second row, so that it ends behind height x stride.
TEST_F(Pictures, OneMatrixHoldsPlanesSideBySide) {
  char planes[] = "ab..cdABefCD..EF";
  zqyra_pic_tag picture{};
  // Width 2, height 3, stride 4: the first plane's rows begin at 0, 4 and 8, the second's at 6, 10
  // and 14. The last sample ends at 14 + 2 = 16, whereas 3 rows of 4 and 2 plane steps of 6 both
  // make 12, which would cut off EF.
  picture.image_info = {2, 3, 4, 0, 6, 0, 0, 0, 0, 0};
  picture.buffer_addr1 = {planes, planes + 6, nullptr};
  ASSERT_EQ(KEPO_Matrix_Create_FromZqyraPicImg(&matrix_, &picture, kKeep | KEPO_BUFFER_F_SIM), 0);
  ASSERT_EQ(KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(matrix_)), 16u);
  ASSERT_EQ(KEPO_Matrix_Read_HW(matrix_), 0);
  EXPECT_EQ(memcmp(KEPO_Matrix_Ptr2_HW(matrix_, nullptr), planes, 16), 0);
}

// With padded rows, the last row of V lies behind the matrix's last column.
TEST_F(Pictures, OneMatrixHoldsAllChromaOfPaddedRows) {
  // Stride 8 gives chroma rows of 4 bytes, so U begins at 16 and V at 20. The matrix has 2 + 1
  // rows of 4 columns, and its last row ends at 16 + 4 = 20, just before V. The buffer has to
  // reach 22, the length compared below.
  char frames[2][25] = {"abcd....efgh....uu..vv..", "ABCD....EFGH....UU..VV.."};
  for (char *const frame : frames) {
    zqyra_pic_tag picture{};
    picture.image_info = {4, 2, 8, 0, 0, 0, 0, 0, 0, 0};
    picture.buffer_addr1 = {frame, frame + 16, frame + 20};
    // Both frames go through one handle. The second is in upper case, so bytes left at the device
    // address from the first would fail the comparison.
    ASSERT_EQ(KEPO_Matrix_SmartCreate_FromZqyraPicImg(&matrix_, &picture, kKeep | KEPO_BUFFER_F_SIM), 0);
    ASSERT_EQ(KEPO_Matrix_Write(matrix_), 0);
    ASSERT_EQ(KEPO_Matrix_Read_HW(matrix_), 0);
    EXPECT_EQ(memcmp(KEPO_Matrix_Ptr2_HW(matrix_, nullptr), frame, 22), 0);
  }
}

TEST_F(Pictures, AStreamMayChangeItsFormat) {
  TestPicture nv12(kPictureForms[7], 12), next(kPictureForms[7], 12), i420(kPictureForms[0], 0);
  int mark = 0;
  ASSERT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image_, nv12.get(), kKeep), 0);
  KEPO_Image_SetUserData(image_, &mark);
  kepo_image_t const first = image_;
  // Counted once the image exists: the next call has to move it to another frame of the same form
  // without an allocation, with flag 0 and under the same handle.
  const int allocations = allocationCount();
  ASSERT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image_, next.get(), 0), 0);
  EXPECT_EQ(allocationCount(), allocations);
  EXPECT_EQ(image_, first);
  EXPECT_EQ(samples(yra::openImage(image_, yra::Access::read).planes[1], 1), next.samples(1));

  // Re-creation cannot add a third matrix. The colour space read below shows that the refusal came
  // before it was changed.
  EXPECT_EQ(KEPO_Image_ReCreate_FromZqyraPicImg(image_, i420.get()), -2);
  EXPECT_EQ(log_.failedCheck(), "num_matrix == 3");
  EXPECT_EQ(KEPO_Image_ColorSpace(image_), KEPO_YRA_COLORSPACE_YUV420SP);
  ASSERT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image_, i420.get(), kKeep), 0);
  EXPECT_EQ(samples(yra::openImage(image_, yra::Access::read).planes[2], 1), i420.samples(2));

  // With device addresses from now on.
  i420->buffer_addr2 = i420->buffer_addr1;
  EXPECT_EQ(KEPO_Image_ReCreate_FromZqyraPicImg(image_, i420.get()), -1);
  EXPECT_NE(log_.take().find("m_sync_buffer->re_create failed with ret = -1\n"), std::string::npos);
  EXPECT_EQ(KEPO_Matrix_Has_Ptr_HW(KEPO_Image_Matrix(image_, 0)), 0) << "as it was";
  ASSERT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image_, i420.get(), kKeep), 0);
  EXPECT_EQ(KEPO_Matrix_Has_Ptr_HW(KEPO_Image_Matrix(image_, 2)), 1);
  EXPECT_EQ(KEPO_Image_GetUserData(image_), &mark);

  // A refused frame leaves the image to its owner.
  i420->buffer_addr1.addr3 = nullptr;
  EXPECT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image_, i420.get(), kKeep), -1);
  EXPECT_EQ(KEPO_Image_Is_Valid(image_), 1);
}

// Chroma of any shape becomes planes of full size, with the last samples of a component as its edge.
TEST_F(Pictures, DescribedPicturesAreCopied) {
  // Pixels across and down that share one sample: {2, 1} halves the width and keeps every row.
  struct Ratio {
    uint32_t w, h;
  };
  const struct {
    uint32_t color_space;
    int width, height;
    std::vector<Ratio> ratios;
  } rows[] = {
      {189, 4, 4, {{1, 1}, {2, 2}, {2, 2}}},  {189, 7, 5, {{1, 1}, {2, 2}, {2, 1}}},
      {189, 64, 9, {{1, 1}, {4, 1}, {1, 4}}}, {189, 5, 5, {{1, 1}, {3, 5}, {5, 3}}},
      {188, 6, 4, {{1, 1}, {1, 2}, {1, 1}}},  {188, 6, 5, {{1, 1}, {1, 2}, {1, 1}}},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << ": " << row.width << "x" << row.height);
    clear();
    zqyra_pic_desc desc{{'Z', 'Q', 'I', 'V'}, 3, 1, 0, {}};
    zqvis_pic_v2_tag picture{};
    const int stride = row.width + 3;
    picture.image_info = {static_cast<uint32_t>(row.width),
                          static_cast<uint32_t>(row.height),
                          static_cast<uint32_t>(stride),
                          0,
                          row.color_space,
                          0,
                          0,
                          0,
                          0,
                          0};
    picture.desc = &desc;
    std::vector<uint8_t> components[3];
    for (int i = 0; i < 3; ++i) {
      const Ratio &ratio = row.ratios[i];
      desc.comp_info[i] = {ratio.w, ratio.h, static_cast<uint32_t>(stride), {}};
      // Ends with the last sample, without padding behind it, so reading a full last stride would
      // leave the vector. 7 x 5 with ratio {2, 1} takes (5 - 1) * 10 + 7 / 2 = 43 bytes.
      components[i].resize((row.height / ratio.h - 1) * stride + row.width / ratio.w);
      // 31 is odd, so 256 successive bytes all differ, and i shifts the pattern for each
      // component.
      for (size_t j = 0; j < components[i].size(); ++j) components[i][j] = static_cast<uint8_t>(j * 31 + i);
      picture.buffer_addr1[i] = components[i].data();
    }
    ASSERT_EQ(KEPO_Image_Create_FromZqyraPicV2Img(&image_, &picture, 0), 0);
    EXPECT_EQ(KEPO_Image_ColorSpace(image_), KEPO_YRA_COLORSPACE_YUV444);
    for (int i = 0; i < 3; ++i) {
      const Ratio &ratio = row.ratios[i];
      // As a device sees it.
      kepo_matrix_t const plane = KEPO_Image_Matrix(image_, i);
      ASSERT_EQ(KEPO_Matrix_Read_HW(plane), 0);
      ASSERT_EQ(KEPO_Matrix_Write_HW(plane), 0);
      const auto view = yra::readView<uint8_t>(plane);
      for (int y = 0; y < row.height; ++y) {
        for (int x = 0; x < row.width; ++x) {
          // Pixels behind the last whole group would ask for a sample that does not exist, so the
          // last one is repeated. Width 7 at ratio 2 has 3 samples: x = 6 gives 3, which becomes
          // 2. Height 9 at ratio 4 has 2 rows: y = 8 gives 2, which becomes 1.
          const int from_y = std::min<int>(y / ratio.h, row.height / ratio.h - 1);
          const int from_x = std::min<int>(x / ratio.w, row.width / ratio.w - 1);
          ASSERT_EQ(view.row(y)[x], components[i][from_y * stride + from_x]) << i << ": " << y << ", " << x;
        }
      }
    }
  }

  // Any other colour space of version 2 has the planes of version 1.
  clear();
  TestPicture nv12(kPictureForms[7], 12);
  zqvis_pic_v2_tag picture{};
  picture.image_info = nv12->image_info;
  picture.buffer_addr1[0] = nv12->buffer_addr1.addr1;
  picture.buffer_addr1[1] = nv12->buffer_addr1.addr2;
  ASSERT_EQ(KEPO_Image_Create_FromZqyraPicV2Img(&image_, &picture, kKeep), 0);
  // The frame's own address, so this time nothing was copied. desc stayed null, as colour space 12
  // needs no description.
  EXPECT_EQ(KEPO_Matrix_Ptr2(KEPO_Image_Matrix(image_, 1), nullptr), nv12->buffer_addr1.addr2);
}

}  // namespace
