#include "sdk/core/heap.h"

#include <cstdlib>
#include <cstring>

#include "sdk/core/utils_log.h"

void *ZQYRA_SDK_MemAlloc(uint64_t size) {
  if (size == 0) {
    LOG_ERR("Invalid Size:0\n");
    return nullptr;
  }
  void *const memory = malloc(size);
  if (!memory) LOG_ERR("malloc failed!\n");
  return memory;
}

void *ZQYRA_SDK_MemCalloc(uint64_t size) {
  if (size == 0) {
    LOG_ERR("unsupported size :%zu\n", static_cast<size_t>(size));
    return nullptr;
  }
  void *const memory = ZQYRA_SDK_MemAlloc(size);
  if (memory) memset(memory, 0, size);
  return memory;
}

int ZQYRA_SDK_MemFree(void *ptr) {
  if (!ptr) return FATAL_REPORT(-1);
  free(ptr);
  return 0;
}
