// The members of one object of a configuration file, read with their types and ranges checked.
#pragma once

#include <cstdint>
#include <cstring>

#include "sdk/core/json.h"

namespace yra::pipeline {

// An absent or null member leaves its variable as it is. So does one of the wrong type or range, and the first such key
// is kept for the caller to report.
class JsonMembers {
 public:
  explicit JsonMembers(const Json &object) : object_(object) {}

  template <class Integer>
  void read(const char *key, Integer &out, int64_t lowest = INT32_MIN, int64_t highest = INT32_MAX) {
    const std::optional<int64_t> number = object_[key].int64();
    if (check(key, number && *number >= lowest && *number <= highest)) out = static_cast<Integer>(*number);
  }

  // The text stays the object's.
  void readText(const char *key, const char *&out, size_t longest = SIZE_MAX) {
    const char *const text = object_[key].text();
    if (check(key, text && strlen(text) <= longest)) out = text;
  }

  // Empty unless it is an array.
  const std::vector<Json> &array(const char *key) {
    check(key, object_[key].isArray());
    return object_[key].isArray() ? object_[key].items() : nothing_;
  }

  // Returns `good`, and keeps the key when it is false for a member that is there.
  bool check(const char *key, bool good) {
    if (!good && !badKey_ && !object_[key].isNull()) badKey_ = key;
    return good;
  }
  // Null while all is well.
  const char *badKey() const { return badKey_; }

 private:
  const Json &object_;
  const std::vector<Json> nothing_;
  const char *badKey_ = nullptr;
};

}  // namespace yra::pipeline
