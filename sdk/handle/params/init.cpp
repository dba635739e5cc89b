// The initialisation set: it starts the platform and builds the handle's pipeline, or leaves the handle as it was made.
#include "platform/novatek/platform_start.h"
#include "sdk/handle/container.h"
#include "sdk/handle/create_info.h"
#include "sdk/handle/library.h"
#include "sdk/handle/params/params.h"
#include "sdk/pipeline/detection/image_type.h"

namespace yra::opu {

namespace {

// Builds a handle's pipeline in a fixed order: paths get their prefix, the platform starts, the
// limits are taken, then the container, result queues and channels are made. Each attempt begins
// from obj.cfgAsRead, so a second try does not put a prefix on paths that already have one. If
// building fails, undoPipeline clears the handle and pipelineCreated stays false, so the set can
// be sent again. The platform is not undone, since it belongs to the process and not to the
// handle.
void ZQYRA_OPU_UpdateAlgorithm_SetFilePath(zqyra_opu_cfg_s &cfg, const char *prefix) {
  // The caller's prefix wins; the configuration's own path serves only when none was given and
  // self-adaption is on.
  if (!prefix && cfg.enable_cfg_self_adaption == 1 && cfg.opu_cfg_file_path[0]) prefix = cfg.opu_cfg_file_path;
  if (!prefix) return void(OPU_WARN("cat path is null, return directly"));
  OPU_WARN("Concat path with prefix %s", prefix);
  for (char *const path : {cfg.platform_init_cfg_file, cfg.platform_init_cfg_file_prefix, cfg.engine_file_path,
                           cfg.od.model_path, cfg.ot.model_path, cfg.od_yra_cnn.model_path, cfg.ot_yra_cnn.model_path,
                           cfg.tba.model_path, cfg.faoa.model_path, cfg.od_text.model_path, cfg.vpd.model_path,
                           cfg.vpr.model_path, cfg.tr.model_path, cfg.od_cnn_mov.model_path, cfg.cbir.model_path}) {
    // snprintf must not read from the buffer it writes, hence the copy. With prefix "/data",
    // "model/a.bin" becomes "/data/model/a.bin", while an empty path stays empty and so still
    // counts as not set.
    char tail[512];
    copyName(tail, path);
    if (tail[0]) snprintf(path, sizeof(Path), "%s/%s", prefix, tail);
  }
  OPU_WARN("set file path : %s", prefix);
}

// Once for the process.
int startPlatform(const zqyra_opu_cfg_s &cfg, Where where) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  // Held through the whole start, so a second handle waits here and then finds the flag set. The
  // flag is set only at the end, so after a failure the next call tries again.
  const OsaLock guard(global.cfgLock);
  if (global.platformInited) return 0;
  const char *const root =
      cfg.enable_cfg_self_adaption == 1 ? cfg.opu_cfg_file_path : cfg.platform_init_cfg_file_prefix;
  // An empty root skips the call. Otherwise the root is set before the platform starts, and a
  // failure here prevents the start.
  if (root[0]) {
    OPU_WARN_AT(where, "Set platform conf root:%s", root);
    if (const int status = ZQYRA_SDK_PlatformSetCfgRoot(root))
      return OPU_FAIL_AT(where, status, "Set platform conf root status:%d", status);
  }
  // An empty name is passed on as a null pointer, not as an empty string.
  const char *const file = cfg.platform_init_cfg_file[0] ? cfg.platform_init_cfg_file : nullptr;
  OPU_WARN_AT(where, "platform init file is %s%s!", file ? file : "NULL", file ? " " : "");
  if (const int status = ZQYRA_SDK_PlatformInit(file))
    return OPU_FAIL_AT(where, status, "platform init error:%d!", status);
  global.platformInited = true;
  return 0;
}

uint32_t takeMaxNums(Obj &obj, const zqyra_kmt_init_t &set, Where where) {
  constexpr int32_t kKinds = 214;
  obj.maxNums.clear();
  // A list of 214 entries or more is dropped whole, so 213 is the longest one taken. This is no
  // failure for the caller: the handle simply gets kMaxObjects.
  if (set.max_obj_num && set.max_obj_num_nr >= kKinds)
    return OPU_FAIL_AT(where, kMaxObjects, "max_obj_num nums:%d is over %d", set.max_obj_num_nr, kKinds);
  uint32_t objects = 0;
  // Each entry is stored, whatever its kind. If several give the object count, the last one wins.
  for (int32_t i = 0; set.max_obj_num && i < set.max_obj_num_nr; ++i) {
    const zqyra_kmt_max_num_t &entry = obj.maxNums.add(set.max_obj_num[i]);
    if (entry.kind == ZQYRA_KMT_MAX_NUM_OBJECTS) objects = entry.max_num;
  }
  // Zero, which also stands for a missing entry, and anything above kMaxObjects both fall back to
  // kMaxObjects.
  return objects >= 1 && objects <= kMaxObjects ? objects : kMaxObjects;
}

void takeLimits(Obj &obj, const zqyra_kmt_init_t &set, Where where) {
  zqyra_opu_cfg_s &cfg = obj.cfg;
  if (set.filter_info) obj.filterValue = set.filter_info->value;
  obj.maxObjNum = takeMaxNums(obj, set, where);
  obj.alertObjNum = ZQYRA_OPU_GetAlertExtObjNum(obj);
  // With a max_od_num of 64 the results hold 64 objects. If that is 0, or the motion detector's
  // is_output is 1, they hold maxObjNum, which therefore has to be set first.
  const bool tracked = cfg.ot_yra_cnn.max_od_num > 0 && cfg.od_cnn_mov.is_output != 1;
  obj.resultObjNum = tracked ? cfg.ot_yra_cnn.max_od_num : obj.maxObjNum;
  if (obj.caps.sub_solu_type == 0x1013 || (cfg.alg_scene_func == 8 && cfg.alg_scene_sub_func == 0x13))
    cfg.od_cnn_mov.is_output_with_ot = 1;
}

// Without their modules, the algorithms that have an instance for each camera would have every frame refused, and a
// pipeline of nothing else would find no objects.
int checkModules(const Obj &obj, Where where) {
  const PipelineTables &pipeline = obj.pipeline;
  // A non-zero mask counts as a source of objects by itself, so the last check then passes even
  // without a module.
  bool findsObjects = obj.cfg.perframe_result_alg_mask != 0;
  for (uint32_t id = OPU_ALGID_OD; id < OPU_ALGID_COUNT; ++id) {
    if (!pipeline.attached.isOn(id)) continue;
    const bool there = hasModule(id);
    // Counted before the test of what is switched on: a module whose algorithm is off still
    // counts, and checkFuncMask only warns of such a detector.
    findsObjects |= there;
    // Text detection never gets such an instance.
    const bool needed = pipeline.isPerCamera(id) && id != OPU_ALGID_OD_TEXT;
    if (needed && !there && obj.algorithms().isOn(id))
      return OPU_FAIL_AT(where, kFailed, "the pipeline's %s has no module", publicNameOf(id));
  }
  if (findsObjects) return 0;
  return OPU_FAIL_AT(where, kFailed, "no algorithm of the pipeline %s has a module",
                     ZQYRA_OPU_GetContainerName(obj.caps.pipeline_type));
}

// No failure, as the application may bring the objects of its frames.
void checkFuncMask(const Obj &obj, Where where) {
  if (!obj.pipeline.attached.isOn(OPU_ALGID_OD_YRA_CNN) || obj.algorithms().isOn(OPU_ALGID_OD_YRA_CNN)) return;
  OPU_WARN_AT(where, "func_mask(0x%llx) switches the detector off: it finds no objects, whatever mask a frame brings",
              bits(obj.caps.func_mask));
}

// A camera's own detector is made with its first frame, which is too late to refuse the mask.
int checkImageTypes(const Obj &obj, Where where) {
  const int32_t types = obj.cfg.multi_image_type;
  // The remainder keeps only the bits that stand for image types. If there were 4 types, 16 % 16
  // is 0 and would be refused, while 18 % 16 is 2 and would pass. A value of 0 asks for nothing
  // and passes.
  if (types == 0 || types % (1 << ZQYRA_SDK_ALG_IMAGE_TYPES) != 0 || !obj.algorithms().isOn(OPU_ALGID_OD_YRA_CNN))
    return 0;
  return OPU_FAIL_AT(where, kFailed, "multi_image_type(%d) names no image type", types);
}

int buildPipeline(Obj &obj, Where where) {
  const zqyra_kmt_caps_t &caps = obj.caps;
  if (const int status = ZQYRA_OPU_CreateContainer(obj))
    return OPU_FAIL_AT(where, status,
                       "create container failed, sence: 0x%x, source mode: 0x%x; current hanle info: func_mask: 0x%llx",
                       caps.pipeline_type, caps.source_mode, bits(caps.func_mask));
  // The checks stand before the result queues, so a refused pipeline costs no memory for them.
  if (const int status = checkModules(obj, where)) return status;
  if (const int status = checkImageTypes(obj, where)) return status;
  checkFuncMask(obj, where);
  if (const int status = ZQYRA_OPU_CreateResultQues(obj))
    return OPU_FAIL_AT(where, status, "create OPU result quene memory failed");
  for (uint32_t i = 0; i < obj.channelCount; ++i) {
    if (const int status = ZQYRA_OPU_AddContainerChl(obj, obj.channels[i])) {
      OPU_ERR_AT(where, "Add container channel %d failed, pipeline:%d, source:%d", i, caps.pipeline_type,
                 caps.source_mode);
      // Passes the number of channels already added: if channel 2 fails, 0 and 1 are deleted. The
      // container itself is left to undoPipeline.
      deleteContainerChannels(obj, i, where);
      return status;
    }
    OPU_WARN_AT(where, "create channel(%p) success", ptr(&obj.channels[i]));
  }
  return 0;
}

// Follows a failure at any step of buildPipeline. The container pointer must end up null, because
// other handlers test it to tell whether the handle is initialised.
void undoPipeline(Obj &obj) {
  ZQYRA_OPU_DeleteContainer(obj);
  obj.container = nullptr;
  ZQYRA_OPU_FreeResultQues(obj);
  obj.pipeline = {};
}

}  // namespace

int ZQYRA_OPU_UpdateAlgorithm_InitAlgStaticParam(Obj &obj, zqyra_kmt_init_t &set) {
  // A second initialisation changes nothing and still returns 0, so new limits or paths in it are
  // ignored.
  if (obj.pipelineCreated)
    return OPU_WARN("pipeline has already created. no effective updatation of Algorithm info."), 0;
  obj.cfg = obj.cfgAsRead;
  ZQYRA_OPU_UpdateAlgorithm_SetFilePath(obj.cfg, set.path_prefix);
  // Nothing of the pipeline exists yet at this point, so a failed start needs no undoing.
  if (const int status = startPlatform(obj.cfg, YRA_HERE)) return status;
  takeLimits(obj, set, YRA_HERE);
  if (const int status = guarded([&, where = YRA_HERE] { return buildPipeline(obj, where); }))
    return undoPipeline(obj), status;
  obj.pipelineCreated = true;
  OPU_WARN(
      "pipeline create, kmt obj:%p, source mode:%d, scene type:%d, func mask:0x%llx, max obj num:%d, pipe_depth:%d, "
      "extend_queue_len:%d",
      ptr(&obj), obj.caps.source_mode, obj.caps.pipeline_type, bits(obj.caps.func_mask), obj.maxObjNum, obj.maxPicNum,
      obj.cfg.extend_queue_len);
  return 0;
}

}  // namespace yra::opu
