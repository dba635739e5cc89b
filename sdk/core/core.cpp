/*
 * Starts and stops the core services for a counted number of users, and hands debug requests to
 * the operating-system modules. Two step tables drive this, and the whole table of the
 * operating-system layer is the first step of the core's. A start runs the steps while there are
 * no users, and the last stop undoes them; the calls between only change the count. The debug
 * functions stand apart from this: they turn words into a request and pass it to the modules it
 * selects.
 */
#include "sdk/core/core.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

#include "sdk/core/build_info.h"
#include "sdk/core/debug_cmd.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/module_debug.h"
#include "sdk/core/osa/osa_mbx.h"
#include "sdk/core/osa/osa_msgq.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/osa/osa_thr.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/osa/osa_tsk.h"
#include "sdk/core/start_steps.h"
#include "sdk/core/utils/utils.h"
#include "sdk/core/utils/utils_thrpool.h"

namespace {

// Held for the whole of a start or stop; guards everything below.
yra::Mutex startLock;
std::atomic<uint32_t> users{0};  // read without the lock at exit, which may come in the middle of a start or stop

yra::StartStep osaTable[] = {
    // Every lock takes memory, so this one starts first; the core stops it after all else.
    {ZQYRA_SDK_Utils_Mem_Init, nullptr, nullptr, 10},
    {ZQYRA_SDK_Osa_MutexInit, ZQYRA_SDK_Osa_MutexDeInit, "ZQYRA_SDK_Osa_MutexDeInit()", 9},
    {ZQYRA_SDK_Osa_MsgQInit, ZQYRA_SDK_Osa_MsgQDeInit, "ZQYRA_SDK_Osa_MsgQDeInit()", 6},
    {ZQYRA_SDK_Osa_MbxInit, ZQYRA_SDK_Osa_MbxDeInit, "ZQYRA_SDK_Osa_MbxDeInit()", 7},
    {ZQYRA_SDK_Osa_SemInit, ZQYRA_SDK_Osa_SemDeInit, "ZQYRA_SDK_Osa_SemDeInit()", 3},
    {ZQYRA_SDK_Osa_ThrInit, ZQYRA_SDK_Osa_ThrDeInit, "ZQYRA_SDK_Osa_ThrDeInit()", 1},
    {ZQYRA_SDK_Osa_TskInit, ZQYRA_SDK_Osa_TskDeInit, "ZQYRA_SDK_Osa_TskDeInit()", 2},
    {ZQYRA_SDK_Osa_QueInit, ZQYRA_SDK_Osa_QueDeInit, "ZQYRA_SDK_Osa_QueDeInit()", 4},
    {ZQYRA_SDK_Osa_QuePriInit, ZQYRA_SDK_Osa_QuePriDeInit, "ZQYRA_SDK_Osa_QuePriDeInit()", 5},
    {ZQYRA_SDK_Osa_TimeInit, ZQYRA_SDK_Osa_TimeDeInit, "ZQYRA_SDK_Osa_TimeDeInit()", 8},
};
yra::StartSteps osaSteps(osaTable);

int nothing() {
  return 0;
}

// The memory service starts inside the first row, but its stop has a row of its own, paired with a
// start that does nothing. That way ZQYRA_SDK_Osa_DeInit can leave memory alone while the core's
// stop still takes it down.
yra::StartStep coreTable[] = {
    {ZQYRA_SDK_Osa_Init, ZQYRA_SDK_Osa_DeInit, "ZQYRA_SDK_Osa_DeInit()", 5},
    {nothing, ZQYRA_SDK_Utils_Mem_DeInit, "ZQYRA_SDK_Utils_Mem_DeInit()", 6},
    {ZQYRA_SDK_Utils_Init, ZQYRA_SDK_Utils_DeInit, "ZQYRA_SDK_Utils_DeInit()", 4},
    {ZQYRA_SDK_DebugCmdInit, ZQYRA_SDK_DebugCmdUnInit, "ZQYRA_SDK_DebugCmdUnInit()", 3},
    {ZQYRA_SDK_Utils_Mem_RecordCoreUsage, ZQYRA_SDK_Utils_Mem_RecordAppUsage, "ZQYRA_SDK_Utils_Mem_RecordAppUsage()",
     2},
    {ZQYRA_SDK_Utils_Mem_Postinit, ZQYRA_SDK_Utils_Mem_PreDeinit, "ZQYRA_SDK_Utils_Mem_PreDeinit()", 1},
};
yra::StartSteps coreSteps(coreTable);

void warnAtExit() {
  // The static registers the check once per process, however often the core is stopped and started
  // again. Without it each new first start would add another call at exit.
  static const bool registered = atexit(ZQYRA_SDK_Init_Counter) == 0;
  if (registered)
    LOG_INFO_AT((yra::Where{"ZQYRA_SDK_Init", __LINE__}), "Register init and deinit check function success!");
}

void printUsage() {
  LOG_TABLE("osa <subModule> <cmd> <hndl> \n");
  LOG_TABLE("    subModule: \n");
  // The position in this list is the number that gets printed, so the order has to follow
  // zqyra_sdk_debug_osa_e: "mutex" stands at 5, as ZQYRA_SDK_OSA_MUTEX does.
  static constexpr const char *kModules[] = {"all", "msgQ", "mbx", "que", "sem", "mutex", "thr", "tsk", "event"};
  for (int i = 0; i < static_cast<int>(std::size(kModules)); ++i) LOG_TABLE("               %d: %s\n", i, kModules[i]);
  LOG_TABLE("          hndl: null for all instance\n");
}

}  // namespace

int ZQYRA_SDK_Osa_Init(void) {
  const int status = osaSteps.start(YRA_HERE);
  if (status != 0) {
    // The memory row in osaTable carries no stop, so the steps can't undo it and it is taken down
    // here.
    ZQYRA_SDK_Utils_Mem_DeInit();
    return status;
  }
  LOG_INFO(" Init Done !!!\n");
  return 0;
}

int ZQYRA_SDK_Osa_DeInit(void) {
  return osaSteps.stop(YRA_HERE);
}

int ZQYRA_SDK_Init(void) {
  std::lock_guard<yra::Mutex> guard(startLock);
  if (users > 0) {
    LOG_INFO("Module refCnt:%d\n", ++users);
    return 0;
  }
  warnAtExit();
  const int status = coreSteps.start(YRA_HERE);
  if (status != 0) return status;
  // Set only after the steps have succeeded. A failed start leaves 0, and the next call runs the
  // steps again.
  users = 1;
  LOG_INFO("Moduel inited!\n");
  LOG_INFO("Version:%d Compiled at: %s %s\n", yra::kSourceRevision, yra::kBuildDate, yra::kBuildTime);
  return 0;
}

int ZQYRA_SDK_DeInit(void) {
  std::lock_guard<yra::Mutex> guard(startLock);
  // A surplus stop ends here, before the decrement could wrap the unsigned 0 to 4294967295.
  if (users == 0) {
    LOG_WARN("Call Num of ZQYRA_SDK_DeInit > ZQYRA_SDK_DeInit\n");
    return 0;
  }
  if (--users > 0) {
    LOG_WARN("pModule->refCnt:%u\n", users.load());
    return 0;
  }
  // The count is already 0 here, even if a step fails, so the next ZQYRA_SDK_Init runs the steps
  // again. Whatever the failing step answered becomes -1.
  return coreSteps.stop(YRA_HERE) == 0 ? 0 : -1;
}

void ZQYRA_SDK_Init_Counter(void) {
  if (users > 0) {
    LOG_WARN("Make Sure Num of Call ZQYRA_SDK_Init == ZQYRA_SDK_DeInit to release all mem!\n");
  }
}

int ZQYRA_SDK_GetVersion(zqyra_sdk_version_s *out) {
  if (!out) return FATAL_REPORT(-1);
  out->version = yra::kSourceRevision;
  yra::copyName(out->buildDate, yra::kBuildDate);
  yra::copyName(out->buildTime, yra::kBuildTime);
  return 0;
}

int ZQYRA_SDK_Osa_Debug(zqyra_sdk_debug_prm_s *request) {
  if (!request) return FATAL_REPORT(-1);
  // One pointer serves all modules and is cast to the type of the one that is asked. With
  // ZQYRA_SDK_OSA_ALL it reaches each of them under a different type, so it has to be null then.
  void *const object = request->object;
  const uint32_t which = request->subModule;
  const bool all = which == ZQYRA_SDK_OSA_ALL;
  bool known = all;
  // Answers whether a module is to run and also notes that the number was recognized. For 5 the
  // mutex line sets known; for 2 no line does, and the error below is logged.
  const auto asked = [&](uint32_t subModule) {
    known = known || which == subModule;
    return all || which == subModule;
  };
  if (asked(ZQYRA_SDK_OSA_THR)) ZQYRA_SDK_Osa_ThrDebug(static_cast<zqyra_osa_thr_obj_s *>(object), request);
  if (asked(ZQYRA_SDK_OSA_SEM)) ZQYRA_SDK_Osa_SemDebug(static_cast<zqyra_osa_sem_obj_s *>(object), request);
  if (asked(ZQYRA_SDK_OSA_MSGQ)) ZQYRA_SDK_Osa_MsgQDebug(static_cast<zqyra_osa_msgq_obj_s *>(object), request);
  if (asked(ZQYRA_SDK_OSA_MUTEX)) ZQYRA_SDK_Osa_MutexDebug(static_cast<zqyra_osa_mutex_obj_s *>(object), request);
  if (asked(ZQYRA_SDK_OSA_QUE)) ZQYRA_SDK_Osa_QueDebug(static_cast<zqyra_osa_que_obj_s *>(object), request);
  if (asked(ZQYRA_SDK_OSA_THRPOOL)) ZQYRA_SDK_Utils_ThrPoolDebug(static_cast<zqyra_utils_thrpool_s *>(object), request);
  if (!known) LOG_ERR("Invalid Osa Module:%d\n", which);
  return 0;
}

int ZQYRA_SDK_Osa_DebugRt(int argc, char **argv) {
  // The command's own name counts as a word: "osa 5 2 null" makes 4. The check also comes before
  // argv[3] is read.
  if (argc != 4) {
    LOG_ERR("must be 4 params,now is:%d!\n", argc);
    printUsage();
    return -1;
  }
  if (!argv || !argv[1] || !argv[2] || !argv[3]) return FATAL_REPORT(-1);
  zqyra_sdk_debug_prm_s request = yra::requestOfWords(ZQYRA_SDK_LAYER_OSA, argv);
  if (request.cmd != ZQYRA_SDK_DEBUG_RESET && request.cmd != ZQYRA_SDK_DEBUG_PRINT) {
    LOG_WARN("FIXME Support later...\n");
    return 0;
  }
  LOG_INFO("osa <%d> <%d> <%p>\n", request.subModule, request.cmd, request.object);
  return ZQYRA_SDK_Osa_Debug(&request);
}
