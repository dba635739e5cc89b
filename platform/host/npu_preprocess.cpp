#include "platform/host/npu.h"
namespace nvt_host {
uint32_t operationsOpen() {
  return 0;
}
}  // namespace nvt_host
