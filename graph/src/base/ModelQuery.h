// Questions to a model file that need no graph. They read its header and one section, and make no sums.
#pragma once

#include <cstdint>

#include "graph/include/kepo_grv.h"

namespace KEPO::GRV {

// These return 0, or -1 with the reason in the log, and throw nothing.

int32_t getModelAlgVersion(const char *model_file, const char *key, char *buffer, uint32_t len);

// Of nodes of the kind Constants.
// What the value points to is the caller's. A node that there isn't leaves the value as it is, and is no failure.
int32_t getModelNodeValue(const char *model_file, const char *key, const char *node_name, const char *value_key,
                          node_value_t *value);
// "/" stands for all parameters.
int32_t getModelNodeJsonStr(const char *model_file, const char *key, const char *node_name, const char *pointer,
                            char *buffer, uint32_t len);

}  // namespace KEPO::GRV
