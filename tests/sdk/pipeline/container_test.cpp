// A container's operations: what they do to channels, cameras and instances, and what they refuse.
#include <unistd.h>

#include <cstring>
#include <numeric>

#include "tests/sdk/pipeline/pipeline_fixture.h"

static std::atomic<int> processors{0};  // that the machine is said to have; 0: as many as it has

extern "C" long __sysconf(int name) noexcept;
extern "C" long sysconf(int name) noexcept {
  const int number = name == _SC_NPROCESSORS_ONLN ? processors.load() : 0;
  return number != 0 ? number : __sysconf(name);
}

namespace pipeline_test {
namespace {

using Container = Pipeline;

TEST_F(Container, CreationRefusesBadRecordsAndLeavesNothingRunning) {
  const std::pair<std::function<void(zqyra_sdk_container_init_s &)>, const char *> cases[] = {
      {[](auto &record) { record.outDataCb = nullptr; }, "No out data callback function."},
      {[](auto &record) { record.metabufMaxNum = 8; }, "same as core(16),but now is:8"},
      {[](auto &record) { record.version = 0x05040000; }, "failed! 5.4.0 != 4.4.0"},
      {[](auto &record) { record.poolThreads = 10000; }, "[ZQYRA_SDK_CORE] ASSERT"},
  };
  for (const auto &[spoil, text] : cases) {
    zqyra_sdk_container_init_s record = init;
    spoil(record);
    log.clear();
    EXPECT_EQ(ZQYRA_SDK_Container_Create(&record, &container), -1);
    EXPECT_TRUE(log.has(text)) << text;
    EXPECT_EQ(command({"mcross"}), -1);
  }
  init.version = 0x04630700;
  create();
  EXPECT_EQ(put(frames({0})), -1);
  EXPECT_EQ(addChannel({}), -1);
  EXPECT_EQ(log.count("Container not ready!"), 2);
}

TEST_F(Container, RunsOnMachinesOfAnySize) {
  size_t runs = 0;
  for (const int number : {1, 255, 256, 1000}) {
    processors = number;
    const int status = attach(1);
    processors = 0;
    ASSERT_EQ(status, 0) << number;
    ASSERT_EQ(addChannel({{1}}), 0);
    ASSERT_EQ(put(frames({0})), 0);
    outputs(++runs);
    destroy();
  }
}

TEST_F(Container, RefusedAttachmentsChangeNothing) {
  ASSERT_EQ(attach(1, kParallel), 0);
  ASSERT_EQ(attach(2, kParallel, 0, 1), 0);
  const auto any = ZQYRA_SDK_ANY_CPU;
  const struct {
    uint32_t algId, linkmode, prevId, runmode, cpuId;
    const char *text;
  } cases[] = {
      {0, kSingle, 0, 0, any, "algId[0] is over limits[256]"},
      {256, kSingle, 0, 0, any, "algId[256] is over limits[256]"},
      {3, 2, 0, 0, any, "ASSERT"},
      {3, kParallel, 0, kMultiCam, any, "Only single alg can support"},
      {3, kParallel, 0, ZQYRA_SDK_RUNMODE_UNIFIED_POST, any, "Only parrallel mode"},
      {3, kSingle, 0, 0, 15, "Invalid cpuId 15"},
      {2, kParallel, 0, 0, any, "Alg alg2[2] already attached!"},
      {3, kParallel, 9, 0, any, "Previous Alg 9 not found!"},
      {3, kParallel, 1, ZQYRA_SDK_RUNMODE_NO_ORDER, any, "Previous Alg 1 has already connected"},
      {3, kSingle, 2, 0, any, "Previous Alg 2 not found!"},
  };
  for (const auto &row : cases) {
    log.clear();
    EXPECT_EQ(attach(describe(row.algId), {row.linkmode, row.prevId, row.runmode, row.cpuId, 0, 0, 0, 0, {}}), -1);
    EXPECT_TRUE(log.has(row.text)) << row.text;
  }
  zqyra_sdk_alg_desc_s failing = describe(3);
  failing.ModuleInit = [] { return -7; };
  for (uint32_t linkmode : {kParallel, kSingle}) EXPECT_EQ(attach(failing, {linkmode, 0, 0, any, 0, 0, 0, 0, {}}), -1);
  EXPECT_EQ(moduleUsers, 2);

  ASSERT_EQ(attach(describe(3), {kParallel, 2, 0, 0, 0, 0, 0, 0, {}}), 0);
  ASSERT_EQ(addChannel({{1}, {2}, {3}}), 0);
  ASSERT_EQ(put(frames({0})), 0);
  EXPECT_EQ(outputs(1)[0].types, (Ids{1, 101, 102, 103}));
  for (uint32_t algId = 4; algId <= 64; ++algId) ASSERT_EQ(attach(algId, kParallel), 0);
  EXPECT_EQ(attach(65, kParallel), -1);
  EXPECT_TRUE(log.has("Link total algs count is over limits."));
  EXPECT_EQ(attach(65, kSingle), -1);
  EXPECT_TRUE(log.has("Container total algs count is over limits."));
}

TEST_F(Container, AChannelThatALaterLinkRefusesCanBeAddedAgain) {
  for (uint32_t algId : {1, 2}) ASSERT_EQ(attach(algId, kParallel, ZQYRA_SDK_RUNMODE_NEW_LINK), 0);
  ASSERT_EQ(attach(3, kParallel), 0);
  scripts[3].createStatus = -5;
  EXPECT_EQ(addChannel({{1}, {2}, {3}}), -1);
  EXPECT_EQ(scripts[1].alive + scripts[2].alive, 0);
  EXPECT_EQ(put(frames({0})), -1);
  scripts[3].createStatus = 0;
  EXPECT_EQ(addChannel({{1}, {2}, {3}, {50}}), 0);
  EXPECT_EQ(addChannel({{1}}), -1);
  EXPECT_EQ(scripts[1].alive, 1);
  EXPECT_EQ(deleteChannel(), 0);
  EXPECT_EQ(deleteChannel(), -1);
}

TEST_F(Container, PutdataTakesAllFramesOrNone) {
  init.bufFactorA = 5;
  init.bufFactorB = 8;
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  EXPECT_EQ(addChannel({{1, kNone}}), -1);
  ASSERT_EQ(addChannel({{1, 7}}), 0);
  EXPECT_EQ(container->Putdata(container, &channel, 40, nullptr), 0);
  EXPECT_EQ(container->Putdata(container, &channel, 41, nullptr), -1);
  EXPECT_EQ(put(frames({7, 8})), -1);
  auto tooFull = frames({7, 7});
  tooFull[1].numData = 33;
  EXPECT_EQ(put(tooFull), -1);
  EXPECT_EQ(flushChannel(), 0);  // It would wait for ever for frames that were counted.
  ASSERT_EQ(put(frames({7})), 0);
  EXPECT_EQ(outputIds(1), Ids{4});
}

TEST_F(Container, DeletingWaitsForTheRunningJobAndLetsTheRestPass) {
  init.batchSize = 1;
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  Gate running;
  scripts[1].onProcess = [&](auto &&...) { return running.pass(), 0; };
  ASSERT_EQ(put(frames({0, 0, 0})), 0);
  ASSERT_TRUE(running.reached());
  std::thread deleter([&] { EXPECT_EQ(deleteChannel(), 0); });
  EXPECT_TRUE(eventually([&] { return log.has("loopcount:100, chnFrameOutNum:0, chnFrameInNum:3"); }));
  EXPECT_EQ(put(frames({0})), -1);
  EXPECT_EQ(scripts[1].alive, 1);
  running.open = true;
  deleter.join();
  EXPECT_EQ(outputIds(0), (Ids{0, 1, 2}));
  EXPECT_EQ(scripts[1].batches.size(), 1u);
}

TEST_F(Container, UpdatesReplaceAndRemakeTheInstancesOfCameras) {
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  EXPECT_EQ(update({{1, 5, 3}}), -1);
  destroy();

  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({{1, 3}, {1, 4}}), 0);
  EXPECT_EQ(update({{1, 5, 3}}), 0);
  EXPECT_EQ(scripts[1].alive, 2);
  EXPECT_EQ(put(frames({3})), -1);
  scripts[1].createStatus = -1;
  EXPECT_EQ(update({{1, 4}}), -1);
  EXPECT_EQ(scripts[1].alive, 1);
  scripts[1].createStatus = 0;
  EXPECT_EQ(update({{1, 4}}), 0);
  ASSERT_EQ(put(frames({4, 5})), 0);
  for (const Output &output : outputs(2)) EXPECT_EQ(output.types, (Ids{1, 101}));
  EXPECT_EQ(update({{1, kNone, 4}}), 0);
  EXPECT_EQ(scripts[1].alive, 1);
}

TEST_F(Container, CameraInformationIsComparedWithTheLast) {
  uint32_t width = 640;
  const auto check = [&](uint32_t camera, uint32_t algId) {
    zqyra_sdk_chl_info_s chl = request({{algId, camera}});
    chl.req[0].param = &width;
    chl.req[0].infoSize = sizeof width;
    uint32_t result = 99;
    const auto compare = [](const void *a, const void *b) -> int { return memcmp(a, b, sizeof(uint32_t)) != 0; };
    return container->CheckCameraInfo(container, &chl, compare, &result) == 0 ? static_cast<int>(result) : -1;
  };
  ASSERT_EQ(attach(2), 0);
  EXPECT_EQ(check(3, 2), 99);
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  EXPECT_EQ(check(3, 1), -1);
  ASSERT_EQ(addChannel({{1, 3}}), 0);
  EXPECT_EQ(check(kNone, 1), -1);
  EXPECT_EQ(check(4, 1), 1);
  EXPECT_EQ(check(3, 2), 1);
  EXPECT_EQ(check(3, 1), 0);
  EXPECT_EQ(check(3, 1), 0);
  width = 320;
  EXPECT_EQ(check(3, 1), 2);
  EXPECT_EQ(check(3, 1), 0);
}

TEST_F(Container, ControlsReachTheInstancesMeant) {
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({{1, 3}, {1, 4}}), 0);
  int answer = 0;
  const auto send = [&](const std::vector<Wanted> &wanted) {
    zqyra_sdk_chl_info_s chl = request(wanted);
    for (auto &entry : chl.req) entry.param = &answer;
    return container->ConfigChannel(container, &chl);
  };
  const auto configureAll = [&](uint32_t algId) {
    return configure(ZQYRA_SDK_CONTAINER_CMD_CONFIG_ALGHDL, [&](auto &cfg) {
      cfg.configAlgHdl = {algId, &channel, nullptr, &answer};
    });
  };
  EXPECT_EQ(send({{1, 4}, {2, 4}}), 0);
  EXPECT_EQ(send({{1, 9}, {1, 4}}), -1);
  answer = -6;
  EXPECT_EQ(configureAll(1), -6);
  EXPECT_EQ(configureAll(2), -1);
  EXPECT_EQ(static_cast<Instance *>(handles[0])->controls, 1);
  EXPECT_EQ(static_cast<Instance *>(handles[1])->controls, 3);
  for (uint32_t cfgCmd : {0, 7, 8}) EXPECT_EQ(configure(cfgCmd, [](auto &) {}), -1);
}

TEST_F(Container, CamerasAreBoundToOneInstanceEach) {
  ASSERT_EQ(attach(1), 0);
  zqyra_sdk_chl_info_s chl = request({{1}});
  chl.req[0].later = 1;
  ASSERT_EQ(container->Addchannel(container, &chl), 0);
  EXPECT_EQ(scripts[1].alive, 0);
  void *const first = addInstance(1, {1000}), *const second = addInstance(1, {});
  const auto bind = [&](void *handle, uint32_t from, uint32_t count, uint32_t op = 1) {
    Ids cameras(count);
    std::iota(cameras.begin(), cameras.end(), from);
    return configure(ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA,
                     [&](auto &cfg) { cfg.bindCamera = {&channel, handle, cameras.data(), count, 1, op}; });
  };
  EXPECT_EQ(bind(second, 0, 200), 0);
  EXPECT_EQ(bind(second, 200, 57), -1);
  EXPECT_EQ(bind(second, 200, 56), 0);
  EXPECT_EQ(bind(first, 255, 1), -1);
  EXPECT_EQ(bind(&channel, 300, 1), -1);
  EXPECT_EQ(bind(first, 255, 1, 0), -1);
  EXPECT_EQ(bind(second, 255, 2, 0), -1);
  EXPECT_EQ(bind(second, 100, 2, 0), 0);
  EXPECT_EQ(bind(first, 100, 1), 0);
  scripts[1].onProcess = [&](Instance &instance, FrameList &list, Services) {
    for (Frame *frame : list) EXPECT_EQ(&instance, frame->cameraId == 100 ? first : second);
    return 0;
  };
  ASSERT_EQ(put(frames({100, 101, 255})), 0);
  const std::vector<Output> out = outputs(3);
  EXPECT_EQ((Ids{out[0].types[1], out[1].types[1], out[2].types[1]}), (Ids{101, 0, 101}));
}

TEST_F(Container, InstancesAreDisabledRemadeAndDeleted) {
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  size_t count = 0;
  const auto processes = [&] { return put(frames({5})) == 0 && outputs(++count).back().types.back() == 101; };
  const auto enable = [&](uint32_t on, void *handle) {
    return configure(ZQYRA_SDK_CONTAINER_CMD_SET_ALG_EN, [&](auto &cfg) { cfg.algEn = {1, on, &channel, handle}; });
  };
  EXPECT_EQ(enable(0, nullptr), 0);
  EXPECT_FALSE(processes());
  EXPECT_EQ(enable(1, &channel), -1);
  EXPECT_EQ(enable(1, handles[0]), 0);
  EXPECT_TRUE(processes());

  const auto replace = [&](void *&handle, uint32_t op) {
    zqyra_sdk_container_cfg_s cfg{sizeof cfg, ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL, {}};
    zqyra_sdk_cfg_bind_cpu_s cpu{&channel, nullptr, 1, ZQYRA_SDK_ANY_CPU};
    cfg.addAlgChl = {&channel, &scripts[1], handle, nullptr, &cpu, 1, op, nullptr, 1};
    const int status = container->Config(container, &cfg);
    handle = cfg.addAlgChl.handle;
    return status;
  };
  EXPECT_EQ(replace(handles[0], 1), 0);
  EXPECT_EQ(scripts[1].alive, 0);
  void *handle = nullptr;
  EXPECT_EQ(replace(handle, 1), -1);
  handle = addInstance(1, {5});
  EXPECT_EQ(replace(handle, 0), 0);
  EXPECT_TRUE(processes());  // The new instance has the cameras of the old.
  scripts[1].createStatus = -1;
  EXPECT_EQ(replace(handle, 0), -1);
  EXPECT_EQ(handle, nullptr);
  EXPECT_FALSE(processes());
}

TEST_F(Container, TheWatchdogReportsALinkThatIsStuck) {
  Gate stuck;
  const auto release = [](void *gate, zqyra_osa_thr_timeout_s *) { return static_cast<Gate *>(gate)->open = true, 0; };
  const zqyra_osa_thr_monitor_s watchdog{release, &stuck, 10, 20};
  init.watchdog = &watchdog;
  ASSERT_EQ(attach(1, kSingle, kDiffInout), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  scripts[1].onProcess = [&](auto &&...) { return stuck.pass(), 0; };
  ASSERT_EQ(put(frames({0})), 0);
  outputs(1);
  EXPECT_TRUE(stuck.open);
  destroy();
}

TEST_F(Container, ContainersComeAndGoSideBySide) {
  std::vector<std::thread> threads;
  for (uint32_t algId = 1; algId <= 3; ++algId) {
    threads.emplace_back([this, algId] {
      for (int round = 0; round < 10; ++round) {
        zqyra_sdk_container_s *own = nullptr;
        const zqyra_sdk_alg_desc_s desc = describe(algId);
        const zqyra_sdk_alg_attach_s how{kSingle, 0, 0, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}};
        zqyra_sdk_chl_info_s chl = request({{algId}});
        const zqyra_sdk_frame_desc_s group[20] = {};
        ASSERT_EQ(ZQYRA_SDK_Container_Create(&init, &own), 0);
        EXPECT_EQ(own->Alg_Attach(own, &desc, &how) | own->Addchannel(own, &chl), 0);
        EXPECT_EQ(own->Putdata(own, &channel, 20, group), 0);
        command({"pl", "data"});
        EXPECT_EQ(ZQYRA_SDK_Container_Destroy(own), 0);
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(outputs(0).size(), 600u);
}

}  // namespace
}  // namespace pipeline_test
