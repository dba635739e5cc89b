#include "sdk/handle/input/frame_messages.h"

#include <cstring>

#include "sdk/handle/grid.h"
#include "sdk/handle/obj_types.h"

namespace yra::opu {

namespace {

using FrameCfg = zqyra_kmt_per_frame_cfg_t;

// The frame's own filter, else its camera's, in pixels of this picture.
zqyra_sdk_region_table_s *ZQYRA_OPU_Process_SetFilterInfo(Obj &obj, Frame &frame, const FrameCfg *cfg) {
  const uint32_t camera = frame.pic_v2.image_info.camera_id;
  const zqyra_kmt_region_filter_t *filters = cfg ? cfg->region_filter : nullptr;
  uint32_t count = 1;
  if (filters) {
    OPU_INFO("filter type == %d all objects use one region_detect & region_mask", filters->filter_type);
  } else {
    const RegionFilters *const row = ZQYRA_OPU_FindRegionFilterCacheSlot(obj, camera);
    if (!row || row->table.cameraId != camera) return nullptr;
    filters = row->table.entries;
    count = row->table.count;
  }
  RegionFilters *const copy = frame.messages.take(obj.pools->regionFilters);
  if (!copy) return OPU_FAIL(nullptr, "Get region filter failed");
  copy->table.count = count;
  for (uint32_t i = 0; i < count; ++i) {
    copy->set(i, filters[i]);
    if (!obj.usesGrid()) continue;
    ZQYRA_OPU_PolygonRelToAbs(copy->detect[i], extentOf(frame.pic_v2));
    ZQYRA_OPU_PolygonRelToAbs(copy->mask[i], extentOf(frame.pic_v2));
  }
  return &copy->table;
}

void copyRuleFunctions(const zqyra_kmt_rule_t &from, int32_t ruleIndex, zqyra_kmt_rule_t &to,
                       FrameRules::Buffers &buffers) {
  for (uint32_t i = 0; i < bounded(from.function_num, ZQYRA_KMT_MAX_RULE_FUNCS); ++i) {
    const zqyra_kmt_rule_func_t *const function = from.function_info_ptr[i];
    const int32_t size = function ? function->function_info_size : 0;
    if (size <= 0 || size > ZQYRA_OPU_GetMaxRuleFuncInfoSize()) {
      OPU_WARN("Rule(%d) function_info_ptr(%d, %p) function_info_size(%d) <=0, skipped!", ruleIndex, i, ptr(function),
               size);
      continue;
    }
    RuleFuncInfo &copy = buffers.functions[to.function_num] = {};
    memcpy(copy.bytes, function, size);
    to.function_info_ptr[to.function_num++] = &copy.head;
  }
}

zqyra_opu_frame_rule_cfg_s *ZQYRA_OPU_Process_PreprocessFrameRuleCfg(Pool<FrameRules> &pool, Frame &frame,
                                                                     const zqyra_kmt_rule_info_t &message) {
  if (!pool.exists() || pool.empty()) OPU_WARN("qRuleCfgQue is empty!");
  if (!pool.exists()) return nullptr;
  FrameRules *const copy = frame.messages.take(pool);
  if (!copy) return OPU_FAIL(nullptr, "Get rule cfg memory null");
  zqyra_opu_frame_rule_cfg_s &cfg = copy->cfg = {sizeof copy->cfg, message.value, copy->rules.get(), 0, {}};
  for (int32_t i = 0; message.rules && i < message.rule_num && cfg.rule_num < copy->room; ++i) {
    const zqyra_kmt_rule_t &from = message.rules[i];
    const uint32_t baseSize = from.base_info ? ruleBaseInfoSize(from.base_info_type) : 0;
    if (baseSize == 0) {
      OPU_WARN("Rule(%d) exists unsupport base info type(%d), skipped !", i, from.base_info_type);
      continue;
    }
    FrameRules::Buffers &buffers = copy->buffers[cfg.rule_num];
    buffers.base = {};
    memcpy(buffers.base.bytes, from.base_info, baseSize);
    zqyra_kmt_rule_t &to = cfg.rules[cfg.rule_num++];
    to = {sizeof to, from.rule_id, from.base_info_type, from.value,  &buffers.base, 0,
          {},        from.extra1,  from.camera_id,      from.extra2, nullptr,       {}};
    copyRuleFunctions(from, i, to, buffers);
  }
  return &cfg;
}

RadarData *ZQYRA_OPU_Process_PreprocessFrameRadarCfg(Pool<RadarData> &pool, Frame &frame,
                                                     const zqyra_kmt_radar_info_t &message) {
  if (!pool.exists() || !(message.flags & ZQYRA_KMT_RADAR_HAS_OBJECTS) || !message.obj_list) return nullptr;
  if (pool.empty()) OPU_WARN("qOPURVInfoQue is empty!");
  RadarData *const copy = frame.messages.take(pool);
  if (!copy) return OPU_WARN("Get radar info from qOPURVInfoQue failed, status:%d.", kFailed), nullptr;
  const zqyra_kmt_radar_objs_t &list = *message.obj_list;
  constexpr int32_t kRoom = std::extent_v<decltype(RadarData::objects)>;
  if (list.obj_num > kRoom) OPU_WARN("radar obj nr > %d.", kRoom);
  *copy = {sizeof *copy, 0, message.value, list.value, list.objs ? bounded(list.obj_num, kRoom) : 0, {}};
  std::copy_n(list.objs, copy->count, copy->objects);
  return copy;
}

// The frame's own filter once more, on the grid.
zqyra_kmt_region_filter_t *ZQYRA_OPU_Process_PreprocessFrameRegionFilter(const Obj &obj, const Frame &frame,
                                                                         const zqyra_kmt_region_filter_t &message) {
  const auto alloc = [&](size_t size) { return ZQYRA_SDK_Utils_ArenaPool_Alloc(frame.slot.arena, size); };
  const auto copyOf = [&](const zqyra_kmt_region_list_t *list) {
    auto *const copy =
        static_cast<zqyra_kmt_region_list_t *>(list && list->polygon_num > 0 ? alloc(sizeof *list) : nullptr);
    if (copy) copyRegions(*copy, list);
    if (copy && !obj.usesGrid()) ZQYRA_OPU_PolygonAbsToRel(*copy, extentOf(frame.pic_v2));
    return copy;
  };
  auto *const filter = static_cast<zqyra_kmt_region_filter_t *>(alloc(sizeof message));
  if (!filter) return nullptr;
  *filter = {};
  filter->head.byte_size = sizeof *filter;
  filter->region_detect = copyOf(message.region_detect);
  filter->region_mask = copyOf(message.region_mask);
  filter->camera_id = message.camera_id;
  filter->filter_type = message.filter_type;
  return filter;
}

zqyra_opu_alg_comm_s *ZQYRA_OPU_Process_PreprocessImageFrameCfg(Obj &obj, Frame &frame, const FrameCfg &cfg) {
  Pools &pools = *obj.pools;
  if (!cfg.rule_info && !cfg.radar_info && !cfg.ext_info && !cfg.region_filter)
    return OPU_INFO("All required per-frame-msg are NULL, return! CID %d FID:%d ", frame.pic_v2.image_info.camera_id,
                    frame.pic_v2.index),
           nullptr;
  if (!pools.algCommon.exists()) return OPU_WARN("qOPUAlgCommQue is NULL!"), nullptr;
  if (pools.algCommon.empty()) OPU_WARN("qOPUAlgCommQue is empty!");
  zqyra_opu_alg_comm_s *const common = frame.messages.take(pools.algCommon);
  if (!common) return OPU_WARN("Get alg common data from qOPUAlgCommQue failed, status:%d.", kFailed), nullptr;
  *common = {};
  common->mode = obj.isVideo() ? ZQYRA_OPU_FRAME_MODE_VIDEO : ZQYRA_OPU_FRAME_MODE_PICTURE;
  if (cfg.rule_info) common->rule_cfg = ZQYRA_OPU_Process_PreprocessFrameRuleCfg(pools.rules, frame, *cfg.rule_info);
  if (cfg.radar_info) common->radar = ZQYRA_OPU_Process_PreprocessFrameRadarCfg(pools.radar, frame, *cfg.radar_info);
  if (cfg.ext_info && cfg.ext_info->ext) {
    common->ext_valid = 1;
    common->ext_value = cfg.ext_info->ext->value;
    common->ext_word = cfg.ext_info->ext->word;
  }
  if (cfg.region_filter && frame.slot.arena)
    common->region_filter = ZQYRA_OPU_Process_PreprocessFrameRegionFilter(obj, frame, *cfg.region_filter);
  return common;
}

zqyra_rect_tag inPixels(const Obj &obj, const Frame &frame, zqyra_rect_tag rect) {
  if (obj.usesGrid()) ZQYRA_OPU_RectScale(rect, kGrid, extentOf(frame.pic_v2));
  return rect;
}

float fromPercent(double percent) {
  return static_cast<float>(percent / 100.0);
}

int ZQYRA_OPU_Process_PreprocessFrameInOTResultCfg(Obj &obj, Frame &frame, const FrameCfg &cfg, TrackList *&list) {
  static constexpr uint32_t kSet = 1;
  Pool<FrameTracks> &pool = obj.pools->tracks;
  if (!cfg.ot_result || cfg.ot_num < 1 || !pool.exists()) return 0;
  if (pool.empty()) OPU_INFO("qInYraODResultQue is empty now");
  FrameTracks *const copy = frame.messages.take(pool);
  if (!copy) return kFailed;
  list = &(copy->list = {frame.pic_v2.index, 0, copy->pointers.get()});
  if (!obj.memory.reserve(copy->tracks, obj.maxObjNum)) return OPU_WARN("Malloc for obj index %d failed", 0), 0;
  const auto *const tracked =
      reinterpret_cast<const zqyra_kmt_tracked_obj_t *>(static_cast<const char *>(cfg.ot_result) + 8);
  for (uint32_t i = 0; i < bounded(cfg.ot_num, obj.maxObjNum); ++i) {
    const zqyra_kmt_tracked_obj_t &from = tracked[i];
    Track &track = copy->tracks[i] = {};
    track.id = from.track_id;
    track.state = ZQYRA_OPU_ConvObjState(from.state);
    track.type = ZQYRA_OPU_ConvAppObjType(from.type);
    track.sub_type = from.value;
    track.rect = inPixels(obj, frame, from.rect);
    track.conf = track.detectionConf = fromPercent(from.conf);
    track.detected = track.valid = &kSet;
    track.in_out = 1;
    OPU_INFO("Perframe OT %d: ID:%d, type:%d(%d), state:%d(%d), conf:%.2f, rect:[(%d, %d), (%d, %d)]", i, track.id,
             track.type, from.type, track.state, from.state, track.conf, track.rect.ul.x, track.rect.ul.y,
             track.rect.lr.x, track.rect.lr.y);
    list->records[list->count++] = &track;
  }
  return 0;
}

int copyDetections(Obj &obj, Frame &frame, const FrameCfg &cfg, zqyra_sdk_od_yra_cnn_result_s *&copy) {
  auto &pool = obj.pools->detections;
  if (!cfg.alg_result || cfg.alg_result_num < 1 || !pool.exists()) return 0;
  const auto *const end = cfg.alg_result + cfg.alg_result_num;
  const auto *const found = std::find_if(cfg.alg_result, end, [](const zqyra_kmt_alg_result_t *result) {
    return result && result->kind == ZQYRA_KMT_ALG_RESULT_DETECTION;
  });
  if (found == end) return 0;
  const zqyra_kmt_alg_result_t &given = **found;
  if (!given.objs || given.obj_num < 1) return OPU_WARN("No OD obj"), 0;
  if (pool.empty()) OPU_INFO("qInYraODResultQue is empty now");
  copy = frame.messages.take(pool);
  if (!copy) return kFailed;
  copy->count = bounded(given.obj_num, ZQYRA_SDK_OD_MAX_OBJECTS);
  for (uint32_t i = 0; i < copy->count; ++i) {
    const zqyra_kmt_obj_info_t &from = given.objs[i];
    zqyra_sdk_od_yra_cnn_obj_s &to = copy->objects[i] = {};
    to.obj_id = to.detectorWords[1] = from.obj_id;
    to.rect = inPixels(obj, frame, from.rect);
    to.type = ZQYRA_OPU_ConvAppObjType(from.type);
    to.conf = fromPercent(from.conf);
    to.sub_type = from.sub_type;
  }
  return 0;
}

}  // namespace

int copyFrameMessages(Obj &obj, Frame &frame, FrameMessages &messages) {
  const FrameCfg *const cfg = frame.pic_v2.per_frame_cfg;
  messages = {};
  messages.regions = ZQYRA_OPU_Process_SetFilterInfo(obj, frame, cfg);
  if (!cfg) return 0;
  if (cfg->type != ZQYRA_KMT_PER_FRAME_CFG_TYPE) return OPU_WARN("Unsupport frame cfg type %d", cfg->type), 0;
  messages.common = ZQYRA_OPU_Process_PreprocessImageFrameCfg(obj, frame, *cfg);
  if (const int status = ZQYRA_OPU_Process_PreprocessFrameInOTResultCfg(obj, frame, *cfg, messages.tracks))
    return status;
  return copyDetections(obj, frame, *cfg, messages.detections);
}

}  // namespace yra::opu
