// The whole road from a model file to numbers, through the plain functions alone.
#include <unistd.h>

#include "algutils/include/kepo_image.h"
#include "graph/include/inner/node/commands.h"
#include "graph/include/kepo_grv.h"
#include "platform/novatek/preprocess_op.h"
#include "tests/graph/support/allocations.h"
#include "tests/graph/support/model.h"
#include "tests/graph/support/node_bench.h"
#include "tests/support/model_blob.h"

namespace {

// Of an NV12 picture of 16 by 8, the mean red of its left half and of its right half, less 100.
nvt_host::Blob halvesNetwork() {
  nvt_host::Blob blob;
  blob.maxBatch = 4;
  blob.description =
      "[net]\nwidth=16\nheight=8\nchannels=3\n"
      "[convolutional]\nfilters=1\nsize=8\nstride=8\npad=0\nactivation=linear\n";
  std::vector<float> weights(1 + 3 * 64);
  weights[0] = -100;
  std::fill_n(&weights[1], 64, 1.0f / 64);
  blob.weights = nvt_host::darknetWeights(weights);
  blob.inputTensors = {{"1_picture_Y", NVT_PIXEL_NV12, 3, 8, 16}};
  blob.outputTensors = {{"means", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  return blob;
}

constexpr char kVersions[] = R"({"version_cfg_file": "1.48.0", "version_engines": ["npu:1.0.0"]})";
constexpr char kNodes[] = R"([
  {"name": "prepare", "type": "Preproc", "bottom": ["image"], "top": ["the input of the first network"],
   "param": {"color_space": "nv12", "csc_mode": "jpeg", "resize_width": 16, "resize_height": 8,
             "resize_mode": "billier", "fixed_scale": SCALE, "fill_color": [100, 100, 100]}},
  {"name": "halves", "type": "Inference", "bottom": ["the input of the first network"], "top": ["between"],
   "param": {"cnn_engine": "npu", "batchsize": 4,
             "map_input_name": ["the input of the first network:picture"], "map_output_name": ["between:means"]}},
  {"name": "line", "type": "Inference", "bottom": ["between"], "top": ["the output of the second network"],
   "top_data_type": ["int16"],
   "param": {"cnn_engine": "npu", "batchsize": 4,
             "map_input_name": ["between:data"], "map_output_name": ["the output of the second network:out"]}}
])";

// A grey picture with one brightness on the left and another on the right.
class Picture {
 public:
  Picture(int width, int height, uint8_t left, uint8_t right) {
    EXPECT_EQ(KEPO_Image_Create(&image_, width, height, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0),
              0);
    const yra::ImageView view = yra::openImage(image_, yra::Access::write);
    for (int y = 0; y < height; ++y) {
      std::fill_n(std::fill_n(view.planes[0].row(y), width / 2, left), width / 2, right);
      std::fill_n(view.planes[1].row(y / 2), width, 128);
    }
  }
  ~Picture() { KEPO_Image_Destroy(image_); }
  Picture(const Picture &) = delete;
  Picture &operator=(const Picture &) = delete;
  operator kepo_image_t() const { return image_; }

 private:
  kepo_image_t image_ = nullptr;
};

// The parameter is the largest batch of the second network. With 4 it reads the first one's output where it lies; with
// another the net has to put a conversion between them.
class TwoNetworks : public testing::TestWithParam<uint32_t> {
 protected:
  virtual const char *scaleMode() const { return "0"; }

  void SetUp() override {
    std::string nodes = kNodes;
    nodes.replace(nodes.find("SCALE"), 5, scaleMode());
    const std::string path = writeModel("two_networks_" + std::to_string(getpid()) + ".grv",
                                        KEPO::GRV::layOutModel({{"halves", nvt_host::writeBlob(halvesNetwork())},
                                                                {"line", nvt_host::writeBlob(lineNetwork(GetParam()))}},
                                                               kVersions, nodes));
    kepo_grv_platform_config_t platform{};
    platform.platform_type = PLATFORM_TYPE;
    ASSERT_EQ(KEPO_GRV_Ctx_Create(&context_, &platform), 0);
    ASSERT_EQ(KEPO_GRV_Graph_Create(&graph_, path.c_str(), kModelKey.c_str()), 0);
    remove(path.c_str());
    ASSERT_EQ(KEPO_GRV_Engine_Create(&engine_, graph_, context_), 0);
  }
  // The services' own end finds what is left of their memory.
  void TearDown() override {
    EXPECT_EQ(KEPO_GRV_Engine_Destroy(engine_), 0);
    EXPECT_EQ(KEPO_GRV_Graph_Destroy(graph_), 0);
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(context_), 0);
    EXPECT_EQ(Del_Op_ProcId(NVT_OP_RELEASE_ALL), 0);  // the resize engine's block is the thread's, not the model's
    EXPECT_TRUE(nvt_host::usage() == idle_);
  }

  // Null when a step failed.
  template <size_t N>
  kepo_matrix_t run(const kepo_image_t (&pictures)[N]) {
    uint32_t type = 0;
    kepo_matrix_t result = nullptr;
    if (KEPO_GRV_Engine_SetInputImg(engine_, "image", const_cast<kepo_image_t *>(pictures), N) == 0 &&
        KEPO_GRV_Engine_Run(engine_) == 0) {
      KEPO_GRV_Engine_GetResult(engine_, "the output of the second network", &type, &result);
    }
    return result;
  }
  // For each picture 2 * left + 1, 2 * right + 1, -left and -right, where both count from 100.
  template <size_t N>
  Numbers numbers(const kepo_image_t (&pictures)[N]) {
    const kepo_matrix_t result = run(pictures);
    return result && KEPO_Matrix_Type(result) == KEPO_MATRIX_16S ? numbersOf<int16_t>(result) : Numbers{};
  }

  DataTypes services_;
  const nvt_host::Usage idle_ = nvt_host::usage();
  kepo_ctx_t context_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  kepo_engine_t engine_ = nullptr;
};

TEST_P(TwoNetworks, RunABatchOfThreeAndThenPicturesOfOtherSizes) {
  kepo_grv_meminfo_t memory{};
  EXPECT_EQ(KEPO_GRV_Node_Control(engine_, "dataConvert_2", KEPO_GRV_NODE_GET_MEMINFO, &memory) == 0, GetParam() != 4);

  const Picture a(64, 32, 101, 102), b(64, 32, 110, 90), c(64, 32, 255, 0);
  EXPECT_EQ(numbers({a, b, c}), (Numbers{3, 5, -1, -2, 21, -19, -10, 10, 311, -199, -155, 100}));

  // The resize engine wants rows of whole 16 bytes, and leaves the narrow picture to the CPU.
  const Picture large(128, 96, 120, 130), narrow(40, 50, 99, 100);
  EXPECT_EQ(numbers({large}), (Numbers{41, 61, -20, -30}));
  EXPECT_EQ(numbers({narrow, large}), (Numbers{-1, 1, 1, 0, 41, 61, -20, -30}));

  const KEPO_Rect_t rightHalf{{64, 0}, {127, 95}};
  ASSERT_EQ(KEPO_Image_SetROI(large, &rightHalf), 0);
  EXPECT_EQ(numbers({c, large, a}), (Numbers{311, -199, -155, 100, 61, 61, -30, -30, 3, 5, -1, -2}));
}

TEST_P(TwoNetworks, GoOnAfterWhatTheyRefuse) {
  const Picture a(64, 32, 101, 102);
  EXPECT_FALSE(run({a, a, a, a, a}));
  // The size of a network itself is fixed on this chip.
  const int32_t sizes[] = {1, 1, 1, 4};
  infer_shape_t shape{"between", sizes, 4, {}};
  infer_shape_list_t shapes{&shape, 1};
  EXPECT_EQ(KEPO_GRV_Node_Control(engine_, "line", KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE, &shapes), -1);
  nvt_host::failCalls("vendor_ai3_net_proc", 1);
  EXPECT_FALSE(run({a, a}));
  EXPECT_EQ(numbers({a}), (Numbers{3, 5, -1, -2}));
}

TEST_P(TwoNetworks, AllocateNothingOnceWarm) {
  const Picture a(64, 32, 1, 2), large(128, 96, 3, 4), narrow(40, 50, 5, 6);
  const auto runAll = [&] { return run({a, a, a}) && run({large}) && run({narrow, large}); };
  ASSERT_TRUE(runAll());
  const auto warm = allocations();
  ASSERT_TRUE(runAll());
  EXPECT_EQ(allocations(), warm);
}

class TwoNetworksKeepingShapes : public TwoNetworks {
  const char *scaleMode() const override { return "1"; }
};

// Whatever part of the input a picture leaves free counts as 0: nothing of the last one may stay there.
TEST_P(TwoNetworksKeepingShapes, GiveEachNewSizeItsOwnBorder) {
  const Picture fitting(64, 32, 140, 60), square(64, 64, 140, 60), flat(128, 32, 120, 180), narrow(40, 40, 120, 180);
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(numbers({fitting, fitting, flat}), (Numbers{81, -79, -40, 40, 81, -79, -40, 40, 21, 81, -10, -40}));
    EXPECT_EQ(numbers({square}), (Numbers{41, -39, -20, 20}));
    EXPECT_EQ(numbers({flat, narrow, square}), (Numbers{21, 81, -10, -40, 21, 81, -10, -40, 41, -39, -20, 20}));
  }
}

INSTANTIATE_TEST_SUITE_P(SecondBatch, TwoNetworks, testing::Values(4, 6));
INSTANTIATE_TEST_SUITE_P(SecondBatch, TwoNetworksKeepingShapes, testing::Values(4));

}  // namespace
