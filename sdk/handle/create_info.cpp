#include "sdk/handle/create_info.h"

#include <cstring>

#include "sdk/pipeline/detection/image_type.h"

namespace yra::opu {

namespace {

// ---- What the records have in common

kepo_grv_platform_config_t ZQYRA_OPU_GetPlatformConfig(uint32_t batchSize) {
  constexpr int32_t kTargetChip = 92;
  kepo_grv_platform_config_t platform{};
  platform.struct_size = sizeof platform;
  platform.platform_type = kTargetChip;
  platform.batch_size = batchSize;
  return platform;
}

struct Preprocessing {
  int32_t mode, value, batchSize;
};

Preprocessing preprocessingOf(const zqyra_opu_cfg_s &cfg, AlgId id) {
  const std::pair<AlgId, const AlgSection *> sections[] = {
      {OPU_ALGID_OD, &cfg.od},
      {OPU_ALGID_OT, &cfg.ot},
      {OPU_ALGID_VPD, &cfg.vpd},
      {OPU_ALGID_VPR, &cfg.vpr},
      {OPU_ALGID_TR_KMT, &cfg.tr},
      {OPU_ALGID_CBIR_P, &cfg.cbir},
      {OPU_ALGID_OD_TEXT, &cfg.od_text},
      {OPU_ALGID_OD_YRA_CNN, &cfg.od_yra_cnn},
      {OPU_ALGID_MOTION_DETECTION, &cfg.md},
      {OPU_ALGID_OD_CNN_MOV, &cfg.od_cnn_mov},
  };
  for (const auto &[owner, section] : sections)
    if (owner == id) return {section->preprocess_mode, section->preprocess_value, section->batch_size};
  if (id == OPU_ALGID_TBA) return {cfg.tba.preprocess_mode, -1, cfg.tba.batch_size};
  return {0, 0, id == OPU_ALGID_FAOA ? cfg.tba.batch_size : 0};
}

void ZQYRA_OPU_SetPreProcessMode(kepo_grv_platform_config_t &platform, const Obj &obj, AlgId id) {
  // By mode, from 1.
  static constexpr struct {
    const char *name;
    int deviceSwitch;
  } kUnits[] = {{"gfx", 2}, {"cpu", 0}, {"nue2", 1}, {"ive", 3}};
  constexpr int32_t kDspMode = 5, kDspSwitch = 4;

  const auto [mode, value, batchSize] = preprocessingOf(obj.cfg, id);
  if (mode >= 1 && mode <= kDspMode) platform.device_switch_set = 1;
  if (mode >= 1 && mode < kDspMode) {
    OPU_WARN("[NOVATEK] preprocess use %s", kUnits[mode - 1].name);
    platform.device_switch[kUnits[mode - 1].deviceSwitch] = 1;
  } else if (mode == kDspMode) {
    OPU_WARN("[NOVATEK] preprocess use dsp with core:%d", value);
    platform.device_switch[kDspSwitch] = value;
  }
  if (const uint32_t attached = obj.pipeline.settings[id].batchSize) platform.batch_size = attached;
  if (batchSize > 0) platform.batch_size = batchSize;
}

Solution ZQYRA_OPU_ParseSolutionType(const Obj &obj) {
  static constexpr std::pair<uint32_t, uint32_t> kFamilies[] = {{0x1000, 8}, {0x3000, 11}, {0x4000, 3}, {0xA000, 26}};
  const uint32_t valid = obj.cfg.use_alg_scene, type = obj.caps.sub_solu_type;
  if (valid == 0) return {};
  for (const auto &[family, func] : kFamilies) {
    if (type > INT32_MAX || (type & 0xF000) != family) continue;
    if (family == 0x1000) OPU_WARN("TbaCreate use caps alg scene!");
    return {valid, func, type & 0xFFF};
  }
  return {valid, static_cast<uint32_t>(obj.cfg.alg_scene_func), static_cast<uint32_t>(obj.cfg.alg_scene_sub_func)};
}

uint32_t ZQYRA_OPU_ModifyMultiImageType(const Obj &obj) {
  const uint32_t types = obj.cfg.multi_image_type;
  const int32_t func = obj.cfg.alg_scene_func, subFunc = obj.cfg.alg_scene_sub_func;
  if ((types & (types - 1)) == 0) return OPU_WARN("single imageType(%d), don not need to modify!", types), types;
  if (func == 8 && (subFunc == 16 || subFunc == 2))
    return OPU_WARN("func:%d sub_func:%d not support modify multiImageType(%d), return!", func, subFunc, types), types;
  if (func != 8 && func != 20 && func != 21) return types;
  OPU_WARN("func:%d sub_func:%d, multiImageType(%d) modify to 0", func, subFunc, types);
  return 0;
}

uint32_t ZQYRA_OPU_GetMaxPicNumByAlgID(const Obj &obj, AlgId id) {
  uint32_t depth = obj.pipeline.caps[id].algDepth;
  for (const zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) {
    if (part.algId == OPU_ALGID_OD_YRA_CNN) {
      depth = std::max(depth, part.algDepth);
    } else {
      OPU_WARN("unexpect alg id!");
    }
  }
  return depth > 0 ? obj.cfg.extend_queue_len + depth : 16;
}

uint32_t sharePerChannel(const Obj &obj, uint32_t count) {
  return (count + obj.channelCount - 1) / obj.channelCount;
}

uint32_t maxPicturesOfChannel(const Obj &obj, AlgId id) {
  const uint32_t all = ZQYRA_OPU_GetMaxPicNumByAlgID(obj, id);
  return obj.channelCount < all ? sharePerChannel(obj, all) : all;
}

uint32_t unitCode(const Obj &obj) {
  return obj.isVideo() ? ZQYRA_OPU_FRAME_MODE_VIDEO : ZQYRA_OPU_FRAME_MODE_PICTURE;
}

uint32_t sourceCode(const Obj &obj) {
  return obj.isVideo() ? 2 : 1;
}

uint32_t withTrackHeadroom(int64_t objects) {
  return static_cast<uint32_t>(static_cast<double>(objects) * 1.28);
}

// Makes one record.
struct Maker {
  Obj &obj;
  const zqyra_opu_cfg_s &cfg;
  const AlgId id;
  const CreateOptions &options;
  CreateInfo &info;

  kepo_grv_platform_config_t platform() const {
    kepo_grv_platform_config_t config = ZQYRA_OPU_GetPlatformConfig(options.batchSize);
    ZQYRA_OPU_SetPreProcessMode(config, obj, id);
    return config;
  }

  uint32_t imageType() const {
    return options.imageTypeOfCamera ? ZQYRA_SDK_GetAlgImageType(options.camera.lens, options.camera.light)
                                     : cfg.alg_image_type;
  }

  // Makes the record the union's member and fills its base.
  template <class Record>
  Record &begin(Record &place) const {
    Record &record = *new (&place) Record{};
    record.platform = platform();
    record.maxObjNum = obj.maxObjNum;
    if constexpr (std::is_base_of_v<SceneCreateBase, Record>) {
      record.settings = {ZQYRA_OPU_ParseSolutionType(obj), static_cast<uint32_t>(cfg.alg_scene),
                         static_cast<uint32_t>(cfg.alg_sub_scene), imageType(), static_cast<uint32_t>(obj.sensitivity)};
      record.maxPicNum = maxPicturesOfChannel(obj, id);
    }
    return record;
  }
};

// ---- The records

void ZQYRA_OPU_SetOdYraCnnCreateInfo(const Maker &make) {
  const zqyra_opu_cfg_s &cfg = make.cfg;
  const OdYraCnnSection &section = cfg.od_yra_cnn;
  const Solution solution = ZQYRA_OPU_ParseSolutionType(make.obj);
  zqyra_sdk_od_yra_cnn_create_s &info = make.info.odYraCnn;
  info.multiImageType = cfg.multi_image_type;
  info.imageType = make.imageType();
  info.sceneType = cfg.alg_scene;
  info.modelPath = section.model_path;
  info.platformConfig = make.platform();
  info.sensitivity = make.obj.sensitivity;
  info.batchSize = make.obj.caps.batch_size;
  info.maxPicNum = maxPicturesOfChannel(make.obj, make.id);
  info.maxDetNum = make.obj.maxObjNum;
  info.minWidth = section.obj_minwidht;
  info.minHeight = section.obj_minheight;
  info.saveOutRegionObj = section.saveOutRegionObj != -1 ? section.saveOutRegionObj : make.options.perCamera;
  info.sceneValid = solution.sceneValid;
  info.funcType = solution.func;
  info.subFuncType = solution.subFunc;
  info.subScene = cfg.alg_sub_scene;
  info.channels = sharePerChannel(make.obj, make.obj.caps.max_channel_nr);
  info.outputInstanceSeg = section.output_instanceSegInfo;
  info.updateRule = section.is_update_rule;
  info.sourceCode = sourceCode(make.obj);
}

void ZQYRA_OPU_SetOdCreateInfo(const Maker &make) {
  const auto maximum = [&](uint32_t kind, uint32_t absent) {
    for (const zqyra_kmt_max_num_t &entry : make.obj.maxNums)
      if (entry.kind == kind) absent = entry.max_num;
    return absent;
  };
  auto &info = make.begin(make.info.od);
  info.section = &make.cfg.od;
  info.maxObjNum = maximum(ZQYRA_KMT_MAX_NUM_OBJECTS, 100);
  info.maxFaceNum = maximum(ZQYRA_KMT_MAX_NUM_FACES, 32);
  info.maxBodyNum = maximum(ZQYRA_KMT_MAX_NUM_BODIES, 100);
  info.unitCode = unitCode(make.obj);
  info.update = make.options.perCamera;
  OPU_WARN("maxObjNum:%d", info.maxObjNum);
  OPU_WARN("maxFaceNum:%d", info.maxFaceNum);
  OPU_WARN("maxBodyNum:%d", info.maxBodyNum);
}

void ZQYRA_OPU_SetOdTextCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.odText);
  info.section = &make.cfg.od_text;
  info.update = make.options.perCamera;
}

void ZQYRA_OPU_SetOtCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.ot);
  info.camera = make.options.camera;
  info.picture = make.options.camera.image_info;
  info.unitCode = ZQYRA_OPU_FRAME_MODE_VIDEO;
  info.filterValue = make.obj.filterValue;
  info.maxActiveTracks = make.cfg.ot.max_active_trk_obj_num;
  info.suppressStatic = make.cfg.ot.suppress_static_obj;
  info.maxPicNum = ZQYRA_OPU_GetMaxPicNumByAlgID(make.obj, make.id);
  OPU_WARN("ot maxObjNum:%d", info.maxObjNum);
}

void ZQYRA_OPU_SetOdCnnMovCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.odCnnMov);
  info.section = &make.cfg.od_cnn_mov;
  info.transData = make.obj.transData;
  info.cameras = make.obj.caps.max_channel_nr;
  info.multiImageType = ZQYRA_OPU_ModifyMultiImageType(make.obj);
}

void ZQYRA_OPU_SetOtYraCnnCreateInfo(const Maker &make) {
  const OtYraCnnSection &section = make.cfg.ot_yra_cnn;
  auto &info = make.begin(make.info.otYraCnn);
  info.section = &section;
  info.picture = make.options.camera.image_info;
  if (section.max_od_num > 0) info.maxObjNum = section.max_od_num;
  info.maxTrackNum = info.maxObjNum;
  info.cameras = make.obj.caps.max_channel_nr;
  info.multiImageType = ZQYRA_OPU_ModifyMultiImageType(make.obj);
  info.maxPicNum = section.max_pic_num ? section.max_pic_num : ZQYRA_OPU_GetMaxPicNumByAlgID(make.obj, make.id);
}

// The sets that came for the camera before it had an instance.
void addKeptSets(Obj &obj, TbaCreate &info) {
  if (!obj.pools || (obj.cfg.tba.use_heatmap == 0 && !obj.pendingSolution)) return;
  obj.pools->keptSets.with(info.picture.camera_id, [&](const zqyra_opu_chn_info_node_s &kept) {
    if (kept.sensitivity.head.byte_size != 0) info.settings.sensitivity = kept.sensitivity.value;
    if (kept.heatMap.head.byte_size != 0) {
      info.heatMapEnable = kept.heatMap.disable != 1 && kept.heatMap.skip >= 0;
      info.heatMapSkip = info.heatMapEnable ? kept.heatMap.skip : -1;
    }
    for (const zqyra_kmt_solution_func_t &solution : kept.solutions) {
      if (solution.func_type > 0) info.solutionsSet |= 1u << solution.func_type;
      if (solution.enable == 1) info.solutionsEnabled |= 1u << solution.func_type;
    }
  });
}

void ZQYRA_OPU_SetTbaCreateInfo(const Maker &make) {
  const TbaSection &section = make.cfg.tba;
  auto &info = make.begin(make.info.tba);
  info.section = &section;
  info.picture = make.options.camera.image_info;
  if (info.picture.width == 0 || info.picture.height == 0) info.picture.width = 1920, info.picture.height = 1080;
  info.fps = make.options.camera.fps ? make.options.camera.fps : 1234;
  info.maxAlertNum = make.obj.caps.max_alert_nr;
  info.maxRuleNum = make.obj.caps.max_rule_nr;
  info.maxVideoObjNum = section.input_od_num > 0 ? section.input_od_num : info.maxObjNum;
  info.maxRadarObjNum = section.input_ot_num > 0 ? section.input_ot_num : info.maxObjNum;
  info.trackCapacity = withTrackHeadroom(std::max(info.maxVideoObjNum, info.maxRadarObjNum));
  info.sourceCode = sourceCode(make.obj);
  info.filterValue = make.obj.filterValue;
  info.heatMapEnable = section.use_heatmap;
  for (const int32_t type : section.output_attr_type)
    if (isAttrType(type) && type != ZQYRA_KMT_ATTR_TRAJECTORY) info.attrTypes[info.attrNum++] = type;
  addKeptSets(make.obj, info);
}

void ZQYRA_OPU_SetFaoaCreateInfo(const Maker &make) {
  const FaoaSection &section = make.cfg.faoa;
  auto &info = make.begin(make.info.faoa.record);
  const bool sized = section.resize_width > 0 && section.resize_height > 0;
  FaoaPicture &picture = make.info.faoa.picture;
  picture.width = sized ? section.resize_width : 352;
  picture.height = sized ? section.resize_height : 288;
  picture.format = ZQYRA_COLORSPACE_GRAY;
  info.picture = &picture;
  info.modelPath = section.model_path;
  info.fps = section.fps;
}

void ZQYRA_OPU_SetMdCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.md);
  info.algType = make.cfg.md.algType;
  info.cameras = make.obj.caps.max_channel_nr;
}

void ZQYRA_OPU_SetVprCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.vpr);
  info.section = &make.cfg.vpr;
  info.maxPicNum = 16;
  info.unitCode = unitCode(make.obj);
}

void ZQYRA_OPU_SetVpdCreateInfo(const Maker &make) {
  const PlateSection &section = make.cfg.vpd;
  auto &info = make.begin(make.info.vpd);
  copyName(info.modelPath, section.model_path);
  info.algMode = section.alg_mode;
  info.countryCode = section.country_code;
  info.areaCode = section.area_code;
  info.sceneType = section.scene_type;
}

void ZQYRA_OPU_SetTrCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.tr);
  info.section = &make.cfg.tr;
  info.imageType = static_cast<uint16_t>(make.cfg.alg_image_type);
  info.scene = make.cfg.alg_scene;
}

void ZQYRA_OPU_SetCommonVoteCreateInfo(const Maker &make) {
  make.info.commonVote.section = make.cfg.common_vote;
  make.info.commonVote.batchSize = make.options.batchSize;
}

void ZQYRA_OPU_SetCbirPCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.cbir);
  info.modelPath = make.cfg.cbir.model_path;
  info.featureModelPath = make.cfg.cbir.model_path;
  info.imageType = make.cfg.alg_image_type;
  info.enable = 1;
  info.featureFlags = 1 << 3;
  OPU_WARN("cbir create info:model path:%s", make.cfg.cbir.model_path);
}

void setRvFusionCreateInfo(const Maker &make) {
  const RvFusionSection &section = make.cfg.rvfusion;
  auto &info = make.begin(make.info.rvFusion);
  info.maxObjNum = section.max_output_obj;
  info.maxVideoObjNum = section.max_video_obj;
  info.maxRadarObjNum = section.max_radar_obj;
  info.method = section.rv_fusion_method;
}

void setMeasureCreateInfo(const Maker &make) {
  auto &info = make.begin(make.info.measure);
  info.picture = make.options.camera.image_info;
  info.enable = 1;
  info.fps = make.options.camera.fps;
}

// By id.
constexpr void (*kSetters[OPU_ALGID_COUNT])(const Maker &) = {
    nullptr,
    ZQYRA_OPU_SetOdCreateInfo,
    ZQYRA_OPU_SetOtCreateInfo,
    ZQYRA_OPU_SetFaoaCreateInfo,
    ZQYRA_OPU_SetOdYraCnnCreateInfo,
    ZQYRA_OPU_SetOtYraCnnCreateInfo,
    ZQYRA_OPU_SetOdCnnMovCreateInfo,
    ZQYRA_OPU_SetMdCreateInfo,
    ZQYRA_OPU_SetTbaCreateInfo,
    ZQYRA_OPU_SetOdTextCreateInfo,
    ZQYRA_OPU_SetVpdCreateInfo,
    ZQYRA_OPU_SetVprCreateInfo,
    setRvFusionCreateInfo,
    ZQYRA_OPU_SetTrCreateInfo,
    ZQYRA_OPU_SetCommonVoteCreateInfo,
    setMeasureCreateInfo,
    ZQYRA_OPU_SetCbirPCreateInfo,
};

}  // namespace

void setCreateInfo(Obj &obj, AlgId id, const CreateOptions &options, CreateInfo &info) {
  memset(&info, 0, sizeof info);
  kSetters[id]({obj, obj.cfg, id, options, info});
}

uint32_t ZQYRA_OPU_GetMaxPicNum(const Obj &obj) {
  uint32_t depth = 0;
  for (const zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) depth = std::max(depth, part.algDepth);
  for (const zqyra_sdk_alg_cap_s &cap : obj.pipeline.caps) depth = std::max(depth, cap.algDepth);
  return depth;
}

uint32_t ZQYRA_OPU_GetAlertExtObjNum(const Obj &obj) {
  const int64_t objects = std::max<int64_t>({obj.maxObjNum, obj.cfg.tba.input_od_num, obj.cfg.tba.input_ot_num});
  return std::min<uint32_t>(withTrackHeadroom(objects), ZQYRA_KMT_MAX_ALERT_EXT_OBJS);
}

}  // namespace yra::opu
