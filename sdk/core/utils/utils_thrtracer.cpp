/*
 * Records time stamps of threads in memory and writes them as a JSON file of trace events. A
 * thread signs in to get a slot, Init then gives a buffer to each slot that is signed in, and
 * Stamp adds samples to the calling thread's slot. A thread that signs in after Init can't record
 * until Init runs again, which discards what was recorded before. Each slot has its own lock, so
 * stamping threads don't wait for each other. The samples of an ended thread stay for Report until
 * a reset, a change of buffers or a new thread in need of the slot removes them.
 */
#include "sdk/core/utils/utils_thrtracer.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <time.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sdk/core/env.h"
#include "sdk/core/file.h"
#include "sdk/core/heap.h"
#include "sdk/core/immortal.h"
#include "sdk/core/module.h"
#include "sdk/core/sync.h"
#include "sdk/core/thread_end.h"
#include "sdk/core/utils_log.h"

struct zqyra_utils_tracer_sample_s {
  // The three strings are kept as pointers and read when the report is written, so they must live
  // until then, as literals do.
  const char *category;
  const char *name;
  const char *phase;
  int64_t wallNs;  // since the first sign-in
  // CPU time that the thread has used in its whole life, unlike wallNs.
  int64_t cpuNs;
  int64_t involuntarySwitches;
  int64_t voluntarySwitches;
  int32_t cpu;
  uint32_t batchSize;
  uint32_t frameId;
  void *algHandle;
  uint32_t cameraId;
};

namespace {

using Sample = zqyra_utils_tracer_sample_s;

constexpr uint32_t kMaxThreads = 128;
constexpr uint32_t kMaxSamples = 65536;
// 88 bytes a sample, so each signed-in thread gets a buffer of 5.5 MiB. A new field in the sample
// changes that and stops the build here.
static_assert(sizeof(Sample) * kMaxSamples == 0x580000);

// Ended: the thread has gone, but its samples are still there for a report.
enum class Use { Free, SignedIn, Ended };

// One thread's place. Its lock is held by the thread for the time of a stamp, by others to replace or read the samples.
class Slot {
 public:
  // The answer may be outdated as soon as the lock is released. A slot leaves Free only under
  // signIns, so a sign-in can rely on a free slot it has found.
  bool is(Use use) const {
    std::lock_guard<yra::Mutex> guard(lock_);
    return use_ == use;
  }

  void signIn(const char *name) {
    std::lock_guard<yra::Mutex> guard(lock_);
    // Must come before SignedIn is set: restart() drops the previous thread's buffer only while
    // the slot is not signed in.
    restart();
    use_ = Use::SignedIn;
    thread_ = pthread_self();
    yra::copyName(name_, name);
  }

  void signOut() {
    std::lock_guard<yra::Mutex> guard(lock_);
    // Called for all slots by the ending thread, so those of other threads are passed over here.
    if (use_ != Use::SignedIn || !pthread_equal(thread_, pthread_self())) return;
    use_ = Use::Ended;
    // Without samples there is nothing to keep for a report, and the slot becomes free at once.
    if (count_ == 0) restart();
  }

  // A signed-in thread keeps its place and its buffer and starts at 0; the slot of an ended one
  // becomes free.
  void reset() {
    std::lock_guard<yra::Mutex> guard(lock_);
    restart();
  }

  void replaceBuffer(yra::HeapArray<Sample> buffer) {
    std::lock_guard<yra::Mutex> guard(lock_);
    // The old buffer leaves with the parameter, which is destroyed after the guard, so the memory
    // is freed outside the lock.
    samples_.swap(buffer);
    restart();
  }

  enum class Stamped { Yes, AfterRestart, NoBuffer };
  Stamped stamp(const Sample &sample) {
    std::lock_guard<yra::Mutex> guard(lock_);
    if (!samples_) return Stamped::NoBuffer;
    const bool full = count_ == kMaxSamples;
    // Sample 65537 goes to index 0 and the count becomes 1: all earlier samples of the thread are
    // lost to the report.
    if (full) count_ = 0;
    samples_[count_++] = sample;
    return full ? Stamped::AfterRestart : Stamped::Yes;
  }

  // Copies the samples, so that the thread does not wait while they are written. False for a slot that nobody has.
  bool read(unsigned long *thread, std::string *name, std::vector<Sample> *samples) const {
    std::lock_guard<yra::Mutex> guard(lock_);
    if (use_ == Use::Free) return false;
    *thread = thread_;
    *name = name_;
    // Reads no further than the count, as the rest of the buffer is uninitialised.
    samples->assign(samples_.get(), samples_.get() + count_);
    return true;
  }

 private:
  void restart() {
    count_ = 0;
    if (use_ == Use::SignedIn) return;
    use_ = Use::Free;
    samples_.reset();
  }

  mutable yra::Mutex lock_;
  Use use_ = Use::Free;
  pthread_t thread_{};
  char name_[128] = {};
  yra::HeapArray<Sample> samples_;
  uint32_t count_ = 0;
};

// Never destroyed: threads may stamp and end while the process exits.
std::array<Slot, kMaxThreads> &slots() {
  static yra::Immortal<std::array<Slot, kMaxThreads>> all;
  return *all;
}

// Finding a free slot and taking it must be one step, or two threads could get the same one.
yra::Mutex signIns;  // one at a time
// Atomic, like the cutoff, because stamps read them without taking signIns.
std::atomic<int64_t> start{0};
std::atomic<int64_t> cutoff{0};

thread_local Slot *ownSlot = nullptr;
thread_local yra::ThreadEnd signOutAtEnd;

// A thread that has signed in more than once stamps into its first slot, but holds them all.
void signOut(void *) {
  // Cleared first, so that a stamp made later in the thread's end is refused and does not land in
  // a slot it no longer has.
  ownSlot = nullptr;
  for (Slot &each : slots()) each.signOut();
}

// Locks one slot after the other, so the count is no snapshot while threads end.
uint32_t countSlots(Use use) {
  return std::count_if(slots().begin(), slots().end(), [&](const Slot &slot) { return slot.is(use); });
}

Slot *findSlot(Use use) {
  const auto found = std::find_if(slots().begin(), slots().end(), [&](const Slot &slot) { return slot.is(use); });
  return found == slots().end() ? nullptr : &*found;
}

int64_t nanoseconds(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return now.tv_sec * int64_t{1000000000} + now.tv_nsec;
}

// Starts the time of all samples. Returns the seconds for which stamps are refused; negative: not set.
int startClock() {
  // The cap lets the seconds fit the int result and, multiplied by 1000000000, an int64_t.
  const int64_t skip = std::min<int64_t>(yra::env::number("YRA_TRACE_SKIP", -1), INT32_MAX);
  start = nanoseconds(CLOCK_MONOTONIC);
  // A skip of 5 refuses stamps for 5000000000 ns. A negative one counts as 0 here, so nothing is
  // refused.
  cutoff = start + std::max<int64_t>(skip, 0) * 1000000000;
  return static_cast<int>(std::max<int64_t>(skip, -1));
}

std::string escaped(const char *text) {
  std::string out;
  for (; *text; ++text) {
    const unsigned char c = *text;
    if (c < ' ') {
      char code[8];
      snprintf(code, sizeof code, "\\u%04x", c);
      out += code;
      continue;
    }
    if (c == '"' || c == '\\') out += '\\';
    out += *text;
  }
  return out;
}

// The file of a report, record by record.
class TraceFile {
 public:
  // Empties an existing file. When it can't be opened file_ is null, and nothing but isOpen() may
  // be called.
  explicit TraceFile(const char *path) : file_(fopen(path, "w")) {
    if (file_) fputs("{\"traceEvents\":[\n", file_.get());
  }

  bool isOpen() const { return file_ != nullptr; }
  int written() const { return written_; }
  int discarded() const { return discarded_; }

  void events(unsigned long thread, const std::vector<Sample> &samples) {
    // The keys and pointers refer to the samples, which must not change during the loop.
    std::map<std::string_view, const Sample *> begins;  // the last one of each name
    for (const Sample &sample : samples) {
      if (sample.phase[0] == 'B') begins[sample.name] = &sample;
      if (sample.phase[0] != 'E') {
        event(thread, sample, "{}");
        continue;
      }
      const auto begin = begins.find(sample.name);
      if (begin == begins.end()) {
        // The begin is missing, for example because the buffer was full and started again between
        // the two stamps.
        ++discarded_;
      } else {
        event(thread, sample, span(*begin->second, sample).c_str());
      }
    }
  }

  void threadName(unsigned long thread, const std::string &name) {
    separate();
    fprintf(file_.get(),
            "{\"name\": \"thread_name\", \"ph\": \"M\", \"pid\":%ld, \"tid\":%lu, \"args\": { \"name\" : \"%s\" } }",
            0L, thread, escaped(name.c_str()).c_str());
  }

  // False when not everything has reached the file.
  bool finish() {
    fputs("\n]}\n", file_.get());
    // Gives the file away, so this must be the last call that writes.
    return yra::closeWritten(std::move(file_));
  }

 private:
  void separate() {
    // The comma goes before each record but the first, since JSON allows none after the last.
    if (!first_) fputs(",\n", file_.get());
    first_ = false;
  }

  // Times are written in microseconds, as the trace format wants them: 1234567 ns become 1234.
  void event(unsigned long thread, const Sample &sample, const char *args) {
    separate();
    fprintf(
        file_.get(),
        "{\"cat\":\"%s\",\"pid\":%lu,\"tid\":%lu,\"ts\":%lld,\"tts\":%lld,\"ph\":\"%s\",\"name\":\"%s\",\"args\":%s}",
        escaped(sample.category).c_str(), 0UL, thread, static_cast<long long>(sample.wallNs / 1000),
        static_cast<long long>(sample.cpuNs / 1000), escaped(sample.phase).c_str(), escaped(sample.name).c_str(), args);
    ++written_;
  }

  static std::string span(const Sample &begin, const Sample &end) {
    const int64_t wall = end.wallNs - begin.wallNs;
    // Percentage of the span in which the thread had a CPU: 3 ms of CPU time in 4 ms give 75. A
    // span of no length gives 0 and avoids a division by zero.
    const int64_t dutyCycle = wall ? (end.cpuNs - begin.cpuNs) * 100 / wall : 0;
    char text[256];
    snprintf(text, sizeof text,
             "{\"preempted\":%lld,\"voluntary\":%lld,\"dutycycle(%%)\":%lld, \"cpuID\":%d, \"batchSize\":%d, "
             "\"algHandle\":\"%p\", \"frameId\":%d, \"cameraId\":%d}",
             static_cast<long long>(end.involuntarySwitches - begin.involuntarySwitches),
             static_cast<long long>(end.voluntarySwitches - begin.voluntarySwitches), static_cast<long long>(dutyCycle),
             end.cpu, end.batchSize, end.algHandle, end.frameId, end.cameraId);
    return text;
  }

  yra::File file_;
  bool first_ = true;
  int written_ = 0;
  int discarded_ = 0;
};

int notWritten(yra::Where where, const char *path) {
  LOG_ERR_AT(where, "tracer: file %s cannot be written\n", path);
  return -1;
}

}  // namespace

int ZQYRA_SDK_Utils_ThrTracer_SignIn(zqyra_osa_thr_obj_s *, const char *name) try {
  // The sign-out is arranged before a slot is taken, so that no slot stays with a thread that has
  // ended.
  if (!name || !signOutAtEnd.call(signOut)) return FATAL_REPORT(-1);
  bool first;
  int skipSeconds = -1;
  {
    std::lock_guard<yra::Mutex> guard(signIns);
    // With every slot free there are no samples left either, so the clock can start again without
    // mixing two time bases in one report.
    first = countSlots(Use::Free) == kMaxThreads;
    if (first) skipSeconds = startClock();
    Slot *slot = findSlot(Use::Free);
    // Slots of ended threads are taken last, because their samples are lost with that.
    if (!slot) slot = findSlot(Use::Ended);
    if (!slot) return -1;
    slot->signIn(name);
    if (!ownSlot) ownSlot = slot;
  }
  if (first) {
    timespec resolution{};
    clock_getres(CLOCK_THREAD_CPUTIME_ID, &resolution);
    LOG_INFO("tracer: clock resolution %ld ns\n", resolution.tv_nsec);
  }
  if (skipSeconds >= 0) LOG_INFO("tracer: recording starts after %d seconds\n", skipSeconds);
  LOG_INFO("tracer: thread %lu registered as %s\n", pthread_self(), name);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ThrTracer_Init(void) {
  LOG_TABLE("tracer: buffers for %d threads\n", countSlots(Use::SignedIn));
  // Goes through the other slots too: they get a null buffer, which frees the slots of ended
  // threads.
  for (Slot &slot : slots()) {
    yra::HeapArray<Sample> buffer;
    if (slot.is(Use::SignedIn)) {
      // Not cleared: nobody reads beyond the count, and pages that no sample has touched take no memory.
      buffer.reset(static_cast<Sample *>(ZQYRA_SDK_MemAlloc(kMaxSamples * sizeof(Sample))));
      if (!buffer) {
        // Takes back the buffers given out so far, so that a failure leaves no thread recording.
        ZQYRA_SDK_Utils_ThrTracer_DeInit();
        return FATAL_REPORT(-1);
      }
    }
    slot.replaceBuffer(std::move(buffer));
  }
  return 0;
}

// Threads stay signed in, but their stamps fail until Init gives them buffers again.
int ZQYRA_SDK_Utils_ThrTracer_DeInit(void) {
  for (Slot &slot : slots()) slot.replaceBuffer(nullptr);
  return 0;
}

int ZQYRA_SDK_Utils_ThrTracer_Reset(void) {
  for (Slot &slot : slots()) slot.reset();
  return 0;
}

int ZQYRA_SDK_Utils_ThrTracer_Stamp(const char *category, const char *phase, const zqyra_utils_tracer_info_s *info) {
  if (!category || !phase || !info || !info->name) return FATAL_REPORT(-1);
  // The clocks are read before anything that may wait or log, so that the tracer's own work stays
  // out of the time.
  const int64_t wall = nanoseconds(CLOCK_MONOTONIC);
  const int64_t cpuTime = nanoseconds(CLOCK_THREAD_CPUTIME_ID);
  rusage usage{};
  if (getrusage(RUSAGE_THREAD, &usage) != 0) {
    LOG_ERR("tracer: thread usage not available\n");
    return -1;
  }
  if (wall < cutoff) {
    LOG_ERR("tracer: stamp before recording starts\n");
    return -1;
  }
  if (!ownSlot) {
    LOG_ERR("tracer: thread %lu is not registered\n", pthread_self());
    LOG_ERR("tracer: stamp not recorded\n");
    return -1;
  }
  const Slot::Stamped stamped =
      ownSlot->stamp({category, info->name, phase, wall - start, cpuTime, usage.ru_nivcsw, usage.ru_nvcsw,
                      sched_getcpu(), info->batchSize, info->frameId, info->algHandle, info->cameraId});
  if (stamped == Slot::Stamped::NoBuffer) {
    LOG_ERR("tracer: no sample buffer for the stamp\n");
    return -1;
  }
  // The sample has been recorded all the same, hence the result 0.
  if (stamped == Slot::Stamped::AfterRestart) {
    LOG_ERR("tracer: limit of %d samples reached by thread %lu\n", kMaxSamples, pthread_self());
  }
  return 0;
}

int ZQYRA_SDK_Utils_ThrTracer_Report(const char *path) try {
  if (!path) return FATAL_REPORT(-1);
  if (countSlots(Use::Free) == kMaxThreads) {
    LOG_ERR("tracer: nothing to report, no thread registered\n");
    return -1;
  }
  TraceFile file(path);
  if (!file.isOpen()) return notWritten(YRA_HERE, path);

  std::vector<std::pair<unsigned long, std::string>> threads;
  std::vector<Sample> samples;
  unsigned long thread = 0;
  std::string name;
  // Locks one slot at a time, so threads go on stamping while the others are written.
  for (const Slot &slot : slots()) {
    if (!slot.read(&thread, &name, &samples)) continue;
    file.events(thread, samples);
    threads.emplace_back(thread, name);
  }
  LOG_TABLE("tracer: %zu threads\n", threads.size());
  for (const auto &[id, title] : threads) file.threadName(id, title);
  // Write errors, such as a full disk, may show up only when the file is closed.
  if (!file.finish()) return notWritten(YRA_HERE, path);
  LOG_ERR("tracer: %d events written, %d discarded, file %s\n", file.written(), file.discarded(), path);
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}
