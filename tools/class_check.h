// What a description says of a network's classes and heads. The library takes all of this, and then finds nothing or
// rubbish in every picture. Nodes that it can't load are passed over.
#pragma once

#include "tools/network_check.h"

namespace KEPO::GRV {

// In one line; empty when nothing is seen.
std::string faultOfClasses(const Description &description);

// By the shapes of the network's blobs: a line for each detector that leaves its boxes an unusual number of bins, and
// for each whose heads go from coarse to fine.
std::vector<std::string> doubtfulHeads(const Description &description, const BlobShapes &shapes);

}  // namespace KEPO::GRV
