/*
 * Turns the counters of the plain heap and of each listed memory item into debug tables, balance
 * lines and an array of figures for callers. Figures are first copied into rows while the module
 * lock is held and printed after it is released, since nothing may be logged under that lock. Two
 * snapshots of the heap, one for the core and one for the application, split its usage between
 * them; they must be recorded in that order after startMemFigures(). The backtrace printer is
 * separate and writes a call stack for single blocks while it is switched on.
 */
#include <execinfo.h>
#include <malloc.h>

#include <cstdlib>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"

yra::MemBacktrace yra::heapBacktrace;

namespace {

using Sub = zqyra_utils_mem_sub_s;

// Indexed by memType, so the order has to follow the values of the memory types, and a row's type
// must lie within the table.
constexpr const char *kTypeNames[] = {"cpu", "pool", "hw_host", "hw_sub"};

std::atomic<uint64_t> heapShownMs{0};

yra::Mutex figuresLock;   // guards what follows
yra::MemUsage coreUsage;  // of the plain heap, when the core had started
yra::MemUsage appUsage;   // since then, when the core's stop began

// Reading restarts the interval: an item shown at 1000 ms and again at 4500 ms reports 3500 the
// second time.
uint64_t sinceShown(std::atomic<uint64_t> &shownMs) {
  const uint64_t now = ZQYRA_SDK_Osa_GetMonotonicMs();
  return now - shownMs.exchange(now);
}

// Owns a copy of the name, because the item may be destroyed between collecting the rows and
// printing them.
struct Row {
  char name[128];
  uint32_t memType;
  yra::MemUsage usage;
  uint64_t elapsedMs;
};

Row heapRow() {
  return Row{"Default", ZQYRA_SDK_MEMORY_TYPE_HOST_CPU, yra::heapUsage(), sinceShown(heapShownMs)};
}

Row subRow(Sub &sub) {
  Row row{{}, sub.memType, sub.counter.usage(), sinceShown(sub.shownMs)};
  yra::copyName(row.name, sub.name);
  return row;
}

// The widths here repeat those of the heading in printRows(); change both together.
void printRow(const char *name, const char *type, const yra::MemUsage &usage, uint64_t elapsedMs) {
  LOG_TABLE("|%64s|%8s|%6d|%32zu|%32zu|%32zu|%10u|%10u|%10u|\n", name, type, 1, usage.allocated, usage.freed,
            usage.inUse(), usage.allocCount, usage.freeCount, static_cast<uint32_t>(elapsedMs));
}

void printLibraryHeap() {
#if __GLIBC_PREREQ(2, 33)
  const auto info = mallinfo2();
#else  // ints, which hold up to 4 GB without their sign
  const auto info = mallinfo();
#endif
  // Going through the unsigned type of the same width restores large figures: 3 GB in a 32-bit int
  // reads as -1073741824 and becomes 3221225472 again, where a direct cast to size_t would extend
  // the sign.
  const auto figure = [](auto value) -> size_t { return std::make_unsigned_t<decltype(value)>(value); };
  LOG_TABLE("--------------C Library Stats Start -----------------\n");
  // Blocks that malloc maps on their own are not part of the arena figure, so hblkhd is added here
  // and to the bytes in use.
  LOG_TABLE("system bytes     = %10zu\n", figure(info.arena) + figure(info.hblkhd));
  LOG_TABLE("in use bytes     = %10zu\n", figure(info.uordblks) + figure(info.hblkhd));
  LOG_TABLE("free bytes       = %10zu\n", figure(info.fordblks));
  LOG_TABLE("mmap regions     = %10zu\n", figure(info.hblks));
  LOG_TABLE("--------------C Library Stats End -------------------\n");
}

void printRows(const std::vector<Row> &rows) {
  static constexpr char kDashes[] = "----------------------------------------------------------------";
  LOG_TABLE("|%64s|%8s|%6s|%32s|%32s|%32s|%10s|%10s|%10s|\n", "name", "type", "Debug", "Alloc(Byte)", "Free(Byte)",
            "Using(Byte)", "AllocCnt", "freeCnt", "Consume");
  // The precision cuts the one string of 64 dashes to the width of each column; a column wider
  // than 64 would need a longer string.
  LOG_TABLE("|%.64s|%.8s|%.6s|%.32s|%.32s|%.32s|%.10s|%.10s|%.10s|\n", kDashes, kDashes, kDashes, kDashes, kDashes,
            kDashes, kDashes, kDashes, kDashes);

  struct Total {
    yra::MemUsage usage;
    uint64_t elapsedMs = 0;

    void add(const Row &row) {
      usage += row.usage;
      // Intervals are summed like bytes, so two rows of 500 ms give a total of 1000 ms although
      // they cover the same time.
      elapsedMs += row.elapsedMs;
    }
  };
  Total perType[std::size(kTypeNames)], all;
  for (const Row &row : rows) {
    printRow(row.name, kTypeNames[row.memType], row.usage, row.elapsedMs);
    perType[row.memType].add(row);
    all.add(row);
  }
  for (size_t type = 0; type < std::size(perType); ++type) {
    const Total &total = perType[type];
    // A type that has never counted a byte gets no total line; one whose blocks have all been
    // given back still does.
    if (total.usage.allocated == 0 && total.usage.freed == 0) continue;
    printRow("TOTAL", kTypeNames[type], total.usage, total.elapsedMs);
  }
  printRow("TOTAL", "all", all.usage, all.elapsedMs);
}

void printBalance(const char *what, const yra::MemUsage &usage) {
  LOG_TABLE("%s[%10zu byte]: alloc:%10zu  free:%10zu Bytes, allocCnt:%6u freeCnt:%6u pls CHECK!!!\n", what,
            usage.inUse(), usage.allocated, usage.freed, usage.allocCount, usage.freeCount);
}

// While the module has users, the core's share is its snapshot and the application's is everything
// since. After the last stop the snapshots are compared with what has been freed by now. Say the
// core took 1000 bytes, the application then took 300 and freed 200, and the core's stop freed
// 1000: the heap shows 1200 freed, less the application's 200 leaves 1000 against the core's 1000,
// and the application is left with 100 in use.
void printHeapDetail() {
  std::unique_lock<yra::Mutex> guard(figuresLock);
  const yra::MemUsage core = coreUsage;
  const yra::MemUsage app = appUsage;
  guard.unlock();

  const yra::MemUsage heap = yra::heapUsage();
  LOG_TABLE("Detail of Default item:\n");
  if (yra::memSubs.users() != 0) {
    printBalance("Core using", core);
    printBalance("APP  using", heap - core);
    LOG_TABLE("Make Sure Num of Call ZQYRA_SDK_Init == ZQYRA_SDK_DeInit to release all mem!\n");
    return;
  }
  // What the application has not freed, the core has.
  printBalance("Core Maybe memleak",
               {core.allocated, heap.freed - app.freed, core.allocCount, heap.freeCount - app.freeCount});
  printBalance("APP  Maybe memleak", app);
}

void printTable(const std::vector<Row> &rows, const char *path) {
  // Lives until the function returns, so that every part of the table goes to the same place.
  const yra::StdoutRedirect redirect(path);
  LOG_TABLE(
      "|------------------------------------Utils Debug Start:mem--------------------------------------------|\n");
  printLibraryHeap();
  LOG_TABLE("MemInfo refCnt:%d \n", yra::memSubs.users());
  printRows(rows);
  printHeapDetail();
  LOG_TABLE(
      "|------------------------------------Utils Debug End:mem--------------------------------------------|\n\n\n");
}

// Calls f for what the handle consists of. The handle's address may come from outside: it is only compared.
template <class F>
void eachOf(const zqyra_utils_mem_hndl_s *hndl, F f) {
  yra::memSubs.each([&](Sub &sub) {
    if (!hndl || sub.owner == hndl) f(sub);
  });
}

// Each item of the handle gets a complete table of its own, library and heap figures included. A
// handle that owns no live item prints nothing.
void printHandle(const zqyra_utils_mem_hndl_s *hndl, const char *path) {
  std::vector<Row> rows;
  eachOf(hndl, [&](Sub &sub) { rows.push_back(subRow(sub)); });
  for (const Row &row : rows) printTable({row}, path);
}

void ZQYRA_SDK_Utils_Mem_DebugSetBt_Inner(const zqyra_utils_mem_hndl_s *hndl, const char *path) {
  struct Switched {
    std::string name;
    bool on;
  };
  // Names and new states are kept here because the log lines have to wait until the module lock is
  // released.
  std::vector<Switched> all;
  // The plain heap belongs to no handle, so only a request without one switches it. Items are
  // flipped one by one: those that differed before still differ afterwards.
  if (!hndl) all.push_back({"Default", yra::heapBacktrace.toggle(path)});
  eachOf(hndl, [&](Sub &sub) { all.push_back({sub.name, sub.backtrace.toggle(path)}); });
  for (const Switched &one : all) LOG_WARN("%s set print backtrace:%d\n", one.name.c_str(), one.on);
}

}  // namespace

yra::MemUsage &yra::MemUsage::operator+=(const MemUsage &other) {
  allocated += other.allocated;
  freed += other.freed;
  allocCount += other.allocCount;
  freeCount += other.freeCount;
  return *this;
}

yra::MemUsage yra::MemUsage::operator-(const MemUsage &other) const {
  // The initialisers follow the order in which MemUsage declares its fields. Pass the later
  // snapshot on the left: the fields are unsigned and an earlier one would wrap around.
  return {allocated - other.allocated, freed - other.freed, allocCount - other.allocCount, freeCount - other.freeCount};
}

// The snapshots must go when the books are reopened: freed starts again from 0, and subtracting
// figures from an earlier run would wrap around.
void yra::startMemFigures() {
  openHeapBooks();
  heapShownMs = ZQYRA_SDK_Osa_GetMonotonicMs();
  std::lock_guard<Mutex> guard(figuresLock);
  coreUsage = appUsage = {};
}

int yra::printMemTable(const char *path) try {
  std::vector<Row> rows{heapRow()};
  memSubs.each([&](Sub &sub) { rows.push_back(subRow(sub)); });
  printTable(rows, path);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

bool yra::MemBacktrace::toggle(const char *path) {
  std::lock_guard<Mutex> guard(lock_);
  // Stored before the flag changes, so a thread that prints because of the new state finds the new
  // path. A null path is kept as an empty string.
  copyName(path_, path);
  on_ = !on_;
  return on_;
}

template <class Title>
void yra::MemBacktrace::print(Title title) {
  // The log's writer may take memory, too.
  thread_local bool printing = false;
  if (printing) return;
  printing = true;
  char path[sizeof path_];
  {
    // The path is copied so that the lock is not held while the stack is collected and written.
    std::lock_guard<Mutex> guard(lock_);
    copyName(path, path_);
  }
  const LogToFile file(path);
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 0, "\n");
  title();
  void *addresses[15];
  const int count = backtrace(addresses, std::size(addresses));
  // The names come as one block from malloc, strings included, so a single free releases them. The
  // pointer is null when that memory could not be had, and then only the title is printed.
  const std::unique_ptr<char *, void (*)(void *)> names(backtrace_symbols(addresses, count), free);
  for (int i = 0; names && i < count; ++i) LOG_TABLE("%s\n", names.get()[i]);
  if (!LogToFile::ofThisThread()) fflush(stdout);
  printing = false;
}

void yra::MemBacktrace::printAlloc(uint64_t size, const void *virt, uint64_t phys) {
  print([&] {
    LOG_TABLE("Alloc %d Bytes, addr_virt %p, addr_phy %p!\n", static_cast<int>(size), virt,
              reinterpret_cast<void *>(phys));
  });
}

void yra::MemBacktrace::printFree(const void *virt, uint64_t phys) {
  print([&] { LOG_TABLE("Free addr_virt %p, addr_phy %p!\n", virt, reinterpret_cast<void *>(phys)); });
}

int ZQYRA_SDK_Utils_Mem_RecordCoreUsage(void) {
  const yra::MemUsage usage = yra::heapUsage();
  std::lock_guard<yra::Mutex> guard(figuresLock);
  coreUsage = usage;
  return 0;
}

int ZQYRA_SDK_Utils_Mem_RecordAppUsage(void) {
  const yra::MemUsage usage = yra::heapUsage();
  std::lock_guard<yra::Mutex> guard(figuresLock);
  // Relies on the core's snapshot being there already; without it the core's own blocks would
  // count as the application's.
  appUsage = usage - coreUsage;
  return 0;
}

// A request without arguments succeeds and does nothing. The first argument selects the action: 0
// prints, 1 flips the backtrace. A null handle means all items and the plain heap.
int ZQYRA_SDK_Utils_Mem_Debug(zqyra_utils_mem_hndl_s *hndl, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (request->cmd != ZQYRA_SDK_DEBUG_PRINT) {
    LOG_ERR("Invalid cmd:0x%x\n", request->cmd);
    return -1;
  }
  if (!request->args) return 0;
  switch (request->args[0]) {
    case 0:
      if (!hndl) return yra::printMemTable(request->path);
      printHandle(hndl, request->path);
      return 0;
    case 1:
      ZQYRA_SDK_Utils_Mem_DebugSetBt_Inner(hndl, request->path);
      return 0;
    default:
      LOG_ERR("Invalid cmd:0x%x\n", request->args[0]);
      return -1;
  }
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

// Called without entries, it tells how many are needed, the plain heap included. Otherwise count
// goes in as the room in the array and comes back as the number filled; items may come and go
// between the two calls.
int ZQYRA_SDK_Utils_Mem_GetDebugStats(zqyra_utils_mem_stat_s *entries, uint32_t *count) {
  if (!count) return FATAL_REPORT(-1);
  if (!entries) {
    *count = yra::memSubs.count() + 1;
    return 0;
  }
  uint32_t filled = 0;
  const auto fill = [&](const char *name, uint32_t memType, const yra::MemUsage &usage, uint64_t elapsedMs) {
    zqyra_utils_mem_stat_s &entry = entries[filled++];
    yra::copyName(entry.nameCopy, name);
    // Points into the entry itself, so an entry copied elsewhere still refers to the name in the
    // first one.
    entry.name = entry.nameCopy;
    entry.accounted = 1;
    entry.memType = memType;
    entry.allocated = static_cast<uint32_t>(usage.allocated);
    entry.freed = static_cast<uint32_t>(usage.freed);
    entry.inUse = static_cast<uint32_t>(usage.inUse());
    entry.allocCount = usage.allocCount;
    entry.freeCount = usage.freeCount;
    entry.elapsedMs = static_cast<uint32_t>(elapsedMs);
  };
  yra::memSubs.each([&](Sub &sub) {
    // Keeps the last place for the plain heap: with room for 3 and 5 live items, two items and the
    // heap are filled in.
    if (filled + 1 < *count) fill(sub.name, sub.memType, sub.counter.usage(), sinceShown(sub.shownMs));
  });
  if (filled < *count) {
    fill("Default", ZQYRA_SDK_MEMORY_TYPE_HOST_CPU, yra::heapUsage(), ZQYRA_SDK_Osa_GetMonotonicMs() - heapShownMs);
  }
  *count = filled;
  return 0;
}
