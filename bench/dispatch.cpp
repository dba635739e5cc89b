// What a call through a bound utility handle costs before its kernel begins, beside a call of the kernel itself.
#include <chrono>
#include <cstdio>

#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "sdk/core/heap.h"

namespace {

// Both kernels only count, and noinline keeps a real call in each measurement. LoG answers -1
// unless the unit is ACC_UNIT_C, so the units before it refuse the work; a refusal is counted as
// well.
class IdleUnit : public AlgUtilsACCUnit {
 public:
  IdleUnit(AlgUtilsUnitContext *context, AccUnitType type) : AlgUtilsACCUnit(context, type, "idle") {}

  __attribute__((noinline)) int MaskHideOut(const kepo_matrix_t *, uint32_t num, kepo_matrix_t, kepo_matrix_t *,
                                            const kepo_matrix_t *, uint32_t, const float *, uint32_t, kepo_matrix_t) {
    calls += num;
    return 0;
  }
  __attribute__((noinline)) int LoG(const kepo_matrix_t *, uint32_t num, kepo_matrix_t *, kepo_matrix_t *,
                                    zqyra_alg_utils_blur_param_tag *, zqyra_alg_utils_laplace_param_tag *) {
    calls += num;
    return unitType == ACC_UNIT_C ? 0 : -1;
  }

  uint64_t calls = 0;
};

// The units of the chip, of which the last does the work.
class Handle : public AlgUtilsPlatform {
 public:
  Handle() : AlgUtilsPlatform("NOVATEK") {
    // The order matters: ACC_UNIT_C comes last, so a call that tries the units in turn meets three
    // refusals first.
    for (const AccUnitType type : {ACC_UNIT_NVT_NUE2, ACC_UNIT_NVT_IVE, ACC_UNIT_ARM, ACC_UNIT_C}) {
      units_.emplace_back(yra::heapNew<IdleUnit>(&context_, type));
      units_.back()->supportedOps[operation::LoG::id] = 1;
    }
    lazy_bind_MaskHideOut();
    lazy_bind_LoG();
    for (auto &unit : units_) {
      // The slot wants a pointer to a member of the base class. The cast holds because every unit
      // in this handle is an IdleUnit, on which last() relies too.
      unit->operationSlots.MaskHideOut = static_cast<decltype(OperationSlots::MaskHideOut)>(&IdleUnit::MaskHideOut);
      unit->operationSlots.LoG = static_cast<decltype(OperationSlots::LoG)>(&IdleUnit::LoG);
    }
  }
  IdleUnit &last() { return static_cast<IdleUnit &>(*units_.back()); }

 private:
  AlgUtilsUnitContext context_;
};

// The type of the callable is a template parameter, so no std::function adds its own indirect
// call. The clock is read once around 5 million calls, which spreads its cost to almost nothing,
// and the best of five averages is printed.
template <class F>
void measure(const char *what, F call) {
  constexpr int kCalls = 5'000'000;
  double best = 1e9;
  for (int run = 0; run < 5; ++run) {
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < kCalls; ++i) call();
    const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - begin;
    best = std::min(best, elapsed.count() / kCalls);
  }
  printf("%-44s %6.1f ns\n", what, best);
}

}  // namespace

int main() {
  Handle handle;
  IdleUnit &unit = handle.last();
  measure("the kernel alone", [&] { unit.MaskHideOut(nullptr, 1, nullptr, nullptr, nullptr, 0, nullptr, 0, nullptr); });
  measure("one unit, nine arguments",
          [&] { handle.MaskHideOut(nullptr, 1, nullptr, nullptr, nullptr, 0, nullptr, 0, nullptr); });
  measure("four units in turn, the last takes it", [&] { handle.LoG(nullptr, 1, nullptr, nullptr, nullptr, nullptr); });
  // The binding stays with the handle, so the measurement of all four units has to come before it.
  handle.bind_accunit_type(operation::LoG::id, ACC_UNIT_C);
  measure("the same, bound to that unit", [&] { handle.LoG(nullptr, 1, nullptr, nullptr, nullptr, nullptr); });
  // The status is 0 once the last unit has been called. Reading the counter here also gives the
  // kernels' work a visible use.
  return unit.calls == 0;
}
