// What nodes of many kinds need: the batch and the layout of a matrix, matrices of their own, conversion between
// matrices, and the texts and lists in the records of commands. The node logs why a step of these has failed.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "algutils/include/kepo_owner.h"
#include "graph/include/inner/node/commands.h"

// A node's check of its description: as GRV_CHECK_TEXT, and notes the fault as INodeDef::noteFault does.
#define GRV_CHECK_MEMBER(condition, text, member, fault) \
  do {                                                   \
    if (!(condition)) {                                  \
      ALG_LOG_ERR("%s\n", text);                         \
      return m_node_def->noteFault(member, fault);       \
    }                                                    \
  } while (0)

namespace KEPO::GRV {

template <class T>
bool isOneOf(T value, std::initializer_list<std::common_type_t<T>> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

template <class List>
int64_t countOf(const List &list) {
  return static_cast<int64_t>(list.size());
}

// A row of a table of the texts that a parameter may have.
struct NamedCode {
  std::string_view name;
  uint32_t code;
};

template <size_t N>
bool findCode(const NamedCode (&table)[N], std::string_view name, uint32_t &code) {
  const auto found = std::find_if(table, table + N, [=](const NamedCode &row) { return row.name == name; });
  if (found != table + N) code = found->code;
  return found != table + N;
}

// The entries of dimension 0 that hold data.
struct ActiveBatch {
  int32_t start;
  int32_t length;
};

std::optional<ActiveBatch> activeBatch(kepo_matrix_t matrix);
// Makes the first entries the active ones: so many, or as many as another matrix has. 0, or negative.
int32_t setActiveBatch(kepo_matrix_t matrix, int32_t length);
int32_t followBatch(kepo_matrix_t matrix, kepo_matrix_t leader);
// Makes a matrix of these entries alone, on the same memory, or moves one made here. 0, or negative.
int32_t viewBatch(yra::OwnedMatrix &view, kepo_matrix_t matrix, ActiveBatch batch);

// The bytes of all entries of dimension 0, active or not.
uint64_t bytesOf(kepo_matrix_t matrix);
template <class T>
uint64_t bytesOf(const std::vector<T> &list) {
  return list.capacity() * sizeof(T);
}

// Whether it is a matrix of this type and of at least so many dimensions, whose steps are whole elements.
bool isTensor(kepo_matrix_t matrix, uint32_t type, int32_t least_ndims);
// The number of elements in the dimensions from this one on, if they follow each other without a gap; else 0.
int64_t denseElements(kepo_matrix_t matrix, int32_t first_dimension);

// Dimension 1 counts the channels, wherever they lie in memory. They can lie last with 3 and with 4 dimensions.
enum class Layout { channelsFirst, channelsLast, other };
Layout layoutOf(kepo_matrix_t matrix);

// Whether a picture of this zqyra_colorspace_e has its chroma below its luma, in half as many rows.
bool hasChromaRows(uint32_t color_space);

// The matrices that a node has made. They go with the list.
class OwnedMatrices {
 public:
  explicit OwnedMatrices(zqyra_utils_mem_hndl_s *memory) : m_memory(memory) {}

  // A dense matrix that has its memory at once, so that no run allocates. Null: there is none, and nothing was taken.
  kepo_matrix_t create(int32_t ndims, const int32_t sizes[], uint32_t type);
  kepo_matrix_t createLike(kepo_matrix_t shape, uint32_t type);
  // The sizes may be products of what a model file says: null also when one is no size.
  kepo_matrix_t create(std::initializer_list<int64_t> sizes, uint32_t type);
  // For results: rows of zero bytes, of which none is active.
  kepo_matrix_t createRows(int64_t rows, int64_t row_size);

  // The bytes of all matrices, and of those among them that a device can reach.
  uint64_t bytes() const;
  uint64_t deviceBytes() const;
  uint64_t hostBytes() const { return bytes() - deviceBytes(); }

  // Destroys one before its time. Null, or a matrix of somebody else's, is passed over.
  void drop(kepo_matrix_t matrix);
  // 0, or -1: the matrix that refused stays in the list, with those behind it.
  int32_t destroy();

 private:
  zqyra_utils_mem_hndl_s *const m_memory;
  std::vector<yra::OwnedMatrix> m_matrices;
};

// Matrices of two dimensions over parts of a larger one, for operations that take no other. They have a state of their
// own, so the access is announced on the larger one.
class PlaneViews {
 public:
  struct Shape {
    int32_t rows, cols;
    int32_t step;  // bytes
    uint32_t type;
  };

  // Makes one view for each entry of a matrix of four dimensions, from this row of its first channel on. Views that
  // show just that already are kept. 0 or -1.
  int32_t show(kepo_matrix_t matrix, int32_t first_row, Shape shape);
  kepo_matrix_t *data() { return m_handles.data(); }

 private:
  std::vector<yra::OwnedMatrix> m_views;
  std::vector<kepo_matrix_t> m_handles;  // the same, as the array that operations take
};

// Converts the active entries of a matrix, wherever they begin, to the element type and storage order of another.
class BatchConverter {
 public:
  // The destination's active entries must be its first, and as many: followBatch. 0, or negative.
  int32_t convert(void *utils_handle, kepo_matrix_t src, kepo_matrix_t dst);

 private:
  yra::OwnedMatrix m_view;  // of the last source that did not begin at 0; kept only to be moved to the next
};

// A text field of a record, which the sender may have left without its end.
template <size_t N>
std::string_view textOf(const char (&field)[N]) {
  return {field, strnlen(field, N)};
}

// Write a command's answer and return 0: a value, or as much of a text as fits with its end.
template <class T>
int32_t answer(void *param, const T &value) {
  memcpy(param, &value, sizeof value);
  return 0;
}
int32_t answerText(void *field, size_t size, const std::string &text);

void setMeminfo(kepo_grv_meminfo_t &info, uint64_t host_bytes, uint64_t device_bytes);

// Answers a question for a list with the entries of a table by blob name. fill(record, value) writes the value, and
// tells whether the entry belongs in the list. False: the list has fewer records than the table has entries.
template <class Table, class Fill>
bool fillList(infer_name_type_list_t &list, const Table &table, Fill fill) {
  if (list.num < table.size() || (!list.records && !table.empty())) return false;
  list.num = 0;
  for (const auto &[name, value] : table) {
    // NOLINTNEXTLINE(clang-analyzer-core.NullDereference): without records the table is empty.
    infer_name_type_t &record = list.records[list.num];
    if (!fill(record, value)) continue;
    answerText(record.name, sizeof record.name, name);
    ++list.num;
  }
  return true;
}

}  // namespace KEPO::GRV
