#include "sdk/core/utils/utils.h"

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/module_debug.h"
#include "sdk/core/start_steps.h"
#include "sdk/core/utils/utils_bitbuf.h"
#include "sdk/core/utils/utils_console.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "sdk/core/utils/utils_ringbuffer.h"
#include "sdk/core/utils/utils_thrpool.h"
#include "sdk/core/utils/utils_vio.h"
#include "sdk/core/utils/utils_vpp.h"

namespace {

yra::StartStep utilsTable[] = {
    {ZQYRA_SDK_Utils_LogInit, ZQYRA_SDK_Utils_LogDeInit, "ZQYRA_SDK_Utils_LogDeInit()", 6},
    {ZQYRA_SDK_Utils_BitBufInit, ZQYRA_SDK_Utils_BitBufDeInit, "ZQYRA_SDK_Utils_BitBufDeInit()", 1},
    {ZQYRA_SDK_Utils_ThrPoolInit, ZQYRA_SDK_Utils_ThrPoolDeInit, "ZQYRA_SDK_Utils_ThrPoolDeInit()", 2},
    {ZQYRA_SDK_Utils_RbTreeInit, ZQYRA_SDK_Utils_RbTreeDeInit, "ZQYRA_SDK_Utils_RbTreeDeInit()", 3},
    {ZQYRA_SDK_Utils_ConsoleInit, nullptr, nullptr, 0},
    {ZQYRA_SDK_Utils_Vpp_Init, ZQYRA_SDK_Utils_VppDeInit, "ZQYRA_SDK_Utils_VppDeInit()", 4},
    {ZQYRA_SDK_Utils_RingBuffer_Init, ZQYRA_SDK_Utils_RingBufferDeInit, "ZQYRA_SDK_Utils_RingBufferDeInit()", 5},
    {ZQYRA_SDK_Utils_Vio_Init, ZQYRA_SDK_Utils_VioDeInit, "ZQYRA_SDK_Utils_VioDeInit()", 7, true},
    {ZQYRA_SDK_Utils_Arena_Init, ZQYRA_SDK_Utils_Arena_DeInit, "ZQYRA_SDK_Utils_Arena_DeInit()", 8},
    {ZQYRA_SDK_Utils_ArenaPool_Init, ZQYRA_SDK_Utils_ArenaPool_DeInit, "ZQYRA_SDK_Utils_ArenaPool_DeInit()", 9},
};
yra::StartSteps utilsSteps(utilsTable);

}  // namespace

int ZQYRA_SDK_Utils_Init(void) {
  const int status = utilsSteps.start(YRA_HERE);
  if (status == 0) LOG_INFO(" Init Done !!!\n");
  return status;
}

int ZQYRA_SDK_Utils_DeInit(void) {
  return utilsSteps.stop(YRA_HERE);
}

int ZQYRA_SDK_Utils_Debug(zqyra_sdk_debug_prm_s *request) {
  if (!request) return FATAL_REPORT(-1);
  void *const object = request->object;
  switch (request->subModule) {
    case ZQYRA_SDK_UTILS_ALL:
      ZQYRA_SDK_Utils_BitBufDebug(static_cast<zqyra_utils_bitbuf_s *>(object), request);
      ZQYRA_SDK_Utils_ThrPoolDebug(static_cast<zqyra_utils_thrpool_s *>(object), request);
      ZQYRA_SDK_Utils_Mem_Debug(static_cast<zqyra_utils_mem_hndl_s *>(object), request);
      return ZQYRA_SDK_Utils_RbTreeDebug(static_cast<zqyra_utils_rbtree_s *>(object), request);
    case ZQYRA_SDK_UTILS_FRAMEBUF:
      return 0;
    case ZQYRA_SDK_UTILS_BITBUF:
      return ZQYRA_SDK_Utils_BitBufDebug(static_cast<zqyra_utils_bitbuf_s *>(object), request);
    case ZQYRA_SDK_UTILS_MEM:
      return ZQYRA_SDK_Utils_Mem_Debug(static_cast<zqyra_utils_mem_hndl_s *>(object), request);
    case ZQYRA_SDK_UTILS_THRPOOL:
      return ZQYRA_SDK_Utils_ThrPoolDebug(static_cast<zqyra_utils_thrpool_s *>(object), request);
    case ZQYRA_SDK_UTILS_RBTREE:
      return ZQYRA_SDK_Utils_RbTreeDebug(static_cast<zqyra_utils_rbtree_s *>(object), request);
    case ZQYRA_SDK_UTILS_ARENA:
      return ZQYRA_SDK_Utils_Arena_Debug(static_cast<zqyra_utils_arena_s *>(object), request);
    case ZQYRA_SDK_UTILS_ARENAPOOL:
      return ZQYRA_SDK_Utils_ArenaPool_Debug(static_cast<zqyra_utils_arenapool_s *>(object), request);
    default:
      LOG_ERR("Invalid Utils module:%d\n", request->subModule);
      return -1;
  }
}

int ZQYRA_SDK_Utils_DebugRt(int argc, char **argv) {
  if (argc != 4) {
    LOG_ERR("must be 4 params,now is:%d!\n", argc);
    ZQYRA_SDK_Utils_DebugHelp();
    return -1;
  }
  if (!argv || !argv[1] || !argv[2] || !argv[3]) return FATAL_REPORT(-1);
  zqyra_sdk_debug_prm_s request = yra::requestOfWords(ZQYRA_SDK_LAYER_UTILS, argv);
  if (request.cmd != ZQYRA_SDK_DEBUG_RESET && request.cmd != ZQYRA_SDK_DEBUG_PRINT) {
    LOG_WARN("FIXME Support later...\n");
    return 0;
  }
  LOG_TABLE("utils <%d> <%d> <%p>\n", request.subModule, request.cmd, request.object);
  return ZQYRA_SDK_Utils_Debug(&request);
}

void ZQYRA_SDK_Utils_DebugHelp(void) {
  static constexpr const char *kLines[] = {"utils <subModule> <cmd> <hndl> ",
                                           "  subModule:",
                                           "    0: all",
                                           "    1: framebuf",
                                           "    2: bitbuf",
                                           "    3: metabuf",
                                           "    4: mem",
                                           "    5: thread pool",
                                           "    6: rbTree",
                                           "  cmd:",
                                           "    1: en",
                                           "    2: reset",
                                           "    3: print",
                                           "  hndl: null for all instance"};
  for (const char *line : kLines) LOG_TABLE("%s\n", line);
}

int ZQYRA_SDK_Utils_Frame_Extract(uint32_t frame, uint32_t inCount, uint32_t outCount) {
  if (inCount == 0) {
    LOG_ERR("Utils_Frame_Extract error inCount:%d\n", inCount);
    return 0;
  }
  if (outCount >= inCount) return 1;
  const uint32_t reached = (frame ? frame : 1) * outCount;
  return reached / inCount > (reached - outCount) / inCount;
}

int ZQYRA_SDK_Utils_FrameRateCtrl(zqyra_utils_frame_ctrl_s *state) {
  if (!state) return FATAL_REPORT(0);
  if (state->restart) {
    state->period = state->inCount * state->outCount;
    state->restart = state->inSum = state->outSum = 0;
  } else if (state->inSum > state->outSum) {
    state->outSum += state->outCount;
    return 1;
  }
  const bool full = state->inSum == state->period;
  state->inSum = (full ? 0 : state->inSum) + state->inCount;
  state->outSum = (full ? 0 : state->outSum) + state->outCount;
  return 0;
}
