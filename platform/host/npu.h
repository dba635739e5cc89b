// What is open on the NPU.
#pragma once

#include <cstdint>

namespace nvt_host {

uint32_t networksOpen();
uint32_t operationsOpen();

}  // namespace nvt_host
