/*
 * Answers single questions about a model file: the text under "version_alg", a value of a
 * Constants node, or that node's parameters as JSON. Each public function goes through ask, which
 * opens a ModelFile, has its header checked and hands it to the matching query. The query lets
 * ModelFile read, descramble and parse one section into a document of its own. That document ends
 * with the query, so answers are copied out before it returns. The checksums in the header are not
 * compared here.
 */
#include "graph/src/utils/log.h"

#include "graph/src/base/ModelQuery.h"

#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <algorithm>
#include <cstring>

#include "graph/src/base/ModelContainer.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/utils/Json.h"
#include "sdk/core/heap.h"

namespace KEPO::GRV {

namespace {

// The header of a model file, and single sections of it.
class ModelFile {
 public:
  // Has to succeed before anything else is called, because header_ has no value until then and the
  // other methods take their descriptors from it.
  int32_t open(const char *path) {
    if (source_.openFile(path) != 0) return -1;
    GRV_CHECK_TEXT(source_.size() > 0, "file size is null");
    GRV_CHECK_TEXT(source_.readFileSize(0, sizeof header_, &header_) == 0, "fread head size error. ");
    GRV_CHECK_TEXT(check_model_header(header_) == 0, "model header check failed");
    return 0;
  }

  // These parse the first section of their kind.
  int32_t parseVersion(const char *key, json::Document &version);
  int32_t parseJsonPtr(const char *key, json::Document &nodes);

 private:
  // A kind of section, as the log calls it and its file.
  struct Kind {
    // Picks the section, and decides in parse whether the JSON has to be an array. The two texts
    // serve the log only.
    uint32_t type;
    const char *name;
    const char *file;
  };
  static constexpr Kind kVersion = {MODEL_SECT_VERSION, "version", "Version"};
  static constexpr Kind kNodes = {MODEL_SECT_NET_CONFIG, "node", "node"};

  int find(const Kind &kind) const;  // the descriptor's index, or -1
  int32_t parse(const model_sect_desc_t &section, const char *key, const Kind &kind, json::Document &document);

  ModelSource source_;
  model_header_t header_;
};

int ModelFile::find(const Kind &kind) const {
  for (uint32_t i = 0; i < header_.num_sects; ++i) {
    if (header_.sect_descs[i].type == kind.type) return static_cast<int>(i);
  }
  ALG_LOG_ERR("can't find %s desc, maybe the model file is destroyed\n", kind.name);
  return -1;
}

// Reads one section whole, descrambles it and parses it. The range is tested against the file
// before memory is taken, so a made-up size costs no allocation.
int32_t ModelFile::parse(const model_sect_desc_t &section, const char *key, const Kind &kind,
                         json::Document &document) {
  // check_model_header has refused sizes below 1, so the cast can't turn a negative one into a
  // huge one.
  const auto size = static_cast<uint64_t>(section.size);
  // The minimum keeps the difference from wrapping. In a file of 1000 bytes, offset 900 leaves
  // 100, and offset 1200 leaves 0 and so fails for any size.
  const uint64_t there = source_.size() - std::min(section.offset(), source_.size());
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
  if (source_.readFileSize(section.offset(), size, text.get()) != 0) return -1;
  // The offset in the file has to go along, because it decides with which byte of the key the text
  // starts.
  model_key.grv_model_decrypt(text.get(), size, section.offset());
  const int32_t error = parseJson(text.get(), size, document);
  // findNode asks the nodes for their Size(), which only an array has. Sound JSON of another shape
  // therefore fails too, and is logged with error 0.
  const bool parsed = error == 0 && (kind.type != MODEL_SECT_NET_CONFIG || document.IsArray());
  if (!parsed) ALG_LOG_ERR("in Model %s.json Parser error : %d\n", kind.file, error);
  return parsed ? 0 : -1;
}

// The version can be had of a file that is cut short behind it.
int32_t ModelFile::parseVersion(const char *key, json::Document &version) {
  constexpr long long kMaxSize = 1 << 30;
  if (header_.num_sects == 0) {
    ALG_LOG_ERR("pHeader->num_sects:%d <= 0 || > %d\n", 0, 100);
    return -1;
  }
  const int i = find(kVersion);
  if (i < 0) return -1;
  const model_sect_desc_t &section = header_.sect_descs[i];
  if (section.size <= kMaxSize) return parse(section, key, kVersion, version);
  ALG_LOG_ERR("pHeader->sect_descs[%d].size:%d <= 0 || > %lld\n", i, section.size, kMaxSize);
  return -1;
}

int32_t ModelFile::parseJsonPtr(const char *key, json::Document &nodes) {
  // Stricter than parseVersion: a file that is shorter than its header says is refused, even if
  // the node section itself is whole.
  GRV_CHECK_TEXT(header_.totalSize() <= source_.size(), "model header check failed");
  const int i = find(kNodes);
  if (i < 0) return -1;
  const model_sect_desc_t &section = header_.sect_descs[i];
  // Tells only that the section is no longer than the file. Where it stands is tested in parse.
  if (source_.holds(0, section.size)) return parse(section, key, kNodes, nodes);
  ALG_LOG_ERR("error !!! pHeader sect_descs[%d].size:%lld <= 0\n", i, static_cast<long long>(section.size));
  return -1;
}

// The first node that fits; null when there is none.
template <class Fits>
const json::Value *findNode(const json::Document &nodes, Fits fits) {
  // A node without a name or type is logged and passed over, and the search goes on. As a node is
  // returned only after its type was read, the caller can look up "type" again without testing for
  // it.
  for (rapidjson::SizeType i = 0; i < nodes.Size(); ++i) {
    std::string name;
    std::string type;
    if (UtilsFunc().get_value(nodes[i], "name", name) != KEPO_GRV_SOK) {
      ALG_LOG_ERR("in Model Cofig.json have no name, node id:%d\n", i);
    } else if (UtilsFunc().get_value(nodes[i], "type", type) != KEPO_GRV_SOK) {
      ALG_LOG_ERR("in Model Config.json have no type, node id:%d\n", i);
    } else if (fits(name, type)) {
      return &nodes[i];
    }
  }
  return nullptr;
}

int32_t copyText(const char *text, size_t length, char *buffer, uint32_t len) {
  // The length is without the terminator, but len has to make room for it: 5 characters need a
  // buffer of 6. When it is too small, nothing is written.
  if (length + 1 > len) return -1;
  memcpy(buffer, text, length);
  buffer[length] = 0;
  return 0;
}

// Values are written level by level on the stack, so there is an end to their depth.
class JsonWriter : public json::Writer {
 public:
  using Writer::Writer;
  // Accept is a template over its handler, so these hide the base's methods without being virtual.
  // A false ends the walk: level 1000 is still written, level 1001 makes Accept fail.
  bool StartObject() { return ++depth_ <= kMaxDepth && Writer::StartObject(); }
  bool StartArray() { return ++depth_ <= kMaxDepth && Writer::StartArray(); }
  // The level is left first; the result is that of the base's method.
  bool EndObject(rapidjson::SizeType count) { return --depth_, Writer::EndObject(count); }
  bool EndArray(rapidjson::SizeType count) { return --depth_, Writer::EndArray(count); }

 private:
  static constexpr int kMaxDepth = 1000;
  int depth_ = 0;
};

int32_t getAlgVersion(ModelFile &file, const char *key, char *buffer, uint32_t len) {
  json::Document document;
  if (file.parseVersion(key, document) != 0) return -1;
  std::string version;
  if (UtilsFunc().get_value(document, "version_alg", version) != KEPO_GRV_SOK) {
    ALG_LOG_ERR("Warror: Have no 'version_alg' key \n");
    return -1;
  }
  // Both numbers in the message below count the terminator.
  if (copyText(version.data(), version.size(), buffer, len) == 0) return 0;
  ALG_LOG_ERR("version string length is %d while buffer only has %d bytes\n", static_cast<int>(version.size() + 1),
              len);
  return -1;
}

int32_t getNodeValue(ModelFile &file, const char *key, const char *node_name, const char *value_key,
                     node_value_t *value) {
  json::Document nodes;
  if (file.parseJsonPtr(key, nodes) != 0) return -1;
  // The name alone decides. If the first node that bears it is of another kind, the search doesn't
  // go on to a later one.
  const json::Value *const node =
      findNode(nodes, [&](const std::string &name, const std::string &) { return name == node_name; });
  // The caller can't tell this from success by the status; the value is left untouched.
  if (!node) return 0;
  if (convertStringToNodeType((*node)["type"].GetString()) != NodeTypeConstants) {
    printf("unsupport get this node value. now only support Constants node.\n");
    return 0;
  }
  CConstantsNodeDef node_def(*node);  // needs no more than the name and the type
  if (const int32_t status = node_def.get_nodedef_value(value_key, value)) return status;
  // The document and node_def both end with this function, while what the value points to is to be
  // the caller's. Both steps therefore come before the return.
  copyStrings(value);
  node_def.handOverValues();
  return 0;
}

int32_t getNodeJsonStr(ModelFile &file, const char *key, const char *node_name, const char *pointer, char *buffer,
                       uint32_t len) {
  json::Document nodes;
  if (file.parseJsonPtr(key, nodes) != 0) return -1;
  // Unlike in getNodeValue, the kind is part of the search, so a node of another kind with the
  // same name is passed over. Finding none is a failure here.
  const json::Value *const node = findNode(nodes, [&](const std::string &name, const std::string &type) {
    return findNodeType(type) == NodeTypeConstants && name == node_name;
  });
  if (!node) return -1;
  // Stands in for missing parameters. It is a JSON null, so "/" then yields the text null, which
  // needs a buffer of 5 bytes.
  const json::Value none;
  const auto param = node->FindMember("param");
  const json::Value *value = param == node->MemberEnd() ? &none : &param->value;
  // Any other pointer is looked up below "param", not from the node itself.
  if (strcmp(pointer, "/") != 0) value = findJsonValue(*value, pointer);
  json::StringBuffer text;
  JsonWriter writer(text);
  // Fails for a pointer that leads nowhere, and for values nested deeper than JsonWriter allows.
  if (!value || !value->Accept(writer)) return -1;
  return copyText(text.GetString(), text.GetSize(), buffer, len);
}

// Opens the file for one question, and lets no exception out.
template <class Query, class... Arguments>
int32_t ask(const char *model_file, Query query, Arguments... arguments) {
  // The ModelFile lives inside the guarded call, so it is gone before the answer goes back, also
  // when a query throws.
  return guarded([&] {
    ModelFile file;
    return file.open(model_file) == 0 ? query(file, arguments...) : -1;
  });
}

}  // namespace

int32_t getModelAlgVersion(const char *model_file, const char *key, char *buffer, uint32_t len) {
  // ask puts the opened file in front of these arguments, so their order has to be that of the
  // query's parameters.
  return ask(model_file, getAlgVersion, key, buffer, len);
}

int32_t getModelNodeValue(const char *model_file, const char *key, const char *node_name, const char *value_key,
                          node_value_t *value) {
  return ask(model_file, getNodeValue, key, node_name, value_key, value);
}

int32_t getModelNodeJsonStr(const char *model_file, const char *key, const char *node_name, const char *pointer,
                            char *buffer, uint32_t len) {
  return ask(model_file, getNodeJsonStr, key, node_name, pointer, buffer, len);
}

}  // namespace KEPO::GRV
