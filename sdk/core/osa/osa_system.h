// What the library knows of the machine and the process, and the binding of threads to CPUs.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_thr_obj_s zqyra_osa_thr_obj_s;

// CPUs that are online.
int ZQYRA_SDK_Osa_System_GetCpuNum(void);

int ZQYRA_SDK_Osa_SetCpuAffinityById(int32_t cpu, int32_t tid);
int ZQYRA_SDK_Osa_SetCpuAffinityByHdl(int32_t cpu, zqyra_osa_thr_obj_s *thr);
// Bit n of the mask: the thread may run on CPU n; CPUs above 31 have none. *all (which may be null) tells whether it
// may run on every CPU.
int ZQYRA_SDK_Osa_GetCpuAffinityById(int32_t tid, uint32_t *mask, uint32_t *all);

struct zqyra_osa_sysnames_s {
  char cpu[256];
  char os[256];
  char host[256];
  char program[256];
  char path[256];
};

struct zqyra_osa_sysinfo_s {
  uint64_t uptimeMinutes;
  uint64_t totalRamMb, freeRamMb;
  uint64_t totalSwapMb, freeSwapMb;
  uint64_t totalHighMb, freeHighMb;
  uint32_t processes;
};

// The texts go into 256 characters.
int ZQYRA_SDK_Osa_System_GetProgramPath(char *out);
int ZQYRA_SDK_Osa_System_GetProgramName(char *out);
// Processors that have no name in /proc/cpuinfo leave the text as it is.
int ZQYRA_SDK_Osa_System_GetCpuName(char *out);
int ZQYRA_SDK_Osa_System_GetOsName(char *out);
int ZQYRA_SDK_Osa_System_GetNames(zqyra_osa_sysnames_s *out);
// 0 where the system doesn't tell.
int ZQYRA_SDK_Osa_System_GetCpuSpeed(uint64_t *mhz);
int ZQYRA_SDK_Osa_System_GetInfo(zqyra_osa_sysinfo_s *out);

// The "sys" and the "maps" dump. A path sends it to the end of that file.
int ZQYRA_SDK_Osa_System_Debug(zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Osa_System_DumpMaps(const char *path);

}  // extern "C"

namespace yra {

// Read a text in the form of /proc/cpuinfo. False when the file can't be opened.
bool readCpuName(const char *cpuinfo, char *out);
bool readCpuSpeed(const char *cpuinfo, uint64_t *mhz);

}  // namespace yra
