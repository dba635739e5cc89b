// The debug commands and the performance reports.
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <sstream>
#include <thread>

#include "sdk/core/env.h"
#include "sdk/core/json.h"
#include "tests/sdk/handle/application.h"

namespace {

// The constructor adds the switch early enough for a later start() or configure() to pick it up.
// One test below replaces it with 0 and gets its commands refused.
class Debugging : public Application {
 protected:
  Debugging() { common += R"(, "debug": 1)"; }

  void run(uint32_t frames) {
    for (; frames > 0; --frames, ++index_) ASSERT_EQ(feed({picture(3, index_), picture(5, index_)}), 0);
  }

 private:
  uint32_t index_ = 0;
};

TEST_F(Debugging, TablesAreSwitchedByCameraAndComeByPeriod) {
  start();
  run(1);
  // The camera list ends at the -1: camera 3 in front of it is accepted, camera 5 behind it is
  // dropped, although the command as a whole returns 0.
  EXPECT_EQ(debug({"opu", "print", "detect", "on", "3", "-1", "5"}), 0);
  EXPECT_TRUE(log.has("camera_id -1 is wrong, ignro it and all left"));
  debug({"opu", "set", "print", "3"});
  // Seven frames with a period of 3 make 7 / 3 = 2 tables for camera 3. Box and score in the row
  // are the scripted detector's default object.
  run(7);
  EXPECT_EQ(log.count("camera id:    3| frame id:"), 2);
  EXPECT_EQ(log.count("camera id:    5| frame id:"), 0);
  EXPECT_TRUE(
      log.has("|     0 |          0 |     1 |        7 | [(  100,    50),(  199,   149)] |     0 |    0 |     1 |    "
              "0.75 |        1 |"));

  debug({"opu", "print", "all", "off"});
  debug({"opu", "set", "statistic", "2"});
  debug({"opu", "statistic", "fps", "on"});
  debug({"opu", "statistic", "time", "on", "logFileOff", "5"});
  log.clear();
  // Four frames with a period of 2 make two rounds. The FPS table then comes 2 x 2 = 4 times, for
  // both cameras, and the time table, which names camera 5, twice.
  run(4);
  EXPECT_EQ(log.count("objects number"), 0);
  EXPECT_EQ(log.count("Frames FPS Statistic Info"), 4);
  EXPECT_EQ(log.count("Frames Time Cost Info"), 2);
  // Camera 5 has had 1 + 7 + 4 = 12 frames by now, which gives the 12s in the row, and its last
  // index is 11.
  debug({"opu", "print", "frames"});
  EXPECT_TRUE(
      log.has("|           5|         1920|          1080|          25|            12|           12|          12|      "
              "         11 |"));
}

TEST_F(Debugging, IncompleteCommandsAreExplained) {
  start();
  const std::pair<std::vector<std::string>, const char *> cases[] = {
      {{"opu"}, "OPU debug command list:"},
      {{"opu", "dance"}, "Unsupport cmd(dance), please check"},
      {{"opu", "print", "dance"}, "Unsupport cmd(dance), please check"},
      {{"opu", "set"}, "'set' command should specify parameter: print or statistic"},
      {{"opu", "set", "statistic"}, "use default 25"},
      {{"opu", "set", "print", "0"}, "Invalid period frame number 0 privoded, set as default 1"},
      {{"opu", "print", "all"}, "MUST specify print/statistic enable parameter"},
      {{"opu", "statistic", "time", "on", "logFileOn"}, "with no log file path"},
      {{"opu", "utils", "opu", "print", "caps"}, "|      |      4 |       4 |        1 |     0 |"},
      {{"libinfo", "/no/such/folder/file"}, "rediercrt stdout to log file:/no/such/folder/file failed"},
      {{"algloglevel", "zqgrv"}, "argc must more than 2!"},
  };
  for (const auto &[words, line] : cases) {
    log.clear();
    EXPECT_EQ(debug(words), 0);
    EXPECT_TRUE(log.has(line)) << line;
  }
  // A null word is refused with -2, in contrast to wrong words, which are explained and return 0.
  char *withNull[] = {nullptr};
  EXPECT_EQ(itf()->DebugRt(itf(), 1, withNull), -2);
}

TEST_F(Debugging, CommandsAnswerWhileAFeederWaitsForARelease) {
  caps.schedule_mode = ZQYRA_KMT_SCHEDULE_ASYNC;
  caps.max_channel_nr = 1;
  // One channel and no extension leave a single picture record, so the second feed waits until the
  // first result is released.
  common += R"(, "extend_queue_len": 0)";
  start();
  std::thread feeder([&] {
    for (uint32_t i = 0; i < 2; ++i) EXPECT_EQ(feed({picture(0, i)}), 0);
  });
  EXPECT_TRUE(eventually([&] { return log.has("qOPUPicQue is empty"); }));
  // The release comes later in this same thread. A command that waited for the feeder would
  // therefore block the test for good.
  for (const char *const table : {"caps", "frames"}) EXPECT_EQ(debug({"opu", "print", table}), 0);
  EXPECT_TRUE(log.has("|  100 |   60  |"));
  release(take(1));
  feeder.join();
}

struct Command {
  std::vector<std::string> words;
  const char *text = nullptr;  // With one, a file is named behind the words, in which it must be found at last.
};

// The order matters: the statistic period is set before the time table is switched on, and
// "general" is started before it is stopped.
const Command kCommands[] = {
    {{"loglevel", "15"}},
    {{"algloglevel", "zqgrv", "3"}},
    {{"pl", "en", "1"}},
    {{"pl", "time_inval", "1"}},
    {{"tracer", "en", "1"}},
    {{"opu", "set", "statistic", "1"}},
    {{"opu", "statistic", "time", "on", "logFileOn"}, "Frames Time Cost Info"},
    {{"alg", "1", "1"}, "[STATSTIC]Total: Recv:"},
    {{"general", "start"}, "Container Debug End"},
    {{"all"}, "Osa Debug End:maps"},
    {{"algdebug", "all"}, "Container Debug End"},
    {{"general", "stop"}, "Utils Debug End:mem"},
    {{"opu", "utils", "metabuf", "print"}, "MetaBuf End"},
    {{"tracer"}, "traceEvents"},
    {{"thread"}, "Osa Debug End:thread"},
    {{"que"}, "Osa Debug End:que"},
    {{"msgq"}, "Osa Debug End:"},
    {{"mutex"}, "Osa Debug End:mutex"},
    {{"mem"}, "Utils Debug End:mem"},
    {{"threadpool"}, "Osa Debug End:threadpool"},
    {{"arena"}, " Bytes in used"},
    {{"arenapool"}, "Debug End:Arena Pool"},
    {{"sys"}, "Osa Debug End:sys"},
    {{"maps"}, "Osa Debug End:maps"},
    {{"mcross"}, "Core Compiler Prefix"},
    {{"libinfo"}, "Lib Info End"},
    {{"help"}, "Suppored cmd list:"},
};

// For example, {"general", "start"} gives ./handle_files/table_general_start. Commands with the
// same first and last word share a file, as both "pl time" do below.
std::string fileOf(const std::vector<std::string> &words) {
  return "./handle_files/table_" + words.front() + "_" + words.back();
}

// A file that is missing or empty gives an empty string, so a search for an expected text simply
// fails there.
std::string contentOf(const std::string &path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// The fixture's writer stores the lines. The second "pl time" ends what the first began.
TEST_F(Debugging, WithALogWriterTablesGoIntoTheirFilesToo) {
  std::vector<Command> commands{{{"membt"}, "Alloc "},
                                {{"pl", "en", "1"}},
                                {{"pl", "time"}, "| Total_Cb_Out(ms):"},
                                {{"pl", "time"}, "od-yra-cnn time cost(ms):"}};
  commands.insert(commands.end(), std::begin(kCommands), std::end(kCommands));
  for (const Command &command : commands) remove(fileOf(command.words).c_str());
  // The capture takes a copy of the old function; calling detector.find inside would call this
  // lambda again.
  detector.find = [find = detector.find](const Picture &frame, FakeDetector::Objects &out) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));  // a time that can be seen in the tables
    return find(frame, out);
  };
  start();
  for (const Command &command : commands) {
    std::vector<std::string> words = command.words;
    if (command.text) words.push_back(fileOf(words));
    debug(words);
    run(1);
  }
  debug({"membt"});
  destroy();
  // The environment belongs to the process. What the commands left in these two variables would
  // otherwise reach the tests that follow.
  yra::env::unset("YRA_FRAMEWORK_LOG_INTERVAL");
  yra::env::unset("YRA_FRAMEWORK_LOG_FILE");
  for (const Command &command : commands) {
    if (!command.text) continue;
    EXPECT_NE(contentOf(fileOf(command.words)).find(command.text), std::string::npos) << command.text;
    EXPECT_TRUE(log.has(command.text) || command.words.front() == "tracer" || command.words.front() == "help")
        << command.text;
  }
}

// Two consoles give every command there is, while frames flow and every block that is taken leaves a trace.
TEST_F(Debugging, CommandsAnswerWhileFramesFlowAndMemoryIsTraced) {
  start();
  ZQYRA_SDK_Utils_LogRestoreWriter();
  testing::internal::CaptureStdout();
  for (const Command &command : kCommands) remove(fileOf(command.words).c_str());
  const std::string traces = writeFile("traces", "");
  debug({"membt", traces});

  std::atomic<int> consoles{2};
  const auto console = [&] {
    for (int round = 0; round < 20; ++round) {
      for (const Command &command : kCommands) {
        std::vector<std::string> words = command.words;
        if (command.text) words.push_back(fileOf(words));
        debug(words);
        debug({"pl", "time", "./handle_files/timing"});
        debug({"pl", "data", "./handle_files/timing"});
        debug({"metabuf", "print", "/no/such/folder/file"});
      }
    }
    --consoles;
  };
  std::thread first(console), second(console);
  while (consoles > 0) run(1);
  first.join();
  second.join();

  debug({"membt"});
  yra::env::unset("YRA_FRAMEWORK_LOG_INTERVAL");
  yra::env::unset("YRA_FRAMEWORK_LOG_FILE");
  destroy();
  // libinfo redirects stdout into its file for a while. This text reaches the capture if stdout
  // was put back afterwards, whichever console came last.
  printf("the output as before");
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("the output as before"), std::string::npos);

  EXPECT_NE(contentOf(traces).find("Alloc "), std::string::npos);
  // These two are given outside the table. Together with the first words in it they must cover
  // what help lists, so a command added to the library has to be added here too.
  std::set<std::string> given{"membt", "metabuf"};
  for (const Command &command : kCommands) {
    given.insert(command.words.front());
    if (!command.text) continue;
    const std::string text = contentOf(fileOf(command.words));
    EXPECT_NE(text.find(command.text), std::string::npos) << command.text;
    EXPECT_EQ(text.find("addr_virt"), std::string::npos) << command.text;
  }
  std::istringstream help(contentOf(fileOf({"help"})));
  for (std::string line; std::getline(help, line);) {
    if (line.rfind("Cmd_", 0) != 0) continue;
    // The name starts at column 8 and may be padded with blanks. With "pl" there, the last other
    // character is at 9, and 9 - 7 = 2 is the length.
    const std::string name = line.substr(8, line.find_last_not_of(' ') - 7);
    EXPECT_TRUE(given.count(name) || name.rfind("opu_", 0) == 0) << name;
  }
}

TEST_F(Debugging, TheShortNameIsTheOldestLivingHandles) {
  create();
  yra_handle_t *const first = handle;
  common = R"("debug": 0)";
  configure();
  create();
  char name[32];
  snprintf(name, sizeof name, "opu_%p", handle->obj);
  EXPECT_EQ(debug({"opu", "help"}), 0);
  EXPECT_FALSE(log.has("debug disallowed"));
  EXPECT_EQ(debug({name, "help"}), 0);
  // By now handle is the second one, so the first is destroyed through its own interface. The
  // short name then passes to the second, whose refusal joins the one that its full name got.
  first->common_itf.DestoryHandle(&first->common_itf);
  EXPECT_EQ(debug({"opu", "help"}), 0);
  EXPECT_EQ(log.count("debug disallowed"), 2);
}

TEST_F(Debugging, PerformanceReportsAreJson) {
  start();
  run(2);
  mkdir("PerformanceDataResult", 0755);
  for (const char *const path : {"PerformanceDataResult/Alg_mem.json", "PerformanceDataResult/Alg_time.json"}) {
    remove("PerformanceDataResult/Alg_mem.json");
    remove("PerformanceDataResult/Alg_time.json");
    EXPECT_EQ(itf()->SetParamConsole(itf(), "other"), 0);
    EXPECT_FALSE(std::ifstream(path).is_open());
    EXPECT_EQ(itf()->SetParamConsole(itf(), "a perf_rep b"), 0);
    yra::Json report;
    ASSERT_EQ(report.load(path), yra::Json::Load::kDone) << path;
    EXPECT_GE(report["Alg_Values"].items().size(), 2u) << path;

    remove(path);
    // /dev/full can be opened but refuses data, so the write fails late. The call returns 0 all
    // the same and names the path in the log once. remove() takes away the link, not the device.
    ASSERT_EQ(symlink("/dev/full", path), 0);
    log.clear();
    EXPECT_EQ(itf()->SetParamConsole(itf(), "perf_rep"), 0);
    EXPECT_EQ(log.count(path), 1);
    remove(path);
  }
}

}  // namespace
