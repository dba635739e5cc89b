// Everything that frames and results are made of. The initialisation set creates it all, so that no frame allocates.
#pragma once

#include <atomic>

#include "sdk/core/memory/utils_arena.h"
#include "sdk/handle/alg_outputs.h"
#include "sdk/handle/config.h"
#include "sdk/handle/frames_in_flight.h"
#include "sdk/handle/pool.h"
#include "sdk/pipeline/detection/frame_config.h"

namespace yra::opu {

struct zqyra_opu_obj_s;

// ---- What goes in with a picture

// Holds all that one picture has taken from the pools, from the moment it is accepted until it is released.
struct zqyra_opu_pic_frame_s {
  zqyra_pic_tag pic;
  zqvis_pic_v2_tag pic_v2;
  zqvis_pic_v2_tag pic_ext;
  struct {
    uint64_t startUs;  // with time statistics
    zqyra_utils_arena_s *arena;
  } slot;              // where the pictures' private_data leads while algorithms see them
  void *private_data;  // the application's, which pic_v2 gets back for the result
  Holdings messages;   // for the algorithms: they go back when the frame has left the pipeline
  Holdings findings;   // for the application: attributes, alert objects and scene entries
};
using Frame = zqyra_opu_pic_frame_s;

// A camera's region filters and the room for their polygons.
struct RegionFilters {
  zqyra_sdk_region_table_s table;
  zqyra_kmt_region_list_t detect[ZQYRA_SDK_MAX_REGION_FILTERS], mask[ZQYRA_SDK_MAX_REGION_FILTERS];

  // Copies a filter with its polygons into an entry.
  void set(uint32_t entry, const zqyra_kmt_region_filter_t &filter);
};

// The room that the copy of any rule needs.
constexpr uint32_t ZQYRA_OPU_GetRuleBaseInfoSize() {
  return sizeof(zqyra_kmt_rule_fence_t);
}
constexpr int32_t ZQYRA_OPU_GetMaxRuleFuncInfoSize() {
  return 512;
}

// The bytes of a rule's base information; 0 for a type that is not copied.
uint32_t ruleBaseInfoSize(uint32_t type);

union RuleBaseInfo {
  uint8_t bytes[ZQYRA_OPU_GetRuleBaseInfoSize()];
  zqyra_kmt_rule_shape_t shape;
  zqyra_kmt_rule_fence_t fence;
};

union RuleFuncInfo {
  uint8_t bytes[ZQYRA_OPU_GetMaxRuleFuncInfoSize()];
  zqyra_kmt_rule_func_t head;
};

struct FrameRules {
  struct Buffers {
    RuleBaseInfo base;
    RuleFuncInfo functions[ZQYRA_KMT_MAX_RULE_FUNCS];
  };
  zqyra_opu_frame_rule_cfg_s cfg;
  uint32_t room;
  Block<zqyra_kmt_rule_t[]> rules;
  Block<Buffers[]> buffers;
};

struct RadarData {
  uint32_t size, reserved, messageValue, listValue, count;
  zqyra_kmt_radar_obj_t objects[128];
};
static_assert(sizeof(RadarData) == 16404);

struct FrameTracks {
  TrackList list;
  Block<Track *[]> pointers;
  Block<Track[]> tracks;  // made when they are first needed
};

// ---- What comes out

union BaseAttr {
  zqyra_kmt_attr_base_t full;
  zqyra_kmt_attr_base_short_t brief;
  zqyra_kmt_attr_base_other_t other;
};

struct OutlineAttr {
  zqyra_kmt_attr_instance_seg_t attr;
  zqyra_kmt_polygon_t polygon;
};

struct TextAttr {
  zqyra_kmt_attr_text_t attr;
  uint16_t text[kMaxTextLength];
};

// An attribute of any type whose size is known only when it is filled. Its blocks are kept for the next use.
struct OpenAttr {
  union {
    zqyra_kmt_attr_t head;
    zqyra_kmt_attr_feature_t feature;
    zqyra_kmt_attr_qbic_t qbic;
    zqyra_kmt_attr_trajectory_t trajectory;
    zqyra_kmt_attr_alarm_filter_t alarmFilter;
    zqyra_kmt_attr_cargo_t cargo;
  };
  Block<uint8_t[]> data, details;
};

struct HeatMap {
  zqyra_kmt_heat_map_t entry;
  uint8_t cells[352 * 288];
};

struct SceneObjects {
  zqyra_kmt_scene_objects_t entry;
  Block<zqyra_kmt_obj_info_t[]> objects;
};

// What one alert of a result points to.
struct AlertBuffers {
  zqyra_kmt_obj_info_t object;
  zqyra_kmt_rule_t rule;
  RuleBaseInfo base;
  Block<zqyra_kmt_obj_info_t *[]> extObjects;
  Block<RuleFuncInfo[]> functions;  // one at first, more when an alert needs them
  Block<uint8_t[]> functionEntries[ZQYRA_KMT_MAX_RULE_FUNCS];
};

struct Result {
  zqyra_kmt_result_t record;
  Frame *frame;
  std::atomic<bool> out;  // with the application
  zqyra_kmt_scene_info_t scene;
  Block<zqyra_kmt_obj_info_t[]> objects;
  Block<zqyra_kmt_alert_info_t[]> alerts;  // null without an algorithm that raises any
  Block<AlertBuffers[]> alertBuffers;
};

// ---- Per camera

// The sets that wait for a camera's algorithms to exist.
struct zqyra_opu_chn_info_node_s {
  zqyra_kmt_sensitivity_t sensitivity;
  zqyra_kmt_heatmap_output_t heatMap;
  zqyra_kmt_solution_func_t solutions[16];  // by function type
  zqyra_kmt_trans_data_cb_t transData;
};

// Which of the pools exist depends on the algorithms that are on.
struct Pools {
  Pool<Result> results;
  PointerQueue<Result> waiting;  // results that are packed and not taken yet
  Block<zqyra_kmt_result_t *[]> taken;
  Pool<BaseAttr> baseAttrs;
  Pool<OutlineAttr> outlines;
  Pool<zqyra_kmt_obj_info_t> alertObjects;
  Pool<HeatMap> heatMaps;
  Pool<SceneObjects> sceneObjects;
  Pool<zqyra_kmt_attr_plate_t> plates;
  Pool<zqyra_kmt_attr_custom_t> customAttrs;
  Pool<zqyra_kmt_attr_rv_fusion_t> fusionAttrs;
  Pool<TextAttr> texts;
  Pool<zqyra_kmt_attr_measure_t> measures;
  Pool<OpenAttr> features;
  struct {
    std::atomic<int32_t> type;  // 0 while there is no pool
    Pool<OpenAttr> pool;
  } alertAttrs[kTbaAttrSlots];

  Pool<Frame> frames;
  Pool<RegionFilters> regionFilters;
  Pool<zqyra_opu_alg_comm_s> algCommon;
  Pool<FrameRules> rules;
  Pool<RadarData> radar;
  Pool<zqyra_sdk_od_yra_cnn_result_s> detections;
  Pool<FrameTracks> tracks;
  Owned<zqyra_utils_arenapool_s *, ZQYRA_SDK_Utils_ArenaPool_Delete> arenas;
  FramesInFlight inFlight;

  Block<RegionFilters[]> regionCache;  // max_channel_nr rows; a free one has ZQYRA_SDK_NO_CAMERA
  CameraTree<zqyra_opu_chn_info_node_s> keptSets;
};

// A failure leaves nothing behind.
int ZQYRA_OPU_CreateResultQues(zqyra_opu_obj_s &obj);
// Nothing may be out.
void ZQYRA_OPU_FreeResultQues(zqyra_opu_obj_s &obj);

// These two add a pool later, unless it is there.
int ZQYRA_OPU_CreateTBAAttrInfoQueByAttrType(zqyra_opu_obj_s &obj, int32_t type);
int ZQYRA_OPU_CreateAlgCommonQue(zqyra_opu_obj_s &obj);

// The pool of an alert attribute, or null.
Pool<OpenAttr> *ZQYRA_OPU_GetTBAAttrInfoQue(Pools &pools, int32_t type);
int ZQYRA_OPU_GetValidAttrQueNum(const Pools &pools);

// The camera's row of the region cache, else a free one, else null.
RegionFilters *ZQYRA_OPU_FindRegionFilterCacheSlot(zqyra_opu_obj_s &obj, uint32_t camera);

}  // namespace yra::opu
