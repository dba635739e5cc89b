/*
 * Builds a fixed number of arenas in one memory handle and lends them to threads. A get waits
 * until the stack of available slots has an entry and pops it; a put marks the slot as returned,
 * resets the arena, pushes the slot and wakes one waiter. The pool's lock guards the stack, the
 * lent marks and the counters, but is not held during the reset. The arena module must be started
 * too, since the arenas are created through it.
 */
#include <mutex>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/memory/arena_support.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/osa/waiters.h"
#include "sdk/core/stdout_redirect.h"

namespace {

struct Slot {
  zqyra_utils_arena_s *arena;
  // During a put a slot is for a while neither lent nor on the stack, so nobody else can get the
  // arena or put it a second time.
  bool lent;
};

}  // namespace

struct zqyra_utils_arenapool_s : yra::ModuleObject {
  yra::CpuMemory memory;
  // Counts the arenas that exist already, which lets destroy() clean up a pool that was filled
  // only in part.
  uint32_t number = 0;
  Slot *slots = nullptr;

  yra::Mutex lock;  // guards all that follows, and which slots are lent
  yra::Waiters getters;
  uint32_t available = 0;
  uint32_t *stack = nullptr;  // the available slots, the one put last on top
  uint32_t puts = 0;
  uint32_t getsAsked = 0;
  uint32_t getsServed = 0;
};

namespace {

yra::Module<zqyra_utils_arenapool_s> module("Arean_ThrPool", "ZQYRA_SDK_Utils_ArenaPool_PrintObjName");

template <class T>
T *makeTable(zqyra_utils_arenapool_s &pool, int32_t number) {
  // A number of zero or less gives no table, and so no pool.
  const uint64_t size = number > 0 ? number * sizeof(T) : 0;
  void *const table = size ? ZQYRA_SDK_Utils_Mem_CallocCpu(pool.memory.get(), size) : nullptr;
  if (!table) LOG_TABLE("alloc err\n");
  return static_cast<T *>(table);
}

// On failure whatever was made stays in the pool, and the caller has to destroy it.
bool fill(zqyra_utils_arenapool_s &pool, const zqyra_utils_arenapool_prm_s &prm) {
  pool.slots = makeTable<Slot>(pool, prm.number);
  if (!pool.slots) return false;
  pool.stack = makeTable<uint32_t>(pool, prm.number);
  if (!pool.stack) return false;

  zqyra_utils_arena_prm_s arenaPrm{};
  // The arenas borrow the pool's handle, so they have to be destroyed before it.
  arenaPrm.memory = pool.memory.get();
  arenaPrm.initialSize = prm.initialSize;
  for (int32_t i = 0; i < prm.number; ++i) {
    Slot &slot = pool.slots[i];
    snprintf(arenaPrm.name, sizeof arenaPrm.name, "%s_arenapool_%d", pool.name, i);
    if (ZQYRA_SDK_Utils_Arena_Create(&slot.arena, &arenaPrm) != 0) return false;
    // The stack starts as 0, 1, 2 and so on, so in a pool of three the first get lends slot 2.
    pool.stack[i] = i;
    // Every arena counts as put once at the start. Thus puts - getsServed equals available: 4 - 0
    // = 4 in a fresh pool of four, and 4 - 1 = 3 after the first get.
    pool.puts = pool.available = ++pool.number;
  }
  return true;
}

// Arenas go first, then the tables, then the pool object, and the handle they all lie in goes
// last, when the function returns.
void destroy(zqyra_utils_arenapool_s *pool) {
  for (uint32_t i = 0; i < pool->number; ++i) ZQYRA_SDK_Utils_Arena_Destroy(pool->slots[i].arena);
  const yra::CpuMemory memory = std::move(pool->memory);  // outlives the pool, which lies in it
  if (pool->stack) ZQYRA_SDK_Utils_Mem_FreeCpu(memory.get(), pool->stack);
  if (pool->slots) ZQYRA_SDK_Utils_Mem_FreeCpu(memory.get(), pool->slots);
  yra::memoryDelete(memory.get(), pool);
}

// The answer holds only for this moment; the caller of a delete must see to it that no new get
// begins.
bool someoneWaits(zqyra_utils_arenapool_s &pool) {
  std::lock_guard<yra::Mutex> guard(pool.lock);
  return !pool.getters.none();
}

// Null for a foreign arena and for one that is back already.
Slot *takeBack(zqyra_utils_arenapool_s &pool, const zqyra_utils_arena_s *arena) {
  std::lock_guard<yra::Mutex> guard(pool.lock);
  // Compares pointers only, so a foreign arena is not touched.
  for (uint32_t i = 0; i < pool.number; ++i) {
    Slot &slot = pool.slots[i];
    if (slot.arena != arena || !slot.lent) continue;
    slot.lent = false;
    return &slot;
  }
  return nullptr;
}

struct Row {
  uint32_t id;
  char name[128];
  uint32_t number, lent, puts, getsAsked, getsServed;
  zqyra_utils_arena_sum_s sum;
};

Row rowOf(zqyra_utils_arenapool_s &pool) {
  Row row{};
  row.id = pool.id;
  yra::copyName(row.name, pool.name);
  zqyra_sdk_debug_prm_s add{};
  add.cmd = ZQYRA_UTILS_ARENA_DEBUG_ADD;
  add.args = reinterpret_cast<uint32_t *>(&row.sum);
  // Runs before the pool's lock is taken, so that lock is never held while the arenas are walked.
  // The debug call adds, which is why row starts zeroed.
  for (uint32_t i = 0; i < pool.number; ++i) ZQYRA_SDK_Utils_Arena_Debug(pool.slots[i].arena, &add);

  std::lock_guard<yra::Mutex> guard(pool.lock);
  row.number = pool.number;
  // Also counts an arena that is just being reset on its way back.
  row.lent = pool.number - pool.available;
  row.puts = pool.puts;
  row.getsAsked = pool.getsAsked;
  row.getsServed = pool.getsServed;
  return row;
}

void print(const std::vector<Row> &rows) {
  LOG_TABLE(
      "|------------------------------------------------------------ Debug Start:Arena "
      "Pool----------------------------------------------------------------------------------|\n");
  LOG_TABLE("cnt:%d\n", module.count());
  LOG_TABLE("|%6s|%-80s|%5s|%5s|%10s|%10s|%10s|%-32s|\n", "", "", "", "Using", "", "", "", "            Mem Info");
  LOG_TABLE("|%6s|%-80s|%5s|%5s|%10s|%10s|%10s|%10s|%10s|%10s|\n", "Id", "Name", "Size", "Num", "Put Total",
            "Get Total", "Get Ok", "Total Size", "Used", "Alloc Cnt");
  LOG_TABLE("|------|%s|-----|-----|----------|----------|----------|----------|----------|----------|\n",
            std::string(80, '-').c_str());
  for (const Row &row : rows) {
    LOG_TABLE("|%6d|%-80s|%5d|%5d|%10d|%10d|%10d|%10lld|%10lld|%10d|\n", row.id, row.name, row.number, row.lent,
              row.puts, row.getsAsked, row.getsServed, static_cast<long long>(row.sum.taken),
              static_cast<long long>(row.sum.used), row.sum.blocks);
  }
  LOG_TABLE(
      "|------------------------------------------------------------ Debug End:Arena "
      "Pool------------------------------------------------------------------------------------|\n");
}

}  // namespace

int ZQYRA_SDK_Utils_ArenaPool_Init(void) {
  return yra::startArenaModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_ArenaPool_DeInit(void) {
  return yra::stopArenaModule(module, YRA_HERE,
                              {"ZQYRA_SDK_Utils_ArenaPool_Init", "Arean pool leak, pls check...\n", false});
}

int ZQYRA_SDK_Utils_ArenaPool_Create(zqyra_utils_arenapool_s **out, const zqyra_utils_arenapool_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  yra::CpuMemory memory = yra::makeCpuMemory(prm->name);
  if (!memory) return -1;
  auto *const pool = yra::memoryNew<zqyra_utils_arenapool_s>(memory.get());
  if (!pool) {
    LOG_TABLE("alloc err\n");
    return -1;
  }
  // From here on the handle belongs to the pool, and destroy() frees both; before, the local owner
  // did.
  pool->memory = std::move(memory);
  yra::copyName(pool->name, prm->name);
  if (!fill(*pool, *prm)) {
    destroy(pool);
    return -1;
  }
  // Only a completely filled pool is shown to the tables.
  module.add(pool);
  *out = pool;
  return 0;
}

int ZQYRA_SDK_Utils_ArenaPool_Delete(zqyra_utils_arenapool_s *pool) {
  if (!pool) return 0;
  if (someoneWaits(*pool)) return FATAL_REPORT(-1);
  module.remove(pool);
  destroy(pool);
  return 0;
}

int ZQYRA_SDK_Utils_ArenaPool_Get(zqyra_utils_arenapool_s *pool, zqyra_utils_arena_s **out) {
  if (!pool || !out) return FATAL_REPORT(-1);
  *out = nullptr;
  std::lock_guard<yra::Mutex> guard(pool->lock);
  ++pool->getsAsked;
  const auto ready = [&] { return pool->available > 0; };
  // A wait that ends without an arena leaves getsAsked raised and getsServed as it was, so their
  // difference is the calls that still wait or gave up.
  if (pool->getters.await(pool->lock, yra::kForever, ready, [] {}) != 0) return -1;
  ++pool->getsServed;
  // With three available this pops stack[2]. The arena put back last is lent first.
  Slot &slot = pool->slots[pool->stack[--pool->available]];
  slot.lent = true;
  *out = slot.arena;
  return 0;
}

int ZQYRA_SDK_Utils_ArenaPool_Put(zqyra_utils_arenapool_s *pool, zqyra_utils_arena_s *arena) {
  if (!pool) return FATAL_REPORT(-1);
  if (!arena) {
    LOG_TABLE("arena handle is null\n");
    return -1;
  }
  // The mark is cleared before the reset, so a second put of the same arena is refused here and
  // cannot wipe the pieces of its next user.
  Slot *const slot = takeBack(*pool, arena);
  if (!slot) {
    LOG_ERR("arena:%p is not out of pool %s\n", static_cast<void *>(arena), pool->name);
    return -1;
  }
  // Zeroing and freeing can take long, so other threads may use the pool meanwhile. The slot is
  // not on the stack yet, and no get can hand it out.
  ZQYRA_SDK_Utils_Arena_Reset(arena);
  std::lock_guard<yra::Mutex> guard(pool->lock);
  // The stack cannot overflow, because a slot is pushed only after it was lent, and so is on it at
  // most once.
  pool->stack[pool->available++] = slot - pool->slots;
  ++pool->puts;
  pool->getters.wakeOne();
  return 0;
}

void *ZQYRA_SDK_Utils_ArenaPool_Alloc(zqyra_utils_arena_s *arena, int32_t size) {
  return ZQYRA_SDK_Utils_Arena_Alloc(arena, size);
}

int ZQYRA_SDK_Utils_ArenaPool_Debug(zqyra_utils_arenapool_s *pool, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  if (request->cmd != ZQYRA_UTILS_ARENAPOOL_DEBUG_TABLE) return 0;
  std::vector<Row> rows;
  // All figures are gathered before the first line is printed, so no pool is locked during output.
  module.each(pool, [&](zqyra_utils_arenapool_s &one) { rows.push_back(rowOf(one)); });
  const yra::StdoutRedirect redirect(request->path);
  print(rows);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}
