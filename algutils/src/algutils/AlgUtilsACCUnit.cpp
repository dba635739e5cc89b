/*
 * Creates and destroys the compute units and works out, at compile time, which operations a unit
 * class has a kernel of its own for. The list in operations.def is expanded once per purpose
 * through the OPERATION macro: for the map that reports kernels by name, and for the supportedOps
 * flags that dispatch reads by id. A unit comes from create with its flags already set, and the
 * two NVT units also go through init before they are handed out.
 */
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

#include <cstdio>
#include <type_traits>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/param_checker.h"
#include "algutils/include/kepo_buffer.h"
#include "sdk/core/heap.h"
#include "sdk/core/immortal.h"

namespace {

// A member that a class only inherits is a member of the base by its type.
template <class Kernel, class PortableKernel>
constexpr bool kOwn = !std::is_same_v<Kernel, PortableKernel>;

enum : bool { NO = false, YES = true };

// &Unit::NAME has the type of a pointer to a member of the class that declares it, so an inherited
// kernel compares equal to the portable one and gives false. For AlgUtilsACCUnit itself each entry
// is therefore false, and readers of the map must treat ACC_UNIT_C separately.
template <class Unit>
ImplementedOpMap implementedOps() {
  ImplementedOpMap ops;
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  if (LISTED) ops[#NAME] = kOwn<decltype(&Unit::NAME), decltype(&AlgUtilsACCUnit::NAME)>;
#include "algutils/include/inner/algutils/operations.def"
  return ops;
}

// A unit is fit for the operations that its class has kernels for.
template <class Unit>
AlgUtilsACCUnit *make(AlgUtilsUnitContext *context) {
  auto *const unit = yra::heapNew<Unit>(context);
  if (!unit) return nullptr;
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS)      \
  if constexpr (kOwn<decltype(&Unit::NAME), decltype(&AlgUtilsACCUnit::NAME)>) { \
    unit->supportedOps[ID] = 1;                                                  \
  }
#include "algutils/include/inner/algutils/operations.def"
  return unit;
}

template <class Unit>
AlgUtilsACCUnit *makeEngine(AlgUtilsUnitContext *context) {
  auto *const unit = static_cast<Unit *>(make<Unit>(context));
  if (unit) unit->init(context);
  return unit;
}

}  // namespace

int IAlgUtils::set_stream(void *) {
  return -1;
}

AlgUtilsACCUnit *AlgUtilsACCUnit::create(uint32_t type, AlgUtilsUnitContext *context) {
  switch (type) {
    case ACC_UNIT_C:
      return make<AlgUtilsACCUnit>(context);
    case ACC_UNIT_ARM:
      return make<AlgUtilsACCUnit_ARM>(context);
    case ACC_UNIT_NVT_NUE2:
      return makeEngine<AlgUtilsACCUnit_NVT_NUE2>(context);
    case ACC_UNIT_NVT_IVE:
      return makeEngine<AlgUtilsACCUnit_NVT_IVE>(context);
    default:
      ALG_LOG_WARN("not support accunit:%d\n", static_cast<int>(type));
      return nullptr;
  }
}

void AlgUtilsACCUnit::destroy(AlgUtilsACCUnit *unit) {
  yra::heapDelete(unit);
}

// During a base destructor the derived part is already gone, so this call runs the version that
// AlgUtilsACCUnit sees.
AlgUtilsACCUnit::~AlgUtilsACCUnit() {
  if (dictionary) DictDestroy();
}

int AlgUtilsACCUnit::get_opt_info(std::string &) {
  return 0;
}

int AlgUtilsACCUnit::set_test_mode(uint32_t) {
  return 0;
}

int AlgUtilsACCUnit::test_algutils(int i) {
  printf("[AlgUtilsACCUnit_C::%s] i:%d\n", __func__, i);
  return 0;
}

const ImplementedOpMap &AlgUtilsACCUnit::get_implemented_ops() const {
  static const yra::Immortal<ImplementedOpMap> ops(implementedOps<AlgUtilsACCUnit>());
  return *ops;
}

const ImplementedOpMap &AlgUtilsACCUnit_ARM::get_implemented_ops() const {
  static const yra::Immortal<ImplementedOpMap> ops(implementedOps<AlgUtilsACCUnit_ARM>());
  return *ops;
}

const ImplementedOpMap &AlgUtilsACCUnit_NVT_NUE2::get_implemented_ops() const {
  static const yra::Immortal<ImplementedOpMap> ops(implementedOps<AlgUtilsACCUnit_NVT_NUE2>());
  return *ops;
}

const ImplementedOpMap &AlgUtilsACCUnit_NVT_IVE::get_implemented_ops() const {
  static const yra::Immortal<ImplementedOpMap> ops(implementedOps<AlgUtilsACCUnit_NVT_IVE>());
  return *ops;
}

// Slot 0 is the portable unit's and slot 1 the ARM unit's. Any other type shares slot 2, so both
// NVT units use one registry.
ParamCheckerRegistry &GetParamCheckerRegistry(int unitType) {
  static yra::Immortal<ParamCheckerRegistry> registries[3];
  return *registries[unitType == ACC_UNIT_C ? 0 : unitType == ACC_UNIT_ARM ? 1 : 2];
}
