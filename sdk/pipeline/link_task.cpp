#include "sdk/pipeline/log.h"

#include "sdk/pipeline/link_task.h"

#include <utility>

#include "sdk/core/module.h"

namespace yra::pipeline {

namespace {
constexpr uint32_t kPlainPriority = 64;
}

int startLinkTask(zqyra_sdk_link_obj_s &header, const zqyra_sdk_baselink_prm_s &prm, zqyra_osa_tsk_handler_fn handler,
                  void *link) {
  zqyra_osa_tsk_prm_ex_s task{};
  task.handler = handler;
  task.policy = prm.tskPolicy;
  task.priority = prm.tskPolicy == 0 ? kPlainPriority : prm.tskPriority;
  task.statFlag = prm.statEnable;
  task.ctx = link;
  copyName(task.name, prm.name);
  header.linkId = prm.linkIdx & 0x0FFFFFFF;
  REQUIRE(ZQYRA_SDK_Osa_TskCreateEx(&header.tsk, &task) == 0);
  if (ZQYRA_SDK_Link_Register(header.linkId, &header) == 0) return 0;
  ZQYRA_SDK_Osa_TskDelete(std::exchange(header.tsk, nullptr));
  return -1;
}

int stopLinkTask(zqyra_sdk_link_obj_s &header) {
  if (!header.tsk) return 0;
  const int unregistered = ZQYRA_SDK_Link_UnRegister(header.linkId, &header);
  const int deleted = ZQYRA_SDK_Osa_TskDelete(header.tsk);
  header.tsk = nullptr;
  return unregistered != 0 ? FATAL_REPORT(-1) : deleted;
}

}  // namespace yra::pipeline
