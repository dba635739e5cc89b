// What the pipeline itself costs a frame, from Putdata to the callback, with an algorithm that does nothing. The
// channels take turns at being fed. Each row is the best of several rounds; processor time is that of all threads, the
// feeding one included.
//
// Nearly all of that time is the kernel's, for putting threads to sleep and waking them. So the rows also tell how
// often that happened, and how many frames shared a job: only rows that agree in the latter are alike.
#include <semaphore.h>
#include <sys/resource.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "sdk/core/utils_log.h"
#include "sdk/pipeline/container.h"

namespace {

constexpr uint32_t kFrames = 4000;
constexpr int kRounds = 5;

struct Load {
  uint32_t inFlight;
  uint32_t framesPerCall;
  uint32_t batchSize;
};

sem_t room;
std::atomic<uint32_t> batches;
std::vector<double> delays(kFrames);  // on the way in: when the frame was put

double microseconds(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
}

double contextSwitches() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_nvcsw + usage.ru_nivcsw);
}

int frameCameOut(void *, zqyra_sdk_metabuf_s *frame) {
  delays[frame->frameId] = microseconds(CLOCK_MONOTONIC) - delays[frame->frameId];
  return sem_post(&room);
}

void check(int status) {
  if (status == 0) return;
  fprintf(stderr, "the pipeline refused\n");
  exit(1);
}

zqyra_sdk_container_s *makeContainer(std::vector<char> &channels, uint32_t batchSize) {
  zqyra_sdk_container_init_s init{};
  init.statEnable = 1;
  init.batchSize = batchSize;
  init.outDataCb = frameCameOut;
  init.version = ZQYRA_SDK_CONTAINER_VERSION;
  zqyra_sdk_container_s *container = nullptr;
  check(ZQYRA_SDK_Container_Create(&init, &container));

  zqyra_sdk_alg_desc_s idle{};
  idle.algId = idle.resCount = 1;
  idle.Create = [](void **out, void *) { return *out = &room, 0; };
  idle.Delete = [](void *) { return 0; };
  idle.Process = [](void *, uint32_t, zqyra_sdk_metabuf_list_s *, const zqyra_sdk_metabuf_clone_s *) {
    return ++batches, 0;
  };
  zqyra_sdk_alg_attach_s how{};
  how.cpuId = ZQYRA_SDK_ANY_CPU;
  check(container->Alg_Attach(container, &idle, &how));
  for (char &channel : channels) {
    zqyra_sdk_chl_info_s chl{&channel, {1}, {}};
    chl.req[0].algId = idle.algId;
    check(container->Addchannel(container, &chl));
  }
  return container;
}

void feed(zqyra_sdk_container_s *container, std::vector<char> &channels, const Load &load) {
  std::vector<zqyra_sdk_frame_desc_s> frames(load.framesPerCall);
  for (uint32_t call = 0, frameId = 0; frameId < kFrames; ++call) {
    for (uint32_t i = 0; i < load.framesPerCall; ++i) sem_wait(&room);
    for (zqyra_sdk_frame_desc_s &frame : frames) {
      frame.numData = 2;
      frame.frameId = frameId++;
      delays[frame.frameId] = microseconds(CLOCK_MONOTONIC);
    }
    check(container->Putdata(container, &channels[call % channels.size()], load.framesPerCall, frames.data()));
  }
  for (uint32_t i = 0; i < load.inFlight; ++i) sem_wait(&room);
}

struct Figures {
  double framesPerJob;
  double switches;  // this and the next per frame
  double processorTime;
  double framesPerSecond;
  double median;
  double percentile99;
};

Figures runRound(zqyra_sdk_container_s *container, std::vector<char> &channels, const Load &load) {
  sem_init(&room, 0, load.inFlight);
  batches = 0;
  const double switchesBefore = contextSwitches();
  const double processorStart = microseconds(CLOCK_PROCESS_CPUTIME_ID), start = microseconds(CLOCK_MONOTONIC);
  feed(container, channels, load);
  const double processorTime = microseconds(CLOCK_PROCESS_CPUTIME_ID) - processorStart;
  const double elapsed = microseconds(CLOCK_MONOTONIC) - start;
  const double switches = contextSwitches() - switchesBefore;
  std::sort(delays.begin(), delays.end());
  return {double{kFrames} / batches, switches / kFrames,  processorTime / kFrames,
          kFrames * 1e6 / elapsed,   delays[kFrames / 2], delays[kFrames * 99 / 100]};
}

Figures measure(uint32_t channelCount, const Load &load) {
  std::vector<char> channels(channelCount);
  zqyra_sdk_container_s *const container = makeContainer(channels, load.batchSize);
  Figures best = runRound(container, channels, load);
  for (int round = 1; round < kRounds; ++round) {
    const Figures figures = runRound(container, channels, load);
    if (figures.processorTime < best.processorTime) best = figures;
  }
  check(ZQYRA_SDK_Container_Destroy(container));
  printf("%8u %9u %8u %5u %10.1f %8.1f %14.1f %9.0f %10.1f %8.1f", channelCount, load.inFlight, load.framesPerCall,
         load.batchSize, best.framesPerJob, best.switches, best.processorTime, best.framesPerSecond, best.median,
         best.percentile99);
  return best;
}

void compare(const Load &load) {
  const double alone = measure(1, load).processorTime;
  printf("\n");
  printf("  %.2f times one channel\n", measure(16, load).processorTime / alone);
}

}  // namespace

int main() {
  const zqyra_utils_log_write_fn silence = [](uint32_t, uint32_t, const char *, va_list) { return 0; };
  ZQYRA_SDK_Utils_LogRegister(&silence);
  setlinebuf(stdout);
  printf("channels in flight per call batch frames/job switches  processor, us  frames/s median, us  p99, us\n");
  for (const Load &load : {Load{1, 1, 1}, Load{16, 1, 1}, Load{16, 4, 4}, Load{16, 16, 16}}) compare(load);
  printf("Single frames that pile up: one channel makes batches of them, which sixteen with a frame each cannot.\n");
  compare({16, 1, 16});
}
