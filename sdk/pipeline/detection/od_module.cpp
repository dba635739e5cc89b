/*
 * Starts and stops the detection module, makes instances with their detectors, carries out
 * commands on them and fills the table through which the algorithm is called. ModuleInit sets up
 * the memory and the detectors' own setup, without which Create refuses. An instance has one
 * detector slot for each image type, and curImgType tells which slot frames and most commands use.
 * Commands run under the instance's lock and may replace detectors while the instance lives on.
 * Delete destroys the detectors at once, but the instance stays until its last result is back.
 */
#include "sdk/pipeline/detection/log.h"

#include "sdk/pipeline/detection/od_module.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "sdk/core/module_start.h"
#include "sdk/pipeline/detection/od_instance.h"

namespace yra::pipeline {

namespace {

using CreateInfo = zqyra_sdk_od_yra_cnn_create_s;
using Control = zqyra_sdk_alg_od_control_s;

constexpr int32_t kArenas = ZQYRA_SDK_METABUF_MAX_BUFS;
constexpr int32_t kArenaSize = 38000;
constexpr uint32_t kDefaultPictures = 16;
constexpr uint64_t kMaxResults = 65536;
constexpr uint32_t kRebuildNow = 2;

Mutex startLock;  // Containers of several handles may be built and destroyed at once.
Module<OdInstance> module("Module_Alg_OD_YRA_CNN", "ZQYRA_SDK_ALG_OD_YRA_CNN_PrintObjName");
Memory *moduleMemory = nullptr;  // while the module runs
std::atomic<uint32_t> creationSerial{0};

// ---- The module

int ZQYRA_SDK_ALG_OD_YRA_CNN_ModuleInit() {
  const std::lock_guard<Mutex> guard(startLock);
  if (module.started()) return startModule(module, YRA_HERE);
  HeapPtr<Memory> memory(guarded([] { return makeOnHeap<Memory>("od_cnn_allocator").release(); }));
  REQUIRE(memory);
  if (const int status = detectorOps.Init(); status != 0) return status;
  if (startModule(module, YRA_HERE) != 0) {
    // The detectors' setup has succeeded, so it is undone here. The memory goes with its local
    // owner, which gives it up only after the last step that can fail.
    detectorOps.DeInit();
    return FATAL_REPORT(-1);
  }
  moduleMemory = memory.release();
  return 0;
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_DeInit() {
  const std::lock_guard<Mutex> guard(startLock);
  const bool wasStarted = module.started();
  const int stopped = stopModule(module, YRA_HERE);
  // Only the stop that takes the module from started to stopped goes on to the teardown.
  if (!wasStarted || module.started()) return stopped;
  // Instances live in this memory and letGo reaches it through moduleMemory, so the last result of
  // each instance must be back before this.
  heapDelete(std::exchange(moduleMemory, nullptr));
  const int status = detectorOps.DeInit();
  if (status != 0) LOG_ERR("Alg deinit failed:%d\n", status);
  return status != 0 ? status : stopped;
}

// ---- Instances

// The limit becomes valid, and a mask of one image type that type, which is then known before any frame comes.
CreateInfo normalised(CreateInfo info) {
  if (info.maxDetNum < 1 || info.maxDetNum > ZQYRA_SDK_OD_MAX_OBJECTS) info.maxDetNum = ZQYRA_SDK_OD_MAX_OBJECTS;
  // A value with one bit set shares no bit with its predecessor: for mask 4, 4 & 3 is 0, so
  // imageType becomes 2 and the mask 0. For mask 6, 6 & 5 is 4, and the mask stays.
  if (const uint32_t types = info.multiImageType; types != 0 && (types & (types - 1)) == 0) {
    info.imageType = __builtin_ctz(types);
    info.multiImageType = 0;
  }
  return info;
}

// Results come back only when their batch leaves the link, so there must be enough for a whole one.
uint32_t resultCountOf(const CreateInfo &info) {
  const uint32_t pictures = static_cast<int32_t>(info.maxPicNum) < 1 ? kDefaultPictures : info.maxPicNum;
  // Multiplied in 64 bits, so that large factors can't wrap round to a count below the limit. With
  // maxPicNum 0 and batchSize 4 the count is 64.
  const uint64_t count = uint64_t{pictures} * info.batchSize;
  need(count <= kMaxResults);
  // Process takes up to this many frames in one call, so with fewer results it could wait for ones
  // that its own frames hold.
  return std::max<uint32_t>(static_cast<uint32_t>(count), ZQYRA_SDK_METABUF_MAX_BUFS);
}

zqyra_utils_arenapool_s *makeArenaPool() {
  const zqyra_utils_arenapool_prm_s prm{"Arena_OD_YRA_CNN", kArenas, kArenaSize};
  zqyra_utils_arenapool_s *pool = nullptr;
  need(ZQYRA_SDK_Utils_ArenaPool_Create(&pool, &prm) == 0);
  LOG_WARN("Create arena pool success, mem: %d\n", kArenas * kArenaSize);
  return pool;
}

int deleteDetector(OdInstance &instance, uint32_t type) {
  // The slot is emptied first, so a failed deletion leaves no stale pointer and a second call on
  // the slot does nothing.
  void *const detector = std::exchange(instance.detectors[type], nullptr);
  const int status = detector ? detectorOps.Delete(detector) : 0;
  if (status != 0) LOG_ERR("OD YRA CNN v1 handle(%d) destroy failed for status: %d\n", type, status);
  return status;
}

int deleteDetectors(OdInstance &instance) {
  int status = 0;
  for (uint32_t type = 0; type < ZQYRA_SDK_ALG_IMAGE_TYPES; ++type) status |= deleteDetector(instance, type);
  return status;
}

// All that the record asks for, or none.
int createDetectors(OdInstance &instance, CreateInfo &info) {
  uint32_t type = 0;
  const int status = ZQYRA_SDK_CreateMultiAlgHandle(detectorOps.Create, instance.detectors, &info, &type);
  if (status == 0) {
    instance.curImgType = type;
  } else {
    deleteDetectors(instance);
  }
  return status;
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_Create(void **out, void *param) {
  REQUIRE(out && param && module.started());
  CreateInfo &info = *static_cast<CreateInfo *>(param);
  const auto make = [&] {
    return moduleMemory->makeTagged<OdInstance>("od_cnn_handle", info, ++creationSerial, *moduleMemory);
  };
  Block<OdInstance> instance = guarded(nullptr, make);
  if (!instance) return REFUSE("OD_CNN Obj memory malloc error!\n");
  snprintf(info.name, sizeof info.name, "od_cnn_%d", module.count());
  copyName(instance->name, info.name);
  if (const int status = createDetectors(*instance, instance->createInfo); status != 0) return status;
  // Only a complete instance is listed. When createDetectors fails it has already cleared the
  // slots, and the Block frees the rest on return.
  module.add(instance.get());
  *out = instance.release();
  return 0;
}

// Takes no lock, so no frame or command may be under way on the handle. The owner's use is given
// up even when a detector fails to go, so the handle is finished whatever the status.
int ZQYRA_SDK_ALG_OD_YRA_CNN_Delete(void *handle) {
  REQUIRE(handle);
  LOG_INFO("========= %s IN\n", __func__);
  OdInstance &instance = *static_cast<OdInstance *>(handle);
  const int status = deleteDetectors(instance);
  if (status != 0) LOG_ERR("OD_YRA_CNN free mem failed, status = %d !\n", status);
  letGo(instance);
  LOG_INFO("========= %s Out\n", __func__);
  return status;
}

// ---- Commands, all under the instance's lock. A detector goes before its successor comes: there may be room for one
// only.

int restart(OdInstance &instance, const CreateInfo *param) {
  if (!param) return REFUSE_WARN("OD CNN create parameters is NULL\n");
  CreateInfo info = normalised(*param);
  // Judged by the instance's present record, not by the new one. Such an instance replaces all its
  // detectors together.
  const bool allTypes = instance.createInfo.funcType == 26 && instance.createInfo.subFuncType == 1;
  if (info.imageType >= ZQYRA_SDK_ALG_IMAGE_TYPES && !(allTypes && info.multiImageType != 0)) {
    return REFUSE("algImageType(%d) is outof range!\n", info.imageType);
  }
  if (allTypes) {
    deleteDetectors(instance);
    const int status = createDetectors(instance, info);
    if (status != 0) return REFUSE_WARN("OD CNN restart failed, status:%d\n", status);
  } else {
    deleteDetector(instance, instance.curImgType);
    // The target slot may hold a detector of its own, whose pointer Create would overwrite. When
    // both types are the same, the slot is already empty and this does nothing.
    deleteDetector(instance, info.imageType);
    LOG_WARN("OD_YRA_CNN RESTART curImgType:%d, switch to image type:%d\n", instance.curImgType, info.imageType);
    // On failure curImgType and createInfo stay as they were, so another restart can be tried;
    // until then the current slot is empty.
    if (detectorOps.Create(&instance.detectors[info.imageType], &info) != 0) return -1;
    instance.curImgType = info.imageType;
  }
  // Frames use the new record from the next Process call on. The number of results, the arena pool
  // and usePicExt stay as they were at creation.
  instance.createInfo = info;
  return 0;
}

int rebuild(OdInstance &instance, const Control &control) {
  if (!control.param) return REFUSE("parm is null !!!\n");
  const uint32_t type = instance.curImgType;
  // The detector writes its answer into the caller's record, which is read only after this call. A
  // flag other than kRebuildNow leaves the detector in place.
  if (const int status = detectorOps.Control(instance.detectors[type], &control); status != 0) return status;
  const auto &answer = *static_cast<const zqyra_sdk_od_rebuild_s *>(control.param);
  LOG_INFO("OD_YRA_CNN CONTROL_REBUILD curImgType:%d, rebuild_flag:%d\n", type, answer.rebuild_flag);
  if (answer.rebuild_flag != kRebuildNow) return 0;
  REQUIRE(answer.scene);
  instance.createInfo.subScene = answer.scene->sub_scene;  // The scene may be the old detector's.
  deleteDetector(instance, type);
  LOG_INFO("OD_CNN CONTROL_REBUILD curImgType:%d, sub_scene:%d\n", type, instance.createInfo.subScene);
  // A copy, since the stored record may name another image type than the current one.
  CreateInfo info = instance.createInfo;
  info.imageType = type;
  return detectorOps.Create(&instance.detectors[type], &info) == 0 ? 0 : -1;
}

int tellInfo(const OdInstance &instance, CreateInfo *out) {
  if (!out) return REFUSE_WARN("OD CNN create parameters is NULL\n");
  *out = instance.createInfo;
  if (instance.curImgType != ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN) out->imageType = instance.curImgType;
  return 0;
}

int flushAll(OdInstance &instance, const Control &control) {
  int status = 0;
  for (uint32_t type = 0; type < ZQYRA_SDK_ALG_IMAGE_TYPES; ++type) {
    if (!instance.detectors[type]) continue;
    status = detectorOps.Control(instance.detectors[type], &control);
    if (status == 0) {
      LOG_INFO("Set OD YRA CNN flush success, imageType:%d\n", type);
    } else {
      LOG_ERR("Set OD YRA CNN flush fail, imageType:%d status:%d\n", type, status);
    }
  }
  return status;
}

}  // namespace

// Members are initialised in the order of their declaration, so resultCount is set before results
// and freeResults use it.
zqyra_sdk_od_yra_cnn_handle_s::zqyra_sdk_od_yra_cnn_handle_s(const CreateInfo &info, uint32_t serial, Memory &memory)
    : usePicExt(info.usePicExt != 0 || (info.sceneValid == 1 && info.funcType == 8 && info.subFuncType == 16)),
      resultCount(resultCountOf(info)),
      results(memory.array<zqyra_sdk_od_yra_cnn_result_s>(resultCount, "od_cnn_results")),
      freeResults(nameOf("Alg_OD_YRA_CNN_Result_%d", serial), resultCount),
      arenaPool(info.outputInstanceSeg ? makeArenaPool() : nullptr),
      lock(nameOf("%s_%d", "Alg_OD_YRA_CNN_Mutex", serial)),
      createInfo(normalised(info)) {
  for (uint32_t i = 0; i < resultCount; ++i) freeResults.put(&results[i]);
}

void letGo(OdInstance &instance) {
  // Decrement and test are one atomic step, so just one caller sees 0. With three results out
  // there are four users: Delete leaves three, and the release of the last result frees the
  // instance.
  if (--instance.users > 0) return;
  module.remove(&instance);
  moduleMemory->adopt(&instance).reset();
}

int ZQYRA_SDK_ALG_OD_YRA_CNN_Control(void *handle, void *record) {
  if (!handle || !record) return REFUSE_WARN("Input hndl or prm is null.\n");
  OdInstance &instance = *static_cast<OdInstance *>(handle);
  // A flush record is short, and need not be aligned like a whole one.
  Control control{};
  // These are the first 12 bytes; reserved and param stay zero unless the record is a command.
  memcpy(&control, record, offsetof(Control, cmd) + sizeof control.cmd);
  if (control.type == ZQYRA_SDK_OD_CONTROL_COMMAND) control = *static_cast<const Control *>(record);

  const std::lock_guard<NamedMutex> guard(instance.lock);
  if (control.type == ZQYRA_SDK_OD_CONTROL_COMMAND && control.cmd == ZQYRA_SDK_OD_CMD_GET_INFO) {
    return tellInfo(instance, static_cast<CreateInfo *>(control.param));
  }
  // Without a current type there is no slot to address, so everything but the query above returns
  // 0 without effect.
  if (instance.curImgType == ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN) {
    LOG_WARN("curImgType is unknownType(-1), can't restart.\n");
    return 0;
  }
  if (control.type == ZQYRA_SDK_OD_CONTROL_FLUSH) return flushAll(instance, control);
  if (control.type == ZQYRA_SDK_OD_CONTROL_COMMAND) {
    if (control.cmd == ZQYRA_SDK_OD_CMD_RESTART) return restart(instance, static_cast<CreateInfo *>(control.param));
    if (control.cmd == ZQYRA_SDK_OD_CMD_REBUILD) return rebuild(instance, control);
  }
  void *const detector = instance.detectors[instance.curImgType];
  return detector ? detectorOps.Control(detector, &control) : REFUSE("there is no detector since a failed restart\n");
}

}  // namespace yra::pipeline

int ZQYRA_SDK_Init_OD_YRA_CNN_Desc(zqyra_sdk_alg_desc_s *desc) {
  using namespace yra::pipeline;
  if (!desc) return -1;
  yra::copyName(desc->name, "alg_od_cnn");
  desc->resCount = 1;
  desc->ModuleInit = ZQYRA_SDK_ALG_OD_YRA_CNN_ModuleInit;
  desc->Process = ZQYRA_SDK_ALG_OD_YRA_CNN_Process;
  desc->Control = ZQYRA_SDK_ALG_OD_YRA_CNN_Control;
  desc->Create = ZQYRA_SDK_ALG_OD_YRA_CNN_Create;
  desc->Delete = ZQYRA_SDK_ALG_OD_YRA_CNN_Delete;
  desc->DeInit = ZQYRA_SDK_ALG_OD_YRA_CNN_DeInit;
  LOG_INFO("%s desc create!\n", desc->name);
  return 0;
}
