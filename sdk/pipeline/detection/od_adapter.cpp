/*
 * Wraps the detector's C functions into the DetectorOps table, through which an instance is
 * created, fed with pictures, controlled and deleted. Create copies the caller's record into a
 * heap object that also holds the scene and an output buffer, and that object is the handle.
 * Processing runs picture by picture: the detector fills the buffer, and the hits are converted
 * into the caller's result before the next picture overwrites it. Since the buffer belongs to the
 * handle, process calls on one handle must not overlap.
 */
#include "sdk/pipeline/detection/log.h"

#include "sdk/pipeline/detection/od_adapter.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/detection/detector_api.h"
#include "sdk/pipeline/detection/frame_config.h"
#include "sdk/pipeline/detection/image_type.h"

namespace yra::pipeline {

namespace {

using CreateInfo = zqyra_sdk_od_yra_cnn_create_s;
using Result = zqyra_sdk_od_yra_cnn_result_s;
using Object = zqyra_sdk_od_yra_cnn_obj_s;
using Found = zqyra_od_obj_info_v2_t;

// For missing arguments in processing and in the size filter; a control call without a handle or
// record gives -1 instead.
constexpr int kBadParameter = -2;

constexpr DetectorApi kModelWrappers{ZQ_OD_YRA_CNN_Init,   ZQ_OD_YRA_CNN_Uninit,  ZQ_OD_YRA_CNN_CheckInfo,
                                     ZQ_OD_YRA_CNN_Create, ZQ_OD_YRA_CNN_Destroy, ZQ_OD_YRA_CNN_ProcessV3,
                                     ZQ_OD_YRA_CNN_Control};
// Read anew for each call. A swap during an instance's life would hand its handle to a detector
// that did not make it, so swap only when none exist.
std::atomic<const DetectorApi *> chosenApi{&kModelWrappers};

const DetectorApi &api() {
  return *chosenApi;
}

// algorithmInfo holds addresses of other members, so an object must not be copied or moved once it
// has been described.
struct zqyra_sdk_od_yra_cnn_v1_s {
  void *handle;
  CreateInfo createInfo;
  zqyra_od_algorithm_info_t algorithmInfo;  // points to the scene, and into createInfo
  zqyra_alg_scene_t scene;
  Found output[DROV_OS_MAX_OBJ_NUM];  // of one picture
};
using Detector = zqyra_sdk_od_yra_cnn_v1_s;

// ---- Life

int ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Init() {
  if (const int status = api().Init(); status != 0) {
    LOG_ERR("OD YRA CNN init failed, status:%d\n", status);
    return status;
  }
  // The detector gets our registration function to add console commands of its own. That is a
  // convenience: a refusal is logged, and the initialisation still succeeds.
  zqyra_alg_debugcmd_reg_t registration{sizeof registration, ZQYRA_SDK_DebugCmdReg, {}};
  if (const int status = api().Control(nullptr, ZQYRA_ALG_CMD_REG_DEBUG_CMD, &registration); status != 0) {
    LOG_WARN("reg od cnn deubg cmd error: %d\n", status);
  } else {
    LOG_INFO("reg od cnn deubg cmd success\n");
  }
  return 0;
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_V1_DeInit() {
  return api().Uninit();
}

void describeScene(zqyra_alg_scene_t &scene, const CreateInfo &from) {
  scene.size = sizeof scene;
  scene.scene = from.sceneType;
  scene.func = from.funcType;
  // The scene numbers image types differently from the algorithm record, which gets imageType
  // unchanged: type 1 is written here as 3.
  scene.imagelight = ZQYRA_SDK_ConvertImageTypeToAlg(from.imageType);
  scene.daynight = from.daynight;
  scene.sub_func = from.subFuncType;
  scene.sub_scene = from.subScene;
  scene.channels = from.channels;
  LOG_WARN(
      "OD_YRA_CNN create alg_scene: scene=%d, sub_scene=%d, imagelight=%d, func=%d, sub_func=%d, channels=%d, "
      "daynight=%d.\n",
      scene.scene, scene.sub_scene, scene.imagelight, scene.func, scene.sub_func, scene.channels, scene.daynight);
}

// Needs createInfo to be filled in already, in its final place, because the platform configuration
// is passed on by address. The model path is handed over as a pointer, without a copy of the text.
void describeAlgorithm(Detector &detector) {
  CreateInfo &from = detector.createInfo;
  zqyra_od_algorithm_info_t &info = detector.algorithmInfo;
  info.size = sizeof info;
  info.daynight = from.daynight;
  info.scene_type = from.sceneType;
  info.weight_path = from.modelPath;
  info.reserved0 = from.reserved0;
  info.platform_config_ptr = &from.platformConfig;
  info.sensity = from.sensitivity;
  info.image_type = from.imageType;
  info.max_det_num = from.maxDetNum;
  LOG_WARN("OD_YRA_CNN create info: sencetype=%d, max_det_num=%d, image_type=%d, sensity=%d, model_path=%s\n",
           info.scene_type, info.max_det_num, info.image_type, info.sensity, from.modelPath ? from.modelPath : "");
  // Without a valid scene, the algorithm record is left with no pointer to one.
  if (from.sceneValid == 1) {
    describeScene(detector.scene, from);
    info.scene = &detector.scene;
  }
  // Comes last because it judges the completed record. The verdict is not acted on here; it goes
  // to the detector inside the record.
  info.check_result = api().CheckInfo(&info);
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Create(void **out, const CreateInfo *info) {
  REQUIRE(out && info);
  *out = nullptr;
  // Owned here until release(), so each failing return below frees the object, and the caller's
  // *out stays null.
  HeapPtr<Detector> detector(heapNew<Detector>());
  if (!detector) return REFUSE("OD_CNN v1 obj malloc error!\n");
  detector->createInfo = *info;
  describeAlgorithm(*detector);
  if (const int status = api().Create(&detector->handle, &detector->algorithmInfo); status != 0) {
    return REFUSE("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Create failed, status=%d.\n", status);
  }
  // Compared as signed, so 0xFFFFFFFF counts as -1 and is passed over, as are 0 and 1. A refused
  // setting does not undo the creation.
  if (static_cast<int32_t>(info->skipFrames) > 1) {
    const int status = api().Control(detector->handle, ZQYRA_ALG_CMD_SKIP_FRAMES, &detector->createInfo.skipFrames);
    if (status != 0) LOG_INFO("Set skip frame(%d) failed, status:%d\n", info->skipFrames, status);
  }
  LOG_WARN("create od yra cnn(%p) success, max det num:%d\n", detector->handle, info->maxDetNum);
  *out = detector.release();
  return 0;
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Delete(void *handle) {
  REQUIRE(handle);
  // Takes ownership back, so the memory is freed on return even if the detector's Destroy reports
  // an error. The handle is dead either way.
  const HeapPtr<Detector> detector(static_cast<Detector *>(handle));
  if (api().Destroy(detector->handle) < 0) {
    LOG_ERR("ZQ_OD_YRA_CNN_Destroy failed, handle %p\n", detector->handle);
  } else {
    LOG_INFO("Delete ZQ_OD_YRA_CNN_Destroy Handle %p\n", detector->handle);
  }
  return 0;
}

// ---- Pictures

uint32_t structTypeOf(const void *record) {
  // Copies just the common head, since the record's full type is not known yet. A null record
  // reads as type 0.
  zqyra_alg_struct_head_t head{};
  if (record) memcpy(&head, record, sizeof head);
  return head.struct_type;
}

template <class T>
T *allocateIn(zqyra_utils_arena_s *arena) {
  // The block belongs to the arena; nothing here frees it singly.
  return static_cast<T *>(ZQYRA_SDK_Utils_ArenaPool_Alloc(arena, sizeof(T)));
}

// The detector's own attributes hold until its next call only. Null when the arena has no room.
zqyra_alg_polygon_attr_t *copyOutline(const zqyra_alg_polygon_attr_t &from, zqyra_utils_arena_s *arena) {
  // Attribute and polygon share one allocation, so there is never an attribute whose polygon found
  // no room.
  struct Outline {
    zqyra_alg_polygon_attr_t attribute;
    zqyra_alg_polygon_t polygon;
  };
  Outline *const copy = allocateIn<Outline>(arena);
  if (!copy) return nullptr;
  copy->attribute = from;
  // The copied attribute still points at the detector's polygon; turn it to our copy, which
  // outlasts the detector's next call.
  copy->attribute.polygon = &copy->polygon;
  if (from.polygon) copy->polygon = *from.polygon;
  // Keeps readers of the copy within the polygon's fixed array, whatever count the detector gave.
  copy->polygon.point_num = std::min<uint32_t>(copy->polygon.point_num, DROV_POLYGON_MAX_POINTS);
  return &copy->attribute;
}

// An object without attributes gets null silently, while a missing or full arena gets null with an
// error. Attributes that cannot be copied are dropped one by one and the rest is kept.
zqyra_alg_attr_list_t *ZQYRA_SDK_ALG_OD_YRA_CNN_V1_GetMetadata(const zqyra_alg_attr_list_t &from,
                                                               zqyra_utils_arena_s *arena) {
  if (from.count == 0) return nullptr;
  auto *const list = arena ? allocateIn<zqyra_alg_attr_list_t>(arena) : nullptr;
  if (!list) {
    LOG_ERR("%s\n", arena ? "OD_CNN v1 objAttrDst malloc error!" : "Input arenaHandle is NULL!");
    return nullptr;
  }
  list->size = sizeof *list;
  list->struct_type = ZQYRA_ALG_STRUCT_ATTR_LIST;
  // Bounded by the array as well as by the detector's count.
  for (uint32_t i = 0; i < std::min<size_t>(from.count, std::size(from.attrs)); ++i) {
    const uint32_t type = structTypeOf(from.attrs[i]);
    if (type != ZQYRA_ALG_STRUCT_POLYGON_ATTR) {
      LOG_WARN("Unsupported attr type: %d\n", type);
    } else if (auto *const copy = copyOutline(*static_cast<const zqyra_alg_polygon_attr_t *>(from.attrs[i]), arena)) {
      // Appending closes the gaps that skipped attributes would leave.
      list->attrs[list->count++] = copy;
    } else {
      LOG_ERR("OD_CNN v1 obj_attr[%d] malloc error, struct type: %d\n", i, type);
    }
  }
  return list;
}

// Modes 7 and 8 give 3, 9 gives 1 and 0 gives 0; any other value, negative ones included, gives 2.
uint32_t typeOfDetectionMode(int32_t detmode) {
  if (detmode == 7 || detmode == 8) return 3;
  if (detmode == 9) return 1;
  return detmode == 0 ? 0 : 2;
}

// With typeByMode the type is derived from the detection mode and the detector's extra words are
// left out. Otherwise its own type and those words are passed through.
void convertObject(const Found &from, bool typeByMode, Object &to) {
  to.rect = from.rect;
  to.conf = from.score;
  to.detmode_type = from.det_type;
  to.sub_type = from.sub_type;
  if (typeByMode) {
    to.type = typeOfDetectionMode(from.detmode);
  } else {
    to.type = from.bold_type;
    to.detectorWords[0] = from.cellId;
    to.detectorWords[1] = from.layerid;
    to.detectorWords[2] = from.anchorId;
    to.detectorWords[3] = from.word_after_score;
    std::copy_n(from.words_after_sub_type, 2, to.subTypeWords);
  }
  // The metadata carries a single struct type, so an object has either a box pair or an attribute
  // list, not both.
  if (structTypeOf(from.metadata) == ZQYRA_ALG_STRUCT_BOX_PAIR) {
    to.hasBoxPair = 1;
    memcpy(to.boxPair, static_cast<const zqyra_alg_box_pair_t *>(from.metadata)->vectors, sizeof to.boxPair);
  }
}

// Appends to the result, so it has to arrive with a count of 0 for one picture's objects to fit.
// The arena stored in it holds the attribute copies, which are thus valid no longer than that
// arena.
void convertObjects(const Detector &detector, int32_t found, zqyra_utils_arenapool_s *arenas, Result &result) {
  if (arenas) {
    const int status = ZQYRA_SDK_Utils_ArenaPool_Get(arenas, &result.arena);
    if (status != 0) LOG_ERR("Get arena handle from arena pool failed! status: %d\n", status);
  }
  for (int32_t i = 0; i < std::min<int32_t>(found, DROV_OS_MAX_OBJ_NUM); ++i) {
    const Found &from = detector.output[i];
    // The score is a fraction and the threshold a percentage: with a threshold of 50, a score of
    // 0.45 is dropped (45 < 50) and 0.5 is kept.
    if (from.score * 100 < static_cast<float>(detector.createInfo.confThreshold)) continue;
    Object &to = result.objects[result.count];
    // Ids count the kept objects, not the detector's: if its entries 0 and 2 pass, they get ids 0
    // and 1. The idx logged below is the detector's.
    to.obj_id = static_cast<int32_t>(result.count++);
    convertObject(from, detector.createInfo.detMode != 0, to);
    if (arenas && structTypeOf(from.metadata) == ZQYRA_ALG_STRUCT_ATTR_LIST) {
      to.attrs =
          ZQYRA_SDK_ALG_OD_YRA_CNN_V1_GetMetadata(*static_cast<zqyra_alg_attr_list_t *>(from.metadata), result.arena);
    }
    LOG_INFO(
        "OD_YRA_CNN Result: idx:%d, rect:[%d,%d],[%d,%d], type:%d, conf:%.2lf,  detmode_type:%d, sub_type:%d, "
        "obj_id:%d\n",
        i, to.rect.ul.x, to.rect.ul.y, to.rect.lr.x, to.rect.lr.y, to.type, to.conf, to.detmode_type, to.sub_type,
        to.obj_id);
  }
}
// convertObjects() writes up to DROV_OS_MAX_OBJ_NUM objects without testing the result's capacity;
// this guarantees the room.
static_assert(uint32_t{DROV_OS_MAX_OBJ_NUM} <= ZQYRA_SDK_OD_MAX_OBJECTS);

// The number of objects in the detector's output, or a negative status.
int detect(Detector &detector, const zqvis_pic_v2_tag *picture, uint64_t extValue, zqyra_sdk_alg_time_s *time) {
  const zqyra_od_input_ext_t extension{{}, extValue, {}};
  // An extValue of 0 means there is none, and the detector then gets no extension at all.
  const zqyra_od_input_t input{sizeof input, picture, extValue ? &extension : nullptr, {}};
  zqyra_od_result_t result{sizeof result, 0, detector.output, {}};
  // Clears the previous picture's objects, whose metadata pointers no longer hold once the
  // detector runs again.
  memset(detector.output, 0, sizeof detector.output);

  const bool timed = time && time->valid;
  const uint32_t startMs = timed ? ZQYRA_SDK_Osa_GetCurMsTime() : 0;
  const int status = guarded([&] { return api().ProcessV3(detector.handle, &input, &result, 1); });
  // Failed calls are timed and counted as well.
  if (timed) {
    time->algTime += ZQYRA_SDK_Osa_GetCurMsTime() - startMs;
    ++time->algCount;
    ++time->algCountAlt;
  }
  // Negative values are reserved for failures, so a negative object count is raised to 0 and a
  // positive status still counts as success.
  return status < 0 ? status : std::max(result.num, 0);
}

// One bad picture does not stop the batch: the others are still processed, and the first failure
// is returned. If the second and third pictures fail with -5 and -7, the result is -5. A failed
// picture's result is left as it came.
int ZQYRA_SDK_ALG_OD_YRA_CNN_V3_Process(void *handle, const zqyra_sdk_od_yra_cnn_input_s *input, Result *const *results,
                                        zqyra_sdk_alg_time_s *time) {
  if (!handle || !input || !results) {
    LOG_ERR("parameter hndl(%p) or In(%p) ot Out(%p) is NULL\n", handle, input, results);
    return kBadParameter;
  }
  Detector &detector = *static_cast<Detector *>(handle);
  int failure = 0;
  for (uint32_t i = 0; i < input->num; ++i) {
    const int found = detect(detector, input->pictures[i], input->extValues[i], time);
    if (found >= 0) {
      convertObjects(detector, found, input->arenaPool, *results[i]);
      continue;
    }
    LOG_ERR("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Process error! status : %d\r\n", found);
    if (failure == 0) failure = found;
  }
  return failure;
}

// ---- Commands

int flushCamera(const Detector &detector, uint32_t camera) {
  zqyra_alg_flush_t flush{sizeof flush, static_cast<int32_t>(camera), 0, {}};
  return api().Control(detector.handle, ZQYRA_ALG_CMD_FLUSH, &flush);
}

// For commands whose payload goes to the detector as it is.
int setFilter(const Detector &detector, uint32_t cmd, void *param, const char *what) {
  const int status = api().Control(detector.handle, cmd, param);
  if (status == 0) {
    LOG_WARN("Set %s success\n", what);
  } else {
    LOG_ERR("Set %s failed, status:%d\n", what, status);
  }
  return status;
}

// Null is tolerated: it is logged and reported as success, and the detector, not having been
// called, keeps its present setting. The size filter below treats null as an error instead.
int setOptionalFilter(const Detector &detector, uint32_t cmd, void *param, const char *what) {
  if (param) return setFilter(detector, cmd, param, what);
  LOG_WARN("OD YRA CNN %s can not be null\n", what);
  return 0;
}

int setSizeFilter(const Detector &detector, void *param) {
  if (param) return setFilter(detector, ZQYRA_ALG_CMD_BBOX_FILTER, param, "size filter");
  LOG_ERR("OD YRA CNN size filter can not be null\n");
  return kBadParameter;
}

int getRebuildInfo(const Detector &detector, void *param) {
  const int status = api().Control(detector.handle, ZQYRA_ALG_CMD_GET_REBUILD_INFO, param);
  if (status != 0) LOG_ERR("OD YRA CNN get rebuild handle info fail, status:%d\n", status);
  return status;
}

// Null gives 0 without reaching the detector.
int setSkipFrames(const Detector &detector, zqyra_sdk_od_param_s *param) {
  if (!param) {
    LOG_ERR("Set OD YRA CNN skip frames failed with parameters is null\n");
    return 0;
  }
  LOG_WARN("Set OD YRA CNN skip frames:%d\n", param->skipFrames);
  const int status = api().Control(detector.handle, ZQYRA_ALG_CMD_SKIP_FRAMES, &param->skipFrames);
  if (status == 0) {
    LOG_WARN("Set OD YRA CNN skip frames success\n");
  } else {
    LOG_ERR("OD YRA CNN set skip frames fail, status:%d\n", status);
  }
  return status;
}

int getFeatureSize(const Detector &detector, void *param) {
  if (!param) {
    LOG_ERR("Set OD YRA CNN get feature size failed with parameters is null\n");
    return 0;
  }
  const int status = api().Control(detector.handle, ZQYRA_ALG_CMD_GET_FEATURE_SIZE, param);
  if (status == 0) {
    LOG_INFO("Set OD YRA CNN get feature size success\n");
  } else {
    LOG_ERR("OD YRA CNN get feature size fail, status:%d\n", status);
  }
  return status;
}

int updateRules(const Detector &detector, const zqyra_opu_frame_rule_cfg_s *param) {
  // The record the detector expects: a pointer of 8 bytes, a count of 4 and 13 reserved words of 4
  // make 64, which the assertion holds fast. The rules themselves are passed by pointer, not
  // copied.
  struct {
    const zqyra_kmt_rule_t *rules;
    uint32_t count;
    uint32_t reserved[13];
  } update{};
  static_assert(sizeof update == 64);
  // Unlike the filters, null is a request of its own here: the zeroed record still goes out and
  // tells the detector that there are no rules.
  if (param) {
    update = {param->rules, param->rule_num, {}};
    LOG_INFO("OD YRA CNN Update Rule, rule num:%d\n", update.count);
  } else {
    LOG_WARN("OD YRA CNN Update Zero Rule\n");
  }
  const int status = api().Control(detector.handle, ZQYRA_ALG_CMD_UPDATE_RULE, &update);
  if (status == 0) {
    LOG_INFO("Set OD YRA CNN Update Rule success\n");
  } else {
    LOG_ERR("OD YRA CNN Update Rule failed, status:%d\n", status);
  }
  return status;
}

int runCommand(const Detector &detector, uint32_t cmd, void *param) {
  // The cast is made before the command is known; use it only in cases whose payload really is
  // this record.
  auto *const parameters = static_cast<zqyra_sdk_od_param_s *>(param);
  switch (cmd) {
    case ZQYRA_SDK_OD_CMD_REGION_FILTER:
      return setOptionalFilter(detector, ZQYRA_ALG_CMD_REGION_FILTER, param, "Region filter");
    case ZQYRA_SDK_OD_CMD_FLUSH_DATA:
      LOG_WARN("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control FLUSH_DATA\n");
      // This command names no camera, so camera 0 is flushed. The flush control further down
      // carries a camera of its own.
      return flushCamera(detector, 0);
    case ZQYRA_SDK_OD_CMD_UPDATE_PARAM:
      LOG_WARN("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control UPDATE_PARAM sen:%d, status:%d\n",
               parameters ? parameters->sensitivity : 0, 0);
      // Nothing is sent to the detector; the new sensitivity is just logged.
      return 0;
    case ZQYRA_SDK_OD_CMD_REBUILD:
      return getRebuildInfo(detector, param);
    case ZQYRA_SDK_OD_CMD_SKIP_FRAMES:
      return setSkipFrames(detector, parameters);
    case ZQYRA_SDK_OD_CMD_ALG_RECTS:
      return setOptionalFilter(detector, ZQYRA_ALG_CMD_SET_RECTS, param, "alg rects");
    case ZQYRA_SDK_OD_CMD_FEATURE_SIZE:
      return getFeatureSize(detector, param);
    case ZQYRA_SDK_OD_CMD_SIZE_FILTER:
      return setSizeFilter(detector, param);
    case ZQYRA_SDK_OD_CMD_UPDATE_RULE:
      return updateRules(detector, static_cast<const zqyra_opu_frame_rule_cfg_s *>(param));
    default:
      LOG_INFO("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control input zqyra_sdk_alg_od_control_s::cmd type error \n");
      // Unknown commands count as success, so a caller cannot tell from the status that one was
      // ignored.
      return 0;
  }
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control(void *handle, const zqyra_sdk_alg_od_control_s *control) {
  if (!handle || !control) return -1;
  const Detector &detector = *static_cast<Detector *>(handle);
  if (control->type == ZQYRA_SDK_OD_CONTROL_COMMAND) return runCommand(detector, control->cmd, control->param);
  if (control->type != ZQYRA_SDK_OD_CONTROL_FLUSH) {
    LOG_WARN("Not support this CMD\n");
    return 0;
  }
  LOG_WARN("ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control CMD_FLUSH\n");
  // For this control type the cmd field holds the camera's id, not a command.
  const int status = flushCamera(detector, control->cmd);
  if (status == 0) {
    LOG_INFO("Set OD YRA CNN flush success, CID:%d\n", control->cmd);
  } else {
    LOG_ERR("Set OD YRA CNN flush fail, CID:%d status:%d\n", control->cmd, status);
  }
  return status;
}

}  // namespace

// Filled by position: create, process, control, delete, init, deinit. A change of order in
// DetectorOps must be followed here.
const DetectorOps ZQYRA_SDK_ALG_OD_YRA_CNN_V1_OPS{
    ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Create, ZQYRA_SDK_ALG_OD_YRA_CNN_V3_Process, ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Control,
    ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Delete, ZQYRA_SDK_ALG_OD_YRA_CNN_V1_Init,    ZQYRA_SDK_ALG_OD_YRA_CNN_V1_DeInit};

void useDetectorApi(const DetectorApi *other) {
  // Calls already under way finish with the table they loaded; later ones see the new one.
  chosenApi = other ? other : &kModelWrappers;
}

}  // namespace yra::pipeline
