// What the programs of this folder share.
#pragma once

#include <cstdio>
#include <fstream>
#include <string>

#include "sdk/core/core.h"
#include "sdk/core/utils_log.h"

namespace yra::tools {

// False, after a line on standard error.
inline bool readFile(const std::string &path, std::string &content) {
  std::ifstream file(path, std::ios::binary);
  content.clear();
  for (char block[65536]; file.read(block, sizeof block).gcount() > 0;) content.append(block, file.gcount());
  if (file.eof()) return true;
  fprintf(stderr, "cannot read %s\n", path.c_str());
  return false;
}

// Writes a program's last line and gives its exit status.
inline int fail(const std::string &reason) {
  fflush(stdout);  // what the library has printed would else come behind it in a pipe
  fprintf(stderr, "%s\n", reason.c_str());
  return 1;
}

// A container's sums are the library's, which complains without its memory service.
template <class Work>
bool withCore(Work work) {
  ZQYRA_SDK_Utils_LogGetState()->mask = 1 << ZQYRA_LOG_ERROR;
  if (ZQYRA_SDK_Init() != 0) return false;
  const bool done = work();
  return ZQYRA_SDK_DeInit() == 0 && done;
}

}  // namespace yra::tools
