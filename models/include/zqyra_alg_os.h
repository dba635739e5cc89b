// The segmentation task: one model, 1 to DROV_OX_MAX_BATCH_SIZE pictures a call, a class mask or instances for each.
//
// The core and the platform layer must run. Functions answer 0 or a negative status (DROV_...), and one thread at a
// time uses a handle.
#pragma once

#include "models/include/model_inputs.h"
#include "models/include/model_outputs.h"

extern "C" {

int ZQYRA_ALG_OS_Init(void);
int ZQYRA_ALG_OS_DeInit(void);

// The model's key is the text of the environment variable DROV_OS_KEY, else the first line of the ".key" file beside
// the model. A model whose class does not segment is refused.
int ZQYRA_ALG_OS_Create(void **ppHandle, const zqyra_alg_os_create_t *prm);
int ZQYRA_ALG_OS_Release(void *pHandle);

// Each output names a mask record of the caller's. Mask data, instances and polygons are the task's, and hold until its
// next call.
int ZQYRA_ALG_OS_Process(void *pHandle, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output, int32_t num);

// cmd: a zqyra_alg_cmd_e. Only the size filter needs a handle.
int ZQYRA_ALG_OS_Control(void *pHandle, uint32_t cmd, void *prm);

}  // extern "C"
