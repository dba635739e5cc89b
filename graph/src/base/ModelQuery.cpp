#include "graph/src/utils/log.h"

#include "graph/src/base/ModelQuery.h"

#include <rapidjson/document.h>
#include <rapidjson/pointer.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <algorithm>
#include <cstring>

#include "graph/src/base/ModelContainer.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/core/NodeDef.h"
#include "sdk/core/heap.h"

namespace KEPO::GRV {

namespace {

// A kind of section, as the log calls it and its file.
struct SectionKind {
  uint32_t type;
  const char *name;
  const char *file;
};
constexpr SectionKind kVersion = {MODEL_SECT_VERSION, "version", "Version"};
constexpr SectionKind kNodes = {MODEL_SECT_NET_CONFIG, "node", "node"};

int32_t parseSection(ModelSource &source, const model_sect_desc_t &section, const char *key, const SectionKind &kind,
                     rapidjson::Document &document) {
  const auto size = static_cast<uint64_t>(section.size);
  const uint64_t there = source.size() - std::min(section.offset(), source.size());
  if (size > there) {
    ALG_LOG_ERR("fread %s section size error. need:%lld, actual:%lld\n", kind.name, static_cast<long long>(size),
                static_cast<long long>(there));
    return -1;
  }
  const ModelKey model_key(key);
  if (!model_key.complete()) {
    ALG_LOG_ERR("the key is shorter than %d bytes\n", static_cast<int>(kModelKeySize));
    return -1;
  }
  const yra::HeapArray<char> text = yra::heapArray<char>(size);
  if (!text) {
    ALG_LOG_ERR("malloc %s section memory fail\n", kind.name);
    return -1;
  }
  if (source.read(section.offset(), size, text.get()) != 0) return -1;
  model_key.apply(text.get(), size, section.offset());
  const int32_t error = parseJson(text.get(), size, document);
  if (error != 0) ALG_LOG_ERR("in Model %s.json Parser error : %d\n", kind.file, error);
  return error == 0 ? 0 : -1;
}

int32_t read(const char *model_file, const char *key, const SectionKind &kind, rapidjson::Document &document) {
  ModelSource source;
  model_header_t header;
  if (source.openFile(model_file) != 0) return -1;
  if (source.read(0, sizeof header, &header) != 0) {
    ALG_LOG_ERR("fread head size error. \n");
    return -1;
  }
  if (check_model_header(header) != 0 || header.totalSize() > source.size()) {
    ALG_LOG_ERR("model header check failed\n");
    return -1;
  }
  const model_sect_desc_t *const begin = header.sect_descs;
  const model_sect_desc_t *const end = begin + header.num_sects;
  const model_sect_desc_t *const section =
      std::find_if(begin, end, [&](const model_sect_desc_t &each) { return each.type == kind.type; });
  if (section != end) return parseSection(source, *section, key, kind, document);
  ALG_LOG_ERR("can't find %s desc, maybe the model file is destroyed\n", kind.name);
  return -1;
}

// The first node that fits; null when there is none.
template <class Fits>
const rapidjson::Value *findNode(const rapidjson::Document &nodes, Fits fits) {
  for (rapidjson::SizeType i = 0; nodes.IsArray() && i < nodes.Size(); ++i) {
    std::string name;
    std::string type;
    if (UtilsFunc().get_value(nodes[i], "name", name) != KEPO_GRV_SOK) {
      ALG_LOG_ERR("in Model Cofig.json have no name, node id:%d\n", i);
    } else if (UtilsFunc().get_value(nodes[i], "type", type) != KEPO_GRV_SOK) {
      ALG_LOG_ERR("in Model Config.json have no type, node id:%d\n", i);
    } else if (fits(name, findNodeType(type))) {
      return &nodes[i];
    }
  }
  return nullptr;
}

int32_t copyText(const char *text, size_t length, char *buffer, uint32_t len) {
  if (length + 1 > len) return -1;
  memcpy(buffer, text, length);
  buffer[length] = 0;
  return 0;
}

// Values are written level by level on the stack, so there is an end to their depth.
class JsonWriter : public rapidjson::Writer<rapidjson::StringBuffer> {
 public:
  using Writer::Writer;
  bool StartObject() { return ++depth_ <= kMaxDepth && Writer::StartObject(); }
  bool StartArray() { return ++depth_ <= kMaxDepth && Writer::StartArray(); }
  bool EndObject(rapidjson::SizeType count) { return --depth_, Writer::EndObject(count); }
  bool EndArray(rapidjson::SizeType count) { return --depth_, Writer::EndArray(count); }

 private:
  static constexpr int kMaxDepth = 1000;
  int depth_ = 0;
};

}  // namespace

int32_t getModelAlgVersion(const char *model_file, const char *key, char *buffer, uint32_t len) {
  rapidjson::Document document;
  if (read(model_file, key, kVersion, document) != 0) return -1;
  std::string version;
  if (UtilsFunc().get_value(document, "version_alg", version) != KEPO_GRV_SOK) {
    ALG_LOG_ERR("Warror: Have no 'version_alg' key \n");
    return -1;
  }
  if (copyText(version.data(), version.size(), buffer, len) == 0) return 0;
  ALG_LOG_ERR("version string length is %d while buffer only has %d bytes\n", static_cast<int>(version.size() + 1),
              len);
  return -1;
}

int32_t getModelNodeValue(const char *model_file, const char *key, const char *node_name, const char *value_key,
                          node_value_t *value) {
  rapidjson::Document nodes;
  if (read(model_file, key, kNodes, nodes) != 0) return -1;
  const rapidjson::Value *const node =
      findNode(nodes, [&](const std::string &name, NodeType) { return name == node_name; });
  if (!node) return 0;
  CConstantsNodeDef node_def(*node);
  if (node_def.m_error_code < 0) {
    ALG_LOG_ERR("creat NodeDef fail m_error_code:%d", node_def.m_error_code);
    return -1;
  }
  if (node_def.m_type != NodeTypeConstants) {
    printf("unsupport get this node value. now only support Constants node.\n");
    return 0;
  }
  if (const int32_t status = node_def.get_nodedef_value(value_key, value)) return status;
  node_def.handOverValues();
  copyStrings(value);
  return 0;
}

int32_t getModelNodeJsonStr(const char *model_file, const char *key, const char *node_name, const char *pointer,
                            char *buffer, uint32_t len) {
  rapidjson::Document nodes;
  if (read(model_file, key, kNodes, nodes) != 0) return -1;
  const rapidjson::Value *const node = findNode(
      nodes, [&](const std::string &name, NodeType type) { return type == NodeTypeConstants && name == node_name; });
  if (!node) return -1;
  const rapidjson::Value none;
  const auto param = node->FindMember("param");
  const rapidjson::Value *value = param == node->MemberEnd() ? &none : &param->value;
  if (strcmp(pointer, "/") != 0) {
    const rapidjson::Pointer path(pointer);
    value = path.IsValid() ? path.Get(*value) : nullptr;
  }
  rapidjson::StringBuffer text;
  JsonWriter writer(text);
  if (!value || !value->Accept(writer)) return -1;
  return copyText(text.GetString(), text.GetSize(), buffer, len);
}

}  // namespace KEPO::GRV
