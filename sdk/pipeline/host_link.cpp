/*
 * Runs the task that ends a frame's way: it fetches a list from the previous link, stamps and
 * measures it, then shows each frame to the callback, puts it back and reports it as gone.
 * Commands are handled on the same task and move the link from waiting for its creation to running
 * to deleted. Debug calls come from other threads and work on atomics and on the timing object,
 * which has its own lock.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/host_link.h"

#include <atomic>

#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/debug_request.h"
#include "sdk/pipeline/frame_timing.h"

using namespace yra::pipeline;

// The timing object keeps a pointer to the name, and the task keeps one to the whole link, so a
// link must stay at one address for its lifetime.
struct zqyra_sdk_hostlink_s {
  zqyra_sdk_link_obj_s header{};
  std::atomic<uint32_t> prevLinkId{ZQYRA_SDK_LINK_NONE};
  char name[128] = {};

  // The task's alone.
  LinkStage stage = LinkStage::BeforeCreate;
  // Needs no lock, because it is replaced by a command and read during delivery, both on the task.
  zqyra_sdk_hostlink_out_s out{};

  // For the debug commands.
  FrameTiming timing{name};
  std::atomic<bool> debugMetabuf{false};
  std::atomic<uint32_t> runningLine{0};  // how far the task has come with a frame
  std::atomic<uint32_t> newCmd{0};
  std::atomic<uint32_t> cmdToSelf{0};
  std::atomic<uint32_t> received{0};
  std::atomic<uint32_t> sent{0};
  // Count and clock as of the last printout. The next one takes the differences to get its rate.
  std::atomic<uint32_t> sentAtPrint{0};
  std::atomic<uint64_t> printMs{0};
};

namespace {

using HostLink = zqyra_sdk_hostlink_s;

// Relaxed order is enough, as the line is only shown and no other data depends on it.
void reached(HostLink &link, uint32_t line) {
  link.runningLine.store(line, std::memory_order_relaxed);
}

// The data is released before the frame is counted out, so whoever waits for a channel's frames may then free what
// they pointed to.
void deliver(HostLink &link, Frame *frame) {
  // Copied first, because the frame belongs to the previous link again once it is put back and
  // must not be read after that.
  void *const chnHandle = frame->chnHandle;
  const uint32_t cameraId = frame->cameraId, serial = frame->serial;
  const bool counted = !frame->cloned;
  reached(link, __LINE__);
  if (link.out.outData) guarded([&] { link.out.outData(chnHandle, frame); });
  ++link.sent;
  guarded([&] { link.timing.printIfDue(*frame); });
  reached(link, __LINE__);
  FrameList alone = listOf(frame);
  ZQYRA_SDK_Link_PutEmptyMetaBufs(link.prevLinkId, 0, &alone);
  reached(link, __LINE__);
  if (counted && link.out.frameLeft) link.out.frameLeft(link.out.owner, chnHandle, cameraId, serial);
}

// One list at a time, so that other commands are served in between.
int ZQYRA_SDK_HostLink_Process(HostLink &link) {
  if (link.prevLinkId == ZQYRA_SDK_LINK_NONE) return REFUSE("Hostlink invalide previous linkID!\n");
  FrameList list{{}, ZQYRA_SDK_METABUF_MAX_BUFS};
  REQUIRE(ZQYRA_SDK_Link_GetFullMetaBufs(link.prevLinkId, 0, &list) == 0);
  if (list.numBufs == 0) return 0;
  link.received += list.numBufs;
  for (Frame *frame : list) {
    // The mark has to be set before the statistics and the callback see the frame. Without data
    // there is no last entry, and the index would wrap below 0.
    if (!link.debugMetabuf || !frame->timed || frame->numData == 0) continue;
    frame->time[frame->numData - 1].Cb_Out = ZQYRA_SDK_Osa_GetCurMsTime();
  }
  // Must come before the deliveries, which give the frames back one by one.
  guarded([&] { link.timing.ZQYRA_SDK_HostLink_StaticTime(list); });
  for (Frame *frame : list) deliver(link, frame);
  reached(link, __LINE__);
  // A full list suggests that more frames are waiting, so the link sends itself another command. A
  // shorter one means the previous link had no more to give, and the next command comes from
  // outside.
  if (list.numBufs < ZQYRA_SDK_METABUF_MAX_BUFS) return 0;
  ++link.cmdToSelf;
  ZQYRA_SDK_Link_SendCmd(link.header.linkId, ZQYRA_SDK_LINK_CMD_NEW_DATA);
  return 0;
}

// Handles everything but new data on a running link. Before creation any other command is refused
// and the stage stays, so CREATE can still follow. After deletion every command gets -1. A flush
// needs no work, as a list is delivered in full before the next command is taken. Unknown
// commands, a second CREATE among them, are logged but still answered with 0.
int serve(HostLink &link, uint32_t cmd, const void *payload) {
  if (link.stage == LinkStage::Deleted) return -1;
  if (link.stage == LinkStage::BeforeCreate) {
    if (cmd != ZQYRA_SDK_LINK_CMD_CREATE) return REFUSE("first cmd must be create!\n");
    link.stage = LinkStage::Running;
  } else if (cmd == ZQYRA_SDK_LINK_CMD_DELETE) {
    link.stage = LinkStage::Deleted;
  } else if (cmd == ZQYRA_SDK_LINK_CMD_SET_OUT_CALLBACK) {
    REQUIRE(payload);
    // Copied whole, so the sender's structure is not needed once the command is acknowledged.
    link.out = *static_cast<const zqyra_sdk_hostlink_out_s *>(payload);
  } else if (cmd != ZQYRA_SDK_LINK_CMD_CHL_FLUSH) {
    LOG_WARN("Invalid cmd:%u\n", cmd);
  }
  return 0;
}

void ZQYRA_SDK_HostLink_TskMain(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s *message) {
  HostLink &link = *static_cast<HostLink *>(ZQYRA_SDK_Osa_TskGetCtx(tsk));
  ZQYRA_SDK_Osa_TskIncRunCnt(tsk);
  if (link.stage != LinkStage::Running || message->cmd != ZQYRA_SDK_LINK_CMD_NEW_DATA) {
    // Acknowledged only after it has been served, so a sender that waits knows that the command
    // has taken effect.
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, serve(link, message->cmd, message->prm));
    return;
  }
  ++link.newCmd;
  // Answered before the work, so that no sender waits for the owner's callback.
  ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, 0);
  ZQYRA_SDK_HostLink_Process(link);
}

void printCommands(const HostLink &link) {
  LOG_TABLE("Link:%s\n", link.name);
  LOG_TABLE("| Recv  Cmd| Send  Cmd|\n");
  LOG_TABLE("|%10u|%10u|\n", link.newCmd.load(), link.cmdToSelf.load());
  LOG_TABLE("running line:%d\n", link.runningLine.load());
}

void printFrameRate(HostLink &link) {
  const uint64_t now = ZQYRA_SDK_Osa_GetCurMsTime64();
  // The exchange reads the old mark and sets the new one in one step, so two printouts at once do
  // not count the same span twice.
  const uint64_t elapsedMs = now - link.printMs.exchange(now);
  const uint32_t sent = link.sent, received = link.received;
  const uint32_t recent = sent - link.sentAtPrint.exchange(sent);
  // 75 frames in 3000 ms give 25. Under a second the rate is shown as 0, which also keeps the
  // divisor from being 0.
  LOG_TABLE("Link:%s ,fps:%d\n", link.name, elapsedMs < 1000 ? 0 : static_cast<int>(recent / (elapsedMs / 1000)));
  LOG_TABLE("|      Recv|      Send|     Consume|\n");
  LOG_TABLE("|%10u|%s%10u%s|%12llu|\n", received, red(sent != received), sent, endRed(sent != received),
            static_cast<unsigned long long>(elapsedMs));
}

int setInterval(HostLink &link, const zqyra_sdk_debug_prm_s &request) {
  if (request.argCount < 2) return REFUSE_WARN("Invalid param\n");
  auto interval = static_cast<int32_t>(request.args[1]);
  LOG_WARN("%s Set time interval %d\n", link.name, interval);
  // Zero or less becomes 100, as the timing divides its frame counter by the interval.
  if (interval <= 0) {
    interval = FrameTiming::kDefaultInterval;
    LOG_WARN("time_interval value is change 0 to %d, please check pl time_inval param!\n", interval);
  }
  link.timing.setInterval(interval);
  return 0;
}

int print(HostLink &link, const zqyra_sdk_debug_prm_s &request) {
  switch (valueOf(request)) {
    case kChannels:
      printFrameRate(link);
      return 0;
    case kCommands:
      printCommands(link);
      return 0;
    case kToggleTiming:
      LOG_WARN("%s Set printMetaBufTime 1\n", link.name);
      link.timing.togglePrinting(request.path);
      return 0;
    case kTimingInterval:
      return setInterval(link, request);
    default:
      LOG_WARN("Invalid param\n");
      return 0;
  }
}

}  // namespace

int ZQYRA_SDK_HostLink_Create(const zqyra_sdk_baselink_prm_s *prm, HostLink **out) {
  REQUIRE(prm && out);
  // Owns the link until the task has started, so a failure on the way frees it.
  yra::HeapPtr<HostLink> link(yra::heapNew<HostLink>());
  REQUIRE(link);
  yra::copyName(link->name, prm->name);
  REQUIRE(startLinkTask(link->header, *prm, ZQYRA_SDK_HostLink_TskMain, link.get()) == 0);
  LOG_INFO("%s Inited ok!\n", link->name);
  *out = link.release();
  return 0;
}

int ZQYRA_SDK_HostLink_Destroy(HostLink *link) {
  if (!link) return -1;
  // The task works on the link, so it is stopped before the memory goes. The link is freed
  // whatever the status, and the pointer must not be used afterwards.
  const int status = stopLinkTask(link->header);
  LOG_WARN("Host link destroyed[%d]!\n", status);
  yra::heapDelete(link);
  return status;
}

int ZQYRA_SDK_HostLink_Debug(HostLink *link, const zqyra_sdk_debug_prm_s *request) {
  REQUIRE(link && request);
  if (request->cmd == ZQYRA_SDK_DEBUG_PRINT) return guarded([&] { return print(*link, *request); });
  if (request->cmd == ZQYRA_SDK_DEBUG_RESET) return 0;
  if (request->cmd != ZQYRA_SDK_DEBUG_SET_FLAG) return REFUSE("Invalid cmd:0x%x\n", request->cmd);
  // Accepted without effect, as is a reset above, so that a request sent to several stages does
  // not fail here.
  if (request->subModule == kThreadTracer) return 0;
  link->debugMetabuf = valueOf(*request) != 0;
  LOG_WARN("%s Set debugMetabuf %d\n", link->name, valueOf(*request) != 0);
  return 0;
}

// To be set before frames flow: a delivery reads the id again to give a frame back, and that must
// be the link it came from.
void yra::pipeline::setPreviousLink(HostLink &link, uint32_t linkId) {
  link.prevLinkId = linkId;
}

const char *yra::pipeline::hostLinkName(const HostLink &link) {
  return link.name;
}
