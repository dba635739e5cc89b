// The reports of the console command "perf_rep".
#include "sdk/core/file.h"
#include "sdk/handle/handle.h"

namespace yra::opu {

namespace {

constexpr char kMemoryReport[] = "PerformanceDataResult/Alg_mem.json";
constexpr char kTimeReport[] = "PerformanceDataResult/Alg_time.json";

File openReport(const char *path, Where where) {
  File file(fopen(path, "ae"));
  if (!file) OPU_ERR_AT(where, "Savejson: Open jsonfile failed! jsonfile name = %s", path);
  return file;
}

int closeReport(File file, const char *path, Where where) {
  if (closeWritten(std::move(file))) return 0;
  return OPU_FAIL_AT(where, kFailed, "Savejson: Write jsonfile failed! jsonfile name = %s", path);
}

zqyra_sdk_container_s *containerOf(const Obj &obj) {
  return obj.pipelineCreated ? obj.container : nullptr;
}

void beginLine(FILE *file, const Obj &obj) {
  fprintf(file, "{\"pstContainerObj\":\"%p\",\"Alg_Values\":[", ptr(containerOf(obj)));
}

}  // namespace

int ZQYRA_OPU_SaveAlgMem(Obj &obj) {
  File file = openReport(kMemoryReport, YRA_HERE);
  if (!file) return kBadParam;
  uint32_t count = 0;
  if (const int status = ZQYRA_SDK_Utils_Mem_GetDebugStats(nullptr, &count))
    return OPU_FAIL(kFailed, "ZQYRA_SDK_Utils_Mem_GetDebugStats: getting length error:%d", status);
  const Block<zqyra_utils_mem_stat_s[]> entries = obj.memory.alloc<zqyra_utils_mem_stat_s>(count);
  if (const int status = entries ? ZQYRA_SDK_Utils_Mem_GetDebugStats(entries.get(), &count) : kFailed)
    return OPU_FAIL(kFailed, "ZQYRA_SDK_Utils_Mem_GetDebugStats:getting meminfo error:%d", status);

  beginLine(file.get(), obj);
  uint32_t sums[ZQYRA_SDK_MEMORY_TYPE_HW_SUB + 1] = {};
  for (uint32_t i = 0; i < count; ++i) {
    const zqyra_utils_mem_stat_s &entry = entries[i];
    if (!entry.name || !entry.name[0]) continue;
    const uint32_t used = entry.allocated - entry.freed;
    fprintf(file.get(), "{\"AlgName\":\"%s\",\"AlgType\":%d,\"AlgUsingMem\":%u},", entry.name, entry.memType, used);
    sums[std::min<uint32_t>(entry.memType, ZQYRA_SDK_MEMORY_TYPE_HW_SUB)] += used;
  }
  fprintf(file.get(),
          "{}],\"AlgTotalUsingMem\":\"%d\",\"AlgCpuUsingMem\":%d,\"AlgPoolUsingMem\":%d,\"AlgHostHwUsingMem\":%d,"
          "\"AlgSalveHwUsingMem\":%d}\n",
          sums[0] + sums[1] + sums[2] + sums[3], sums[0], sums[1], sums[2], sums[3]);
  return closeReport(std::move(file), kMemoryReport, YRA_HERE);
}

int ZQYRA_OPU_SaveAlgTime(Obj &obj) {
  File file = openReport(kTimeReport, YRA_HERE);
  if (!file) return kBadParam;
  const Block<zqyra_sdk_debug_time_s[]> times = obj.memory.alloc<zqyra_sdk_debug_time_s>(1);
  zqyra_sdk_container_s *const container = containerOf(obj);
  if (const int status = times && container ? ZQYRA_SDK_Container_GetDebugTime(container, times.get()) : kFailed)
    return OPU_FAIL(kFailed, "ZQYRA_SDK_Container_GetDebugTime error:%d", status);

  beginLine(file.get(), obj);
  for (size_t i = 0; i < std::size(times[0].run); ++i) {
    const zqyra_sdk_debug_run_time_s &run = times[0].run[i];
    const zqyra_sdk_debug_create_time_s &create = times[0].create[i];
    if (!run.algName[0] && !create.algName[0]) continue;
    fprintf(file.get(),
            "{\"Run_algId\":%u,\"Run_algName\":\"%s\",\"Run_cameraId\":%u,\"Run_minTimeMs\":%u,\"Run_maxTimeMs\":%u,"
            "\"Run_avgTimeMs\":%u,\"Create_cameraId\":%u,\"Create_algName\":\"%s\",\"Create_createTimeMs\":%u},",
            run.algId, run.algName, run.cameraId, run.minTimeMs, run.maxTimeMs, run.avgTimeMs, create.cameraId,
            create.algName, create.createTimeMs);
  }
  fputs("{}]}\n", file.get());
  return closeReport(std::move(file), kTimeReport, YRA_HERE);
}

}  // namespace yra::opu
