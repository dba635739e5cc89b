// What the YOLO node adds to its kernel, for a v8 head of 640 x 640 with 80 classes and 100 objects in each image: at
// most 1.2 times the kernel is meant. Then the masks of those objects.
#include <rapidjson/document.h>

#include <chrono>
#include <cstdio>
#include <functional>
#include <list>

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/core/Graph.h"
#include "graph/src/node/NodeSupport.h"
#include "platform/novatek/startup.h"
#include "sdk/core/core.h"
#include "sdk/core/utils_log.h"

using namespace KEPO::GRV;

namespace {

// The 64 box channels are 16 bins for each of four sides. Grids of 80, 40 and 20 cells on 640
// pixels make cells of 8, 16 and 32 pixels.
constexpr int kNet = 640, kClasses = 80, kBoxChannels = 64, kObjects = 100, kPrototypes = 32;
constexpr int kGrids[] = {80, 40, 20};

// Leaves through exit(), so destructors of local objects and the SDK's shutdown don't run after a
// failure.
void require(bool condition, const char *what) {
  if (condition) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

// The best times in milliseconds. The runs take turns, so that what else the machine does meets all of them.
std::vector<double> best(const std::vector<std::function<int()>> &runs) {
  using Clock = std::chrono::steady_clock;
  // Starts above any real time, so that the first round always replaces it.
  std::vector<double> times(runs.size(), 1e9);
  for (int round = 0; round < 300; ++round) {
    for (size_t i = 0; i < runs.size(); ++i) {
      const auto begin = Clock::now();
      require(runs[i]() == 0, "a run");
      times[i] = std::min(times[i], std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
    }
  }
  return times;
}

// The outputs of a network in a workspace, and nodes on them.
class Bench {
 public:
  Bench(kepo_ctx_t context, int batch)
      : context_(context), batch_(batch), workspace_("bench", context), matrices_(workspace_.memHandle()) {}

  // Makes a blob with one matrix for the whole batch, every element set to value. The end of the
  // fill is the address of image number batch_, one past the last.
  kepo_matrix_t output(const std::string &blob, int channels, int size, float value) {
    const kepo_matrix_t matrix = matrices_.create({batch_, channels, size, size}, KEPO_MATRIX_32F);
    require(matrix && workspace_.init_buffer(blob) == 0 && workspace_.set_buffer_matrix(blob, "net", matrix) == 0,
            "a blob");
    const auto view = yra::writeView<float>(matrix);
    std::fill(view.data(), view.at(batch_), value);
    return matrix;
  }

  // Parses the text, makes the definition from it and the node from that. Blobs named as "bottom"
  // must be there already; the first "top" is added here. The batch size is set before create(),
  // so that create() already sees it.
  template <class Definition, class... More>
  INode &node(const std::string &text, const More &...more) {
    INodeDef &definition = *definitions_.emplace_back(
        std::make_unique<Definition>(documents_.emplace_back().Parse(text.c_str()), more...));
    workspace_.init_buffer(definition.m_top[0]);
    INode &made = *nodes_.emplace_back(ConstructNode(&definition, &graph_, context_, &workspace_));
    made.m_batch_size = batch_;
    require(made.create() == 0, "a node");
    return made;
  }

  OwnedMatrices &matrices() { return matrices_; }
  CWorkspace &workspace() { return workspace_; }

 private:
  // The order of the members matters, as they are destroyed from the last to the first: nodes
  // before their definitions, those before the parsed texts, and the matrices before the workspace
  // whose memory handle they use. documents_ is a list because its elements stay in place while it
  // grows.
  const kepo_ctx_t context_;
  const int batch_;
  IGraph graph_;
  CWorkspace workspace_;
  OwnedMatrices matrices_;
  std::list<json::Document> documents_;
  std::vector<std::unique_ptr<INodeDef>> definitions_;
  std::vector<std::unique_ptr<INode>> nodes_;
};

// Boxes of 32 pixels on the finest head that do not touch.
void putObjects(kepo_matrix_t head) {
  // Opened for update, as the -10 that output() wrote must stay everywhere else.
  const auto view = yra::updateView<float>(head);
  for (int image = 0; image < view.size(0); ++image) {
    for (int i = 0; i < kObjects; ++i) {
      // Centres are 7 columns and 4 rows apart and end at row 56, column 67 of the 80 x 80 cells.
      // Object 83 gets row 52, column 25 and class 3. Its score of 2 is 0.88 after the logistic
      // function, above the threshold of 0.25, while the background's -10 is about 0.00005.
      const int row = 20 + i / 10 * 4, col = 4 + i % 10 * 7;
      *view.at(image, kBoxChannels + i % kClasses, row, col) = 2;
      // A 10 in bin 2 among fifteen of -10 makes the softmax's mean distance practically 2 cells.
      // That is 16 pixels to each side of the centre, hence a box of 32.
      for (int side = 0; side < 4; ++side) *view.at(image, side * 16 + 2, row, col) = 10;
    }
  }
}

// Writes one threshold for each class; the first is there before the loop, which adds 79 with
// their commas. Thresholds, "nms", sizes and object limit must equal those in bareKernel(), or the
// two times would be for different work.
std::string yoloNode() {
  std::string thresholds = "0.25";
  for (int i = 1; i < kClasses; ++i) thresholds += ", 0.25";
  return R"({"name": "yolo", "type": "Yolo", "bottom": ["head80", "head40", "head20"], "top": ["boxes"], "param": {
      "yolo_type": "v8", "nms": 0.45, "activate_type": "logistic", "multi_objects": 0, "batch_group_size": 1,
      "max_object_num": 100, "net_w": 640, "net_h": 640, "anchors": {"num": 3, "boxes": [[1, 1], [1, 1], [1, 1]]},
      "classes": {"num": 80, "activation_thresh": [)" +
         thresholds + "]}}}";
}

constexpr char kMaskNode[] = R"({"name": "masks", "type": "Algutils", "top": ["masks"],
    "bottom": ["boxes", "prototypes", "map80", "map40", "map20"], "param": {"alg_type": "matmul_with_yoloseg"}})";

// The call that the node makes, for all images at once.
std::function<int()> bareKernel(Bench &bench, std::vector<kepo_matrix_t> heads, int batch) {
  // Made once, outside the timed call. The matrix belongs to the bench, so the returned function
  // must not outlive it.
  const kepo_matrix_t rows = bench.matrices().createRows(batch * kObjects, sizeof(zqyra_alg_utils_yolopost_result_t));
  // Holds its own copies of the heads and thresholds. It is mutable because the kernel's arguments
  // take pointers to them that are not const.
  return [=, utils = bench.workspace().utilsHandle(), thresh = std::vector<float>(kClasses, 0.25f)]() mutable {
    zqyra_alg_utils_yolopost_config_tag config{};
    config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8;
    config.coords = 4;
    config.classes = kClasses;
    config.nms_all = 0.45f;
    config.thresh = thresh.data();
    config.orig_width = config.orig_height = config.net_width = config.net_height = kNet;
    config.maxObjectNum = kObjects;
    config.batch_group_size = 1;
    float anchor[] = {1, 1}, *anchors[] = {anchor, anchor, anchor};
    uint32_t numboxes[] = {1, 1, 1};
    return ZQYRA_ALG_Utils_YoloPostProcess(utils, &config, heads.data(), anchors, 3, numboxes, rows);
  };
}

// With several pictures, each has a region of another size, which is the node's slowest way.
void measure(kepo_ctx_t context, int batch) {
  Bench bench(context, batch);
  std::vector<kepo_matrix_t> heads;
  for (const int grid : kGrids) {
    // 64 + 80 = 144 channels, all at -10, so that no cell is an object until putObjects() has run.
    heads.push_back(bench.output("head" + std::to_string(grid), kBoxChannels + kClasses, grid, -10));
    bench.output("map" + std::to_string(grid), kPrototypes, grid, 0.5f);
  }
  bench.output("prototypes", kPrototypes, 160, 0.25f);
  putObjects(heads[0]);
  INode &yolo = bench.node<CYoloPostNodeDef>(yoloNode());
  // Has to follow the YOLO node, which brings the blob "boxes" that this one reads.
  INode &masks = bench.node<CRegisterNodeDef>(kMaskNode, RegisterMap{});

  std::vector<yra::OwnedImage> owners(batch);
  std::vector<kepo_image_t> pictures;
  for (yra::OwnedImage &image : owners) {
    // The size of pictures is the index of the current one, as it is added last. Regions of a
    // batch of 4 are 1700, 1600, 1500 and 1400 pixels wide, both ends included.
    const KEPO_Rect_t region{{100, 0}, {1799 - 100 * static_cast<int32_t>(pictures.size()), 1079}};
    KEPO_Image_Create(image.slot(), 1920, 1080, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0);
    require(KEPO_Image_SetROI(image, &region) == 0, "a picture");
    pictures.push_back(image);
  }
  // Keeps the address of the list of pictures, which must not grow from here on.
  kepo_grv_preproc_info_t info{static_cast<uint32_t>(batch), 1, pictures.data(), 1, {}};
  const auto frameOf = [&info](INode &node) {
    // The regions are handed over before each run, as part of the timed work. A failure of either
    // call gives 1, which best() takes for an error.
    return [&] { return node.control(yolo_set_rectify_params, &info) != 0 || node.run() != 0; };
  };

  const std::vector<double> times = best({frameOf(yolo), bareKernel(bench, heads, batch)});
  const int rows = yra::activeRange(bench.workspace().find_buffer("boxes")->matrixOf({}), 0).length;
  printf("YOLO, batch %d, %3d rows: node %.3f ms, kernel %.3f ms, %.2f times that\n", batch, rows, times[0], times[1],
         times[0] / times[1]);
  // Works on the boxes that the last run of the YOLO node has left in the workspace, so it can't
  // be measured first.
  printf("their masks of 160 x 160: %.3f ms\n", best({frameOf(masks)})[0]);
}

}  // namespace

int main() {
  // Lets only errors through, and is set before the start so that messages of the start are
  // dropped too.
  ZQYRA_SDK_Utils_LogGetState()->mask = 1 << ZQYRA_LOG_ERROR;
  require(IT_SDK_Init() == 0 && ZQYRA_SDK_Init() == 0, "the start");
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  kepo_ctx_t context = nullptr;
  require(KEPO_GRV_Ctx_Create(&context, &platform) == 0, "the context");
  // Each bench is gone when measure() returns, before the context that it uses is destroyed.
  for (const int batch : {1, 4}) measure(context, batch);
  KEPO_GRV_Ctx_Destroy(context);
  return ZQYRA_SDK_DeInit() != 0 || IT_SDK_DeInit() != 0;
}
