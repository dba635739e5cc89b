// The debug commands "drov_os" and "drov_od". They run on the console's thread and edit one record for each kind of
// task.
#pragma once

#include <mutex>

#include "models/include/drov_ox_model.h"

extern "C" {

// argv[1] is the command. 0 when a value was stored or an action ran; DROV_UNKNOWN when only help was printed.
int os_debug_cmd(int argc, char **argv);
int od_debug_cmd(int argc, char **argv);

// The records themselves, without their lock: for a time when neither a task nor the console runs.
drov_debug_param_t *os_debug_param_get(void);
drov_debug_param_t *od_debug_param_get(void);

}  // extern "C"

namespace yra::models {

class DebugSettings {
 public:
  // Runs the function on the record, under the lock.
  template <class F>
  auto use(F function) {
    const std::lock_guard<std::mutex> guard(lock_);
    return function(record_);
  }

 private:
  std::mutex lock_;
  drov_debug_param_t record_{};
};

extern DebugSettings osSettings, odSettings;

int registerDebugCommand(const char *module, zqyra_sdk_debugcmd_fn handler, const zqyra_alg_debugcmd_reg_t *debug_reg);
// Shows the model and its memory, and switches its profile, as far as the settings ask.
void inspectModel(const drov_ox_model_t &model, const drov_debug_model_param_t &settings);

}  // namespace yra::models
