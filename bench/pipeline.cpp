// What the pipeline itself costs a frame, from Putdata to the callback, with an algorithm that does nothing. Each frame
// is put by a call of its own, the channels taking turns, and so many are let in at once. Each row is the best of
// several rounds; processor time is that of all threads, the feeding one included.
#include <semaphore.h>
#include <time.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

#include "sdk/core/utils_log.h"
#include "sdk/pipeline/container.h"

namespace {

constexpr uint32_t kFrames = 4000;
constexpr int kRounds = 5;

sem_t room;
std::vector<double> delays(kFrames);  // on the way in: when the frame was put

double microseconds(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return static_cast<double>(now.tv_sec) * 1e6 + static_cast<double>(now.tv_nsec) / 1e3;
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
  idle.Process = [](void *, uint32_t, zqyra_sdk_metabuf_list_s *, const zqyra_sdk_metabuf_clone_s *) { return 0; };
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

struct Figures {
  double processorTime;
  double framesPerSecond;
  double median;
  double percentile99;
};

Figures runRound(zqyra_sdk_container_s *container, std::vector<char> &channels, uint32_t inFlight) {
  sem_init(&room, 0, inFlight);
  zqyra_sdk_frame_desc_s frame{};
  frame.numData = 2;
  const double processorStart = microseconds(CLOCK_PROCESS_CPUTIME_ID), start = microseconds(CLOCK_MONOTONIC);
  for (; frame.frameId < kFrames; ++frame.frameId) {
    sem_wait(&room);
    delays[frame.frameId] = microseconds(CLOCK_MONOTONIC);
    check(container->Putdata(container, &channels[frame.frameId % channels.size()], 1, &frame));
  }
  for (uint32_t i = 0; i < inFlight; ++i) sem_wait(&room);
  const double processorTime = microseconds(CLOCK_PROCESS_CPUTIME_ID) - processorStart;
  const double elapsed = microseconds(CLOCK_MONOTONIC) - start;
  std::sort(delays.begin(), delays.end());
  return {processorTime / kFrames, kFrames * 1e6 / elapsed, delays[kFrames / 2], delays[kFrames * 99 / 100]};
}

Figures measure(uint32_t channelCount, uint32_t inFlight, uint32_t batchSize) {
  std::vector<char> channels(channelCount);
  zqyra_sdk_container_s *const container = makeContainer(channels, batchSize);
  Figures best = runRound(container, channels, inFlight);
  for (int round = 1; round < kRounds; ++round) {
    const Figures figures = runRound(container, channels, inFlight);
    if (figures.processorTime < best.processorTime) best = figures;
  }
  check(ZQYRA_SDK_Container_Destroy(container));
  printf("%8u %9u %5u %14.1f %9.0f %10.1f %8.1f", channelCount, inFlight, batchSize, best.processorTime,
         best.framesPerSecond, best.median, best.percentile99);
  return best;
}

}  // namespace

int main() {
  const zqyra_utils_log_write_fn silence = [](uint32_t, uint32_t, const char *, va_list) { return 0; };
  ZQYRA_SDK_Utils_LogRegister(&silence);
  setlinebuf(stdout);
  printf("channels in flight batch  processor, us  frames/s median, us  p99, us\n");
  // In the last pair one channel makes large batches of its frames, which sixteen with a frame each cannot.
  const std::pair<uint32_t, uint32_t> loads[] = {{1, 16}, {16, 1}, {16, 16}};
  for (const auto &[inFlight, batchSize] : loads) {
    const double alone = measure(1, inFlight, batchSize).processorTime;
    printf("\n");
    printf("  %.2f times one channel\n", measure(16, inFlight, batchSize).processorTime / alone);
  }
}
