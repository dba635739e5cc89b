// The pipeline's debug commands, which ZQYRA_SDK_DebugRt runs by name while a container exists. A file, where one may
// be named, gets the output in place of the console.
//
//   pl en 0|1                  timing marks in the frames
//   pl 0|data|cmd [file]       the links and their algorithms; channels and queues; commands and waiting frames
//   pl time [file]             switches the timing table of every hundredth frame on or off
//   pl time_inval N            of every Nth
//   general start|stop [file]  marks and timing tables; at the stop also links, threads and memory
//   alg N | alg 1 N [file]     the links' run times after every N frames
//   algdebug all|ID [file]     what the algorithms print of themselves
//   metabuf print [file]       the time statistics of each type of data
//   tracer en 0|1              records when algorithms run on which thread; `tracer FILE` writes that out
//   all [file]                 every table, those of the core too
//   mcross [file]              the compiler that built the library
#pragma once

#include "sdk/core/core.h"

extern "C" {

int ZQYRA_SDK_Container_CmdInit(void);
int ZQYRA_SDK_Container_CmdDeInit(void);

// From any thread; see debug_request.h. The first goes by the request's layer, to the link manager or to the second.
int ZQYRA_SDK_Container_Debug_Wrap(const zqyra_sdk_debug_prm_s *request);
// The request's object is one zqyra_sdk_container_s, or null for all.
int ZQYRA_SDK_Container_Debug(const zqyra_sdk_debug_prm_s *request);

}  // extern "C"
