// All modules of the core together, from the start to the stop and again.
#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/debug_cmd.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/osa/osa_tsk.h"
#include "sdk/core/sync.h"
#include "sdk/core/utils/utils_bitbuf.h"
#include "sdk/core/utils/utils_cfg.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "sdk/core/utils/utils_ringbuffer.h"
#include "sdk/core/utils/utils_thrpool.h"
#include "sdk/core/utils/utils_thrtracer.h"
#include "sdk/core/utils/utils_timestat.h"
#include "sdk/core/utils/utils_vio.h"
#include "sdk/core/utils/utils_vpp.h"
#include "tests/support/log_capture.h"

// Reports a failure at the line of use and carries on, so the cleanup after it still runs.
#define OK(call) EXPECT_EQ(call, 0)

namespace {

// Each of the following makes an object, uses it and returns what deletes it.
using Delete = std::function<int()>;

// Both types are deduced from the create function alone. remove_const_t keeps the record out of
// deduction, which lets callers pass a braced list, and it serves creators that take a const
// record as well as those that do not. The record lives only until make returns.
template <class Object, class Record>
Object *make(int (*create)(Object **, Record *), std::remove_const_t<Record> record) {
  Object *object = nullptr;
  OK(create(&object, &record));
  return object;
}

Delete useMutex() {
  auto *const mutex = make(ZQYRA_SDK_Osa_MutexCreate, {"mine", 1});
  // Released when the function returns, before the caller can run the deletion.
  const yra::OsaLock held(mutex);
  return [=] { return ZQYRA_SDK_Osa_MutexDelete(mutex); };
}

Delete useSemaphore() {
  auto *const sem = make(ZQYRA_SDK_Osa_SemCreate, {1, 1, 0, "mine"});
  // Posted first, because the same thread pends next and no one else would release it.
  OK(ZQYRA_SDK_Osa_SemPost(sem));
  OK(ZQYRA_SDK_Osa_SemPend(sem, 0));
  return [=] { return ZQYRA_SDK_Osa_SemDelete(sem); };
}

// The mode is a template argument so that both variants are plain functions without parameters, as
// kObjects needs them.
template <uint32_t ByPriority>
Delete useQueue() {
  auto *const que = make(ZQYRA_SDK_Osa_QueCreateWithPrio, {4, "mine", 1, ByPriority});
  uint64_t value = 0;
  OK(ZQYRA_SDK_Osa_QuePutWithPrio(que, 42, 0, 1));
  OK(ZQYRA_SDK_Osa_QueGetWithPrio(que, &value, 0));
  EXPECT_EQ(value, 42u);
  return [=] { return ZQYRA_SDK_Osa_QueDeleteWithPrio(que); };
}

Delete useMessageQueue() {
  auto *const que = make(ZQYRA_SDK_Osa_MsgQCreate, {"mine", 2, 0, 1});
  // The message is not taken out again. Its block of 8 bytes must be gone once the queue is
  // deleted and the core stopped, or the heap comparison in the tests fails.
  OK(ZQYRA_SDK_Osa_MsgQAllocMsgHndl(que, nullptr, 1, ZQYRA_SDK_MemAlloc(8), ZQYRA_OSA_MSG_FREE_PRM, nullptr, 0));
  return [=] { return ZQYRA_SDK_Osa_MsgQDelete(que); };
}

// The thread sleeps until it is told to stop, so it is certainly alive when a stop of the core
// looks for it, and the deletion has to wake it.
Delete useThread() {
  const auto sleep = [](void *) -> void * {
    yra::sleepUnlessStopped(yra::kForever);
    return nullptr;
  };
  auto *const thr = make(ZQYRA_SDK_Osa_ThrCreate, {sleep, 1, 0, nullptr, nullptr, "mine", 0, 1});
  const zqyra_osa_thr_monitor_s watchdog{[](void *, zqyra_osa_thr_timeout_s *) { return 0; }, nullptr, 1, 0};
  OK(ZQYRA_SDK_Osa_ThrRegMonitor(thr, &watchdog));
  OK(ZQYRA_SDK_Osa_ThrMonitorStart(thr));
  return [=] { return ZQYRA_SDK_Osa_ThrDelete(thr, 1); };
}

Delete useTaskAndMailbox() {
  // One handler serves both messages below: the first is sent to be acknowledged, the second
  // carries a block to be freed.
  const auto acknowledge = [](zqyra_osa_tsk_obj_s *, zqyra_osa_msg_s *msg) { ZQYRA_SDK_Osa_TskAckOrFreeMsg(msg, 0); };
  auto *const task = make(ZQYRA_SDK_Osa_TskCreateEx, {acknowledge, 1, 0, 0, 1, nullptr, "mine"});
  auto *const sender = make(ZQYRA_SDK_Osa_MbxCreate, {"sender", 2, 1});
  OK(ZQYRA_SDK_Osa_MbxSendMsg(ZQYRA_SDK_Osa_TskGetMbx(task), sender, 1, nullptr, ZQYRA_OSA_MSG_WAIT_ACK));
  OK(ZQYRA_SDK_Osa_MbxDelete(sender));
  // Nothing waits for this message, so the deletion may come before the task has handled it.
  OK(ZQYRA_SDK_Osa_TskSendMsg(task, nullptr, 2, ZQYRA_SDK_MemAlloc(8), ZQYRA_OSA_MSG_FREE_PRM));
  return [=] { return ZQYRA_SDK_Osa_TskDelete(task); };
}

Delete usePool() {
  auto *const pool = make(ZQYRA_SDK_Utils_ThrPool_Create, {1, 2, 0, 0, 1, "mine", 0});
  const zqyra_osa_except_cb_s monitor{};
  OK(ZQYRA_SDK_Utils_ThrPool_RegExceptCb(&monitor));
  const auto stamp = [](void *done, zqyra_utils_thrpool_job_s *) {
    const zqyra_utils_tracer_info_s event{1, 0, "job", nullptr, 0};
    ZQYRA_SDK_Utils_ThrTracer_Stamp("test", "B", &event);
    if (done) *static_cast<bool *>(done) = true;
  };
  const zqyra_utils_thrpool_jobinfo_s info{1, "job", 0};
  // The first job writes to this local variable, so Wait must come before it is read and before
  // the function returns.
  bool done = false;
  OK(ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(pool, stamp, &done, nullptr, -1, &info));
  OK(ZQYRA_SDK_Utils_ThrPool_Wait(pool));
  EXPECT_TRUE(done);
  // Not waited for, so it gets a null pointer instead of done: it may run after this function has
  // returned. A deletion may therefore meet a job that is queued or running.
  OK(ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(pool, stamp, nullptr, nullptr, -1, &info));
  return [=] { return ZQYRA_SDK_Utils_ThrPool_Delete(pool); };
}

Delete useGlobalMemory() {
  zqyra_utils_mem_hndl_s *global = nullptr;
  // The handle is shared and not made here, so the block alone is what is left behind. It has to
  // be freed through the same handle.
  OK(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&global));
  void *const block = ZQYRA_SDK_Utils_Mem_AllocCpu(global, 1000);
  return [=] { return ZQYRA_SDK_Utils_Mem_FreeCpu(global, block); };
}

Delete useMemoryHandle() {
  auto *const memory = make(ZQYRA_SDK_Utils_Mem_Create, {1, "mine", ZQYRA_SDK_MEMORY_TYPE_HOST_CPU, 0, 0, 0, {}});
  // The block goes back at once and the handle alone stays. kObjects expects the tree module to
  // notice it, not the memory service.
  OK(ZQYRA_SDK_Utils_Mem_FreeCpu(memory, ZQYRA_SDK_Utils_Mem_CallocCpu(memory, 100)));
  return [=] { return ZQYRA_SDK_Utils_Mem_Delete(memory); };
}

Delete useTree() {
  auto *const tree = make(ZQYRA_SDK_Utils_RbTreeCreate, {1, "mine", nullptr});
  // The tree's own address is just a convenient pointer to store under key 7.
  OK(ZQYRA_SDK_Utils_RbTreeInsert(tree, 7, tree));
  return [=] { return ZQYRA_SDK_Utils_RbTreeDelete(tree); };
}

Delete useArena() {
  auto *const arena = make(ZQYRA_SDK_Utils_Arena_Create, {"mine", nullptr, 0});
  // The 24 bytes are not given back singly; they go with the arena.
  EXPECT_NE(ZQYRA_SDK_Utils_Arena_Alloc(arena, 24), nullptr);
  return [=] { return ZQYRA_SDK_Utils_Arena_Destroy(arena); };
}

Delete useArenaPool() {
  auto *const pool = make(ZQYRA_SDK_Utils_ArenaPool_Create, {"mine", 1, 64});
  zqyra_utils_arena_s *arena = nullptr;
  OK(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &arena));
  EXPECT_NE(ZQYRA_SDK_Utils_ArenaPool_Alloc(arena, 24), nullptr);
  // The arena is back in the pool before the deletion can run.
  OK(ZQYRA_SDK_Utils_ArenaPool_Put(pool, arena));
  return [=] { return ZQYRA_SDK_Utils_ArenaPool_Delete(pool); };
}

Delete useRingBuffer() {
  // The ring works in these bytes and outlives the function, so they cannot be on its stack. One
  // array for each thread keeps the rings of parallel threads apart.
  thread_local char bytes[64];
  auto *const ring = make(ZQYRA_SDK_Utils_RingBuffer_Create, {bytes, sizeof bytes, "mine"});
  EXPECT_EQ(ZQYRA_SDK_Utils_RingBuffer_Wacquire(ring, 8), bytes);
  OK(ZQYRA_SDK_Utils_RingBuffer_Wrelease(ring, 8));
  return [=] { return ZQYRA_SDK_Utils_RingBuffer_Delete(ring); };
}

Delete useBitBuffer() {
  auto *const bitbuf = make(ZQYRA_SDK_Utils_BitBufCreate, {1, 2, "mine", 1});
  uint32_t buffer[32] = {};
  void *taken = nullptr;
  OK(ZQYRA_SDK_Utils_BitBufPutFullBuf(bitbuf, buffer));
  // The buffer is on the stack, so it is taken out again before the function returns.
  OK(ZQYRA_SDK_Utils_BitBufGetFullBuf(bitbuf, &taken, 0));
  return [=] { return ZQYRA_SDK_Utils_BitBufDelete(bitbuf); };
}

// Of the objects that a stop looks for.
const struct {
  Delete (*use)();
  // Part of the error that the failed stop must log. It need not name the object's own module: a
  // message queue is reported by the queues, a task by the threads, and an arena by the trees.
  const char *refusedBy;
} kObjects[] = {
    {useMutex, "Osa_MutexDeInit"},
    {useSemaphore, "Osa_SemDeInit"},
    {useQueue<0>, "Osa_QueDeInit"},
    {useQueue<1>, "Osa_QuePriDeInit"},
    {useMessageQueue, "Osa_QueDeInit"},
    {useThread, "Osa_ThrDeInit"},
    {useTaskAndMailbox, "Osa_ThrDeInit"},
    {usePool, "Utils_ThrPoolDeInit"},
    {useGlobalMemory, "Utils_Mem_PreDeinit"},
    {useMemoryHandle, "Utils_RbTreeDeInit"},
    {useTree, "Utils_RbTreeDeInit"},
    {useArena, "Utils_RbTreeDeInit"},
    {useArenaPool, "Utils_RbTreeDeInit"},
    {useRingBuffer, "Utils_RingBufferDeInit"},
    {useBitBuffer, "Utils_BitBufDeInit"},
};

// For each kind one object is left alive and the core is stopped twice. Both stops must fail, name
// the right module and leave a core that can start again. The survivor is then deleted through its
// old pointer, after which the stop succeeds and the heap is back where it was. A failed stop
// still uses up its start, so three starts match three stops.
TEST(Lifecycle, StartsAgainAfterAStopThatFoundSomethingAlive) {
  LogCapture log;
  const uint64_t heapBefore = yra::heapUsage().inUse();
  for (const auto &forgotten : kObjects) {
    ASSERT_EQ(ZQYRA_SDK_Init(), 0);
    const Delete deleteIt = forgotten.use();
    for (int attempt = 0; attempt < 2; ++attempt) {
      // Otherwise the message of the first attempt would satisfy the check in the second.
      log.clear();
      EXPECT_EQ(ZQYRA_SDK_DeInit(), -1);
      EXPECT_TRUE(log.has(std::string(forgotten.refusedBy) + "() return error! code:-1")) << log.all();
      ASSERT_EQ(ZQYRA_SDK_Init(), 0);
      // The first pair of parentheses makes and uses the object, the second deletes it. The
      // forgotten kind is among them, so a second object of that kind exists beside the survivor
      // for a while.
      for (const auto &object : kObjects) OK(object.use()());
    }
    OK(deleteIt());
    ASSERT_EQ(ZQYRA_SDK_DeInit(), 0) << log.all();
    EXPECT_EQ(yra::heapUsage().inUse(), heapBefore) << forgotten.refusedBy;
  }
}

// The modules that count their users, in an order in which they can start.
const struct {
  int (*start)();
  int (*stop)();
} kModules[] = {
    {ZQYRA_SDK_Utils_Mem_Init, ZQYRA_SDK_Utils_Mem_DeInit},
    {ZQYRA_SDK_Osa_MutexInit, ZQYRA_SDK_Osa_MutexDeInit},
    {ZQYRA_SDK_Osa_MsgQInit, ZQYRA_SDK_Osa_MsgQDeInit},
    {ZQYRA_SDK_Osa_MbxInit, ZQYRA_SDK_Osa_MbxDeInit},
    {ZQYRA_SDK_Osa_SemInit, ZQYRA_SDK_Osa_SemDeInit},
    {ZQYRA_SDK_Osa_ThrInit, ZQYRA_SDK_Osa_ThrDeInit},
    {ZQYRA_SDK_Osa_TskInit, ZQYRA_SDK_Osa_TskDeInit},
    {ZQYRA_SDK_Osa_QueInit, ZQYRA_SDK_Osa_QueDeInit},
    {ZQYRA_SDK_Osa_QuePriInit, ZQYRA_SDK_Osa_QuePriDeInit},
    {ZQYRA_SDK_Osa_TimeInit, ZQYRA_SDK_Osa_TimeDeInit},
    {ZQYRA_SDK_Utils_BitBufInit, ZQYRA_SDK_Utils_BitBufDeInit},
    {ZQYRA_SDK_Utils_ThrPoolInit, ZQYRA_SDK_Utils_ThrPoolDeInit},
    {ZQYRA_SDK_Utils_RbTreeInit, ZQYRA_SDK_Utils_RbTreeDeInit},
    {ZQYRA_SDK_Utils_Vpp_Init, ZQYRA_SDK_Utils_VppDeInit},
    {ZQYRA_SDK_Utils_RingBuffer_Init, ZQYRA_SDK_Utils_RingBufferDeInit},
    {ZQYRA_SDK_Utils_Vio_Init, ZQYRA_SDK_Utils_VioDeInit},
    {ZQYRA_SDK_Utils_Arena_Init, ZQYRA_SDK_Utils_Arena_DeInit},
    {ZQYRA_SDK_Utils_ArenaPool_Init, ZQYRA_SDK_Utils_ArenaPool_DeInit},
    {ZQYRA_SDK_Utils_Cfg_Init, ZQYRA_SDK_Utils_Cfg_DeInit},
};

// Covers what kObjects leaves out. These objects are made and deleted within the call.
void useTheRest(int thread, const std::string &iniFile) {
  auto *const cfg = make(ZQYRA_SDK_Utils_Cfg_Create, {iniFile.c_str(), {}});
  zqyra_utils_cfg_item_s item{"a", "b", ZQYRA_UTILS_CFG_I32, {}};
  OK(ZQYRA_SDK_Utils_Cfg_Get(cfg, &item));
  OK(ZQYRA_SDK_Utils_Cfg_Delete(cfg));

  auto *const times = make(ZQYRA_SDK_Utils_Time_Create, {2, 1, "mine", 1});
  OK(ZQYRA_SDK_Utils_Times_Process(times, ZQYRA_SDK_Osa_GetCurMsTime64()));
  OK(ZQYRA_SDK_Utils_Time_Delete(times));

  // The thread's digit is the command name, because with a shared name one thread could unregister
  // it before another does. One digit is enough for threads 0 to 7.
  const zqyra_sdk_debugcmd_s command{{static_cast<char>('0' + thread)}, [](int, char **) { return 0; }};
  OK(ZQYRA_SDK_DebugCmdReg(&command));
  OK(ZQYRA_SDK_DebugCmdUnReg(command.name));
}

// There is one recording for the process, so one thread starts and ends it under the stamps of the others' workers.
void useTracer() {
  const zqyra_utils_tracer_info_s event{1, 0, "round", nullptr, 0};
  OK(ZQYRA_SDK_Utils_ThrTracer_Init());
  OK(ZQYRA_SDK_Utils_ThrTracer_Stamp("test", "B", &event));
  OK(ZQYRA_SDK_Utils_ThrTracer_DeInit());
}

// They walk the lists in which the other threads make and delete their objects.
void printTables() {
  uint32_t statistics = 0;
  // One request serves the calls below, with cmd changed where a module has its own codes.
  zqyra_sdk_debug_prm_s request{ZQYRA_SDK_DEBUG_PRINT, &statistics, 1, ZQYRA_SDK_LAYER_ALL, 0, nullptr, nullptr};
  OK(ZQYRA_SDK_Debug(&request));
  OK(ZQYRA_SDK_Osa_TskDebug(nullptr, &request));
  OK(ZQYRA_SDK_Osa_QuePriDebug(nullptr, &request));
  request.cmd = ZQYRA_UTILS_ARENA_DEBUG_ALL;
  OK(ZQYRA_SDK_Utils_Arena_Debug(nullptr, &request));
  request.cmd = ZQYRA_UTILS_ARENAPOOL_DEBUG_TABLE;
  OK(ZQYRA_SDK_Utils_ArenaPool_Debug(nullptr, &request));
}

std::atomic<int> coreStarts{0};

// Reads all that a line is made of, and takes no lock that would order the threads and so hide their races.
int failOnErrors(uint32_t level, uint32_t, const char *format, va_list args) {
  char line[512];
  // Longer lines are cut to 511 characters, so the texts searched for must stand near the
  // beginning.
  vsnprintf(line, sizeof line, format, args);
  // The trees' table says so of itself, and workers stamp whether the tracer records or not.
  const bool harmless = strstr(line, "FIXME!") || strstr(line, "tracer: no sample buffer");
  if (level == ZQYRA_LOG_ERROR && !harmless) ADD_FAILURE() << line;
  // Matched letter by letter, spelling included. Relaxed order is enough, since the total is read
  // after the threads are joined.
  if (strstr(line, "(ZQYRA_SDK_Init):Moduel inited!")) coreStarts.fetch_add(1, std::memory_order_relaxed);
  return 0;
}

// The iterator's own descriptor is in the count too, but in both readings, so comparing them is
// fair.
ptrdiff_t openFiles() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

// The threads meet after every round, so that the core really stops; within a round their starts and stops cross,
// and two of them at a time make objects of each kind.
TEST(Lifecycle, EightThreadsStartUseAndStopEveryModuleAThousandTimes) {
  constexpr int kThreads = 8, kRounds = 1000;
  // The process number keeps test processes that run side by side from sharing the file.
  const std::string iniFile = testing::TempDir() + "lifecycle" + std::to_string(getpid()) + ".ini";
  std::ofstream(iniFile) << "[a]\nb = 1\n";
  // Both readings are taken before the first start and compared after the last stop, so whatever a
  // thousand rounds leave behind shows up.
  const uint64_t heapBefore = yra::heapUsage().inUse();
  const ptrdiff_t filesBefore = openFiles();
  const zqyra_utils_log_write_fn writer = failOnErrors;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  coreStarts = 0;

  pthread_barrier_t roundEnd;
  pthread_barrier_init(&roundEnd, nullptr, kThreads);
  const auto run = [&](int thread) {
    if (thread == 0) ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "tracing");
    for (int round = 0; round < kRounds; ++round) {
      OK(ZQYRA_SDK_Init());
      for (const auto &module : kModules) OK(module.start());
      // Takes every fourth object from a start that shifts each round. In round 0 threads 1 and 5
      // both take indices 1, 5, 9 and 13, and after four rounds a thread has used all kinds.
      for (size_t i = (round + thread) % 4; i < std::size(kObjects); i += 4) OK(kObjects[i].use()());
      useTheRest(thread, iniFile);
      if (thread == 0) useTracer();
      // One thread prints in each round, in turn: round 10 falls to thread 2.
      if (round % kThreads == thread) printTables();
      // Stops in the reverse order of the starts. The decrement is in the condition because an
      // unsigned index cannot go below 0.
      for (size_t i = std::size(kModules); i-- > 0;) OK(kModules[i].stop());
      OK(ZQYRA_SDK_DeInit());
      // No thread begins the next round until all have made their last stop of this one.
      pthread_barrier_wait(&roundEnd);
    }
  };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) threads.emplace_back(run, thread);
  for (std::thread &thread : threads) thread.join();
  pthread_barrier_destroy(&roundEnd);
  ZQYRA_SDK_Utils_LogRestoreWriter();
  remove(iniFile.c_str());

  // Each round begins with a stopped core, so it has at least one real start. There are more when
  // some threads finish before others begin.
  EXPECT_GE(coreStarts, kRounds);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrGetCount(), 0u);
  EXPECT_EQ(yra::heapUsage().inUse(), heapBefore);
  EXPECT_EQ(openFiles(), filesBefore);
}

}  // namespace
