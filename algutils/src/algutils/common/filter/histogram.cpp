/*
 * Counts the grey levels of a batch of pictures, each into its own row of 256 bins. For a picture,
 * the windows are checked first, then the chosen rows go one by one through the row counter that
 * the caller passed in. It spreads its counts over several tables, which are added up at the end
 * and stored as 32-bit elements.
 */
#include "algutils/src/algutils/common/filter/histogram.h"

#include "algutils/include/alg_log.h"

namespace yra::filter {
namespace {

template <class Weight>
void addWeights(const uint8_t *row, int64_t cols, int64_t step, const Weight &weight, LevelTables &tables) {
  int64_t x = 0;
  // A round takes one pixel per table, so its last one must still lie in the row. With 10 columns
  // and a step of 3, columns 0, 3, 6 and 9 make a round; with 9 columns none fits, and the loop
  // below counts 0, 3 and 6 in the first table.
  while (x + (kLevelTables - 1) * step < cols) {
    for (int k = 0; k < kLevelTables; ++k, x += step) tables[k][row[x]] += weight(x);
  }
  for (; x < cols; x += step) tables[0][row[x]] += weight(x);
}

// The mask may be null.
int fillHistogram(const MatrixWindow &picture, const kepo_matrix_t *mask, const MatrixWindow &bins,
                  const zqyra_alg_utils_calchist_info_tag &ctrl, CountRow count) {
  const int last = bins.ndims - 1;
  ALG_CHECK(picture.type == KEPO_MATRIX_8U && isPlane(picture));
  ALG_CHECK(bins.type == KEPO_MATRIX_32S && bins.sizes[last] == 256);
  const MatrixWindow chosen = mask ? openMatrix(*mask, Access::read, Extent::whole) : MatrixWindow{};
  if (mask) ALG_CHECK_STATUS(checkPlanes(chosen, picture));
  const Histogram counts =
      countLevels(GreyView(picture), GreyView(chosen), ctrl.uiWSampStepM, ctrl.uiHSampStepN, count);
  // Bins are placed by the step of the last dimension, so they need not lie side by side.
  for (size_t level = 0; level < counts.size(); ++level) store(bins.data + level * bins.steps[last], counts[level]);
  return 0;
}

}  // namespace

void countRow(const uint8_t *row, const uint8_t *mask, int64_t cols, int64_t step, LevelTables &tables) {
  const auto one = [](int64_t) { return 1; };
  // A masked pixel adds 0 instead of being skipped, which spares a branch that is hard to predict.
  const auto chosen = [mask](int64_t x) { return mask[x] != 0; };
  if (mask) {
    addWeights(row, cols, step, chosen, tables);
  } else if (step == 1) {
    addWeights(row, cols, 1, one, tables);  // a loop of its own, without multiplications
  } else {
    addWeights(row, cols, step, one, tables);
  }
}

Histogram countLevels(const GreyView &picture, const GreyView &mask, int64_t colStep, int64_t rowStep, CountRow count) {
  LevelTables tables = {};
  for (int64_t y = 0; y < picture.rows(); y += rowStep) {
    count(picture.row(y), mask ? mask.row(y) : nullptr, picture.cols(), colStep, tables);
  }
  Histogram counts{};
  for (const auto &table : tables) {
    for (size_t level = 0; level < counts.size(); ++level) counts[level] += table[level];
  }
  return counts;
}

int fillHistograms(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                   const kepo_matrix_t *histograms, const zqyra_alg_utils_calchist_info_tag *ctrl, CountRow count) {
  // A step of 0 would keep the loops over rows and columns from ever ending.
  ALG_CHECK(ctrl->uiWSampStepM > 0 && ctrl->uiHSampStepN > 0);
  return forEachPair(src, num, histograms, [&](const MatrixWindow &picture, const MatrixWindow &bins, uint32_t i) {
    return fillHistogram(picture, maskNum != 0 ? &entryFor(mask, maskNum, i) : nullptr, bins, *ctrl, count);
  });
}

}  // namespace yra::filter
