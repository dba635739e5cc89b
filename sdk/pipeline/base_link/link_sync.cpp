// Diff-inout links. Their one algorithm runs on the link's task, a frame at a time, and may keep frames or add some.
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <mutex>

#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

// Calls Process or Flush under the instance's lock, and counts the algorithm's entries in the frames that come back.
template <class Call>
int callWithServices(Link &link, Instance &instance, FrameList &list, Call call) {
  const zqyra_sdk_metabuf_clone_s services = servicesOf(link);
  const std::lock_guard<NamedMutex> guard(*instance.algLock);
  const int status = guarded([&] { return call(&services); });
  if (list.numBufs > ZQYRA_SDK_METABUF_MAX_BUFS) list.numBufs = FATAL_REPORT(ZQYRA_SDK_METABUF_MAX_BUFS);
  for (Frame *frame : list) {
    frame->numData += instance.alg->resCount;
    if (frame->numData > ZQYRA_SDK_METABUF_MAX_DATA) frame->numData = FATAL_REPORT(ZQYRA_SDK_METABUF_MAX_DATA);
  }
  return status;
}

void callPostProc(const Algorithm &alg, FrameList &list) {
  if (alg.postProc && list.numBufs > 0) guarded([&] { alg.postProc(&list); });
}

// The channel's flush follows its pause, but frames may come in between; they must not overtake those that are held.
void passPaused(Link &link, Channel &channel, Frame *frame) {
  if (std::exchange(channel.mayHoldFrames, false) && link.single->Flush) {
    for (Instance &instance : channel) {
      if (instance.handle) ZQYRA_BaseLink_FlushDataOut(link, instance);
    }
  }
  ++link.stat.bypass;
  ZQYRA_BaseLink_InformDataOut(link, listOf(frame), true);
  LOG_INFO("%s flush:1 frame!\n", link.name());
}

// Leaves in the list what is to be handed on. True when Process was called.
bool process(Link &link, Channel &channel, FrameList &list) {
  const Frame &frame = *list.bufs[0];
  const uint32_t frameId = frame.frameId, cameraId = frame.cameraId;  // The algorithm may give the frame back.
  Instance *const instance = link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) ? channel.ofCamera(cameraId) : channel.begin();
  if (!instance || !instance->handle) {
    ++link.stat.invalid;
    LOG_ERR("Could not find algHdl for Frame %u cameraId %u chnHandle[%p][%s]!!!\n", frameId, cameraId,
            channel.chnHandle, link.name());
    return false;
  }
  if (instance->bypass) {
    ++link.stat.bypass;
    return false;
  }
  ++instance->runCnt;
  channel.mayHoldFrames = true;
  const auto call = [&](auto *services) { return instance->alg->Process(instance->handle, 0, &list, services); };
  if (callWithServices(link, *instance, list, call) != 0) {
    LOG_ERR("Sync process failed for Frame %u cameraId %u chnHandle[%p][%s]!!!\n", frameId, cameraId, channel.chnHandle,
            link.name());
  }
  return true;
}

}  // namespace

void ZQYRA_BaseLink_SyncProcess(Link &link, const FrameList &frames) {
  link.stat.recv += frames.numBufs;
  bool processed = false, handedOn = false;
  for (Frame *frame : frames) {
    FrameList list = listOf(frame);
    Channel *const channel = link.chnKvMap.find(frame->chnHandle);
    if (skips(*frame, link.single->algId)) {
      ZQYRA_BaseLink_InformDataOut(link, list, true);
    } else if (!channel) {
      LOG_ERR("chnHandle %p could not found!!!\n", frame->chnHandle);
      ZQYRA_BaseLink_InformDataOut(link, list, true);
    } else if (channel->flushSwitch) {
      passPaused(link, *channel, frame);
    } else {
      processed |= process(link, *channel, list);
      callPostProc(*link.single, list);
      handedOn |= list.numBufs > 0;
      ZQYRA_BaseLink_InformDataOut(link, list, false);
    }
  }
  if (processed) ++link.stat.success;
  if (handedOn) ZQYRA_BaseLink_SendNewDataToNext(link);
}

int ZQYRA_BaseLink_FlushDataOut(Link &link, Instance &instance) {
  const Algorithm &alg = *instance.alg;
  REQUIRE(alg.Flush);
  FrameList list;
  do {
    list = {};
    const int status = callWithServices(link, instance, list,
                                        [&](auto *services) { return alg.Flush(instance.handle, &list, services); });
    LOG_INFO("%s flush:%d frames!\n", link.name(), list.numBufs);
    if (status == 0) callPostProc(alg, list);
    if (list.numBufs > 0) ZQYRA_BaseLink_InformDataOut(link, list, true);
  } while (list.numBufs == ZQYRA_SDK_METABUF_MAX_BUFS);
  return 0;
}

}  // namespace yra::pipeline
