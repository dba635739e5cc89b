/*
 * Exercises the registry that maps a command name to a handler, and the built-in commands that
 * print tables. Tests go through reg and run, which turn C++ strings into the C records and
 * argument arrays; runIntoFile adds a path as the last word and hands back what was written there.
 * The fixture starts the modules in order of need, the registry last, and stops them in reverse.
 * Several tests redirect or close the process's standard output and must put it back before they
 * end.
 */
#include "sdk/core/debug_cmd.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/osa/osa_thr.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/log_capture.h"

namespace {

// The result tells which handler ran and how many words it got, the command's name included: "opu
// a b" gives 103.
int first(int argc, char **) {
  return 100 + argc;
}
int second(int, char **) {
  return 2;
}

// A name that fills the field is stored without a terminating zero; a shorter one is ended by the
// zeros of cmd{}.
zqyra_sdk_debugcmd_s command(const char *name, zqyra_sdk_debugcmd_fn handler) {
  zqyra_sdk_debugcmd_s cmd{};
  memcpy(cmd.name, name, strnlen(name, sizeof cmd.name));
  cmd.handler = handler;
  return cmd;
}

int reg(const char *name, zqyra_sdk_debugcmd_fn handler) {
  const zqyra_sdk_debugcmd_s cmd = command(name, handler);
  return ZQYRA_SDK_DebugCmdReg(&cmd);
}

// The words are taken by value, so their characters are writable and live until the handler
// returns. The additional element leaves a null pointer at the end, as in the argv of main.
int run(std::vector<std::string> words) {
  std::vector<char *> argv(words.size() + 1);
  std::transform(words.begin(), words.end(), argv.begin(), [](std::string &word) { return word.data(); });
  return ZQYRA_SDK_DebugRt(static_cast<int>(words.size()), argv.data());
}

std::string runIntoFile(std::vector<std::string> words, int result) {
  const std::string path = testing::TempDir() + "debug_cmd_test.txt";
  // Without this a file left by an earlier call could pass for the output of this one. If the
  // command writes no file, the text returned is empty.
  remove(path.c_str());
  words.push_back(path);
  EXPECT_EQ(run(words), result);
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

class DebugCmd : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_Arena_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_DebugCmdInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_DebugCmdUnInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_DeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  }
};

TEST_F(DebugCmd, NamesBelongToOneHandler) {
  LogCapture log;
  EXPECT_EQ(reg("opu", first), 0);
  // Registering the same pair again succeeds but is not counted: a single UnReg below removes the
  // name, and the next one fails.
  EXPECT_EQ(reg("opu", first), 0);
  EXPECT_EQ(reg("opu", second), -1);
  EXPECT_TRUE(log.has("and not same to the reging func")) << log.all();
  EXPECT_EQ(run({"opu", "a", "b"}), 103);
  EXPECT_EQ(reg("", first), -1);
  EXPECT_EQ(reg("x", nullptr), -1);

  EXPECT_EQ(ZQYRA_SDK_DebugCmdUnReg("opu"), 0);
  EXPECT_EQ(ZQYRA_SDK_DebugCmdUnReg("opu"), -1);
  EXPECT_TRUE(log.has(" cmd:opu need reg before unreg!\n"));
  EXPECT_EQ(reg("opu", second), 0);
}

TEST_F(DebugCmd, NamesCountForTheirFirst32Characters) {
  LogCapture log;
  const std::string name(40, 'n');
  EXPECT_EQ(reg(name.c_str(), first), 0);
  EXPECT_EQ(run({name}), 101);
  EXPECT_EQ(run({name.substr(0, 32)}), 101);
  // The 40 characters are cut to 32 both when stored and when looked up, so 40 and 32 find the
  // command while 31 are a different name.
  EXPECT_EQ(run({name.substr(0, 31)}), -1);
  EXPECT_EQ(ZQYRA_SDK_DebugCmdUnReg(name.c_str()), 0);
}

TEST_F(DebugCmd, OneOfManyThreadsGetsTheName) {
  LogCapture log;
  // Four different functions, because a repeated registration of the same one would succeed and
  // served would exceed 1.
  static const zqyra_sdk_debugcmd_fn handlers[] = {[](int, char **) { return 0; }, [](int, char **) { return 1; },
                                                   [](int, char **) { return 2; }, [](int, char **) { return 3; }};
  for (int round = 0; round < 200; ++round) {
    std::atomic<int> served{0};
    std::vector<std::thread> threads;
    for (const zqyra_sdk_debugcmd_fn handler : handlers) {
      threads.emplace_back([&served, handler] { served += reg("race", handler) == 0; });
    }
    for (std::thread &thread : threads) thread.join();
    ASSERT_EQ(served, 1);
    ASSERT_EQ(ZQYRA_SDK_DebugCmdUnReg("race"), 0);
  }
}

TEST_F(DebugCmd, HandlersMayChangeTheRegistry) {
  LogCapture log;
  // The handler removes its own entry and adds another while it runs, so the registry must not
  // hold a lock around the call that these two would wait for. The sum is 0 when both succeed.
  EXPECT_EQ(reg("once", [](int, char **) { return ZQYRA_SDK_DebugCmdUnReg("once") + reg("twice", second); }), 0);
  EXPECT_EQ(run({"once"}), 0);
  EXPECT_EQ(run({"once"}), -1);
  EXPECT_EQ(run({"twice"}), 2);
}

TEST_F(DebugCmd, HelpListsEveryCommand) {
  // An unknown command prints the same help, into the file too, but returns -1.
  for (const auto &[name, result] : {std::pair("help", 0), std::pair("no such command", -1)}) {
    const std::string help = runIntoFile({name}, result);
    for (const char *line :
         {" loglevel <level_value>         : 8(dbg) 4(info)", "Suppored cmd list:\nCmd_ 0: ", "Cmd_12: "}) {
      EXPECT_NE(help.find(line), std::string::npos) << help;
    }
    // Thirteen names, which fit the numbers Cmd_0 to Cmd_12.
    for (const char *command : {"thread", "que", "msgq", "mutex", "mem", "threadpool", "arena", "arenapool", "membt",
                                "sys", "loglevel", "maps", "help"}) {
      EXPECT_NE(help.find(std::string(": ") + command + " \n"), std::string::npos) << command;
    }
  }
}

TEST_F(DebugCmd, TablesGoIntoTheFileNamed) {
  EXPECT_NE(runIntoFile({"mutex"}, 0).find("core_mutex"), std::string::npos);
  EXPECT_NE(runIntoFile({"arena"}, 0).find("Total        0 Cnts"), std::string::npos);
  // On Linux the list of a process's mappings marks the main thread's stack this way.
  EXPECT_NE(runIntoFile({"maps"}, 0).find("[stack]"), std::string::npos);
}

TEST_F(DebugCmd, AFileThatIsCutShortIsToldOnceWithItsPath) {
  testing::internal::CaptureStdout();
  for (const char *const name : {"mutex", "maps", "help"}) {
    LogCapture log;
    // Writes to /dev/full fail for want of space. The command still returns 0, so the log is where
    // the loss shows.
    EXPECT_EQ(run({name, "/dev/full"}), 0);
    EXPECT_EQ(log.count("Failed to write file /dev/full\n"), 1) << name;
    EXPECT_NE(runIntoFile({name}, 0), "");
    // Still 1 after a good file: the earlier failure must not be reported again.
    EXPECT_EQ(log.count("Failed to write file"), 1) << name;
  }
  // The failed write belongs to the file, so it must leave no error mark on the application's
  // stdout.
  EXPECT_FALSE(ferror(stdout));
  // On the console, too, and nothing of the table with it.
  run({"mutex", "/dev/full"});
  fflush(stdout);
  const std::string out = testing::internal::GetCapturedStdout();
  EXPECT_NE(out.find("Failed to write file /dev/full\n"), std::string::npos) << out;
  EXPECT_EQ(out.find("Total Mutex cnt"), std::string::npos) << out;
}

// As on a full disk that has the output, too. Without a buffer each line fails by itself.
TEST_F(DebugCmd, AFileThatIsCutShortIsToldAfterAnErrorOfTheOutput) {
  // Output still in the buffer would otherwise be lost to /dev/full as well.
  fflush(stdout);
  const int output = dup(STDOUT_FILENO), full = open("/dev/full", O_WRONLY);
  dup2(full, STDOUT_FILENO);
  printf("lost\n");
  fflush(stdout);
  // The descriptor works again from here, but the stream keeps its error mark, which is the state
  // the commands have to cope with.
  dup2(output, STDOUT_FILENO);
  close(output);
  close(full);
  ASSERT_TRUE(ferror(stdout));
  for (const int buffering : {_IONBF, _IOLBF, _IOFBF}) {
    setvbuf(stdout, nullptr, buffering, BUFSIZ);
    for (const char *const name : {"mutex", "maps", "help"}) {
      LogCapture log;
      EXPECT_EQ(run({name, "/dev/full"}), 0);
      EXPECT_EQ(log.count("Failed to write file /dev/full\n"), 1) << name << ' ' << buffering;
      EXPECT_NE(runIntoFile({name}, 0), "");
      EXPECT_EQ(log.count("Failed to write file"), 1) << name << ' ' << buffering;
    }
  }
  // The commands may not clear a mark they did not set. The test clears it itself afterwards, for
  // the tests that follow.
  EXPECT_TRUE(ferror(stdout)) << "that one is the application's";
  clearerr(stdout);
}

TEST_F(DebugCmd, AClosedOutputIsClosedAgainAfterTheTable) {
  fflush(stdout);
  const int output = dup(STDOUT_FILENO);
  // The lowest free descriptor is handed out next, so a file the command opens can land on the
  // number of stdout.
  close(STDOUT_FILENO);
  const std::string table = runIntoFile({"mutex"}, 0);
  // F_GETFD fails on a closed descriptor. This is taken before stdout is restored, while the
  // checks come after it, so that their messages can be seen.
  const bool closed = fcntl(STDOUT_FILENO, F_GETFD) == -1;
  dup2(output, STDOUT_FILENO);
  close(output);
  EXPECT_TRUE(closed);
  EXPECT_NE(table.find("Osa Debug End:mutex"), std::string::npos) << table;
}

TEST_F(DebugCmd, LogLevelSetsTheMask) {
  LogCapture log;
  const uint32_t before = ZQYRA_SDK_Utils_LogGetState()->mask;
  EXPECT_EQ(run({"loglevel", "-1"}), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_LogGetState()->mask, 0xFFFFFFFF);
  EXPECT_EQ(run({"loglevel"}), -1);
  EXPECT_TRUE(log.has("(ZQYRA_SDK_DebugCmd_LogLevel|"));
  EXPECT_TRUE(log.has("argc[1] must be 2!\n"));
  // The mask is global to the process, so the former value is put back for later tests.
  EXPECT_EQ(run({"loglevel", std::to_string(before)}), 0);
}

TEST_F(DebugCmd, ThreadTakesAPriorityOrACpu) {
  LogCapture log;
  // The fixture does not start semaphores and threads, which this command needs to look up a
  // thread.
  ASSERT_EQ(ZQYRA_SDK_Osa_SemInit(), 0);
  ASSERT_EQ(ZQYRA_SDK_Osa_ThrInit(), 0);
  for (const char *type : {"pri", "cpu"}) {
    log.clear();
    // A thread that does not exist is told in the log but is no error; an unknown type or missing
    // words give -1.
    EXPECT_EQ(run({"thread", "cfg", type, "123456789", "50"}), 0);
    EXPECT_TRUE(log.has("tid:123456789 not found")) << log.all();
  }
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDeInit(), 0);
  EXPECT_EQ(run({"thread", "cfg", "nice", "1234", "50"}), -1);
  EXPECT_EQ(run({"thread", "cfg", "pri"}), -1);
}

// Uses TEST instead of TEST_F, so the registry has not been started and the three calls log the
// same refusal.
TEST(DebugCmdStopped, RefusesEverything) {
  LogCapture log;
  EXPECT_EQ(reg("early", first), -1);
  EXPECT_EQ(ZQYRA_SDK_DebugCmdUnReg("early"), -1);
  EXPECT_EQ(run({"early"}), -1);
  EXPECT_EQ(log.count("Call ZQYRA_SDK_Init first!\n"), 3);
}

}  // namespace
