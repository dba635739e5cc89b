#include "algutils/src/algutils/common/filter/labelling.h"

#include <numeric>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::filter {
namespace {

using Record = zqyra_alg_utils_CCL_output_label_info_t;

// The part of a record that is written. While the labels are painted, 0 marks a small region.
struct Region {
  int32_t label;
  int16_t left, top, right, bottom;
  int32_t area;
};
static_assert(sizeof(Region) == offsetof(Record, reserved));

constexpr int32_t kUnlabelled = -1;

template <class T>
int32_t countRuns(const MatrixView<const T> &src) {
  int32_t total = 0;
  for (int y = 0, cols = src.cols(); y < src.rows(); ++y) {
    const T *const row = src.row(y);
    uint16_t runs = row[0] != 0;
    for (int x = 1; x < cols; ++x) runs += (row[x] != 0) & (row[x - 1] == 0);
    total += runs;
  }
  return total;
}

// The runs of a picture in raster order. Of each region one run is the root, and regions are numbered by their roots.
class Runs {
 public:
  bool scan(AlgUtilsACCUnit &unit, const MatrixWindow &src, ScanRuns scanRuns) {
    rows_ = src.sizes[0];
    total_ = src.type == KEPO_MATRIX_8U ? countRuns(GreyView(src)) : countRuns(MatrixView<const uint16_t>(src));
    if (!takeScratch(unit, span(counts_, rows_), span(bounds_, 2 * total_), span(parents_, total_),
                     span(regions_, total_))) {
      return false;
    }
    scanRuns(src.data, src.sizes[1], rows_, src.steps[0], counts_, bounds_);
    std::iota(parents_, parents_ + total_, 0);
    return true;
  }

  // Runs of neighbouring rows touch when they share so many columns: 1, or 0 for a corner. The region of the upper run
  // takes in that of the lower one.
  void join(int shared) {
    for (int32_t y = 0, upper = 0; y + 1 < rows_; ++y) {
      const int32_t upperEnd = upper + counts_[y], lowerEnd = upperEnd + counts_[y + 1];
      for (int32_t lower = upperEnd; upper < upperEnd; ++upper) {
        while (lower < lowerEnd && end(lower) - shared < start(upper)) ++lower;
        const int32_t root = rootOf(upper);
        for (int32_t run = lower; run < lowerEnd && start(run) <= end(upper) - shared; ++run) {
          parents_[rootOf(run)] = root;
        }
      }
    }
  }

  // From here on each run's parent is its root.
  void measure() {
    for (int32_t run = 0; run < total_; ++run) {
      if (parents_[run] == run) regions_[run] = {kUnlabelled, INT16_MAX, INT16_MAX, 0, 0, 0};
    }
    for (int32_t y = 0, run = 0; y < rows_; ++y) {
      // Neighbouring runs of one region are added to it together.
      for (const int32_t rowEnd = run + counts_[y]; run < rowEnd;) {
        const int32_t first = run, root = rootOf(run);
        int32_t area = 0;
        do {
          parents_[run] = root;
          area += end(run) - start(run);
        } while (++run < rowEnd && parents_[parents_[run]] == root);
        Region &region = regions_[root];
        region.left = std::min(region.left, start(first));
        region.right = std::max(region.right, end(run - 1));
        region.top = std::min<int16_t>(region.top, y);
        region.bottom = static_cast<int16_t>(y + 1);
        region.area += area;
      }
    }
  }

  // Answers how many records were written.
  uint32_t number(int minArea, uint8_t *records, uint64_t capacity) {
    uint32_t count = 0;
    for (int32_t run = 0; run < total_ && count < capacity; ++run) {
      if (parents_[run] != run) continue;
      Region &region = regions_[run];
      region.label = region.area >= minArea ? ++count : 0;
      if (region.label != 0) store(records + (count - 1) * sizeof(Record), region);
    }
    return count;
  }

  template <class Label>
  void paint(const MatrixView<Label> labels) const {
    for (int32_t y = 0, run = 0; y < rows_; ++y) {
      Label *const row = labels.row(y);
      for (const int32_t rowEnd = run + counts_[y]; run < rowEnd; ++run) {
        const int32_t label = regions_[parents_[run]].label;
        if (label == kUnlabelled) continue;
        // The runs of thin shapes are spared the start of a vector loop.
        const int first = start(run), last = end(run) - 1;
        row[first] = row[last] = static_cast<Label>(label);
        if (last - first > 1) std::fill(row + first + 1, row + last, static_cast<Label>(label));
      }
    }
  }

 private:
  int16_t start(int32_t run) const { return bounds_[2 * run]; }
  int16_t end(int32_t run) const { return bounds_[2 * run + 1]; }

  // Halves the path on its way; else a comb would take quadratic time.
  int32_t rootOf(int32_t run) {
    while (parents_[run] != run) run = parents_[run] = parents_[parents_[run]];
    return run;
  }

  int rows_ = 0;
  int32_t total_ = 0;
  int32_t *counts_ = nullptr;
  int16_t *bounds_ = nullptr;
  int32_t *parents_ = nullptr;
  Region *regions_ = nullptr;  // by root
};

}  // namespace

int labelRegions(AlgUtilsACCUnit &unit, kepo_matrix_t src, kepo_matrix_t labels, kepo_buffer_t stats,
                 const Labelling &how) {
  const MatrixWindow from = openMatrix(src, Access::read, Extent::whole);
  const MatrixWindow to = openMatrix(labels, Access::readWrite, Extent::whole);
  ALG_CHECK_STATUS(checkPlanes(from, to));
  ALG_CHECK(from.sizes[0] <= INT16_MAX && from.sizes[1] <= INT16_MAX);
  if (!isLabelType(to.type)) {
    ALG_LOG_ERR_AT((Where{"CCL_c", __LINE__}), "labels_data_type %d is not supported\n", to.type);
    return -1;
  }
  if (how.connectivity != 4 && how.connectivity != 8) {
    ALG_LOG_ERR_AT((Where{"CCL_t", __LINE__}), "connectivity only support 4 or 8\n");
  }
  Runs runs;
  if (!runs.scan(unit, from, how.scan)) return -1;
  const uint64_t size = KEPO_Buffer_Size(stats);
  if (KEPO_Buffer_SetActiveRange(stats, 0, size) != 0) return -1;
  auto *const records = static_cast<uint8_t *>(openBuffer(stats, Access::write));
  if (!records) {
    KEPO_Buffer_SetActiveRange(stats, 0, 0);
    return -1;
  }

  runs.join(how.connectivity == 4 ? 1 : 0);
  runs.measure();
  const uint32_t count = runs.number(how.minArea, records, size / sizeof(Record));
  if (to.type == KEPO_MATRIX_8U) runs.paint(MatrixView<uint8_t>(to));
  if (to.type == KEPO_MATRIX_16U) runs.paint(MatrixView<uint16_t>(to));
  if (to.type == KEPO_MATRIX_32S) runs.paint(MatrixView<int32_t>(to));
  return KEPO_Buffer_SetActiveRange(stats, 0, count * sizeof(Record));
}

}  // namespace yra::filter
