/*
 * Runs jobs on worker threads, some shared and some tied to a CPU. Each kind has a lane with its
 * own queue, free records and sleeping workers; lane 0 is the shared one and lane 1 + n belongs to
 * CPU n. AddWork reserves a chain of records, queues the first and leaves the others to the job's
 * function, which can queue them with AddWorkWithOneJob, in another pool too. After the run a
 * record goes back to the lane it came from. One lock per pool guards all of this, and the count
 * of holders keeps a closed pool in being until its records are back.
 */
#include "sdk/core/utils/utils_thrpool.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/osa/osa_system.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/utils/utils_thrpool_obj.h"
#include "sdk/core/utils/utils_thrtracer.h"

yra::Module<zqyra_utils_thrpool_s> yra::thrPoolModule("Module_ThrPool", "ZQYRA_SDK_Utils_ThrPool_PrintObjName");

// Keeps higher ranks in front and equal ranks in the order of arrival. lastOfRank counts only in
// the first job of a rank, and the search jumps from one such job to the next: in a queue of 5, 5,
// 3, 3, a new 3 passes both fives in one step and goes to the end.
void yra::PoolQueue::push(PoolJob *job) {
  PoolJob **place = &first_;
  while (*place && (*place)->rank > job->rank) place = &(*place)->lastOfRank->behind;
  PoolJob *const leader = *place;
  if (leader && leader->rank == job->rank) {
    job->behind = leader->lastOfRank->behind;
    leader->lastOfRank->behind = job;
    leader->lastOfRank = job;
  } else {
    job->behind = leader;
    job->lastOfRank = job;
    *place = job;
  }
}

yra::PoolJob *yra::PoolQueue::pop() {
  PoolJob *const job = first_;
  if (!job) return nullptr;
  first_ = job->behind;
  // The next job has the same rank and becomes its first, so it takes over the pointer to the
  // last. If the job was alone in its rank, the next one is already the first of its own.
  if (job->lastOfRank != job) first_->lastOfRank = job->lastOfRank;
  return job;
}

namespace {

using Pool = zqyra_utils_thrpool_s;
using yra::LateWake;
using yra::PoolJob;
using yra::PoolLane;
using yra::PoolLock;
using yra::PoolWorker;
using yra::QueueFigures;
using yra::thrPoolModule;

constexpr uint32_t kRecordsPerBoundWorker = 8;

// Lets Wait and Delete refuse a call from one of the pool's own jobs, which would wait for itself
// to finish.
thread_local const Pool *poolOfThisWorker = nullptr;

// The time for a worker's stamps. A reading of the clock costs as much as all else that is done for a job, so jobs that
// follow each other within one tick of the kernel (a few milliseconds) share one.
class StampClock {
 public:
  uint64_t nowMs() {
    timespec tick{};
    clock_gettime(CLOCK_MONOTONIC_COARSE, &tick);
    if (tick.tv_nsec != tick_.tv_nsec || tick.tv_sec != tick_.tv_sec) {
      tick_ = tick;
      nowMs_ = ZQYRA_SDK_Osa_GetCurMsTime64();
    }
    return nowMs_;
  }

 private:
  timespec tick_{};
  uint64_t nowMs_ = 0;
};

// All functions from here to the next line of this kind are called under the pool's lock.

PoolLane &laneFor(Pool *pool, uint32_t cpu) {
  PoolLane &own = pool->lanes[cpu < yra::kMaxPoolCpus ? 1 + cpu : 0];
  // A CPU's lane counts only once a worker has signed in to it. Until then its jobs and records
  // come from the shared lane, as nobody would serve its queue.
  return own.workers > 0 ? own : pool->lanes[0];
}

// A lane that has too few records for the entries of the list, counted among the free ones or among all; else null.
PoolLane *shortLane(Pool *pool, const uint32_t *cpus, uint32_t n, uint32_t QueueFigures::*records) {
  // Adds up the need of each lane first, as several entries can lead to the same one: CPUs 2, 2
  // and 3 need two records from one lane and one from another. wanted has to be back at 0 on
  // return, since the next caller starts from it.
  PoolLane *found = nullptr;
  for (uint32_t i = 0; i < n; ++i) {
    PoolLane &lane = laneFor(pool, cpus[i]);
    if (++lane.wanted > lane.emptyQ.*records) found = &lane;
  }
  for (uint32_t i = 0; i < n; ++i) laneFor(pool, cpus[i]).wanted = 0;
  return found;
}

void countPut(QueueFigures &queue) {
  ++queue.count;
  ++queue.stat.put;
  ++queue.stat.putOk;
}

void countGet(QueueFigures &queue) {
  --queue.count;
  ++queue.stat.get;
  ++queue.stat.getOk;
}

// False when the pool is being deleted or the calling thread shall end.
bool sleep(Pool *pool, yra::Condition &condition) {
  if (pool->closing) return false;
  // A sleeper counts as a holder, because the lock is open while it waits and the pool could be
  // closed meanwhile.
  ++pool->holders;
  const int status = condition.sleep(pool->lock, yra::Deadline::after(yra::kForever));
  --pool->holders;
  return status == 0 && !pool->closing;
}

// Takes a record for every entry of the list as soon as all are free, and chains them. Null: that will not happen.
PoolJob *reserve(Pool *pool, const uint32_t *cpus, uint32_t n) {
  // Takes nothing until the whole list can be served. Two callers that each held a part could
  // otherwise wait for each other without end. More entries than a lane has records at all are
  // refused at once, as waiting would not help.
  while (PoolLane *const lane = shortLane(pool, cpus, n, &QueueFigures::count)) {
    ++lane->emptyQ.stat.empty;
    pool->wantRecords = true;
    if (shortLane(pool, cpus, n, &QueueFigures::maxLen) || !sleep(pool, pool->freed)) return nullptr;
  }
  PoolJob *chain = nullptr;
  // Runs backwards so that the chain has the order of the list: the first record is for cpus[0],
  // and its next for cpus[1].
  for (uint32_t i = n; i-- > 0;) {
    PoolLane &lane = laneFor(pool, cpus[i]);
    PoolJob *const job = lane.freeJobs;
    lane.freeJobs = job->behind;
    countGet(lane.emptyQ);
    job->next = chain;
    chain = job;
  }
  // Each record that is out keeps the pool in being until putHome() takes it back.
  pool->holders += n;
  return chain;
}

// One worker at a time is on its way; it wakes the next one when it leaves jobs behind. A wake-up for every short job
// would cost a system call each, and the workers would only queue at the lock.
void wakeWorker(PoolLane &lane, LateWake &wake) {
  // With nobody asleep no wake-up is needed: a busy worker looks into the queue again before it
  // sleeps.
  if (lane.asleep == 0 || lane.waking) return;
  lane.waking = true;
  wake.arm(lane.work);
}

void enqueue(Pool *pool, PoolJob *job, uint32_t cpu, LateWake &wake) {
  PoolLane &lane = laneFor(pool, cpu);
  lane.queue.push(job);
  countPut(lane.fullQ);
  // Goes down only after the job has run, so Wait covers queued and running jobs alike.
  ++pool->pending;
  wakeWorker(lane, wake);
}

// The pool is the one in which the record is at home.
void putHome(PoolJob *job) {
  PoolLane &home = *job->home;
  // This also clears the link to the next record, so a chain must be read before its record is
  // sent home.
  static_cast<zqyra_utils_thrpool_job_s &>(*job) = {};
  job->behind = home.freeJobs;
  home.freeJobs = job;
  countPut(home.emptyQ);
  --home.pool->holders;
  if (!home.pool->wantRecords) return;
  home.pool->wantRecords = false;
  // Wakes all, since each may wait for another lane. Those that still lack records set wantRecords
  // again before they sleep.
  home.pool->freed.notifyAll();
}

// Waits for the worker's next job. Null: the worker shall end.
PoolJob *begin(PoolWorker *self, PoolLane *lane, StampClock &clock, uint64_t nowMs) {
  Pool *const pool = self->pool;
  while (!pool->closing) {
    if (PoolJob *const job = lane->queue.pop()) {
      countGet(lane->fullQ);
      self->job = job;
      self->startMs = nowMs;
      ++pool->busy;
      return job;
    }
    ++lane->fullQ.stat.empty;
    ++lane->asleep;
    const int status = lane->work.sleep(pool->lock, yra::Deadline::after(yra::kForever));
    --lane->asleep;
    // From here on another worker can be woken. Were this left set, wakeWorker() would do nothing
    // for the lane any more.
    lane->waking = false;
    if (status != 0) break;
    nowMs = clock.nowMs();
  }
  return nullptr;
}

void end(PoolWorker *self, uint64_t nowMs) {
  Pool *const pool = self->pool;
  self->job = nullptr;
  self->endMs = nowMs;
  ++self->jobsDone;
  --pool->busy;
  if (--pool->pending == 0) pool->idle.notifyAll();
}

// None of the functions below is called under a lock.

void sendHome(PoolJob *job) {
  const PoolLock guard(job->home->pool);
  putHome(job);
}

void sendChainHome(PoolJob *job) {
  while (job) {
    // Read first: once the record is home it is cleared, and another thread may already be using
    // it.
    auto *const next = static_cast<PoolJob *>(job->next);
    sendHome(job);
    job = next;
  }
}

PoolLane *signIn(PoolWorker *self) {
  Pool *const pool = self->pool;
  poolOfThisWorker = pool;
  ZQYRA_SDK_Utils_ThrTracer_SignIn(self->thread, ZQYRA_SDK_Osa_ThrGetName(self->thread));
  const uint32_t pid = ZQYRA_SDK_Osa_GetPid(), tid = ZQYRA_SDK_Osa_GetTid();
  ZQYRA_SDK_Osa_ThrSetPid(self->thread, pid);
  ZQYRA_SDK_Osa_ThrGetAttributes(self->thread, tid);
  LOG_INFO("[%s] Thread Entry: tid %d, bind cpu id 0x%x.\n", __func__, tid, self->cpu);

  PoolLane *const lane = &pool->lanes[self->cpu == ZQYRA_THRPOOL_ANY_CPU ? 0 : 1 + self->cpu];
  const PoolLock guard(pool);
  self->pid = pid;
  self->tid = tid;
  // From now on laneFor() sends jobs for this CPU here, and startPoolWorkers() can count the
  // worker as ready.
  ++lane->workers;
  ++pool->started;
  pool->changed.notifyAll();
  return lane;
}

void *work(void *arg) {
  auto *const self = static_cast<PoolWorker *>(arg);
  Pool *const pool = self->pool;
  PoolLane *const lane = signIn(self);

  StampClock clock;
  uint64_t nowMs = clock.nowMs();
  std::unique_lock<yra::Mutex> guard(pool->lock);
  while (PoolJob *const job = begin(self, lane, clock, nowMs)) {
    {
      LateWake wake;
      // Passes the wake-up on when jobs remain. The lock is released before wake goes out of
      // scope, so the next worker does not run into it.
      if (lane->fullQ.count > 0) wakeWorker(*lane, wake);
      guard.unlock();
    }
    ZQYRA_SDK_Osa_ThrIncRunCnt(self->thread);
    // The job runs without the lock and gets the rest of its chain, to queue or to pass on.
    job->function(job->arg, job->next);
    nowMs = clock.nowMs();
    const bool isOwn = job->home->pool == pool;
    guard.lock();
    if (isOwn) putHome(job);
    end(self, nowMs);
    if (isOwn) continue;
    // The record belongs to another pool, whose lock sendHome() takes. Holding both could block
    // two pools that return each other's records at the same moment.
    guard.unlock();
    sendHome(job);
    guard.lock();
  }
  --pool->started;
  return nullptr;
}

// Queues one job, with a reserved record if it gets one, else with the first of n new ones, for
// which it may wait. A failure leaves a reserved record with the caller.
int addWork(Pool *pool, zqyra_utils_thrpool_fn function, void *arg, PoolJob *job, uint32_t n, const uint32_t *cpus,
            const zqyra_utils_thrpool_jobinfo_s *info) {
  const auto isNone = [](uint32_t cpu) { return cpu >= yra::kMaxPoolCpus && cpu != ZQYRA_THRPOOL_ANY_CPU; };
  if (!pool || !function || !info || !cpus || n == 0 || std::any_of(cpus, cpus + n, isNone)) return -1;
  // Declared before the guard and so destroyed after it, when the lock is free again.
  LateWake wake;
  const PoolLock guard(pool);
  if (pool->closing) return -1;
  if (!job) job = reserve(pool, cpus, n);
  if (!job) return -1;
  job->function = function;
  job->arg = arg;
  job->id = info->id;
  job->priority = info->priority;
  // Without priorities all ranks are equal, and the queue is served in the order of arrival.
  job->rank = pool->priorityQueues ? static_cast<uint32_t>(info->priority) : 0;
  yra::copyName(job->text, info->name);
  job->name = job->text;
  enqueue(pool, job, cpus[0], wake);
  return 0;
}

void describe(QueueFigures &queue, Pool *pool, const char *kind, uint32_t lane, uint32_t length) {
  char name[2 * sizeof queue.name];
  if (lane == 0) {
    snprintf(name, sizeof name, "%s_%s", pool->name, kind);
  } else {
    // Lane 1 carries the name of CPU 0, as lane 0 is the shared one.
    snprintf(name, sizeof name, "%s_%s_CPU%d", pool->name, kind, lane - 1);
  }
  queue.describe(name, length, 1);
  queue.guard = &pool->lock;
}

yra::QueueModule &queueModule(const Pool *pool) {
  return pool->priorityQueues ? yra::priorityQueues() : yra::dataQueues();
}

// The choice of module hangs on priorityQueues, so that must stay as it was set at creation for
// unlistQueues() to find the queues.
void listQueues(Pool *pool) {
  for (uint32_t i = 0; i < pool->laneCount; ++i) {
    queueModule(pool).add(&pool->lanes[i].emptyQ);
    queueModule(pool).add(&pool->lanes[i].fullQ);
  }
}

void unlistQueues(Pool *pool) {
  for (uint32_t i = 0; i < pool->laneCount; ++i) {
    queueModule(pool).remove(&pool->lanes[i].emptyQ);
    queueModule(pool).remove(&pool->lanes[i].fullQ);
  }
}

bool allocate(Pool *pool, const zqyra_utils_thrpool_prm_s &prm, uint32_t cpus) {
  // Counted in 64 bits, as the products could overflow 32 and make the arrays too short for the
  // loops below.
  const uint64_t workers = prm.workers + uint64_t{cpus} * prm.workersPerCpu;
  const uint64_t recordsPerCpu = uint64_t{kRecordsPerBoundWorker} * prm.workersPerCpu;
  const uint64_t records = prm.jobs + recordsPerCpu * cpus;
  if (workers > UINT32_MAX || records > UINT32_MAX) return false;
  pool->workers = yra::heapArray<PoolWorker>(workers);
  pool->jobs = yra::heapArray<PoolJob>(records);
  if (!pool->workers || !pool->jobs) return false;

  pool->workerCount = static_cast<uint32_t>(workers);
  for (uint32_t i = 0; i < workers; ++i) {
    PoolWorker &worker = pool->workers[i];
    worker.pool = pool;
    worker.index = i;
    // The shared workers come first, then those of each CPU in turn. With 4 shared and 2 per CPU,
    // workers 4 and 5 belong to CPU 0, 6 and 7 to CPU 1. Starting only the first prm.workers
    // therefore starts just the shared ones. With none per CPU the division is not reached.
    worker.cpu = i < prm.workers ? ZQYRA_THRPOOL_ANY_CPU : (i - prm.workers) / prm.workersPerCpu;
  }
  PoolJob *job = pool->jobs.get();
  pool->laneCount = 1 + (prm.workersPerCpu > 0 ? cpus : 0);
  for (uint32_t i = 0; i < pool->laneCount; ++i) {
    PoolLane &lane = pool->lanes[i];
    lane.pool = pool;
    const uint32_t length = i == 0 ? prm.jobs : static_cast<uint32_t>(recordsPerCpu);
    describe(lane.emptyQ, pool, "emptyQ", i, length);
    describe(lane.fullQ, pool, "fullQ", i, length);
    // job runs on from lane to lane, so each gets its own stretch of the one array.
    for (; lane.emptyQ.count < length; ++job) {
      countPut(lane.emptyQ);
      job->home = &lane;
      job->behind = lane.freeJobs;
      lane.freeJobs = job;
    }
  }
  return true;
}

// Ends the workers after the jobs that they run, and drops the jobs that are queued. The pool is gone when the last
// record has come home.
void close(Pool *pool) {
  uint32_t created;
  {
    const PoolLock guard(pool);
    // Set before the wake-ups, so that whoever sleeps for records or in Wait gives up, and no new
    // work comes in. Once growing has ended, created is final.
    pool->closing = true;
    pool->freed.notifyAll();
    pool->idle.notifyAll();
    while (pool->growing) pool->changed.sleepThroughStop(pool->lock, yra::Deadline::after(yra::kForever));
    created = pool->created;
  }
  // One job may wait for a lock that another holds in a wait of its own.
  for (uint32_t i = 0; i < created; ++i) yra::askToEnd(pool->workers[i].thread);
  for (uint32_t i = 0; i < created; ++i) ZQYRA_SDK_Osa_ThrDelete(pool->workers[i].thread, 1);

  PoolJob *dropped = nullptr;
  uint32_t left;
  {
    const PoolLock guard(pool);
    left = pool->started;
    for (PoolLane &lane : pool->lanes) {
      while (PoolJob *const job = lane.queue.pop()) {
        // Only collected here, as sending a record home takes a lock itself, perhaps this very
        // one. The functions of these jobs are not called, and the records reserved behind them go
        // home too.
        job->behind = dropped;
        dropped = job;
      }
    }
  }
  while (dropped) {
    PoolJob *const job = dropped;
    dropped = job->behind;
    sendChainHome(job);
  }
  if (left > 0) {
    ZQYRA_SDK_Utils_Log(ZQYRA_LOG_WARN, 8, YRA_LOG_TAG "WARN  : Wrong threadPool exit number[%d].\n", left);
    return;  // a worker still needs the pool
  }
  const PoolLock guard(pool);
  // Gives up the pool's own hold. The pool may be gone after this, or live on until records that
  // are still out come back.
  --pool->holders;
}

int makeThread(PoolWorker *worker, uint32_t policy, uint32_t priority) {
  zqyra_osa_thr_prm_s prm{};
  prm.entry = work;
  prm.arg = worker;
  prm.ctx = worker->pool;
  prm.policy = policy;
  prm.priority = priority;
  snprintf(prm.name, sizeof prm.name, "%s_%d", worker->pool->name, worker->index);
  return ZQYRA_SDK_Osa_ThrCreate(&worker->thread, &prm);
}

}  // namespace

// Only one thread at a time does this for a pool.
int yra::startPoolWorkers(Pool *pool, uint32_t until, uint32_t policy, uint32_t priority, Where where) {
  int status = 0;
  while (status == 0 && pool->created < until) {
    PoolWorker *const worker = &pool->workers[pool->created];
    status = makeThread(worker, policy, priority);
    if (status != 0) break;
    if (worker->cpu != ZQYRA_THRPOOL_ANY_CPU && ZQYRA_SDK_Osa_ThrBind(worker->thread, worker->cpu) != 0) {
      LOG_ERR_AT(where, "Bind thread to CPU %u failed!\n", worker->cpu);
    }
    const PoolLock guard(pool);
    ++pool->created;
  }
  const PoolLock guard(pool);
  while (pool->started < pool->created) pool->changed.sleepThroughStop(pool->lock, Deadline::after(kForever));
  return status == 0 ? 0 : -1;
}

int ZQYRA_SDK_Utils_ThrPool_Create(zqyra_utils_thrpool_s **out, zqyra_utils_thrpool_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!thrPoolModule.requireStarted(YRA_HERE)) return -1;
  const int cpus = ZQYRA_SDK_Osa_System_GetCpuNum();
  if (prm->workers == 0 || prm->jobs == 0 || cpus < 1) return FATAL_REPORT(-1);
  // Changes the caller's parameters. Without this, more CPUs than kMaxPoolCpus would need more
  // lanes than there are.
  if (cpus == 1 || cpus > static_cast<int>(yra::kMaxPoolCpus)) prm->workersPerCpu = 0;

  yra::HeapPtr<Pool> pool(yra::heapNew<Pool>());
  if (!pool) {
    LOG_ERR("thread pool create: out of memory\n");
    return -1;
  }
  yra::copyName(pool->name, prm->name);
  pool->priorityQueues = prm->priorityQueues != 0;
  if (!queueModule(pool.get()).requireStarted(YRA_HERE)) return -1;
  if (!allocate(pool.get(), *prm, cpus)) return FATAL_REPORT(-1);

  // With late binding the workers of the CPUs are not started here, and their jobs go to the
  // shared lane until they are.
  const uint32_t until = yra::latePoolBinding ? prm->workers : pool->workerCount;
  if (yra::startPoolWorkers(pool.get(), until, prm->policy, prm->priority, YRA_HERE) != 0) {
    LOG_ERR("Create thread failed!\n");
    // Threads may already be using the pool, so it has to be closed rather than just freed.
    close(pool.release());
    return -1;
  }
  listQueues(pool.get());
  thrPoolModule.add(pool.get());
  *out = pool.release();
  return 0;
}

int ZQYRA_SDK_Utils_ThrPool_Delete(zqyra_utils_thrpool_s *pool) {
  if (!pool || pool == poolOfThisWorker) return FATAL_REPORT(-1);
  // Taken off the lists first, so that they do not lead to a pool that is being torn down.
  thrPoolModule.remove(pool);
  unlistQueues(pool);
  close(pool);
  LOG_WARN("##Thread pool deleted!\n");
  return 0;
}

int ZQYRA_SDK_Utils_ThrPool_AddWork(zqyra_utils_thrpool_s *pool, zqyra_utils_thrpool_fn function, void *arg, uint32_t n,
                                    const uint32_t *cpus, const zqyra_utils_thrpool_jobinfo_s *info) {
  return addWork(pool, function, arg, nullptr, n, cpus, info) == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(zqyra_utils_thrpool_s *pool, zqyra_utils_thrpool_fn function, void *arg,
                                              zqyra_utils_thrpool_job_s *job, int32_t cpu,
                                              const zqyra_utils_thrpool_jobinfo_s *info) {
  const auto cpuOrAny = static_cast<uint32_t>(cpu);
  auto *const reserved = static_cast<PoolJob *>(job);
  if (addWork(pool, function, arg, reserved, 1, &cpuOrAny, info) == 0) return 0;
  // The caller loses the record in either case. On failure those behind it go home as well, as no
  // job will run to use them.
  sendChainHome(reserved);
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ThrPool_Wait(zqyra_utils_thrpool_s *pool) {
  if (!pool || pool == poolOfThisWorker) return FATAL_REPORT(-1);
  const PoolLock guard(pool);
  // Asks again after each wake-up, since new jobs may have come in before this thread got the
  // lock. Returns -1 when the pool is closed meanwhile.
  while (pool->pending > 0) {
    if (!sleep(pool, pool->idle)) return -1;
  }
  return 0;
}

uint32_t ZQYRA_SDK_Utils_ThrPool_GetBusyNum(zqyra_utils_thrpool_s *pool) {
  if (!pool) return FATAL_REPORT(0);
  const PoolLock guard(pool);
  // Counts the jobs that are running, not those in the queues.
  return pool->busy;
}

int ZQYRA_SDK_Utils_ThrPool_BindCpu(zqyra_utils_thrpool_s *pool, uint32_t worker, uint32_t cpu) {
  if (!pool) return FATAL_REPORT(-1);
  if (cpu > static_cast<uint32_t>(ZQYRA_SDK_Osa_System_GetCpuNum())) {
    LOG_ERR("cpu id bigger then cpu size.\n");
    return -1;
  }
  zqyra_osa_thr_obj_s *thread = nullptr;
  {
    const PoolLock guard(pool);
    // Only workers below created have a thread; the others are refused.
    if (worker < pool->created) thread = pool->workers[worker].thread;
  }
  if (!thread) return FATAL_REPORT(-1);
  // Moves just the thread. The worker goes on serving the lane it signed in to.
  const int status = ZQYRA_SDK_Osa_ThrBind(thread, cpu);
  if (status != 0) LOG_ERR("Bind thread to CPU %u failed!alg id:%d\n", cpu, worker);
  return status;
}
