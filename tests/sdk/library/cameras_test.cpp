// Four cameras through the shared library and the sample model.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <map>
#include <mutex>
#include <thread>

#include "tests/support/camera_program.h"

namespace {

constexpr uint32_t kCameras = 4;
// Each camera sees the same red box on the left, and on the right one of its own.
constexpr zqyra_rect_tag kLeft{{32, 40}, {111, 159}};
constexpr Frame::Colour kOwnColour[kCameras] = {Frame::kGreen, Frame::kBlue, Frame::kBlue, Frame::kGreen};

zqyra_rect_tag ownBox(uint32_t camera) {
  const auto top = static_cast<int16_t>(16 + 32 * camera);
  return {{192, top}, {287, static_cast<int16_t>(top + 79)}};
}

class Cameras : public testing::Test {
 protected:
  void start(uint32_t scheduleMode) {
    for (uint32_t camera = 0; camera < kCameras; ++camera) {
      frames_.push_back(Frame(320, 240).paint(Frame::kRed, kLeft).paint(kOwnColour[camera], ownBox(camera)));
    }
    ASSERT_EQ(program_.create(YRA_SAMPLE, scheduleMode, kCameras), 0);
    const auto release = [](void *self, zqvis_pic_v2_tag **pictures, uint32_t count) {
      for (uint32_t i = 0; i < count; ++i) static_cast<Cameras *>(self)->countOut(*pictures[i], -1);
    };
    ASSERT_EQ(program_.onRelease(release, this), 0);
    ASSERT_EQ(program_.loadModel(), 0);
  }

  void TearDown() override {
    EXPECT_EQ(program_.stop(), 0);
    EXPECT_TRUE(out_.empty()) << out_.size() << " pictures were not released exactly once";
  }

  zqvis_pic_v2_tag next(uint32_t camera) {
    const zqvis_pic_v2_tag picture = frames_[camera].picture(camera, fed_[camera]++);
    countOut(picture, 1);
    return picture;
  }

  zqyra_kmt_result_t **processOneOfEach() {
    zqvis_pic_v2_tag pictures[kCameras], *list[kCameras];
    for (uint32_t camera = 0; camera < kCameras; ++camera) *(list[camera] = &pictures[camera]) = next(camera);
    zqyra_kmt_result_t **results = nullptr;
    EXPECT_EQ(program_.handle->ProcessImageMulti(program_.handle, kCameras, list, &results), 0);
    return results;
  }

  // A mask over the left half of the camera's pictures, or over a corner without objects.
  void maskLeft(uint32_t camera, bool on) {
    const int16_t side = on ? 160 : 4;
    zqyra_kmt_region_list_t mask{1, {{4, {{0, 0}, {side, 0}, {side, side}, {0, side}}}}};
    zqyra_kmt_region_filter_t filter{};
    filter.region_mask = &mask;
    filter.camera_id = camera;
    EXPECT_EQ(program_.send(filter, ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_REGION_FILTER), 0);
  }

  // Results come in their camera's order, with its own box. Answers whether the left one is there too.
  bool check(const zqyra_kmt_result_t &result) {
    const uint32_t camera = result.camera_id;
    EXPECT_EQ(result.frame_id, taken_[camera]++);
    int own = 0, left = 0;
    for (uint32_t i = 0; i < result.obj_num; ++i) {
      const zqyra_kmt_obj_info_t &object = result.obj_ptr[i];
      own += object.type == kOwnColour[camera] && liesAt(object.rect, ownBox(camera), 6);
      left += object.type == Frame::kRed && liesAt(object.rect, kLeft, 6);
      EXPECT_TRUE(outlineOf(object) && outlineOf(object)->point_num >= 4);
    }
    EXPECT_EQ(own, 1) << "camera " << camera;
    EXPECT_EQ(own + left, static_cast<int>(result.obj_num));
    return left == 1;
  }

  void takeResults() {
    zqyra_kmt_result_t *results[8];
    yra_handle_t *const handle = program_.handle;
    for (uint32_t count = 8, end = 0; handle->GetResultsV2(handle, &count, results, &end) == 0; count = 8) {
      for (uint32_t i = 0; i < count; ++i) check(*results[i]);
      EXPECT_EQ(handle->ReleaseResults(handle, count, results), 0);
    }
  }

  CameraProgram program_;
  uint32_t fed_[kCameras] = {};
  std::atomic<uint32_t> taken_[kCameras] = {};

 private:
  void countOut(const zqvis_pic_v2_tag &picture, int change) {
    const std::lock_guard guard(lock_);
    const std::pair key(picture.image_info.camera_id, picture.index);
    if ((out_[key] += change) == 0) out_.erase(key);
  }

  std::vector<Frame> frames_;
  std::mutex lock_;
  std::map<std::pair<uint32_t, uint32_t>, int> out_;
};

TEST_F(Cameras, SynchronousCallsFollowEachCamerasFilter) {
  ASSERT_NO_FATAL_FAILURE(start(ZQYRA_KMT_SCHEDULE_SYNC));
  for (const int masked : {-1, 2, 0}) {
    for (int camera = 0; masked >= 0 && camera < int{kCameras}; ++camera) maskLeft(camera, camera == masked);
    uint32_t count = 0;
    for (zqyra_kmt_result_t **results = processOneOfEach(); results && *results; ++results, ++count) {
      EXPECT_EQ(check(**results), static_cast<int>((*results)->camera_id) != masked);
    }
    EXPECT_EQ(count, kCameras);
  }
}

TEST_F(Cameras, AThreadEachWhileFiltersChangeAndTheHandleEndsUnderWay) {
  constexpr uint32_t kFrames = 4;
  ASSERT_NO_FATAL_FAILURE(start(ZQYRA_KMT_SCHEDULE_ASYNC));
  zqyra_kmt_cb_info_t done{{}, this};
  done.func.process_done = [](void *self) { static_cast<decltype(this)>(self)->takeResults(); };
  ASSERT_EQ(program_.handle->RegProcessDoneCallBack(program_.handle, &done), 0);

  std::vector<std::thread> threads;
  for (uint32_t camera = 0; camera < kCameras; ++camera) {
    threads.emplace_back([this, camera] {
      for (uint32_t i = 0; i < kFrames; ++i) EXPECT_EQ(program_.feed(next(camera)), 0);
    });
  }
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5);
  const auto allTaken = [&] { return std::all_of(taken_, taken_ + kCameras, [](auto &n) { return n == kFrames; }); };
  for (uint32_t round = 0; !allTaken() && std::chrono::steady_clock::now() < deadline; ++round) {
    maskLeft(round % kCameras, round % 3 == 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_TRUE(allTaken());

  // Nobody takes these. Some wait, one is in the detector and some have their results when the handle is destroyed.
  ASSERT_EQ(program_.handle->RegProcessDoneCallBack(program_.handle, &(done = {})), 0);
  for (uint32_t i = 0; i < 2 * kCameras; ++i) EXPECT_EQ(program_.feed(next(i % kCameras)), 0);
}

long residentPages() {
  long size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return resident;
}

// Takes some minutes: test_library --gtest_also_run_disabled_tests --gtest_filter='*Flat'
TEST_F(Cameras, DISABLED_ResidentMemoryStaysFlat) {
  ASSERT_NO_FATAL_FAILURE(start(ZQYRA_KMT_SCHEDULE_SYNC));
  const auto run = [&](uint32_t frames) {
    for (uint32_t i = 0; i < frames / kCameras && !HasFailure(); ++i) {
      for (zqyra_kmt_result_t **results = processOneOfEach(); results && *results; ++results) check(**results);
    }
    return residentPages();
  };
  const long warm = run(2000), after = run(100000);
  printf("resident pages: %ld when warm, %ld after 100,000 frames\n", warm, after);
  EXPECT_LT(after - warm, 64);
}

}  // namespace
