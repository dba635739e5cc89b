#include "platform/novatek/image_ops.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/host/device_memory.h"
#include "platform/novatek/block.h"
#include "platform/novatek/environment.h"
#include "tests/support/platform.h"

namespace {

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

// An NV12 or gray picture, seen as the engines see it. Its chroma plane has a stride and a place of its own.
struct Picture : zqyra_pic_tag {
  Picture(uint32_t width, uint32_t height, uint32_t colorSpace = ZQYRA_COLORSPACE_NV12, uint32_t uvStride = 0,
          uint32_t gap = 0)
      : zqyra_pic_tag{} {
    image_info.width = width;
    image_info.height = height;
    image_info.stride = width;
    image_info.color_space = colorSpace;
    image_info.uv_stride = uvStride;
    const uint32_t chroma = width * height + gap, chromaStride = uvStride ? uvStride : width;
    EXPECT_EQ(block.allocate(chroma + chromaStride * height / 2, "picture"), 0);
    memset(&at(0), 0, chroma + chromaStride * height / 2);
    const uint64_t virt = block.memory().virt, phys = block.memory().phys;
    buffer_addr1 = {reinterpret_cast<void *>(virt), reinterpret_cast<void *>(virt + chroma), nullptr};
    buffer_addr2 = {reinterpret_cast<void *>(phys), reinterpret_cast<void *>(phys + chroma), nullptr};
  }

  uint8_t &at(size_t offset) const {
    return *nvt_host::deviceView(block.memory().phys + offset, block.memory().size - offset);
  }
  uint8_t &luma(uint32_t x, uint32_t y) const { return at(y * image_info.stride + x); }
  uint8_t &chroma(uint32_t x, uint32_t y) const {
    const auto plane = static_cast<uint8_t *>(buffer_addr1.addr2) - static_cast<uint8_t *>(buffer_addr1.addr1);
    return at(plane + y * (image_info.uv_stride ? image_info.uv_stride : image_info.stride) + x);
  }
  // Every sample tells its place.
  const Picture &numbered() const {
    for (uint32_t y = 0; y < image_info.height; ++y) {
      for (uint32_t x = 0; x < image_info.width; ++x) {
        luma(x, y) = x + 3 * y;
        if (y % 2 == 0) chroma(x, y / 2) = 100 + x + 3 * y;
      }
    }
    return *this;
  }

  nvt::Block block;
};

class ImageOps : public testing::Test {
 protected:
  ImageOps() {
    setenv("SDK_NPU_PRINT_LEVEL", "4", 1);
    Environment::env_init();
  }
  ~ImageOps() override {
    unsetenv("SDK_NPU_PRINT_LEVEL");
    Environment::env_init();
  }

  // The call refuses, says so, and leaves the engines alone.
  template <class Call>
  static void refuses(const std::string &line, Call call) {
    SCOPED_TRACE(line);
    nvt_host::reset();
    CaptureStdout();
    EXPECT_EQ(call(), -1);
    EXPECT_NE(GetCapturedStdout().find(line + "\n"), std::string::npos);
    EXPECT_EQ(nvt_host::calls(), 0u);
  }

  const Platform platform_;
};

TEST_F(ImageOps, ResizeTakesAndGivesRegionsOfBothPlanes) {
  const Picture src(64, 32, ZQYRA_COLORSPACE_NV12, 80, 64), dst(64, 32, ZQYRA_COLORSPACE_NV12, 72, 128);
  src.numbered();
  const nvt_roi_t from[] = {{8, 4, 39, 19}}, to[] = {{16, 8, 47, 23}};
  ASSERT_EQ(ImageResizeNue2_ROI(&src, from, &dst, to, 1), 0);
  EXPECT_EQ(dst.luma(16, 8), src.luma(8, 4));
  EXPECT_EQ(dst.luma(47, 23), src.luma(39, 19));
  EXPECT_EQ(dst.chroma(16, 4), src.chroma(8, 2));
  EXPECT_EQ(dst.chroma(47, 11), src.chroma(39, 9));
  for (const uint8_t outside : {dst.luma(15, 8), dst.luma(48, 23), dst.chroma(16, 3), dst.chroma(48, 11)}) {
    EXPECT_EQ(outside, 0);
  }

  nvt_host::failCalls("vendor_ai3_op_do_preprocess", 1, 1, 9);
  const Picture *pictures[] = {&src, &dst};
  zqyra_pic_tag sources[] = {*pictures[0], *pictures[0]}, destinations[] = {*pictures[1], *pictures[1]};
  EXPECT_EQ(ImageResizeNue2_ROI(sources, nullptr, destinations, nullptr, 2), 9);
}

TEST_F(ImageOps, ResizeKnowsTheLimitsOfItsEngine) {
  const auto picture = [](uint32_t width, uint32_t height, uint32_t colorSpace = ZQYRA_COLORSPACE_NV12) {
    zqyra_pic_tag result{};
    result.image_info.width = result.image_info.stride = width;
    result.image_info.height = height;
    result.image_info.color_space = colorSpace;
    result.buffer_addr1.addr1 = result.buffer_addr1.addr2 = &result;  // never followed
    result.buffer_addr2 = result.buffer_addr1;
    return result;
  };
  const zqyra_pic_tag large = picture(4096, 2160), small = picture(640, 360);
  EXPECT_EQ(NUE2_ResizeCheckParam(&large, &small, 0), 0);
  zqyra_pic_tag oddStride = small, noVirt = small, noPhys = small, noChroma = small;
  ++oddStride.image_info.stride;
  noVirt.buffer_addr1.addr1 = nullptr;
  noPhys.buffer_addr2.addr1 = nullptr;
  noChroma.buffer_addr2.addr2 = nullptr;
  const struct {
    zqyra_pic_tag src, dst;
    int enlarges;
    const char *line;
  } rows[] = {
      {large, picture(8192, 360), 1, "scaleup_flag=1,imageSrc width(4096) more then 4096(scaleup 2048), preprocessed"},
      {large, picture(8192, 360), 0, "imageDst width(8192) more then 4096, preprocessed by arm!\n"},
      {picture(3000, 20), picture(20, 20), 0, "imageSrc.width(3000)/imageDst.width(20) scale more then 128,"},
      {small, picture(0, 0), 0, "imageDst width(0) less then 2, preprocessed by arm!\n"},
      {small, picture(321, 20), 0, "imageDst width(321) should be even\n"},
      {small, oddStride, 0, "imageDst stride(641) should be 2 align\n"},
      {small, noVirt, 0, "imageDst.buffer_addr1.addr1 is null\n"},
      {small, noPhys, 0, "imageDst.buffer_addr2.addr1 is null\n"},
      {noChroma, small, 0, "imageSrc(cs:12)..buffer_addr2.addr2 is null\n"},
      {picture(64, 64, 8), picture(64, 64, 8), 0, "CS = 8 invalid! NUE2 support NV12 Gray (RGBP)\n"},
      {picture(64, 64, 3), small, 0, "CS = 3 invalid! NUE2 support NV12 Gray (RGBP)\n"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(row.line);
    CaptureStdout();
    EXPECT_EQ(NUE2_ResizeCheckParam(&row.src, &row.dst, row.enlarges), -1);
    EXPECT_NE(GetCapturedStdout().find(row.line), std::string::npos);
  }
}

TEST_F(ImageOps, RegionsLieInTheirPicture) {
  const Picture src(64, 32), dst(64, 32);
  const nvt_roi_t good[] = {{0, 0, 31, 15}};
  const nvt_roi_t odd[] = {{3, 0, 40, 15}}, outside[] = {{40, 0, 71, 15}}, empty[] = {{8, 8, 7, 15}};
  const nvt_roi_t negative[] = {{-2, 0, 31, 15}};
  for (const auto call : {ImageResizeNue2_ROI, ImageCopyIve_ROI, ImageCopyGfx_ROI}) {
    refuses("Src_wh[64 32] Roi[3 0 40 15] invalid!\n", [&] { return call(&src, odd, &dst, nullptr, 1); });
    refuses("Src_wh[64 32] Roi[8 8 7 15] invalid!\n", [&] { return call(&src, empty, &dst, nullptr, 1); });
    refuses("Dst_wh[64 32] Roi[40 0 71 15] invalid!\n", [&] { return call(&src, nullptr, &dst, outside, 1); });
    refuses("Dst_wh[64 32] Roi[-2 0 31 15] invalid!?\n", [&] { return call(&src, good, &dst, negative, 1); });
    refuses("imageNum=0\n", [&] { return call(&src, nullptr, &dst, nullptr, 0); });
  }
}

TEST_F(ImageOps, CopiesMoveEveryPlaneToItsPlace) {
  const struct {
    uint32_t uvStride, gap;
    uint32_t transfers;
  } rows[] = {{0, 0, 1}, {96, 0, 2}, {0, 64, 2}};
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << "chroma stride " << row.uvStride << ", gap " << row.gap);
    const Picture src(64, 32), dst(64, 32, ZQYRA_COLORSPACE_NV12, row.uvStride, row.gap);
    src.numbered();
    nvt_host::reset();
    ASSERT_EQ(ImageCopyIve_ROI(&src, nullptr, &dst, nullptr, 1), 0);
    EXPECT_EQ(nvt_host::calls("NVT_IVE_DMA"), row.transfers);
    EXPECT_EQ(dst.luma(63, 31), src.luma(63, 31));
    EXPECT_EQ(dst.chroma(63, 15), src.chroma(63, 15));
    EXPECT_EQ(dst.chroma(0, 1), src.chroma(0, 1));
  }

  const nvt_roi_t from[] = {{8, 4, 39, 19}}, to[] = {{16, 8, 47, 23}};
  for (const auto call : {ImageCopyIve_ROI, ImageCopyGfx_ROI}) {
    const Picture src(64, 32, ZQYRA_COLORSPACE_NV12, 96, 32), dst(64, 32);
    src.numbered();
    ASSERT_EQ(call(&src, from, &dst, to, 1), 0);
    EXPECT_EQ(dst.luma(16, 8), src.luma(8, 4));
    EXPECT_EQ(dst.luma(47, 23), src.luma(39, 19));
    EXPECT_EQ(dst.luma(48, 23), 0);
    EXPECT_EQ(dst.chroma(47, 11), src.chroma(39, 9));
    EXPECT_EQ(dst.chroma(16, 12), 0);
  }
}

TEST_F(ImageOps, GrayCopiesBeginOnAnyRow) {
  const nvt_roi_t from[] = {{8, 3, 39, 3}}, to[] = {{16, 9, 47, 9}};
  for (const auto call : {ImageCopyIve_ROI, ImageCopyGfx_ROI}) {
    const Picture src(64, 32, ZQYRA_COLORSPACE_GRAY), dst(64, 32, ZQYRA_COLORSPACE_GRAY);
    ASSERT_EQ(call(&src.numbered(), from, &dst, to, 1), 0);
    EXPECT_EQ(dst.luma(47, 9), src.luma(39, 3));
    EXPECT_EQ(dst.luma(47, 10), 0);
  }
}

TEST_F(ImageOps, IveLeavesToTheCpuWhatItCannotMove) {
  const Picture wide(64, 32, ZQYRA_COLORSPACE_GRAY), low(64, 16, ZQYRA_COLORSPACE_GRAY);
  const Picture narrow(30, 32, ZQYRA_COLORSPACE_GRAY), tiny(8, 8, ZQYRA_COLORSPACE_GRAY), color(64, 32);
  const auto copy = [](const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
    return [&] { return ImageCopyIve_ROI(&src, nullptr, &dst, nullptr, 1); };
  };
  refuses("src_realwidth (30) less then 32, preprocessed by arm!\n", copy(narrow, wide));
  refuses("dst_realwidth (30) less then 32, preprocessed by arm!\n", copy(wide, narrow));
  refuses("dst_realwidth != src_realwidth, preprocessed by arm!\n", copy(wide, low));
  refuses("ColorSpace (3) should be not Support! or\n", copy(wide, color));
  zqyra_pic_tag unaligned = wide, withoutPhys = wide;
  unaligned.buffer_addr1.addr1 = static_cast<uint8_t *>(unaligned.buffer_addr1.addr1) + 2;
  withoutPhys.buffer_addr2 = {};
  refuses("need aligned 4byte!, preprocessed by arm!\n", copy(unaligned, wide));
  refuses("src_pa 0, 32 rows 64 bytes apart, preprocessed by arm!\n", copy(withoutPhys, wide));
  zqyra_pic_tag unalignedChroma = color;
  unalignedChroma.buffer_addr1.addr2 = static_cast<uint8_t *>(color.buffer_addr1.addr2) + 2;
  refuses("need aligned 4byte!, preprocessed by arm!\n", copy(color, unalignedChroma));
  const zqyra_pic_tag goodThenNarrow[] = {wide, narrow};
  refuses("src_realwidth (30) less then 32, preprocessed by arm!\n",
          [&] { return ImageCopyIve_ROI(goodThenNarrow, nullptr, goodThenNarrow, nullptr, 2); });

  const uint8_t mask[25] = {1};
  refuses("src and dst overlap, preprocessed by arm!\n",
          [&] { return IVE_ImageProc_DilateErode(&wide, &wide, mask, 1); });
  refuses("src_realwidth (8) less then 16, preprocessed by arm!\n",
          [&] { return IVE_ImageProc_DilateErode(&tiny, &tiny, mask, 1); });
  refuses("CS=12 only support Y, preprocessed by arm!\n",
          [&] { return IVE_ImageProc_DilateErode(&wide, &color, mask, 1); });
  refuses("dst_realwidth != src_realwidth, preprocessed by arm!\n",
          [&] { return IVE_ImageProc_DilateErode(&wide, &low, mask, 1); });
  refuses("u8Mask=(nil), Invalid params!\n", [&] { return IVE_ImageProc_DilateErode(&wide, &wide, nullptr, 1); });
}

TEST_F(ImageOps, DilatesAndErodesByTheMask) {
  const Picture src(64, 32, ZQYRA_COLORSPACE_GRAY), dst(64, 32, ZQYRA_COLORSPACE_GRAY);
  memset(&src.luma(0, 0), 100, 64 * 32);
  src.luma(20, 10) = 200;
  uint8_t row[25] = {};
  std::fill_n(row + 10, 5, uint8_t(1));
  ASSERT_EQ(IVE_ImageProc_DilateErode(&src, &dst, row, 1), 0);
  EXPECT_EQ(dst.luma(22, 10), 200);
  EXPECT_EQ(dst.luma(20, 11), 100);
  ASSERT_EQ(IVE_ImageProc_DilateErode(&src, &dst, row, 0), 0);
  EXPECT_EQ(dst.luma(20, 10), 100);
  nvt_host::failCalls("NVT_IVE_Erode");
  EXPECT_EQ(IVE_ImageProc_DilateErode(&src, &dst, row, 0), -1);
}

TEST_F(ImageOps, CopiesRowsOfElements) {
  const Picture src(64, 32, ZQYRA_COLORSPACE_GRAY), dst(64, 32, ZQYRA_COLORSPACE_GRAY);
  src.numbered();
  const auto data = [](const Picture &picture, int cols, int rows, int step) {
    return nvt_data_2d_s{picture.buffer_addr1.addr1, picture.block.memory().phys, cols, rows, step, 4};
  };
  const nvt_data_2d_s from = data(src, 10, 8, 64), to = data(dst, 10, 8, 48);
  ASSERT_EQ(Data2DCopy_Ive(&from, &to, 1), 0);
  EXPECT_EQ(dst.at(7 * 48 + 39), src.at(7 * 64 + 39));
  EXPECT_EQ(dst.at(7 * 48 + 40), 0);
  const nvt_data_2d_s lower = data(dst, 10, 7, 48), noStep = data(dst, 10, 8, -1), noRows = data(dst, -10, 8, 48);
  for (const nvt_data_2d_s *bad : {&lower, &noStep, &noRows}) {
    refuses("preprocessed by arm!\n", [&] { return Data2DCopy_Ive(&from, bad, 1); });
  }
  refuses("imageNum=-1\n", [&] { return Data2DCopy_Ive(&from, &to, -1); });
}

}  // namespace
