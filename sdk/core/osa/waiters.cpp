#include "sdk/core/osa/waiters.h"

namespace yra {

LateCondition::~LateCondition() {
  // A pause, not a yield: the waker may have a lower real-time priority.
  const timespec pause{0, 50000};
  while (signalsDue_ > 0) nanosleep(&pause, nullptr);
}

int waitResult(int status, uint32_t timeout, Where where) {
  switch (status) {
    case 0:
      return 0;
    case ETIMEDOUT:
      return -2;
    case EAGAIN:
    case ECANCELED:
      return -1;
    default:
      LOG_ERR_AT(where, "%s failed, ret:%d\n", timeout == kForever ? "pthread_cond_wait" : "pthread_cond_timedwait",
                 status);
      return -1;
  }
}

}  // namespace yra
