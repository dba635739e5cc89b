/*
 * Writes the messages of the platform layer to standard output, each led by a colour, the source
 * line and the thread and process ids. print itself drops nothing by level; below 4 it only leaves
 * out the function's name.
 */
#include "platform/novatek/print.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>

#include "platform/novatek/novatek_api.h"

namespace nvt {

void print(Line kind, const char *function, int line, const char *format, ...) {
  // Indexed by Line, so the order must follow the enum: none, red, yellow, green.
  static constexpr const char *kColours[] = {"", "\033[31;40m", "\033[33;40m", "\033[32;40m"};
  va_list args;
  va_start(args, format);
  flockfile(stdout);  // keeps the line in one piece
  fputs(kColours[static_cast<int>(kind)], stdout);
  if (Environment::get_npu_print_level() >= 4) {
    printf("%s[%d] (tid:%d pid:%d, ppid:%d) ", function, line, gettid(), getpid(), getppid());
  } else {
    printf("implicit[_func_][%d] (tid:%d pid:%d, ppid:%d) ", line, gettid(), getpid(), getppid());
  }
  vprintf(format, args);
  if (kind != Line::Plain) fputs("\033[0m", stdout);
  funlockfile(stdout);
  va_end(args);
}

int checked(int status, const char *function, const char *format, int line) {
  if (status != 0) print(Line::Error, function, line, format, status);
  return status;
}

}  // namespace nvt

// With --as-needed the linker drops libraries that nothing refers to directly, hence the advice in
// the text.
void nvt::reportMissing(const char *function) {
  NVT_ERROR_IN(function, "this process has no %s: link the vendor's libraries, with -Wl,--no-as-needed\n", function);
}
