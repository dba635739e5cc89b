// The nodes that a net adds to those of its graph: convert nodes behind blobs that their readers keep in types of their
// own, and transpose nodes between the caller and the networks.
#include "graph/src/utils/log.h"

#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"

namespace KEPO::GRV {

namespace {

// Sends a list of one. The record lives on this stack, so it serves the node just for the length
// of the call.
int32_t tellType(INode &node, uint32_t command, const std::string &blob, int32_t type) {
  infer_name_type_t record{};
  setText(record.name, blob);
  record.value = type;
  infer_name_type_list_t list{&record, 1};
  return node.control(command, &list);
}

template <class Blob>
bool hasBlob(const std::vector<Blob> &blobs, const std::string &name) {
  return std::any_of(blobs.begin(), blobs.end(), [&](const Blob &each) { return each.name == name; });
}

}  // namespace

// The final order is input transposes, the convert node for the inputs, the graph's nodes with
// their convert nodes behind them, and the output transpose. Inputs are handled last because
// inserting at 0 would shift the positions that the loop counts in, and their transposes go in
// after the convert node so that they end up ahead of it.
int32_t CSerialNet::insert_data_convert_node() {
  NetworkEnds ends;
  for (size_t i = 0; i < m_steps.size(); ++i) {
    // Inserting at i + 1 puts the new node where the loop goes next, and this passes over it. With
    // steps A and B, a convert node behind A takes index 1 and B moves to 2.
    if (m_steps[i].inserted) continue;
    // The reference stays good when the steps move, because the node itself lives on the heap.
    INode &node = *m_steps[i].node;
    if (node.m_type == NodeTypeInference && collectEnds(node, ends) != KEPO_GRV_SOK) return -1;
    if (m_graph->get_next_nodes(node.m_name, NodeTypeInvaild).empty()) continue;
    if (insertConvert(i + 1, node.m_top_name) != KEPO_GRV_SOK) return -1;
  }
  if (!ends.outputs.empty() && insertOutputTranspose(ends) != KEPO_GRV_SOK) return -1;
  // The caller, too, fills only the first matrix of a blob.
  if (insertConvert(0, m_graph->inputBlobNames()) != KEPO_GRV_SOK) return -1;
  for (const NetworkBlob &input : ends.inputs) {
    if (insertInputTranspose(input) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// Not yet created; null when there is no such node.
INode *CSerialNet::insertNode(size_t index, std::unique_ptr<INodeDef> definition) {
  // The node is made from a bare pointer to its definition, so the definition moves into the same
  // step and lives as long as the node does. The batch must have been chosen by now, and the
  // caller still has to create the node.
  std::unique_ptr<INode> node = m_factory(definition.get(), m_graph, m_context, m_workspace);
  if (!node) return nullptr;
  node->m_batch_size = m_batch;
  return m_steps.insert(m_steps.begin() + index, {std::move(definition), std::move(node)})->node.get();
}

// For those of the blobs that have more than one matrix, if there are any.
int32_t CSerialNet::insertConvert(size_t index, const Names &candidates) {
  Names blobs;
  for (const std::string &blob : candidates) {
    buffer_info_t info;
    const int32_t ret = m_workspace->get_buffer_info(blob, &info);
    GRV_CHECK(0 == ret);
    // A blob has one matrix for each way its readers keep it. With a single matrix there is
    // nothing to hand on, so a blob with 2 gets into the convert node and one with 1 doesn't.
    if (info.node_names.size() > 1) blobs.push_back(blob);
  }
  if (blobs.empty()) return KEPO_GRV_SOK;

  // The position makes the name unique: the loop's positions only grow, and 0 is left for the
  // inputs. The blobs are both bottoms and tops, since data moves between matrices of the same
  // blob.
  const std::string name = "dataConvert_" + std::to_string(index);
  INode *const pnode =
      insertNode(index, std::make_unique<CDataConvertNodeDef>(NodeTypeDataConvert, name, blobs, blobs));
  GRV_CHECK_NOT_NULL(pnode);
  // The net's other nodes were created before this point, so an inserted one has to be created on
  // its own.
  GRV_CHECK_SOK(pnode->create());
  pnode->m_created = 1;
  return KEPO_GRV_SOK;
}

// Whether the caller reads this output of a network, and wants it in the plain form.
bool CSerialNet::wantsTranspose(const CInferenceNodeDef &network, const std::string &top) const {
  // The graph option turns this off for the whole graph. Otherwise the top must be an output of
  // the graph, not be listed in m_top_origin, and not be a top of a split node as well.
  const std::vector<int32_t> &options = m_graph->m_options;
  if (std::count(options.begin(), options.end(), KEPO_GRV_GRAPH_OPT_SET_CLOSE_OUTBLOB_TRANSPOSE) != 0) return false;
  if (contains(network.m_top_origin, top) || !contains(m_graph->outputBlobNames(), top)) return false;
  return std::none_of(m_steps.begin(), m_steps.end(), [&](const Step &step) {
    return step.node->m_type == NodeTypeSplit && contains(step.node->m_top_name, top);
  });
}

int32_t CSerialNet::collectEnds(INode &network, NetworkEnds &ends) const {
  BlobRecords json_bottoms, model_bottoms, json_tops, tensors;
  GRV_CHECK_SOK(json_bottoms.ask(network, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE));
  GRV_CHECK_SOK(model_bottoms.ask(network, NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE));
  GRV_CHECK_SOK(json_tops.ask(network, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE));

  for (const std::string &top : network.m_top_name) {
    if (!wantsTranspose(static_cast<const CInferenceNodeDef &>(*network.m_node_def), top)) continue;
    // Two networks may name the same blob, which must be transposed just once. The owner is the
    // last network with a wanted output: with networks A and B, the single transpose node is named
    // after B.
    if (!hasBlob(ends.outputs, top)) ends.outputs.push_back({top, json_tops.valueOf(top), -1});
    ends.output_owner = network.m_name;
  }
  for (const std::string &bottom : network.m_bottom_name) {
    const NetworkBlob input{bottom, json_bottoms.valueOf(bottom), model_bottoms.valueOf(bottom)};
    // A negative type means that the network gave no usable type for this bottom, so no transpose
    // is planned for it.
    if (input.json_type < 0 || input.model_type < 0) continue;
    GRV_CHECK_SOK(tensors.ask(network, NODE_CMD_INFER_GET_INPUT_CS_BY_NAME));
    const bool from_caller = tensors.valueOf(bottom) > 0 && contains(m_graph->inputBlobNames(), bottom);
    if (from_caller && !hasBlob(ends.inputs, bottom)) ends.inputs.push_back(input);
  }
  return KEPO_GRV_SOK;
}

// One node serves the outputs of all networks together. The suffixed buffers and the types must be
// in place before the node is created; the blob names stay the same on both sides, and the
// caller's form lives under the suffix.
int32_t CSerialNet::insertOutputTranspose(const NetworkEnds &ends) {
  const std::string name = ends.output_owner + "_out" + m_graph->transpose_suffix;
  Names blobs;
  for (const NetworkBlob &output : ends.outputs) {
    GRV_CHECK_SOK(makeBuffers({output.name + m_graph->transpose_suffix}));
    m_graph->record_out(output.name, name);
    blobs.push_back(output.name);
  }
  INode *const pnode =
      insertNode(m_steps.size(), std::make_unique<CTransposeNodeDef>(NodeTypeTranspose, name, blobs, blobs));
  GRV_CHECK_NOT_NULL(pnode);
  for (const NetworkBlob &output : ends.outputs) {
    GRV_CHECK_SOK(tellType(*pnode, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE, output.name, output.json_type));
  }
  return createTranspose(*pnode, output_renames);
}

// Unlike the outputs, each input gets a node of its own, placed at the front of the net.
int32_t CSerialNet::insertInputTranspose(const NetworkBlob &input) {
  const std::string name = input.name + "_in" + m_graph->transpose_suffix;
  GRV_CHECK_SOK(makeBuffers({input.name + m_graph->transpose_suffix}));
  m_graph->record_in(input.name, name);
  const Names blobs{input.name};
  INode *const pnode = insertNode(0, std::make_unique<CTransposeNodeDef>(NodeTypeTranspose, name, blobs, blobs));
  GRV_CHECK_NOT_NULL(pnode);
  pnode->m_output_side = 0;
  GRV_CHECK_SOK(tellType(*pnode, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE, input.name, input.json_type));
  // A refused model type is logged and the build goes on, while a refused json type above ends it.
  if (tellType(*pnode, NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE, input.name, input.model_type) != KEPO_GRV_SOK) {
    ALG_LOG_WARN("%s\n", "KEPO_GRV_SOK == ret");
  }
  return createTranspose(*pnode, input_renames);
}

// Only blobs for which the node reports an inner name are renamed. The others keep their own name,
// and openEnds then gives the caller the original buffer.
int32_t CSerialNet::createTranspose(INode &node, std::unordered_map<std::string, std::string> &renames) {
  GRV_CHECK_SOK(node.create());
  for (const std::string &blob : node.m_top_name) {
    transpose_inner_name_t inner{};
    setText(inner.name, blob);
    GRV_CHECK_SOK(node.control(NODE_CMD_TRANSPOSE_GET_INNER_NAME, &inner));
    if (inner.found) renames[blob] = blob + m_graph->transpose_suffix;  // the record's text may be cut
  }
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
