#include "platform/novatek/npu_net.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>
#include <vector>

#include "platform/host/nvt_host.h"
#include "platform/novatek/environment.h"
#include "platform/novatek/npu_perf.h"
#include "tests/support/allocation_count.h"
#include "tests/support/model_blob.h"
#include "tests/support/platform.h"

namespace {

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

int open(NovaNpuNet &net, const ModelBlob &model, const kepo_grv_platform_config_t *platform = nullptr) {
  fyn_infer_cfg_t cfg{};
  cfg.platform_config = platform;
  return net.init(0, 0, 1, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg);
}

// The numbers of a blob as the CPU sees them.
float *numbers(const NovaNpuNet &net, const char *name) {
  const bool isOutput = strcmp(name, "out") == 0;
  return reinterpret_cast<float *>(isOutput ? net->get_output_data(name, 0) : net->get_input_data(name, 0));
}

void flush(const NovaNpuNet &net, const char *name, uint32_t size) {
  const bool isOutput = strcmp(name, "out") == 0;
  const uint64_t phys = isOutput ? net->get_output_data(name, 1) : net->get_input_data(name, 1);
  EXPECT_EQ(IT_SDK_memFlush(phys, numbers(net, name), size), 0);
}

TEST(NpuNet, ComputesBatchesOfOneAndOfFour) {
  const Platform platform;
  const ModelBlob fixed(lineNetwork()), dynamic(lineNetwork(4));
  for (const auto &[model, batch] : {std::pair(&fixed, 1), std::pair(&dynamic, 1), std::pair(&dynamic, 4)}) {
    NovaNpuNet net;
    ASSERT_EQ(open(net, *model), 0);
    float *const input = numbers(net, "data"), *const output = numbers(net, "out");
    for (int i = 0; i < 2 * batch; ++i) input[i] = i + 0.5f;
    flush(net, "data", 8 * batch);
    ASSERT_EQ(net->run_inference(batch), 0);
    flush(net, "out", 16 * batch);
    for (int image = 0; image < batch; ++image) {
      const float a = 2 * image + 0.5f, b = a + 1;
      const float expected[] = {2 * a + 1, 2 * b + 1, -a, -b};
      for (int i = 0; i < 4; ++i) EXPECT_EQ(output[4 * image + i], expected[i]) << image << ", " << i;
    }
  }
}

TEST(NpuNet, WithoutAFlushTheNpuSeesOldData) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  numbers(net, "data")[0] = 1;
  flush(net, "data", 8);
  numbers(net, "data")[0] = 100;
  ASSERT_EQ(net->run_inference(1), 0);
  EXPECT_NE(numbers(net, "out")[0], 3);
  flush(net, "out", 16);
  EXPECT_EQ(numbers(net, "out")[0], 3);
}

TEST(NpuNet, FixedPointOutputsAreCutToTheirFormat) {
  const Platform platform;
  nvt_host::Blob blob = lineNetwork();
  blob.inputTensors[0].format = nvt_host::fixedPoint(16, 8);
  blob.outputTensors[0].format = nvt_host::fixedPoint(8, 3);  // -16 to 15.875 in eighths
  const ModelBlob model(blob);
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  int32_t fractionBits = 0;
  EXPECT_EQ(net->get_blob_qvalue("data", &fractionBits), 0);
  EXPECT_EQ(fractionBits, 8);
  numbers(net, "data")[0] = 0.3f;
  numbers(net, "data")[1] = 50;
  flush(net, "data", 8);
  ASSERT_EQ(net->run_inference(1), 0);
  flush(net, "out", 16);
  EXPECT_EQ(numbers(net, "out")[0], 1.625f);
  EXPECT_EQ(numbers(net, "out")[1], 15.875f);
  EXPECT_EQ(numbers(net, "out")[3], -16.0f);
}

TEST(NpuNet, NetworksOfDifferentThreadsDoNotMeet) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&model, i] {
      NovaNpuNet net;
      ASSERT_EQ(open(net, model), 0);
      for (int run = 0; run < 50; ++run) {
        numbers(net, "data")[0] = 100 * i + run;
        flush(net, "data", 8);
        ASSERT_EQ(net->run_inference(1), 0);
        flush(net, "out", 16);
        ASSERT_EQ(numbers(net, "out")[0], 2 * (100 * i + run) + 1);
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
}

TEST(NpuNet, RefusesBatchesThatItDoesNotTake) {
  const Platform platform;
  const ModelBlob fixed(lineNetwork()), dynamic(lineNetwork(4));
  for (const auto &[model, tooMany] : {std::pair(&fixed, 2), std::pair(&dynamic, 5)}) {
    NovaNpuNet net;
    ASSERT_EQ(open(net, *model), 0);
    nvt_host::reset();
    CaptureStdout();
    EXPECT_EQ(net->run_inference(tooMany), -1);
    EXPECT_NE(GetCapturedStdout().find("run_inference input num=" + std::to_string(tooMany)), std::string::npos);
    EXPECT_EQ(net->run_inference(0), -1);
    EXPECT_EQ(nvt_host::calls(), 0u);
  }
  EXPECT_EQ(NovaNpuNet()->run_inference(1), -1);
}

TEST(NpuNet, AFailingStepOfOpeningOrRunningLeavesNothingBehind) {
  const Platform platform;
  const ModelBlob model(lineNetwork(2));
  const nvt_host::Usage before = nvt_host::usage();
  for (uint32_t step = 0;; ++step) {
    ASSERT_LT(step, 200u);
    nvt_host::reset();
    nvt_host::failCalls(nullptr, step, 1, step % 2 ? 7 : -7);
    {
      NovaNpuNet net;
      const bool isOpen = open(net, model) == 0;
      const bool hasRun = isOpen && net->run_inference(2) == 0;
      EXPECT_EQ(nvt_host::usage() == before, !isOpen) << "step " << step;
      const bool isOver = nvt_host::failedCalls() == 0;
      nvt_host::reset();
      if (hasRun && isOver) break;
      EXPECT_EQ(open(net, model), 0) << "step " << step;
    }
    EXPECT_TRUE(nvt_host::usage() == before) << "step " << step;
  }
}

TEST(NpuNet, AFullDeviceMemoryRefusesTheNetwork) {
  nvt_host::Chip chip;
  chip.ddrs = 1;
  chip.ddrBytes = 9000;
  nvt_host::setChip(chip);
  {
    const Platform platform;
    const ModelBlob model(lineNetwork());
    const nvt_host::Usage before = nvt_host::usage();
    NovaNpuNet net;
    EXPECT_NE(open(net, model), 0);
    EXPECT_TRUE(nvt_host::usage() == before);
  }
  nvt_host::setChip({});
}

TEST(NpuNet, RefusesBlobsThatItCannotUse) {
  const Platform platform;
  const auto refuses = [](const ModelBlob &model, const char *line) {
    CaptureStdout();
    NovaNpuNet net;
    EXPECT_NE(open(net, model), 0) << line;
    EXPECT_NE(GetCapturedStdout().find(line), std::string::npos) << line;
  };
  const ModelBlob withoutHead(lineNetwork());
  memset(withoutHead.data() - 64, 0, 64);
  nvt_host::reset();
  refuses(withoutHead, "This Platform not found grv_mem_extend_head_s, please check!\n\n");
  EXPECT_EQ(nvt_host::calls(), nvt_host::calls("hd_common_mem_get")) << "more than looking the address up";

  refuses(ModelBlob(std::string(135, 0)), "is Invailed !!\n\n");
  refuses(ModelBlob(std::string(400, 0)), "vendor_ai3_dev_get io_info fail, ");
  refuses(ModelBlob(nvt_host::writeBlob(lineNetwork()).substr(0, 700)), "vendor_ai3_dev_get io_info fail, ");

  nvt_host::Blob endless = lineNetwork(), odd = lineNetwork();
  memset(endless.inputTensors[0].name, 'x', sizeof endless.inputTensors[0].name);
  odd.inputTensors[0].format = NVT_PIXEL_NV12;
  refuses(ModelBlob(endless), "vendor_ai3_dev_get io_info fail, ");
  refuses(ModelBlob(odd), "vendor_ai3_dev_get io_info fail, ");

  nvt_host::Blob crowded = lineNetwork();
  crowded.inputTensors.assign(9, crowded.inputTensors[0]);
  refuses(ModelBlob(crowded), "in_buf_cnt=9 or out_buf_cnt=1 invalid!\n\n");
  crowded = lineNetwork();
  crowded.outputTensors.assign(33, crowded.outputTensors[0]);
  refuses(ModelBlob(crowded), "in_buf_cnt=1 or out_buf_cnt=33 invalid!\n\n");
}

TEST(NpuNet, RefusesNullAndForeignAddresses) {
  const Platform platform;
  const size_t page = getpagesize();
  auto *const pages = static_cast<uint8_t *>(mmap(nullptr, 2 * page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_EQ(mprotect(pages + page, page, PROT_READ), 0);  // like a mapped file: nothing lies in front of it
  for (const auto &[blob, line] : {std::pair<void *, const char *>(nullptr, "is Invailed !!\n\n"),
                                   {pages + page, "not found grv_mem_extend_head_s, please check!\n\n"}}) {
    CaptureStdout();
    EXPECT_EQ(NovaNpuNet().init(0, 0, 1, 0, 0, nullptr, blob, 400, 0, nullptr, nullptr), -1);
    EXPECT_NE(GetCapturedStdout().find(line), std::string::npos) << line;
  }
  munmap(pages, 2 * page);
}

TEST(NpuNetDeathTest, ANetworkThatDoesNotCloseKeepsItsBuffers) {
  const auto keepsThem = [] {  // in a process of its own, since they stay taken
    IT_SDK_Init();
    const ModelBlob model(lineNetwork());
    auto net = std::make_unique<NovaNpuNet>();
    if (open(*net, model) != 0) _exit(2);
    const nvt_host::Usage before = nvt_host::usage();
    nvt_host::failCalls("vendor_ai3_net_close");
    net.reset();
    _exit(nvt_host::usage() == before ? 0 : 1);
  };
  EXPECT_EXIT(keepsThem(), testing::ExitedWithCode(0), "");
}

TEST(NpuNetDeathTest, WorkersOfARealTimeThreadHaveNormalPriority) {
  const auto run = [] {  // in a process of its own, where nobody has started the workers yet
    const sched_param lowest{sched_get_priority_min(SCHED_RR)};
    // Not every user may do the first, and fewer the second.
    sched_setscheduler(0, SCHED_RR | SCHED_RESET_ON_FORK, &lowest);
    const int expected = sched_setscheduler(0, SCHED_RR, &lowest) == 0;
    IT_SDK_Init();
    const ModelBlob model(lineNetwork());
    NovaNpuNet net;
    if (open(net, model) != 0 || net->run_inference(1) != 0) _exit(2);
    int realTime = 0;
    for (const auto &thread : std::filesystem::directory_iterator("/proc/self/task")) {
      realTime += sched_getscheduler(std::stoi(thread.path().filename())) == SCHED_RR;
    }
    _exit(realTime == expected ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(NpuNet, ANetworkMayNeedNoWorkBuffers) {
  const Platform platform;
  nvt_host::Blob blob = lineNetwork();
  blob.ioWorkSize = blob.readOnlySize = 0;
  const ModelBlob model(blob);
  NovaNpuNet net;
  EXPECT_EQ(open(net, model), 0);
  EXPECT_EQ(net->run_inference(1), 0);
}

TEST(NpuNet, PlatformConfigurationChoosesTheCores) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  setenv("SDK_NPU_PRINT_LEVEL", "4", 1);
  Environment::env_init();
  const auto output = [&](uint32_t sched) {
    const kepo_grv_platform_config_t config{76, 92, "a name of 15 ch", 1, sched, 2, 0, 0, {}, {}};
    CaptureStdout();
    NovaNpuNet net;
    EXPECT_EQ(open(net, model, &config), 0);
    return GetCapturedStdout();
  };
  EXPECT_NE(output(1).find("model a name of 15 ch proc_id"), std::string::npos);
  EXPECT_NE(output(1).find("run core_mask 0xfffffff2"), std::string::npos);
  const std::string overview = output(0);
  EXPECT_NE(overview.find("run core_mask 0xffffffff"), std::string::npos);
  EXPECT_NE(overview.find("[in][data] input mode: feature\n[in][data] layout: NCHW\n[in][data] shape[4]:1 1 1 2 \n"),
            std::string::npos);
  unsetenv("SDK_NPU_PRINT_LEVEL");
  Environment::env_init();
}

TEST(NpuNet, ARunAllocatesNothing) {
  const Platform platform;
  const ModelBlob model(lineNetwork(4));
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  EXPECT_EQ(net->run_inference(4), 0);
  nvt_host::failCalls("vendor_ai3_net_proc");  // the stand-in's own work does allocate
  const int before = allocationCount();
  EXPECT_EQ(net->run_inference(4), -1);
  EXPECT_EQ(allocationCount(), before);
}

TEST(NpuNet, CountsItsMemory) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  uint32_t size = 1;
  EXPECT_EQ(net->get_meminfo(&size, 0), 0);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(net->get_meminfo(&size, 1), 0);
  EXPECT_EQ(size, model.size() + 64 + 2 * 40 + 2 * 4096 + 2 * 64);
  EXPECT_EQ(net->get_meminfo(nullptr, 1), -1);
}

TEST(NpuNet, UtilisationIsReadOnRequestOnly) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  EXPECT_EQ(net->run_inference(1), 0);
  EXPECT_EQ(nvt_host::calls("vendor_ai3_dev_perf_begin"), 0u);
  setenv("SDK_PERF_UT_ON", "1", 1);
  Environment::env_init();
  CaptureStdout();
  EXPECT_EQ(net->run_inference(1), 0);
  EXPECT_EQ(GetCapturedStdout(), "");
  EXPECT_EQ(nvt_host::calls("vendor_ai3_dev_perf_end"), 1u);
  unsetenv("SDK_PERF_UT_ON");
  Environment::env_init();
}

}  // namespace
