// The console lines of the platform layer: one coloured line per message on standard output.
#pragma once

#include <cstdint>

#include "platform/novatek/environment.h"

namespace nvt {

enum class Line { Plain, Error, Warning, Info };

void print(Line kind, const char *function, int line, const char *format, ...) __attribute__((format(printf, 4, 5)));

// Answers the status. One other than 0 is an error, printed with the format, which takes the status.
int checked(int status, const char *function, const char *format, int line = __builtin_LINE());

}  // namespace nvt

#define NVT_PRINT_IN(function, kind, format, ...) \
  ::nvt::print(::nvt::Line::kind, function, __LINE__, format, ##__VA_ARGS__)
#define NVT_PRINT(kind, format, ...) NVT_PRINT_IN(__func__, kind, format, ##__VA_ARGS__)
#define NVT_ERROR(format, ...) NVT_PRINT(Error, format, ##__VA_ARGS__)
// From a helper, in the name of the function that it helps.
#define NVT_ERROR_IN(function, format, ...) NVT_PRINT_IN(function, Error, format, ##__VA_ARGS__)
#define NVT_WARN(format, ...) NVT_PRINT(Warning, format, ##__VA_ARGS__)
#define NVT_PLAIN(format, ...) NVT_PRINT(Plain, format, ##__VA_ARGS__)
// Only at print level 4 and above.
#define NVT_INFO(format, ...) \
  (Environment::get_npu_print_level() >= 4 ? NVT_PRINT(Info, format, ##__VA_ARGS__) : void())
