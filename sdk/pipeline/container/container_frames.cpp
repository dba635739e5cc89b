// Frames on their way into a container, and the counts by which it knows that they have all come out again.
#include "sdk/pipeline/log.h"

#include <algorithm>

#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/container/container_priv.h"

namespace yra::pipeline {

namespace {

using Descriptor = zqyra_sdk_frame_desc_s;

// Takes the channel's lock, without which it is not freed. Null, and no lock, when there is no such channel.
ChannelNode *lockChannel(Container &container, void *chnHandle, std::unique_lock<NamedMutex> &guard) {
  const std::lock_guard<NamedMutex> mapGuard(container.chnLock);
  ChannelNode *const channel = container.channels.find(chnHandle);
  if (channel) guard = std::unique_lock<NamedMutex>(channel->cameraLock);
  return channel;
}

// Counts the frames in, all or none, and tells the serial of the first.
int ZQYRA_Container_Checkdata(Container &container, void *chnHandle, uint32_t count, const Descriptor *frames,
                              uint32_t &serial) {
  std::unique_lock<NamedMutex> guard;
  ChannelNode *const channel = lockChannel(container, chnHandle, guard);
  if (!channel || !channel->frames.open) {
    guard = {};
    return REFUSE("Wrong chn Handle %p, No node found.\n", chnHandle);
  }
  if (channel->cameras.size() > 0) {
    const Descriptor *const stranger = std::find_if(frames, frames + count, [&](const Descriptor &frame) {
      const CameraNode *const camera = channel->cameras.find(frame.cameraId);
      return !camera || !camera->frames.open;
    });
    if (stranger != frames + count) {
      guard.unlock();
      return REFUSE("Wrong frame camera %u[frameId %u], No node found.\n", stranger->cameraId, stranger->frameId);
    }
    for (uint32_t i = 0; i < count; ++i) ++channel->cameras.find(frames[i].cameraId)->frames.in;
  }
  serial = channel->frames.in;
  channel->frames.in += count;
  return 0;
}

void fill(Frame &frame, void *chnHandle, uint32_t serial, const Descriptor &from) {
  frame.chnHandle = chnHandle;
  frame.serial = serial;
  frame.frameId = from.frameId;
  frame.cameraId = from.cameraId;
  frame.batchId = from.batchId;
  frame.validImgNum = from.validImgNum;
  frame.algMaskLo = from.algMaskLo;
  std::copy(std::begin(from.algMaskHi), std::end(from.algMaskHi), frame.algMaskHi);
  frame.numData = from.numData;
  for (uint32_t i = 0; i < from.numData; ++i)
    frame.data[i] = {from.data[i].type, 0, from.data[i].pData, nullptr, nullptr};
}

void markArrival(Frame &frame, uint32_t receivedMs) {
  const uint32_t now = ZQYRA_SDK_Osa_GetCurMsTime();
  frame.timed = 1;
  for (uint32_t i = 0; i < frame.numData; ++i) {
    frame.time[i].valid = 1;
    frame.time[i].recv = receivedMs;
    frame.time[i].Frame_In = now;
  }
}

// Returns how many went in: fewer only in a thread of the library's own that shall end.
uint32_t feed(Container &container, void *chnHandle, uint32_t serial, uint32_t count, const Descriptor *frames) {
  const uint32_t firstLink = container.linkNodes[0].id;
  const bool timed = container.debugTime;
  const uint32_t receivedMs = timed ? ZQYRA_SDK_Osa_GetCurMsTime() : 0;
  const std::lock_guard<NamedMutex> guard(container.putLock);
  uint32_t done = 0;
  while (done < count) {
    FrameList list{{}, count - done};
    if (ZQYRA_SDK_Link_InQueGetEmptyMetaBufs(firstLink, 0, &list) != 0 || list.numBufs == 0) break;
    for (Frame *frame : list) {
      fill(*frame, chnHandle, serial + done, frames[done]);
      if (timed) markArrival(*frame, receivedMs);
      ++done;
    }
    ZQYRA_SDK_Link_InQuePutFullMetaBufs(firstLink, 0, &list);
    ZQYRA_SDK_Link_SendCmd(firstLink, ZQYRA_SDK_LINK_CMD_NEW_DATA);
  }
  return done;
}

}  // namespace

int ZQYRA_Container_Putdata(Container &container, void *chnHandle, uint32_t count, const Descriptor *frames) {
  if (container.linkCount == 0) return REFUSE("Container not ready!\n");
  if (!frames) {
    uint32_t room = 0;
    return ZQYRA_SDK_Link_InQueGetEmptyCount(container.linkNodes[0].id, 0, &room) == 0 && count > room ? -1 : 0;
  }
  for (uint32_t i = 0; i < count; ++i) REQUIRE(frames[i].numData <= ZQYRA_SDK_METABUF_MAX_DATA);
  uint32_t serial = 0;
  if (ZQYRA_Container_Checkdata(container, chnHandle, count, frames, serial) != 0) return -1;
  const uint32_t done = feed(container, chnHandle, serial, count, frames);
  for (uint32_t i = done; i < count; ++i) {
    ZQYRA_SDK_Container_OutCallback(&container, chnHandle, frames[i].cameraId, serial + i);
  }
  return done == count ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Container_OutCallback(Container *container, void *chnHandle, uint32_t cameraId, uint32_t serial) {
  REQUIRE(container && chnHandle);
  std::unique_lock<NamedMutex> guard;
  ChannelNode *const channel = lockChannel(*container, chnHandle, guard);
  if (!channel) return REFUSE("Wrong chn Handle %p, No node found.\n", chnHandle);
  const bool beforeWait = static_cast<int32_t>(serial - channel->waitBeganAt) < 0;
  const auto countOut = [=](FrameCount &frames) {
    ++frames.out;
    if (beforeWait && frames.awaited > 0) --frames.awaited;
  };
  // A frame that came while the channel had no cameras was not counted for its own.
  CameraNode *const camera = channel->cameras.find(cameraId);
  if (camera && camera->frames.out != camera->frames.in) countOut(camera->frames);
  countOut(channel->frames);
  return 0;
}

}  // namespace yra::pipeline

using namespace yra::pipeline;

// Whoever waits takes the metabufs that it waits for, and gives them back.
int ZQYRA_SDK_Container_AwaitRoom(zqyra_sdk_container_s *slots, uint32_t count) {
  REQUIRE(slots && slots->priv && slots->priv->linkCount > 0 && count <= ZQYRA_SDK_METABUF_MAX_BUFS);
  Container &container = *slots->priv;
  if (ZQYRA_Container_Putdata(container, nullptr, count, nullptr) == 0) return 0;
  const std::lock_guard<NamedMutex> guard(container.putLock);
  zqyra_sdk_metabuf_que_s *const queue = container.linkNodes[0].link->inQue->set();
  FrameList list{{}, count};
  ZQYRA_SDK_Utils_MetaBufGetEmpty(queue, &list, 0, yra::kForever);
  return ZQYRA_SDK_Utils_MetaBufPutEmpty(queue, &list);
}
