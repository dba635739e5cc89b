// Accelerator units: one object for each back end of a utility handle, with a kernel for every utility operation.
//
// A kernel is a member function in a file of its own, with the parameters that operations.def gives it:
//
//   int AlgUtilsACCUnit::ArgMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t axis) { ... }
//
// Nothing else needs to know of the file; without it the library does not link.
//
// A kernel that cannot do a call answers other than 0, and the next unit gets the whole call: so it tests the whole
// batch before it writes anything, and walks through it with the loops of common/batch.h, which see to it that no unit
// repeats what another has done in place. A unit runs one kernel at a time.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "algutils/include/inner/algutils/IAlgUtils.h"
#include "algutils/include/kepo_owner.h"

struct nlp_dict;

enum AccUnitType : uint32_t {
  ACC_UNIT_C = 0,
  ACC_UNIT_ARM = 1,
  ACC_UNIT_NVT_NUE2 = 24,
  ACC_UNIT_NVT_IVE = 55,
};

// By kernel name: whether a unit class has a kernel of its own.
using ImplementedOpMap = std::map<std::string, bool>;

// What the units of a handle know of it.
struct AlgUtilsUnitContext {
  kepo_grv_platform_config_t platform_config{};
  std::string handle_name;
  zqyra_utils_mem_hndl_s *mem_handle = nullptr;  // may be null
};

// The base of all units, and itself the portable one.
class AlgUtilsACCUnit : public IAlgUtils {
 public:
  explicit AlgUtilsACCUnit(AlgUtilsUnitContext *context) : AlgUtilsACCUnit(context, ACC_UNIT_C, "C") {}
  ~AlgUtilsACCUnit() override;
  AlgUtilsACCUnit(const AlgUtilsACCUnit &) = delete;
  AlgUtilsACCUnit &operator=(const AlgUtilsACCUnit &) = delete;

  // Null for a type that no class has. The context must outlive the unit.
  static AlgUtilsACCUnit *create(uint32_t type, AlgUtilsUnitContext *context);
  static void destroy(AlgUtilsACCUnit *unit);

  int get_opt_info(std::string &out) override;
  int set_test_mode(uint32_t flag) override;
  int test_algutils(int i) override;

  virtual const ImplementedOpMap &get_implemented_ops() const;
  // Run around every kernel call.
  virtual void pre_call() {}
  virtual void post_call() {}

  // Scratch memory, kept from call to call and never shrinking. Its content is lost when it grows.
  // update_kepo_buffer makes scratch_buffer hold so many bytes; 0, or the status of the failed creation. The
  // memory is taken at the first access, which may still fail.
  int update_kepo_buffer(uint64_t size);
  uint8_t *update_vector_buffer(uint64_t size);  // throws when there is no memory; the dispatcher makes that -1
  // Both steps that a kernel needs of scratch_buffer: room for so many elements, and their address; null when there is
  // no memory.
  template <class T>
  T *scratch(uint64_t count) {
    return count <= UINT64_MAX / sizeof(T) ? static_cast<T *>(scratchBytes(count * sizeof(T))) : nullptr;
  }

  // The portable kernels.
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) int NAME PARAMETERS;
#include "algutils/include/inner/algutils/operations.def"

  const AccUnitType unitType;
  const std::string unitName;
  AlgUtilsUnitContext *const unitContext;

  struct CallStatistics {
    uint64_t calls = 0;
    double elapsedMs = 0;
  };
  CallStatistics callStatistics[kOpIdCount];

  yra::OwnedBuffer scratch_buffer;
  std::vector<uint8_t> scratch_vector;
  nlp_dict *dictionary = nullptr;  // of the dictionary kernels; released through DictDestroy

 protected:
  AlgUtilsACCUnit(AlgUtilsUnitContext *context, AccUnitType type, const char *name)
      : unitType(type), unitName(name), unitContext(context) {}

 private:
  void *scratchBytes(uint64_t size);
};

// ALG_KERNEL_OF_<class>(units, text): the text, when a row of operations.def names the class among its units.
#define ALG_KERNEL_OF_ARM(UNITS, ...) ALG_KERNEL_OF_ARM_##UNITS(__VA_ARGS__)
#define ALG_KERNEL_OF_ARM_C(...)
#define ALG_KERNEL_OF_ARM_ARM(...) __VA_ARGS__
#define ALG_KERNEL_OF_ARM_ARM_NUE2(...) __VA_ARGS__
#define ALG_KERNEL_OF_ARM_ARM_IVE(...) __VA_ARGS__
#define ALG_KERNEL_OF_ARM_IVE(...)
#define ALG_KERNEL_OF_NUE2(UNITS, ...) ALG_KERNEL_OF_NUE2_##UNITS(__VA_ARGS__)
#define ALG_KERNEL_OF_NUE2_C(...)
#define ALG_KERNEL_OF_NUE2_ARM(...)
#define ALG_KERNEL_OF_NUE2_ARM_NUE2(...) __VA_ARGS__
#define ALG_KERNEL_OF_NUE2_ARM_IVE(...)
#define ALG_KERNEL_OF_NUE2_IVE(...)
#define ALG_KERNEL_OF_IVE(UNITS, ...) ALG_KERNEL_OF_IVE_##UNITS(__VA_ARGS__)
#define ALG_KERNEL_OF_IVE_C(...)
#define ALG_KERNEL_OF_IVE_ARM(...)
#define ALG_KERNEL_OF_IVE_ARM_NUE2(...)
#define ALG_KERNEL_OF_IVE_ARM_IVE(...) __VA_ARGS__
#define ALG_KERNEL_OF_IVE_IVE(...) __VA_ARGS__

// Vector kernels of the processor.
class AlgUtilsACCUnit_ARM : public AlgUtilsACCUnit {
 public:
  explicit AlgUtilsACCUnit_ARM(AlgUtilsUnitContext *context) : AlgUtilsACCUnit(context, ACC_UNIT_ARM, "ARM") {}
  const ImplementedOpMap &get_implemented_ops() const override;

#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  ALG_KERNEL_OF_ARM(UNITS, int NAME PARAMETERS;)
#include "algutils/include/inner/algutils/operations.def"
};

// The chip's pre-processing engine. Platform start-up opens the engines, so the two units have nothing to do in init
// and deinit.
class AlgUtilsACCUnit_NVT_NUE2 : public AlgUtilsACCUnit {
 public:
  explicit AlgUtilsACCUnit_NVT_NUE2(AlgUtilsUnitContext *context)
      : AlgUtilsACCUnit(context, ACC_UNIT_NVT_NUE2, "NVT_NUE2") {}
  ~AlgUtilsACCUnit_NVT_NUE2() override { deinit(); }
  int init(AlgUtilsUnitContext *) { return 0; }
  int deinit() { return 0; }
  const ImplementedOpMap &get_implemented_ops() const override;

#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  ALG_KERNEL_OF_NUE2(UNITS, int NAME PARAMETERS;)
#include "algutils/include/inner/algutils/operations.def"
};

// The chip's image engine.
class AlgUtilsACCUnit_NVT_IVE : public AlgUtilsACCUnit {
 public:
  explicit AlgUtilsACCUnit_NVT_IVE(AlgUtilsUnitContext *context)
      : AlgUtilsACCUnit(context, ACC_UNIT_NVT_IVE, "NVT_IVE") {}
  ~AlgUtilsACCUnit_NVT_IVE() override { deinit(); }
  int init(AlgUtilsUnitContext *) { return 0; }
  int deinit() { return 0; }
  const ImplementedOpMap &get_implemented_ops() const override;

#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) \
  ALG_KERNEL_OF_IVE(UNITS, int NAME PARAMETERS;)
#include "algutils/include/inner/algutils/operations.def"
};
