#include "sdk/core/start_steps.h"

namespace yra {

int StartSteps::start(Where where) {
  ++users_;
  for (StartStep *step = first_; step != end_; ++step) {
    if (step->done >= users_) continue;
    const int status = step->start();
    if (status != 0) {
      stop(where);
      return FATAL_REPORT_AT(where, status);
    }
    ++step->done;
  }
  return 0;
}

StartStep *StartSteps::nextToStop() {
  StartStep *next = nullptr;
  for (StartStep *step = first_; step != end_; ++step) {
    if (step->done > users_ && (!next || step->stopOrder < next->stopOrder)) next = step;
  }
  return next;
}

int StartSteps::stop(Where where) {
  if (users_ > 0) --users_;
  int quietStatus = 0;
  while (StartStep *const step = nextToStop()) {
    --step->done;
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
