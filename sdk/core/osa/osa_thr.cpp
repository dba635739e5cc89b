/*
 * Makes, schedules, binds, joins and deletes the library's threads. ZQYRA_SDK_Osa_ThrCreate fills
 * a record, starts the thread through launch and puts the record into thrModule's list; run then
 * calls the entry while a Running object marks the end in the record. ZQYRA_SDK_Osa_ThrDelete goes
 * the other way: it asks, waits for the end, joins, takes the record off the list, waits for its
 * holders and frees it. The stages meet in the record's lifeLock and lifeChanged, which guard the
 * ended flag and the count of holders. The module must be started before a thread can be made.
 */
#include "sdk/core/osa/osa_thr.h"

#include <errno.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/core/osa/osa_thr_obj.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/osa/waiters.h"

yra::Module<zqyra_osa_thr_obj_s> yra::thrModule("Module_Thr", "ZQYRA_SDK_Osa_ThrPrintObjName");

namespace {

using Thread = zqyra_osa_thr_obj_s;
using yra::thrModule;

// Held while a thread is made. The thread passes here before its entry runs, and so finds itself listed and its handle
// where the creator wanted it.
yra::Mutex birth;

// Owns a pthread attribute object for the length of one creation. It can't be copied, since two
// owners would destroy the same object twice.
class Attributes {
 public:
  Attributes() : status(pthread_attr_init(&attributes_)) {}
  ~Attributes() {
    if (status == 0) pthread_attr_destroy(&attributes_);
  }
  Attributes(const Attributes &) = delete;
  Attributes &operator=(const Attributes &) = delete;

  pthread_attr_t *get() { return &attributes_; }
  // Explicit scheduling is set first because pthread_create otherwise ignores the policy and
  // priority given here and takes those of the creating thread.
  int schedule(int policy, uint32_t priority) {
    sched_param param{};
    param.sched_priority = static_cast<int>(priority);
    pthread_attr_setinheritsched(&attributes_, PTHREAD_EXPLICIT_SCHED);
    pthread_attr_setschedpolicy(&attributes_, policy);
    return pthread_attr_setschedparam(&attributes_, &param);
  }
  // As the creating thread is scheduled.
  void inheritSchedule() { pthread_attr_setinheritsched(&attributes_, PTHREAD_INHERIT_SCHED); }

  // 0 when the attribute object was set up. Anything else means it must be neither used nor
  // destroyed, so ZQYRA_SDK_Osa_ThrCreate tests this first.
  const int status;

 private:
  pthread_attr_t attributes_;
};

bool isRealTime(int policy) {
  return policy == SCHED_FIFO || policy == SCHED_RR;
}

// Brings a priority into the system's range for SCHED_RR. On Linux that is 1 to 99, so 0 becomes 1
// and 150 becomes 99.
uint32_t clampPriority(uint32_t priority) {
  return std::clamp<uint32_t>(priority, sched_get_priority_min(SCHED_RR), sched_get_priority_max(SCHED_RR));
}

// Turns the policy number of the creation parameters into the system's constant. 3 gives
// SCHED_FIFO, while 4 lies past the table and gives SCHED_RR with a warning.
int policyOf(uint32_t index, yra::Where where) {
  static const int kPolicies[] = {SCHED_RR, SCHED_OTHER, SCHED_RR, SCHED_FIFO};
  if (index < std::size(kPolicies)) return kPolicies[index];
  LOG_WARN_AT(where, "Set sched policy to :SCHED_RR\n");
  return SCHED_RR;
}

// Marks the end of a thread, also of one that leaves through ZQYRA_SDK_Osa_ThrExit.
class Running {
 public:
  explicit Running(Thread &thr) : thr_(thr) { yra::StopRequest::bind(&thr.stop); }
  ~Running() {
    // Unbound before ended is set, because from then on a delete may free the record that holds
    // the stop request.
    yra::StopRequest::bind(nullptr);
    // The notification is sent under the lock, so waitForEnd can't return, and the record can't be
    // freed, while lifeChanged is still in use here.
    std::lock_guard<yra::Mutex> guard(thr_.lifeLock);
    thr_.ended = true;
    thr_.lifeChanged.notifyAll();
  }
  Running(const Running &) = delete;
  Running &operator=(const Running &) = delete;

 private:
  Thread &thr_;
};

void *run(void *arg) {
  auto *const thr = static_cast<Thread *>(arg);
  // Blocks until launch has let go of the lock, and frees it at once so that other creations can
  // go on.
  std::unique_lock<yra::Mutex>(birth).unlock();
  // Lives until the entry has returned or the stack is unwound, so ended is set only after the
  // thread's own work is over.
  const Running running(*thr);
  return thr->entry(thr->arg);
}

// Starts the thread and lists its record. On failure neither the list nor *out has changed, so the
// caller can try again with the same record and other attributes.
int launch(Thread *thr, Attributes &attributes, Thread **out) {
  std::lock_guard<yra::Mutex> guard(birth);
  const int status = pthread_create(&thr->handle, attributes.get(), run, thr);
  if (status != 0) return status;
  thrModule.add(thr);
  *out = thr;
  return 0;
}

// Of a request for scheduling. A filter of system calls has the choice of its answer.
bool isRefusal(int status) {
  // Other failures, such as EAGAIN for lack of resources, don't count as a refusal and are
  // returned without another try.
  return status == EPERM || status == EACCES || status == ENOSYS;
}

// Without the right to the scheduling asked for, the thread gets the normal one. A process may be refused even that, as
// in the idle class or by a filter of system calls: then the thread gets its creator's, which needs no request.
int launchAsPermitted(Thread *thr, Attributes &attributes, zqyra_osa_thr_prm_s *prm, Thread **out, yra::Where where) {
  // There are up to three tries: as asked, then SCHED_OTHER, then the creator's scheduling. A
  // thread asked for as SCHED_RR 50 that gets EPERM is started again as SCHED_OTHER with priority
  // 0. One that asked for SCHED_OTHER and is refused goes straight to the last try.
  int status = launch(thr, attributes, out);
  if (isRefusal(status) && isRealTime(thr->policy)) {
    LOG_WARN_AT(
        where,
        "No permission to set the scheduling policy and parameters specified in attribute. need root permission\n");
    thr->policy = SCHED_OTHER;
    // Written back to the parameters too, so that the caller reads the priority in use.
    thr->priority = prm->priority = 0;
    attributes.schedule(SCHED_OTHER, 0);
    status = launch(thr, attributes, out);
  }
  if (!isRefusal(status)) return status;
  int policy = SCHED_OTHER;
  sched_param param{};
  // Inheriting doesn't tell what was inherited, so the creator's values are read here to keep the
  // record in step with the new thread.
  pthread_getschedparam(pthread_self(), &policy, &param);
  thr->policy = policy;
  thr->priority = prm->priority = param.sched_priority;
  attributes.inheritSchedule();
  return launch(thr, attributes, out);
}

// Sleeps until Running has set ended. The flag is tested after every wake-up because lifeChanged
// is also notified when a holder lets go.
void waitForEnd(Thread *thr) {
  std::lock_guard<yra::Mutex> guard(thr->lifeLock);
  while (!thr->ended) thr->lifeChanged.sleepThroughStop(thr->lifeLock, yra::Deadline::after(yra::kForever));
}

// To be called once the record is off the module's list. New holds are taken while that list is
// walked, so from then on the count can only fall.
void waitForHolders(Thread *thr) {
  std::lock_guard<yra::Mutex> guard(thr->lifeLock);
  while (thr->holders > 0) thr->lifeChanged.sleepThroughStop(thr->lifeLock, yra::Deadline::after(yra::kForever));
}

// Makes the lock for the record's stack and watchdog fields. The thread's name must be in the
// record already, as it becomes part of the lock's name; snprintf cuts what doesn't fit.
int makeLock(Thread *thr) {
  zqyra_osa_mutex_prm_s prm{};
  snprintf(prm.name, sizeof prm.name, "Monitor_Thr_%s", thr->name);
  prm.statFlag = 1;
  return ZQYRA_SDK_Osa_MutexCreate(&thr->lock, &prm);
}

// Reads the stack's place and guard size from the running thread. A part that can't be read is
// logged and the others are still tried. The result joins the codes with OR, so beyond 0 for
// success it need not be a single error number.
int readStack(pthread_t handle, yra::StackRange *out, yra::Where where) {
  pthread_attr_t attributes;
  int status = pthread_getattr_np(handle, &attributes);
  if (status != 0) {
    LOG_ERR_AT(where, "pthread_getattr_np failed:%d\n", status);
    return status;
  }
  const int guardStatus = pthread_attr_getguardsize(&attributes, &out->guardSize);
  if (guardStatus != 0) LOG_ERR_AT(where, "pthread_attr_getguardsize failed:%d\n", guardStatus);
  void *start = nullptr;
  const int stackStatus = pthread_attr_getstack(&attributes, &start, &out->size);
  if (stackStatus != 0) LOG_ERR_AT(where, "pthread_attr_getstack failed:%d\n", stackStatus);
  out->start = static_cast<char *>(start);
  // pthread_getattr_np fills the object with memory of its own, which has to be given back also
  // when a read has failed.
  status = pthread_attr_destroy(&attributes);
  if (status != 0) LOG_ERR_AT(where, "pthread_attr_destroy failed:%d\n", status);
  return guardStatus | stackStatus | status;
}

// Another thread may bind this one meanwhile: what was stored is compared with what holds then.
int refreshCpuMask(Thread *thr) {
  const auto tid = static_cast<int32_t>(thr->tid);
  if (tid == 0) return 0;  // the thread has yet to start, and does it then
  uint32_t mask = 0;
  // Stores a mask and reads again until both agree. With the thread on CPU 2 the first round
  // stores 0 and reads 4, the second stores 4, reads 4 and ends.
  do {
    thr->cpuMask = mask;
    const int status = ZQYRA_SDK_Osa_GetCpuAffinityById(tid, &mask, nullptr);
    if (status != 0) return status;
  } while (mask != thr->cpuMask);
  return 0;
}

}  // namespace

// The deleter of HeldThr: it frees nothing, but lowers the count and wakes a delete that waits in
// waitForHolders. The record may be gone right after.
void yra::LetGo::operator()(Thread *thr) const {
  std::lock_guard<Mutex> guard(thr->lifeLock);
  --thr->holders;
  thr->lifeChanged.notifyAll();
}

yra::HeldThr yra::holdThr(Thread &thr) {
  std::lock_guard<Mutex> guard(thr.lifeLock);
  ++thr.holders;
  return HeldThr(&thr);
}

void yra::askToEnd(Thread *thr) {
  thr->stop.request();
}

// Halfway through the SCHED_RR range: on Linux 1 + (99 - 1) / 2 = 50.
uint32_t yra::middlePriority() {
  const int lowest = sched_get_priority_min(SCHED_RR);
  return lowest + (sched_get_priority_max(SCHED_RR) - lowest) / 2;
}

// The module starts first because the monitor is itself a thread made by ZQYRA_SDK_Osa_ThrCreate,
// which requires a started module. If the monitor fails, the start is taken back.
int ZQYRA_SDK_Osa_ThrInit(void) {
  const int status = thrModule.start(YRA_HERE);
  if (status != 0) return status;
  if (yra::startThrMonitor() == 0) return 0;
  thrModule.stop(YRA_HERE);
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_ThrDeInit(void) {
  // Only the last user stops the monitor, and does so while the module still runs, since deleting
  // its thread needs the list. If that fails, the module stays started.
  const int status = thrModule.users() == 1 ? yra::stopThrMonitor() : 0;
  return status != 0 ? status : thrModule.stop(YRA_HERE);
}

// Makes a thread and hands out its record. The parameters are also an output: priority comes back
// as the one in use.
int ZQYRA_SDK_Osa_ThrCreate(zqyra_osa_thr_obj_s **out, zqyra_osa_thr_prm_s *prm) {
  if (!out || !prm || !prm->entry) return FATAL_REPORT(-1);
  *out = nullptr;
  if (!thrModule.requireStarted(YRA_HERE)) return -1;
  // Frees the record on every early return. Ownership passes to the module only when the launch
  // has succeeded.
  yra::HeapPtr<Thread> thr(yra::heapNew<Thread>());
  if (!thr) {
    LOG_ERR("out of Memory!\n");
    return -1;
  }
  Attributes attributes;
  if (attributes.status != 0) {
    LOG_ERR("thread create: bad attributes, status:%d\n", attributes.status);
    return attributes.status;
  }
  // A size that the system refuses leaves the default one.
  if (prm->stackSize != 0) pthread_attr_setstacksize(attributes.get(), prm->stackSize);
  thr->policy = policyOf(prm->policy, YRA_HERE);
  // Only the real-time policies have priorities; Linux accepts nothing but 0 for SCHED_OTHER.
  thr->priority = prm->priority = isRealTime(thr->policy) ? clampPriority(prm->priority) : 0;
  int status = attributes.schedule(thr->policy, prm->priority);
  if (status != 0) {
    LOG_ERR("ZQYRA_SDK_Osa_ThrCreate() - Could not setsched thread attributes,status:%d\n", status);
    return status;
  }

  yra::copyName(thr->name, prm->name);
  thr->entry = prm->entry;
  thr->arg = prm->arg;
  thr->ctx = prm->ctx;
  thr->lastPrintMs = static_cast<uint32_t>(ZQYRA_SDK_Osa_GetMonotonicMs());
  // The lock has to exist before the launch, because the new thread may use it at once, as in
  // ZQYRA_SDK_Osa_ThrGetAttributes.
  status = makeLock(thr.get());
  if (status != 0) return FATAL_REPORT(status);

  status = launchAsPermitted(thr.get(), attributes, prm, out, YRA_HERE);
  if (status != 0) {
    LOG_ERR("ZQYRA_SDK_Osa_ThrCreate()failed[%d]\n", status);
    ZQYRA_SDK_Osa_MutexDelete(thr->lock);
    return FATAL_REPORT(status);
  }
  (void)thr.release();  // the module has it; somebody may have deleted it already
  return 0;
}

// Ends the life of a thread and its record; the handle is invalid after success. The wait has no
// time limit, so without cancel the entry must return by itself.
int ZQYRA_SDK_Osa_ThrDelete(zqyra_osa_thr_obj_s *thr, uint32_t cancel) {
  if (!thr) return FATAL_REPORT(-1);
  // Neither the thread itself nor its watchdog can wait for what this waits for.
  if (pthread_equal(thr->handle, pthread_self()) || yra::inWatchdogOf(thr)) return FATAL_REPORT(-1);

  // A thread that has marked itself as exited is on its way out and needs no request.
  if (cancel != 0 && !thr->exited) {
    thr->stop.request();
    LOG_WARN("cancel thread pid:%d tid:%d ok\n", thr->pid.load(), thr->tid.load());
  }
  waitForEnd(thr);
  void *value = nullptr;
  // A detached thread can't be joined; for it the wait for ended has to do.
  if (!thr->detached && pthread_join(thr->handle, &value) != 0) return FATAL_REPORT(-1);
  LOG_WARN("join thread pid:%d tid:%d ok returnVal:%d\n", thr->pid.load(), thr->tid.load(),
           static_cast<int>(reinterpret_cast<intptr_t>(value)));

  // Off the list first, so that nobody can find the record and take a new hold while the present
  // holders are waited for.
  thrModule.remove(thr);
  waitForHolders(thr);
  const int status = ZQYRA_SDK_Osa_MutexDelete(thr->lock);
  yra::heapDelete(thr);
  return status;
}

int ZQYRA_SDK_Osa_ThrJoin(zqyra_osa_thr_obj_s *thr) {
  return ZQYRA_SDK_Osa_ThrDelete(thr, 0);
}

// Sets exited for others to see, then leaves. With glibc pthread_exit unwinds the stack, which
// runs the destructor of Running and so lets a waiting delete go on. A null handle still ends the
// calling thread.
void ZQYRA_SDK_Osa_ThrExit(zqyra_osa_thr_obj_s *thr, void *value) {
  if (thr) {
    thr->exited = 1;
  } else {
    (void)FATAL_REPORT(0);
  }
  pthread_exit(value);
}

int ZQYRA_SDK_Osa_ThrDetach(zqyra_osa_thr_obj_s *thr) {
  if (!thr) return FATAL_REPORT(-1);
  const int status = pthread_detach(thr->handle);
  if (status == 0) thr->detached = true;
  return status;
}

void ZQYRA_SDK_Osa_ThrTestCancel(void) {
  if (!yra::shallEnd()) return;
  int state = PTHREAD_CANCEL_ENABLE;
  // pthreads can't be asked for the cancel state, only told a new one, so it is changed and put
  // back. A thread that has disabled cancelling goes on in spite of the request.
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);
  pthread_setcancelstate(state, nullptr);
  if (state == PTHREAD_CANCEL_ENABLE) pthread_exit(PTHREAD_CANCELED);
}

int ZQYRA_SDK_Osa_ThrSetCancelState(uint32_t state, int *old) {
  // On Linux 0 enables and 1 disables cancelling.
  if (state <= 1) return pthread_setcancelstate(static_cast<int>(state), old);
  LOG_WARN("Invalid type:%d\n", state);
  return -1;
}

int ZQYRA_SDK_Osa_ThrSetCancelType(uint32_t type, int *old) {
  // On Linux 0 is deferred and 1 asynchronous cancelling.
  if (type <= 1) return pthread_setcanceltype(static_cast<int>(type), old);
  LOG_WARN("Invalid type:%d\n", type);
  return -1;
}

int ZQYRA_SDK_Osa_ThrBind(zqyra_osa_thr_obj_s *thr, uint32_t cpu) {
  if (!thr) return FATAL_REPORT(-1);
  int status = ZQYRA_SDK_Osa_SetCpuAffinityByHdl(static_cast<int32_t>(cpu), thr);
  // The mask is read back from the system, so the record shows what holds and not what was asked
  // for.
  if (status == 0) status = refreshCpuMask(thr);
  if (status != 0) LOG_ERR("Bind cpu %d falid\n", cpu);
  return status;
}

int ZQYRA_SDK_Osa_ThrSetPriority(zqyra_osa_thr_obj_s *thr, uint32_t priority) {
  if (!thr) return FATAL_REPORT(-1);
  sched_param param{};
  param.sched_priority = static_cast<int>(clampPriority(priority));
  // Run under lifeLock so that the thread can't be marked as ended during the call. The policy
  // becomes SCHED_FIFO whatever it was before, so a normal thread turns real-time.
  const int status = yra::whileAlive(*thr, [&] { return pthread_setschedparam(thr->handle, SCHED_FIFO, &param); });
  if (status == 0) thr->policy = SCHED_FIFO;
  return status;
}

int ZQYRA_SDK_Osa_ThrIncRunCnt(zqyra_osa_thr_obj_s *thr) {
  if (!thr) return FATAL_REPORT(-1);
  // Relaxed order will do, as nothing else is read on the strength of this count.
  thr->runCount.fetch_add(1, std::memory_order_relaxed);
  return 0;
}

uint32_t ZQYRA_SDK_Osa_ThrGetRunCnt(zqyra_osa_thr_obj_s *thr) {
  return thr ? thr->runCount.load() : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_ThrGetCount(void) {
  return thrModule.count();
}

void *ZQYRA_SDK_Osa_ThrGetCtx(zqyra_osa_thr_obj_s *thr) {
  return thr ? thr->ctx : FATAL_REPORT(nullptr);
}

const char *ZQYRA_SDK_Osa_ThrGetName(zqyra_osa_thr_obj_s *thr) {
  return thr ? thr->name : FATAL_REPORT(nullptr);
}

// Tells of the exited flag, which a plain return from the entry doesn't set.
uint32_t ZQYRA_SDK_Osa_ThrIsExited(zqyra_osa_thr_obj_s *thr) {
  return thr ? thr->exited.load() : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_ThrSetPid(zqyra_osa_thr_obj_s *thr, uint32_t pid) {
  if (!thr) return FATAL_REPORT(-1);
  thr->pid = pid;
  return 0;
}

uint32_t ZQYRA_SDK_Osa_GetTid(void) {
  return static_cast<uint32_t>(gettid());
}

uint32_t ZQYRA_SDK_Osa_GetPid(void) {
  return static_cast<uint32_t>(getpid());
}

int ZQYRA_SDK_Osa_ThrGetAttributes(zqyra_osa_thr_obj_s *thr, uint32_t tid) {
  if (!thr) return FATAL_REPORT(-1);
  // Stored before the mask is refreshed, because refreshCpuMask does nothing while the id is 0.
  thr->tid = tid;
  const int affinityStatus = refreshCpuMask(thr);
  yra::StackRange stack;
  const int stackStatus = readStack(thr->handle, &stack, YRA_HERE);
  // The stack was read into a local first, so the lock is held only for the copy that the debug
  // table may be reading.
  ZQYRA_SDK_Osa_MutexLock(thr->lock);
  thr->stack = stack;
  ZQYRA_SDK_Osa_MutexUnlock(thr->lock);
  LOG_INFO("%s pid:%8d tid:%8d guard_size:%zu Byte,  stack_size:%zu Byte addr:%p-%p\n", thr->name, thr->pid.load(), tid,
           stack.guardSize, stack.size, stack.start, stack.start + stack.size);
  return affinityStatus | stackStatus;
}
