// The net that runs a graph's nodes one after the other. One thread at a time uses it.
//
//   Net.cpp          making and running it
//   NetRules.cpp     its batch, break points and stages
//   NetSetup.cpp     what nodes must know of each other, and their creation
//   NetInsert.cpp    the convert and transpose nodes that it adds
//   NetControl.cpp   commands
//   NetProfile.cpp   what the nodes cost
//   NetDebug.cpp     a caller's own inputs for a node
//   NetNodeInfo.cpp  the file that describes the nodes
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "graph/include/inner/core/Net.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/core/NetRules.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

class Buffer;
struct NodeProfile;

class CSerialNet : public INetBase {
 public:
  // All three outlive the net. After a failure the status is -1, and the net can only be destroyed.
  CSerialNet(IGraph *graph, Context *context, CWorkspace *workspace, NodeFactory factory);
  ~CSerialNet() override;
  CSerialNet(const CSerialNet &) = delete;
  CSerialNet &operator=(const CSerialNet &) = delete;

  int32_t status() const { return m_status; }
  uint32_t batch() const { return m_batch; }
  // In the order of a run, with the inserted nodes.
  std::vector<std::string> node_names() const;

  int32_t run() override;
  void profile() override;
  int32_t control(const char *node_name, uint32_t command, void *param) override;

  // Break points and stages end each other. Null: runs are whole again.
  int32_t add_break_point(const char *node_name);
  void setStage(const char *input_blob_name, bool reset);
  const Stages &stages() const { return m_stages; }

 private:
  using Names = std::vector<std::string>;

  struct Step {
    std::unique_ptr<INodeDef> inserted;  // the definition of a node that the graph doesn't have
    std::unique_ptr<INode> node;
    uint64_t node_latency_us = 0;  // sums over the profile's runs
    uint64_t node_cpu_ns = 0;
  };

  // A matrix that the caller fills or reads.
  struct OpenEnd {
    const Buffer *buffer;
    std::string node_name;
  };

  // A blob on its way between the caller and a network, with its element types; -1: none.
  struct NetworkBlob {
    std::string name;
    int32_t json_type;
    int32_t model_type;
  };
  struct NetworkEnds {
    std::vector<NetworkBlob> inputs;
    std::vector<NetworkBlob> outputs;
    std::string output_owner;  // the last network that has one
  };

  struct Profile {
    bool profile_switch = false;
    bool profile_save = true;
    bool profile_not_cover_switch = false;
    int32_t profile_count = 0;  // runs of a window
    int32_t run_count = 0;      // of this window
    int64_t run_batch_sum = 0;
    uint32_t profile_file_index = 0;
    uint32_t saved_log_level = 0;
  };

  struct Dumps {
    enum : uint32_t { TOPS = 0, BOTTOMS = 1, BOTH = 2 };
    bool node_dump_switch = false;
    int32_t dump_count = -1;  // node runs still to dump; less than 0: all
    uint32_t dump_format = 0;
    uint32_t dump_direction = TOPS;
    std::string dump_tag;

    bool wanted(uint32_t side) const {
      return node_dump_switch && dump_count != 0 && (dump_direction == side || dump_direction == BOTH);
    }
  };

  // Net.cpp
  void readSwitches();
  int32_t build();
  int32_t makeBuffers(const Names &blobs);
  int32_t chooseBatch();
  std::vector<OpenEnd> openEnds(bool inputs) const;
  INode *nodeNamed(std::string_view name) const;
  static bool synchronise(const std::vector<OpenEnd> &ends);
  bool runNodes();
  bool admit(uint32_t index);
  int32_t runNode(uint32_t index);

  // NetSetup.cpp
  int32_t createNodes();
  int32_t createNode(INode &node);
  void noteFault(const INode &node) const;
  int32_t createPreproc(INode &node);
  int32_t createInference(INode &node);
  int32_t createDetector(INode &node, uint32_t geometry_command);
  int32_t followDetectors(INode &node);
  int32_t checkWriters() const;
  int32_t createAfterProducers(INode &node);
  int32_t createWithColourSpaces(INode &node);
  int32_t createStn(INode &node);
  int32_t listenToPreproc(INode &node, uint32_t geometry_command);
  INode *firstOf(const Names &names) const { return names.empty() ? nullptr : nodeNamed(names[0]); }

  // NetInsert.cpp
  int32_t insert_data_convert_node();
  INode *insertNode(size_t index, std::unique_ptr<INodeDef> definition);
  int32_t insertConvert(size_t index, const Names &candidates);
  int32_t collectEnds(INode &network, NetworkEnds &ends) const;
  bool wantsTranspose(const CInferenceNodeDef &network, const std::string &top) const;
  int32_t insertOutputTranspose(const NetworkEnds &ends);
  int32_t insertInputTranspose(const NetworkBlob &input);
  int32_t createTranspose(INode &node, std::unordered_map<std::string, std::string> &renames);

  // NetControl.cpp
  int32_t controlNet(uint32_t command, void *param);
  int32_t setDumpSwitch(const kepo_grv_dump_switch_t *pParam);
  int32_t getName(infer_name_type_t *pParam) const;
  int32_t isPreprocInput(infer_name_type_t *pParam) const;
  int32_t checkSizes() const;

  // NetProfile.cpp
  void beginProfiledRun();
  int32_t runTimed(Step &step);
  void endProfiledRun();
  void resetWindow();
  int32_t bottomBatch() const;
  NodeProfile profileOf(uint32_t index) const;
  int32_t getMemInfo(kepo_grv_meminfo_t *pOutInfo) const;
  int32_t getPerfInfo(kepo_grv_perfinfo_t *pOutInfo) const;
  int32_t setPerfSwitch(const kepo_grv_perf_switch_t *pParam);

  // NetNodeInfo.cpp
  int32_t dump_node_info() const;

  IGraph *const m_graph;
  Context *const m_context;
  CWorkspace *const m_workspace;
  const NodeFactory m_factory;

  int32_t m_status = 0;
  uint32_t m_batch = 0;
  std::vector<Step> m_steps;

  // The graph's blobs, and those that the caller sees in their place where a transpose node makes a copy.
  std::unordered_map<std::string, std::string> input_renames;
  std::unordered_map<std::string, std::string> output_renames;
  std::vector<OpenEnd> m_inputs;
  std::vector<OpenEnd> m_outputs;

  RunRanges m_ranges;
  Stages m_stages;
  Profile m_profile;
  Dumps m_dumps;
  std::string m_dump_path;
};

// Null, with the reason in the log, when the net can't be built.
std::unique_ptr<CSerialNet> CreateNet(IGraph *graph, Context *context, CWorkspace *workspace,
                                      NodeFactory factory = ConstructNode);

}  // namespace KEPO::GRV
