#include "sdk/handle/results/packing.h"

#include "sdk/handle/results/results.h"

namespace yra::opu {

namespace {

template <class T>
void assign(const T *&output, const void *data) {
  output = static_cast<const T *>(data);
}

bool hasPicture(const zqyra_sdk_metabuf_s &metabuf) {
  return std::any_of(metabuf.data, metabuf.data + metabuf.numData,
                     [](const zqyra_sdk_metabuf_data_s &entry) { return entry.type == ZQYRA_SDK_DATA_FRAME; });
}

void beginResult(const Pools &pools, Result &result, Frame &frame) {
  result.frame = &frame;
  result.scene = {sizeof result.scene, 0, {}};
  zqyra_kmt_result_t &record = result.record = {};
  record.size = offsetof(zqyra_kmt_result_t, ext_obj_num);
  record.alert_info_ptr = result.alerts.get();
  record.obj_ptr = result.objects.get();
  record.camera_id = frame.pic.image_info.camera_id;
  record.frame_id = frame.pic.index;
  record.pic = &frame.pic_v2;
  record.timestamp_low = frame.pic.timestamp_low;
  record.timestamp_hight = frame.pic.timestamp_hight;
  if (pools.heatMaps.exists() || pools.sceneObjects.exists()) record.scene_info_ptr = &result.scene;
}

void fill(Packing &packing, const zqyra_sdk_metabuf_s &metabuf, Where where) {
  for (uint32_t i = 0; i < metabuf.numData; ++i) packing.outputs.note(metabuf.data[i]);
  if (const int status = ZQYRA_OPU_Result_PackupDetectResult(packing, metabuf))
    OPU_ERR_AT(where, "Packup detect result failed, status:%d", status);
  if (const int status = ZQYRA_OPU_Result_PackupAlertResult(packing))
    OPU_ERR_AT(where, "Packup alert result failed, status:%d", status);
  if (const int status = ZQYRA_OPU_Result_PackupObjAttrResult(packing))
    OPU_ERR_AT(where, "Packup alert result failed, status:%d", status);
  ZQYRA_OPU_Debug_PrintResult(packing.obj, packing.result);
  ZQYRA_OPU_Debug_StatisticFrames(packing.obj, packing.frame, FrameEvent::kProcessed);
}

// Once the result is in the queue, the frame may be released and used again at any moment.
int queueResult(const Channel &channel, Frame &frame, const zqyra_sdk_metabuf_s &metabuf, Where where) {
  Obj &obj = *channel.obj;
  Pools &pools = *obj.pools;
  if (!hasPicture(metabuf)) return OPU_FAIL_AT(where, kBadParam, "No image v1 result in metabuf list!");
  if (pools.results.empty()) OPU_WARN_AT(where, "there is no idle queue");
  Result *const result = pools.results.take();
  if (!result) return OPU_FAIL_AT(where, kFailed, "Get result from idle queue failed, status:%d", kFailed);
  beginResult(pools, *result, frame);
  if (!channel.deleting) {
    Packing packing{obj, pools, channel, frame, *result, result->record};
    guarded([&] { fill(packing, metabuf, where); });
  }
  frame.messages.giveBack();
  pools.waiting.put(result);
  return 0;
}

}  // namespace

void AlgOutputs::note(const zqyra_sdk_metabuf_data_s &entry) {
  if (!entry.pData) return;
  switch (entry.type) {
    case ZQYRA_SDK_DATA_OD_YRA_CNN:
      return assign(detections, detections ? detections : entry.pData);
    case ZQYRA_SDK_DATA_OT_YRA_CNN:
      return assign(tracks, entry.pData);
    case kDataOd:
      return assign(od, entry.pData);
    case kDataOdMov:
      return assign(mov, entry.pData);
    case kDataOt:
      return assign(ot, entry.pData);
    case kDataTba:
      return assign(tba, entry.pData);
    case kDataFaoa:
      return assign(faoa, entry.pData);
    case kDataPlates:
      return assign(plates, entry.pData);
    case kDataRvFusion:
      return assign(fusion, entry.pData);
    case kDataText:
      return assign(texts, entry.pData);
    case kDataVote:
      return assign(votes, entry.pData);
    case kDataMeasure:
      return assign(measures, entry.pData);
    case kDataCbir:
      return assign(cbir, entry.pData);
    case kDataCbirHn:
      return assign(cbirHn, entry.pData);
  }
}

zqyra_rect_tag Packing::fromPixels(zqyra_rect_tag rect) const {
  if (obj.usesGrid()) ZQYRA_OPU_RectScale(rect, picture(), kGrid);
  return rect;
}

zqyra_rect_tag Packing::fromGrid(zqyra_rect_tag rect) const {
  if (!obj.usesGrid()) ZQYRA_OPU_RectScale(rect, kGrid, picture());
  return rect;
}

// A synchronous caller waits for this very frame, and so does whoever deletes the channel.
bool Packing::releaseCanCome() const {
  return !obj.isSync() && !channel.deleting && pools.results.available() + 1 < pools.results.depth();
}

int ZQYRA_OPU_PackUpResult(void *channel, zqyra_sdk_metabuf_s *metabuf) {
  if (!channel || !metabuf) return OPU_FAIL(kBadParam, "hndl(%p) or metabuf(%p) is NULL!", channel, ptr(metabuf));
  Obj &obj = *static_cast<Channel *>(channel)->obj;
  Frame *const frame = obj.pools->inFlight.claim(metabuf->cameraId, metabuf->frameId);
  if (!frame) return OPU_FAIL(kBadParam, "CID:%d FID:%d is not in the pipeline", metabuf->cameraId, metabuf->frameId);
  frame->pic_v2.private_data = frame->private_data;  // The last algorithm is done with the picture.
  const int status = queueResult(*static_cast<Channel *>(channel), *frame, *metabuf, YRA_HERE);
  if (status != 0) releaseFrame(obj, *frame, nullptr);

  if (obj.isSync()) {
    if (--obj.sync.unpacked == 0) ZQYRA_SDK_Osa_SemPost(obj.sync.packed);
  } else if (const zqyra_kmt_cb_info_t done = obj.processDone.get(); status == 0 && done.func.process_done) {
    guarded([&] { done.func.process_done(done.user_data); });
  }
  return status;
}

}  // namespace yra::opu
