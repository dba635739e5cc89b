// Platform memory as the engines see it.
#pragma once

#include <cstdint>

namespace nvt_host {

// The device view at a physical address; null unless all the bytes lie in one block that is taken.
uint8_t *deviceView(uint64_t phys, uint64_t size);

uint32_t blocksTaken();
uint32_t mappingsTaken();

}  // namespace nvt_host
