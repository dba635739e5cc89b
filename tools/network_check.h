// Whether networks and a description of nodes belong together, asked before they are packed.
#pragma once

#include "tools/model_writer.h"

namespace KEPO::GRV {

// Why no engine could be made of them, or none could run, in one line; empty when nothing is seen. The names and sizes
// of inputs and outputs are compared only for the stand-in's networks: the chip's are the vendor's to read. The nodes
// are a JSON array.
std::string faultOfNetworks(const std::vector<ModelNetwork> &networks, const std::string &net_config);

}  // namespace KEPO::GRV
