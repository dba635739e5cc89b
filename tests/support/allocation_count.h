// How often C++ code of this program has allocated memory, and what happens when there is none.
#pragma once

int allocationCount();

// While it lives, the calling thread gets no memory from operator new.
class NoMemory {
 public:
  NoMemory();
  ~NoMemory();
  NoMemory(const NoMemory &) = delete;
  NoMemory &operator=(const NoMemory &) = delete;
};
