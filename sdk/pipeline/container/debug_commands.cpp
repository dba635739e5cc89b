// The pipeline's console commands; pipeline_debug.h lists them.
#include "sdk/pipeline/log.h"

#include <cstdlib>
#include <cstring>

#include "sdk/core/debug_cmd.h"
#include "sdk/core/env.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/core/utils/utils_thrtracer.h"
#include "sdk/pipeline/container/container_priv.h"
#include "sdk/pipeline/debug_request.h"
#include "sdk/pipeline/metabuf_tracer.h"
#include "sdk/pipeline/pipeline_debug.h"

using namespace yra::pipeline;

namespace {

#if defined(__aarch64__)
// Follows the architecture this binary is built for; the mcross command prints it.
constexpr const char *kCompilerPrefix = "aarch64-linux-gnu-";
#else
constexpr const char *kCompilerPrefix = "";
#endif

constexpr const char *kIntervalVariable = "YRA_FRAMEWORK_LOG_INTERVAL";
constexpr const char *kFileVariable = "YRA_FRAMEWORK_LOG_FILE";

// State last set by "tracer en", 0 or 1. The report command and the shutdown read it too, so it is
// atomic.
std::atomic<uint32_t> tracerSwitch{0};

// A null word matches nothing, so the handlers can pass argv entries on without testing them
// first.
bool is(const char *word, const char *text) {
  return word && strcmp(word, text) == 0;
}

// Parsing stops at the first character that is not a decimal digit, so "12x" gives 12, and plain
// text or a null word gives 0. The result is cut to 32 bits: "-1" becomes 0xFFFFFFFF, the value of
// kAllAlgorithms.
uint32_t numberOf(const char *word) {
  return word ? static_cast<uint32_t>(strtoll(word, nullptr, 10)) : 0;
}

// The file of "<command> <word> <file>".
const char *fileOf(int argc, char **argv) {
  // The count must be exactly three; with a fourth word no file is used.
  return argc == 3 ? argv[2] : nullptr;
}

// The request borrows the address of the parameter, which is enough because the request ends with
// this call.
int setSwitch(uint32_t kind, uint32_t value) {
  const zqyra_sdk_debug_prm_s request{ZQYRA_SDK_DEBUG_SET_FLAG, &value, 1, kContainerLayer, kind, nullptr, nullptr};
  return ZQYRA_SDK_Container_Debug_Wrap(&request);
}

// algId travels as a plain number in the object pointer, and algorithmOf() turns it back. It is
// never an address to follow. Reports that are not about an algorithm leave it 0.
int printPipeline(uint32_t report, const char *path, uintptr_t algId = 0) {
  const zqyra_sdk_debug_prm_s request{ZQYRA_SDK_DEBUG_PRINT,           &report, 1, kContainerLayer, kPipeline,
                                      reinterpret_cast<void *>(algId), path};
  return ZQYRA_SDK_Container_Debug_Wrap(&request);
}

// The first word selects the report and the second carries its value, so the count of 2 has to
// match the array.
int setTimingInterval(uint32_t frames) {
  uint32_t words[] = {kTimingInterval, frames};
  const zqyra_sdk_debug_prm_s request{ZQYRA_SDK_DEBUG_PRINT, words, 2, kContainerLayer, kPipeline, nullptr, nullptr};
  return ZQYRA_SDK_Container_Debug_Wrap(&request);
}

// For layers outside the container, hence the general ZQYRA_SDK_Debug entry instead of the
// container's own.
int printCore(uint32_t layer, uint32_t subModule, const char *path) {
  uint32_t table = 0;
  zqyra_sdk_debug_prm_s request{ZQYRA_SDK_DEBUG_PRINT, &table, 1, layer, subModule, nullptr, path};
  return ZQYRA_SDK_Debug(&request);
}

int ZQYRA_SDK_DebugCmd_MetaBuf(int argc, char **argv) {
  if (argc < 2) return REFUSE_WARN("must be: metabuf print\n");
  if (!is(argv[1], "print")) return REFUSE_WARN("only support: metabuf print\n");
  // The file is given to the redirect alone, and the request's path stays null. Both guards last
  // until the debug call has returned.
  const yra::StdoutRedirect redirect(fileOf(argc, argv));
  const auto modulesStay = holdModules();
  const zqyra_sdk_debug_prm_s request{
      ZQYRA_SDK_DEBUG_PRINT, nullptr, 0, ZQYRA_SDK_LAYER_UTILS, kMetaBufs, nullptr, nullptr};
  return ZQYRA_SDK_Utils_MetaBufDebug_Debug(nullptr, &request);
}

// Two words take a value and need a third argument. Otherwise the first word picks a report by
// name or by number: "pl 5" asks for kCameras. An unknown name reads as 0 and so prints the
// topology.
int ZQYRA_SDK_Container_DebugCmd_PL(int argc, char **argv) {
  if (argc < 2) return REFUSE_WARN("Invalid argc:%d,must >=2\n", argc);
  const char *const word = argv[1];
  if (is(word, "en") || is(word, "time_inval")) {
    if (argc < 3) return REFUSE_WARN("Invalid argc:%d for en,argc must be 3\n", argc);
    return is(word, "en") ? setSwitch(kPipeline, numberOf(argv[2])) : setTimingInterval(numberOf(argv[2]));
  }
  if (is(word, "data")) return printPipeline(kChannels, fileOf(argc, argv));
  if (is(word, "cmd")) return printPipeline(kCommands, fileOf(argc, argv));
  if (is(word, "time")) return printPipeline(kToggleTiming, fileOf(argc, argv));
  return printPipeline(numberOf(word), fileOf(argc, argv));
}

int setVariable(const char *name, const char *value, yra::Where where) {
  // A null value fails with -1 before the environment is touched.
  const int status = value && guarded([&] { return yra::env::set(name, value); }) ? 0 : -1;
  LOG_INFO_AT(where, "setenv %s=%s status:%d\n", name, value ? value : "", status);
  return status;
}

// The first word has two meanings. "alg 1 50 out.txt" stores 50 as the interval and out.txt as the
// file, while "alg 50" stores 50 directly and leaves the file variable alone.
int ZQYRA_SDK_Container_DebugCmd_Alg(int argc, char **argv) {
  if (argc < 2) return REFUSE("Invalid argc:%d! must >=2\n", argc);
  if (numberOf(argv[1]) != 1) return setVariable(kIntervalVariable, argv[1], YRA_HERE);
  if (argc < 3) return REFUSE("when en=1,argc must >= 3\n");
  const int status = setVariable(kIntervalVariable, argv[2], YRA_HERE);
  return argc > 3 ? setVariable(kFileVariable, argv[3], YRA_HERE) : status;
}

int ZQYRA_SDK_Container_DebugCmd_General(int argc, char **argv) {
  if (argc < 2) return REFUSE_WARN("Invalid argc:%d must be >= 2\n", argc);
  const bool start = is(argv[1], "start");
  if (!start && !is(argv[1], "stop")) return REFUSE_WARN("Invalid cmd:%s\n", argv[1] ? argv[1] : "");
  const char *const path = fileOf(argc, argv);
  const yra::StdoutRedirect redirect(path);
  // The tables are printed before the switch goes off below, so that they show the pipeline as it
  // was while being measured.
  if (!start) {
    printPipeline(kTopology, path);
    printCore(ZQYRA_SDK_LAYER_OSA, ZQYRA_SDK_OSA_THR, path);
    printCore(ZQYRA_SDK_LAYER_UTILS, ZQYRA_SDK_UTILS_MEM, path);
  }
  // The bool becomes the flag's value: 1 for start, 0 for stop.
  setSwitch(kPipeline, start);
  return printPipeline(kToggleTiming, path);
}

// There is no subcommand here, so the file is the first word after the command and fileOf() does
// not fit.
int ZQYRA_SDK_Container_DebugCmd_Mcross(int argc, char **argv) {
  const yra::StdoutRedirect redirect(argc > 1 ? argv[1] : nullptr);
  LOG_TABLE("Core Compiler Prefix: %s\n", kCompilerPrefix);
  return 0;
}

int ZQYRA_SDK_Container_DebugCmd_All(int argc, char **argv) {
  const char *const path = argc > 1 ? argv[1] : nullptr;
  const yra::StdoutRedirect redirect(path);
  // Statuses are ORed together, so a failing report does not keep the later ones from printing,
  // and the result is 0 only if each of them returned 0.
  int status = 0;
  for (const Report report : {kTopology, kChannels, kCommands}) status |= printPipeline(report, path);
  status |= printCore(ZQYRA_SDK_LAYER_OSA, ZQYRA_SDK_OSA_ALL, path);
  status |= printCore(ZQYRA_SDK_LAYER_UTILS, ZQYRA_SDK_UTILS_MEM, path);
  status |= printCore(ZQYRA_SDK_LAYER_SYSTEM, 0, path);
  return status | ZQYRA_SDK_Osa_System_DumpMaps(path);
}

int switchTracer(uint32_t value) {
  // The exchange stores and compares in one step, so of two callers asking for the same change one
  // makes it and the other returns here.
  if (tracerSwitch.exchange(value) == value) {
    LOG_ERR("Same en flag!\n");
    return 0;
  }
  LOG_ERR("ZQYRA_SDK_DebugCmd_Tracer subcmd:%d\n", value);
  if (value == 1) {
    LOG_ERR("ZQYRA_SDK_Utils_ThrTracer_Init\n");
    ZQYRA_SDK_Utils_ThrTracer_Init();
  }
  // The tracer is initialised before events are switched on and torn down after they are switched
  // off, so that events fall within its lifetime.
  const int status = setSwitch(kThreadTracer, value);
  if (value == 0) {
    LOG_INFO("ZQYRA_SDK_Utils_ThrTracer_DeInit\n");
    ZQYRA_SDK_Utils_ThrTracer_DeInit();
  }
  return status;
}

int ZQYRA_SDK_Container_DebugCmd_Tracer(int argc, char **argv) {
  if (argc < 2) return REFUSE_WARN("Invalid argc:%d,must >=2\n", argc);
  if (is(argv[1], "en")) {
    // Any nonzero number counts as on: "tracer en 5" passes 1.
    return argc < 3 ? REFUSE_WARN("Invalid argc:%d ,must >=3\n", argc) : switchTracer(numberOf(argv[2]) != 0);
  }
  if (argc != 2) return REFUSE("Invalid argc:%d!,must be 2\n", argc);
  if (tracerSwitch == 0) return REFUSE("Tracer enable is 0, nothing to report!\n");
  const int status = ZQYRA_SDK_Utils_ThrTracer_Report(argv[1]);
  // Reset follows a successful report only; after a failure the report can be asked for again.
  if (status == 0) ZQYRA_SDK_Utils_ThrTracer_Reset();
  return status;
}

int ZQYRA_SDK_Container_DebugCmd_AlgDebug(int argc, char **argv) {
  if (argc < 2) return REFUSE_WARN("Invalid argc:%d,must >=2\n", argc);
  if (is(argv[1], "help")) {
    LOG_INFO(
        "algdebug all/algId [log_file]:print alg debug info;all:print all alg debug info;algId:print this alg's debug "
        "info\n");
    return 0;
  }
  // 0 stands for "no valid id", which is also what numberOf() makes of plain text, so "algdebug
  // abc" ends in the warning below.
  const uint32_t algId = is(argv[1], "all") ? kAllAlgorithms : numberOf(argv[1]);
  if (algId != 0) return printPipeline(kAlgorithms, argc > 2 ? argv[2] : nullptr, algId);
  LOG_WARN("parameter is not valid!pls get help by cmd:'algdebug help'\n");
  return 0;
}

// Registration passes pointers to these entries, and the names serve again to unregister them.
// Static storage keeps both valid for the whole run.
constexpr zqyra_sdk_debugcmd_s kConsoleCommands[] = {
    {"metabuf", ZQYRA_SDK_DebugCmd_MetaBuf},         {"pl", ZQYRA_SDK_Container_DebugCmd_PL},
    {"alg", ZQYRA_SDK_Container_DebugCmd_Alg},       {"general", ZQYRA_SDK_Container_DebugCmd_General},
    {"mcross", ZQYRA_SDK_Container_DebugCmd_Mcross}, {"all", ZQYRA_SDK_Container_DebugCmd_All},
    {"tracer", ZQYRA_SDK_Container_DebugCmd_Tracer}, {"algdebug", ZQYRA_SDK_Container_DebugCmd_AlgDebug},
};

// Takes the first count entries and goes on after a failure, so that one stuck command does not
// keep the others registered.
int unregister(size_t count) {
  int status = 0;
  for (size_t i = 0; i < count; ++i) status |= ZQYRA_SDK_DebugCmdUnReg(kConsoleCommands[i].name);
  return status;
}

}  // namespace

int ZQYRA_SDK_Container_CmdInit(void) {
  for (size_t i = 0; i < std::size(kConsoleCommands); ++i) {
    if (ZQYRA_SDK_DebugCmdReg(&kConsoleCommands[i]) == 0) continue;
    // Undoes what was registered so far, leaving all commands or none. If the third entry fails, i
    // is 2 and the first two are removed.
    unregister(i);
    return FATAL_REPORT(-1);
  }
  return 0;
}

// With the command gone, nobody could switch the thread tracer off any more.
int ZQYRA_SDK_Container_CmdDeInit(void) {
  // The exchange returns the old state, so the tracer is torn down only if it was on.
  if (tracerSwitch.exchange(0) != 0) ZQYRA_SDK_Utils_ThrTracer_DeInit();
  REQUIRE(unregister(std::size(kConsoleCommands)) == 0);
  return 0;
}
