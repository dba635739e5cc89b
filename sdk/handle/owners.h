// Owners of what a handle takes from the core: its memory handle, blocks of that, named locks, queues and trees.
// The pipeline's owners are built by constructors that throw. These begin empty and answer with a status, since a
// handle makes them step by step, some only for certain algorithms, and names each failure in its log.
#pragma once

#include <algorithm>
#include <cstdio>
#include <memory>
#include <type_traits>

#include "algutils/include/kepo_owner.h"
#include "sdk/core/arena_support.h"
#include "sdk/core/osa_mutex.h"
#include "sdk/core/osa_que.h"
#include "sdk/core/utils_mem.h"
#include "sdk/core/utils_rbtree.h"

namespace yra::opu {

using OwnedMutex = Owned<zqyra_osa_mutex_obj_s *, ZQYRA_SDK_Osa_MutexDelete>;
using OwnedQueue = Owned<zqyra_osa_que_obj_s *, ZQYRA_SDK_Osa_QueDelete>;

// A count from outside, cut to the room that there is.
template <class T>
uint32_t bounded(T count, size_t room) {
  return static_cast<uint32_t>(std::clamp<int64_t>(count, 0, room));
}

inline int createMutex(zqyra_osa_mutex_obj_s **out, const char *name) {
  zqyra_osa_mutex_prm_s prm{};
  copyName(prm.name, name);
  prm.statFlag = 1;
  return ZQYRA_SDK_Osa_MutexCreate(out, &prm);
}

inline int createQueue(OwnedQueue &queue, const char *name, uint32_t depth) {
  zqyra_osa_que_prm_s prm{};
  prm.maxLen = depth;
  copyName(prm.name, name);
  prm.statFlag = 1;
  return ZQYRA_SDK_Osa_QueCreate(queue.slot(), &prm);
}

// Destroys the objects of a block and gives it back.
struct BlockDeleter {
  zqyra_utils_mem_hndl_s *memory = nullptr;
  size_t count = 0;

  template <class T>
  void operator()(T *first) const {
    std::destroy_n(first, count);
    ZQYRA_SDK_Utils_Mem_FreeCpu(memory, first);
  }
};

template <class T>
using Block = std::unique_ptr<T[], BlockDeleter>;

// A handle's CPU memory. It outlives its blocks.
class Memory {
 public:
  int create(const char *name) { return (handle_ = makeCpuMemory(name)) ? 0 : -1; }

  // Zero-filled. Null when there is no memory, and for a size that only a damaged count can ask for.
  template <class T>
  Block<T> alloc(uint64_t count) const {
    if (count > kMaxBytes / sizeof(T)) return nullptr;
    void *const place = ZQYRA_SDK_Utils_Mem_CallocCpu(handle_.get(), std::max<uint64_t>(count, 1) * sizeof(T));
    if (!place) return nullptr;
    std::uninitialized_default_construct_n(static_cast<T *>(place), count);
    return Block<T>(static_cast<T *>(place), {handle_.get(), count});
  }

  // Makes room for so many elements in a block that is kept for its next use. What it held is lost when it grows.
  template <class T>
  T *reserve(Block<T> &block, uint64_t count) const {
    if (!block || block.get_deleter().count < count) block = alloc<T>(count);
    return block.get();
  }

 private:
  static constexpr uint64_t kMaxBytes = 256 << 20;

  CpuMemory handle_;
};

// A record for each of some cameras, in a named tree under a named lock. Before it is created it is empty and keeps
// nothing. The functions given to it run under the lock.
template <class Record>
class CameraTree {
 public:
  CameraTree() = default;
  CameraTree(const CameraTree &) = delete;
  CameraTree &operator=(const CameraTree &) = delete;
  ~CameraTree() { destroy(); }

  int create(const Memory &memory, const char *name, const char *lockName) {
    zqyra_utils_rbtree_prm_s prm{};
    prm.mode = 1;
    copyName(prm.name, name);
    memory_ = &memory;
    const int status = ZQYRA_SDK_Utils_RbTreeCreate(tree_.slot(), &prm);
    return status != 0 ? status : createMutex(lock_.slot(), lockName);
  }

  void destroy() {
    while (Node *const node = tree_ ? ZQYRA_SDK_Utils_RbTreeFirst(tree_) : nullptr) drop(node);
    tree_.reset();
    lock_.reset();
  }

  bool exists() const { return lock_; }

  // False when the camera has no record.
  template <class Use>
  bool with(int32_t camera, Use use) {
    if (!exists()) return false;
    const OsaLock guard(lock_);
    Node *const node = ZQYRA_SDK_Utils_RbTreeFind(tree_, camera);
    if (node) use(recordOf(node));
    return node;
  }

  // The same after making a zeroed record, if there is none. False when there is no memory for it.
  template <class Use>
  bool withNew(int32_t camera, Use use) {
    if (!exists()) return true;
    const OsaLock guard(lock_);
    if (Node *const node = ZQYRA_SDK_Utils_RbTreeFind(tree_, camera)) return use(recordOf(node)), true;
    Block<Record> record = memory_->alloc<Record>(1);
    if (!record || ZQYRA_SDK_Utils_RbTreeInsert(tree_, camera, record.get()) != 0) return false;
    free_ = record.get_deleter();
    return use(*record.release()), true;
  }

  // In the order of the cameras.
  template <class Use>
  void forEach(Use use) {
    if (!exists()) return;
    const OsaLock guard(lock_);
    for (Node *node = ZQYRA_SDK_Utils_RbTreeFirst(tree_); node; node = ZQYRA_SDK_Utils_RbTreeNext(tree_, node))
      use(recordOf(node));
  }

  void erase(int32_t camera) {
    if (!exists()) return;
    const OsaLock guard(lock_);
    if (Node *const node = ZQYRA_SDK_Utils_RbTreeFind(tree_, camera)) drop(node);
  }

 private:
  using Node = zqyra_utils_rbtree_node_s;

  static Record &recordOf(Node *node) { return *static_cast<Record *>(node->value); }
  void drop(Node *node) {
    free_(&recordOf(node));
    ZQYRA_SDK_Utils_RbTreeErase(tree_, node);
  }

  const Memory *memory_ = nullptr;
  BlockDeleter free_;
  Owned<zqyra_utils_rbtree_s *, ZQYRA_SDK_Utils_RbTreeDelete> tree_;
  OwnedMutex lock_;
};

}  // namespace yra::opu
