// The utility handle. It knows its accelerator units, binds each operation to their kernels at its first use, and
// chooses who runs a call.
//
// One thread at a time uses a handle; different handles have nothing in common but constant tables.
#pragma once

#include <cstdint>
#include <exception>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

// What the dispatchers need of a row of operations.def.
namespace operation {
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  struct NAME {                                                             \
    static constexpr int id = ID;                                           \
    static constexpr const char *method = #NAME;                            \
    static constexpr auto slot = &OperationSlots::NAME;                     \
  };
#include "algutils/include/inner/algutils/operations.def"
}  // namespace operation

class AlgUtilsPlatform : public IAlgUtils {
 public:
  // Null when there is no memory. An accelerator or a memory handle that cannot be made is no failure.
  static AlgUtilsPlatform *create(const zqyra_alg_utils_create_param_tag *param);
  static void destroy(AlgUtilsPlatform *platform);
  ~AlgUtilsPlatform() override;
  AlgUtilsPlatform(const AlgUtilsPlatform &) = delete;
  AlgUtilsPlatform &operator=(const AlgUtilsPlatform &) = delete;

  // Appends a table of comma-separated values: which unit has a kernel of its own for which operation.
  int get_opt_info(std::string &out) override;
  // While the flag is not 0, operations return the type of the unit that ran them in place of 0.
  int set_test_mode(uint32_t flag) override;
  int test_algutils(int i) override;

  // Has a unit run an operation, or be the first to try it. Of two bindings the later holds.
  virtual int bind_accunit_type(int opId, int unitType);
  virtual int set_accunit(const char *opName, const char *unitName);
  virtual bool is_accunit_enabled(const zqyra_alg_utils_create_param_tag *param, uint32_t unitType) const;

  // How many calls were served. A null name stands for all operations, or for all units.
  int get_accunit_run_stat(const char *opName, const char *unitName) const;

  // The unit that runs an operation of single dispatch; null for an op id above 98.
  AlgUtilsACCUnit *get_accunit(int opId) const;
  zqyra_utils_mem_hndl_s *memHandle() const { return context_.mem_handle; }

  // The matrices through which a turn by angle hands its planes to the warp. They are kept so that a call need not make
  // them; they own no memory, and their addresses mean nothing after the call.
  struct TurnMatrices {
    yra::OwnedMatrix src, map, dst;
  };
  TurnMatrices turnMatrices;

  // One method for each operation, and one that only binds it, for operations that are later called on a unit.
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  int NAME PARAMETERS;                                                      \
  void lazy_bind_##NAME();
#include "algutils/include/inner/algutils/operations.def"

  // Dispatchers. This one calls one unit, and passes its failures on.
  template <class Operation, class... Args>
  int accunit_call(Args... args) {
    AlgUtilsACCUnit &unit = *get_accunit(Operation::id);
    const int status = callKernel<Operation>(unit, args...);
    flush_run_statistic(unit, Operation::id);
    return status < 0 ? status : successOf(unit);
  }

  // This one tries units until a kernel returns 0.
  template <class Operation, class... Args>
  int tryall_accunit_call(Args... args) {
    Candidates candidates(*this, Operation::id);
    while (AlgUtilsACCUnit *const unit = candidates.next()) {
      if (callKernel<Operation>(*unit, args...) != 0) continue;
      flush_run_statistic(*unit, Operation::id);
      return successOf(*unit);
    }
    return allUnitsFailed(Operation::method);
  }

  // Stands for the operations that only run on the unit that made their first argument.
  template <class Operation, class... Args>
  int handle_bound_stub(Args...) {
    return -1;
  }

 protected:
  struct UnitDeleter {
    void operator()(AlgUtilsACCUnit *unit) const { AlgUtilsACCUnit::destroy(unit); }
  };
  using Units = std::vector<std::unique_ptr<AlgUtilsACCUnit, UnitDeleter>>;
  using Bindings = std::map<int, std::vector<int>>;  // of an op id: numbers that name units, first choice first

  explicit AlgUtilsPlatform(const char *name) : platformName_(name) {}

  // The units by their types, in order of preference; the bindings by unit type.
  void init(const zqyra_alg_utils_create_param_tag *param, const std::vector<uint32_t> &unitTypes,
            const Bindings &bindings);

  Units units_;

 private:
  // The units that may run an operation of try-all dispatch, in turn: those bound to it, then all that are fit for it,
  // among them every portable one. Each comes once, and none after one that has overwritten a source and failed.
  class Candidates {
   public:
    Candidates(const AlgUtilsPlatform &platform, int opId);
    AlgUtilsACCUnit *next();

   private:
    const Units &units_;
    const int opId_;
    const uint32_t spoiltCalls_;
    const std::vector<int> *bound_;
    size_t nextBound_ = 0;
    size_t nextUnit_ = 0;
    uint32_t tried_ = 0;  // one bit for each position; a handle has a handful of units
  };

  template <class Operation, class... Args>
  int callKernel(AlgUtilsACCUnit &unit, Args... args) {
    if (time_avgnum_ != 0) startClock();
    unit.pre_call();
    int status;
    try {
      status = (unit.*(unit.operationSlots.*Operation::slot))(args...);
    } catch (const std::exception &exception) {
      status = kernelThrew(Operation::method, exception);
    }
    unit.post_call();
    return status;
  }

  int successOf(const AlgUtilsACCUnit &unit) const {
    return testMode_ ? static_cast<int>(unit.unitType) : 0;
  }
  int allUnitsFailed(const char *method) const;
  int kernelThrew(const char *method, const std::exception &exception) const;

  // What each unit class runs of one operation: its own kernel, or the one that it inherits.
  template <class Member>
  struct KernelsByClass {
    Member c, arm, nue2, ive;
  };

  // Binders, one for each operation: they fill its slot of the handle and of every unit.
  template <class Member>
  void bind(Member OperationSlots::*slot, Member dispatcher, Member none, const KernelsByClass<Member> &kernels);
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) void bind_##NAME();
#include "algutils/include/inner/algutils/operations.def"

  void deinit();

  void startClock();
  void flush_run_statistic(AlgUtilsACCUnit &unit, int opId);
  void print_run_statistic() const;
  void print_run_time_average() const;

  int positionOfType(uint32_t unitType) const;  // -1: no such unit
  int positionOfName(const char *unitName) const;

  const std::string platformName_;
  Bindings bindings_;  // by position in units_; no list is empty
  AlgUtilsUnitContext context_;
  bool ownMemHandle_ = false;
  uint32_t testMode_ = 0;
  uint32_t run_stat_ = 0;
  int32_t time_avgnum_ = 0;
  uint32_t callCounter_ = 0;
  double callStartMs_ = 0;
  alignas(16) char stopwatch_[320] = {};
};

// Without accelerators: the portable unit alone.
class AlgUtilsPlatform_NONE : public AlgUtilsPlatform {
 public:
  AlgUtilsPlatform_NONE() : AlgUtilsPlatform("NONE") {}
};

// The chip: its engines, the processor's vector unit and the portable one, as the platform configuration enables them.
class AlgUtilsPlatform_NOVATEK : public AlgUtilsPlatform {
 public:
  AlgUtilsPlatform_NOVATEK() : AlgUtilsPlatform("NOVATEK") {}
  bool is_accunit_enabled(const zqyra_alg_utils_create_param_tag *param, uint32_t unitType) const override;
};
