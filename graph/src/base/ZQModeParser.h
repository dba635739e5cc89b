// Loads a model container and makes definitions of the nodes that it describes.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "graph/src/base/ModelContainer.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/utils/Json.h"
#include "sdk/core/heap.h"

struct zqyra_utils_mem_hndl_s;

namespace KEPO::GRV {

// Only for what alloc_mem_cnn gave; a block whose head was overwritten stays taken.
int32_t free_mem_cnn(zqyra_utils_mem_hndl_s *memory, uint8_t *data);

// A network in platform memory, where the NPU runs it. In front of the data stands a grv_mem_extend_head_s.
struct CnnBlobFree {
  zqyra_utils_mem_hndl_s *memory;
  void operator()(uint8_t *data) const { free_mem_cnn(memory, data); }
};
using CnnBlob = std::unique_ptr<uint8_t, CnnBlobFree>;

CnnBlob alloc_mem_cnn(zqyra_utils_mem_hndl_s *memory, uint64_t length);

class IParser {
 public:
  using NodeDefs = std::vector<std::unique_ptr<INodeDef>>;

  virtual ~IParser() = default;
  // Appends a definition for each node, in the order of the description; the parser must outlive them. After a failure
  // some may be there.
  virtual int32_t parse(NodeDefs &node_defs, const RegisterMap &registered) = 0;
};

class ZQModelParser : public IParser {
 public:
  ZQModelParser();
  ~ZQModelParser() override;

  // Reads and checks the whole container: the file, or without one its image in memory. 0, or a negative status and
  // nothing is held.
  int32_t create(const char *model_file, const void *mem, uint64_t len, const char *key);
  int32_t parse(NodeDefs &node_defs, const RegisterMap &registered) override;

  // Forgets what only definitions need to know of the networks. The networks stay.
  int32_t releaseCnn();
  int32_t destroy();

  uint64_t fileLength() const { return m_file_length; }
  const std::string &cfgVersion() const { return m_cfg_version; }
  // In the order of the description; of two nodes with one name the map has the first.
  const std::vector<std::string> &get_node_names() const { return m_node_names; }
  const std::map<std::string, INodeDef *> &get_net_config_map() const { return m_node_map; }

 private:
  struct Text {
    yra::HeapArray<char> text;
    size_t size;
  };
  class Loader;

  int32_t load(const char *model_file, const void *mem, uint64_t len, const char *key);
  int32_t loadSection(Loader &loader, const model_sect_desc_t &section);
  int32_t loadNetwork(Loader &loader, const model_cnn_desc_t &descriptor);

  int32_t dumpSections() const;
  int32_t parseVersion(const Text &section);
  int32_t parseEngineVersions(const json::Value &engines);
  int32_t parseNode(const json::Value &node, int32_t id, NodeDefs &node_defs, const RegisterMap &registered);
  std::unique_ptr<INodeDef> CreatNodeDef(const std::string &type, const json::Value &node,
                                         const RegisterMap &registered) const;

  int32_t m_status = 0;
  uint64_t m_file_length = 0;
  std::vector<Text> m_version_sections;
  std::vector<Text> m_net_config_sections;
  std::vector<CnnBlob> m_networks;
  std::vector<CnnSection> m_cnn_sections;
  std::string m_cfg_version;
  std::map<std::string, std::string> m_engine_versions;
  std::vector<std::unique_ptr<json::Document>> m_net_configs;  // the definitions point into them
  std::vector<std::string> m_node_names;
  std::map<std::string, INodeDef *> m_node_map;
};

// "1.48.7": whether a description of this version can be read.
int32_t check_cfg_version(const std::string &version);

}  // namespace KEPO::GRV
