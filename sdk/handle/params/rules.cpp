// UpdateRuleInfo: a camera's rules are sorted by the algorithm that watches over them.
#include "sdk/handle/params/camera_request.h"
#include "sdk/handle/slots.h"

using namespace yra;
using namespace yra::opu;

namespace {

using Rule = zqyra_kmt_rule_t;
using Rules = ShortList<Rule, kMaxRules>;

constexpr uint32_t kSetRules = 1024;

uint32_t firstFunctionType(const Rule &rule) {
  return rule.function_num > 0 && rule.function_info_ptr[0] ? rule.function_info_ptr[0]->func_type : 0;
}

void ZQYRA_OPU_PrintInputRuleInfo(int32_t count, const Rule *rules) {
  OPU_WARN("Input Rule:rule_nr=%d, camera_id=%d", count, count > 0 ? rules[0].camera_id : 0);
  for (int32_t i = 0; i < std::min(count, kMaxRules); ++i)
    OPU_WARN("Input Rule:rule[%d], func_type=0x%x, camera_id=%d", i + 1, firstFunctionType(rules[i]),
             rules[i].camera_id);
}

// A rule is listed once for each of its functions that is supported.
void collect(const Rule &rule, Rules &collected, Where where) {
  const uint32_t functions = bounded(rule.function_num, ZQYRA_KMT_MAX_RULE_FUNCS);
  for (uint32_t i = 0; i < functions; ++i) {
    const uint32_t type = rule.function_info_ptr[i] ? rule.function_info_ptr[i]->func_type : 0;
    if (type >> 16 != 1) {
      OPU_WARN_AT(where, "unsupport funcType: %d", type);
    } else if (collected.full()) {
      OPU_WARN_AT(where, "tba rule number is exceed the limit(%d)!", kMaxRules);
    } else {
      collected.add(rule).function_num = functions;
    }
  }
}

// An algorithm gets a rule's first function only.
Rule entryOf(const Rule &rule, bool withExtras) {
  Rule entry{};
  entry.byte_size = rule.byte_size;
  entry.rule_id = rule.rule_id;
  entry.base_info_type = rule.base_info_type;
  entry.value = rule.value;
  entry.base_info = rule.base_info;
  entry.function_num = rule.function_num;
  entry.function_info_ptr[0] = rule.function_info_ptr[0];
  entry.camera_id = rule.camera_id;
  if (withExtras) {
    entry.extra1 = rule.extra1;
    entry.extra_ptr = rule.extra_ptr;
  }
  return entry;
}

// Surveillance is shared: the area-occupancy algorithm, when it is on, watches for objects that are left or taken.
void sort(const Obj &obj, const Rule &rule, Rules &tba, Rules &faoa, Where where) {
  constexpr uint32_t kSurveillance = 0x10003, kLeftOrTaken = 0x1800;
  const uint32_t type = firstFunctionType(rule), limit = obj.caps.max_rule_nr;
  if (ruleBaseInfoSize(rule.base_info_type) == 0 && rule.base_info_type != ZQYRA_KMT_RULE_OTHER)
    return void(OPU_WARN_AT(where, "Rule %d base info type %d not support", type, rule.base_info_type));
  const bool isShared = type == kSurveillance && obj.algorithms().isOn(OPU_ALGID_FAOA);
  const bool toFaoa = isShared && rule.function_info_ptr[0]->direction & kLeftOrTaken;
  Rules &list = toFaoa ? faoa : tba;
  if (list.size() < limit) {
    list.add(entryOf(rule, !isShared));
  } else if (isShared && !toFaoa) {
    OPU_WARN_AT(where, "tba rule number is exceed the limit!");
  } else {
    OPU_WARN_AT(where, "%s rule number is exceed the limit(%d)!", toFaoa ? "faoa" : "tba", limit);
  }
}

int ZQYRA_OPU_UpdateRules(Obj &obj, uint32_t camera, Rules &collected) {
  Rules tba, faoa;
  for (const Rule &rule : collected) sort(obj, rule, tba, faoa, YRA_HERE);
  if (!attachCamera(obj, camera))
    return OPU_FAIL(kNotCreated, "chnHanle is NULL, call updateAlgorithm with cmd INIT first");
  CameraRequest request(obj, camera, YRA_HERE);

  const struct {
    const Rule *rules;
    uint32_t count;
  } tbaList{tba.begin(), tba.size()};
  const struct {
    uint32_t count;
    const Rule *rules;
  } faoaList{faoa.size(), faoa.begin()};
  const zqyra_opu_frame_rule_cfg_s detectorList{sizeof detectorList, 0, collected.begin(), collected.size(), {}};
  AlgControl toTba = command(kSetRules, &tbaList, 7);
  FaoaControl toFaoa{kSetRules, 0, &faoaList, 0};
  AlgControl toDetector = detectorCommand(ZQYRA_SDK_OD_CMD_UPDATE_RULE, &detectorList);
  const bool detectorTakesRules = obj.isVideo() && obj.cfg.od_yra_cnn.is_update_rule == 1;
  const std::pair<AlgId, void *> targets[] = {
      {OPU_ALGID_TBA, &toTba}, {OPU_ALGID_FAOA, &toFaoa}, {OPU_ALGID_OD_YRA_CNN, &toDetector}};
  for (const auto &[id, payload] : targets) {
    if (!request.isOn(id) || (id == OPU_ALGID_OD_YRA_CNN && !detectorTakesRules)) continue;
    if (const int status = request.create(id)) return status;
    if (const int status = id != OPU_ALGID_FAOA ? request.expectInstance(id) : 0) return status;
    request.add(id, payload);
  }
  const int status = request.empty() ? 0 : request.send();
  if (status != 0) OPU_ERR("Set rules failed, status:%d", status);
  return status;
}

}  // namespace

int ZQYRA_OPU_UpdateRuleInfo(zqyra_common_interface_t *itf, int32_t rule_nr, const Rule *rules) {
  if (!itf || !rules) return OPU_FAIL(kBadParam, "Parameter itf(%p) or pRule(%p) is null", ptr(itf), ptr(rules));
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(itf);
  if (!obj) return OPU_FAIL(kBadParam, "pObj is NULL, Check if call update init");
  const HandleLock guard(obj->lock);
  ZQYRA_OPU_PrintInputRuleInfo(rule_nr, rules);
  const int32_t limit = obj->caps.max_rule_nr, valid = bounded(rule_nr, limit);
  if (rule_nr > limit)
    OPU_WARN("rule_nr=%d greater than pObj->caps.common.max_rule_nr=%d, use valid_rule_nr=%d ", rule_nr, limit, limit);
  Rules collected;
  for (int32_t i = 0; i < valid; ++i) collect(rules[i], collected, YRA_HERE);
  OPU_WARN("rule_nr=%d valid_rule_nr=%d tbaRule_nr=%d ", rule_nr, valid, collected.size());

  int status = 0;
  if (!obj->container) {
    status = OPU_FAIL(kNotCreated, "Call UpdateAlgorithmInfo with cmd ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT first!");
  } else if (valid > 0) {
    status =
        ZQYRA_OPU_UpdateRules(*obj, collected.empty() ? rules[0].camera_id : collected.begin()->camera_id, collected);
  } else if (ZQYRA_OPU_GetChannel(*obj, 0)) {
    // An empty list names no camera. It clears the rules of camera 0, but never costs a place for it.
    status = ZQYRA_OPU_UpdateRules(*obj, 0, collected);
  }
  if (status != 0) OPU_ERR("Set rules failed, status:%d", status);
  return status;
}
