#include "sdk/pipeline/log.h"

#include "sdk/pipeline/owners.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "sdk/core/module.h"

namespace yra::pipeline {

void need(bool made, const char *function, int line) {
  if (!made) throw FATAL_REPORT_AT((Where{function, line}), std::bad_alloc());
}

std::string nameOf(const char *format, ...) {
  char name[128];
  va_list args;
  va_start(args, format);
  vsnprintf(name, sizeof name, format, args);
  va_end(args);
  return name;
}

NamedMutex::NamedMutex(const std::string &name, uint32_t statFlag) {
  zqyra_osa_mutex_prm_s prm{};
  copyName(prm.name, name.c_str());
  prm.statFlag = statFlag;
  zqyra_osa_mutex_obj_s *mutex = nullptr;
  need(ZQYRA_SDK_Osa_MutexCreate(&mutex, &prm) == 0);
  mutex_.reset(mutex);
}

OwnedQueue makeQueue(const std::string &name, uint32_t capacity, uint32_t statFlag) {
  zqyra_osa_que_prm_s prm{};
  copyName(prm.name, name.c_str());
  prm.maxLen = capacity;
  prm.statFlag = statFlag;
  zqyra_osa_que_obj_s *queue = nullptr;
  need(ZQYRA_SDK_Osa_QueCreate(&queue, &prm) == 0);
  return OwnedQueue(queue);
}

OwnedTree makeTree(const std::string &name, uint32_t mode) {
  zqyra_utils_rbtree_prm_s prm{};
  copyName(prm.name, name.c_str());
  prm.mode = mode;
  zqyra_utils_rbtree_s *tree = nullptr;
  need(ZQYRA_SDK_Utils_RbTreeCreate(&tree, &prm) == 0);
  return OwnedTree(tree);
}

Memory::Memory(const char *name) : handle_(makeCpuMemory(name)) {
  need(handle_ != nullptr);
}

void *Memory::allocate(uint64_t size, uint64_t alignment) {
  void *const block =
      ZQYRA_SDK_Utils_Mem_CallocAllignCpu(handle_.get(), size, std::max<uint64_t>(alignment, sizeof(void *)));
  need(block != nullptr);
  return block;
}

}  // namespace yra::pipeline
