// A tracer turns the timing marks of finished frames into time statistics, for each channel and type of data.
// Its functions may be called by several threads at once.
#pragma once

#include <cstdint>

#include "sdk/core/core.h"
#include "sdk/pipeline/metabuf.h"

extern "C" {

typedef struct zqyra_sdk_metabuf_trace_s zqyra_sdk_metabuf_trace_s;

struct zqyra_sdk_metabuf_trace_prm_s {
  char name[128];
  uint32_t frameTrace;      // 1: the time from a frame's input to its entry of frameEndType
  uint32_t framesPerCycle;  // below 1: 100
  uint32_t frameEndType;
  uint32_t timeFlag;  // the statistics print each cycle as it ends
  uint32_t algTrace;  // 1: the time of each entry's algorithm, as measured and as it reports it
};

// Counted. The last stop answers -1 while a tracer lives.
int ZQYRA_SDK_Utils_MetabufDebug_Init(void);
int ZQYRA_SDK_Utils_MetabufDebugDeInit(void);

int ZQYRA_SDK_Utils_MetaBufDebug_Create(zqyra_sdk_metabuf_trace_s **out, const zqyra_sdk_metabuf_trace_prm_s *prm);
int ZQYRA_SDK_Utils_MetaBufDebug_Delete(zqyra_sdk_metabuf_trace_s *tracer);

// Those of the two traces below that are switched on.
int ZQYRA_SDK_Utils_MetaBufDebug_Process(zqyra_sdk_metabuf_trace_s *tracer, const zqyra_sdk_metabuf_s *frame);
// -1 for a frame of a 257th channel.
int ZQYRA_SDK_Utils_MetaBufDebug_ProcessFrame(zqyra_sdk_metabuf_trace_s *tracer, const zqyra_sdk_metabuf_s *frame);
int ZQYRA_SDK_Utils_MetaBufDebug_ProcessAlg(zqyra_sdk_metabuf_trace_s *tracer, const zqyra_sdk_metabuf_s *frame);

// A null tracer means all.
int ZQYRA_SDK_Utils_MetaBufDebug_Print(zqyra_sdk_metabuf_trace_s *tracer, const zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Utils_MetaBufDebug_PrintObj(zqyra_sdk_metabuf_trace_s *tracer);
int ZQYRA_SDK_Utils_MetaBufDebug_Debug(zqyra_sdk_metabuf_trace_s *tracer, const zqyra_sdk_debug_prm_s *request);

}  // extern "C"
