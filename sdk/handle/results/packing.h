// The making of one result, on the host link's thread.
#pragma once

#include "sdk/handle/grid.h"
#include "sdk/handle/handle.h"

namespace yra::opu {

// The data entries that results are made from; null for those that a frame does not have.
struct AlgOutputs {
  const zqyra_sdk_od_yra_cnn_result_s *detections;
  const OdOutput *od;
  const MovOutput *mov;
  const TrackList *tracks;
  const OtOutput *ot;
  const SceneAnalysisOutput *tba, *faoa;
  const RecordList<PlateOutput> *plates;
  const RecordList<FusionOutput> *fusion;
  const RecordList<TextOutput> *texts;
  const RecordList<VoteOutput> *votes;
  const RecordList<zqyra_kmt_attr_measure_t> *measures;
  const RecordList<FeatureOutput> *cbir, *cbirHn;

  // A later entry of a type replaces an earlier one, but the application's detections stay before the detector's.
  void note(const zqyra_sdk_metabuf_data_s &entry);
};

struct Packing {
  Obj &obj;
  Pools &pools;
  const Channel &channel;
  Frame &frame;
  Result &result;
  zqyra_kmt_result_t &record;
  AlgOutputs outputs{};
  Stock<BaseAttr> baseAttrs{};  // every detection needs one of each, so they are taken together
  Stock<OutlineAttr> outlines{};

  Extent picture() const { return extentOf(frame.pic_v2); }
  // Into the coordinates that the application has chosen.
  zqyra_rect_tag fromPixels(zqyra_rect_tag rect) const;
  zqyra_rect_tag fromGrid(zqyra_rect_tag rect) const;

  // A record that goes back when the result is released. While its pool is empty this waits for the application to
  // release another result, and answers null when no such release can come.
  template <class Record>
  Record *take(Pool<Record> &pool, Where where) {
    if (Record *const taken = frame.findings.take(pool, kNoWait)) return taken;
    OPU_WARN_AT(where, "there is no available mem in queue");
    while (releaseCanCome())
      if (Record *const taken = frame.findings.take(pool, 100)) return taken;
    return frame.findings.take(pool, kNoWait);
  }

  template <class Record>
  Record *take(Pool<Record> &pool, Stock<Record> &stock, Where where) {
    return stock.empty() ? take(pool, where) : stock.takeLast();
  }

  bool releaseCanCome() const;
};

inline bool hasRoomForAttr(const zqyra_kmt_obj_info_t &object) {
  return object.attr_num < ZQYRA_KMT_MAX_OBJ_ATTRS;
}

// Gives an attribute its head and hangs it on an object that has room for it.
template <class Attr>
Attr &attach(zqyra_kmt_obj_info_t &object, Attr &attr, uint32_t type) {
  attr.head = {sizeof attr, type};
  object.attr_data[object.attr_num++] = &attr.head;
  return attr;
}

// Each step goes on from what the one before has left, also after its failure.
int ZQYRA_OPU_Result_PackupDetectResult(Packing &packing, const zqyra_sdk_metabuf_s &metabuf);
int ZQYRA_OPU_Result_PackupAlertResult(Packing &packing);
int ZQYRA_OPU_Result_PackupObjAttrResult(Packing &packing);

// The attributes that only the objects of alerts have.
int ZQYRA_OPU_Result_PackUpAlertAttrResult(Packing &packing, const zqyra_kmt_obj_info_t &from,
                                           zqyra_kmt_obj_info_t &to);
int ZQYRA_OPU_Result_PackupTBATrajInfoAttrResult(Packing &packing);

// Copies a feature and its description into an attribute's own blocks. False when there is no memory.
bool copyFeature(const Memory &memory, OpenAttr &to, const zqyra_kmt_obj_info_t &object, const void *feature,
                 uint32_t size, const void *description);

}  // namespace yra::opu
