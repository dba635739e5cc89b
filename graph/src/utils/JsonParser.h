// A JSON file with parameters.
#pragma once

#include <cstdint>
#include <memory>

#include "graph/src/utils/Json.h"
#include "graph/src/utils/Utils.h"

namespace KEPO::GRV {

// Functions return 0, or -1 with the reason in the log.
class JsonParser {
 public:
  JsonParser();
  ~JsonParser();

  int32_t create_json(const char *path);
  // By a JSON Pointer from the root. Strings are the caller's, arrays the parser's.
  int32_t get_json_value(const char *key, node_value_t *value);

 private:
  std::unique_ptr<json::Document> m_document;
  NodeValueReader m_values;
};

}  // namespace KEPO::GRV
