// The functions through which the detection algorithm reaches its detector.
#pragma once

#include "models/include/zq_od_yra_cnn.h"

namespace yra::pipeline {

struct DetectorApi {
  decltype(&ZQ_OD_YRA_CNN_Init) Init;
  decltype(&ZQ_OD_YRA_CNN_Uninit) Uninit;
  decltype(&ZQ_OD_YRA_CNN_CheckInfo) CheckInfo;
  decltype(&ZQ_OD_YRA_CNN_Create) Create;
  decltype(&ZQ_OD_YRA_CNN_Destroy) Destroy;
  decltype(&ZQ_OD_YRA_CNN_ProcessV3) ProcessV3;
  decltype(&ZQ_OD_YRA_CNN_Control) Control;
};

// Puts another detector in the place of the model wrappers', as tests and benches do; null brings theirs back. Only
// while no container has the algorithm attached. The table is borrowed.
void useDetectorApi(const DetectorApi *api);

}  // namespace yra::pipeline
