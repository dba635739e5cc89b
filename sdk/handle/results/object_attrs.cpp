// The attributes that later algorithms have found for a result's objects, which they name by id.
#include <cstring>

#include "sdk/handle/results/packing.h"

namespace yra::opu {

namespace {

using Object = zqyra_kmt_obj_info_t;

// Calls add(object, found) for each object that has room and each record of its id, up to the first failure.
template <class Found, class Add>
int forEachMatch(const Packing &packing, const RecordList<Found> *list, Add add) {
  for (uint32_t i = 0; list && i < packing.record.obj_num; ++i) {
    Object &object = packing.record.obj_ptr[i];
    for (const Found &found : *list) {
      if (const int status = found.obj_id == object.obj_id && hasRoomForAttr(object) ? add(object, found) : 0)
        return status;
    }
  }
  return 0;
}

int noRecord(const char *queue, Where where) {
  return OPU_FAIL_AT(where, kFailed, "Get base attr result from %s failed, status:%d", queue, kFailed);
}

int ZQYRA_OPU_Result_PackupPlateAttrResult(Packing &packing) {
  if (!packing.pools.plates.exists()) return 0;
  return forEachMatch(packing, packing.outputs.plates, [&, where = YRA_HERE](Object &object, const PlateOutput &found) {
    for (uint32_t i = 0; i < bounded(found.plateNum, std::size(found.plates)) && hasRoomForAttr(object); ++i) {
      auto *const taken = packing.take(packing.pools.plates, where);
      if (!taken) return noRecord("queObjBasee", where);
      zqyra_kmt_plate_t &plate = attach(object, *taken = {{}, found.plates[i].plate, {}}, ZQYRA_KMT_ATTR_PLATE).plate;
      plate.rect = packing.fromPixels(plate.rect);
    }
    return 0;
  });
}

int ZQYRA_OPU_Result_PackupRVFusionAttrResult(Packing &packing) {
  if (!packing.pools.fusionAttrs.exists()) return 0;
  return forEachMatch(
      packing, packing.outputs.fusion, [&, where = YRA_HERE](Object &object, const FusionOutput &found) {
        if (!found.valid) return 0;
        auto *const taken = packing.take(packing.pools.fusionAttrs, where);
        if (!taken) return kFailed;
        std::copy_n(found.words, std::size(found.words), attach(object, *taken = {}, ZQYRA_KMT_ATTR_RV_FUSION).words);
        return 0;
      });
}

const VoteCandidate *chosenText(const RecordList<VoteOutput> *votes, uint32_t id) {
  if (!votes) return nullptr;
  for (const VoteOutput &vote : *votes) {
    for (const VoteCandidate &candidate : vote.candidates)
      if (vote.obj_id == id && candidate.chosen == 1) return &candidate;
  }
  return nullptr;
}

int ZQYRA_OPU_Result_PackupTextAttrResult(Packing &packing) {
  if (!packing.pools.texts.exists()) return 0;
  return forEachMatch(packing, packing.outputs.texts, [&, where = YRA_HERE](Object &object, const TextOutput &found) {
    TextAttr *const text = packing.take(packing.pools.texts, where);
    if (!text) return noRecord("queTextAttrQue", where);
    text->attr = {{}, found.score, found.text_size, {found.words[0], found.words[1]}, text->text, {}};
    std::copy_n(found.text, kMaxTextLength, text->text);
    if (const VoteCandidate *const chosen = chosenText(packing.outputs.votes, object.obj_id)) {
      OPU_INFO_AT(where, "Get Vote result to add to cam_id:%d, obj_id:%d's attr here", packing.record.camera_id,
                  object.obj_id);
      const uint32_t length = std::min(chosen->length, kMaxTextLength);
      text->attr.score = chosen->score;
      text->attr.text_size = length * sizeof text->text[0];
      std::fill(std::copy_n(chosen->text, length, text->text), std::end(text->text), 0);
    }
    attach(object, text->attr, ZQYRA_KMT_ATTR_TEXT);
    return 0;
  });
}

int ZQYRA_OPU_Result_PackupMeasureAttrResult(Packing &packing) {
  if (!packing.pools.measures.exists()) return 0;
  return forEachMatch(packing, packing.outputs.measures, [&, where = YRA_HERE](Object &object, const auto &found) {
    auto *const taken = packing.take(packing.pools.measures, where);
    if (!taken) return noRecord("queMeasureAttrQue", where);
    attach(object, *taken = found, ZQYRA_KMT_ATTR_MEASURE);
    return 0;
  });
}

int ZQYRA_OPU_Result_PackupFeatureAttrResult(Packing &packing) {
  constexpr uint32_t kUnsupportedType = 2;
  if (!packing.pools.features.exists()) return 0;
  const auto add = [&, where = YRA_HERE](Object &object, const FeatureOutput &found) {
    if (!found.feature)
      return OPU_FAIL_AT(where, 0, "Obj %d feat(%p) is null or feature type(%d) not support!!", object.obj_id,
                         found.feature, found.featureType);
    if (found.featureType == kUnsupportedType)
      return OPU_FAIL_AT(where, 0, "feature type %d not support", found.featureType);
    OpenAttr *const attr = packing.take(packing.pools.features, where);
    if (!attr) return noRecord("queFeatureAttrQue", where);
    if (!copyFeature(packing.obj.memory, *attr, object, found.feature, found.size, found.description)) return kFailed;
    attach(object, attr->feature, ZQYRA_KMT_ATTR_FEATURE);
    return 0;
  };
  const int status = forEachMatch(packing, packing.outputs.cbir, add);
  return status != 0 ? status : forEachMatch(packing, packing.outputs.cbirHn, add);
}

}  // namespace

bool copyFeature(const Memory &memory, OpenAttr &to, const Object &object, const void *feature, uint32_t size,
                 const void *description) {
  if (!feature) size = 0;
  uint8_t *const data = memory.reserve(to.data, size);
  uint8_t *const details = memory.reserve(to.details, kFeatureDescriptionBytes);
  if (!data || !details) return false;
  if (feature) memcpy(data, feature, size);
  memset(details, 0, kFeatureDescriptionBytes);
  if (description) memcpy(details, description, kFeatureDescriptionBytes);
  to.feature = {{}, object.type, object.sub_type, data, size, details, object.rect, {}};
  return true;
}

int ZQYRA_OPU_Result_PackupObjAttrResult(Packing &packing) {
  static constexpr std::pair<const char *, int (*)(Packing &)> kPackers[] = {
      {"plate", ZQYRA_OPU_Result_PackupPlateAttrResult},     {"rv fusion", ZQYRA_OPU_Result_PackupRVFusionAttrResult},
      {"text", ZQYRA_OPU_Result_PackupTextAttrResult},       {"measure", ZQYRA_OPU_Result_PackupMeasureAttrResult},
      {"feature", ZQYRA_OPU_Result_PackupFeatureAttrResult},
  };
  int last = 0;
  for (const auto &[name, pack] : kPackers)
    if (const int status = pack(packing)) last = OPU_FAIL(status, "pack up %s attr failed, status:%d", name, status);
  return last;
}

}  // namespace yra::opu
