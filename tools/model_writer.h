// Writes model containers. The packer uses it, and tests, which damage containers on purpose: a container is first laid
// out in the clear, can then be changed, and is sealed at the end.
#pragma once

#include <string>
#include <vector>

#include "graph/src/base/ModelContainer.h"

namespace KEPO::GRV {

struct ModelNetwork {
  std::string name;  // up to 31 characters
  std::string blob;
};

// Why these parts make no container that can be loaded; empty when they do.
std::string faultOfModel(const std::vector<ModelNetwork> &networks, const std::string &version,
                         const std::string &net_config);

// The texts are JSON; an empty one is left out. Tests nothing but that the header has room: else it throws.
std::string layOutModel(const std::vector<ModelNetwork> &networks, const std::string &version,
                        const std::string &net_config);

model_header_t &headerOf(std::string &container);

// Sums up what the header names and scrambles all behind it. The key is its text. False when it is no key, or when no
// sum could be made.
bool sealModel(std::string &container, const std::string &key);

}  // namespace KEPO::GRV
