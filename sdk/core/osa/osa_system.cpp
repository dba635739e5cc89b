/*
 * Answers questions about the machine and the running program from Linux calls and /proc, and ties
 * threads to processors. The single queries fill a caller's buffer or number and return 0 or -1.
 * ZQYRA_SDK_Osa_System_GetNames joins the text queries into one record, and the debug report
 * builds on that record, the memory figures and the clock speed. Nothing is cached, so each call
 * reads the system afresh. Functions that build strings catch std::bad_alloc at their edge and
 * return -1, as a C caller could not handle an exception.
 */
#include "sdk/core/osa/osa_system.h"

#include <limits.h>
#include <sched.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "sdk/core/build_info.h"
#include "sdk/core/core.h"
#include "sdk/core/osa/osa_thr_obj.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/core/utils_log.h"

namespace {

// The text functions are given no buffer size: each out must have room for this many bytes, as the
// fields of zqyra_osa_sysnames_s that they fill.
constexpr size_t kTextSize = sizeof(zqyra_osa_sysnames_s::cpu);
constexpr char kCpuInfo[] = "/proc/cpuinfo";

void copyText(char *out, const std::string &text) {
  // std::string::copy adds no terminator and returns how many characters it copied, which is where
  // the 0 belongs. Longer text is cut to kTextSize - 1.
  out[text.copy(out, kTextSize - 1)] = 0;
}

bool startsWith(const std::string &line, const char *start) {
  // Searching backwards from position 0 can match only at the start, so the rest of the line is
  // not scanned.
  return line.rfind(start, 0) == 0;
}

// The value in a line of /proc/cpuinfo, which begins at a fixed column.
std::string valueFrom(const std::string &line, size_t column) {
  // A line that ends early gives an empty value; substr alone would throw for a column past the
  // end.
  return line.size() > column ? line.substr(column) : std::string();
}

int readProgram(std::string *path, std::string *name, yra::Where where) {
  char link[PATH_MAX];
  const ssize_t length = readlink("/proc/self/exe", link, sizeof link - 1);
  if (length < 0) {
    LOG_ERR_AT(where, "read /proc/self/exe failed!\n");
    return -1;
  }
  // readlink does not terminate its result, so the string is built from the returned length.
  const std::string program(link, length);
  const size_t slash = program.rfind('/');
  // For /opt/app/tool the path is /opt/app and the name tool, neither with the slash between them.
  // A program directly under the root gives an empty path.
  if (path) *path = program.substr(0, slash);
  if (name) *name = program.substr(slash + 1);
  return 0;
}

// A set that holds one processor. Callers refuse negative numbers first, since CPU_SET would take
// them as an index.
cpu_set_t only(int32_t cpu) {
  cpu_set_t set;
  CPU_ZERO(&set);
  CPU_SET(cpu, &set);
  return set;
}

int readHostName(char *out) {
  const int status = gethostname(out, kTextSize);
  // A host name that is cut to fit may come back without a terminator.
  out[kTextSize - 1] = 0;
  return status;
}

}  // namespace

int ZQYRA_SDK_Osa_System_GetCpuNum(void) {
  return static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN));
}

// A tid of 0 passes the check and means the calling thread, as sched_setaffinity defines it.
int ZQYRA_SDK_Osa_SetCpuAffinityById(int32_t cpu, int32_t tid) {
  if (cpu < 0 || tid < 0) {
    LOG_ERR("CPU or TID err: %d, %d \n", cpu, tid);
    return -1;
  }
  const cpu_set_t set = only(cpu);
  if (sched_setaffinity(tid, sizeof set, &set) != 0) {
    LOG_WARN("Could not set cpu affinity for CPU %d tid %d.\n", cpu, tid);
    return -1;
  }
  return 0;
}

int ZQYRA_SDK_Osa_SetCpuAffinityByHdl(int32_t cpu, zqyra_osa_thr_obj_s *thr) {
  if (!thr) return FATAL_REPORT(-1);
  if (cpu < 0) {
    LOG_ERR("Set CPU affinity err: %d.\n", cpu);
    return -1;
  }
  const cpu_set_t set = only(cpu);
  // The handle is used inside whileAlive because a pthread handle is no longer valid once its
  // thread has been joined.
  if (yra::whileAlive(*thr, [&] { return pthread_setaffinity_np(thr->handle, sizeof set, &set); }) != 0) {
    LOG_ERR("Could not set cpu affinity for CPU %d.\n", cpu);
    return -1;
  }
  return 0;
}

int ZQYRA_SDK_Osa_GetCpuAffinityById(int32_t tid, uint32_t *mask, uint32_t *all) {
  if (tid < 0 || !mask) {
    LOG_ERR("Invalid Params!Tid %d.\n", tid);
    return -1;
  }
  cpu_set_t set;
  CPU_ZERO(&set);
  if (sched_getaffinity(tid, sizeof set, &set) != 0) {
    LOG_WARN("Could not get cpu affinity for tid %d.\n", tid);
    return -1;
  }
  const int online = ZQYRA_SDK_Osa_System_GetCpuNum();
  uint32_t allowed = 0;
  bool everywhere = true;
  // The mask has 32 bits, so processors from 32 up count only towards all. With 40 online and 0, 2
  // and 35 allowed, the mask is 5 and all is 0.
  for (int cpu = 0; cpu < online; ++cpu) {
    if (!CPU_ISSET(cpu, &set)) {
      everywhere = false;
    } else if (cpu < 32) {
      allowed |= 1u << cpu;
    }
  }
  *mask = allowed;
  if (all) *all = everywhere;
  return 0;
}

int ZQYRA_SDK_Osa_System_GetProgramPath(char *out) try {
  if (!out) return FATAL_REPORT(-1);
  std::string path;
  if (readProgram(&path, nullptr, YRA_HERE) != 0) return -1;
  copyText(out, path);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_System_GetProgramName(char *out) try {
  if (!out) return FATAL_REPORT(-1);
  std::string name;
  if (readProgram(nullptr, &name, YRA_HERE) != 0) return -1;
  copyText(out, name);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

bool yra::readCpuName(const char *cpuinfo, char *out) {
  constexpr size_t kShortestName = 9;
  std::ifstream file(cpuinfo);
  if (!file) return false;
  std::string vendor;
  // Reads to the end, so the last processor listed decides. vendor_id stands ahead of model name
  // in each block, so the vendor is known when a name under 9 characters has to be replaced by it.
  // Without a model name line, out is not written and the result is still true.
  for (std::string line; std::getline(file, line);) {
    if (startsWith(line, "vendor_id")) {
      vendor = valueFrom(line, 12);
    } else if (startsWith(line, "model name")) {
      const std::string name = valueFrom(line, 13);
      copyText(out, name.size() < kShortestName ? vendor : name);
    }
  }
  return true;
}

bool yra::readCpuSpeed(const char *cpuinfo, uint64_t *mhz) {
  *mhz = 0;
  std::ifstream file(cpuinfo);
  if (!file) return false;
  for (std::string line; std::getline(file, line);) {
    // Only the first processor's line is read. Column 10 may still be a blank, which strtoull
    // skips; it stops at the decimal point, so 2400.123 gives 2400. Without such a line the speed
    // stays 0.
    if (!startsWith(line, "cpu MHz")) continue;
    *mhz = strtoull(valueFrom(line, 10).c_str(), nullptr, 10);
    break;
  }
  return true;
}

int ZQYRA_SDK_Osa_System_GetCpuName(char *out) try {
  if (!out) return -1;
  if (yra::readCpuName(kCpuInfo, out)) return 0;
  LOG_ERR("open /proc/cpuinfo failed!\n");
  return -1;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_System_GetCpuSpeed(uint64_t *mhz) try {
  if (!mhz) return FATAL_REPORT(-1);
  if (yra::readCpuSpeed(kCpuInfo, mhz)) return 0;
  LOG_ERR("open /proc/cpuinfo failed!\n");
  return -1;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_System_GetOsName(char *out) {
  if (!out) return FATAL_REPORT(-1);
  utsname system{};
  if (uname(&system) != 0) return -1;
  snprintf(out, kTextSize, "%s %s", system.sysname, system.release);
  return 0;
}

int ZQYRA_SDK_Osa_System_GetNames(zqyra_osa_sysnames_s *out) {
  if (!out) return FATAL_REPORT(-1);
  int status = ZQYRA_SDK_Osa_System_GetCpuName(out->cpu);
  // Each query runs even if an earlier one failed, so the other fields are still filled. The
  // results are 0 or -1, and joined by or they give 0 only if all succeeded.
  status |= ZQYRA_SDK_Osa_System_GetOsName(out->os);
  status |= readHostName(out->host);
  status |= ZQYRA_SDK_Osa_System_GetProgramName(out->program);
  status |= ZQYRA_SDK_Osa_System_GetProgramPath(out->path);
  return status;
}

int ZQYRA_SDK_Osa_System_GetInfo(zqyra_osa_sysinfo_s *out) {
  struct sysinfo info {};
  if (!out || sysinfo(&info) != 0) return FATAL_REPORT(-1);
  out->uptimeMinutes = info.uptime / 60;
  // The shift by 20 divides by 1048576: 8589934592 becomes 8192.
  out->totalRamMb = info.totalram >> 20;
  out->freeRamMb = info.freeram >> 20;
  out->totalSwapMb = info.totalswap >> 20;
  out->freeSwapMb = info.freeswap >> 20;
  out->totalHighMb = info.totalhigh >> 20;
  out->freeHighMb = info.freehigh >> 20;
  out->processes = info.procs;
  return 0;
}

int ZQYRA_SDK_Osa_System_Debug(zqyra_sdk_debug_prm_s *request) {
  if (!request) return FATAL_REPORT(-1);
  // Everything is gathered before the output is redirected, so a failed query returns without
  // having begun a report at request->path. The zeroed records keep a text that was not found
  // empty.
  zqyra_osa_sysinfo_s info{};
  zqyra_osa_sysnames_s names{};
  uint64_t mhz = 0;
  if (ZQYRA_SDK_Osa_System_GetInfo(&info) != 0) return FATAL_REPORT(-1);
  if (ZQYRA_SDK_Osa_System_GetNames(&names) != 0) return FATAL_REPORT(-1);
  if (ZQYRA_SDK_Osa_System_GetCpuSpeed(&mhz) != 0) return FATAL_REPORT(-1);

  // Lasts until the function returns, so all the lines below belong to the redirected report.
  const yra::StdoutRedirect redirect(request->path);
  LOG_TABLE("|------------------------------------Osa Debug Start:sys--------------------------------------------|\n");
  LOG_TABLE("Compiled @ %s %s svn:%d running %llu minutes\n", yra::kBuildDate, yra::kBuildTime, yra::kSourceRevision,
            static_cast<unsigned long long>(ZQYRA_SDK_Osa_GetCurMsTime64() / 60000));
  LOG_TABLE(
      "uptime:%ld minutes, totalram:%lu MB freeram:%lu MB totalhigh:%lu MB freehigh:%lu MB totalswap:%lu MB "
      "freeswap:%lu MB procs:%d\n",
      info.uptimeMinutes, info.totalRamMb, info.freeRamMb, info.totalHighMb, info.freeHighMb, info.totalSwapMb,
      info.freeSwapMb, info.processes);
  LOG_TABLE("cpu:%s os:%s computer:%s program:%s path:%s\n", names.cpu, names.os, names.host, names.program,
            names.path);
  LOG_TABLE("cpu num:%d speed :%ld MHz\n", ZQYRA_SDK_Osa_System_GetCpuNum(), mhz);
  LOG_TABLE("Utils Compiler Prefix: UNKOWN\n");
  LOG_TABLE("Utils Sdk Header: UNKOWN\n");
  LOG_TABLE(
      "|------------------------------------Osa Debug End:sys--------------------------------------------|\n\n\n");
  return 0;
}

int ZQYRA_SDK_Osa_System_DumpMaps(const char *path) try {
  // Printed before the redirection, so the name of the log appears on the usual output and not in
  // the log itself.
  if (path) printf("logfile:%s\n", path);
  const yra::StdoutRedirect redirect(path);
  LOG_TABLE("|------------------------------------Osa Debug Start:maps--------------------------------------------|\n");
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) printf("%s\n", line.c_str());
  // Tells whether the file could be opened. The closing line is printed in either case, and only
  // then does a failure become -1.
  const bool read = maps.is_open();
  LOG_TABLE("|------------------------------------Osa Debug End:maps--------------------------------------------|\n");
  return read ? 0 : FATAL_REPORT(-1);
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}
