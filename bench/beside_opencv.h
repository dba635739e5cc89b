// Prints the best time of some work beside that of the same work in OpenCV.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

// The two take turns, so that what else the machine does meets both.
inline void compare(const char *what, const std::function<void()> &own, const std::function<void()> &openCv,
                    int runs = 200) {
  using Clock = std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;
  double best[2] = {1e9, 1e9};
  for (int run = 0; run < runs; ++run) {
    for (int i = 0; i < 2; ++i) {
      const auto begin = Clock::now();
      (i ? openCv : own)();
      best[i] = std::min(best[i], Milliseconds(Clock::now() - begin).count());
    }
  }
  printf("%-36s %7.3f ms   OpenCV %7.3f ms   %5.2f\n", what, best[0], best[1], best[0] / best[1]);
}
