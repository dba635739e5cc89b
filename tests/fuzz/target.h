// What a fuzz target defines. libFuzzer runs it, or mutate.cpp where there is none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size);

// Sound inputs that mutations start from.
std::vector<std::string> fuzzSeeds();
