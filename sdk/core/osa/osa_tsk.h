// Tasks: a thread that serves a mailbox.
#pragma once

#include <cstdint>

#include "sdk/core/osa/osa_mbx.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_thr.h"

extern "C" {

typedef struct zqyra_osa_tsk_obj_s zqyra_osa_tsk_obj_s;
// Every message handed to a handler ends in ZQYRA_SDK_Osa_TskAckOrFreeMsg.
typedef void (*zqyra_osa_tsk_handler_fn)(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s *msg);

struct zqyra_osa_tsk_prm_s {
  zqyra_osa_tsk_handler_fn handler;
  uint32_t priority;
  uint32_t stackSize;
  void *userData;
  void *ctx;
  char name[128];
  uint32_t statFlag;
};

struct zqyra_osa_tsk_prm_ex_s {
  zqyra_osa_tsk_handler_fn handler;
  uint32_t policy;
  uint32_t priority;
  uint32_t stackSize;
  uint32_t statFlag;
  void *ctx;
  char name[128];
};

int ZQYRA_SDK_Osa_TskInit(void);
int ZQYRA_SDK_Osa_TskDeInit(void);
int ZQYRA_SDK_Osa_TskCreate(zqyra_osa_tsk_obj_s **out, const zqyra_osa_tsk_prm_s *prm);
int ZQYRA_SDK_Osa_TskCreateEx(zqyra_osa_tsk_obj_s **out, const zqyra_osa_tsk_prm_ex_s *prm);
// Waits for the handler to finish the command in hand; waits inside it that need no answer end. Commands still in the
// mailbox are dropped, and who waits for their answer gets -1. A task can't delete itself.
// -1 while another thread holds the task's mutex or waits for an answer at its mailbox: the task has stopped then, and
// is to be deleted again.
int ZQYRA_SDK_Osa_TskDelete(zqyra_osa_tsk_obj_s *tsk);
// The flags are ZQYRA_OSA_MSG_...; to wait for the answer takes a sender, whose mailbox it comes to.
int ZQYRA_SDK_Osa_TskSendMsg(zqyra_osa_tsk_obj_s *to, zqyra_osa_tsk_obj_s *from, uint32_t cmd, void *prm,
                             uint16_t flags);
// The list ends with a null pointer and holds at most nine tasks.
int ZQYRA_SDK_Osa_TskBroadcastMsg(zqyra_osa_tsk_obj_s **list, zqyra_osa_tsk_obj_s *from, uint32_t cmd, void *prm,
                                  uint16_t flags);
// Waits for the next message; other than 0 when the task shall end, on which loops of the handler end too.
int ZQYRA_SDK_Osa_TskRecvMsg(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out);
int ZQYRA_SDK_Osa_TskCheckMsg(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out);
int ZQYRA_SDK_Osa_TskFlush(zqyra_osa_tsk_obj_s *tsk);
int ZQYRA_SDK_Osa_TskWaitCmd(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out, uint16_t cmd);
int ZQYRA_SDK_Osa_TskAckOrFreeMsg(zqyra_osa_msg_s *msg, int32_t status);
// Drops the next messages, with the answer 0, for as long as their command is in the list.
int ZQYRA_SDK_Osa_TskFlushExpectedMsg(zqyra_osa_tsk_obj_s *tsk, const uint32_t *cmds, uint32_t count);
zqyra_osa_mbx_obj_s *ZQYRA_SDK_Osa_TskGetMbx(zqyra_osa_tsk_obj_s *tsk);
zqyra_osa_mutex_obj_s *ZQYRA_SDK_Osa_TskGetMutex(zqyra_osa_tsk_obj_s *tsk);
zqyra_osa_thr_obj_s *ZQYRA_SDK_Osa_TskGetThr(zqyra_osa_tsk_obj_s *tsk);
void *ZQYRA_SDK_Osa_TskGetCtx(zqyra_osa_tsk_obj_s *tsk);
int ZQYRA_SDK_Osa_TskIncRunCnt(zqyra_osa_tsk_obj_s *tsk);
uint32_t ZQYRA_SDK_Osa_TskGetRunCnt(zqyra_osa_tsk_obj_s *tsk);
int ZQYRA_SDK_Osa_TskSetUserData(zqyra_osa_tsk_obj_s *tsk, uint32_t value);
uint32_t ZQYRA_SDK_Osa_TskGetUserData(zqyra_osa_tsk_obj_s *tsk);
int ZQYRA_SDK_Osa_TskDebug(zqyra_osa_tsk_obj_s *tsk, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
