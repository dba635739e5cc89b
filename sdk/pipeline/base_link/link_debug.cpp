// The debug switches and tables of a base link. They run on the caller's thread, so that they also tell of a link that
// is stuck; the link's tableLock keeps its channels and instances in place meanwhile.
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <mutex>
#include <numeric>
#include <string>

#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/base_link/base_link.h"
#include "sdk/pipeline/debug_request.h"

namespace yra::pipeline {

namespace {

// Indexed by the number of an instance's state, so the order has to follow that enum and a new
// state needs its name here.
constexpr const char *kStateNames[] = {"idle", "schedule", "waiting", "running", "post_proc"};
constexpr uint32_t kCamerasPerLine = 4;

const char *scheduleName(const Link &link) {
  return link.scheduleType == ZQYRA_SDK_SCHEDULE_BY_INSTANCE ? "AlgHdl" : "AlgType";
}

// Rounds down, so 2 of 3 is 66, and gives 0 for an empty whole. The product is taken in 64 bits
// because 50,000,000 * 100 already exceeds 32.
uint32_t percent(uint32_t part, uint32_t whole) {
  return whole ? static_cast<uint32_t>(uint64_t{part} * 100 / whole) : 0;
}

void printChains(const Link &link) {
  for (const Algorithm &head : link.algKvMap) {
    // Followers are reached through `next` from their head, so each chain is printed once.
    if (head.prev) continue;
    printf("|--%s(%d)", head.name, head.algId);
    for (const Algorithm *alg = head.next; alg; alg = alg->next) printf(" --> %s(%d)", alg->name, alg->algId);
    printf("\n");
  }
  // %p expects an object pointer, hence the cast of the function pointer.
  if (link.runs(ZQYRA_SDK_RUNMODE_UNIFIED_POST)) printf("|--postProc:%p \n", reinterpret_cast<void *>(link.postProc));
}

void printTopology(const Link &link) {
  if (link.single) {
    printf("|--%s(id:%d runmode:0x%x) %s%s\n", link.single->name, link.single->algId, link.runmode,
           link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) ? " multi-cam " : "",
           link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT) ? " diff-inout " : "");
  } else {
    printChains(link);
  }
  printf("    |\n   . .\n    . \n");
}

// The rate covers the time since this table was last printed, as each call leaves its time and its
// frame count in the statistics for the next one.
void printFrameCounts(Link &link) {
  LinkStatistics &stat = link.stat;
  const uint32_t now = ZQYRA_SDK_Osa_GetCurMsTime();
  // Read once, because the link keeps counting while the table is printed; the colour and the
  // numbers then rest on the same values.
  const uint32_t received = stat.recv, originals = stat.sendOrig, clones = stat.sendCloned;
  // exchange stores the new time and returns the old one in a single step. The unsigned difference
  // holds when the millisecond clock wraps: from 4294967290 to 5 it is 11.
  const uint32_t elapsedMs = now - stat.channelPrintMs.exchange(now);
  const uint32_t recent = received - stat.recvAtChannelPrint.exchange(received);
  // With 10 frames received, 6 originals and 3 clones sent, one is outstanding and the column
  // turns red. On a diff-inout link the clones do not count, so the 10 are compared with the 6.
  const bool behind = received != originals + (link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT) ? 0 : clones);
  // Below one second the rate is shown as 0, which also keeps the divisor from being 0. Only whole
  // seconds count: 75 frames in 2500 ms give 75 / 2 = 37.
  LOG_TABLE("Link:%s ChlCnt:%d ,fps:%d\n", link.name(), link.chnKvMap.size(),
            elapsedMs < 1000 ? 0 : recent / (elapsedMs / 1000));
  LOG_TABLE("|      Recv|   Invalid|    Bypass|Send(Orig)|Send(Cloned)|     Consume|\n");
  LOG_TABLE("|%10d|%10d|%10d|%s%10d%s|%12d|%12d|\n", received, stat.invalid.load(), stat.bypass.load(), red(behind),
            originals, endRed(behind), clones, elapsedMs);
}

void printChannel(const Link &link, Channel &channel) {
  const uint32_t pending = channel.pendingNum;
  LOG_TABLE("|       ChnHndl|  CacheCnt| AlgInst|\n");
  LOG_TABLE("|%14p|%s%10d%s|%8d|\n", channel.chnHandle, red(pending), pending, endRed(pending), channel.algChlNum);
  LOG_TABLE(
      "|  id|       ChnHndl|       AlgHndl|                         AlgName|Schedule|En| algId|bypass|     run|    "
      "State|\n");
  for (const Instance &instance : channel) {
    // Positions without a made instance are left out, so the ids in the table can have gaps.
    if (!instance.handle) continue;
    LOG_TABLE("|%4d|%14p|%14p|%32s|%8s|%2d|%6d|%6d|%8d|%9s|\n", instance.index, channel.chnHandle, instance.handle,
              instance.alg->name, scheduleName(link), !instance.bypass, instance.alg->algId, instance.bypassCnt.load(),
              instance.runCnt.load(), kStateNames[static_cast<uint32_t>(instance.state.load())]);
  }
}

void printQueue(const char *title, const FramePool &pool) {
  const uint32_t full = ZQYRA_SDK_Utils_MetaBufGetQueCount(pool.set(), ZQYRA_SDK_METABUF_FULL_QUE);
  LOG_TABLE("%s\n", title);
  LOG_TABLE("|   Max|     Using|\n");
  LOG_TABLE("|%6d|%s%10d%s|\n", ZQYRA_SDK_Utils_MetaBufGetEmptyQueMaxLen(pool.set()), red(full), full, endRed(full));
}

void printChannels(Link &link) {
  printFrameCounts(link);
  for (Channel &channel : link.chnKvMap) printChannel(link, channel);
  // Either queue may be absent, and its table is then left out.
  if (link.inQue) printQueue("InQ info:", *link.inQue);
  if (link.outQue) printQueue("Out info:", *link.outQue);
  LOG_TABLE("%s outque_cb_line:%d\n", link.name(), link.stat.outqueCbLine.load());
}

// Takes the array by reference with its length, so that the link's and the channels' counters
// share one row format and an array of another size does not compile. The order of the values must
// match the title row in printDeferrals.
void printDeferralRow(const char *id, const Counter (&counts)[kDeferrals]) {
  LOG_TABLE("|%s|%s%10u%s|%10u|%11u|%10u|%10u|%12u|%12u|\n", id, red(true), counts[kUnderBatch].load(), endRed(true),
            counts[kOverBatch].load(), counts[kDiffBatchId].load(), counts[kDiffAlgId].load(),
            counts[kOverMaxBuf].load(), counts[kPrevProcDone].load(), counts[kPendOnOrig].load());
}

void printDeferrals(const Link &link, uint32_t total) {
  LOG_TABLE("skipMetaBufInChlList %d which is(BatchSize[%d,%d],NO_ORDER:%d):\n", total, link.minSize.load(),
            link.batchSize, link.runs(ZQYRA_SDK_RUNMODE_NO_ORDER));
  LOG_TABLE("|             id |UnderBatch| OverBatch|DiffBatchId| DiffAlgId|OverMaxBuf|PrevProcDone|Pend On orig|\n");
  printDeferralRow("            link", link.stat.deferred);
  for (const Channel &channel : link.chnKvMap) {
    printDeferralRow(nameOf("%16p", channel.chnHandle).c_str(), channel.deferred);
  }
}

// The sums are formed from single reads of counters that go on running, so the columns may differ
// by a few frames or commands from each other.
void printFrameFlow(const Link &link) {
  const LinkStatistics &stat = link.stat;
  const uint32_t fruitless = stat.emptyCmd, commands = stat.newCmd;
  // The start value 0u makes the sum unsigned; it covers all reasons for which the link deferred a
  // frame.
  const uint32_t deferred = std::accumulate(std::begin(stat.deferred), std::end(stat.deferred), 0u);
  const uint32_t out = stat.sendOrig + stat.sendCloned, successes = stat.success;
  const uint32_t turns = ZQYRA_SDK_Osa_TskGetRunCnt(link.header.tsk);
  // The share of the task's turns that succeeded: 30 of 80 gives 37, and below 50 it is shown in
  // red.
  const uint32_t share = percent(successes, turns);
  LOG_TABLE("Link:%s\n", link.name());
  LOG_TABLE(
      "|.....Recv Cmd...|.....................Send  Cmd ......................|............... Frame................|"
      "..................Thread Schedule........|\n");
  LOG_TABLE(
      "| New cmd  |Valid|  New Cmd to Self|  New Cmd to next|  New Cmd to prev|      Recv|Proc when Next |       Out|"
      "       Total|          Success|frames/per|\n");
  // Valid is what remains after the fruitless commands: 30 of 200 are 15 percent, so 85 is
  // printed. Without the test for zero, a link that had no commands yet would show 100. The column
  // for the previous link is a constant 0.
  LOG_TABLE("|%10u|%4d%%|%17u|%17u|%17u|%10u|%s%15u%s|%10u|%12u|%12u%s(%2d%%)%s|%10d|\n", commands,
            commands ? 100 - percent(fruitless, commands) : 0, stat.cmdToSelf.load(), stat.cmdToNext.load(), 0u,
            stat.recv.load(), red(deferred), deferred, endRed(deferred), out, turns, successes, red(share < 50), share,
            endRed(share < 50), turns ? out / turns : 0);
  if (deferred != 0) printDeferrals(link, deferred);
}

// The last column of the camera table, for the row that begins with the camera at `first` of the instance's list.
std::string camerasOf(const Instance &instance, uint32_t first) {
  if (instance.algHdlType == Serves::All) return "  all               |";
  if (instance.algHdlType == Serves::One) return nameOf("%4d                |", instance.cameraId);
  // With 6 cameras the first row takes entries 0 to 3 and the second, from 4 on, stops at 6.
  const uint32_t end = std::min(first + kCamerasPerLine, instance.camNum);
  std::string text;
  for (uint32_t i = first; i < end; ++i) text += nameOf("%4d ", instance.cameras[i]);
  // The dot marks the end of the list; a row without it is continued on the next one. An empty
  // list is just the dot.
  return end == instance.camNum ? text + "." : text;
}

void printCameras(const Link &link) {
  if (link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT)) return;
  LOG_TABLE("Link:%s \n", link.name());
  LOG_TABLE(
      "|  id|       ChnHndl|       AlgHndl|                 AlgName| algId|Schedule|En|     CpuId|            "
      "cameraId|\n");
  for (Channel &channel : link.chnKvMap) {
    for (const Instance &instance : channel) {
      // Bypassed instances are left out, which is why the En column below is a fixed 1. Unlike in
      // printChannel, a position with an algorithm but no handle is listed.
      if (!instance.alg || instance.bypass) continue;
      LOG_TABLE("|%4d|%14p|%14p|%24s|%6d|%8s|%2d|0x%8x|%s\n", instance.index, channel.chnHandle, instance.handle,
                instance.alg->name, instance.alg->algId, scheduleName(link), 1, instance.cpuId(),
                camerasOf(instance, 0).c_str());
      // Starts with the second row, so up to 4 cameras add nothing here.
      for (uint32_t first = kCamerasPerLine; first < instance.camNum; first += kCamerasPerLine) {
        // 89 is the width of the eight columns before the cameras with the seven bars between
        // them, so a change to the row format above has to change it too.
        LOG_TABLE("|%89s|%s\n", "", camerasOf(instance, first).c_str());
      }
    }
  }
}

int debugInstance(Instance &instance) {
  const Algorithm &alg = *instance.alg;
  // Counts as success, so that debugAlgorithms goes on to the next instance.
  if (!alg.Debug) {
    LOG_TABLE("alg[%s]'s debug is null\n", alg.name);
    return 0;
  }
  // Taken while print holds the tableLock. A thread that has an algLock must therefore not wait
  // for the tableLock, or the two would block each other.
  const std::lock_guard<NamedMutex> guard(*instance.algLock);
  LOG_TABLE("|----------Alg Debug Start:alg[%s], algHdl[%p]----------|\n", alg.name, instance.handle);
  const int status = guarded([&] { return alg.Debug(instance.handle); });
  LOG_TABLE("|----------Alg Debug End:  alg[%s], algHdl[%p]----------|\n", alg.name, instance.handle);
  return status;
}

// The first instance whose callback reports a failure ends the walk, and its status is the answer.
int debugAlgorithms(const Link &link, uint32_t algId) {
  for (Channel &channel : link.chnKvMap) {
    for (Instance &instance : channel) {
      if (!instance.handle || (algId != kAllAlgorithms && !instance.is(algId))) continue;
      if (const int status = debugInstance(instance); status != 0) return status;
    }
  }
  return 0;
}

int print(Link &link, const zqyra_sdk_debug_prm_s &request) {
  // Held for the whole table, callbacks of the algorithms included, so commands that change
  // channels or instances wait until it is printed.
  const std::lock_guard<Mutex> guard(link.tableLock);
  switch (valueOf(request)) {
    case kTopology:
      printTopology(link);
      return 0;
    case kChannels:
      printChannels(link);
      return 0;
    case kCommands:
      printFrameFlow(link);
      return 0;
    case kCameras:
      printCameras(link);
      return 0;
    case kAlgorithms:
      return debugAlgorithms(link, algorithmOf(request));
    default:
      LOG_WARN("Invalid cmd:%d\n", request.cmd);
      return 0;
  }
}

}  // namespace

// Only printing takes the tableLock; the switches are set without it. An unknown command is logged
// and still answered with 0.
int ZQYRA_BaseLink_Debug(Link &link, const zqyra_sdk_debug_prm_s &request) {
  if (request.cmd == ZQYRA_SDK_DEBUG_PRINT) return print(link, request);
  const uint32_t value = valueOf(request);
  // A set-flag request for a sub-module other than the thread tracer falls through to the next
  // branch and switches debugMetabuf.
  if (request.cmd == ZQYRA_SDK_DEBUG_SET_FLAG && request.subModule == kThreadTracer) {
    link.debugThreadTrace = value != 0;
    LOG_WARN("%s set debugThreadTrace:%d\n", link.name(), value != 0);
  } else if (request.cmd == ZQYRA_SDK_DEBUG_SET_FLAG) {
    link.debugMetabuf = value != 0;
    LOG_WARN("%s set debugMetabuf:%d\n", link.name(), value != 0);
  } else if (request.cmd == kSetMinSize) {
    // Stored as given, with no check against batchSize; printDeferrals shows the two as the range
    // of the batch size.
    link.minSize = value;
    LOG_WARN("%s set minSize:%d\n", link.name(), value);
  } else {
    LOG_WARN("Invalid cmd:%d\n", request.cmd);
  }
  return 0;
}

}  // namespace yra::pipeline
