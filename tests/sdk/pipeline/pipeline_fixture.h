// A container with scripted algorithms, and a record of what they saw and of what came out.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "sdk/core/debug_cmd.h"
#include "sdk/pipeline/container.h"
#include "tests/support/log_capture.h"

namespace pipeline_test {

using yra::pipeline::Frame;
using yra::pipeline::FrameList;
using Ids = std::vector<uint32_t>;
using Services = const zqyra_sdk_metabuf_clone_s *;

constexpr uint32_t kNone = ZQYRA_SDK_NO_CAMERA;
constexpr uint32_t kSingle = ZQYRA_SDK_LINKMODE_SINGLE, kParallel = ZQYRA_SDK_LINKMODE_PARALLEL;
constexpr uint32_t kMultiCam = ZQYRA_SDK_RUNMODE_MULTI_CAM, kDiffInout = ZQYRA_SDK_RUNMODE_DIFF_INOUT;
constexpr uint32_t kTypeBase = 100;  // Algorithm n writes entries of type 100 + n.

// Gives up only after so long that the machine's load cannot be the reason.
inline bool eventually(const std::function<bool()> &condition) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  return true;
}

// Holds threads up until the test opens it.
struct Gate {
  void pass() {
    ++arrived;
    eventually([this] { return open.load(); });
  }
  bool reached(int threads = 1) {
    return eventually([=] { return arrived >= threads; });
  }

  std::atomic<bool> open{false};
  std::atomic<int> arrived{0};
};

inline int command(std::vector<std::string> words) {
  std::vector<char *> argv;
  for (std::string &word : words) argv.push_back(word.data());
  return ZQYRA_SDK_DebugRt(static_cast<int>(argv.size()), argv.data());
}

struct Instance;

// What an algorithm does beside writing its entry, and what has been done to it.
struct Script {
  // On a diff-inout link it may change the list.
  std::function<int(Instance &instance, FrameList &list, Services services)> onProcess;
  std::atomic<int> createStatus{0};
  uint32_t algId = 0;

  std::atomic<int> alive{0};
  std::atomic<int> entriesOut{0};  // written and not yet released
  std::vector<Ids> batches;        // the frame ids of each call; read them when the frames are out
  std::vector<Ids> cameras;
  std::mutex lock;
};

struct Instance {
  Script *script;
  std::vector<Frame *> held;  // Flush gives them back.
  int controls = 0;
};

struct Output {
  void *chnHandle;
  uint32_t frameId;
  uint32_t cameraId;
  bool cloned;
  Ids types;  // of its entries
};

class Pipeline : public testing::Test {
 protected:
  Pipeline();
  ~Pipeline() override;

  void create();
  void destroy();
  static zqyra_sdk_alg_desc_s describe(uint32_t algId);
  // Creates the container first, if need be.
  int attach(const zqyra_sdk_alg_desc_s &desc, zqyra_sdk_alg_attach_s how);
  int attach(uint32_t algId, uint32_t linkmode = kSingle, uint32_t runmode = 0, uint32_t prevId = 0);

  struct Wanted {
    uint32_t algId;
    uint32_t cameraId = kNone;
    uint32_t oldCameraId = kNone;
  };
  zqyra_sdk_chl_info_s request(const std::vector<Wanted> &wanted, void *chnHandle = nullptr);
  // Leaves the instances in `handles`.
  int addChannel(const std::vector<Wanted> &wanted, void *chnHandle = nullptr);
  int deleteChannel(void *chnHandle = nullptr);
  int flushChannel(void *chnHandle = nullptr);
  int update(const std::vector<Wanted> &wanted, void *chnHandle = nullptr);
  int configure(uint32_t cfgCmd, const std::function<void(zqyra_sdk_container_cfg_s &)> &fill);
  // An instance for these cameras, or null.
  void *addInstance(uint32_t algId, Ids cameras, void *chnHandle = nullptr);

  // Frames with one entry and the next ids, one for each camera named.
  std::vector<zqyra_sdk_frame_desc_s> frames(const Ids &cameras);
  int put(const std::vector<zqyra_sdk_frame_desc_s> &descriptors, void *chnHandle = nullptr);
  // Waits until so many have come out in all.
  std::vector<Output> outputs(size_t count);
  Ids outputIds(size_t count);

  LogCapture log;
  zqyra_sdk_container_init_s init{};
  zqyra_sdk_container_s *container = nullptr;
  std::map<uint32_t, Script> scripts;
  std::vector<void *> handles;
  std::function<void(Frame &)> onOutput;  // in place of the record of outputs
  int channel = 0;                        // Its address is the channel meant by null.
  static inline std::atomic<int> moduleUsers{0};

 private:
  static int outData(void *chnHandle, Frame *frame);
  void *orDefault(void *chnHandle) { return chnHandle ? chnHandle : &channel; }

  static inline Pipeline *current_ = nullptr;
  uint32_t nextFrameId_ = 0;
  std::mutex outLock_;
  std::vector<Output> out_;
};

}  // namespace pipeline_test
