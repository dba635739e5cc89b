// UpdateAlgorithmInfo and its table of codes.
#include "sdk/core/load_fault.h"
#include "sdk/handle/obj_types.h"
#include "sdk/handle/params/params.h"
#include "sdk/handle/slots.h"

using namespace yra;
using namespace yra::opu;

namespace {

// Takes one parameter set from the application, finds its handler by AlgType and runs it under the
// handle lock. The table is built from the handlers themselves: row() deduces the record type from
// a handler's second parameter, so the size in the table cannot drift from what the handler reads.
// A set is passed on only if its byte_size matches that size exactly. Handlers that read nothing
// take an UnreadSet, which merely gives their code a size.
template <uint32_t kSize>
struct UnreadSet {
  zqyra_kmt_algorithm_t head;
  uint8_t reserved[kSize - sizeof head];
};

int noOperation(Obj &, UnreadSet<64> &) {
  return 0;
}

// Only logs: the comma makes the result 0, so the application sees success.
int ZQYRA_OPU_UpdateAlgorithm_RegCalibrateHandle(Obj &, UnreadSet<64> &) {
  return OPU_WARN("Not support function"), 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetFunctionMask(Obj &, UnreadSet<128> &) {
  return OPU_WARN("FUNCTION NOT SUPPORT!!!"), 0;
}

// Gives a function that takes no handle the two-parameter shape that row() needs.
int loadObjTypeMap(Obj &, zqyra_kmt_obj_convert_t &set) {
  return ZQYRA_OPU_UpdateAlgorithm_GetAppObjConvertFunc(set);
}

struct Code {
  uint32_t code;
  uint32_t size;
  int (*handler)(Obj &obj, zqyra_kmt_algorithm_t &head);
  const char *name;  // in the line that reports a failure
};

// Has no body, as it is used only inside decltype. For noOperation it yields UnreadSet<64>, and so
// a size of 64.
template <class Set>
Set setOf(int (*)(Obj &, Set &));

// The size of a code's set is that of its handler's record.
template <auto kHandler>
constexpr Code row(uint32_t code, const char *name) {
  using Set = decltype(setOf(kHandler));
  // Captures nothing, so it converts to the plain function pointer in Code. The cast relies on
  // each record beginning with the head, and on the size check made before the call.
  const auto handler = [](Obj &obj, zqyra_kmt_algorithm_t &head) {
    return kHandler(obj, reinterpret_cast<Set &>(head));
  };
  return {code, sizeof(Set), handler, name};
}

#define CODE(code, handler, name) row<ZQYRA_OPU_UpdateAlgorithm_##handler>(ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_##code, name)

// The search takes the first match, so a code must stand here only once. A handler added here must
// take the handle and its own record, both by reference.
constexpr Code kCodes[] = {
    CODE(INIT, InitAlgStaticParam, "Initial Alg static parameter"),
    CODE(SIZE_FILTER, SetSizeFilter, "Set Size filter parameters"),
    CODE(REGION_FILTER, SetRegionFilter, "Set Region filter parameters"),
    CODE(CALIBRATE, SetCalibrateParam, "SetCalibrateParam"),
    CODE(ALG_SCENE, UpdateAlgSence, "UpdateAlgSence"),
    CODE(TEST_CALIBRATE, TestCalibrateParam, "TestCalibrateParam"),
    CODE(ENABLE_CHANNEL, DisableChannel, "EnableChannel"),
    CODE(CALIBRATE_HANDLE, RegCalibrateHandle, "RegCalibrateHandle"),
    CODE(HEATMAP_OUTPUT, SetHeatmapOutput, "SetHeatmapOutput"),
    CODE(IMAGE_TYPE, UpdateImageType, "UpdateImageType"),
    CODE(ALG_SENSITIVITY, UpdateAlgSensitivity, "UpdateAlgSensitivity"),
    CODE(ACTIVE_DB, SetActiveDB, "SetActiveDB"),
    CODE(FLUSH_ALG_CACHE, FlushAlgCache, "FlushAlgCache"),
    row<noOperation>(ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_NO_OPERATION, ""),
    CODE(QBIC_HANDLE, ConfigQbicHandle, "ConfigQbicHandle"),
    CODE(FUNCTION_MASK, SetFunctionMask, "SetFunctionMask"),
    CODE(REBUILD_BACKGROUND, RebuildMotionDetectionBackground, "RebuildMotionDetectionBackground"),
    CODE(BASE_MAP_INFO, SetBaseMapInfo, "ZQYRA_OPU_UpdateAlgorithm_SetBaseMapInfo"),
    CODE(MAX_OBJECT_NUM, SetMaximumObjectNum, "SetMaximumObjectNum"),
    CODE(MULTIPLE_ALG_PARAMS, SetMultipleAlgParams, "SetMultipleAlgParams"),
    CODE(SOT_OBJ_ID, UpdateSOTObjID, "Update SOT object id"),
    CODE(IMAGE_INFO, SetImageInfo, "SetImageInfo"),
    row<loadObjTypeMap>(ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_OBJ_CONVERT_FUNC, "GetProAPPObjToAlgObjFunc"),
    CODE(CALIBRATE_RECT, SetCalibrateRectParam, "SetCalibrateRect"),
    CODE(VERIFY_CALIBRATE_RECT, VerifyCalibrateRectParam, "VerifyCalibrateRectParam"),
    CODE(RT_OBJ_IN_REGION, GetRtObjInfoInRegion, "GetRtObjInfoInRegion"),
    CODE(PRESET_INFO, UpdatePresetInfo, "UpdatePresetInfo"),
    CODE(TRANS_DATA_CALLBACK, RegTransDataCallback, "RegTransDataCallback"),
    CODE(RV_FUSION, SetRVFusion, "SetRVFusion"),
    CODE(ACCURATE_MODE, SetAccurateMode, "SetAccurateMode"),
    CODE(SOLUTION_FUNC_CONF, SetSolutionFuncConf, ""),
    CODE(FEATURE_EXTRACT_HANDLE, SetFeatureExtractHandle, "SetFeatureExtractHandle"),
    CODE(CAMERA_PARAM, SetCameraParam, "SetCameraParam"),
    CODE(MEASURE_CAL_PARAM, SetMeasureCalParam, "SetMeasureCalParam"),
};

}  // namespace

int ZQYRA_OPU_UpdateAlgorithmInfo(zqyra_common_interface_t *itf, zqyra_kmt_algorithm_t *set) {
  Obj *const obj = itf ? ZQYRA_OPU_GetObjFromItf(itf) : nullptr;
  if (!obj || !set) return OPU_FAIL(kBadParam, "parameter itf(%p) or pAlgorithm(%p) is NULL!", ptr(itf), ptr(set));
  OPU_WARN("UpdateAlgorithmInfo, AlgType=0x%x, AlgSize=%d.", set->AlgType, set->byte_size);
  const Code *const code =
      std::find_if(std::begin(kCodes), std::end(kCodes), [=](const Code &known) { return known.code == set->AlgType; });
  // An unknown code is logged but gives 0, while a wrong size gives kBadParam.
  if (code == std::end(kCodes)) return OPU_FAIL(0, "Invalid AlgType(%d), please check!", set->AlgType);
  // Must come before the handler is called, which reads the whole record behind the head. A set
  // that is too large is refused as well as one that is too small.
  if (set->byte_size != code->size) return OPU_FAIL(kBadParam, "input param byte_size %d illegal", set->byte_size);

  // The handler that disables a camera takes the lock itself, after it has called the application.
  std::optional<HandleLock> guard;
  if (code->code != ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ENABLE_CHANNEL) guard.emplace(obj->lock);
  const bool loadsModel = code->code == ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT;
  // Clears what an earlier load left behind, so that a fault found after the handler belongs to
  // this call.
  if (loadsModel) yra::forgetLoadFault();
  const int status = code->handler(*obj, *set);
  if (status == 0) return 0;
  OPU_ERR("%s failed, status:%d", code->name, status);
  // The text adds the cause to the general failure line, for the initialisation set alone.
  if (const yra::LoadFault fault = yra::loadFault(); loadsModel && fault)
    OPU_ERR("cannot load the model: %s", fault.text);
  return status;
}
