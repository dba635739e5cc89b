// From a model file to numbers and back to a stopped library, when memory runs out and when the process exits.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "graph/include/kepo_grv.h"
#include "platform/novatek/platform_start.h"
#include "sdk/core/core.h"
#include "tests/graph/support/model.h"
#include "tests/road/failure_walk.h"
#include "tests/support/model_blob.h"

namespace {

constexpr char kVersions[] = R"({"version_cfg_file": "1.48.0", "version_engines": ["npu:1.0.0"]})";
// The names tie the nodes to the code below: look() sets "image" and reads "the output of the
// network" as int16, and ask() reads the parameters of "words".
constexpr char kNodes[] = R"([
  {"name": "prepare", "type": "Preproc", "bottom": ["image"], "top": ["the input of the network"],
   "param": {"color_space": "nv12", "csc_mode": "jpeg", "resize_width": 16, "resize_height": 8,
             "resize_mode": "billier", "fixed_scale": 0, "fill_color": [0, 0, 0]}},
  {"name": "mean", "type": "Inference", "bottom": ["the input of the network"], "top": ["the output of the network"],
   "top_data_type": ["int16"],
   "param": {"cnn_engine": "npu", "batchsize": 1, "map_input_name": ["the input of the network:picture"],
             "map_output_name": ["the output of the network:means"]}},
  {"name": "words", "type": "Constants", "param": {"one": "first", "many": ["first", "second"]}}
])";

// The mean red of each half of the picture.
nvt_host::Blob meanNetwork() {
  nvt_host::Blob blob;
  blob.description =
      "[net]\nwidth=16\nheight=8\nchannels=3\n"
      "[convolutional]\nfilters=1\nsize=8\nstride=8\npad=0\nactivation=linear\n";
  // One bias and 8 * 8 weights for each of three channels, 193 in all. Only the first channel's
  // are set, to 1/64, so an even red of 50 gives 64 * 50 / 64 = 50. A stride of 8 over 16 by 8
  // pixels yields the two outputs.
  std::vector<float> weights(1 + 3 * 64);
  std::fill_n(&weights[1], 64, 1.0f / 64);
  blob.weights = nvt_host::darknetWeights(weights);
  blob.inputTensors = {{"1_picture_Y", NVT_PIXEL_NV12, 3, 8, 16}};
  blob.outputTensors = {{"means", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  return blob;
}

// Remembers how far a start has come, so that stop() can undo a partial one.
class Application {
 public:
  bool start(const char *model) {
    kepo_grv_platform_config_t platform{};
    platform.platform_type = PLATFORM_TYPE;
    // The chain ends at the first failure, and what comes after it keeps its false or null, which
    // stop() passes over.
    return (core_ = ZQYRA_SDK_Init() == 0) && (platform_ = ZQYRA_SDK_PlatformInit(nullptr) == 0) &&
           KEPO_GRV_Ctx_Create(&context_, &platform) == 0 &&
           KEPO_GRV_Graph_Create(&graph_, model, kModelKey.c_str()) == 0 &&
           KEPO_GRV_Engine_Create(&engine_, graph_, context_) == 0;
  }

  // The resize engine takes rows of whole 16 bytes, and the processor the others.
  Outcome run(int width, uint8_t brightness) {
    kepo_image_t image = nullptr;
    if (KEPO_Image_Create(&image, width, 32, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0) != 0) {
      return Outcome::refused;
    }
    const Outcome outcome = look(image, brightness);
    // An image that can't be given back makes the run wrong, whatever it has answered.
    return KEPO_Image_Destroy(image) == 0 ? outcome : Outcome::wrong;
  }

  bool stop() {
    // Goes backwards through the start, since the engine was made from the graph and the context.
    // The statuses are gathered with |=, so one failure doesn't keep the later parts from being
    // released. The handles aren't cleared, so this may run only once for each object.
    int status = engine_ ? KEPO_GRV_Engine_Destroy(engine_) : 0;
    status |= graph_ ? KEPO_GRV_Graph_Destroy(graph_) : 0;
    status |= context_ ? KEPO_GRV_Ctx_Destroy(context_) : 0;
    status |= platform_ ? ZQYRA_SDK_PlatformDeinit() : 0;
    status |= core_ ? ZQYRA_SDK_DeInit() : 0;
    return status == 0;
  }

 private:
  Outcome look(kepo_image_t image, uint8_t brightness) {
    const yra::ImageView view = yra::openImage(image, yra::Access::write);
    if (!view) return Outcome::refused;
    for (int y = 0; y < view.height; ++y) {
      std::fill_n(view.planes[0].row(y), view.width, brightness);
      // The colour plane has half the rows, so each is written twice. At 128 it carries no colour,
      // and red equals the brightness.
      std::fill_n(view.planes[1].row(y / 2), view.width, 128);
    }
    uint32_t type = 0;
    kepo_matrix_t result = nullptr;
    if (KEPO_GRV_Engine_SetInputImg(engine_, "image", &image, 1) != 0 || KEPO_GRV_Engine_Run(engine_) != 0 ||
        KEPO_GRV_Engine_GetResult(engine_, "the output of the network", &type, &result) != 0) {
      return Outcome::refused;
    }
    const auto means = yra::readView<int16_t>(result);
    if (!means) return Outcome::refused;
    // The picture is even, so the first of the two means stands for both, and it has to match
    // exactly.
    return *means.data() == brightness ? Outcome::arrived : Outcome::wrong;
  }

  bool core_ = false, platform_ = false;
  kepo_ctx_t context_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  kepo_engine_t engine_ = nullptr;
};

class GraphRoad : public testing::Test {
 protected:
  // The packer uses the library, so it has a process of its own.
  void SetUp() override {
    const auto pack = [] {
      writeModel("mean.grv", KEPO::GRV::layOutModel({{"mean", nvt_host::writeBlob(meanNetwork())}}, kVersions, kNodes));
      return 0;
    };
    // The model has to be complete before a walk begins; a crash while packing shows up here as
    // -1.
    ASSERT_EQ(exitStatusOf(pack), 0);
    snprintf(model, sizeof model, "%smean.grv", testing::TempDir().c_str());
  }

  static Outcome road() {
    Application application;
    Outcome outcome = Outcome::refused;
    // The outcomes are ordered from good to bad, so the maximum is the worse one. The braces fix
    // the order of the runs, 64 wide and then 40, and the second takes place even if the first is
    // refused.
    if (application.start(model)) outcome = std::max({application.run(64, 50), application.run(40, 60)});
    return application.stop() ? outcome : Outcome::wrong;
  }

  // A parameter of the model, as text or as a list that begins with it.
  static Outcome ask(const char *key) {
    node_value_t value{};
    if (KEPO_GRV_Utils_GetNodeValue(model, kModelKey.c_str(), "words", key, &value) != 0) return Outcome::refused;
    // The address of a single text serves as a list of one, so both kinds go through the same
    // checks.
    const char *const *const texts = value.type == KEPO_ValueString ? &value.data.string : value.data.strings;
    const bool complete = std::all_of(texts, texts + value.count, [](const char *text) { return text != nullptr; });
    // A missing text must not reach strcmp, so completeness is asked first.
    const bool right = complete && strcmp(texts[0], "first") == 0;
    // Freeing comes first in the condition, so the value is given back even when its text was
    // wrong.
    return KEPO_GRV_Utils_FreeNodeValue(&value) == 0 && right ? Outcome::arrived : Outcome::wrong;
  }

  // Static, so that the road needs no fixture object; the forked walks inherit the path.
  static inline char model[256];
};

TEST_F(GraphRoad, AnswersWithWholeTextsOrNot) {
  walkWithFailingAllocations([] { return std::max(ask("/one"), ask("/many")); });
}

TEST_F(GraphRoad, SurvivesEveryFailedAllocation) {
  walkWithFailingAllocations(road);
}

TEST_F(GraphRoad, SurvivesEveryFailedVendorCall) {
  walkWithFailingVendorCalls(road);
}

// The handler is older than whatever the library makes at its first use, and so runs after the destructors of that.
// It runs no network, since the library beneath the stand-in is gone by then.
TEST_F(GraphRoad, WorksWhileTheProcessExits) {
  // Static, because a handler for atexit can't capture anything. It is still unused when the child
  // is forked.
  static Application application;
  const auto exitWhileRunning = [] {
    atexit([] {
      Application late;
      // Replaces the status of the exit under way: 0 only if the running application stops and
      // another one starts and stops inside the handler.
      _exit(application.stop() && late.start(model) && late.stop() ? 0 : 1);
    });
    // The 2 is seen only if the handler doesn't get to its _exit. A road that fails before this
    // returns 3, and the handler never runs.
    if (application.start(model) && application.run(64, 50) == Outcome::arrived) exit(2);
    return 3;
  };
  EXPECT_EQ(exitStatusOf(exitWhileRunning), 0);
}

}  // namespace
