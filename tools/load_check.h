// What the library itself says of a model, before it is written.
#pragma once

#include <string>

namespace KEPO::GRV {

// Loads a sealed container as the library would for an application, and says why that fails, in one line; empty when it
// doesn't. When the library has no such line, its log goes to standard error. Networks that can't run here are left
// out: then only the description is read.
std::string faultOfLoading(const std::string &container, const std::string &key, bool networksRunHere);

}  // namespace KEPO::GRV
