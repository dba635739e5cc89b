// The walk of a ScanRuns function. A unit brings the test of a block of elements:
//
//   struct Block {
//     static constexpr int kElements = 8, kBytes = 8;
//     // A word of kElements equal fields, the first element's the lowest. The top bit of a field is set for an element
//     // that is not 0, and no other bit is.
//     static uint64_t flags(const uint8_t *elements);
//   };
#pragma once

#include <cstdint>
#include <cstring>

namespace yra::filter {

// Answers the end of the row's bounds.
template <class Block>
int16_t *scanRow(const uint8_t *row, int width, int16_t *bounds) {
  constexpr int kBits = 64 / Block::kElements, kSize = Block::kBytes / Block::kElements;
  uint64_t before = 0;  // the flag of the element before the block, in the place of the first
  const auto scanBlock = [&](const uint8_t *elements, int x) {
    const uint64_t flags = Block::flags(elements);
    for (uint64_t changes = flags ^ (flags << kBits | before); changes != 0; changes &= changes - 1) {
      *bounds++ = static_cast<int16_t>(x + static_cast<unsigned>(__builtin_ctzll(changes)) / kBits);
    }
    before = flags >> (64 - kBits);
  };
  int x = 0;
  for (; x + Block::kElements <= width; x += Block::kElements) scanBlock(row + x * kSize, x);
  // The zeros behind the last elements end a run that reaches the edge.
  uint8_t rest[Block::kBytes] = {};
  memcpy(rest, row + x * kSize, (width - x) * kSize);
  scanBlock(rest, x);
  return bounds;
}

template <class Block>
void scanRuns(const uint8_t *src, int width, int rows, int64_t step, int32_t *counts, int16_t *bounds) {
  for (int y = 0; y < rows; ++y) {
    int16_t *const end = scanRow<Block>(src + y * step, width, bounds);
    counts[y] = static_cast<int32_t>(end - bounds) / 2;
    bounds = end;
  }
}

}  // namespace yra::filter
