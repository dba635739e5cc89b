// What it costs to make detections of a network's outputs, for an input of 640 x 640, 80 classes and 100 objects, in
// 32F. For the 8400 cells of YOLO under a millisecond is meant. The vision-language head cannot be faster than reading
// its logits, which stands beside it. Behind them come the other steps of detectors, at the sizes that are usual there.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "bench/utility.h"

namespace {

constexpr int kClasses = 80, kNet = 640, kObjects = 100;
constexpr int kStrides[] = {8, 16, 32};

// An anchor has boxChannels channels followed by one for each class, and the anchors of a cell
// follow one another along the channel dimension.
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

// The sizes keep their order in both layouts and only the steps differ, so the same indices to
// at() reach the same element. byCells needs four sizes, because its order names dimension 3; more
// than four would overrun the steps.
Matrix makeMatrix(const std::vector<int> &sizes, bool byCells, uint32_t type = KEPO_MATRIX_32F) {
  static constexpr int32_t kByChannels[] = {0, 1, 2, 3}, kByCells[] = {0, 2, 3, 1};
  const int ndims = static_cast<int>(sizes.size());
  int32_t steps[4];
  kepo_matrix_t matrix = nullptr;
  KEPO_Matrix_CalcSteps(steps, sizes.data(), byCells ? kByCells : kByChannels, type, ndims);
  KEPO_Matrix_Create2(&matrix, ndims, sizes.data(), steps, type, nullptr, nullptr, 0);
  return Matrix(matrix);
}

// The seed is fixed and the state is shared by all callers, so the data repeat from one start to
// the next as long as the order of calls does. Dropping 8 bits leaves 24, which a float holds
// exactly. Equal bounds give a constant, which the callers use for thresholds.
float between(float low, float high) {
  static uint32_t random = 1;
  random = random * 1664525 + 1013904223;
  return low + (high - low) * static_cast<float>(random >> 8) / (1 << 24);
}

// Each element by its number.
template <class T, class Value>
Matrix filled(const std::vector<int> &sizes, const Value &value) {
  // Every T other than float gets the 32S type, and the loop below counts in 4 bytes, so T must be
  // float or int32_t.
  Matrix matrix = makeMatrix(sizes, false, std::is_same_v<T, float> ? KEPO_MATRIX_32F : KEPO_MATRIX_32S);
  const auto view = yra::writeView<T>(matrix.get());
  // The number counts elements in storage, not columns. Values derived from it, such as the corner
  // i % 4 of a box, are right only while the rows have no padding.
  for (int i = 0; i < view.rows() * view.step() / 4; ++i) view.data()[i] = value(i);
  return matrix;
}

Matrix randomMatrix(const std::vector<int> &sizes, float low, float high) {
  return filled<float>(sizes, [=](int) { return between(low, high); });
}

// The shortest of many runs in milliseconds. A run answers its status.
template <class Run>
double best(const Run &run) {
  double shortest = 1e9;
  for (int i = 0; i < 200; ++i) {
    const auto begin = std::chrono::steady_clock::now();
    // A failing run ends the program, since its time would otherwise pass for a very fast one.
    if (run() != 0) exit(1);
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - begin;
    shortest = std::min(shortest, passed.count());
  }
  return shortest;
}

template <class Run>
void report(const char *name, const Matrix &result, const Run &run) {
  const double time = best(run);
  int32_t start = 0, found = 0;
  // The number of rows is taken from the active range of the result, not from the status, and
  // describes the last run.
  KEPO_Matrix_GetActiveRange(result.get(), 0, &start, &found);
  printf("%-40s %6.3f ms for %d rows\n", name, time, found);
}

template <class Config>
Config usualConfig() {
  // The braces set every field not named here to zero. Pointers are left to the caller, whose
  // matrices and vectors must live until the runs are over.
  Config config{};
  config.classes = kClasses;
  config.nms_all = 0.9f;
  config.orig_width = 1920;
  config.orig_height = 1080;
  config.net_width = config.net_height = kNet;
  config.maxObjectNum = 300;
  return config;
}

// Random numbers below every threshold, and objects all over the largest output.
std::vector<Matrix> makeOutputs(const Head &head) {
  std::vector<Matrix> outputs;
  for (const int stride : kStrides) {
    // This makes 1 * (64 + 80) = 144 channels for v8 and 3 * (5 + 80) = 255 for v5. The sides are
    // 80, 40 and 20 cells.
    const int cells = kNet / stride, channels = head.anchors * (head.boxChannels + kClasses);
    outputs.push_back(makeMatrix({1, channels, cells, cells}, head.byCells));
    const auto view = yra::writeView<float>(outputs.back().get());
    for (int c = 0; c < channels; ++c) {
      for (int y = 0; y < cells; ++y) {
        for (int x = 0; x < cells; ++x) *view.at(0, c, y, x) = between(-12, -8);
      }
    }
  }
  const auto view = yra::writeView<float>(outputs[0].get());
  for (int i = 0; i < kObjects; ++i) {
    // A grid of 10 x 10 with 8 cells between neighbours, from 2 to 74 of the 80 cells. Object 37
    // lies at row 26 and column 58. Only the first anchor gets it, and classes 0 to 19 occur
    // twice.
    const int y = i / 10 * 8 + 2, x = i % 10 * 8 + 2;
    *view.at(0, head.boxChannels - 1, y, x) = 3;
    *view.at(0, head.boxChannels + i % kClasses, y, x) = 3;
  }
  return outputs;
}

void measureYolo(AlgUtilsACCUnit &unit, const Head &head) {
  const auto outputs = makeOutputs(head);
  // These are borrowed handles; outputs keeps the ownership and must outlive the runs.
  std::vector<kepo_matrix_t> layers;
  for (const Matrix &output : outputs) layers.push_back(output.get());
  const Matrix result = makeMatrix({300, 19}, false);
  std::vector<float> thresholds(kClasses, 0.25f), nms(kClasses, 0.45f);
  float anchors[] = {10, 13, 16, 30, 33, 23};
  // All three outputs share one set of three pairs. The counts say how many anchors a head has,
  // which is one for v8.
  float *biases[] = {anchors, anchors, anchors};
  uint32_t counts[] = {uint32_t(head.anchors), uint32_t(head.anchors), uint32_t(head.anchors)};

  auto config = usualConfig<zqyra_alg_utils_yolopost_config_tag>();
  config.proc_type = head.family;
  config.coords = 4;
  config.nms_class = nms.data();
  config.thresh = thresholds.data();
  report(head.name, result,
         [&] { return unit.YoloPostProcess(&config, layers.data(), biases, 3, counts, result.get()); });
}

// The scores are spread evenly from 0 to 1.
void measureDetr(AlgUtilsACCUnit &unit, const char *name, int queries, float threshold) {
  const Matrix classes = filled<int32_t>({1, queries}, [](int i) { return i % kClasses; });
  // The first two values stay in the lower half and the last two in the upper, so the second
  // corner never comes before the first.
  const Matrix boxes =
      filled<float>({1, queries, 4}, [](int i) { return i % 4 < 2 ? between(0, 0.5f) : between(0.5f, 1); });
  const Matrix scores = randomMatrix({1, queries}, 0, 1), result = makeMatrix({300, 16}, false);
  const Matrix thresholds = randomMatrix({1, kClasses}, threshold, threshold),
               nms = randomMatrix({kClasses}, 0.45f, 0.45f);
  auto config = usualConfig<zqyra_alg_utils_detr_config_tag>();
  config.thresh = thresholds.get();
  config.nms_class = nms.get();
  report(name, result, [&] { return unit.Detr(&config, classes.get(), boxes.get(), scores.get(), result.get()); });
}

// Five layers with 8525 cells of 256 tokens; a class has two of them.
struct FusionOutputs {
  static constexpr int kTokens = 256, kLayers = 5;

  FusionOutputs() {
    for (int l = 0; l < kLayers; ++l) {
      // The sides are 80, 40, 20, 10 and 5, which gives 6400 + 1600 + 400 + 100 + 25 = 8525 cells.
      const int stride = 8 << l, side = kNet / stride, cells = side * side;
      logits[l] = keep(randomMatrix({1, cells, kTokens}, -12, -4));
      boxes[l] = keep(randomMatrix({1, 4, side, side}, -2, 2));
      centerness[l] = keep(randomMatrix({1, 1, side, side}, -2, 2));
      // One row for each coordinate: left, top, right and bottom. A box spans 8 strides around the
      // middle of its cell. In the first layer, cell 81 is column 1, so its box reaches from (1 -
      // 3.5) * 8 = -20 to (1 + 4.5) * 8 = 44.
      anchors[l] = keep(filled<float>({4, cells}, [=](int i) {
        const int corner = i / cells, cell = i % cells;
        return ((corner % 2 == 0 ? cell % side : cell / side) + (corner < 2 ? -3.5f : 4.5f)) * stride;
      }));
    }
    // An object shows in nine cells.
    const auto view = yra::writeView<float>(logits[0]);
    for (int i = 0; i < kObjects * 9; ++i) {
      // The nine cells form a square of 3 x 3. For i = 337 the object is 37 and the row 3 * 8 + 1
      // = 25, the column 7 * 8 + 1 = 57, and the cell 25 * 80 + 57 = 2057.
      const int object = i / 9, cell = (object / 10 * 8 + i % 9 / 3) * 80 + object % 10 * 8 + i % 3;
      // Both tokens of the class get the same value, so their mean is that value too. The highest
      // token is 79 * 3 + 1 = 238, within the 256.
      std::fill_n(view.at(0, cell, object % kClasses * 3), 2, between(0, 3));
    }
    words[0] = keep(filled<int32_t>({kClasses}, [](int i) { return i + 1; }));
    // Row i + 1 holds the tokens 3i and 3i + 1, the ones filled above for class i. The first list
    // counts from 1 accordingly, so row 0, with its negative numbers, is named by no class.
    words[1] = keep(filled<int32_t>({kClasses + 1, 1, 2}, [](int i) { return (i / 2 - 1) * 3 + i % 2; }));
  }
  // The vector may move its elements as it grows, but the matrices stay where they are, so handles
  // returned earlier remain valid.
  kepo_matrix_t keep(Matrix matrix) { return owned.emplace_back(std::move(matrix)).get(); }

  std::vector<Matrix> owned;
  kepo_matrix_t logits[kLayers], boxes[kLayers], centerness[kLayers], anchors[kLayers], words[2];
};

void measureFusionHead(AlgUtilsACCUnit &unit) {
  const FusionOutputs outputs;
  const Matrix nms = randomMatrix({kClasses}, 0.45f, 0.45f), result = makeMatrix({300, 16}, false);
  auto config = usualConfig<zqyra_alg_utils_vl_fusion_head_config_tag>();
  config.score_cvt_method = ZQYRA_ALG_UTILS_VL_SCORE_MEAN;
  config.pre_nms_top_n = 1000;
  config.token_index = outputs.words;
  config.nms_class = nms.get();
  for (const auto &[name, threshold] :
       {std::pair{"fusion head", 0.05f}, {"fusion head, all cells and classes pass", 0}}) {
    // The configuration only borrows this matrix, so it has to live until report returns.
    const Matrix thresholds = randomMatrix({1, kClasses}, threshold, threshold);
    config.thresh = thresholds.get();
    report(name, result, [&] {
      return unit.VL_Fusion_Head(&config, outputs.logits, nullptr, outputs.boxes, outputs.centerness, outputs.anchors,
                                 FusionOutputs::kLayers, result.get());
    });
  }
  // No byte is 0, so memchr must read all 8525 * 256 * 4 = 8,729,600 of them. It then returns
  // null, which the lambda turns into status 0.
  const std::vector<char> ones(8525 * FusionOutputs::kTokens * sizeof(float), 1);
  printf("%-40s %6.3f ms\n", "memchr through as many bytes",
         best([&] { return memchr(ones.data(), 0, ones.size()) != nullptr; }));
}

// Corners of boxes all over the input.
Matrix randomBoxes(const std::vector<int> &sizes) {
  // Kept between the calls: values 0 and 1 of a box set it, and 2 and 3 add to it. This relies on
  // filled going upwards. The furthest corner is 440 + 200 = 640, the edge of the input.
  float corner[2];
  return filled<float>(sizes, [&](int i) {
    return i % 4 < 2 ? corner[i % 2] = between(0, kNet - 200) : corner[i % 2] + between(10, 200);
  });
}

void measureMulticlassNms(AlgUtilsACCUnit &unit) {
  const Matrix boxes = randomBoxes({1, 8400, 4}), scores = randomMatrix({1, kClasses, 8400}, 0, 1);
  const Matrix result = makeMatrix({kObjects, 6}, false);
  const kepo_matrix_t src[] = {boxes.get(), scores.get()};
  // Of the 672,000 scores about 672 pass the first threshold and about 665,000 the second.
  for (const auto &[name, threshold] :
       {std::pair{"suppression by class", 0.999f}, {"the same, nearly all pass", 0.01f}}) {
    const zqyra_alg_utils_multiclass_nms_param_tag param{-1, 400, 0.45f, threshold, 1, kObjects, 0, 0};
    report(name, result, [&] { return unit.Multiclass_Nms(src, result.get(), nullptr, &param); });
  }
}

void measureRoiAlign(AlgUtilsACCUnit &unit) {
  // The boxes are in pixels of the input; the scale of 1/16 below takes its 640 to the 40 cells of
  // the map.
  const Matrix map = randomMatrix({1, 256, 40, 40}, 0, 1), rois = randomBoxes({kObjects, 4});
  const Matrix result = makeMatrix({kObjects, 256, 7, 7}, false);
  const kepo_matrix_t src[] = {map.get(), rois.get()};
  const zqyra_alg_utils_roialign_param_tag param{7, 7, 1.0f / 16, 2};
  report("ROI align, 256 channels into 7 x 7", result, [&] { return unit.RoiAlign(src, result.get(), &param); });
}

void measureTopN(AlgUtilsACCUnit &unit) {
  const uint32_t top = kObjects;
  const Matrix scores = randomMatrix({1, kClasses, 8400}, 0, 1), result = makeMatrix({1, 4 + 2 * kObjects}, false);
  const kepo_matrix_t input = scores.get();
  // The result is a single row, so the number of rows printed here is not the number of scores
  // found.
  report("the best 100 of 8400 x 80", result,
         [&] { return unit.TopN(&input, 1, 1, nullptr, &top, nullptr, result.get()); });
}

}  // namespace

int main() {
  startServices();
  // Declared before the unit that receives its address, and so destroyed after it.
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit_ARM unit(&context);
  for (const Head &head : {Head{"v8, stored by channels", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, 1, 64, false},
                           {"v8, stored by cells", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, 1, 64, true},
                           {"v5, stored by channels", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 3, 5, false},
                           {"v5, stored by cells", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 3, 5, true}}) {
    measureYolo(unit, head);
  }
  measureDetr(unit, "DETR, 300 queries", 300, 0.67f);
  measureDetr(unit, "DETR, 900 queries that all pass", 900, 0);
  measureFusionHead(unit);
  measureMulticlassNms(unit);
  measureRoiAlign(unit);
  measureTopN(unit);
  return 0;
}
