#include "sdk/handle/config.h"

#include <cstring>

#include "sdk/core/env.h"
#include "sdk/core/json.h"
#include "sdk/handle/library.h"
#include "sdk/handle/log.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

namespace {

using Cfg = zqyra_opu_cfg_s;

// Reads the members of one section, and remembers whether any had the wrong type.
class Reader {
 public:
  explicit Reader(const Json &section) : section_(section) {}

  int32_t number(const char *key, int32_t absent) {
    const Json *const value = section_.find(key);
    return value ? numberOf(*value, key) : absent;
  }

  int32_t numberOf(const Json &value, const char *key) {
    if (!value.int32()) wrongType(key);
    return value.int32().value_or(0);
  }

  void path(Path &to, const char *key, const char *absent) {
    const Json *const value = section_.find(key);
    if (value && !value->text()) return wrongType(key);
    copyName(to, value ? value->text() : absent);
  }

  const Json &section() const { return section_; }
  int status() const { return status_; }

 private:
  void wrongType(const char *key) { status_ = OPU_FAIL(kBadParam, "the value of \"%s\" has the wrong type", key); }

  const Json &section_;
  int status_ = 0;
};

int load(const char *path, Json &file, Where where) {
  const Json::Load loaded = file.load(path);
  if (loaded == Json::Load::kNoFile) return OPU_FAIL_AT(where, kBadParam, "Open cfg file(%s) failed", path);
  if (loaded != Json::Load::kDone) return OPU_FAIL_AT(where, kBadParam, "opu cfg %s is not a valid json file", path);
  if (!file["config"].isObject())
    return OPU_FAIL_AT(where, kBadParam, "invalid config file(%s), no config section in it", path);
  return 0;
}

// ---- Capabilities

int readCaps(const Json &section, zqyra_kmt_caps_t &caps) {
  const auto upTo16 = [](int32_t value) { return value >= 1 && value <= 16 ? value : 16; };
  Reader read(section);
  caps.support_rel_coordinate = read.number("support_rel_coordinate", 1);
  caps.pipeline_type = read.number("pipeline_type", ZQYRA_KMT_PIPELINE_ALERT);
  caps.func_mask = int64_t{read.number("func_mask", 0)};
  caps.source_mode = read.number("source_mode", ZQYRA_KMT_SOURCE_VIDEO);
  constexpr uint32_t kBothModes = ZQYRA_KMT_SCHEDULE_SYNC | ZQYRA_KMT_SCHEDULE_ASYNC;
  caps.schedule_mode = read.number("schedule_mode", kBothModes);
  if (!(caps.schedule_mode & kBothModes)) {
    OPU_WARN("schedule_mode is not sync or async ! default async!");
    caps.schedule_mode = ZQYRA_KMT_SCHEDULE_ASYNC;
  }
  caps.batch_size = upTo16(read.number("batch_size", kMaxBatch));
  caps.max_channel_nr = upTo16(read.number("max_channel_nr", caps.batch_size));
  caps.max_rule_nr = std::min(read.number("max_rule_nr", kMaxRules), kMaxRules);
  caps.max_alert_nr = std::min(read.number("max_alert_nr", kMaxAlerts), kMaxAlerts);
  caps.chip_id = read.number("chip_id", 0);
  return read.status();
}

int readAlgCaps(const Json &section, zqyra_kmt_alg_caps_t *algCaps) {
  if (!algCaps) return OPU_WARN("there are alg caps in config file, but pcap->alg_caps is null"), 0;
  Reader read(section);
  const int32_t count = std::min(read.number("supported_channel_num", 0), ZQYRA_KMT_MAX_CHANNELS);
  const Json &channels = section["supported_channels"];
  if (count > 0 && (!channels.isArray() || channels.items().size() < static_cast<size_t>(count)))
    return OPU_FAIL(kBadParam, "\"supported_channels\" is no array of %d channels", count);
  algCaps->supported_channel_num = count;
  for (int32_t i = 0; i < count; ++i)
    algCaps->supported_channels[i] = read.numberOf(channels.items()[i], "supported_channels");
  return read.status();
}

int ZQYRA_OPU_GetCapsFromJSON(const char *path, zqyra_kmt_caps_t &caps) {
  Json file;
  if (const int status = load(path, file, YRA_HERE)) return status;
  caps.byte_size = sizeof caps;
  const Json *const section = file["config"].find("caps");
  if (!section) return OPU_FAIL(kBadParam, "invalid config file(%s), no caps section in config section", path);
  if (const int status = readCaps(*section, caps)) return status;
  const Json *const algCaps = file["config"].find("alg_caps");
  return algCaps ? readAlgCaps(*algCaps, caps.alg_caps) : 0;
}

bool isAllowedMode(uint32_t asked, uint32_t allowed) {
  return (asked == 1 || asked == 2) && (asked & allowed);
}

// ---- The keys of "common" and of the entries of "algs"

struct Key {
  const char *section;  // "common", or an entry's "alg_name"
  void (*read)(Reader &read, Cfg &cfg);
};

// A row names its key and the value that holds when the key is absent.
// clang-format off
#define KEY(section, statement) {section, [](Reader &read, Cfg &cfg) { statement; }}
// clang-format on
#define COMMON(key, absent) KEY("common", cfg.key = read.number(#key, absent))
#define ALG(section, key, absent) KEY(#section, cfg.section.key = read.number(#key, absent))
#define MODEL_PATH(section) KEY(#section, read.path(cfg.section.model_path, "model_path", "./"))
#define PREPROCESS(section) ALG(section, preprocess_mode, 0), ALG(section, preprocess_value, 0)
#define NETWORK(section) MODEL_PATH(section), PREPROCESS(section), ALG(section, batch_size, 1), ALG(section, gpu_id, 0)
#define PLATE(section)                                                                                    \
  NETWORK(section), ALG(section, alg_mode, 0), ALG(section, country_code, 0), ALG(section, area_code, 0), \
      ALG(section, scene_type, 0), ALG(section, modelprocess_mode, -1)

void readOutputAttrTypes(Reader &read, Cfg &cfg) {
  TbaSection &tba = cfg.tba;
  std::fill_n(tba.output_attr_type, kTbaAttrSlots, -1);
  tba.output_attr_num = 0;
  const Json &list = read.section()["output_attr_type"];
  if (!list.isArray()) {
    const int32_t type = read.number("output_attr_type", -1);
    if (type == -1 || isAttrType(type)) tba.output_attr_type[tba.output_attr_num++] = type;
    return;
  }
  for (const Json &item : list.items()) {
    const int32_t type = read.numberOf(item, "output_attr_type");
    if (!isAttrType(type)) {
      OPU_ERR("TBA output_attr_type(%d) invalid, should be in range(%d, %d)", type, 0, 213);
    } else if (tba.output_attr_num == kTbaAttrSlots) {
      OPU_ERR("TBA output_attr_type(%d) is left out, the list holds %d", type, kTbaAttrSlots);
    } else {
      tba.output_attr_type[tba.output_attr_num++] = type;
    }
  }
}

constexpr Key kKeys[] = {
    COMMON(loglevel, 11),
    COMMON(debug, 0),
    COMMON(queue_len_factor, 1),
    COMMON(multi_image_type, 0),
    COMMON(use_alg_scene, 0),
    COMMON(alg_scene_func, 8),
    COMMON(alg_scene_sub_func, 1),
    COMMON(alg_scene, 0),
    COMMON(alg_sub_scene, 0),
    COMMON(alg_image_type, 0),
    COMMON(alg_sensitivity, 60),
    COMMON(threads_num, read.section().isNull() ? 4 : 2),
    COMMON(threads_num_percpu, 2),
    COMMON(threads_bind_cpu_delay_create, 1),
    COMMON(threads_pri, 50),
    COMMON(threads_policy, 2),
    COMMON(scheduleByCamera, 0),
    COMMON(use_npu_policy, 0),
    COMMON(container_channels, 1),
    COMMON(enable_cfg_self_adaption, 0),
    COMMON(image_type_update_channel, 0),
    COMMON(multil_alg_need_light_type, cfg.image_type_update_channel),
    COMMON(perframe_result_alg_mask, 0),
    COMMON(extend_queue_len, -1),

    NETWORK(od),
    ALG(od, obj_minwidht, 0),
    ALG(od, obj_minheight, 0),
    ALG(od, alg_type_valid, 0),
    ALG(od, func_type, 8),
    ALG(od, alg_type, 0),
    ALG(od, use_feat, 0),
    ALG(od, obj_confThreshold, 0),
    ALG(od, alg_fd_fill_in_od, 0),
    ALG(od, resize_width, 1),
    ALG(od, resize_height, 1),
    ALG(od, is_output, 0),

    MODEL_PATH(ot),
    PREPROCESS(ot),
    ALG(ot, batch_size, 1),
    ALG(ot, max_active_trk_obj_num, 0),
    ALG(ot, suppress_static_obj, 0),

    NETWORK(od_yra_cnn),
    ALG(od_yra_cnn, obj_minwidht, 0),
    ALG(od_yra_cnn, obj_minheight, 0),
    ALG(od_yra_cnn, saveOutRegionObj, -1),
    ALG(od_yra_cnn, modelprocess_mode, -1),
    ALG(od_yra_cnn, is_output, 0),
    ALG(od_yra_cnn, output_instanceSegInfo, 0),
    ALG(od_yra_cnn, is_update_rule, 0),

    MODEL_PATH(ot_yra_cnn),
    ALG(ot_yra_cnn, max_pic_num, 16),
    ALG(ot_yra_cnn, max_active_trk_obj_num, 0),
    ALG(ot_yra_cnn, alg_type, -1),
    ALG(ot_yra_cnn, max_od_num, 0),
    ALG(ot_yra_cnn, max_trajectory_num, 0),

    MODEL_PATH(tba),
    ALG(tba, batch_size, 1),
    ALG(tba, use_heatmap, 0),
    ALG(tba, alert_obj_policy, 0),
    ALG(tba, gpu_id, 0),
    ALG(tba, filter_surveillance_takeandleft, 0),
    ALG(tba, mount_angle, 0),
    ALG(tba, use_without_faoa, 1),
    ALG(tba, input_od_num, 0),
    ALG(tba, input_ot_num, 0),
    ALG(tba, preprocess_mode, 0),
    ALG(tba, modelprocess_mode, -1),
    ALG(tba, output_obj_from_tba, 0),
    {"tba", readOutputAttrTypes},

    MODEL_PATH(faoa),
    ALG(faoa, fps, 0),
    ALG(faoa, resize_width, 0),
    ALG(faoa, resize_height, 0),

    MODEL_PATH(od_cnn_mov),
    PREPROCESS(od_cnn_mov),
    ALG(od_cnn_mov, is_output, 0),
    ALG(od_cnn_mov, gen_fgbg_data, 0),
    ALG(od_cnn_mov, is_output_with_ot, 0),

    PREPROCESS(md),
    ALG(md, algType, 0),

    NETWORK(od_text),
    ALG(od_text, obj_minwidht, 0),
    ALG(od_text, obj_minheight, 0),
    ALG(od_text, alg_type_valid, 0),
    ALG(od_text, alg_type, 0),
    ALG(od_text, obj_confThreshold, 0),
    ALG(od_text, modelprocess_mode, -1),

    PLATE(vpr),
    PLATE(vpd),

    PREPROCESS(rvfusion),
    ALG(rvfusion, max_video_obj, 100),
    ALG(rvfusion, max_radar_obj, 128),
    ALG(rvfusion, max_output_obj, 228),
    ALG(rvfusion, rv_fusion_method, 1),

    NETWORK(tr),
    ALG(tr, modelprocess_mode, -1),

    ALG(common_vote, obj_max_num, 100),
    ALG(common_vote, item_max_num, 10),
    ALG(common_vote, update_mode, 0),
    ALG(common_vote, vote_policy, 0),
    ALG(common_vote, max_pic_num, 0),

    NETWORK(cbir),
    ALG(cbir, modelprocess_mode, -1),
};

int readKeys(const char *section, Reader &read, Cfg &cfg) {
  for (const Key &key : kKeys)
    if (strcmp(key.section, section) == 0) key.read(read, cfg);
  return read.status();
}

int readCommon(const Json &section, const char *path, Cfg &cfg) {
  Reader read(section);
  read.path(cfg.pipeline_cfg_file, "pipeline_cfg_file", path);
  read.path(cfg.engine_file_path, "engine_file_path", "./");
  read.path(cfg.platform_init_cfg_file, "platform_init_cfg_file", "");
  read.path(cfg.platform_init_cfg_file_prefix, "platform_init_cfg_file_prefix", "");
  if (const int status = readKeys("common", read, cfg)) return status;
  if (cfg.container_channels < 1 || cfg.container_channels > kMaxContainerChannels) cfg.container_channels = 1;
  if (cfg.extend_queue_len < -1)
    return OPU_FAIL(kBadParam, "extend_queue_len(%d) is illegal, it is -1, or 0 and more", cfg.extend_queue_len);
  return 0;
}

int readAlgs(const Json &algs, Cfg &cfg) {
  if (algs.items().empty()) OPU_ERR("no algs config in this config file");
  for (const Json &entry : algs.items()) {
    const char *const name = entry["alg_name"].text();
    if (!name) OPU_WARN("an entry of algs has no alg_name");
    if (!name || strcmp(name, "common") == 0) continue;
    Reader read(entry);
    if (const int status = readKeys(name, read, cfg)) return status;
  }
  return 0;
}

int ZQYRA_OPU_GetCfgFromJSON(const char *path, Cfg &cfg) {
  Json file;
  if (const int status = load(path, file, YRA_HERE)) return status;
  const Json &config = file["config"];
  if (const int status = readCommon(config["common"], path, cfg)) return status;
  if (const int status = readAlgs(config["algs"], cfg)) return status;
  Reader algCaps(config["alg_caps"]);
  cfg.is_channel_avaliable = algCaps.number("is_channel_avaliable", 0);
  return algCaps.status();
}

}  // namespace

std::string ZQYRA_OPU_GetCfgFilePath(const char *file) {
  if (file) return file;
  if (std::string stored = storedCfgFile(); !stored.empty()) return stored;
  const std::optional<std::string> variable = env::get("YRA_CFG_FILE");
  OPU_INFO("cfgname:%s", variable ? variable->c_str() : "(null)");
  if (variable) return *variable;
  OPU_WARN("Can't getenv:YRA_CFG_FILE, ZQYRA_SetCfgFileInfo must be called!");
  return "/usr/lib/yra_model_cfg_cpu";
}

int ZQYRA_OPU_GetCaps(const char *file, zqyra_kmt_caps_t &caps) {
  const int status = ZQYRA_OPU_GetCapsFromJSON(ZQYRA_OPU_GetCfgFilePath(file).c_str(), caps);
  if (status != 0) OPU_ERR("Get caps from json file failed, status:%d", status);
  return status;
}

int ZQYRA_OPU_CheckCapsWithCfg(const char *file, zqyra_kmt_caps_t &caps) {
  zqyra_kmt_alg_caps_t algCaps{};
  zqyra_kmt_caps_t allowed{};
  allowed.alg_caps = &algCaps;
  if (const int status = ZQYRA_OPU_GetCaps(file, allowed))
    return OPU_FAIL(status, "Get caps from cfg file failed, status:%d", status);
  if (caps.max_channel_nr > allowed.max_channel_nr)
    return OPU_FAIL(kBadParam, "set cap max_channel_nr is illegal:%d!, legal channel nr is [1, %d]",
                    caps.max_channel_nr, allowed.max_channel_nr);
  if (!isAllowedMode(caps.schedule_mode, allowed.schedule_mode)) {
    OPU_WARN("schedule mode caps error , default async!");
    caps.schedule_mode = ZQYRA_KMT_SCHEDULE_ASYNC;
  }
  if (!isAllowedMode(caps.source_mode, allowed.source_mode)) {
    OPU_WARN("source mode caps error , default video!");
    caps.source_mode = ZQYRA_KMT_SOURCE_VIDEO;
  }
  caps.func_mask =
      caps.func_mask && allowed.func_mask ? caps.func_mask & allowed.func_mask : caps.func_mask | allowed.func_mask;
  if (!(caps.pipeline_type & allowed.pipeline_type) || !ZQYRA_OPU_GetContainerName(caps.pipeline_type))
    return OPU_FAIL(kBadParam, "Error scene_mask(%d)", caps.pipeline_type);
  return 0;
}

int ZQYRA_OPU_GetCfgs(const char *file, Cfg &cfg) {
  const std::string path = ZQYRA_OPU_GetCfgFilePath(file);
  if (const int status = ZQYRA_OPU_GetCfgFromJSON(path.c_str(), cfg))
    return OPU_FAIL(status, "Get caps from json file failed, status:%d", status);
  if (cfg.enable_cfg_self_adaption != 1) return 0;
  const size_t slash = path.rfind('/');
  if (slash == path.npos || slash + 1 >= sizeof(Path))
    return OPU_FAIL(0, "Failed to extract cfg file path from cfg file full name!!!");
  path.copy(cfg.opu_cfg_file_path, slash + 1);
  OPU_INFO("opu_cfg_file_path=%s", cfg.opu_cfg_file_path);
  return 0;
}

const char *ZQYRA_OPU_GetContainerName(uint32_t pipelineType) {
  static constexpr std::pair<uint32_t, const char *> kNames[] = {
      {ZQYRA_KMT_PIPELINE_SCA, "KMT_Sca"},
      {ZQYRA_KMT_PIPELINE_KMT, "KMT_Kmt"},
      {ZQYRA_KMT_PIPELINE_ALERT, "KMT_Alert"},
      {ZQYRA_KMT_PIPELINE_CUSTOM_1, "KMT_Custom_Scene_1"},
      {ZQYRA_KMT_PIPELINE_CUSTOM_2, "KMT_Custom_Scene_2"},
      {ZQYRA_KMT_PIPELINE_CUSTOM_3, "KMT_Custom_Scene_3"},
  };
  for (const auto &[type, name] : kNames)
    if (type == pipelineType) return name;
  return nullptr;
}

}  // namespace yra::opu
