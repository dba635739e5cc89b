// Start and stop of the core services, their version, and the debug requests that every module answers.
#pragma once

#include <cstdint>

extern "C" {

// Counted: the first start and the last stop do the work, and every start needs a stop. 0; the stop answers -1 when
// something that was created is still alive. Then delete it, start again and stop again.
int ZQYRA_SDK_Init(void);
int ZQYRA_SDK_DeInit(void);

// The operating-system layer alone, counted too, for one thread at a time. Its start includes the memory service, its
// stop does not.
int ZQYRA_SDK_Osa_Init(void);
int ZQYRA_SDK_Osa_DeInit(void);

// Runs at exit: warns when the core is still started.
void ZQYRA_SDK_Init_Counter(void);

struct zqyra_sdk_version_s {
  uint32_t version;
  char buildDate[128];
  char buildTime[128];
};

int ZQYRA_SDK_GetVersion(zqyra_sdk_version_s *out);

enum zqyra_sdk_debug_cmd_e : uint32_t {
  ZQYRA_SDK_DEBUG_SET_FLAG = 0,
  ZQYRA_SDK_DEBUG_RESET = 1,
  ZQYRA_SDK_DEBUG_PRINT = 2,
};

enum zqyra_sdk_debug_layer_e : uint32_t {
  ZQYRA_SDK_LAYER_ALL = 0,
  ZQYRA_SDK_LAYER_OSA = 1,
  ZQYRA_SDK_LAYER_UTILS = 2,
  ZQYRA_SDK_LAYER_SYSTEM = 5,
};

enum zqyra_sdk_debug_osa_e : uint32_t {
  ZQYRA_SDK_OSA_ALL = 0,
  ZQYRA_SDK_OSA_MSGQ = 1,
  ZQYRA_SDK_OSA_QUE = 3,
  ZQYRA_SDK_OSA_SEM = 4,
  ZQYRA_SDK_OSA_MUTEX = 5,
  ZQYRA_SDK_OSA_THR = 6,
  ZQYRA_SDK_OSA_THRPOOL = 11,
};

enum zqyra_sdk_debug_utils_e : uint32_t {
  ZQYRA_SDK_UTILS_ALL = 0,
  ZQYRA_SDK_UTILS_FRAMEBUF = 1,
  ZQYRA_SDK_UTILS_BITBUF = 2,
  ZQYRA_SDK_UTILS_METABUF = 3,
  ZQYRA_SDK_UTILS_MEM = 4,
  ZQYRA_SDK_UTILS_THRPOOL = 5,
  ZQYRA_SDK_UTILS_RBTREE = 6,
  ZQYRA_SDK_UTILS_ARENA = 8,
  ZQYRA_SDK_UTILS_ARENAPOOL = 9,
};

struct zqyra_sdk_debug_prm_s {
  uint32_t cmd;
  uint32_t *args;
  uint32_t argCount;
  uint32_t layer;
  uint32_t subModule;
  void *object;      // null: all objects of the module
  const char *path;  // null: standard output
};

int ZQYRA_SDK_Osa_Debug(zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Osa_DebugRt(int argc, char **argv);

}  // extern "C"
