// A JSON file, read whole into a plain tree. Asking never throws: what is not there is null, and a value of another
// kind than the one asked for is no value.
//
//   yra::Json file;
//   if (file.load(path) != yra::Json::Load::kDone) return -2;
//   const std::optional<int32_t> level = file["config"]["common"]["loglevel"].int32();
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace yra {

class Json {
 public:
  enum class Load { kDone, kNoFile, kNotJson };

  // Leaves null behind when it fails, and the parser's message in *why. Throws std::bad_alloc.
  Load load(const char *path, std::string *why = nullptr);

  bool isNull() const { return kind_ == Kind::kNull; }
  bool isObject() const { return kind_ == Kind::kObject; }
  bool isArray() const { return kind_ == Kind::kArray; }

  // The member of an object, the last of that name; a null pointer when there is none.
  const Json *find(const char *key) const;
  // The same, or a null value.
  const Json &operator[](const char *key) const;
  // The elements of an array, the members of an object, else nothing.
  const std::vector<Json> &items() const { return items_; }

  // Booleans are 1 and 0, fractions are cut toward zero, and what lies beyond 64 bits is saturated.
  std::optional<int64_t> int64() const;
  // The lower 32 bits of that, so that 4294967295 reads as -1.
  std::optional<int32_t> int32() const;
  // With its fraction.
  std::optional<double> real() const;
  // A null pointer for anything but a string.
  const char *text() const { return kind_ == Kind::kString ? text_.c_str() : nullptr; }

 private:
  enum class Kind { kNull, kNumber, kString, kArray, kObject };
  class Builder;

  Kind kind_ = Kind::kNull;
  int64_t number_ = 0;
  double real_ = 0;
  std::string key_;  // in its object
  std::string text_;
  std::vector<Json> items_;
};

}  // namespace yra
