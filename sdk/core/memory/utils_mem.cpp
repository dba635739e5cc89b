/*
 * Hands out memory through handles, each holding up to one sub-handle per memory type with its own
 * back end, lock, size tree and counter. A request is checked, led to the sub-handle of its type,
 * and passed on to the back end's function table; what comes back is entered in the tree and the
 * counter. A free goes the other way, and those figures decide whether a handle may be deleted.
 * The module must be started before a handle can be made, and the process-wide handle is made
 * after that start and has to be gone before the last stop.
 */
#include "sdk/core/memory/utils_mem.h"

#include <malloc.h>

#include <algorithm>
#include <cstring>

#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/osa/osa_time.h"

// Bounds both the slots of a handle and the type numbers 0 to 3. The marker for any type,
// 0xFFFFFFFF, lies outside, so it must be sorted out before it is used as an index.
constexpr uint32_t kTypes = 4;

// The type is the one asked for at creation and may be the marker for any. The slots are indexed
// by memory type and stay null where the handle has no such memory, so test a slot before using
// it.
struct zqyra_utils_mem_hndl_s {
  uint32_t memType;
  zqyra_utils_mem_sub_s *subs[kTypes];
};

// Holds the finished sub-handles, not the handles, together with the count of starts and stops. A
// sub-handle that is still listed makes the last stop fail.
yra::Module<zqyra_utils_mem_sub_s> yra::memSubs(nullptr, "ZQYRA_SDK_Utils_Mem_PrintObjName");

namespace {

using Handle = zqyra_utils_mem_hndl_s;
using Sub = zqyra_utils_mem_sub_s;

// Set by Postinit and cleared by PreDeinit; atomic because GetGlobalHdl reads it without a lock.
std::atomic<Handle *> globalHandle{nullptr};

// Null both for a number out of range and for a type without a back end. The range is tested here
// first, so asking about the marker for any type is not reported as an error.
const zqyra_utils_mem_ops_s *backendOf(uint32_t memType) {
  const zqyra_utils_mem_ops_s *ops = nullptr;
  if (memType < kTypes) ZQYRA_SDK_Utils_Mem_GetFunc(static_cast<int32_t>(memType), &ops);
  return ops;
}

// Takes back all that has been made of the sub-handle.
int destroySub(Sub *sub) {
  // A failing step does not stop the others, so nothing is left behind; the last failure is the
  // one returned.
  int status = 0;
  const auto step = [&](int result) {
    if (result != 0) status = result;
  };
  // Tree and lock may be null here, when creation stopped between the two. The back end must
  // exist, as its destroy is called without a test.
  if (sub->sizes) step(ZQYRA_SDK_Utils_RbTreeDelete(sub->sizes));
  if (sub->lock) step(ZQYRA_SDK_Osa_MutexDelete(sub->lock));
  step(sub->ops->destroy(sub->backend));
  step(sub->ops->deinit());
  yra::heapDelete(sub);
  return status;
}

// Builds one sub-handle and puts it into the owner's slot as the last step. On failure the slot
// stays untouched and whatever was made so far is undone here.
int ZQYRA_SDK_Utils_Mem_Create_Inner(Handle &owner, const zqyra_utils_mem_prm_s &prm, uint32_t memType) {
  const size_t length = strnlen(prm.name, sizeof prm.name);
  // A result of 128 means that no terminator was found in the field. With 127 characters the name
  // still fits with its terminator.
  if (length == 0 || length == sizeof prm.name) {
    LOG_ERR("Invalid name len:%zd\n", length);
    return -1;
  }
  Sub *const sub = yra::heapNew<Sub>();
  if (!sub) return FATAL_REPORT(-1);
  yra::copyName(sub->name, prm.name);
  sub->owner = &owner;
  sub->memType = memType;
  sub->ops = backendOf(memType);
  sub->shownMs = ZQYRA_SDK_Osa_GetMonotonicMs();

  int status = sub->ops->init();
  if (status == 0) {
    status = sub->ops->create(&sub->backend, &prm);
    // destroySub can't be used yet, since it would destroy a back end that was not made. Only the
    // init is taken back, and the record is freed below.
    if (status != 0) sub->ops->deinit();
  }
  if (status != 0) {
    yra::heapDelete(sub);
    return FATAL_REPORT(-1);
  }
  zqyra_osa_mutex_prm_s lock{{}, 1};
  // Tree and lock share the derived name: "global" gives "global_mem".
  snprintf(lock.name, sizeof lock.name, "%s_mem", prm.name);
  zqyra_utils_rbtree_prm_s tree{prm.treeMode, {}, nullptr};
  yra::copyName(tree.name, lock.name);
  // The tree is tried only once the lock exists. From here on the back end is complete, so
  // destroySub can undo the rest.
  if (ZQYRA_SDK_Osa_MutexCreate(&sub->lock, &lock) != 0 || ZQYRA_SDK_Utils_RbTreeCreate(&sub->sizes, &tree) != 0) {
    destroySub(sub);
    return FATAL_REPORT(-1);
  }
  // Listed only when complete, so the failure paths above have nothing to remove from the list.
  yra::memSubs.add(sub);
  owner.subs[memType] = sub;
  LOG_INFO("Create memtype[%d] handle for module[%s] ok!\n", memType, sub->name);
  return 0;
}

// Doesn't check for blocks still out or waiting threads; that is up to the callers. Empty slots
// are skipped, so Create can also use it on a handle that is only partly built.
int destroyHandle(Handle *hndl) {
  int status = 0;
  for (Sub *sub : hndl->subs) {
    if (!sub) continue;
    // Off the list before it is destroyed, so that nobody walking the list meets a freed record.
    yra::memSubs.remove(sub);
    if (const int result = destroySub(sub); result != 0) status = result;
  }
  yra::heapDelete(hndl);
  return status;
}

// True while a thread is inside Mem_Alloc on one of the sub-handles, for instance waiting for room
// in a pool.
bool someoneAsks(const Handle &hndl) {
  return std::any_of(std::begin(hndl.subs), std::end(hndl.subs), [](const Sub *sub) { return sub && sub->askers > 0; });
}

// Whether something that the handle gave is still out; reports it.
bool leaks(const Handle &hndl, yra::Where where) {
  bool found = false;
  for (const Sub *sub : hndl.subs) {
    if (!sub) continue;
    // One snapshot serves both the comparison and the report, so the printed figures belong
    // together.
    const yra::MemUsage usage = sub->counter.usage();
    if (usage.allocated == usage.freed) continue;
    found = true;
    LOG_ERR_AT(where, "%s memleak[%zu byte]: alloc:%zu byte, free:%zu byte! allocCnt:%u freeCnt:%u\n", sub->name,
               usage.inUse(), usage.allocated, usage.freed, usage.allocCount, usage.freeCount);
  }
  return found;
}

bool refuseEmpty(uint64_t size, yra::Where where) {
  if (size != 0) return false;
  LOG_ERR_AT(where, "unsupported size :%zu\n", size);
  return true;
}

// The plain forms can't tell which of the handle's memories is meant.
bool refuseAny(const Handle &hndl, const char *advice, yra::Where where) {
  // A handle of any type passes its marker on as the type, which would fit no slot. It is stopped
  // here with a hint at the function to use instead.
  if (hndl.memType != ZQYRA_SDK_MEMORY_TYPE_ANY) return false;
  LOG_ERR_AT(where, "%s\n", advice);
  return true;
}

// What the handle has of the type; null, with a report, when that can't be asked of it.
Sub *subOf(const Handle &hndl, uint32_t memType, yra::Where where) {
  // A handle of one type accepts just its own number. One of any type goes on to the checks below:
  // type 1 is in range, but its slot is null because Create leaves the pool out, so it ends as
  // unsupported.
  if (hndl.memType != ZQYRA_SDK_MEMORY_TYPE_ANY && hndl.memType != memType) {
    LOG_ERR_AT(where, "type(%d) is not the same with create type(%d)\n", memType, hndl.memType);
    return nullptr;
  }
  if (memType >= kTypes) {
    LOG_ERR_AT(where, "Invalid memTYPE :%d\n", memType);
    return nullptr;
  }
  if (!hndl.subs[memType]) LOG_ERR_AT(where, "unsupported memTYPE :%d\n", memType);
  return hndl.subs[memType];
}

// The processor's address wins over the device address, so a block must come back with the same
// pair it was given. Allocated as 0x1000 and 0x80000000 it is filed under 0x1000; freed with a
// null pointer it would be looked up under 0x80000000 and not found.
int64_t keyOf(const void *virt, uint64_t phys) {
  return static_cast<int64_t>(virt ? reinterpret_cast<uintptr_t>(virt) : phys);
}

// The size itself is stored in the node's value pointer, so there is nothing behind that pointer
// to follow or free.
bool remember(const Sub &sub, const void *virt, uint64_t phys, uint64_t size) {
  const yra::OsaLock guard(sub.lock);
  return ZQYRA_SDK_Utils_RbTreeInsert(sub.sizes, keyOf(virt, phys), reinterpret_cast<void *>(size)) == 0;
}

// Takes no lock: forget holds the sub-handle's around it, and other callers must guard their tree
// themselves. The size is read before the erase, after which the node must not be touched.
uint64_t sizeIn(zqyra_utils_rbtree_s *tree, int64_t key, bool remove) {
  zqyra_utils_rbtree_node_s *const node = ZQYRA_SDK_Utils_RbTreeFind(tree, key);
  if (!node) return 0;
  const auto size = reinterpret_cast<uintptr_t>(node->value);
  if (remove) ZQYRA_SDK_Utils_RbTreeErase(tree, node);
  return size;
}

// The size of a block that comes back; 0 for an address at which none is out.
uint64_t forget(const Sub &sub, const void *virt, uint64_t phys) {
  const yra::OsaLock guard(sub.lock);
  return sizeIn(sub.sizes, keyOf(virt, phys), true);
}

// Asks the back end, then records the block. CPU blocks are not put into the tree, because the C
// library can tell their size.
int allocate(Sub &sub, zqyra_utils_mem_blk_s &blk) {
  const bool cpu = sub.memType == ZQYRA_SDK_MEMORY_TYPE_HOST_CPU;
  const uint64_t size = yra::blockSize(blk);
  const int status = sub.ops->alloc(sub.backend, &blk);
  // A pool query succeeds without an address; then there is no block to record or count.
  if (status == 0 && (blk.virt || blk.phys)) {
    if (!cpu && !remember(sub, blk.virt, blk.phys, size)) {
      // A block without a record could not be freed later, so it goes straight back and its
      // addresses are cleared before the failure is returned.
      sub.ops->free(sub.backend, blk.virt, blk.phys, size);
      blk.virt = nullptr;
      blk.phys = 0;
      return FATAL_REPORT(-1);
    }
    // For CPU memory the usable size is counted, as release does too. If 24 bytes are usable for a
    // request of 10, both sides count 24 and the leak check balances; counting 10 here would not.
    sub.counter.take(cpu ? malloc_usable_size(blk.virt) : size);
  }
  if (sub.backtrace.on() && sub.memType != ZQYRA_SDK_MEMORY_TYPE_POOL) {
    sub.backtrace.printAlloc(size, blk.virt, blk.phys);
  }
  return status;
}

// The reverse of allocate: finds the size, gives the block to the back end, and counts it as freed
// only when that worked.
int release(Sub &sub, void *virt, uint64_t phys) {
  const bool cpu = sub.memType == ZQYRA_SDK_MEMORY_TYPE_HOST_CPU;
  // Freeing null is accepted for CPU memory, as with free().
  if (cpu && !virt) return 0;
  // Taken out first: once the back end has the block, another thread may get its address.
  const uint64_t size = cpu ? malloc_usable_size(virt) : forget(sub, virt, phys);
  // For the types in the tree, 0 means that no block is out at this address, as after a second
  // free. The back end is not called then.
  if (size == 0) return FATAL_REPORT(-1);
  if (sub.backtrace.on() && sub.memType != ZQYRA_SDK_MEMORY_TYPE_POOL) sub.backtrace.printFree(virt, phys);
  if (sub.ops->free(sub.backend, virt, phys, size) != 0) {
    // The back end still has the block in use, so the record is put back; the block goes on
    // counting as out and can be freed again.
    if (!cpu) remember(sub, virt, phys, size);
    return FATAL_REPORT(-1);
  }
  sub.counter.give(size);
  return 0;
}

// Goes straight to the CPU slot, so it works for handles of any type as well as for CPU handles.
// The alignment is bounded because the block record holds it in 32 bits.
void *allocateCpu(Handle *hndl, uint64_t size, uint64_t align, yra::Where where) {
  if (!hndl || align > UINT32_MAX) return FATAL_REPORT_AT(where, nullptr);
  if (refuseEmpty(size, where)) return nullptr;
  Sub *const sub = hndl->subs[ZQYRA_SDK_MEMORY_TYPE_HOST_CPU];
  if (!sub) {
    LOG_ERR_AT(where, "unsupported memTYPE :%d\n", ZQYRA_SDK_MEMORY_TYPE_HOST_CPU);
    return nullptr;
  }
  zqyra_utils_mem_blk_s blk{};
  // The 32-bit field is used while the size fits. 3 GiB, 3221225472, is above 2147483647, so size
  // stays 0 and size64 carries it.
  if (size <= INT32_MAX) {
    blk.size = static_cast<int32_t>(size);
  } else {
    blk.size64 = size;
  }
  blk.align = static_cast<uint32_t>(align);
  return allocate(*sub, blk) == 0 ? blk.virt : FATAL_REPORT_AT(where, nullptr);
}

// Lets null through, so that the callers can wrap an allocation in it without testing the result.
void *cleared(void *memory, uint64_t size) {
  return memory ? memset(memory, 0, size) : nullptr;
}

}  // namespace

int ZQYRA_SDK_Utils_Mem_Init(void) {
  // Before the module counts as started: a second caller may make a handle at once.
  ZQYRA_SDK_Utils_Mem_RegBackends();
  // Only the first start sets up the figures; later ones just raise the count.
  const yra::ModuleChange change = yra::memSubs.enter();
  if (change.kind == yra::ModuleChange::Joined) {
    LOG_INFO("Module mem refCnt:%d\n", change.users);
    return 0;
  }
  yra::startMemFigures();
  LOG_INFO(" Module mem inited, refCnt:%d\n", change.users);
  return 0;
}

int ZQYRA_SDK_Utils_Mem_DeInit(void) {
  const yra::ModuleChange change = yra::memSubs.leave();
  if (change.kind == yra::ModuleChange::NotStarted || change.kind == yra::ModuleChange::NoUsers) {
    LOG_WARN("invalid refCnt:%d\n", 0);
    return -1;
  }
  // Other users remain. The table is still printed, and the call succeeds without shutting
  // anything down.
  if (change.kind == yra::ModuleChange::Left) LOG_WARN("pModule->refCnt:%u\n", change.users);
  yra::printMemTable(nullptr);
  if (change.kind == yra::ModuleChange::Left) return 0;
  // The names listed are those of sub-handles, so a handle of any type may show up more than once.
  if (change.kind == yra::ModuleChange::ObjectsAlive) {
    LOG_ERR(" res leak,pls check...\n");
    for (const std::string &name : change.alive) LOG_WARN(" obj name:%s\n", name.c_str());
    return -1;
  }
  yra::heapBacktrace.switchOff();
  LOG_INFO("Module Mem Deinited!\n");
  return 0;
}

// Needs a started module, and does nothing when the global handle is already there.
int ZQYRA_SDK_Utils_Mem_Postinit(void) {
  if (!yra::memSubs.started()) {
    LOG_ERR("mem module is not inited\n");
    return -1;
  }
  if (globalHandle) return 0;
  // The pool fields can stay 0, because a handle of any type gets no pool.
  const zqyra_utils_mem_prm_s prm{1, "global", ZQYRA_SDK_MEMORY_TYPE_ANY, 0, 0, 0, {}};
  Handle *hndl = nullptr;
  if (ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm) != 0) return FATAL_REPORT(-1);
  globalHandle = hndl;
  LOG_INFO("global mem handle created\n");
  return 0;
}

// Has to run before the last DeInit, which would otherwise find the global sub-handles alive and
// fail. Without a global handle it succeeds and does nothing.
int ZQYRA_SDK_Utils_Mem_PreDeinit(void) {
  if (!yra::memSubs.started()) {
    LOG_ERR("mem module is not inited\n");
    return -1;
  }
  Handle *const hndl = globalHandle;
  if (!hndl) return 0;
  if (leaks(*hndl, YRA_HERE)) return FATAL_REPORT(-1);
  // Withdrawn before it is destroyed, so that GetGlobalHdl no longer gives it out.
  globalHandle = nullptr;
  return destroyHandle(hndl) == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_Mem_GetGlobalHdl(Handle **out) {
  if (!out) {
    LOG_ERR("hndl is NULL\n");
    return -1;
  }
  if (!yra::memSubs.started()) {
    LOG_ERR("mem module is not inited\n");
    return -1;
  }
  Handle *const hndl = globalHandle;
  if (!hndl) {
    LOG_ERR("please call ZQYRA_SDK_Init first\n");
    return -1;
  }
  *out = hndl;
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Create(Handle **out, const zqyra_utils_mem_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!yra::memSubs.requireStarted(YRA_HERE)) return -1;
  const bool any = prm->memType == ZQYRA_SDK_MEMORY_TYPE_ANY;
  // A single type without a back end is refused before anything is allocated. Create_Inner relies
  // on this, as it uses the function table without a test.
  if (!any && !backendOf(prm->memType)) {
    LOG_ERR("Invalid memTYPE :%d\n", prm->memType);
    return -1;
  }
  Handle *const hndl = yra::heapNew<Handle>();
  if (!hndl) return FATAL_REPORT(-1);
  hndl->memType = prm->memType;
  for (uint32_t type = 0; type < kTypes; ++type) {
    // For any type the loop takes what has a back end at this moment: slots 0 and 2 with a
    // registered platform, slot 0 alone without one. A platform registered later is not added to
    // existing handles.
    const bool wanted = any ? type != ZQYRA_SDK_MEMORY_TYPE_POOL && backendOf(type) : type == prm->memType;
    if (wanted && ZQYRA_SDK_Utils_Mem_Create_Inner(*hndl, *prm, type) != 0) {
      // Takes back the types made in earlier rounds too, such as the CPU memory when the
      // platform's turn fails.
      destroyHandle(hndl);
      return -1;
    }
  }
  *out = hndl;
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Delete(Handle *hndl) {
  if (!hndl || someoneAsks(*hndl) || leaks(*hndl, YRA_HERE)) return FATAL_REPORT(-1);
  return destroyHandle(hndl) == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_Mem_Alloc(Handle *hndl, zqyra_utils_mem_blk_s *blk) {
  if (!hndl || !blk) return FATAL_REPORT(-1);
  if (blk->size < 0 || yra::blockSize(*blk) == 0) {
    LOG_ERR("unsupported size :%d  %zu\n", blk->size, blk->size64);
    return -1;
  }
  const bool any = hndl->memType == ZQYRA_SDK_MEMORY_TYPE_ANY;
  // The type in the block record counts only for handles of any type; others ignore it.
  Sub *const sub = subOf(*hndl, any ? blk->memType : hndl->memType, YRA_HERE);
  if (!sub) return -1;
  // Held up for the whole call, which may wait long in a pool; Delete refuses the handle
  // meanwhile.
  ++sub->askers;
  const int status = allocate(*sub, *blk);
  --sub->askers;
  return status;
}

int ZQYRA_SDK_Utils_Mem_CAlloc(Handle *hndl, zqyra_utils_mem_blk_s *blk) {
  if (!hndl || !blk) return FATAL_REPORT(-1);
  // The clearing below goes by the 32-bit size, so a request that uses only size64 is refused
  // here. Negative sizes are left to Mem_Alloc.
  if (blk->size == 0) {
    LOG_ERR("unsupported size :%d\n", blk->size);
    return -1;
  }
  const int status = ZQYRA_SDK_Utils_Mem_Alloc(hndl, blk);
  if (status == 0) cleared(blk->virt, blk->size);
  return status;
}

void *ZQYRA_SDK_Utils_Mem_AllocCpu(Handle *hndl, uint64_t size) {
  return allocateCpu(hndl, size, 0, YRA_HERE);
}

void *ZQYRA_SDK_Utils_Mem_CallocCpu(Handle *hndl, uint64_t size) {
  return cleared(allocateCpu(hndl, size, 0, YRA_HERE), size);
}

void *ZQYRA_SDK_Utils_Mem_CallocAllignCpu(Handle *hndl, uint64_t size, uint64_t align) {
  // An alignment of 0 would select plain malloc in the back end, so it is replaced by 64 first.
  return cleared(allocateCpu(hndl, size, align ? align : 64, YRA_HERE), size);
}

int ZQYRA_SDK_Utils_Mem_Free(Handle *hndl, void *virt, uint64_t phys) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseAny(*hndl, "Create handle with memtype of ANY, please call ZQYRA_SDK_Utils_Mem_FreeExt", YRA_HERE))
    return -1;
  return ZQYRA_SDK_Utils_Mem_FreeExt(hndl, virt, phys, hndl->memType);
}

int ZQYRA_SDK_Utils_Mem_FreeExt(Handle *hndl, void *virt, uint64_t phys, uint32_t memType) {
  if (!hndl) return FATAL_REPORT(-1);
  Sub *const sub = subOf(*hndl, memType, YRA_HERE);
  return sub ? release(*sub, virt, phys) : -1;
}

int ZQYRA_SDK_Utils_Mem_FreeCpu(Handle *hndl, void *ptr) {
  if (!hndl) return FATAL_REPORT(-1);
  // Taken directly from its slot, so no type has to be named; a handle of a pool or of platform
  // memory has null here and is refused.
  Sub *const sub = hndl->subs[ZQYRA_SDK_MEMORY_TYPE_HOST_CPU];
  if (!sub) {
    LOG_ERR("unsupported memTYPE of cpu\n");
    return -1;
  }
  return release(*sub, ptr, 0);
}

int ZQYRA_SDK_Utils_Mem_Copy(Handle *hndl, const void *src, void *dst, uint64_t size, uint32_t direction) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseEmpty(size, YRA_HERE)) return -1;
  if (refuseAny(*hndl, "Create handle with memtype of ANY, please call ZQYRA_SDK_Utils_Mem_CopyExt", YRA_HERE))
    return -1;
  return ZQYRA_SDK_Utils_Mem_CopyExt(hndl, src, dst, size, direction, hndl->memType);
}

int ZQYRA_SDK_Utils_Mem_CopyExt(Handle *hndl, const void *src, void *dst, uint64_t size, uint32_t direction,
                                uint32_t memType) {
  if (!hndl || !src || !dst) return FATAL_REPORT(-1);
  if (refuseEmpty(size, YRA_HERE)) return -1;
  Sub *const sub = subOf(*hndl, memType, YRA_HERE);
  if (!sub) return -1;
  // The size is not compared with the blocks' sizes, and the ranges must not overlap, since the
  // back ends copy with memcpy.
  sub->ops->copy(sub->backend, src, dst, size, direction);
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Map(Handle *hndl, uint64_t address, uint64_t address2) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseAny(*hndl, "Create handle with memtype of ANY, please call ZQYRA_SDK_Utils_Mem_MapExt", YRA_HERE))
    return -1;
  return ZQYRA_SDK_Utils_Mem_MapExt(hndl, address, address2, hndl->memType);
}

int ZQYRA_SDK_Utils_Mem_MapExt(Handle *hndl, uint64_t address, uint64_t address2, uint32_t memType) {
  if (!hndl) return FATAL_REPORT(-1);
  Sub *const sub = subOf(*hndl, memType, YRA_HERE);
  if (!sub) return -1;
  if (sub->ops->map(sub->backend, address, address2) == 0) return 0;
  return FATAL_REPORT_AT((yra::Where{"ZQYRA_SDK_Utils_Mem_Map_Inner", __LINE__}), -1);
}

int ZQYRA_SDK_Utils_Mem_UnMap(Handle *hndl, uint64_t address) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseAny(*hndl, "Create handle with memtype of ANY, unsupported unmap function", YRA_HERE)) return -1;
  return ZQYRA_SDK_Utils_Mem_UnMapExt(hndl, address, hndl->memType);
}

int ZQYRA_SDK_Utils_Mem_UnMapExt(Handle *hndl, uint64_t address, uint32_t memType) {
  if (!hndl) return FATAL_REPORT(-1);
  Sub *const sub = subOf(*hndl, memType, YRA_HERE);
  if (!sub) return -1;
  if (sub->ops->unmap(sub->backend, address) == 0) return 0;
  return FATAL_REPORT_AT((yra::Where{"ZQYRA_SDK_Utils_Mem_UnMap_Inner", __LINE__}), -1);
}

int ZQYRA_SDK_Utils_Mem_FlushCache(Handle *hndl, uint64_t size, void *virt, uint64_t phys) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseEmpty(size, YRA_HERE)) return -1;
  if (refuseAny(*hndl, "Unsupported handle of mem any, please call ZQYRA_SDK_Utils_Mem_CacheOpExt", YRA_HERE))
    return -1;
  return ZQYRA_SDK_Utils_Mem_CacheOpExt(hndl, size, virt, phys, ZQYRA_SDK_CACHE_FLUSH, hndl->memType);
}

int ZQYRA_SDK_Utils_Mem_CacheOpExt(Handle *hndl, uint64_t size, void *virt, uint64_t phys, uint32_t operation,
                                   uint32_t memType) {
  if (!hndl) return FATAL_REPORT(-1);
  if (refuseEmpty(size, YRA_HERE)) return -1;
  Sub *const sub = subOf(*hndl, memType, YRA_HERE);
  if (!sub) return -1;
  // Flush has a slot of its own in the table; the other operations use the general one if the back
  // end has it. CPU and pool memory have neither, so every operation on them ends in the 0 below.
  if (operation != ZQYRA_SDK_CACHE_FLUSH && sub->ops->cacheOp) {
    return sub->ops->cacheOp(sub->backend, size, virt, phys, operation);
  }
  return sub->ops->flush ? sub->ops->flush(sub->backend, size, virt, phys) : 0;
}

uint64_t ZQYRA_SDK_Utils_Mem_GetSizeFromRbTree(zqyra_utils_rbtree_s *tree, int64_t key, uint32_t remove) {
  // Only exactly 1 removes the entry; any other value just looks.
  const uint64_t size = sizeIn(tree, key, remove == 1);
  return size != 0 ? size : FATAL_REPORT(0);
}
