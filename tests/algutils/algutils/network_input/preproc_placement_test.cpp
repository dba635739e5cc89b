// Where pictures go in a network's input, and the colour around them.
#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPadFill_c.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"
#include "sdk/core/env.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

using Numbers = std::vector<int>;

Numbers corners(const KEPO_Rect_t &rect) {
  return {rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y};
}

// Owns one image handle until destruction. Copying is ruled out because two owners would destroy
// the same handle twice; arrays built through the conversion merely borrow it and must not outlive
// the Image.
class Image {
 public:
  Image(int width, int height, int colorSpace) {
    EXPECT_EQ(KEPO_Image_Create(&image_, width, height, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 1), 0);
  }
  ~Image() { EXPECT_EQ(KEPO_Image_Destroy(image_), 0); }
  Image(const Image &) = delete;
  Image &operator=(const Image &) = delete;
  operator kepo_image_t() const { return image_; }

 private:
  kepo_image_t image_ = nullptr;
};

// A rectangle from the list wins and is picked by the fourth argument. Without a list, a fifth
// argument of 1 takes the whole picture and 0 the region set on the image. The last argument moves
// the start down to even numbers but keeps the size, so {3, 5}, {10, 12} becomes {2, 4}, {9, 11}.
TEST(Placement, TakesTheRectangleTheRegionOrAll) {
  const DataTypes services;
  const Image image(640, 480, KEPO_YRA_COLORSPACE_RGB);
  kepo_image_t const images[] = {image, image};
  const KEPO_Rect_t region{{10, 20}, {109, 119}}, rects[] = {{}, {{3, 5}, {10, 12}}};
  ASSERT_EQ(KEPO_Image_SetROI(image, &region), 0);
  KEPO_Rect_t rect;
  get_src_rect(&rect, images, rects, 1, 1, 1);
  EXPECT_EQ(corners(rect), (Numbers{2, 4, 9, 11}));
  get_src_rect(&rect, images, rects, 1, 0, 0);
  EXPECT_EQ(corners(rect), (Numbers{3, 5, 10, 12}));
  get_src_rect(&rect, images, nullptr, 0, 1, 0);
  EXPECT_EQ(corners(rect), (Numbers{0, 0, 639, 479}));
  get_src_rect(&rect, images, nullptr, 0, 0, 0);
  EXPECT_EQ(corners(rect), corners(region));

  uint32_t x, y, w, h;
  rect_to_roi(&rects[1], 1, &x, &y, &w, &h);
  EXPECT_EQ((Numbers{int(x), int(y), int(w), int(h)}), (Numbers{2, 4, 8, 8}));
}

TEST(Placement, KeepsThePicturesShape) {
  // The expected numbers are x, y, width and height. Mode 0 stretches; the others keep the
  // proportions and leave the free space on both sides (1), before the picture (2) or behind it
  // (3). For 1920 x 1080 in 640 x 640 the height is 640 * 1080 / 1920 = 360, which leaves 280, or
  // 140 on either side. Align turns (642 - 360) / 2 = 141 into 140. In the last row 65536 * 65536
  // no longer fits into 32 bits.
  const struct {
    int mode, align, srcWidth, srcHeight;
    uint32_t dstWidth, dstHeight;
    Numbers expected;
  } rows[] = {
      {0, 0, 1920, 1080, 640, 640, {0, 0, 640, 640}},
      {1, 0, 1920, 1080, 640, 640, {0, 140, 640, 360}},
      {2, 0, 1920, 1080, 640, 640, {0, 280, 640, 360}},
      {3, 0, 1920, 1080, 640, 640, {0, 0, 640, 360}},
      {1, 0, 1080, 1920, 640, 640, {140, 0, 360, 640}},
      {1, 1, 1080, 1920, 642, 640, {140, 0, 360, 640}},
      {3, 0, 1080, 1920, 640, 640, {0, 0, 360, 640}},
      {1, 0, 1920, 1080, 640, 360, {0, 0, 640, 360}},
      {1, 1, 200, 100, 64, 64, {0, 16, 64, 32}},
      {1, 0, 100, 0, 64, 64, {0, 32, 64, 0}},
      {1, 0, 0, 0, 64, 64, {0, 0, 0, 64}},
      {1, 0, 65536, 65536, 65536, 65536, {0, 0, 65536, 65536}},
  };
  for (const auto &row : rows) {
    uint32_t x, y, w, h;
    calc_fixed_scale_rect(row.mode, row.align, row.srcWidth, row.srcHeight, row.dstWidth, row.dstHeight, &x, &y, &w,
                          &h);
    EXPECT_EQ((Numbers{int(x), int(y), int(w), int(h)}), row.expected) << &row - rows;
  }
}

// The order of scaling and conversion decides which side is aligned. From 2 to 4 the source is
// aligned either way, the destination only if conversion comes last. From 4 to 2 the destination
// is aligned either way, the source only if conversion comes first.
TEST(Placement, AlignsWhatSharesChroma) {
  const struct {
    int from, to;
    uint32_t convertsFirst;
    uint32_t src, dst;
  } rows[] = {{2, 1, 0, 0, 0}, {4, 5, 0, 0, 0}, {2, 4, 1, 1, 0},  {2, 4, 0, 1, 1},
              {4, 2, 1, 1, 1}, {4, 2, 0, 0, 1}, {102, 4, 0, 0, 0}};
  for (const auto &row : rows) {
    uint32_t src, dst;
    get_cvt_flags(&src, &dst, row.from, row.to, row.convertsFirst);
    EXPECT_EQ(src, row.src) << &row - rows;
    EXPECT_EQ(dst, row.dst) << &row - rows;
  }
}

// With a stride of 640, a crop at 4, 6 moves the first plane by 6 * 640 + 4 = 3844 bytes, or by
// 3840 + 12 = 3852 at three bytes a pixel. Halved chroma moves by 3 * 640 + 2 = 1922 in separate
// planes and by 1920 + 4 = 1924 when interleaved. An offset of 0 marks an absent plane, whose null
// address must stay null.
TEST(Placement, CropsEveryPlane) {
  const struct {
    uint32_t colorSpace;
    Numbers offsets;
  } rows[] = {{0, {3844, 1922, 1922}}, {3, {3844, 0, 0}},  {12, {3844, 1924, 0}},
              {8, {3852, 0, 0}},       {14, {3856, 0, 0}}, {16, {3844, 3844, 3844}}};
  for (const auto &row : rows) {
    SCOPED_TRACE(row.colorSpace);
    uint8_t memory[1];
    zqyra_pic_tag picture{};
    picture.image_info.stride = picture.image_info.uv_stride = 640;
    picture.image_info.color_space = row.colorSpace;
    picture.buffer_addr1 = {memory, row.offsets[1] ? memory : nullptr, row.offsets[2] ? memory : nullptr};
    crop_picture(&picture, 4, 6, 32, 16);
    EXPECT_EQ(picture.image_info.width, 32u);
    EXPECT_EQ(picture.image_info.height, 16u);
    const void *const planes[] = {picture.buffer_addr1.addr1, picture.buffer_addr1.addr2, picture.buffer_addr1.addr3};
    for (int i = 0; i < 3; ++i) {
      const void *const expected = row.offsets[i] ? memory + row.offsets[i] : nullptr;
      EXPECT_EQ(planes[i], expected) << i;
    }
    EXPECT_EQ(picture.buffer_addr2.addr1, nullptr);
  }
}

TEST(Placement, TellsWhatBorderThereMayBe) {
  const DataTypes services;
  const Image nv12(64, 32, KEPO_YRA_COLORSPACE_YUV420SP), rgb(64, 32, KEPO_YRA_COLORSPACE_RGB);
  CNNPreProcessCscParam csc{};
  CNNPreProcessParam param{};
  zqyra_alg_utils_cnnpre_param_tag ctrl{};
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_RGB;
  // Reads what earlier lines left in param and csc, so the order of the checks matters. With a
  // fixed scale, NV12 gives 2 while it still has to become RGB, and 1 if it is converted first.
  // Once csc_param is set, its is_fixed_scale counts instead of default_fixed_scale.
  const auto result = [&](kepo_image_t image) {
    set_dst_fill_flag(&image, &param, &ctrl);
    return ctrl.dst_fill_result;
  };
  EXPECT_EQ(result(nv12), 0u);
  param.default_fixed_scale = 1;
  EXPECT_EQ(result(nv12), 2u);
  EXPECT_EQ(result(rgb), 1u);
  param.csc_param = &csc;
  EXPECT_EQ(result(nv12), 0u);
  csc.is_fixed_scale = csc.is_cvt_first = 1;
  EXPECT_EQ(result(nv12), 1u);

  kepo_image_t const same[] = {nv12, nv12}, different[] = {nv12, rgb};
  EXPECT_EQ(allImagesShareBuffers(same, 2), 1);
  EXPECT_EQ(allImagesShareBuffers(same, 1), 0);
  EXPECT_EQ(allImagesShareBuffers(different, 2), 0);
}

// A picture of 8 x 6 pixels, its planes one behind the other, with a gap after each row.
struct Canvas : zqyra_pic_tag {
  // The widest row takes 8 * 4 = 32 bytes, which leaves a gap of 8 in the stride. No test expects
  // 0xEE as a colour, so a byte that still holds it was not painted.
  static constexpr uint32_t kStride = 40, kPlane = 6 * kStride, kUntouched = 0xEE;

  // The plane addresses point into this object's own vector. A copy would still point at the first
  // object's bytes, so pass a Canvas by pointer or reference.
  explicit Canvas(uint32_t colorSpace) : zqyra_pic_tag{}, bytes(3 * kPlane, kUntouched) {
    image_info.width = 8;
    image_info.height = 6;
    image_info.stride = image_info.uv_stride = kStride;
    image_info.color_space = colorSpace;
    buffer_addr1 = {bytes.data(), bytes.data() + kPlane, bytes.data() + 2 * kPlane};
  }
  Numbers at(int plane, int x, int y, int size) const {
    const uint8_t *const first = &bytes[plane * kPlane + y * kStride + x * size];
    return Numbers(first, first + size);
  }

  std::vector<uint8_t> bytes;
};

TEST(PadFill, PaintsEveryColourSpaceAroundThePicture) {
  constexpr uint32_t colour = 0x204060;  // R 0x60, G 0x40, B 0x20
  const struct {
    uint32_t colorSpace;
    std::vector<Numbers> planes;
    int shift;
  } rows[] = {
      {8, {{0x60, 0x40, 0x20}}, 0},      {17, {{0x20, 0x40, 0x60}}, 0},
      {16, {{0x60}, {0x40}, {0x20}}, 0}, {18, {{0x20}, {0x40}, {0x60}}, 0},
      {14, {{0, 0x60, 0x40, 0x20}}, 0},  {21, {{0x60, 0x40, 0x20, 0}}, 0},
      {23, {{0x20, 0x40, 0x60, 0}}, 0},  {3, {{76}}, 0},
      {0, {{76}, {109}, {144}}, 1},      {12, {{76}, {109, 144}}, 1},
      {15, {{76}, {144, 109}}, 1},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(row.colorSpace);
    Canvas canvas(row.colorSpace);
    ASSERT_EQ(fillFixedScalePadAreas(&canvas, 2, 2, 4, 2, colour, 1, 0), 0);
    for (size_t plane = 0; plane < row.planes.size(); ++plane) {
      // Halved chroma planes have a halved free area too: x from 2 to 5 and y from 2 to 3 become x
      // from 1 to 2 and y = 1.
      const int size = row.planes[plane].size(), shift = plane ? row.shift : 0;
      for (int y = 0; y < 6 >> shift; ++y) {
        for (int x = 0; x < 8 >> shift; ++x) {
          const bool isFree = x >= 2 >> shift && x < 6 >> shift && y >= 2 >> shift && y < 4 >> shift;
          const Numbers expected = isFree ? Numbers(size, Canvas::kUntouched) : row.planes[plane];
          ASSERT_EQ(canvas.at(plane, x, y, size), expected) << "plane " << plane << ", " << x << ", " << y;
        }
        ASSERT_EQ(canvas.at(plane, 8 >> shift, y, size)[0], int(Canvas::kUntouched)) << "behind the row";
      }
    }
  }
}

TEST(PadFill, ChoosesTheMatrixByModeAndEnvironment) {
  AlgLogCapture log;
  // Black is 16 in mode 1 but 0 in mode 2, and white is 235 in mode 1 but 255 in mode 3. Mode 9
  // keeps grey at 128, where the narrow range would give about 126. The variable counts in
  // capitals: red's luma drops to 54 for BT709 and stays 76 for bt709.
  const struct {
    uint32_t colour, mode;
    const char *variable;
    Numbers samples;
  } rows[] = {
      {0x000000, 1, nullptr, {16, 128, 128}},  {0x000000, 2, nullptr, {0, 128, 128}},
      {0xFFFFFF, 1, nullptr, {235, 128, 128}}, {0xFFFFFF, 3, nullptr, {255, 128, 128}},
      {0x0000FF, 2, nullptr, {76, 84, 255}},   {0x0000FF, 2, "BT709", {54, 99, 255}},
      {0x0000FF, 2, "bt709", {76, 84, 255}},   {0x808080, 9, nullptr, {128, 128, 128}},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(&row - rows);
    if (row.variable) yra::env::set("IMAGE_DECODE_CSC_MODE", row.variable);
    Canvas canvas(ZQYRA_COLORSPACE_I420);
    EXPECT_EQ(fillFixedScalePadAreas(&canvas, 2, 2, 2, 2, row.colour, row.mode, 1), 0);
    // These samples lie inside the 2 x 2 picture at 2, 2. They are painted because the last
    // argument is 1; with 0 the picture's area stays free.
    EXPECT_EQ((Numbers{canvas.at(0, 3, 3, 1)[0], canvas.at(1, 1, 1, 1)[0], canvas.at(2, 1, 1, 1)[0]}), row.samples);
    yra::env::unset("IMAGE_DECODE_CSC_MODE");
  }
}

TEST(PadFill, TellsTheColourInYuv) {
  AlgLogCapture log;
  CNNPreProcessCscParam csc{};
  csc.fill_color = 0x204060;
  const Canvas rgb(ZQYRA_COLORSPACE_BGR24P), yuv(ZQYRA_COLORSPACE_I422);
  uint32_t colour = 0;
  EXPECT_EQ(get_yuv_fill_color(&csc, &yuv, &colour), 0);
  EXPECT_EQ(colour, 76u | 109 << 8 | 144 << 16);
  csc.csc_mode = 5;
  EXPECT_EQ(get_yuv_fill_color(&csc, &yuv, &colour), -1);
  // An RGB picture gets the colour unchanged, and the mode 5 that was just refused for YUV does
  // not matter.
  EXPECT_EQ(get_yuv_fill_color(&csc, &rgb, &colour), 0);
  EXPECT_EQ(colour, csc.fill_color);
  EXPECT_EQ(get_yuv_fill_color(&csc, nullptr, &colour), -1);
}

TEST(PadFill, RefusesBeforeItPaints) {
  AlgLogCapture log;
  Canvas abgr(ZQYRA_COLORSPACE_ABGR), gray(ZQYRA_COLORSPACE_GRAY), nv12(ZQYRA_COLORSPACE_NV12);
  EXPECT_EQ(fillFixedScalePadAreas(&abgr, 0, 0, 2, 2, 0, 1, 0), -300);
  EXPECT_NE(log.take().find("not support fill color : 22 only support 11 colors\n"), std::string::npos);
  EXPECT_EQ(fillFixedScalePadAreas(&gray, 0, 0, 2, 2, 0, 5, 0), -1);
  EXPECT_NE(log.take().find("not support csc mode: 5\n"), std::string::npos);
  nv12.buffer_addr1.addr2 = nullptr;
  EXPECT_EQ(fillFixedScalePadAreas(&nv12, 0, 0, 2, 2, 0, 1, 0), -1);
  for (const Canvas *canvas : {&abgr, &gray, &nv12}) {
    EXPECT_EQ(canvas->bytes, std::vector<uint8_t>(canvas->bytes.size(), Canvas::kUntouched));
  }
}

}  // namespace
