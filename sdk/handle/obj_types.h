// Object types and track states, which the algorithms and the application number differently.
#pragma once

#include <cstdint>

#include "sdk/include/zqyra_kmt.h"

namespace yra::opu {

// The fixed tables. 0: no counterpart.
uint32_t ZQYRA_OPU_Result_ConvObjType(uint32_t algType);
uint32_t ZQYRA_OPU_ConvAppObjType(int32_t appType);
// Serves both directions.
uint32_t ZQYRA_OPU_ConvObjState(int32_t state);

// Loads the map of an application's own numbers for the whole process, and hands out the functions that read it.
int ZQYRA_OPU_UpdateAlgorithm_GetAppObjConvertFunc(zqyra_kmt_obj_convert_t &set);
void freeObjTypeMaps();

}  // namespace yra::opu
