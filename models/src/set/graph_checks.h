// Two steps of loading a model that the environment can switch.
#pragma once

#include "models/include/drov_ox_model.h"

namespace yra::models {

// With CLOSE_TRANSPOSE, outputs keep the network's layout and element type.
int drov_graph_set_opt(kepo_graph_t hGraph);
// Plain outputs must be floats with the channels first, unless OUTPUT_DATA_CHECK_DIS is set.
int drov_output_data_check(const drov_ox_model_t *model);

}  // namespace yra::models
