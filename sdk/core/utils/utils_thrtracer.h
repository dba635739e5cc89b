// Records when units of work begin and end on each thread, and how much of that time the thread really computed, and
// writes it as a JSON file in the Trace Event Format.
//
// A thread signs in once; it is signed out when it ends. Its samples stay for the report until they are reset, or until
// 128 threads are signed in and a new one needs the place. All calls may come from any thread at any time.
#pragma once

#include <cstdint>

extern "C" {

typedef struct zqyra_osa_thr_obj_s zqyra_osa_thr_obj_s;

struct zqyra_utils_tracer_info_s {
  uint32_t batchSize;
  uint32_t frameId;
  const char *name;  // of the event
  void *algHandle;
  uint32_t cameraId;
};

// Registers the calling thread; the handle may be null. -1: 128 threads are signed in already.
int ZQYRA_SDK_Utils_ThrTracer_SignIn(zqyra_osa_thr_obj_s *thr, const char *name);

// Recording starts with Init, which gives every thread that is signed in an empty buffer, and ends with DeInit.
int ZQYRA_SDK_Utils_ThrTracer_Init(void);
int ZQYRA_SDK_Utils_ThrTracer_DeInit(void);

// Records one sample of the calling thread. The phase is "B" where a unit of work begins and "E" where it ends. The
// three strings are not copied: they must stay valid until the report is written.
int ZQYRA_SDK_Utils_ThrTracer_Stamp(const char *category, const char *phase, const zqyra_utils_tracer_info_s *info);

int ZQYRA_SDK_Utils_ThrTracer_Report(const char *path);
// Forgets all samples.
int ZQYRA_SDK_Utils_ThrTracer_Reset(void);

}  // extern "C"
