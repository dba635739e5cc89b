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

// Whether a network may take this blob of the description as a picture's bytes, not as floats. The chip's own, which
// can't be looked into, always may.
bool mayTakeBytes(const std::vector<ModelNetwork> &networks, const Description &description, const std::string &blob);

struct BlobShape {
  int32_t channels;
  uint64_t cells;
};
using BlobShapes = std::map<std::string, BlobShape>;

// Of the blobs that the networks make, by the description's names.
BlobShapes shapesOf(const std::vector<ModelNetwork> &networks, const Description &description);

}  // namespace KEPO::GRV
