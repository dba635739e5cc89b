// What a frame costs a camera program: beside the detector, and layer by layer with the sample model. The calls are the
// public ones; the library's objects are linked in, since the shared library hides the places where its layers meet.
#include <cstdio>
#include <ctime>

#include "graph/include/kepo_grv.h"
#include "tests/support/allocation_count.h"
#include "tests/support/camera_program.h"
#include "tests/support/fake_detector.h"

namespace {

double microseconds(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  // 2 s and 500000 ns give 2000500 us. The origin depends on the clock, so just differences
  // between two readings of the same clock mean something.
  return now.tv_sec * 1e6 + now.tv_nsec / 1e3;
}

enum Layer { kDetector, kGraph, kPreprocessing, kNetwork, kLayers };
// The times are inclusive: the detector's contains the graph's, and that contains those of
// pre-processing and network. The sums are plain doubles, so the timed calls must not overlap in
// several threads.
double spent[kLayers];

template <class Call>
int timed(Layer layer, const Call &call) {
  const double begin = microseconds(CLOCK_MONOTONIC);
  const int status = call();
  spent[layer] += microseconds(CLOCK_MONOTONIC) - begin;
  return status;
}

struct Cost {
  double wall, processor, allocations;  // of one frame
};

// Ends the program unless every frame has so many objects.
Cost costOfAFrame(Frame frame, int frames, uint32_t objects) {
  CameraProgram program;
  if (program.create(YRA_SAMPLE, ZQYRA_KMT_SCHEDULE_SYNC, 1) != 0 || program.loadModel() != 0) exit(1);
  uint32_t index = 0;
  const auto run = [&](int count) {
    for (zqyra_kmt_result_t **results = nullptr; count > 0; --count) {
      if (program.feed(frame.picture(0, index++), &results) != 0 || !*results || (*results)->obj_num != objects)
        exit(1);
    }
    // These are readings of the clocks and the counter, not costs; the cost is the difference of
    // two such readings, divided by the frames.
    return Cost{microseconds(CLOCK_MONOTONIC), microseconds(CLOCK_PROCESS_CPUTIME_ID), 1.0 * allocationCount()};
  };
  // The first 100 frames bear the costs of starting up. The layers' sums are cleared after them,
  // so that both kinds of figures cover the same frames.
  const Cost warm = run(100);
  std::fill_n(spent, kLayers, 0);
  const Cost end = run(frames);
  if (program.stop() != 0) exit(1);
  for (double &sum : spent) sum /= frames;
  return {(end.wall - warm.wall) / frames, (end.processor - warm.processor) / frames,
          (end.allocations - warm.allocations) / frames};
}

Cost besideTheDetector() {
  FakeDetector detector;
  detector.find = [](const zqvis_pic_v2_tag &, FakeDetector::Objects &out) {
    // A hundred boxes whose first corners differ by a pixel each, to agree with the 100 objects
    // that costOfAFrame demands below.
    for (int16_t i = 0; i < 100; ++i) out.add({{i, i}, {500, 600}}, 1, 0.9f);
    return 0;
  };
  return costOfAFrame(Frame(1920, 1080), 20000, 100);
}

}  // namespace

// This relies on the linker's --wrap option, given for each NAME: calls from other objects then
// reach __wrap_NAME, and __real_NAME leads to the wrapped function. The C linkage keeps the names
// as the linker expects them.
#define TIMED(LAYER, NAME, PARAMETERS, ARGUMENTS)                 \
  extern "C" int __real_##NAME PARAMETERS;                        \
  extern "C" int __wrap_##NAME PARAMETERS {                       \
    return timed(LAYER, [&] { return __real_##NAME ARGUMENTS; }); \
  }
TIMED(kDetector, ZQ_OD_YRA_CNN_ProcessV3, (void *a, void *b, void *c, int32_t d), (a, b, c, d))
TIMED(kGraph, KEPO_GRV_Engine_Run, (kepo_engine_t a), (a))
TIMED(kPreprocessing, ZQYRA_ALG_Utils_CnnPreProcess, (void *a, void *b, void *c, uint32_t d, void *e, void *f, void *g),
      (a, b, c, d, e, f, g))
TIMED(kNetwork, vendor_ai3_net_proc, (uint32_t a), (a))

int main() {
  // This has to run before the sample model, because costOfAFrame clears and refills `spent`, and
  // the rows below need the model's times.
  const Cost beside = besideTheDetector();
  Frame frame(1920, 1080);
  frame.paint(Frame::kRed, {{100, 100}, {499, 599}}).paint(Frame::kGreen, {{800, 200}, {1199, 499}});
  const Cost real = costOfAFrame(frame.paint(Frame::kBlue, {{1400, 600}, {1799, 999}}), 200, 3);

  printf("\nA synchronous frame with 100 outlined objects, beside the detector:\n");
  printf("  %.1f us of processor time in all threads, %.1f us of waiting, %.2f allocations\n", beside.processor,
         beside.wall, beside.allocations);
  printf("A 1080p frame with three objects through the sample model, %.0f us:\n", real.wall);
  const auto row = [](const char *layer, double time) { printf("  %-44s %8.0f us\n", layer, time); };
  // Each outer layer is shown without the layers inside it, so the five rows add up to the whole
  // frame. With 5000 us in the detector and 4200 us in the graph, the wrapper's share is 800 us.
  row("handle and pipeline", real.wall - spent[kDetector]);
  row("model wrapper: masks and outlines", spent[kDetector] - spent[kGraph]);
  row("graph: decoding, suppression, conversions", spent[kGraph] - spent[kPreprocessing] - spent[kNetwork]);
  row("pre-processing", spent[kPreprocessing]);
  row("network, on the stand-in", spent[kNetwork]);
  return 0;
}
