/*
 * Reads what all kinds of nodes have in common from a node's JSON object, and looks up single
 * values below its "param" member. The definition keeps a pointer to that object, so later lookups
 * go back to it. Definitions that the net makes itself have no such object, and their lookups run
 * against an empty value instead.
 */
#include "graph/src/core/NodeDefRead.h"

#include <rapidjson/document.h>

#include <cstdio>

#include "sdk/core/immortal.h"
#include "sdk/core/load_fault.h"

namespace KEPO::GRV {

INodeDef::INodeDef(const json::Value &CfgValue) : m_cfg_value(&CfgValue) {
  // Read first, because the fault texts for the members after it quote the name.
  GRV_READ("name", m_name);
  std::string NodeTypeStr;
  GRV_READ("type", NodeTypeStr);
  m_type = convertStringToNodeType(NodeTypeStr);
  GRV_REQUIRE(m_type != NodeTypeInvaild, "type", "is unknown");
  GRV_READ_OPTIONAL("bottom", m_bottom);
  GRV_READ_OPTIONAL("top", m_top);
  GRV_READ_OPTIONAL("bottom_data_type", m_bottom_data_type);
  GRV_READ_OPTIONAL("top_data_type", m_top_data_type);
  GRV_READ_OPTIONAL("run_device", m_run_device);
}

INodeDef::INodeDef(NodeType type, std::string name, std::vector<std::string> bottom, std::vector<std::string> top)
    : m_name(std::move(name)), m_type(type), m_bottom(std::move(bottom)), m_top(std::move(top)) {}

// Only notes the fault; m_error_code is set by refuse. The constant -1 lets a caller return the
// call directly.
int32_t INodeDef::noteFault(const char *member, const char *fault) const {
  yra::noteLoadFault("the node \"%s\": \"%s\" %s", m_name.c_str(), member, fault);
  return -1;
}

int32_t INodeDef::get_nodedef_value(const char *path, node_value_t *value) {
  // Stands in for a missing "param", so that the reader gets a valid value to search in either
  // case.
  static const yra::Immortal<json::Value> none;
  const json::Value *param = &*none;
  if (m_cfg_value && m_cfg_value->IsObject()) {
    const auto found = m_cfg_value->FindMember("param");
    if (found != m_cfg_value->MemberEnd()) param = &found->value;
  }
  return m_values.read(*param, path, value);
}

void INodeDef::dump_params() const {
  printf("****************%s**************\n", m_name.c_str());
  const char *const type = convertNodeTypeToString(m_type);
  if (!type) {
    ALG_LOG_ERR("Can't dump node params with type:%d\n", m_type);
    return;
  }
  printf("m_type\t\t:%s\n", type);
  // For these kinds the dump ends with the type.
  if (m_type == NodeTypeToolConfig || m_type == NodeTypeConstants || m_type == NodeTypeDataConvert) return;

  const std::pair<const char *, const std::vector<std::string> &> lists[] = {
      {"bottom blobs\t:", m_bottom},
      {"top blobs\t:", m_top},
      {"bottom datatype\t:", m_bottom_data_type},
      {"top datatype\t:", m_top_data_type},
  };
  for (const auto &[label, texts] : lists) {
    printf("%s", label);
    for (const std::string &text : texts) printf("%s,", text.c_str());
    printf("\n");
  }
  printf("run device\t:%s\n", m_run_device.c_str());
}

// Reached by kinds that don't override it.
void INodeDef::dump_kind_params() const {
  printf("unsupport node type: %d\n", m_type);
}

}  // namespace KEPO::GRV
