// Sets a graph option and checks a loaded model's outputs, each depending on an environment
// variable. The checks fetch one output after another from the engine, print its shape and stop at
// the first that is refused, leaving a note of its name for the load's error report.
#define ALG_LOG_TAG "_common-od"
#include "models/src/set/graph_checks.h"

#include <algorithm>

#include "algutils/include/kepo_matrix.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"
#include "sdk/core/env.h"
#include "sdk/core/load_fault.h"

namespace yra::models {

namespace {

// What counts is whether there is a value, not what it is.
bool announceIfSet(const char *variable) {
  const std::optional<std::string> value = env::get(variable);
  if (value) printf(DROV_GREEN("%s=%s\n"), variable, value->c_str());
  return value.has_value();
}

int checkOutput(kepo_engine_t hEngine, const std::string &name) {
  uint32_t type = NetResultTensor;
  kepo_matrix_t matrix = nullptr;
  DROV_CALL(KEPO_GRV_Engine_GetResult(hEngine, name.c_str(), &type, &matrix));
  const Order order = orderOf(matrix);
  if (order == Order::other) DROV_FAIL(DROV_FAILED, "out mat order not in [nchw, nhwc]\n");
  const bool is_nhwc = order == Order::channelsLast;
  const uint32_t data_type = KEPO_Matrix_Type(matrix);
  // Further dimensions are neither printed nor checked.
  for (int32_t d = 0; d < std::min(KEPO_Matrix_Ndims(matrix), 4); ++d) {
    printf(DROV_YELLOW("[PostProcess]outputname:%s, type:%d, data_type=%d is_nhwc=%d, size[%d]=%d, step[%d]=%d \n"),
           name.c_str(), type, data_type, is_nhwc, d, KEPO_Matrix_Size(matrix, d), d, KEPO_Matrix_Stepi(matrix, d));
  }
  // Results of another kind need no float data, but their order has already been tested above.
  if (type != NetResultTensor) return 0;
  DROV_REQUIRE(data_type == KEPO_MATRIX_32F, "data_type != KEPO_MATRIX_32F");
  // An output with the channels last passes only if its name contains "hid": "hid_out" is
  // accepted, "boxes" is refused.
  if (is_nhwc && name.find("hid") == std::string::npos) DROV_FAIL(DROV_FAILED, "cannot find hid in bottom_name\n");
  return 0;
}

}  // namespace

int drov_graph_set_opt(kepo_graph_t hGraph) {
  if (announceIfSet("CLOSE_TRANSPOSE"))
    DROV_CALL(KEPO_GRV_Graph_SetOpt(hGraph, KEPO_GRV_GRAPH_OPT_SET_CLOSE_OUTBLOB_TRANSPOSE));
  return 0;
}

int drov_output_data_check(const drov_ox_model_t *model) {
  if (announceIfSet("OUTPUT_DATA_CHECK_DIS")) return 0;
  for (const std::string &name : model->output_names) {
    const int status = checkOutput(model->hEngine, name);
    // Noted before the status is returned, while the output's name is still at hand.
    if (status != 0) noteLoadFault("no node reads the blob \"%s\", and it is no output of floats", name.c_str());
    ALG_CHECK_STATUS(status);
  }
  return 0;
}

}  // namespace yra::models
