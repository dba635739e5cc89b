// The parser is nlohmann's, the tree is not: that one allocates while it is destroyed, which ends the process when
// memory has run out.
#include "sdk/core/json.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <nlohmann/json.hpp>

namespace yra {

// Takes the parser's events; the names of its functions are the parser's.
class Json::Builder {
 public:
  // Both references must outlive the parse: the events fill root in place, and why may be null.
  Builder(Json &root, std::string *why) : root_(root), why_(why) {}

  bool null() { return add(Kind::kNull), true; }
  bool boolean(bool value) { return number_integer(value); }
  bool number_integer(int64_t value) { return addNumber(value, static_cast<double>(value)); }
  // Anything above INT64_MAX is clamped before the conversion to double as well, so
  // 18446744073709551615 gives 9223372036854775807 as a whole number and 2^63 as a real one.
  bool number_unsigned(uint64_t value) { return number_integer(std::min<uint64_t>(value, INT64_MAX)); }
  bool number_float(double value, const std::string &) {
    // Converting a double outside the int64_t range is undefined, so both ends are cut first. 2^63
    // is the first value too large, while -2^63 still fits: 1e300 becomes INT64_MAX, -1e300
    // becomes INT64_MIN and -2.7 becomes -2. The real value is kept uncut.
    return addNumber(value >= 0x1p63 ? INT64_MAX : static_cast<int64_t>(std::max(value, -0x1p63)), value);
  }
  bool string(std::string &value) { return add(Kind::kString).text_ = std::move(value), true; }
  bool binary(nlohmann::json::binary_t &) { return false; }
  bool key(std::string &value) { return key_ = std::move(value), true; }
  bool start_object(size_t) { return open(Kind::kObject); }
  bool start_array(size_t) { return open(Kind::kArray); }
  bool end_object() { return open_.pop_back(), true; }
  bool end_array() { return end_object(); }
  bool parse_error(size_t, const std::string &, const std::exception &error) { return refuse(error.what()); }

 private:
  // The tree is destroyed by recursion.
  static constexpr size_t kMaxDepth = 64;

  Json &add(Kind kind) {
    // Only the innermost open container grows, and none of its children is open at that moment, so
    // a reallocation of items_ leaves the pointers in open_ valid.
    Json &value = open_.empty() ? root_ : open_.back()->items_.emplace_back();
    value.kind_ = kind;
    // A fresh value has an empty name, so the swap also clears key_, and the elements of an array
    // do not inherit the name of the array.
    value.key_.swap(key_);
    return value;
  }

  bool addNumber(int64_t whole, double real) {
    Json &value = add(Kind::kNumber);
    value.number_ = whole;
    value.real_ = real;
    return true;
  }

  bool open(Kind kind) {
    if (open_.size() == kMaxDepth) return refuse("nested too deeply");
    open_.push_back(&add(kind));
    return true;
  }

  bool refuse(const char *reason) {
    if (why_) *why_ = reason;
    return false;
  }

  Json &root_;
  std::string *const why_;
  std::vector<Json *> open_;
  std::string key_;
};

Json::Load Json::load(const char *path, std::string *why) {
  *this = {};
  const std::unique_ptr<FILE, int (*)(FILE *)> file(fopen(path, "re"), fclose);
  if (!file) return Load::kNoFile;
  Json root;
  Builder builder(root, why);
  // Events go to a local tree, so a file that breaks off halfway leaves nothing of itself in this
  // object.
  if (!nlohmann::json::sax_parse(file.get(), &builder)) return Load::kNotJson;
  *this = std::move(root);
  return Load::kDone;
}

const Json *Json::find(const char *key) const {
  if (!isObject()) return nullptr;
  // Members keep the order of the file, duplicates included; searching from the back makes
  // {"a":1,"a":2} answer 2.
  const auto member = std::find_if(items_.rbegin(), items_.rend(), [&](const Json &item) { return item.key_ == key; });
  return member == items_.rend() ? nullptr : &*member;
}

const Json &Json::operator[](const char *key) const {
  // Never destroyed, and made without the heap.
  alignas(Json) static char place[sizeof(Json)];
  static const Json *const none = new (place) Json;
  const Json *const member = find(key);
  // The shared null value is no object, so a chain of lookups that misses early keeps landing here
  // and never needs a check in between.
  return member ? *member : *none;
}

std::optional<int64_t> Json::int64() const {
  if (kind_ != Kind::kNumber) return std::nullopt;
  return number_;
}

std::optional<double> Json::real() const {
  if (kind_ != Kind::kNumber) return std::nullopt;
  return real_;
}

std::optional<int32_t> Json::int32() const {
  if (kind_ != Kind::kNumber) return std::nullopt;
  // Acts on the saturated number: 1e300 is stored as INT64_MAX, whose lower 32 bits read as -1,
  // and 4294967296 reads as 0.
  return static_cast<int32_t>(number_);
}

}  // namespace yra
