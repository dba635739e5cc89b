// The inner loop of the linear filters: a weighted sum of rows.
#pragma once

#include <algorithm>
#include <cstdint>

namespace yra::filter {

template <class In, class Sum>
struct Tap {
  const In *row;
  Sum weight;
};

namespace taps {

template <int kCount, bool kFirst, class In, class Sum>
void add(const Tap<In, Sum> *from, Sum *__restrict sums, int64_t length) {
  Tap<In, Sum> taps[kCount];
  std::copy_n(from, kCount, taps);
  for (int64_t x = 0; x < length; ++x) {
    Sum sum = kFirst ? 0 : sums[x];
    for (const Tap<In, Sum> &tap : taps) sum = static_cast<Sum>(sum + tap.weight * tap.row[x]);
    sums[x] = sum;
  }
}

template <bool kFirst, class In, class Sum>
void addUpToThree(const Tap<In, Sum> *taps, int count, Sum *sums, int64_t length) {
  (count == 1   ? add<1, kFirst, In, Sum>
   : count == 2 ? add<2, kFirst, In, Sum>
                : add<3, kFirst, In, Sum>)(taps, sums, length);
}

}  // namespace taps

// sums[x] is 0 plus weight * row[x] of each tap in turn, every partial sum as a Sum: 16-bit integers wrap around. No
// row lies in the sums.
template <class In, class Sum>
void sumTaps(const Tap<In, Sum> *list, int count, Sum *sums, int64_t length) {
  if (count == 0) {
    std::fill_n(sums, length, Sum{});
    return;
  }
  taps::addUpToThree<true>(list, count, sums, length);
  for (int done = 3; done < count; done += 3) taps::addUpToThree<false>(list + done, count - done, sums, length);
}

}  // namespace yra::filter
