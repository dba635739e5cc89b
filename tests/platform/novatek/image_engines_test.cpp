// The stand-in's image engines, and the pre-processing operations that threads open on them.
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "platform/host/device_memory.h"
#include "platform/novatek/block.h"
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/preprocess_op.h"
#include "tests/support/platform.h"

namespace {

// An 8-bit picture whose samples tests read and write where the engines do.
struct Picture {
  Picture(uint32_t w, uint32_t h) : width(w), height(h) {
    EXPECT_EQ(block.allocate(w * h, "picture"), 0);
    std::fill_n(&at(0, 0), w * h, uint8_t(0));
  }
  uint8_t &at(uint32_t x, uint32_t y) {
    return nvt_host::deviceView(block.memory().phys, width * height)[y * width + x];
  }
  nvt_ive_image_s ive() const { return {0, 0, block.memory().phys, block.memory().virt, width, height, width, 0}; }
  nvt_ai_buf_s plane(uint32_t format, uint32_t samples) const {
    nvt_ai_buf_s buffer{};
    buffer.signature = NVT_AI_BUF_SIGNATURE;
    buffer.phys = block.memory().phys;
    buffer.format = format;
    buffer.width = width / samples;
    buffer.height = height;
    buffer.lineOffset = width;
    return buffer;
  }

  uint32_t width, height;
  nvt::Block block;
};

TEST(ImageEngines, IveCopiesDilatesAndErodes) {
  const Platform platform;
  Picture src(32, 8), dst(32, 8), small(32, 7);
  std::fill_n(&src.at(0, 0), 32 * 8, uint8_t(100));
  src.at(10, 4) = 200;
  src.at(20, 4) = 50;
  uint32_t handle = 0;
  const nvt_ive_dma_s dma{};
  nvt_ive_image_s from = src.ive(), to = dst.ive();
  EXPECT_EQ(NVT_IVE_DMA(&handle, &from, &to, &dma, 1), 0);
  EXPECT_EQ(dst.at(10, 4), 200);

  nvt_ive_morph_s cross{};  // the middle row and column
  for (int i = 0; i < 5; ++i) cross.mask[10 + i] = cross.mask[2 + 5 * i] = 1;
  EXPECT_EQ(NVT_IVE_Dilate(&handle, &from, &to, &cross, 1), 0);
  EXPECT_EQ(dst.at(12, 4), 200);
  EXPECT_EQ(dst.at(11, 5), 100);
  EXPECT_EQ(dst.at(20, 4), 100);
  EXPECT_EQ(NVT_IVE_Erode(&handle, &from, &to, &cross, 1), 0);
  EXPECT_EQ(dst.at(20, 2), 50);
  EXPECT_EQ(dst.at(10, 4), 100);

  to = small.ive();
  EXPECT_NE(NVT_IVE_DMA(&handle, &from, &to, &dma, 1), 0);
}

TEST(ImageEngines, GfxCopiesARegionOfBothPlanes) {
  const Platform platform;
  Picture src(16, 12), dst(16, 12);  // NV12 of 16 x 8
  src.at(4, 2) = 1;
  src.at(4, 8 + 1) = 2;
  nvt_gfx_copy_s copy{};
  for (const auto &[image, picture] : {std::pair(&copy.src, &src), std::pair(&copy.dst, &dst)}) {
    const uint64_t phys = picture->block.memory().phys;
    *image = {16, 8, NVT_PIXEL_NV12, 0, {phys, phys + 16 * 8}, {16, 16}, {}};
  }
  copy.srcX = 4;
  copy.srcY = 2;
  copy.srcWidth = copy.srcHeight = 4;
  copy.dstX = 8;
  copy.dstY = 4;
  EXPECT_EQ(vendor_gfx_copy_no_flush_eng2(&copy), 0);
  EXPECT_EQ(dst.at(8, 4), 1);
  EXPECT_EQ(dst.at(8, 8 + 2), 2);
  copy.dstX = 14;
  EXPECT_NE(vendor_gfx_copy_no_flush_eng2(&copy), 0);
}

TEST(ImageEngines, ResizesPlanesBilinearly) {
  const Platform platform;
  Picture luma(4, 2), chroma(4, 2), bigLuma(8, 2), bigChroma(8, 2);
  for (uint32_t x = 0; x < 4; ++x) luma.at(x, 0) = luma.at(x, 1) = 100 * (x % 2);
  for (uint32_t y = 0; y < 2; ++y) {
    chroma.at(0, y) = chroma.at(2, y) = 10;
    chroma.at(1, y) = 0;
    chroma.at(3, y) = 80;
  }
  const nvt_ai_op_picture_s src{{luma.plane(NVT_PIXEL_Y8, 1), chroma.plane(NVT_PIXEL_UV8, 2)}};
  const nvt_ai_op_picture_s dst{{bigLuma.plane(NVT_PIXEL_Y8, 1), bigChroma.plane(NVT_PIXEL_UV8, 2)}};
  const nvt_ai_op_param_s param{8, 2, {}};
  const int32_t op = Get_Op_ProcId();
  ASSERT_GE(op, 0);
  ASSERT_EQ(vendor_ai3_op_do_preprocess(op, &src, &dst, &param), 0);
  const std::vector<int> expectedLuma{0, 25, 75, 75, 25, 25, 75, 100}, expectedChroma{10, 0, 10, 20, 10, 60, 10, 80};
  for (int i = 0; i < 8; ++i) {
    EXPECT_EQ(bigLuma.at(i, 0), expectedLuma[i]) << i;
    EXPECT_EQ(bigChroma.at(i, 1), expectedChroma[i]) << i;
  }
}

// The operation of a thread that has ended. The system lists a thread for a moment after it was joined.
int32_t openOnAnotherThread() {
  int32_t op = -1;
  std::string task;
  std::thread([&] {
    op = Get_Op_ProcId();
    task = "/proc/" + std::to_string(getpid()) + "/task/" + std::to_string(gettid());
  }).join();
  while (access(task.c_str(), F_OK) == 0) std::this_thread::yield();
  return op;
}

TEST(PreprocessOperations, EveryThreadHasItsOwn) {
  const Platform platform;
  const int32_t own = Get_Op_ProcId();
  ASSERT_GE(own, 0);
  nvt_host::reset();
  EXPECT_EQ(Get_Op_ProcId(), own);
  EXPECT_EQ(nvt_host::calls(), 0u);

  EXPECT_NE(openOnAnotherThread(), own);
  EXPECT_EQ(nvt_host::usage().operations, 2u);
  // A new thread reclaims what the ended one has left; one that cannot be released stays and is in nobody's way.
  nvt_host::failCalls("vendor_ai3_op_uninit_preprocess");
  EXPECT_GE(openOnAnotherThread(), 0);
  EXPECT_EQ(nvt_host::usage().operations, 3u);
  EXPECT_GE(openOnAnotherThread(), 0);
  EXPECT_EQ(nvt_host::usage().operations, 2u);

  EXPECT_EQ(Del_Op_ProcId(own + 100), -1);
  EXPECT_EQ(Del_Op_ProcId(own), 0);
  EXPECT_EQ(Del_Op_ProcId(own), -1);
  EXPECT_EQ(Del_Op_ProcId(NVT_OP_RELEASE_ALL), 0);
  EXPECT_EQ(nvt_host::usage().blocks, 0u);
  EXPECT_EQ(Del_Op_ProcId(NVT_OP_RELEASE_ALL), 0);
}

TEST(PreprocessOperations, StayWithTheirThreadsWhereProcIsNotThere) {
  const Platform platform;
  ASSERT_GE(Get_Op_ProcId(), 0);
  bool isAlone = false;
  std::thread([&] {
    isAlone = unshare(CLONE_FS) == 0 && chroot(testing::TempDir().c_str()) == 0;  // for this thread only
    if (!isAlone) return;
    EXPECT_GE(Get_Op_ProcId(), 0);
  }).join();
  if (!isAlone) GTEST_SKIP() << "no right to another root folder";
  EXPECT_EQ(nvt_host::usage().operations, 2u);
}

TEST(PreprocessOperations, AFailingStepOfOpeningLeavesNothingBehind) {
  const Platform platform;
  for (const char *step : {"vendor_ai3_op_eval_preprocess", "vendor_common_mem_get", "vendor_ai3_op_init_preprocess"}) {
    nvt_host::failCalls(step);
    EXPECT_EQ(Get_Op_ProcId(), -1) << step;
    EXPECT_EQ(nvt_host::usage().blocks + nvt_host::usage().operations, 0u) << step;
  }
  EXPECT_GE(Get_Op_ProcId(), 0);
}

}  // namespace
