// From the create records of tasks to the parameters of a model set.
#define ALG_LOG_TAG "drov_od"
#include <cstring>
#include <string_view>
#include <utility>

#include "models/src/common/base_conver.h"
#include "models/src/common/base_io.h"
#include "models/src/common/log.h"

namespace {

// What the create records tell, wherever they hold it.
struct Source {
  // The pointers are borrowed from the create record. Any of the three may be null until
  // base_conver_alg_param_to_grv has tested them.
  const zqyra_alg_scene_t *scene;
  const char *path;
  const kepo_grv_platform_config_t *platform;
  uint32_t sensity = 0;
  uint32_t maxObjects = 0;
  uint32_t clipMode = 0;
};

// Works for records that name these three fields alike. The sensitivity is set to 0 and the clip
// mode keeps its default.
template <class Record>
Source sourceOf(const void *record, uint32_t maxObjects) {
  const auto &create = *static_cast<const Record *>(record);
  return {create.scene, create.model_path, create.platform_config_ptr, 0, maxObjects};
}

// The record comes without a type, so the selector alone decides how its bytes are read, and the
// caller must pass the two to match.
bool readSource(const void *record, std::string_view selector, Source &source) {
  if (selector == "od") {
    const auto &info = *static_cast<const zqyra_od_algorithm_info_t *>(record);
    source = {info.scene, info.weight_path, info.platform_config_ptr, info.sensity,
              base_cap_get_max_det_num(info.max_det_num)};
  } else if (selector == "oc") {
    source = sourceOf<zqyra_alg_oc_create_t>(record, 0);
  } else if (selector == "os") {
    source = sourceOf<zqyra_alg_os_create_t>(record, DROV_OS_MAX_OBJ_NUM);
  } else if (selector == "clip") {
    source = sourceOf<zqyra_drov_clip_create_t>(record, DROV_OS_MAX_OBJ_NUM);
    // Has to follow the assignment, which replaces the whole source and sets the mode to 0.
    source.clipMode = static_cast<const zqyra_drov_clip_create_t *>(record)->mode;
  } else {
    return false;
  }
  return true;
}

int missing(const char *selector, const char *field) {
  char condition[64], message[128];
  // For "od" and "pParam->scene" this gives "(pParam->scene != NULL)" and
  // "base_conver_od_param_to_grv pParam->scene is null".
  snprintf(condition, sizeof condition, "(%s != NULL)", field);
  snprintf(message, sizeof message, "base_conver_%s_param_to_grv %s is null", selector, field);
  return DROV_REFUSAL(condition, message);
}

}  // namespace

int base_conver_alg_param_to_grv(const void *pParam, const char *selector, drov_ox_param_t *grv_param) {
  // Comes first because the later refusals print the selector and readSource compares it.
  DROV_REQUIRE(selector != NULL, "base_conver_alg_param_to_grv selector is null");
  if (!pParam) return missing(selector, "pParam");
  if (!grv_param) return missing(selector, "grv_param");
  Source source{};
  if (!readSource(pParam, selector, source)) DROV_FAIL(DROV_FAILED, "not support alg:%s\n", selector);
  if (!source.scene) return missing(selector, "pParam->scene");
  if (!source.path) return missing(selector, "pParam->model_path");
  if (!source.platform) return missing(selector, "pParam->platform_config_ptr");
  // Looks at no more than DROV_OX_PATH_SIZE bytes. A path of exactly that length is refused too,
  // since its terminator would not fit.
  DROV_REQUIRE(strnlen(source.path, DROV_OX_PATH_SIZE) < DROV_OX_PATH_SIZE, "model path is too long");

  const zqyra_alg_scene_t &scene = *source.scene;
  // Cleared only after all the tests, so a refusal leaves the caller's record as it was.
  drov_ox_param_t &param = *grv_param = {};
  param.scene_type = scene.scene;
  param.sub_scene_type = scene.sub_scene;
  param.image_type = base_conver_pubimgtype(scene.imagelight);
  param.func_type = scene.func;
  param.sub_func_type = scene.sub_func;
  // Uses the number as given, because the corrected one below is at least 1 and would enable
  // channels even for 0.
  param.channels_enable = scene.channels > 0;
  param.channels = base_cap_get_camera_num(scene.channels);
  param.sensity = source.sensity;
  param.clip_mode = source.clipMode;
  param.max_obj_num = source.maxObjects;
  param.plat_config = *source.platform;
  // Must follow the copy of the platform's settings, which brings the uncorrected size. A size of
  // 0 becomes 1 in both places, and the caller's settings stay unchanged.
  param.batch_size = param.plat_config.batch_size = base_cap_get_batch_size(source.platform->batch_size);
  snprintf(param.p_model_path, sizeof param.p_model_path, "%s", source.path);
  yra::models::printParameters(__func__, param);
  return 0;
}

uint32_t base_conver_pubimgtype(uint32_t image_type) {
  // 2 stays 2 and 3 becomes 1; anything else, 1 included, gives 0.
  return image_type == 2 ? 2 : image_type == 3 ? 1 : 0;
}

uint32_t base_conver_pubtype_to_algtype(uint32_t src_type) {
  static constexpr std::pair<uint32_t, uint32_t> kTypes[] = {
      {1, 1},   {2, 2},   {8, 4},   {17, 3},  {24, 14}, {27, 11}, {29, 17}, {30, 18},
      {31, 19}, {34, 20}, {50, 36}, {63, 37}, {64, 38}, {83, 55}, {88, 72}, {0x10000, 0x10000}};
  // Only exact entries match: 8 gives 4, while 3 has no entry and so is logged and gives 0.
  for (const auto &[publicType, modelType] : kTypes) {
    if (publicType == src_type) return modelType;
  }
  DROV_FAIL(0, "[%s] src_type:%d unsupport, dst_type dafult ZQYRA_ALG_OBJ_TYPE_UNKNOW\n", __func__, src_type);
}
