// Runs the debug commands typed for detection and segmentation, registers their handlers, and
// applies the model settings they leave behind. A Command looks its second word up in a table and
// calls the row's method, which mostly writes one field of the settings record of its side.
// Nothing is run on a model at that point: inspectModel later acts on settings handed to it. The
// log macros take their tag from whatever `module` is in scope, a member of Command or a parameter
// of registerDebugCommand.
#define ALG_LOG_TAG module
#include "models/src/task/debug_commands.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "algutils/include/numbers.h"
#include "models/src/common/base_io.h"
#include "models/src/common/log.h"
#include "models/src/set/model_debug.h"
#include "sdk/core/core.h"
#include "sdk/core/osa/osa_system.h"

namespace yra::models {

// One record for each side, so a command for one leaves the other unchanged.
DebugSettings osSettings, odSettings;

namespace {

// The number of lines that the command list is padded to, not a limit on the table.
constexpr int MAX_OS_DEBUG_CMD_NUM = 15, MAX_OD_DEBUG_CMD_NUM = 20;
constexpr int32_t kMaxLogLevel = 6, kMaxProfile = 1000;

// One line that somebody has typed.
class Command {
 public:
  // Without argv the count becomes 0, so that word() never reads through the null pointer.
  Command(bool isDetection, int argc, char **argv)
      : module(isDetection ? "drov_od" : "drov_os"),
        settings_(isDetection ? odSettings : osSettings),
        isDetection_(isDetection),
        argc_(argv ? argc : 0),
        argv_(argv) {}

  int run();

 private:
  // The method is given its own row, which lets `store` serve several commands that differ only in
  // the field.
  struct Row {
    const char *name;
    bool isForDetection;
    int (Command::*run)(const Row &row);
    int32_t drov_debug_param_t::*field = nullptr;  // of a command that only stores its value
  };
  static const Row kRows[];

  // Empty behind the last word.
  std::string_view word(int i) const { return i < argc_ && argv_[i] ? argv_[i] : ""; }
  // "help" counts as no value, so a line such as "time help" ends in the usage text.
  bool hasValue(int i) const { return !word(i).empty() && word(i) != "help"; }
  bool isOff(int i) const { return word(i) == "0" || word(i) == "dis" || word(i) == "disabled"; }
  // The view covers a whole argument or an empty literal, so its data ends with a terminator as
  // strtol needs. Text that isn't a number gives 0, and 99999999999 becomes 2147483647.
  int32_t number(int i) const { return saturate<int32_t>(strtol(word(i).data(), nullptr, 10)); }

  // Returns the error status so that callers can pass it on directly: showing usage means that the
  // command did nothing.
  int usage(const char *name, std::initializer_list<const char *> forms) const;
  void printCommands() const;
  int threshUsage() const {
    return usage("model thresh", {"help", "show", "set 20/30/50", "src", "[0, dis, disabled]"});
  }
  int modelUsage() const;

  int help(const Row &);
  int loglevel(const Row &);
  int version(const Row &);
  int sys(const Row &);
  int env(const Row &);
  int store(const Row &row);
  int model(const Row &);
  int thresh();
  int roi(const Row &);
  int cmd(const Row &);

  const char *const module;
  DebugSettings &settings_;
  const bool isDetection_;
  const int argc_;
  char **const argv_;
};

// A row marked true exists only for detection. Rows that use `store` must name a field, because it
// writes through that pointer.
const Command::Row Command::kRows[] = {
    {"help", false, &Command::help},
    {"loglevel", false, &Command::loglevel},
    {"version", false, &Command::version},
    {"sys", false, &Command::sys},
    {"env", false, &Command::env},
    {"time", false, &Command::store, &drov_debug_param_t::time_e},
    {"param", false, &Command::store, &drov_debug_param_t::param_e},
    {"input", false, &Command::store, &drov_debug_param_t::input_e},
    {"output", false, &Command::store, &drov_debug_param_t::output_e},
    {"feature", true, &Command::store, &drov_debug_param_t::feature_e},
    {"model", false, &Command::model},
    {"roi", false, &Command::roi},
    {"cmd", false, &Command::cmd},
    {"cnnmd_out", true, &Command::store, &drov_debug_param_t::cnnmd_out},
    {"generate", true, &Command::store, &drov_debug_param_t::generate},
    {"disforward", true, &Command::store, &drov_debug_param_t::disforward},
};

// Lines of stars above and below what is printed while it lives.
class Banner {
 public:
  explicit Banner(const char *name) : name_(name) { print(); }
  // Printing in the destructor closes the frame on early returns too, such as a failing call in
  // sys().
  ~Banner() { print(); }

 private:
  void print() const { printf(DROV_YELLOW("[%s]**************************!\n"), name_); }
  const char *const name_;
};

// Word 0 is the command's own name and word 1 picks the row. Unknown names, and detection names
// typed for segmentation, print the list and fail.
int Command::run() {
  if (argc_ < 2) {
    printCommands();
    printf(DROV_RED("debug cmd argc must >2\n"));
    return DROV_UNKNOWN;
  }
  // Only shows the usage; the threshold itself is set through "model thresh".
  if (isDetection_ && word(1) == "thresh") return threshUsage();
  for (const Row &row : kRows) {
    if (word(1) == row.name && (isDetection_ || !row.isForDetection)) return (this->*row.run)(row);
  }
  printCommands();
  DROV_FAIL(DROV_UNKNOWN, "please check debug cmd(%d) \n", argc_);
}

int Command::usage(const char *name, std::initializer_list<const char *> forms) const {
  for (const char *form : forms) printf(DROV_YELLOW("[%s]eg: %s %s %s\n"), name, module, name, form);
  return DROV_UNKNOWN;
}

void Command::printCommands() const {
  // Each printed name takes a place and blank lines fill the rest: segmentation shows 12 names and
  // 3 blanks, detection 16 names and 4 blanks. A new row uses up a blank.
  int places = isDetection_ ? MAX_OD_DEBUG_CMD_NUM : MAX_OS_DEBUG_CMD_NUM;
  const auto print = [&](const char *name) {
    printf(DROV_YELLOW("[cmd_help]%s support %s \n"), module, name);
    --places;
  };
  for (const Row &row : kRows) {
    if (isDetection_ || !row.isForDetection) print(row.name);
  }
  while (places > 0) print("");
  for (const char *example : {"help", "loglevel help", "time 1", "model show 1"})
    printf(DROV_YELLOW("[cmd_help]eg: %s %s\n"), module, example);
}

int Command::help(const Row &) {
  printCommands();
  return 0;
}

int Command::loglevel(const Row &row) {
  if (!hasValue(2)) return usage(row.name, {"[0-6]"});
  const int32_t level = number(2);
  // Refused rather than clamped. A word that isn't a number reads as 0 and passes.
  if (level < 0 || level > kMaxLogLevel) {
    printf(DROV_RED("[loglevel]invalid loglevel %d\n"), level);
    return DROV_UNKNOWN;
  }
  const Banner banner(row.name);
  printf(DROV_YELLOW("[loglevel][%s]set loglevel:%d\n"), module, level);
  ZQYRA_ALG_Log_SetModuleLevel(module, level);
  return 0;
}

int Command::version(const Row &) {
  print_drov_ox_version();
  return 0;
}

int Command::sys(const Row &row) {
  const Banner banner(row.name);
  zqyra_sdk_debug_prm_s request{};
  DROV_CALL(ZQYRA_SDK_Osa_System_Debug(&request));
  return 0;
}

int Command::env(const Row &) {
  printf(DROV_YELLOW("[%s]support env name list:               \n"), module);
  printf(DROV_YELLOW("\t\t PARSE_CONST_PARAM_MODE              \n"));
  printf(DROV_YELLOW("\t\t %s           \n"), isDetection_ ? "DORV_OD_MODEL_PREFIX_NAME" : "DORV_OS_MODEL_PREFIX_NAME");
  return 0;
}

// Writes the number to the row's field. The value isn't held to the range in the usage text; the
// field also decides which message is printed.
int Command::store(const Row &row) {
  const bool isGenerate = row.field == &drov_debug_param_t::generate;
  if (!hasValue(2)) return usage(row.name, {isGenerate ? "mode: 0 normal; >1 pressure mode;" : "[0, 1]"});
  const int32_t value = number(2);
  // The change is made inside use(), which is how commands reach the shared record.
  settings_.use([&](drov_debug_param_t &record) { record.*row.field = value; });
  const Banner banner(row.name);
  if (isGenerate) {
    printf(DROV_YELLOW("[generate]mode:%d\n"), value);
  } else if (row.field == &drov_debug_param_t::cnnmd_out) {
    printf(DROV_YELLOW("[cnnmd out]eg: *** alg %s cnnmd_mode %d \n"), module, value);
  } else if (row.field == &drov_debug_param_t::disforward) {
    printf(DROV_YELLOW("[disforward]is od disforward:%d\n"), value);
  } else {
    printf(DROV_YELLOW("[%s][%s]%s_e:%d\n"), row.name, module, row.name, value);
  }
  return 0;
}

int Command::modelUsage() const {
  usage("model", {"help", "show [0, 1]", "profile [1, -1]", "mem [0, 1]", "result [0, 1]"});
  if (isDetection_) usage("model", {"thresh help"});
  print_support_models();
  return DROV_UNKNOWN;
}

// Handles the "model" words: four switches that store a number, and for detection the threshold,
// which has its own modes.
int Command::model(const Row &) {
  using Settings = drov_debug_model_param_t;
  static constexpr std::pair<const char *, int32_t Settings::*> kSwitches[] = {{"show", &Settings::show_e},
                                                                               {"profile", &Settings::profile_e},
                                                                               {"mem", &Settings::mem_e},
                                                                               {"result", &Settings::result_e}};
  // Has to come before the table lookup, where "thresh" is not found and would end in the usage.
  if (isDetection_ && word(2) == "thresh") return thresh();
  // "help" is no value, so without this line the general model usage would appear instead.
  if (word(2) == "result" && word(3) == "help") return usage("model result", {"help", "0", "1", "2"});
  const auto *const found =
      std::find_if(std::begin(kSwitches), std::end(kSwitches), [&](const auto &s) { return word(2) == s.first; });
  if (found == std::end(kSwitches) || !hasValue(3)) return modelUsage();

  // Only detection's profile value is capped, 5000 becoming 1000, and only from above: a negative
  // one must get through, as inspectModel closes profiling on it.
  const int32_t value =
      isDetection_ && found->second == &Settings::profile_e ? std::min(number(3), kMaxProfile) : number(3);
  // The copy is taken in the same use() as the change, so the line printed below shows the values
  // as they were at that moment.
  const Settings now = settings_.use([&](drov_debug_param_t &record) {
    record.model_param.*found->second = value;
    return record.model_param;
  });
  printf(DROV_YELLOW("[%s][%s]%s_e:%d\n"), found->first, module, found->first, value);
  printf(DROV_YELLOW("[model][%s]show:%d, profile:%d, mem:%d\n"), module, now.show_e, now.profile_e, now.mem_e);
  return 0;
}

int Command::thresh() {
  constexpr int32_t kShow = 11, kSet = 14, kSource = 15, kSourceOnce = 5;
  // "set" without a number falls through to 0, as does an unknown word, and 0 leads to the usage.
  // "0", "dis" and "disabled" give kSourceOnce.
  const int32_t mode = word(3) == "show"                 ? kShow
                       : word(3) == "src"                ? kSource
                       : word(3) == "set" && hasValue(4) ? kSet
                       : isOff(3)                        ? kSourceOnce
                                                         : 0;
  if (mode == 0) return threshUsage();
  const int32_t percent = settings_.use([&](drov_debug_param_t &record) {
    record.model_param.thresh_e = mode;
    // Only "set" changes the number: "set 30" stores mode 14 and 30, while "show" stores mode 11
    // and leaves the 30 in place.
    if (mode == kSet) record.model_param.thresh_100 = number(4);
    return record.model_param.thresh_100;
  });
  printf(DROV_YELLOW("[model thresh][%s]thresh_e:%d thresh_100:%d\n"), module, mode, percent);
  return 0;
}

// Stores a rectangle in pixels or on the 1024 grid, or a zeroed one to switch it off. Anything
// else prints the usage and leaves the record alone.
int Command::roi(const Row &row) {
  const bool inPixels = word(2) == "abs" || word(2) == "img" || word(2) == "image";
  const auto corner = [&](int i) {
    // Coordinates are clamped to 16 bits, so 40000 becomes 32767.
    return zqyra_point_tag{saturate<int16_t>(number(i)), saturate<int16_t>(number(i + 1))};
  };
  drov_debug_roi_t region{};
  // Word 6 is the last of the four coordinates, so words 4 and 5 come with it. The corners read
  // words 3 and 4, then 5 and 6.
  if ((inPixels || word(2) == "1024") && hasValue(3) && hasValue(6)) {
    region = {inPixels ? DROV_DEBUG_ROI_PIXELS : DROV_DEBUG_ROI_GRID, {corner(3), corner(5)}};
  } else if (!isOff(2)) {
    return usage(row.name, {"help", "1024 256 256 767 767", "[abs img image] 256 256 767 767", "[0, dis, disabled]"});
  }
  settings_.use([&](drov_debug_param_t &record) { record.roi = region; });
  const Banner banner(row.name);
  const auto [ul, lr] = region.rect;
  printf(DROV_YELLOW("[roi]mode:%d, rect[(%d,%d),(%d,%d)]\n"), region.mode, ul.x, ul.y, lr.x, lr.y);
  return 0;
}

int Command::cmd(const Row &) {
  printf(DROV_YELLOW("[cmd]eg:   %s cmd   0 \n"), module);
  // Resets the whole record, not one field. A word that isn't a number also reads as 0 and resets
  // it; without a word only the example is printed.
  if (hasValue(2) && number(2) == 0) settings_.use([](drov_debug_param_t &record) { record = {}; });
  return 0;
}

}  // namespace

int registerDebugCommand(const char *module, zqyra_sdk_debugcmd_fn handler, const zqyra_alg_debugcmd_reg_t *debug_reg) {
  DROV_REQUIRE(debug_reg != NULL && debug_reg->cbFunc != NULL, "debug_reg or its cbFunc is null");
  {
    // The inner block ends the banner before the callback runs, so that the callback's own output
    // falls outside it.
    const Banner banner("debug_reg");
    printf(DROV_YELLOW("[debug_reg]got alg module :%s\n"), module);
  }
  // Extends the base record with zeroed space to the 128 bytes asserted below: 11 reserved words
  // take 88, which leaves 40 for the base. If the base changes size, the reserved count must
  // follow.
  struct : zqyra_sdk_debugcmd_s {
    uint64_t reserved[11];
  } debug_callback{};
  static_assert(sizeof debug_callback == 128);
  // A longer module name is cut to the field and still terminated.
  snprintf(debug_callback.name, sizeof debug_callback.name, "%s", module);
  debug_callback.handler = handler;
  // The record is a local variable, so its address is good only during this call.
  DROV_CALL(debug_reg->cbFunc(&debug_callback));
  return 0;
}

void inspectModel(const drov_ox_model_t &model, const drov_debug_model_param_t &settings) {
  if (settings.show_e) model_debug_grv_show(&model);
  if (settings.mem_e) model_debug_grv_meminfo(model.hEngine);
  // A positive value profiles, a negative one closes profiling, and 0 does neither.
  if (settings.profile_e > 0) model_debug_grv_profile(model.hEngine, settings.profile_e);
  if (settings.profile_e < 0) model_debug_grv_profile_close(model.hEngine, settings.profile_e);
}

}  // namespace yra::models

int os_debug_cmd(int argc, char **argv) {
  return yra::models::Command(false, argc, argv).run();
}

int od_debug_cmd(int argc, char **argv) {
  return yra::models::Command(true, argc, argv).run();
}

// The pointer is to the live record, so its holder also sees what later commands store.
drov_debug_param_t *os_debug_param_get(void) {
  return yra::models::osSettings.use([](drov_debug_param_t &record) { return &record; });
}

drov_debug_param_t *od_debug_param_get(void) {
  return yra::models::odSettings.use([](drov_debug_param_t &record) { return &record; });
}
