// The set that carries a list of parameters, each for an algorithm that it names.
#include "sdk/handle/grid.h"
#include "sdk/handle/params/camera_request.h"
#include "sdk/handle/params/params.h"

namespace yra::opu {

namespace {

// The request is given the address of a local payload, so it has to be sent before this returns.
int sendToDetector(CameraRequest &request, uint32_t cmd, const void *param) {
  AlgControl payload = command(cmd, param);
  request.add(OPU_ALGID_OD_YRA_CNN, &payload);
  return request.send();
}

// The filter goes to the detector whole; the polygon count is worked out just for the log, as 0
// when there is no detection region.
int setDetectRegion(CameraRequest &request, const zqyra_kmt_region_filter_t &filter, Where where) {
  const int32_t polygons = filter.region_detect ? filter.region_detect->polygon_num : 0;
  if (const int status = sendToDetector(request, ZQYRA_SDK_OD_CMD_REGION_FILTER, &filter))
    return OPU_FAIL_AT(where, status, "Set OD CNN detect roi (nr:%d) failed, status:%d", polygons, status);
  OPU_WARN_AT(where, "Set OD CNN detect roi (nr:%d) successfully", polygons);
  return 0;
}

// The record points to the caller's camera data and to a local answer, which are both alive until
// the send returns. The answer is dropped afterwards.
int setCameraInfo(CameraRequest &request, const zqyra_kmt_camera_info_t &camera, Where where) {
  zqyra_alg_scene_t answer{};
  zqyra_sdk_od_rebuild_s rebuild{};
  rebuild.size = sizeof rebuild;
  rebuild.cameraInfo = &camera;
  rebuild.scene = &answer;
  if (const int status = sendToDetector(request, ZQYRA_SDK_OD_CMD_REBUILD, &rebuild))
    return OPU_FAIL_AT(where, status, "set camera info CID:%d, camera height:%d failed, status:%d", camera.camera_id,
                       camera.camera_height, status);
  OPU_WARN_AT(where, "set camera info CID:%d, camera height:%d successfully", camera.camera_id, camera.camera_height);
  return 0;
}

// Takes one of two ways. If the pipeline has the detector as a part, the parts are addressed
// directly and the request is not used; otherwise the order goes through the request like the
// other settings.
int setDetectOrder(Obj &obj, CameraRequest &request, const zqyra_kmt_detect_order_t &order, Where where) {
  struct Rects {
    uint32_t size, value;
    void *rects;
    uint32_t count, toParts;
  };
  const bool toParts = obj.pipeline.hasPartOf(OPU_ALGID_OD_YRA_CNN);
  const SubRecord<Rects> rects({128, order.value, order.rects, order.rect_num, toParts});
  // Logs the outcome and passes the status through, so both ways can use it as their result.
  const auto report = [&](int status, const char *failed, const char *done) {
    if (status != 0)
      return OPU_FAIL_AT(where, status, "%s OD CNN detect odr (nr:%p) failed, status:%d", failed, order.rects, status);
    return OPU_WARN_AT(where, "%s OD CNN detect odr (nr:%p) successfully", done, order.rects), 0;
  };
  if (!toParts) return report(sendToDetector(request, ZQYRA_SDK_OD_CMD_ALG_RECTS, &rects), "Set", "Set");
  AlgControl payload = command(ZQYRA_SDK_OD_CMD_ALG_RECTS, &rects);
  int status = 0;
  // Each channel has its own turn with each matching part: two channels and one detector part make
  // two calls.
  for (uint32_t i = 0; i < obj.channelCount; ++i) {
    for (const zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) {
      if (part.algId != OPU_ALGID_OD_YRA_CNN) continue;
      status = report(controlInstance(obj, obj.channels[i], part.algId, part.handle, payload),
                      "PartAlg config failed: set", "PartAlg config succeed: set");
    }
  }
  return status;
}

// The order of the checks decides the answer. A detector that is off gives 0 before the camera is
// looked up; an unknown camera gives kNoChannel even for a type that is not handled here; such a
// type then gives 0, whatever its param holds. Past that point param must not be null, and its
// real type follows from param_type.
int ZQYRA_OPU_UpdateAlgorithm_SetOdYraCnnParam(Obj &obj, const zqyra_kmt_alg_param_t &entry, uint32_t camera) {
  if (!obj.algorithms().isOn(OPU_ALGID_OD_YRA_CNN)) return 0;
  CameraRequest request(obj, camera, YRA_HERE);
  if (!request) return kNoChannel;
  const uint32_t type = entry.param_type;
  if (type != ZQYRA_KMT_PARAM_DETECT_REGION && type != ZQYRA_KMT_PARAM_CAMERA_INFO &&
      type != ZQYRA_KMT_PARAM_DETECT_ORDER)
    return 0;
  if (!obj.container) return OPU_INIT_FIRST(0);
  if (!entry.param) return OPU_FAIL(kBadParam, "param error!");
  if (type == ZQYRA_KMT_PARAM_DETECT_REGION)
    return setDetectRegion(request, *static_cast<const zqyra_kmt_region_filter_t *>(entry.param), YRA_HERE);
  if (type == ZQYRA_KMT_PARAM_CAMERA_INFO)
    return setCameraInfo(request, *static_cast<const zqyra_kmt_camera_info_t *>(entry.param), YRA_HERE);
  return setDetectOrder(obj, request, *static_cast<const zqyra_kmt_detect_order_t *>(entry.param), YRA_HERE);
}

// The layout is fixed, and the assertions below guard it. Four words take 16 bytes and the
// detection polygon 124, which puts the mask at 140; the reserved bytes after the mask bring
// hasSensitivity to 2064. A change in the size of a public region type would therefore fail the
// build here.
struct FaoaSettings {
  enum : uint32_t { kHasDetect = 1 << 1, kHasMask = 1 << 2 };

  uint32_t size, reserved0, flags, reserved1;
  zqyra_kmt_polygon_t detect;
  zqyra_kmt_region_list_t mask;
  uint8_t reserved2[680];
  uint32_t hasSensitivity;
  int32_t sensitivity;
  uint8_t reserved3[280];
};
static_assert(sizeof(FaoaSettings) == 2352 && offsetof(FaoaSettings, mask) == 140);
static_assert(offsetof(FaoaSettings, hasSensitivity) == 2064);

// There is room for one detection polygon, so with three of them the first is used. A mask count
// outside 1 to ZQYRA_KMT_MAX_POLYGONS leaves the mask zeroed and its flag clear.
void takeRegions(FaoaSettings &settings, const zqyra_kmt_region_filter_t &filter) {
  zqyra_kmt_region_list_t detect;
  copyRegions(detect, filter.region_detect);
  if (detect.polygon_num > 0) {
    settings.flags |= FaoaSettings::kHasDetect;
    settings.detect = detect.polygons[0];
  }
  const int32_t masks = filter.region_mask ? filter.region_mask->polygon_num : 0;
  if (masks >= 1 && masks <= ZQYRA_KMT_MAX_POLYGONS) {
    settings.flags |= FaoaSettings::kHasMask;
    copyRegions(settings.mask, filter.region_mask);
  }
}

// Checks in the same order as the detector's function: algorithm on, camera known, type handled,
// container there, param not null.
int ZQYRA_OPU_UpdateAlgorithm_SetFaoaParam(Obj &obj, const zqyra_kmt_alg_param_t &entry, uint32_t camera) {
  if (!obj.algorithms().isOn(OPU_ALGID_FAOA)) return 0;
  CameraRequest request(obj, camera, YRA_HERE);
  if (!request) return kNoChannel;
  if (entry.param_type != ZQYRA_KMT_PARAM_SENSITIVITY && entry.param_type != ZQYRA_KMT_PARAM_DETECT_REGION) return 0;
  if (!obj.container) return OPU_INIT_FIRST(0);
  if (!entry.param) return OPU_FAIL(kBadParam, "param error!");
  // Zeroed, so that whatever this entry doesn't carry stays without its flag.
  FaoaSettings settings{};
  settings.size = sizeof settings;
  if (entry.param_type == ZQYRA_KMT_PARAM_SENSITIVITY) {
    settings.hasSensitivity = 1;
    // Integer division, so 57 becomes 5 and anything from 0 to 9 becomes 0. The flag set above
    // tells such a 0 from a sensitivity that was not given.
    settings.sensitivity = *static_cast<const int32_t *>(entry.param) / 10;
  } else {
    takeRegions(settings, *static_cast<const zqyra_kmt_region_filter_t *>(entry.param));
  }
  // Holds a pointer to the settings, and the request a pointer to this, so both must outlive the
  // send.
  FaoaControl payload{1026, 0, &settings, 3};
  request.add(OPU_ALGID_FAOA, &payload);
  const int status = request.send();
  if (status != 0) OPU_WARN("config_channel failed status=%d", status);
  return status;
}

// Finds the algorithm by name. A detection order may come without one and then goes to the
// detector; any other entry without a name is logged and passed over with 0. An unknown name gives
// kFailed, while a known algorithm that takes no parameters here gives 0.
int ZQYRA_OPU_UpdateAlgorithm_SetPerAlgParam(Obj &obj, const zqyra_kmt_alg_param_t &entry, uint32_t camera) {
  uint32_t id = OPU_ALGID_OD_YRA_CNN;
  if (!entry.alg_name && entry.param_type != ZQYRA_KMT_PARAM_DETECT_ORDER)
    return OPU_FAIL(0, "Alg id cannot be null, pls check!!");
  if (entry.alg_name && ZQYRA_OPU_GetAlgIdByName(entry.alg_name, &id) != 0)
    return OPU_FAIL(kFailed, "Can't find alg_id(%s)", entry.alg_name);
  if (id == OPU_ALGID_FAOA) return ZQYRA_OPU_UpdateAlgorithm_SetFaoaParam(obj, entry, camera);
  return id == OPU_ALGID_OD_YRA_CNN ? ZQYRA_OPU_UpdateAlgorithm_SetOdYraCnnParam(obj, entry, camera) : 0;
}

}  // namespace

// A failing entry is logged and the ones after it are still sent. With a param_num of zero or less
// nothing is sent, the answer is 0, and params may be null.
int ZQYRA_OPU_UpdateAlgorithm_SetMultipleAlgParams(Obj &obj, zqyra_kmt_multi_params_t &set) {
  if (set.param_num > 0 && !set.params)
    return OPU_FAIL(kBadParam, "pMultiParam error! type:%d byte_size:%d", set.head.AlgType, set.head.byte_size);
  int status = 0;
  for (int32_t i = 0; i < set.param_num; ++i) {
    status = ZQYRA_OPU_UpdateAlgorithm_SetPerAlgParam(obj, set.params[i], set.camera_id);
    if (status != 0) OPU_ERR(" set alg parameter failed, status:%d", status);
  }
  return status;
}

}  // namespace yra::opu
