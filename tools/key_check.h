// Keys of a description that the library has passed over while it loaded the model: they would have no effect.
#pragma once

#include "sdk/core/key_reads.h"
#include "tools/network_check.h"

namespace KEPO::GRV {

// Why a key counts as absent although it is there, in one line; empty when none does. An empty list is as good as none.
std::string faultOfKeys(const std::vector<ModelNetwork> &networks, const Description &description,
                        const std::vector<yra::KeyRead> &reads);

// One line for each key that nobody has read, beside one that somebody has missed and that is spelt much the same.
std::vector<std::string> misspeltKeys(const Description &description, const std::vector<yra::KeyRead> &reads);

}  // namespace KEPO::GRV
