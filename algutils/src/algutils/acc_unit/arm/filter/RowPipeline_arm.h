// Runs a chain of row functions over a picture, with a few rows in a ring between each two of them. It supplies the
// border and pads rows to whole blocks, so that a row function tests for no edge and has no tail.
//
//   void sumOfThreeRows(const RowTable *in, const RowTable *out, int x0, int y, int n, void *context) {
//     const uint8_t *a = in[0][y - 1], *b = in[0][y], *c = in[0][y + 1];
//     uint16_t *sum = rowOf<uint16_t>(out[0], y);
//     for (int x = x0; x < x0 + n; ++x) sum[x] = a[x] + b[x] + c[x];
//   }
//   const RowPipelineStageDesc stages[] = {
//       {sumOfThreeRows, 16, nullptr, {{1, 1, 3, 0, 1, ZQYRA_ALG_UTILS_BORDER_REPLICATE}}, {2}},
//       {meanOfThreeColumns, 16, nullptr, {{2, 3, 1, 1, 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE}}, {1}}};
//   return RowPipeline(stages).run(src, dst);
//
// Sources are read where they lie, so no destination may overlap one (filter::forEachPlanePair sees to that). The rings
// are in memory that the thread keeps from run to run and that is no part of a unit's scratch memory; a row function
// must not start another run.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "algutils/include/kepo_access.h"
#include "algutils/include/records/common.h"

namespace yra::arm {

// Column 0 of each row by its number, the rows of the border included. The entry behind the last of them may be loaded,
// but not followed.
using RowTable = uint8_t *const *;

template <class T>
T *rowOf(RowTable table, int y) {
  return reinterpret_cast<T *>(table[y]);
}

// Writes the columns from x0 up to x0 + n of row y of each output, and no others. Both numbers are multiples of the
// stage's block, so some of the columns may lie behind the picture; what is written there is dropped. It may read as
// far to either side as its window reaches, rounded up to whole blocks.
using RowKernelFn = void (*)(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context);

// The inputs or outputs of a stage, without heap. A longer list counts as empty.
template <class T>
class Ports {
 public:
  static constexpr uint32_t kMost = 4;

  Ports() = default;
  Ports(std::initializer_list<T> items) : size_(items.size() <= kMost ? items.size() : 0) {
    std::copy_n(items.begin(), size_, items_);
  }
  uint32_t size() const { return size_; }
  const T &operator[](uint32_t i) const { return items_[i]; }

 private:
  uint32_t size_ = 0;
  T items_[kMost] = {};
};

struct RowPipelineInputDesc {
  uint32_t elem_size;  // bytes
  uint32_t kernel_width, kernel_height;
  uint32_t anchor_x, anchor_y;
  uint32_t border_mode;                // ZQYRA_ALG_UTILS_BORDER_CONSTANT or _REPLICATE
  const void *border_value = nullptr;  // the constant element, which must last until the run; null: zeros
};

// The outputs of a stage are the inputs of the next.
struct RowPipelineStageDesc {
  RowKernelFn row_fn;
  uint32_t column_block;
  void *context;
  Ports<RowPipelineInputDesc> inputs;
  Ports<uint32_t> output_elem_sizes;
};

class RowPipeline {
 public:
  static constexpr uint32_t kMostStages = 4;

  RowPipeline() = default;
  template <uint32_t kCount>
  explicit RowPipeline(const RowPipelineStageDesc (&descs)[kCount]) {
    init(descs, kCount);
  }

  // Copies the descriptions. A chain whose stages do not fit together is not valid, and every run of it fails.
  void init(const RowPipelineStageDesc *descs, uint32_t count);
  bool valid() const { return count_ > 0; }

  // Steps are in bytes. 0, or -1 and nothing written: for an empty picture, for other numbers of sources or
  // destinations than the chain has, and when there is no memory.
  int run(const void *const *srcs, const int *src_steps, uint32_t nsrc, void *const *dsts, const int *dst_steps,
          uint32_t ndst, int width, int height) const;
  // From one 2-D matrix into one of its size.
  int run(const MatrixWindow &src, const MatrixWindow &dst) const;

 private:
  RowPipelineStageDesc stages_[kMostStages] = {};
  uint32_t count_ = 0;
};

}  // namespace yra::arm
