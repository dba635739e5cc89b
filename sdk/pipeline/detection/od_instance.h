// An instance of the detection algorithm. od_module.cpp makes and controls it, od_process.cpp gives it frames.
#pragma once

#include <atomic>

#include "sdk/core/module.h"
#include "sdk/pipeline/algorithm.h"
#include "sdk/pipeline/detection/image_type.h"
#include "sdk/pipeline/detection/od_adapter.h"
#include "sdk/pipeline/owners.h"

namespace yra::pipeline {

struct zqyra_sdk_od_yra_cnn_handle_s : ModuleObject {
  zqyra_sdk_od_yra_cnn_handle_s(const zqyra_sdk_od_yra_cnn_create_s &info, uint32_t serial, Memory &memory);

  const bool usePicExt;
  const uint32_t resultCount;
  Block<zqyra_sdk_od_yra_cnn_result_s[]> results;
  PointerQueue<zqyra_sdk_od_yra_cnn_result_s> freeResults;
  Owner<zqyra_utils_arenapool_s, ZQYRA_SDK_Utils_ArenaPool_Delete> arenaPool;  // or null

  // The instance's owner, and every result that is out: one that is deleted early stays until they are back.
  std::atomic<uint32_t> users{1};

  NamedMutex lock;  // guards the rest, and every call of a detector
  zqyra_sdk_od_yra_cnn_create_s createInfo;
  uint32_t curImgType = ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN;
  void *detectors[ZQYRA_SDK_ALG_IMAGE_TYPES] = {};
};
using OdInstance = zqyra_sdk_od_yra_cnn_handle_s;

inline constexpr const DetectorOps &detectorOps = ZQYRA_SDK_ALG_OD_YRA_CNN_V1_OPS;

// One user fewer; the last one frees the instance.
void letGo(OdInstance &instance);

int ZQYRA_SDK_ALG_OD_YRA_CNN_Control(void *handle, void *control);
int ZQYRA_SDK_ALG_OD_YRA_CNN_Process(void *handle, uint32_t dataStart, FrameList *list,
                                     const zqyra_sdk_metabuf_clone_s *services);

}  // namespace yra::pipeline
