#include "tests/road/failure_walk.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <opencv2/core/utility.hpp>
#include <string_view>
#include <thread>

#include "platform/host/nvt_host.h"
#include "tests/road/failing_heap.h"

namespace {

constexpr unsigned kSecondsToHang = 120;

// The emulator and the sanitiser are too slow for every step; they take a sample.
#if defined(__aarch64__) || defined(__SANITIZE_ADDRESS__)
constexpr int kStride = 37;
#else
constexpr int kStride = 1;
#endif

enum Verdict { kSound, kNothingFailed, kWrong = 10, kChipNotIdle, kNoSecondWalk, kBlocksLost };

const char *describe(int verdict) {
  switch (verdict) {
    case kWrong:
      return "a result was wrong, or something could not be given back";
    case kChipNotIdle:
      return "something of the chip stayed taken";
    case kNoSecondWalk:
      return "the road did not work afterwards";
    case kBlocksLost:
      return "memory was lost";
    default:
      return "it crashed or hung";
  }
}

pid_t spawn(const std::function<int()> &function) {
  fflush(nullptr);
  const pid_t child = fork();
  if (child != 0) return child;
  if (!getenv("WALK_STEP")) dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);
  alarm(kSecondsToHang);
  const int status = function();
  fflush(nullptr);
  _exit(status);
}

int exitStatus(int status) {
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// On a thread of its own, which gives back its working memory when it ends. That of a unit which has taken over from
// one without memory would else count as lost.
Outcome travel(const Road &road) {
  Outcome outcome = Outcome::wrong;
  std::thread([&] { outcome = road(); }).join();
  return outcome;
}

// The blocks that the library keeps for good once it has been used.
int keptBlocks(const Road &road) {
  const int before = failing_heap::liveBlocks();
  const bool works = travel(road) == Outcome::arrived && travel(road) == Outcome::arrived;
  return works ? failing_heap::liveBlocks() - before : -1;
}

Verdict walk(const Road &road, int step, bool fromThereOn, int kept) {
  const int before = failing_heap::liveBlocks();
  const Outcome outcome = travel([&] {
    failing_heap::fail(step, fromThereOn);
    return road();
  });
  if (!failing_heap::heal()) return outcome == Outcome::arrived ? kNothingFailed : kWrong;
  if (outcome == Outcome::wrong) return kWrong;
  if (!(nvt_host::usage() == nvt_host::Usage{})) return kChipNotIdle;
  if (travel(road) != Outcome::arrived) return kNoSecondWalk;
  return failing_heap::liveBlocks() - before > kept ? kBlocksLost : kSound;
}

bool givesBack(std::string_view call) {
  if (call == "hd_common_mem_get") return true;  // A block is looked up before it is freed.
  const std::string_view words[] = {"free", "release", "munmap", "uninit", "close", "stop"};
  return std::any_of(std::begin(words), std::end(words), [&](auto word) { return call.find(word) != call.npos; });
}

Verdict walkOnFailingChip(const Road &road, int step) {
  nvt_host::failCalls(nullptr, step);
  const Outcome outcome = road();
  if (nvt_host::failedCalls() == 0) return outcome == Outcome::arrived ? kNothingFailed : kWrong;
  if (givesBack(nvt_host::lastFailedCall())) return kSound;
  if (outcome == Outcome::wrong) return kWrong;
  if (!(nvt_host::usage() == nvt_host::Usage{})) return kChipNotIdle;
  return road() == Outcome::arrived ? kSound : kNoSecondWalk;
}

// Starts walks side by side until one has met no failure. WALK_STEP=n in the environment takes only that step, with the
// library's log.
void walkAll(const char *how, const std::function<Verdict(int step)> &walkAt) {
  const char *const only = getenv("WALK_STEP");
  std::map<pid_t, int> running;
  int next = only ? atoi(only) : 0, sound = 0, faults = 0;
  for (bool more = true; more || !running.empty();) {
    if (more && running.size() < std::thread::hardware_concurrency()) {
      running[spawn([&] { return walkAt(next); })] = next;
      next += kStride;
      more = !only;
      continue;
    }
    int status = 0;
    const int step = running.extract(wait(&status)).mapped();
    const int verdict = exitStatus(status);
    if (verdict == kSound) {
      ++sound;
    } else if (verdict == kNothingFailed) {
      more = false;
    } else {
      ADD_FAILURE() << "step " << step << " failed " << how << ": " << describe(verdict);
      more = more && ++faults < 20;
    }
  }
  EXPECT_GT(sound, 0);
  printf("%d walks with a step that failed %s\n", sound, how);
}

}  // namespace

int exitStatusOf(const std::function<int()> &function) {
  int status = 0;
  waitpid(spawn(function), &status, 0);
  return exitStatus(status);
}

void walkWithFailingAllocations(const Road &road) {
  cv::setNumThreads(0);  // The stand-in's allocations are known by the thread that makes them.
  int counts[2];
  ASSERT_EQ(pipe(counts), 0);
  int kept = -1;
  ASSERT_EQ(exitStatusOf([&] { return kept = keptBlocks(road), write(counts[1], &kept, sizeof kept) < 0; }), 0);
  ASSERT_EQ(read(counts[0], &kept, sizeof kept), ssize_t{sizeof kept});
  close(counts[0]);
  close(counts[1]);
  ASSERT_GE(kept, 0) << "The road does not work.";

  walkAll("once", [&](int step) { return walk(road, step, false, kept); });
  walkAll("from there on", [&](int step) { return walk(road, step, true, kept); });
}

void walkWithFailingVendorCalls(const Road &road) {
  walkAll("on the chip", [&](int step) { return walkOnFailingChip(road, step); });
}
