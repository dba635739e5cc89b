// The alerts of a result, with their objects and rules, and its heat map.
#include <cstring>

#include "sdk/handle/results/packing.h"

namespace yra::opu {

namespace {

using Alert = zqyra_kmt_alert_info_t;
using Object = zqyra_kmt_obj_info_t;

constexpr uint32_t kFunctionWithEntries = 0x10097, kFunctionEntryBytes = 256;

// The bytes of a function's information; 0 for an unknown type.
uint32_t functionInfoSize(uint32_t type) {
  static constexpr std::pair<uint16_t, uint16_t> kSizes[] = {
      {0x01, 292}, {0x0b, 292}, {0x02, 308}, {0x05, 308}, {0x03, 296}, {0x56, 296}, {0x04, 184},
      {0x06, 272}, {0x07, 164}, {0x19, 128}, {0x4a, 128}, {0x49, 320}, {0x91, 512}};
  static constexpr uint16_t kOf256Bytes[] = {0x1a, 0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28,
                                             0x29, 0x35, 0x40, 0x41, 0x43, 0x47, 0x57, 0x59, 0x60,
                                             0x65, 0x67, 0x68, 0x69, 0x74, 0x78, 0x83, 0x87, 0x97};
  const uint32_t number = type - 0x10000;
  for (const auto &[known, size] : kSizes)
    if (known == number) return size;
  return std::count(std::begin(kOf256Bytes), std::end(kOf256Bytes), number) > 0 ? 256 : 0;
}

// The result's next alert, not yet counted, with the words of the input; null when the result has all that it can.
Alert *beginAlert(Packing &packing, const Alert &input, Where where) {
  if (packing.record.alert_num >= static_cast<uint32_t>(packing.obj.caps.max_alert_nr))
    return OPU_WARN_AT(where, "current alert num lager than caps(%d)!", packing.obj.caps.max_alert_nr), nullptr;
  AlertBuffers &buffers = packing.result.alertBuffers[packing.record.alert_num];
  buffers.base = {};
  buffers.rule = {};
  buffers.rule.base_info = &buffers.base;
  Alert &alert = packing.result.alerts[packing.record.alert_num] = {};
  alert.size = input.size;
  alert.index = input.index;
  std::copy_n(input.extra, std::size(alert.extra), alert.extra);
  alert.rule_info = &buffers.rule;
  return &alert;
}

AlertBuffers &buffersOf(Packing &packing, const Alert &alert) {
  return packing.result.alertBuffers[&alert - packing.result.alerts.get()];
}

void copyBaseInfo(const zqyra_kmt_rule_t &from, RuleBaseInfo &to, Where where) {
  if (!from.base_info) return;
  memcpy(to.bytes, from.base_info, ruleBaseInfoSize(from.base_info_type));
  if (from.base_info_type == ZQYRA_KMT_RULE_FENCE) {
    OPU_INFO_AT(where, "Alert Get Rule Fense aboveline point_num=%d", to.fence.aboveline.point_num);
    OPU_INFO_AT(where, "Alert Get Rule Fense belowline point_num=%d", to.fence.belowline.point_num);
  } else if (ruleBaseInfoSize(from.base_info_type) > 0) {
    OPU_INFO_AT(where, "Alert Get Rule %s point_num=%d", from.base_info_type == ZQYRA_KMT_RULE_LINE ? "Line" : "Region",
                to.shape.shape.point_num);
  }
}

void copyFunction(const Memory &memory, const zqyra_kmt_rule_func_t &from, RuleFuncInfo &to,
                  Block<uint8_t[]> &entries) {
  const uint32_t size = functionInfoSize(from.func_type);
  if (size == 0) OPU_WARN("Alert function type: %d, type is unsupport!", from.func_type);
  memcpy(to.bytes, &from, size);
  if (from.func_type != kFunctionWithEntries) return;
  const uint64_t bytes = uint64_t{from.count} * kFunctionEntryBytes;
  to.head.entries = from.entries && bytes > 0 ? memory.reserve(entries, bytes) : nullptr;
  if (to.head.entries) memcpy(to.head.entries, from.entries, bytes);
  if (!to.head.entries) to.head.count = 0;
}

void ZQYRA_OPU_Result_PackAlertRuleInfo(Packing &packing, const Alert &input, Alert &alert) {
  if (!input.rule_info) return void(OPU_WARN("alert has no rule info"));
  const zqyra_kmt_rule_t &from = *input.rule_info;
  AlertBuffers &buffers = buffersOf(packing, alert);
  zqyra_kmt_rule_t &rule = buffers.rule;
  rule = {sizeof rule, from.rule_id, from.base_info_type, from.value, &buffers.base, 0,
          {},          from.extra1,  from.camera_id,      0,          nullptr,       {}};
  copyBaseInfo(from, buffers.base, YRA_HERE);
  const uint32_t count = bounded(input.function_num, ZQYRA_KMT_MAX_RULE_FUNCS);
  if (!packing.obj.memory.reserve(buffers.functions, count)) return void(OPU_ERR("malloc for rule info failed"));
  for (uint32_t i = 0; i < count; ++i) {
    RuleFuncInfo &copy = buffers.functions[i] = {};
    alert.function_info_ptr[i] = rule.function_info_ptr[i] = &copy.head;
    const zqyra_kmt_rule_func_t *const function = input.function_info_ptr[i];
    if (!function) continue;
    OPU_INFO("Get camera %d alert 0x%x of rule id %d", packing.record.camera_id, function->func_type, from.rule_id);
    copyFunction(packing.obj.memory, *function, copy, buffers.functionEntries[i]);
  }
  alert.function_num = rule.function_num = count;
}

// In some scenes the analysis knows an object's type better than the tracker, and corrects the result's.
const Object *findResultObject(Packing &packing, const Object &wanted) {
  const int32_t func = packing.obj.cfg.alg_scene_func;
  const bool byIdAlone = func == 8 || func == 20 || func == 21;
  for (uint32_t i = 0; i < packing.record.obj_num; ++i) {
    Object &object = packing.record.obj_ptr[i];
    if (object.obj_id != wanted.obj_id || (!byIdAlone && object.type != wanted.type)) continue;
    object.type = wanted.type;
    if (byIdAlone && packing.obj.cfg.alg_scene_sub_func == 7) object.sub_type = wanted.sub_type;
    return &object;
  }
  return nullptr;
}

const Object *findLastResultObject(const Packing &packing, const Object &wanted) {
  for (uint32_t i = packing.record.obj_num; i-- > 0;) {
    const Object &object = packing.record.obj_ptr[i];
    if (object.obj_id == wanted.obj_id && object.type == wanted.type) return &object;
  }
  return nullptr;
}

// It shares the attributes of the result's object that it stands for, if any, and gets its own after them.
void fillAlertObject(Packing &packing, const Object &from, const Object *twin, Object &to) {
  to = {sizeof to, from.obj_id, packing.fromGrid(from.rect), from.type, from.state, from.conf, from.sub_type, {},
        0,         {}};
  if (twin) to.attr_num = std::copy_n(twin->attr_data, twin->attr_num, to.attr_data) - to.attr_data;
  if (const int status = ZQYRA_OPU_Result_PackUpAlertAttrResult(packing, from, to))
    OPU_ERR("PackUp alert obj attr failed, status:%d", status);
}

// One alert for each object.
void ZQYRA_OPU_Result_OrganizeAlertObj1A1O(Packing &packing, const Alert &input) {
  zqyra_kmt_result_t &record = packing.record;
  if (input.obj_nr == 0 && input.obj_nr_ext > 0) return void(OPU_WARN("Not support yet"));
  const uint32_t objects = bounded(input.obj_nr, ZQYRA_KMT_MAX_ALERT_OBJS);
  for (uint32_t i = 0; i < std::max(objects, 1u); ++i) {
    const Object *const from = objects > 0 ? input.obj_info[i] : nullptr;
    if (objects > 0 && !from) {
      OPU_WARN("alert obj %d info is null", i);
      continue;
    }
    Alert *const alert = beginAlert(packing, input, YRA_HERE);
    if (!alert) return;
    if (from) {
      Object &to = buffersOf(packing, *alert).object;
      fillAlertObject(packing, *from, findResultObject(packing, *from), to);
      alert->obj_info[alert->obj_nr++] = &to;
      OPU_INFO("Alert Get CID:%d, FID:%d, Obj Nr=%d/%d, ID=%d, Type=%d, Rect=[[%d,%d],[%d,%d]] alert:%d/%d",
               record.camera_id, record.frame_id, i, objects, to.obj_id, to.type, to.rect.ul.x, to.rect.ul.y,
               to.rect.lr.x, to.rect.lr.y, alert->index, alert->extra[0]);
    }
    ZQYRA_OPU_Result_PackAlertRuleInfo(packing, input, *alert);
    ++record.alert_num;
    OPU_INFO("Alert Que Get FrameID=%d, Nr=%d, addr=%p", record.frame_id, record.alert_num, ptr(alert));
  }
}

// The alerts of a frame share one copy of an object. Null when there is no room for another.
Object *sharedObject(Packing &packing, const Object &from, bool isExtra, Where where) {
  zqyra_kmt_result_t &record = packing.record;
  const zqyra_rect_tag rect = packing.fromGrid(from.rect);
  for (uint32_t i = 0; i < record.ext_obj_num; ++i) {
    Object *const known = record.ext_obj_ptr[i];
    if (known->obj_id == from.obj_id && known->type == from.type && memcmp(&known->rect, &rect, sizeof rect) == 0)
      return known;
  }
  if (record.ext_obj_num >= packing.obj.alertObjNum)
    return OPU_FAIL_AT(where, nullptr, "ext obj queue is null or ext obj nr(%d) is gt MAX ", record.ext_obj_num);
  Object *const copy = packing.take(packing.pools.alertObjects, where);
  if (!copy) return OPU_FAIL_AT(where, nullptr, "Get memory from queue failed,status:%d", kFailed);
  fillAlertObject(packing, from, isExtra ? findLastResultObject(packing, from) : findResultObject(packing, from),
                  *copy);
  return record.ext_obj_ptr[record.ext_obj_num++] = copy;
}

void logSharedObject(const zqyra_kmt_result_t &record, const Object &object, uint32_t index, uint32_t count,
                     bool isExtra, Where where) {
  const auto [ul, lr] = object.rect;
  if (isExtra) {
    OPU_INFO_AT(
        where, "Alert CID:%d, FID:%d, Obj ID:%d, TYpe:%d, State:%d, rect:[(%d %d), (%d %d)], attr_num:%d, attr_data:%p",
        record.camera_id, record.frame_id, object.obj_id, object.type, object.state, ul.x, ul.y, lr.x, lr.y,
        object.attr_num, ptr(object.attr_data));
  } else {
    OPU_INFO_AT(where, "Alert Get CID:%d, FID:%d, Obj Nr=%d/%d, ID=%d, Type=%d, Rect=[[%d,%d],[%d,%d]]",
                record.camera_id, record.frame_id, index, count, object.obj_id, object.type, ul.x, ul.y, lr.x, lr.y);
  }
}

// One alert with all its objects.
void ZQYRA_OPU_Result_OrganizeAlertObj1AMO(Packing &packing, const Alert &input) {
  zqyra_kmt_result_t &record = packing.record;
  Alert *const alert = beginAlert(packing, input, YRA_HERE);
  if (!alert) return;
  alert->obj_info_ext = packing.obj.memory.reserve(buffersOf(packing, *alert).extObjects, packing.obj.alertObjNum);
  if (!alert->obj_info_ext) return void(OPU_ERR("malloc for 1wn alert %d obj ext info failed", record.alert_num));

  const bool isExtra = input.obj_nr == 0;
  const Object *const *const objects = isExtra ? input.obj_info_ext : input.obj_info;
  const uint32_t count = !objects ? 0 : isExtra ? input.obj_nr_ext : bounded(input.obj_nr, ZQYRA_KMT_MAX_ALERT_OBJS);
  if (count == 0) OPU_INFO("Alert without objs");
  for (uint32_t i = 0; i < count; ++i) {
    if (alert->obj_nr_ext == packing.obj.alertObjNum) {
      OPU_WARN("One alert with multi objs, obj num too lager");
      break;
    }
    if (!objects[i]) OPU_WARN("alert obj %d info is null", i);
    Object *const object = objects[i] ? sharedObject(packing, *objects[i], isExtra, YRA_HERE) : nullptr;
    if (!object) continue;
    logSharedObject(record, *object, i, count, isExtra, YRA_HERE);
    alert->obj_info_ext[alert->obj_nr_ext++] = object;
  }
  ZQYRA_OPU_Result_PackAlertRuleInfo(packing, input, *alert);
  ++record.alert_num;
  OPU_INFO("Alert Que Get CID:%d FID=%d, num=%d, addr=%p", record.camera_id, record.frame_id, record.alert_num,
           ptr(alert));
}

void ZQYRA_OPU_Result_PackupTBAAlertResult(Packing &packing, const SceneAnalysisOutput *output) {
  if (!output || output->alerts.begin() == output->alerts.end()) return;
  if (!packing.result.alerts)
    return void(OPU_WARN("parameter dst(%p) or dst->alert_info_ptr is NULL!", ptr(&packing.record)));
  const int32_t policy = packing.obj.cfg.tba.alert_obj_policy;
  for (const Alert &input : output->alerts) {
    if (output == packing.outputs.tba)
      OPU_INFO("Alert result CID:%d, FID:%d, policy:%d, obj_nr:%d, obj_nr_ext:%d", packing.record.camera_id,
               packing.record.frame_id, policy, input.obj_nr, input.obj_nr_ext);
    if (policy == 0) ZQYRA_OPU_Result_OrganizeAlertObj1A1O(packing, input);
    if (policy == 1) ZQYRA_OPU_Result_OrganizeAlertObj1AMO(packing, input);
  }
}

int ZQYRA_OPU_Result_PackupHeatMapResult(Packing &packing) {
  const zqyra_kmt_heat_map_t *const from = packing.outputs.tba ? packing.outputs.tba->heatMap : nullptr;
  if (!from || from->width == 0 || from->height == 0 || packing.obj.cfg.tba.use_heatmap != 1) return 0;
  OPU_INFO("heatmap height:%d width:%d", from->height, from->width);
  if (!packing.pools.heatMaps.exists()) return OPU_FAIL(kBadParam, "result->scene_info_ptr is null");
  const uint64_t cells = uint64_t{from->width} * from->height;
  if (!from->map || cells > sizeof HeatMap::cells)
    return OPU_FAIL(kBadParam, "heatmap(%p) of %u x %u is invalid", ptr(from->map), from->width, from->height);
  HeatMap *const copy = packing.take(packing.pools.heatMaps, YRA_HERE);
  if (!copy) return OPU_FAIL(kFailed, "Get heatmap queue failed, status:%d", kFailed);
  copy->entry = {{sizeof copy->entry, ZQYRA_KMT_SCENE_HEAT_MAP}, from->width, from->height, copy->cells, {}};
  memcpy(copy->cells, from->map, cells);
  packing.result.scene.entries[packing.result.scene.entry_num++] = &copy->entry.head;
  return 0;
}

}  // namespace

int ZQYRA_OPU_Result_PackupAlertResult(Packing &packing) {
  ZQYRA_OPU_Result_PackupTBAAlertResult(packing, packing.outputs.tba);
  ZQYRA_OPU_Result_PackupTBAAlertResult(packing, packing.outputs.faoa);
  const int heatMap = ZQYRA_OPU_Result_PackupHeatMapResult(packing);
  if (heatMap != 0) OPU_ERR("pack up heat map failed, status:%d", heatMap);
  const int trajectories = ZQYRA_OPU_Result_PackupTBATrajInfoAttrResult(packing);
  if (trajectories != 0) OPU_ERR("pack up tba alert info failed, status:%d", trajectories);
  return trajectories != 0 ? trajectories : heatMap;
}

}  // namespace yra::opu
