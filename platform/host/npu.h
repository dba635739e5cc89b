// What the files of the NPU share.
#pragma once

#include <chrono>
#include <cstdint>

namespace nvt_host {

uint32_t networksOpen();
uint32_t operationsOpen();

// The vendor's queries about a network that is not open yet.
int queryModel(const char *function, uint32_t item, void *record);

// For the NPU's utilisation.
void addBusyTime(std::chrono::nanoseconds time);

}  // namespace nvt_host
