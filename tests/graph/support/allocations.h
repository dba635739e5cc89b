// For tests that a warm engine allocates nothing.
#pragma once

#include <cstdint>
#include <tuple>

// So far: by C++ code, from the core's heap, and from the chip. What the stand-in takes to compute does not count.
std::tuple<int, uint32_t, uint32_t> allocations();
