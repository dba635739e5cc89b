// How often C++ code of this program has allocated memory, and what happens when there is none.
#pragma once

#include <climits>

int allocationCount();

// While it lives, the calling thread gets no memory from operator new: for so many allocations, after so many that
// work. Those of the stand-in, which the chip would not make, always work.
class NoMemory {
 public:
  explicit NoMemory(int after = 0, int times = INT_MAX);
  ~NoMemory();
  NoMemory(const NoMemory &) = delete;
  NoMemory &operator=(const NoMemory &) = delete;
};
