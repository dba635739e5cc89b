// What both kinds of link are made from, and the task that each of them is.
#pragma once

#include <cstdint>

#include "sdk/pipeline/link_manager.h"

extern "C" {

// The host link takes the slot, the name, statEnable and the task's settings.
struct zqyra_sdk_baselink_prm_s {
  uint32_t linkIdx;
  char name[128];
  uint32_t bufFactorA;
  uint32_t bufFactorB;
  uint32_t poolThreads;  // The settings of the shared pool count for the first link of the process only.
  uint32_t poolThreadsPerCpu;
  uint32_t poolPolicy;
  uint32_t poolPriority;
  uint32_t batchSize;
  uint32_t minSize;
  uint32_t instBusy;
  uint32_t statEnable;
  uint32_t tskPolicy;  // 0: a plain task of priority 64
  uint32_t tskPriority;
  uint32_t poolQueFlag;
  zqyra_osa_thr_monitor_s watchdog;  // none without a callback
};

}  // extern "C"

namespace yra::pipeline {

// A link serves commands between CREATE and DELETE. Messages that DELETE has overtaken still reach its handler.
enum class LinkStage { BeforeCreate, Running, Deleted };

// Starts the task, whose context is the link, fills the header's id and task, and registers it.
int startLinkTask(zqyra_sdk_link_obj_s &header, const zqyra_sdk_baselink_prm_s &prm, zqyra_osa_tsk_handler_fn handler,
                  void *link);
// Undoes that, if it was done, and waits for the command in hand.
int stopLinkTask(zqyra_sdk_link_obj_s &header);

}  // namespace yra::pipeline
