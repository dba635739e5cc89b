// Pictures that say what is not so. Each is refused with its condition in the log, and nothing is made, read or
// written.
#include <gtest/gtest.h>

#include <functional>

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/algutils/kepo/picture_forms.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Supplies handles that are not null yet fail the validity check, and looks up refusals in the
// captured log.
class PictureRefusals : public testing::Test {
 protected:
  // The handle points to zeroed memory of the fixture, so a validity check has real bytes to look
  // at. It also serves as a starting value that a refusing creator has to replace with null.
  template <class Handle>
  Handle damaged() {
    return reinterpret_cast<Handle>(zeros_);
  }
  // Looks for a part of the log only, and takes the log so that the next search starts afresh.
  void expectLogged(const char *text) { EXPECT_NE(log_.take().find(text), std::string::npos) << text; }

  const DataTypes services_;
  AlgLogCapture log_;

 private:
  alignas(16) uint8_t zeros_[256] = {};
};

// Codes without a form, such as 24 or 99, get the first one. Such a picture then has three proper
// planes, and only the code or the damage can be the reason for its refusal.
const PictureForm &formOf(uint32_t color_space) {
  for (const PictureForm &form : kPictureForms) {
    for (const uint32_t code : form.color_spaces) {
      if (code == color_space) return form;
    }
  }
  return kPictureForms[0];
}

TEST_F(PictureRefusals, Pictures) {
  using Damage = std::function<void(zqyra_pic_tag &)>;
  // Makes a damage that sets the device addresses from plain numbers. They are not memory, which
  // is fine as long as the picture is refused before anything is read through them.
  const auto addresses = [](auto... planes) {
    return [=](zqyra_pic_tag &picture) { picture.buffer_addr2 = {reinterpret_cast<void *>(planes)...}; };
  };
  const char *const width = "\"width > 0 && width <= 65536\"", *const height = "\"height > 0 && height <= 65536\"";
  // The step text stops early on purpose, since the logged condition goes on behind it.
  const char *const stride = "\"yra_img->image_info.stride >= width\"", *const step = "\"step >= cols * element_size";
  // Each row spoils one thing. Code 99 is unknown too, yet its rows expect the stride or address
  // condition, so those come before the colour space. Strides are one short of a row, such as 35
  // for 36 bytes or 5 for 6 bytes of chroma. A height of 1 halves to 0 chroma rows, hence the
  // refusal of plane 1.
  const struct {
    int status;
    uint32_t color_space;
    Damage damage;
    const char *condition;
  } rows[] = {
      {-2, 12, [](auto &p) { p.image_info.width = 0; }, width},
      {-2, 12, [](auto &p) { p.image_info.width = 65537; }, width},
      {-2, 12, [](auto &p) { p.image_info.width = 0x80000001; }, width},
      {-2, 12, [](auto &p) { p.image_info.height = 0; }, height},
      {-2, 12, [](auto &p) { p.image_info.height = 0xFFFFFFFF; }, height},
      {-2, 99, [](auto &p) { p.image_info.stride = 11; }, stride},
      {-2, 99, [](auto &p) { p.image_info.stride = 0xFFFFFFFF; }, stride},
      {-2, 99, [](auto &p) { p.buffer_addr1 = {}; },
       "buffer_addr1.addr1 != NULL || yra_img->buffer_addr2.addr1 != NULL\""},
      {-1, 24, [](auto &) {}, "unknown color_space = 24\n"},
      {-1, 27, [](auto &) {}, "unknown color_space = 27\n"},
      {-1, 188, [](auto &) {}, "unknown color_space = 188\n"},
      {-1, 0xFFFFFFFF, [](auto &) {}, "unknown color_space = -1\n"},
      {-1, 8, [](auto &p) { p.image_info.stride = 35; }, step},
      {-1, 13, [](auto &p) { p.image_info.stride = 23; }, step},
      {-1, 12, [](auto &p) { p.image_info.uv_stride = 11; }, step},
      {-1, 0, [](auto &p) { p.image_info.uv_stride = 5; }, step},
      {-1, 0, [](auto &p) { p.image_info.uv_stride = 0x80000000; }, step},
      {-1, 12, [](auto &p) { p.image_info.height = 1; }, "\"rows > 0 && cols > 0\" of plane 1"},
      {-1, 12, [](auto &p) { p.buffer_addr1.addr2 = nullptr; }, "\"plane[i].ptr || !plane[0].ptr\" of plane 1"},
      {-1, 0, [](auto &p) { p.buffer_addr1.addr3 = nullptr; }, "\"plane[i].ptr || !plane[0].ptr\" of plane 2"},
      {-1, 0, addresses(4096, 8192, 0), "\"plane[i].ptr_HW || !plane[0].ptr_HW\" of plane 2"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << ": " << row.condition);
    TestPicture picture(formOf(row.color_space), row.color_space);
    row.damage(picture);
    // The same damaged picture in the second structure, which holds its plane addresses in arrays.
    zqvis_pic_v2_tag second{};
    second.image_info = picture->image_info;
    const zqyra_pic_addr_tag &cpu = picture->buffer_addr1, &device = picture->buffer_addr2;
    second.buffer_addr1[0] = cpu.addr1, second.buffer_addr1[1] = cpu.addr2, second.buffer_addr1[2] = cpu.addr3;
    second.buffer_addr2[0] = device.addr1, second.buffer_addr2[1] = device.addr2, second.buffer_addr2[2] = device.addr3;

    // Starts as a broken handle, so the null afterwards must come from the refusing call.
    kepo_image_t image = damaged<kepo_image_t>();
    EXPECT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image, picture.get(), KEPO_BUFFER_F_READ_KEEP), row.status);
    EXPECT_EQ(image, nullptr);
    expectLogged(row.condition);
    // The handle is null by now, so this takes the path of a first creation and has to give the
    // same status.
    EXPECT_EQ(KEPO_Image_SmartCreate_FromZqyraPicImg(&image, picture.get(), KEPO_BUFFER_F_READ_KEEP), row.status);
    log_.take();
    // The second structure knows code 188 as a picture with its own chroma planes, so the refusal
    // as unknown does not hold there.
    if (row.color_space != 188) {
      // Refusals arrive here as -1 even where the first structure gives -2, but the logged
      // condition is the same.
      EXPECT_EQ(KEPO_Image_Create_FromZqyraPicV2Img(&image, &second, KEPO_BUFFER_F_READ_KEEP), -1);
      EXPECT_EQ(image, nullptr);
      expectLogged(row.condition);
    }
    kepo_matrix_t matrix = damaged<kepo_matrix_t>();
    // Only a negative status is asked for, because the matrix path need not fail with the same
    // code as the image path.
    EXPECT_LT(KEPO_Matrix_Create_FromZqyraPicImg(&matrix, picture.get(), KEPO_BUFFER_F_READ_KEEP), 0);
    EXPECT_EQ(matrix, nullptr);
    log_.take();
  }
}

TEST_F(PictureRefusals, HandlesAndParameters) {
  TestPicture nv12(formOf(12), 12);
  zqyra_pic_tag out;
  // A recognisable pattern, so that a write to any field shows in the comparison at the end.
  memset(&out, 0x5A, sizeof out);
  const zqyra_pic_tag before = out;
  zqvis_pic_v2_tag out2;
  kepo_image_t image = nullptr, broken = damaged<kepo_image_t>();
  kepo_matrix_t matrix = nullptr, cube = nullptr, brokenMatrix = damaged<kepo_matrix_t>();
  ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image, nv12.get(), KEPO_BUFFER_F_READ_KEEP), 0);
  // The four-dimensional matrix has 2 items of one channel with 48 by 64 elements, and the other
  // one adds a dimension of 3. Index 2 is therefore the first invalid item in both.
  const int sizes[] = {2, 1, 48, 64}, five[] = {2, 1, 3, 48, 64};
  ASSERT_EQ(KEPO_Matrix_Create2(&matrix, 4, sizes, nullptr, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  ASSERT_EQ(KEPO_Matrix_Create2(&cube, 5, five, nullptr, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  // Corners are inclusive, so a 12 by 6 picture allows x up to 11 and y up to 5. Two of these go
  // one too far, one starts at -2, and the thin one has equal x values, which counts as empty.
  const KEPO_Rect_t thin{{2, 2}, {2, 5}}, wide{{0, 0}, {12, 5}}, high{{0, 0}, {11, 6}}, left{{-2, 0}, {5, 5}};
  // These helpers fix the arguments that a row does not vary, so each row shows just the one that
  // is wrong.
  const auto view = [&](kepo_image_t from, zqyra_pic_tag *to, uint32_t flag) {
    return KEPO_Image_Construct_ZqyraPicImg(from, to, flag, 0);
  };
  const auto rect = [&](const KEPO_Rect_t *region) {
    return KEPO_Image_Construct_ZqyraPicImg_Rect(image, &out, 1, region);
  };
  const auto item = [&](kepo_matrix_t from, uint32_t flag, int index, uint32_t color_space) {
    return KEPO_Matrix_Construct_ZqyraPicImg_Index4d(from, &out, flag, index, color_space);
  };
  const auto item5 = [&](kepo_matrix_t from, int num, int d, uint32_t color_space) {
    return KEPO_Matrix_Construct_ZqyraPicImg_Index5d(from, &out, 1, num, d, color_space);
  };
  // Flag 4 contains none of the accepted bits, while 0x11 and 0x12 contain one that is not
  // accepted, and each case has its own check. The matrix has a single channel in both shape and
  // element type, so neither the planar colour space with three channels nor the one with four can
  // be formed from it.
  const struct {
    // Calls are stored and run later in the loop, so each condition is read from the log right
    // after its own call.
    std::function<int()> call;
    const char *condition;
  } rows[] = {
      {[&] { return KEPO_Image_Create_FromZqyraPicImg(nullptr, nv12.get(), 0); }, "image != NULL"},
      {[&] { return KEPO_Image_SmartCreate_FromZqyraPicImg(&image, nullptr, 0); }, "yra_img != NULL"},
      {[&] { return KEPO_Image_SmartCreate_FromZqyraPicImg(&broken, nv12.get(), 0); }, "KEPO_Image_Is_Valid(image)"},
      {[&] { return KEPO_Image_ReCreate_FromZqyraPicImg(nullptr, nv12.get()); }, "image != NULL"},
      {[&] { return KEPO_Image_ReCreate_FromZqyraPicImg(broken, nv12.get()); }, "KEPO_Image_Is_Valid(image)"},
      {[&] { return KEPO_Image_Create_FromZqyraPicV2Img(nullptr, &out2, 0); }, "image != NULL"},
      {[&] { return KEPO_Matrix_Create_FromZqyraPicImg(nullptr, nv12.get(), 0); }, "matrix != NULL"},
      {[&] { return KEPO_Matrix_SmartCreate_FromZqyraPicImg(&brokenMatrix, nv12.get(), 0); },
       "KEPO_Matrix_Is_Valid(matrix)"},
      {[&] { return KEPO_Matrix_ReCreate_FromZqyraPicImg(matrix, nullptr); }, "yra_img != NULL"},

      {[&] { return view(broken, &out, 1); }, "KEPO_Image_Is_Valid(image) != 0"},
      {[&] { return view(image, nullptr, 1); }, "yra_img != NULL"},
      {[&] { return view(image, &out, 4); }, "(flag & flag_mask) != 0"},
      {[&] { return view(image, &out, 0x11); }, "(flag & flag_mask) == 0"},
      {[&] { return rect(nullptr); }, "pRect != NULL"},
      {[&] { return rect(&thin); }, "pRect->ul.x < pRect->lr.x && pRect->ul.y < pRect->lr.y"},
      {[&] { return rect(&wide); }, "pRect->ul.x >= 0 && pRect->lr.x < img_width"},
      {[&] { return rect(&left); }, "pRect->ul.x >= 0 && pRect->lr.x < img_width"},
      {[&] { return rect(&high); }, "pRect->ul.y >= 0 && pRect->lr.y < img_height"},
      {[&] { return KEPO_Image_Construct_ZqyraPicV2Img(image, nullptr, 1, 0); }, "yra_img != NULL"},

      {[&] { return item(brokenMatrix, 1, 0, 0); }, "KEPO_Matrix_Is_Valid(mat[i]) != 0"},
      {[&] { return item(cube, 1, 0, 0); }, "KEPO_Matrix_Ndims(mat[i]) == 4"},
      {[&] { return KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(nullptr, 1, &out, 1, 0, 0); },
       "mat != NULL && mat_num > 0"},
      {[&] { return item(matrix, 0x12, 0, 0); }, "(flag & flag_mask) == 0"},
      {[&] { return item(matrix, 1, 2, 0); }, "index < number"},
      {[&] { return item(matrix, 1, -1, 0); }, "index >= 0"},
      {[&] { return item(matrix, 1, 0, KEPO_YRA_COLORSPACE_RGBP); },
       "channel >= 3 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1"},
      {[&] { return item(matrix, 1, 0, KEPO_YRA_COLORSPACE_RGBA); },
       "(channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 4) || "
       "(channel == 4 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1)"},
      {[&] { return item5(matrix, 0, 0, 0); }, "KEPO_Matrix_Ndims(mat) == 5"},
      {[&] { return item5(cube, 2, 0, 0); }, "num < number"},
      {[&] { return item5(cube, 0, 3, 0); }, "d < depth"},
      {[&] { return item5(cube, 0, -1, 0); }, "num >= 0 && d >= 0"},
  };
  for (const auto &row : rows) {
    // Wrong arguments give -2 throughout, and the condition tells which check stopped the call.
    EXPECT_EQ(row.call(), -2) << row.condition;
    EXPECT_EQ(log_.failedCheck(), row.condition);
  }
  EXPECT_EQ(memcmp(&out, &before, sizeof out), 0) << "nothing was written";
  // The handles used in refused calls must still be valid here. The broken ones are not destroyed,
  // as they point into the fixture.
  KEPO_Image_Destroy(image);
  KEPO_Matrix_Destroy(matrix);
  KEPO_Matrix_Destroy(cube);
}

// Their chroma has a shape of its own, so that they are copied.
TEST_F(PictureRefusals, DescribedPictures) {
  // One block of 8 by 4 bytes serves for all three planes, which may overlap because these
  // pictures are refused before being copied.
  std::vector<uint8_t> samples(8 * 4);
  using Damage = std::function<void(zqvis_pic_v2_tag &, zqyra_pic_desc &)>;
  // Ratios divide the size, so 0 has to be caught first, and 8 / 9 leaves 0 columns. A component
  // count of -1 passes the upper limit of 4 and is stopped by the comparison with the 3 planes.
  // The row with format 2 spoils the magic as well and still expects the message about the format.
  const struct {
    int status;
    uint32_t color_space;
    Damage damage;
    const char *condition;
  } rows[] = {
      {-2, 189, [](auto &p, auto &) { p.desc = nullptr; }, "\"desc != NULL\""},
      {-2, 189, [](auto &p, auto &) { p.image_info.width = 1 << 17; }, "\"width > 0 && width <= 65536\""},
      {-1, 189, [](auto &, auto &d) { d.format = 2, d.magic[0] = 0; }, "only support YUV formate, current is 2\n"},
      {-1, 189, [](auto &, auto &d) { d.magic[3] = 'v'; }, "magiv_num not equal ZQIV\n"},
      {-2, 189, [](auto &, auto &d) { d.component_num = 5; }, "\"component_num <= 4\""},
      {-1, 189, [](auto &, auto &d) { d.component_num = -1; }, "current component_num is -1, matrix_num is 3\n"},
      {-2, 189, [](auto &, auto &d) { d.comp_info[2].sampling_ratio_h = 0; }, "sampling_ratio_h != 0\""},
      {-2, 189, [](auto &, auto &d) { d.comp_info[1].sampling_ratio_w = 0; }, "sampling_ratio_w != 0\""},
      {-2, 189, [](auto &, auto &d) { d.comp_info[1].sampling_ratio_w = 9; }, "\"cols > 0 && rows > 0\""},
      {-2, 189, [](auto &, auto &d) { d.comp_info[1].sampling_ratio_h = 0xFFFFFFFF; }, "\"cols > 0 && rows > 0\""},
      {-2, 189, [](auto &, auto &d) { d.comp_info[0].stride = 7; }, "\"stride >= cols\""},
      {-2, 189, [](auto &p, auto &) { p.buffer_addr1[2] = nullptr; }, "\"yra_img->buffer_addr1[i] != NULL\""},
      {-2, 188, [](auto &p, auto &) { p.buffer_addr1[1] = nullptr; }, "\"yra_img->buffer_addr1[i] != NULL\""},
      {-2, 188, [](auto &p, auto &) { p.image_info.stride = 7; }, "\"stride >= cols\""},
      {-2, 188, [](auto &p, auto &) { p.image_info.height = 1; }, "\"cols > 0 && rows > 0\""},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << ": " << row.condition);
    // Built anew for each row, because a damage may change the description as well as the picture.
    // Undamaged, it has a full plane and two with both ratios 2, so 4 by 2 samples each.
    zqyra_pic_desc desc{{'Z', 'Q', 'I', 'V'}, 3, 1, 0, {{1, 1, 8, {}}, {2, 2, 8, {}}, {2, 2, 8, {}}}};
    zqvis_pic_v2_tag picture{};
    picture.image_info = {8, 4, 8, 0, row.color_space, 0, 0, 0, 0, 0};
    picture.desc = &desc;
    for (int i = 0; i < 3; ++i) picture.buffer_addr1[i] = samples.data();
    // Runs last, after the description and addresses are set, or they would overwrite the damage.
    row.damage(picture, desc);
    // As above, a broken start value proves that the refusal itself clears the handle.
    kepo_image_t image = damaged<kepo_image_t>();
    EXPECT_EQ(KEPO_Image_Create_FromZqyraPicV2Img(&image, &picture, 0), row.status);
    EXPECT_EQ(image, nullptr);
    expectLogged(row.condition);
  }
}

}  // namespace
