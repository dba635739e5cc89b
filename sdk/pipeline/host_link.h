// The host link is the last stage of a container. It takes finished frames from the last base link, shows each to the
// owner, gives it back and has the container count it out. It has no metabufs of its own.
#pragma once

#include "sdk/pipeline/container.h"
#include "sdk/pipeline/link_task.h"

extern "C" {

typedef struct zqyra_sdk_hostlink_s zqyra_sdk_hostlink_s;

// The payload of ZQYRA_SDK_LINK_CMD_SET_OUT_CALLBACK. Both functions are called on the link's task.
struct zqyra_sdk_hostlink_out_s {
  zqyra_sdk_container_priv_s *owner;
  // Not for clones.
  int (*frameLeft)(zqyra_sdk_container_priv_s *owner, void *chnHandle, uint32_t cameraId, uint32_t serial);
  zqyra_sdk_out_data_fn outData;
};

// The link is registered and its task waits for CREATE.
int ZQYRA_SDK_HostLink_Create(const zqyra_sdk_baselink_prm_s *prm, zqyra_sdk_hostlink_s **out);
int ZQYRA_SDK_HostLink_Destroy(zqyra_sdk_hostlink_s *link);
// From any thread.
int ZQYRA_SDK_HostLink_Debug(zqyra_sdk_hostlink_s *link, const zqyra_sdk_debug_prm_s *request);

}  // extern "C"

namespace yra::pipeline {

void setPreviousLink(zqyra_sdk_hostlink_s &link, uint32_t linkId);
const char *hostLinkName(const zqyra_sdk_hostlink_s &link);

}  // namespace yra::pipeline
