#include "sdk/handle/container.h"

#include "sdk/handle/create_info.h"
#include "sdk/handle/results/results.h"

namespace yra::opu {

namespace {

zqyra_sdk_container_init_s containerSettings(const Obj &obj) {
  zqyra_sdk_container_init_s init{};
  copyName(init.name, ZQYRA_OPU_GetContainerName(obj.caps.pipeline_type));
  init.bufFactorA = obj.caps.batch_size;
  init.bufFactorB = 4;
  init.statEnable = 1;
  init.poolThreads = obj.cfg.threads_num;
  init.poolThreadsPerCpu = obj.cfg.threads_num_percpu;
  init.outDataCb = ZQYRA_OPU_PackUpResult;
  init.batchSize = obj.caps.batch_size;
  init.diffInoutFactor = obj.isVideo() ? obj.maxObjNum : 0;
  init.metabufMaxNum = ZQYRA_SDK_METABUF_MAX_BUFS;
  init.version = ZQYRA_SDK_CONTAINER_VERSION;
  init.poolPolicy = obj.cfg.threads_policy;
  init.poolPriority = obj.cfg.threads_pri;
  init.instBusy = obj.cfg.scheduleByCamera;
  init.bindPoolThreads = obj.cfg.threads_bind_cpu_delay_create;
  return init;
}

int readPipeline(Obj &obj, const char *name) {
  PipelineTables &tables = obj.pipeline;
  tables.partAlgs.records = tables.partRecords;
  zqyra_sdk_pipeline_create_info_s info{};
  info.pPipelineName = name;
  info.Container = obj.container;
  info.InitAlgFunc = ZQYRA_OPU_GetAlgDesc;
  info.GetAlgIDFunc = ZQYRA_OPU_GetAlgIdByName;
  info.AlgMsk = &tables.attached.words[0];
  info.AlgMskExt = &tables.attached.words[1];
  info.algSettings = tables.settings;
  info.algCaps = tables.caps;
  info.partAlgs = &tables.partAlgs;
  return ZQYRA_SDK_CreatePipelineByCfg(obj.cfg.pipeline_cfg_file[0] ? obj.cfg.pipeline_cfg_file : nullptr, &info);
}

int ZQYRA_OPU_CreateOneContainer(Obj &obj) {
  const zqyra_sdk_container_init_s init = containerSettings(obj);
  if (const int status = ZQYRA_SDK_Container_Create(&init, &obj.container))
    return OPU_FAIL(status, "create container(%d) failed, status:%d", obj.caps.pipeline_type, status);
  if (const int status = readPipeline(obj, init.name)) return status;
  obj.maxPicNum = ZQYRA_OPU_GetMaxPicNum(obj);
  if (obj.cfg.extend_queue_len != -1) return 0;
  const int32_t rest = 16 - static_cast<int32_t>(obj.maxPicNum);
  obj.cfg.extend_queue_len = rest >= 1 && rest <= 15 ? rest : 12;
  if (obj.cfg.extend_queue_len != rest) OPU_WARN("extend_queue_len(%d) is illegal, use default(%d)", rest, 12);
  return 0;
}

int ZQYRA_OPU_DelContainerChl(const Obj &obj, Channel &channel) {
  if (!obj.container) return OPU_WARN("Container is NULL!"), 0;
  const int status = ChannelRequest(obj, channel).deleteChannel();
  if (status != 0) OPU_ERR("Delete container %p failed, status:%d", ptr(obj.container), status);
  return status;
}

int createPartDetector(Obj &obj, Channel &channel, zqyra_sdk_part_alg_s &part) {
  CreateInfo info;
  setCreateInfo(obj, OPU_ALGID_OD_YRA_CNN, {obj.caps.batch_size}, info);
  zqyra_sdk_od_yra_cnn_create_s &detector = info.odYraCnn;
  if (part.sceneType != -1) detector.sceneType = part.sceneType;
  if (part.subSceneType != -1) detector.subScene = part.subSceneType;
  if (part.imageType != -1) detector.imageType = part.imageType;
  detector.funcType = part.funcType;
  detector.subFuncType = part.subFuncType;
  if (static_cast<int32_t>(part.skipFrames) > 0) detector.skipFrames = part.skipFrames;
  part.handle = nullptr;
  return createInstance(obj, channel, part.algId, &info, &part.handle);
}

int ZQYRA_OPU_AddChannel_CreatPartAlg(Obj &obj, Channel &channel) {
  for (zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) {
    if (!obj.algorithms().isOn(part.algId)) {
      OPU_WARN("currunt algID:%d not create with part mode.", part.algId);
    } else if (part.algId != OPU_ALGID_OD_YRA_CNN) {
      OPU_WARN("unexpect alg id!");
    } else if (const int status = createPartDetector(obj, channel, part)) {
      return status;
    }
  }
  return 0;
}

zqyra_sdk_container_cfg_s configRequest(uint32_t cfgCmd) {
  zqyra_sdk_container_cfg_s request{};
  request.size = sizeof request;
  request.cfgCmd = cfgCmd;
  return request;
}

int setBinding(const Obj &obj, const zqyra_sdk_cfg_bind_camera_s &binding) {
  zqyra_sdk_container_cfg_s request = configRequest(ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA);
  request.bindCamera = binding;
  return obj.container->Config(obj.container, &request);
}

}  // namespace

ChannelRequest::ChannelRequest(const Obj &obj, Channel &channel) : container_(obj.container) {
  info_.chnHandle = &channel;
}

zqyra_sdk_chl_alg_info_s &ChannelRequest::add(uint32_t algId, uint32_t camera, void *param, uint32_t oldCamera) {
  zqyra_sdk_chl_alg_info_s &entry = info_.req[info_.reqNum++];
  entry.size = sizeof entry;
  entry.algId = algId;
  entry.cameraId = camera;
  entry.oldCameraId = oldCamera;
  entry.param = param;
  return entry;
}

int ChannelRequest::send(Operation operation) {
  return container_ ? (container_->*operation)(container_, &info_) : OPU_INIT_FIRST(kBadParam);
}

int ChannelRequest::checkCamera(zqyra_sdk_camera_compare_fn differ) {
  if (!container_) return OPU_INIT_FIRST(kBadParam);
  uint32_t answer = ZQYRA_SDK_CAMERA_SAME;
  const int status = container_->CheckCameraInfo(container_, &info_, differ, &answer);
  return status != 0 ? status : static_cast<int>(answer);
}

int ZQYRA_OPU_CreateContainer(Obj &obj) {
  const int status = ZQYRA_OPU_CreateOneContainer(obj);
  if (status != 0)
    OPU_ERR("create container error,do not create container:scene:%d, source:%d", obj.caps.pipeline_type,
            obj.caps.source_mode);
  return status;
}

int ZQYRA_OPU_DeleteContainer(Obj &obj) {
  if (const int status = obj.container ? ZQYRA_SDK_Container_Destroy(obj.container) : 0)
    return OPU_FAIL(status, "Delete container %p failed, status:%d", ptr(obj.container), status);
  obj.container = nullptr;
  return 0;
}

int ZQYRA_OPU_AddContainerChl(Obj &obj, Channel &channel) {
  // The first three may instead have an instance for each camera or for some; the others that are missing here always
  // do.
  static constexpr AlgId kAlgorithms[] = {OPU_ALGID_OD,  OPU_ALGID_OD_YRA_CNN, OPU_ALGID_OD_TEXT,     OPU_ALGID_VPD,
                                          OPU_ALGID_VPR, OPU_ALGID_TR_KMT,     OPU_ALGID_COMMON_VOTE, OPU_ALGID_CBIR_P};
  constexpr size_t kDetectors = 3;
  const AlgMask mask = obj.algorithms();
  OPU_INFO("ObjMsk:0x%llx, AlgMsk:0x%llx", bits(obj.caps.func_mask), bits(mask.words[0]));
  ChannelRequest request(obj, channel);
  if (mask.isOn(OPU_ALGID_MOTION_DETECTION)) request.add(OPU_ALGID_MOTION_DETECTION, 0, nullptr).later = 1;
  CreateInfo infos[std::size(kAlgorithms)];
  for (size_t i = 0; i < std::size(kAlgorithms); ++i) {
    const AlgId id = kAlgorithms[i];
    if (!mask.isOn(id) || (i < kDetectors && (obj.pipeline.isPerCamera(id) || obj.pipeline.hasPartOf(id)))) continue;
    setCreateInfo(obj, id, {obj.caps.batch_size}, infos[i]);
    request.add(id, 0, &infos[i], id == OPU_ALGID_CBIR_P ? uint32_t{ZQYRA_SDK_NO_CAMERA} : 0);
  }
  channel.deleting = false;
  if (const int status = request.addChannel()) return OPU_FAIL(status, "add channel to core failed, status:%d", status);
  OPU_WARN("add channel status %d, container %p, channel %p, pObj %p", 0, ptr(obj.container), ptr(&channel), ptr(&obj));

  const int status = ZQYRA_OPU_AddChannel_CreatPartAlg(obj, channel);
  if (status == 0) return 0;
  OPU_ERR("create part inst alg failed, status:%d", status);
  ZQYRA_OPU_DelContainerChl(obj, channel);
  return status;
}

void deleteContainerChannels(Obj &obj, uint32_t count, Where where) {
  for (uint32_t i = 0; i < count; ++i) {
    obj.channels[i].deleting = true;
    if (const int status = ZQYRA_OPU_DelContainerChl(obj, obj.channels[i]))
      OPU_ERR_AT(where, "delete channel(%d/%p) failed, status:%d", i, ptr(&obj.channels[i]), status);
  }
}

int flushContainerChannel(const Obj &obj, Channel &channel) {
  return ChannelRequest(obj, channel).flushChannel();
}

int createInstance(const Obj &obj, Channel &channel, uint32_t algId, void *createInfo, void **handle) {
  zqyra_sdk_container_cfg_s request = configRequest(ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL);
  request.addAlgChl = {&channel, createInfo, *handle, nullptr, nullptr, algId, 0, nullptr, 0};
  const int status = obj.container->Config(obj.container, &request);
  *handle = status == 0 ? request.addAlgChl.handle : nullptr;
  return status;
}

int deleteInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle) {
  zqyra_sdk_container_cfg_s request = configRequest(ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL);
  request.addAlgChl = {&channel, nullptr, handle, nullptr, nullptr, algId, 1, nullptr, 0};
  return obj.container->Config(obj.container, &request);
}

int bindInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, uint32_t camera) {
  return setBinding(obj, {&channel, handle, &camera, 1, algId, 1});
}

int unbindInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, uint32_t camera) {
  return setBinding(obj, {&channel, handle, &camera, 1, algId, 0});
}

int controlInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, AlgControl &payload) {
  zqyra_sdk_container_cfg_s request = configRequest(ZQYRA_SDK_CONTAINER_CMD_CONFIG_ALGHDL);
  request.configAlgHdl = {algId, &channel, handle, &payload};
  return obj.container->Config(obj.container, &request);
}

}  // namespace yra::opu
