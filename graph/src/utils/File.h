// Files that the framework writes for whoever looks for a fault.
#pragma once

#include <cstdint>
#include <string>

#include "sdk/core/file.h"

namespace KEPO::GRV {

using yra::File;

inline File openFile(const std::string &path, const char *mode) {
  return File(fopen(path.c_str(), mode));
}

// Closes a file that was written. 0, or -1 and its path in the log, when not all of it has arrived.
int32_t finishFile(File file, const std::string &path);
// Replaces a file. 0, or -1 when not all of it could be written.
int32_t writeFile(const std::string &path, const void *data, uint64_t size);

// A name out of a model, fit to be a part of a path: neither slashes nor control characters.
std::string fileNamePart(std::string name);

}  // namespace KEPO::GRV
