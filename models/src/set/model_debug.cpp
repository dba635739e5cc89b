// Prints what loaded models contain and what their engines report about time and memory. The model
// functions read the record that loading has filled, while the profile and memory functions send
// commands to the engine with a small record that carries the settings in or the figures out.
// Profiling is a pair: one function switches it on and prints the figures, the other switches it
// off.
#define ALG_LOG_TAG "drov_ox"
#include "models/src/set/model_debug.h"

#include "graph/include/inner/node/commands.h"
#include "models/src/base/AlgBase.h"
#include "models/src/common/base_io.h"
#include "models/src/common/log.h"
#include "models/src/set/model_files.h"

namespace {

// The folder comes as an argument of its own because the closing call has no path in its record
// and prints "." instead.
void printProfileSwitch(int32_t value, const kepo_grv_perf_switch_t &profile, const char *folder) {
  printf(
      DROV_YELLOW(
          "[profile]s_witch:%d, profile_switch:%d, save_file_switch:%d, save_path:%s/profile.****.json ferquency:%d\n"),
      value, profile.on, profile.save, folder, profile.count);
}

}  // namespace

void yra::models::printModel(const drov_ox_model_t &model) {
  printf(DROV_YELLOW("\tdescription:%s\n"), model.description);
  printf(DROV_YELLOW("\tversion:%s\n"), model.version);
  printf(DROV_YELLOW("\t(n, c, h, w) = (%d, 1, %d, %d), (max_obj_num) = (%d)\n"), model.batch_size, model.height,
         model.width, model.max_obj_num);
  printList("input", model.input_names);
  printList("output", model.output_names);
  printList("preproc", model.preproc_names);
  printList("inference", model.inference_names);
  printList("constants", model.constants_names);
}

int print_support_models(void) {
  return yra::models::guarded([] {
    printf(DROV_GREEN("--------------------------------SUPPORT MODEL START-------------------------------\n"));
    // listedModels returns a copy of the names, so the list isn't locked while they are printed.
    for (const std::string &file : yra::models::listedModels()) printf(DROV_YELLOW("|%50s|\n"), file.c_str());
    printf(DROV_GREEN("---------------------------------SUPPORT MODEL END--------------------------------\n"));
    return 0;
  });
}

int model_debug_grv_show(const drov_ox_model_t *model) {
  // The object is tested too, since Show is called on it before the record is printed.
  DROV_REQUIRE(model != NULL && model->alg != NULL, "model_debug_grv_show model is null");
  printf(DROV_YELLOW("[show]--------------------model_debug_grv_show---------------------\n"));
  model->alg->Show();
  yra::models::printModel(*model);
  printf(DROV_YELLOW("[show]-------------------------------------------------------------\n"));
  return 0;
}

int model_debug_grv_profile(kepo_engine_t hEngine, int32_t value) {
  // Bit 0x80 is tested first and wins when both are set. With 200 (0xC8) there are 50 runs and a
  // save value of 2; with 100 (0x64) 40 runs and 1; with 300 (0x12C) the low byte is 0x2C, so 0
  // runs and 3.
  const uint32_t runs = value & 0x80 ? 50 : value & 0x40 ? 40 : 0;
  kepo_grv_perf_switch_t profile{static_cast<uint32_t>(value), runs, static_cast<uint32_t>(value / 100), "/tmp", {}};
  printProfileSwitch(value, profile, profile.path);
  // The switch is set before the figures are asked for.
  DROV_CALL(KEPO_GRV_Node_Control(hEngine, NULL, KEPO_GRV_NODE_SET_PERF_SWITCH, &profile));
  kepo_grv_perfinfo_t info{};
  DROV_CALL(KEPO_GRV_Node_Control(hEngine, NULL, KEPO_GRV_NODE_GET_PERFINFO, &info));
  printf(DROV_YELLOW("[profile]batch:%d, Total:%0.2fms, Infer:%0.2fms, Ratio:%0.2f\n"), info.batch, info.total_ms,
         info.infer_ms, info.ratio);
  return 0;
}

int model_debug_grv_profile_close(kepo_engine_t hEngine, int32_t value) {
  // The zeroed record is what switches profiling off; the value is only printed.
  kepo_grv_perf_switch_t profile{};
  printProfileSwitch(value, profile, ".");
  DROV_CALL(KEPO_GRV_Node_Control(hEngine, NULL, KEPO_GRV_NODE_SET_PERF_SWITCH, &profile));
  ZQYRA_ALG_Log_SetModuleLevel("zqgrv", ZQYRA_ALG_LOG_WARNING);
  return 0;
}

int model_debug_grv_meminfo(kepo_engine_t hEngine) {
  kepo_grv_meminfo_t info{};
  DROV_CALL(KEPO_GRV_Node_Control(hEngine, NULL, KEPO_GRV_NODE_GET_MEMINFO, &info));
  printf(DROV_YELLOW("[meminfo]------------------model_debug_grv_meminfo-------------------\n"));
  printf(DROV_YELLOW("[meminfo]\thost_mem_size            |\t       %d(kb)\n"), info.host_mem_size);
  printf(DROV_YELLOW("[meminfo]\tdev_mem_size             |\t       %d(kb)\n"), info.dev_mem_size);
  printf(DROV_YELLOW("[meninfo]------------------------------------------------------------\n"));
  return 0;
}
