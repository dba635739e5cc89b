// Files that a program writes over older ones.
#pragma once

#include <string>

namespace yra::tools {

// False when not all of it could be written. An older file is then as it was, and there is no new one.
bool replaceFile(const std::string &path, const std::string &content);

}  // namespace yra::tools
