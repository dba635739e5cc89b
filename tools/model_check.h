// Whether a model is worth packing: the library must be able to load it, and should find something with it.
#pragma once

#include "tools/model_writer.h"

namespace KEPO::GRV {

struct Verdict {
  std::string fault;                // in one line; empty for a model that can be packed
  std::vector<std::string> doubts;  // one line each
};

// The container holds all the rest, and is sealed with the key.
Verdict checkModel(const std::vector<ModelNetwork> &networks, const std::string &nodes, const std::string &container,
                   const std::string &key);

}  // namespace KEPO::GRV
