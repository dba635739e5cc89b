// How a ParamChecker is written: one list of conditions, which is either told or tested.
//
//   int ParamCheck_Invert(std::string *text, int describe, ...) {
//     yra::CheckList list(text, describe);
//     va_list arguments;
//     va_start(arguments, describe);
//     const auto src = list.next<const kepo_matrix_t *>(arguments);
//     const auto num = list.next<uint32_t>(arguments);
//     va_end(arguments);
//     PARAM_REQUIRE(list, num > 0);
//     PARAM_IF(list, num > 1, [&] {
//       list.forEach(num, [&](uint32_t i) { PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(src[i])); });
//     });
//     return list.status();
//   }
//   const yra::CheckerRegistration registration("Invert", ParamCheck_Invert);
//
// No condition is evaluated while the list is told, nor after one has failed.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

#include "algutils/include/inner/algutils/param_checker.h"

#define PARAM_REQUIRE(LIST, CONDITION) (LIST).require(#CONDITION, [&] { return CONDITION; })
#define PARAM_IF(LIST, CONDITION, ...) \
  (LIST).when(                         \
      #CONDITION, [&] { return CONDITION; }, __VA_ARGS__)

namespace yra {

class CheckList {
 public:
  CheckList(std::string *text, int describe) : text_(text), describes_(describe != 0) {}

  // The next argument of the operation; while the list is told there is none, and this is a zero.
  template <class T>
  T next(va_list &arguments) const {
    return describes_ ? T{} : va_arg(arguments, T);
  }

  template <class Test>
  void require(const char *condition, const Test &holds) {
    if (describes_) return tell(condition);
    if (status_ == 0 && !holds()) fail(condition);
  }
  template <class Test, class Group>
  void when(const char *condition, const Test &holds, const Group &group) {
    if (describes_) return tellGroup(std::string("if ") + condition + ":", group);
    if (status_ == 0 && holds()) group();
  }
  // group(i) for the elements of the batch.
  template <class Group>
  void forEach(uint32_t num, const Group &group) {
    if (describes_) return tellGroup("for i in range(num):", [&] { group(0); });
    for (uint32_t i = 0; i < num && status_ == 0; ++i) group(i);
  }

  int status() const { return status_; }

 private:
  template <class Group>
  void tellGroup(const std::string &head, const Group &group) {
    tell(head);
    ++depth_;
    group();
    --depth_;
  }
  void tell(const std::string &line);
  void fail(const char *condition);

  std::string *const text_;
  const bool describes_;
  int depth_ = 0;
  int status_ = 0;
};

// One static object of this type enters a checker while the library loads.
struct CheckerRegistration {
  CheckerRegistration(const char *name, ParamChecker checker, int unitType = 0) {
    RegisterParamChecker(name, checker, unitType);
  }
};

}  // namespace yra
