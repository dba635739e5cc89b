/*
 * Exercises the system helpers against the running machine and against small files made up for the
 * purpose. Affinity is set on a separate thread and read back, processor facts are parsed from
 * texts in the form of /proc/cpuinfo, and dumps are read back from a temporary file. Each TempFile
 * in a process has the same path, so two must not live at once.
 */
#include "sdk/core/osa/osa_system.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <thread>

#include "sdk/core/core.h"
#include "tests/support/log_capture.h"

namespace {

// A file that lives as long as its test.
class TempFile {
 public:
  explicit TempFile(const std::string &text = {}) { std::ofstream(path_) << text; }
  ~TempFile() { remove(path_.c_str()); }
  const char *path() const { return path_.c_str(); }
  std::string text() const {
    std::stringstream all;
    all << std::ifstream(path_).rdbuf();
    return all.str();
  }

 private:
  const std::string path_ = testing::TempDir() + "osa_system_test." + std::to_string(getpid());
};

TEST(OsaSystem, BindsAThreadToOneCpu) {
  const LogCapture log;
  // The binding outlives the call, so it is made on a thread that ends here and leaves the test
  // runner's affinity alone.
  std::thread([] {
    cpu_set_t allowed;
    ASSERT_EQ(sched_getaffinity(0, sizeof allowed, &allowed), 0);
    int cpu = 0;
    while (!CPU_ISSET(cpu, &allowed)) ++cpu;

    const int self = gettid();
    EXPECT_EQ(ZQYRA_SDK_Osa_SetCpuAffinityById(cpu, self), 0);
    uint32_t mask = 0;
    uint32_t all = 7;
    EXPECT_EQ(ZQYRA_SDK_Osa_GetCpuAffinityById(self, &mask, &all), 0);
    // The mask has 32 bits: CPU 3 reads back as 8, CPU 32 or higher as 0.
    EXPECT_EQ(mask, cpu < 32 ? 1u << cpu : 0u);
    EXPECT_EQ(all, ZQYRA_SDK_Osa_System_GetCpuNum() == 1 ? 1u : 0u);

    for (const int missing : {-1, CPU_SETSIZE - 1, CPU_SETSIZE}) {
      EXPECT_EQ(ZQYRA_SDK_Osa_SetCpuAffinityById(missing, self), -1) << missing;
    }
  }).join();
  EXPECT_TRUE(log.has("Could not set cpu affinity for CPU 1024"));
}

TEST(OsaSystem, ReadsNameAndSpeedOfTheProcessor) {
  // Of two speeds the first counts and its fraction is cut, 1200.999 to 1200. The model name 06/8f
  // gives way to the vendor. Without a name line the buffer stays as it was, but the speed is
  // still set to 0.
  const struct {
    const char *cpuinfo, *name;
    uint64_t mhz;
  } cases[] = {
      {"vendor_id\t: GenuineIntel\nmodel name\t: Intel(R) Xeon(R)\ncpu MHz\t\t: 1200.999\ncpu MHz\t\t: 800.000\n",
       "Intel(R) Xeon(R)", 1200},
      {"vendor_id\t: HygonGenuine\nmodel name\t: 06/8f\n", "HygonGenuine", 0},
      {"model name\ncpu MHz\n", "", 0},
      {"processor\t: 0\nCPU part\t: 0xd03\n", "as before", 0},
  };
  for (const auto &c : cases) {
    const TempFile cpuinfo(c.cpuinfo);
    char name[256] = "as before";
    uint64_t mhz = 5;
    EXPECT_TRUE(yra::readCpuName(cpuinfo.path(), name));
    EXPECT_TRUE(yra::readCpuSpeed(cpuinfo.path(), &mhz));
    EXPECT_STREQ(name, c.name);
    EXPECT_EQ(mhz, c.mhz);
  }
  char name[256];
  EXPECT_FALSE(yra::readCpuName("/no/such/file", name));
}

TEST(OsaSystem, TellsTheProgramFromItsFolder) {
  zqyra_osa_sysnames_s names{};
  ASSERT_EQ(ZQYRA_SDK_Osa_System_GetNames(&names), 0);
  EXPECT_STREQ(names.program, "test_core");
  EXPECT_EQ(access((std::string(names.path) + "/test_core").c_str(), X_OK), 0) << names.path;
}

TEST(OsaSystem, DumpsGoToTheFileThatIsNamed) {
  const TempFile file;
  zqyra_sdk_debug_prm_s request{};
  request.path = file.path();
  EXPECT_EQ(ZQYRA_SDK_Osa_System_Debug(&request), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_System_DumpMaps(file.path()), 0);

  const std::string text = file.text();
  size_t at = 0;
  for (const char *next : {"Debug Start:sys", "svn:1539371", "program:test_core", "Debug End:sys", "Debug Start:maps",
                           "/test_core\n", "Debug End:maps"}) {
    // The search starts at the last match, so the texts must come in this order, and the map dump
    // must follow the first dump instead of replacing it.
    at = text.find(next, at);
    ASSERT_NE(at, std::string::npos) << next << " is missing in\n" << text;
  }
}

}  // namespace
