#include "platform/novatek/startup.h"

#include <gtest/gtest.h>
#include <sys/auxv.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "platform/host/nvt_host.h"
#include "platform/novatek/block.h"
#include "platform/novatek/environment.h"

namespace {

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

constexpr uint32_t kAllServices = 5;

class Startup : public testing::Test {
 protected:
  void SetUp() override { nvt_host::reset(); }
  void TearDown() override {
    EXPECT_EQ(nvt_host::usage().services, 0u);
    EXPECT_EQ(getenv("NOVA_HD_INIT_COUNT"), nullptr);
    // The case with a held engine ends with this count at 1, which would make later cases leave
    // the engine alone too.
    unsetenv("NOVA_GFX_INIT_COUNT");
    nvt_host::setChip({});
  }
};

TEST_F(Startup, ServicesServeAllUsersOfTheProcess) {
  EXPECT_EQ(IT_SDK_Init(), 0);
  EXPECT_EQ(nvt_host::usage().services, kAllServices);
  EXPECT_EQ(IT_SDK_Init(), 0);
  EXPECT_EQ(get_sdk_init_cnt(), 2u);
  EXPECT_EQ(nvt_host::calls("hd_common_init"), 1u);

  CaptureStdout();
  EXPECT_EQ(IT_SDK_DeInit(), 0);
  EXPECT_NE(GetCapturedStdout().find("Other algrithms is still using npu!!! InitCnt:1\n"), std::string::npos);
  EXPECT_STREQ(getenv("NOVA_HD_INIT_COUNT"), "1");
  EXPECT_EQ(IT_SDK_DeInit(), 0);
  EXPECT_EQ(nvt_host::usage().services, 0u);

  CaptureStdout();
  // A stop too many answers 0 all the same; only its output tells.
  EXPECT_EQ(IT_SDK_DeInit(), 0);
  const std::string output = GetCapturedStdout();
  EXPECT_NE(output.find("sdk_already been deinit!!! InitCnt:0\n"), std::string::npos);
  EXPECT_NE(output.find("SDK free Failed!!! InitCnt:0\n"), std::string::npos);
}

TEST_F(Startup, AFailingVendorCallUndoesTheStart) {
  nvt_host::Chip chip;
  chip.shadowBuffer = 4096;
  nvt_host::setChip(chip);
  uint32_t refusals = 0;
  // Each round lets step vendor calls pass and fails the next one. The rounds end when a start
  // succeeds without meeting the fault, since step then lies past its last call.
  for (uint32_t step = 0;; ++step) {
    ASSERT_LT(step, 40u);
    nvt_host::reset();
    // Even steps answer -5 and odd ones 5, so a start that took only negative numbers for errors
    // would be caught.
    nvt_host::failCalls(nullptr, step, 1, step % 2 ? 5 : -5);
    const int status = IT_SDK_Init();
    const bool faultWasMet = nvt_host::failedCalls() > 0;
    // Disarms a fault that the start has not reached, which would otherwise hit the stop below.
    nvt_host::reset();
    if (status == 0) {
      EXPECT_EQ(IT_SDK_DeInit(), 0);
      if (!faultWasMet) break;
      continue;
    }
    ++refusals;
    EXPECT_TRUE(nvt_host::usage() == nvt_host::Usage{}) << "step " << step;
    EXPECT_EQ(get_sdk_init_cnt(), 0u);
    EXPECT_EQ(get_nova_gfx_init_cnt(), 0u);
  }
  // Every call counts but the two options of the NPU and the DDR that another one stands in for.
  EXPECT_EQ(refusals, 10u);
}

TEST_F(Startup, AFailedStopIsFinishedByTheNextStart) {
  nvt_host::Chip chip;
  chip.shadowBuffer = 4096;
  nvt_host::setChip(chip);
  for (const char *stop : {"hd_gfx_uninit", "vendor_ive_uninit", "hd_common_mem_free", "vendor_ai3_dev_uninit",
                           "hd_common_mem_uninit", "hd_common_uninit"}) {
    nvt_host::reset();
    ASSERT_EQ(IT_SDK_Init(), 0) << stop;
    nvt_host::failCalls(stop, 0, 1, -9);
    EXPECT_NE(IT_SDK_DeInit(), 0) << stop;
    // The failed stop has still given up its user, so the next start begins from 0 and has to
    // clear what was left before it can succeed.
    EXPECT_EQ(get_sdk_init_cnt(), 0u);
    EXPECT_EQ(IT_SDK_Init(), 0) << stop;
    EXPECT_EQ(IT_SDK_DeInit(), 0) << stop;
    EXPECT_TRUE(nvt_host::usage() == nvt_host::Usage{}) << stop;
  }
}

TEST_F(Startup, AStopThatIsHeldUpIsFinishedOnceItCanBe) {
  ASSERT_EQ(IT_SDK_Init(), 0);
  nvt::Block forgotten;
  ASSERT_EQ(forgotten.allocate(64, "forgotten"), 0);
  EXPECT_NE(IT_SDK_DeInit(), 0);
  // While the block is out, the earlier stop can't be finished, and a start refuses rather than
  // build on what is left.
  EXPECT_NE(IT_SDK_Init(), 0);
  EXPECT_EQ(forgotten.release(), 0);
  EXPECT_EQ(IT_SDK_Init(), 0);
  EXPECT_EQ(IT_SDK_DeInit(), 0);
}

TEST_F(Startup, AGfxEngineHeldByOthersIsLeftToThem) {
  setenv("NOVA_GFX_INIT_COUNT", "2", 1);
  EXPECT_EQ(IT_SDK_Init(), 0);
  EXPECT_EQ(IT_SDK_DeInit(), 0);
  // The sum is 0 only if the engine was neither started nor stopped here.
  EXPECT_EQ(nvt_host::calls("hd_gfx_init") + nvt_host::calls("hd_gfx_uninit"), 0u);
  EXPECT_EQ(get_nova_gfx_init_cnt(), 1u);
}

TEST_F(Startup, StartsOfManyThreadsAreOne) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([] { EXPECT_EQ(IT_SDK_Init(), 0); });
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(get_sdk_init_cnt(), 8u);
  EXPECT_EQ(nvt_host::calls("hd_common_init"), 1u);

  threads.clear();
  // TearDown checks the result: eight stops for eight starts have to end the services and remove
  // the count.
  for (int i = 0; i < 8; ++i) threads.emplace_back([] { EXPECT_EQ(IT_SDK_DeInit(), 0); });
  for (std::thread &thread : threads) thread.join();
}

// A child's exit code: 0 when it has started and stopped the platform itself.
void startAndStopInChild() {
  // The parent's count of 1 comes along in the environment. A count of 1 here, not 2, shows that
  // the child didn't add itself to it.
  const bool started = IT_SDK_Init() == 0 && nvt_host::usage().services == kAllServices && get_sdk_init_cnt() == 1;
  // _exit keeps the child from running the parent's exit handlers and the remaining tests.
  _exit(started && IT_SDK_DeInit() == 0 && nvt_host::usage().services == 0 ? 0 : 1);
}

TEST_F(Startup, ProcessesWaitForOneAnotherAndStartTheirOwnServices) {
  EXPECT_EQ(IT_SDK_Init(), 0);  // the children inherit its counts
  // Taken before the fork, so that both children find the lock held when they start.
  const int lock = file_lock();
  ASSERT_GE(lock, 0);
  pid_t children[2];
  for (pid_t &child : children) {
    child = fork();
    if (child == 0) startAndStopInChild();
  }
  usleep(50000);
  // With WNOHANG, 0 means that children exist and none has ended yet; a child that ignored the
  // lock would show up by its process id.
  EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), 0) << "a child has not waited for the lock";
  file_unlock(lock);
  for (const pid_t child : children) {
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(IT_SDK_DeInit(), 0);
}

// A program that starts itself anew keeps its process id and its environment.
TEST_F(Startup, AProgramStartedInPlaceOfAnotherStartsItsOwnServices) {
  // Differs from the 1 of a failed test, so that a program that can't be executed skips the case
  // instead of failing it.
  constexpr int kCannotExecute = 77;
  const std::string program = testing::internal::GetArgvs()[0];
  const pid_t child = fork();
  if (child == 0) {
    if (IT_SDK_Init() != 0) _exit(1);
    // The new program finds the count of the start above in its environment, under its own process
    // id. The case it runs passes only if that count is not taken for its own.
    execl(program.c_str(), program.c_str(), "--gtest_filter=Startup.ServicesServeAllUsersOfTheProcess", nullptr);
    _exit(kCannotExecute);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  if (WIFEXITED(status) && WEXITSTATUS(status) == kCannotExecute)
    GTEST_SKIP() << "this program can't be executed from here";
  EXPECT_EQ(status, 0);
}

// Some language runtimes clear the bytes that the system has drawn for the program.
TEST_F(Startup, CountsOutliveTheProgramsRandomBytes) {
  ASSERT_EQ(IT_SDK_Init(), 0);
  // Linux hands each program the address of 16 random bytes here. They are put back at the end for
  // whatever else uses them.
  auto *const bytes = reinterpret_cast<char *>(getauxval(AT_RANDOM));
  const std::string drawn(bytes, 16);
  memset(bytes, 0, drawn.size());
  EXPECT_EQ(get_sdk_init_cnt(), 1u);
  EXPECT_EQ(IT_SDK_DeInit(), 0);
  EXPECT_EQ(nvt_host::usage().services, 0u);
  drawn.copy(bytes, drawn.size());
}

TEST_F(Startup, CountsOfOlderCopiesInTheProcessAreShared) {
  setenv("NOVA_INIT_PID", std::to_string(getpid()).c_str(), 1);
  setenv("NOVA_HD_INIT_COUNT", "1", 1);
  EXPECT_EQ(IT_SDK_Init(), 0);
  EXPECT_STREQ(getenv("NOVA_HD_INIT_COUNT"), "2");
  // atoi stops at the first character that is no digit, so the check also holds if more text
  // follows the process id.
  EXPECT_EQ(atoi(getenv("NOVA_INIT_PID")), getpid());
  EXPECT_EQ(nvt_host::calls("hd_common_init"), 0u);
  unsetenv("NOVA_HD_INIT_COUNT");
}

TEST_F(Startup, ALockFileThatCannotBeOpenedRefuses) {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // A soft limit of 0 makes every new open fail, while descriptors already open keep working. The
  // hard limit stays, or the old soft limit could not be restored.
  const rlimit none{0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const int started = IT_SDK_Init(), stopped = IT_SDK_DeInit();
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(started, -1);
  EXPECT_EQ(stopped, -1);
  EXPECT_EQ(nvt_host::calls(), 0u);
}

TEST_F(Startup, SwitchesAreReadFromTheEnvironment) {
  // A null value leaves the variable unset. The level falls back to 3 for an unset variable, for 0
  // and for text without a number, while "4abc" counts as 4. Hexadecimal text needs no prefix in
  // read_hex: ff is 15 * 16 + 15 = 255.
  const struct {
    const char *variable, *value;
    int64_t (*get)();
    int64_t expected;
  } cases[] = {
      {"SDK_NPU_PRINT_LEVEL", nullptr, [] { return int64_t(Environment::get_npu_print_level()); }, 3},
      {"SDK_NPU_PRINT_LEVEL", "0", [] { return int64_t(Environment::get_npu_print_level()); }, 3},
      {"SDK_NPU_PRINT_LEVEL", "0X4", [] { return int64_t(Environment::get_npu_print_level()); }, 4},
      {"SDK_NPU_PRINT_LEVEL", "4abc", [] { return int64_t(Environment::get_npu_print_level()); }, 4},
      {"SDK_NPU_PRINT_LEVEL", "abc", [] { return int64_t(Environment::get_npu_print_level()); }, 3},
      {"SDK_NPU_PROFILE_ON", "2", [] { return int64_t(Environment::get_npu_profile_switch()); }, 0},
      {"SDK_PERF_UT_ON", "1", [] { return int64_t(Environment::get_perf_ut_switch()); }, 1},
      {"SDK_CTRL_DEBUG", "2", [] { return int64_t(Environment::get_sdk_debug_switch()); }, 2},
      {"SDK_CV_NPU_ID", "-5", [] { return int64_t(Environment::get_cv_npu_id()); }, 0},
      {"SDK_CV_NPU_ID", nullptr, [] { return int64_t(Environment::read_cv_npu_id()); }, -1},
      {"SDK_NPU_DUMP_PATH", "/tmp", [] { return int64_t(Environment::get_npu_dump_path().size()); }, 4},
      {"ANY", "ff", [] { return int64_t(Environment::read_hex("ANY")); }, 255},
  };
  for (const auto &c : cases) {
    if (c.value) setenv(c.variable, c.value, 1);
    Environment::env_init();
    EXPECT_EQ(c.get(), c.expected) << c.variable << "=" << (c.value ? c.value : "(unset)");
    unsetenv(c.variable);
  }
  // Reads the switches once more with the variables gone, so that later cases see the defaults.
  Environment::env_init();
}

TEST_F(Startup, HeadersOfLinesDependOnThePrintLevel) {
  const auto refusalAt = [](const char *level) {
    setenv("SDK_NPU_PRINT_LEVEL", level, 1);
    Environment::env_init();
    CaptureStdout();
    uint32_t number = 0;
    // The null pointers provoke a refusal, whose line in the log is what the checks look at.
    kepo_get_platform_sdk_version(&number, nullptr, nullptr);
    return GetCapturedStdout();
  };
  EXPECT_EQ(refusalAt("3").rfind("\033[31;40mimplicit[_func_][", 0), 0u);
  const std::string named = refusalAt("4");
  EXPECT_EQ(named.rfind("\033[31;40mkepo_get_platform_sdk_version[", 0), 0u);
  // The last six characters are two line feeds and the four of the sequence that resets the
  // colour.
  EXPECT_EQ(named.substr(named.size() - 6), "\n\n\033[0m");
  unsetenv("SDK_NPU_PRINT_LEVEL");
  Environment::env_init();
}

}  // namespace
