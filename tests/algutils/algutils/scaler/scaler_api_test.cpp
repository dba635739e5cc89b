/*
 * Drives the handle interface of the scaler from opening to closing, and the plane helpers beside
 * it. Frames are turned into a config for SCALE_open and into picture records for SCALE_process,
 * and the destination is compared with an expected frame, gaps included. The tests hold that
 * processing allocates nothing, that refused configs and pictures yield an error and leave the
 * destination as it was, and that threads with a handle each get equal pictures. The last test
 * works out plane sizes, offsets and stride units.
 */
#include "algutils/include/scaler/scaler_api.h"

#include <thread>

#include "tests/algutils/algutils/scaler/scaler_fixture.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"

namespace {

using Handle = std::unique_ptr<SCALE_handle, yra::scaler::FreedBy<SCALE_close>>;
constexpr int YUV420P = SCALER_FMT_YUV420P;

SCALE_picture recordOf(const Frame &frame) {
  // A record gives its first stride in units of the format, while the other two are in bytes.
  const int unit = yra::scaler::describe(frame.format).strideUnit();
  return {{frame.data[0], frame.data[1], frame.data[2]}, {frame.stride[0] / unit, frame.stride[1], frame.stride[2]}};
}

Handle open(const Frame &src, const Frame &dst, int32_t flags = zq_bicubic, int32_t y_only = 0) {
  // The strides here equal the widths although the rows of a Frame lie further apart; the real
  // ones come with the pictures. The struct is a local, so a handle must not keep its address.
  const SCALE_config config{src.width, src.height, src.width,  dst.width,  dst.height,
                            dst.width, flags,      src.format, dst.format, y_only};
  return Handle(SCALE_open(&config));
}

int process(const Handle &handle, const Frame &src, const Frame &dst) {
  // SCALE_process can write to the records, as the luma test shows, so each call gets new ones.
  SCALE_picture from = recordOf(src), to = recordOf(dst);
  return SCALE_process(handle.get(), &from, &to);
}

TEST(ScaleApi, EveryPlanWithoutAllocations) {
  const struct {
    int from;
    std::vector<Bytes> src;
    int to, width;
    std::vector<Bytes> dst;
  } cases[] = {
      {SCALER_FMT_BGR24, {{1, 2, 3, 4}}, SCALER_FMT_BGR24, 16, {{1, 2, 3, 4}}},
      {SCALER_FMT_NV12, {{1, 2}, {3, 4}}, YUV420P, 16, {{1, 2}, {3}, {4}}},
      {YUV420P, {{1}, {2}, {3}}, YUV420P, 10, {{1}, {2}, {3}}},
      {YUV420P, {{1}, {2}, {3}}, SCALER_FMT_NV21, 24, {{1}, {3, 2}}},
      {SCALER_FMT_ARGB, {{9, 255, 0, 0}}, SCALER_FMT_RGB565, 8, {{0, 0xF8}}},
      {SCALER_FMT_RGB24, {{255, 0, 0}}, SCALER_FMT_RGB24, 8, {{253, 0, 0}}},
  };
  for (const auto &[from, srcBytes, to, width, dstBytes] : cases) {
    const Frame src(from, 16, 4), dst(to, width, 4), expected(to, width, 4);
    src.fill(srcBytes);
    const Handle handle = open(src, dst);
    // Counted after SCALE_open, which therefore has to allocate what the processing needs.
    const int allocations = allocationCount();
    ASSERT_EQ(process(handle, src, dst), 0);
    EXPECT_EQ(allocationCount(), allocations);
    EXPECT_TRUE(dst.equals(expected.fill(dstBytes))) << from << " to " << to;
  }
}

TEST(ScaleApi, LumaOnlyTouchesNoChroma) {
  for (const int from : {SCALER_FMT_YUV420P, SCALER_FMT_NV12}) {
    for (const int to : {SCALER_FMT_YUV420P, SCALER_FMT_NV12}) {
      for (const int width : {16, 24}) {
        const Frame src(from, 16, 4), dst(to, width, 4), expected(to, width, 4);
        src.fill({{77}, {0}, {0}});
        // Chroma is set to 5 here and in the expected frame, so chroma made from the zeros of the
        // source would show.
        dst.fill({{0}, {5}, {5}});
        // Only the first plane is given; the source's chroma pointers are null and must not be
        // needed.
        SCALE_picture luma{{src.data[0]}, {src.stride[0]}}, record = recordOf(dst);
        ASSERT_EQ(SCALE_process(open(src, dst, zq_area, 1).get(), &luma, &record), 0);
        EXPECT_TRUE(dst.equals(expected.fill({{77}, {5}, {5}})));
        // The call also clears the chroma entries in the caller's record.
        EXPECT_TRUE(!record.plane[1] && !record.plane[2] && !record.stride[1]);
      }
    }
  }
}

TEST(ScaleApi, RefusedConfigurations) {
  // Fields are in the order that open() uses: source width, height and stride, the same for the
  // destination, flags, both formats and luma only. The 6x4 case passes the interface's own checks
  // and fails when the context is made.
  const std::pair<SCALE_config, const char *> cases[] = {
      {{16, 1, 16, 8, 8, 8, 4, 0, 0, 0}, "should larger than 1"},
      {{16, 16, 16, 9, 8, 10, 4, 0, 2, 0}, "should be even number <16 16>-<9 8> color <0 2> flag 4"},
      {{16, 16, 14, 8, 8, 8, 4, 0, 0, 0}, "width larger than stride"},
      {{16, 32768, 16, 16, 32768, 16, 4, 0, 2, 0}, "larger than 32767"},
      {{16, 16, 16, 8, 8, 8, 4, 0, 2, 1}, "scale only y"},
      {{6, 4, 6, 6, 4, 6, 4, 0, 0, 0}, "Cannot initialize the conversion context"},
      {{16, 16, 16, 8, 8, 8, 4, 3, 0, 0}, "bgr convert to yuv420p is not supported"},
      {{16, 16, 16, 8, 8, 8, 4, 2, 29, 0}, "as the destation format is not supported"},
      {{16, 16, 16, 16, 16, 16, 4, 8, 1000, 0}, "as the source format is not supported"},
  };
  AlgLogCapture log;
  for (const auto &each : cases) {
    // A reason may arrive on stdout or in the log, so both texts are joined before the search.
    const std::string printed = printedBy([&] { EXPECT_EQ(SCALE_open(&each.first), nullptr); });
    EXPECT_PRED_FORMAT2(testing::IsSubstring, each.second, printed + log.take());
  }
}

TEST(ScaleApi, NoHandleWithoutMemory) {
  const SCALE_config good{16, 16, 16, 8, 8, 8, 4, 2, 2, 0};
  // The temporary lives until the end of this statement, so memory is denied during SCALE_open and
  // is back before the expectation runs. The config must be a valid one, or null would prove
  // nothing.
  SCALE_handle *const handle = (NoMemory(), SCALE_open(&good));
  EXPECT_EQ(handle, nullptr);
}

TEST(ScaleApi, RefusedPicturesLeaveTheDestinationUntouched) {
  using Change = void (*)(SCALE_picture &, SCALE_picture &);
  // Each change spoils one thing in fresh records: overlapping pictures, a missing plane, a chroma
  // stride of 7 for 8 bytes, a negative stride.
  const Change changes[] = {
      [](auto &src, auto &dst) { src.plane[0] = dst.plane[0]; },
      [](auto &src, auto &) { src.plane[2] = nullptr; },
      [](auto &, auto &dst) { dst.plane[1] = nullptr; },
      [](auto &src, auto &) { src.stride[1] = 7; },
      [](auto &, auto &dst) { dst.stride[0] = -8; },
  };
  const Frame src(YUV420P, 16, 4), dst(YUV420P, 8, 4), before(YUV420P, 8, 4), rgb(SCALER_FMT_RGB24, 16, 4);
  const Handle handle = open(src, dst);
  for (const Change change : changes) {
    SCALE_picture from = recordOf(src), to = recordOf(dst);
    change(from, to);
    EXPECT_EQ(SCALE_process(handle.get(), &from, &to), -1);
  }
  EXPECT_EQ(SCALE_process(handle.get(), nullptr, nullptr), -1);
  EXPECT_EQ(process(nullptr, src, dst), -1);
  // The destination, 8 pixels wide, has strides of 9, 6 and 7, and 9 / 2 is 4, so neither chroma
  // stride fits. A YUV source does not bring this demand: the frames of the plan test have such
  // strides too.
  EXPECT_EQ(printedBy([&] { EXPECT_EQ(process(open(rgb, dst), rgb, dst), -1); }),
            "[Error dst_format:0 u_stride[6] and v_stride[7] must be equal y_stride/2[4]\n");
  EXPECT_TRUE(dst.equals(before));
}

TEST(ScaleApi, EightThreadsWithAHandleEach) {
  const Frame src(SCALER_FMT_NV12, 64, 48), expected(SCALER_FMT_RGB24, 40, 30);
  ASSERT_EQ(process(open(src, expected), src, expected), 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // The threads share the source, which is only read, and have handles and destinations of their
    // own. The locals are captured by reference, so the joins below have to come before they go
    // out of scope.
    threads.emplace_back([&] {
      const Frame dst(SCALER_FMT_RGB24, 40, 30);
      for (int run = 0; run < 5; ++run) {
        EXPECT_EQ(process(open(src, dst, zq_bicubic | zq_verbose), src, dst), 0);
        EXPECT_TRUE(dst.equals(expected));
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
}

TEST(ScaleApi, PlaneLayoutsAndStrideUnits) {
  // Chroma sizes are rounded up: YUV420P takes 15 + 2 * (3 * 2) = 27 and YUV410P 15 + 2 * (2 * 1)
  // = 19. The 15 indices of the palette format are padded to 16 before its 1024 bytes, and 22.5
  // and 7.5 bytes are cut to 22 and 7.
  const std::pair<int, int> bytesOf5x3[] = {{YUV420P, 27},
                                            {SCALER_FMT_NV21, 27},
                                            {SCALER_FMT_YUV410P, 19},
                                            {SCALER_FMT_YUVA420P, 60},
                                            {SCALER_FMT_BGR555, 30},
                                            {SCALER_FMT_MONO_WHITE, 3},
                                            {SCALER_FMT_PALETTE, 1040},
                                            {SCALER_FMT_PACKED411, 22},
                                            {SCALER_FMT_RGB4, 7},
                                            {SCALER_FMT_RESERVED34, 60},
                                            {SCALER_FMT_ARGB, -1},
                                            {SCALER_FMT_RESERVED15, -1},
                                            {54, -1}};
  for (const auto &[format, bytes] : bytesOf5x3) EXPECT_EQ(scale_plane_bytes(format, 5, 3), bytes) << format;
  EXPECT_EQ(scale_plane_bytes(SCALER_FMT_RGB32, 32767, 32767), -1);

  scale_plane_set set;
  ASSERT_EQ(scale_plane_alloc(&set, YUV420P, 5, 3), 0);
  // The planes share one block: the third starts after 15 bytes of luma and 6 of chroma.
  EXPECT_TRUE(set.plane[2] == set.plane[0] + 21 && !set.plane[3] && set.line_size[2] == 3);
  scale_plane_release(&set);
  EXPECT_EQ(scale_plane_alloc(&set, YUV420P, -5, 3), -1);

  // Over the first two calls 10 grows by a factor of 3 once, to 30, and 30 / 4 gives 7; twice
  // would end at 22. In the same way 5 becomes 15 and then 3.
  std::array strides{10, 5, 0};
  scale_stride_to_bytes(SCALER_FMT_RGB24, strides.data());
  scale_stride_to_bytes(SCALER_FMT_BGR24, strides.data());
  scale_stride_to_pixels(SCALER_FMT_ARGB, strides.data());
  EXPECT_EQ(strides, (std::array{7, 3, 0}));
}

}  // namespace
