// Bounded queues of 64-bit values between threads: first in first out, or by priority.
//
// Time-outs are milliseconds: 0 does not wait, 0xFFFFFFFF waits for ever. Results: 0; -1 full or empty without a wait,
// or the wait failed, as it does in a thread that shall end; -2 the time is up. A queue at which a thread waits is not
// deleted: -1.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_que_obj_s zqyra_osa_que_obj_s;

struct zqyra_osa_que_prm_s {
  uint32_t maxLen;
  char name[128];
  uint32_t statFlag;
};

int ZQYRA_SDK_Osa_QueInit(void);
int ZQYRA_SDK_Osa_QueDeInit(void);
int ZQYRA_SDK_Osa_QueCreate(zqyra_osa_que_obj_s **out, const zqyra_osa_que_prm_s *prm);
int ZQYRA_SDK_Osa_QueDelete(zqyra_osa_que_obj_s *que);
int ZQYRA_SDK_Osa_QuePut(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout);
int ZQYRA_SDK_Osa_QuePutToHead(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout);
int ZQYRA_SDK_Osa_QueGet(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout);
// A null out drops the value.
int ZQYRA_SDK_Osa_QueGetFromTail(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout);
uint32_t ZQYRA_SDK_Osa_QueGetCount(zqyra_osa_que_obj_s *que);
int ZQYRA_SDK_Osa_QuePeek(zqyra_osa_que_obj_s *que, uint64_t *out);
int ZQYRA_SDK_Osa_QueIsEmpty(zqyra_osa_que_obj_s *que);
int ZQYRA_SDK_Osa_QueIsFull(zqyra_osa_que_obj_s *que);
int ZQYRA_SDK_Osa_QueReset(zqyra_osa_que_obj_s *que);
uint32_t ZQYRA_SDK_Osa_QueGetMaxLen(zqyra_osa_que_obj_s *que);
// Copies all values, oldest first, without taking them; out has room for the queue's capacity.
int ZQYRA_SDK_Osa_QuePeekAll(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t *countOut);
int ZQYRA_SDK_Osa_QueDebug(zqyra_osa_que_obj_s *que, zqyra_sdk_debug_prm_s *request);

typedef struct zqyra_osa_que_pri_obj_s zqyra_osa_que_pri_obj_s;

// What a queue made with a priority mode hands out: one of the two, the other is null.
struct zqyra_osa_que_prio_s {
  zqyra_osa_que_obj_s *plain;
  zqyra_osa_que_pri_obj_s *byPriority;
};

struct zqyra_osa_que_prio_prm_s {
  uint32_t maxLen;
  char name[128];
  uint32_t statFlag;
  uint32_t prioMode;  // 0: a plain queue, which ignores priorities
};

int ZQYRA_SDK_Osa_QuePriInit(void);
int ZQYRA_SDK_Osa_QuePriDeInit(void);
int ZQYRA_SDK_Osa_QueCreateWithPrio(zqyra_osa_que_prio_s **out, const zqyra_osa_que_prio_prm_s *prm);
// Both wait as long as it takes, whatever the time-out. The highest priority leaves first; equal ones in no set order.
int ZQYRA_SDK_Osa_QuePutWithPrio(zqyra_osa_que_prio_s *que, uint64_t value, uint32_t timeout, uint32_t priority);
int ZQYRA_SDK_Osa_QueGetWithPrio(zqyra_osa_que_prio_s *que, uint64_t *out, uint32_t timeout);
int ZQYRA_SDK_Osa_QueDeleteWithPrio(zqyra_osa_que_prio_s *que);

uint32_t ZQYRA_SDK_Osa_QuePriGetCount(zqyra_osa_que_pri_obj_s *que);
int ZQYRA_SDK_Osa_QuePriIsEmpty(zqyra_osa_que_pri_obj_s *que);
int ZQYRA_SDK_Osa_QuePriIsFull(zqyra_osa_que_pri_obj_s *que);
uint32_t ZQYRA_SDK_Osa_QuePriGetMaxLen(zqyra_osa_que_pri_obj_s *que);
int ZQYRA_SDK_Osa_QuePriReset(zqyra_osa_que_pri_obj_s *que);
int ZQYRA_SDK_Osa_QuePriDebug(zqyra_osa_que_pri_obj_s *que, zqyra_sdk_debug_prm_s *request);

}  // extern "C"

namespace yra {

// For a queue that holds the free records of a pool: many values under one lock, each counted as a put or a get. They
// never wait, and tell how many values they have moved. The newest leave, whose records are likely to be in the cache.
uint32_t putMany(zqyra_osa_que_obj_s &que, void *const *values, uint32_t count);
uint32_t takeNewest(zqyra_osa_que_obj_s &que, void **values, uint32_t count);

}  // namespace yra
