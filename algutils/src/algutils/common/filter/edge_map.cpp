/*
 * Finishes Canny's edge detection on a map of states, which the caller fills after the constructor
 * has laid the frame. Weak pixels beside an edge are then searched for row by row, and each one
 * found becomes an edge from which growth follows weak neighbours in all directions, with a stack
 * in place of recursion. Only after the last row has been searched are the states turned into 255
 * and 0.
 */
#include "algutils/src/algutils/common/filter/edge_map.h"

namespace yra::filter {

uint64_t EdgeMap::sizeFor(int rows, int cols) {
  // The frame adds two each way, so 3 by 4 pixels need 5 * 6 = 30 elements. The limit is there
  // because the stack holds places as 32-bit numbers.
  const uint64_t size = (rows + uint64_t{2}) * (cols + uint64_t{2});
  return size <= UINT32_MAX ? size : UINT64_MAX;
}

EdgeMap::EdgeMap(int rows, int cols, uint8_t *states, uint32_t *stack)
    : rows_(rows), cols_(cols), step_(cols + int64_t{2}), states_(states), stack_(stack) {
  memset(row(-1) - 1, kNone, step_);
  memset(row(rows) - 1, kNone, step_);
  for (int y = 0; y < rows; ++y) row(y)[-1] = row(y)[cols] = kNone;
}

// A pixel is pushed when it turns from weak to edge, so never twice.
void EdgeMap::growFrom(uint32_t place) {
  uint8_t *const states = states_;
  const int64_t step = step_;
  uint32_t *top = stack_;
  for (*top++ = place; top != stack_;) {
    const int64_t at = *--top;
    for (const int64_t neighbour :
         {at - step - 1, at - step, at - step + 1, at - 1, at + 1, at + step - 1, at + step, at + step + 1}) {
      if (states[neighbour] != kWeak) continue;
      states[neighbour] = kEdge;
      *top++ = static_cast<uint32_t>(neighbour);
    }
  }
}

void EdgeMap::writeEdges(const MatrixView<uint8_t> &dst) {
  // Growth starts at the weak pixels that touch an edge. A whole vector of pixels is searched for them at once.
  constexpr int kStrip = 1024;
  const int64_t step = step_;
  for (int y = 0; y < rows_; ++y) {
    for (int64_t first = 0; first < cols_; first += kStrip) {
      const int count = static_cast<int>(std::min<int64_t>(cols_ - first, kStrip));
      uint8_t *const here = row(y) + first;
      uint8_t touches[kStrip];
      for (int x = 0; x < count; ++x) {
        const auto three = [x](const uint8_t *states) { return states[x - 1] | states[x] | states[x + 1]; };
        // With kWeak 0 and kNone 1, the bit of kEdge is set in this OR only if one of the nine
        // states is an edge.
        const uint8_t around = three(here - step) | three(here) | three(here + step);
        touches[x] = around & (here[x] == kWeak ? kEdge : 0);
      }
      const uint8_t *const end = touches + count;
      for (const uint8_t *at = touches; (at = static_cast<const uint8_t *>(memchr(at, kEdge, end - at))); ++at) {
        uint8_t &state = here[at - touches];
        // Growth from an earlier pixel may have reached this one since the strip was searched.
        if (state != kWeak) continue;
        state = kEdge;
        growFrom(static_cast<uint32_t>(&state - states_));
      }
    }
  }
  for (int y = 0, cols = cols_; y < rows_; ++y) {
    const uint8_t *const states = row(y);
    uint8_t *const out = dst.row(y);
    for (int x = 0; x < cols; ++x) out[x] = states[x] == kEdge ? 255 : 0;
  }
}

}  // namespace yra::filter
