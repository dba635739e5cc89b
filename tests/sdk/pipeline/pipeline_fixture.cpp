/*
 * Drives a container with scripted algorithms and keeps count of what it creates. The callbacks
 * find their Script through the creation parameter or the instance handle; processing writes an
 * entry for each frame, records the batch and then runs the test's own function. The fixture's
 * methods fill in the container's request structures, with the address of `channel` standing in
 * for a null handle. Finished frames reach the static outData, which finds the fixture through
 * current_, so one Pipeline at a time can be in use. Destroying the container comes before the
 * counters are compared with zero.
 */
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {

namespace {

void writeEntry(Script &script, Frame &frame, uint32_t entry) {
  EXPECT_EQ(frame.data[entry].type, 0u) << "entry " << entry << " is written twice";
  ++script.entriesOut;
  // Without captures the lambda converts to a plain function pointer, so the script has to come
  // back through the owner argument.
  const auto release = [](uint32_t, void *, void *owner) { --static_cast<Script *>(owner)->entriesOut; };
  frame.data[entry] = {kTypeBase + script.algId, 0, nullptr, &script, release};
}

int process(void *handle, uint32_t dataStart, FrameList *list, Services services) {
  Instance &instance = *static_cast<Instance *>(handle);
  Script &script = *instance.script;
  Ids ids, cameras;
  for (Frame *frame : *list) {
    EXPECT_TRUE(services || dataStart < frame->numData);
    // With services the entry goes just behind those in use, otherwise to the place the link has
    // assigned.
    writeEntry(script, *frame, services ? frame->numData : dataStart);
    ids.push_back(frame->frameId);
    cameras.push_back(frame->cameraId);
  }
  {
    // Instances of one algorithm share a script and may run on several pool threads at once.
    const std::lock_guard<std::mutex> guard(script.lock);
    script.batches.push_back(ids);
    script.cameras.push_back(cameras);
  }
  // The batch is recorded by now, so it counts even if the script throws, fails or changes the
  // list.
  return script.onProcess ? script.onProcess(instance, *list, services) : 0;
}

int createInstance(void **out, void *param) {
  Script &script = *static_cast<Script *>(param);
  // A refused creation leaves `*out` unset and `alive` unchanged.
  if (script.createStatus != 0) return script.createStatus;
  *out = new Instance{&script, {}};
  ++script.alive;
  return 0;
}

int deleteInstance(void *handle) {
  auto *const instance = static_cast<Instance *>(handle);
  // Frames still held here would be lost, so a flush must have emptied the list first.
  EXPECT_TRUE(instance->held.empty());
  --instance->script->alive;
  delete instance;
  return 0;
}

int flush(void *handle, FrameList *out, Services) {
  std::vector<Frame *> &held = static_cast<Instance *>(handle)->held;
  // Oldest first, until the list is full; what does not fit stays held for another call.
  while (!held.empty() && out->numBufs < ZQYRA_SDK_METABUF_MAX_BUFS) {
    yra::pipeline::append(*out, held.front());
    held.erase(held.begin());
  }
  return 0;
}

// Answers with the number that the parameter points to.
int control(void *handle, void *param) {
  ++static_cast<Instance *>(handle)->controls;
  return *static_cast<int *>(param);
}

}  // namespace

Pipeline::Pipeline() {
  current_ = this;
  snprintf(init.name, sizeof init.name, "Test");
  init.statEnable = 1;
  init.poolThreads = 4;
  init.poolThreadsPerCpu = 1;
  init.bindPoolThreads = 1;
  init.outDataCb = outData;
  init.metabufMaxNum = ZQYRA_SDK_METABUF_MAX_BUFS;
  init.version = ZQYRA_SDK_CONTAINER_VERSION;
  // Creates the 70 scripts up front. Map nodes do not move, so their addresses can serve as
  // creation parameters.
  for (uint32_t algId = 1; algId <= 70; ++algId) scripts[algId].algId = algId;
}

Pipeline::~Pipeline() {
  destroy();
}

void Pipeline::create() {
  ASSERT_EQ(ZQYRA_SDK_Container_Create(&init, &container), 0);
}

// The core's stop fails when anything is left that the pipeline had made.
void Pipeline::destroy() {
  if (!container) return;
  // The pointer is cleared first, so the destructor does nothing after a test that has called
  // destroy itself.
  EXPECT_EQ(ZQYRA_SDK_Container_Destroy(std::exchange(container, nullptr)), 0);
  EXPECT_EQ(moduleUsers, 0);
  for (const auto &[algId, script] : scripts) {
    EXPECT_EQ(script.alive, 0) << algId;
    EXPECT_EQ(script.entriesOut, 0) << algId;
  }
}

zqyra_sdk_alg_desc_s Pipeline::describe(uint32_t algId) {
  zqyra_sdk_alg_desc_s desc{};
  desc.algId = algId;
  snprintf(desc.name, sizeof desc.name, "alg%u", algId);
  desc.resCount = 1;
  desc.ModuleInit = [] { return ++moduleUsers, 0; };
  desc.DeInit = [] { return --moduleUsers, 0; };
  desc.Process = process;
  desc.Control = control;
  desc.Create = createInstance;
  desc.Delete = deleteInstance;
  desc.Flush = flush;
  return desc;
}

int Pipeline::attach(const zqyra_sdk_alg_desc_s &desc, zqyra_sdk_alg_attach_s how) {
  if (!container) create();
  return container->Alg_Attach(container, &desc, &how);
}

int Pipeline::attach(uint32_t algId, uint32_t linkmode, uint32_t runmode, uint32_t prevId) {
  return attach(describe(algId), {linkmode, prevId, runmode, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}});
}

zqyra_sdk_chl_info_s Pipeline::request(const std::vector<Wanted> &wanted, void *chnHandle) {
  zqyra_sdk_chl_info_s chl{};
  chl.chnHandle = orDefault(chnHandle);
  for (const Wanted &one : wanted) {
    zqyra_sdk_chl_alg_info_s &entry = chl.req[chl.reqNum++];
    entry.algId = one.algId;
    entry.cameraId = one.cameraId;
    entry.oldCameraId = one.oldCameraId;
    // Throws for an algorithm outside 1 to 70, because at() adds no script.
    entry.param = &scripts.at(one.algId);
  }
  return chl;
}

int Pipeline::addChannel(const std::vector<Wanted> &wanted, void *chnHandle) {
  zqyra_sdk_chl_info_s chl = request(wanted, chnHandle);
  const int status = container->Addchannel(container, &chl);
  handles.clear();
  // In the order of the request: handles[0] belongs to the first algorithm and camera wanted.
  for (uint32_t i = 0; i < chl.reqNum; ++i) handles.push_back(chl.req[i].handle);
  return status;
}

int Pipeline::deleteChannel(void *chnHandle) {
  zqyra_sdk_chl_info_s chl = request({}, chnHandle);
  return container->Delchannel(container, &chl);
}

int Pipeline::flushChannel(void *chnHandle) {
  zqyra_sdk_chl_info_s chl = request({}, chnHandle);
  return container->Flushchannel(container, &chl);
}

int Pipeline::update(const std::vector<Wanted> &wanted, void *chnHandle) {
  zqyra_sdk_chl_info_s chl = request(wanted, chnHandle);
  return container->Updatechannel(container, &chl);
}

int Pipeline::configure(uint32_t cfgCmd, const std::function<void(zqyra_sdk_container_cfg_s &)> &fill) {
  zqyra_sdk_container_cfg_s cfg{sizeof cfg, cfgCmd, {}};
  fill(cfg);
  return container->Config(container, &cfg);
}

void *Pipeline::addInstance(uint32_t algId, Ids cameras, void *chnHandle) {
  chnHandle = orDefault(chnHandle);
  // Points into the by-value `cameras`, which lives until the call below has returned.
  zqyra_sdk_cfg_bind_camera_s bind{chnHandle, nullptr, cameras.data(), static_cast<uint32_t>(cameras.size()), algId, 1};
  zqyra_sdk_container_cfg_s cfg{sizeof cfg, ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL, {}};
  cfg.addAlgChl = {chnHandle, &scripts.at(algId), nullptr, &bind, nullptr, algId, 0, nullptr, 0};
  return container->Config(container, &cfg) == 0 ? cfg.addAlgChl.handle : nullptr;
}

std::vector<zqyra_sdk_frame_desc_s> Pipeline::frames(const Ids &cameras) {
  std::vector<zqyra_sdk_frame_desc_s> descriptors(cameras.size());
  for (size_t i = 0; i < cameras.size(); ++i) {
    // Ids run on from call to call: after two frames with ids 0 and 1, the next is 2.
    descriptors[i].frameId = nextFrameId_++;
    descriptors[i].cameraId = cameras[i];
    descriptors[i].numData = 1;
    descriptors[i].data[0].type = ZQYRA_SDK_DATA_FRAME;
  }
  return descriptors;
}

int Pipeline::put(const std::vector<zqyra_sdk_frame_desc_s> &descriptors, void *chnHandle) {
  return container->Putdata(container, orDefault(chnHandle), descriptors.size(), descriptors.data());
}

int Pipeline::outData(void *chnHandle, Frame *frame) {
  // The replacement runs without the lock and leaves nothing for outputs() to find.
  if (current_->onOutput) return current_->onOutput(*frame), 0;
  Output output{chnHandle, frame->frameId, frame->cameraId, frame->cloned != 0, {}};
  for (uint32_t i = 0; i < frame->numData; ++i) output.types.push_back(frame->data[i].type);
  const std::lock_guard<std::mutex> guard(current_->outLock_);
  current_->out_.push_back(output);
  return 0;
}

std::vector<Output> Pipeline::outputs(size_t count) {
  std::vector<Output> seen;
  EXPECT_TRUE(eventually([&] {
    const std::lock_guard<std::mutex> guard(outLock_);
    // Copied under the lock, since callbacks may append meanwhile.
    seen = out_;
    return seen.size() >= count;
  }));
  // After a timeout the failure is already noted; the padding keeps a caller's back() or out[count
  // - 1] within bounds.
  if (seen.size() < count) seen.resize(count);
  return seen;
}

Ids Pipeline::outputIds(size_t count) {
  Ids ids;
  for (const Output &output : outputs(count)) ids.push_back(output.frameId);
  return ids;
}

}  // namespace pipeline_test
