// The guard against exceptions, for plain functions, whose callers may be in C, and for what threads run.
//
// A layer makes one guard that writes to its own log, and runs its functions through it:
//
//   inline void logException(const char *what) { ALG_LOG_ERR("Standard exception: %s\n", what); }
//   inline constexpr yra::Guard guarded(logException);
//
//   int KEPO_GRV_Engine_Run(Engine *engine) { return guarded([=] { return engine->run(); }); }
#pragma once

#include <cxxabi.h>

#include <exception>
#include <type_traits>

namespace yra {

class Guard {
 public:
  using Report = void (*)(const char *what);

  constexpr explicit Guard(Report report) : report_(report) {}

  // Runs the function. What it throws is reported, and the answer is then -1, null, false or nothing, by its type.
  template <class F>
  auto operator()(F &&function) const {
    using Result = decltype(function());
    if constexpr (std::is_void_v<Result>) {
      (*this)(false, [&] { return function(), true; });
    } else if constexpr (std::is_pointer_v<Result> || std::is_same_v<Result, bool>) {
      return (*this)(Result{}, function);
    } else {
      return (*this)(static_cast<Result>(-1), function);
    }
  }

  // The same with a failure code of the caller's.
  template <class F>
  std::invoke_result_t<F &> operator()(std::invoke_result_t<F &> failure, F &&function) const {
    try {
      return function();
    } catch (const std::exception &exception) {
      report_(exception.what());
    } catch (const abi::__forced_unwind &) {
      throw;  // The application ends its own thread, and the C library aborts if that is swallowed.
    } catch (...) {
      report_("unknown");
    }
    return failure;
  }

 private:
  Report report_;
};

}  // namespace yra
