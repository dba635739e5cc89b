// Mailboxes: the command channel of a task. A sender may wait until the receiver acknowledges, and gets its status.
#pragma once

#include <cstdint>

#include "sdk/core/osa/osa_msgq.h"

extern "C" {

typedef struct zqyra_osa_mbx_obj_s zqyra_osa_mbx_obj_s;

struct zqyra_osa_mbx_prm_s {
  char name[128];
  uint32_t capacity;
  uint32_t statFlag;
};

int ZQYRA_SDK_Osa_MbxInit(void);
int ZQYRA_SDK_Osa_MbxDeInit(void);
int ZQYRA_SDK_Osa_MbxCreate(zqyra_osa_mbx_obj_s **out, const zqyra_osa_mbx_prm_s *prm);
// Senders that wait for room in the mailbox, or for the answer to a message still in it, get -1. Refused while a thread
// waits in a receive at this mailbox, or sends from it and waits.
int ZQYRA_SDK_Osa_MbxDelete(zqyra_osa_mbx_obj_s *mbx);
// Waits for the receiver's status when the flags ask for it, whatever happens to the calling thread: until then the
// payload is in use. A payload to be freed is freed whatever the status; only when the command could not be sent at all
// does it stay the caller's.
int ZQYRA_SDK_Osa_MbxSendMsg(zqyra_osa_mbx_obj_s *to, zqyra_osa_mbx_obj_s *from, uint32_t cmd, void *prm,
                             uint32_t flags);
// The same to several; with a wait, the first status other than 0. The list ends with a null pointer and holds at most
// nine mailboxes.
int ZQYRA_SDK_Osa_MbxBroadcastMsg(zqyra_osa_mbx_obj_s **list, zqyra_osa_mbx_obj_s *from, uint16_t cmd, void *prm,
                                  uint32_t flags);
// Waits for the next message; other than 0 when the calling thread shall end.
int ZQYRA_SDK_Osa_MbxRecvMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out);
int ZQYRA_SDK_Osa_MbxCheckMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out);
// The same, but only when the command of the next message is in the list.
int ZQYRA_SDK_Osa_MbxCheckExpectedMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out, const uint32_t *cmds,
                                      uint32_t count);
int ZQYRA_SDK_Osa_MbxPeekMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out);
int ZQYRA_SDK_Osa_MbxAckOrFreeMsg(zqyra_osa_msg_s *msg, int32_t status);
int ZQYRA_SDK_Osa_MbxFreeMsg(zqyra_osa_msg_s *msg);
int ZQYRA_SDK_Osa_MbxFlush(zqyra_osa_mbx_obj_s *mbx);
int ZQYRA_SDK_Osa_MbxWaitCmd(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out, uint16_t cmd);
uint32_t ZQYRA_SDK_Osa_MbxGetRecvCount(zqyra_osa_mbx_obj_s *mbx);
uint32_t ZQYRA_SDK_Osa_MbxGetAckCount(zqyra_osa_mbx_obj_s *mbx);
int ZQYRA_SDK_Osa_MbxDebug(zqyra_osa_mbx_obj_s *mbx, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
