// Whether networks and a description of nodes belong together. Only the stand-in's networks are looked into: the chip's
// are the vendor's to read.
#pragma once

#include <map>

#include "tools/description.h"
#include "tools/model_writer.h"

namespace KEPO::GRV {

// Why no engine could be made of them, in one line; empty when nothing is seen.
std::string faultOfNetworks(const std::vector<ModelNetwork> &networks, const Description &description);

bool areForStandIn(const std::vector<ModelNetwork> &networks);

// Of the blobs that the networks make, by the description's names.
std::map<std::string, int32_t> channelsOf(const std::vector<ModelNetwork> &networks, const Description &description);

}  // namespace KEPO::GRV
