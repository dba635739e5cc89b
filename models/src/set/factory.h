// The model classes by the names that models give in "/param/alg_type".
#pragma once

#include <memory>
#include <string>

#include "models/src/base/AlgBase.h"

namespace yra::models {

using AlgCreator = std::unique_ptr<AlgBase> (*)();

// Replaces the creator of a name that has one. Not while another thread creates a model.
void register_alg_creator(const std::string &name, AlgCreator creator);
// Null for an unknown name.
std::unique_ptr<AlgBase> createAlg(const std::string &name);

}  // namespace yra::models
