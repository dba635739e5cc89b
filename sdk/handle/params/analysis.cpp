// The sets that the handle checks and hands on to the algorithms beyond the detector. The numbers of commands and
// sub-commands are those algorithms' own.
#include "sdk/handle/params/camera_request.h"
#include "sdk/handle/params/params.h"

namespace yra::opu {

namespace {

constexpr AlgId kTba = OPU_ALGID_TBA;

AlgControl longCommand(uint32_t cmd, const void *param, uint32_t subCmd = 0) {
  return control(sizeof(AlgControl), ZQYRA_SDK_OD_CONTROL_COMMAND, cmd, param, subCmd);
}

// For the sets that log nothing but a refusal of the container.
int report(const Delivery &delivery, const char *what, Where where) {
  if (delivery.sent && delivery.status != 0) OPU_WARN_AT(where, "%s failed status=%d", what, delivery.status);
  return delivery.status;
}

// For the two sets that have a line of their own for a camera without a place.
int requireChannel(Obj &obj, uint32_t camera, Where where) {
  if (attachCamera(obj, camera)) return 0;
  return OPU_FAIL_AT(where, kNoChannel, "chnHanle(%p) is NULL or add channel failed with status:%d!", nullptr, kFailed);
}

// A set that needs the camera's scene analysis made first.
struct NewTbaSet {
  const char *what, *with;  // in its lines
  bool sentEmpty;           // the container gets a request even while the scene analysis is off
};

int handToNewTba(Obj &obj, uint32_t camera, AlgControl payload, const NewTbaSet &set, Where where) {
  CameraRequest request(obj, camera, where);
  if (!request) return kNoChannel;
  if (request.isOn(kTba)) {
    OPU_INFO_AT(where, "Explicitly create a tba handle if necessary!");
    if (const int status = request.create(kTba)) return status;
    if (const int status = request.expectInstance(kTba)) return status;
    OPU_INFO_AT(where, "Then config the tba with %s!", set.with);
    request.add(kTba, &payload);
  }
  if (request.empty() && !set.sentEmpty) return 0;
  const int status = request.send();
  OPU_WARN_AT(where, "set %s %s, status = %d", set.what, status ? "failed" : "succeed", status);
  return status;
}

// For the sets that only an existing scene analysis can answer.
Delivery askTba(Obj &obj, uint32_t camera, AlgControl payload, const char *what, Where where) {
  CameraRequest request(obj, camera, where);
  if (!request) return {false, kNoChannel};
  if (!request.isOn(kTba)) return {false, 0};
  if (const int status = request.instanceStatus(kTba))
    return {false, OPU_FAIL_AT(where, status, "%s failed with Tba has not been created, status=%d", what, status)};
  request.add(kTba, &payload);
  return {true, request.send()};
}

struct MeasureTexts {
  const char *record, *what, *done;
};

int handToMeasure(Obj &obj, const zqyra_kmt_camera_block_t &set, const MeasureTexts &texts, Where where) {
  if (set.camera_id < 0)
    return OPU_FAIL_AT(where, kBadParam, "%s struct byte_size:%d, camera_id:%d", texts.record, set.head.byte_size,
                       set.camera_id);
  struct {
    uint32_t code, unused;
    void *block;
  } payload{set.head.AlgType, 0, set.block};
  const auto [sent, status] =
      deliver(obj, set.camera_id, OPU_ALGID_OBJECT_MEASURE, Before::kCreateIfMissing, &payload, where);
  if (!sent && status == 0) OPU_WARN_AT(where, "No %s has been updated", texts.what);
  if (!sent) return status;
  if (status != 0) return OPU_WARN_AT(where, "set %s failed status=%d !!!", texts.what, status), 0;
  return OPU_WARN_AT(where, "set %s successfully", texts.done), 0;
}

}  // namespace

int ZQYRA_OPU_UpdateAlgorithm_SetCalibrateParam(Obj &obj, zqyra_kmt_camera_block_t &set) {
  if (!set.block || !obj.container)
    return OPU_FAIL(kBadParam, "Parameter pObj(%p) or pCaliline(%p) or pCaliline->pCal is null", ptr(&obj), ptr(&set));
  AlgControl payload = command(1024, set.block, 8);
  const auto [sent, status] = deliver(obj, set.camera_id, kTba, Before::kCreateAlone, &payload, YRA_HERE);
  if (!sent) return status;
  const auto &block = *static_cast<const zqyra_kmt_calibration_t *>(set.block);
  if (status != 0) {
    OPU_WARN("Set calibrate parameter failed, CID:%d, cali nr:%d, src_img:%d(h), %d(w), status:%d", set.camera_id,
             block.cali_nr, block.src_height, block.src_width, status);
  } else {
    OPU_WARN("Set calibrate parameter successfully, CID:%d, cali nr:%d, src_img:%d(h), %d(w)", set.camera_id,
             block.cali_nr, block.src_height, block.src_width);
  }
  return status;
}

int ZQYRA_OPU_UpdateAlgorithm_TestCalibrateParam(Obj &obj, zqyra_kmt_test_calibrate_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "Parameter pObj(%p) or pTestCali(%p) is null", ptr(&obj), ptr(&set));
  AlgControl payload = command(0, &set, 10);
  const auto [sent, status] = deliver(obj, set.camera_id, kTba, Before::kNothing, &payload, YRA_HERE);
  if (!sent) return status;
  if (status != 0) {
    OPU_WARN("Test calibrate parameter failed, CID:%d, test type:%d, line:[start:[%d %d], end:[%d %d]], status:%d",
             set.camera_id, set.test_type, set.start.x, set.start.y, set.end.x, set.end.y, status);
  } else {
    OPU_WARN("Test calibrate parameter successfully, CID:%d, test type:%d, line:[start:[%d %d], end:[%d %d]]",
             set.camera_id, set.test_type, set.start.x, set.start.y, set.end.x, set.end.y);
  }
  return status;
}

int ZQYRA_OPU_UpdateAlgorithm_SetCalibrateRectParam(Obj &obj, zqyra_kmt_calibrate_rect_t &set) {
  if (!set.pcalibrate_rect || !obj.container)
    return OPU_FAIL(kBadParam,
                    "Parameter pObj(%p) or pCaliline(%p) or pCaliline->pcalibrate_rect or "
                    "pObj->pOpuContainerObj.pContainerObj is null",
                    ptr(&obj), ptr(&set));
  if (const int status = requireChannel(obj, set.camera_id, YRA_HERE)) return status;
  AlgControl payload = command(1038, &set, 19);
  return report(deliver(obj, set.camera_id, kTba, Before::kCreateAlone, &payload, YRA_HERE), "SetCalibrateRectParam",
                YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_VerifyCalibrateRectParam(Obj &obj, zqyra_kmt_verify_calibrate_rect_t &set) {
  if (!obj.container)
    return OPU_FAIL(kBadParam,
                    "Parameter pObj(%p) or pTestCaliRect(%p) or pObj->pOpuContainerObj.pContainerObj is null",
                    ptr(&obj), ptr(&set));
  AlgControl payload = command(1039, &set, 20);
  return report(deliver(obj, set.camera_id, kTba, Before::kNothing, &payload, YRA_HERE), "VerifyCalibrateRectParam",
                YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_SetHeatmapOutput(Obj &obj, zqyra_kmt_heatmap_output_t &set) {
  if (!obj.container)
    return OPU_FAIL(kBadParam, "parameter pObj(%p) or heat_map_filter(%p) error! ", ptr(&obj), ptr(&set));
  if (obj.cfg.tba.use_heatmap == 0) return OPU_FAIL(kUnsupported, "HeatMap not support");
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  if (const int status = keepSet(obj, set.camera_id, YRA_HERE, [&](auto &kept) { kept.heatMap = set; })) return status;
  if (!request.isOn(kTba)) return 0;
  if (request.instanceStatus(kTba) != 0) {
    OPU_WARN(
        "camera id %d's TBA algHandle haven't been created, heatmapFilter will be set when process the first frame.",
        set.camera_id);
    return 0;
  }
  struct Output {
    int32_t size, unused0, skip, unused1, enable;
  };
  const bool enable = set.disable != 1 && set.skip >= 0;
  const SubRecord<Output> output({128, 0, enable ? set.skip : -1, 0, enable});
  AlgControl payload = command(1027, &output, 11);
  request.add(kTba, &payload);
  if (const int status = request.send())
    return OPU_WARN("set heap map failed, enable:%d, skip:%d, status=%d", enable, output.skip, status), status;
  return OPU_WARN("set heap map enable:%d, skip:%d successfully", enable, output.skip), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetActiveDB(Obj &obj, zqyra_kmt_active_db_t &set) {
  if (!obj.container) return OPU_INIT_FIRST(kFailed);
  if (set.camera_id < 0 || set.db_num < 1 || !set.db_info)
    return OPU_FAIL(kBadParam, "camera_id(%d) or active db num(%d) or db_info(%p) is null", set.camera_id, set.db_num,
                    set.db_info);
  return handToNewTba(obj, set.camera_id, longCommand(1051, &set, 29), {"active db", "active db info", false},
                      YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_ConfigQbicHandle(Obj &obj, zqyra_kmt_camera_block_t &set) {
  if (!obj.container) return OPU_INIT_FIRST(kFailed);
  if (set.camera_id < 0 || !set.block)
    return OPU_FAIL(kBadParam, "camera_id(%d) is invaild or qbic alg_handle(%p) is null", set.camera_id, set.block);
  return handToNewTba(obj, set.camera_id, longCommand(1045, &set), {"qbic handle", "the qbic handle", true}, YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_SetFeatureExtractHandle(Obj &obj, zqyra_kmt_camera_block_t &set) {
  if (!obj.container) return OPU_INIT_FIRST(kFailed);
  if (set.camera_id < 0 || !set.block)
    return OPU_FAIL(kBadParam, "camera_id(%d) is invaild or feature_extract alg_handle(%p) is null", set.camera_id,
                    set.block);
  return handToNewTba(obj, set.camera_id, longCommand(1049, &set, 28),
                      {"feature_extract handle", "the feature extract handle", true}, YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_RebuildMotionDetectionBackground(Obj &obj, zqyra_kmt_rebuild_background_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "Parameter pObj(%p) or reuild_bg(%p) is null", ptr(&obj), ptr(&set));
  const AlgMask mask = obj.algorithms();
  if (!mask.isOn(OPU_ALGID_FAOA) && !mask.isOn(OPU_ALGID_MOTION_DETECTION)) return 0;
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  FaoaControl toFaoa{0, 0, nullptr, 1};
  AlgControl toMotion{};
  if (mask.isOn(OPU_ALGID_FAOA)) request.add(OPU_ALGID_FAOA, &toFaoa);
  if (mask.isOn(OPU_ALGID_MOTION_DETECTION)) request.add(OPU_ALGID_MOTION_DETECTION, &toMotion);
  if (const int status = request.send()) return OPU_FAIL(status, "rebuild backgroud failed status:%d", status);
  return OPU_WARN("rebuild backgroud successfully"), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetBaseMapInfo(Obj &obj, zqyra_kmt_base_map_t &set) {
  if (!obj.container)
    return OPU_FAIL(kBadParam, "parameter pObj(%p) or pBaseMapInfo(%p) is null", ptr(&obj), ptr(&set));
  if (!set.pic)
    return OPU_FAIL(kBadParam, "base map info error! byte_size:%d, pic:%p", set.head.byte_size, ptr(set.pic));
  struct BaseMap {
    uint32_t size, unused;
    const zqyra_pic_tag *picture;
  };
  const zqyra_pic_tag picture = ZQYRA_OPU_ConvertBaseMapPic(*set.pic);
  const SubRecord<BaseMap> map({128, 0, &picture});
  AlgControl payload = command(1043, &map, 23);
  const auto [sent, status] =
      deliver(obj, picture.image_info.camera_id, kTba, Before::kCreateIfMissing, &payload, YRA_HERE);
  if (!sent) return status;
  if (status != 0) return OPU_FAIL(status, "update base info failed status:%d", status);
  return OPU_WARN("update base info successfully"), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetMaximumObjectNum(Obj &obj, zqyra_kmt_max_object_num_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "Parameter pObj(%p) or pMaxObjInfo(%p) is null", ptr(&obj), ptr(&set));
  struct Maximum {
    uint32_t size, unused0, count, unused1;
    uint64_t value;
  };
  const SubRecord<Maximum> maximum({128, 0, set.max_num, 0, set.value});
  AlgControl payload = command(5, &maximum);
  return report(deliver(obj, set.camera_id, OPU_ALGID_OD, Before::kNothing, &payload, YRA_HERE), "config_channel",
                YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_UpdateSOTObjID(Obj &obj, zqyra_kmt_sot_obj_id_t &set) {
  if (!obj.container)
    return OPU_FAIL(kBadParam, "Parameter pObj(%p) or pSOTObjID(%p) or pObj->pOpuContainerObj.pContainerObj is null",
                    ptr(&obj), ptr(&set));
  if (set.enable == 1 || set.obj_id < 1) OPU_ERR("sot obj id(%d) is invalid or not enable(%d)", set.obj_id, set.enable);
  if (const int status = requireChannel(obj, set.camera_id, YRA_HERE)) return status;
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  struct Target {
    int32_t size, cmd, id;
  };
  const SubRecord<Target> target({128, 28, set.obj_id});
  struct {
    AlgId id;
    const char *absent;
    AlgControl payload;
  } followers[] = {{OPU_ALGID_OT_YRA_CNN, "OT_YRA_CNN may not create yet", command(28, &target)},
                   {kTba, "TBA not create yet", command(28, &target, 22)}};
  for (auto &[id, absent, payload] : followers) {
    if (!request.isOn(id)) continue;
    if (const int status = request.instanceStatus(id)) return OPU_FAIL(kNoChannel, "%s, status:%d", absent, status);
    request.add(id, &payload);
  }
  if (request.empty()) return 0;
  if (const int status = request.send())
    return OPU_FAIL(status, "update sot obj id %d for camera id %d failed status:%d", set.obj_id, set.camera_id,
                    status);
  return OPU_WARN("update sot obj id %d for camera id %d successfully", set.obj_id, set.camera_id), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_GetRtObjInfoInRegion(Obj &obj, zqyra_kmt_rt_obj_in_region_t &set) {
  const auto [sent, status] = askTba(obj, set.camera_id, command(1040, &set, 21), "GetRtObjInfoInRegion", YRA_HERE);
  if (!sent) return status;
  if (status != 0)
    return OPU_FAIL(status, "get real time object info in region(points:%d) of CID %d failed, status:%d",
                    set.region.point_num, set.camera_id, status);
  OPU_WARN(
      "get real time object info in region(points:%d) of CID %d successfully, objects info:type:%d, num:%d, limit:%d",
      set.region.point_num, set.camera_id, set.obj_type, set.obj_num, set.limit);
  return 0;
}

int ZQYRA_OPU_UpdateAlgorithm_UpdatePresetInfo(Obj &obj, zqyra_kmt_preset_info_t &set) {
  return report(askTba(obj, set.camera_id, command(1042, &set, 24), "UpdatePresetInfo", YRA_HERE), "config_channel",
                YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_SetRVFusion(Obj &obj, zqyra_kmt_rv_fusion_t &set) {
  static constexpr uint32_t kCommands[] = {0, 2, 0, 1, 3};  // by the set's; 0: none
  if (set.camera_id < 0)
    return OPU_FAIL(kBadParam, "rv fusion struct byte_size:%d, camera_id:%d", set.head.byte_size, set.camera_id);
  if (set.command >= std::size(kCommands) || kCommands[set.command] == 0)
    return OPU_FAIL(kBadParam, "Unsupport command %d", set.command);
  AlgControl payload = longCommand(kCommands[set.command], set.value);
  const auto [sent, status] =
      deliver(obj, set.camera_id, OPU_ALGID_RVFUSION, Before::kCreateIfMissing, &payload, YRA_HERE);
  if (!sent && status == 0) OPU_WARN("No rv info has been updated");
  if (!sent) return status;
  if (status != 0) return OPU_WARN("set rv info of CID(%d) failed status=%d", set.camera_id, status), 0;
  return OPU_WARN("set rv info of CID(%d) successfully", set.camera_id), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetAccurateMode(Obj &obj, zqyra_kmt_accurate_mode_t &set) {
  if (set.camera_id < 0)
    return OPU_FAIL(kBadParam, "accurate mode struct byte_size:%d, camera_id:%d, value:%d", set.head.byte_size,
                    set.camera_id, set.mode);
  struct Mode {
    uint32_t size, unused[3], value;
  };
  const SubRecord<Mode> mode({128, {}, set.value});
  AlgControl payload = longCommand(0, &mode, 25);
  const auto [sent, status] = deliver(obj, set.camera_id, kTba, Before::kCreateIfMissing, &payload, YRA_HERE);
  if (!sent && status == 0) OPU_WARN("No algotithm's accurate mode has been updated");
  if (!sent) return status;
  if (status != 0)
    return OPU_WARN("set accurate mode (%d) of CID(%d) failed status=%d", set.mode, set.camera_id, status), 0;
  return OPU_WARN("set accurate mode (%d) of CID(%d) successfully", set.mode, set.camera_id), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetCameraParam(Obj &obj, zqyra_kmt_camera_block_t &set) {
  return handToMeasure(obj, set, {"camera_param", "camera param", "camera param"}, YRA_HERE);
}

int ZQYRA_OPU_UpdateAlgorithm_SetMeasureCalParam(Obj &obj, zqyra_kmt_camera_block_t &set) {
  return handToMeasure(obj, set, {"measure_cal", "measure cal", "measure cal param"}, YRA_HERE);
}

}  // namespace yra::opu
