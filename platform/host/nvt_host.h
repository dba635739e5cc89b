// The handles by which tests steer the stand-in of the chip: calls that fail, calls counted, and what is still taken.
//
// The stand-in is strict. It refuses what is out of order, and then says why on standard error. Platform memory has two
// views that meet only when the cache is flushed, and is never zeroed.
#pragma once

#include <cstdint>

namespace nvt_host {

// What a call answers that was made to fail, unless the test chose another result.
constexpr int kFailure = -77;

// Lets calls of a vendor function fail (null: of any one, counted together): `times` of them, after `skip` that work.
// Functions that answer with an address or a handle give their own failure value.
void failCalls(const char *function, uint32_t skip = 0, uint32_t times = 1, int result = kFailure);
// How many calls have failed so since the last reset.
uint32_t failedCalls();
// The name of the last of them.
const char *lastFailedCall();
// Calls of a function since the last reset; null: of all.
uint32_t calls(const char *function = nullptr);
// Forgets what shall fail and sets the counts to 0.
void reset();

// Whether the calling thread is inside a vendor function. What it allocates there, the chip would not.
bool insideCall();

// What is taken from the chip at this moment.
struct Usage {
  uint32_t services;  // of common, memory, NPU, GFX and IVE
  uint32_t blocks;
  uint32_t mappings;
  uint32_t networks;
  uint32_t operations;  // of the pre-processing engine
};
Usage usage();

inline bool operator==(const Usage &a, const Usage &b) {
  return a.services == b.services && a.blocks == b.blocks && a.mappings == b.mappings && a.networks == b.networks &&
         a.operations == b.operations;
}

struct Chip {
  uint32_t ddrs = 2;
  uint64_t ddrBytes = uint64_t(2) << 30;
  uint32_t preferredDdr = 0;  // for both pools
  uint32_t shadowBuffer = 0;  // what the NPU asks for at its start
  uint32_t freePid = 0;       // 0: this process is the first one on the chip
};
// Another chip, for a test that has nothing taken.
void setChip(const Chip &chip);

}  // namespace nvt_host
