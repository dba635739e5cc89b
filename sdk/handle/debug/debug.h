// The debug commands "opu", "libinfo" and "algloglevel", the tables that they switch on, and the performance reports.
// With "debug" 0 in the configuration a handle keeps no records, and the functions for frames return at once.
#pragma once

#include <atomic>
#include <cstdint>

#include "sdk/core/sync.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

struct zqyra_opu_obj_s;
struct zqyra_opu_pic_frame_s;
struct Result;

enum DebugSwitch : uint32_t { kPrintDetect = 1, kPrintAlert = 2, kFpsStatistics = 4, kTimeStatistics = 8 };

constexpr int32_t kDefaultPrintPeriod = 1, kDefaultStatisticPeriod = 25;

// Made at a camera's first frame.
struct zqyra_opu_debug_cam_s {
  int32_t camera;
  uint32_t fps, width, height;
  uint32_t input, processed, got, released;
  uint32_t switches;  // DebugSwitch
  int32_t sincePrint, sinceFpsPrint, sinceTimePrint;
  int64_t lastFrameUs;
  int64_t intervalsUs[25];  // the newest first
};

struct DebugState {
  CameraTree<zqyra_opu_debug_cam_s> cameras;
  std::atomic<int32_t> printPeriod{kDefaultPrintPeriod}, statisticPeriod{kDefaultStatisticPeriod};
  Mutex timeLogLock;
  char timeLog[512] = {};  // empty: the console
};

// A handle whose records cannot be made does without.
void startDebugging(zqyra_opu_obj_s &obj);
void stopDebugging(zqyra_opu_obj_s &obj);

void registerLibraryCommands();
// Both under "Module_OPU". The command "opu" goes with the last handle.
void registerHandleCommands(const zqyra_opu_obj_s &obj);
void unregisterHandleCommands(const zqyra_opu_obj_s &obj, bool isLast);

enum class FrameEvent { kInput, kProcessed, kGot, kReleased };
void ZQYRA_OPU_Debug_StatisticFrames(zqyra_opu_obj_s &obj, zqyra_opu_pic_frame_s &frame, FrameEvent event);
void ZQYRA_OPU_Debug_PrintResult(zqyra_opu_obj_s &obj, const Result &result);

// Each appends one line of JSON to its file in PerformanceDataResult/.
int ZQYRA_OPU_SaveAlgMem(zqyra_opu_obj_s &obj);
int ZQYRA_OPU_SaveAlgTime(zqyra_opu_obj_s &obj);

}  // namespace yra::opu
