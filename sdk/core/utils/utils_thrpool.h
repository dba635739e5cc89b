// Pools of worker threads that run queued jobs. On machines with 2 to 16 CPUs a pool may also have workers of every
// CPU, so that a job can be pinned to one. A monitor reports jobs that run for too long.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_utils_thrpool_s zqyra_utils_thrpool_s;
typedef struct zqyra_utils_thrpool_job_s zqyra_utils_thrpool_job_s;

// next is the rest of the chain that was reserved with the job, or null. It is the job's to hand on: a record
// that is never queued is lost to its pool, and keeps the pool's memory from being freed.
typedef void (*zqyra_utils_thrpool_fn)(void *arg, zqyra_utils_thrpool_job_s *next);

// A record for one queued job. Records belong to a pool, which has a fixed number of them.
struct zqyra_utils_thrpool_job_s {
  zqyra_utils_thrpool_fn function;
  void *arg;
  zqyra_utils_thrpool_job_s *next;
  uint64_t id;
  const char *name;
  uint64_t priority;
};

// What the table and the reports show of a job; the name is copied. The lower half of the priority orders the queue of
// a pool with priorities: the highest first, equal ones as they came.
struct zqyra_utils_thrpool_jobinfo_s {
  uint64_t id;
  const char *name;
  uint64_t priority;
};

struct zqyra_utils_thrpool_prm_s {
  uint32_t workers;        // of any CPU; at least 1
  uint32_t jobs;           // records for jobs of any CPU
  uint32_t workersPerCpu;  // set to 0 on machines that have none
  uint32_t priority;       // of the workers, as for threads
  uint32_t policy;
  char name[128];
  uint32_t priorityQueues;  // 0: first in, first out
};

int ZQYRA_SDK_Utils_ThrPoolInit(void);
int ZQYRA_SDK_Utils_ThrPoolDeInit(void);

// Returns when the workers run. One that can't be bound to its CPU is reported and runs on any.
int ZQYRA_SDK_Utils_ThrPool_Create(zqyra_utils_thrpool_s **out, zqyra_utils_thrpool_prm_s *prm);
// Waits for the jobs that run; their blocking waits end with a failure. Jobs still queued are dropped, and who waits
// for the pool or for a record of it gets -1. Not for jobs of the pool itself.
int ZQYRA_SDK_Utils_ThrPool_Delete(zqyra_utils_thrpool_s *pool);

// A CPU is 0 to 15, or this for any. Jobs for a CPU without workers of its own run on any.
enum : uint32_t { ZQYRA_THRPOOL_ANY_CPU = 0xFFFFFFFF };

// Queues a job on the first of n CPUs and reserves records for n - 1 more, one on each of the others, so that the job
// can hand on work without waiting. All n are taken at once; the call waits until they are there. -1 when the pool
// does not have so many.
int ZQYRA_SDK_Utils_ThrPool_AddWork(zqyra_utils_thrpool_s *pool, zqyra_utils_thrpool_fn function, void *arg, uint32_t n,
                                    const uint32_t *cpus, const zqyra_utils_thrpool_jobinfo_s *info);
// Queues one job with a record that was reserved, by this or another pool, and keeps its next; without one it waits for
// a free record. After a failure the record and its chain have gone back to their pool.
int ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(zqyra_utils_thrpool_s *pool, zqyra_utils_thrpool_fn function, void *arg,
                                              zqyra_utils_thrpool_job_s *job, int32_t cpu,
                                              const zqyra_utils_thrpool_jobinfo_s *info);

// Returns when every job that was queued has ended.
int ZQYRA_SDK_Utils_ThrPool_Wait(zqyra_utils_thrpool_s *pool);
// Workers that run a job.
uint32_t ZQYRA_SDK_Utils_ThrPool_GetBusyNum(zqyra_utils_thrpool_s *pool);
int ZQYRA_SDK_Utils_ThrPool_BindCpu(zqyra_utils_thrpool_s *pool, uint32_t worker, uint32_t cpu);

struct zqyra_osa_except_info_s {
  uint32_t pid;
  uint32_t tid;
  uint32_t jobId;
  const char *jobName;  // valid during the call
  uint32_t elapsedMs;
  uint32_t reserved[27];
};
static_assert(sizeof(zqyra_osa_except_info_s) == 136);

// Called without any lock, again at every check, while a job of any pool runs for longer than the time-out. Another
// result than 0 ends the monitoring until the next registration.
struct zqyra_osa_except_cb_s {
  int (*callback)(void *arg, zqyra_osa_except_info_s *report);
  void *arg;
  uint32_t intervalMs;  // at least 10, as is the time-out
  uint32_t timeoutMs;
  uint32_t reserved[28];
};
static_assert(sizeof(zqyra_osa_except_cb_s) == 136);

// Replaces the earlier registration, whose callback may still be running when this returns.
int ZQYRA_SDK_Utils_ThrPool_RegExceptCb(const zqyra_osa_except_cb_s *registration);

// Debug requests beside the common ones.
enum : uint32_t {
  ZQYRA_SDK_DEBUG_THRPOOL_LATE_BINDING = 5,  // args[0] is 1: new pools start without the workers of each CPU
  ZQYRA_SDK_DEBUG_THRPOOL_BIND = 6,          // and a pool gets them now; args may point to it when pool is null
};
int ZQYRA_SDK_Utils_ThrPoolDebug(zqyra_utils_thrpool_s *pool, zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Utils_ThrPool_Debug(void);

}  // extern "C"
