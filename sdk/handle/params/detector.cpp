// The sets that change how the detector works: size filters, scene, image type and sensitivity.
#include "sdk/handle/params/camera_request.h"
#include "sdk/handle/params/params.h"
#include "sdk/pipeline/detection/image_type.h"

namespace yra::opu {

namespace {

// Changes the detectors of a camera whose pipeline is already built. Size filters go straight to
// the detector, while a new scene or image type reads the detector's present settings, overwrites
// its own fields and sends a restart. Sensitivity goes to the tracker and the motion detector, and
// is stored in the handle for later restarts to pick up. The handlers share obj.cfg,
// obj.sensitivity and obj.restartFailed. A CameraRequest is given the addresses of its payloads,
// so these are locals that live until send() has returned.
constexpr uint32_t kTrackerSettings = 1028;

struct TrackerSettings {
  uint32_t size, cmd, sensitivity, unused, scene;
};

// An algorithm that is on but not yet made has nothing to restart, so the callers add no command
// for it and it counts as no failure.
bool hasToRestart(const CameraRequest &request, Obj &obj, AlgId id) {
  return request.isOn(id) && !isYetToBeMade(obj, id);
}

// Makes a detector anew from the handle's present settings.
class Restart {
 public:
  // The request gets the address of payload_, and payload_ is built on the address of info_. A
  // Restart must therefore stay where it is, neither moved nor destroyed, until the request has
  // been sent. False means that nothing was added.
  bool addTo(CameraRequest &request, Obj &obj, AlgId id) {
    if (!hasToRestart(request, obj, id)) return false;
    setCreateInfo(obj, id, {1, obj.pipeline.isPerCamera(id)}, info_);
    payload_ = detectorCommand(ZQYRA_SDK_OD_CMD_RESTART, &info_);
    request.add(id, &payload_);
    return true;
  }

 private:
  CreateInfo info_;
  AlgControl payload_;
};

// What the camera's detector is made from. The pipeline file, the light or an earlier set may have chosen any of it, so
// a restart keeps all that its own set does not change. Empty when there is nothing to restart.
using PresentDetector = std::optional<zqyra_sdk_od_yra_cnn_create_s>;

// GET_INFO writes into the record that emplace() has just made. A result of 0 with an empty
// detector means there is nothing to restart; after any other status the contents must not be
// used, and both callers return before they touch obj.cfg.
int readDetector(PresentDetector &detector, const CameraRequest &request, Obj &obj) {
  if (!hasToRestart(request, obj, OPU_ALGID_OD_YRA_CNN)) return 0;
  AlgControl payload = detectorCommand(ZQYRA_SDK_OD_CMD_GET_INFO, &detector.emplace());
  return request.sendAlone(OPU_ALGID_OD_YRA_CNN, &payload);
}

// The detector must hold a value. Its sensitivity comes from the handle and not from the record
// just read, since UpdateAlgSensitivity sends nothing to this detector: a new value reaches it
// here, with the next restart.
AlgControl restartOf(PresentDetector &detector, const Obj &obj) {
  detector->sensitivity = obj.sensitivity;
  return detectorCommand(ZQYRA_SDK_OD_CMD_RESTART, &*detector);
}

// Runs before anything is sent, so a refused set leaves the detector as it was. A minimum equal to
// its maximum passes: widths 40 to 40 are accepted, 40 to 20 are not.
int checkSizeRanges(const zqyra_kmt_size_filter_t &set, Where where) {
  if (set.camera_id < 0 || set.num < 1 || set.num > ZQYRA_KMT_MAX_SIZE_FILTERS || !set.bbox_filter)
    return OPU_FAIL_AT(
        where, kBadParam,
        "camera_id(%d) < 0 or rect_filter's num(%d) is outof [0, OD_MAX_FILTER_AREA(%d)] or bbox_filter(%p) is null",
        set.camera_id, set.num, ZQYRA_KMT_MAX_SIZE_FILTERS, ptr(set.bbox_filter));
  for (uint32_t i = 0; i < set.num; ++i) {
    const zqyra_kmt_size_range_t &range = set.bbox_filter[i];
    if (range.max_width < range.min_width || range.max_height < range.min_height)
      return OPU_FAIL_AT(where, kBadParam, "invalid parameter. num=%d width[min:%d, max:%d] height[min:%d, max:%d]", i,
                         range.min_width, range.max_width, range.min_height, range.max_height);
  }
  return 0;
}

int restartForScene(Obj &obj, CameraRequest &request, PresentDetector &detector, Where where) {
  zqyra_opu_cfg_s &cfg = obj.cfg;
  Restart od;
  // Cleared before addTo, which fills its create record from the handle's settings.
  if (request.isOn(OPU_ALGID_OD)) cfg.od.alg_type_valid = cfg.od.alg_type = 0;
  // The tracker gets the new scene only if this detector is really restarted. With alg_scene 3 and
  // a detector that is on but not yet made, addTo returns false and the tracker is sent 0.
  const uint32_t trackerScene = od.addTo(request, obj, OPU_ALGID_OD) ? cfg.alg_scene : 0;
  const SubRecord<TrackerSettings> tracker({0, 0, 0, 0, trackerScene});
  AlgControl toTracker = detectorCommand(kTrackerSettings, &tracker);
  if (request.isOn(OPU_ALGID_OT)) {
    OPU_INFO_AT(where, "ot_sence_type has changed by od_sense_type ot_sence_type=%d", trackerScene);
    request.add(OPU_ALGID_OT, &toTracker);
  }
  // Declared outside the block below because the request holds its address until send().
  AlgControl toDetector;
  if (detector) {
    detector->sceneType = cfg.alg_scene;
    detector->subScene = cfg.alg_sub_scene;
    toDetector = restartOf(detector, obj);
    request.add(OPU_ALGID_OD_YRA_CNN, &toDetector);
    OPU_INFO_AT(where, "od_cnn_sence_type has changed, od_cnn_sence_type=%d", cfg.alg_scene);
  }
  // With nothing to tell, the change succeeds at once: the caller keeps the new scene in obj.cfg,
  // and restartFailed stays as it was.
  if (request.empty()) return 0;
  const int status = request.send();
  // UpdateImageType reads this flag, so that after a failed restart even an unchanged image type
  // is sent again.
  obj.restartFailed = status != 0;
  if (status != 0) {
    OPU_WARN_AT(where, "Update algorithm sence type(%d) or sub_sence()%d failed, status:%d", cfg.alg_scene,
                cfg.alg_sub_scene, status);
  } else {
    OPU_WARN_AT(where, "Update algorithm sence type(%d) or sub_sence()%d successfully", cfg.alg_scene,
                cfg.alg_sub_scene);
  }
  return status;
}

int restartForImageType(Obj &obj, CameraRequest &request, PresentDetector &detector, Where where) {
  Restart od;
  AlgControl toDetector;
  if (detector) {
    detector->imageType = obj.cfg.alg_image_type;
    toDetector = restartOf(detector, obj);
    request.add(OPU_ALGID_OD_YRA_CNN, &toDetector);
  }
  od.addTo(request, obj, OPU_ALGID_OD);
  if (request.empty()) return 0;
  // The channel is flushed before the restart goes out. If that fails, no detector is restarted
  // and the caller puts the old type back.
  if (const int status = flushContainerChannel(obj, request.channel()))
    return OPU_FAIL_AT(where, status, "flush channel failed, return %d", status);
  const int status = request.send();
  obj.restartFailed = status != 0;
  if (status != 0) {
    OPU_WARN_AT(where, "update image type(%d) failed, status:%d", obj.cfg.alg_image_type, status);
  } else {
    OPU_WARN_AT(where, "update image type(%d) successfully", obj.cfg.alg_image_type);
  }
  return status;
}

}  // namespace

int ZQYRA_OPU_UpdateAlgorithm_SetSizeFilter(Obj &obj, zqyra_kmt_size_filter_t &set) {
  if (!obj.container) return OPU_INIT_FIRST(kFailed);
  if (const int status = checkSizeRanges(set, YRA_HERE)) return status;
  AlgControl payload = detectorCommand(ZQYRA_SDK_OD_CMD_SIZE_FILTER, &set);
  const auto [sent, status] = deliver(obj, set.camera_id, OPU_ALGID_OD_YRA_CNN, Before::kNothing, &payload, YRA_HERE);
  // Nothing went out, so the status of deliver is handed on without the message that a refusal by
  // the detector gets below.
  if (!sent) return status;
  if (status != 0)
    return OPU_FAIL(status, "Set sise filter failed, CID:%d, type:%d, num:%d, status:%d", set.camera_id,
                    set.head.AlgType, set.num, status);
  OPU_WARN("Set sise filter successfully, CID:%d, type:%d, num:%d, status:%d", set.camera_id, set.head.AlgType, set.num,
           status);
  return 0;
}

// Like the image type, a scene holds only once the detectors have taken it.
int ZQYRA_OPU_UpdateAlgorithm_UpdateAlgSence(Obj &obj, zqyra_kmt_alg_scene_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "param error!");
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  PresentDetector detector;
  if (const int status = readDetector(detector, request, obj)) return status;
  // restartForScene reads the scene from obj.cfg, so the new values go in first and the old ones
  // are held to be put back if the restart fails.
  const int32_t scene = std::exchange(obj.cfg.alg_scene, set.scene);
  const int32_t subScene = std::exchange(obj.cfg.alg_sub_scene, set.sub_scene);
  const int status = restartForScene(obj, request, detector, YRA_HERE);
  if (status != 0) obj.cfg.alg_scene = scene, obj.cfg.alg_sub_scene = subScene;
  return status;
}

int ZQYRA_OPU_UpdateAlgorithm_UpdateImageType(Obj &obj, zqyra_kmt_image_type_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "Parameter pObj(%p) or pImageType(%p) is null", ptr(&obj), ptr(&set));
  // types & (types - 1) is 0 when a single bit is set: 4 & 3 is 0 and goes on, 6 & 5 is 4 and
  // stops here. The refusal is only logged, and the caller gets 0.
  if (const int32_t types = obj.cfg.multi_image_type; types > 0 && (types & (types - 1)))
    return OPU_WARN("multi_image_type = %d, updateImageType is not allowed.", types), 0;
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  // The cast lets one comparison catch negative values too: -1 becomes 4294967295 and is refused.
  if (request.isOn(OPU_ALGID_OD_YRA_CNN) && static_cast<uint32_t>(set.image_type) >= ZQYRA_SDK_ALG_IMAGE_TYPES)
    return OPU_FAIL(kFailed, "algImageType(%d) is outof range!", set.image_type);
  PresentDetector detector;
  if (const int status = readDetector(detector, request, obj)) return status;
  // The type the detector reports can differ from the one in obj.cfg. The comparison below needs
  // the first, the way back after a failure the second.
  const int32_t before = obj.cfg.alg_image_type, served = detector ? detector->imageType : before;
  OPU_WARN("Change channel %p cameraID:%d image type %d to %d", ptr(&request.channel()), set.camera_id, served,
           set.image_type);
  obj.cfg.alg_image_type = set.image_type;
  // With type 2 served and 2 asked for, no restart is sent, unless the last one failed and the
  // detectors may not have taken their settings.
  if (set.image_type == served && !obj.restartFailed) {
    OPU_WARN("image type(%d) is same as current using type", served);
  } else if (const int status = restartForImageType(obj, request, detector, YRA_HERE)) {
    return obj.cfg.alg_image_type = before, status;
  }
  obj.cfg.multi_image_type = 0;  // It named one type at most, which later detectors would take in place of this one.
  return 0;
}

int ZQYRA_OPU_UpdateAlgorithm_UpdateAlgSensitivity(Obj &obj, zqyra_kmt_sensitivity_t &set) {
  if (!obj.container)
    return OPU_FAIL(kBadParam, "parameter pObj(%p) or algorithm_sensitivity(%p) is null", ptr(&obj), ptr(&set));
  if (set.camera_id < 0 || set.value > 100)
    return OPU_FAIL(kBadParam, "algorithm_sensitivity value error! byte_size:%d, camera_id:%d, value:%d",
                    set.head.byte_size, set.camera_id, set.value);
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  // Kept for the camera before anything is sent, so the value is there for an algorithm that is
  // made later, and stays even if the send fails.
  if (const int status = keepSet(obj, set.camera_id, YRA_HERE, [&](auto &kept) { kept.sensitivity = set; }))
    return status;

  // The record carries the scene next to the sensitivity, so the present scene is filled in with
  // it.
  const SubRecord<TrackerSettings> tracker(
      {128, kTrackerSettings, set.value, 0, static_cast<uint32_t>(obj.cfg.alg_scene)});
  const SubRecord<TrackerSettings> motion({128, 0, set.value, 0, 0});
  struct {
    AlgId id;
    const char *name;
    AlgControl payload;
  } targets[] = {{OPU_ALGID_OT_YRA_CNN, "OT CNN", command(kTrackerSettings, &tracker)},
                 {OPU_ALGID_OD_CNN_MOV, "OD MOV", command(4, &motion)}};
  // Bound by reference, so that &payload is the address of the array's element, which outlives the
  // loop. A copy would be gone before send().
  for (auto &[id, name, payload] : targets) {
    if (!request.isOn(id)) continue;
    if (request.instanceStatus(id) == 0) {
      request.add(id, &payload);
    } else {
      OPU_WARN("%s algHandle haven't been created, sensitivity will be set when process the first frame.", name);
    }
  }
  // Set before the send and not taken back on failure; restartOf copies it into the next restart.
  obj.sensitivity = set.value;
  if (request.empty()) return OPU_WARN("No algotithm's sensitivity has been updated"), 0;
  if (const int status = request.send()) {
    OPU_WARN("update algorithm sensitivity(%d) of CID(%d) failed status=%d", set.value, set.camera_id, status);
    return status;
  }
  OPU_WARN("update algorithm sensitivity(%d) of CID(%d) successfully", set.value, set.camera_id);
  return 0;
}

}  // namespace yra::opu
