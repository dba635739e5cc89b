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

int NamedMutex::create(const char *name, uint32_t statFlag) {
  zqyra_osa_mutex_prm_s prm{};
  copyName(prm.name, name);
  prm.statFlag = statFlag;
  zqyra_osa_mutex_obj_s *made = nullptr;
  const int status = ZQYRA_SDK_Osa_MutexCreate(&made, &prm);
  mutex_.reset(made);
  return status;
}

int createQueue(OwnedQueue &queue, const char *name, uint32_t capacity, uint32_t statFlag) {
  zqyra_osa_que_prm_s prm{};
  copyName(prm.name, name);
  prm.maxLen = capacity;
  prm.statFlag = statFlag;
  zqyra_osa_que_obj_s *made = nullptr;
  const int status = ZQYRA_SDK_Osa_QueCreate(&made, &prm);
  queue.reset(made);
  return status;
}

int createTree(OwnedTree &tree, const char *name, uint32_t mode) {
  zqyra_utils_rbtree_prm_s prm{};
  copyName(prm.name, name);
  prm.mode = mode;
  zqyra_utils_rbtree_s *made = nullptr;
  const int status = ZQYRA_SDK_Utils_RbTreeCreate(&made, &prm);
  tree.reset(made);
  return status;
}

void *Memory::allocate(uint64_t count, uint64_t size, uint64_t alignment) const {
  constexpr uint64_t kMaxBytes = 256 << 20;
  if (count > kMaxBytes / size) return nullptr;
  return ZQYRA_SDK_Utils_Mem_CallocAllignCpu(handle_.get(), count * size,
                                             std::max<uint64_t>(alignment, sizeof(void *)));
}

}  // namespace yra::pipeline
