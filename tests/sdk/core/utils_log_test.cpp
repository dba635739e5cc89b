/*
 * Tests the log's three ways out: the console with its colours and mask, a registered writer, and
 * a file of limited size. All settings go through one init call that takes a command and a pointer
 * to its argument. The log is shared by the whole process, so tests that change the mask or the
 * writer put them back, and the fixture for file output starts and stops the log around each test.
 * Output is compared byte for byte, escape sequences included.
 */
#include "sdk/core/utils_log.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/stdout_redirect.h"
#include "tests/support/log_capture.h"

namespace {

void setMask(uint32_t mask) {
  const zqyra_utils_log_ctrl_s ctrl{ZQYRA_LOG_CTRL_MASK, &mask};
  EXPECT_EQ(ZQYRA_SDK_Utils_Log2File_init(&ctrl), 0);
}

// Log output in a folder of its own, and standard output caught by GoogleTest.
class LogFile : public testing::Test {
 protected:
  // mkdtemp writes the final name into its argument, so the pattern must be a writable array. The
  // mutexes come up before the log, and capturing starts last, so start messages are not caught.
  void SetUp() override {
    char pattern[] = "/tmp/yra_log_XXXXXX";
    folder_ = std::string(mkdtemp(pattern)) + "/";
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_LogInit(), 0);
    testing::internal::CaptureStdout();
  }
  // The log is started once more because a test may have stopped it already, so that the stop has
  // something to end. The folder goes last, after the log has let go of its file.
  void TearDown() override {
    ZQYRA_SDK_Utils_LogInit();
    ZQYRA_SDK_Utils_LogDeInit();
    testing::internal::GetCapturedStdout();
    ZQYRA_SDK_Osa_MutexDeInit();
    std::filesystem::remove_all(folder_);
  }

  // Only the folder is given; the log puts its own file name behind it. A maxSize of 0 chooses the
  // default of 524288 bytes.
  int toFile(uint32_t maxSize, uint32_t policy) {
    zqyra_utils_log_file_prm_s file{};
    file.mode = 1;
    snprintf(file.path, sizeof file.path, "%s", folder_.c_str());
    file.maxSize = maxSize;
    file.fullPolicy = policy;
    const zqyra_utils_log_ctrl_s ctrl{ZQYRA_LOG_CTRL_OUTPUT, &file};
    return ZQYRA_SDK_Utils_Log2File_init(&ctrl);
  }

  std::string content() const {
    std::ifstream in(folder_ + "libYraSdk.txt");
    std::stringstream text;
    text << in.rdbuf();
    return text.str();
  }

  // The text is passed as an argument of "%s", so a percent sign in it is not taken for a format.
  static int log(const std::string &text) { return ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 0, "%s", text.c_str()); }

  std::string folder_;
};

// The notice about the mask is printed when changing from 0xf to 0x1, but not on the way back, as
// the expected text ends with "plain". The second argument decides the look of an error: 1 makes
// it red, 10 leaves it without colour.
TEST(Log, MaskAndColoursOfTheConsole) {
  testing::internal::CaptureStdout();
  setMask(0x1);
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 0, "hidden");
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_ERROR, 1, "red");
  ZQYRA_SDK_Utils_Log(ZQYRA_LOG_ERROR, 10, "plain");
  setMask(0xF);
  fflush(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout().substr(0, 200),
            "\033[m[zqyra_utils] Change mask from 0xf to 0x1\n\033[m"
            "\033[0;32;31mred\033[m"
            "plain\033[m");
}

// %n stores the number of characters written so far, so the variable changes only if the line is
// really formatted. Mask 0x7 lacks the bit 0x8, which LOG_TABLE needs.
TEST(Log, ALineBelowTheMaskIsNotFormatted) {
  LogCapture log;
  setMask(0x7);
  log.clear();
  int formatted = -1;
  EXPECT_EQ(LOG_TABLE("%n", &formatted), 0);
  EXPECT_EQ(formatted, -1);
  EXPECT_EQ(log.count(""), 0);
  setMask(0xF);
  LOG_TABLE("%n", &formatted);
  EXPECT_GT(formatted, 0);
}

TEST(Log, PassesOverAnUnknownCommand) {
  testing::internal::CaptureStdout();
  const zqyra_utils_log_ctrl_s ctrl{0x1A, nullptr};
  EXPECT_EQ(ZQYRA_SDK_Utils_Log2File_init(&ctrl), 0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Invalid cmd:0x1a\n");
}

// Its 7 shows that a writer's result is returned to whoever logged the line.
int writerThatLogs(uint32_t, uint32_t, const char *, va_list) {
  LOG_ERR("log write callback function calls failed\n");
  return 7;
}

// The line logged inside the writer goes to the console instead of back into the writer, which
// would otherwise recurse without end.
TEST(Log, AWriterThatLogsDoesNotCallItself) {
  testing::internal::CaptureStdout();
  const zqyra_utils_log_write_fn writer = writerThatLogs;
  ASSERT_EQ(ZQYRA_SDK_Utils_LogRegister(&writer), 0);
  EXPECT_EQ(LOG_INFO("once\n"), 7);
  ZQYRA_SDK_Utils_LogRestoreWriter();
  fflush(stdout);
  const std::string out = testing::internal::GetCapturedStdout();
  EXPECT_NE(out.find("(writerThatLogs|"), std::string::npos) << out;

  LogCapture log;
  // The pointer handed over is valid, but the function behind it is null. The refusal itself is
  // logged and still reaches the capture.
  const zqyra_utils_log_write_fn none = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Utils_LogRegister(&none), -1);
  EXPECT_TRUE(log.has("(ZQYRA_SDK_Utils_LogRegister|")) << "the writer before stays";
}

// Removing the file after reading keeps a repeated run from finding old lines.
std::string takeFile(const std::string &path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  unlink(path.c_str());
  return text.str();
}

// The writer is one that logs itself, and with a named file of its own, as when it takes memory that leaves a trace.
TEST(Log, AThreadsNamedFileGetsItsLinesAndSoDoesTheWriter) {
  // The writer is a plain function pointer and cannot capture, so the path and the collected text
  // are static. For the same reason the text is cleared at the start of each run.
  static const std::string path = testing::TempDir() + "named" + std::to_string(getpid());
  static std::string written;
  written.clear();
  const zqyra_utils_log_write_fn writer = [](uint32_t, uint32_t, const char *format, va_list args) {
    char text[100];
    vsnprintf(text, sizeof text, format, args);
    written += text;
    // This line comes from inside the writer, so it goes to the console, once for each of the
    // three rows. The trace below it goes to the writer's own file for as long as own lives.
    LOG_TABLE("complaint\n");
    const yra::LogToFile own((path + "_writer").c_str());
    LOG_TABLE("trace\n");
    return 0;
  };
  testing::internal::CaptureStdout();
  ASSERT_EQ(ZQYRA_SDK_Utils_LogRegister(&writer), 0);
  {
    // While this object lives, the thread's lines go to the named file as well as to the writer.
    const yra::LogToFile file(path.c_str());
    ZQYRA_SDK_Utils_Log(ZQYRA_LOG_ERROR, 1, "%s %d\n", "row", 1);
    ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 10, "row 2\n");
  }
  {
    const std::string named = path + "_command";
    // Two redirections to the same file are nested here, and the logged row and the printed one
    // must still arrive complete and in order.
    const yra::StdoutRedirect command(named.c_str()), part(named.c_str());
    ZQYRA_SDK_Utils_Log(ZQYRA_LOG_DEBUG, 10, "row 3\n");
    printf("row 4\n");
  }
  ZQYRA_SDK_Utils_LogRestoreWriter();
  fflush(stdout);
  const std::string out = testing::internal::GetCapturedStdout();
  EXPECT_EQ(written, "row 1\nrow 2\nrow 3\n");
  EXPECT_EQ(takeFile(path + "_command"), "row 3\n\033[mrow 4\n");
  EXPECT_EQ(takeFile(path), "\033[0;32;31mrow 1\n\033[mrow 2\n\033[m");
  const std::string trace = "\033[m[zqyra_utils] trace\n\033[m", complaint = "\033[m[zqyra_utils] complaint\n\033[m";
  EXPECT_EQ(takeFile(path + "_writer"), trace + trace + trace);
  EXPECT_EQ(out, complaint + complaint + complaint);
}

// A message of 3000 characters is cut to 2047 behind a stamp of date and time, and the call still
// returns 0. Choosing the file a second time empties it.
TEST_F(LogFile, StampsCutsAndStartsAnew) {
  ASSERT_EQ(toFile(0, ZQYRA_LOG_FULL_TO_CONSOLE), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_LogGetState()->maxSize, 524288u);
  EXPECT_EQ(log(std::string(3000, 'x')), 0);
  const std::string text = content();
  const size_t message = text.find('x');
  EXPECT_EQ(text.size() - message, 2047u);
  int field[6];
  EXPECT_EQ(
      sscanf(text.c_str(), " %d/%d/%d %d:%d:%d ", &field[0], &field[1], &field[2], &field[3], &field[4], &field[5]), 6);

  ASSERT_EQ(toFile(0, ZQYRA_LOG_FULL_TO_CONSOLE), 0);
  EXPECT_EQ(content(), "");
}

// The line of 60 characters cannot fit into 60 bytes together with its stamp. It is refused whole
// with -1, and from then on lines go to the console while the file stays as it was.
TEST_F(LogFile, FullFileGoesBackToTheConsole) {
  ASSERT_EQ(toFile(60, ZQYRA_LOG_FULL_TO_CONSOLE), 0);
  EXPECT_EQ(log("first\n"), 0);
  const std::string before = content();
  EXPECT_EQ(log(std::string(60, 'x')), -1);
  EXPECT_EQ(content(), before);
  EXPECT_EQ(log("on the console\n"), 0);
  EXPECT_EQ(content(), before);
}

// The second line would pass 100 bytes, so it is written over the start of the first. Being
// shorter, it leaves the file's size unchanged and some of the first line's end in place.
TEST_F(LogFile, FullFileIsWrittenAgainFromItsHead) {
  ASSERT_EQ(toFile(100, ZQYRA_LOG_FULL_WRAP), 0);
  EXPECT_EQ(log(std::string(60, 'a')), 0);
  const size_t size = content().size();
  EXPECT_EQ(log(std::string(50, 'b')), 0);
  const std::string text = content();
  EXPECT_EQ(text.size(), size);
  EXPECT_LT(text.find('b'), text.find('a'));
}

// The log is stopped while four threads are still writing 200 lines each. Every call must still
// return 0 and all 800 lines must be in the file, none mixed with another.
TEST_F(LogFile, LinesOfManyThreadsStayWholeWhileTheLogStops) {
  ASSERT_EQ(toFile(0, ZQYRA_LOG_FULL_TO_CONSOLE), 0);
  std::vector<std::thread> threads;
  for (const char letter : {'a', 'b', 'c', 'd'}) {
    threads.emplace_back([letter] {
      for (int i = 0; i < 200; ++i) EXPECT_EQ(log(std::string(100, letter) + "\n"), 0);
    });
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_LogDeInit(), 0);
  for (std::thread &thread : threads) thread.join();

  std::istringstream text(content());
  int lines = 0;
  for (std::string line; std::getline(text, line); ++lines) {
    // What follows the last blank is the message without its stamp, and it must be 100 times the
    // same letter.
    ASSERT_EQ(line.substr(line.rfind(' ') + 1), std::string(100, line.back()));
  }
  EXPECT_EQ(lines, 800);
}

// The second removal finds no file and still counts as a success.
TEST_F(LogFile, IsRemovedOnRequest) {
  ASSERT_EQ(toFile(0, ZQYRA_LOG_FULL_TO_CONSOLE), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_LogRemoveFile(ZQYRA_SDK_Utils_LogGetState()), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
  EXPECT_EQ(ZQYRA_SDK_Utils_LogRemoveFile(ZQYRA_SDK_Utils_LogGetState()), 0);
}

TEST_F(LogFile, RefusesAnUnknownPolicyAndAMissingFolder) {
  EXPECT_EQ(toFile(0, 2), -1);
  folder_ += "missing/";
  EXPECT_EQ(toFile(0, ZQYRA_LOG_FULL_WRAP), -1);
  // After the failed choice of a file, lines have no way out and are refused; they do not fall
  // back to the console.
  EXPECT_EQ(log("nowhere to go"), -1);
  // Takes off the 8 characters of "missing/" again, so that TearDown removes the real folder.
  folder_.resize(folder_.size() - 8);
}

}  // namespace
