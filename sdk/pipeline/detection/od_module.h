// The object-detection algorithm, "alg_od_cnn". It reads a frame's version-2 picture, its region table and its common
// record, and appends a zqyra_sdk_od_yra_cnn_result_s. A frame without a picture of an image type that the instance
// serves gets no entry. Results come from a pool: while all are out, the next frame waits.
#pragma once

#include "sdk/pipeline/algorithm.h"
#include "sdk/pipeline/detection/frame_config.h"
#include "sdk/pipeline/detection/od_records.h"

extern "C" {

// Fills all but the algorithm's id. Create takes a zqyra_sdk_od_yra_cnn_create_s, Control a zqyra_sdk_alg_od_control_s.
int ZQYRA_SDK_Init_OD_YRA_CNN_Desc(zqyra_sdk_alg_desc_s *desc);

}  // extern "C"
