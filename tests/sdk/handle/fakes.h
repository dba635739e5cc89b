// A detector that finds what a test tells it to, and modules for the algorithms that the library does not have.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "sdk/handle/container.h"
#include "sdk/handle/create_info.h"
#include "tests/support/fake_detector.h"

struct FakeObject {
  zqyra_rect_tag rect;
  int32_t type = 1;
  float score = 0.75f;
};

// Finds the same objects in every picture and notes what it is given. Change it only while no frame is in flight.
class ScriptedDetector : public FakeDetector {
 public:
  ScriptedDetector();

  // While it is held, no frame gets past it.
  void hold();
  void letGo();
  // Returns when a frame has reached it while it is held.
  void awaitFrame();

  struct Made {
    std::string modelPath;
    uint32_t scene, subScene, func, subFunc, imageType, sensitivity, maxObjects;
    kepo_grv_platform_config_t platform;
  };

  std::vector<FakeObject> objects{{{{100, 50}, {199, 149}}}};
  int refuseCreations = 0;
  std::vector<Made> made;
  std::vector<uint32_t> commands;
  std::vector<zqyra_alg_bbox_filter_entry_t> sizeFilter;
  zqvis_pic_v2_tag lastPicture{};

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  bool held_ = false;
  int waiting_ = 0;
};

// Steers all the other algorithms while it lives. Their functions run on the library's threads.
class FakeAlgorithms {
 public:
  FakeAlgorithms();
  ~FakeAlgorithms();

  struct Output {
    uint32_t type;
    void *data;
  };

  std::map<uint32_t, Output> outputs;  // by algorithm: the entry that it appends to every frame
  std::map<uint32_t, int> alive;
  uint32_t absent = 0;  // has no module
  int refuseCreations = 0;
  int deletionStatus = 0;
  std::function<void(uint32_t id, const yra::opu::CreateInfo &info)> onCreate;
  std::function<void(uint32_t id, const yra::opu::AlgControl &control)> onControl;
  std::function<void(uint32_t id, const zqyra_sdk_metabuf_s &frame)> onFrame;
};
