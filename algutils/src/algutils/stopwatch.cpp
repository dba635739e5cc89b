/*
 * Measures wall-clock time, process CPU time and thread CPU time inside a buffer that the caller
 * owns. The front of the buffer holds readable text, its tail the binary state, which a Stopwatch
 * copies out at the start of each function and back at its end. A start must come before its stop;
 * stopping adds the run to the totals, while runs are counted by a separate call. The state is
 * taken from the buffer as found, so totals mean something only if it was zeroed or reset first.
 */
#include "algutils/include/inner/algutils/stopwatch.h"

#include <time.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstring>

namespace {

struct Times {
  double real = 0;
  double process = 0;
  double thread = 0;
};

struct Span {
  timespec start;
  timespec stop;

  // The nanosecond part may be negative and still adds up: from 1 s 900000000 ns to 3 s 100000000
  // ns is 2000 - 800 = 1200 ms.
  double ms() const { return (stop.tv_sec - start.tv_sec) * 1000.0 + (stop.tv_nsec - start.tv_nsec) * 1e-6; }
};

struct State {
  Times total;
  Span real;
  Span process;
  Span thread;
  uint32_t count;

  // The member pointer selects start or stop, so one function takes either reading on all three
  // clocks.
  void read(timespec Span::*end) {
    clock_gettime(CLOCK_REALTIME, &(real.*end));
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &(process.*end));
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &(thread.*end));
  }
};
constexpr int kStateBytes = 128;
// The state is copied into a tail of this size, so a State that outgrew it would run past the
// buffer.
static_assert(sizeof(State) <= kStateBytes);

// Takes the state out of the buffer and puts it back.
class Stopwatch {
 public:
  Stopwatch(char *buffer, int len) : text_(buffer) {
    if (len < 1) return;
    // Rounding down to a multiple of 16 keeps the state inside the buffer. At address 1004 with
    // length 256, end is 1132, rounded to 1120; that leaves 116 bytes for text, and the state lies
    // from 1120 on.
    const auto end = reinterpret_cast<intptr_t>(buffer) + len - kStateBytes;
    const intptr_t capacity = (end & ~intptr_t{15}) - reinterpret_cast<intptr_t>(buffer);
    // capacity_ stays 0 on this path, so the object tests false and the destructor writes nothing
    // back.
    if (capacity < 1) {
      snprintf(buffer, len, "buffer is small");
      return;
    }
    capacity_ = capacity;
    memcpy(&state, buffer + capacity_, sizeof state);
  }
  ~Stopwatch() {
    if (*this) memcpy(text_ + capacity_, &state, sizeof state);
  }
  Stopwatch(const Stopwatch &) = delete;
  Stopwatch &operator=(const Stopwatch &) = delete;

  explicit operator bool() const { return capacity_ > 0; }

  template <class... Args>
  void write(const char *format, Args... args) {
    // Limited to capacity_, so long text is cut before it reaches the stored state.
    snprintf(text_, capacity_, format, args...);
  }

  State state{};

 private:
  char *const text_;
  size_t capacity_ = 0;
};

// exchange returns the old value, so a single caller in the process does the warm-up. Relaxed
// order is enough, as no other data depends on the flag.
std::atomic<bool> everStarted{false};

}  // namespace

void clock_start(char *buffer, int len) {
  Stopwatch watch(buffer, len);
  if (!watch) return;
  // The first readings of a process are slow: let them pass before the one that counts.
  if (!everStarted.exchange(true, std::memory_order_relaxed)) {
    watch.state.read(&Span::start);
    watch.state.read(&Span::stop);
  }
  watch.state.read(&Span::start);
  watch.write("clock started");
}

void clock_stop(char *buffer, int len) {
  Stopwatch watch(buffer, len);
  if (!watch) return;
  State &state = watch.state;
  state.read(&Span::stop);
  const Times run{state.real.ms(), state.process.ms(), state.thread.ms()};
  state.total.real += run.real;
  state.total.process += run.process;
  state.total.thread += run.thread;
  watch.write("real: %.6lf ms, proc: %.6lf ms, thrd: %.6lf ms", run.real, run.process, run.thread);
}

// Clears totals and count but keeps the last start reading.
void clock_reset(char *buffer, int len) {
  Stopwatch watch(buffer, len);
  if (!watch) return;
  watch.state.total = {};
  watch.state.count = 0;
  watch.write("clock reset");
}

// Changes the state only; the text stays as the last call left it.
void clock_count(char *buffer, int len) {
  Stopwatch watch(buffer, len);
  if (watch) ++watch.state.count;
}

void clock_report(char *buffer, int len) {
  Stopwatch watch(buffer, len);
  if (!watch) return;
  const Times &total = watch.state.total;
  const uint32_t count = watch.state.count;
  // Without counted runs there is no average, and the division by count is avoided.
  if (count == 0) {
    watch.write("[Total] real: %.6lf ms, proc: %.6lf ms, thrd: %.6lf ms", total.real, total.process, total.thread);
    return;
  }
  watch.write(
      "[Total(%d)] real: %.6lf ms, proc: %.6lf ms, thrd: %.6lf ms, "
      "[Average] real: %.6lf ms, proc: %.6lf ms, thrd: %.6lf ms",
      count, total.real, total.process, total.thread, total.real / count, total.process / count, total.thread / count);
}
