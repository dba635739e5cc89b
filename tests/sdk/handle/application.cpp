/*
 * Builds synthetic pictures and configuration files, and drives one library handle through its
 * life while keeping account of the pictures lent to it. A test adjusts the caps and JSON
 * fragments, then creates the handle, sends the init set and feeds pictures. Feeding records a key
 * for each accepted picture and the release callback records one for each returned picture, both
 * under the same mutex. Teardown destroys the handle first and then compares the two lists, so
 * pictures returned during destruction still count.
 */
#include "tests/sdk/handle/application.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "platform/host/nvt_host.h"

Picture picture(uint32_t camera, uint32_t index) {
  static uint8_t plane;
  Picture frame{};
  frame.size = sizeof frame;
  frame.image_info = {1920, 1080, 1920, 0, ZQYRA_COLORSPACE_NV12, 0, camera, 0, 0, 0};
  frame.index = index;
  frame.fps = 25;
  frame.buffer_addr1[0] = frame.buffer_addr1[1] = &plane;
  // Camera in the high 32 bits and index in the low ones: camera 2, index 5 gives 0x200000005.
  // This needs 64-bit pointers.
  frame.private_data = reinterpret_cast<void *>(uintptr_t{camera} << 32 | index);
  return frame;
}

zqyra_kmt_region_list_t rectangle(int left, int top, int right, int bottom) {
  const auto at = [](int x, int y) { return zqyra_point_tag{static_cast<int16_t>(x), static_cast<int16_t>(y)}; };
  return {1, {{4, {at(left, top), at(right, top), at(right, bottom), at(left, bottom)}}}};
}

std::string writeFile(const std::string &name, const std::string &text) {
  const std::string folder = "./handle_files";
  mkdir(folder.c_str(), 0755);
  // The temporary stream is destroyed at the end of this statement, so the text is flushed and
  // closed before the path is handed out.
  std::ofstream(folder + "/" + name) << text;
  return folder + "/" + name;
}

bool eventually(const std::function<bool()> &condition) {
  for (int i = 0; i < 10000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Runs the condition once more even after it has held, so a condition with side effects must
  // stay true when repeated.
  return condition();
}

void Application::SetUp() {
  nvt_host::reset();
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  caps.byte_size = sizeof caps;
  caps.schedule_mode = ZQYRA_KMT_SCHEDULE_SYNC;
  caps.source_mode = ZQYRA_KMT_SOURCE_VIDEO;
  caps.pipeline_type = ZQYRA_KMT_PIPELINE_ALERT;
  caps.max_channel_nr = caps.batch_size = 4;
  caps.max_rule_nr = caps.max_alert_nr = 4;
}

void Application::TearDown() {
  detector.letGo();
  destroy();
  // Pictures may come back in any order. Sorting keeps duplicates, so a picture returned twice
  // fails the comparison just as a lost one does.
  std::sort(fed_.begin(), fed_.end());
  std::sort(released_.begin(), released_.end());
  EXPECT_EQ(fed_, released_);
  EXPECT_EQ(detector.alive, 0);
  for (const auto &[id, alive] : algorithms.alive) EXPECT_EQ(alive, 0) << "algorithm " << id;
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);
  if (HasFailure()) std::cout << log.all().substr(0, 20000);
}

void Application::configure() {
  cfgFile_ = writeFile("main.json", R"({"pipeline": [{"pipelineName": "KMT_Alert", "alg": [)" + pipeline + R"(]}],
      "config": {"caps": {"source_mode": 3}, "common": {)" +
                                        common + R"(},
                 "algs": [{"alg_name": "od_yra_cnn", "model_path": "model.grv", )" +
                                        detectorKeys + "}" + (algs.empty() ? "" : ",") + algs + "]}}");
  // Points into cfgFile_, which must stay unchanged while the caps are in use.
  caps.cfg_file = cfgFile_.c_str();
}

void Application::create() {
  if (!caps.cfg_file) configure();
  ASSERT_EQ(ZQYRA_KMT_CreateHandle(&handle, &caps), 0);
  zqyra_kmt_cb_info_t callback{{}, this};
  callback.func.release_image = [](void *user, Picture **pictures, uint32_t count) {
    Application &self = *static_cast<Application *>(user);
    EXPECT_EQ(count, 1u);
    // Called before the lock is taken, so the hook may itself call releasedCount(), which does not
    // yet include this picture.
    if (self.onRelease) self.onRelease(*pictures[0]);
    std::lock_guard guard(self.lock_);
    self.released_.push_back(keyOf(*pictures[0]));
  };
  ASSERT_EQ(handle->RegReleaseImageCallBack(handle, &callback), 0);
}

int Application::initialise() {
  return send(init);
}

void Application::start() {
  create();
  ASSERT_EQ(initialise(), 0);
}

void Application::destroy() {
  if (!handle) return;
  EXPECT_EQ(itf()->DestoryHandle(itf()), 0);
  handle = nullptr;
  // Makes the next create() write the configuration again from the current members.
  caps.cfg_file = nullptr;
}

int Application::debug(std::vector<std::string> words) {
  std::vector<char *> argv;
  for (std::string &word : words) argv.push_back(word.data());
  return itf()->DebugRt(itf(), argv.size(), argv.data());
}

int Application::disableCamera(int32_t camera) {
  auto set = PARAMETER_SET(enable_channel, ENABLE_CHANNEL);
  set.camera_id = camera;
  set.disable = 1;
  return send(set);
}

int Application::feed(std::vector<Picture> pictures, Results *results) {
  std::vector<Picture *> pointers;
  for (Picture &frame : pictures) pointers.push_back(&frame);
  zqyra_kmt_result_t **list = nullptr;
  const int status = handle->ProcessImageMulti(handle, pointers.size(), pointers.data(), &list);
  if (results) results->clear();
  for (; results && list && *list; ++list) results->push_back(*list);
  // A call that is refused as a whole takes no picture.
  if (status != 0 && status != ZQYRA_KMT_ERR_FAILED) return status;
  // A picture may already have been released by now; the order does not matter because the lists
  // are compared only at teardown.
  std::lock_guard guard(lock_);
  for (const Picture &frame : pictures) fed_.push_back(keyOf(frame));
  return status;
}

const zqyra_kmt_result_t &Application::process(const Picture &frame) {
  Results results;
  EXPECT_EQ(feed({frame}, &results), 0);
  return *results.at(0);
}

Results Application::take(uint32_t count) {
  Results results(count);
  uint32_t have = 0;
  EXPECT_TRUE(eventually([&] {
    uint32_t got = count - have, end = 0;
    // On entry got is the room left, afterwards the number received. With count 3 and 2 received
    // first, the next poll asks for 1 at results[2]. Once all are there, the call is skipped and
    // the condition stays true.
    if (got > 0) handle->GetResultsV2(handle, &got, &results[have], &end);
    return (have += got) == count;
  }));
  results.resize(have);
  return results;
}

void Application::release(const Results &results) {
  EXPECT_EQ(handle->ReleaseResults(handle, results.size(), results.data()), 0);
}

size_t Application::releasedCount() {
  std::lock_guard guard(lock_);
  return released_.size();
}
