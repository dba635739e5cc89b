// RapidJSON's types with an allocator that throws: its own answers null, which the parser then follows. Sources that
// use more than the names include RapidJSON's headers as well.
#pragma once

#include <rapidjson/fwd.h>

#include <cstdlib>
#include <new>

namespace KEPO::GRV::json {

class Allocator {
 public:
  static constexpr bool kNeedFree = true;

  void *Malloc(size_t size) { return Realloc(nullptr, 0, size); }
  void *Realloc(void *block, size_t /*oldSize*/, size_t size) {
    if (size == 0) return Free(block), nullptr;
    void *const grown = std::realloc(block, size);
    if (!grown) throw std::bad_alloc();
    return grown;
  }
  static void Free(void *block) { std::free(block); }
};

using Utf8 = rapidjson::UTF8<char>;
using Value = rapidjson::GenericValue<Utf8, rapidjson::MemoryPoolAllocator<Allocator>>;
using Document = rapidjson::GenericDocument<Utf8, rapidjson::MemoryPoolAllocator<Allocator>, Allocator>;
using StringBuffer = rapidjson::GenericStringBuffer<Utf8, Allocator>;
using Writer = rapidjson::Writer<StringBuffer, Utf8, Utf8, Allocator, 0>;

}  // namespace KEPO::GRV::json
