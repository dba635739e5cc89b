// What a run of a network costs beside the NPU's own work, for batches of 1 and of 4: of the network alone, and of the
// inference engine with its matrices. At most 20 microseconds are meant.
#include <chrono>
#include <cstdio>

#include "algutils/include/fyn_inference.h"
#include "algutils/include/kepo_matrix.h"
#include "platform/novatek/npu_net.h"
#include "platform/novatek/startup.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/model_blob.h"

namespace {

using Clock = std::chrono::steady_clock;

// Calls run(batch) 20000 times and splits the average into the NPU's share and the rest. An
// average and not a best time, because the NPU's counter gives one sum for all runs.
template <class Run>
void measure(const char *what, int batch, Run run) {
  constexpr int kRuns = 20000;
  nvt_ai_util_s util{};
  vendor_ai3_dev_perf_begin(1);
  const auto start = Clock::now();
  for (int i = 0; i < kRuns; ++i) run(batch);
  const std::chrono::duration<double, std::micro> passed = Clock::now() - start;
  // Read after the clock, so that stopping the counter isn't charged to the runs.
  vendor_ai3_dev_perf_end(1, &util);
  // Had the runs passed in 1000000 us with the NPU busy for 700000, this would print 15 us beside
  // 35 us.
  printf("%s, batch %d: %.2f us, beside %.2f us of the NPU\n", what, batch,
         (passed.count() - util.entries[0].timeUs) / kRuns, double(util.entries[0].timeUs) / kRuns);
}

int measureNetwork(const ModelBlob &model) {
  const fyn_infer_cfg_t cfg{};
  NovaNpuNet net;
  if (net.init(0, 0, 4, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg) != 0) return 1;
  // One network serves both batch sizes; the size is chosen at each run, without a new init().
  for (const int batch : {1, 4}) measure("network", batch, [&](int n) { net->run_inference(n); });
  return 0;
}

int measureEngine(const ModelBlob &model) {
  const fyn_infer_cfg_t cfg{};
  if (ZQYRA_SDK_Utils_Mem_Init() + ZQYRA_SDK_Osa_MutexInit() + ZQYRA_SDK_Utils_RbTreeInit() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Postinit() != 0) return 1;
  fyn::IInference *const engine =
      FYN_CreateInferEngine("npu", 0, 0, 4, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg);
  if (!engine) return 1;
  // The handles are fetched once by their blobs' names, outside the timed part, and are used only
  // until the engine is destroyed.
  kepo_matrix_t const input = FYN_GetInputMatrix(engine, "data"), output = FYN_GetOutputMatrix(engine, "out");
  for (const int batch : {1, 4}) {
    measure("engine, input written and output read", batch, [&](int n) {
      // Writing before the run and reading after it are what the engine's figure holds beyond the
      // network's own.
      KEPO_Matrix_Write(input);
      FYN_RunInference(engine, n);
      KEPO_Matrix_Read(output);
    });
  }
  FYN_DestroyInferEngine(engine);
  return 0;
}

}  // namespace

int main() {
  if (IT_SDK_Init() != 0) return 1;
  int status = 0;
  {
    // The inner block ends the model's life before IT_SDK_DeInit(). The network and the engine are
    // each released inside their own function, so they never exist together.
    const ModelBlob model(lineNetwork(4));
    status = measureNetwork(model) + measureEngine(model);
  }
  return status + IT_SDK_DeInit();
}
