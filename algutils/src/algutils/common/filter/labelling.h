// Connected-component labelling by union-find over runs: the stretches of a row whose elements are not 0. A unit brings
// the scan that finds the runs.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// Writes the number of runs of each row into counts, and into bounds the first column of each run and the one behind
// its last, row after row. The step is in bytes.
using ScanRuns = void (*)(const uint8_t *src, int width, int rows, int64_t step, int32_t *counts, int16_t *bounds);

constexpr bool isLabelType(uint32_t type) {
  return type == KEPO_MATRIX_8U || type == KEPO_MATRIX_16U || type == KEPO_MATRIX_32S;
}

struct Labelling {
  ScanRuns scan;  // for the source's type, 8U or 16U
  int connectivity;
  int minArea;
};

// Numbers the regions of minArea elements or more, as many as stats has room for, and makes their records its active
// range. Smaller regions get the label 0; all other elements of the labels stay as they are. Takes the unit's scratch
// memory. 0, -1 for another label type than 8U, 16U and 32S or without memory, -2 for shapes that do not fit.
int labelRegions(AlgUtilsACCUnit &unit, kepo_matrix_t src, kepo_matrix_t labels, kepo_buffer_t stats,
                 const Labelling &how);

}  // namespace yra::filter
