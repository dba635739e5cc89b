// The records in which nodes tell the net of their blobs.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

// Into a zeroed field, as much as fits.
template <size_t N>
void setText(char (&field)[N], std::string_view text) {
  text.copy(field, N - 1);
}

inline bool contains(const std::vector<std::string> &names, std::string_view name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

// A node's answer to a command with an infer_name_type_list_t.
class BlobRecords {
 public:
  int32_t ask(INode &node, uint32_t command) {
    m_records.assign(GRV_NODE_LIST_CAPACITY, {});
    infer_name_type_list_t list{m_records.data(), GRV_NODE_LIST_CAPACITY};
    const int32_t status = node.control(command, &list);
    m_records.resize(std::min<size_t>(list.num, GRV_NODE_LIST_CAPACITY));
    return status;
  }

  // -1 and null for a blob that the node didn't name.
  int32_t valueOf(const std::string &blob) const {
    const infer_name_type_t *const record = find(blob);
    return record ? record->value : -1;
  }
  kepo_matrix_t matrixOf(const std::string &blob) const {
    const infer_name_type_t *const record = find(blob);
    return record ? record->matrix : nullptr;
  }

 private:
  const infer_name_type_t *find(const std::string &blob) const {
    const auto found = std::find_if(m_records.begin(), m_records.end(),
                                    [&](const infer_name_type_t &each) { return textOf(each.name) == blob; });
    return found == m_records.end() ? nullptr : &*found;
  }

  std::vector<infer_name_type_t> m_records;
};

}  // namespace KEPO::GRV

// Unless a node answers 0, logs that and returns -1.
#define GRV_CHECK_SOK(call) GRV_CHECK_TEXT((call) == KEPO_GRV_SOK, "KEPO_GRV_SOK == ret")
