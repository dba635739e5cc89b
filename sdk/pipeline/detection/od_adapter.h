// The adapter between the detection algorithm and the model wrappers' detection interface. One thread at a time uses a
// detector.
#pragma once

#include <cstdint>

#include "sdk/pipeline/detection/od_records.h"
#include "sdk/pipeline/metabuf.h"

namespace yra::pipeline {

// The pictures of one call.
struct zqyra_sdk_od_yra_cnn_input_s {
  uint32_t num;
  const zqvis_pic_v2_tag *pictures[ZQYRA_SDK_METABUF_MAX_BUFS];
  uint64_t extValues[ZQYRA_SDK_METABUF_MAX_BUFS];  // 0: none
  zqyra_utils_arenapool_s *arenaPool;              // null: the objects get no attributes
};

struct DetectorOps {
  int (*Create)(void **out, const zqyra_sdk_od_yra_cnn_create_s *info);
  // Fills count, objects and arena of a zeroed result for each picture, and waits while the pool has no arena. A
  // picture that fails has no objects; the others are still processed, and the first failure is the result. The time
  // may be null.
  int (*GetMetadata)(void *detector, const zqyra_sdk_od_yra_cnn_input_s *input,
                     zqyra_sdk_od_yra_cnn_result_s *const *results, zqyra_sdk_alg_time_s *time);
  int (*Control)(void *detector, const zqyra_sdk_alg_od_control_s *control);
  int (*Delete)(void *detector);
  int (*Init)();
  int (*DeInit)();
};

extern const DetectorOps ZQYRA_SDK_ALG_OD_YRA_CNN_V1_OPS;

}  // namespace yra::pipeline
