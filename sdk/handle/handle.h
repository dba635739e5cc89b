// The object behind a yra_handle_t.
//
// Threads: the application's call the slots, and the container's host link packs the results. Frame input and parameter
// sets hold the handle lock; packing, taking and releasing results never do. A thread takes `sync.lock` and then
// `feedLock` before the handle lock and any other lock after it, and holds none while it calls the application.
#pragma once

#include <array>
#include <atomic>
#include <mutex>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/handle/algorithms.h"
#include "sdk/handle/config.h"
#include "sdk/handle/debug/debug.h"
#include "sdk/handle/locks.h"
#include "sdk/handle/log.h"
#include "sdk/handle/pools.h"
#include "sdk/handle/waiting_calls.h"
#include "sdk/pipeline/pipeline_cfg.h"

namespace yra::opu {

constexpr uint32_t kMaxObjects = 100;

// One channel of the container, which knows it by its address, and the cameras that it carries.
struct zqyra_opu_channel_obj_s {
  // An instance that was made for one camera through the container's Config.
  struct PartAlg {
    uint32_t algId;
    void *handle;
    uint32_t camera;
  };

  zqyra_opu_obj_s *obj = nullptr;
  std::atomic<bool> deleting{false};  // its results go out empty
  CameraList cameras;
  ShortList<PartAlg, 64> partAlgs;
};
using Channel = zqyra_opu_channel_obj_s;

// What the reader of the pipeline file has found.
struct PipelineTables {
  AlgMask attached;
  zqyra_sdk_alg_attach_s settings[ZQYRA_SDK_PIPELINE_TABLE_ROWS];
  zqyra_sdk_alg_cap_s caps[ZQYRA_SDK_PIPELINE_TABLE_ROWS];
  zqyra_sdk_part_alg_s partRecords[ZQYRA_SDK_PIPELINE_TABLE_ROWS];
  zqyra_sdk_part_algs_s partAlgs;

  struct Parts {
    zqyra_sdk_part_alg_s *first, *last;
    zqyra_sdk_part_alg_s *begin() const { return first; }
    zqyra_sdk_part_alg_s *end() const { return last; }
  };
  Parts parts() const { return {partAlgs.records, partAlgs.records + partAlgs.count}; }
  bool hasPartOf(uint32_t algId) const {
    return std::any_of(parts().begin(), parts().end(), [=](const auto &part) { return part.algId == algId; });
  }
  bool isPerCamera(uint32_t algId) const { return (settings[algId].runmode & ZQYRA_SDK_RUNMODE_MULTI_CAM) != 0; }
};

// A callback of the application, which may be replaced while another thread calls it.
class Callback {
 public:
  void set(const zqyra_kmt_cb_info_t &callback);
  zqyra_kmt_cb_info_t get() const;

 private:
  mutable Mutex lock_;
  zqyra_kmt_cb_info_t callback_{};
};

// The synchronous mode's state.
struct SyncResults {
  TurnLock lock;                                      // held over a whole call; guards the list
  zqyra_kmt_result_t *results[kMaxCameras + 1] = {};  // of the last call, and a null pointer
  std::atomic<int32_t> unpacked{0};
  Owned<zqyra_osa_sem_obj_s *, ZQYRA_SDK_Osa_SemDelete> packed;  // "OPU_sem"
};

// The members are destroyed from the last to the first, so the memory handle outlives all blocks.
struct zqyra_opu_obj_s {
  yra_handle_t handle{};
  zqyra_kmt_caps_t caps{};
  Memory memory;
  QueueLock lock;
  QueueLock feedLock;  // held by the call that puts frames in, also while it waits for their records and for room
  WaitingCalls waitingCalls;

  zqyra_opu_cfg_s cfgAsRead{};
  zqyra_opu_cfg_s cfg{};  // with the paths and settings of the parameter sets

  std::atomic<int32_t> sensitivity{0};  // the configured one, until a set changes it

  std::atomic<uint32_t> enabled{1};
  Callback processDone, releaseImage, inputSignal;
  SyncResults sync;
  DebugState debug;

  std::array<Channel, kMaxContainerChannels> channels;
  uint32_t channelCount = 0;
  ShortList<zqyra_kmt_image_info_t, kMaxCameras> imageInfos;
  uint32_t batchId = 0;
  bool restartFailed = false;  // the detector may be missing
  bool pendingSolution = false;
  zqyra_kmt_trans_data_cb_t transData{};
  zqyra_feature_version_array_t featureVersions{};
  Block<zqyra_feature_version_t[]> featureVersionEntries;

  // The initialisation set makes the rest. Once pipelineCreated is set, all of it can be read without the lock, but for
  // the part records of the tables.
  std::atomic<bool> pipelineCreated{false};
  uint32_t filterValue = 0;
  ShortList<zqyra_kmt_max_num_t, 213> maxNums;
  uint32_t maxObjNum = kMaxObjects;
  uint32_t resultObjNum = 0;
  uint32_t alertObjNum = 0;
  uint32_t maxPicNum = 0;  // the depth of the pipeline
  PipelineTables pipeline{};
  HeapPtr<Pools> pools;
  zqyra_sdk_container_s *container = nullptr;

  bool isSync() const { return caps.schedule_mode == ZQYRA_KMT_SCHEDULE_SYNC; }
  bool isVideo() const { return caps.source_mode == ZQYRA_KMT_SOURCE_VIDEO; }
  bool usesGrid() const { return caps.support_rel_coordinate != 0; }
  // Those that the pipeline has and the handle's function mask allows. Before there is a pipeline, all that it allows.
  AlgMask algorithms() const { return ZQYRA_OPU_SetFuncMsk(pipeline.attached, caps.func_mask); }
};
using Obj = zqyra_opu_obj_s;

inline Obj *ZQYRA_OPU_GetObjFromItf(yra_handle_t *handle) {
  return static_cast<Obj *>(handle->obj);
}

inline Obj *ZQYRA_OPU_GetObjFromItf(zqyra_common_interface_t *itf) {
  return ZQYRA_OPU_GetObjFromItf(
      reinterpret_cast<yra_handle_t *>(reinterpret_cast<char *>(itf) - offsetof(yra_handle_t, common_itf)));
}

}  // namespace yra::opu
