// From the type code of a matrix to the type of its elements, once for a matrix and not for each element:
//
//   const bool known = yra::visitElement<KEPO_MATRIX_64F>(type, [&](auto zero) { work<decltype(zero)>(...); });
#pragma once

#include <cstdint>
#include <tuple>

#include "algutils/include/kepo_types.h"
#include "algutils/include/numbers.h"

namespace yra {

// By base type.
using Elements = std::tuple<uint8_t, int8_t, uint16_t, int16_t, int32_t, float, double, Half>;
constexpr size_t kElementTypes = std::tuple_size_v<Elements>;
template <size_t base>
using Element = std::tuple_element_t<base, Elements>;

// Calls visit with a zero of the type, for the codes up to kLast: one channel, no fraction bits. False for any other.
template <uint32_t kLast, class Visit>
bool visitElement(uint32_t type, const Visit &visit) {
  if (type == kLast) {
    visit(Element<kLast>{});
    return true;
  }
  if constexpr (kLast > 0) return visitElement<kLast - 1>(type, visit);
  return false;
}

}  // namespace yra
