// Files that the framework writes for whoever looks for a fault.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

namespace KEPO::GRV {

struct FileClose {
  void operator()(FILE *file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, FileClose>;

inline File openFile(const std::string &path, const char *mode) {
  return File(fopen(path.c_str(), mode));
}

// Replaces a file. 0, or -1 when not all of it could be written.
int32_t writeFile(const std::string &path, const void *data, uint64_t size);

// A name out of a model, fit to be a part of a path: neither slashes nor control characters.
std::string fileNamePart(std::string name);

}  // namespace KEPO::GRV
