// Gathers the samples of a resized row from a source row with NEON. The row goes in groups, whatever its channels. What
// a group needs lies within a window of up to 64 bytes, from which one table look-up takes it.
//
//   RowGather<3, 2> plan(offsets, width, sourceRowBytes, groups);
//   const uint8_t *const row = plan.moves() ? plan.move(source, spare) : source;
//   plan.withVectors([&](auto vectors) { for (const auto &group : ...) use(gather<vectors>(row, group)); });
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

#if defined(__ARM_NEON)
#include <arm_neon.h>

namespace yra::neon {

// A kernel derives its groups from this, with their weights.
struct GatherGroup {
  uint8_t index[16];  // in the window; with two taps the eight left neighbours, then the eight right ones
  uint32_t window;    // its first byte in the source row
  uint32_t first;     // byte in the destination row; the last group steps back to end with it
};

template <int kVectors>
uint8x16_t gather(const uint8_t *row, const GatherGroup &group) {
  const uint8_t *const window = row + group.window;
  const uint8x16_t index = vld1q_u8(group.index);
  if constexpr (kVectors == 1) return vqtbl1q_u8(vld1q_u8(window), index);
  if constexpr (kVectors == 2) return vqtbl2q_u8(vld1q_u8_x2(window), index);
  if constexpr (kVectors == 3) return vqtbl3q_u8(vld1q_u8_x3(window), index);
  if constexpr (kVectors == 4) return vqtbl4q_u8(vld1q_u8_x4(window), index);
}

// Each destination pixel takes kTaps neighbouring source pixels, one or two. No byte outside the source row is read.
template <int kPixelBytes, int kTaps>
class RowGather {
  static constexpr size_t kVector = 16, kWidestWindow = 4 * kVector, kTapBytes = kTaps * kPixelBytes;

 public:
  static constexpr size_t kGroup = kVector / kTaps;  // bytes of the destination

  static size_t groupCount(size_t width) { return (width * kPixelBytes + kGroup - 1) / kGroup; }
  static size_t spareBytes(size_t width) { return width * kTapBytes + kWidestWindow; }

  // Fills the groups of a row that has kGroup bytes or more. The offsets are those of each column's first source pixel,
  // in any order; they must outlive the plan.
  template <class Group>
  RowGather(const uint32_t *offsets, size_t width, size_t sourceBytes, Group *groups)
      : offsets_(offsets), width_(width) {
    findWindows(groups);
    moves_ = vectors_ * kVector > std::min(kWidestWindow, sourceBytes);
    if (moves_) findWindows(groups);
    const size_t lastWindow = (moves_ ? spareBytes(width) : sourceBytes) - vectors_ * kVector;
    for (size_t g = 0; g < groupCount(width); ++g) {
      const size_t first = groups[g].first, window = std::min<size_t>(groups[g].window, lastWindow);
      groups[g].window = window;
      for (size_t i = 0; i < kGroup; ++i) {
        const size_t left = offsetOf((first + i) / kPixelBytes) + (first + i) % kPixelBytes - window;
        for (int tap = 0; tap < kTaps; ++tap) groups[g].index[tap * kGroup + i] = left + tap * kPixelBytes;
      }
    }
  }

  // Where the windows would be too wide, or wider than the source, the groups are those of a row in which move() has
  // put the pixels side by side.
  bool moves() const { return moves_; }
  const uint8_t *move(const uint8_t *row, uint8_t *__restrict spare) const {
    const uint32_t *const offsets = offsets_;
    const size_t width = width_;
#pragma GCC unroll 8
    for (size_t x = 0; x < width; ++x) memcpy(spare + x * kTapBytes, row + offsets[x], kTapBytes);
    return spare;
  }

  // Calls work with the vectors of a window, as a constant for gather().
  template <class Work>
  void withVectors(const Work &work) const {
    if (vectors_ == 1) return work(std::integral_constant<int, 1>());
    if (vectors_ == 2) return work(std::integral_constant<int, 2>());
    if (vectors_ == 3) return work(std::integral_constant<int, 3>());
    work(std::integral_constant<int, 4>());
  }

 private:
  size_t offsetOf(size_t column) const {
    return moves_ ? column * kTapBytes : offsets_[column];
  }

  // A window holds whole pixels.
  template <class Group>
  void findWindows(Group *groups) {
    size_t widest = 0;
    for (size_t g = 0; g < groupCount(width_); ++g) {
      const size_t first = std::min(g * kGroup, width_ * kPixelBytes - kGroup);
      size_t lowest = SIZE_MAX, highest = 0;
      for (size_t column = first / kPixelBytes; column <= (first + kGroup - 1) / kPixelBytes; ++column) {
        lowest = std::min(lowest, offsetOf(column));
        highest = std::max(highest, offsetOf(column));
      }
      groups[g].first = first;
      groups[g].window = lowest;
      widest = std::max(widest, highest + kTapBytes - lowest);
    }
    vectors_ = (widest + kVector - 1) / kVector;
  }

  const uint32_t *offsets_;
  size_t width_, vectors_ = 0;
  bool moves_ = false;
};

}  // namespace yra::neon
#endif
