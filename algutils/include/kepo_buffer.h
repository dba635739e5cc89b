// Buffers without an element type: scratch memory, model blobs, workspaces.
//
// Announce every access and look at the answer, then use the address: KEPO_Buffer_Write, then KEPO_Buffer_Ptr. Memory
// that was not given is taken at the first access. Kernels do both steps with kepo_access.h.
#pragma once

#include "algutils/include/kepo_types.h"

extern "C" {

int KEPO_Buffer_Create(kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag);
int KEPO_Buffer_Destroy(kepo_buffer_t buffer);
// Gives the buffer another size or other memory; the flag stays. Own memory of the same size is kept.
int KEPO_Buffer_ReCreate(kepo_buffer_t buffer, uint64_t size, void *ptr, void *ptr_HW);
// Creates when *buffer is null, else re-creates and ignores the flag.
int KEPO_Buffer_SmartCreate(kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag);
int KEPO_Buffer_ReplacePtrs(kepo_buffer_t buffer, void *ptr, void *ptr_HW);
// -1 when the buffer has another memory handle.
int KEPO_Buffer_AddMemHandle(kepo_buffer_t buffer, zqyra_utils_mem_hndl_s *mem_handle);
int KEPO_Buffer_Is_Valid(kepo_buffer_t buffer);

// The bytes that synchronisation covers; at first all.
int KEPO_Buffer_SetActiveRange(kepo_buffer_t buffer, uint64_t start, uint64_t length);
int KEPO_Buffer_GetActiveRange(kepo_buffer_t buffer, uint64_t *start, uint64_t *length);
int KEPO_Buffer_SetUserData(kepo_buffer_t buffer, void *user_data);
void *KEPO_Buffer_GetUserData(kepo_buffer_t buffer);
uint64_t KEPO_Buffer_Size(kepo_buffer_t buffer);

// Whether there is an address now; takes no memory.
int KEPO_Buffer_Has_Ptr(kepo_buffer_t buffer);
int KEPO_Buffer_Has_Ptr_HW(kepo_buffer_t buffer);
// The address, with memory taken when there is none. Null when there is none to be had. Announces nothing.
void *KEPO_Buffer_Ptr(kepo_buffer_t buffer);
void *KEPO_Buffer_Ptr_HW(kepo_buffer_t buffer);

// Announcements: the CPU, or (_HW) a device, is about to read or write. 0, or nothing was synchronised and the access
// must not happen.
int KEPO_Buffer_Discard(kepo_buffer_t buffer);  // nobody needs the content any more
int KEPO_Buffer_Read(kepo_buffer_t buffer);
int KEPO_Buffer_Write(kepo_buffer_t buffer);
int KEPO_Buffer_ReadWrite(kepo_buffer_t buffer);
int KEPO_Buffer_Read_HW(kepo_buffer_t buffer);
int KEPO_Buffer_Write_HW(kepo_buffer_t buffer);
int KEPO_Buffer_ReadWrite_HW(kepo_buffer_t buffer);

// Announces a CPU access and gives the address; null when either failed, and for the buffer of a sub-matrix.
void *KEPO_Buffer_ReadPtr(kepo_buffer_t buffer);
void *KEPO_Buffer_WritePtr(kepo_buffer_t buffer);
void *KEPO_Buffer_ReadWritePtr(kepo_buffer_t buffer);

}  // extern "C"
