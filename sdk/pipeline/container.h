// A container is one pipeline: a chain of links that run algorithms, and a host link that hands finished frames to the
// owner.
//
//   ZQYRA_SDK_Container_Create(&init, &container);
//   container->Alg_Attach(container, &desc, &attach);  // for each algorithm, before any channel
//   container->Addchannel(container, &channel);
//   container->Putdata(container, channel.chnHandle, count, frames);  // each comes out at init.outDataCb
//   ZQYRA_SDK_Container_Destroy(container);
//
// Every frame that Putdata accepts comes out exactly once, whatever its algorithms answer, and in the order of its
// channel; with instBusy, in the order of its camera. Only a diff-inout algorithm can change that.
//
// Operations answer 0 or -1 and may be called from any threads, but not from the out-data callback: most of them wait
// for frames to come out.
#pragma once

#include <cstddef>
#include <cstdint>

#include "sdk/core/osa/osa_thr.h"
#include "sdk/pipeline/algorithm.h"
#include "sdk/pipeline/channel_commands.h"
#include "sdk/pipeline/debug_time.h"
#include "sdk/pipeline/metabuf.h"

enum : uint32_t { ZQYRA_SDK_CONTAINER_VERSION = 0x04040000 };

enum zqyra_sdk_camera_check_e : uint32_t {
  ZQYRA_SDK_CAMERA_SAME = 0,
  ZQYRA_SDK_CAMERA_NEW = 1,  // unknown to the channel, or without an instance of the algorithm asked for
  ZQYRA_SDK_CAMERA_CHANGED = 2,
};

extern "C" {

// Called on the host link's thread, for one frame at a time. The frame, and the data that algorithms have appended, are
// valid until it returns. Its result is not looked at.
typedef int (*zqyra_sdk_out_data_fn)(void *chnHandle, zqyra_sdk_metabuf_s *frame);
// Positive when the two differ.
typedef int (*zqyra_sdk_camera_compare_fn)(const void *stored, const void *now);

struct zqyra_sdk_container_init_s {
  char name[128];
  uint32_t bufFactorA;  // a link has max(16, A x B) metabufs
  uint32_t bufFactorB;
  uint32_t statEnable;
  uint32_t poolThreads;  // of the pool that all links of the process share; the first one's settings hold
  uint32_t poolThreadsPerCpu;
  uint32_t reserved0;
  zqyra_sdk_out_data_fn outDataCb;
  uint32_t batchSize;        // the largest batch; 0: 16
  uint32_t minSize;          // fewer frames than this wait a little for more
  uint32_t diffInoutFactor;  // in place of bufFactorB for diff-inout links, unless 0
  uint32_t metabufMaxNum;    // ZQYRA_SDK_METABUF_MAX_BUFS
  uint32_t version;          // ZQYRA_SDK_CONTAINER_VERSION
  uint32_t poolPolicy;       // 0: the default, and its own priority
  uint32_t poolPriority;
  uint32_t instBusy;   // other than 0: a frame waits for its own instances only, not for its whole channel
  uint32_t tskPolicy;  // of the links' tasks; 0: the default, and priority 64
  uint32_t tskPriority;
  const zqyra_osa_thr_monitor_s *watchdog;  // for the links' tasks, or null
  uint32_t bindPoolThreads;                 // 1: the workers of each CPU start when an algorithm first names a CPU
  uint32_t reserved1[23];
};
static_assert(sizeof(zqyra_sdk_container_init_s) == 304);
static_assert(offsetof(zqyra_sdk_container_init_s, outDataCb) == 152);
static_assert(offsetof(zqyra_sdk_container_init_s, watchdog) == 200);

// A frame on its way in. What its entries point to stays the caller's, and must last until the frame has come out.
struct zqyra_sdk_frame_desc_s {
  uint32_t frameId;
  uint32_t numData;
  uint64_t algMaskLo;
  uint32_t cameraId;
  uint32_t batchId;
  uint32_t validImgNum;
  uint32_t reserved0;
  struct {
    uint32_t type;
    uint32_t reserved;
    void *pData;
  } data[ZQYRA_SDK_METABUF_MAX_DATA];
  uint64_t algMaskHi[3];
  uint64_t reserved1[9];
};
static_assert(sizeof(zqyra_sdk_frame_desc_s) == 640);

struct zqyra_sdk_container_priv_s;

struct zqyra_sdk_container_s {
  zqyra_sdk_container_priv_s *priv;
  int (*Alg_Attach)(zqyra_sdk_container_s *self, const zqyra_sdk_alg_desc_s *desc,
                    const zqyra_sdk_alg_attach_s *attach);
  // Makes an instance for every request, and writes its handle there. A failure leaves nothing behind.
  int (*Addchannel)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl);
  // Refuses further frames, lets those inside come out, unprocessed if they have not begun, and deletes the instances.
  int (*Delchannel)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl);
  // Multi-camera containers: deletes the instance of each request's oldCameraId and makes that of its cameraId anew.
  int (*Updatechannel)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl);
  // Takes all the frames or none, and waits while the first link is full. Null frames ask whether there is room.
  int (*Putdata)(zqyra_sdk_container_s *self, void *chnHandle, uint32_t count, const zqyra_sdk_frame_desc_s *frames);
  // Hands each request's param to its algorithm's Control. Requests for absent algorithms are passed over.
  int (*ConfigChannel)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl);
  // Compares the one request's camera information with the last one given, and keeps it. The result is a
  // zqyra_sdk_camera_check_e; a container without a multi-camera algorithm leaves it as it is.
  int (*CheckCameraInfo)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl, zqyra_sdk_camera_compare_fn compare,
                         uint32_t *result);
  // Returns when the frames put so far have come out, unprocessed if they had not begun.
  int (*Flushchannel)(zqyra_sdk_container_s *self, zqyra_sdk_chl_info_s *chl);
  // Answers with the link's status.
  int (*Config)(zqyra_sdk_container_s *self, zqyra_sdk_container_cfg_s *cfg);
};

// Starts the core and the pipeline's modules if need be; the last container's end stops them.
int ZQYRA_SDK_Container_Create(const zqyra_sdk_container_init_s *init, zqyra_sdk_container_s **out);
// Deletes the channels that are left. No other operation of this container may be under way.
int ZQYRA_SDK_Container_Destroy(zqyra_sdk_container_s *container);

// Returns when the first link has room for so many frames, ZQYRA_SDK_METABUF_MAX_BUFS at most. The next Putdata of
// these does not wait, unless another thread has put frames meanwhile.
int ZQYRA_SDK_Container_AwaitRoom(zqyra_sdk_container_s *container, uint32_t count);

int ZQYRA_SDK_Container_GetDebugTime(zqyra_sdk_container_s *container, zqyra_sdk_debug_time_s *out);

// Counted. While the module runs, so do the debug commands "pl", "alg", "general", "tracer" and their like.
int ZQYRA_SDK_Container_Init(void);
int ZQYRA_SDK_Container_DeInit(void);
int ZQYRA_SDK_Container_CheckVersion(uint32_t version);

}  // extern "C"
