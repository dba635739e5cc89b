// How metabufs come into a base link and leave it.
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/module.h"
#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

using Task = zqyra_osa_tsk_obj_s;

Link &linkOf(Task *tsk) {
  return *static_cast<Link *>(ZQYRA_SDK_Osa_TskGetCtx(tsk));
}

// Null, with a warning, on any link but the first.
zqyra_sdk_metabuf_que_s *inSetOf(Link &link) {
  if (link.inQue) return link.inQue->set();
  LOG_WARN("Wrong operation, only first link can access InQue.\n");
  return nullptr;
}

int ZQYRA_BaseLink_InQueGetEmptyCount(Task *tsk, uint16_t, uint32_t *count) {
  zqyra_sdk_metabuf_que_s *const set = inSetOf(linkOf(tsk));
  if (set) *count = ZQYRA_SDK_Utils_MetaBufGetQueCount(set, ZQYRA_SDK_METABUF_EMPTY_QUE);
  return set ? 0 : -1;
}

int ZQYRA_BaseLink_InQueGetEmptyMetaBuf(Task *tsk, uint16_t, FrameList *list) {
  return ZQYRA_SDK_Utils_MetaBufGetEmpty(inSetOf(linkOf(tsk)), list, 0, kForever);
}

int ZQYRA_BaseLink_InQuePutFullMetaBuf(Task *tsk, uint16_t, FrameList *list) {
  Link &link = linkOf(tsk);
  zqyra_sdk_metabuf_que_s *const set = inSetOf(link);
  const std::lock_guard<NamedMutex> guard(link.inQueLock);
  return ZQYRA_SDK_Utils_MetaBufPutFull(set, list);
}

int ZQYRA_BaseLink_OutQueGetFullMetaBuf(Task *tsk, uint16_t, FrameList *list) {
  Link &link = linkOf(tsk);
  REQUIRE(link.outQue && ZQYRA_SDK_Utils_MetaBufGetFull(link.outQue->set(), list, kNoWait) == 0);
  ZQYRA_BaseLink_DebugFillMs(*list, Mark::LeftOutQueue);
  return 0;
}

// The frames of every link but the last were copied onward, and their data is still in use.
int ZQYRA_BaseLink_OutQuePutEmptyMetaBuf(Task *tsk, uint16_t, FrameList *list) {
  Link &link = linkOf(tsk);
  REQUIRE(link.outQue && list->numBufs <= ZQYRA_SDK_METABUF_MAX_BUFS);
  REQUIRE(std::count(list->begin(), list->end(), nullptr) == 0);
  const auto reached = [&](uint32_t line) { link.stat.outqueCbLine.store(line, std::memory_order_relaxed); };
  reached(__LINE__);
  if (link.isLast || link.nextLinkId == ZQYRA_SDK_LINK_NONE) {
    for (Frame *frame : *list) releaseData(*frame);
  }
  reached(__LINE__);
  for (Frame *frame : *list) clearFrame(*frame);
  const int status = ZQYRA_SDK_Utils_MetaBufPutEmpty(link.outQue->set(), list);
  ++link.returns;
  if (link.starved && link.starved.exchange(false)) ZQYRA_BaseLink_SendNewDataToSelf(link);
  reached(__LINE__);
  return status;
}

FrameList ZQYRA_BaseLink_GetPrevFullMetaBuf(Link &link, uint32_t most) {
  FrameList list{{}, most};
  if (link.inQue) {
    ZQYRA_SDK_Utils_MetaBufGetFull(link.inQue->set(), &list, kNoWait);
    ZQYRA_BaseLink_DebugFillMs(list, Mark::LeftInQueue);
  } else if (ZQYRA_SDK_Link_GetFullMetaBufs(link.prevLinkId, 0, &list) != 0) {
    list.numBufs = FATAL_REPORT(0);
  }
  return list;
}

int ZQYRA_BaseLink_InQuePutEmptyMetaBuf(Link &link, const FrameList &list) {
  for (Frame *frame : list) clearFrame(*frame);
  return ZQYRA_SDK_Utils_MetaBufPutEmpty(inSetOf(link), &list);
}

int ZQYRA_BaseLink_PutPrevEmptyMetaBuf(Link &link, FrameList &list) {
  if (link.inQue) return ZQYRA_BaseLink_InQuePutEmptyMetaBuf(link, list);
  return ZQYRA_SDK_Link_PutEmptyMetaBufs(link.prevLinkId, 0, &list);
}

// Null when the thread shall end.
Frame *waitForEmptyFrame(Link &link) {
  Frame *frame = nullptr;
  if (ZQYRA_SDK_Utils_MetaBufGetEmptyBuf(link.outQue->set(), &frame, 0, kNoWait) == 0) return frame;
  ZQYRA_BaseLink_SendNewDataToNext(link);  // It may not know yet of the frames that it is to give back.
  ZQYRA_SDK_Utils_MetaBufGetEmptyBuf(link.outQue->set(), &frame, 0, kForever);
  return frame;
}

int ZQYRA_BaseLink_MetaBuf_Clone(Link *link, Frame *source, Frame **out, uint32_t mode) {
  REQUIRE(link && source && out);
  if (mode != ZQYRA_SDK_CLONE_BORROW && mode != ZQYRA_SDK_CLONE_TAKE_FRAME) return REFUSE("Unknown mode[%u].\n", mode);
  Frame *const clone = waitForEmptyFrame(*link);
  REQUIRE(clone);
  copyFrame(*source, *clone, source->timed);
  for (uint32_t i = 0; i < clone->numData; ++i) {
    const uint32_t type = clone->data[i].type;
    if (mode == ZQYRA_SDK_CLONE_TAKE_FRAME && (type == ZQYRA_SDK_DATA_FRAME || type == ZQYRA_SDK_DATA_PRIVATE)) {
      source->data[i] = {};
    } else {
      clone->data[i].borrowed = 1;
    }
  }
  clone->cloned = 1;
  *out = clone;
  return 0;
}

int ZQYRA_BaseLink_MetaBuf_Release(Link *link, Frame *frame) {
  REQUIRE(link && frame);
  FrameList list = listOf(frame);
  return ZQYRA_SDK_Link_PutEmptyMetaBufs(link->header.linkId, 0, &list);
}

// A diff-inout link leaves half of its metabufs for clones, which would else wait for the very frames being cloned.
uint32_t mostFramesAtOnce(const Link &link) {
  const uint32_t usable = link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT) ? link.metabufNum / 2 : link.metabufNum;
  return std::min<uint32_t>(usable, ZQYRA_SDK_METABUF_MAX_BUFS);
}

}  // namespace

FramePool::FramePool(const std::string &name, uint32_t count, Memory &memory) : frames_(memory.array<Frame>(count)) {
  zqyra_sdk_metabuf_que_prm_s prm{1, count, {}, 1};
  copyName(prm.name, name.c_str());
  zqyra_sdk_metabuf_que_s *made = nullptr;
  need(ZQYRA_SDK_Utils_MetaBufCreate(&made, &prm) == 0);
  set_.reset(made);
  for (uint32_t i = 0; i < count; ++i) ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(made, &frames_[i]);
}

void offerQueues(zqyra_sdk_link_obj_s &header) {
  header.InQueGetEmptyCount = ZQYRA_BaseLink_InQueGetEmptyCount;
  header.InQueGetEmptyMetaBufs = ZQYRA_BaseLink_InQueGetEmptyMetaBuf;
  header.InQuePutFullMetaBufs = ZQYRA_BaseLink_InQuePutFullMetaBuf;
  header.GetFullMetaBufs = ZQYRA_BaseLink_OutQueGetFullMetaBuf;
  header.PutEmptyMetaBufs = ZQYRA_BaseLink_OutQuePutEmptyMetaBuf;
}

zqyra_sdk_metabuf_clone_s servicesOf(Link &link) {
  return {&link, ZQYRA_BaseLink_MetaBuf_Clone, ZQYRA_BaseLink_MetaBuf_Release};
}

// Only the task takes empty metabufs, so those that it counts are there when it takes them.
bool fetchFrames(Link &link, FrameList &frames) {
  zqyra_sdk_metabuf_que_s *const set = link.outQue->set();
  const uint32_t returnsSeen = link.returns;
  const uint32_t empty = ZQYRA_SDK_Utils_MetaBufGetQueCount(set, ZQYRA_SDK_METABUF_EMPTY_QUE);
  const uint32_t room = std::min(empty, mostFramesAtOnce(link));

  FrameList sources = ZQYRA_BaseLink_GetPrevFullMetaBuf(link, room);
  frames.numBufs = sources.numBufs;
  if (sources.numBufs > 0) {
    ZQYRA_SDK_Utils_MetaBufGetEmpty(set, &frames, 0, kNoWait);
    const bool timed = link.debugMetabuf;
    for (uint32_t i = 0; i < frames.numBufs; ++i) copyFrame(*sources.bufs[i], *frames.bufs[i], timed);
    ZQYRA_BaseLink_PutPrevEmptyMetaBuf(link, sources);
  }

  if (frames.numBufs < room) return false;
  if (room < empty) return true;
  link.starved = true;
  return link.returns != returnsSeen && link.starved.exchange(false);
}

void postProcess(Link &link, FrameList &list) {
  if (link.postProc) guarded([&] { link.postProc(&list); });
}

void putOut(Link &link, const FrameList &list) {
  for (const Frame *frame : list) ++(frame->cloned ? link.stat.sendCloned : link.stat.sendOrig);
  const std::lock_guard<NamedMutex> guard(link.outQueLock);
  ZQYRA_SDK_Utils_MetaBufPutFull(link.outQue->set(), &list);
}

void ZQYRA_BaseLink_InformDataOut(Link &link, FrameList list, bool notify) {
  postProcess(link, list);
  putOut(link, list);
  if (notify) ZQYRA_BaseLink_SendNewDataToNext(link);
}

// A full mailbox refuses these two commands, which does no harm: it holds others of their kind.

void ZQYRA_BaseLink_SendNewDataToNext(Link &link) {
  const uint32_t next = link.nextLinkId;
  if (next == ZQYRA_SDK_LINK_NONE) return;
  ++link.stat.cmdToNext;
  ZQYRA_SDK_Link_ControlLinkToLink(link.header.linkId, next, ZQYRA_SDK_LINK_CMD_NEW_DATA, nullptr, false);
}

void ZQYRA_BaseLink_SendNewDataToSelf(Link &link) {
  ++link.stat.cmdToSelf;
  ZQYRA_SDK_Link_SendCmd(link.header.linkId, ZQYRA_SDK_LINK_CMD_NEW_DATA);
}

}  // namespace yra::pipeline
