#include "sdk/core/utils/utils_console.h"

#include <errno.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "sdk/core/module.h"
#include "sdk/core/utils_log.h"

namespace {

constexpr uint32_t kMaxCommands = 256;
constexpr uint32_t kHistoryLines = 256;

struct Command {
  const char *word;
  const char *help;
  zqyra_utils_console_action_fn action;
};

struct {
  bool started;
  char line[500];
  Command commands[kMaxCommands];
  uint32_t count;
  char history[kHistoryLines][500];
  uint32_t up;
  uint32_t down;
  uint64_t shown;  // characters of the line on the screen
} console;

// The terminal without line mode and echo.
class RawTerminal {
 public:
  RawTerminal() : isTerminal_(tcgetattr(STDIN_FILENO, &saved_) == 0) {
    if (!isTerminal_) return;
    termios raw = saved_;
    raw.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(STDIN_FILENO, TCSANOW, &raw);
  }
  ~RawTerminal() {
    if (isTerminal_) tcsetattr(STDIN_FILENO, TCSANOW, &saved_);
  }
  RawTerminal(const RawTerminal &) = delete;
  RawTerminal &operator=(const RawTerminal &) = delete;

 private:
  termios saved_{};
  const bool isTerminal_;
};

// Unbuffered, so that a shell started from the console finds the input that follows. -1: the end, or an error.
int readByte() {
  uint8_t byte = 0;
  ssize_t got;
  do {
    got = read(STDIN_FILENO, &byte, 1);
  } while (got < 0 && errno == EINTR);
  return got == 1 ? byte : -1;
}

// The words of a line, and a null pointer behind them.
std::vector<char *> split(char *line) {
  std::vector<char *> words;
  char *rest = nullptr;
  for (char *word = strtok_r(line, " ", &rest); word; word = strtok_r(nullptr, " ", &rest)) words.push_back(word);
  words.push_back(nullptr);
  return words;
}

const Command *findCommand(const char *word) {
  for (uint32_t i = 0; i < console.count; ++i) {
    if (strcmp(console.commands[i].word, word) == 0) return &console.commands[i];
  }
  return nullptr;
}

int dispatch(std::vector<char *> &words) {
  const Command *const command = words[0] ? findCommand(words[0]) : nullptr;
  return command ? command->action(static_cast<int>(words.size()) - 2, &words[1]) : 0;
}

void runShell() {
  fflush(stdout);
  if (system("sh") == -1) LOG_WARN("sh: %s\n", strerror(errno));
}

void writeLine(uint64_t from, uint64_t to) {
  fflush(stdout);
  to = std::min<uint64_t>(to, strlen(console.line));
  for (uint64_t i = from; i < to; ++i) ZQYRA_SDK_Utils_ConsolePutCh(console.line[i]);
}

size_t commonLength(uint32_t number, const uint32_t *indexes) {
  const char *const first = console.commands[indexes[0]].word;
  size_t length = strlen(first);
  for (uint32_t i = 1; i < number; ++i) {
    const char *const word = console.commands[indexes[i]].word;
    length = std::mismatch(first, first + length, word, word + strlen(word)).first - first;
  }
  return length;
}

}  // namespace

int ZQYRA_SDK_Utils_ConsoleInit(void) {
  if (console.started) return 0;
  memset(&console, 0, sizeof console);
  console.started = true;
  ZQYRA_SDK_Utils_ConsoleRegCmd("help", ZQYRA_SDK_Utils_ConsoleHelp, " ");
  return 0;
}

int ZQYRA_SDK_Utils_ConsoleRegCmd(const char *word, zqyra_utils_console_action_fn action, const char *help) {
  if (!word || !action || !help) {
    LOG_ERR("Invalid param: tocken_p:0x%p action_p:0x%p help_p:0x%p\n", word, reinterpret_cast<void *>(action), help);
    return 1;
  }
  if (!word[0]) {
    LOG_ERR("*(token_p) == '0'");
    return 1;
  }
  if (findCommand(word)) {
    LOG_ERR("CMD exist %s\n", word);
    return 2;
  }
  if (console.count == kMaxCommands) {
    LOG_ERR("no room for CMD %s\n", word);
    return 3;
  }
  console.commands[console.count++] = {word, help, action};
  return 0;
}

int ZQYRA_SDK_Utils_ConsoleHelp(int, char **) {
  printf("\n================Console Available subcommands[%d]:=============\n", console.count);
  for (uint32_t i = 0; i < console.count; ++i) {
    LOG_INFO(" %-20s %-20s\n", console.commands[i].word, console.commands[i].help);
  }
  printf(
      "exit or quit: exit the demo\n"
      "shell       : run into shell , and `exit` leave shell to demo \n"
      "\n==========================================================\n"
      "\n\n");
  return 0;
}

int ZQYRA_SDK_Utils_ConsoleDispatch(char *line) try {
  if (!line) return FATAL_REPORT(-1);
  std::vector<char *> words = split(line);
  return dispatch(words);
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ConsoleGetString(char **out) {
  if (!out) return FATAL_REPORT(-1);
  ZQYRA_SDK_Utils_ConsoleInit();
  fflush(stdout);

  size_t length = 0;
  bool tooLong = false;
  int byte;
  while ((byte = readByte()) >= 0 && byte != '\n') {
    tooLong = length + 1 == sizeof console.line;
    if (tooLong) continue;
    console.line[length++] = static_cast<char>(byte);
    putchar(byte);
  }
  console.line[length] = 0;
  console.shown = length;
  if (tooLong) LOG_WARN(" cmd too long...\n");
  if (byte < 0 && length == 0) yra::copyName(console.line, "exit");
  printf("\ncmd: %s\n", console.line);
  *out = console.line;
  return 0;
}

int ZQYRA_SDK_Utils_ConsoleRun(void) try {
  for (;;) {
    printf(">> ");
    char *line = nullptr;
    ZQYRA_SDK_Utils_ConsoleGetString(&line);
    LOG_INFO("cmd:%s\n", line);
    std::vector<char *> words = split(line);
    dispatch(words);
    const std::string_view word = words[0] ? words[0] : "";
    if (word == "shell") runShell();
    if (word == "exit" || word == "quit") break;
  }
  LOG_INFO("exit console!\n");
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ConsoleGetCh(void) {
  const RawTerminal raw;
  int key = readByte();
  if (key == '[') {
    const int second = readByte();
    key = second < 0 ? -1 : key << 8 | second;
  }
  if (key < 0) LOG_ERR("Read char error !\n");
  return key;
}

int ZQYRA_SDK_Utils_ConsolePutCh(uint8_t c) {
  const RawTerminal raw;
  if (write(STDIN_FILENO, &c, 1) == 1) return 0;
  LOG_ERR("ch write error!\n");
  return -1;
}

int ZQYRA_SDK_Utils_ConsoleComplete(void) {
  uint32_t candidates[kMaxCommands];
  uint32_t number = 0;
  for (uint32_t i = 0; i < console.count; ++i) {
    if (strncmp(console.commands[i].word, console.line, console.shown) == 0) candidates[number++] = i;
  }
  if (number == 1) {
    yra::copyName(console.line, console.commands[candidates[0]].word);
    return 0;
  }
  ZQYRA_SDK_Utils_ConsoleShowCandidates(number, candidates, &console.shown);
  return -1;
}

void ZQYRA_SDK_Utils_ConsoleShowCandidates(uint32_t number, const uint32_t *indexes, uint64_t *length) {
  if (!length || (number > 0 && !indexes) ||
      std::any_of(indexes, indexes + number, [](uint32_t index) { return index >= console.count; })) {
    return FATAL_REPORT(void());
  }
  if (number >= 2 && *length > 0) {
    const size_t common = std::min(commonLength(number, indexes), sizeof console.line - 1);
    memcpy(console.line, console.commands[indexes[0]].word, common);
    console.line[common] = 0;
    *length = common;
  }
  printf("\n");
  for (uint32_t i = 0; i < number; ++i) printf("%s  ", console.commands[indexes[i]].word);
  printf("\nYRA_DEBUG >> ");
  writeLine(0, *length);
}

int ZQYRA_SDK_Utils_ConsoleEchoRest(void) {
  const uint64_t length = strlen(console.line);
  writeLine(console.shown, length);
  console.shown = length;
  return -1;
}

int ZQYRA_SDK_Utils_ConsoleEcho(void) {
  writeLine(0, console.shown);
  return -1;
}

int ZQYRA_SDK_Utils_ConsoleFindHistory(int key, uint64_t *length) {
  if (!length) return FATAL_REPORT(-1);
  const bool up = key == ZQYRA_CONSOLE_KEY_UP;
  if (!up && key != ZQYRA_CONSOLE_KEY_DOWN) return -1;
  for (uint64_t i = 0; i < *length; ++i) printf("\b \b");
  uint32_t &cursor = up ? console.up : console.down;
  yra::copyName(console.line, console.history[cursor]);
  cursor = (cursor + (up ? kHistoryLines - 1 : 1)) % kHistoryLines;
  if (up) printf("%s ", __func__);
  printf("%s", console.line);
  fflush(stdout);
  *length = console.shown = strlen(console.line);
  return -1;
}
