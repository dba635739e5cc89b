#include "sdk/core/utils_mem_backend.h"

#include <atomic>

#include "sdk/core/utils_log.h"

namespace {

std::atomic<const zqyra_utils_mem_platform_s *> platform{nullptr};

}  // namespace

int ZQYRA_SDK_Utils_Mem_RegPlatform(const zqyra_utils_mem_platform_s *functions) {
  if (functions && !(functions->alloc && functions->free && functions->flush && functions->invalidate)) {
    return FATAL_REPORT(-1);
  }
  platform.store(functions, std::memory_order_release);
  return 0;
}
