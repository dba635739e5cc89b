// The thread pools' debug requests.
#include <mutex>
#include <string>
#include <vector>

#include "sdk/core/build_info.h"
#include "sdk/core/core.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/core/utils/utils_thrpool_obj.h"

// Put back to false by ZQYRA_SDK_Utils_ThrPoolInit() when the module starts afresh, so that the
// setting does not outlive a stop.
std::atomic<bool> yra::latePoolBinding{false};

namespace {

using Pool = zqyra_utils_thrpool_s;
using yra::thrPoolModule;

void reset(const Pool *pool) {
  LOG_INFO_AT((yra::Where{"ZQYRA_SDK_Utils_ThrPoolDebugReset", __LINE__}), "ThredPool cnt:%d\n", thrPoolModule.count());
  uint32_t count = 0;
  thrPoolModule.each(pool, [&](Pool &) { ++count; });
  for (; count > 0; --count) LOG_WARN_AT((yra::Where{"ZQYRA_SDK_Utils_ThrPoolDebugResetObj", __LINE__}), "FIXME!\n");
}

// A copy of what the table shows, since a job record may serve another job once the pool's lock is
// released. After that, worker.job is good for a test against null and must not be followed.
struct Row {
  zqyra_utils_thrpool_status_s worker;
  int32_t jobId;
  std::string jobName;
};

void print(const Pool *one, const char *path) {
  std::vector<Row> rows;
  thrPoolModule.each(one, [&](Pool &pool) {
    std::lock_guard<yra::Mutex> guard(pool.lock);
    for (uint32_t i = 0; i < pool.workerCount; ++i) {
      const yra::PoolWorker &worker = pool.workers[i];
      // An idle worker shows 0 until it has ended its first job and -1 from then on.
      const int32_t idle = worker.jobsDone > 0 ? -1 : 0;
      // The conversion to the base keeps the status part of the PoolWorker and cuts off its pool
      // and thread.
      rows.push_back(
          {worker, worker.job ? static_cast<int32_t>(worker.job->id) : idle, worker.job ? worker.job->text : ""});
    }
  });

  LOG_INFO_AT((yra::Where{"ZQYRA_SDK_Utils_ThrPoolDebugPrint", __LINE__}), "ThreadPool cnt:%d\n",
              thrPoolModule.count());
  // Lives to the end of the function, so it covers the table but not the count logged above. The
  // pools' locks have been released by now, so slow output does not hold up their workers.
  const yra::StdoutRedirect redirect(path);
  LOG_TABLE(
      "|------------------------------------Osa Debug "
      "Start:threadPool--------------------------------------------------------------------------|\n");
  LOG_TABLE("svn:%d build: %s %s\n", yra::kSourceRevision, yra::kBuildDate, yra::kBuildTime);
  LOG_TABLE(
      "| AlgId|AlgName                                         |     Pid|     Tid|           State|    StartMs(ms)|"
      "      EndMs(ms)|Runcnt\n");
  LOG_TABLE(
      "|------|------------------------------------------------|--------|--------|----------------|---------------|"
      "---------------|------|\n");
  for (const Row &row : rows) {
    LOG_TABLE("|%6d|%-48s|%8d|%8d|%16s|%15llu|%15llu|%6d|\n", row.jobId, row.jobName.c_str(), row.worker.pid,
              row.worker.tid, row.worker.job ? "running" : "waiting",
              static_cast<unsigned long long>(row.worker.startMs), static_cast<unsigned long long>(row.worker.endMs),
              row.worker.jobsDone);
  }
  LOG_TABLE(
      "|------------------------------------Osa Debug "
      "End:threadpool----------------------------------------------------------------------------|\n");
}

// Makes the workers of each CPU that the pool has none of yet. The pool may be deleted meanwhile, or asked for the
// same.
int bindNow(const Pool *one) {
  const yra::Where as{"ZQYRA_SDK_Utils_ThrPool_CreateThrBindCpu", __LINE__};
  Pool *pool = nullptr;
  // The address is compared but not followed until it is found among the living pools, because the
  // caller may pass one that has been deleted.
  thrPoolModule.each([&](Pool &each) {
    if (&each != one) return;
    std::lock_guard<yra::Mutex> guard(each.lock);
    // Keeps the record from being freed once the walk is over: PoolLock frees it when holders is
    // 0.
    ++each.holders;
    pool = &each;
  });
  if (!pool) return FATAL_REPORT_AT(as, -1);
  {
    // A PoolLock and not a plain guard: the hold given back below may be the last one, and then
    // the guard's end frees the pool.
    const yra::PoolLock guard(pool);
    while (pool->growing) pool->changed.sleepThroughStop(pool->lock, yra::Deadline::after(yra::kForever));
    if (pool->closing) {
      --pool->holders;
      return -1;
    }
    // Set under the lock, but the work is done without it, because new workers need the lock to
    // count themselves in.
    pool->growing = true;
  }
  const int status = yra::startPoolWorkers(pool, pool->workerCount, 0, yra::middlePriority(), as);
  if (status != 0) LOG_ERR_AT(as, "create thread failed!\n");
  const yra::PoolLock guard(pool);
  // Done after a failure too, or the next caller that waits for growing to end would sleep for
  // ever.
  pool->growing = false;
  pool->changed.notifyAll();
  --pool->holders;
  return status;
}

}  // namespace

int ZQYRA_SDK_Utils_ThrPoolDebug(zqyra_utils_thrpool_s *pool, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (!thrPoolModule.requireStarted(YRA_HERE)) return -1;
  switch (request->cmd) {
    case ZQYRA_SDK_DEBUG_SET_FLAG:
      LOG_TABLE("ThreadPool cnt:%d\n", thrPoolModule.count());
      return 0;
    case ZQYRA_SDK_DEBUG_RESET:
      reset(pool);
      return 0;
    case ZQYRA_SDK_DEBUG_PRINT:
      print(pool, request->path);
      return 0;
    case ZQYRA_SDK_DEBUG_THRPOOL_LATE_BINDING:
      if (!request->args) return FATAL_REPORT(-1);
      // Any other value than 1 switches late binding off.
      yra::latePoolBinding = request->args[0] == 1;
      return 0;
    case ZQYRA_SDK_DEBUG_THRPOOL_BIND:
      if (!yra::latePoolBinding) return 0;
      return bindNow(pool ? pool : reinterpret_cast<const Pool *>(request->args));
    default:
      LOG_ERR("Invalid cmd:0x%x\n", request->cmd);
      return -1;
  }
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ThrPool_Debug(void) {
  LOG_ERR("FIXME!\n");
  return 0;
}
