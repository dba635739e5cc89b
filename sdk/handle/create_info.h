// The records from which the algorithms make their instances.
#pragma once

#include "platform/novatek/kepo_grv_platform_config.h"
#include "sdk/handle/handle.h"

namespace yra::opu {

// A record of the size that its algorithm expects.
template <class Fields, size_t kSize>
struct Sized : Fields {
  uint8_t reserved[kSize - sizeof(Fields)];
};

struct Solution {
  uint32_t sceneValid, func, subFunc;
};

struct SceneSettings {
  Solution solution;
  uint32_t scene, subScene, imageType, sensitivity;
};

// What every record but the detector's and the vote's begins with.
struct CreateBase {
  kepo_grv_platform_config_t platform;
  uint32_t maxObjNum;
};

struct SceneCreateBase : CreateBase {
  SceneSettings settings;
  uint32_t maxPicNum;
};

struct OdCreate : SceneCreateBase {
  const OdSection *section;
  uint32_t maxFaceNum, maxBodyNum, unitCode, update;
};

struct OdTextCreate : SceneCreateBase {
  const OdTextSection *section;
  uint32_t update;
};

struct OtCreate : SceneCreateBase {
  zqyra_kmt_image_info_t camera;
  zqyra_image_info_tag picture;
  uint32_t unitCode, filterValue;
  int32_t maxActiveTracks, suppressStatic;
};

struct OdCnnMovCreate : SceneCreateBase {
  const OdCnnMovSection *section;
  zqyra_kmt_trans_data_cb_t transData;
  uint32_t cameras, multiImageType;
};

struct OtYraCnnCreate : SceneCreateBase {
  const OtYraCnnSection *section;
  zqyra_image_info_tag picture;
  uint32_t maxTrackNum, cameras, multiImageType;
};

struct TbaCreate : SceneCreateBase {
  const TbaSection *section;
  zqyra_image_info_tag picture;
  uint32_t fps, maxAlertNum, maxRuleNum, maxVideoObjNum, maxRadarObjNum, trackCapacity, sourceCode, filterValue;
  int32_t heatMapSkip;
  uint32_t heatMapEnable;
  uint32_t solutionsSet, solutionsEnabled;  // a bit for each function type
  int32_t attrTypes[kTbaAttrSlots];
  uint32_t attrNum;
};

struct FaoaPicture {
  uint32_t width, height, format, reserved[12];
};

struct FaoaCreate : CreateBase {
  const char *modelPath;
  const FaoaPicture *picture;
  int32_t fps;
};

struct MdCreate : SceneCreateBase {
  int32_t algType;
  uint32_t cameras;
};

struct VprCreate : CreateBase {
  const PlateSection *section;
  uint32_t maxPicNum, unitCode;
};

struct VpdCreate : CreateBase {
  Path modelPath;
  int32_t algMode, countryCode, areaCode, sceneType;
};

struct TrCreate : CreateBase {
  const AlgSection *section;
  uint16_t imageType;
  uint32_t scene;
};

struct CommonVoteCreate {
  CommonVoteSection section;
  uint32_t batchSize;
};

// The record is 140 bytes, so its pointers lie at any multiple of four.
#pragma pack(push, 4)
struct CbirCreate : CreateBase {
  const char *modelPath, *featureModelPath;
  uint32_t imageType, enable, featureFlags;
};
#pragma pack(pop)

struct RvFusionCreate : CreateBase {
  int32_t maxVideoObjNum, maxRadarObjNum, method;
};

struct MeasureCreate : CreateBase {
  zqyra_image_info_tag picture;
  uint32_t enable, fps;
};

// Room for the record of any algorithm; its address is that of the record.
union CreateInfo {
  uint8_t bytes[2304];
  zqyra_sdk_od_yra_cnn_create_s odYraCnn;
  Sized<OdCreate, 352> od;
  Sized<OdTextCreate, 208> odText;
  Sized<OtCreate, 1216> ot;
  Sized<OdCnnMovCreate, 296> odCnnMov;
  Sized<OtYraCnnCreate, 288> otYraCnn;
  Sized<TbaCreate, 408> tba;
  struct {
    Sized<FaoaCreate, 152> record;
    FaoaPicture picture;
  } faoa;
  Sized<MdCreate, 288> md;
  Sized<VprCreate, 176> vpr;
  Sized<VpdCreate, 2304> vpd;
  Sized<TrCreate, 128> tr;
  Sized<CommonVoteCreate, 32> commonVote;
  Sized<CbirCreate, 140> cbir;
  Sized<RvFusionCreate, 120> rvFusion;
  Sized<MeasureCreate, 304> measure;
};

struct CreateOptions {
  uint32_t batchSize = 1;           // unless the pipeline file or the algorithm's section names one
  bool perCamera = false;           // the detectors then keep what lies outside the regions, for a tracker
  zqyra_kmt_image_info_t camera{};  // for the algorithms that have an instance for each
  bool imageTypeOfCamera = false;   // in place of the configured one
};

// Fills the algorithm's record from the handle's present settings. It points into the handle and into itself.
void setCreateInfo(Obj &obj, AlgId id, const CreateOptions &options, CreateInfo &info);

// The depth of the pipeline: the largest of its algorithms', or 0 when none has one.
uint32_t ZQYRA_OPU_GetMaxPicNum(const Obj &obj);
// The objects that the alerts of one frame can have.
uint32_t ZQYRA_OPU_GetAlertExtObjNum(const Obj &obj);

}  // namespace yra::opu
