// A utility handle whose units are made for a test: every kernel call is noted and answers what the test wants.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "sdk/core/heap.h"

// A unit whose kernels do no work: they return what answer() gives, and the hooks write one pair
// of brackets to the trace for each dispatched call.
class FakeUnit : public AlgUtilsACCUnit {
 public:
  FakeUnit(AlgUtilsUnitContext *context, AccUnitType type, const char *name) : AlgUtilsACCUnit(context, type, name) {}

  void pre_call() override { trace += "("; }
  void post_call() override { trace += ")"; }

  // The arguments are ignored, which is why callers may pass null. The signature has to match the
  // slot, or the cast in FakeHandle does not compile.
  int CRC32(const void *, uint64_t, uint32_t *) { return answer(); }
  int MedianBlur(const kepo_matrix_t *, uint32_t, kepo_matrix_t *, zqyra_alg_utils_medianblur_param_tag *) {
    return answer();
  }

  std::function<int()> answer = [] { return 0; };
  std::string trace;
};

class FakeHandle : public AlgUtilsPlatform {
 public:
  // What a test may vary in the creation parameters; the rest is fixed in the constructor.
  struct Settings {
    const char *platform = "NOVATEK";
    uint32_t run_stat = 0;
    uint32_t time_avgnum = 0;
  };

  FakeHandle(std::initializer_list<AccUnitType> types, Settings settings) : AlgUtilsPlatform(settings.platform) {
    // Static, so that the pointer in the parameters stays valid after the constructor returns.
    static const kepo_grv_platform_config_t config{};
    zqyra_alg_utils_create_param_tag param{};
    param.platform_config = &config;
    param.name = "fake";
    param.mem_handle = reinterpret_cast<zqyra_utils_mem_hndl_s *>(this);  // given, so never touched
    param.run_stat = settings.run_stat;
    param.time_avgnum = settings.time_avgnum;
    init(&param, {}, {});
    for (const AccUnitType type : types) {
      units_.emplace_back(yra::heapNew<FakeUnit>(&context, type, nameOf(type)));
      // C gets neither flag and is reached only as the fallback or by binding; MedianBlur is left
      // to ARM alone.
      unit(units_.size() - 1).supportedOps[operation::CRC32::id] = type != ACC_UNIT_C;
      unit(units_.size() - 1).supportedOps[operation::MedianBlur::id] = type == ACC_UNIT_ARM;
    }
    // Binding fills the slots of the units, so it comes before the fakes are put into them.
    lazy_bind_CRC32();
    lazy_bind_MedianBlur();
    for (auto &each : units_) {
      each->operationSlots.CRC32 = static_cast<decltype(OperationSlots::CRC32)>(&FakeUnit::CRC32);
      each->operationSlots.MedianBlur = static_cast<decltype(OperationSlots::MedianBlur)>(&FakeUnit::MedianBlur);
    }
  }
  explicit FakeHandle(std::initializer_list<AccUnitType> types) : FakeHandle(types, Settings()) {}

  // The cast holds because the constructor adds nothing but FakeUnit objects. The position follows
  // the order of the types given and is not checked.
  FakeUnit &unit(size_t position) { return static_cast<FakeUnit &>(*units_[position]); }

  // One call of an operation of each kind of dispatch.
  int tryAll() { return CRC32(nullptr, 0, nullptr); }
  int single() { return MedianBlur(nullptr, 0, nullptr, nullptr); }

 private:
  // Any type other than the three tested here is named NVT_IVE.
  static const char *nameOf(AccUnitType type) {
    return type == ACC_UNIT_C ? "C" : type == ACC_UNIT_ARM ? "ARM" : type == ACC_UNIT_NVT_NUE2 ? "NVT_NUE2" : "NVT_IVE";
  }

  AlgUtilsUnitContext context;
};
