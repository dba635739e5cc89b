// Histograms with column steps of 1 to 3. No vector instruction counts, so this is a loop unrolled for each step.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/histogram.h"

namespace {

using namespace yra::filter;

constexpr int kGroup = 8;  // sampled columns

// Each table is an argument of its own and so has a register: from one address, every counter would cost an addition.
template <int kStep, bool kMasked>
[[gnu::noipa]] void countGroups(const uint8_t *row, const uint8_t *mask, int64_t cols, uint32_t *a, uint32_t *b,
                                uint32_t *c, uint32_t *d) {
  uint32_t *const tables[kLevelTables] = {a, b, c, d};
  for (const uint8_t *const end = row + cols; row != end; row += kGroup * kStep) {
#pragma GCC unroll 8
    for (int k = 0; k < kGroup; ++k) tables[k % kLevelTables][row[k * kStep]] += !kMasked || mask[k * kStep] != 0;
    if (kMasked) mask += kGroup * kStep;
  }
}

template <int kStep>
void countUnrolled(const uint8_t *row, const uint8_t *mask, int64_t cols, int64_t, LevelTables &tables) {
  const int64_t whole = cols - cols % (kGroup * kStep);
  const auto count = mask ? countGroups<kStep, true> : countGroups<kStep, false>;
  count(row, mask, whole, tables[0], tables[1], tables[2], tables[3]);
  countRow(row + whole, mask ? mask + whole : nullptr, cols - whole, kStep, tables);
}

// By the column step - 1.
constexpr CountRow kCounters[] = {countUnrolled<1>, countUnrolled<2>, countUnrolled<3>};

}  // namespace

int AlgUtilsACCUnit_ARM::calc_hist(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                                   kepo_matrix_t *pHistOut, zqyra_alg_utils_calchist_info_tag *ctrl) {
  const uint32_t step = ctrl->uiWSampStepM;
  if (step == 0) ALG_LOG_WARN("[AlgUtilsACCUnit_ARM::calc_hist] not support uiWSampStepM:%d\n", step);
  if (step == 0 || step > std::size(kCounters)) return -1;
  return fillHistograms(src, num, mask, maskNum, pHistOut, ctrl, kCounters[step - 1]);
}
