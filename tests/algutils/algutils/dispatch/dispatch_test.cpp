/*
 * Runs operations on handles made of fake units and checks which unit is picked, in what order,
 * and what comes back. A test scripts the answers of the units, then calls tryAll() or single();
 * the order of the kernels is read from a string that the scripted answers share, the hooks from
 * each unit's trace, and messages from the captured log. The Binding tests look at the function
 * slots themselves, and the last test sends numbered arguments through the longest signature.
 */
#include <gtest/gtest.h>

#include "tests/algutils/algutils/dispatch/fake_units.h"
#include "tests/support/alg_log_capture.h"

namespace {

constexpr int kCrc32 = operation::CRC32::id;
constexpr int kMedianBlur = operation::MedianBlur::id;

// Has each unit note its letter when its kernel runs, then answer.
void answer(FakeHandle &handle, std::string &order, std::initializer_list<int> answers) {
  // Answers pair with units by position, and unit() does no range check, so there must be no more
  // answers than units.
  size_t position = 0;
  for (const int value : answers) {
    FakeUnit &unit = handle.unit(position++);
    // The unit and the string are held by reference and must outlive the calls; the value is
    // copied because the loop variable ends with its pass.
    unit.answer = [&order, &unit, value] {
      order += unit.unitName + " ";
      return value;
    };
  }
}

TEST(TryAll, TakesUnitsInTurnUntilOneAnswersZero) {
  const struct {
    const char *what;
    int bound;  // unit type; -1: none
    std::initializer_list<int> answers;
    const char *order;
    // In the second row NVT_IVE answers -1 and ARM answers 5, both refusals, so C is reached and
    // its 0 ends the search. In the fourth, ARM is bound and goes first; after its -1 the search
    // starts again at NVT_IVE, which answers 0.
    int result;
  } rows[] = {
      {"the first that is fit", -1, {0, 0, 0}, "NVT_IVE ", 0},
      {"a positive answer is a refusal too", -1, {-1, 5, 0}, "NVT_IVE ARM C ", 0},
      {"codes of kernels stay inside", -1, {-3, -2, 7}, "NVT_IVE ARM C ", -1},
      {"the bound one first, and once", ACC_UNIT_ARM, {0, -1, 0}, "ARM NVT_IVE ", 0},
      {"a bound portable unit, then those before it", ACC_UNIT_C, {-1, -1, -1}, "C NVT_IVE ARM ", -1},
  };
  AlgLogCapture log;
  for (const auto &row : rows) {
    // A new handle for each row keeps a binding from reaching the next one.
    FakeHandle handle{ACC_UNIT_NVT_IVE, ACC_UNIT_ARM, ACC_UNIT_C};
    std::string order;
    answer(handle, order, row.answers);
    if (row.bound >= 0) handle.bind_accunit_type(kCrc32, row.bound);
    EXPECT_EQ(handle.tryAll(), row.result) << row.what;
    EXPECT_EQ(order, row.order) << row.what;
    const std::string lines = log.take();
    // The failure line is due just when the whole call fails, not when one unit refuses and a
    // later one succeeds.
    EXPECT_EQ(lines.find(" in CRC32] TRYALL_ACCUnit_CALL failed.\n") != std::string::npos, row.result != 0) << lines;
  }
}

TEST(TryAll, TestModeTellsTheWinner) {
  FakeHandle handle{ACC_UNIT_NVT_IVE, ACC_UNIT_ARM, ACC_UNIT_C};
  // In test mode a success returns the type of the unit that did the work instead of 0.
  handle.set_test_mode(1);
  AlgLogCapture log;
  for (size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(handle.tryAll(), static_cast<int>(handle.unit(i).unitType));
    // The winner of this pass refuses from now on, so the next pass falls to the unit after it.
    // After three passes nobody is left, and -1 comes back even in test mode.
    handle.unit(i).answer = [] { return -1; };
  }
  EXPECT_EQ(handle.tryAll(), -1);
}

TEST(TryAll, PassesOverUnitsThatAreNotFit) {
  FakeHandle handle{ACC_UNIT_NVT_IVE, ACC_UNIT_C};
  // C has no support flag for CRC32 either, yet it still runs as the last resort.
  handle.unit(0).supportedOps[kCrc32] = 0;
  std::string order;
  answer(handle, order, {0, 0});
  EXPECT_EQ(handle.tryAll(), 0);
  EXPECT_EQ(order, "C ");

  order.clear();
  // Binding overrides the support flag: the flag of unit 0 is still 0 here.
  EXPECT_EQ(handle.bind_accunit_type(kCrc32, ACC_UNIT_NVT_IVE), 0);
  EXPECT_EQ(handle.tryAll(), 0);
  EXPECT_EQ(order, "NVT_IVE ") << "unless it is bound";

  // Empty braces choose the constructor with an empty list of types, so there is no unit to try.
  FakeHandle empty{};
  AlgLogCapture log;
  EXPECT_EQ(empty.tryAll(), -1);
}

TEST(Single, CallsOneUnitAndPassesItsFailureOn) {
  FakeHandle handle{ACC_UNIT_NVT_NUE2, ACC_UNIT_ARM, ACC_UNIT_C};
  std::string order;
  answer(handle, order, {0, -3, 0});
  // NVT_NUE2 is passed over because FakeHandle marks only ARM as fit for MedianBlur. The -3 comes
  // back unchanged and C is not tried, unlike in tryAll(), which turns kernel codes into -1.
  EXPECT_EQ(handle.single(), -3);
  EXPECT_EQ(order, "ARM ");

  answer(handle, order, {0, 5, 0});
  EXPECT_EQ(handle.single(), 0) << "a positive answer is a success";
  handle.set_test_mode(1);
  EXPECT_EQ(handle.single(), ACC_UNIT_ARM);
  // ARM has run three times by now: with -3, with 5, and in test mode.
  EXPECT_EQ(handle.unit(1).trace, "()()()") << "the hooks stand around each kernel";

  order.clear();
  handle.unit(1).supportedOps[kMedianBlur] = 0;
  EXPECT_EQ(handle.single(), ACC_UNIT_C);
  EXPECT_EQ(order, "C ") << "the last unit takes what no other is fit for";
  // An operation id out of range gives null rather than some unit.
  EXPECT_EQ(handle.get_accunit(99), nullptr);
}

TEST(Dispatch, AnExceptionIsTheFailureOfThatUnit) {
  FakeHandle handle{ACC_UNIT_ARM, ACC_UNIT_C};
  // The return type must be spelled out: a lambda that only throws would return void, which
  // std::function<int()> does not accept.
  handle.unit(0).answer = []() -> int { throw std::bad_alloc(); };
  AlgLogCapture log;
  EXPECT_EQ(handle.tryAll(), 0) << "the next unit did it";
  EXPECT_EQ(handle.single(), -1);
  // Both calls closed their bracket, so post_call() runs even when the kernel throws.
  EXPECT_EQ(handle.unit(0).trace, "()()");
}

TEST(Binding, HappensAtTheFirstUse) {
  FakeHandle handle{ACC_UNIT_NVT_IVE, ACC_UNIT_ARM, ACC_UNIT_C};
  EXPECT_EQ(handle.operationSlots.Blur, nullptr);
  EXPECT_EQ(handle.unit(0).operationSlots.Blur, nullptr);
  // One call fills the slot of the handle and those of its units.
  handle.lazy_bind_Blur();
  EXPECT_NE(handle.operationSlots.Blur, nullptr);
  // The engine has no blur of its own and gets the portable one.
  EXPECT_EQ(handle.unit(0).operationSlots.Blur, handle.unit(2).operationSlots.Blur);
  EXPECT_NE(handle.unit(1).operationSlots.Blur, handle.unit(2).operationSlots.Blur);
}

TEST(Binding, OperationsOfAnObjectNeverRunOnTheHandle) {
  FakeHandle handle{ACC_UNIT_C};
  AlgLogCapture log;
  EXPECT_EQ(handle.DestroyDewarpMap(nullptr), -1);
  EXPECT_EQ(log.take(), "");
  EXPECT_NE(handle.unit(0).operationSlots.DestroyDewarpMap, nullptr) << "but the units have them";
}

TEST(Binding, AHandleOfAnUnknownPlatformHasNoOperations) {
  // The unit has working kernels, but the platform name decides whether the handle gets
  // operations.
  FakeHandle handle({ACC_UNIT_C}, {"ELSEWHERE"});
  AlgLogCapture log;
  // The second pass shows that the failure is reported at each call, not just at the first.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(handle.tryAll(), -1);
    const std::string line = log.take();
    EXPECT_NE(line.find(" in CRC32] Incorrect function pointer\n"), std::string::npos) << line;
  }
  // At this level the message is muted while the result stays -1. The level outlives the handle,
  // so the earlier one is put back below.
  const uint32_t before = ZQYRA_ALG_Log_SetModuleLevel("Vorpane", 1);
  EXPECT_EQ(handle.tryAll(), -1);
  EXPECT_EQ(log.take(), "");
  ZQYRA_ALG_Log_SetModuleLevel("Vorpane", before);
}

// The kernel with the most arguments.
class MaskUnit : public AlgUtilsACCUnit {
 public:
  using AlgUtilsACCUnit::AlgUtilsACCUnit;
  int MaskHideOut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask, kepo_matrix_t *dst,
                  const kepo_matrix_t *ref, uint32_t refNum, const float *refValue, uint32_t refValueNum,
                  kepo_matrix_t maskValue) {
    const auto address = [](const void *pointer) { return reinterpret_cast<uintptr_t>(pointer); };
    const uintptr_t values[] = {address(src),      num,         address(mask),     address(dst), address(ref), refNum,
                                address(refValue), refValueNum, address(maskValue)};
    // Each argument carries its own position, so a swapped, dropped or truncated one shows up as a
    // wrong number.
    for (uintptr_t i = 0; i < std::size(values); ++i) EXPECT_EQ(values[i], i + 1);
    return -7;
  }
};

class MaskHandle : public AlgUtilsPlatform {
 public:
  MaskHandle() : AlgUtilsPlatform("NONE") {
    units_.emplace_back(yra::heapNew<MaskUnit>(&context));
    // The unit must be in place before binding, which fills its slots; the test kernel is put in
    // afterwards so that it replaces the bound one.
    lazy_bind_MaskHideOut();
    units_[0]->operationSlots.MaskHideOut = static_cast<decltype(OperationSlots::MaskHideOut)>(&MaskUnit::MaskHideOut);
  }

 private:
  AlgUtilsUnitContext context;
};

TEST(Dispatch, ArgumentsReachTheKernelAsTheyAre) {
  MaskHandle handle;
  // These pointers are only numbers and must never be dereferenced.
  const auto at = [](uintptr_t number) { return reinterpret_cast<kepo_matrix_t *>(number); };
  const auto matrix = [](uintptr_t number) { return reinterpret_cast<kepo_matrix_t>(number); };
  EXPECT_EQ(handle.MaskHideOut(at(1), 2, matrix(3), at(4), at(5), 6, reinterpret_cast<float *>(7), 8, matrix(9)), -7);
}

}  // namespace
