#include "algutils/src/algutils/common/filter/histogram.h"

namespace yra::filter {
namespace {

// Neighbouring pixels are often equal, and one counter would make each wait for the one before.
constexpr int kTables = 4;
using Tables = uint32_t[kTables][256];

template <class Weight>
void countRow(const uint8_t *row, int64_t cols, int64_t step, const Weight &weight, Tables &tables) {
  int64_t x = 0;
  while (x + (kTables - 1) * step < cols) {
    for (int k = 0; k < kTables; ++k, x += step) tables[k][row[x]] += weight(x);
  }
  for (; x < cols; x += step) tables[0][row[x]] += weight(x);
}

}  // namespace

Histogram countLevels(const GreyView &picture, const GreyView &mask, int64_t colStep, int64_t rowStep) {
  Tables tables = {};
  const auto one = [](int64_t) { return 1; };
  for (int64_t y = 0; y < picture.rows(); y += rowStep) {
    if (mask) {
      const auto chosen = [row = mask.row(y)](int64_t x) { return row[x] != 0; };
      countRow(picture.row(y), picture.cols(), colStep, chosen, tables);
    } else if (colStep == 1) {
      countRow(picture.row(y), picture.cols(), 1, one, tables);  // a loop of its own, without multiplications
    } else {
      countRow(picture.row(y), picture.cols(), colStep, one, tables);
    }
  }
  Histogram counts{};
  for (const auto &table : tables) {
    for (size_t level = 0; level < counts.size(); ++level) counts[level] += table[level];
  }
  return counts;
}

}  // namespace yra::filter
