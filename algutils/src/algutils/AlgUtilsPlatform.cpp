/*
 * Owns the units of one handle and decides which of them runs an operation. create picks the
 * platform class from platform_type, and init fills the context, builds the enabled units in order
 * of preference and resolves the default bindings. Bindings hold positions in units_, so the order
 * of units_ must not change after init. get_accunit makes a single choice, whereas Candidates
 * hands out the bound units first and then the remaining ones that fit.
 */
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/spoilt_sources.h"
#include "algutils/src/algutils/operation_vocabulary.h"
#include "sdk/core/env.h"
#include "sdk/core/immortal.h"
#include "sdk/core/memory/utils_mem.h"

namespace {

constexpr uint32_t kUnitTypeWithoutClass = 23;  // the platform configuration can enable it

// The units of a platform in order of preference, and the operations that are bound to a unit type from the start.
struct PlatformDefaults {
  std::vector<uint32_t> unitTypes;
  std::map<int, std::vector<int>> bindings;
};
// These values index s_platform_default_units, so its rows must stay in this order.
enum { NONE, NOVATEK };
const yra::Immortal<std::vector<PlatformDefaults>> s_platform_default_units(std::vector<PlatformDefaults>{
    {{ACC_UNIT_C}, {}},
    {{ACC_UNIT_NVT_NUE2, ACC_UNIT_NVT_IVE, kUnitTypeWithoutClass, ACC_UNIT_ARM, ACC_UNIT_C},
     {{operation::YoloPostProcess::id, {ACC_UNIT_C}}}},
});

// An unset variable and a text without a leading number both give 0, which the callers treat as
// switched off.
int64_t decimalOf(const char *variable) {
  const auto text = yra::env::get(variable);
  return text ? strtoll(text->c_str(), nullptr, 10) : 0;
}

// Null when the memory service refuses.
zqyra_utils_mem_hndl_s *makeMemHandle(const std::string &handleName) {
  zqyra_utils_mem_prm_s prm{};
  prm.treeMode = 1;
  prm.memType = ZQYRA_SDK_MEMORY_TYPE_ANY;
  // A name that is too long is cut, with room kept for the closing zero. The loop then runs over
  // the entire array, whose unused bytes are zero and stay so. The handle name "cam 1" becomes
  // AlgUtilsHndl_cam_1 if it fits.
  snprintf(prm.name, sizeof prm.name, "AlgUtilsHndl_%s", handleName.c_str());
  for (char &c : prm.name) {
    if (c == ' ') c = '_';
  }
  zqyra_utils_mem_hndl_s *memHandle = nullptr;
  return ZQYRA_SDK_Utils_Mem_Create(&memHandle, &prm) == 0 ? memHandle : nullptr;
}

}  // namespace

AlgUtilsPlatform *AlgUtilsPlatform::create(const zqyra_alg_utils_create_param_tag *param) {
  try {
    const bool chip = param->platform_config->platform_type != 0;
    // The owner deletes the platform on the early returns and when init throws bad_alloc; only
    // release() hands it to the caller.
    yra::HeapPtr<AlgUtilsPlatform> platform;
    if (chip) {
      platform.reset(yra::heapNew<AlgUtilsPlatform_NOVATEK>());
    } else {
      platform.reset(yra::heapNew<AlgUtilsPlatform_NONE>());
    }
    if (!platform) return nullptr;
    const PlatformDefaults &defaults = (*s_platform_default_units)[chip ? NOVATEK : NONE];
    platform->init(param, defaults.unitTypes, defaults.bindings);
    // Dispatch counts on the portable unit.
    return platform->positionOfType(ACC_UNIT_C) >= 0 ? platform.release() : nullptr;
  } catch (const std::bad_alloc &) {
    return nullptr;
  }
}

void AlgUtilsPlatform::destroy(AlgUtilsPlatform *platform) {
  yra::heapDelete(platform);
}

void AlgUtilsPlatform::init(const zqyra_alg_utils_create_param_tag *param, const std::vector<uint32_t> &unitTypes,
                            const Bindings &bindings) {
  // The units receive the address of context_, so its fields are filled in before the first unit
  // is created.
  context_.platform_config = *param->platform_config;
  if (param->name) context_.handle_name = param->name;
  context_.mem_handle = param->mem_handle;
  // Only a handle made here is marked as owned. One that came with the parameters stays the
  // caller's, and deinit leaves it alone.
  if (!context_.mem_handle) {
    context_.mem_handle = makeMemHandle(context_.handle_name);
    ownMemHandle_ = context_.mem_handle != nullptr;
  }
  // A nonzero parameter wins over the environment. Zero means "not given", so it cannot switch off
  // what the variable switches on.
  run_stat_ = param->run_stat ? param->run_stat : decimalOf("ZQYRA_ALG_UTILS_RUN_STAT");
  time_avgnum_ = param->time_avgnum ? param->time_avgnum : decimalOf("ZQYRA_ALG_UTILS_TIME_AVGNUM");

  for (const uint32_t type : unitTypes) {
    if (!is_accunit_enabled(param, type)) continue;
    std::unique_ptr<AlgUtilsACCUnit, UnitDeleter> unit(AlgUtilsACCUnit::create(type, &context_));
    // A type without a class or a failed allocation gives null and is left out. Later units move
    // up, so a position in units_ need not match the index in unitTypes.
    if (unit) units_.push_back(std::move(unit));
  }
  // Types are translated into positions here, once the units are known. With the units NUE2, ARM
  // and C, the binding of YoloPostProcess to ACC_UNIT_C becomes {2}. An operation left without
  // positions gets no entry, so front() in get_accunit finds an element.
  for (const auto &[opId, types] : bindings) {
    std::vector<int> positions;
    for (const int type : types) {
      const int position = positionOfType(type);
      if (position >= 0) positions.push_back(position);
    }
    if (!positions.empty()) bindings_[opId] = std::move(positions);
  }
}

AlgUtilsPlatform::~AlgUtilsPlatform() {
  deinit();
}

// The order matters: statistics are printed while the units still exist, and the units go before
// the handle that their memory came from.
void AlgUtilsPlatform::deinit() {
  if (run_stat_ != 0) print_run_statistic();
  if (time_avgnum_ != 0) print_run_time_average();
  units_.clear();  // they give memory back to the handle
  if (ownMemHandle_ && ZQYRA_SDK_Utils_Mem_Delete(context_.mem_handle) != 0) {
    ALG_LOG_ERR("SDK_Utils_Mem_Delete Failed.\n");
  }
}

bool AlgUtilsPlatform::is_accunit_enabled(const zqyra_alg_utils_create_param_tag *, uint32_t) const {
  return true;
}

bool AlgUtilsPlatform_NOVATEK::is_accunit_enabled(const zqyra_alg_utils_create_param_tag *param,
                                                  uint32_t unitType) const {
  // The portable unit cannot be switched off, since create refuses a platform without it.
  if (unitType == ACC_UNIT_C) return true;
  struct Switch {
    uint32_t unitType;
    bool byDefault;
  };
  // The index in this table is also the index in device_switch, so reordering rows changes what a
  // configuration means. With device_switch_set at 1 and the switches 0, 1, 0, 1, ARM is off, NUE2
  // on, type 23 off and IVE on; with any other device_switch_set, byDefault decides.
  static constexpr Switch switches[] = {
      {ACC_UNIT_ARM, true}, {ACC_UNIT_NVT_NUE2, true}, {kUnitTypeWithoutClass, false}, {ACC_UNIT_NVT_IVE, false}};
  const kepo_grv_platform_config_t &config = *param->platform_config;
  for (size_t i = 0; i < std::size(switches); ++i) {
    if (switches[i].unitType != unitType) continue;
    return config.device_switch_set == 1 ? config.device_switch[i] != 0 : switches[i].byDefault;
  }
  return false;
}

// A binding wins, and its first position is taken without a look at supportedOps. Otherwise the
// first unit with the flag set is chosen; when none before the last has it, find_if returns its
// end, which is the last unit. That needs a non-empty units_, which create ensures by insisting on
// the portable unit. Both default lists put that unit last.
AlgUtilsACCUnit *AlgUtilsPlatform::get_accunit(int opId) const {
  if (opId >= kOpIdCount) return nullptr;
  const auto binding = bindings_.find(opId);
  if (binding != bindings_.end()) return units_[binding->second.front()].get();
  // The last unit takes what no other is fit for.
  const auto last = units_.end() - 1;
  const auto fit = [opId](const auto &unit) { return unit->supportedOps[opId] != 0; };
  return std::find_if(units_.begin(), last, fit)->get();
}

int AlgUtilsPlatform::set_test_mode(uint32_t flag) {
  testMode_ = flag;
  return 0;
}

int AlgUtilsPlatform::test_algutils(int i) {
  for (const auto &unit : units_) unit->test_algutils(i);
  return 0;
}

int AlgUtilsPlatform::positionOfType(uint32_t unitType) const {
  for (size_t i = 0; i < units_.size(); ++i) {
    if (units_[i]->unitType == unitType) return static_cast<int>(i);
  }
  return -1;
}

int AlgUtilsPlatform::positionOfName(const char *unitName) const {
  for (size_t i = 0; i < units_.size(); ++i) {
    if (units_[i]->unitName == unitName) return static_cast<int>(i);
  }
  return -1;
}

// The new binding replaces an earlier one as a whole, including one that came from the platform
// defaults.
int AlgUtilsPlatform::bind_accunit_type(int opId, int unitType) {
  const int position = positionOfType(unitType);
  if (position < 0) {
    printf("platform not support accunit_type:%d\n", unitType);
    return -1;
  }
  bindings_.insert_or_assign(opId, std::vector{position});
  return 0;
}

int AlgUtilsPlatform::set_accunit(const char *opName, const char *unitName) {
  const OperationName *const operation = findOperation(opName);
  if (!operation) {
    ALG_LOG_ERR("Failed to find operator %s\n", opName);
    return -1;
  }
  const int position = positionOfName(unitName);
  if (position < 0) {
    ALG_LOG_ERR("Failed to find accunit %s in handle %s\n", unitName, context_.handle_name.c_str());
    std::string names;
    for (const auto &unit : units_) names += (names.empty() ? "" : "/") + unit->unitName;
    ALG_LOG_ERR("Now Supported accunits: %s.\n", names.c_str());
    return -1;
  }
  const AlgUtilsACCUnit &unit = *units_[position];
  // The portable unit is exempt because make sets no flags for it: its kernels are the ones the
  // others are compared with.
  if (unit.unitType != ACC_UNIT_C && !unit.supportedOps[operation->opId]) {
    ALG_LOG_ERR("Operator %s is not optimized for accunit %s\n", opName, unitName);
    return -1;
  }
  bindings_.insert_or_assign(operation->opId, std::vector{position});
  return 0;
}

int AlgUtilsPlatform::get_opt_info(std::string &out) {
  if (units_.empty()) return 0;
  out += "Function,";
  for (const auto &unit : units_) out += unit->unitName + ",";
  out += "\n";
  // The first unit's map supplies the row names. The lookup with at() relies on the maps of all
  // unit classes having the same keys, which holds because they are built from the same LISTED
  // entries. ACC_UNIT_C is tested first, as its own map says false throughout.
  for (const auto &row : units_.front()->get_implemented_ops()) {
    out += row.first + ",";
    for (const auto &unit : units_) {
      const bool implemented = unit->unitType == ACC_UNIT_C || unit->get_implemented_ops().at(row.first);
      out += implemented ? "\"Implemented\"," : "\xA1\xC1,";  // else a multiplication sign, in GBK
    }
    out += "\n";
  }
  return 0;
}

// The binding is held by pointer into the platform's map, so the platform must outlive this
// object. The count of spoilt calls is noted now for next() to compare with.
AlgUtilsPlatform::Candidates::Candidates(const AlgUtilsPlatform &platform, int opId)
    : units_(platform.units_), opId_(opId), spoiltCalls_(yra::spoiltCalls()) {
  const auto binding = platform.bindings_.find(opId);
  bound_ = binding == platform.bindings_.end() ? nullptr : &binding->second;
}

// Hands out a unit per call and null at the end. If the count of spoilt calls has moved since
// construction, the walk stops early and no further unit is tried. With the units NUE2, ARM and C
// and the binding {2}, C comes first and sets bit 2 of tried_; then NUE2 and ARM follow if their
// flags are set, and C is skipped the second time.
AlgUtilsACCUnit *AlgUtilsPlatform::Candidates::next() {
  if (yra::spoiltCalls() != spoiltCalls_) return nullptr;
  if (bound_ && nextBound_ < bound_->size()) {
    const int position = (*bound_)[nextBound_++];
    tried_ |= 1u << position % 32;
    return units_[position].get();
  }
  while (nextUnit_ < units_.size()) {
    const size_t position = nextUnit_++;
    AlgUtilsACCUnit *const unit = units_[position].get();
    if (tried_ >> position % 32 & 1) continue;
    if (unit->supportedOps[opId_] || unit->unitType == ACC_UNIT_C) return unit;
  }
  return nullptr;
}

int AlgUtilsPlatform::allUnitsFailed(const char *method) const {
  const yra::Where as{method, __LINE__};
  ALG_LOG_ERR_AT(as, "TRYALL_ACCUnit_CALL failed.\n");
  return -1;
}

// Turns an exception into the same -1 as a failed call. The log entry carries the name passed in
// method instead of this helper's.
int AlgUtilsPlatform::kernelThrew(const char *method, const std::exception &exception) const {
  const yra::Where as{method, __LINE__};
  ALG_LOG_ERR_AT(as, "Standard exception: %s\n", exception.what());
  return -1;
}
