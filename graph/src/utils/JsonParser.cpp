#include "graph/src/utils/log.h"

#include "graph/src/utils/JsonParser.h"

#include <rapidjson/document.h>

#include "graph/src/base/ModelContainer.h"
#include "sdk/core/heap.h"

namespace KEPO::GRV {

JsonParser::JsonParser() : m_document(std::make_unique<json::Document>()) {}
JsonParser::~JsonParser() = default;

int32_t JsonParser::create_json(const char *path) {
  ModelSource file;
  if (file.openFile(path) != 0) return -1;
  if (file.size() == 0) {
    ALG_LOG_ERR("file size is null\n");
    return -1;
  }
  const yra::HeapArray<char> text = yra::heapArray<char>(file.size());
  if (!text) {
    ALG_LOG_ERR("malloc json memory fail\n");
    return -1;
  }
  if (file.readFileSize(0, file.size(), text.get()) != 0) return -1;
  const int32_t error = parseJson(text.get(), file.size(), *m_document);
  if (error == 0) return 0;
  ALG_LOG_ERR("in Model node.json Parser error : %d\n", error);
  return -1;
}

int32_t JsonParser::get_json_value(const char *key, node_value_t *value) {
  if (const int32_t status = m_values.read(*m_document, key, value)) return status;
  copyStrings(value);
  return 0;
}

}  // namespace KEPO::GRV
