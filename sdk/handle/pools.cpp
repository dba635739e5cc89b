#include "sdk/handle/pools.h"

#include "sdk/handle/grid.h"
#include "sdk/handle/handle.h"

namespace yra::opu {

namespace {

uint64_t framesOfPipeline(const Obj &obj) {
  return (uint64_t{obj.maxPicNum} + obj.cfg.extend_queue_len) * obj.caps.max_channel_nr;
}

uint64_t frameCount(const Obj &obj) {
  return obj.maxPicNum >= 1 ? framesOfPipeline(obj) : obj.caps.max_channel_nr * 16;
}

// Never below the frames, so that the host link never waits for a result record.
uint64_t resultCount(const Obj &obj) {
  if (obj.maxPicNum >= 1) return framesOfPipeline(obj);
  const uint64_t factor = std::max(obj.cfg.queue_len_factor, 1);
  return std::max((obj.caps.max_channel_nr + 16) * factor, frameCount(obj));
}

uint64_t objectCount(const Obj &obj) {
  return resultCount(obj) * obj.resultObjNum;
}

uint64_t alertObjectCount(const Obj &obj) {
  return resultCount(obj) * obj.alertObjNum;
}

// ---- When a pool exists

bool always(const Obj &) {
  return true;
}

template <AlgId kId>
bool with(const Obj &obj) {
  return obj.algorithms().isOn(kId);
}

bool hasAlerts(const Obj &obj) {
  return with<OPU_ALGID_FAOA>(obj) || with<OPU_ALGID_TBA>(obj);
}

bool hasSharedAlertObjects(const Obj &obj) {
  return hasAlerts(obj) && obj.cfg.tba.alert_obj_policy == 1;
}

bool hasHeatMaps(const Obj &obj) {
  return with<OPU_ALGID_TBA>(obj) && obj.cfg.tba.use_heatmap == 1;
}

bool hasSceneObjects(const Obj &obj) {
  return with<OPU_ALGID_OD_CNN_MOV>(obj) && obj.cfg.od_cnn_mov.is_output_with_ot == 1;
}

bool hasCustomAttrs(const Obj &obj) {
  return obj.cfg.use_alg_scene && obj.cfg.alg_scene_func == 8 && obj.cfg.alg_scene_sub_func == 16;
}

bool hasOutlines(const Obj &obj) {
  return with<OPU_ALGID_OD_YRA_CNN>(obj) && obj.cfg.od_yra_cnn.output_instanceSegInfo == 1;
}

bool hasFrameRules(const Obj &obj) {
  return !obj.isVideo() && with<OPU_ALGID_TBA>(obj);
}

bool hasAlgCommon(const Obj &obj) {
  return with<OPU_ALGID_RVFUSION>(obj) || hasFrameRules(obj) ||
         (obj.cfg.alg_scene_func == 8 && obj.cfg.alg_scene_sub_func == 20);
}

template <AlgId kId>
bool takesResultsOf(const Obj &obj) {
  const int32_t mask = obj.cfg.perframe_result_alg_mask;
  return mask >= 1 && mask >> kId & 1 && obj.cfg.alg_scene_func == 8;
}

// ---- The buffers of a record

template <class Record>
bool prepare(const Obj &, Record &) {
  return true;
}

bool prepareAlerts(const Obj &obj, Result &result) {
  result.alerts = obj.memory.alloc<zqyra_kmt_alert_info_t>(obj.caps.max_alert_nr);
  result.alertBuffers = obj.memory.alloc<AlertBuffers>(obj.caps.max_alert_nr);
  return (result.alerts && result.alertBuffers) || OPU_FAIL(false, "malloc for alert info failed");
}

bool prepare(const Obj &obj, Result &result) {
  result.objects = obj.memory.alloc<zqyra_kmt_obj_info_t>(obj.resultObjNum);
  if (!result.objects)
    return OPU_FAIL(false, "malloc for detect result obj_ptr failed, mem size:%lu",
                    obj.resultObjNum * sizeof(zqyra_kmt_obj_info_t));
  return !hasAlerts(obj) || prepareAlerts(obj, result) ||
         OPU_FAIL(false, "create detct result alert info failed, status:%d", kFailed);
}

bool prepare(const Obj &obj, SceneObjects &scene) {
  scene.objects = obj.memory.alloc<zqyra_kmt_obj_info_t>(obj.resultObjNum);
  return scene.objects ||
         OPU_FAIL(false, "malloc scene od output failed, size:%lu", obj.resultObjNum * sizeof(zqyra_kmt_obj_info_t));
}

bool prepare(const Obj &obj, FrameRules &rules) {
  rules.room = std::min(obj.caps.max_rule_nr + 1, obj.caps.max_alert_nr);
  rules.rules = obj.memory.alloc<zqyra_kmt_rule_t>(rules.room);
  rules.buffers = obj.memory.alloc<FrameRules::Buffers>(rules.room);
  return (rules.rules && rules.buffers) || OPU_FAIL(false, "malloc for rule info failed");
}

bool prepare(const Obj &obj, FrameTracks &tracks) {
  tracks.pointers = obj.memory.alloc<Track *>(obj.maxObjNum);
  return tracks.pointers || OPU_FAIL(false, "malloc for ot result failed");
}

// ---- The pools

template <auto kPool>
int make(Obj &obj, const PoolSpec &spec) {
  return (obj.pools.get()->*kPool).create(obj.memory, spec, [&](auto &record) { return prepare(obj, record); });
}

constexpr const char *kNoQueue = "create que failed", *kNoMemory = "malloc for que records failed";

struct Row {
  const char *name;
  int (*create)(Obj &obj, const PoolSpec &spec);
  bool (*wanted)(const Obj &obj);
  uint64_t (*depth)(const Obj &obj);
  const char *group;  // the log's words for the failure of any pool of its kind
  const char *noQueue = kNoQueue;
  const char *noMemory = kNoMemory;
};

constexpr const char *kResults = "create detect result que", *kAlerts = "create detct result alert info";
constexpr const char *kScenes = "create detect result scene info", *kAttrs = "create obj attr que";
constexpr const char *kFrames = "create frame info";

constexpr Row kPools[] = {
    {"resultIdleQue", make<&Pools::results>, always, resultCount, kResults, "create result idle que failed",
     "malloc for detect result failed"},
    {"objBaseAttrQue", make<&Pools::baseAttrs>, always, objectCount, kResults, "create obj base attr que failed",
     "malloc for detect result obj base attr failed"},
    {"AlertExtObjQue", make<&Pools::alertObjects>, hasSharedAlertObjects, alertObjectCount, kAlerts,
     "create alert ext obj queue failed", "create alloc alert ext obj info failed"},
    {"HeatMapInfoQue", make<&Pools::heatMaps>, hasHeatMaps, resultCount, kScenes, kNoQueue, "malloc heatmap failed"},
    {"SceneODResultQue", make<&Pools::sceneObjects>, hasSceneObjects, resultCount, kScenes},
    {"PlateAttrInfoQue", make<&Pools::plates>, with<OPU_ALGID_VPR>, resultCount, kAttrs},
    {"CustomAttrInfoQue", make<&Pools::customAttrs>, hasCustomAttrs, objectCount, kAttrs},
    {"RVFusionAttrInfoQue", make<&Pools::fusionAttrs>, with<OPU_ALGID_RVFUSION>, objectCount, kAttrs},
    {"TextAttrInfoQue", make<&Pools::texts>, with<OPU_ALGID_TR_KMT>, resultCount, kAttrs},
    {"MeasureAttrInfoQue", make<&Pools::measures>, with<OPU_ALGID_OBJECT_MEASURE>, objectCount, kAttrs},
    {"CbirFeatureAttrInfoQue", make<&Pools::features>, with<OPU_ALGID_CBIR_P>, objectCount, kAttrs},
    {"InstanceSegAttrInfoQue", make<&Pools::outlines>, hasOutlines, objectCount, kAttrs},
    {"FrameInfoQue", make<&Pools::frames>, always, frameCount, kFrames},
    {"RegionFilterInfoQue", make<&Pools::regionFilters>, always, frameCount, kFrames},
    {"RuleInfoQue", make<&Pools::rules>, hasFrameRules, frameCount, kFrames},
    {"RVDataQue", make<&Pools::radar>, with<OPU_ALGID_RVFUSION>, frameCount, kFrames},
    {"YraODResultQue", make<&Pools::detections>, takesResultsOf<OPU_ALGID_OD_YRA_CNN>, frameCount, kFrames},
    {"YraOTResultQue", make<&Pools::tracks>, takesResultsOf<OPU_ALGID_OT_YRA_CNN>, frameCount, kFrames},
};

int ZQYRA_OPU_CreateTBAAttrInfoQue(Obj &obj) {
  int first = 0;
  for (int i = 0; i < kTbaAttrSlots && with<OPU_ALGID_TBA>(obj); ++i) {
    const int32_t type = obj.cfg.tba.output_attr_type[i];
    const int status = isAttrType(type) ? ZQYRA_OPU_CreateTBAAttrInfoQueByAttrType(obj, type) : 0;
    if (status != 0) OPU_ERR("create tba output attribute que (%d:%d) faild, iRet: %d", i, type, status);
    if (first == 0) first = status;
  }
  return first;
}

// Frames do without arenas when there are none.
void ZQYRA_OPU_CreateArenaPoolHandle(Obj &obj) {
  zqyra_utils_arenapool_prm_s prm{};
  snprintf(prm.name, sizeof prm.name, "OPU_ArenaPool_%p", ptr(&obj));
  prm.number = obj.pools->frames.depth();
  prm.initialSize = 64;
  if (const int status = ZQYRA_SDK_Utils_ArenaPool_Create(obj.pools->arenas.slot(), &prm)) {
    OPU_ERR("Create arena pool:%s failed, status: %d", prm.name, status);
  } else {
    OPU_WARN("Create arena pool:%s success, ", prm.name);
  }
}

// What stands beside the pools of frames.
int ZQYRA_OPU_CreateFrameInfoQue(Obj &obj) {
  Pools &pools = *obj.pools;
  pools.regionCache = obj.memory.alloc<RegionFilters>(obj.caps.max_channel_nr);
  if (!pools.regionCache) return OPU_FAIL(kFailed, "malloc for region filter cache failed");
  for (int32_t i = 0; i < obj.caps.max_channel_nr; ++i) pools.regionCache[i].table.cameraId = ZQYRA_SDK_NO_CAMERA;
  if (const int status = hasAlgCommon(obj) ? ZQYRA_OPU_CreateAlgCommonQue(obj) : 0) return status;
  if (!obj.isVideo() && with<OPU_ALGID_OD_YRA_CNN>(obj)) ZQYRA_OPU_CreateArenaPoolHandle(obj);
  if (const int status = pools.inFlight.create(obj.memory, pools.frames.depth())) return status;
  return pools.keptSets.create(obj.memory, "OPUChInfoRBTree", "OPUChInfoRBTreeLock");
}

int createAll(Obj &obj, Where where) {
  for (const Row &row : kPools) {
    if (!row.wanted(obj)) continue;
    if (const int status = row.create(obj, {row.name, row.depth(obj), row.noQueue, row.noMemory}))
      return OPU_FAIL_AT(where, status, "%s: %s failed, status:%d", row.name, row.group, status);
  }
  Pools &pools = *obj.pools;
  pools.taken = obj.memory.alloc<zqyra_kmt_result_t *>(pools.results.depth());
  if (!pools.taken)
    return OPU_FAIL_AT(where, kFailed, "malloc for detect result que failed, mem size:%lu",
                       pools.results.depth() * sizeof(void *));
  if (const int status = pools.waiting.create("resultUsingQue", pools.results.depth()))
    return OPU_FAIL_AT(where, status, "create result using que failed, status:%d", status);
  if (const int status = ZQYRA_OPU_CreateTBAAttrInfoQue(obj))
    return OPU_FAIL_AT(where, status, "%s failed, status:%d", kAttrs, status);
  if (const int status = ZQYRA_OPU_CreateFrameInfoQue(obj))
    return OPU_FAIL_AT(where, status, "%s failed, status:%d", kFrames, status);
  return 0;
}

}  // namespace

void RegionFilters::set(uint32_t entry, const zqyra_kmt_region_filter_t &filter) {
  copyRegions(detect[entry], filter.region_detect);
  copyRegions(mask[entry], filter.region_mask);
  zqyra_kmt_region_filter_t &to = table.entries[entry] = {};
  to.head.byte_size = filter.head.byte_size;
  to.region_detect = &detect[entry];
  to.region_mask = &mask[entry];
  to.camera_id = table.cameraId = filter.camera_id;
  to.filter_type = filter.filter_type;
}

uint32_t ruleBaseInfoSize(uint32_t type) {
  if (type == ZQYRA_KMT_RULE_LINE || type == ZQYRA_KMT_RULE_REGION) return sizeof(zqyra_kmt_rule_shape_t);
  return type == ZQYRA_KMT_RULE_FENCE ? sizeof(zqyra_kmt_rule_fence_t) : 0;
}

int ZQYRA_OPU_CreateResultQues(Obj &obj) {
  if (obj.cfg.queue_len_factor < 1) OPU_WARN("kmt_factor(%d) <=0!!!, use default value:1", obj.cfg.queue_len_factor);
  obj.pools.reset(heapNew<Pools>());
  const int status = obj.pools ? createAll(obj, YRA_HERE) : kFailed;
  if (status != 0) ZQYRA_OPU_FreeResultQues(obj);
  return status;
}

void ZQYRA_OPU_FreeResultQues(Obj &obj) {
  if (const void *const arenas = obj.pools ? obj.pools->arenas.get() : nullptr) {
    if (const int status = obj.pools->arenas.destroy()) {
      OPU_ERR("pObj:%p Destory arena pool:%p failed!, ret:%d", ptr(&obj), arenas, status);
    } else {
      OPU_WARN("pObj:%p Destory arena pool:%p success", ptr(&obj), arenas);
    }
  }
  obj.pools.reset();
}

int ZQYRA_OPU_CreateTBAAttrInfoQueByAttrType(Obj &obj, int32_t type) {
  Pools &pools = *obj.pools;
  if (ZQYRA_OPU_GetTBAAttrInfoQue(pools, type)) return OPU_WARN("tba output attr que(%d) has been created.", type), 0;
  const int slot = ZQYRA_OPU_GetValidAttrQueNum(pools);
  if (slot == kTbaAttrSlots) return OPU_FAIL(0, "tba output attribute que have no idle node for type(%d)", type);
  constexpr int32_t kTypes[] = {ZQYRA_KMT_ATTR_FEATURE,      ZQYRA_KMT_ATTR_QBIC,       ZQYRA_KMT_ATTR_TRAJECTORY,
                                ZQYRA_KMT_ATTR_ALARM_FILTER, ZQYRA_KMT_ATTR_SHIP_CARGO, ZQYRA_KMT_ATTR_VEHICLE_CARGO};
  if (std::count(std::begin(kTypes), std::end(kTypes), type) == 0)
    return OPU_FAIL(kBadParam, "tba output attribute type(%d:%d) is invalid", slot, type);
  char name[32];
  snprintf(name, sizeof name, "%s_%d", "TBAAttrInfoQue", type);
  const PoolSpec spec{name, objectCount(obj), kNoQueue, kNoMemory};
  if (const int status = pools.alertAttrs[slot].pool.create(obj.memory, spec, [](OpenAttr &) { return true; }))
    return status;
  pools.alertAttrs[slot].type = type;
  OPU_WARN("create tba output attr que(%d) sucessfully", type);
  return 0;
}

int ZQYRA_OPU_CreateAlgCommonQue(Obj &obj) {
  if (obj.pools->algCommon.exists()) return OPU_INFO("alg common data queue has been created, return!"), 0;
  const int status = make<&Pools::algCommon>(obj, {"AlgCommDataQue", frameCount(obj), kNoQueue, kNoMemory});
  if (status == 0) OPU_INFO("create alg common data queue sucessfully!");
  return status;
}

Pool<OpenAttr> *ZQYRA_OPU_GetTBAAttrInfoQue(Pools &pools, int32_t type) {
  for (auto &slot : pools.alertAttrs)
    if (type != 0 && slot.type == type) return &slot.pool;
  return nullptr;
}

int ZQYRA_OPU_GetValidAttrQueNum(const Pools &pools) {
  int count = 0;
  for (const auto &slot : pools.alertAttrs) count += slot.type != 0;
  return count;
}

RegionFilters *ZQYRA_OPU_FindRegionFilterCacheSlot(Obj &obj, uint32_t camera) {
  if (camera == ZQYRA_SDK_NO_CAMERA) return nullptr;
  for (const uint32_t wanted : {camera, uint32_t{ZQYRA_SDK_NO_CAMERA}}) {
    for (int32_t i = 0; i < obj.caps.max_channel_nr; ++i)
      if (obj.pools->regionCache[i].table.cameraId == wanted) return &obj.pools->regionCache[i];
  }
  return nullptr;
}

}  // namespace yra::opu
