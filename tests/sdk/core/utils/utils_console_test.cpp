#include "sdk/core/utils/utils_console.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/socket.h>
#include <termios.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "tests/support/log_capture.h"

namespace {

// Puts a connection in the place of standard input: the console reads and writes one end, the test the other.
class Console : public testing::Test {
 protected:
  void SetUp() override {
    saved_ = dup(STDIN_FILENO);
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    connect(ends[0], ends[1]);
    ASSERT_EQ(ZQYRA_SDK_Utils_ConsoleInit(), 0);
    testing::internal::CaptureStdout();
  }
  void TearDown() override {
    testing::internal::GetCapturedStdout();
    if (saved_ >= 0) dup2(saved_, STDIN_FILENO);
    close(saved_);
    close(terminal_);
  }

  void connect(int console, int terminal) {
    dup2(console, STDIN_FILENO);
    close(console);
    if (terminal_ >= 0) close(terminal_);
    terminal_ = terminal;
  }
  void type(const std::string &text) {
    ASSERT_EQ(write(terminal_, text.data(), text.size()), static_cast<ssize_t>(text.size()));
  }
  std::string written() {
    char text[1024];
    const ssize_t size = recv(terminal_, text, sizeof text, MSG_DONTWAIT);
    return std::string(text, size > 0 ? size : 0);
  }
  static std::string readLine() {
    char *line = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleGetString(&line), 0);
    return line;
  }

  LogCapture log_;
  int saved_ = -1;
  int terminal_ = -1;
};

std::vector<std::string> words;
int remember(int argc, char **argv) {
  words.assign(argv, argv + argc);
  EXPECT_EQ(argv[argc], nullptr);
  return 42;
}

TEST_F(Console, RegistersEachWordOnce) {
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleRegCmd("help", remember, ""), 2);
  EXPECT_TRUE(log_.has("CMD exist help\n"));
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleRegCmd("", remember, ""), 1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleRegCmd("x", nullptr, ""), 1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleRegCmd("x", remember, nullptr), 1);
}

TEST_F(Console, HandsTheWordsBehindTheCommandOn) {
  ZQYRA_SDK_Utils_ConsoleRegCmd("remember", remember, "");
  std::string all = " remember";
  for (int i = 0; i < 600; ++i) all += " w";
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleDispatch(all.data()), 42);
  EXPECT_EQ(words, std::vector<std::string>(600, "w"));

  char blanks[] = "   ";
  char unknown[] = "remembers x";
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleDispatch(blanks), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleDispatch(unknown), 0);
}

TEST_F(Console, CutsLongLines) {
  type(std::string(499, 'a') + "\n" + std::string(500, 'b') + "ccc\nnext\n");
  EXPECT_EQ(readLine(), std::string(499, 'a'));
  EXPECT_FALSE(log_.has(" cmd too long...\n"));
  EXPECT_EQ(readLine(), std::string(499, 'b'));
  EXPECT_TRUE(log_.has(" cmd too long...\n"));
  EXPECT_EQ(readLine(), "next") << "the rest of a long line is no command of its own";
}

TEST_F(Console, RunsAShellAndEndsWithItsInput) {
  const std::string path = testing::TempDir() + "console_test_shell" + std::to_string(getpid());
  ZQYRA_SDK_Utils_ConsoleRegCmd("remember", remember, "");
  type("remember one two\n\nshell\ntouch " + path + "\n");
  shutdown(terminal_, SHUT_WR);
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleRun(), 0);
  EXPECT_EQ(words, (std::vector<std::string>{"one", "two"}));
  EXPECT_EQ(unlink(path.c_str()), 0) << "the shell has made it";
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_Utils_ConsoleRun):exit console!\n"));
}

TEST_F(Console, CompletesWhatIsTyped) {
  type("he\nhe\n");
  readLine();
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleComplete(), 0);
  ZQYRA_SDK_Utils_ConsoleEchoRest();
  EXPECT_EQ(written(), "lp");

  ZQYRA_SDK_Utils_ConsoleRegCmd("hello", remember, "");
  readLine();
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleComplete(), -1);
  EXPECT_EQ(written(), "hel");
  const std::string shown = testing::internal::GetCapturedStdout();
  testing::internal::CaptureStdout();
  EXPECT_NE(shown.find("\nhelp  hello  \nYRA_DEBUG >> "), std::string::npos) << shown;
}

TEST_F(Console, HistoryKeysReplaceWhatIsShown) {
  type("xy\n");
  readLine();
  uint64_t length = 2;
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleFindHistory('x', &length), -1);
  EXPECT_EQ(length, 2u);
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleFindHistory(ZQYRA_CONSOLE_KEY_UP, &length), -1);
  EXPECT_EQ(length, 0u);

  ZQYRA_SDK_Utils_ConsoleRegCmd("remember", remember, "");
  EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleComplete(), -1);
  const std::string shown = testing::internal::GetCapturedStdout();
  testing::internal::CaptureStdout();
  EXPECT_NE(shown.find("\b \b\b \bZQYRA_SDK_Utils_ConsoleFindHistory \nhelp  "), std::string::npos)
      << "every command begins with the empty line: " << shown;
}

TEST_F(Console, ReadsKeysAndLeavesTheTerminalAsItWas) {
  int master = -1;
  int slave = -1;
  if (openpty(&master, &slave, nullptr, nullptr, nullptr) != 0) GTEST_SKIP() << "no terminals here";
  connect(slave, master);
  termios before{};
  tcgetattr(STDIN_FILENO, &before);

  termios raw = before;
  raw.c_lflag &= ~ICANON;  // what is typed before the read must be there without a line's end
  tcsetattr(STDIN_FILENO, TCSANOW, &raw);
  type("\033[Ax");
  for (const int key : {27, static_cast<int>(ZQYRA_CONSOLE_KEY_UP), static_cast<int>('x')}) {
    EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleGetCh(), key);
  }
  termios after{};
  tcgetattr(STDIN_FILENO, &after);
  EXPECT_EQ(after.c_lflag, raw.c_lflag);
}

}  // namespace
