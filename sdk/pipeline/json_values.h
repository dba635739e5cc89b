// Reads JSON that may hold anything, without an exception for what it holds. A heavy header: for sources only.
#pragma once

#include <cstdint>
#include <fstream>
#include <limits>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>

namespace yra::json {

using Value = nlohmann::json;

// Nothing for a file that cannot be opened or read, such as a folder.
inline std::optional<std::string> readFile(const char *path) {
  std::ifstream file(path, std::ios::binary);
  std::string text;
  char block[4096];
  while (file.read(block, sizeof block), file.gcount() > 0) text.append(block, static_cast<size_t>(file.gcount()));
  if (!file.is_open() || file.bad()) return std::nullopt;
  return text;
}

// Nothing, and the parser's message, for a text that is no JSON.
inline std::optional<Value> parse(const std::string &text, std::string &error) try {
  return std::optional<Value>(std::in_place, Value::parse(text));
} catch (const Value::exception &exception) {
  error = exception.what();
  return std::nullopt;
}

// Null when the value is no object, or when the member is absent or null.
inline const Value *member(const Value &object, const char *key) {
  const auto found = object.find(key);
  return found == object.end() || found->is_null() ? nullptr : &*found;
}

// Nothing for what is no number or lies outside the bounds. A fraction is cut off.
inline std::optional<int64_t> integer(const Value &value, int64_t lowest = std::numeric_limits<int32_t>::min(),
                                      int64_t highest = std::numeric_limits<int32_t>::max()) {
  if (!value.is_number()) return std::nullopt;
  const auto number = value.get<double>();  // exact for every bound of 32 bits
  if (!(number >= static_cast<double>(lowest) && number <= static_cast<double>(highest))) return std::nullopt;
  return static_cast<int64_t>(number);
}

// The members of one object. An absent member leaves its variable as it is; so does one of the wrong type or range,
// and the first such key is kept for the caller to report.
class Members {
 public:
  explicit Members(const Value &object) : object_(object) {}

  template <class Integer>
  void read(const char *key, Integer &out, int64_t lowest = std::numeric_limits<int32_t>::min(),
            int64_t highest = std::numeric_limits<int32_t>::max()) {
    const Value *const value = member(object_, key);
    if (!value) return;
    const std::optional<int64_t> number = integer(*value, lowest, highest);
    if (!number) return refuse(key);
    out = static_cast<Integer>(*number);
  }

  void read(const char *key, std::string &out) {
    const Value *const value = member(object_, key);
    if (!value) return;
    if (!value->is_string()) return refuse(key);
    out = value->get_ref<const std::string &>();
  }

  // Null when it is absent, or no array.
  const Value *array(const char *key) {
    const Value *const value = member(object_, key);
    if (!value || value->is_array()) return value;
    refuse(key);
    return nullptr;
  }

  void refuse(const char *key) {
    if (!badKey_) badKey_ = key;
  }
  // Null while all is well.
  const char *badKey() const { return badKey_; }

 private:
  const Value &object_;
  const char *badKey_ = nullptr;
};

}  // namespace yra::json
