// Every thread that resizes on the chip has a pre-processing operation of its own there, opened by its first resize.
#pragma once

#include <cstdint>

enum nvt_op_release_e : uint32_t {
  NVT_OP_RELEASE_ENDED = 0xFF00,  // the operations of threads that have ended
  NVT_OP_RELEASE_ALL = 0xFFFF,
};

extern "C" {

// The calling thread's operation, 0 or more; -1 when none can be opened.
int32_t Get_Op_ProcId(void);
// Releases by nvt_op_release_e, or the calling thread's operation when the key is its number. 0 or -1.
int Del_Op_ProcId(uint32_t key);

}  // extern "C"
