// From a container's creation to its end, with frames through the detection algorithm and a detector made for tests.
#include <gtest/gtest.h>

#include <atomic>

#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/container.h"
#include "sdk/pipeline/detection/od_module.h"
#include "tests/road/failure_walk.h"
#include "tests/support/fake_detector.h"

namespace {

constexpr uint32_t kFrames = 3;
std::atomic<uint32_t> framesOut, resultsOut;

// Adds 0 or 1 to resultsOut before framesOut goes up: the loop in detect waits for framesOut
// alone, so the result of the last frame must be counted by the time it ends. The comma makes the
// return value 0.
int count(void *, zqyra_sdk_metabuf_s *frame) {
  resultsOut += yra::pipeline::findData(*frame, ZQYRA_SDK_DATA_OD_YRA_CNN) != nullptr;
  return ++framesOut, 0;
}

// Attaches the algorithm, adds a channel and sends the frames. The picture and the frames are on
// this function's stack, so a successful Putdata is followed by a wait until the callback has
// counted kFrames.
Outcome detect(zqyra_sdk_container_s *container) {
  zqyra_sdk_alg_desc_s desc{};
  desc.algId = 4;
  ZQYRA_SDK_Init_OD_YRA_CNN_Desc(&desc);
  const zqyra_sdk_alg_attach_s how{0, 0, ZQYRA_SDK_RUNMODE_MULTI_CAM, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}};
  zqyra_sdk_od_yra_cnn_create_s info{};
  zqyra_sdk_chl_info_s chl{container, {1}, {}};
  chl.req[0].algId = desc.algId;
  chl.req[0].param = &info;
  if (container->Alg_Attach(container, &desc, &how) != 0 || container->Addchannel(container, &chl) != 0) {
    return Outcome::refused;
  }
  zqvis_pic_v2_tag picture{};
  zqyra_sdk_frame_desc_s frames[kFrames] = {};
  for (zqyra_sdk_frame_desc_s &frame : frames) {
    frame.numData = 1;
    frame.data[0] = {ZQYRA_SDK_DATA_FRAME_V2, 0, &picture};
  }
  // Zeroed before Putdata, as the callback may run before that call returns and the counters
  // outlive one run of road.
  framesOut = resultsOut = 0;
  if (container->Putdata(container, container, kFrames, frames) != 0) return Outcome::refused;
  while (framesOut < kFrames) ZQYRA_SDK_Osa_Msleep(1);
  return resultsOut == kFrames ? Outcome::arrived : Outcome::wrong;
}

Outcome road() {
  zqyra_sdk_container_init_s init{};
  init.statEnable = init.poolThreads = init.poolThreadsPerCpu = init.bindPoolThreads = 1;
  init.outDataCb = count;
  init.version = ZQYRA_SDK_CONTAINER_VERSION;
  zqyra_sdk_container_s *container = nullptr;
  if (ZQYRA_SDK_Container_Create(&init, &container) != 0) return Outcome::refused;
  const Outcome outcome = detect(container);
  // Destroy also follows a refusal by detect, and its failure turns even arrived into wrong.
  return ZQYRA_SDK_Container_Destroy(container) == 0 ? outcome : Outcome::wrong;
}

TEST(PipelineRoad, SurvivesEveryFailedAllocation) {
  const FakeDetector detector;
  walkWithFailingAllocations(road);
}

}  // namespace
