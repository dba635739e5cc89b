// Counting grey levels.
#pragma once

#include <array>

#include "algutils/include/records/filter.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

using Histogram = std::array<uint32_t, 256>;

// Neighbouring pixels are often equal, and one counter would make each wait for the one before.
constexpr int kLevelTables = 4;
using LevelTables = uint32_t[kLevelTables][256];

// Counts every step-th pixel of a row, each in any one of the tables. The mask may be null.
using CountRow = void (*)(const uint8_t *row, const uint8_t *mask, int64_t cols, int64_t step, LevelTables &tables);
void countRow(const uint8_t *row, const uint8_t *mask, int64_t cols, int64_t step, LevelTables &tables);

// Of every colStep-th column in every rowStep-th row, from the first on, where the mask is not 0. The mask is of the
// picture's size, or without an address.
Histogram countLevels(const GreyView &picture, const GreyView &mask = {}, int64_t colStep = 1, int64_t rowStep = 1,
                      CountRow count = countRow);

// The whole of calc_hist. 0, -1 without access, or -2.
int fillHistograms(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                   const kepo_matrix_t *histograms, const zqyra_alg_utils_calchist_info_tag *ctrl, CountRow count);

}  // namespace yra::filter
