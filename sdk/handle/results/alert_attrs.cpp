// The attributes that only the objects of alerts have. "output_attr_type" says which of them have a pool.
#include <cstring>

#include "sdk/handle/results/packing.h"

namespace yra::opu {

namespace {

using Object = zqyra_kmt_obj_info_t;

template <class Attr>
const Attr &as(const zqyra_kmt_attr_t &head) {
  return reinterpret_cast<const Attr &>(head);
}

int ZQYRA_OPU_Result_PackUpAlarmFilterInfoAttrResult(const Memory &, const zqyra_kmt_attr_t &from, OpenAttr &to,
                                                     Object &object) {
  const auto &attr = attach(object, to.alarmFilter = as<zqyra_kmt_attr_alarm_filter_t>(from), from.type);
  OPU_INFO(
      "Add alarm filter attr to obj_id:%d, attr_idx:%d status:%d similarity:%.6f db_id:%u id:%u obj_type:%d "
      "sub_type:%d",
      object.obj_id, object.attr_num - 1, attr.status, attr.similarity, attr.db_id, attr.id, attr.obj_type,
      attr.sub_type);
  return 0;
}

int ZQYRA_OPU_Result_PackUpObjFeatureAttrResult(const Memory &memory, const zqyra_kmt_attr_t &from, OpenAttr &to,
                                                Object &object) {
  const auto &found = as<zqyra_kmt_attr_feature_t>(from);
  if (!copyFeature(memory, to, object, found.feature, found.feature_size, found.description)) return kFailed;
  attach(object, to.feature, from.type);
  OPU_INFO("Add feature attribute to alert obj, , obj_id: %d", object.obj_id);
  return 0;
}

int ZQYRA_OPU_Result_PackUpAlertQbicAttrResult(const Memory &memory, const zqyra_kmt_attr_t &from, OpenAttr &to,
                                               Object &object) {
  constexpr uint64_t kEntryBytes = 64;
  const zqyra_kmt_qbic_result_t *const found = as<zqyra_kmt_attr_qbic_t>(from).result;
  if (!found) return kBadParam;
  const uint32_t count = found->entries ? std::max(found->entry_num, 0) : 0;
  uint8_t *const entries = memory.reserve(to.data, count * kEntryBytes);
  if (!entries || !memory.reserve(to.details, sizeof *found)) return kFailed;
  if (count > 0) memcpy(entries, found->entries, count * kEntryBytes);
  auto *const result = new (to.details.get()) zqyra_kmt_qbic_result_t(*found);
  result->entry_num = count;
  result->entries = entries;
  attach(object, to.qbic = {{}, result}, from.type);
  OPU_INFO("Add QbicRes attribute to alert obj, obj_id: %d", object.obj_id);
  return 0;
}

int packUpCargo(const Memory &, const zqyra_kmt_attr_t &from, OpenAttr &to, Object &object) {
  attach(object, to.cargo = as<zqyra_kmt_attr_cargo_t>(from), from.type);
  OPU_INFO("Add %s cargo attr to obj_id:%d, attr_idx:%d state:%d",
           from.type == ZQYRA_KMT_ATTR_SHIP_CARGO ? "ship" : "vehicle", object.obj_id, object.attr_num - 1,
           to.cargo.state);
  return 0;
}

struct Kind {
  uint32_t type;
  const char *name;
  int (*pack)(const Memory &memory, const zqyra_kmt_attr_t &from, OpenAttr &to, Object &object);
};

constexpr Kind kKinds[] = {
    {ZQYRA_KMT_ATTR_ALARM_FILTER, "obj alarm filter", ZQYRA_OPU_Result_PackUpAlarmFilterInfoAttrResult},
    {ZQYRA_KMT_ATTR_FEATURE, "obj feature", ZQYRA_OPU_Result_PackUpObjFeatureAttrResult},
    {ZQYRA_KMT_ATTR_QBIC, "obj qbic", ZQYRA_OPU_Result_PackUpAlertQbicAttrResult},
    {ZQYRA_KMT_ATTR_SHIP_CARGO, "ship cargo", packUpCargo},
    {ZQYRA_KMT_ATTR_VEHICLE_CARGO, "vehicle cargo", packUpCargo},
};

int pack(Packing &packing, const Kind &kind, const zqyra_kmt_attr_t &from, Object &object) {
  Pool<OpenAttr> *const pool = ZQYRA_OPU_GetTBAAttrInfoQue(packing.pools, kind.type);
  if (!pool) return OPU_FAIL(kBadParam, "tba output attribute que(%d) not found!", kind.type);
  OpenAttr *const attr = packing.take(*pool, YRA_HERE);
  if (!attr) return OPU_FAIL(kFailed, "Get memory from queue failed,status:%d", kFailed);
  return kind.pack(packing.obj.memory, from, *attr, object);
}

const zqyra_kmt_attr_t *findAttr(const Object &object, uint32_t type) {
  for (uint32_t i = 0; i < bounded(object.attr_num, ZQYRA_KMT_MAX_OBJ_ATTRS); ++i)
    if (object.attr_data[i] && object.attr_data[i]->type == type) return object.attr_data[i];
  return nullptr;
}

struct Trajectory {
  const zqyra_point_tag *points = nullptr;
  const zqyra_kmt_wide_point_t *sizes = nullptr;
  uint32_t count = 0;
  bool onGrid = false;
};

Trajectory findTrajectory(const Packing &packing, uint32_t id) {
  const AlgOutputs &outputs = packing.outputs;
  const bool fromTba = packing.obj.cfg.tba.output_obj_from_tba == 1;
  if (fromTba ? !outputs.tba || !outputs.tba->tracks.records : !outputs.tracks->records) {
    OPU_INFO("Pack up traj info attr failed for ot obj_info is null");
  } else if (fromTba) {
    for (const Object &track : outputs.tba->tracks) {
      const zqyra_kmt_attr_t *const head = track.obj_id == id ? findAttr(track, ZQYRA_KMT_ATTR_TRAJECTORY) : nullptr;
      if (!head) continue;
      const auto &found = as<zqyra_kmt_attr_trajectory_t>(*head);
      return {found.center_point, found.size, found.point_num, true};
    }
  } else {
    for (const Track *const track : *outputs.tracks)
      if (track && track->id == id) return {track->trajectoryPoints, track->trajectorySizes, track->trajectoryNum};
  }
  return {};
}

// The copy is converted, not the algorithm's record, which another alert of the same object reads again.
int ZQYRA_OPU_Result_GetTrajInfo(Packing &packing, Pool<OpenAttr> &pool, Object &object) {
  if (!hasRoomForAttr(object) || findAttr(object, ZQYRA_KMT_ATTR_TRAJECTORY)) return 0;
  const Trajectory found = findTrajectory(packing, object.obj_id);
  if (!found.points || !found.sizes || found.count == 0) return 0;
  OpenAttr *const attr = packing.take(pool, YRA_HERE);
  if (!attr) return OPU_FAIL(kFailed, "Get attr memory from queue failed, status:%d", kFailed);
  const Obj &obj = packing.obj;
  const int32_t configured = obj.cfg.ot_yra_cnn.max_trajectory_num;
  const uint32_t room = configured >= 1 && configured <= 100 ? configured : 100, count = std::min(found.count, room);
  auto *const points = reinterpret_cast<zqyra_point_tag *>(obj.memory.reserve(attr->data, room * sizeof *found.points));
  if (!points) return OPU_FAIL(kFailed, "ALLoc center_point memory failed");
  auto *const sizes =
      reinterpret_cast<zqyra_kmt_wide_point_t *>(obj.memory.reserve(attr->details, room * sizeof *found.sizes));
  if (!sizes) return OPU_FAIL(kFailed, "ALLoc size memory failed");
  std::copy_n(found.points, count, points);
  std::copy_n(found.sizes, count, sizes);
  const Extent from = found.onGrid ? kGrid : packing.picture(), to = obj.usesGrid() ? kGrid : packing.picture();
  for (uint32_t i = 0; i < count && found.onGrid != obj.usesGrid(); ++i) {
    ZQYRA_OPU_PointAbsToRel(points[i], from, to);
    ZQYRA_OPU_PointAbsToRelWide(sizes[i], from, to);
  }
  attach(object, attr->trajectory = {{}, points, sizes, count, {}}, ZQYRA_KMT_ATTR_TRAJECTORY);
  OPU_INFO("Add traj info attribute to alert obj");
  return 0;
}

}  // namespace

int ZQYRA_OPU_Result_PackUpAlertAttrResult(Packing &packing, const Object &from, Object &to) {
  if (ZQYRA_OPU_GetValidAttrQueNum(packing.pools) == 0) return 0;
  int status = 0;
  for (uint32_t i = 0; i < bounded(from.attr_num, ZQYRA_KMT_MAX_OBJ_ATTRS) && hasRoomForAttr(to); ++i) {
    for (const Kind &kind : kKinds) {
      if (!from.attr_data[i] || from.attr_data[i]->type != kind.type) continue;
      status = pack(packing, kind, *from.attr_data[i], to);
      if (status != 0) OPU_ERR("PackUp alert %s attr failed, status = %d", kind.name, status);
    }
  }
  return status;
}

int ZQYRA_OPU_Result_PackupTBATrajInfoAttrResult(Packing &packing) {
  const zqyra_kmt_result_t &record = packing.record;
  if (!packing.outputs.tracks || record.alert_num == 0 || ZQYRA_OPU_GetValidAttrQueNum(packing.pools) == 0) return 0;
  Pool<OpenAttr> *const pool = ZQYRA_OPU_GetTBAAttrInfoQue(packing.pools, ZQYRA_KMT_ATTR_TRAJECTORY);
  if (!pool)
    return OPU_WARN("Pack up traj info attr failed for tbaAttrQue(%p) or queTBAAttrQue or pTBAAttrInfo are null",
                    ptr(pool)),
           0;
  for (uint32_t a = 0; a < record.alert_num; ++a) {
    const zqyra_kmt_alert_info_t &alert = record.alert_info_ptr[a];
    for (uint32_t i = 0; i < alert.obj_nr + alert.obj_nr_ext; ++i) {
      Object &object = i < alert.obj_nr ? *alert.obj_info[i] : *alert.obj_info_ext[i - alert.obj_nr];
      if (const int status = ZQYRA_OPU_Result_GetTrajInfo(packing, *pool, object))
        return OPU_WARN("Get traj info attr failed with id: %d, status: %d", object.obj_id, status), status;
    }
  }
  return 0;
}

}  // namespace yra::opu
