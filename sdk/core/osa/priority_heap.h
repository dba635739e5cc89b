// The order of priority queues and message queues: a heap with the highest priority on top.
//
// Equal priorities leave in the order that these steps give, on which callers may rely: A, B, C come out as A, C, B.
#pragma once

#include <cstdint>

namespace yra {

template <class Value>
struct HeapEntry {
  uint32_t priority;
  Value value;
};

// The entries stand from index 1 to count, as they are before the call; index 0 holds nothing.
template <class Value>
void heapPush(HeapEntry<Value> *entries, uint32_t count, uint32_t priority, Value value) {
  uint32_t i = count + 1;
  for (; i > 1 && entries[i / 2].priority < priority; i /= 2) entries[i] = entries[i / 2];
  entries[i] = {priority, value};
}

// There is at least one entry.
template <class Value>
Value heapPop(HeapEntry<Value> *entries, uint32_t count) {
  const Value top = entries[1].value;
  const HeapEntry<Value> moving = entries[count--];
  uint32_t i = 1;
  while (2 * i <= count) {
    uint32_t child = 2 * i;
    if (child < count && entries[child + 1].priority >= entries[child].priority) ++child;
    if (entries[child].priority <= moving.priority) break;
    entries[i] = entries[child];
    i = child;
  }
  entries[i] = moving;
  return top;
}

}  // namespace yra
