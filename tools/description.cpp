/*
 * Parses the nodes' JSON once and answers lookups over its top-level array. The nodes it hands out
 * are pointers into that parsed document, so they hold only while the Description lives.
 */
#include "tools/description.h"

#include "graph/src/utils/Utils.h"

namespace KEPO::GRV {

namespace {

std::string textOf(const json::Value &node, const char *path) {
  std::string text;
  UtilsFunc().get_value(node, path, text);
  return text;
}

}  // namespace

Description::Description(const std::string &nodes) {
  // The lookups below call GetArray, which needs an array, so a failed parse leaves an empty one.
  if (parseJson(nodes.data(), nodes.size(), json_) != 0 || !json_.IsArray()) json_.SetArray();
}

std::vector<const json::Value *> Description::nodesOf(const char *type) const {
  std::vector<const json::Value *> nodes;
  for (const json::Value &node : json_.GetArray()) {
    if (textOf(node, "type") == type) nodes.push_back(&node);
  }
  return nodes;
}

const json::Value *Description::nodeNamed(const std::string &name) const {
  for (const json::Value &node : json_.GetArray()) {
    if (nameOf(node) == name) return &node;
  }
  return nullptr;
}

std::string Description::nameOf(const json::Value &node) {
  return textOf(node, "name");
}

std::vector<Mapping> Description::mappingsOf(const json::Value &node, const char *path) {
  std::vector<std::string> texts;
  UtilsFunc().get_value(node, path, texts);
  std::vector<Mapping> mappings;
  for (const std::string &text : texts) {
    const size_t colon = text.find(':');
    // "data:image" gives blob "data" and name "image". Without a colon, npos + 1 wraps to 0, and
    // both become the whole text.
    mappings.push_back({text.substr(0, colon), text.substr(colon + 1)});
  }
  return mappings;
}

}  // namespace KEPO::GRV
