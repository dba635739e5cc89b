// How a job runs on the pools' workers, and the one way in which it is completed.
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/base_link/job.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/osa/osa_time.h"
#include "sdk/core/utils/utils_thrtracer.h"
#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

bool shareCamera(const FrameList &a, const FrameList &b) {
  const auto sameCamera = [](const Frame *x, const Frame *y) { return x->cameraId == y->cameraId; };
  return std::find_first_of(a.begin(), a.end(), b.begin(), b.end(), sameCamera) != a.end();
}

bool wouldOvertake(const Job &job) {
  for (const Job *older = job.channel->firstJob; older != &job; older = older->nextInFlight) {
    if (shareCamera(older->list, job.list)) return true;
  }
  return false;
}

// Under the channel's jobsLock. A job that is done stays until every older one with a frame of its cameras has left.
void handOnJobs(Link &link, Channel &channel) {
  for (Job **place = &channel.firstJob; *place;) {
    Job &job = **place;
    if (!job.done || wouldOvertake(job)) {
      place = &job.nextInFlight;
      continue;
    }
    *place = job.nextInFlight;
    putOut(link, job.list);
    link.pool.giveBack(job);
  }
}

// Once the lock is let go, the job may be in other use and the channel deleted; the link stays until the last line.
void complete(Job &job) {
  Link &link = *job.link;
  Channel &channel = *job.channel;
  FrameList frames = job.list;
  postProcess(link, frames);
  bool framesWait;
  {
    const std::lock_guard<Mutex> guard(channel.jobsLock);
    job.done = true;
    handOnJobs(link, channel);
    framesWait = channel.scheduling;
  }
  ZQYRA_BaseLink_SendNewDataToNext(link);
  if (framesWait) ZQYRA_BaseLink_SendNewDataToSelf(link);
  --link.activeJobs;
}

Slot *endOfChain(Slot &slot) {
  return std::find_if(&slot + 1, slot.job->end(), [](const Slot &later) { return later.startsChain; });
}

void leave(Slot &slot) {
  slot.instance->state = InstanceState::Idle;
  --slot.instance->busy;
}

// Ends a chain, whose slots from `unrun` to `end` could not be queued.
void endChain(Job &job, Slot *unrun, Slot *end) {
  std::for_each(unrun, end, leave);
  if (--job.chainsLeft == 0) complete(job);
}

int callProcess(const Slot &slot, FrameList frames) {
  const Instance &instance = *slot.instance;
  const auto process = [&] { return instance.alg->Process(instance.handle, slot.dataStart, &frames, nullptr); };
  if (!slot.job->link->debugThreadTrace) return guarded(process);

  const zqyra_utils_tracer_info_s event{frames.numBufs, frames.bufs[0]->frameId, instance.alg->traceName,
                                        instance.handle, frames.bufs[0]->cameraId};
  ZQYRA_SDK_Utils_ThrTracer_Stamp("generic", "B", &event);
  const int status = guarded(process);
  ZQYRA_SDK_Utils_ThrTracer_Stamp("generic", "E", &event);
  return status;
}

void run(const Slot &slot) {
  Link &link = *slot.job->link;
  Instance &instance = *slot.instance;
  FrameList frames = slot.job->framesOf(slot.frames);
  ZQYRA_BaseLink_DebugFillMs(slot, Mark::Started);
  instance.state = InstanceState::Running;
  {
    const std::lock_guard<NamedMutex> guard(*instance.algLock);
    const uint32_t startMs = link.statEnable ? ZQYRA_SDK_Osa_GetCurMsTime() : 0;
    ZQYRA_BaseLink_DebugFillMs(slot, Mark::Called);
    const int status = callProcess(slot, frames);
    ZQYRA_BaseLink_DebugFillMs(slot, Mark::Returned);
    if (link.statEnable) ZQYRA_BaseLink_Debug_StasticEnd(link, instance, frames.numBufs, status, startMs);
  }
  if (instance.alg->postProc) {
    instance.state = InstanceState::PostProc;
    guarded([&] { instance.alg->postProc(&frames); });
  }
  for (const Slot *done = &slot;; --done) {
    ZQYRA_BaseLink_DebugFillMs(*done, Mark::Finished);
    if (done->startsChain) break;
  }
}

// The pool of the slot's instance, or else the shared one.
zqyra_utils_thrpool_s *ZQYRA_BaseLink_GetThrHandle(const Slot &slot) {
  const OwnedPool &exclusive = slot.instance->exclusivePool;
  return exclusive ? exclusive.get() : slot.job->link->pool.threads();
}

// Marks the slot as queued, and tells what the pool's tables show of it.
zqyra_utils_thrpool_jobinfo_s announce(const Slot &slot) {
  ZQYRA_BaseLink_DebugFillMs(slot, Mark::Queued);
  slot.instance->state = InstanceState::Waiting;
  const Algorithm &alg = *slot.instance->alg;
  return {alg.algId, alg.name, alg.priority};
}

void ZQYRA_BaseLink_ProcFunc(void *arg, zqyra_utils_thrpool_job_s *reserved) {
  Slot &slot = *static_cast<Slot *>(arg);
  Slot *const next = &slot + 1;
  Slot *const end = endOfChain(slot);
  run(slot);
  leave(slot);
  if (next == end) return endChain(*slot.job, next, end);

  const zqyra_utils_thrpool_jobinfo_s info = announce(*next);
  if (ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(ZQYRA_BaseLink_GetThrHandle(slot), ZQYRA_BaseLink_ProcFunc, next,
                                                reserved, static_cast<int32_t>(next->cpuId), &info) != 0) {
    FATAL_REPORT(endChain(*slot.job, next, end));
  }
}

// The pool's records for the whole chain are reserved at once, so that no worker ever waits for one.
void queueChain(Slot *head, Slot *end) {
  uint32_t cpus[kMaxSlots];
  std::transform(head, end, cpus, [](const Slot &slot) { return slot.cpuId; });
  const zqyra_utils_thrpool_jobinfo_s info = announce(*head);
  const auto length = static_cast<uint32_t>(end - head);
  if (ZQYRA_SDK_Utils_ThrPool_AddWork(ZQYRA_BaseLink_GetThrHandle(*head), ZQYRA_BaseLink_ProcFunc, head, length, cpus,
                                      &info) == 0)
    return;
  FATAL_REPORT(endChain(*head->job, head, end));
}

void enterFlight(Job &job) {
  job.nextInFlight = nullptr;
  job.done = false;
  ++job.link->activeJobs;
  const std::lock_guard<Mutex> guard(job.channel->jobsLock);
  Job **place = &job.channel->firstJob;
  while (*place) place = &(*place)->nextInFlight;
  *place = &job;
}

}  // namespace

void ZQYRA_BaseLink_SubmitTask(Job &job) {
  uint32_t chains = 0;
  for (const Slot &slot : job) {
    chains += slot.startsChain;
    slot.instance->state = InstanceState::Schedule;
    slot.instance->runCnt += __builtin_popcount(slot.frames);
    ++slot.instance->busy;
  }
  job.chainsLeft = chains;
  enterFlight(job);
  if (chains == 0) return complete(job);

  for (Slot *head = job.begin(); chains > 0; --chains) {
    Slot *const end = endOfChain(*head);
    queueChain(head, end);
    head = end;
  }
}

}  // namespace yra::pipeline
