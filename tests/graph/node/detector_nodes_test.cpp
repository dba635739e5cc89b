// The nodes that turn a network's outputs into detections, and the masks of those. Networks see 32 x 32 pixels.
#include "algutils/include/records/network.h"
#include "graph/include/result_rows.h"
#include "sdk/core/load_fault.h"
#include "tests/graph/support/model_run.h"

namespace {

using YoloRow = zqyra_alg_utils_yolopost_result_t;

// If `from` is missing, the expectation fails and replace() then throws, as npos lies past the end
// of the text. So a test can't go on with an unchanged description. Only the first match is
// replaced, which matters for short pieces such as "-1" or "0.5,".
std::string replaced(std::string text, const std::string &from, const std::string &to) {
  const size_t at = text.find(from);
  EXPECT_NE(at, std::string::npos) << from;
  return text.replace(at, from.size(), to);
}

// Of each row: image, class, centre and size.
template <class Row>
Numbers boxesOf(const std::vector<Row> &rows) {
  // Six numbers for each row, so a test that only counts boxes expects 12 for two of them.
  Numbers numbers;
  for (const Row &row : rows) {
    numbers.insert(numbers.end(), {float(row.image), float(row.class_id), row.x, row.y, row.width, row.height});
  }
  return numbers;
}

const ModelRun::Port kPicture{"input", "seen", 3, 32, 32};
// Of a picture of 128 x 64, the middle of its right half.
constexpr KEPO_Rect_t kRegion{{64, 16}, {127, 47}};

// A test opens an engine, calls begin() for the pictures of a run, marks cells with put() and
// reads the rows with detect(). begin() has to come before put(), because it makes the view that
// put() writes through, and it wipes what earlier runs had marked.
class Yolo : public ModelRun {
 protected:
  // Tests change this text with replaced(), so the order of its parts counts. The first "-1" is
  // that of the group size, and "num": 2 matches the classes because the anchors have 1. Class 0
  // needs a score of 0.5, class 1 one of 0.6.
  static constexpr char kParam[] =
      R"("yolo_type": "v8", "nms": 0.5, "activate_type": "default", "multi_objects": 0, "batch_group_size": -1,
         "max_object_num": 2, "anchors": {"num": 1, "boxes": [[3, 4, 5]]},
         "classes": {"num": 2, "activation_thresh": [0.5, 0.6], "nms_thresh": [0.4]})";

  // A head of 4 x 4 cells.
  int32_t openYolo(int scaleMode, const std::string &param = kParam, uint32_t channels = 6,
                   const std::vector<Node> &behind = {}) {
    // The 6 channels are the four sides of a box and two classes. With 4 x 4 cells on 32 x 32
    // pixels a cell is 8 pixels wide.
    std::vector<Node> nodes{preproc(32, 32, scaleMode), network("net", {kPicture, given("head", channels, 4, 4)}, 3),
                            node("Yolo", "yolo", {"head"}, {"boxes"}, param)};
    nodes.insert(nodes.end(), behind.begin(), behind.end());
    return open(nodes);
  }
  void begin(const std::vector<kepo_image_t> &pictures) {
    setPictures(pictures);
    // A logit of -10 is a score of about 0.00005, far under both thresholds, so a cell that put()
    // leaves alone gives no box.
    head_ = fill("head", static_cast<int>(pictures.size()), -10);
  }
  // A square that reaches so many cells from the centre of one.
  void put(int image, int row, int col, int classId, float logit = 2, float reach = 1) {
    // The four sides are distances from the centre of the cell, counted in cells. Row 1, column 2
    // has its centre at (2.5 * 8, 1.5 * 8) = (20, 12), and a reach of 1 makes the box 16 pixels
    // wide. The logit 2 is a score of 0.8808, over both thresholds.
    for (int side = 0; side < 4; ++side) *head_.at(image, side, row, col) = reach;
    *head_.at(image, 4 + classId, row, col) = logit;
  }
  // A failed run gives {-1}, which can't be mistaken for a run that found nothing, whose list is
  // empty.
  Numbers detect() { return run() == 0 ? boxesOf(rows<YoloRow>("boxes", NetResultYolo)) : Numbers{-1}; }

  yra::MatrixView<float> head_;
};

// The box is 16 x 16 around (20, 12). A flat picture fills 16 rows of the input, an upright one 16 columns.
TEST_F(Yolo, UndoesEachScaleModeAndTheRegion) {
  // The flat picture tells the modes apart. Mode 0 stretches it: y = 12 / 32 = .375. The others
  // shrink it to 16 rows: mode 1 puts them in the middle, (12 - 8) / 16 = .25, mode 2 at the
  // bottom, (12 - 16) / 16 = -.25, and mode 3 at the top, 12 / 16 = .75. An upright picture is in
  // the middle in mode 2 as well, (20 - 8) / 16 = .75, but at the left in mode 3, 20 / 16 = 1.25.
  // Results outside 0 to 1 are not clipped.
  const struct {
    Numbers flat, upright, region;
  } cases[] = {
      {{0, 1, .625, .375, .5, .5}, {1, 1, .625, .375, .5, .5}, {2, 1, .8125, .4375, .25, .25}},
      {{0, 1, .625, .25, .5, 1}, {1, 1, .75, .375, 1, .5}, {2, 1, .8125, .375, .25, .5}},
      {{0, 1, .625, -.25, .5, 1}, {1, 1, .75, .375, 1, .5}, {2, 1, .8125, .125, .25, .5}},
      {{0, 1, .625, .75, .5, 1}, {1, 1, 1.25, .375, 1, .5}, {2, 1, .8125, .625, .25, .5}},
  };
  for (int mode = 0; mode < 4; ++mode) {
    ASSERT_EQ(openYolo(mode), 0);
    // The region is 64 x 32 pixels, so it is scaled like the flat picture and then moved into the
    // whole one. In mode 0 this gives x = (64 + .625 * 64) / 128 = .8125 and y = (16 + .375 * 32)
    // / 64 = .4375.
    begin({picture(64, 32), picture(32, 64), picture(128, 64, kRegion)});
    for (int image = 0; image < 3; ++image) put(image, 1, 2, 1);
    Numbers all = cases[mode].flat;
    for (const Numbers &more : {cases[mode].upright, cases[mode].region})
      all.insert(all.end(), more.begin(), more.end());
    EXPECT_TRUE(near(detect(), all)) << mode;

    // A run with one image after one with three must give one row, without those of the images 1
    // and 2 from before.
    begin({picture(64, 32)});
    put(0, 1, 2, 1);
    EXPECT_TRUE(near(detect(), cases[mode].flat)) << mode;
  }
}

TEST_F(Yolo, RunsFewerImagesThanAGroupHas) {
  // The group has room for three images but gets two, then one. The box is in the last image
  // given, so that an image which is left out would show.
  ASSERT_EQ(openYolo(1, replaced(kParam, "\"batch_group_size\": -1", "\"batch_group_size\": 3")), 0);
  begin({picture(32, 32), picture(32, 32)});
  put(1, 3, 0, 0);
  EXPECT_TRUE(near(detect(), {1, 0, .125, .875, .5, .5}));
  // The cell is counted row by row: 3 * 4 + 0 = 12. The score is the sigmoid of the logit 2. The
  // masks further down find their coefficients by such a cell index.
  const YoloRow row = rows<YoloRow>("boxes", NetResultYolo).at(0);
  EXPECT_NEAR(row.score, 0.8808, 1e-4);
  EXPECT_EQ(row.cell, 12u);

  // Nothing is marked this time, so a row here could only come from the run before.
  begin({picture(32, 32)});
  EXPECT_TRUE(near(detect(), {}));
}

TEST_F(Yolo, MovesTheCornersOfPolygons) {
  // The replacement closes the quotes of the type itself, so that another parameter can follow it.
  // The channels are eight for the corners, one for the object, two for the classes and two for
  // the user.
  ASSERT_EQ(openYolo(1, replaced(kParam, "v8\"", "poly\", \"user_data_chn_num\": 2"), 8 + 1 + 2 + 2), 0);
  begin({picture(128, 64, kRegion)});
  // Corners are offsets in cells from the upper left of the cell, not from its centre. Offset 0 in
  // column 2 is pixel 16, so x = (64 + 16 / 32 * 64) / 128 = .75. Offset 1 is pixel 24, so x =
  // .875. In y, the 8 empty rows above the picture come off first: (16 + (8 - 8) * 2) / 64 = .25.
  // The two user channels keep their -10.
  const float cell[] = {0, 0, 1, 0, 1, 1, 0, 1, 9, 9, -9};
  for (int channel = 0; channel < 11; ++channel) *head_.at(0, channel, 1, 2) = cell[channel];
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(KEPO_Matrix_Cols(result("boxes", NetResultYoloPoly)), 100);
  const auto found = rows<zqyra_alg_utils_yolopost_poly_result_t>("boxes", NetResultYoloPoly);
  ASSERT_EQ(found.size(), 1u);
  Numbers corners;
  for (const auto &point : found[0].points) corners.insert(corners.end(), {point.x, point.y});
  EXPECT_TRUE(near(corners, {.75, .25, .875, .25, .875, .5, .75, .5}));
}

TEST_F(Yolo, TellsAndTakesItsParameters) {
  ASSERT_EQ(openYolo(0), 0);
  kepo_grv_yolo_det_params_t told{};
  ASSERT_EQ(KEPO_GRV_Node_Control(engine_, "yolo", KEPO_GRV_NODE_YOLO_GET_DET_PARAMS, &told), 0);
  EXPECT_EQ(std::tuple(told.layer_num, told.max_det_num, told.coords, told.classes, told.numboxes[0]),
            std::tuple(1u, 2u, 4u, 2u, 1u));
  EXPECT_TRUE(near({told.thresh[0], told.thresh[1], told.anchors[0], told.anchors[1]}, {.5, .6, 3, 4}));

  // One box for each class, in opposite corners, so that it shows which class a changed threshold
  // or class count removes. Both have the score 0.8808.
  begin({picture(32, 32)});
  put(0, 0, 0, 0);
  put(0, 3, 3, 1);
  told.thresh[0] = 0.9f;  // a copy, until it is sent back
  EXPECT_EQ(detect().size(), 12u);
  const uint32_t update = KEPO_GRV_NODE_YOLO_UPDATE_THRESH;
  // The list must have exactly as many thresholds as there are classes. Neither refusal may change
  // those in use, which the next accepted update replaces.
  EXPECT_TRUE(refused(control("yolo", update, kepo_grv_thresh_params_t{3, told.thresh}), "pParam->classNum"));
  EXPECT_TRUE(refused(control("yolo", update, kepo_grv_thresh_params_t{2, nullptr}), "pParam->thresh"));
  ASSERT_EQ(control("yolo", update, kepo_grv_thresh_params_t{2, told.thresh}), 0);
  // Class 0 now needs 0.9 and drops out with its 0.8808. Class 1 keeps its 0.6, and its box lies
  // around 3.5 * 8 / 32 = .875.
  EXPECT_TRUE(near(detect(), {0, 1, .875, .875, .5, .5}));

  EXPECT_TRUE(refused(control("yolo", KEPO_GRV_NODE_YOLO_SET_ACTIVE_CLASS_NUM, 2u), "max_class_num:1\n"));
  ASSERT_EQ(control("yolo", KEPO_GRV_NODE_YOLO_SET_ACTIVE_CLASS_NUM, 1u), 0);
  // With one active class, class 1 is no longer looked at, and class 0 is still under its new
  // threshold of 0.9, so no box is left.
  EXPECT_TRUE(near(detect(), {}));
  EXPECT_TRUE(refused(control("yolo", KEPO_GRV_NODE_YOLO_SET_OPT_MODE, 2u), "not support opt_mode:2\n"));
  EXPECT_TRUE(refused(control("yolo", set_rectify_params, 0u), "unsupport cmd : 1280\n"));
}

// Split nodes hold the top itself, or a copy of its size: each of a chain must follow, wherever the list has it.
TEST_F(Yolo, TakesAnotherMaximumOrKeepsTheOld) {
  const Node first = node("Split", "first", {"boxes"}, {"same"});
  const Node second =
      node("Split", "second", {"same", "same"}, {"again", "wide"}, R"("top_data_type": ["uint8", "int32"])");
  // The second list names the consumer of "same" before its maker. One pass in the order of the
  // list would leave the later link of the chain with the old matrix.
  for (const auto &behind : {std::vector{first, second}, {second, first}}) {
    SCOPED_TRACE(behind[0].name);
    ASSERT_EQ(openYolo(0, kParam, 6, behind), 0);
    begin({picture(32, 32)});
    // Boxes of 4 pixels whose centres are 8 apart don't overlap, so suppression removes none of
    // the four. Only the maximum limits how many come out.
    for (int col = 0; col < 4; ++col) put(0, 0, col, 0, 2, 0.25);
    // The whole matrix has room for the maximum in each of the network's three images, 3 * 2 = 6
    // rows and later 3 * 3 = 9. The active range and the rows read count only what this run found.
    const auto counts = [&] {
      EXPECT_EQ(run(), 0);
      return std::tuple(KEPO_Matrix_Rows(result("wide")), yra::activeRange(result("wide"), 0).length,
                        rows<YoloRow>("again", NetResultTensor).size());
    };
    EXPECT_EQ(counts(), std::tuple(6, 2, 2u));

    const uint32_t update = KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM;
    EXPECT_TRUE(refused(control("yolo", update, 0u), "must be over than 0"));
    // The new size fails at once here, while the next case fails halfway. Both must leave the old
    // matrices in use, in the Split nodes too.
    EXPECT_TRUE(refused(control("yolo", update, 1u << 30), "ret == 0"));
    nvt_host::failCalls("hd_common_mem_alloc", 1, 100);  // the second of the two new matrices
    EXPECT_TRUE(refused(control("yolo", update, 10000u), "ret == 0"));
    // Without the reset the planned failures would also hit the updates below, which must succeed.
    nvt_host::reset();
    EXPECT_EQ(control("yolo", update, 2u), 0);
    EXPECT_EQ(counts(), std::tuple(6, 2, 2u));

    ASSERT_EQ(control("yolo", update, 3u), 0);
    EXPECT_EQ(counts(), std::tuple(9, 3, 3u));
  }
}

// The network reads the copy where it lies.
TEST_F(Yolo, LeavesCopiesOfOtherBlobsAloneWhenItTakesAnotherMaximum) {
  ASSERT_EQ(open({preproc(32, 32, 0), network("net", {kPicture, given("head", 6, 4, 4), given("x", 1, 1, 2)}),
                  node("Yolo", "yolo", {"head"}, {"boxes"}, kParam),
                  node("Split", "split", {"boxes", "x"}, {"same", "bytes"}, R"("top_data_type": ["uint8"])"),
                  network("next", {{"bytes", "y", 1, 1, 2, NVT_PIXEL_Y8}})}),
            0);
  // The first round sets the maximum that is already in use, the second a new one. Neither may
  // take "bytes" away from the network that reads it.
  for (const uint32_t maximum : {2u, 3u}) {
    ASSERT_EQ(control("yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, maximum), 0);
    begin({picture(32, 32)});
    // The values differ in each round, so a "y" left over from the round before would not match.
    const Numbers x{float(maximum), 7};
    assign("x", x);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(numbers("y"), x);
  }
}

// The caller may free a matrix as soon as another has taken its place. A blob that a Preproc node writes has one, too.
TEST_F(Yolo, HandsNobodyTheCallersMatrixWhenItTakesAnotherMaximum) {
  for (const std::string blob : {"x", "input"}) {
    ASSERT_EQ(
        openYolo(0, kParam, 6,
                 {network("next", {{"x", "y", 3, 32, 32}}), node("Split", "split", {"boxes", blob}, {"same", "twin"})}),
        0);
    // The handle is kept from before the caller sets a matrix of his own. When the Split node
    // follows the new "boxes", it must not pick up that matrix for its other top. The same handle
    // afterwards shows that it didn't.
    const kepo_matrix_t twin = result("twin");
    const Tensor brought({2, 3, 32, 32});
    ASSERT_EQ(KEPO_GRV_Engine_SetInput(engine_, blob.c_str(), brought), 0);
    ASSERT_EQ(control("yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, 3u), 0);
    EXPECT_EQ(result("twin"), twin) << blob;
  }
}

// The caller may do without the nodes that can't run.
TEST_F(Yolo, LeavesOtherBranchesUsableWhenItsOwnHasOtherSizes) {
  // Two things don't fit: the pre-processing makes a picture with 24 instead of 32 pixels on one
  // side, and the head has 5 channels where two classes need 6. Opening still succeeds, and only
  // the size check reports it.
  ASSERT_EQ(open({preproc(32, 24, 0), network("net", {kPicture, given("head", 5, 4, 4)}),
                  node("Yolo", "yolo", {"head"}, {"boxes"}, kParam), network("next", {given("x", 2)})}),
            0);
  EXPECT_EQ(control(nullptr, NODE_CMD_NET_CHECK_SIZES, 0u), -1);
  // The run is staged at the input of the second network, so it succeeds although the check of all
  // sizes has failed.
  ASSERT_EQ(KEPO_GRV_Engine_StageRunConfig(engine_, "x_in", 0), 0);
  assign("x", {1, 2});
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(numbers("x"), (Numbers{1, 2}));
}

// Whoever looked for the blob's matrix would find that of the one or of the other.
TEST_F(Yolo, IsTheOnlyMakerOfItsTop) {
  const Node late = network("late", {{"x", "boxes", 2, 1, 1}});
  EXPECT_TRUE(refused(openYolo(0, kParam, 6, {late}), "\"yolo\" and \"late\" both make the blob \"boxes\"\n"));
  // A top with the name of the node's own bottom would have it write over what it still reads, so
  // this is refused even though no other node makes "x".
  EXPECT_TRUE(refused(open({network("net", {given("x", 6)}), node("Yolo", "y", {"x"}, {"x"}, kParam)}),
                      "can't take the place of what they are made from"));
}

TEST_F(Yolo, PrintsItsParametersAndThoseOfThePreprocessing) {
  // The first function opens the engine and the second prepares a run. The parts looked for come
  // from both the Preproc node and the Yolo node.
  const std::string text = printed([&] { return openYolo(1); }, [&] { begin({picture(64, 32)}); });
  // The list of thresholds is printed with a 0 after its two entries. The third number of the
  // anchors, 5, is missing: anchors are pairs, and an odd number at the end is dropped.
  for (const char *const part :
       {"***************preproc(prepare) runtime params**************\n", "is_fixed_scale:1\nis_cvt_first:0\n",
        "***************yolopost(yolo) runtime params**************\n",
        "obj thresh[0]:0.500000 [1]:0.600000 [2]:0.000000 maxObjectNum:2 multi_objects:0 nms_all:0.500000 ",
        " nms[0]:0.400000\nyolo layer[0] : classes:2 numboxes:1 head (3.000000,4.000000) (0.000000,0.000000) "}) {
    EXPECT_NE(text.find(part), std::string::npos) << part << "is not in:\n" << text;
  }
}

TEST_F(Yolo, RefusesDescriptionsThatCannotRun) {
  const struct {
    const char *from, *to, *line;
  } cases[] = {
      {"v8", "v9", "Unknown proc_type (v9)\n"},
      {"default", "tanh", "Unknown ActivateType (tanh)\n"},
      {"\"nms\"", R"("input_protocol": "nano", "nms")", "Unknown input_protocol (nano)\n"},
      {"\"nms\"", R"("opt_mode": "far", "nms")", "Unknown opt_mode (far)\n"},
      {"\"nms\"", R"("input_protocol": "pico", "nms")", "get_attr_matrix rpn_data failed"},
      {"\"nms\"", R"("user_data_chn_num": 2000000000, "nms")", "s32Ret == 0"},
      {"\"max_object_num\": 2", "\"max_object_num\": -1", "m_max_det_num > 0"},
      {"\"max_object_num\": 2", "\"max_object_num\": 2000000000", "s32Ret == 0"},
      {"-1", "-2", "m_batch_group_size >= 0"},
      {"[[3, 4, 5]]", "[[3]]", "numboxes >= 1"},
      {"\"num\": 2", "\"num\": 0", "classes >= 1"},
  };
  // Each case changes one thing, so the expected line can't come from another fault. [[3]] has no
  // full pair and so no anchor, whereas [[3, 4, 5]] has one. A group size of -1 is accepted, but
  // -2 is not. A count of 2000000000 passes the check of its sign and fails in a later step.
  for (const auto &[from, to, line] : cases) EXPECT_TRUE(refused(openYolo(0, replaced(kParam, from, to)), line)) << to;
  EXPECT_TRUE(
      refused(open({network("net", {given("a", 6), given("b", 6)}), node("Yolo", "y", {"a", "b"}, {"c"}, kParam)}),
              "a list for each bottom"));

  // The size check knows nothing of the scale mode. With 187 channels it passes, and the run is
  // what refuses mode 0. With 188 the check itself fails.
  ASSERT_EQ(openYolo(0, replaced(kParam, "v8", "v5_rot180"), 187), 0);
  begin({picture(32, 32)});
  EXPECT_TRUE(refused(run(), "YoloV5_Rot180 only support fix_scale"));
  EXPECT_EQ(control(nullptr, NODE_CMD_NET_CHECK_SIZES, 0u), 0);
  ASSERT_EQ(openYolo(0, replaced(kParam, "v8", "v5_rot180"), 188), 0);
  EXPECT_EQ(control(nullptr, NODE_CMD_NET_CHECK_SIZES, 0u), -1);
}

// Two classes leave four equal distributions, and in "v8_obb" an angle.
TEST_F(Yolo, RefusesAtLoadingTheHeadsThatNoRunCouldDecode) {
  // For "v8", 6 - 2 = 4 channels are one for each side and 10 - 2 = 8 are two, while 7, 8 and 9
  // leave a rest. The angle of "v8_obb" moves this by one, to 7 and 11. "v26" takes a single
  // number for each side, so 10 is refused there.
  const struct {
    const char *family;
    std::vector<uint32_t> channels;
  } cases[] = {{"v8\"", {6, 10}}, {"v10\"", {6, 10}}, {"v8_obb\"", {7, 11}}, {"v26\"", {6}}};
  for (const auto &[family, expected] : cases) {
    std::vector<uint32_t> accepted;
    // Two bottoms need two lists of anchors, one for each, or the description would be refused
    // before the channels matter.
    const std::string param = replaced(replaced(kParam, "v8\"", family), "[[3, 4, 5]]", "[[3, 4], [3, 4]]");
    for (const uint32_t channels : {6, 7, 8, 9, 10, 11}) {
      // The second head has either as many channels as the first or four more, which is one more
      // for each side. Heads of 6 and 10 would each be fine alone, but all of a node must agree.
      for (const uint32_t second : {channels, channels + 4}) {
        SCOPED_TRACE(testing::PrintToString(std::tuple(family, channels, second)));
        ASSERT_EQ(open({preproc(32, 32, 0),
                        network("net", {kPicture, given("head", channels, 4, 4), given("other", second, 2, 2)}, 3),
                        node("Yolo", "yolo", {"head", "other"}, {"boxes"}, param)}),
                  0);
        // The fault is kept until it is forgotten, so without this the text of an earlier case
        // could be taken for that of this check.
        yra::forgetLoadFault();
        const bool isAccepted = control(nullptr, NODE_CMD_NET_CHECK_SIZES, 0u) == 0;
        const std::string fault = yra::loadFault().text;
        // "other" is to be named only if the first head is fine and the second differs from it. If
        // the first can't be decoded, the fault lies there.
        const bool isOtherToBlame = second != channels && std::count(expected.begin(), expected.end(), channels) != 0;
        EXPECT_EQ(fault.find("has the bottom \"other\" of") != fault.npos, isOtherToBlame) << fault;
        begin({picture(32, 32)});
        fill("other", 1, -10);
        // What the check accepts has to run, and what it refuses must not. A check that is too
        // strict or too lax fails here.
        EXPECT_EQ(run() == 0, isAccepted);
        if (isAccepted) accepted.push_back(second);
      }
    }
    EXPECT_EQ(accepted, expected) << family;
  }
}

TEST_F(Yolo, RefusesAtLoadingTheUserChannelsThatNoRunCouldRead) {
  // The families in the upper rows refuse any user channels. For "v5" the 9 channels are 4 sides,
  // 1 object, 2 classes and 2 for the user. The same head is also accepted with 0 user channels,
  // so more channels than needed are no fault in these families.
  const struct {
    const char *family;
    uint32_t channels;
    bool takesThem;
  } cases[] = {{"v8\"", 10, false},         {"v10\"", 10, false}, {"v8_obb\"", 11, false}, {"v26\"", 6, false},
               {"v5_rot180\"", 187, false}, {"v5\"", 9, true},    {"v2\"", 9, true},       {"x\"", 9, true},
               {"poly\"", 13, true}};
  for (const auto &[family, channels, takesThem] : cases) {
    for (const char *const number : {"0", "2"}) {
      SCOPED_TRACE(testing::PrintToString(std::tuple(family, number)));
      const std::string more = std::string(family) + R"(, "user_data_chn_num": )" + number;
      // Scale mode 1, since "v5_rot180" refuses to run in mode 0, and the result of run() below
      // must depend on the user channels alone.
      ASSERT_EQ(openYolo(1, replaced(kParam, "v8\"", more), channels), 0);
      yra::forgetLoadFault();
      const bool isAccepted = control(nullptr, NODE_CMD_NET_CHECK_SIZES, 0u) == 0;
      EXPECT_EQ(isAccepted, takesThem || *number == '0');
      EXPECT_EQ(std::string(yra::loadFault().text),
                isAccepted ? "" : R"(the node "yolo": "param/user_data_chn_num" must be 0 with this "yolo_type")");
      begin({picture(32, 32)});
      EXPECT_EQ(run() == 0, isAccepted);
    }
  }
}

// Without a pre-processing node the caller tells the pictures.
TEST_F(Yolo, NeedsThePicturesOfItsImages) {
  // Nothing else tells the node the size of the network's input when there is no Preproc node.
  const std::string param = std::string(kParam) + R"(, "net_w": 32, "net_h": 32)";
  ASSERT_EQ(open({network("net", {given("head", 6, 4, 4)}, 3), node("Yolo", "yolo", {"head"}, {"boxes"}, param)}), 0);
  head_ = fill("head", 3, -10);
  put(2, 1, 2, 1);
  EXPECT_TRUE(refused(run(), "please call control api with cmd yolo_set_rectify_params first\n"));

  // The third picture is null on purpose. It is harmless as long as the count given to tell() is
  // at most 2.
  kepo_image_t pictures[] = {picture(128, 64, kRegion), picture(32, 32), nullptr};
  const auto tell = [&](uint32_t count, uint32_t mode, uint32_t align = 0) {
    return control("yolo", yolo_set_rectify_params, kepo_grv_preproc_info_t{count, mode, pictures, align, {}});
  };
  EXPECT_TRUE(refused(tell(1, 4), "fix_mode : 4\n"));
  EXPECT_TRUE(refused(tell(1, 1, 3), "correct_align_size(3) should be less than 3\n"));
  // The count must be from 1 to 3, the number of images of the network.
  EXPECT_TRUE(refused(tell(0, 1), "imgNum : 0 "));
  EXPECT_TRUE(refused(tell(4, 1), "imgNum : 4 "));
  ASSERT_EQ(tell(2, 1), 0);
  // The box is in image 2, which has no picture if two are told. The run must fail rather than
  // take the picture of another image.
  EXPECT_TRUE(refused(run(), "image 2 is not among the 2"));
  ASSERT_EQ(tell(1, 1), 0);  // one stands for all
  // This call reaches the null picture and fails. The row below shows that the picture and mode 1
  // from the call before still hold: mode 0 would give y = .4375 and a height of .25.
  EXPECT_TRUE(refused(tell(3, 0), "((ret) == (0))"));
  EXPECT_TRUE(near(detect(), {2, 1, .8125, .375, .25, .5}));
}

using PicoYolo = NodeBench;

TEST_F(PicoYolo, WritesItsLimitsIntoTheNetworksInput) {
  Tensor counts({4, 1, 1, 1}), table({4, 1, 6, 8}), limits({9, 2, 1, 1});
  put("counts", counts);
  put("table", table);
  // The matrix has to be in the workspace before create(), which looks it up and writes into it.
  // Without it, "pico" is refused.
  ASSERT_EQ(workspace_->set_attr_matrix("rpn_data", limits), 0);
  KEPO::GRV::INode *const yolo = construct(std::make_unique<KEPO::GRV::CYoloPostNodeDef>(json(
      R"({"name": "y", "type": "Yolo", "bottom": ["counts", "table"], "top": ["boxes"], "param": {"yolo_type": "v8",
          "nms": 0.5, "activate_type": "logistic", "multi_objects": 0, "batch_group_size": 1, "max_object_num": 2,
          "input_protocol": "pico", "anchors": {"num": 2, "boxes": [[1, 1], [1, 1]]},
          "classes": {"num": 2, "activation_thresh": [0.125, 0.75], "nms_thresh": [0.25]}}})")));
  ASSERT_EQ(yolo->create(), 0);
  // Each block of eight holds the class's suppression limit .25, the common one .5, the two
  // thresholds and four ones. It is there twice, 16 numbers, and the last row of the 9 x 2 stays
  // 0.
  EXPECT_EQ(numbersOf(limits), (Numbers{.25, .5, .125, .75, 1, 1, 1, 1, .25, .5, .125, .75, 1, 1, 1, 1, 0, 0}));

  const float thresh[] = {2, 3};
  kepo_grv_thresh_params_t update{2, thresh};
  ASSERT_EQ(yolo->control(KEPO_GRV_NODE_YOLO_UPDATE_THRESH, &update), 0);
  // New thresholds must reach both blocks and leave the rest as it was. The network reads its
  // limits from here, so a change that stayed inside the node would have no effect on it.
  EXPECT_EQ(numbersOf(limits), (Numbers{.25, .5, 2, 3, 1, 1, 1, 1, .25, .5, 2, 3, 1, 1, 1, 1, 0, 0}));
  uint32_t number = 1;
  EXPECT_TRUE(refused(yolo->control(KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, &number), "not support set max_obj_num:1"));
  EXPECT_TRUE(refused(yolo->control(KEPO_GRV_NODE_YOLO_SET_ACTIVE_CLASS_NUM, &number), "set active_class_num:1"));
}

// Two prototypes of 16 x 16: all ones, and each cell's column. A cell of the head has the coefficients (1 + its index,
// 100 * (1 + its image)).
class Masks : public Yolo {
 protected:
  // Suppression limits of 1 keep boxes that overlap, which the tests below rely on. "behind" is
  // listed before the node that makes "own", and "in place" writes "own" once more with the weight
  // 1, so "masks" must show the final values of a chain that is out of order.
  int32_t openMasks(int scaleMode, const std::string &labels = "", const Names &maps = {"coefficients"}) {
    Names bottom{"boxes", "prototypes"};
    bottom.insert(bottom.end(), maps.begin(), maps.end());
    return open({preproc(32, 32, scaleMode),
                 network("net", {kPicture, given("head", 6, 8, 8), given("prototypes", 2, 16, 16),
                                 given("coefficients", 2, 8, 8), given("few", 2, 1, 8), given("wide", 3, 8, 8)}),
                 node("Yolo", "yolo", {"head"}, {"boxes"}, replaced(replaced(kParam, "0.4", "1"), "0.5,", "1.0,")),
                 node("Split", "behind", {"own"}, {"masks"}),
                 node("Algutils", "product", bottom, {"own"}, R"("alg_type": "matmul_with_yoloseg")" + labels),
                 node("Algutils", "in place", {"own"}, {"own"}, R"("alg_type": "weights_sum", "weights": [1.0])")});
  }
  void beginMasks(const std::vector<kepo_image_t> &pictures) {
    begin(pictures);
    const int batch = static_cast<int>(pictures.size());
    const auto prototypes = fill("prototypes", batch, 1), coefficients = fill("coefficients", batch);
    fill("few", batch, 1);
    fill("wide", batch);
    for (int b = 0; b < batch; ++b) {
      for (int i = 0; i < 256; ++i) prototypes.at(b, 1)[i] = i % 16;
      // A mask is the sum of each prototype times its coefficient. For cell 36 of image 0, column
      // 3 holds 37 * 1 + 100 * 3 = 337. So a wrong cell, image or column each gives a number of
      // its own.
      for (int i = 0; i < 64; ++i)
        std::tie(coefficients.at(b, 0)[i], coefficients.at(b, 1)[i]) = std::pair(1 + i, 100 * (1 + b));
    }
  }
  // Appends the mask of a cell, which is 0 outside these columns and rows.
  static void expect(Numbers &masks, int image, int cell, KEPO_Rect_t inside = {{0, 0}, {15, 15}}) {
    for (int y = 0; y < 16; ++y) {
      for (int x = 0; x < 16; ++x) {
        const bool computed = x >= inside.ul.x && x <= inside.lr.x && y >= inside.ul.y && y <= inside.lr.y;
        masks.push_back(computed ? 1 + cell + 100 * (1 + image) * x : 0);
      }
    }
  }
};

// The small box covers the pixels 16 to 20 and 12 to 16 of the input, so the cells 8 to 10 and 6 to 8, wherever its
// picture lies. One more on each side, without the last, is computed.
TEST_F(Masks, LieOnTheirBoxesInEachScaleMode) {
  for (int mode = 0; mode < 4; ++mode) {
    ASSERT_EQ(openMasks(mode), 0);
    beginMasks({picture(64, 64), picture(128, 64, KEPO_Rect_t{{64, 16}, {127, 63}})});
    // This box is 24 pixels wide, and its whole mask is expected. Only the small one in the other
    // image is cut to its surroundings.
    put(0, 4, 4, 0, 2, 3);
    put(1, 3, 4, 1, 2, 0.5);
    ASSERT_EQ(run(), 0);
    Numbers masks;
    expect(masks, 0, 36);
    expect(masks, 1, 28, {{7, 5}, {10, 8}});
    EXPECT_TRUE(near(numbers("masks"), masks)) << mode;
  }
}

TEST_F(Masks, KeepNothingOfTheFrameBeforeAndReachTheBorder) {
  // Only boxes of class 1 get a mask with this list. One of class 0 keeps its place among the
  // masks, but all its 256 values are 0.
  ASSERT_EQ(openMasks(1, R"(, "class_label": [1])"), 0);
  beginMasks({picture(64, 64)});
  // Two large masks fill the memory in the first frame. If the second did not clear them, their
  // values would show around its small box and in the mask of class 0.
  put(0, 3, 3, 1, 2, 3);
  put(0, 4, 4, 1, 2, 3);
  ASSERT_EQ(run(), 0);
  beginMasks({picture(64, 64)});
  put(0, 0, 0, 0, 2, 0.5);
  put(0, 7, 7, 1, 2, 0.5);
  ASSERT_EQ(run(), 0);
  Numbers masks(256);
  // The box of the last cell covers the pixels 28 to 32, so the mask cells 14 to 16. One more on
  // each side would reach 17, past the border, and so it ends at 15.
  expect(masks, 0, 63, {{13, 13}, {15, 15}});
  EXPECT_TRUE(near(numbers("masks"), masks));

  ASSERT_EQ(control("product", KEPO_GRV_NODE_ALGUTILS_SET_SKIP, 1u), 0);
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(numbers("masks").empty());
}

TEST_F(Masks, FollowANewMaximumAndTakeSeveralProducts) {
  ASSERT_EQ(openMasks(0), 0);
  ASSERT_EQ(control("yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, 40u), 0);
  beginMasks({picture(64, 64), picture(64, 64)});
  Numbers masks;
  // A reach of 8 cells covers the whole input from any cell, so each of the 33 masks is full. All
  // boxes have the same score and are expected in the order of their cells. Image 0 has none, so
  // the image number can't be taken from the position in the list.
  for (int cell = 0; cell < 33; ++cell) {
    put(1, cell / 8, cell % 8, 0, 2, 8);
    expect(masks, 1, cell);
  }
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(numbers("masks"), masks));
}

TEST_F(Masks, KeepTheOldMaximumWhenThereIsNoRoomForMore) {
  ASSERT_EQ(openMasks(0), 0);
  nvt_host::failCalls("hd_common_mem_alloc", 2, 100);  // after the two matrices of the Yolo node
  // The failure comes from the node behind, after the Yolo node already has its new matrices. All
  // nodes must then return to the old maximum together, which the 2 of 5 boxes below show.
  EXPECT_TRUE(refused(control("yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, 10000u), "create dst_mat failed"));
  nvt_host::reset();

  beginMasks({picture(64, 64)});
  for (int cell = 0; cell < 5; ++cell) put(0, 0, cell, 0, 2, 8);
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(yra::activeRange(result("masks"), 0).length, 2);
  // The same request succeeds once there is memory, so the failed one left nothing behind that
  // blocks it.
  ASSERT_EQ(control("yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, 10000u), 0);
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(yra::activeRange(result("masks"), 0).length, 5);
}

TEST_F(Masks, AreEmptyForACellThatTheCoefficientsLack) {
  // "few" has 8 cells, with the indices 0 to 7. The box is in row 1, column 0, which is cell 8,
  // the first one past them.
  ASSERT_EQ(openMasks(0, "", {"few"}), 0);
  beginMasks({picture(64, 64)});
  put(0, 1, 0, 0, 2, 8);
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(numbers("masks"), Numbers(256));

  // Besides the boxes and the prototypes there must be one to five maps of coefficients: none
  // makes 2 inputs, six make 8. Their channels must match the prototypes, which have 2 where
  // "wide" has 3.
  EXPECT_TRUE(refused(openMasks(0, "", {}), "p_shared->input_num > 2"));
  EXPECT_TRUE(refused(openMasks(0, "", Names(6, "few")), "p_shared->input_num < 8"));
  EXPECT_TRUE(refused(openMasks(0, "", {"wide"}), "feature_sizes[1] == "));
  EXPECT_TRUE(refused(openMasks(0, R"(, "class_label": 1)"), "/class_label type failed!!!!!!, type is 2\n"));
}

class Detr : public ModelRun {
 protected:
  // Two queries. The network's floats become classes in a Split node.
  int32_t openDetr(const std::string &classes, const Names &bottom = {"classes", "corners", "scores"}) {
    // The Detr node stands between two Split nodes: one makes its integer classes, the other hands
    // on its result. So these tests also cover a Split node that follows a new maximum.
    return open({preproc(32, 32, 1),
                 network("net", {kPicture, given("labels", 2), given("corners", 2, 4), given("scores", 2)}),
                 node("Split", "whole", {"labels"}, {"classes"}, R"("top_data_type": ["int32"])"),
                 node("Detr", "detr", bottom, {"own"},
                      R"("nms": 1.0, "batch_group_size": 1, "max_object_num": 1, "classes": )" + classes),
                 node("Split", "behind", {"own"}, {"boxes"})});
  }
  Numbers detect() {
    return run() == 0 ? boxesOf(rows<zqyra_alg_utils_detr_result_t>("boxes", NetResultTensor)) : Numbers{-1};
  }
};

TEST_F(Detr, MapsTheBestQueriesIntoTheirPictures) {
  ASSERT_EQ(openDetr(R"({"num": 3, "activation_thresh": [0.5], "nms_thresh": [0.5, 0.5]})"), 0);
  setPictures({picture(32, 64), picture(128, 64, kRegion)});
  assign("labels", {2, 0, 1, 1});
  assign("scores", {.9, .6, .4, .7});
  assign("corners", {.25, 0, .5, .5, .5, .5, .75, 1, 0, 0, 1, 1, .5, .25, 1, .5});
  // Each image keeps its best query, as the maximum is 1: the first with .9, then the second with
  // .7. The first picture fills the middle half of the columns, so its centre .375 becomes (.375 -
  // .25) / .5 = .25. In the second, x = (64 + .75 * 64) / 128 = .875.
  EXPECT_TRUE(near(detect(), {0, 2, .25, .25, .5, .5, 1, 1, .875, .375, .25, .25}));

  ASSERT_EQ(control("detr", KEPO_GRV_NODE_DETR_UPDATE_MAX_DET_NUM, 2u), 0);
  setPictures({picture(32, 32)});
  assign("labels", {2, 0});
  assign("scores", {.9, .6});
  assign("corners", {.25, 0, .5, .5, .5, .5, .75, 1});
  // With a maximum of 2 both queries come out. The picture has the size of the input, so only
  // corners are turned into centre and size: (.25 + .5) / 2 = .375.
  EXPECT_TRUE(near(detect(), {0, 2, .375, .25, .25, .5, 0, 0, .625, .75, .25, .5}));

  const float thresh[] = {.5, .5, .95};
  EXPECT_TRUE(
      refused(control("detr", KEPO_GRV_NODE_DETR_UPDATE_THRESH, kepo_grv_thresh_params_t{2, thresh}), "classNum"));
  ASSERT_EQ(control("detr", KEPO_GRV_NODE_DETR_UPDATE_THRESH, kepo_grv_thresh_params_t{3, thresh}), 0);
  EXPECT_TRUE(refused(control("detr", yolo_set_rectify_params, 0u), "unsupport cmd : 0\n"));
  // Class 2 now needs .95, and its query with .9 drops out. The one of class 0 stays with .6.
  EXPECT_TRUE(near(detect(), {0, 0, .625, .75, .25, .5}));
}

TEST_F(Detr, PrintsItsParameters) {
  const std::string text =
      printed([&] { return openDetr(R"({"num": 2, "activation_thresh": [0.5, 0.25], "nms_thresh": [0.75]})"); },
              [&] {
                setPictures({picture(32, 32)});
                for (const char *const blob : {"labels", "scores", "corners"}) fill(blob, 1);
              });
  EXPECT_NE(text.find("Detr config : obj thresh[0]:0.500000 [1]:0.250000 [2]:0.000000 maxObjectNum:1 nms_all:1.000000"),
            std::string::npos)
      << text;
  // One suppression limit in the description stands for both classes.
  EXPECT_NE(text.find(" nms[0]:0.750000 nms[1]:0.750000\n****"), std::string::npos) << text;
}

TEST_F(Detr, RefusesTooFewThresholdsOrBottoms) {
  // One threshold stands for all classes, as above, but two for three classes are refused.
  EXPECT_TRUE(refused(openDetr(R"({"num": 3, "activation_thresh": [0.5, 0.5]})"), "m_thresh.size() >= m_class_num"));
  EXPECT_TRUE(refused(openDetr(R"({"num": 3, "activation_thresh": [0.5]})", {"classes", "corners"}),
                      "m_bottom_name.size() == 3"));
}

// The network sees 128 x 128 pixels here, so that its anchors fit. Its prompt has three tokens.
class FusionHead : public ModelRun {
 protected:
  static constexpr char kParam[] =
      R"("nms": 0.5, "batch_group_size": 1, "max_object_num": 4, "pre_nms_top_n": 10, "disable_minus_one": 0,
         "score_agg": "MEAN", "classes": {"num": 2, "activation_thresh": [0.5]})";

  // The head takes all boxes, then all centerness maps, then all logits, each in the order of
  // `sizes`. The logits have a row for each cell and a column for each of the three tokens.
  int32_t openHead(const std::vector<uint32_t> &sizes, const std::string &param = kParam) {
    std::vector<Port> boxes{{"input", "seen", 3, 128, 128}}, centerness, logits;
    for (const uint32_t size : sizes) {
      boxes.push_back(given("box" + std::to_string(size), 4, size, size));
      centerness.push_back(given("centerness" + std::to_string(size), 1, size, size));
      logits.push_back(given("logits" + std::to_string(size), size * size, 3));
    }
    bottom_.clear();
    for (const std::vector<Port> *const ports : {&boxes, &centerness, &logits}) {
      // Counting back from the end skips the picture, which only the first network has and which
      // is no bottom of the head.
      for (auto port = ports->end() - sizes.size(); port != ports->end(); ++port) bottom_.push_back(port->out);
    }
    // A network of the chip has at most eight inputs.
    return open({preproc(128, 128, 0), network("a", boxes), network("b", centerness), network("c", logits),
                 node("VLFusionHead", "head", bottom_, {"boxes"}, param)});
  }
  void begin(const std::vector<kepo_image_t> &pictures) {
    setPictures(pictures);
    // Only the logits, the blobs that begin with "l", start at -10. Offsets of 0 leave a box
    // exactly on its anchor, so the tests can expect the anchors themselves.
    for (const std::string &blob : bottom_) fill(blob, static_cast<int>(pictures.size()), blob[0] == 'l' ? -10 : 0);
  }
  // Each class has one phrase of one token.
  int32_t setTokens(const std::vector<std::pair<int32_t, int32_t>> &tokenOfClass, int32_t length = 1) {
    std::vector<const int32_t *> lists;
    std::vector<kepo_grv_vlfusion_class_token_entry_t> entries;
    // All pointers are collected before the entries take addresses inside `lists`, because a
    // growing vector would move its elements and leave those addresses dangling.
    for (const auto &each : tokenOfClass) lists.push_back(&each.second);
    for (size_t i = 0; i < lists.size(); ++i)
      entries.push_back({tokenOfClass[i].first, 1, &length, &lists[i], nullptr});
    return control("head", KEPO_GRV_NODE_VLFUSION_SET_CLASS_TOKEN_INDEX,
                   kepo_grv_vlfusion_class_token_param_t{static_cast<int32_t>(entries.size()), entries.data()});
  }
  Numbers detect() {
    using Row = zqyra_alg_utils_vl_fusion_head_result_t;
    return run() == 0 ? boxesOf(rows<Row>("boxes", NetResultVLFusionHead)) : Numbers{-1};
  }

  Names bottom_;
};

// The anchor of the finest level's cell in row 5 and column 8 is 64 wide around (67.5, 43.5).
TEST_F(FusionHead, FindsTheAnchorsOfLevelsInAnyOrder) {
  // Each size is a level, and the second order is mixed. The anchor of a level must follow from
  // the size of its map and not from its place among the bottoms.
  for (const std::vector<uint32_t> &sizes : {std::vector<uint32_t>{16, 8, 4, 2, 1}, {2, 1, 16, 4, 8}}) {
    ASSERT_EQ(openHead(sizes), 0);
    ASSERT_EQ(setTokens({{2, 0}, {1, 2}}), 0);
    begin({picture(64, 64), picture(128, 64, kRegion)});
    const auto logits = fill("logits16", 2, -10);
    *logits.at(0, 5 * 16 + 8, 0) = *logits.at(1, 5 * 16 + 8, 2) = 3;
    // The cell is 8 pixels wide, and 8 * 8 + 3.5 = 67.5. Token 0 belongs to class 2 and token 2 to
    // class 1, so the two images give different classes. In the region, x = (64 + 67.5 / 128 * 64)
    // / 128 = 195.5 / 256.
    EXPECT_TRUE(near(detect(), {0, 2, 67.5 / 128, 43.5 / 128, .5, .5, 1, 1, 195.5 / 256, 107.5 / 256, .25, .25}));

    begin({picture(64, 64)});
    *fill("logits16", 1, -10).at(0, 5 * 16 + 8, 2) = 3;
    EXPECT_TRUE(near(detect(), {0, 1, 67.5 / 128, 43.5 / 128, .5, .5}));
  }
}

TEST_F(FusionHead, KeepsItsClassesWhenNewOnesAreRefused) {
  ASSERT_EQ(openHead({16, 8, 4, 2, 1}), 0);
  begin({picture(64, 64)});
  *fill("logits16", 1, -10).at(0, 0, 1) = 3;
  // Without any tokens a run is refused. An empty list that was set, at the end of this test, is
  // valid and simply finds nothing.
  EXPECT_TRUE(refused(run(), "token_index"));
  ASSERT_EQ(setTokens({{1, 1}}), 0);
  EXPECT_TRUE(refused(setTokens({{3, 0}}), "class_key"));
  EXPECT_TRUE(refused(setTokens({{-1, 0}}), "class_key"));
  // The description has two classes, so three different ones are too many. Three entries of one
  // class are accepted further down: the classes are counted, not the entries.
  EXPECT_TRUE(refused(setTokens({{0, 0}, {1, 0}, {2, 0}}), "most_classes"));
  EXPECT_TRUE(refused(setTokens({{1, 0}}, -1), "phrase.length"));
  EXPECT_TRUE(refused(setTokens({{1, 0}}, INT32_MAX), "s32Ret == 0"));
  // Six numbers are one box. It needs token 1 of class 1, so none of the refused calls has
  // replaced or emptied the list.
  EXPECT_EQ(detect().size(), 6u);

  ASSERT_EQ(setTokens({{1, 1}, {1, 0}, {1, 2}}), 0);  // three phrases of one class
  EXPECT_EQ(detect().size(), 6u);
  ASSERT_EQ(setTokens({}), 0);
  EXPECT_TRUE(near(detect(), {}));
}

TEST_F(FusionHead, PrintsItsParameters) {
  const std::string text = printed(
      [&] {
        return openHead({16, 8, 4, 2, 1});
      },
      [&] {
        // The tokens have to be set before the run that prints, which would be refused without
        // them.
        EXPECT_EQ(setTokens({{1, 1}}), 0);
        begin({picture(64, 64)});
      });
  EXPECT_NE(text.find("obj thresh[0]:0.500000 [1]:0.500000 [2]:0.000000 maxObjectNum:4 pre_nms_top_n:10 "),
            std::string::npos)
      << text;
}

TEST_F(FusionHead, RefusesDescriptionsThatCannotRun) {
  const std::vector<uint32_t> sizes{5, 4, 3, 2, 1};
  EXPECT_TRUE(refused(openHead({2, 1}), "m_layer_num == 5"));
  EXPECT_TRUE(refused(openHead(sizes, replaced(kParam, "MEAN", "mean")), "Unknown score_agg (mean)\n"));
  // The first "2, " in the text is the number of classes, which becomes 3. The one activation
  // threshold stands for all three, so two minimum thresholds are too few.
  EXPECT_TRUE(refused(openHead(sizes, replaced(kParam, "2, ", R"(3, "minimum_attr_thresh": [0.1, 0.1], )")),
                      "minimum_attr_thresh.size() >= thresh.size()"));
}

using Ssd = ModelRun;

TEST_F(Ssd, RewritesRecordsUpToTheFirstWithoutAnImage) {
  const auto openSsd = [&](uint32_t width, const std::string &type) {
    return open({network("net", {given("records", 1, 3, width)}, 1),
                 node("ResultTransform", "ssd", {"records"}, {"boxes"}, R"("trans_type": ")" + type + "\"")});
  };
  const auto boxes = [&] {
    Numbers numbers;
    for (const auto &row : rows<kepo_grv_transform_result_t>("boxes", NetResultTransform)) {
      numbers.insert(numbers.end(), {float(row.image), row.score, row.x, row.y, row.width, row.height});
    }
    return numbers;
  };
  EXPECT_TRUE(refused(openSsd(7, "yolo"), "not support m_trans_type:yolo\n"));
  EXPECT_TRUE(refused(openSsd(6, "ssd"), "w == 7"));
  ASSERT_EQ(openSsd(7, "ssd"), 0);
  EXPECT_TRUE(boxes().empty());  // there is a result before the first run

  // The columns are image, one that the result leaves out, score and two corners. An image of -.5
  // is cut to 0 and still counts as one. The corners (0, .25) and (.5, 1) become the centre (.25,
  // .625) and the size (.5, .75).
  assign("records", {-.5, 9, .9, 0, .25, .5, 1, 1, 9, .8, .5, .5, 1, 1, 2, 9, .7, 0, 0, 1, 1});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(boxes(), {0, .9, .25, .625, .5, .75, 1, .8, .75, .75, .5, .5, 2, .7, .5, .5, 1, 1}));
  // The -1 ends the list, so the record after it is not read although it is complete. The rows of
  // the first run must not show again either.
  assign("records", {3, 9, .6, 0, 0, 1, .5, -1, 0, 0, 0, 0, 0, 0, 2, 9, .7, 0, 0, 1, 1});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(boxes(), {3, .6, .5, .25, 1, .5}));
}

}  // namespace
