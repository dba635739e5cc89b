/*
 * Finishes written files, reporting a failed close in the log, and makes blob names usable as file
 * names.
 */
#include "graph/src/utils/log.h"

#include "graph/src/utils/File.h"

#include <algorithm>

namespace KEPO::GRV {

int32_t finishFile(File file, const std::string &path) {
  if (yra::closeWritten(std::move(file))) return 0;
  ALG_LOG_ERR("Failed to write file:%s\n", path.c_str());
  return -1;
}

int32_t writeFile(const std::string &path, const void *data, uint64_t size) {
  File file = openFile(path, "wb");
  if (!file) return -1;
  fwrite(data, 1, size, file.get());
  return finishFile(std::move(file), path);
}

std::string fileNamePart(std::string name) {
  // The cast keeps bytes from 0x80 on, as in UTF-8 names, from counting as negative and being
  // replaced where char is signed.
  const auto unfit = [](char c) { return c == '/' || static_cast<unsigned char>(c) < ' ' || c == '\x7f'; };
  std::replace_if(name.begin(), name.end(), unfit, '_');
  return name;
}

}  // namespace KEPO::GRV
