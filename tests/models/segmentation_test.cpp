// The segmentation classes, through the task and the detection interface.
#include <filesystem>

#include "models/include/zq_od_yra_cnn.h"
#include "models/src/os/YoloSeg.h"
#include "models/src/task/debug_commands.h"
#include "models/src/task/os_task.h"
#include "tests/graph/support/allocations.h"
#include "tests/models/wrapped_model.h"

namespace {

// The tests derive their faulty variants from this text by replacing pieces of it, so its spelling
// and spacing matter to them.
const std::string kInstances =
    R"("bottom": ["boxes"], "detect": ["grid"], "masksc": ["coefficients"], "maskkp": ["prototypes"], "max_od_num": 5,
    "classes": {"num": 2, "obj_type": [1, 2], "sub_type": [10, 20]})";

// The program name goes in front, as in a real argv, so callers give only the words after it.
int command(std::vector<const char *> words) {
  words.insert(words.begin(), "drov_os");
  return os_debug_cmd(static_cast<int>(words.size()), const_cast<char **>(words.data()));
}

Ints boundsOf(const zqyra_alg_polygon_t &polygon) {
  // The minima start high and the maxima at 0, which suits coordinates within a picture. A polygon
  // without points gives these start values back.
  Ints bounds{INT16_MAX, INT16_MAX, 0, 0};
  for (uint32_t i = 0; i < polygon.point_num; ++i) {
    const auto [x, y] = polygon.points[i];
    bounds = {std::min<int>(bounds[0], x), std::min<int>(bounds[1], y), std::max<int>(bounds[2], x),
              std::max<int>(bounds[3], y)};
  }
  return bounds;
}

testing::AssertionResult near(const Ints &actual, const Ints &expected, float tolerance) {
  // The leading :: is needed, because this overload hides the global function of the same name
  // inside the namespace.
  return ::near(Numbers(actual.begin(), actual.end()), Numbers(expected.begin(), expected.end()), tolerance);
}

class Segmentation : public WrappedModel {
 protected:
  Segmentation() {
    setenv("DROV_OS_KEY", kModelKey.c_str(), 1);
    // Only pointers are stored here, so path_, param_ and scene_ have to outlive the detector.
    info_.weight_path = path_.c_str();
    info_.platform_config_ptr = &param_.plat_config;
    info_.scene = &scene_;
    info_.max_det_num = 1;
  }
  // The detector goes first. The debug commands take no detector, so what they set would otherwise
  // stay in force for the next test.
  void TearDown() override {
    destroy();
    command({"cmd", "0"});
    unsetenv("DROV_OS_KEY");
    WrappedModel::TearDown();
  }

  // Two prototypes of 64 x 64, with a coefficient for each in each of the 16 cells.
  static std::vector<Node> instanceNodes(int scaleMode, uint32_t cells = 16) {
    // The 4 x 4 grid of "raw" has 16 cells, which is why any other number of coefficients is a
    // mismatch. "raw" is split in two, since the yolo node reads "head" and the parameters name
    // "grid".
    return {preproc(32, 32, scaleMode),
            network("net",
                    {kPicture, given("raw", 6, 4, 4), given("coefficients", 2, cells), given("prototypes", 2, 64, 64)}),
            node("Split", "split", {"raw", "raw"}, {"head", "grid"}), yolo()};
  }
  int create() {
    // A test may call this repeatedly with new models, so the detector before it is released
    // first.
    destroy();
    const int status = ZQ_OD_YRA_CNN_Create(&detector_, &info_);
    // The engine is looked up only after a success; otherwise engine_ stays null from destroy().
    if (status == 0) engine_ = static_cast<drov_os_handle_t *>(detector_)->p_models->models[0].hEngine;
    return status;
  }
  // Without a detector this does nothing. Clearing both pointers keeps a later create() or
  // TearDown() from releasing the same detector twice.
  void destroy() {
    EXPECT_TRUE(!detector_ || ZQ_OD_YRA_CNN_Destroy(detector_) == 0);
    detector_ = nullptr;
    engine_ = nullptr;
  }
  // An object whose box covers the whole input, and whose mask these cells of the prototypes. The second prototype,
  // which would cover all, counts against it.
  void plant(int left, int top, int right, int bottom) {
    put(fill("raw", 1, -10), 0, 1, 2, 1, 4);
    // Index 6 is row 1, column 2 of the 4 x 4 grid, the cell of the object. Inside the rectangle
    // the weighted sum is 2 * 1 - 1 * 1 = 1, outside it is 2 * 0 - 1 * 1 = -1, so the sign alone
    // separates the mask from the rest.
    const auto coefficients = fill("coefficients", 1, 0);
    *coefficients.at(0, 0, 6) = 2;
    *coefficients.at(0, 1, 6) = -1;
    // Both prototypes are filled with 1, and the loop then overwrites the first with 1 inside the
    // rectangle and 0 outside.
    const auto prototypes = fill("prototypes", 1, 1);
    for (int y = 0; y < 64; ++y) {
      for (int x = 0; x < 64; ++x) *prototypes.at(0, 0, y, x) = x >= left && x < right && y >= top && y < bottom;
    }
  }
  int process(std::initializer_list<const zqvis_pic_v2_tag *> pictures) {
    // There is room for two pictures, as in results_ and objects_, so a call must not pass more.
    zqyra_od_input_t inputs[2] = {};
    int num = 0;
    for (const zqvis_pic_v2_tag *picture : pictures) {
      inputs[num].pic = picture;
      // The count is set back to 0 before each call, so objects of an earlier call cannot pass for
      // new ones.
      results_[num] = {128, 0, objects_[num], {}};
      ++num;
    }
    return ZQ_OD_YRA_CNN_ProcessV3(detector_, inputs, results_, num);
  }
  // This reads the first object's first attribute without a check, so a test must first make sure
  // that the picture has an object.
  const zqyra_alg_polygon_attr_t &outline(int image = 0) const {
    return *static_cast<zqyra_alg_polygon_attr_t *>(
        static_cast<zqyra_alg_attr_list_t *>(objects_[image][0].metadata)->attrs[0]);
  }

  zqyra_alg_scene_t scene_{};
  zqyra_od_algorithm_info_t info_{};
  void *detector_ = nullptr;
  zqyra_od_obj_info_v2_t objects_[2][DROV_OS_MAX_OBJ_NUM] = {};
  zqyra_od_result_t results_[2] = {};
};

// A flat region covers 32 rows of the prototypes: all of them stretched, in the middle, at the bottom or at the top.
TEST_F(Segmentation, OutlinesLieOnTheirObjectsInEveryScaleModeAndRegion) {
  // The frame and the region of 320 x 160 below are both twice as wide as high, so the same rows
  // of the prototypes fit both.
  const zqvis_pic_v2_tag frame = rgb(640, 320);
  // The object fills the middle half of the picture's height. Stretched, the picture takes all 64
  // rows, so that is 16 to 48. In the other modes it takes 32 rows, starting at 16, 32 or 0, so it
  // is 16 rows from 8 below that start.
  const int rows[4][2] = {{16, 48}, {24, 40}, {40, 56}, {8, 24}};
  for (int mode = 0; mode < 4; ++mode) {
    write(instanceNodes(mode), "YoloSeg", kInstances);
    ASSERT_EQ(create(), 0);
    plant(8, rows[mode][0], 40, rows[mode][1]);
    ASSERT_EQ(command({"roi", "abs", "200", "100", "519", "259"}), 0);  // holds from the call after the next
    ASSERT_EQ(process({&frame}), 0);
    ASSERT_EQ(results_[0].num, 1);
    // A prototype column is 640 / 64 = 10 pixels wide, so columns 8 to 40 become 80 to 399. The
    // tolerance stays below one such column.
    EXPECT_TRUE(near(boundsOf(*outline().polygon), {80, 80, 399, 239}, 8)) << mode;
    ASSERT_EQ(process({&frame}), 0);
    ASSERT_EQ(results_[0].num, 1);
    // In the region a column is 320 / 64 = 5 pixels, so the left edge is 200 + 8 * 5 = 240 and the
    // top edge 100 + 8 * 5 = 140.
    EXPECT_TRUE(near(boundsOf(*outline().polygon), {240, 140, 399, 219}, 4)) << mode;
    ASSERT_EQ(command({"roi", "0"}), 0);
  }
  // The type 2 and the sub type 20 are the second entries of the class lists.
  EXPECT_EQ((Ints{objects_[0][0].bold_type, outline().sub_type, outline().score}), (Ints{2, 20, 88}));
}

TEST_F(Segmentation, EachPictureOfACallKeepsItsOwnOutlineAndAWarmCallAllocatesNothing) {
  write(instanceNodes(0), "YoloSeg", kInstances);
  ASSERT_EQ(create(), 0);
  plant(16, 16, 48, 48);
  const zqvis_pic_v2_tag small = rgb(128, 128), large = rgb(256, 512);
  // The first call may allocate; only the second, with the same pictures, is measured.
  ASSERT_EQ(process({&small, &large}), 0);
  log_.take();
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("drov_os", ZQYRA_ALG_LOG_ERROR);  // the capture allocates
  const auto warm = allocations();
  const int status = process({&small, &large});
  EXPECT_EQ(allocations(), warm);
  ZQYRA_ALG_Log_SetModuleLevel("drov_os", level);
  // The status is asserted only after the log level is restored, because a failed ASSERT leaves
  // the test at once.
  ASSERT_EQ(status, 0);
  EXPECT_TRUE(near(boundsOf(*outline(0).polygon), {32, 32, 95, 95}, 2));
  // The input is stretched, so each axis has its own scale: 256 / 64 = 4 for the columns and 512 /
  // 64 = 8 for the rows. Cells 16 to 48 become 64 to 191 and 128 to 383.
  EXPECT_TRUE(near(boundsOf(*outline(1).polygon), {64, 128, 191, 383}, 6));

  // With an empty rectangle the sum is -1 everywhere, and an object without any mask is not
  // reported.
  plant(0, 0, 0, 0);
  ASSERT_EQ(process({&small}), 0);
  EXPECT_EQ(results_[0].num, 0);
}

TEST_F(Segmentation, OneAcceptingEntryOfTheSizeFilterLetsAnObjectPass) {
  write(instanceNodes(0), "YoloSeg", kInstances);
  ASSERT_EQ(create(), 0);
  plant(16, 16, 48, 48);
  const zqvis_pic_v2_tag frame = rgb(128, 128);
  // The box covers the whole input, so the range from 900 to 1024 takes it and the one up to 500
  // does not.
  const zqyra_alg_bbox_filter_entry_t off{0, 0, 1, 0, 1, 1, {}}, small{0, 0, 500, 0, 500, 0, {}},
      large{0, 900, 1024, 900, 1024, 0, {}};
  const auto objectsWith = [&](std::vector<zqyra_alg_bbox_filter_entry_t> entries, int32_t camera = -1) {
    zqyra_alg_bbox_filter_t filter{0, entries.data(), static_cast<uint32_t>(entries.size()), camera};
    EXPECT_EQ(ZQ_OD_YRA_CNN_Control(detector_, ZQYRA_ALG_CMD_BBOX_FILTER, &filter), 0);
    EXPECT_EQ(process({&frame}), 0);
    return results_[0].num;
  };
  // Each call replaces the filter, so the order matters, and the braces guarantee left to right.
  // small, sent for camera 3, does not hold the object back. {11, large} is a vector of eleven
  // copies of large, because 11 alone cannot become an entry.
  EXPECT_EQ((Ints{objectsWith({off}), objectsWith({small, large}), objectsWith({small}, 3), objectsWith({off, small}),
                  objectsWith({11, large})}),
            (Ints{1, 1, 1, 0, 0}));
}

TEST_F(Segmentation, ACreateThatFailsGivesEverythingBackAndCanBeRepeated) {
  for (const std::string key : {"detect", "masksc", "maskkp", "max_od_num", "bottom"}) {
    // This renames the key to "x", so the parameter is missing while the JSON stays valid.
    write(instanceNodes(0), "YoloSeg", replaced(kInstances, '"' + key, "\"x"));
    EXPECT_EQ(create(), DROV_REFUSED);
    EXPECT_TRUE(logged("/param/" + key + " failed")) << key;
  }
  // The list of outputs is absent, names an unknown blob, or names one blob twice.
  for (const char *bottom : {R"("top": [])", R"("bottom": ["absent"])", R"("bottom": ["seen", "seen"])"}) {
    write({preproc(32, 32, 0), network("net", {kPicture})}, "OsSem", bottom);
    EXPECT_EQ(create(), DROV_REFUSED);
    EXPECT_TRUE(logged("/param/bottom failed")) << bottom;
  }
  // 15 coefficients do not match the 16 cells of the grid.
  write(instanceNodes(0, 15), "YoloSeg", kInstances);
  EXPECT_EQ(create(), DROV_REFUSED);
  write(instanceNodes(0), "YoloCommon", kInstances);
  EXPECT_EQ(create(), DROV_REFUSED);
  EXPECT_TRUE(logged("does not segment"));

  write(instanceNodes(0), "YoloSeg", kInstances);
  unsetenv("DROV_OS_KEY");
  EXPECT_EQ(create(), DROV_REFUSED);
  EXPECT_TRUE(logged("DROV_OS_KEY"));
  // A key file beside the model serves when the variable is not set.
  writeBeside("wrapped.key", kModelKey);
  ASSERT_EQ(create(), 0);
  void *second = nullptr;
  // While the first detector lives, a second one is not created.
  EXPECT_EQ(ZQ_OD_YRA_CNN_Create(&second, &info_), -1);
  // The scene is no detector, and the handle check has to notice that.
  EXPECT_EQ(ZQ_OD_YRA_CNN_Destroy(&scene_), DROV_REFUSED);
  EXPECT_EQ(ZQ_OD_YRA_CNN_Control(detector_, ZQYRA_ALG_CMD_SKIP_FRAMES, &scene_), DROV_UNKNOWN);
  EXPECT_EQ(process({nullptr}), DROV_REFUSED);
}

TEST_F(Segmentation, ADetectorThatIsReleasedBadlyLeavesItsPlaceToTheNext) {
  write(instanceNodes(0), "YoloSeg", kInstances);
  ASSERT_EQ(create(), 0);
  auto *const task = static_cast<drov_os_handle_t *>(detector_);
  task->magic_param = 0;  // The release refuses it.
  // std::exchange gives the pointer up, so the create() below does not try to release it again.
  EXPECT_EQ(ZQ_OD_YRA_CNN_Destroy(std::exchange(detector_, nullptr)), DROV_REFUSED);
  EXPECT_EQ(create(), 0);
  // With its mark restored, the old task can be released directly, which gives its memory back.
  task->magic_param = DROV_OS_HANDLE_MAGIC;
  EXPECT_EQ(ZQYRA_ALG_OS_Release(task), 0);
}

TEST_F(Segmentation, TheLastLineOfAFailedCreateTellsWhatToChange) {
  const auto lastLineOfCreate = [&] {
    EXPECT_NE(create(), 0);
    const std::string log = log_.take();
    // The log ends in a newline, so the search starts one character before it. For "a\nb\n" it
    // finds index 1 and returns "b\n". With a single line rfind gives npos, and npos + 1 is 0, the
    // whole text.
    return log.substr(log.rfind('\n', log.size() - 2) + 1);
  };
  const auto lastLine = [&](const std::vector<Node> &nodes, const std::string &parameters) {
    write(nodes, "YoloSeg", parameters);
    return lastLineOfCreate();
  };
  // Each copy gets one mistake below. They are all taken before bare[1] is changed, so they start
  // out intact.
  std::vector<Node> bare = instanceNodes(0), misnamed = bare, small = bare, manifold = bare, simple = bare,
                    packed = bare, chroma = bare, single = bare;
  yra::onnx::Writer onnx;
  onnx.output(onnx.input({"input", {1, 3, 32, 32}}), {std::string(200, 'x'), {}});
  bare[1].network = onnx.file();
  misnamed[1].json = replaced(misnamed[1].json, R"(_name": ["seen")", R"(_name": ["seen:output0")");
  small[0] = preproc(32, 24, 0);
  // All cases run with this batch size; only the model of "single" is limited to 1.
  param_.plat_config.batch_size = 2;
  single[1].json = replaced(single[1].json, R"("batchsize": 2)", R"("batchsize": 1)");
  // The list that ends in 0.6 is lengthened along with the number, so that only the mismatch with
  // the 6 channels, which suit two classes, is left to report.
  manifold[3].json = replaced(replaced(manifold[3].json, R"("num": 2)", R"("num": 3)"), "0.6]", "0.6, 0.7]");
  simple[3].json = replaced(simple[3].json, R"("num": 2)", R"("num": 1)");
  packed[0] = preproc(32, 24, 0, "rgb");
  chroma[0] = preproc(32, 32, 0, "nv12");
  // These start from new nodes, because bare no longer holds the intact ones.
  std::vector<Node> keyless = instanceNodes(0), unlinked = keyless, unread = keyless;
  keyless[3].json = replaced(keyless[3].json, R"("nms": 1.0, )", "");
  unlinked[3].json = replaced(unlinked[3].json, R"("head")", R"("haed")");
  unread[0].json = replaced(unread[0].json, R"("top": [")", R"("top": ["un)");
  const std::pair<std::string, const char *> cases[] = {
      {lastLine(keyless, kInstances), "the node \"boxes\": \"param/nms\" is missing"},
      {lastLine(unlinked, kInstances), "the node \"boxes\" reads the blob \"haed\", which no node before it makes"},
      {lastLine(unread, kInstances), "no node reads the blob \"un"},
      {lastLine(bare, kInstances), "\"net\" is a bare ONNX file"},
      {lastLine(misnamed, kInstances), "has no output \"output0\""},
      {lastLine(small, kInstances), "\"prepare\" has the resize_height 24, but its network takes 32"},
      {lastLine(manifold, kInstances),
       "\"boxes\" has the classes/num 3, which does not suit the 6 channels of \"head\""},
      {lastLine(simple, kInstances), "\"boxes\" has the classes/num 1, which does not suit the 6 channels of \"head\""},
      {lastLine(packed, kInstances), "\"prepare\" has the color_space \"rgb\", which its network's input can't take"},
      {lastLine(chroma, kInstances), "\"prepare\" has the color_space \"nv12\", which its network's input can't take"},
      {lastLine(single, kInstances), "\"batch_size\" is 2, but the model's \"batchsize\" allows at most 1"},
      {lastLine(instanceNodes(0), replaced(kInstances, "5,", "201,")), "/param/max_od_num: it must be at most 200"},
      {lastLine(instanceNodes(0), replaced(kInstances, "boxes", "seen")), "/param/bottom: "},
      {lastLine(instanceNodes(0), R"("business_logic": 1, )" + kInstances), "/param/classes/obj_type: "},
  };
  for (const auto &[line, reason] : cases) EXPECT_NE(line.find(reason), line.npos) << line;

  write(instanceNodes(0), "YoloSeg", kInstances);
  const char *const right = info_.weight_path;
  // The length stays the same, so this key passes the length check and fails only when it is used.
  const std::string wrongKey = replaced(kModelKey, kModelKey.substr(0, 8), "ZZZZZZZZ");
  // The rows with an empty or short key and a misspelt path show that the missing file is reported
  // before any trouble with the key.
  const struct {
    std::string key;
    const char *path, *reason;
  } mistakes[] = {
      {wrongKey, right, "the key may be wrong"},
      {"short", right, "the key is shorter than 64 bytes"},
      {kModelKey, "./misspelt.grv", "./misspelt.grv cannot be opened"},
      {"", "./misspelt.grv", "./misspelt.grv cannot be opened"},
      {"short", "./misspelt.grv", "./misspelt.grv cannot be opened"},
      {kModelKey, "./misspelt.gvr", "names no .grv file: ./misspelt.gvr"},
  };
  for (const auto &[key, path, reason] : mistakes) {
    setenv("DROV_OS_KEY", key.c_str(), 1);
    info_.weight_path = path;
    const std::string line = lastLineOfCreate();
    EXPECT_NE(line.find(reason), line.npos) << line;
  }
}

TEST_F(Segmentation, AClassMaskKnowsOnlyTheFirstHundredClasses) {
  ASSERT_EQ(load({preproc(32, 32, 0), network("net", {kPicture, given("scores", 102, 1, 2)})}, "OsSem",
                 R"("bottom": ["scores"])"),
            0);
  *model_.input[0].pic_v2 = rgb(32, 32);
  // In the first cell class 100 scores 2 and class 99 scores 1, in the second class 101 beats
  // class 7. The mask still shows 99 and 7, since classes from 100 on are not looked at.
  const auto scores = fill("scores", 1, -1);
  *scores.at(0, 99, 0, 0) = *scores.at(0, 7, 0, 1) = 1;
  *scores.at(0, 100, 0, 0) = *scores.at(0, 101, 0, 1) = 2;
  uint8_t classes[2] = {};
  zqyra_alg_os_mask_t mask{};
  mask.data = classes;
  zqyra_alg_os_output_t output{};
  output.mask = &mask;
  ASSERT_EQ(forward("os", &output), 0);
  EXPECT_EQ((Ints{classes[0], classes[1]}), (Ints{99, 7}));
}

TEST_F(Segmentation, ARegionThatIsRefusedCanBeTakenBack) {
  write(instanceNodes(1), "YoloSeg", kInstances);
  ASSERT_EQ(create(), 0);
  plant(16, 16, 48, 48);
  const zqvis_pic_v2_tag frame = rgb(640, 320);
  EXPECT_EQ(command({"roi", "1024", "1", "2", "3"}), DROV_UNKNOWN);
  EXPECT_EQ(command({"loglevel", "7"}), DROV_UNKNOWN);
  EXPECT_EQ(command({"generate", "1"}), DROV_UNKNOWN);
  // Each of these switches stays on for the calls below, which must work with all the output they
  // cause. TearDown() turns them off.
  for (const char *name : {"time", "param", "input", "output"}) EXPECT_EQ(command({name, "1"}), 0);
  for (const char *name : {"show", "mem", "profile"}) EXPECT_EQ(command({"model", name, "1"}), 0);
  ASSERT_EQ(command({"roi", "abs", "0", "0", "639", "1"}), 0);
  // A region takes effect one call late, so this call still sees the whole picture.
  EXPECT_EQ(process({&frame}), 0);
  // The profile switch is used up by one call, although nothing turned it off here.
  EXPECT_EQ(os_debug_param_get()->model_param.profile_e, 0);
  ASSERT_EQ(command({"roi", "0"}), 0);
  // This call meets the region of only two rows and fails. Taking the region back is also one call
  // late, so only the next call succeeds.
  EXPECT_NE(process({&frame}), 0);
  EXPECT_EQ(process({&frame}), 0);
}

// The classes are the picture's channels.
TEST_F(Segmentation, TheSemanticTaskRunsInChunksAndGivesEachPictureItsMask) {
  write({preproc(32, 32, 0), network("net", {kPicture})}, "OsSem", R"("bottom": ["seen"])");
  const zqyra_alg_os_create_t create{0, path_.c_str(), &param_.plat_config, &scene_, 0, {}};
  void *task = nullptr;
  ASSERT_EQ(ZQYRA_ALG_OS_Create(&task, &create), 0);
  zqvis_pic_v2_tag pictures[3];
  zqyra_od_input_v2_t inputs[3] = {};
  zqyra_alg_os_mask_t masks[3] = {};
  zqyra_alg_os_output_t outputs[3] = {};
  for (int i = 0; i < 3; ++i) {
    inputs[i].pic_v2 = &(pictures[i] = rgb(32, 32, 50, 50));
    // Pixel 33 is row 1, column 1 of a picture 32 wide. Raising its channel i makes class i win
    // there, so each picture has a mask of its own to recognise.
    static_cast<uint8_t *>(pictures[i].buffer_addr1[0])[3 * 33 + i] = 200;
    outputs[i].mask = &masks[i];
  }
  EXPECT_EQ(ZQYRA_ALG_OS_Process(task, inputs, outputs, 33), DROV_REFUSED);
  EXPECT_EQ(ZQYRA_ALG_OS_Process(&scene_, inputs, outputs, 1), DROV_REFUSED);
  // Three pictures exceed the network's batch size of 2, so the task needs more than one run.
  EXPECT_EQ(ZQYRA_ALG_OS_Process(task, inputs, outputs, 3), 0);
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ((Ints{masks[i].width, masks[i].stride, masks[i].data[0], masks[i].data[33]}), (Ints{32, 32, 0, i}));
  EXPECT_EQ(ZQYRA_ALG_OS_Release(task), 0);
}

TEST_F(Segmentation, MasksThatExceedTheReserveAreRefused) {
  // A mask takes a byte per cell, so 1024 x 1024 cells need 1 MiB for each picture.
  write({preproc(32, 32, 0), network("net", {kPicture, given("scores", 1, 1024, 1024)}, 1)}, "OsSem",
        R"("bottom": ["scores"])");
  EXPECT_EQ(create(), -1);
  EXPECT_TRUE(logged("out of memory use_memsize"));
}

TEST_F(Segmentation, AFolderNeedsAKnownFunctionAndScene) {
  const auto select = [&](uint32_t function, uint32_t scene, uint32_t subFunction) -> std::string {
    drov_ox_param_t param = param_;
    strcpy(param.p_model_path, "models");
    strcpy(param.plat_config.engine_graph_name, "npu");
    param.plat_config.batch_size = 1;
    param.func_type = function;
    param.scene_type = scene;
    param.sub_func_type = subFunction;
    const auto models = std::make_unique<drov_ox_models_t>();
    const int status = os_select_model(&param, models.get());
    // The first 23 characters end with the part that tells the models apart, as in
    // "models/os-visible-ovrix". A failure gives its status as text, so both kinds fit into one
    // comparison.
    return status == 0 ? std::string(models->model_names[0]).substr(0, 23) : std::to_string(status);
  };
  EXPECT_EQ((Names{select(3, 26, 0), select(15, 0, 1), select(3, 25, 1), select(15, 26, 0), select(8, 26, 1)}),
            (Names{"models/os-visible-ovrix", "models/os-visible-eleva", "-2", "-2", "-2"}));
}

TEST(Dump, WritesEachPlaneByItsOwnStrideIntoAFolderOfTheUser) {
  namespace fs = std::filesystem;
  // Each luma row has 4 pixels and 4 dots of padding, for a stride of 8. The chroma row has no
  // padding, as its stride is 4.
  char luma[] = "abcd....efgh....", chroma[] = "uvUV";
  zqvis_pic_v2_tag picture{};
  picture.image_info = {4, 2, 8, 1, ZQYRA_COLORSPACE_NV12, 4, 0, 0, 0, 0};
  picture.buffer_addr1[0] = luma;
  picture.buffer_addr1[1] = chroma;
  const zqyra_od_input_v2_t input{128, &picture, nullptr, nullptr, 0, nullptr, {}};
  const fs::path parent = testing::TempDir() + "dumps";
  // Remains of an earlier run would give the folder more than one entry, and the test takes the
  // first it finds.
  fs::remove_all(parent);
  setenv("DROV_SEG_DUMP_SWITCH", "1", 1);
  setenv("DROV_SEG_DUMP_DIR", (parent / "camera").c_str(), 1);
  EXPECT_EQ(os_input_dump(&input), 0);

  const fs::path folder = *fs::directory_iterator(parent);
  // The folder may be open to its owner alone, since it holds camera pictures.
  EXPECT_EQ(fs::status(folder).permissions() & fs::perms::all, fs::perms::owner_all);
  std::string content;
  std::ifstream(folder / "dump_000000_4x2.nv12") >> content;
  // The rows are written with their padding, the luma plane first.
  EXPECT_EQ(content, "abcd....efgh....uvUV");

  AlgLogCapture log;
  // Writes to /dev/full fail for lack of space. The link bears the name of the next dump, which
  // must still return 0 and name the file in the log.
  fs::create_symlink("/dev/full", folder / "dump_000001_4x2.nv12");
  EXPECT_EQ(os_input_dump(&input), 0);
  unsetenv("DROV_SEG_DUMP_SWITCH");
  EXPECT_NE(log.take().find(folder / "dump_000001_4x2.nv12"), std::string::npos);
  fs::remove_all(parent);
}

TEST(Elevator, MergesAllInstancesIntoOneRectangleIfThereIsARuleRegion) {
  zqyra_alg_polygon_t polygons[] = {{4, {{30, 10}, {50, 10}, {50, 40}, {30, 40}}},
                                    {4, {{10, 10}, {20, 10}, {20, 40}, {10, 40}}}};
  zqyra_alg_os_instance_t instances[2] = {};
  for (int i = 0; i < 2; ++i) instances[i].polygon = &polygons[i];
  instances[0].obj_type = 4;
  zqvis_pic_v2_tag picture{};
  picture.image_info.width = picture.image_info.height = 100;
  const drov_ox_input_t input{&picture, nullptr, nullptr, nullptr, 0};
  zqyra_alg_os_output_t output{128, 0, nullptr, instances, 2, {}};
  ASSERT_EQ(yra::models::elevator_segment_postprocess(&output, &input), 0);
  EXPECT_EQ((Ints{int(output.num_instances), instances[0].obj_type}), (Ints{1, 0}));
  // The rectangle around both polygons replaces the points of the first one in place.
  EXPECT_EQ(boundsOf(polygons[0]), (Ints{10, 10, 50, 40}));
  // Now the only instance is of type 4, with none of type 0 beside it, and the output is emptied.
  instances[0].obj_type = 4;
  ASSERT_EQ(yra::models::elevator_segment_postprocess(&output, &input), 0);
  EXPECT_EQ(output.num_instances, 0u);
}

}  // namespace
