#include "graph/src/utils/log.h"

#include "graph/src/utils/Utils.h"

#include <rapidjson/document.h>
#include <rapidjson/pointer.h>

#include <cstdlib>
#include <cstring>
#include <sstream>
#include <string_view>

namespace KEPO::GRV {

using json::Value;

namespace {

constexpr size_t kMaxDepth = 5;

std::vector<std::string> keysOf(const std::string &path) {
  std::vector<std::string> keys;
  UtilsFunc::split_string(path, keys, "/");
  return keys;
}

const Value *member(const Value &value, const std::string &key) {
  if (!value.IsObject()) return nullptr;
  const auto found = value.FindMember(Value(rapidjson::StringRef(key.data(), key.size())));
  return found == value.MemberEnd() ? nullptr : &found->value;
}

const Value *walk(const Value &value, const std::vector<std::string> &keys) {
  if (keys.empty()) {
    ALG_LOG_ERR("keys size is 0.\n");
    return nullptr;
  }
  const Value *at = &value;
  for (size_t i = 0; at && i < keys.size(); ++i) at = member(*at, keys[i]);
  return at;
}

const Value *find(const Value &value, const std::string &path) {
  const std::vector<std::string> keys = keysOf(path);
  const Value *const found = walk(value, keys);
  if (found && keys.size() > kMaxDepth) {
    ALG_LOG_ERR("Unsupported parse depth(%d) more than 5\n", static_cast<int>(keys.size()));
    return nullptr;
  }
  return found;
}

// A double beyond the range of a float is no float.
bool isFloatRanged(const Value &value) {
  return value.IsFloat();
}

// What an element of an array may be.
bool convert(const Value &element, int32_t &out) {
  if (!element.IsInt()) return false;
  out = element.GetInt();
  return true;
}
bool convert(const Value &element, float &out) {
  if (!element.IsNumber() || (element.IsDouble() && !isFloatRanged(element))) return false;
  out = static_cast<float>(element.GetDouble());
  return true;
}
bool convert(const Value &element, std::string &out) {
  if (!element.IsString()) return false;
  out = element.GetString();
  return true;
}
bool convert(const Value &element, const Value *&out) {
  out = &element;
  return true;
}

// Appends all elements of an array, or none.
template <class T>
int32_t appendAll(const Value *array, std::vector<T> &out) {
  if (!array || !array->IsArray() || array->Empty()) return -1;
  const size_t before = out.size();
  for (const Value &element : array->GetArray()) {
    T value{};
    if (!convert(element, value)) {
      out.resize(before);
      return -1;
    }
    out.push_back(std::move(value));
  }
  return KEPO_GRV_SOK;
}

template <class T>
int32_t fill(const Value &value, const std::string &path, T *out, uint32_t &size) {
  const Value *const array = find(value, path);
  if (!array || !array->IsArray()) return -1;
  if (array->Size() > size) {
    ALG_LOG_ERR("%s has too many members(%d) which is more given(%d)\n", path.c_str(), array->Size(), size);
    return -1;
  }
  std::vector<T> values;
  if (!array->Empty() && appendAll(array, values) != KEPO_GRV_SOK) return -1;
  std::copy(values.begin(), values.end(), out);
  size = array->Size();
  return KEPO_GRV_SOK;
}

// RapidJSON adds a number's exponent and the length of its fraction in an int, and takes the sum for an index into a
// table: "0.00000000001e-2147483639" reads far outside it. No number that a double can hold needs that many digits.
bool hasEndlessNumber(std::string_view json) {
  constexpr size_t kMaxDigits = 100000;
  constexpr size_t kMaxExponentDigits = 8;
  bool inString = false;
  for (size_t i = 0; i < json.size(); ++i) {
    if (json[i] == '"') {
      inString = !inString;
    } else if (inString) {
      if (json[i] == '\\') ++i;
    } else if (json[i] >= '0' && json[i] <= '9') {
      const bool exponent = i >= 2 && json[i - 1] == '-' && (json[i - 2] == 'e' || json[i - 2] == 'E');
      const size_t digits = std::min(json.find_first_not_of("0123456789", i), json.size()) - i;
      if (digits > (exponent ? kMaxExponentDigits : kMaxDigits)) return true;
      i += digits - 1;
    }
  }
  return false;
}

}  // namespace

std::vector<std::string> splitFields(const std::string &text, char separator) {
  std::vector<std::string> fields;
  std::istringstream stream(text);
  for (std::string field; std::getline(stream, field, separator);) fields.push_back(field);
  return fields;
}

int32_t parseJson(const char *text, size_t size, json::Document &document) {
  const std::string_view json(text, strnlen(text, size));
  if (hasEndlessNumber(json)) return rapidjson::kParseErrorNumberTooBig;
  // Iterative: the text may be nested more deeply than the stack reaches.
  document.Parse<rapidjson::kParseIterativeFlag>(json.data(), json.size());
  return document.GetParseError();
}

void UtilsFunc::split_string(const std::string &text, std::vector<std::string> &pieces, const std::string &delimiter) {
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find(delimiter, start), text.size());
    if (end > start) pieces.push_back(text.substr(start, end - start));
    start = end + delimiter.size();
  }
}

int32_t UtilsFunc::has_member(const Value &value, const std::vector<std::string> &keys) const {
  return walk(value, keys) != nullptr;
}
int32_t UtilsFunc::has_member(const Value &value, const std::string &path) const {
  return has_member(value, keysOf(path));
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::string &out) const {
  const Value *const found = find(value, path);
  return found && convert(*found, out) ? KEPO_GRV_SOK : -1;
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, float &out) const {
  const Value *const found = find(value, path);
  return found && (found->IsInt() || found->IsDouble()) && convert(*found, out) ? KEPO_GRV_SOK : -1;
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, int32_t &out) const {
  const Value *const found = find(value, path);
  return found && convert(*found, out) ? KEPO_GRV_SOK : -1;
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, int32_t *out, uint32_t &size) const {
  return fill(value, path, out, size);
}
int32_t UtilsFunc::get_value(const Value &value, const std::string &path, float *out, uint32_t &size) const {
  return fill(value, path, out, size);
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::vector<std::string> &out) const {
  return appendAll(find(value, path), out);
}
int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::vector<float> &out) const {
  return appendAll(find(value, path), out);
}
int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::vector<int32_t> &out) const {
  return appendAll(find(value, path), out);
}
int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::vector<const Value *> &out) const {
  return appendAll(find(value, path), out);
}

int32_t UtilsFunc::get_value(const Value &value, const std::string &path, std::vector<std::vector<float>> &out) const {
  std::vector<const Value *> rows;
  if (get_value(value, path, rows) != KEPO_GRV_SOK) return -1;
  for (const Value *const row : rows) {
    std::vector<float> numbers;
    if (appendAll(row, numbers) != KEPO_GRV_SOK) return -1;
    out.push_back(std::move(numbers));
  }
  return KEPO_GRV_SOK;
}

namespace {

constexpr uint32_t kNoValueType = 0xFFFFFFFF;

uint32_t scalarType(const Value &value) {
  if (value.IsInt()) return KEPO_ValueInt;
  if (isFloatRanged(value)) return KEPO_ValueFloat;
  return value.IsString() ? KEPO_ValueString : kNoValueType;
}

uint32_t arrayType(const Value &array) {
  uint32_t counts[3] = {};
  for (const Value &element : array.GetArray()) {
    if (element.IsArray()) {
      ALG_LOG_ERR("unsupport type. only support one dim array.\n");
      return kNoValueType;
    }
    const uint32_t type = scalarType(element);
    if (type == kNoValueType) {
      ALG_LOG_ERR("unsupport value type. (unknow type)\n");
      return kNoValueType;
    }
    ++counts[type];
  }
  if (counts[KEPO_ValueInt] == array.Size()) return KEPO_ValueArrayInt;
  if (counts[KEPO_ValueString] == 0) return KEPO_ValueArrayFloat;
  if (counts[KEPO_ValueString] == array.Size()) return KEPO_ValueArrayString;
  ALG_LOG_ERR("if value type is Array. Elements inside the array must be the same type.\n");
  return kNoValueType;
}

uint32_t adaptive_type_search(const Value &value) {
  if (value.IsArray()) return arrayType(value);
  const uint32_t type = scalarType(value);
  if (type == kNoValueType) {
    ALG_LOG_ERR("cat find mutch value type. only support string/int/float/array(one dim).\n");
  }
  return type;
}

void *node_malloc(uint32_t type, uint32_t count) {
  void *const memory = malloc(count * (type == KEPO_ValueArrayString ? sizeof(char *) : sizeof(int32_t)));
  if (memory) return memory;
  GRV_LOG_FATAL("node malloc fail (node value type %s)\n", type == KEPO_ValueArrayFloat ? "array_float" : "array_int");
  throw std::bad_alloc();
}

}  // namespace

void NodeValueReader::Free::operator()(void *memory) const {
  free(memory);
}

void NodeValueReader::handOver() {
  // NOLINTNEXTLINE(bugprone-unused-return-value): the caller has the pointers already, and now owns them.
  for (auto &entry : m_value_cache) entry.second.release();
  m_value_cache.clear();
}

void *NodeValueReader::buffer(const char *path, uint32_t type, uint32_t count) {
  if (count == 0) return nullptr;
  auto &cached = m_value_cache[path];
  if (!cached) cached.reset(node_malloc(type, count));
  return cached.get();
}

const Value *findJsonValue(const Value &base, const char *path) {
  json::Allocator allocator;  // A pointer would lose one of its own making when its constructor throws.
  const rapidjson::GenericPointer<Value, json::Allocator> pointer(path, &allocator);
  return pointer.IsValid() ? pointer.Get(base) : nullptr;
}

int32_t NodeValueReader::read(const Value &base, const char *path, node_value_t *out) {
  const Value *const value = findJsonValue(base, path);
  if (!value) return -1;

  node_value_t read{};
  read.type = adaptive_type_search(*value);
  read.count = value->IsArray() ? value->Size() : 1;
  switch (read.type) {
    case KEPO_ValueString:
      read.data.string = value->GetString();
      break;
    case KEPO_ValueFloat:
      read.data.f32 = static_cast<float>(value->GetDouble());
      break;
    case KEPO_ValueInt:
      read.data.i32 = value->GetInt();
      break;
    case KEPO_ValueArrayFloat:
    case KEPO_ValueArrayInt:
    case KEPO_ValueArrayString:
      read.data.address = buffer(path, read.type, read.count);
      break;
    default:
      GRV_LOG_FATAL("adaptive search type fail\n");
      return -1;
  }
  for (uint32_t i = 0; value->IsArray() && i < read.count; ++i) {
    const Value &element = (*value)[i];
    if (read.type == KEPO_ValueArrayFloat) read.data.floats[i] = static_cast<float>(element.GetDouble());
    if (read.type == KEPO_ValueArrayInt) read.data.ints[i] = element.GetInt();
    if (read.type == KEPO_ValueArrayString) read.data.strings[i] = element.GetString();
  }
  out->type = read.type;
  out->count = read.count;
  out->data = read.data;
  return KEPO_GRV_SOK;
}

void copyStrings(node_value_t *value) {
  const bool is_list = value->type == KEPO_ValueArrayString;
  if (!is_list && value->type != KEPO_ValueString) return;
  const char **const texts = is_list ? value->data.strings : &value->data.string;
  bool complete = true;
  for (uint32_t i = 0; i < value->count; ++i) {
    texts[i] = strdup(texts[i]);
    complete = complete && texts[i];
  }
  if (complete) return;
  for (uint32_t i = 0; i < value->count; ++i) free(const_cast<char *>(texts[i]));
  *value = {};
  throw std::bad_alloc();
}

}  // namespace KEPO::GRV
