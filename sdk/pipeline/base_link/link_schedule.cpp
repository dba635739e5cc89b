// What a base link does with new data: the frames join their channels' pending lists, and each channel that is free to
// go on gets one batch started.
#include "sdk/pipeline/log.h"

#include <bitset>

#include "sdk/core/osa/osa_thr.h"
#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

constexpr uint32_t kMaxWaitTurns = 3;

void enqueue(Link &link, const FrameList &frames) {
  link.stat.recv += frames.numBufs;
  ZQYRA_BaseLink_DebugFillMs(frames, Mark::Pending);
  for (uint32_t i = 0; i < frames.numBufs; ++i) {
    Frame *const frame = frames.bufs[i];
    Channel *const channel = link.chnKvMap.find(frame->chnHandle);
    if (!channel) {
      LOG_ERR("Wrong chn Handle %p, No node found[%d] LinkName %s pid:%d.\n", frame->chnHandle, i, link.name(),
              ZQYRA_SDK_Osa_GetPid());
      ZQYRA_BaseLink_InformDataOut(link, listOf(frame), true);
      continue;
    }
    *channel->pendingEnd = frame;
    channel->pendingEnd = &frame->nextPending;
    ++channel->pendingNum;
    ++link.cachedNum;
  }
}

// Takes the frame at that place out of the pending list.
Frame *takePending(Link &link, Channel &channel, Frame **place) {
  Frame *const frame = *place;
  *place = std::exchange(frame->nextPending, nullptr);
  if (!*place) channel.pendingEnd = place;
  --channel.pendingNum;
  --link.cachedNum;
  return frame;
}

void defer(Link &link, Channel &channel, Deferral reason, uint32_t frames) {
  link.stat.deferred[reason] += frames;
  channel.deferred[reason] += frames;
}

// Whether the two differ in skipping an algorithm that matters to this link. There is no algorithm 0.
bool differInAlgorithms(const Link &link, const Frame &a, const Frame &b) {
  for (uint32_t word = 0; word < 4; ++word) {
    for (uint64_t bits = maskWord(a, word) ^ maskWord(b, word); bits != 0; bits &= bits - 1) {
      const uint32_t algId = 64 * word + __builtin_ctzll(bits);
      if (algId != 0 && (link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) || link.algKvMap.find(algId))) return true;
    }
  }
  return false;
}

// Forms one batch from a channel's pending list.
class Batcher {
 public:
  Batcher(Link &link, Channel &channel, bool channelBusy)
      : link_(link), channel_(channel), channelBusy_(channelBusy), multiCam_(link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) {}

  // True when the batch was cut short, so that frames which could run are left for another turn.
  bool fill(FrameList &batch) {
    for (Frame **place = &channel_.firstPending; *place;) {
      const Frame &frame = **place;
      if (const std::optional<Deferral> reason = limitReached(batch, frame)) return stop(*reason, true);
      if (link_.instBusy && ZQYRA_BaseLink_CheckInstBusy(frame)) {
        place = &(*place)->nextPending;
        continue;
      }
      if (channelBusy_ && !frame.cloned) return stop(kPendOnOrig, false);
      if (multiCam_ && batch.numBufs > 0 && frame.batchId != 0 && frame.batchId != channel_.lastBatchId) {
        return stop(kDiffBatchId, true);
      }
      channel_.lastBatchId = frame.batchId;
      append(batch, takePending(link_, channel_, place));
    }
    return false;
  }

 private:
  bool stop(Deferral reason, bool again) {
    defer(link_, channel_, reason, channel_.pendingNum);
    return again;
  }

  std::optional<Deferral> limitReached(const FrameList &batch, const Frame &frame) const {
    if (batch.numBufs == 0) return std::nullopt;
    if (batch.numBufs == ZQYRA_SDK_METABUF_MAX_BUFS) return kOverMaxBuf;
    const bool byType = link_.scheduleType == ZQYRA_SDK_SCHEDULE_BY_TYPE;
    if (byType && differInAlgorithms(link_, *batch.bufs[batch.numBufs - 1], frame)) return kDiffAlgId;
    if (!multiCam_ && batch.numBufs == link_.batchSize) return kOverBatch;
    return std::nullopt;
  }

  // Whether the frame must wait for one of its instances: two batches that queue for the same would reach it in either
  // order. One that was found busy counts as busy for the rest of the list, or a later frame would overtake when it
  // became free meanwhile.
  bool ZQYRA_BaseLink_CheckInstBusy(const Frame &frame) {
    const bool noOrder = link_.runs(ZQYRA_SDK_RUNMODE_NO_ORDER);
    if (noOrder && frame.cloned) return false;
    const Instance *const instance = channel_.first([&](const Instance &candidate) {
      return (candidate.busy > 0 || foundBusy_[candidate.index]) && candidate.serves(frame.cameraId);
    });
    if (!instance) return false;
    foundBusy_[instance->index] = true;
    defer(link_, channel_, noOrder ? kPendOnOrig : kPrevProcDone, 1);
    return true;
  }

  Link &link_;
  Channel &channel_;
  const bool channelBusy_;
  const bool multiCam_;
  std::bitset<kMaxInstances> foundBusy_;
};

// True when an algorithm has work in it. A job without any still takes its turn, so that its frames overtake none.
bool startJob(Link &link, Channel &channel, const FrameList &batch) {
  Job *const job = link.pool.takeJob();
  if (!job) {
    ZQYRA_BaseLink_InformDataOut(link, batch, true);
    return FATAL_REPORT(false);
  }
  job->link = &link;
  job->channel = &channel;
  job->list = batch;
  job->slotNum = 0;
  if (link.scheduleType == ZQYRA_SDK_SCHEDULE_BY_INSTANCE) {
    ZQYRA_BaseLink_AsyncProcAlgObj(*job);
  } else if (link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) {
    ZQYRA_BaseLink_AsyncMultiProc(*job);
  } else {
    ZQYRA_BaseLink_AsyncProc(*job);
  }
  const bool hasWork = job->slotNum > 0;
  ZQYRA_BaseLink_SubmitTask(*job);
  return hasWork;
}

// Where cameras do not wait for each other, each has a job of its own.
bool startJobOfEachCamera(Link &link, Channel &channel, FrameList rest) {
  bool hasWork = false;
  while (rest.numBufs > 0) {
    FrameList same{}, others{};
    for (Frame *frame : rest) append(frame->cameraId == rest.bufs[0]->cameraId ? same : others, frame);
    hasWork |= startJob(link, channel, same);
    rest = others;
  }
  return hasWork;
}

void dispatch(Link &link, Channel &channel, const FrameList &batch) {
  ZQYRA_BaseLink_DebugFillMs(batch, Mark::Batched);
  const bool byCamera = link.instBusy && link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM);
  if (byCamera ? startJobOfEachCamera(link, channel, batch) : startJob(link, channel, batch)) ++link.stat.success;
}

// True when the channel wants another turn at once.
bool schedule(Link &link, Channel &channel) {
  const uint32_t pending = channel.pendingNum;
  if (pending == 0) return false;
  if (!link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) && pending < link.minSize && channel.waitTurns < kMaxWaitTurns) {
    ++channel.waitTurns;
    defer(link, channel, kUnderBatch, pending);
    return true;
  }
  channel.scheduling = true;
  const bool busy = !link.instBusy && channel.inflight() > 0;
  if (busy && !link.runs(ZQYRA_SDK_RUNMODE_NO_ORDER)) {
    defer(link, channel, kPrevProcDone, pending);
    return false;
  }

  FrameList batch{};
  const bool again = Batcher(link, channel, busy).fill(batch);
  if (channel.pendingNum == 0) channel.scheduling = false;
  if (batch.numBufs == 0) return false;
  channel.waitTurns = 0;  // Not before: frames that wait for a job would have the link turn without rest.
  dispatch(link, channel, batch);
  return again;
}

// True when a channel wants another turn at once.
bool ZQYRA_BaseLink_AsyncProcess(Link &link, const FrameList &frames) {
  enqueue(link, frames);
  bool again = false;
  for (Channel &channel : link.chnKvMap) {
    if (link.cachedNum == 0) break;
    again |= schedule(link, channel);
  }
  return again;
}

}  // namespace

void ZQYRA_BaseLink_MsgNewData(Link &link) {
  ++link.stat.newCmd;
  if (link.cachedNum == link.metabufNum) {
    LOG_WARN("[%s] Cached Frames[%u] reach the limits.\n", link.name(), link.cachedNum);
  }
  FrameList frames{};
  bool again = fetchFrames(link, frames);
  if (frames.numBufs == 0) {
    ++link.stat.emptyCmd;
  } else if (link.statEnable) {
    ZQYRA_BaseLink_PrintStastic(link, false);
  }
  if (link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) {
    ZQYRA_BaseLink_SyncProcess(link, frames);
  } else {
    again |= ZQYRA_BaseLink_AsyncProcess(link, frames);
  }
  if (again) ZQYRA_BaseLink_SendNewDataToSelf(link);
}

void passPendingFrames(Link &link, Channel &channel) {
  while (channel.firstPending) {
    ++link.stat.bypass;
    ZQYRA_BaseLink_InformDataOut(link, listOf(takePending(link, channel, &channel.firstPending)), true);
  }
}

}  // namespace yra::pipeline
