#include "sdk/core/core.h"

#include "sdk/core/osa_mutex.h"
#include "sdk/core/utils_log.h"

int ZQYRA_SDK_Osa_Init(void) {
  return ZQYRA_SDK_Osa_MutexInit();
}
int ZQYRA_SDK_Osa_DeInit(void) {
  return ZQYRA_SDK_Osa_MutexDeInit();
}
