// Looks into loaded models, for the debug commands. All print to standard output.
#pragma once

#include "models/include/drov_ox_model.h"

extern "C" {

int print_support_models(void);
int model_debug_grv_show(const drov_ox_model_t *model);
// The value's hundreds tell whether a file is written, its low byte how many runs a profile has.
int model_debug_grv_profile(kepo_engine_t hEngine, int32_t value);
int model_debug_grv_profile_close(kepo_engine_t hEngine, int32_t value);
int model_debug_grv_meminfo(kepo_engine_t hEngine);

}  // extern "C"

namespace yra::models {

// Its description, sizes, blobs and nodes.
void printModel(const drov_ox_model_t &model);

}  // namespace yra::models
