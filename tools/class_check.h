// What a description says of a network's classes and heads. The library takes all of this, and then finds nothing or
// rubbish in every picture. Only for a description that it can load.
#pragma once

#include <map>

#include "tools/description.h"

namespace KEPO::GRV {

// In one line; empty when nothing is seen.
std::string faultOfClasses(const Description &description);

// One line for each detector that leaves its boxes an unusual number of bins, by the channels of the network's blobs.
std::vector<std::string> unusualBins(const Description &description, const std::map<std::string, int32_t> &channels);

}  // namespace KEPO::GRV
