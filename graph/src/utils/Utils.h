// Values out of JSON documents.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "graph/include/kepo_grv.h"
#include "graph/src/utils/Json.h"

namespace KEPO::GRV {

// The pieces between separators. Empty ones count, except behind the last separator.
std::vector<std::string> splitFields(const std::string &text, char separator);

// Parses a text up to its first zero byte. 0 or the JSON library's error code.
int32_t parseJson(const char *text, size_t size, json::Document &document);

// By a JSON Pointer. Null when the path is none or leads nowhere.
const json::Value *findJsonValue(const json::Value &base, const char *path);

// Reads members by a path of up to five names, such as "param/classes/num". Each get_value returns 0, or -1 when there
// is no such member or it is of another kind; scalars and arrays with a count then stay as they were. Vectors are
// appended to, and an empty array counts as none.
class UtilsFunc {
 public:
  using Value = json::Value;

  // Appends the pieces that are not empty.
  static void split_string(const std::string &text, std::vector<std::string> &pieces, const std::string &delimiter);

  int32_t has_member(const Value &value, const std::vector<std::string> &keys) const;
  int32_t has_member(const Value &value, const std::string &path) const;

  int32_t get_value(const Value &value, const std::string &path, std::string &out) const;
  int32_t get_value(const Value &value, const std::string &path, float &out) const;
  int32_t get_value(const Value &value, const std::string &path, int32_t &out) const;
  // size: in the array's length, out the number of values.
  int32_t get_value(const Value &value, const std::string &path, int32_t *out, uint32_t &size) const;
  int32_t get_value(const Value &value, const std::string &path, float *out, uint32_t &size) const;
  int32_t get_value(const Value &value, const std::string &path, std::vector<std::string> &out) const;
  int32_t get_value(const Value &value, const std::string &path, std::vector<std::vector<float>> &out) const;
  int32_t get_value(const Value &value, const std::string &path, std::vector<float> &out) const;
  int32_t get_value(const Value &value, const std::string &path, std::vector<int32_t> &out) const;
  // The elements themselves, which live as long as the document.
  int32_t get_value(const Value &value, const std::string &path, std::vector<const Value *> &out) const;
};

// Reads values of any kind by a JSON Pointer, such as "/param/classes/num", and keeps the arrays that it hands out: one
// for each path, filled anew at every reading. Strings point into the document.
class NodeValueReader {
 public:
  // 0, or -1 and the record stays as it was. Throws std::bad_alloc.
  int32_t read(const json::Value &base, const char *path, node_value_t *out);

  // From now on the arrays belong to those who got them, each to be given to free().
  void handOver();

 private:
  struct Free {
    void operator()(void *memory) const;
  };

  void *buffer(const char *path, uint32_t type, uint32_t count);

  std::unordered_map<std::string, std::unique_ptr<void, Free>> m_value_cache;
};

// Puts copies in the place of a value's strings, each to be given to free(). Throws std::bad_alloc, and then the value
// is empty.
void copyStrings(node_value_t *value);

}  // namespace KEPO::GRV
