// The handlers of the debug commands.
#include <cstdlib>
#include <mutex>
#include <string_view>

#include "algutils/include/alg_log.h"
#include "sdk/core/build_info.h"
#include "sdk/core/debug_cmd.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/handle/handle.h"
#include "sdk/handle/library.h"

namespace yra::opu {

namespace {

// A command's words; those past the last are empty.
struct Words {
  int count;
  char **words;

  bool has(int index) const { return index < count; }
  const char *text(int index) const { return has(index) && words[index] ? words[index] : ""; }
  std::string_view operator[](int index) const { return text(index); }
  int32_t number(int index) const {
    return static_cast<int32_t>(std::clamp<long>(strtol(text(index), nullptr, 10), INT32_MIN, INT32_MAX));
  }
};

int ZQYRA_OPU_Set_AlgLoglevel_Debug(int argc, char **argv) {
  const Words words{argc, argv};
  OPU_WARN("enter alg set loglevel!");
  if (!words.has(2)) return OPU_WARN("alg set loglevel argc must more than 2!"), 0;
  ZQYRA_ALG_Log_SetModuleLevel(words.text(1), words.number(2));
  return 0;
}

int ZQYRA_OPU_DebugLibInfo(int argc, char **argv) {
  const char *const path = Words{argc, argv}.text(1);
  const StdoutRedirect redirect(path);
  if (path[0] && !redirect.active()) {
    OPU_ERR("open log file:%s failed!", path);
    OPU_ERR("rediercrt stdout to log file:%s failed, ret:%d", path, -1);
  }
  OPU_WARN("|------------------------------------ Lib Info Begin ------------------------------------|");
  OPU_WARN("| ProtoVer : zqyra_kmt@%u", kSourceRevision);
  OPU_WARN("|------------------------------------ Lib Info End   ------------------------------------|\n");
  return 0;
}

void ZQYRA_OPU_Debug_PrintHelp() {
  constexpr const char *kRule =
      "------------------------------------------------------------------------------------------ |";
  for (const char *const line : {
           kRule,
           "OPU debug command list:",
           " 0: help --> show help info",
           " 1: set --> set debug parameters",
           "   1.1: set print (n, 10 by default) --> set frame number between the two print",
           "   1.2: set statistic (n, 25 by default) --> set frame number between the two print",
           " 2: print --> show info by channel",
           "   2.1: print detect on/off [camera_id] --> print detect info(on) or not(on)",
           "   2.2: print alert on/off [camera_id] --> show alert info(on) or not(on)",
           "   2.3: print all on/off [camera_id] --> show all info(on) or not(on)",
           "   2.4: print frames --> show frame(in,get,release) info",
           "   2.5: print caps --> show caps info",
           " 3: statistic --> statistic info by channel",
           "   3.1: statistic fps on/off [camera_id] --> statistic fps",
           "   3.2: statistic time on/off logFileOn/logFileOff file_path [camera_id] --> statistic time cost per frame",
           kRule,
       })
    LOG_TABLE("| %s\n", line);
}

void refuse(const char *word) {
  LOG_TABLE("Unsupport cmd(%s), please check\n", word);
  ZQYRA_OPU_Debug_PrintHelp();
}

void printFrames(Obj &obj) {
  constexpr const char *kTitle =
      "---------------------------------------------- Channel Frames Info "
      "----------------------------------------------";
  LOG_TABLE("| %s |\n", kTitle);
  LOG_TABLE(
      "|   camera id|  frame width|  frame height|  camera fps|  input frames| process done|  result got|  result "
      "released |\n");
  LOG_TABLE(
      "|   ---------|  -----------|  ------------|  ----------|  ------------|  -----------|  ----------|  "
      "--------------- |\n");
  ShortList<zqyra_opu_debug_cam_s, kMaxCameras> cameras;
  obj.debug.cameras.forEach([&](const zqyra_opu_debug_cam_s &camera) {
    if (!cameras.full()) cameras.add(camera);
  });
  for (const zqyra_opu_debug_cam_s &row : cameras)
    LOG_TABLE("| %11d|%13u|%14u|%12u|%14u|%13u|%12u|%17u |\n", row.camera, row.width, row.height, row.fps, row.input,
              row.processed, row.got, row.released);
  LOG_TABLE("| %s |\n", kTitle);
}

// The handle lock is not taken: a feeder holds it while it waits for results to be released, perhaps by this thread.
void printCaps(const Obj &obj) {
  constexpr const char *kTitle =
      "----------------------------------------- OPU Handle Caps -----------------------------------------";
  const zqyra_kmt_caps_t &caps = obj.caps;
  const uint32_t maxObjNum = obj.pipelineCreated ? obj.maxObjNum : kMaxObjects;
  LOG_TABLE("| %s |\n", kTitle);
  LOG_TABLE(
      "|  OPU |  batch | cameras | channels | coord | solution | sche | source | alert | rule |  obj |  sen  |\n");
  LOG_TABLE(
      "| ---- | ------ | ------- | -------- | ----- | -------- | ---- | ------ | ----- | ---- | ---- | ----- |\n");
  LOG_TABLE("|      | %6d | %7d | %8d | %5d | 0x%6x | %4d | %6d | %5d | %4d | %4d |   %2d  |\n", caps.batch_size,
            caps.max_channel_nr, obj.channelCount, caps.support_rel_coordinate, caps.sub_solu_type, caps.schedule_mode,
            caps.source_mode, caps.max_alert_nr, caps.max_rule_nr, maxObjNum, obj.sensitivity.load());
  LOG_TABLE("| %s |\n", kTitle);
}

// Reads "logFileOn <path>" or "logFileOff", and answers where the camera numbers begin.
int readTimeLog(DebugState &debug, const Words &words) {
  const bool on = words[4] == "logFileOn";
  if (!on && words[4] != "logFileOff") return 4;
  if (on && !words.has(5))
    OPU_WARN("OPU debug cmd set statistic time logFileOn failed with no log file path, will not save log.");
  std::lock_guard<Mutex> guard(debug.timeLogLock);
  copyName(debug.timeLog, on ? words.text(5) : "");
  return on ? 6 : 5;
}

void ZQYRA_OPU_Debug_CmdInner(DebugState &debug, const Words &words, uint32_t switches) {
  if (!words.has(3)) return void(LOG_TABLE("| MUST specify print/statistic enable parameter(on or off)\n"));
  const auto apply = [&](zqyra_opu_debug_cam_s &camera) {
    camera.switches = words[3] == "on" ? camera.switches | switches : camera.switches & ~switches;
  };
  const int first = readTimeLog(debug, words);
  if (!words.has(first) || words.number(first) == -1) return debug.cameras.forEach(apply);
  for (int i = first; words.has(i); ++i) {
    if (words.number(i) < 0) return void(LOG_TABLE("camera_id %s is wrong, ignro it and all left\n", words.text(i)));
    debug.cameras.with(words.number(i), apply);
  }
}

void setPeriod(std::atomic<int32_t> &period, int32_t otherwise, const Words &words) {
  const int32_t frames = words.number(3);
  if (!words.has(3)) {
    LOG_TABLE("| 'set %s' command should provide n as print period, use default %d\n", words.text(2), otherwise);
  } else if (frames < 1) {
    LOG_TABLE("| Invalid period frame number %s privoded, set as default %d\n", words.text(3), otherwise);
  }
  period = frames >= 1 ? frames : otherwise;
}

template <uint32_t kSwitches>
void switchCameras(Obj &obj, const Words &words) {
  ZQYRA_OPU_Debug_CmdInner(obj.debug, words, kSwitches);
}

struct SubCommand {
  std::string_view verb, subject;
  void (*run)(Obj &obj, const Words &words);
};

constexpr SubCommand kSubCommands[] = {
    {"set", "print",
     [](Obj &obj, const Words &words) { setPeriod(obj.debug.printPeriod, kDefaultPrintPeriod, words); }},
    {"set", "statistic",
     [](Obj &obj, const Words &words) { setPeriod(obj.debug.statisticPeriod, kDefaultStatisticPeriod, words); }},
    {"print", "detect", switchCameras<kPrintDetect>},
    {"print", "alert", switchCameras<kPrintAlert>},
    {"print", "all", switchCameras<kPrintDetect | kPrintAlert>},
    {"print", "frames", [](Obj &obj, const Words &) { printFrames(obj); }},
    {"print", "caps", [](Obj &obj, const Words &) { printCaps(obj); }},
    {"statistic", "fps", switchCameras<kFpsStatistics>},
    {"statistic", "time", switchCameras<kTimeStatistics>},
};

void runSubCommand(Obj &obj, const Words &words) {
  static constexpr std::pair<std::string_view, const char *> kVerbs[] = {
      {"set", "print or statistic, use help show details"},
      {"print", "detect, alert or frames, use help show details"},
      {"statistic", "fps, time, use help show more details"}};
  for (const SubCommand &command : kSubCommands)
    if (command.verb == words[1] && command.subject == words[2]) return command.run(obj, words);
  for (const auto &[verb, subjects] : kVerbs) {
    if (verb != words[1]) continue;
    if (words.has(2)) return refuse(words.text(2));
    return void(LOG_TABLE("| '%s' command should specify parameter: %s\n", words.text(1), subjects));
  }
  words[1] == "help" ? ZQYRA_OPU_Debug_PrintHelp() : refuse(words.text(1));
}

// "opu" is the oldest handle.
Obj *selectHandle(const zqyra_opu_global_s &global, const Words &words) {
  if (words[0] == "opu" && global.listed > 0) return global.handles[0];
  unsigned long address = 0;
  sscanf(words.text(0), "opu_0x%lx", &address);
  for (int32_t i = 0; i < global.listed; ++i) {
    if (reinterpret_cast<uintptr_t>(global.handles[i]) != address) continue;
    LOG_TABLE("Found pObj(0x%lx) in opu module match with cmd(0x%lx) \n", address, address);
    return global.handles[i];
  }
  return OPU_FAIL(nullptr, "Cannot find obj(0x%lx) in opu module", address);
}

int ZQYRA_OPU_LocalDebug(int argc, char **argv) {
  const Words words{argc, argv};
  if (!words.has(1)) return ZQYRA_OPU_Debug_PrintHelp(), 0;
  {
    // The lock keeps the handle from being destroyed. A command of the core runs without it, since it may be this one.
    const zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
    const OsaLock guard(global.lock);
    Obj *const obj = selectHandle(global, words);
    if (!obj) return kBadParam;
    if (!obj->debug.cameras.exists()) return OPU_WARN("OPU handle %p debug disallowed", ptr(obj)), 0;
    if (words[1] != "utils" || !words.has(2)) return runSubCommand(*obj, words), 0;
  }
  ZQYRA_SDK_DebugRt(argc - 2, argv + 2);
  return 0;
}

zqyra_sdk_debugcmd_s commandOf(const Obj &obj) {
  zqyra_sdk_debugcmd_s command{{}, ZQYRA_OPU_LocalDebug};
  snprintf(command.name, sizeof command.name, "opu_%p", ptr(&obj));
  return command;
}

}  // namespace

void startDebugging(Obj &obj) {
  if (const int status = obj.debug.cameras.create(obj.memory, "OPUDebugSTree", "OPUDebugSTreeLock")) {
    OPU_ERR("create debug statistic rbtree failed, status:%d", status);
    obj.debug.cameras.destroy();
  }
}

void stopDebugging(Obj &obj) {
  obj.debug.cameras.forEach([](const zqyra_opu_debug_cam_s &camera) {
    LOG_TABLE("Delete camera debug info(%p) from debug rbtree\n", ptr(&camera));
  });
  obj.debug.cameras.destroy();
}

void registerLibraryCommands() {
  const zqyra_sdk_debugcmd_s command{"algloglevel", ZQYRA_OPU_Set_AlgLoglevel_Debug};
  ZQYRA_SDK_DebugCmdReg(&command);
}

void registerHandleCommands(const Obj &obj) {
  const zqyra_sdk_debugcmd_s commands[] = {
      commandOf(obj), {"opu", ZQYRA_OPU_LocalDebug}, {"libinfo", ZQYRA_OPU_DebugLibInfo}};
  for (const zqyra_sdk_debugcmd_s &command : commands) ZQYRA_SDK_DebugCmdReg(&command);
}

void unregisterHandleCommands(const Obj &obj, bool isLast) {
  ZQYRA_SDK_DebugCmdUnReg(commandOf(obj).name);
  if (isLast) ZQYRA_SDK_DebugCmdUnReg("opu");
}

}  // namespace yra::opu
