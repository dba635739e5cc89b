// Named counting semaphores with a ceiling.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_sem_obj_s zqyra_osa_sem_obj_s;

struct zqyra_osa_sem_prm_s {
  uint32_t statFlag;
  uint32_t maxCount;  // 0 means 1
  uint32_t initCount;
  char name[128];
};

int ZQYRA_SDK_Osa_SemInit(void);
int ZQYRA_SDK_Osa_SemDeInit(void);
int ZQYRA_SDK_Osa_SemCreate(zqyra_osa_sem_obj_s **out, const zqyra_osa_sem_prm_s *prm);
// 0 taken; -1 none there without a wait, or the wait failed, as it does in a thread that shall end; -2 the time is up.
// Time-outs are those of queues.
int ZQYRA_SDK_Osa_SemPend(zqyra_osa_sem_obj_s *sem, uint32_t timeout);
// A post at the ceiling changes nothing.
int ZQYRA_SDK_Osa_SemPost(zqyra_osa_sem_obj_s *sem);
int ZQYRA_SDK_Osa_SemSetCount(zqyra_osa_sem_obj_s *sem, uint32_t value);
// -1 while a thread waits.
int ZQYRA_SDK_Osa_SemDelete(zqyra_osa_sem_obj_s *sem);
int ZQYRA_SDK_Osa_SemDebug(zqyra_osa_sem_obj_s *sem, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
