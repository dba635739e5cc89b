// The description of a model's nodes, as the packer's checks read it.
#pragma once

#include <rapidjson/document.h>

#include <string>
#include <vector>

#include "graph/src/utils/Json.h"

namespace KEPO::GRV {

// A text of "map_input_name" or "map_output_name": "blob:name", where the name is the network's, or one for both.
struct Mapping {
  std::string blob, name;
};

class Description {
 public:
  // What is no JSON array has no nodes.
  explicit Description(const std::string &nodes);

  std::vector<const json::Value *> nodesOf(const char *type) const;
  // The first of that name, as the library takes it. Null when there is none.
  const json::Value *nodeNamed(const std::string &name) const;

  static std::string nameOf(const json::Value &node);
  static std::vector<Mapping> mappingsOf(const json::Value &node, const char *path);

 private:
  json::Document json_;
};

}  // namespace KEPO::GRV
