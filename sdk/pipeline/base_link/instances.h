// Making, calling and deleting algorithm instances, for the commands of a base link. All on the link's task.
#pragma once

#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

struct InstanceRequest {
  const Algorithm &alg;
  void *param;
  Serves algHdlType;
  uint32_t cameraId;
  const zqyra_sdk_alg_thread_s *thread;
  uint32_t exclusive;
};

// Makes an instance in a position that has none. A failure, with the algorithm's status, leaves the position as it was.
int createInstance(Link &link, Channel &channel, Instance &position, const InstanceRequest &request);
// Waits for the channel's jobs, hands on the frames that the instance still holds, and deletes it whatever its
// algorithm answers. The position keeps its algorithm and its cameras, for the instance that takes this one's place.
int deleteInstance(Link &link, Channel &channel, Instance &instance);
// Frees a position that has no instance.
void clearPosition(Link &link, Instance &position);

void setBypass(Link &link, Instance &instance, bool bypass);
// -1 when the algorithm has no Control.
int controlInstance(Instance &instance, void *param);
void waitForJobs(const Link &link, Channel &channel);

}  // namespace yra::pipeline
