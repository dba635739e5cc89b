// The definition of a node made of plain functions.
#include "graph/src/core/NodeDefRead.h"

#include <cstdio>

namespace KEPO::GRV {

namespace {

// The callback through which a node's plain functions read their parameters. The cast cannot check
// anything, so node_def must be the pointer that parseParams stored in the share.
int32_t getParamValue(void *node_def, const char *key, node_value_t *value) {
  if (!node_def || !key || !value) return -1;
  return guarded([=] { return static_cast<CRegisterNodeDef *>(node_def)->get_nodedef_value(key, value); });
}

using Filler = int32_t (*)(register_node_share_t *, graph_register_node_param_t *);

// A new built-in kind needs a case here, or its nodes are refused. NodeTypeRegister never gets
// this far, as the constructor looks it up by name instead.
Filler fillerOf(NodeType type) {
  switch (type) {
    case NodeTypeTopN:
      return TopNNode_Register;
    case NodeTypeProposal:
      return ProposalNode_Register;
    case NodeTypeROIAlign:
      return RoiAlignNode_Register;
    case NodeTypeAlgutils:
      return AlgutilsNode_Register;
    default:
      printf("m_type:%d is not NodeTypeTopN or NodeTypeRegister or NodeTypeProposal or NodeTypeROIAlign\n", type);
      return nullptr;
  }
}

}  // namespace

// Gets the node's functions in one of two ways, from the program's registered nodes or from a
// built-in filler, and then lets those functions parse the parameters.
CRegisterNodeDef::CRegisterNodeDef(const json::Value &CfgValue, const RegisterMap &registered) : INodeDef(CfgValue) {
  if (m_type == NodeTypeRegister) {
    node_value_t name{};
    // The type is tested as well as the status, because data.string may be read only if the value
    // is a text.
    const bool named = get_nodedef_value("/register_name", &name) == KEPO_GRV_SOK && name.type == KEPO_ValueString;
    const auto found = registered.find(named ? name.data.string : "");
    if (found == registered.end()) {
      printf("error : register_name:%s is not in register_node_param\n", named ? name.data.string : "");
      refuse("param/register_name", "names no node that the program has registered");
    } else {
      m_register_node_param = found->second;
    }
  } else {
    const Filler fill = fillerOf(m_type);
    // What lasts from the filler is the table of functions; parseParams starts the share afresh. A
    // type without a filler gives -1 and is refused just below.
    const int32_t ret = fill ? fill(&m_register_node_share, &m_register_node_param) : -1;
    GRV_REQUIRE(ret == KEPO_GRV_SOK, "type", "is unknown");
  }
  // The refusal of an unknown register_name does not return by itself. This stops it, and a fault
  // from the base class, before parsing starts.
  if (m_error_code != 0) return;

  const int32_t ret = parseParams();
  GRV_REQUIRE(ret == KEPO_GRV_SOK, "param", "lacks something that this kind needs");
}

// Also runs after a refused construction, since the constructor returns normally then. A failed
// parse has already cleaned up, and the second call finds nothing to do.
CRegisterNodeDef::~CRegisterNodeDef() {
  destroyPrivateData();
}

int32_t CRegisterNodeDef::parseParams() {
  // Clears private_data too, so that a pointer found there later can only come from NodeParse.
  m_register_node_share = {};
  // Set before NodeParse, which reads its parameters through it. As the share points back to this
  // object, a plain copy of the definition would still refer to the old one and would share its
  // private data.
  m_register_node_share.node_def = this;
  m_register_node_share.get_param_value = getParamValue;
  m_register_node_share.input_num = static_cast<int32_t>(m_bottom.size());
  m_register_node_share.output_num = static_cast<int32_t>(m_top.size());
  // A kind without NodeParse has nothing to parse and counts as a success.
  if (!m_register_node_param.NodeParse || m_register_node_param.NodeParse(&m_register_node_share) == 0) return 0;
  // NodeParse may have set private_data before it failed, so it is released at once.
  destroyPrivateData();
  return -1;
}

// The null pointer marks the data as released, which makes repeated calls harmless. A kind whose
// NodeParse sets private_data must also supply destroy.
void CRegisterNodeDef::destroyPrivateData() {
  if (m_register_node_share.private_data) m_register_node_param.destroy(&m_register_node_share);
  m_register_node_share.private_data = nullptr;
}

void CRegisterNodeDef::dump_kind_params() const {
  if (m_type == NodeTypeAlgutils || !m_register_node_param.dump_params) return;
  // dump_params wants a pointer it may write through, and this method is const. The copy protects
  // the member's own fields, but private_data still points to the same data.
  register_node_share_t share = m_register_node_share;
  m_register_node_param.dump_params(&share);
}

}  // namespace KEPO::GRV
