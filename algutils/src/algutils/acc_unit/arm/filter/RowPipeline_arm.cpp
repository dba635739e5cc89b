/*
 * Drives up to four stages over a picture row by row, keeping between them only as many rows as
 * the next stage's window spans. RowPipeline checks and copies the chain, then each run builds a
 * Sweep on the stack, which must take its memory before it binds the caller's pictures and must
 * bind them before it runs. The first stage reads the source directly where its window stays
 * inside, and copied rows with margins elsewhere. The last stage writes whole blocks straight to
 * the destination and sends the partial block through a one-row ring. Row tables hide the
 * difference between rings and pictures from the row functions.
 */
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"

#include <cstring>

#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace yra::arm {

namespace {

constexpr uint32_t kMostPorts = Ports<uint32_t>::kMost;
constexpr int64_t kCacheLine = 64;

int64_t roundUp(int64_t value, int64_t unit) {
  // For values from 0 up: 70 in units of 64 gives 128, while 0 and exact multiples stay as they
  // are.
  return (value + unit - 1) / unit * unit;
}

template <class Word>
void fillWords(uint8_t *to, const uint8_t *element, int64_t count) {
  const Word word = load<Word>(element);
  for (int64_t i = 0; i < count; ++i) store(to + i * sizeof word, word);
}

// Null stands for an element of zeros.
void fillElements(uint8_t *to, const void *value, int64_t size, int64_t count) {
  const auto *const element = static_cast<const uint8_t *>(value);
  // Margins may be empty. A negative count must not reach memset, where it would turn into a huge
  // size.
  if (count <= 0) return;
  if (!element || size == 1) {
    // NOLINTNEXTLINE(clang-analyzer-core.NonNullParamChecker): no row of a ring is null.
    memset(to, element ? *element : 0, count * size);
  } else if (size == 2) {
    fillWords<uint16_t>(to, element, count);
  } else if (size == 4) {
    fillWords<uint32_t>(to, element, count);
  } else if (size == 8) {
    fillWords<uint64_t>(to, element, count);
  } else {
    // Other sizes, such as 12 bytes for three floats, are copied element by element.
    for (int64_t i = 0; i < count; ++i) memcpy(to + i * size, element, size);
  }
}

// Hands out pieces of a block that begin on lines of the cache. Without a block it only adds up their sizes.
class Carver {
 public:
  explicit Carver(uint8_t *block) : block_(block) {}

  template <class T>
  T *take(int64_t count, int64_t skipped = 0) {
    // `skipped` moves the returned pointer into the piece, so that negative indices reach its
    // beginning. It must be included in count, since it does not enlarge the piece. Without a
    // block the answer is null, with no arithmetic on a null pointer.
    T *const piece = block_ ? reinterpret_cast<T *>(block_ + size_) + skipped : nullptr;
    size_ += roundUp(count * sizeof(T), kCacheLine);
    return piece;
  }
  int64_t size() const { return size_; }

 private:
  uint8_t *const block_;
  int64_t size_ = 0;
};

// The rows of a picture as a stage sees them: a ring with margins, or the caller's own.
struct RowPipelineBuffer {
  RowPipelineBuffer() = default;
  // The window's reach to each side follows from its size and anchor: 5 columns with anchor 1
  // reach 1 to the left and 3 to the right.
  explicit RowPipelineBuffer(const RowPipelineInputDesc &desc)
      : elem_size(desc.elem_size),
        left(desc.anchor_x),
        right(desc.kernel_width - 1 - desc.anchor_x),
        top(desc.anchor_y),
        bottom(desc.kernel_height - 1 - desc.anchor_y),
        replicates(desc.border_mode == ZQYRA_ALG_UTILS_BORDER_REPLICATE),
        border_value(desc.border_value) {}

  uint8_t *at(int y, int64_t x) const { return row_table[y] + x * elem_size; }

  void takeRowTable(Carver &memory, int height) {
    // The pointer is moved past the `top` entries, so index -top is the first valid one. A height
    // of 100 with one border row on each side takes 103 entries, from -1 to 101, the last being
    // the spare one that may be loaded.
    row_table = memory.take<uint8_t *>(int64_t{top} + height + bottom + 1, top);
  }

  void initRowTable(int height) {
    // Beyond the ring's size an entry repeats the one ring_rows before it: in a ring of 3, rows 0,
    // 3 and 6 share memory. A bound picture has ring_rows equal to its height and never wraps.
    for (int y = 0; y < height; ++y) row_table[y] = y < ring_rows ? row0 + y * pitch : row_table[y - ring_rows];
    // Border rows cost no copies: their entries point at the first or last row, or at the shared
    // constant row.
    std::fill_n(row_table - top, top, replicates ? row0 : constant_row);
    std::fill_n(row_table + height, bottom + 1, replicates ? row_table[height - 1] : constant_row);
  }

  // The margins are the columns before 0, and those from the width up to the end.
  void fillLeftMargin(uint8_t *row) const {
    // When replicating, the element is column 0 of the same row, so the row's content must be
    // there before its margin is filled.
    fillElements(row - left * elem_size, replicates ? row : border_value, elem_size, left);
  }
  void fillRightMargin(uint8_t *row, int64_t width, int64_t end) const {
    uint8_t *const margin = row + width * elem_size;
    // The element before the margin is the last column of the picture, width - 1.
    fillElements(margin, replicates ? margin - elem_size : border_value, elem_size, end - width);
  }

  int64_t elem_size = 0;
  int left = 0, right = 0, top = 0, bottom = 0;
  bool replicates = false;
  const void *border_value = nullptr;
  int ring_rows = 1;
  int64_t pitch = 0;
  uint8_t *row0 = nullptr, *constant_row = nullptr;
  uint8_t **row_table = nullptr;
};

// The pictures that a stage reads, or those that the last one writes.
struct RowPipelineImage {
  RowPipelineBuffer *begin() { return buffers; }
  RowPipelineBuffer *end() { return buffers + count; }

  void initRowTables(int height) {
    for (uint32_t j = 0; j < count; ++j) {
      buffers[j].initRowTable(height);
      tables[j] = buffers[j].row_table;
    }
  }

  uint32_t count = 0;
  RowPipelineBuffer buffers[kMostPorts];
  RowTable tables[kMostPorts];
};

struct RowPipelineStage {
  void call(const RowPipelineImage &in, const RowPipelineImage &out, int from, int to) const {
    // Empty column ranges are dropped here, so callers can pass the parts of a row without testing
    // them.
    if (from < to) desc->row_fn(in.tables, out.tables, from, next_row, to - from, desc->context);
  }

  const RowPipelineStageDesc *desc;
  int lookahead = 0;  // row y needs the input's rows up to y + lookahead - 1
  int padded_width = 0;
  // Also the number of rows finished, which the following stage takes as the rows available to it.
  int next_row = 0;
};

// One run. Stage k reads rings_[k] and writes rings_[k + 1]; the last ring takes only the block that the destination's
// rows have no room for.
class Sweep {
 public:
  Sweep(const RowPipelineStageDesc *descs, uint32_t count, int width, int height)
      : last_(count - 1), width_(width), height_(height) {
    for (uint32_t k = 0; k < count; ++k) buildStage(k, descs[k]);
    const Ports<uint32_t> &outputs = descs[last_].output_elem_sizes;
    for (RowPipelineImage &lines = rings_[count]; lines.count < outputs.size(); ++lines.count) {
      lines.buffers[lines.count].elem_size = outputs[lines.count];
    }
    // The source takes over the window geometry and border of the first stage's inputs, so its row
    // table gets the same border rows. The copies must come after the stages are built and before
    // findInterior, which reads the margins from source_.
    source_ = rings_[0];
    destination_ = rings_[count];
    findInterior();
  }

  bool takeMemory() {
    thread_local WorkMemory memory;
    // The layout runs twice through the same code: without a block to learn the size, then with it
    // to set the pointers. Size and placement thus cannot disagree.
    auto *const block = static_cast<uint8_t *>(memory.get(layOut(nullptr)));
    if (block) layOut(block);
    return block;
  }

  void bindImages(const void *const *srcs, const int *srcSteps, void *const *dsts, const int *dstSteps) {
    for (uint32_t j = 0; j < source_.count; ++j) {
      bind(source_.buffers[j], const_cast<void *>(srcs[j]), srcSteps[j]);
      // The source's own rows have no constant row beside them, so its table borrows the one of
      // the first ring. That is why layOut must have run before.
      source_.buffers[j].constant_row = rings_[0].buffers[j].constant_row;
    }
    for (uint32_t j = 0; j < destination_.count; ++j) bind(destination_.buffers[j], dsts[j], dstSteps[j]);
    source_.initRowTables(height_);
    destination_.initRowTables(height_);
    for (uint32_t k = 0; k <= last_ + 1; ++k) rings_[k].initRowTables(height_);
  }

  // A stage that has begun steps once in each round, so it never falls so far behind that its ring overflows.
  void run() {
    for (uint32_t k = 0; k <= last_; ++k) fillConstantBorders(k);
    while (stages_[last_].next_row < height_) {
      for (uint32_t k = 0; k <= last_; ++k) {
        const RowPipelineStage &stage = stages_[k];
        // The whole source is there from the start; a later stage has only what the stage before
        // it has finished.
        const int available = k == 0 ? height_ : stages_[k - 1].next_row;
        // Near the bottom the demand is capped at the height, because the rows below come from the
        // border. With 3 rows and anchor 1 the lookahead is 2: row 0 waits for two rows, and the
        // last row for no more than the picture has.
        if (stage.next_row < height_ && available >= std::min(stage.next_row + stage.lookahead, height_)) stepStage(k);
      }
    }
  }

 private:
  void buildStage(uint32_t k, const RowPipelineStageDesc &desc) {
    RowPipelineStage &stage = stages_[k];
    stage.desc = &desc;
    stage.padded_width = roundUp(width_, desc.column_block);
    for (RowPipelineImage &inputs = rings_[k]; inputs.count < desc.inputs.size(); ++inputs.count) {
      inputs.buffers[inputs.count] = RowPipelineBuffer(desc.inputs[inputs.count]);
      // The inputs of a stage advance together, so the one that reaches furthest down decides for
      // all of them.
      stage.lookahead = std::max(stage.lookahead, inputs.buffers[inputs.count].bottom + 1);
    }
    // The ring holds the rows above the current one, the row itself and those below: 1 + 2 = 3 for
    // a window of 3 rows with anchor 1.
    for (RowPipelineBuffer &ring : rings_[k]) ring.ring_rows = ring.top + stage.lookahead;
  }

  // The blocks of the first stage that read nothing outside the source's rows.
  void findInterior() {
    // With width 100, blocks of 16 and a reach of 1 to each side, the whole blocks end at 96 and
    // the interior runs from 16 to 80. Both bounds stay multiples of the block, as row functions
    // require.
    const int block = stages_[0].desc->column_block, wholeBlocks = width_ / block * block;
    interiorBegin_ = 0;
    interiorEnd_ = wholeBlocks;
    for (const RowPipelineBuffer &input : source_) {
      interiorBegin_ = std::max<int>(interiorBegin_, roundUp(input.left, block));
      interiorEnd_ = std::min<int>(interiorEnd_, wholeBlocks - roundUp(input.right, block));
    }
    // Without an interior the bounds meet and all columns are read from the ring. A single stage
    // puts them behind its whole blocks, so that its first call covers those; a longer chain puts
    // them at 0, so that one call covers the padded row.
    if (interiorEnd_ <= interiorBegin_) interiorBegin_ = interiorEnd_ = last_ == 0 ? wholeBlocks : 0;
    // With width 100 and blocks of 16 this is 96: columns 96 to 111 go into the last ring, and
    // only 96 to 99 are copied out.
    directEnd_ = width_ - width_ % stages_[last_].desc->column_block;
  }

  // Answers the size.
  int64_t layOut(uint8_t *block) {
    Carver memory(block);
    for (uint32_t k = 0; k <= last_ + 1; ++k) {
      // Ring k lies between stages k - 1 and k and must suit both: the writer may fill its padded
      // width, the reader may read to its own. The first and last ring have one neighbour, which
      // plays both parts.
      const RowPipelineStage &writer = stages_[k > 0 ? k - 1 : 0], &reader = stages_[std::min(k, last_)];
      const int64_t unit = std::max(writer.desc->column_block, reader.desc->column_block);
      const int64_t width = std::max(writer.padded_width, reader.padded_width);
      for (RowPipelineBuffer &ring : rings_[k]) {
        // The margin is widened to whole blocks, since a row function may read that far, and then
        // to cache lines, so that column 0 lies a multiple of 64 bytes into the block. One column
        // of 2 bytes in blocks of 16 takes 32 bytes, rounded up to 64.
        const int64_t before = roundUp(roundUp(ring.left, unit) * ring.elem_size, kCacheLine);
        ring.pitch = before + roundUp((width + roundUp(ring.right, unit)) * ring.elem_size, kCacheLine);
        ring.row0 = memory.take<uint8_t>(ring.ring_rows * ring.pitch, before);
        ring.constant_row = memory.take<uint8_t>(ring.pitch, before);
        ring.takeRowTable(memory, height_);
      }
    }
    // Source and destination pixels stay with the caller; only their row tables are taken from the
    // block.
    for (RowPipelineBuffer &rows : source_) rows.takeRowTable(memory, height_);
    for (RowPipelineBuffer &rows : destination_) rows.takeRowTable(memory, height_);
    return memory.size();
  }

  void bind(RowPipelineBuffer &rows, void *data, int step) const {
    rows.row0 = static_cast<uint8_t *>(data);
    rows.pitch = step;
    rows.ring_rows = height_;
  }

  // Constant margins are written once, before the first row, for every row of the ring. Replicated
  // ones depend on the row's content and are left to padRow.
  void fillConstantBorders(uint32_t k) {
    for (const RowPipelineBuffer &ring : rings_[k]) {
      if (ring.replicates) continue;
      const int64_t end = stages_[k].padded_width + ring.right;
      ring.fillLeftMargin(ring.constant_row);
      // With width 0 the right margin begins at column 0, so this fills the rest of the constant
      // row.
      ring.fillRightMargin(ring.constant_row, 0, end);
      for (int y = 0; y < ring.ring_rows; ++y) {
        ring.fillLeftMargin(ring.row0 + y * ring.pitch);
        ring.fillRightMargin(ring.row0 + y * ring.pitch, width_, end);
      }
    }
  }

  // Does one row in up to four column ranges, each a whole number of blocks, and counts the row
  // only after its margins are filled or its tail is stored.
  void stepStage(uint32_t k) {
    RowPipelineStage &stage = stages_[k];
    const RowPipelineImage &in = rings_[k], &out = rings_[k + 1], &direct = k == last_ ? destination_ : out;
    int done = 0;  // columns
    if (k == 0) {
      // If no column lies outside the interior, the source is never copied into the ring.
      if (interiorBegin_ > 0 || interiorEnd_ < width_) loadSourceRows(stage.next_row + stage.lookahead);
      stage.call(in, direct, 0, interiorBegin_);
      stage.call(source_, direct, interiorBegin_, interiorEnd_);
      done = interiorEnd_;
    }
    if (k == last_) {
      stage.call(in, destination_, done, directEnd_);
      stage.call(in, out, directEnd_, stage.padded_width);
      // The last ring has a single row, so the tail must be copied out before the next row
      // overwrites it.
      if (directEnd_ < width_) storeRows(stage.next_row);
    } else {
      stage.call(in, out, done, stage.padded_width);
      // When the width is no multiple of the block, the stage has also written behind the picture,
      // over the margin that the next stage will read.
      padRow(k + 1, stage.next_row, stage.padded_width > width_);
    }
    ++stage.next_row;
  }

  // What the columns outside the interior need of them.
  void loadSourceRows(int endRow) {
    // rowsLoaded_ lasts from step to step, so each source row is copied once, and never one past
    // the picture.
    for (; rowsLoaded_ < std::min(endRow, height_); ++rowsLoaded_) {
      for (uint32_t j = 0; j < source_.count; ++j) {
        const RowPipelineBuffer &from = source_.buffers[j], &to = rings_[0].buffers[j];
        // The left blocks read up to `right` columns into the interior, and the right ones begin
        // `left` columns before its end. For width 100, interior 16 to 80 and a reach of 1,
        // columns 0 to 16 and 79 to 99 are copied; the maximum below keeps the two parts from
        // overlapping.
        const int headEnd = interiorBegin_ > 0 ? std::min(interiorBegin_ + to.right, width_) : 0;
        copy(from, to, rowsLoaded_, 0, headEnd);
        copy(from, to, rowsLoaded_, std::max(interiorEnd_ - to.left, headEnd), width_);
      }
      // The copies end at the picture's width, so constant margins are still intact.
      padRow(0, rowsLoaded_, false);
    }
  }

  // A constant margin stays from the start, unless a row function has written into it.
  void padRow(uint32_t k, int y, bool overwritten) {
    for (const RowPipelineBuffer &ring : rings_[k]) {
      uint8_t *const row = ring.row_table[y];
      if (ring.replicates) ring.fillLeftMargin(row);
      // The fill goes past the padded width by the window's reach, so the last, partly filled
      // block finds border values in every column it needs.
      if (ring.replicates || overwritten) ring.fillRightMargin(row, width_, stages_[k].padded_width + ring.right);
    }
  }

  void storeRows(int y) const {
    for (uint32_t j = 0; j < destination_.count; ++j) {
      copy(rings_[last_ + 1].buffers[j], destination_.buffers[j], y, directEnd_, width_);
    }
  }

  static void copy(const RowPipelineBuffer &from, const RowPipelineBuffer &to, int y, int begin, int end) {
    if (begin < end) memcpy(to.at(y, begin), from.at(y, begin), (end - begin) * from.elem_size);
  }

  const uint32_t last_;
  const int width_, height_;
  RowPipelineStage stages_[RowPipeline::kMostStages];
  RowPipelineImage rings_[RowPipeline::kMostStages + 1];
  RowPipelineImage source_, destination_;
  int interiorBegin_, interiorEnd_;
  int directEnd_;  // the columns before it are written straight into the destination
  int rowsLoaded_ = 0;
};

// Checks one stage and its fit to the one before; the first stage has no producer and skips that
// part.
bool isSound(const RowPipelineStageDesc &stage, const RowPipelineStageDesc *producer) {
  if (!stage.row_fn || stage.column_block == 0 || stage.inputs.size() == 0 || stage.output_elem_sizes.size() == 0) {
    return false;
  }
  if (producer && producer->output_elem_sizes.size() != stage.inputs.size()) return false;
  for (uint32_t j = 0; j < stage.inputs.size(); ++j) {
    const RowPipelineInputDesc &input = stage.inputs[j];
    // An anchor inside the window keeps the right and bottom margins from being negative. The test
    // also refuses a window of size 0.
    if (input.anchor_x >= input.kernel_width || input.anchor_y >= input.kernel_height) return false;
    if (input.border_mode > ZQYRA_ALG_UTILS_BORDER_REPLICATE) return false;
    if (producer && producer->output_elem_sizes[j] != input.elem_size) return false;
  }
  return true;
}

}  // namespace

void RowPipeline::init(const RowPipelineStageDesc *descs, uint32_t count) {
  // The count is set last, so an early return leaves the chain invalid, even if it held a valid
  // one before.
  count_ = 0;
  if (count > kMostStages) return;
  for (uint32_t k = 0; k < count; ++k) {
    if (!isSound(descs[k], k > 0 ? &descs[k - 1] : nullptr)) return;
    stages_[k] = descs[k];
  }
  count_ = count;
}

int RowPipeline::run(const void *const *srcs, const int *src_steps, uint32_t nsrc, void *const *dsts,
                     const int *dst_steps, uint32_t ndst, int width, int height) const {
  constexpr int kLongest = INT32_MAX / 2;  // so that a side with its margins is still an int
  if (!valid() || width < 1 || height < 1 || width > kLongest || height > kLongest) return -1;
  if (nsrc != stages_[0].inputs.size() || ndst != stages_[count_ - 1].output_elem_sizes.size()) return -1;
  // The sweep keeps pointers to the stages rather than copies, and lives only for this call.
  Sweep sweep(stages_, count_, width, height);
  if (!sweep.takeMemory()) return -1;
  sweep.bindImages(srcs, src_steps, dsts, dst_steps);
  sweep.run();
  return 0;
}

int RowPipeline::run(const MatrixWindow &src, const MatrixWindow &dst) const {
  const void *const from = src.data;
  void *const to = dst.data;
  const int srcStep = src.steps[0], dstStep = dst.steps[0];
  // The first dimension is the rows and the second the columns, while the other overload takes
  // width before height.
  return run(&from, &srcStep, 1, &to, &dstStep, 1, src.sizes[1], src.sizes[0]);
}

}  // namespace yra::arm
