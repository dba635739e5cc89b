#include "tests/graph/support/allocations.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "platform/host/nvt_host.h"
#include "platform/novatek/novatek_api.h"
#include "sdk/core/memory/utils_mem.h"
#include "tests/support/allocation_count.h"

namespace {
int standInAllocations = 0;
}

// The stand-in allocates while it computes a network, which the chip does not. This one counts how often.
int vendor_ai3_net_proc(uint32_t net) {
  // RTLD_NEXT skips this definition, so the wrapper calls the next one instead of itself.
  static const auto standIn = reinterpret_cast<int (*)(uint32_t)>(dlsym(RTLD_NEXT, __func__));
  const int before = allocationCount();
  const int status = standIn(net);
  standInAllocations += allocationCount() - before;
  return status;
}

std::tuple<int, uint32_t, uint32_t> allocations() {
  zqyra_utils_mem_stat_s handles[16];
  uint32_t count = std::size(handles), fromCore = 0;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetDebugStats(handles, &count), 0);
  for (uint32_t i = 0; i < count; ++i) fromCore += handles[i].allocCount;
  const uint32_t fromChip = nvt_host::calls("hd_common_mem_alloc") + nvt_host::calls("hd_common_mem_get_block");
  return {allocationCount() - standInAllocations, fromCore, fromChip};
}
