// The transfer-data callback and the solution functions. Each goes to all of its algorithms at once, or, while one of
// them has no instance for the camera, is kept and tried again at the camera's first frame.
#include "sdk/handle/params/camera_request.h"
#include "sdk/handle/params/params.h"

namespace yra::opu {

namespace {

// Distributes two kinds of set to the algorithms of one camera, and keeps those that cannot go out
// yet. Recipients sorts the algorithms, and the ready ones are gathered in a CameraRequest. If one
// is missing, the gathered request is dropped and the whole set is stored for the camera;
// otherwise it is sent, and an older kept set of its kind is replaced.
// ZQYRA_OPU_Process_DistributeCachedConfig later passes the kept sets through the same functions,
// so a set may be kept more than once.
constexpr uint32_t kSolutionControl = 5, kTransDataControl = 6;

enum : int32_t { kMotionFeature = 1, kMovingObjects = 2, kObjectFilterFeature = 4, kScanMode = 5 };

// Sorts a set's algorithms: one that is off is passed over, one without an instance makes the set wait.
class Recipients {
 public:
  Recipients(const CameraRequest &request, Where where) : request_(request), where_(where) {}

  // False means either off or missing, and only the second is remembered. Callers therefore ask
  // for each algorithm they need first, and look at anyMissing() after that.
  bool isReady(AlgId id, const char *name) {
    // This test has to come first: an algorithm that is switched off would otherwise make the set
    // wait for an instance.
    if (!request_.isOn(id)) return false;
    if (request_.instanceStatus(id) == 0) return true;
    OPU_WARN_AT(where_, "%s algHandle haven't been created, will be distributed at first frame.", name);
    anyMissing_ = true;
    return false;
  }
  bool anyMissing() const { return anyMissing_; }

 private:
  const CameraRequest &request_;
  const Where where_;
  bool anyMissing_ = false;
};

// A set that goes out at once replaces a kept one of its kind, which the camera's next change would else bring back.
template <class Replace>
void replaceKept(Obj &obj, uint32_t camera, Replace replace) {
  // Without pools there is no kept set to replace.
  if (obj.pools) obj.pools->keptSets.with(camera, replace);
}

int ZQYRA_OPU_DistributeTransDataCb(Obj &obj, const zqyra_kmt_trans_data_cb_t &set) {
  OPU_WARN("distribute trans data callback, cam id:%d, func:%p, ctx:%p", set.camera_id, ptr(set.callback), set.context);
  CameraRequest request(obj, set.camera_id, YRA_HERE);
  if (!request) return kNoChannel;
  Recipients recipients(request, YRA_HERE);
  // Both payloads point at the caller's set, and the request at the payloads, so all of them must
  // last until send().
  AlgControl toTracker = control(24, kTransDataControl, 1039, &set), toTba = control(32, kTransDataControl, 0, &set);
  if (recipients.isReady(OPU_ALGID_OT_YRA_CNN, "OT_YRA_CNN")) {
    OPU_INFO("Then reg ot_yra_cnn trans data callback!");
    request.add(OPU_ALGID_OT_YRA_CNN, &toTracker);
  }
  if (recipients.isReady(OPU_ALGID_TBA, "TBA")) {
    OPU_INFO("Then reg tba trans data callback!");
    request.add(OPU_ALGID_TBA, &toTba);
  }
  // The whole set waits, even for an algorithm that is ready. If the tracker exists and TBA does
  // not, the tracker's command is not sent now, but goes out with the other one later.
  if (recipients.anyMissing()) return keepSet(obj, set.camera_id, YRA_HERE, [&](auto &kept) { kept.transData = set; });
  replaceKept(obj, set.camera_id, [&](auto &kept) {
    // A null callback marks a camera with no kept callback, and that is left so.
    if (kept.transData.callback) kept.transData = set;
  });
  if (request.empty()) return OPU_WARN("No algotithm's trans data calback has been updated"), 0;
  if (const int status = request.send()) return OPU_FAIL(status, "reg trans data calback failed, status = %d", status);
  return OPU_WARN("reg trans data calback succeed, status = %d", 0), 0;
}

int ZQYRA_OPU_AddTbaOutAttrType(Obj &obj, int32_t type) {
  TbaSection &tba = obj.cfg.tba;
  // Relies on the used slots standing at the front, as the first free one ends the search. With 3
  // and 7 in use, adding 7 stops at the second slot and changes nothing, while another type fills
  // the third and raises the count. If no slot is free, the result is kFailed.
  for (int32_t &slot : tba.output_attr_type) {
    if (slot == type) return OPU_WARN("tba output attribute tye(%d) has been existed.", type), 0;
    if (isAttrType(slot)) continue;
    slot = type;
    ++tba.output_attr_num;
    return OPU_WARN("fill tba output attribute type(%d) successfully!", type), 0;
  }
  return OPU_WARN("fill tba output attribute tye(%d) failed.", type), kFailed;
}

// Some functions need pools that the configuration did not ask for.
int preparePools(Obj &obj, const zqyra_kmt_solution_func_t &set, Where where) {
  static constexpr struct {
    int32_t type;
    const char *name;
    // The object filter needs its pool when it is switched off, the other two when they are
    // switched on.
    int32_t enable;    // that needs the pool
    int32_t attrType;  // of the pool; 0: that of the common records
  } kNeeds[] = {{kMotionFeature, "motion feature", 1, ZQYRA_KMT_ATTR_FEATURE},
                {kObjectFilterFeature, "obj filter feature", 0, ZQYRA_KMT_ATTR_ALARM_FILTER},
                {kScanMode, "scan mode", 1, 0}};
  for (const auto &need : kNeeds) {
    if (need.type != set.func_type) continue;
    // Only logged: a value such as 2 matches no entry, so no pool is made, and the set still goes
    // on to the algorithms.
    if (set.enable != 0 && set.enable != 1)
      OPU_ERR_AT(where, "Unsupport %s function_enable: %d", need.name, set.enable);
    if (set.enable != need.enable) continue;
    if (need.attrType != 0) {
      ZQYRA_OPU_AddTbaOutAttrType(obj, need.attrType);
      ZQYRA_OPU_CreateTBAAttrInfoQueByAttrType(obj, need.attrType);
    } else if (const int status = ZQYRA_OPU_CreateAlgCommonQue(obj)) {
      return OPU_FAIL_AT(where, kFailed, "create alg common queue failed, status: %d", status);
    }
  }
  return 0;
}

int keepSolution(Obj &obj, const zqyra_kmt_solution_func_t &set, Where where) {
  // func_type is the index into the kept solutions, so the range must be checked before the write.
  // A type outside 1 to 15 is logged and dropped with status 0. Type 0 is left out because it
  // marks an empty slot.
  if (set.func_type < 1 || set.func_type > 15)
    return OPU_FAIL_AT(where, 0, "invalid solu func type:%d, camera id:%d", set.func_type, set.camera_id);
  obj.pendingSolution = true;
  return keepSet(obj, set.camera_id, where, [&](auto &kept) { kept.solutions[set.func_type] = set; });
}

int ZQYRA_OPU_DistributeSoluFuncConf(Obj &obj, const zqyra_kmt_solution_func_t &set) {
  const int32_t type = set.func_type, camera = set.camera_id;
  // Outside this range the set is logged and dropped with status 0, before any pool is made.
  if (set.solu_func < 0x1000 || set.solu_func > 0x1FFF)
    return OPU_FAIL(0, "solu_func(%d) is not supported, please check!", set.solu_func);
  if (!obj.container) return OPU_FAIL(kBadParam, "pContainerObj(%p) is null", ptr(obj.container));
  if (camera < 0) return OPU_FAIL(kBadParam, "camera_id(%d) is invaild", camera);
  CameraRequest request(obj, camera, YRA_HERE);
  if (!request) return kBadParam;
  OPU_WARN("distribute solu func conf, cam id:%d, solu func:%d, func type:%d, enable:%d", camera, set.solu_func, type,
           set.enable);
  // The pools are made before any algorithm is told of the function, and a failure here stops the
  // distribution.
  if (const int status = preparePools(obj, set, YRA_HERE)) return status;

  // The algorithms get a head with this size and control code, but set is const and is kept below
  // with its own head. The copy must live until send().
  zqyra_kmt_solution_func_t copy = set;
  copy.head = {sizeof copy, kSolutionControl};
  AlgControl payload = control(24, kSolutionControl, 0, &copy), toTba = control(32, kSolutionControl, 0, &copy);
  Recipients recipients(request, YRA_HERE);
  // The type is tested first, so a missing motion detector makes only types 2 and 5 wait.
  if ((type == kMovingObjects || type == kScanMode) && recipients.isReady(OPU_ALGID_OD_CNN_MOV, "OD MOV"))
    request.add(OPU_ALGID_OD_CNN_MOV, &payload);
  if (type == kScanMode && recipients.isReady(OPU_ALGID_MOTION_DETECTION, "MD")) {
    // Goes out at once and not with the request. If another algorithm is missing, the set is kept
    // all the same and this update is repeated when it is tried again. A failure is only logged.
    if (const int status = ZQYRA_OPU_UpdateBindPartAlgPrm(obj, OPU_ALGID_MOTION_DETECTION, camera, payload))
      OPU_WARN("update cmmerd_id: %d enable scan mode failed, status: %d", camera, status);
  }
  if (recipients.isReady(OPU_ALGID_OT_YRA_CNN, "OT CNN")) request.add(OPU_ALGID_OT_YRA_CNN, &payload);
  if (recipients.isReady(OPU_ALGID_TBA, "TBA")) request.add(OPU_ALGID_TBA, &toTba);

  if (recipients.anyMissing()) return keepSolution(obj, set, YRA_HERE);
  replaceKept(obj, camera, [&](auto &kept) {
    // A slot is in use when its func_type equals its index. An empty one stays empty, since this
    // set has already found its algorithms.
    if (type > 0 && type < 16 && kept.solutions[type].func_type == type) kept.solutions[type] = set;
  });
  if (request.empty()) return OPU_WARN("no alg need to be distributed solu func conf."), 0;
  if (const int status = request.send())
    return OPU_FAIL(status, "distribute solu func(%d) conf failed with status: %d", type, status);
  return OPU_WARN("distribute solu func(%d) conf camera id %d, successfully", type, camera), 0;
}

}  // namespace

int ZQYRA_OPU_UpdateAlgorithm_RegTransDataCallback(Obj &obj, zqyra_kmt_trans_data_cb_t &set) {
  if (!set.callback) return OPU_FAIL(kBadParam, "pAlgorithm is null! ");
  // Stored in the handle whatever comes of the distribution below.
  obj.transData = set;
  const int status = ZQYRA_OPU_DistributeTransDataCb(obj, set);
  if (status != 0) OPU_ERR("reg cam id:%d trans data cb failed with status:%d!", set.camera_id, status);
  return status;
}

int ZQYRA_OPU_UpdateAlgorithm_SetSolutionFuncConf(Obj &obj, zqyra_kmt_solution_func_t &set) {
  // A failed flush is logged and does not stop the new function from being distributed.
  if (const int status = ZQYRA_OPU_Process_FlushAlgCache(obj, set.camera_id))
    OPU_ERR("flush alg cache failed with status:%d!", status);
  // The failure is logged, but the application gets 0.
  if (const int status = ZQYRA_OPU_DistributeSoluFuncConf(obj, set))
    return OPU_FAIL(0, "solu_func(%d) config failed with status:%d!", set.solu_func, status);
  return 0;
}

// The node is copied, since a set that still finds an algorithm missing is written into it again.
void ZQYRA_OPU_Process_DistributeCachedConfig(Obj &obj, uint32_t camera) {
  zqyra_opu_chn_info_node_s kept;
  // The pools must exist by now. A camera with nothing kept ends here.
  if (!obj.pools->keptSets.with(camera, [&](const auto &node) { kept = node; })) return;
  for (const zqyra_kmt_solution_func_t &solution : kept.solutions) {
    // Empty slots have func_type 0 and are passed over. A function that fails is logged, and the
    // next ones are still tried.
    if (const int status = solution.func_type > 0 ? ZQYRA_OPU_DistributeSoluFuncConf(obj, solution) : 0)
      OPU_ERR("distribute solu func(%d) for camera_id(%d) at first frame, failed with status: %d", solution.func_type,
              camera, status);
  }
  // Tried after the solutions, whether or not they succeeded; a null callback means that none was
  // kept.
  if (const int status = kept.transData.callback ? ZQYRA_OPU_DistributeTransDataCb(obj, kept.transData) : 0)
    OPU_ERR("distribute trans_data_cb(%p) for camera_id(%d) at first frame, failed with status: %d",
            ptr(kept.transData.callback), camera, status);
}

}  // namespace yra::opu
