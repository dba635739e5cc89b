// The blobs of an engine, and the handles that its nodes work with.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "graph/include/inner/core/Buffer.h"

struct zqyra_utils_mem_hndl_s;

namespace KEPO::GRV {

class Context;
class INode;

struct buffer_info_t {
  std::string name;
  std::vector<std::string> node_names;  // one for each matrix
  std::vector<kepo_matrix_t> matrices;
};

// Holds handles and owns none: a matrix or image must live as long as it stands for a blob. Functions return 0, or -1
// with the reason in the log.
class CWorkspace {
 public:
  // Without its handles the status is -1, and the workspace of no use.
  CWorkspace(const std::string &graph_name, Context *context);
  ~CWorkspace();
  CWorkspace(const CWorkspace &) = delete;
  CWorkspace &operator=(const CWorkspace &) = delete;

  int32_t status() const { return m_status; }
  zqyra_utils_mem_hndl_s *memHandle() const { return m_hMem; }
  void *utilsHandle() const { return m_hUtils; }

  // Makes an empty buffer; no failure when there is one.
  int32_t init_buffer(const std::string &blob_name);
  // Null with a line in the log, or without one.
  Buffer *get_buffer(const std::string &blob_name);
  Buffer *find_buffer(const std::string &blob_name);

  // A node's second writing replaces its first.
  int32_t set_buffer_matrix(const std::string &blob_name, const std::string &node_name, kepo_matrix_t matrix);
  int32_t set_buffer_image(const std::string &blob_name, const std::string &node_name, const kepo_image_t *images,
                           size_t num);
  // For a node that has an entry.
  int32_t set_buffer_secondary_matrix(const std::string &blob_name, const std::string &node_name, kepo_matrix_t matrix);

  // As the node sees the blob.
  int32_t get_buffer_matrix(const std::string &blob_name, const std::string &node_name, kepo_matrix_t &matrix);
  int32_t get_buffer_image(const std::string &blob_name, const std::string &node_name,
                           std::vector<kepo_image_t> &images);
  // Without a copy: null, or the buffer's own list until the next writing.
  const std::vector<kepo_image_t> *get_buffer_image(const std::string &blob_name, const std::string &node_name);
  int32_t get_buffer_secondary_matrix(const std::string &blob_name, const std::string &node_name,
                                      kepo_matrix_t &matrix);
  // Copies; a node that runs takes get_buffer.
  int32_t get_buffer_info(const std::string &blob_name, buffer_info_t *info);

  // Further inputs of a network that a node behind it fills, by name.
  int32_t set_attr_matrix(const std::string &attr_name, kepo_matrix_t matrix);
  int32_t get_attr_matrix(const std::string &attr_name, kepo_matrix_t &matrix);

  // Write a node's blobs to files.
  void dump_node_bottoms(const INode &node, const std::string &dump_path, uint32_t index, uint32_t format,
                         const std::string &suffix, const std::string &tag);
  void dump_node_tops(const INode &node, const std::string &dump_path, uint32_t index, uint32_t format,
                      const std::string &suffix, const std::string &tag);

 private:
  int32_t m_status = 0;
  std::map<std::string, std::unique_ptr<Buffer>> m_buffers;
  std::map<std::string, kepo_matrix_t> m_attr_matrices;
  zqyra_utils_mem_hndl_s *m_hMem = nullptr;
  void *m_hUtils = nullptr;
};

}  // namespace KEPO::GRV
