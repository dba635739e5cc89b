#include "sdk/pipeline/log.h"

#include "sdk/pipeline/metabuf_tracer.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "sdk/core/module_start.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/pipeline/time_statistics.h"

using namespace yra::pipeline;

namespace {

constexpr uint32_t kMaxChannels = 256;
constexpr uint32_t kTypes = 255;
constexpr uint32_t kCycles = 5;
constexpr uint32_t kDefaultFramesPerCycle = 100;

// Each is made when it is first needed.
struct ChannelTimes {
  TimeStatistics frame;
  TimeStatistics measured[kTypes];
  TimeStatistics reported[kTypes];
};

}  // namespace

struct zqyra_sdk_metabuf_trace_s : yra::ModuleObject {
  explicit zqyra_sdk_metabuf_trace_s(const zqyra_sdk_metabuf_trace_prm_s &from)
      : prm(from),
        lock(nameOf("Mutex-%.127s-%p", from.name, this)),
        mapLock(nameOf("MutexRb-%.127s-%p", from.name, this)) {
    need(createTree(byHandle, nameOf("chnhdnl-timehndl-%p", this).c_str(), 1) == 0);
    yra::copyName(name, from.name);
    if (static_cast<int32_t>(prm.framesPerCycle) < 1) prm.framesPerCycle = kDefaultFramesPerCycle;
  }

  zqyra_sdk_metabuf_trace_prm_s prm;
  NamedMutex lock;                                   // guards the statistics
  NamedMutex mapLock;                                // comes second, and guards the tree
  OwnedTree byHandle;                                // of the channels below
  std::vector<yra::HeapPtr<ChannelTimes>> channels;  // in the order in which they came
};

namespace {

using Tracer = zqyra_sdk_metabuf_trace_s;

yra::Module<Tracer> module("Module_MetaBufDebug", "ZQYRA_SDK_Utils_MetabufDebugPrintObjName");

ChannelTimes *channelOf(Tracer &tracer, void *chnHandle) {
  const std::lock_guard<NamedMutex> guard(tracer.mapLock);
  const auto key = reinterpret_cast<intptr_t>(chnHandle);
  if (const auto *const node = ZQYRA_SDK_Utils_RbTreeFind(tracer.byHandle.get(), key)) {
    return static_cast<ChannelTimes *>(node->value);
  }
  if (tracer.channels.size() == kMaxChannels) return nullptr;
  tracer.channels.reserve(kMaxChannels);  // So what is in the tree cannot fail to be listed.
  yra::HeapPtr<ChannelTimes> channel = makeOnHeap<ChannelTimes>();
  need(ZQYRA_SDK_Utils_RbTreeInsert(tracer.byHandle.get(), key, channel.get()) == 0);
  return tracer.channels.emplace_back(std::move(channel)).get();
}

TimeStatistics makeStatistics(const Tracer &tracer, const std::string &name) {
  return makeTimeStatistics(name, kCycles, tracer.prm.framesPerCycle, tracer.prm.timeFlag);
}

void traceFrame(const Tracer &tracer, ChannelTimes &channel, const Frame &frame) {
  if (!channel.frame) channel.frame = makeStatistics(tracer, nameOf("metabuf-frame-%p", frame.chnHandle));
  for (uint32_t i = 0; i < frame.numData; ++i) {
    if (frame.data[i].type != tracer.prm.frameEndType) continue;
    const uint32_t input = frame.time[0].recv, end = frame.time[i].Out_In;
    if (input && end) ZQYRA_SDK_Utils_Times_Process(channel.frame.get(), end - input);
    return;
  }
}

void traceAlgorithms(const Tracer &tracer, ChannelTimes &channel, const Frame &frame) {
  const auto share = [](uint32_t time, uint32_t frames) { return frames ? time / frames : 0; };
  for (uint32_t i = 0; i < frame.numData; ++i) {
    const uint32_t type = frame.data[i].type;
    if (type == ZQYRA_SDK_DATA_NONE || type >= kTypes) continue;
    TimeStatistics &measured = channel.measured[type], &reported = channel.reported[type];
    const char *const name = ZQYRA_SDK_Utils_MetaBufDebug_GetAlgName(type);
    if (!measured) measured = makeStatistics(tracer, nameOf("%s-%p-%s", tracer.name, frame.chnHandle, name));
    if (!reported) reported = makeStatistics(tracer, nameOf("%s-%p-reg_%s", tracer.name, frame.chnHandle, name));

    const zqyra_sdk_metabuf_time_s &time = frame.time[i];
    if (time.Alg_In && time.Alg_Out) {
      ZQYRA_SDK_Utils_Times_Process(measured.get(), share(time.Alg_Out - time.Alg_In, time.bath));
    }
    if (time.algTime) {
      ZQYRA_SDK_Utils_Times_Process(reported.get(),
                                    share(time.algTime, time.algCount ? time.algCount : time.algCountAlt));
    }
  }
}

int trace(Tracer *tracer, const Frame *frame, void (*add)(const Tracer &, ChannelTimes &, const Frame &)) {
  REQUIRE(tracer && frame && frame->numData <= ZQYRA_SDK_METABUF_MAX_DATA);
  return guarded([&] {
    const std::lock_guard<NamedMutex> guard(tracer->lock);
    ChannelTimes *const channel = channelOf(*tracer, frame->chnHandle);
    if (channel) add(*tracer, *channel, *frame);
    return channel ? 0 : -1;
  });
}

void print(const TimeStatistics &statistics) {
  if (statistics) ZQYRA_SDK_Utils_Time_Print(statistics.get());
}

}  // namespace

int ZQYRA_SDK_Utils_MetabufDebug_Init(void) {
  return yra::startModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_MetabufDebugDeInit(void) {
  return yra::stopModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_MetaBufDebug_Create(Tracer **out, const zqyra_sdk_metabuf_trace_prm_s *prm) {
  REQUIRE(out && prm && module.started());
  Tracer *const tracer = guarded([&] { return makeOnHeap<Tracer>(*prm).release(); });
  REQUIRE(tracer);
  module.add(tracer);
  LOG_INFO("Create obj:%s %s\n", tracer->name, tracer->prm.frameTrace == 1 ? "frame" : "alg");
  *out = tracer;
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufDebug_Delete(Tracer *tracer) {
  REQUIRE(tracer);
  module.remove(tracer);
  LOG_INFO("Delete obj:%s\n", tracer->name);
  yra::heapDelete(tracer);
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufDebug_Process(Tracer *tracer, const Frame *frame) {
  REQUIRE(tracer && frame);
  if (tracer->prm.frameTrace == 1) ZQYRA_SDK_Utils_MetaBufDebug_ProcessFrame(tracer, frame);
  if (tracer->prm.algTrace == 1) ZQYRA_SDK_Utils_MetaBufDebug_ProcessAlg(tracer, frame);
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufDebug_ProcessFrame(Tracer *tracer, const Frame *frame) {
  return trace(tracer, frame, traceFrame);
}

int ZQYRA_SDK_Utils_MetaBufDebug_ProcessAlg(Tracer *tracer, const Frame *frame) {
  return trace(tracer, frame, traceAlgorithms);
}

int ZQYRA_SDK_Utils_MetaBufDebug_PrintObj(Tracer *tracer) {
  REQUIRE(tracer);
  const std::lock_guard<NamedMutex> guard(tracer->lock);
  LOG_TABLE("%s:\n", tracer->name);
  for (const auto &channel : tracer->channels) {
    print(channel->frame);
    std::for_each(std::begin(channel->measured), std::end(channel->measured), print);
    std::for_each(std::begin(channel->reported), std::end(channel->reported), print);
  }
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufDebug_Print(Tracer *tracer, const zqyra_sdk_debug_prm_s *request) {
  REQUIRE(request && module.started());
  const yra::StdoutRedirect redirect(request->path);
  printBanner("MetaBuf Start");
  module.each(tracer, [](Tracer &live) { ZQYRA_SDK_Utils_MetaBufDebug_PrintObj(&live); });
  printBanner("MetaBuf End");
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufDebug_Debug(Tracer *tracer, const zqyra_sdk_debug_prm_s *request) {
  REQUIRE(request);
  if (request->cmd == ZQYRA_SDK_DEBUG_PRINT) return ZQYRA_SDK_Utils_MetaBufDebug_Print(tracer, request);
  if (request->cmd == ZQYRA_SDK_DEBUG_SET_FLAG || request->cmd == ZQYRA_SDK_DEBUG_RESET) return 0;
  return REFUSE("Invalid cmd:0x%x\n", request->cmd);
}
