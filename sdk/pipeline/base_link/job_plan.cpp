// Which instances a batch meets, with which of its frames, and which data entries each of them writes.
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <array>

#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

template <class Test>
FrameSet framesWhere(const Job &job, Test test) {
  FrameSet set = 0;
  for (uint32_t i = 0; i < job.list.numBufs; ++i) set |= test(*job.list.bufs[i]) << i;
  return set;
}

FrameSet allFrames(const Job &job) {
  return static_cast<FrameSet>((1u << job.list.numBufs) - 1);
}

uint32_t countOf(FrameSet set) {
  return __builtin_popcount(set);
}

uint32_t mostEntries(const FrameList &frames) {
  uint32_t most = 0;
  for (const Frame *frame : frames) most = std::max(most, frame->numData);
  return most;
}

void setEntries(const FrameList &frames, uint32_t numData) {
  for (Frame *frame : frames) frame->numData = numData;
}

bool addSlot(Job &job, Instance &instance, FrameSet frames, uint32_t dataStart, bool startsChain) {
  if (job.slotNum == kMaxSlots) return false;
  job.slots[job.slotNum++] = {&job, &instance, instance.cpuId(), frames, static_cast<uint8_t>(dataStart), startsChain};
  return true;
}

void bypass(Job &job) {
  job.slotNum = 0;
  job.link->stat.bypass += job.list.numBufs;
}

// ---- By type

// The first frame's mask stands for the batch. Adds the slots of the chain from `head` on, which write from dataStart
// on, and returns where they end.
uint32_t planChainByType(Job &job, const Algorithm &head, uint32_t dataStart) {
  const uint32_t firstSlot = job.slotNum;
  for (const Algorithm *alg = &head; alg; alg = alg->next) {
    Instance *const instance = job.channel->first([&](const Instance &candidate) { return candidate.alg == alg; });
    if (!instance) continue;
    if (!instance->usable() || skips(*job.list.bufs[0], alg->algId)) {
      instance->bypassCnt += job.list.numBufs;
      continue;
    }
    // This cannot fail: there is a slot for every position.
    addSlot(job, *instance, allFrames(job), dataStart, job.slotNum == firstSlot);
    dataStart += alg->resCount;
  }
  return dataStart;
}

// ---- By camera

void planCamera(Job &job, uint32_t camera, FrameSet set) {
  Link &link = *job.link;
  Instance *const instance = camera == ZQYRA_SDK_NO_CAMERA ? FATAL_REPORT(nullptr) : job.channel->ofCamera(camera);
  const FrameList frames = job.framesOf(set);
  if (!instance || !instance->handle) {
    link.stat.invalid += frames.numBufs;
    LOG_ERR("Could not find algHdl, cameraIdx %u [%s].\n", camera, link.name());
    return;
  }
  const uint32_t dataStart = mostEntries(frames);
  const uint32_t dataEnd = dataStart + instance->alg->resCount;
  if (instance->bypass || (dataEnd > ZQYRA_SDK_METABUF_MAX_DATA && FATAL_REPORT(true))) {
    link.stat.bypass += frames.numBufs;
    instance->bypassCnt += frames.numBufs;
    return;
  }
  addSlot(job, *instance, set, dataStart, true);
  setEntries(frames, dataEnd);
}

// ---- By instance

// The instance of a chained algorithm that serves the cameras of the frames, or null.
Instance *ZQYRA_BaseLink_GetAlgObj(Channel &channel, const Algorithm &alg, const FrameList &frames) {
  return channel.first([&](const Instance &instance) {
    if (instance.alg != &alg) return false;
    if (instance.algHdlType != Serves::List) return instance.serves(frames.bufs[0]->cameraId);
    const auto listed = [&](const Frame *frame) { return instance.lists(frame->cameraId); };
    if (std::all_of(frames.begin(), frames.end(), listed)) return true;
    LOG_WARN("Fixme \n");
    return false;
  });
}

// Adds the slots of the chain that the instance heads. False when the job has no room for them.
bool ZQYRA_BaseLink_PrepareTask(Job &job, Instance &head, FrameSet wanted) {
  if (!addSlot(job, head, wanted, 0, true)) return false;
  for (const Algorithm *alg = head.alg->next; alg; alg = alg->next) {
    const FrameSet frames = wanted & framesWhere(job, [&](const Frame &frame) { return !skips(frame, alg->algId); });
    if (frames == 0) continue;
    Instance *const instance = ZQYRA_BaseLink_GetAlgObj(*job.channel, *alg, job.framesOf(frames));
    if (!instance) return FATAL_REPORT(true);  // The chain ends here; the others still run.
    if (instance->usable() && !addSlot(job, *instance, frames, 0, false)) return false;
  }
  return true;
}

// For each frame of a batch, the end of the entries that are given out so far.
using EntryEnds = std::array<uint32_t, ZQYRA_SDK_METABUF_MAX_BUFS>;

// The first entry that is free in all of these frames.
uint32_t ZQYRA_BaseLink_GetStartIdx(const EntryEnds &ends, FrameSet frames) {
  uint32_t start = 0;
  for (; frames != 0; frames &= frames - 1) start = std::max(start, ends[__builtin_ctz(frames)]);
  return start;
}

// In the order of the positions, every slot starts after the end of each earlier one with which it shares a frame.
// Returns the end of the last.
uint32_t ZQYRA_BaseLink_FillResCount(Job &job) {
  EntryEnds ends;
  ends.fill(mostEntries(job.list));
  for (Instance &instance : *job.channel) {
    FrameSet taken = 0;
    for (Slot &slot : job) {
      if (slot.instance != &instance) continue;
      const uint32_t start = ZQYRA_BaseLink_GetStartIdx(ends, slot.frames);
      for (FrameSet rest = slot.frames; rest != 0; rest &= rest - 1) {
        ends[__builtin_ctz(rest)] = start + instance.alg->resCount;
      }
      slot.dataStart = static_cast<uint8_t>(start);
      taken |= slot.frames;
    }
    instance.bypassCnt += job.list.numBufs - countOf(taken);
  }
  return *std::max_element(ends.begin(), ends.end());
}

// False when the job has no room for the chains.
bool ZQYRA_BaseLink_ScheduleAlgObj(Job &job) {
  Channel &channel = *job.channel;
  for (Instance &instance : channel) {
    if (!instance.handle || instance.alg->prev) continue;
    const FrameSet wanted =
        framesWhere(job, [&](const Frame &frame) { return ZQYRA_BaseLink_AlgChlWantsFrame(channel, instance, frame); });
    if (wanted != 0 && !ZQYRA_BaseLink_PrepareTask(job, instance, wanted)) return false;
  }
  return true;
}

}  // namespace

FrameList Job::framesOf(FrameSet set) const {
  FrameList frames{};
  for (; set != 0; set &= set - 1) append(frames, list.bufs[__builtin_ctz(set)]);
  return frames;
}

void ZQYRA_BaseLink_AsyncProc(Job &job) {
  if (job.channel->flushSwitch) return bypass(job);
  const uint32_t base = mostEntries(job.list);
  uint32_t total = base;
  for (const Instance &instance : *job.channel) {
    if (instance.alg && !skips(*job.list.bufs[0], instance.alg->algId)) total += instance.alg->resCount;
  }
  if (base >= ZQYRA_SDK_METABUF_MAX_DATA || total > ZQYRA_SDK_METABUF_MAX_DATA) return FATAL_REPORT(bypass(job));

  setEntries(job.list, total);
  uint32_t dataStart = base;
  for (const Algorithm &alg : job.link->algKvMap) {
    if (!alg.prev) dataStart = planChainByType(job, alg, dataStart);
  }
  if (job.slotNum == 0) bypass(job);
}

void ZQYRA_BaseLink_AsyncMultiProc(Job &job) {
  if (job.channel->flushSwitch || skips(*job.list.bufs[0], job.link->single->algId)) return bypass(job);
  for (FrameSet rest = allFrames(job); rest != 0;) {
    const uint32_t camera = job.list.bufs[__builtin_ctz(rest)]->cameraId;
    const FrameSet same = framesWhere(job, [=](const Frame &frame) { return frame.cameraId == camera; });
    planCamera(job, camera, same);
    rest &= ~same;
  }
}

void ZQYRA_BaseLink_AsyncProcAlgObj(Job &job) {
  if (!job.channel->flushSwitch && !ZQYRA_BaseLink_ScheduleAlgObj(job)) return FATAL_REPORT(bypass(job));
  if (job.slotNum == 0) {
    LOG_INFO("%s flush:%u frame!\n", job.link->name(), job.list.numBufs);
    return bypass(job);
  }
  const uint32_t total = ZQYRA_BaseLink_FillResCount(job);
  if (mostEntries(job.list) >= ZQYRA_SDK_METABUF_MAX_DATA || total > ZQYRA_SDK_METABUF_MAX_DATA) {
    return FATAL_REPORT(bypass(job));
  }
  setEntries(job.list, total);
}

}  // namespace yra::pipeline
