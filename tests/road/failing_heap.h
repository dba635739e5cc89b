// The heap of this program, whose allocations can be made to fail, in all threads and libraries. What the chip's
// stand-in allocates neither fails nor counts.
#pragma once

namespace failing_heap {

// After so many good allocations the next one fails, or all do.
void fail(int after, bool fromThereOn);
// Ends that, and tells whether one has failed.
bool heal();

// Allocated and not freed. Always 0 under the address sanitiser.
int liveBlocks();

}  // namespace failing_heap
