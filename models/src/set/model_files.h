// The files that go with a model file, and the list of the models that are loaded.
#pragma once

#include <optional>
#include <string>

#include "models/include/drov_ox_model.h"

namespace yra::models {

// The model file's path with another ending in place of its last four characters.
std::string siblingOf(std::string modelFile, const char *ending);
// The first line of the model's ".key" file: empty when it has none, nothing when it does not open.
std::optional<std::string> keyBeside(const std::string &modelFile);

// Any thread may use the list.
void listModel(const char *file, const drov_ox_model_t *model);
void unlistModel(const drov_ox_model_t *model);
Names listedModels();

}  // namespace yra::models
