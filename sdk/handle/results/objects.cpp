// The objects of a result: which algorithm's they are, and their records and base attributes.
#include "algutils/include/numbers.h"
#include "sdk/handle/obj_types.h"
#include "sdk/handle/results/packing.h"

namespace yra::opu {

namespace {

using Object = zqyra_kmt_obj_info_t;

int32_t percentOf(float conf) {
  return saturate<int32_t>(conf * 100.0);
}

// The rest of the record is cleared.
template <class Found>
void describe(const Packing &packing, Object &object, uint32_t id, const Found &found) {
  object = {};
  object.size = sizeof object;
  object.obj_id = id;
  object.rect = packing.fromPixels(found.rect);
  object.type = ZQYRA_OPU_Result_ConvObjType(found.type);
  object.conf = percentOf(found.conf);
  object.sub_type = found.sub_type;
}

// Null when the result is full.
Object *nextObject(const Packing &packing, Where where) {
  if (packing.record.obj_num < packing.obj.resultObjNum) return &packing.record.obj_ptr[packing.record.obj_num];
  OPU_WARN_AT(where, "object number lager than max(%d)", packing.obj.resultObjNum);
  return nullptr;
}

struct BaseWords {
  uint32_t state, move, in_out;
};

// The form of the attribute follows the object's type.
int addBaseAttr(Packing &packing, Object &object, BaseWords words, bool fromSceneAnalysis, Where where) {
  BaseAttr *const taken = packing.take(packing.pools.baseAttrs, packing.baseAttrs, where);
  if (!taken) return OPU_FAIL_AT(where, kFailed, "Get base attr result from queObjBasee failed, status:%d", kFailed);
  BaseAttr &attr = *taken;
  const auto [state, move, in_out] = words;
  switch (object.type) {
    case 1:
      attach(object, attr.full = {{}, {}, object.rect, state, move, 1, in_out, 0, {}}, ZQYRA_KMT_ATTR_BASE_TYPE1);
      break;
    case 2:
    case 17:
      attach(object, attr.full = {{}, {}, object.rect, state, move, 1, 0, in_out, {}},
             object.type == 2 ? ZQYRA_KMT_ATTR_BASE_TYPE2 : ZQYRA_KMT_ATTR_BASE_TYPE17);
      break;
    case 8:
      attach(object, attr.brief = {{}, object.rect, state, move, 1, {}}, ZQYRA_KMT_ATTR_BASE_TYPE8);
      break;
    default:
      attach(object, attr.other = {{}, state, move, fromSceneAnalysis ? in_out : 0, {}}, ZQYRA_KMT_ATTR_BASE_OTHER);
  }
  return 0;
}

int addCustomAttr(Packing &packing, Object &object, int8_t light, uint8_t imageType, Where where) {
  if (!packing.pools.customAttrs.exists()) return 0;
  auto *const taken = packing.take(packing.pools.customAttrs, where);
  if (!taken)
    return OPU_FAIL_AT(where, kFailed, "Get custom attr result from queCustomAttrQue failed, status:%d", kFailed);
  attach(object, *taken = {{}, light, imageType, {}}, ZQYRA_KMT_ATTR_CUSTOM);
  return 0;
}

void copyOutline(const Packing &packing, const zqyra_alg_polygon_attr_t &from, OutlineAttr &to) {
  to.attr = {{}, packing.fromPixels(from.rect), from.type, from.sub_type, from.score, {}, &to.polygon, {}, 0, {}};
  std::copy_n(from.reserved0, std::size(to.attr.reserved1), to.attr.reserved1);
  to.attr.extra = static_cast<uint32_t>(from.reserved1[1]);
  to.polygon = {};
  if (!from.polygon) return;
  to.polygon.point_num = bounded(from.polygon->point_num, ZQYRA_KMT_MAX_POLYGON_POINTS);
  std::copy_n(from.polygon->points, to.polygon.point_num, to.polygon.points);
  if (packing.obj.usesGrid()) scalePolygon(to.polygon, packing.picture(), kGrid);
}

int ZQYRA_OPU_Result_PackupInstanceSegAttrResult(Packing &packing, Object &object, const zqyra_alg_attr_list_t *list) {
  if (!packing.pools.outlines.exists() || !list || list->struct_type != ZQYRA_ALG_STRUCT_ATTR_LIST) return 0;
  for (uint32_t i = 0; i < bounded(list->count, std::size(list->attrs)) && hasRoomForAttr(object); ++i) {
    const uint32_t type =
        list->attrs[i] ? static_cast<const zqyra_alg_struct_head_t *>(list->attrs[i])->struct_type : 0;
    if (type != ZQYRA_ALG_STRUCT_POLYGON_ATTR) {
      OPU_WARN("attr type %d not support", type);
      continue;
    }
    OutlineAttr *const outline = packing.take(packing.pools.outlines, packing.outlines, YRA_HERE);
    if (!outline)
      return OPU_FAIL(kFailed, "Get instance segmentation attr result from queInstanceSegAttrQue failed, status:%d",
                      kFailed);
    copyOutline(packing, *static_cast<const zqyra_alg_polygon_attr_t *>(list->attrs[i]), *outline);
    attach(object, outline->attr, ZQYRA_KMT_ATTR_INSTANCE_SEG);
  }
  return 0;
}

// Serves the outputs of all three detectors.
template <class Output>
int packDetections(Packing &packing, const Output &output, Where where) {
  constexpr bool kHasOutlines = std::is_same_v<Output, zqyra_sdk_od_yra_cnn_result_s>;
  const uint32_t count = bounded(output.count, std::size(output.objects));
  const uint32_t kept = std::min(count, packing.obj.resultObjNum);
  packing.frame.findings.takeAhead(packing.pools.baseAttrs, kept, packing.baseAttrs);
  if (kHasOutlines) packing.frame.findings.takeAhead(packing.pools.outlines, kept, packing.outlines);
  for (uint32_t i = 0; i < count; ++i) {
    const auto &found = output.objects[i];
    Object *const object = nextObject(packing, where);
    if (!object) break;
    describe(packing, *object, found.obj_id, found);
    if (const int status = addBaseAttr(packing, *object, {0, found.outsideRegion, 1}, false, where)) return status;
    if constexpr (kHasOutlines) {
      if (const int status = ZQYRA_OPU_Result_PackupInstanceSegAttrResult(packing, *object, found.attrs))
        OPU_ERR_AT(where, "pack up instance segmentation result failed, status:%d", status);
    }
    ++packing.record.obj_num;
  }
  return 0;
}

int ZQYRA_OPU_Result_PackupOdCnnResult(Packing &packing, const zqyra_sdk_od_yra_cnn_result_s &output) {
  const int status = packDetections(packing, output, YRA_HERE);
  return status == 0 ? 0 : OPU_FAIL(status, "Pack up od yra cnn result failed, status:%d", status);
}

int ZQYRA_OPU_Result_PackupODResult(Packing &packing, const OdOutput &output) {
  const int status = packDetections(packing, output, YRA_HERE);
  return status == 0 ? 0 : OPU_FAIL(status, "Pack up od result failed, status:%d", status);
}

int ZQYRA_OPU_Result_PackupMOVResult(Packing &packing, const MovOutput &output) {
  const int status = packDetections(packing, output, YRA_HERE);
  return status == 0 ? 0 : OPU_FAIL(status, "Pack up od mov result failed, status:%d", status);
}

int ZQYRA_OPU_Result_PackupTrackResult(Packing &packing, Track *const *first, Track *const *last) {
  for (; first != last; ++first) {
    if (!*first) continue;
    const Track &track = **first;
    Object *const object = nextObject(packing, YRA_HERE);
    if (!object) break;
    describe(packing, *object, track.id, track);
    object->state = ZQYRA_OPU_ConvObjState(track.state);
    if (const int status = addBaseAttr(packing, *object, {track.state, track.move, track.in_out}, false, YRA_HERE))
      return status;
    if (const int status = addCustomAttr(packing, *object, track.light, track.image_type, YRA_HERE)) return status;
    ++packing.record.obj_num;
  }
  return 0;
}

int ZQYRA_OPU_Result_PackupTrackResultFromTBA(Packing &packing, const SceneAnalysisOutput &tba) {
  const zqvis_pic_v2_tag &picture = packing.frame.pic_v2;
  for (const Object &track : tba.tracks) {
    Object *const object = nextObject(packing, YRA_HERE);
    if (!object) break;
    *object = {sizeof *object,
               track.obj_id,
               packing.fromGrid(track.rect),
               track.type,
               track.state,
               track.conf,
               track.sub_type,
               {},
               0,
               {}};
    const auto of = [&](const uint32_t *words) { return words ? words[&track - tba.tracks.records] : 0; };
    if (const int status = addBaseAttr(packing, *object, {of(tba.state), of(tba.move), of(tba.in_out)}, true, YRA_HERE))
      return status;
    if (const int status = addCustomAttr(packing, *object, picture.light, picture.image_type, YRA_HERE)) return status;
    ++packing.record.obj_num;
  }
  return 0;
}

// Beside tracks, the moving objects go into the scene information.
int packMovingObjects(Packing &packing, const MovOutput &mov, Where where) {
  SceneObjects *const scene = packing.take(packing.pools.sceneObjects, where);
  if (!scene) return OPU_FAIL_AT(where, kFailed, "Get output od queue failed, status:%d", kFailed);
  const uint32_t count = bounded(mov.count, std::min<size_t>(std::size(mov.objects), packing.obj.resultObjNum));
  scene->entry = {{sizeof scene->entry, ZQYRA_KMT_SCENE_MOVING_OBJECTS}, scene->objects.get(), count, {}};
  for (uint32_t i = 0; i < count; ++i) describe(packing, scene->objects[i], mov.objects[i].obj_id, mov.objects[i]);
  packing.result.scene.entries[packing.result.scene.entry_num++] = &scene->entry.head;
  OPU_INFO_AT(where, "Packup od_mov result: %d objs of CID %d FID:%d ", count, packing.record.camera_id,
              packing.record.frame_id);
  return 0;
}

enum class Source { kDetections, kTracks, kSceneAnalysisTracks };

// Reads the frame's entries in the order of the pipeline, up to the one that the configuration names as the output.
Source chooseSource(const zqyra_opu_cfg_s &cfg, const zqyra_sdk_metabuf_s &metabuf, AlgOutputs &seen) {
  const auto isTracked = [&] { return seen.tracks || seen.ot; };
  const auto fromTba = [&] { return seen.tba && cfg.tba.output_obj_from_tba == 1; };
  const bool tracksByDefault = !cfg.od_cnn_mov.is_output && !cfg.od_yra_cnn.is_output && !cfg.tba.output_obj_from_tba;
  for (uint32_t i = 0; i < metabuf.numData; ++i) {
    seen.note(metabuf.data[i]);
    if ((seen.mov && cfg.od_cnn_mov.is_output == 1) || (seen.detections && cfg.od_yra_cnn.is_output == 1)) break;
    if ((tracksByDefault && isTracked()) || (fromTba() && (seen.tba->tracks.records || isTracked()))) break;
  }
  if (!isTracked()) return Source::kDetections;
  return fromTba() && seen.tba->tracks.records ? Source::kSceneAnalysisTracks : Source::kTracks;
}

int packChosenDetections(Packing &packing, const AlgOutputs &seen, Where where) {
  const zqyra_opu_cfg_s &cfg = packing.obj.cfg;
  if (seen.mov && cfg.od_cnn_mov.is_output == 1) return ZQYRA_OPU_Result_PackupMOVResult(packing, *seen.mov);
  if (seen.detections && cfg.od_yra_cnn.is_output == 1)
    return ZQYRA_OPU_Result_PackupOdCnnResult(packing, *seen.detections);
  if (seen.od && cfg.od.is_output == 1) return ZQYRA_OPU_Result_PackupODResult(packing, *seen.od);
  if (!cfg.od_cnn_mov.is_output && !cfg.od_yra_cnn.is_output && !cfg.od.is_output)
    OPU_WARN_AT(where, "No track result");
  return 0;
}

int packTracks(Packing &packing, const AlgOutputs &seen) {
  if (seen.tracks) return ZQYRA_OPU_Result_PackupTrackResult(packing, seen.tracks->begin(), seen.tracks->end());
  Track *const *const tracks = seen.ot->tracks;
  return ZQYRA_OPU_Result_PackupTrackResult(packing, tracks,
                                            tracks + bounded(seen.ot->count, std::size(seen.ot->tracks)));
}

}  // namespace

int ZQYRA_OPU_Result_PackupDetectResult(Packing &packing, const zqyra_sdk_metabuf_s &metabuf) {
  AlgOutputs seen{};
  const Source source = chooseSource(packing.obj.cfg, metabuf, seen);
  if (source == Source::kDetections) return packChosenDetections(packing, seen, YRA_HERE);
  if (source == Source::kTracks) {
    if (const int status = packTracks(packing, seen))
      return OPU_FAIL(status, "Pack up track result failed, status:%d", status);
  } else if (const int status = ZQYRA_OPU_Result_PackupTrackResultFromTBA(packing, *seen.tba)) {
    return OPU_FAIL(status, "Pack up track result from tba failed, status:%d", status);
  }
  if (seen.mov && packing.pools.sceneObjects.exists()) {
    if (const int status = packMovingObjects(packing, *seen.mov, YRA_HERE)) return status;
  }
  const zqyra_kmt_result_t &record = packing.record;
  OPU_INFO("Packup %d objs of CID %d FID:%d ", record.obj_num, record.camera_id, record.frame_id);
  return 0;
}

}  // namespace yra::opu
