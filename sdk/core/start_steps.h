// The start and stop of a group of modules as one table.
#pragma once

#include <cstdint>
#include <vector>

#include "sdk/core/utils_log.h"

namespace yra {

struct StartStep {
  int (*start)();
  int (*stop)();  // null: nothing to undo
  const char *stopName;
  uint32_t stopOrder;  // the step with the lowest number is stopped first
  bool quiet = false;  // a failed stop neither holds up the others nor is logged, but is the result when they succeed
  bool done = false;
};

class StartSteps {
 public:
  // The steps in starting order.
  explicit StartSteps(std::vector<StartStep> steps) : steps_(std::move(steps)) {}

  // Runs the steps that are not done. When one fails, what is done is undone and the failure returned.
  int start(Where where);
  // Undoes the steps that are done, up to the first that fails. A step counts as undone even then: its module has given
  // back one user, whom the next start counts again.
  int stop(Where where);

 private:
  std::vector<StartStep> steps_;
};

}  // namespace yra
