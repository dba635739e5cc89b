// What runs the nodes of a graph.
#pragma once

#include <cstdint>
#include <string>

namespace KEPO::GRV {

class Context;
class CWorkspace;
class IGraph;

class INetBase {
 public:
  virtual ~INetBase() = default;
  virtual int32_t run() = 0;
  // Logs, and on request writes to a file, what the nodes have cost.
  virtual void profile() = 0;
  // One of kepo_grv_node_cmd_e; null name: to the net.
  virtual int32_t control(const char *node_name, uint32_t command, void *param) = 0;

 protected:
  std::string m_name;  // the graph's
};

}  // namespace KEPO::GRV
