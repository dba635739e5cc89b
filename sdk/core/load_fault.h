// Why a model could not be loaded, in one sentence that tells its author what to change.
//
// The layer that finds the fault is many calls deep, and each caller on the way up logs a line of its own about a call
// that failed. So the finder notes the sentence here, and whoever answers the application repeats it as the last line:
//
//   forgetLoadFault();
//   const int status = load();
//   if (const LoadFault fault = loadFault(); status != 0 && fault) LOG_ERR("%s\n", fault.text);
//
// A process has one note, since a model is loaded on another thread than the one that asked for it. Nothing allocates.
#pragma once

namespace yra {

struct LoadFault {
  char text[320];
  explicit operator bool() const { return text[0] != 0; }
};

// Replaces the note. A longer text is cut.
void noteLoadFault(const char *format, ...) __attribute__((format(printf, 1, 2)));
void forgetLoadFault();
LoadFault loadFault();

}  // namespace yra
