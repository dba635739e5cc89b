// The "thread" debug command: the table of threads, and their priority and CPU changed from outside.
#include <vector>

#include "sdk/core/build_info.h"
#include "sdk/core/core.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/core/osa/osa_thr_obj.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"

namespace {

using Thread = zqyra_osa_thr_obj_s;
using yra::thrModule;

// A copy of what the table shows of one thread, so that printing needs neither the module's lock
// nor the record, which may be deleted meanwhile.
struct Row {
  uint32_t id;
  char name[128];
  long handle;
  uint32_t pid, tid, priority;
  const char *policy;
  uint32_t runCount, cpuMask, sinceLastPrintMs;
  yra::StackRange stack;
};

// Policies that this module doesn't set itself show as DEFAULT.
const char *policyName(int policy) {
  switch (policy) {
    case SCHED_OTHER:
      return "SCHED_OTHER";
    case SCHED_FIFO:
      return "SCHED_FIFO";
    case SCHED_RR:
      return "SCHED_RR";
    default:
      return "DEFAULT";
  }
}

Row rowOf(Thread &thr) {
  // The first threads are older than the library's own time.
  const auto now = static_cast<uint32_t>(ZQYRA_SDK_Osa_GetMonotonicMs());
  // The exchange stores this print's time as it reads the last one, so each table shows the time
  // since the table before, or since creation. The subtraction is unsigned and stays right when
  // the clock wraps: from 4294967290 to 4 it gives 10.
  Row row{thr.id,
          {},
          static_cast<long>(thr.handle),
          thr.pid,
          thr.tid,
          thr.priority,
          policyName(thr.policy),
          thr.runCount,
          thr.cpuMask,
          now - thr.lastPrintMs.exchange(now),
          {}};
  yra::copyName(row.name, thr.name);
  // Only the stack needs the lock; the changing numbers above are atomic. The module's lock is
  // already held here, which is the order the record asks for.
  const yra::OsaLock guard(thr.lock);
  row.stack = thr.stack;
  return row;
}

void print(const Thread *one, const char *path) {
  std::vector<Row> rows;
  // All rows are gathered before the first line is printed, so slow output doesn't hold up threads
  // that are being made or deleted.
  thrModule.each(one, [&](Thread &thr) { rows.push_back(rowOf(thr)); });

  // Stays in place until the function returns, and so covers both tables and the closing line.
  const yra::StdoutRedirect redirect(path);
  LOG_TABLE(
      "|------------------------------------Osa Debug Start:thread--------------------------------------------|\n");
  LOG_TABLE("svn:%d build: %s %s\n", yra::kSourceRevision, yra::kBuildDate, yra::kBuildTime);
  // Counts the whole module, also when a single thread was asked for, and is read after the rows:
  // it can differ from their number.
  LOG_TABLE("Total Thread cnt:%d cpu_num:%d \n", thrModule.count(), ZQYRA_SDK_Osa_System_GetCpuNum());
  LOG_TABLE(
      "|    Id|Name                                            |          Handel|     Pid|     Tid| Pri|    Policy|"
      "    RunCnt|CpuMask   |Consume(ms)\n");
  LOG_TABLE(
      "|------|------------------------------------------------|----------------|--------|--------|----|----------|"
      "----------|----------|----------|\n");
  for (const Row &row : rows) {
    LOG_TABLE("|%6d|%-48s|%16ld|%8d|%8d|%4d|%10s|%10d|0x%-8x|%10llu|\n", row.id, row.name, row.handle, row.pid, row.tid,
              row.priority, row.policy, row.runCount, row.cpuMask,
              static_cast<unsigned long long>(row.sinceLastPrintMs));
  }
  LOG_TABLE(
      "|    Id|          Handel|     Pid|     Tid|  Guard-Size|  Stack-size|      Stack-Addr|  Stack-Addr-End|\n");
  LOG_TABLE(
      "|------|----------------|--------|--------|------------|------------|----------------|----------------|\n");
  for (const Row &row : rows) {
    // The end is the first address past the stack: a start of 0x10000 and a size of 0x8000 give
    // 0x18000. A thread whose stack hasn't been read shows zeros.
    LOG_TABLE("|%6d|%16ld|%8d|%8d|%12zu|%12zu|%16p|%16p|\n", row.id, row.handle, row.pid, row.tid, row.stack.guardSize,
              row.stack.size, row.stack.start, row.stack.start + row.stack.size);
  }
  LOG_TABLE("|------------------------------------Osa Debug End:thread--------------------------------------------|\n");
}

// Finds a thread by the system's id and holds it, or returns null. The id is known only after the
// thread has called ZQYRA_SDK_Osa_ThrGetAttributes.
yra::HeldThr findByTid(uint32_t tid) {
  yra::HeldThr found;
  if (tid == 0) return found;  // what threads have that are about to start
  thrModule.each([&](Thread &thr) {
    // The hold is taken inside the walk, under the module's lock. Taken afterwards, it could meet
    // a record that a delete has just freed.
    if (!found && thr.tid == tid) found = yra::holdThr(thr);
  });
  return found;
}

}  // namespace

// The try covers the whole body because the rows live in a vector: running out of memory there
// becomes -1 and no exception crosses the C interface.
int ZQYRA_SDK_Osa_ThrDebug(zqyra_osa_thr_obj_s *thr, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (!thrModule.requireStarted(YRA_HERE)) return -1;
  switch (request->cmd) {
    case ZQYRA_SDK_DEBUG_SET_FLAG:
      LOG_TABLE("Total Thr cnt:%d\n", thrModule.count());
      return 0;
    case ZQYRA_SDK_DEBUG_RESET:
      LOG_TABLE("[Reset] Thr cnt:%d\n", thrModule.count());
      // Resets the run counts alone; times, priorities and masks stay.
      thrModule.each(thr, [](Thread &t) { t.runCount = 0; });
      return 0;
    case ZQYRA_SDK_DEBUG_PRINT:
      print(thr, request->path);
      return 0;
    case ZQYRA_SDK_DEBUG_THR_CFG:
      return ZQYRA_SDK_Osa_ThrDebugCfg(static_cast<const uint32_t *>(request->object), request->args);
    default:
      LOG_ERR("Invalid cmd:0x%x\n", request->cmd);
      return -1;
  }
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_ThrDebugCfg(const uint32_t *tid, const uint32_t *typeAndValue) {
  if (!tid || !typeAndValue) return FATAL_REPORT(-1);
  // Held until this function returns, so a delete from elsewhere waits while the thread is being
  // changed.
  const yra::HeldThr thr = findByTid(*tid);
  if (!thr) {
    LOG_ERR("tid:%d not found\n", *tid);
    return 0;
  }
  const uint32_t type = typeAndValue[0];
  const uint32_t value = typeAndValue[1];
  // Any type but 0 binds to a CPU: {1, 3} puts the thread on CPU 3, {0, 50} asks for priority 50.
  if (type != 0) {
    ZQYRA_SDK_Osa_ThrBind(thr.get(), value);
    return 0;
  }
  if (ZQYRA_SDK_Osa_ThrSetPriority(thr.get(), value) != 0) {
    LOG_ERR("handle:%ld change pri to %d failed\n", static_cast<long>(thr->handle), thr->priority.load());
  }
  thr->priority = value;
  return 0;
}
