// The detection interface: pictures in, outlined objects out. A detector is a segmentation task; a process has one.
//
//   ZQ_OD_YRA_CNN_Init();
//   ZQ_OD_YRA_CNN_Create(&detector, &info);
//   for each frame: result.num = 0; ZQ_OD_YRA_CNN_ProcessV3(detector, &input, &result, 1);
//   ZQ_OD_YRA_CNN_Destroy(detector);
//   ZQ_OD_YRA_CNN_Uninit();
//
// The core and the platform layer must run. Functions answer 0 or a negative status (DROV_...), and one thread at a
// time uses the detector.
#pragma once

#include "models/include/zqyra_od_records.h"

extern "C" {

int ZQ_OD_YRA_CNN_Init(void);
int ZQ_OD_YRA_CNN_Uninit(void);
int ZQ_OD_YRA_CNN_CheckInfo(const zqyra_od_algorithm_info_t *info);  // always 0

// The model's key is the text of the environment variable DROV_OS_KEY, else the first line of the ".key" file beside
// the model. -1 while another detector exists.
int ZQ_OD_YRA_CNN_Create(void **ppHandle, const zqyra_od_algorithm_info_t *info);
// Even when this fails, the handle is dead and another detector can be made. What the chip has not given back stays
// taken.
int ZQ_OD_YRA_CNN_Destroy(void *pHandle);

// Runs so many pictures, 1 to DROV_OX_MAX_BATCH_SIZE; less counts as 1. Writes each result's objects from the first on
// and adds their number to its `num`. An object's metadata is a zqyra_alg_attr_list_t with one
// zqyra_alg_polygon_attr_t; both, and the polygon, are the detector's and hold until its next call.
int ZQ_OD_YRA_CNN_ProcessV3(void *pHandle, const zqyra_od_input_t *input, zqyra_od_result_t *result, int32_t num);

// cmd: a zqyra_alg_cmd_e.
int ZQ_OD_YRA_CNN_Control(void *handle, uint32_t cmd, void *prm);

// Earlier forms of processing, which are refused with -1.
int ZQ_OD_YRA_CNN_Process(void *pHandle, const void *input, void *result, int32_t num);
int ZQ_OD_YRA_CNN_ProcessV1(void *pHandle, const void *input, void *result, int32_t num);
int ZQ_OD_YRA_CNN_ProcessV2(void *pHandle, const void *input, void *result, int32_t num);

// A segmentation task has neither settings nor state of this kind: both answer 0 and do nothing.
int ZQ_OD_YRA_CNN_SetConfig(void *pHandle, const void *config);
int ZQ_OD_YRA_CNN_Reset(void *pHandle);

}  // extern "C"
