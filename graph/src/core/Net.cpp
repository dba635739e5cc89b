// Making a serial net, and running it.
#include "graph/src/utils/log.h"

#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NetDebug.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"
#include "graph/src/utils/Env.h"
#include "sdk/core/load_fault.h"

namespace KEPO::GRV {

// A constructor can't return a status, so the outcome of the build waits in the net and is asked
// for here. A net whose build failed is destroyed on return, and the caller gets null.
std::unique_ptr<CSerialNet> CreateNet(IGraph *graph, Context *context, CWorkspace *workspace, NodeFactory factory) {
  auto net = std::make_unique<CSerialNet>(graph, context, workspace, factory);
  if (net->status() == 0) return net;
  ALG_LOG_ERR("new CSerialNet failed!!!! \n");
  return nullptr;
}

// The switches are read before the build, because the build already consults the profile switch
// and, for the node description, the dump path.
CSerialNet::CSerialNet(IGraph *graph, Context *context, CWorkspace *workspace, NodeFactory factory)
    : m_graph(graph), m_context(context), m_workspace(workspace), m_factory(factory) {
  m_name = graph->get_graph_name();
  ALG_LOG_INFO("Constructing CSerialNet %s.\n", m_name.c_str());
  readSwitches();
  m_status = guarded([this] { return build(); });
}

// Debug matrices carry their node's memory handle, so they are dropped while the node still
// exists. A step that was inserted also owns its node's definition; resetting just the node here
// lets the definition outlive it.
CSerialNet::~CSerialNet() {
  for (Step &step : m_steps) {
    dropDebugBottoms(*step.node);
    step.node.reset();
  }
  m_graph->forgetInserted();
}

void CSerialNet::readSwitches() {
  // An empty name chooses whatever net this is. With the name "b", net "b" can be profiled and net
  // "a" can't, even when the profile switch is on.
  const std::string profile_choose_name = get_env_profile_choose_name();
  const bool chosen = profile_choose_name.empty() || profile_choose_name == m_name;
  m_profile.profile_switch = chosen && get_env_profile_switch() != 0;
  m_profile.profile_save = get_env_profile_save_off() == 0;
  m_profile.profile_not_cover_switch = get_env_profile_not_cover_switch() != 0;
  m_profile.profile_count = get_env_profile_count();
  m_profile.saved_log_level = ZQYRA_ALG_Log_GetModuleLevel(ALG_LOG_TAG);

  m_dumps.node_dump_switch = get_env_node_dump_switch() != 0;
  m_dumps.dump_format = static_cast<uint32_t>(get_env_node_dump_format());
  m_dumps.dump_direction = static_cast<uint32_t>(get_env_node_dump_direction());
  m_dump_path = get_env_dump_path();
}

// The order matters: buffers exist before the factory gets the workspace, the batch is settled
// before nodes are created, and convert and transpose nodes come after that because they depend on
// what the created nodes report. The open ends are looked up last, since inserting transpose nodes
// fills the rename maps that openEnds reads.
int32_t CSerialNet::build() {
  for (const INodeDef *const definition : m_graph->nodeDefs()) {
    GRV_CHECK_TEXT(makeBuffers(definition->m_bottom) == 0 && makeBuffers(definition->m_top) == 0,
                   "ret == KEPO_GRV_SOK");
  }
  for (INodeDef *const definition : m_graph->nodeDefs()) {
    std::unique_ptr<INode> pnode = m_factory(definition, m_graph, m_context, m_workspace);
    GRV_CHECK(pnode != NULL);
    m_steps.push_back({nullptr, std::move(pnode)});
  }
  if (chooseBatch() != KEPO_GRV_SOK || createNodes() != KEPO_GRV_SOK) return -1;
  GRV_CHECK_SOK(insert_data_convert_node());
  m_inputs = openEnds(true);
  m_outputs = openEnds(false);

  if (m_profile.profile_switch) CSerialNet::profile();
  // The result is not passed on, so a net whose description can't be written still builds.
  if (get_env_node_info_dump_switch() != 0) dump_node_info();
  return KEPO_GRV_SOK;
}

// One node's top is often another's bottom. Looking for the buffer first means that the second
// mention of a blob keeps the buffer made for the first.
int32_t CSerialNet::makeBuffers(const Names &blobs) {
  for (const std::string &blob : blobs) {
    if (!m_workspace->find_buffer(blob) && m_workspace->init_buffer(blob) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// The first network leads: it runs at the net's batch, and the others at their own.
int32_t CSerialNet::chooseBatch() {
  // Without a network there is no leader, and model_batch stays 0 when it goes to netBatch.
  const auto leader = std::find_if(m_steps.begin(), m_steps.end(),
                                   [](const Step &step) { return step.node->m_type == NodeTypeInference; });
  int32_t model_batch = 0;
  if (leader != m_steps.end()) {
    leader->node->m_batch_leader = true;
    model_batch = static_cast<const CInferenceNodeDef *>(leader->node->m_node_def)->m_batch_size;
  }
  const auto platform_batch = static_cast<int32_t>(m_context->m_platform_config.batch_size);
  const std::optional<uint32_t> batch = netBatch(model_batch, platform_batch);
  // An empty result means that the two batches don't agree, and the net is refused. The reason
  // goes both to the log and to the load fault.
  if (!batch) {
    ALG_LOG_ERR("batch(%d) of platform config should be less than batch(%d) of json config\n", platform_batch,
                model_batch);
    yra::noteLoadFault("\"batch_size\" is %d, but the model's \"batchsize\" allows at most %d", platform_batch,
                       model_batch);
    return -1;
  }
  m_batch = *batch;
  return KEPO_GRV_SOK;
}

// A blob that has a transpose node is renamed: its caller works on the buffer with the suffix, not
// on the one the networks use. The node name is still looked up under the blob's own name.
std::vector<CSerialNet::OpenEnd> CSerialNet::openEnds(bool inputs) const {
  const auto &renames = inputs ? input_renames : output_renames;
  std::vector<OpenEnd> ends;
  for (const std::string &blob : inputs ? m_graph->inputBlobNames() : m_graph->outputBlobNames()) {
    const auto renamed = renames.find(blob);
    ends.push_back({m_workspace->find_buffer(renamed == renames.end() ? blob : renamed->second),
                    m_graph->get_node_name_by_blob(blob, inputs, false)});
  }
  return ends;
}

// Inserted nodes are included, so position i in the result is step i. Run ranges count in the same
// positions.
std::vector<std::string> CSerialNet::node_names() const {
  Names names;
  for (const Step &step : m_steps) names.push_back(step.node->m_name);
  return names;
}

// The net keeps ownership of the node; null means that no step has this name.
INode *CSerialNet::nodeNamed(std::string_view name) const {
  const auto found =
      std::find_if(m_steps.begin(), m_steps.end(), [=](const Step &step) { return step.node->m_name == name; });
  return found == m_steps.end() ? nullptr : found->node.get();
}

int32_t CSerialNet::run() {
  if (m_profile.profile_switch) beginProfiledRun();
  // The chain stops at the first failure: inputs that can't be synchronised keep the nodes from
  // running, and a failed node leaves the outputs unannounced.
  if (!synchronise(m_inputs) || !runNodes() || !synchronise(m_outputs)) {
    ALG_LOG_ERR("GRV runtime failure\n");
    return -1;
  }
  if (m_stages.stage_run_switch) m_stages.endRun();
  if (m_profile.profile_switch) endProfiledRun();
  return KEPO_GRV_SOK;
}

// Callers write inputs and read results through plain addresses, so the net announces that for them.
bool CSerialNet::synchronise(const std::vector<OpenEnd> &ends) {
  // An end without a matrix counts as done, and so does an empty list.
  return std::all_of(ends.begin(), ends.end(), [](const OpenEnd &end) {
    const kepo_matrix_t matrix = end.buffer->matrixOf(end.node_name);
    return !matrix || KEPO_Matrix_ReadWrite(matrix) == 0;
  });
}

bool CSerialNet::runNodes() {
  for (uint32_t i = 0; i < m_steps.size(); ++i) {
    // A node that isn't admitted counts as 0, so the loop goes on to the next. A result of 1 from
    // a node ends the run early but still as a success; another nonzero result is a failure.
    const int32_t result = admit(i) ? runNode(i) : 0;
    if (result != 0) return result == 1;
  }
  return true;
}

// Whether this run executes the node.
bool CSerialNet::admit(uint32_t index) {
  if (!m_stages.stage_run_switch) {
    // The answer is taken before the ranges advance, or the last node would be judged by the next
    // run's range. With 5 steps, asking about index 4 moves the net on to its next range.
    const bool inside = m_ranges.holds(index);
    if (index + 1 == m_steps.size()) m_ranges.advance();
    return inside;
  }
  const Step &step = m_steps[index];
  // An inserted node hands each blob on by itself: one network that has never run must not hold up the others' results.
  if (step.inserted) return m_stages.anyFresh(step.node->m_bottom_name);
  return m_stages.admit(step.node->m_bottom_name, step.node->m_top_name);
}

int32_t CSerialNet::runNode(uint32_t index) {
  Step &step = m_steps[index];
  INode &node = *step.node;
  // Debug inputs go in before the bottoms are dumped, so the dump shows what the node really
  // reads.
  if (fill_debug_bottom_matrix(node) != KEPO_GRV_SOK) return -1;
  if (m_dumps.wanted(Dumps::BOTTOMS)) {
    m_workspace->dump_node_bottoms(node, m_dump_path, index, m_dumps.dump_format, m_graph->transpose_suffix,
                                   m_dumps.dump_tag);
  }
  const int32_t result = m_profile.profile_switch ? runTimed(step) : node.run();
  if (result != 0 && result != 1) return -1;
  if (m_dumps.wanted(Dumps::TOPS)) {
    m_workspace->dump_node_tops(node, m_dump_path, index, m_dumps.dump_format, m_graph->transpose_suffix,
                                m_dumps.dump_tag);
  }
  // The count falls once for each node that ran, not once for each run: a count of 3 is used up by
  // three executed nodes. Skipped and failed nodes don't lower it.
  if (m_dumps.node_dump_switch && m_dumps.dump_count > 0) --m_dumps.dump_count;
  return result;
}

// Null turns stage runs off and leaves the blob marks as they are. Otherwise the named input is
// marked fresh beside earlier marks, so calls for "a" and then "b" leave both marked until
// something else changes them.
void CSerialNet::setStage(const char *input_blob_name, bool reset) {
  m_stages.stage_run_switch = input_blob_name != nullptr;
  if (!input_blob_name) {
    ALG_LOG_INFO("stage_run_switch is false\n");
    return;
  }
  ALG_LOG_INFO("====> stageRunConfig %s\n", input_blob_name);
  // Stages and break points exclude each other, as admit follows one or the other; add_break_point
  // clears the stage switch in return.
  m_ranges = {};
  m_stages.stage_reset = reset;
  for (const std::string &blob : m_graph->inputBlobNames()) {
    if (blob == input_blob_name) m_stages.blob_status[blob] = Stages::FRESH;
  }
}

// Null removes the break points. An unknown name is refused before the ranges are touched, so the
// earlier ones stay in force.
int32_t CSerialNet::add_break_point(const char *node_name) {
  if (!node_name) {
    m_ranges = {};
    ALG_LOG_INFO("delete breakPoint\n");
    return KEPO_GRV_SOK;
  }
  if (!nodeNamed(node_name)) {
    ALG_LOG_ERR("node_name:%s is not in the model nodename list\n", node_name);
    return -1;
  }
  // The earlier names are carried over, and the ranges are worked out again from the whole list.
  Names break_points = m_ranges.break_points;
  break_points.push_back(node_name);
  m_ranges = runRanges(node_names(), break_points);
  m_stages.stage_run_switch = false;

  const auto &[names, starts, ends, index] = m_ranges;
  for (size_t k = 0; k < names.size(); ++k) {
    ALG_LOG_INFO("====> break_point[%d]:%s  run range [%u, %u)\n", static_cast<int>(k), names[k].c_str(), starts[k],
                 ends[k]);
  }
  // The ranges outnumber the break points: the last one covers what is left, and so has no name to
  // log. An end is exclusive, so [2, 5) runs steps 2, 3 and 4.
  ALG_LOG_INFO("====> break_point left  run range [%u, %u)\n", starts.back(), ends.back());
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
