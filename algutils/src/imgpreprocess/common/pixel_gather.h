// The pixels of a row that a destination's columns need, gathered into a row without gaps. All that follows is then
// plain vector code.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace yra {

// Where the columns' pixels begin in the source row, in bytes. They never fall. Behind the last one stand kPadding
// copies of it, for loops that take several columns at once.
struct Columns {
  const uint32_t *offset;
  size_t count;
  size_t rowBytes;

  static constexpr size_t kPadding = 8;

  // The columns that may read so many bytes.
  size_t whichMayRead(size_t bytes) const {
    const auto within = [=](uint32_t begin) { return begin + bytes <= rowBytes; };
    return std::partition_point(offset, offset + count, within) - offset;
  }
};

// One pixel for each column. Writes nothing behind the last one.
template <int kChannels>
class GatherPixels {
 public:
  static constexpr int kBytes = kChannels;

  explicit GatherPixels(const Columns &columns)
      : columns_(columns), whole_(std::min(columns.whichMayRead(kCopied), columns.count - 1)) {}

  void operator()(const uint8_t *__restrict row, uint8_t *__restrict out) const {
    const uint32_t *const offset = columns_.offset;
#pragma GCC unroll 8
    for (size_t i = 0; i < whole_; ++i) memcpy(out + i * kBytes, row + offset[i], kCopied);
    for (size_t i = whole_; i < columns_.count; ++i) memcpy(out + i * kBytes, row + offset[i], kBytes);
  }

 private:
  // Three bytes are copied as four; the next pixel mends the fourth.
  // NOLINTNEXTLINE(bugprone-branch-clone): the branches are alike for four channels only.
  static constexpr int kCopied = kChannels == 3 ? 4 : kChannels;

  Columns columns_;
  size_t whole_;
};

// Two neighbouring pixels for each column, 2, 4, 8 or 8 bytes by the number of channels. Of three channels the last two
// bytes mean nothing. The table is work memory of 2 bytes for each column, the padding included.
template <int kChannels>
class GatherPairs {
 public:
  static constexpr int kBytes = kChannels == 3 ? 8 : 2 * kChannels;

  GatherPairs(const Columns &columns, uint8_t * /*table*/) : columns_(columns), whole_(columns.whichMayRead(kBytes)) {}

  void operator()(const uint8_t *__restrict row, uint8_t *__restrict out) const {
    const uint32_t *const offset = columns_.offset;
#pragma GCC unroll 8
    for (size_t i = 0; i < whole_; ++i) memcpy(out + i * kBytes, row + offset[i], kBytes);
    for (size_t i = whole_; i < columns_.count; ++i) memcpy(out + i * kBytes, row + offset[i], 2 * kChannels);
  }

 private:
  Columns columns_;
  size_t whole_;
};

// Pairs of single bytes are so small that their moves would cost more than all else. Eight of them fill a vector: where
// they lie within 16 bytes of the row, one shuffle gathers them.
template <>
class GatherPairs<1> {
 public:
  static constexpr int kBytes = 2;

  GatherPairs(const Columns &columns, uint8_t *table)
      : columns_(columns),
        blocks_((columns.count + 7) / 8),
        shuffles_(columns.rowBytes >= sizeof(Bytes)),
        order_(table) {
    for (size_t b = 0; b < blocks_ && shuffles_; ++b) {
      shuffles_ = columns.offset[8 * b + 7] + 2 - begin(b) <= sizeof(Bytes);
    }
    for (size_t i = 0; i < 8 * blocks_ && shuffles_; ++i) {
      table[2 * i] = columns.offset[i] - begin(i / 8);
      table[2 * i + 1] = table[2 * i] + 1;
    }
  }

  void operator()(const uint8_t *__restrict row, uint8_t *__restrict out) const {
    if (shuffles_) {
      for (size_t b = 0; b < blocks_; ++b) {
        const Bytes order = load<Bytes>(order_ + b * sizeof(Bytes));
#if defined(__clang__)  // which builds the fuzz targets
        const Bytes pairs = __builtin_shufflevector(load<Bytes>(row + begin(b)), order);
#else
        const Bytes pairs = __builtin_shuffle(load<Bytes>(row + begin(b)), order);
#endif
        memcpy(out + b * sizeof pairs, &pairs, sizeof pairs);
      }
      return;
    }
    for (size_t b = 0; b < blocks_; ++b) {
      const uint32_t *const at = columns_.offset + 8 * b;
      const auto pair = [&](int i) { return load<uint16_t>(row + at[i]); };
      const Pairs pairs = {pair(0), pair(1), pair(2), pair(3), pair(4), pair(5), pair(6), pair(7)};
      memcpy(out + b * sizeof pairs, &pairs, sizeof pairs);
    }
  }

 private:
  using Bytes = uint8_t __attribute__((vector_size(16)));
  using Pairs = uint16_t __attribute__((vector_size(16)));

  template <class T>
  static T load(const uint8_t *from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
  }

  // Of a block's 16 bytes, which end with the row at the latest.
  size_t begin(size_t block) const {
    return std::min<size_t>(columns_.offset[8 * block], columns_.rowBytes - sizeof(Bytes));
  }

  Columns columns_;
  size_t blocks_;
  bool shuffles_;
  const uint8_t *order_;
};

}  // namespace yra
