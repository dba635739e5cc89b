// What an algorithm gives the pipeline so that a link can run it, and how it is attached to a container.
#pragma once

#include <cstdint>

#include "sdk/pipeline/metabuf.h"

enum zqyra_sdk_linkmode_e : uint32_t { ZQYRA_SDK_LINKMODE_SINGLE = 0, ZQYRA_SDK_LINKMODE_PARALLEL = 1 };

enum zqyra_sdk_runmode_e : uint32_t {
  ZQYRA_SDK_RUNMODE_MULTI_CAM = 1,     // an instance for each camera; single links only
  ZQYRA_SDK_RUNMODE_DIFF_INOUT = 2,    // runs on the link's task, and may keep frames or add some; single links only
  ZQYRA_SDK_RUNMODE_NO_ORDER = 4,      // clones may start while earlier frames of the channel still run
  ZQYRA_SDK_RUNMODE_UNIFIED_POST = 8,  // only its postProc counts, which serves the whole parallel link
  ZQYRA_SDK_RUNMODE_NEW_LINK = 16,     // does not join the parallel link before it
};

enum : uint32_t { ZQYRA_SDK_ANY_CPU = 0xFFFFFFFF };

enum zqyra_sdk_clone_mode_e : uint32_t {
  ZQYRA_SDK_CLONE_BORROW = 0,      // the clone borrows every entry
  ZQYRA_SDK_CLONE_TAKE_FRAME = 1,  // the entries "frame" and "private" move to the clone, which borrows the others
};

extern "C" {

struct zqyra_sdk_baselink_s;

// For algorithms of diff-inout links. A clone waits until the link has an empty metabuf.
struct zqyra_sdk_metabuf_clone_s {
  zqyra_sdk_baselink_s *link;
  int (*clone)(zqyra_sdk_baselink_s *link, zqyra_sdk_metabuf_s *source, zqyra_sdk_metabuf_s **out, uint32_t mode);
  int (*release)(zqyra_sdk_baselink_s *link, zqyra_sdk_metabuf_s *buf);
};

// The calls of one instance never overlap. A status other than 0 from Process is counted, and the frames go on.
struct zqyra_sdk_alg_desc_s {
  uint32_t algId;
  char name[128];
  uint32_t resCount;  // data entries that it appends to every frame
  // At each attachment. May be null.
  int (*ModuleInit)(void);
  // Writes the entries from dataStart on, which numData counts already; services is null. On a diff-inout link the list
  // has one frame, dataStart is 0, numData is raised afterwards, and what the list then holds is handed on.
  int (*Process)(void *handle, uint32_t dataStart, zqyra_sdk_metabuf_list_s *list,
                 const zqyra_sdk_metabuf_clone_s *services);
  // After Process, on the same thread. May be null.
  int (*postProc)(zqyra_sdk_metabuf_list_s *list);
  int (*Control)(void *handle, void *param);
  int (*Create)(void **out, void *param);
  int (*Delete)(void *handle);
  // Diff-inout links: gives back up to 16 of the frames that the instance holds. Null when it never holds any.
  int (*Flush)(void *handle, zqyra_sdk_metabuf_list_s *out, const zqyra_sdk_metabuf_clone_s *services);
  // When the link is destroyed. May be null.
  int (*DeInit)(void);
  // Prints what it likes. May be null.
  int (*Debug)(void *handle);
};

struct zqyra_sdk_alg_attach_s {
  uint32_t linkmode;
  uint32_t prevId;  // the algorithm of the same link that must have finished a frame first; 0: none
  uint32_t runmode;
  uint32_t cpuId;
  uint32_t batchSize;  // of a new link; 0: the container's
  uint32_t minSize;    // likewise
  uint32_t poolQueFlag;
  uint32_t priority;  // of its jobs in the pool
  uint32_t reserved[8];
};
static_assert(sizeof(zqyra_sdk_alg_attach_s) == 64);

}  // extern "C"
