// A blob of a net: what stands for it, as each node sees it.
#pragma once

#include <string>
#include <vector>

#include "algutils/include/kepo_types.h"

namespace KEPO::GRV {

// Each node that put something into the blob has one entry. A node that asks finds its own entry, or, without one, the
// first that holds what it asks for: its producer's.
class Buffer {
 public:
  struct Entry {
    std::string node_name;
    kepo_matrix_t matrix = nullptr;
    kepo_matrix_t secondary = nullptr;  // the second plane of a picture
    std::vector<kepo_image_t> images;
  };

  explicit Buffer(std::string blob_name) : name(std::move(blob_name)) {}

  bool hasMatrices() const { return find({}, hasMatrix) != nullptr; }
  bool hasImages() const { return find({}, hasImageList) != nullptr; }

  // Null: nobody has put one in.
  kepo_matrix_t matrixOf(const std::string &node_name) const {
    const Entry *const entry = find(node_name, hasMatrix);
    return entry ? entry->matrix : nullptr;
  }
  // The one that belongs to matrixOf, never another node's.
  kepo_matrix_t secondaryOf(const std::string &node_name) const {
    const Entry *const entry = find(node_name, hasMatrix);
    return entry ? entry->secondary : nullptr;
  }
  const std::vector<kepo_image_t> *imagesOf(const std::string &node_name) const {
    const Entry *const entry = find(node_name, hasImageList);
    return entry ? &entry->images : nullptr;
  }

  const std::string name;
  std::vector<Entry> entries;  // in the order of their first writes

 private:
  static bool hasMatrix(const Entry &entry) { return entry.matrix != nullptr; }
  static bool hasImageList(const Entry &entry) { return !entry.images.empty(); }

  template <class Has>
  const Entry *find(const std::string &node_name, Has has) const {
    const Entry *first = nullptr;
    for (const Entry &entry : entries) {
      if (!has(entry)) continue;
      if (entry.node_name == node_name) return &entry;
      if (!first) first = &entry;
    }
    return first;
  }
};

}  // namespace KEPO::GRV
