// What a run of a network costs beside the NPU's own work, for batches of 1 and of 4. At most 20 microseconds are
// meant.
#include <chrono>
#include <cstdio>

#include "platform/novatek/npu_net.h"
#include "platform/novatek/startup.h"
#include "tests/support/model_blob.h"

namespace {

using Clock = std::chrono::steady_clock;

void measure(const NovaNpuNet &net, uint32_t batch) {
  constexpr int kRuns = 20000;
  nvt_ai_util_s util{};
  vendor_ai3_dev_perf_begin(1);
  const auto start = Clock::now();
  for (int i = 0; i < kRuns; ++i) net->run_inference(batch);
  const std::chrono::duration<double, std::micro> passed = Clock::now() - start;
  vendor_ai3_dev_perf_end(1, &util);
  printf("batch %u: %.2f us, beside %.2f us of the NPU\n", batch, (passed.count() - util.entries[0].timeUs) / kRuns,
         double(util.entries[0].timeUs) / kRuns);
}

}  // namespace

int main() {
  if (IT_SDK_Init() != 0) return 1;
  {
    const ModelBlob model(lineNetwork(4));
    const fyn_infer_cfg_t cfg{};
    NovaNpuNet net;
    if (net.init(0, 0, 4, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg) != 0) return 1;
    measure(net, 1);
    measure(net, 4);
  }
  return IT_SDK_DeInit();
}
