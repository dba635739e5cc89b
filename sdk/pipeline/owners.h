// Owners of the core's named objects, for records that hold many of them.
//
// There are two ways to make one. A constructor with arguments reports a failure as a fatal state and throws
// std::bad_alloc: so a record is built by its constructor, a failure half-way undoes the rest, and the guard of the
// plain function answers -1. Or the owner begins empty and its `create` answers with the core's status, for a record
// that is filled step by step and names each failure itself.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

#include "sdk/core/heap.h"
#include "sdk/core/memory/arena_support.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/utils/utils_rbtree.h"

namespace yra::pipeline {

// For a step of a construction: throws unless it went well.
void need(bool made, const char *function = __builtin_FUNCTION(), int line = __builtin_LINE());

// A name for the core's tables, cut to their 127 characters.
std::string nameOf(const char *format, ...) __attribute__((format(printf, 1, 2)));

template <auto Delete>
struct DeleteWith {
  template <class Object>
  void operator()(Object *object) const {
    Delete(object);
  }
};
template <class Object, auto Delete>
using Owner = std::unique_ptr<Object, DeleteWith<Delete>>;

// An object on the accounted heap, whose constructor may throw.
template <class T, class... Args>
HeapPtr<T> makeOnHeap(Args &&...args) {
  std::unique_ptr<void, HeapFree> place(ZQYRA_SDK_MemCalloc(sizeof(T)));
  need(place != nullptr);
  new (place.get()) T(std::forward<Args>(args)...);
  return HeapPtr<T>(static_cast<T *>(place.release()));
}

// For std::lock_guard and OsaLock.
class NamedMutex {
 public:
  NamedMutex() = default;
  explicit NamedMutex(const std::string &name, uint32_t statFlag = 1) { need(create(name.c_str(), statFlag) == 0); }
  int create(const char *name, uint32_t statFlag = 1);

  void lock() { ZQYRA_SDK_Osa_MutexLock(mutex_.get()); }
  void unlock() { ZQYRA_SDK_Osa_MutexUnlock(mutex_.get()); }
  operator zqyra_osa_mutex_obj_s *() const { return mutex_.get(); }
  zqyra_osa_mutex_obj_s *release() { return mutex_.release(); }

 private:
  Owner<zqyra_osa_mutex_obj_s, ZQYRA_SDK_Osa_MutexDelete> mutex_;
};

using OwnedQueue = Owner<zqyra_osa_que_obj_s, ZQYRA_SDK_Osa_QueDelete>;
int createQueue(OwnedQueue &queue, const char *name, uint32_t capacity, uint32_t statFlag);

// A bounded queue of pointers to records that live elsewhere.
template <class T>
class PointerQueue {
 public:
  PointerQueue() = default;
  PointerQueue(const std::string &name, uint32_t capacity, uint32_t statFlag = 1) {
    need(create(name.c_str(), capacity, statFlag) == 0);
  }
  int create(const char *name, uint32_t capacity, uint32_t statFlag = 1) {
    return createQueue(queue_, name, capacity, statFlag);
  }

  // Never waits: false when the queue is full.
  bool put(T *record) { return ZQYRA_SDK_Osa_QuePut(queue_.get(), reinterpret_cast<uintptr_t>(record), 0) == 0; }
  // Null when none came in time, or when the thread shall end.
  T *take(uint32_t timeout) {
    uint64_t address = 0;
    if (ZQYRA_SDK_Osa_QueGet(queue_.get(), &address, timeout) != 0) return nullptr;
    return reinterpret_cast<T *>(static_cast<uintptr_t>(address));
  }
  zqyra_osa_que_obj_s &core() const { return *queue_; }
  uint32_t count() const { return ZQYRA_SDK_Osa_QueGetCount(queue_.get()); }
  uint32_t capacity() const { return ZQYRA_SDK_Osa_QueGetMaxLen(queue_.get()); }

 private:
  OwnedQueue queue_;
};

// Destroys the objects of a block and gives it back.
struct BlockDeleter {
  zqyra_utils_mem_hndl_s *memory = nullptr;
  size_t count = 1;

  template <class T>
  void operator()(T *block) const {
    if constexpr (!std::is_void_v<T>) std::destroy_n(block, count);
    ZQYRA_SDK_Utils_Mem_FreeCpu(memory, block);
  }
};
// An object or an array from a Memory.
template <class T>
using Block = std::unique_ptr<T, BlockDeleter>;

// A handle of CPU memory, under whose name the "mem" table counts its blocks. They are zero-filled, and must go before
// it does. A size that only a damaged count can ask for is refused.
class Memory {
 public:
  Memory() = default;
  explicit Memory(const char *name) { need(create(name) == 0); }
  int create(const char *name) { return (handle_ = makeCpuMemory(name)) ? 0 : -1; }

  // These three throw. A tag, cut to 15 characters, is the block's name.
  template <class T, class... Args>
  Block<T> make(Args &&...args) const {
    return makeTagged<T>("", std::forward<Args>(args)...);
  }
  template <class T, class... Args>
  Block<T> makeTagged(const char *tag, Args &&...args) const {
    Block<void> place(allocate(1, sizeof(T), alignof(T), tag), {handle_.get()});
    need(place != nullptr);
    new (place.get()) T(std::forward<Args>(args)...);
    return adopt(static_cast<T *>(place.release()));
  }
  template <class T>
  Block<T[]> array(uint32_t count, const char *tag = "") const {
    Block<T[]> block = alloc<T>(count, tag);
    need(block && count > 0);
    return block;
  }

  // Null when there is no memory. The array may be empty.
  template <class T>
  Block<T[]> alloc(uint64_t count, const char *tag = "") const {
    T *const first = static_cast<T *>(allocate(std::max<uint64_t>(count, 1), sizeof(T), alignof(T), tag));
    if (first) std::uninitialized_default_construct_n(first, count);
    return Block<T[]>(first, {handle_.get(), count});
  }

  // Makes room for so many elements in a block that is kept for its next use, or answers null. What it held is lost
  // when it grows.
  template <class T>
  T *reserve(Block<T[]> &block, uint64_t count) const {
    if (!block || block.get_deleter().count < count) block = alloc<T>(count);
    return block.get();
  }

  // Takes a single object back that was made here and that its owner has let go of.
  template <class T>
  Block<T> adopt(T *object) const {
    return Block<T>(object, {handle_.get()});
  }

 private:
  void *allocate(uint64_t count, uint64_t size, uint32_t alignment, const char *tag) const;

  CpuMemory handle_;
};

using OwnedTree = Owner<zqyra_utils_rbtree_s, ZQYRA_SDK_Utils_RbTreeDelete>;
int createTree(OwnedTree &tree, const char *name, uint32_t mode);

// An ordered map from numbers or pointers to objects, which it makes in a Memory and owns. Users lock for themselves.
template <class Key, class T>
class Map {
 public:
  Map() = default;
  Map(const std::string &name, uint32_t mode) { need(create(name.c_str(), mode) == 0); }
  int create(const char *name, uint32_t mode) { return createTree(tree_, name, mode); }
  ~Map() { destroy(); }

  // Deletes the objects and the tree.
  void destroy() {
    while (Node *const node = tree_ ? ZQYRA_SDK_Utils_RbTreeFirst(tree_.get()) : nullptr) takeNode(node);
    tree_.reset();
  }

  T *find(Key key) const {
    const Node *const node = ZQYRA_SDK_Utils_RbTreeFind(tree_.get(), numberOf(key));
    return node ? static_cast<T *>(node->value) : nullptr;
  }
  // The key must be new, and all objects from one Memory. Null when there is no memory: the object stays the caller's.
  T *tryInsert(Key key, Block<T> &&object) {
    if (ZQYRA_SDK_Utils_RbTreeInsert(tree_.get(), numberOf(key), object.get()) != 0) return nullptr;
    deleter_ = object.get_deleter();
    return object.release();
  }
  // The same, but it throws.
  T &insert(Key key, Block<T> &&object) {
    T *const inserted = tryInsert(key, std::move(object));
    need(inserted != nullptr);
    return *inserted;
  }
  // Takes the object out, if there is one.
  Block<T> take(Key key) {
    Node *const node = ZQYRA_SDK_Utils_RbTreeFind(tree_.get(), numberOf(key));
    return node ? takeNode(node) : nullptr;
  }
  uint32_t size() const { return ZQYRA_SDK_Utils_RbTreeGetCount(tree_.get()); }

  struct Iterator {
    zqyra_utils_rbtree_s *tree;
    zqyra_utils_rbtree_node_s *node;

    T &operator*() const { return *static_cast<T *>(node->value); }
    void operator++() { node = ZQYRA_SDK_Utils_RbTreeNext(tree, node); }
    bool operator!=(const Iterator &other) const { return node != other.node; }
  };
  Iterator begin() const { return {tree_.get(), ZQYRA_SDK_Utils_RbTreeFirst(tree_.get())}; }
  Iterator end() const { return {tree_.get(), nullptr}; }

 private:
  using Node = zqyra_utils_rbtree_node_s;

  static int64_t numberOf(int64_t key) { return key; }
  static int64_t numberOf(const void *key) { return reinterpret_cast<intptr_t>(key); }

  Block<T> takeNode(Node *node) {
    Block<T> object(static_cast<T *>(node->value), deleter_);
    ZQYRA_SDK_Utils_RbTreeErase(tree_.get(), node);
    return object;
  }

  OwnedTree tree_;
  BlockDeleter deleter_;
};

}  // namespace yra::pipeline
