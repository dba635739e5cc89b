// What stands behind the handle of an engine.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "graph/include/inner/core/Engine.h"

namespace KEPO::GRV {

class CSerialNet;
class CWorkspace;

// Functions return 0, or -1 with the reason in the log. Those of a frame (setting inputs, running, reading results)
// allocate nothing once they have been through it.
class CEngine {
 public:
  CEngine();
  ~CEngine();
  CEngine(const CEngine &) = delete;
  CEngine &operator=(const CEngine &) = delete;

  // Once. After a failure the engine can only be destroyed.
  int32_t create(IGraph *graph, Context *context, NodeFactory factory);
  int32_t destroy();

  uint32_t batchSize() const { return m_batch_size; }
  CSerialNet &net() const { return *m_pNet; }

  int32_t set_input(const char *blob_name, kepo_matrix_t in_data);
  int32_t set_input(const char *blob_name, const kepo_image_t *images, int32_t num);
  // Refuses, without a line, an input of two matrices.
  int32_t get_input(const char *blob_name, kepo_matrix_t &matrix);
  // num: the array's length, at least 1, then the number of handles stored.
  int32_t get_all_input(const char *blob_name, kepo_matrix_t *matrices, uint32_t &num);
  int32_t get_input(const char *blob_name, kepo_image_t *images, uint32_t &num);
  int32_t get_output(const char *blob_name, uint32_t &type, kepo_matrix_t &matrix);

  int32_t run();
  int32_t control(const char *node_name, uint32_t command, void *param);
  int32_t stageRunConfig(const char *input_blob_name, int32_t reset);

 private:
  // Where a blob enters or leaves the net.
  struct Port {
    std::string blob;
    std::string exact;                  // the graph's first node that reads it, or writes it
    std::string node;                   // the same, or the transpose node that stands between that and the caller
    std::string outer;                  // the blob on the caller's side of `node`
    bool open = false;                  // one of the graph's inputs or outputs
    std::vector<std::string> networks;  // further ones that read its first matrix; others get a converted copy

    bool transposed() const { return node != exact; }
  };
  using Ports = std::map<std::string, Port, std::less<>>;

  Ports findPorts(bool inputs) const;
  static const Port *find(const Ports &ports, std::string_view blob_name);
  static const Port *findOpen(const Ports &ports, const char *blob_name);

  IGraph *m_graph = nullptr;     // set when the engine counts as its user
  Context *m_context = nullptr;  // a copy of the caller's
  std::unique_ptr<CWorkspace> m_pWs;
  std::unique_ptr<CSerialNet> m_pNet;
  uint32_t m_batch_size = 0;
  Ports m_inputs;
  Ports m_outputs;
};

}  // namespace KEPO::GRV
