// Start and stop of the chip's services for the whole process, and the versions of this layer.
//
// The counts of users live in the process's environment, so that every copy of this layer in one process shares them. A
// lock file puts the starts and stops of all processes in a row.
#pragma once

#include <cstdint>

extern "C" {

// 0, or what the failing step answered; nothing is left started then. Every start needs a stop.
int IT_SDK_Init(void);
// The last stop takes the services down. One without a start does nothing and answers 0.
int IT_SDK_DeInit(void);

// Calls of IT_SDK_Init that wait for their IT_SDK_DeInit.
uint32_t get_sdk_init_cnt(void);
int set_sdk_init_cnt(uint32_t count);
// 1 while the GFX engine is held.
uint32_t get_nova_gfx_init_cnt(void);
int set_nova_gfx_init_cnt(uint32_t count);

// Waits for the lock that all processes share. The locked descriptor, or -1.
int file_lock(void);
void file_unlock(int descriptor);

// The text lives until the process ends.
int npu_get_lib_version(const char **version);
void kepo_get_platform_sdk_version(uint32_t *majorMinorPatch, const char **text, uint32_t *innerCheck);

}  // extern "C"
