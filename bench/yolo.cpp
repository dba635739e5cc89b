// What it costs to make detections of a YOLO network's outputs: an input of 640 x 640 with 8400 cells, 80 classes and
// 100 objects, in 32F. Under a millisecond is meant.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <memory>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "platform/novatek/startup.h"
#include "sdk/core/osa_mutex.h"
#include "sdk/core/utils_mem.h"
#include "sdk/core/utils_rbtree.h"

namespace {

constexpr int kClasses = 80, kNet = 640, kObjects = 100;
// 640 / 8, 16 and 32 give grids of 80, 40 and 20 cells a side: 6400 + 1600 + 400 = 8400.
constexpr int kStrides[] = {8, 16, 32};

struct Head {
  const char *name;
  uint32_t family;
  int anchors;
  int boxChannels;  // of each anchor, with the objectness
  bool byCells;
};

struct MatrixDeleter {
  void operator()(kepo_matrix_t matrix) const { KEPO_Matrix_Destroy(matrix); }
};
using Matrix = std::unique_ptr<SyncMatrix, MatrixDeleter>;

// The sizes are in the order batch, channels, rows, columns for both layouts; byCells changes only
// the steps, putting the channels of a cell next to each other. Code that goes through a view
// therefore need not know the layout. A matrix of two dimensions uses the first two entries of the
// order.
Matrix makeMatrix(const std::vector<int> &sizes, bool byCells) {
  static constexpr int32_t kByChannels[] = {0, 1, 2, 3}, kByCells[] = {0, 2, 3, 1};
  const int ndims = static_cast<int>(sizes.size());
  int32_t steps[4];
  kepo_matrix_t matrix = nullptr;
  KEPO_Matrix_CalcSteps(steps, sizes.data(), byCells ? kByCells : kByChannels, KEPO_MATRIX_32F, ndims);
  KEPO_Matrix_Create2(&matrix, ndims, sizes.data(), steps, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  return Matrix(matrix);
}

// Random numbers below every threshold, and objects all over the largest output.
std::vector<Matrix> makeOutputs(const Head &head) {
  std::vector<Matrix> outputs;
  uint32_t random = 1;
  for (const int stride : kStrides) {
    // For v8 that is 1 * (64 + 80) = 144 channels, for v5 3 * (5 + 80) = 255.
    const int cells = kNet / stride, channels = head.anchors * (head.boxChannels + kClasses);
    outputs.push_back(makeMatrix({1, channels, cells, cells}, head.byCells));
    const auto view = yra::writeView<float>(outputs.back().get());
    for (int c = 0; c < channels; ++c) {
      for (int y = 0; y < cells; ++y) {
        for (int x = 0; x < cells; ++x) {
          // A fixed seed and wrapping 32-bit arithmetic give the same numbers in each program run
          // and for both layouts of a head. The upper 24 bits become a value from -12 to just
          // under -8, whose sigmoid is below 0.0004.
          random = random * 1664525 + 1013904223;
          *view.at(0, c, y, x) = -12 + 4 * static_cast<float>(random >> 8) / (1 << 24);
        }
      }
    }
  }
  const auto view = yra::writeView<float>(outputs[0].get());
  for (int i = 0; i < kObjects; ++i) {
    // Ten by ten cells, 8 apart, from 2 to 74 in a grid of 80, which is 64 pixels of the input
    // between neighbours.
    const int y = i / 10 * 8 + 2, x = i % 10 * 8 + 2;
    *view.at(0, head.boxChannels - 1, y, x) = 3;
    *view.at(0, head.boxChannels + i % kClasses, y, x) = 3;
  }
  // Classes come from i % 80, so objects 80 to 99 repeat classes 0 to 19. For v5 the channels set
  // are the objectness and class of the first anchor only, and a 3 in both gives about 0.95 * 0.95
  // = 0.91, well above the threshold of 0.25.
  return outputs;
}

int measure(const Head &head) {
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit_ARM unit(&context);
  const auto outputs = makeOutputs(head);
  // Borrowed handles; outputs keeps the ownership and must outlive the runs.
  std::vector<kepo_matrix_t> layers;
  for (const Matrix &output : outputs) layers.push_back(output.get());
  // As many rows as maxObjectNum below allows detections. The two have to be changed together.
  const Matrix result = makeMatrix({300, 19}, false);
  std::vector<float> thresholds(kClasses, 0.25f), nms(kClasses, 0.45f);
  // Three pairs, enough for the three anchors of v5. The same pairs serve all three outputs, as
  // only the time matters here.
  float anchors[] = {10, 13, 16, 30, 33, 23};
  float *biases[] = {anchors, anchors, anchors};
  uint32_t counts[] = {uint32_t(head.anchors), uint32_t(head.anchors), uint32_t(head.anchors)};

  zqyra_alg_utils_yolopost_config_tag config{};
  config.proc_type = head.family;
  config.coords = 4;
  config.classes = kClasses;
  config.nms_all = 0.9f;
  config.nms_class = nms.data();
  config.thresh = thresholds.data();
  config.orig_width = 1920;
  config.orig_height = 1080;
  config.net_width = config.net_height = kNet;
  config.maxObjectNum = 300;

  double best = 1e9;
  int32_t start = 0, found = 0;
  // All runs use the same inputs and the same result matrix. The fastest counts, while the number
  // of detections printed is the one left by the last run.
  for (int run = 0; run < 200; ++run) {
    const auto begin = std::chrono::steady_clock::now();
    if (unit.YoloPostProcess(&config, layers.data(), biases, 3, counts, result.get()) != 0) return 1;
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - begin;
    best = std::min(best, passed.count());
  }
  KEPO_Matrix_GetActiveRange(result.get(), 0, &start, &found);
  printf("%-28s %5.3f ms for %d detections\n", head.name, best, found);
  return 0;
}

}  // namespace

int main() {
  if (IT_SDK_Init() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Init() + ZQYRA_SDK_Osa_MutexInit() + ZQYRA_SDK_Utils_RbTreeInit() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Postinit() != 0) return 1;
  // Heads that fail are counted and the rest still measured; the count becomes the exit status.
  int failures = 0;
  for (const Head &head : {Head{"v8, stored by channels", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, 1, 64, false},
                           {"v8, stored by cells", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, 1, 64, true},
                           {"v5, stored by channels", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 3, 5, false},
                           {"v5, stored by cells", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 3, 5, true}}) {
    failures += measure(head);
  }
  return failures;
}
