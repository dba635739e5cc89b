// The detection classes, from a model file to objects. Networks see 32 x 32 pixels.
#include "graph/include/inner/node/commands.h"
#include "models/include/drov_od_control.h"
#include "models/src/base/HiddenState.h"
#include "models/src/common/kepo_param.h"
#include "models/src/od/PromptManager.h"
#include "models/src/task/debug_commands.h"
#include "tests/models/wrapped_model.h"
#include "tests/support/allocation_count.h"

namespace {

// Class 0 has type 1 and sub-type 10, class 1 has 2 and 20. The tests make their variants by
// replacing pieces of this text, such as "[1, 2]" or "2,", so its spelling has to stay in step
// with them.
const std::string kClasses = R"("bottom": ["boxes"], "classes": {"num": 2, "obj_type": [1, 2], "sub_type": [10, 20]})";
const std::string kHidden = kClasses + R"(, "hid_in": ["hid_in"], "hid_out": ["hid_out"])";

// A test loads a model, writes the values of the outputs declared with given, runs detect and
// compares found with corners worked out from those values.
class Detection : public WrappedModel {
 protected:
  // Six channels on a grid of 4 x 4: four for the box and one for each of two classes. A cell is 8
  // pixels wide.
  static std::vector<Node> yoloNodes() {
    return {preproc(32, 32, 0), network("net", {kPicture, given("head", 6, 4, 4)}), yolo()};
  }
  static std::vector<Node> recurrentNodes() {
    std::vector<Node> nodes = yoloNodes();
    nodes.push_back(counter());
    return nodes;
  }
  // The tops of a Split node come before all other outputs.
  static Node firstOutputs() { return node("Split", "split", {"scores", "places"}, {"logits", "boxes"}); }
  int detect(int bs = 1) {
    for (int i = 0; i < 2; ++i) outputs_[i].objects = objects_[i];
    return forward("od", outputs_, bs);
  }
  // Of each object: type, sub-type and corners.
  std::vector<Ints> found(int image = 0) const {
    std::vector<Ints> all;
    for (int k = 0; k < outputs_[image].num; ++k) {
      const zqyra_od_obj_info_v2_t &o = objects_[image][k];
      all.push_back({o.bold_type, o.sub_type, o.rect.ul.x, o.rect.ul.y, o.rect.lr.x, o.rect.lr.y});
    }
    return all;
  }
  using Found = std::vector<Ints>;

  zqyra_od_obj_info_v2_t objects_[2][10] = {};
  zqyra_od_output_v2_t outputs_[2] = {};
};

TEST_F(Detection, YoloCommonMapsEachPicturesRowsOntoItAndCutsThemAtItsBorder) {
  ASSERT_EQ(load(yoloNodes(), "YoloCommon", kClasses), 0);
  *model_.input[0].pic_v2 = rgb(64, 128);
  *model_.input[1].pic_v2 = rgb(320, 320);
  const auto head = fill("head", 2, -10);
  // Row 1, column 2 has its centre at 20, 12 in the network's pixels, and the box reaches 8 to
  // each side: 12, 4, 28, 20. The picture of 64 x 128 doubles x and takes y four times, which
  // gives 24, 16, 56, 80.
  put(head, 0, 1, 2, 1);
  // Here the box is 20, -4, 36, 12 and the scale is 10; the corners at -40 and 360 are cut to 0
  // and 319, the last pixel.
  put(head, 1, 0, 3, 0);
  ASSERT_EQ(detect(2), 0);
  EXPECT_EQ(found(0), (Found{{2, 20, 24, 16, 56, 80}}));
  EXPECT_EQ(found(1), (Found{{1, 10, 200, 0, 319, 120}}));
  // The cell is 1 * 4 + 2, and 0.8808 is the sigmoid of 2, the value that put writes by default.
  EXPECT_EQ(objects_[0][0].cellId, 6);
  EXPECT_NEAR(objects_[0][0].score, 0.8808, 1e-3);
}

TEST_F(Detection, ASecondBottomHasItsOwnClassesAndLayersAndANegativeTypeDropsAClass) {
  ASSERT_EQ(load({preproc(32, 32, 0), network("net", {kPicture, given("head", 6, 4, 4), given("head2", 6, 4, 4)}),
                  yolo(), yolo("more", "head2")},
                 "YoloCommon",
                 R"("bottom": ["boxes", "more"], "pre_class_num": [0, 2], "pre_layer_num": [0, 5],
              "max_object_num_scale": [1.0, 0.5],
                    "classes": {"num": 4, "obj_type": [-1, 2, 7, 8], "sub_type": [0, 0, 0, 9]})"),
            0);
  *model_.input[0].pic_v2 = rgb(32, 32);
  // Class 0 of the first head has type -1 and is dropped. Class 1 of the second is 2 + 1 = 3 in
  // the common lists, with type 8 and sub-type 9, and its layer is 0 + 5.
  put(fill("head", 1, -10), 0, 1, 1, 0);
  put(fill("head2", 1, -10), 0, 1, 1, 1);
  ASSERT_EQ(detect(), 0);
  EXPECT_EQ(found(), (Found{{8, 9, 4, 4, 20, 20}}));
  EXPECT_EQ(objects_[0][0].layerid, 5);
  kepo_grv_yolo_det_params_t params[2]{};
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_MODEL_DET_PARAMS, params), 0);
  EXPECT_EQ(params[1].max_det_num, 5u);
}

TEST_F(Detection, BusinessRulesKeepOnlyRidersOnMotorsAndMergePersonsIntoThem) {
  // With 65536 the box in the far corner is dropped, as it lies on no motor vehicle; with 1 it
  // stays. The one within the vehicle is kept in both rounds.
  for (const int second : {65536, 1}) {
    ASSERT_EQ(load(yoloNodes(), "YoloCommon",
                   replaced(kClasses, "[1, 2]", "[3, " + std::to_string(second) + "]") + R"(, "business_logic": 3)"),
              0);
    *model_.input[0].pic_v2 = rgb(32, 32);
    const auto head = fill("head", 1, -10);
    put(head, 0, 1, 1, 0, 1.5f, 4);
    put(head, 0, 1, 0, 1, 0.5f, 3);  // within the motor vehicle, but too small for a merge
    put(head, 0, 3, 3, 1, 0.5f, 2);
    ASSERT_EQ(detect(), 0);
    Found expected{{1, 10000, 0, 0, 24, 24}, {second, 20, 0, 8, 8, 16}};
    if (second == 1) expected.push_back({1, 20, 24, 24, 31, 31});
    Found actual = found();
    std::sort(actual.begin(), actual.end());
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(actual, expected);
  }
}

TEST_F(Detection, ADescriptionThatLacksSomethingFailsAtCreateAndNamesIt) {
  // Each case spoils one thing, and its own message must reach the log. YoloChange fails for want
  // of a second Preproc node, and "yolocommon" because capitals count.
  const struct {
    const char *type;
    std::string parameters;
    const char *named;
  } cases[] = {
      {"YoloCommon", replaced(kClasses, "\"bottom\"", "\"x\""), "/param/bottom failed"},
      {"YoloCommon", replaced(kClasses, "\"sub_type\"", "\"x\""), "/param/classes/sub_type failed"},
      {"YoloCommon", replaced(kClasses, "2,", "3,"), "/param/classes/num failed"},
      {"YoloChange", replaced(kClasses, "boxes", "seen"), "/param/bottom failed"},
      {"YoloChange", kClasses, "Preproc failed"},
      {"YoloMd", replaced(kHidden, "[\"hid_out\"]", "[\"hid_out\", \"seen\"]"), "/param/hid_out failed"},
      {"YoloMMd", kClasses, "/param/hid_in failed"},
      {"yolocommon", kClasses, "in register_table"},
  };
  for (const auto &[type, parameters, named] : cases) {
    EXPECT_EQ(load(recurrentNodes(), type, parameters), DROV_REFUSED) << named;
    EXPECT_TRUE(logged(named)) << named;
    EXPECT_EQ(model_.hEngine, nullptr);
  }
  EXPECT_EQ(load(yoloNodes(), "YoloCommon", replaced(kClasses, "2,", "1,")), 0) << "There are types to spare.";
}

TEST_F(Detection, NoMemoryIsNotTakenForAMissingKey) {
  ASSERT_EQ(load(yoloNodes(), "YoloCommon", kClasses + R"(, "business_logic": 1)"), 0);
  // The key is in the model, so the read can fail only for want of memory, and that answer must
  // differ from DROV_UNKNOWN for a key that is not there.
  int32_t value = 0;
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("Vorpane", 0);  // the capture allocates
  int status = 0;
  {
    // A name this long has to be copied to the heap.
    const NoMemory none;
    status =
        kepo_get_value(model_.hGraph, "a node with a long name", "/param/business_logic", KEPO_ValueInt, &value, 0);
  }
  ZQYRA_ALG_Log_SetModuleLevel("Vorpane", level);
  EXPECT_EQ(status, DROV_REFUSED);
  EXPECT_EQ(kepo_get_value(model_.hGraph, "drov_ox", "/param/other", KEPO_ValueInt, &value, 0), DROV_UNKNOWN);
}

TEST_F(Detection, ParametersComeFromAJsonFileAndTheKeyFromAKeyFileOnRequest) {
  // The model itself has type "none" and is opened with a wrong key, so the load succeeds only if
  // one file beside it gives the parameters and the other the key. The line break after the key
  // must be ignored.
  write(yoloNodes(), "none", kClasses);
  writeBeside("wrapped.json", R"({"param": {"alg_type": "YoloCommon", "description": ")" + std::string(200, 'x') +
                                  "\", " + replaced(kClasses, "[1, 2]", "[5, 6]") + "}}");
  writeBeside("wrapped.key", kModelKey + "\n");
  for (const char *variable : {"PARSE_CONST_PARAM_MODE", "KEY_FILE"}) setenv(variable, "1", 1);
  const int status = drov_ox_model_create(&model_, path_.c_str(), "wrong", &param_);
  // Unset before the ASSERT, which would leave the test with the variables still in place.
  for (const char *variable : {"PARSE_CONST_PARAM_MODE", "KEY_FILE"}) unsetenv(variable);
  ASSERT_EQ(status, 0);
  Ints types(2);
  EXPECT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_OBJ_TYPE, types.data()), 0);
  EXPECT_EQ(types, (Ints{5, 6}));
  EXPECT_EQ(strlen(model_.description), 127u);
}

TEST_F(Detection, ThresholdsFollowTheCurvesAndReturnToTheSource) {
  ASSERT_EQ(load(yoloNodes(), "YoloCommon", kClasses), 0);
  const auto after = [&](uint32_t command, int32_t sensity) {
    kepo_grv_yolo_det_params_t params{};
    EXPECT_EQ(od_control_set_thresh(&model_, command, &sensity), 0);
    EXPECT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_MODEL_DET_PARAMS, &params), 0);
    return Numbers(params.thresh, params.thresh + params.classes);
  };
  EXPECT_TRUE(near(after(ZQYRA_OD_SET_THRESH_DETECT, 20), {0.848f, 0.848f}));
  EXPECT_TRUE(near(after(ZQYRA_OD_SET_THRESH_DETECT, 55), {0.24f, 0.24f}));
  EXPECT_TRUE(near(after(ZQYRA_OD_SET_THRESH_LOWEST, 70), {0.0001f, 0.0001f}));
  EXPECT_TRUE(near(after(ZQYRA_OD_SET_THRESH_SRC_THRESH, 0), {0.5f, 0.6f}));
  EXPECT_EQ(od_control_set_thresh(&model_, 8, nullptr), DROV_UNSUPPORTED);

  const char *words[] = {"drov_od", "model", "thresh", "set", "30"};
  ASSERT_EQ(od_debug_cmd(5, const_cast<char **>(words)), 0);
  // The debug parameters are one record behind a pointer, which outlasts this test, so it is put
  // back to empty before the expectations.
  od_debug_param_get()->generate = 1;
  drov_debug_param_t debug{};
  drov_od_handle_t handle{&param_, &debug, nullptr, nullptr};
  zqvis_pic_v2_tag frame = rgb(64, 64);
  const zqyra_od_input_v2_t input{128, &frame, nullptr, nullptr, 0, nullptr, {}};
  outputs_[0].objects = objects_[0];
  EXPECT_EQ(od_debug_param_copy(&handle, &model_, &input, outputs_, 1), 0);
  *od_debug_param_get() = {};
  EXPECT_EQ(outputs_[0].num, 10);
  EXPECT_TRUE(near(after(ZQYRA_OD_SET_THRESH_SHOW, 0), {0.3f, 0.3f}));
}

TEST_F(Detection, ALayersFeatureComesWithItsDescription) {
  ASSERT_EQ(load({preproc(32, 32, 1), network("net", {kPicture, given("raw", 6, 4, 4)}),
                  node("Split", "split", {"raw", "raw"}, {"head", "layer"}), yolo()},
                 "YoloCommon", replaced(kClasses, "[1, 2]", "[3, 2]") + R"(, "det": ["layer"], "business_logic": 1)"),
            0);
  zqyra_od_get_feature_size_t size{};
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_FEATURE_SIZE, &size), 0);
  EXPECT_EQ(size.det.count, 96u);
  *model_.input[0].pic_v2 = rgb(64, 64);
  setRegion(0, {{16, 0}, {48, 32}});
  put(fill("raw", 1, -10), 0, 1, 2, 1);
  ASSERT_EQ(detect(), 0);

  Numbers values(96);
  zqyra_od_anchors_data_t meta{};
  zqyra_od_feature_t feature{};
  feature.feat_data = values.data();
  feature.anchors_data = &meta;
  // The layer has 6 * 4 * 4 = 96 values, so room for 95 is refused, and so is picture 1, since
  // only one picture was run.
  feature.feat_data_len = 95;
  EXPECT_EQ(drov_ox_model_get_od_feat(&model_, 0, &feature, 1), DROV_REFUSED);
  feature.feat_data_len = 96;
  EXPECT_EQ(drov_ox_model_get_od_feat(&model_, 1, &feature, 1), DROV_REFUSED);
  ASSERT_EQ(drov_ox_model_get_od_feat(&model_, 0, &feature, 1), 0);
  // Channel 5 is the second class behind the four of the box, and 6 is the cell in row 1, column
  // 2, where put left its 2.
  EXPECT_EQ(values[5 * 16 + 6], 2);
  EXPECT_EQ((Ints{feature.thresh, meta.bold_type[0], meta.sub_type[1], meta.scale_mode, meta.stride}),
            (Ints{50, 1, 20, 1, 4}));
  // The region is in 1024ths of the picture: 16 / 64 is 256 and 48 / 64 is 768.
  EXPECT_EQ(cornersOf(meta.roi_rect), (Ints{256, 0, 768, 512}));
}

TEST_F(Detection, AModelWithoutLayersGivesAnEmptyFeature) {
  ASSERT_EQ(
      load({preproc(32, 32, 1), network("net", {kPicture, given("head", 6, 4, 4)}), yolo()}, "YoloCommon", kClasses),
      0);
  Numbers values(100, 1), more(100, 1);
  zqyra_od_anchors_data_t meta;
  memset(&meta, 0xFF, sizeof meta);
  zqyra_od_feature_t feature{};
  feature.feat_data = values.data();
  feature.aux_data = more.data();
  feature.anchors_data = &meta;
  // Both buffers need 16 places. If either has 15, the call fails before it writes: the sum of the
  // first values is still 1 + 1.
  for (const auto &[room, moreRoom] : {std::pair{15, 100}, {100, 15}}) {
    feature.feat_data_len = room;
    feature.aux_data_len = moreRoom;
    EXPECT_EQ(drov_ox_model_get_od_feat(&model_, 0, &feature, 1), -1);
  }
  EXPECT_EQ(values[0] + more[0], 2);
  feature.feat_data_len = feature.aux_data_len = 100;
  ASSERT_EQ(drov_ox_model_get_od_feat(&model_, 0, &feature, 1), 0);
  EXPECT_EQ((Ints{int(feature.h), int(feature.w), int(feature.c), feature.feat_data_len, feature.net_width,
                  feature.marker, feature.thresh, meta.version, meta.class_num}),
            (Ints{1, 1, 16, 16, 32, 128, 35, 110, 0}));
  for (const Numbers &buffer : {values, more}) EXPECT_EQ(std::count(buffer.begin(), buffer.end(), 0), 16);
}

TEST_F(Detection, YoloChangeFeedsTheBackgroundToTheSecondInput) {
  // The second chain is the first with other names: it reads "reference" and fills "input2". The
  // grey values 10 and 70 show at the end that neither input got the other's picture.
  Node second = preproc(32, 32, 0);
  second.json = replaced(replaced(replaced(second.json, "prepare", "prepare2"), "\"picture\"", "\"reference\""),
                         "\"input\"", "\"input2\"");
  ASSERT_EQ(load({preproc(32, 32, 0), second,
                  network("net", {kPicture, {"input2", "seen2", 3, 32, 32}, given("head", 6, 4, 4)}), yolo()},
                 "YoloChange", kClasses),
            0);
  *model_.input[0].pic_v2 = rgb(32, 32, 10, 10);
  *model_.input[0].pic_v2_bg = rgb(32, 32, 70, 70);
  put(fill("head", 1, -10), 0, 1, 1, 0);
  ASSERT_EQ(detect(), 0);
  EXPECT_EQ(found(), (Found{{1, 10, 4, 4, 20, 20}}));
  EXPECT_EQ((Numbers{numbers("seen")[0], numbers("seen2")[0]}), (Numbers{10, 70}));
}

TEST_F(Detection, HiddenStateIsCarriedAndWarmsUpForSixFrames) {
  for (const char *type : {"YoloMd", "YoloOdMd"}) {
    ASSERT_EQ(load(recurrentNodes(), type, kHidden), 0);
    *model_.input[0].pic_v2 = rgb(32, 32);
    put(fill("head", 1, -10), 0, 1, 1, 0);
    for (int frame = 1; frame <= 8; ++frame) {
      ASSERT_EQ(detect(), 0);
      EXPECT_EQ(numbers("hid_out"), Numbers{float(frame)});
      // The counter adds 1 to the state at each run. Objects are held back through frame 6, so the
      // one box appears from frame 7.
      EXPECT_EQ(outputs_[0].num, frame > 6);
    }
    ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_HIDX_RESET, nullptr), 0);
    ASSERT_EQ(detect(), 0);
    EXPECT_EQ(numbers("hid_out"), Numbers{1});
    zqyra_od_get_feature_size_t size{};
    EXPECT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_FEATURE_SIZE, &size), 0);
    EXPECT_EQ(size.det.count, type == std::string("YoloOdMd") ? 16u : 0u);
  }
}

TEST_F(Detection, YoloMMdKeepsAStateForEachCamera) {
  ASSERT_EQ(load(recurrentNodes(), "YoloMMd", replaced(kHidden, "[1, 2]", "[-4, 2]")), 0);
  *model_.input[0].pic_v2 = rgb(32, 32);
  put(fill("head", 1, -10), 0, 1, 1, 0);
  const auto framesOf = [&](uint32_t camera) {
    model_.input[0].pic_v2->image_info.camera_id = camera;
    const int status = detect();
    return status == 0 ? int(numbers("hid_out")[0]) : status;
  };
  // Each camera counts for itself. There is room for two states, so camera 11 is refused while 7
  // and 9 hold them. The items in braces run from left to right.
  EXPECT_EQ((Ints{framesOf(7), framesOf(7), framesOf(9), framesOf(7), framesOf(11), framesOf(9)}),
            (Ints{1, 2, 1, 3, -1, 2}));
  // Only camera 7 is reset, which frees a place for 11, while 9 goes on from 2.
  zqyra_alg_flush_t flush{128, 7, 0, {}};
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_HIDX_RESET, &flush), 0);
  EXPECT_EQ((Ints{framesOf(11), framesOf(9), framesOf(9), framesOf(9), framesOf(9), framesOf(9)}),
            (Ints{1, 3, 4, 5, 6, 7}));
  // The last run was frame 7 of camera 9, so the box is shown. Type -4 passes here, while
  // YoloCommon dropped a class of type -1.
  EXPECT_EQ(found(), (Found{{-4, 10, 4, 4, 20, 20}}));
  EXPECT_EQ(detect(2), -1);
}

TEST_F(Detection, YoloWorldReadsItsFeaturesAndRenumbersItsClasses) {
  const std::vector<Node> nodes{preproc(32, 32, 0),
                                network("net", {kPicture, given("text", 1, 2, 2), given("head", 6, 4, 4)}), yolo()};
  const std::string parameters =
      R"("bottom": ["boxes"], "ignore_check": 1, "classes": {"num": 2, "obj_type": [7],
          "sub_type": [8], "obj_index": [1]})";
  EXPECT_EQ(load(nodes, "YoloWorld", parameters), -1);
  // The input has room for 4 floats, 16 bytes: 33 are too many, while 12 are accepted and the last
  // value is 0.
  writeBeside("text_feature.bin", std::string(33, 0));
  EXPECT_EQ(load(nodes, "YoloWorld", parameters), -1);
  const float features[] = {1.5f, -2, 3};
  writeBeside("text_feature.bin", std::string(reinterpret_cast<const char *>(features), sizeof features));
  // An index must name one of the two classes, and there must be one for each type: 2 and -1 lie
  // outside, and two entries do not match one type.
  for (const char *index : {"[2]", "[-1]", "[0, 1]"})
    EXPECT_EQ(load(nodes, "YoloWorld", replaced(parameters, "[1]", index)), -1);
  ASSERT_EQ(load(nodes, "YoloWorld", parameters), 0);
  *model_.input[0].pic_v2 = rgb(32, 32);
  const auto head = fill("head", 1, -10);
  // Through obj_index class 1 is entry 0 of the lists, so it gets 7 and 8. Class 0 has no entry
  // and is dropped.
  put(head, 0, 1, 1, 1);
  put(head, 0, 2, 2, 0);
  ASSERT_EQ(detect(), 0);
  EXPECT_EQ(found(), (Found{{7, 8, 4, 4, 20, 20}}));
  EXPECT_EQ(numbers("text"), (Numbers{1.5f, -2, 3, 0}));
}

constexpr char kThresholds[] = R"("activation_thresh": [0.5], "nms_thresh": [0.5])";

TEST_F(Detection, DetrSuppressesAcrossClassesAndUndoesTheLetterbox) {
  const std::string parameters =
      R"("bottom": ["scores"], "classes": {"num": 3, "obj_type": [1, 2, 3], "sub_type": [4, 5, 6], "do_nms": 1, )" +
      std::string(kThresholds) + "}";
  for (const bool suppresses : {true, false}) {
    ASSERT_EQ(load({preproc(32, 32, 1), network("net", {kPicture, given("scores", 3, 3), given("places", 3, 4)}),
                    firstOutputs()},
                   "Detr", suppresses ? parameters : replaced(parameters, "\"do_nms\": 1", "\"do_nms\": 0")),
              0);
    *model_.input[0].pic_v2 = rgb(320, 160);
    // The second row scores highest, and the 0 in the third is a sigmoid of 0.5, which still meets
    // the threshold. The first two boxes share 6400 of 8000 pixels, 0.8, so the first is
    // suppressed although its class differs.
    assign("scores", {1, -1, -1, -1, 3, -1, -1, -1, 0});
    // Centre, width and height are parts of the square of 320 around the picture, which has 80
    // empty rows above: y .5 is 160 - 80 = 80. The third box is cut at 31 in the network's pixels,
    // which times 10 is 310, and then at the picture's last row, 159.
    assign("places", {.25, .5, .25, .3125, .25, .5, .25, .25, 1, .5, .25, 1});
    ASSERT_EQ(detect(), 0);
    Found expected{{2, 5, 40, 40, 120, 120}, {1, 4, 40, 30, 120, 130}, {3, 6, 280, 0, 310, 159}};
    if (suppresses) expected.erase(expected.begin() + 1);
    EXPECT_EQ(found(), expected);
  }
}

TEST_F(Detection, ConceptDetrTakesItsClassesFromThePrompts) {
  const std::string prompts = R"({"FeatureDim": 2, "FeaturePadding": {"Mode": 3, "Paddings": 1, "Features": [9, 8]},
      "ObjTypeMap": [{"Key": 5, "Label": "cat", "prompts": ["a cat"], "features": [[1, 2]],
      "Attribute": [{"AttrName": "fur", "AttrMap": [{"Key": 7, "prompts": ["black"], "features": [[3, 4]]}]}]}]})";
  const auto loadWith = [&](const std::string &text) {
    writeBeside("prompt_manager.json", text);
    return load({preproc(32, 32, 0),
                 network("net", {kPicture, given("text", 1, 4, 2), given("scores", 3, 3), given("places", 3, 4)}),
                 firstOutputs()},
                "ConceptDetr", R"("ignore_check": 1, "classes": {"num": 4, )" + std::string(kThresholds) + "}");
  };
  // Each text breaks one rule, among them a wrong root, dimension 0, bad UTF-8, a number beyond a
  // float and very deep nesting. In the last, two prompts and three rows of padding need five rows
  // where the input has four.
  for (const std::string &bad :
       {prompts.substr(0, 60), std::string("[]"), std::string("{}"), replaced(prompts, "\": 2", "\": 0"),
        replaced(prompts, "[3, 4]", "[3]"), replaced(prompts, "[\"black\"]", "[]"), replaced(prompts, "5,", "\"5\","),
        replaced(prompts, "a cat", "\xff"), replaced(prompts, "[3, 4]", "[3, 1e99]"), std::string(100000, '['),
        replaced(prompts, "s\": 1", "s\": 3")}) {
    EXPECT_LT(loadWith(bad), 0) << bad;
  }
  ASSERT_EQ(loadWith(prompts), 0);
  *model_.input[0].pic_v2 = rgb(640, 320);
  setRegion(0, {{100, 50}, {419, 209}});
  // In the first row the -1 of "black" has the sigmoid 0.2689, and its square root, 0.5186, passes
  // the threshold of 0.5. The third row reaches only 0.345 with -2.
  assign("scores", {-5, -1, 9, 4, 0, 0, -2, -2, 9});  // the third class has no prompt
  // The first box is laid over the region, 320 x 160 from 100, 50: x is 100 + 160 with 80 to each
  // side, y is 50 + 80 with 20.
  assign("places", {.5, .5, .5, .25, .5, .5, .95, .95, .5, .5, .1, .1});
  ASSERT_EQ(detect(), 0);
  EXPECT_EQ(found(), (Found{{5, 7, 180, 110, 340, 150}}));
  EXPECT_NEAR(objects_[0][0].score, 0.5186, 1e-3);
  EXPECT_EQ(numbers("text"), (Numbers{1, 2, 3, 4, 9, 8, 0, 0}));
}

// Two prompts of one value each, and two rows of padding.
yra::models::PromptManager twoPrompts(int paddingMode, int second = 2) {
  const std::string path = testing::TempDir() + "two_prompts.json";
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before it is parsed.
  std::ofstream(path) << R"({"FeatureDim": 1, "ObjTypeMap": [{"Key": 1, "Label": "", "prompts": ["a", "b"],
      "features": [[1.5], [)"
                      << second << R"(]]}], "FeaturePadding": {"Paddings": 2, "Features": [7, 8], "Mode": )"
                      << paddingMode << "}}";
  yra::models::PromptManager manager;
  EXPECT_EQ(manager.parse_prompt_config(path), 0);
  remove(path.c_str());
  return manager;
}

TEST(Prompts, AreComparedRowByRowWithThoseOfTheLastRun) {
  const auto printed = [](int second) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(twoPrompts(0, second).autoCheck(), 0);
    return testing::internal::GetCapturedStdout();
  };
  setenv("FEAT_COMPARE", "1", 1);
  // Each run is compared with the one before, so the order counts. A row of one value can only
  // point the same way, 1.0, or the other way, -1.0, as 2 does against -2.
  const std::string first = printed(-2), same = printed(-2), turned = printed(2);
  unsetenv("FEAT_COMPARE");
  remove("last_feat.bin");
  EXPECT_NE(first.find("first nothing to compare"), first.npos);
  EXPECT_NE(same.find("compare last feat:1.0"), same.npos);
  EXPECT_EQ(same.find("compare last feat:-1.0"), same.npos);
  EXPECT_NE(turned.find("compare last feat:-1.0"), turned.npos);
}

TEST(Prompts, ArePaddedByEachModeOrCutToTheRows) {
  const auto filled = [](int mode, int rows, size_t kept = 2) {
    yra::models::PromptManager manager = twoPrompts(mode);
    manager.truncate(kept);
    Numbers input(rows);
    return manager.copy_prompt_features(input.data(), rows, 1) == 0 ? input : Numbers{};
  };
  // Mode 1 gives the padding alone, 2 the prompts and both padding rows, 3 the prompts and the
  // first padding row twice. Rows left over are 0; four rows do not fit into three, and mode 4 is
  // refused.
  EXPECT_EQ(filled(0, 1, 1), Numbers{1.5});
  EXPECT_EQ(filled(1, 3), (Numbers{7, 8, 0}));
  EXPECT_EQ(filled(2, 5), (Numbers{1.5, 2, 7, 8, 0}));
  EXPECT_EQ(filled(3, 4), (Numbers{1.5, 2, 7, 7}));
  EXPECT_EQ(filled(2, 3), Numbers{});
  EXPECT_EQ(filled(4, 9), Numbers{});
}

TEST(HiddenState, StartsAfreshBehindFrame2000) {
  yra::models::FrameCounter counter;
  // These are 1999 steps, one short of the return to the start.
  for (int frame = 1; frame < 2000; ++frame) counter.advance("test");
  EXPECT_TRUE(counter.isWarm());
  counter.advance("test");
  EXPECT_TRUE(counter.isAtStart());
}

}  // namespace
