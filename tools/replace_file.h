// Files that a program writes over older ones.
#pragma once

#include <string>

namespace yra::tools {

// An older file is written into, so it stays the one that others hold open, link to or mount. False when not all of the
// content could be written: a full disk leaves no new file, and an older one as it was, unless the file system copies
// what is overwritten.
bool replaceFile(const std::string &path, const std::string &content);

}  // namespace yra::tools
