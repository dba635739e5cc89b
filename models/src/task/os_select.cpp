// Which model file a segmentation task loads.
#define ALG_LOG_TAG "drov_os"
#include <cstring>

#include "models/src/common/log.h"
#include "models/src/task/os_task.h"
#include "sdk/core/env.h"
#include "sdk/core/load_fault.h"

namespace {

// The one scene type and the one sub function that have a model here.
constexpr uint32_t kOvrixScene = 26, kElevatorSubFunction = 1;

// Takes a path with ".grv" in it as the model file itself. For other paths it gives false, and the
// file has to be found by its name.
bool check_grv_model_path(const drov_ox_param_t &param, drov_ox_models_t &models) {
  if (!strstr(param.p_model_path, ".grv")) return false;
  // Copies the whole field with its terminator, so an entry of model_names must not be shorter
  // than p_model_path.
  memcpy(models.model_names[0], param.p_model_path, sizeof param.p_model_path);
  DROV_LOG_WARN("p_model_path %s end with .grv will use this .grv!\n", param.p_model_path);
  return true;
}

// These two give the start of the file's name, or null.
const char *select_ovrix_os_model(const drov_ox_param_t &param) {
  if (param.scene_type == kOvrixScene) return "os-visible-ovrix-semantic";
  DROV_FAIL(nullptr, "[OS]func:ZQYRA_ALG_FUNC_TYPE_OVRIX scene_type:%d unsupported!\n", param.scene_type);
}

const char *select_om_os_model(const drov_ox_param_t &param) {
  if (param.sub_func_type == kElevatorSubFunction) return "os-visible-elevator-semantic";
  DROV_FAIL(nullptr, "[OS]func:ZQYRA_ALG_FUNC_TYPE_OM sub_func_type:%d unsupported!\n", param.sub_func_type);
}

// The function type is checked before the environment is read, so a prefix given there does not
// open up other function types. Those need a path that names a .grv file, which is what the noted
// fault tells the user.
int selectByFunction(const drov_ox_param_t &p, drov_ox_models_t &models) {
  const bool isOvrix = p.func_type == ZQYRA_ALG_FUNC_TYPE_OVRIX;
  if (!isOvrix && p.func_type != ZQYRA_ALG_FUNC_TYPE_OM) {
    yra::noteLoadFault("\"model_path\" names no .grv file: %s", p.p_model_path);
    DROV_FAIL(DROV_UNKNOWN, "os_select_model func_type:%d unsupported!\n", p.func_type);
  }
  printf(DROV_YELLOW("[%s]  alg_func:%d, alg_sub_func:%d scene_type:%d,sub_scene_type:%d, img_type:%d, palt_type:%d, "
                     "batch_size:%d, channels:%d,channels_model_enable:%d\n"),
         ALG_LOG_TAG, p.func_type, p.sub_func_type, p.scene_type, p.sub_scene_type, p.image_type,
         p.plat_config.platform_type, p.batch_size, p.channels, p.channels_enable);
  // A prefix from the environment goes before the built-in names, and the scene type or sub
  // function is then not checked. The string has to outlive prefix, which points into it.
  const std::optional<std::string> given = yra::env::get("DORV_OD_MODEL_PREFIX_NAME");
  const char *const prefix = given ? given->c_str() : isOvrix ? select_ovrix_os_model(p) : select_om_os_model(p);
  // The select function has already logged the reason.
  if (!prefix) return DROV_UNKNOWN;
  const int status =
      KEPO_GRV_Utils_GetModelPath(p.p_model_path, prefix, models.model_names[0], DROV_OX_PATH_SIZE, &p.plat_config);
  if (status != 0)
    DROV_FAIL(status, "[DROV_OX]FUNC CALL %s return error code:%d\n", "KEPO_GRV_Utils_GetModelPath", status);
  printf(DROV_YELLOW("********************************chioce model(%d)*******************************\n"), models.num);
  printf(DROV_YELLOW("model_name(%d):%s\n"), 0, models.model_names[0]);
  printf(DROV_YELLOW("******************************************************************************\n"));
  return 0;
}

}  // namespace

// A path that names a .grv file is accepted first, whatever the function, scene or platform.
// Otherwise the name is worked out and KEPO_GRV_Utils_GetModelPath looks for the file. Either way
// the task has one model, whose file name is in model_names[0].
int os_select_model(const drov_ox_param_t *p_grv_param, drov_ox_models_t *p_models) {
  DROV_REQUIRE(p_grv_param != NULL && p_models != NULL, "os_select_model argument is null");
  p_models->num = 1;
  if (check_grv_model_path(*p_grv_param, *p_models)) return 0;
  return yra::models::guarded([=] { return selectByFunction(*p_grv_param, *p_models); });
}

// Checks its arguments and gives index 0, the one model that os_select_model sets up. modle_num
// may run from 1 to MAX_MODEL_NUM - 1; a refused argument gives an error status in place of an
// index.
int os_select_model_index(const drov_ox_param_t *inner_parma, const zqyra_od_input_v2_t *input_v2, int32_t modle_num) {
  DROV_REQUIRE(inner_parma != NULL, "os_select_model_index inner_parma is null ");
  DROV_REQUIRE(input_v2 != NULL, "os_select_model_index input_v2 is null");
  DROV_REQUIRE(modle_num > 0 && modle_num < MAX_MODEL_NUM, "os_select_model_index must 0 < modle_num < MAX_MODEL_NUM");
  return 0;
}
