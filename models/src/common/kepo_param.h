// A model's own parameters, by keys such as "/param/classes/num".
//
// They lie in a Constants node of its graph, or in a JSON file: the handle is a kepo_grv_json_t when the node's name is
// "json", else a kepo_graph_t.
#pragma once

#include <initializer_list>
#include <variant>

#include "models/include/drov_ox_model.h"

extern "C" {

// As it is stored. Strings out of a JSON file are the caller's, each to be given to free().
int get_value_size(void *handle, const char *nodeName, const char *nodeKey, node_value_t *param_value);

// prm: DROV_OX_TEXT_SIZE characters, one number, an array of numbers, or pointers to such texts. An array must be
// verifyArrayLen long, unless that is 0. DROV_UNKNOWN for a missing key and for another type or length,
// DROV_REFUSED when there is no memory.
int kepo_get_value(void *handle, const char *nodeName, const char *nodeKey, uint32_t desireType, void *prm,
                   uint32_t verifyArrayLen);
int get_and_check_value(const node_value_t *paramValue, const char *nodeKey, uint32_t desireType, void *prm,
                        uint32_t verifyArrayLen);

// A failure leaves the list empty.
int kepo_get_batch_float_value(void *handle, const char *nodeName, const char *nodeKey, std::vector<float> *out);
int kepo_get_batch_int_value(void *handle, const char *nodeName, const char *nodeKey, std::vector<int32_t> *out);
int kepo_get_batch_string_value(void *handle, const char *nodeName, const char *nodeKey, yra::models::Names *out);

}  // extern "C"

namespace yra::models {

constexpr char kJsonNode[] = "json";

// A row of a table of parameters. The target's type tells the value's.
struct Parameter {
  const char *key;
  std::variant<int32_t *, float *, std::vector<int32_t> *, std::vector<float> *, Names *> target;
  // Null: the key is required. Else a number keeps its default, a list is empty, and the note is printed if it has
  // text.
  const char *note = nullptr;
};

// Reads every row, also behind one that fails, and answers the first failure. The tag is the log's. Throws when
// there is no memory.
int readParameters(const char *tag, void *handle, const char *nodeName, std::initializer_list<Parameter> table);

}  // namespace yra::models
