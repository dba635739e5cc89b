// Start and stop of the utilities as one group, their debug requests, and the thinning of frames.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

// For the core's start and stop, which count the users and come one at a time. A stop ends at the first module that
// refuses, with its result; the next start takes up those that were stopped.
int ZQYRA_SDK_Utils_Init(void);
int ZQYRA_SDK_Utils_DeInit(void);

// Hands the request to the module that it names.
int ZQYRA_SDK_Utils_Debug(zqyra_sdk_debug_prm_s *request);
// The same from the words "utils <subModule> <cmd> <hndl>".
int ZQYRA_SDK_Utils_DebugRt(int argc, char **argv);
void ZQYRA_SDK_Utils_DebugHelp(void);

// 1 when the frame passes, so that outCount of every inCount frames do. Frames count from 1.
int ZQYRA_SDK_Utils_Frame_Extract(uint32_t frame, uint32_t inCount, uint32_t outCount);

// The same without a frame number, evenly spread. The caller owns the state and sets restart when it changes a count.
struct zqyra_utils_frame_ctrl_s {
  uint32_t inCount;
  uint32_t outCount;
  uint32_t restart;
  uint32_t inSum;
  uint32_t outSum;
  uint32_t period;
};

// 0: keep the frame; 1: drop it.
int ZQYRA_SDK_Utils_FrameRateCtrl(zqyra_utils_frame_ctrl_s *state);

}  // extern "C"
