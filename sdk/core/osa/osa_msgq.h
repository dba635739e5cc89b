// Message queues: command messages with a payload, from a pool that belongs to the queue they are first sent to.
#pragma once

#include <cstdint>
#include <memory>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_msgq_obj_s zqyra_osa_msgq_obj_s;

struct zqyra_osa_msgq_prm_s {
  char name[128];
  uint32_t capacity;
  uint32_t reserved;
  uint32_t statFlag;
};

enum zqyra_osa_msg_flag_e : uint32_t {
  ZQYRA_OSA_MSG_WAIT_ACK = 2,  // the sender waits until the receiver acknowledges
  ZQYRA_OSA_MSG_FREE_PRM = 4,  // the payload goes back to the accounted heap when the message is released
};

struct zqyra_osa_msg_s {
  zqyra_osa_msgq_obj_s *owner;
  zqyra_osa_msgq_obj_s *ackQueue;
  void *prm;
  int32_t status;
  uint32_t cmd;    // 16 bits
  uint32_t flags;  // 16 bits
};

int ZQYRA_SDK_Osa_MsgQInit(void);
int ZQYRA_SDK_Osa_MsgQDeInit(void);
int ZQYRA_SDK_Osa_MsgQCreate(zqyra_osa_msgq_obj_s **out, const zqyra_osa_msgq_prm_s *prm);
// Messages that are still queued are released, and those whose sender waits are acknowledged with -1. Refused while a
// thread waits at the queue.
int ZQYRA_SDK_Osa_MsgQDelete(zqyra_osa_msgq_obj_s *que);
// Takes a free message of the queue, fills it and sends it into the same queue. When the send fails the payload stays
// the caller's, whatever the flags.
int ZQYRA_SDK_Osa_MsgQAllocMsgHndl(zqyra_osa_msgq_obj_s *que, zqyra_osa_msgq_obj_s *ackQueue, uint32_t cmd, void *prm,
                                   uint32_t flags, zqyra_osa_msg_s **out, uint32_t priority);
int ZQYRA_SDK_Osa_MsgQFreeMsgHndl(zqyra_osa_msg_s *msg);
// A time-out of 0 does not wait; any other waits for ever, but not in a thread that shall end: there a receive that may
// wait answers -1 even when messages are queued.
int ZQYRA_SDK_Osa_MsgQSend(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s *msg, uint32_t timeout, uint32_t priority);
int ZQYRA_SDK_Osa_MsgQRecv(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out, uint32_t timeout);
// Receives a message that comes back acknowledged. Waits as long as it takes in any thread, since the receiver still
// works with the message.
int ZQYRA_SDK_Osa_MsgQRecvAck(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out);
// Takes the next message if its command is in the list, in one step. -1: it is not, or there is none.
int ZQYRA_SDK_Osa_MsgQRecvExpected(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out, const uint32_t *cmds,
                                   uint32_t count);
int ZQYRA_SDK_Osa_MsgQPeek(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out);
int ZQYRA_SDK_Osa_MsgQSendAck(zqyra_osa_msg_s *msg, int32_t status, uint32_t priority);
uint32_t ZQYRA_SDK_Osa_MsgQGetCount(zqyra_osa_msgq_obj_s *que);
uint32_t ZQYRA_SDK_Osa_MsgGetCmd(const zqyra_osa_msg_s *msg);
void *ZQYRA_SDK_Osa_MsgGetPrm(const zqyra_osa_msg_s *msg);
int32_t ZQYRA_SDK_Osa_MsgGetStatus(const zqyra_osa_msg_s *msg);
uint32_t ZQYRA_SDK_Osa_MsgGetFlags(const zqyra_osa_msg_s *msg);
int ZQYRA_SDK_Osa_MsgFreePrm(zqyra_osa_msg_s *msg);
int ZQYRA_SDK_Osa_MsgQDebug(zqyra_osa_msgq_obj_s *que, zqyra_sdk_debug_prm_s *request);

}  // extern "C"

namespace yra {

struct MsgQRelease {
  void operator()(zqyra_osa_msgq_obj_s *que) const;
};
// For a thread that waits before it sends: the queue may be deleted meanwhile, and then answers -1.
using HeldMsgQ = std::unique_ptr<zqyra_osa_msgq_obj_s, MsgQRelease>;
HeldMsgQ holdMsgQ(zqyra_osa_msgq_obj_s *que);

}  // namespace yra
