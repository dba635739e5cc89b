// Greedy suppression of boxes given by their corners: the best comes first, and each further one stays unless it
// overlaps too much with one that stayed.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algutils/include/numbers.h"

namespace yra {

struct Corners {
  // The border is 1 where the corners are pixels, both inclusive; else 0.
  float area(float border) const { return (x2 - x1 + border) * (y2 - y1 + border); }

  float x1, y1, x2, y2;
};

// By columns, so that a box is compared with many in one step.
class KeptBoxes {
 public:
  static constexpr uint64_t kFloatsPerBox = 5;

  // In memory of so many floats for each box.
  KeptBoxes(float *work, int64_t capacity, float border)
      : x1_(work),
        y1_(x1_ + capacity),
        x2_(y1_ + capacity),
        y2_(x2_ + capacity),
        area_(y2_ + capacity),
        border_(border) {}

  int64_t count() const { return count_; }

  // Keeps the box unless tooMuch(intersection, union) holds with one that was kept.
  template <class TooMuch>
  bool offer(const Corners &box, float area, TooMuch tooMuch) {
    constexpr int64_t kBlock = 64;
    for (int64_t first = 0; first < count_; first += kBlock) {
      int32_t any = 0;
      for (int64_t i = first; i < std::min(first + kBlock, count_); ++i) {
        const bool meet = (box.x1 <= x2_[i]) & (x1_[i] <= box.x2) & (box.y1 <= y2_[i]) & (y1_[i] <= box.y2);
        const Corners common{std::max(box.x1, x1_[i]), std::max(box.y1, y1_[i]), std::min(box.x2, x2_[i]),
                             std::min(box.y2, y2_[i])};
        const float both = select(meet, common.area(border_), 0.0f);
        any |= tooMuch(both, area + area_[i] - both);
      }
      if (any) return false;
    }
    x1_[count_] = box.x1;
    y1_[count_] = box.y1;
    x2_[count_] = box.x2;
    y2_[count_] = box.y2;
    area_[count_++] = area;
    return true;
  }

 private:
  float *const x1_, *const y1_, *const x2_, *const y2_, *const area_;
  const float border_;
  int64_t count_ = 0;
};

// Puts the best of a list first, in order; at most so many. Gives their end.
template <class T, class IsBetter>
T *sortBest(T *begin, T *end, int64_t most, IsBetter isBetter) {
  T *const last = begin + std::min<int64_t>(most, end - begin);
  std::nth_element(begin, last, end, isBetter);
  std::sort(begin, last, isBetter);
  return last;
}

}  // namespace yra
