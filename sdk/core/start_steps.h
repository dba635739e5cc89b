// The start and stop of a group of modules as one table.
#pragma once

#include <cstddef>
#include <cstdint>

#include "sdk/core/utils_log.h"

namespace yra {

struct StartStep {
  int (*start)();
  int (*stop)();  // null: nothing to undo
  const char *stopName;
  uint32_t stopOrder;  // the step with the lowest number is stopped first
  bool quiet = false;  // a failed stop neither holds up the others nor is logged, but is the result when they succeed
  uint32_t done = 0;   // starts of this step that have not been undone
};

class StartSteps {
 public:
  // The steps in starting order, in a table that outlives this.
  template <size_t N>
  constexpr explicit StartSteps(StartStep (&steps)[N]) : first_(steps), end_(steps + N) {}

  // Counts one more user and runs the steps that are not done for that one; their modules count for themselves. When
  // one fails, what is done is undone and the failure returned.
  int start(Where where);
  // Undoes the steps for one user, up to the first that fails. A step counts as undone even then: its module has given
  // back one user, whom the next start counts again.
  int stop(Where where);

 private:
  StartStep *nextToStop();

  StartStep *const first_;
  StartStep *const end_;
  uint32_t users_ = 0;
};

}  // namespace yra
