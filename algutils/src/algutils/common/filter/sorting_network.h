// Batcher's merge exchange sort. It has no branches, so it sorts all lanes of vectors at once.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

namespace yra::filter {

// Calls exchange(i, j), i < j, for the comparators that sort n elements.
template <class Exchange>
constexpr void forEachComparator(int64_t n, const Exchange &exchange) {
  int64_t top = 1;
  while (2 * top < n) top *= 2;
  for (int64_t p = top; p > 0; p /= 2) {
    for (int64_t q = top, r = 0, d = p; d > 0; d = q - p, q /= 2, r = p) {
      for (int64_t i = 0; i < n - d; ++i) {
        if ((i & p) == r) exchange(i, i + d);
      }
    }
  }
}

template <int kCount>
struct SortingNetwork {
  constexpr SortingNetwork() {
    forEachComparator(kCount, [this](int i, int j) { comparators[size++] = {i, j}; });
  }
  std::array<int, 2> comparators[kCount * kCount] = {};
  int size = 0;
};

template <class T, int kCount, class Order, size_t... kStep>
void sortUnrolled(T (&values)[kCount], const Order &order, std::index_sequence<kStep...>) {
  static constexpr SortingNetwork<kCount> kNetwork;
  (order(values[kNetwork.comparators[kStep][0]], values[kNetwork.comparators[kStep][1]]), ...);
}

// order(low, high) leaves the smaller value in the first. The network is spelt out, so that in a flattened caller the
// values stay in registers and the steps towards ranks that nobody reads fall away.
template <class T, int kCount, class Order>
void sortUnrolled(T (&values)[kCount], const Order &order) {
  sortUnrolled(values, order, std::make_index_sequence<SortingNetwork<kCount>().size>());
}

}  // namespace yra::filter
