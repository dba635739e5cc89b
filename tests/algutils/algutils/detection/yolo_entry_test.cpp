// What the entry point of YOLO networks hands on, what it refuses, and in which words.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Holds the arguments of one call in the shape the C entry point takes them. The first four
// members have no defaults and are filled by position in aggregate initialisation, so their order
// matters to whoever builds a Call.
struct Call {
  int run() {
    // Both layers share one anchor list, and with one box per cell two floats, a width and a
    // height, are enough for it.
    float *biases[] = {bias, bias};
    return ZQYRA_ALG_Utils_YoloPostProcess(handle, &config, layers, biases, layerCount,
                                           countMatrix ? reinterpret_cast<uint32_t *>(countMatrix) : counts, result);
  }
  // Under the matrix protocol the pointer arguments carry matrix handles. The counts, the
  // thresholds and the anchors therefore switch over together with the protocol flag; run()
  // prefers countMatrix as soon as it is set.
  void passMatrices(kepo_matrix_t boxCounts, kepo_matrix_t numbers) {
    config.input_protocol = YOLOPOST_INPUT_MATRIX;
    countMatrix = boxCounts;
    config.thresh = bias = reinterpret_cast<float *>(numbers);
  }

  void *handle;
  kepo_matrix_t layers[2];
  kepo_matrix_t result;
  float *bias;
  uint32_t layerCount = 2;
  uint32_t counts[2] = {1, 1};
  kepo_matrix_t countMatrix = nullptr;
  zqyra_alg_utils_yolopost_config_tag config{};
};

struct YoloEntry : TensorFixture {
  YoloEntry() {
    // A valid call that a refusal case can spoil in one place. One box needs 4 + 1 + 2 = 7 of the
    // 11 channels, so two boxes no longer fit, while a polygon with 8 + 1 + 2 just does.
    call.config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV5;
    call.config.coords = 4;
    call.config.classes = 2;
    call.config.thresh = numbers;
    call.config.orig_width = call.config.orig_height = call.config.net_width = call.config.net_height = 64;
    call.config.maxObjectNum = 2;
    // Image 4 gets one object: channel 4 is the objectness behind the four coordinates, and
    // channel 6 is class 1.
    layer.set({4, 4, 1, 1}, 5);
    layer.set({4, 6, 1, 1}, 5);
  }

  // These are declared before call because its initialiser uses them, and members are initialised
  // in order of declaration. The two floats serve as class thresholds and as anchor size.
  float numbers[2] = {0.5f, 0.5f};
  Tensor layer{{5, 11, 2, 2}}, result{{4, 19}};
  Call call{handle, {layer, layer}, result, numbers};
};

TEST_F(YoloEntry, HandsOnArraysOrMatrices) {
  // The same tensor stands for both layers, so the object is found twice; with nms_all at 0 the
  // two equal boxes leave one row.
  ASSERT_EQ(call.run(), 0);
  ASSERT_EQ(result.activeRows(), 1);
  // Word 6 of a row is the image, here the last of the five.
  EXPECT_EQ(result.at<int>({0, 6}), 4);

  const Tensor counts({2}, {1, 1}, KEPO_MATRIX_32S), halves({2}, {0.5f, 0.5f});
  call.passMatrices(counts, halves);
  expectNoAllocationOnceWarm([&] { return call.run(); });
  EXPECT_EQ(result.activeRows(), 1);
}

TEST_F(YoloEntry, NoImagesGiveNoRows) {
  // An active range of length zero is valid input: the call succeeds and sets the row count to
  // zero.
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(layer, 0, 0, 0), 0);
  EXPECT_EQ(call.run(), 0);
  EXPECT_EQ(result.activeRows(), 0);
}

TEST_F(YoloEntry, RefusalsNameTheConditionAndLeaveTheResult) {
  const Tensor flat({5, 11, 4}), bytes({5, 11, 2, 2}, KEPO_MATRIX_8U), half({5, 11, 2, 2}, KEPO_MATRIX_16F),
      turned({5, 11, 2, 2}, KEPO_MATRIX_32F, {0, 1, 3, 2}), byCells({5, 11, 2, 2}, KEPO_MATRIX_32F, {0, 2, 3, 1}),
      fewer({4, 11, 2, 2}), partly({5, 11, 2, 2}), oneCount({1}, KEPO_MATRIX_32S), shortCounts({2}, KEPO_MATRIX_16S);
  ASSERT_EQ(KEPO_Matrix_SetActiveRange(partly, 0, 1, 4), 0);
  const char *const window = "config->batch_start + config->batch_current <= act_start + act_length)";
  // Several cases pick numbers that a careless 32-bit check would accept. With 7 channels a box,
  // UINT32_MAX / 7 + 1 = 613566757 boxes need 4294967299 channels, which wraps to 3 and would fit
  // into 11. A layer count of 33 comes with arrays of two entries, so it has to be refused before
  // they are walked.
  expectRefusals(
      call, -2,
      {
          {"handle != NULL", [](Call &c) { c.handle = nullptr; }},
          {"layer_num > 0 && layer_num <= 32", [](Call &c) { c.layerCount = 33; }},
          {"KEPO_Matrix_Is_Valid(result)", [](Call &c) { c.result = nullptr; }},
          {"numboxes != NULL", [&](Call &c) { c.passMatrices(oneCount, layer); }},
          {"numboxes != NULL", [&](Call &c) { c.passMatrices(shortCounts, layer); }},
          {"layer_bias[i] != NULL", [](Call &c) { c.bias = nullptr; }},
          {"KEPO_Matrix_Ndims(layer_data[i]) == 4", [&](Call &c) { c.layers[1] = flat; }},
          {"data_type == KEPO_MATRIX_32S_Q12 || data_type == KEPO_MATRIX_32F", [&](Call &c) { c.layers[0] = bytes; }},
          {"data_order == 1 || data_order == 2", [&](Call &c) { c.layers[0] = turned; }},
          {"KEPO_Matrix_Size(layer_data[i], 0) == batch", [&](Call &c) { c.layers[1] = fewer; }},
          {"KEPO_MATRIX_TYPE_BASE(data_type) == KEPO_MATRIX_TYPE_BASE(", [&](Call &c) { c.layers[1] = half; }},
          {"act_start == act_start_1 && act_length == act_length_1", [&](Call &c) { c.layers[1] = partly; }},
          {"(layer_data[i], order_NCHW)", [&](Call &c) { c.layers[1] = byCells; }},
          {"(layer_data[i], order_NHWC)", [&](Call &c) { c.layers[0] = byCells; }},
          {"numboxes[i] >= 1", [](Call &c) { c.counts[1] = 0; }},
          {"(yra_uint32_t)channel >= numboxes[i] * (", [](Call &c) { c.counts[1] = 2; }},
          {"(yra_uint32_t)channel >= numboxes[i] * (", [](Call &c) { c.counts[1] = UINT32_MAX / 7 + 1; }},
          {"\"channel >= config->coords + config->classes + config->user_data_chn_num",
           [](Call &c) {
             // YoloV8 has no objectness channel, so the sum is 4 + 2 + UINT32_MAX, which wraps to
             // 5 in 32 bits and would seem to fit into 11 channels.
             c.config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8;
             c.config.user_data_chn_num = UINT32_MAX;
           }},
          {"config->classes + 180)", [](Call &c) { c.config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180; }},
          {"(config->activate_type == ", [](Call &c) { c.config.activate_type = 2; }},
          {"config->multi_objects == 0 || ", [](Call &c) { c.config.multi_objects = 2; }},
          {"config->coords == 4 || config->coords == 8", [](Call &c) { c.config.coords = 5; }},
          {"YoloV2 || config", [](Call &c) { c.config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly; }},
          {"YoloV2_Gaussian || config", [](Call &c) { c.config.coords = 8; }},
          {"config->nms_all >= 0.0f", [](Call &c) { c.config.nms_all = NAN; }},
          {"config->net_width > 0 && config->net_height > 0", [](Call &c) { c.config.net_height = 0; }},
          {"config->classes >= 1", [](Call &c) { c.config.classes = -1; }},
          {"config->thresh != NULL", [](Call &c) { c.config.thresh = nullptr; }},
          {"config->maxObjectNum >= 1", [](Call &c) { c.config.maxObjectNum = 0; }},
          {"config->batch_group_size <= batch", [](Call &c) { c.config.batch_group_size = 6; }},
          {window, [](Call &c) { c.config.batch_start = 3; }},
          {window, [](Call &c) { c.config.batch_start = c.config.batch_current = 3; }},
          {window, [](Call &c) { c.config.batch_start = c.config.batch_current = INT32_MAX; }},
          {"config->reserved[i] == 0", [](Call &c) { c.config.reserved[2] = 1; }},
          {"config->active_class_num <= config->classes", [](Call &c) { c.config.active_class_num = 3; }},
          {"\"config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8 ||", [](Call &c) { c.config.active_class_num = 1; }},
          {"KEPO_Matrix_Ndims(result) == 2", [&](Call &c) { c.result = flat; }},
          {"config->maxObjectNum * group_num", [](Call &c) { c.config.batch_group_size = 2; }},
          {"config->maxObjectNum * group_num",
           [](Call &c) {
             // Five images in groups of three make two groups. Twice INT32_MAX is -2 as a signed
             // 32-bit number, which would pass as less than the four rows there are.
             c.config.batch_group_size = 3;
             c.config.maxObjectNum = INT32_MAX;
           }},
          {"sizeof(zqyra_alg_utils_yolopost_poly_result_t)",
           [](Call &c) {
             // Eight corner numbers, the objectness and two classes use up the 11 channels
             // exactly, so the call gets as far as the row size, where 19 words are too few for a
             // polygon.
             c.config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly;
             c.config.coords = 8;
           }},
          {"sizeof(zqyra_alg_utils_yolopost_result_t)", [](Call &c) { c.config.user_data_chn_num = 2; }},
      });
  EXPECT_EQ(result.activeRows(), 1);
}

}  // namespace
