// What every function of the stand-in begins with.
#pragma once

#include <cstdint>

#include "platform/host/nvt_host.h"

namespace nvt_host {

enum class Service { None, Common, Memory, Npu, Gfx, Ive };

// Counts the call, and lasts as long as it does.
class Call {
 public:
  Call(const char *function, Service needed);
  ~Call();
  Call(const Call &) = delete;
  Call &operator=(const Call &) = delete;

  // 0, or the result with which it has to fail: as a test wants it, or since the service is not up.
  const int fault;
};

// Says why a call is refused, and answers with its failure.
int refuse(const char *function, const char *why, ...) __attribute__((format(printf, 2, 3)));

int startService(const char *function, Service service);
int stopService(const char *function, Service service);

const Chip &chip();

}  // namespace nvt_host
