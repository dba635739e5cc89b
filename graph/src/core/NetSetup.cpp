// Creates a net's nodes, and tells each what it must know of its neighbours.
#include "graph/src/utils/log.h"

#include <cstring>

#include "graph/include/inner/core/Workspace.h"
#include "graph/include/register_node.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"
#include "sdk/core/load_fault.h"

namespace KEPO::GRV {

namespace {

// Some kinds let several passes go by before they make do with what there is; the most patient one takes six.
constexpr int kMaxIdlePasses = 16;

// These tell by m_created whether their inputs were there.
bool waitsForInputs(NodeType type) {
  return isOneOf(type, {NodeTypeSplit, NodeTypePermute, NodeTypeResultTransform, NodeTypeRegister, NodeTypeTranspose,
                        NodeTypeProposal, NodeTypeROIAlign, NodeTypeAlgutils});
}

bool isMaskProduct(INode &node) {
  node_value_t alg_type{};
  return node.m_node_def->get_nodedef_value("/alg_type", &alg_type) == KEPO_GRV_SOK &&
         alg_type.type == KEPO_ValueString && strcmp(alg_type.data.string, "matmul_with_yoloseg") == 0;
}

int32_t attach(INode &listener, INode &speaker, uint32_t command) {
  kepo_grv_listener_t record{command, &listener};
  return speaker.control(KEPO_GRV_NODE_ADD_LISTENER, &record);
}

// Tells a node the colour space of what a pre-processing node makes. An optional one may be refused.
int32_t passColourSpace(INode &preproc, INode &node, bool optional) {
  infer_name_type_t output{};
  if (preproc.control(KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO, &output) != KEPO_GRV_SOK) return -1;
  return node.control(GRV_NODE_SET_INPUT_CS_BY_NAME, &output) == KEPO_GRV_SOK || optional ? KEPO_GRV_SOK : -1;
}

}  // namespace

int32_t CSerialNet::createNodes() {
  std::vector<INode *> waiting;
  for (const Step &step : m_steps) waiting.push_back(step.node.get());
  for (int idle = 0; idle < kMaxIdlePasses;) {
    for (INode *const node : waiting) {
      node->m_batch_size = m_batch;
      const int32_t status = createNode(*node);
      if (status != KEPO_GRV_SOK) noteFault(*node);
      GRV_CHECK_SOK(status);
      if (!waitsForInputs(node->m_type)) node->m_created = 1;
    }
    const auto left = std::remove_if(waiting.begin(), waiting.end(), [](const INode *node) { return node->m_created; });
    idle = left == waiting.end() ? idle + 1 : 0;
    waiting.erase(left, waiting.end());
    if (waiting.empty()) return checkWriters();
  }
  for (const INode *const node : waiting) ALG_LOG_ERR("node %s never gets ready\n", node->m_name.c_str());
  noteFault(*waiting[0]);
  return -1;
}

// Of a node that can't be created. Where it has not noted the fault itself, it mostly misses a blob with a misspelt
// name. Networks bring their inputs along, and pictures come later.
void CSerialNet::noteFault(const INode &node) const {
  if (yra::loadFault()) return;
  const auto isMissing = [&](const std::string &blob) {
    return !m_workspace->find_buffer(blob)->matrixOf(node.m_name);
  };
  const auto missing = std::find_if(node.m_bottom_name.begin(), node.m_bottom_name.end(), isMissing);
  if (node.m_type == NodeTypePreproc || node.m_type == NodeTypeInference || missing == node.m_bottom_name.end()) {
    yra::noteLoadFault("the node \"%s\" can't be made as it is described", node.m_name.c_str());
  } else {
    yra::noteLoadFault("the node \"%s\" reads the blob \"%s\", which no node before it makes", node.m_name.c_str(),
                       missing->c_str());
  }
}

int32_t CSerialNet::createNode(INode &node) {
  switch (node.m_type) {
    case NodeTypePreproc:
      return createPreproc(node);
    case NodeTypeInference:
      return createInference(node);
    case NodeTypeYolo:
      return createDetector(node, yolo_set_rectify_params);
    case NodeTypeDetr:
      return createDetector(node, set_rectify_params);
    case NodeTypeVLFusionHead:
      return createDetector(node, KEPO_GRV_NODE_VLFUSION_SET_RECTIFY_PARAMS);
    case NodeTypeCustom:
      return createWithColourSpaces(node);
    case NodeTypeSTN:
      return createStn(node);
    case NodeTypePermute:
    case NodeTypeResultTransform:
      return createAfterProducers(node);
    case NodeTypeSplit:
    case NodeTypeRegister:
    case NodeTypeAlgutils:
      if (node.create() != KEPO_GRV_SOK) return -1;
      return node.m_created ? followDetectors(node) : KEPO_GRV_SOK;
    default:
      return node.create();
  }
}

int32_t CSerialNet::createPreproc(INode &node) {
  if (INode *const network = firstOf(m_graph->get_downstream_nodes(node.m_name, NodeTypeInference))) {
    char engine[64] = {};
    if (network->control(NODE_CMD_INFER_GET_INFER_NAME, engine) != KEPO_GRV_SOK) return -1;
    if (node.control(KEPO_GRV_NODE_SET_INFER_ENGINE, engine) != KEPO_GRV_SOK) return -1;
  }
  return node.create();
}

int32_t CSerialNet::createInference(INode &node) {
  const Names preprocs = m_graph->get_upstream_nodes(node.m_name, NodeTypePreproc, {NodeTypeInference, NodeTypeSTN});
  for (const std::string &name : preprocs) {
    INode &preproc = *nodeNamed(name);
    const bool feeds = !preproc.m_top_name.empty() && contains(node.m_bottom_name, preproc.m_top_name[0]);
    if (feeds && passColourSpace(preproc, node, true) != KEPO_GRV_SOK) return -1;
  }
  if (node.create() != KEPO_GRV_SOK) return -1;

  uint32_t depth[16] = {};
  if (node.control(KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH, depth) != KEPO_GRV_SOK) return -1;
  for (const std::string &name : preprocs) {
    if (nodeNamed(name)->control(KEPO_GRV_NODE_SET_DEPTH, depth) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// To place its boxes in the picture, a detector needs the size of the network's input and each run's geometry.
int32_t CSerialNet::createDetector(INode &node, uint32_t geometry_command) {
  INode *network = firstOf(m_graph->get_prev_nodes(node.m_name, NodeTypeInference));
  if (!network) network = firstOf(m_graph->get_upstream_nodes(node.m_name, NodeTypeInference));
  if (network) {
    kepo_grv_reso_t reso{};
    if (network->control(KEPO_GRV_NODE_INFER_GET_NET_RESO, &reso) != KEPO_GRV_SOK) return -1;
    if (node.control(KEPO_GRV_NODE_SET_NET_INPUT_SIZE, &reso) != KEPO_GRV_SOK) return -1;
  }
  return node.create() == KEPO_GRV_SOK ? listenToPreproc(node, geometry_command) : -1;
}

// A detector makes its output anew when the number of detections changes, and tells those that keep that matrix or one
// of its size. Each may make the input of the next, so they hear of it in the order in which the net could create them.
int32_t CSerialNet::followDetectors(INode &node) {
  const bool is_mask_product = node.m_type != NodeTypeSplit && isMaskProduct(node);
  if (node.m_type != NodeTypeSplit && !is_mask_product) return KEPO_GRV_SOK;
  for (const NodeType type : {NodeTypeYolo, NodeTypeDetr, NodeTypeVLFusionHead}) {
    for (const std::string &name : m_graph->get_upstream_nodes(node.m_name, type)) {
      if (attach(node, *nodeNamed(name), KEPO_GRV_NODE_INPUT_CHANGED) != KEPO_GRV_SOK) return -1;
    }
  }
  return node.m_type == NodeTypeAlgutils ? listenToPreproc(node, yolo_set_rectify_params) : KEPO_GRV_SOK;
}

// Whoever looks for a blob's matrix takes the one that is there. So beside a node that has made it, others may write
// the blob only in place; or all of them fill a reader's matrix.
int32_t CSerialNet::checkWriters() const {
  struct Writer {
    const INode *node;
    bool makes;
  };
  std::unordered_map<std::string, Writer> writers;
  for (const Step &step : m_steps) {
    const INode &node = *step.node;
    const register_node_share_t *const share = node.m_register_node_share;
    for (size_t i = 0; i < node.m_top_name.size(); ++i) {
      const std::string &top = node.m_top_name[i];
      const std::vector<Buffer::Entry> &entries = m_workspace->find_buffer(top)->entries;
      // Of a blob that it works on in place, a node may have a copy that it only reads.
      const bool makes = std::any_of(entries.begin(), entries.end(), [&](const Buffer::Entry &entry) {
        return entry.node_name == node.m_name && (!share || entry.matrix == share->output_blob[i]);
      });
      if (!makes && contains(node.m_bottom_name, top)) continue;
      const Writer &first = writers.emplace(top, Writer{&node, makes}).first->second;
      if (first.node == &node || (!makes && !first.makes)) continue;
      const std::string fault =
          "the nodes \"" + first.node->m_name + "\" and \"" + node.m_name + "\" both make the blob \"" + top + "\"";
      yra::noteLoadFault("%s", fault.c_str());
      ALG_LOG_ERR("%s\n", fault.c_str());
      return -1;
    }
  }
  return KEPO_GRV_SOK;
}

// These kinds shape their top after their bottom, and readers look for that top before the first run. Only a matrix
// that the caller is to bring cannot be waited for.
int32_t CSerialNet::createAfterProducers(INode &node) {
  const auto isAwaited = [&](const std::string &blob) {
    return !m_workspace->find_buffer(blob)->matrixOf(node.m_name) && !contains(m_graph->inputBlobNames(), blob);
  };
  if (std::any_of(node.m_bottom_name.begin(), node.m_bottom_name.end(), isAwaited)) return KEPO_GRV_SOK;
  node.m_created = 1;
  return node.create();
}

int32_t CSerialNet::createWithColourSpaces(INode &node) {
  for (const std::string &name : m_graph->get_upstream_nodes(node.m_name, NodeTypePreproc)) {
    if (passColourSpace(*nodeNamed(name), node, false) != KEPO_GRV_SOK) return -1;
  }
  return node.create();
}

int32_t CSerialNet::createStn(INode &node) {
  INode *const preproc = firstOf(m_graph->get_prev_nodes(node.m_name, NodeTypePreproc));
  return !preproc || passColourSpace(*preproc, node, true) == KEPO_GRV_SOK ? node.create() : -1;
}

int32_t CSerialNet::listenToPreproc(INode &node, uint32_t geometry_command) {
  INode *const preproc = firstOf(m_graph->get_upstream_nodes(node.m_name, NodeTypePreproc));
  return preproc ? attach(node, *preproc, geometry_command) : KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
