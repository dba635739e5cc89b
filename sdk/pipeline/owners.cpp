/*
 * Makes the core's mutexes, queues, trees and zeroed memory blocks. The create functions share one
 * pattern: fill a zeroed parameter record, let the core make the object, hand the result to its
 * owner, and return the core's status for the caller to judge. Constructors in the header turn a
 * bad status into an exception through need().
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/owners.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "sdk/core/module.h"

namespace yra::pipeline {

namespace {

void *ZQYRA_SDK_Utils_Mem_CallocCpu_WithName(zqyra_utils_mem_hndl_s *memory, uint64_t size, uint32_t alignment,
                                             const char *name) {
  zqyra_utils_mem_blk_s block{};
  block.size64 = size;
  // Raises small alignments to the size of a pointer: a type with alignof 1 gets 8 on a 64-bit
  // platform.
  block.align = std::max<uint32_t>(alignment, sizeof(void *));
  copyName(block.name, name);
  const int status = ZQYRA_SDK_Utils_Mem_Alloc(memory, &block);
  if (status == 0) return memset(block.virt, 0, size);
  LOG_ERR("ZQYRA_SDK_Utils_Mem_Alloc is fail, status:%d\n", status);
  return nullptr;
}

}  // namespace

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
  // made is still null if the core set nothing, so the owner then ends empty. A mutex it held
  // before is deleted.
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

void *Memory::allocate(uint64_t count, uint64_t size, uint32_t alignment, const char *tag) const {
  constexpr uint64_t kMaxBytes = 256 << 20;
  // Dividing first keeps count * size from overflowing. For elements of 48 bytes the limit is
  // 268435456 / 48 = 5592405, and one more is refused. size must not be 0.
  if (count > kMaxBytes / size) return nullptr;
  return ZQYRA_SDK_Utils_Mem_CallocCpu_WithName(handle_.get(), count * size, alignment, tag);
}

}  // namespace yra::pipeline
