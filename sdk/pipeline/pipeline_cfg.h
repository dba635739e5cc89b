// The pipeline file: which algorithms a container runs, and how they are grouped into links.
//
//   {"pipeline": [{"pipelineName": "KMT_Alert", "alg": [{"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN", "batchSize": 1}]}]}
#pragma once

#include <cstdint>

#include "sdk/pipeline/container.h"

// Rows of each of the tables below. Those that are indexed by the algorithm's id say nothing of higher ids.
enum : uint32_t { ZQYRA_SDK_PIPELINE_TABLE_ROWS = 17 };

extern "C" {

// Of an algorithm that has one instance for the whole channel ("instMode" 0 or 2).
struct zqyra_sdk_alg_cap_s {
  uint32_t skipFrames;
  uint32_t skipFramesBegin;
  char partModelPath[1024];
  uint32_t maxObjNum;
  uint32_t algDepth;  // links from the algorithm's own to the last
};
static_assert(sizeof(zqyra_sdk_alg_cap_s) == 1040);

struct zqyra_sdk_alg_device_s {
  uint32_t valid;
  uint32_t first;
  uint32_t second;
};

// Of an instance that serves some of the cameras ("instMode" 1). Handle and cameras are the container owner's to fill.
struct zqyra_sdk_part_alg_s {
  uint32_t algId;
  uint32_t skipFrames;
  uint32_t skipFramesBegin;
  uint32_t funcType;
  uint32_t subFuncType;
  uint32_t batchSize;
  int32_t imageType;  // -1 when the file names none, as with the scenes
  char partModelPath[1024];
  uint32_t localFeat;
  void *handle;
  uint32_t reserved0;
  uint32_t cameras[ZQYRA_SDK_CONTAINER_MAX_CAMERAS];
  uint32_t cameraNum;
  uint32_t reserved1[4];
  uint32_t deviceNum;
  zqyra_sdk_alg_device_s devices[5];
  int32_t sceneType;
  int32_t subSceneType;
  uint32_t algDepth;
  uint32_t reserved2;
};
static_assert(sizeof(zqyra_sdk_part_alg_s) == 2192);

struct zqyra_sdk_part_algs_s {
  uint32_t count;
  zqyra_sdk_part_alg_s *records;
};

struct zqyra_sdk_heterogenous_s {
  uint32_t enable;
  uint32_t first[8];
  uint32_t second[8];
};

struct zqyra_sdk_pipeline_create_info_s {
  const char *pPipelineName;
  zqyra_sdk_container_s *Container;
  // Fills a descriptor; a resCount other than 0 that is in it already stays.
  int (*InitAlgFunc)(uint32_t algId, zqyra_sdk_alg_desc_s *desc);
  // 0 when the name is known.
  int (*GetAlgIDFunc)(const char *name, uint32_t *algId);
  uint64_t *AlgMsk;  // out: all bits set but those of the attached algorithms
  // The rest may be null.
  uint64_t *AlgMskExt;                  // three more words; without them ids end at 63
  zqyra_sdk_alg_attach_s *algSettings;  // by id: how it was attached; in: the batchSize for a file that names none
  zqyra_sdk_alg_cap_s *algCaps;         // by id
  zqyra_sdk_part_algs_s *partAlgs;      // in the order of the file
  zqyra_sdk_heterogenous_s *heterogenous;
};
static_assert(sizeof(zqyra_sdk_pipeline_create_info_s) == 80);

// Attaches the algorithms of the first pipeline of that name that has any. A null path means YRA_PIPELINE_CFG_FILE.
// Unknown algorithms are passed over; a value of the wrong type or range fails with -1 and a line that names its key.
// What was attached before a failure stays attached.
int ZQYRA_SDK_CreatePipelineByCfg(const char *path, const zqyra_sdk_pipeline_create_info_s *info);

}  // extern "C"
