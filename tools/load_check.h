// What the library itself says of a model, before it is written.
#pragma once

#include <string>

namespace KEPO::GRV {

// In one line each. Both are empty when the model has been loaded.
struct Loading {
  std::string fault;     // why the library can't load it
  std::string obstacle;  // why no model can be loaded here
};

// Loads a sealed container as the library would for an application. When the library doesn't say in one line why that
// fails, its log goes to standard error. Networks that can't run here are left out: then only the description is read.
Loading tryLoading(const std::string &container, const std::string &key, bool networksRunHere);

}  // namespace KEPO::GRV
