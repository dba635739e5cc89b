// The main configuration file: {"config": {"caps": {...}, "alg_caps": {...}, "common": {...}, "algs": [{...}]}}.
// The members of the records below have the names of their keys; config.cpp has the defaults.
//
// A file that is missing, is no JSON, lacks a section that is needed or has a value of the wrong type answers -2.
#pragma once

#include <cstdint>
#include <string>

#include "sdk/include/zqyra_kmt.h"

namespace yra::opu {

using Path = char[1024];

// What the sections of "algs" have in common. A key that a section does not have stays 0.
struct AlgSection {
  Path model_path;
  int32_t batch_size, gpu_id;
  int32_t preprocess_mode, preprocess_value, modelprocess_mode;
};

struct OdSection : AlgSection {
  int32_t obj_minwidht, obj_minheight, alg_type_valid, func_type, alg_type, use_feat, obj_confThreshold;
  int32_t alg_fd_fill_in_od, resize_width, resize_height, is_output;
};

struct OtSection : AlgSection {
  int32_t max_active_trk_obj_num, suppress_static_obj;
};

struct OdYraCnnSection : AlgSection {
  int32_t obj_minwidht, obj_minheight, saveOutRegionObj, is_output, output_instanceSegInfo, is_update_rule;
};

struct OtYraCnnSection : AlgSection {
  int32_t max_pic_num, max_active_trk_obj_num, alg_type, max_od_num, max_trajectory_num;
};

constexpr int kTbaAttrSlots = 5;

constexpr bool isAttrType(int32_t type) {
  return type >= 1 && type <= 212;
}

struct TbaSection : AlgSection {
  int32_t use_heatmap, alert_obj_policy, filter_surveillance_takeandleft, mount_angle, use_without_faoa;
  int32_t input_od_num, input_ot_num, output_obj_from_tba;
  int32_t output_attr_type[kTbaAttrSlots];
  int32_t output_attr_num;
};

struct FaoaSection : AlgSection {
  int32_t fps, resize_width, resize_height;
};

struct OdCnnMovSection : AlgSection {
  int32_t is_output, gen_fgbg_data, is_output_with_ot;
};

struct MdSection : AlgSection {
  int32_t algType;
};

struct OdTextSection : AlgSection {
  int32_t obj_minwidht, obj_minheight, alg_type_valid, alg_type, obj_confThreshold;
};

struct PlateSection : AlgSection {
  int32_t alg_mode, country_code, area_code, scene_type;
};

struct RvFusionSection : AlgSection {
  int32_t max_video_obj, max_radar_obj, max_output_obj, rv_fusion_method;
};

struct CommonVoteSection {
  uint8_t obj_max_num, item_max_num, update_mode, vote_policy, max_pic_num;
};

struct zqyra_opu_cfg_s {
  Path pipeline_cfg_file, engine_file_path, platform_init_cfg_file, platform_init_cfg_file_prefix;
  Path opu_cfg_file_path;  // with enable_cfg_self_adaption: the file's own folder
  int32_t loglevel, debug, queue_len_factor, extend_queue_len, container_channels;
  int32_t multi_image_type, image_type_update_channel, multil_alg_need_light_type;
  int32_t use_alg_scene, alg_scene_func, alg_scene_sub_func, alg_scene, alg_sub_scene, alg_image_type, alg_sensitivity;
  int32_t threads_num, threads_num_percpu, threads_bind_cpu_delay_create, threads_pri, threads_policy;
  int32_t scheduleByCamera, use_npu_policy, is_channel_avaliable, enable_cfg_self_adaption, perframe_result_alg_mask;

  OdSection od;
  OtSection ot;
  OdYraCnnSection od_yra_cnn;
  OtYraCnnSection ot_yra_cnn;
  TbaSection tba;
  FaoaSection faoa;
  OdCnnMovSection od_cnn_mov;
  MdSection md;
  OdTextSection od_text;
  PlateSection vpr, vpd;
  RvFusionSection rvfusion;
  AlgSection tr;
  CommonVoteSection common_vote;
  AlgSection cbir;
};

constexpr int32_t kMaxBatch = 16;
constexpr int32_t kMaxRules = 20;
constexpr int32_t kMaxAlerts = 100;
constexpr int32_t kMaxContainerChannels = 8;

// The file given, else that of ZQYRA_KMT_SetCfgFile, else that of YRA_CFG_FILE, else the system's.
std::string ZQYRA_OPU_GetCfgFilePath(const char *file);

// The three read the file that ZQYRA_OPU_GetCfgFilePath chooses, and throw when memory runs out.
int ZQYRA_OPU_GetCaps(const char *file, zqyra_kmt_caps_t &caps);
// Refuses or corrects what a caller asks for beyond the file's capabilities.
int ZQYRA_OPU_CheckCapsWithCfg(const char *file, zqyra_kmt_caps_t &caps);
// Into a zeroed record.
int ZQYRA_OPU_GetCfgs(const char *file, zqyra_opu_cfg_s &cfg);

// The name of the pipeline that a pipeline type runs; null for a value that is none.
const char *ZQYRA_OPU_GetContainerName(uint32_t pipelineType);

}  // namespace yra::opu
