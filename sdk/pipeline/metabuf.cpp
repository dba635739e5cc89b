#include "sdk/pipeline/log.h"

#include "sdk/pipeline/metabuf.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "sdk/core/module_start.h"
#include "sdk/pipeline/owners.h"

using namespace yra::pipeline;

struct zqyra_sdk_metabuf_que_s : yra::ModuleObject {
  explicit zqyra_sdk_metabuf_que_s(const zqyra_sdk_metabuf_que_prm_s &prm)
      : fullQue(nameOf("%.127s_%s", prm.name, "fullQ"), prm.capacity, prm.queFlag) {
    yra::copyName(name, prm.name);
    for (uint32_t i = 0; i < prm.emptyQueCnt; ++i) {
      emptyQue.emplace_back(nameOf("%s_%s%2d", name, "emptyQ", i), prm.capacity, prm.queFlag);
    }
  }

  PointerQueue<Frame> fullQue;
  std::vector<PointerQueue<Frame>> emptyQue;
};

namespace {

constexpr size_t kHeaderSize = offsetof(Frame, time);

yra::Module<zqyra_sdk_metabuf_que_s> module("Module_MetaBuf", "ZQYRA_SDK_Utils_MetaBufPrintObjName");

void fill(FrameList &list, PointerQueue<Frame> &queue, uint32_t timeout) {
  const uint32_t wanted = std::min<uint32_t>(list.numBufs, ZQYRA_SDK_METABUF_MAX_BUFS);
  for (list.numBufs = 0; list.numBufs < wanted;) {
    Frame *const frame = queue.take(timeout);
    if (!frame) return;
    append(list, frame);
  }
}

}  // namespace

int ZQYRA_SDK_Utils_MetaBufInit(void) {
  return yra::startModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_MetaBufDeInit(void) {
  return yra::stopModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_MetaBufCreate(zqyra_sdk_metabuf_que_s **out, const zqyra_sdk_metabuf_que_prm_s *prm) {
  REQUIRE(out && prm && prm->emptyQueCnt > 0 && module.started());
  return guarded([&] {
    *out = makeOnHeap<zqyra_sdk_metabuf_que_s>(*prm).release();
    module.add(*out);
    return 0;
  });
}

int ZQYRA_SDK_Utils_MetaBufDelete(zqyra_sdk_metabuf_que_s *set) {
  REQUIRE(set);
  module.remove(set);
  yra::heapDelete(set);
  return 0;
}

uint32_t ZQYRA_SDK_Utils_MetaBufGetQueCount(zqyra_sdk_metabuf_que_s *set, uint32_t which) {
  if (!set) return FATAL_REPORT(0);
  return which == ZQYRA_SDK_METABUF_FULL_QUE ? set->fullQue.count() : set->emptyQue[0].count();
}

uint32_t ZQYRA_SDK_Utils_MetaBufGetEmptyQueMaxLen(zqyra_sdk_metabuf_que_s *set) {
  return set ? set->emptyQue[0].capacity() : FATAL_REPORT(0);
}

int ZQYRA_SDK_Utils_MetaBufGetEmpty(zqyra_sdk_metabuf_que_s *set, FrameList *list, uint32_t emptyQueIdx,
                                    uint32_t timeout) {
  REQUIRE(set && list && emptyQueIdx < set->emptyQue.size());
  fill(*list, set->emptyQue[emptyQueIdx], timeout);
  for (Frame *frame : *list) frame->emptyQueIdx = emptyQueIdx;
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufGetEmptyBuf(zqyra_sdk_metabuf_que_s *set, Frame **out, uint32_t emptyQueIdx,
                                       uint32_t timeout) {
  REQUIRE(out);
  FrameList list = listOf(nullptr);
  ZQYRA_SDK_Utils_MetaBufGetEmpty(set, &list, emptyQueIdx, timeout);
  *out = list.bufs[0];
  return *out ? 0 : -1;
}

int ZQYRA_SDK_Utils_MetaBufGetFull(zqyra_sdk_metabuf_que_s *set, FrameList *list, uint32_t timeout) {
  REQUIRE(set && list);
  fill(*list, set->fullQue, timeout);
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufPutEmpty(zqyra_sdk_metabuf_que_s *set, const FrameList *list) {
  REQUIRE(set && list && list->numBufs <= ZQYRA_SDK_METABUF_MAX_BUFS);
  int status = 0;
  for (Frame *frame : *list) status |= ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(set, frame);
  return status;
}

int ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(zqyra_sdk_metabuf_que_s *set, Frame *buf) {
  REQUIRE(set && buf && buf->emptyQueIdx < set->emptyQue.size());
  REQUIRE(set->emptyQue[buf->emptyQueIdx].put(buf));
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufPutFull(zqyra_sdk_metabuf_que_s *set, const FrameList *list) {
  REQUIRE(set && list && list->numBufs <= ZQYRA_SDK_METABUF_MAX_BUFS);
  for (Frame *frame : *list) REQUIRE(frame && set->fullQue.put(frame));
  return 0;
}

int ZQYRA_SDK_Utils_MetaBufAddAlgTime(Frame *buf, uint32_t entry, const zqyra_sdk_alg_time_s *time) {
  REQUIRE(buf && time && entry < ZQYRA_SDK_METABUF_MAX_DATA);
  buf->time[entry].algTime += time->algTime;
  buf->time[entry].algCount += time->algCount;
  buf->time[entry].algCountAlt += time->algCountAlt;
  return 0;
}

namespace yra::pipeline {

void *findData(const Frame &frame, uint32_t type) {
  for (uint32_t i = 0; i < frame.numData; ++i) {
    if (frame.data[i].type == type) return frame.data[i].pData;
  }
  return nullptr;
}

void copyFrame(const Frame &from, Frame &to, bool timed) {
  const uint32_t home = to.emptyQueIdx;
  memcpy(&to, &from, timed && from.timed ? sizeof to : kHeaderSize);
  to.nextPending = nullptr;
  to.emptyQueIdx = home;
  to.timed = timed;
}

void releaseData(Frame &frame) {
  for (uint32_t i = 0; i < frame.numData; ++i) {
    const zqyra_sdk_metabuf_data_s &data = frame.data[i];
    if (data.release && !data.borrowed) guarded([&] { data.release(data.type, data.pData, data.releaseCtx); });
  }
}

void clearFrame(Frame &frame) {
  const uint32_t home = frame.emptyQueIdx;
  memset(&frame, 0, frame.timed ? sizeof frame : kHeaderSize);
  frame.emptyQueIdx = home;
}

}  // namespace yra::pipeline
