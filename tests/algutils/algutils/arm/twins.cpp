/*
 * Gives two implementations equal operands and compares what they leave behind. Each operand is a
 * block of seeded random bytes between pages without access, so a step across the guarded end
 * faults at once. For each width a first round has dense rows and blocks that end at a guard page,
 * and a second has gaps between rows and blocks that start at one. Blocks are compared in the
 * order in which they were taken, so both sides must ask for the same operands in the same order.
 */
#include "tests/algutils/algutils/arm/twins.h"

#include <sys/mman.h>
#include <unistd.h>

namespace {

int scalarSize(uint32_t type) {
  return KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(type));
}

double read(uint32_t type, const uint8_t *at) {
  double value = 0;
  yra::visitElement<KEPO_MATRIX_16F>(KEPO_MATRIX_TYPE_BASE(type),
                                     [&](auto zero) { value = yra::saturate<double>(yra::load<decltype(zero)>(at)); });
  return value;
}

}  // namespace

struct Operands::Block {
  // The size is rounded up to whole pages and two guard pages are added: with pages of 4096, 5000
  // bytes take 8192 + 8192.
  Block(size_t bytes, bool atStart)
      : size(bytes), page(getpagesize()), span((size + page - 1) / page * page + 2 * page) {
    pages = static_cast<uint8_t *>(mmap(nullptr, span, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    EXPECT_EQ(mprotect(pages + page, span - 2 * page, PROT_READ | PROT_WRITE), 0);
    // A block that ends at the guard page is aligned just as far as its size allows.
    data = atStart ? pages + page : pages + span - page - size;
  }
  ~Block() {
    // The matrix refers to the mapped data, so it goes before the pages do.
    matrix.reset();
    munmap(pages, span);
  }

  const size_t size, page, span;
  uint8_t *pages, *data;
  uint32_t type = KEPO_MATRIX_8U;
  // A plain block counts as one row without a gap; makeMatrix replaces both numbers.
  size_t rowBytes = size, rowStep = size;
  bool isOutput = false;
  yra::OwnedMatrix matrix;
};

// Each width and round has its own seed: width 5 uses 10 and 11.
Operands::Operands(int columns, bool secondRound)
    : width(columns), random(2 * columns + secondRound), secondRound_(secondRound) {}
// Defined here because destroying the blocks needs the complete Block type.
Operands::~Operands() = default;

Operands::Block &Operands::take(size_t size) {
  Block &block = *blocks_.emplace_back(std::make_unique<Block>(size, secondRound_));
  // Passed by reference so that the generator moves on; a copy would give each block the same
  // bytes.
  std::generate_n(block.data, size, std::ref(random));
  return block;
}

uint8_t *Operands::bytes(size_t count) {
  Block &block = take(count);
  block.isOutput = true;
  return block.data;
}

// Without a source of values, the elements keep their random bits.
Operands::Block &Operands::makeMatrix(const Ints &sizes, uint32_t type, const std::function<double()> &next) {
  const int ndims = sizes.size(), element = KEPO_Matrix_ElementSizeFromType(type), rowBytes = sizes.back() * element;
  const int gap = secondRound_ && !dense && ndims > 1 ? 3 * element : 0;
  Ints steps(ndims, element);
  // Sizes {2, 3, 5} of 4-byte elements with a gap of 12 give steps of 96, 32 and 4. The gap also
  // follows the last row, so the block takes 192 bytes.
  for (int d = ndims - 2; d >= 0; --d) steps[d] = d == ndims - 2 ? rowBytes + gap : steps[d + 1] * sizes[d + 1];
  Block &block = take(steps[0] * sizes[0]);
  block.type = type;
  block.rowBytes = rowBytes;
  block.rowStep = rowBytes + gap;
  yra::visitElement<KEPO_MATRIX_16F>(KEPO_MATRIX_TYPE_BASE(type), [&](auto zero) {
    for (size_t at = 0; next && at < block.size; at += sizeof zero) {
      // Gaps keep their random bytes and use up no values.
      if (at % block.rowStep < block.rowBytes) yra::store(block.data + at, yra::roundTo<decltype(zero)>(next()));
    }
  });
  EXPECT_EQ(KEPO_Matrix_Create2(block.matrix.slot(), ndims, sizes.data(), steps.data(), type, block.data, nullptr,
                                KEPO_BUFFER_F_PTR),
            0);
  return block;
}

Operand Operands::input(const Ints &sizes, uint32_t type) {
  // Random bits could form NaN or infinity in floating types, so those get values in a range
  // instead.
  if (KEPO_MATRIX_TYPE_BASE(type) >= KEPO_MATRIX_32F) return input(sizes, type, -100, 100);
  return {makeMatrix(sizes, type, nullptr).matrix.slot()};
}

Operand Operands::input(const Ints &sizes, uint32_t type, double low, double high) {
  // The 32-bit draw is scaled to at least 0 and below 1, so low can occur and high is the open
  // end.
  return {makeMatrix(sizes, type, [&] { return low + (high - low) * 0x1p-32 * random(); }).matrix.slot()};
}

Operand Operands::input(const Ints &sizes, uint32_t type, const Values &values) {
  size_t next = 0;
  return {makeMatrix(sizes, type, [&] { return values[next++ % values.size()]; }).matrix.slot()};
}

Operand Operands::output(const Ints &sizes, uint32_t type) {
  // Results start with random content that is equal on both sides, so elements that neither call
  // writes still match.
  const Operand operand = input(sizes, type);
  blocks_.back()->isOutput = true;
  return operand;
}

testing::AssertionResult Operands::match(const Operands &other, double tolerance) const {
  if (blocks_.size() != other.blocks_.size()) return testing::AssertionFailure() << "the calls take other operands";
  for (size_t k = 0; k < blocks_.size(); ++k) {
    const Block &a = *blocks_[k], &b = *other.blocks_[k];
    const size_t size = scalarSize(a.type);
    if (memcmp(a.data, b.data, a.size) == 0) continue;
    for (size_t at = 0; at < a.size; at += size) {
      if (memcmp(a.data + at, b.data + at, size) == 0) continue;
      const double ours = read(a.type, a.data + at), theirs = read(a.type, b.data + at);
      // Two NaNs agree whatever their bits, even at tolerance 0.
      const bool near =
          (std::isnan(ours) && std::isnan(theirs)) || (tolerance > 0 && std::abs(ours - theirs) <= tolerance);
      // The tolerance holds for result elements alone; inputs and gaps between rows must be
      // unchanged to the bit.
      if (near && a.isOutput && at % a.rowStep < a.rowBytes) continue;
      return testing::AssertionFailure() << "operand " << k << ", row " << at / a.rowStep << ", scalar "
                                         << at % a.rowStep / size << ": " << ours << " in place of " << theirs;
    }
  }
  return testing::AssertionSuccess();
}

void Twins::expectSame(const Run &tested, const Run &reference, double tolerance) {
  for (const int width : widths) {
    for (const bool secondRound : {false, true}) {
      SCOPED_TRACE(testing::Message() << "width " << width << (secondRound ? ", second round" : ""));
      Operands ours(width, secondRound), theirs(width, secondRound);
      ASSERT_EQ(tested(ours), 0) << log.take();
      ASSERT_EQ(reference(theirs), 0) << log.take();
      ASSERT_TRUE(ours.match(theirs, tolerance));
    }
  }
}
