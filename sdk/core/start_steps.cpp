#include "sdk/core/start_steps.h"

#include <algorithm>

namespace yra {

int StartSteps::start(Where where) {
  for (StartStep &step : steps_) {
    if (step.done) continue;
    const int status = step.start();
    if (status != 0) {
      stop(where);
      return FATAL_REPORT_AT(where, status);
    }
    step.done = true;
  }
  return 0;
}

int StartSteps::stop(Where where) {
  std::vector<StartStep *> order;
  for (StartStep &step : steps_) order.push_back(&step);
  std::sort(order.begin(), order.end(),
            [](const StartStep *a, const StartStep *b) { return a->stopOrder < b->stopOrder; });

  int quietStatus = 0;
  for (StartStep *step : order) {
    if (!step->done) continue;
    step->done = false;
    const int status = step->stop ? step->stop() : 0;
    if (status == 0) continue;
    if (step->quiet) {
      quietStatus = status;
      continue;
    }
    LOG_ERR_AT(where, "%s return error! code:%d\n", step->stopName, status);
    return status;
  }
  return quietStatus;
}

}  // namespace yra
