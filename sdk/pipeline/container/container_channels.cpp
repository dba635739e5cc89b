// A container's operations on channels, on their cameras and on their algorithm instances.
#include "sdk/pipeline/log.h"

#include <cstring>

#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/container/container_priv.h"

namespace yra::pipeline {

namespace {

using ChannelInfo = zqyra_sdk_chl_info_s;
using Request = zqyra_sdk_chl_alg_info_s;
using Lock = std::lock_guard<NamedMutex>;

// 100 rounds of 10 ms: a long wait is reported about once a second.
constexpr uint32_t kPollMs = 10;
constexpr uint32_t kRoundsPerReport = 100;
constexpr uint32_t kDefaultInfoSize = 512;
constexpr uint32_t kDeleteInstance = 1;
constexpr uint32_t kBindCamera = 1;

// The payload is not const, because links write answers into it, such as the handles of new
// instances.
template <class Payload>
int send(const LinkNode &node, uint32_t cmd, Payload &payload) {
  return ZQYRA_SDK_Link_Control(node.id, cmd, &payload, sizeof payload, true);
}

// Sends a record with this one request, which gets the handle that the link has left there.
int sendRequest(const LinkNode &node, uint32_t cmd, void *chnHandle, Request &request) {
  // The link works on a copy of the request, from which only the handle comes back. That happens
  // after a failure too, so updateInstances clears it then.
  ChannelInfo chl{chnHandle, {1}, {request}};
  const int status = send(node, cmd, chl);
  request.handle = chl.req[0].handle;
  return status;
}

void askForStatistics(const LinkNode &node) {
  ZQYRA_SDK_Link_Control(node.id, ZQYRA_SDK_LINK_CMD_STATISTIC, nullptr, 0, true);
}

bool isReady(const Container &container, Where where) {
  if (container.linkCount == 0) LOG_ERR_AT(where, "Container not ready!\n");
  return container.linkCount > 0;
}

// Reads the map without chnLock. That is enough here because callers hold controlLock, as do the
// operations that change the map; chnLock is for those who come without controlLock.
ChannelNode *findChannel(Container &container, void *chnHandle, Where where) {
  if (!isReady(container, where)) return nullptr;
  ChannelNode *const channel = container.channels.find(chnHandle);
  if (!channel) LOG_ERR_AT(where, "Channel %p don't exist.\n", chnHandle);
  return channel;
}

// `frames` is the channel's own count or that of one of its cameras; cameraLock guards both.
void setOpen(ChannelNode &channel, FrameCount &frames, bool open) {
  const Lock guard(channel.cameraLock);
  frames.open = open;
}

// ---- Getting frames out

// `leaving` tells the link that the channel or the camera will not come back.
int sendFlush(const LinkNode &node, void *chnHandle, uint32_t mode, uint32_t camera, uint32_t leaving) {
  // flushMode shares its storage with reqNum, so in this command that field is no count, and
  // req[0] is filled whatever it says. param points to this function's own parameter, so the link
  // must have read it by the time send returns.
  ChannelInfo chl{};
  chl.chnHandle = chnHandle;
  chl.flushMode = mode;
  chl.req[0].algId = node.firstAlgId;
  chl.req[0].cameraId = camera;
  chl.req[0].param = &leaving;
  return send(node, ZQYRA_SDK_LINK_CMD_CHL_FLUSH, chl);
}

// A failure is only logged, and the caller goes on to wait for the frames.
void flushChannel(const LinkNode &node, void *chnHandle, uint32_t mode, bool leaving = false) {
  if (sendFlush(node, chnHandle, mode, ZQYRA_SDK_NO_CAMERA, leaving) == 0) return;
  LOG_ERR("Flush failed for alg %u chn %p.\n", node.firstAlgId, chnHandle);
}

// The pause comes first, so that new frames pass the algorithm by and the data flush can empty it.
// The other way round, it could take in more frames after giving back those it held.
void pause(const LinkNode &node, void *chnHandle, bool leaving) {
  flushChannel(node, chnHandle, ZQYRA_SDK_FLUSH_PAUSE);
  if (node.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) flushChannel(node, chnHandle, ZQYRA_SDK_FLUSH_DATA, leaving);
}

// Returns how many frames have gone in so far.
uint32_t beginWait(ChannelNode &channel, FrameCount &frames) {
  const Lock guard(channel.cameraLock);
  channel.waitBeganAt = channel.frames.in;
  frames.awaited = frames.in - frames.out;
  return frames.in;
}

// Waits until those frames of the channel, or of one of its cameras, have come out that have gone in by now. Each round
// begins with prod(link), for links that could else keep some of them for ever.
template <class Prod>
void waitForFrames(Container &container, ChannelNode &channel, FrameCount &frames, Prod prod) {
  // Copies the counts under the lock, which is then free during the sleep for whoever counts the
  // frames coming out.
  const auto read = [&] {
    const Lock guard(channel.cameraLock);
    return frames;
  };
  const char *const kind = &frames == &channel.frames ? "chn" : "cam";
  const uint32_t due = beginWait(channel, frames);
  // With nothing inside, the loop ends before its first round and prod is not called at all. There
  // is no time limit: the wait lasts until awaited is 0, and only reports on the way.
  for (uint32_t round = 1; read().awaited > 0; ++round) {
    // Repeated each round, because a frame still on its way may reach a link after the last prod
    // and be kept there.
    for (const LinkNode &node : container.links()) prod(node);
    ZQYRA_SDK_Osa_Msleep(kPollMs);
    if (round % kRoundsPerReport != 0) continue;
    for (const LinkNode &node : container.links()) {
      LOG_WARN("loopcount:%d, %sFrameOutNum:%u, %sFrameInNum:%u\n", round, kind, read().out, kind, due);
      askForStatistics(node);
    }
  }
}

// The links have been paused and pass frames on by themselves, so they need no prod.
void waitForPausedChannel(Container &container, ChannelNode &channel) {
  waitForFrames(container, channel, channel.frames, [](const LinkNode &) {});
}

// ---- Cameras

void addCamera(Container &container, ChannelNode &channel, uint32_t camera) {
  // A camera that is known already keeps its node, with its counts and stored information. So
  // several requests may name the same camera.
  if (channel.cameras.find(camera)) return;
  Block<CameraNode> node = container.memory.make<CameraNode>();
  const Lock guard(channel.cameraLock);
  channel.cameras.insert(camera, std::move(node));
}

// A new channel has the cameras for which the first multi-camera link is to make instances.
int addFirstCameras(Container &container, ChannelNode &channel, const ChannelInfo &chl) {
  for (const LinkNode &node : container.links()) {
    if (!node.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) continue;
    for (uint32_t i = 0; i < chl.reqNum; ++i) {
      const Request &request = chl.req[i];
      // If this link's firstAlgId is 5, requests for algorithm 5 with cameras 1 and 2 and for
      // algorithm 7 with camera 3 give the channel cameras 1 and 2. Without a multi-camera link it
      // starts with none.
      if (request.algId != node.firstAlgId) continue;
      if (request.cameraId == ZQYRA_SDK_NO_CAMERA) return REFUSE("Wrong Camera ID for alg %d[%d].\n", request.algId, i);
      addCamera(container, channel, request.cameraId);
    }
    break;
  }
  return 0;
}

// Closes the camera, has diff-inout links give back what they hold of it, waits for its remaining
// frames and then drops its node, stored information included. An unknown camera gives -1 and
// changes nothing.
int ZQYRA_Container_EraseCameraNode(Container &container, ChannelNode &channel, uint32_t cameraId, bool leaving) {
  CameraNode *const camera = channel.cameras.find(cameraId);
  if (!camera) return -1;
  setOpen(channel, camera->frames, false);
  for (const LinkNode &node : container.links()) {
    if (!node.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) continue;
    if (sendFlush(node, channel.chnHandle, ZQYRA_SDK_FLUSH_DATA, cameraId, leaving) == 0) continue;
    // The camera stays, so it is opened again for its frames.
    setOpen(channel, camera->frames, true);
    return REFUSE("Flush failed for alg %u cameraId %u chn %p.\n", node.firstAlgId, cameraId, channel.chnHandle);
  }
  // An instance that serves all cameras goes on taking this one's frames.
  waitForFrames(container, channel, camera->frames, [&](const LinkNode &node) {
    if (!node.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT) || node.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) return;
    flushChannel(node, channel.chnHandle, ZQYRA_SDK_FLUSH_DATA);
  });
  const Lock guard(channel.cameraLock);
  channel.cameras.take(cameraId);
  return 0;
}

// Each request for this link's algorithm is sent by itself, and the first failure ends the loop.
// Earlier requests then keep the handles of their new instances.
int updateInstances(const LinkNode &node, ChannelInfo &chl) {
  for (uint32_t i = 0; i < chl.reqNum; ++i) {
    Request &request = chl.req[i];
    if (request.algId != node.firstAlgId) continue;
    if (sendRequest(node, ZQYRA_SDK_LINK_CMD_CHL_UPDATE, chl.chnHandle, request) == 0) continue;
    request.handle = nullptr;
    return REFUSE("Update camera %u failed for channel %p.\n", request.cameraId, chl.chnHandle);
  }
  if (!node.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) return 0;
  Request enableAll{};  // A flush has disabled the instances of its cameras.
  enableAll.algId = node.firstAlgId;
  enableAll.cameraId = enableAll.oldCameraId = ZQYRA_SDK_NO_CAMERA;
  if (sendRequest(node, ZQYRA_SDK_LINK_CMD_CHL_UPDATE, chl.chnHandle, enableAll) == 0) return 0;
  return REFUSE("Update alg %u failed for channel %p.\n", node.firstAlgId, chl.chnHandle);
}

int keepCameraInfo(Container &container, CameraNode &camera, const Request &request,
                   zqyra_sdk_camera_compare_fn compare, uint32_t &result) {
  const uint32_t size = request.infoSize ? request.infoSize : kDefaultInfoSize;
  // The first information is stored without touching the result, which the caller has set to
  // ZQYRA_SDK_CAMERA_SAME. Later calls overwrite it only when compare answers above 0; 0 or less
  // counts as the same.
  if (!camera.info) {
    camera.info = container.memory.array<uint8_t>(size);
    camera.infoSize = size;
  } else if (compare(camera.info.get(), request.param) > 0) {
    // The buffer was allocated for the first size, and the copy below writes `size` bytes into it.
    REQUIRE(size == camera.infoSize);
    result = ZQYRA_SDK_CAMERA_CHANGED;
  } else {
    return 0;
  }
  memcpy(camera.info.get(), request.param, size);
  return 0;
}

// ---- Channels

// After a refusal, the links that had accepted the channel delete it again.
int createInLinks(Container &container, ChannelInfo &chl) {
  const LinkRange links = container.links();
  for (LinkNode *node = links.begin(); node != links.end(); ++node) {
    if (send(*node, ZQYRA_SDK_LINK_CMD_CHL_CREATE, chl) == 0) continue;
    LOG_ERR("Create alg handle failed for alg %d[%d].\n", node->firstAlgId, static_cast<int>(node - links.begin()));
    // If the third link refuses, the range holds the first two. The one that refused is sent no
    // delete.
    for (const LinkNode &earlier : LinkRange{links.begin(), node}) send(earlier, ZQYRA_SDK_LINK_CMD_CHL_DELETE, chl);
    // Earlier links may have written handles here, whose instances have just been deleted.
    for (uint32_t i = 0; i < chl.reqNum; ++i) chl.req[i].handle = nullptr;
    return -1;
  }
  return 0;
}

// Whoever has found the channel holds its lock, so it is freed only after that has been had once more.
void removeChannel(Container &container, void *chnHandle) {
  // Holding the map's lock keeps others from finding the channel while this waits for its last
  // user. The locals then go in reverse order: the channel's lock is released, the channel freed,
  // and the map's lock released last.
  const Lock mapGuard(container.chnLock);
  const Block<ChannelNode> channel = container.channels.take(chnHandle);
  const Lock guard(channel->cameraLock);
}

// ---- Configuration

uint32_t ZQYRA_Container_ConfigGetAlgId(const zqyra_sdk_container_cfg_s &cfg) {
  switch (cfg.cfgCmd) {
    case ZQYRA_SDK_CONTAINER_CMD_BIND_CPU:
      return cfg.bindCpu.algId;
    case ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA:
      return cfg.bindCamera.algId;
    case ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL:
      return cfg.addAlgChl.algId;
    case ZQYRA_SDK_CONTAINER_CMD_SET_ALG_EN:
      return cfg.algEn.algId;
    default:
      return cfg.configAlgHdl.algId;
  }
}

// Frames of any of the channel's cameras may carry results of an instance that is about to be deleted, and those of a
// camera that is about to be unbound are still to meet theirs.
void ZQYRA_Container_WaitDataRelease(Container &container, const zqyra_sdk_container_cfg_s &cfg) {
  // An add with a handle replaces that instance, so it waits like a deletion. An add without one,
  // or a binding, does not wait.
  const bool deletes =
      cfg.cfgCmd == ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL && (cfg.addAlgChl.op == kDeleteInstance || cfg.addAlgChl.handle);
  const bool unbinds = cfg.cfgCmd == ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA && cfg.bindCamera.op != kBindCamera;
  if (!deletes && !unbinds) return;
  void *const chnHandle = deletes ? cfg.addAlgChl.chnHandle : cfg.bindCamera.chnHandle;
  ChannelNode *const channel = findChannel(container, chnHandle, YRA_HERE);
  // Without the channel there is nothing to wait for. The command still goes to the link, whose
  // status becomes the answer.
  if (!channel) return;
  // The channel stays open meanwhile, and frames put in after the wait began are not awaited.
  waitForFrames(container, *channel, channel->frames, [&](const LinkNode &node) {
    if (node.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) flushChannel(node, chnHandle, ZQYRA_SDK_FLUSH_DATA);
  });
}

int ZQYRA_Container_ConfigAlgHdl(Container &container, zqyra_sdk_container_cfg_s &cfg) {
  const uint32_t algId = ZQYRA_Container_ConfigGetAlgId(cfg);
  const LinkNode *const node = ZQYRA_Container_FindLink(container, algId);
  REQUIRE(node);
  ZQYRA_Container_WaitDataRelease(container, cfg);
  const int status = send(*node, ZQYRA_SDK_LINK_CMD_CONFIG, cfg);
  if (status != 0) LOG_ERR("Config alg %u cmd:%d  Failed.\n", algId, cfg.cfgCmd);
  return status;
}

// The schedule payload names no algorithm, so it goes to each link in turn. The first refusal ends
// this, and links before it keep the new setting.
int ZQYRA_SDK_Container_ConfigAllLink(Container &container, zqyra_sdk_container_cfg_s &cfg) {
  for (const LinkNode &node : container.links()) {
    if (const int status = send(node, ZQYRA_SDK_LINK_CMD_CONFIG, cfg); status != 0) return status;
  }
  return 0;
}

}  // namespace

int ZQYRA_Container_Addchannel(Container &container, ChannelInfo *chl) {
  if (!chl || !chl->chnHandle) return -1;
  REQUIRE(chl->reqNum <= ZQYRA_SDK_CHL_MAX_REQUESTS);
  if (!isReady(container, YRA_HERE)) return -1;
  if (container.channels.find(chl->chnHandle)) return REFUSE("Channel %p has already exist.\n", chl->chnHandle);

  Block<ChannelNode> node = container.memory.make<ChannelNode>(chl->chnHandle, container.linkDefaults.statEnable);
  ChannelNode &channel = *node;
  // Done before the channel enters the map, so a refusal has nothing to undo.
  if (addFirstCameras(container, channel, *chl) != 0) return -1;
  {
    const Lock guard(container.chnLock);
    container.channels.insert(chl->chnHandle, std::move(node));
  }
  if (createInLinks(container, *chl) != 0) {
    removeChannel(container, chl->chnHandle);
    return -1;
  }
  // Opened last, when all links have accepted the channel, so that no frame meets a link which
  // does not know it yet.
  setOpen(channel, channel.frames, true);
  return 0;
}

int ZQYRA_Container_Delchannel(Container &container, ChannelInfo *chl) {
  ChannelNode *const channel = chl && chl->chnHandle ? findChannel(container, chl->chnHandle, YRA_HERE) : nullptr;
  if (!channel) return -1;
  // Closing comes before the wait, so that the count of frames to wait for is final and the
  // channel is empty when it is removed.
  setOpen(*channel, channel->frames, false);
  for (const LinkNode &node : container.links()) pause(node, chl->chnHandle, true);
  waitForPausedChannel(container, *channel);
  for (const LinkNode &node : container.links()) askForStatistics(node);
  removeChannel(container, chl->chnHandle);

  // All links are asked, even after one has refused. The channel has left the map by now, so it is
  // gone for the owner even when the answer is -1.
  int result = 0;
  for (const LinkNode &node : container.links()) {
    if (send(node, ZQYRA_SDK_LINK_CMD_CHL_DELETE, *chl) == 0) continue;
    result = REFUSE("Link %d delete channel[%p] failed!\n", uint32_t{node.id}, chl->chnHandle);
  }
  return result;
}

int ZQYRA_Container_Flushchannel(Container &container, ChannelInfo *chl) {
  ChannelNode *const channel = chl && chl->chnHandle ? findChannel(container, chl->chnHandle, YRA_HERE) : nullptr;
  if (!channel) return -1;
  // Goes from the last link to the first, so that frames given back by a diff-inout link meet
  // links that have already been told to pause.
  for (uint32_t i = container.linkCount; i-- > 0;) pause(container.linkNodes[i], chl->chnHandle, false);
  waitForPausedChannel(container, *channel);
  // Resuming must wait until the frames are out, or those still inside would be processed after
  // all. The channel is not closed, so frames put in meanwhile may also pass unprocessed.
  for (const LinkNode &node : container.links()) {
    flushChannel(node, chl->chnHandle, ZQYRA_SDK_FLUSH_RESUME);
    askForStatistics(node);
  }
  return 0;
}

int ZQYRA_Container_Updatechannel(Container &container, ChannelInfo *chl) {
  REQUIRE(chl && chl->reqNum <= ZQYRA_SDK_CHL_MAX_REQUESTS);
  if (!isReady(container, YRA_HERE)) return -1;
  if (!container.multiCamera) return REFUSE("Container don't support multi Camera.!\n");
  ChannelNode *const channel = findChannel(container, chl->chnHandle, YRA_HERE);
  if (!channel) return -1;

  for (uint32_t i = 0; i < chl->reqNum; ++i) {
    const Request &request = chl->req[i];
    // From camera 3 to 4, camera 3 goes for good, and camera 4 is emptied if it exists. With 4 in
    // both fields it is erased once, as one that comes back. The answers are passed over, since a
    // new camera has no node to erase.
    if (request.oldCameraId != request.cameraId) {
      ZQYRA_Container_EraseCameraNode(container, *channel, request.oldCameraId, true);
    }
    ZQYRA_Container_EraseCameraNode(container, *channel, request.cameraId, false);
  }
  for (const LinkNode &node : container.links()) {
    if (node.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) && updateInstances(node, *chl) != 0) return -1;
  }
  // The cameras get their nodes only when all multi-camera links have their new instances.
  for (uint32_t i = 0; i < chl->reqNum; ++i) {
    if (chl->req[i].cameraId != ZQYRA_SDK_NO_CAMERA) addCamera(container, *channel, chl->req[i].cameraId);
  }
  return 0;
}

int ZQYRA_Container_CheckCameraInfo(Container &container, ChannelInfo *chl, zqyra_sdk_camera_compare_fn compare,
                                    uint32_t *result) {
  REQUIRE(chl && chl->reqNum == 1);
  const Request &request = chl->req[0];
  if (request.cameraId == ZQYRA_SDK_NO_CAMERA || !chl->chnHandle || !result || !request.param || !compare) {
    return REFUSE("Invalid params.!\n");
  }
  if (!container.multiCamera) return 0;
  *result = ZQYRA_SDK_CAMERA_SAME;
  const ChannelNode *const channel = findChannel(container, chl->chnHandle, YRA_HERE);
  if (!channel) return -1;

  CameraNode *const camera = channel->cameras.find(request.cameraId);
  bool served = camera != nullptr;
  for (const LinkNode &node : container.links()) {
    // Only an answer of 1 means that the link has no instance for the camera; other answers leave
    // it served. After a 1, no further link is asked.
    if (served && node.firstAlgId == request.algId) served = send(node, ZQYRA_SDK_LINK_CMD_CHECK_CAMERA, *chl) != 1;
  }
  // An unknown camera gives ZQYRA_SDK_CAMERA_NEW and its information is not kept. Once
  // Updatechannel has added it, the next check stores the information and answers SAME, and a
  // later one that differs answers CHANGED.
  if (served) return keepCameraInfo(container, *camera, request, compare, *result);
  *result = ZQYRA_SDK_CAMERA_NEW;
  return 0;
}

int ZQYRA_Container_ConfigChannel(Container &container, ChannelInfo *chl) {
  REQUIRE(chl);
  if (!isReady(container, YRA_HERE)) return -1;
  if (chl->reqNum > ZQYRA_SDK_CHL_MAX_REQUESTS) {
    return REFUSE("count[%d] overflow, must <= %d\n ", chl->reqNum, ZQYRA_SDK_CHL_MAX_REQUESTS);
  }
  if (!findChannel(container, chl->chnHandle, YRA_HERE)) return -1;
  int result = 0;
  for (const LinkNode &node : container.links()) {
    for (uint32_t i = 0; i < chl->reqNum; ++i) {
      if (!node.holds(chl->req[i].algId)) continue;
      // A failure does not stop the others; a single one is enough to make the answer -1.
      if (sendRequest(node, ZQYRA_SDK_LINK_CMD_CHL_CONFIG, chl->chnHandle, chl->req[i]) != 0) result = -1;
    }
  }
  return result;
}

int ZQYRA_Container_Config(Container &container, zqyra_sdk_container_cfg_s *cfg) {
  REQUIRE(cfg);
  if (!isReady(container, YRA_HERE)) return -1;
  // Relies on the order of the enum: 1 to 6 pass, 0 and 7 do not.
  if (cfg->cfgCmd < ZQYRA_SDK_CONTAINER_CMD_BIND_CPU || cfg->cfgCmd > ZQYRA_SDK_CONTAINER_CMD_CONFIG_ALGHDL) {
    return REFUSE_WARN("Invalid prm,cmd:%d\n", cfg->cfgCmd);
  }
  const int status = cfg->cfgCmd == ZQYRA_SDK_CONTAINER_CMD_SET_SCHEDULE
                         ? ZQYRA_SDK_Container_ConfigAllLink(container, *cfg)
                         : ZQYRA_Container_ConfigAlgHdl(container, *cfg);
  if (status != 0) LOG_ERR("Config cmd:%d failed:%d!\n", cfg->cfgCmd, status);
  return status;
}

}  // namespace yra::pipeline
