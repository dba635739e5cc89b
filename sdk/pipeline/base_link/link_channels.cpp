// The channel commands of a base link.
#include "sdk/pipeline/log.h"

#include <mutex>

#include "sdk/pipeline/base_link/instances.h"

namespace yra::pipeline {

namespace {

using Request = zqyra_sdk_chl_alg_info_s;

// `where` is the caller's own place, so that the error is logged against the command that failed
// and not against this helper.
Channel *findChannel(Link &link, void *chnHandle, Where where) {
  Channel *const channel = link.chnKvMap.find(chnHandle);
  if (!channel) LOG_ERR_AT(where, "chnHandle %p could not found!!!\n", chnHandle);
  return channel;
}

// The request gets the instance's handle, or null.
int create(Link &link, Channel &channel, Instance &position, const Algorithm &alg, Request &request) {
  // On a multi-camera link the instance serves just the camera of its request; elsewhere it starts
  // out serving all of them.
  const Serves serves = link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) ? Serves::One : Serves::All;
  const int status = createInstance(link, channel, position,
                                    {alg, request.param, serves, request.cameraId, request.thread, request.exclusive});
  request.handle = position.handle;
  return status == 0 ? 0 : REFUSE("alg %u create failed for cameraId %u.\n", alg.algId, request.cameraId);
}

// An algorithm that is not attached to this link counts as success: no position is used and the
// request's handle stays as it came.
int createIfAttached(Link &link, Channel &channel, Request &request) {
  REQUIRE(request.algId != 0);
  const Algorithm *const alg = link.algKvMap.find(request.algId);
  if (!alg) return 0;
  // Only a link without a single algorithm can put a request off. With one, the warning is logged
  // and the instance is made at once, even if the request says later.
  if (link.single) {
    LOG_WARN("Could't Run here, don't add algId of multicam !\n");
  } else if (request.later) {
    LOG_WARN("%s pls call config(ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL) later for algId:%d...\n", link.name(), alg->algId);
    return 0;
  }
  if (create(link, channel, *channel.freePosition(), *alg, request) == 0) return 0;
  return REFUSE("Failed when create alg[%d] Handle!\n", alg->algId);
}

void ZQYRA_BaseLink_RegChn(Link &link, Block<Channel> channel) {
  // Read first, since the channel has moved into the table by the time the log line needs the
  // handle.
  void *const chnHandle = channel->chnHandle;
  {
    // The debug tables walk the channels on their caller's thread under this lock, so the map must
    // not change without it.
    const std::lock_guard<Mutex> guard(link.tableLock);
    link.chnKvMap.insert(chnHandle, std::move(channel));
  }
  LOG_INFO("[%s] chn %p in %s.\n", __func__, chnHandle, link.name());
}

// Serves diff-inout links only. The camera counts on a multi-camera link; elsewhere, or with
// ZQYRA_SDK_NO_CAMERA, all made instances are flushed.
int flushInstances(Link &link, Channel &channel, uint32_t camera) {
  if (!link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) return -1;
  ZQYRA_BaseLink_SendNewDataToSelf(link);
  if (!link.single->Flush) return 0;  // It keeps no frames, and goes on with those that are on their way.
  if (camera != ZQYRA_SDK_NO_CAMERA && link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) {
    Instance *const instance = channel.ofCamera(camera);
    if (!instance || !instance->handle) return 0;
    // Bypass goes on before the flush, so that planCamera gives the instance no new frames behind
    // it. It stays on afterwards, until for instance an update that names no camera lifts it.
    setBypass(link, *instance, true);
    return ZQYRA_BaseLink_FlushDataOut(link, *instance);
  }
  int status = 0;
  for (Instance &instance : channel) {
    // The results are or-ed: one failure shows in the answer, yet the remaining instances are
    // still flushed.
    if (instance.handle) status |= ZQYRA_BaseLink_FlushDataOut(link, instance);
  }
  // Cleared only here, not after the flush of one camera, because the other cameras' instances may
  // still hold frames then.
  channel.mayHoldFrames = false;
  return status;
}

}  // namespace

int ZQYRA_BaseLink_MsgChlCreate(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.reqNum <= ZQYRA_SDK_CHL_MAX_REQUESTS);
  if (link.chnKvMap.find(chl.chnHandle)) return REFUSE("chnHandle %p already exist!!!\n", chl.chnHandle);
  // The channel stays out of the table until all requests have succeeded, so a failure part-way
  // registers nothing and the block gives the channel up on return.
  Block<Channel> channel = link.memHdl.make<Channel>(chl.chnHandle);
  for (uint32_t i = 0; i < chl.reqNum; ++i) {
    if (createIfAttached(link, *channel, chl.req[i]) != 0) return -1;
  }
  // Taken before the move below, which leaves this block empty.
  const uint32_t instances = channel->algChlNum;
  ZQYRA_BaseLink_RegChn(link, std::move(channel));
  LOG_INFO("Channel %p algcnt %u Created in %s!\n", chl.chnHandle, instances, link.name());
  return 0;
}

int ZQYRA_BaseLink_MsgChlDelete(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.chnHandle);
  Block<Channel> channel;
  {
    const std::lock_guard<Mutex> guard(link.tableLock);
    // Out of the table first, so that no later command or debug table can find the channel while
    // it is being taken down.
    channel = link.chnKvMap.take(chl.chnHandle);
  }
  if (!channel) return -1;
  // Jobs and their slots hold plain pointers to the channel and its instances, so none may be left
  // when it is deleted. The wait is outside tableLock, which leaves the debug tables usable
  // meanwhile.
  waitForJobs(link, *channel);
  passPendingFrames(link, *channel);
  channel.reset();
  LOG_INFO("Channel %p Deleted in baselink[%s]!\n", chl.chnHandle, link.name());
  return 0;
}

// The two cameras choose the action: old 3 and new 5 moves the instance, old alone removes it, new
// alone makes it afresh, and neither resets the bypass of all positions.
int ZQYRA_BaseLink_MsgChlUpdate(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.reqNum == 1);
  Request &request = chl.req[0];
  if (!link.single || link.single->algId != request.algId) return -1;
  Channel *const channel = findChannel(link, chl.chnHandle, YRA_HERE);
  if (!channel) return -1;

  if (request.oldCameraId != ZQYRA_SDK_NO_CAMERA) {
    if (Instance *const old = channel->ofCamera(request.oldCameraId)) {
      deleteInstance(link, *channel, *old);
      // Frees the position as well, so that freePosition can hand it out again for the new camera.
      clearPosition(link, *old);
    }
  } else if (request.cameraId == ZQYRA_SDK_NO_CAMERA) {
    // Positions with an algorithm are switched on again; empty ones are marked as bypassed.
    for (Instance &instance : *channel) setBypass(link, instance, !instance.alg);
  }
  if (request.cameraId == ZQYRA_SDK_NO_CAMERA) return 0;

  Instance *position = channel->ofCamera(request.cameraId);
  if (position) {
    // The position itself is kept, because create fills it again at once.
    deleteInstance(link, *channel, *position);
  } else {
    position = channel->freePosition();
  }
  if (position) return create(link, *channel, *position, *link.single, request);
  // The caller must not take an old handle for a new instance.
  request.handle = nullptr;
  return REFUSE("alg %u create failed for cameraId %u.\n", request.algId, request.cameraId);
}

int ZQYRA_BaseLink_MsgChlFlush(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.chnHandle);
  Channel *const channel = link.chnKvMap.find(chl.chnHandle);
  if (!channel) return REFUSE("Could not find Channel node for Handle %p.\n", chl.chnHandle);
  if (chl.flushMode == ZQYRA_SDK_FLUSH_DATA) return flushInstances(link, *channel, chl.req[0].cameraId);
  if (chl.flushMode != ZQYRA_SDK_FLUSH_PAUSE && chl.flushMode != ZQYRA_SDK_FLUSH_RESUME) return -1;
  // While this is set, the planners give a batch no slots and count its frames as bypassed.
  channel->flushSwitch = chl.flushMode == ZQYRA_SDK_FLUSH_PAUSE;
  return 0;
}

int ZQYRA_BaseLink_MsgChlConfig(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.reqNum == 1);
  const Request &request = chl.req[0];
  Channel *const channel = findChannel(link, chl.chnHandle, YRA_HERE);
  if (!channel) return -1;
  // The camera is compared only on a link with a single algorithm, and a null handle in the
  // request matches whichever instance comes first.
  Instance *const instance = channel->first([&](const Instance &candidate) {
    return candidate.is(request.algId) && candidate.handle &&
           (!link.single || candidate.cameraId == request.cameraId) &&
           (!request.handle || candidate.handle == request.handle);
  });
  if (instance) return controlInstance(*instance, request.param);
  return REFUSE("Could not find algHdl[%p] for algId[%u] cameraId[%d] chnHandle[%p]!!!\n", request.handle,
                request.algId, request.cameraId, chl.chnHandle);
}

// Answers 0 when a made instance has the camera, and also when the channel is unknown; 1 when none
// serves it.
int ZQYRA_BaseLink_MsgCheckCamera(Link &link, zqyra_sdk_chl_info_s &chl) {
  REQUIRE(chl.reqNum == 1);
  const Request &request = chl.req[0];
  Channel *const channel = findChannel(link, chl.chnHandle, YRA_HERE);
  if (!channel) return 0;
  bool listed = false;
  for (const Instance &instance : *channel) {
    if (!instance.is(request.algId)) continue;
    if (instance.cameraId == request.cameraId) return instance.handle ? 0 : 1;
    if (!instance.lists(request.cameraId)) continue;
    // One listing instance that is not made settles the answer, even after a made one. If
    // positions 0 and 1 both list camera 7 and only 0 is made, the result is 1.
    if (!instance.handle) return 1;
    listed = true;
  }
  return listed ? 0 : 1;
}

}  // namespace yra::pipeline
