// Walks a road through the library again and again, each time in a fresh process and with another step failing.
#pragma once

#include <functional>

enum class Outcome {
  arrived,  // with the right results
  refused,  // a call failed and said so
  wrong,    // a call answered 0 with a wrong result, or what was made could not be given back
};

// From the library's start to its stop, which it reaches whatever fails. A road allocates nothing itself, and the
// process that hands one in has not used the library yet: first uses are part of the walk.
using Road = std::function<Outcome()>;

// Lets each allocation on the road fail in turn, those inside the C and C++ libraries too: once, and from there on. No
// walk may crash, hang, be wrong or leave something taken, and after each the road must work again.
void walkWithFailingAllocations(const Road &road);

// The same with each call of the chip's services, once. When a call fails that gives something back, that may stay
// taken.
void walkWithFailingVendorCalls(const Road &road);

// Runs the function in a process of its own without output, and answers its exit status; -1 for a crash or a hang.
int exitStatusOf(const std::function<int()> &function);
