// Every link of every container is a task with a mailbox. The link manager knows them by their ids, carries commands to
// them, and lets neighbours move metabufs without knowing each other's kind.
#pragma once

#include <cstdint>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_tsk.h"
#include "sdk/pipeline/metabuf.h"

// An id has its processor, which is always 0, in bits 28 to 31, and its slot below.
enum : uint32_t { ZQYRA_SDK_LINK_MAX = 256, ZQYRA_SDK_LINK_NONE = 0xFFFFFFFF };

// All but NEW_DATA are waited for, and overtake those in the mailbox.
enum zqyra_sdk_link_cmd_e : uint32_t {
  ZQYRA_SDK_LINK_CMD_CREATE = 0,  // must be the first
  ZQYRA_SDK_LINK_CMD_DELETE = 3,  // is the last
  ZQYRA_SDK_LINK_CMD_NEW_DATA = 4,
  ZQYRA_SDK_LINK_CMD_STATISTIC = 6,
  ZQYRA_SDK_LINK_CMD_CHL_CREATE = 8,  // this and the other channel commands: zqyra_sdk_chl_info_s
  ZQYRA_SDK_LINK_CMD_CHL_DELETE = 9,
  ZQYRA_SDK_LINK_CMD_CHL_UPDATE = 10,
  ZQYRA_SDK_LINK_CMD_SET_OUT_CALLBACK = 11,  // zqyra_sdk_hostlink_out_s
  ZQYRA_SDK_LINK_CMD_CHL_FLUSH = 12,
  ZQYRA_SDK_LINK_CMD_CHL_CONFIG = 13,
  ZQYRA_SDK_LINK_CMD_CHECK_CAMERA = 14,
  ZQYRA_SDK_LINK_CMD_CONFIG = 17,  // zqyra_sdk_container_cfg_s
};

extern "C" {

typedef int (*zqyra_sdk_link_list_fn)(zqyra_osa_tsk_obj_s *tsk, uint16_t channel, zqyra_sdk_metabuf_list_s *list);

// What the manager sees of a link. An operation that the link does not offer is null.
struct zqyra_sdk_link_obj_s {
  uint32_t linkId;
  zqyra_osa_tsk_obj_s *tsk;
  char name[128];
  int (*InQueGetEmptyCount)(zqyra_osa_tsk_obj_s *tsk, uint16_t channel, uint32_t *count);
  zqyra_sdk_link_list_fn InQueGetEmptyMetaBufs;
  zqyra_sdk_link_list_fn InQuePutFullMetaBufs;
  zqyra_sdk_link_list_fn GetFullMetaBufs;
  zqyra_sdk_link_list_fn PutEmptyMetaBufs;
};

// Counted.
int ZQYRA_SDK_Link_Init(void);
int ZQYRA_SDK_Link_DeInit(void);

// The header is borrowed. Whoever unregisters a link sees to it that no call below is under way for it.
int ZQYRA_SDK_Link_Register(uint32_t linkId, zqyra_sdk_link_obj_s *header);
int ZQYRA_SDK_Link_UnRegister(uint32_t linkId, zqyra_sdk_link_obj_s *header);
zqyra_osa_tsk_obj_s *ZQYRA_SDK_Link_GetTskHndl(uint32_t linkId);

// With wait, the result is the handler's status. Waited commands to one link go one at a time; a link that is busy
// holds up none to another. -1 for an empty slot. The size is not used.
int ZQYRA_SDK_Link_Control(uint32_t linkId, uint32_t cmd, void *prm, uint32_t size, uint32_t wait);
int ZQYRA_SDK_Link_Control_Local(uint32_t linkId, uint32_t cmd, void *prm, uint32_t size, uint32_t wait);
// Without payload and without waiting.
int ZQYRA_SDK_Link_SendCmd(uint32_t linkId, uint32_t cmd);
int ZQYRA_SDK_Link_SendCreate(uint32_t linkId, void *prm, uint32_t size);
int ZQYRA_SDK_Link_SendDelete(uint32_t linkId);
int ZQYRA_SDK_Link_ControlLinkToLink(uint32_t fromLinkId, uint32_t toLinkId, uint32_t cmd, void *prm, uint32_t wait);

// -1 when the link does not offer the operation.
int ZQYRA_SDK_Link_InQueGetEmptyCount(uint32_t linkId, uint16_t channel, uint32_t *count);
int ZQYRA_SDK_Link_InQueGetEmptyMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list);
int ZQYRA_SDK_Link_InQuePutFullMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list);
int ZQYRA_SDK_Link_GetFullMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list);
int ZQYRA_SDK_Link_PutEmptyMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list);

// Sends the request's command, with its argument words as the payload and without waiting, to one link or, with
// ZQYRA_SDK_LINK_NONE, to all.
int ZQYRA_SDK_Link_Debug(uint32_t linkId, const zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Link_DebugObj(uint32_t linkId, const zqyra_sdk_debug_prm_s *request);

}  // extern "C"
