// The methods and binders of the operations, from the rows of operations.def.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"

namespace {

// Says which dispatcher template of AlgUtilsPlatform goes into the platform's slot. Each row of
// operations.def picks one at compile time.
enum Dispatch { SINGLE, TRY_ALL, BOUND };

// The dispatcher of an operation, as the type of its slot asks for it.
template <class Operation, Dispatch dispatch, class... Args>
auto dispatcherOf(int (IAlgUtils::*const OperationSlots::*)(Args...)) {
  using Member = int (IAlgUtils::*)(Args...);
  // Args come from the slot's own type, so the dispatcher is instantiated with exactly the
  // parameters of the operation. The cast turns a member of AlgUtilsPlatform into a member of its
  // base IAlgUtils; such a pointer may only be called on an object that really is an
  // AlgUtilsPlatform.
  if constexpr (dispatch == SINGLE) return static_cast<Member>(&AlgUtilsPlatform::accunit_call<Operation, Args...>);
  if constexpr (dispatch == TRY_ALL) {
    return static_cast<Member>(&AlgUtilsPlatform::tryall_accunit_call<Operation, Args...>);
  }
  if constexpr (dispatch == BOUND) return static_cast<Member>(&AlgUtilsPlatform::handle_bound_stub<Operation, Args...>);
}

// The operation's name stands in for the function name in the log entry, which tells apart the
// many operations that end here.
int noImplementation(const char *method) {
  const yra::Where as{method, __LINE__};
  ALG_LOG_ERR_AT(as, "Incorrect function pointer\n");
  return -1;
}

}  // namespace

// Fills the slot of one operation in the platform and in its units. A call on the platform first
// runs lazy_bind_, which comes here only while the platform's slot is null, and then
// IAlgUtils::NAME calls what the slot holds. Since the slot is set even when there is no
// implementation, later calls skip the binding. The units bound are those in units_ at that
// moment, so they must be in place before the first call of an operation.
template <class Member>
void AlgUtilsPlatform::bind(Member OperationSlots::*slot, Member dispatcher, Member none,
                            const KernelsByClass<Member> &kernels) {
  // On a platform with another name the slot gets the operation's own IAlgUtils method. That
  // method recognises itself in the slot and returns -1 instead of calling itself without end.
  const bool known = platformName_ == "NOVATEK" || platformName_ == "NONE";
  operationSlots.*slot = known ? dispatcher : none;
  for (const auto &unit : units_) {
    // A reference into the unit's slot, so the assignments below change the unit itself.
    Member &kernel = unit->operationSlots.*slot;
    // The kernel must belong to the class the unit really has, because the cast to a base member
    // pointer hides the class from the compiler. A new unit type needs a case here and a kernel in
    // the list that the macro builds.
    switch (unit->unitType) {
      case ACC_UNIT_C:
        kernel = kernels.c;
        break;
      case ACC_UNIT_ARM:
        kernel = kernels.arm;
        break;
      case ACC_UNIT_NVT_NUE2:
        kernel = kernels.nue2;
        break;
      case ACC_UNIT_NVT_IVE:
        kernel = kernels.ive;
        break;
      default:
        // A unit of another type gets the marker too, so calling the operation on it logs an error
        // and returns -1.
        kernel = none;
    }
  }
}

// A slot that holds the method of its own operation marks that there is no implementation.
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS)                                           \
  int IAlgUtils::NAME PARAMETERS {                                                                                    \
    const auto member = operationSlots.NAME;                                                                          \
    if (!member || member == &IAlgUtils::NAME) return noImplementation(#NAME);                                        \
    return (this->*member) ARGUMENTS;                                                                                 \
  }                                                                                                                   \
  int AlgUtilsPlatform::NAME PARAMETERS {                                                                             \
    lazy_bind_##NAME();                                                                                               \
    return IAlgUtils::NAME ARGUMENTS;                                                                                 \
  }                                                                                                                   \
  void AlgUtilsPlatform::lazy_bind_##NAME() {                                                                         \
    if (!operationSlots.NAME) bind_##NAME();                                                                          \
  }                                                                                                                   \
  void AlgUtilsPlatform::bind_##NAME() {                                                                              \
    using Member = decltype(OperationSlots::NAME);                                                                    \
    bind<Member>(                                                                                                     \
        &OperationSlots::NAME, dispatcherOf<operation::NAME, DISPATCH>(&OperationSlots::NAME), &IAlgUtils::NAME,      \
        {static_cast<Member>(&AlgUtilsACCUnit::NAME), static_cast<Member>(&AlgUtilsACCUnit_ARM::NAME),                \
         static_cast<Member>(&AlgUtilsACCUnit_NVT_NUE2::NAME), static_cast<Member>(&AlgUtilsACCUnit_NVT_IVE::NAME)}); \
  }
#include "algutils/include/inner/algutils/operations.def"
