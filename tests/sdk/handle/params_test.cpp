// The parameter sets that a pipeline with the detector alone feels.
#include <cstring>
#include <map>
#include <random>

#include "tests/sdk/handle/application.h"

namespace {

// The tests send a parameter set and then look for its effect in one of two places: the objects
// that come back for a picture, or what the scripted detector has recorded of its creations and
// commands.
class Params : public Application {
 protected:
  // A null list is sent as such and means that the set brings none of that kind. The lists are
  // passed by pointer, so they have to live until send() has returned.
  int setRegions(uint32_t camera, uint32_t type, zqyra_kmt_region_list_t *detect,
                 zqyra_kmt_region_list_t *mask = nullptr) {
    auto set = PARAMETER_SET(region_filter, REGION_FILTER);
    set.camera_id = camera;
    set.filter_type = type;
    set.region_detect = detect;
    set.region_mask = mask;
    return send(set);
  }

  // Copies the types out of the result in the order of its objects, so that a test can compare
  // them as a list and go on to the next frame.
  std::vector<uint32_t> typesIn(const Picture &frame) {
    const zqyra_kmt_result_t &result = process(frame);
    std::vector<uint32_t> types;
    for (uint32_t i = 0; i < result.obj_num; ++i) types.push_back(result.obj_ptr[i].type);
    return types;
  }

  // Type 1 in the left half of the picture, type 2 in the right.
  void startWithTwoObjects() {
    // The middle is at x = 960. One box ends at 200 and the other starts at 1500, so a region up
    // to 960 holds the first and misses the second entirely.
    detector.objects = {{{{100, 100}, {200, 200}}, 1}, {{{1500, 100}, {1600, 200}}, 2}};
    start();
  }
};

using Types = std::vector<uint32_t>;

// 256 bytes hold the largest set of the table below. The last member gives the alignment that sets
// with pointers need, and the empty braces zero all the bytes because the array comes first.
union AnySet {
  uint8_t bytes[256];
  zqyra_kmt_algorithm_t head;
  uint64_t alignment;
};

// Apart from its head a set is zero here, so its pointers are null. Each code has a fixed answer
// to that, which may change with the initialisation: 0x200A gives -2 before and -7 after.
TEST_F(Params, EveryCodeHasItsSizeAndItsAnswerToAZeroedSet) {
  struct Row {
    uint32_t code, size;
    int before, after;  // the initialisation set
  };
  const Row rows[] = {
      {0x2001, 128, -1, -2}, {0x2002, 128, -1, 0},  {0x2003, 64, -2, -2},  {0x2004, 128, -2, 0}, {0x2005, 64, -2, 0},
      {0x2006, 128, 0, 0},   {0x2007, 64, 0, 0},    {0x200A, 128, -2, -7}, {0x200C, 128, -2, 0}, {0x200D, 128, -2, 0},
      {0x200E, 128, -1, -2}, {0x200F, 64, -2, 0},   {0x2010, 64, 0, 0},    {0x2012, 64, -1, -2}, {0x2014, 128, 0, 0},
      {0x2015, 128, -2, 0},  {0x2018, 128, -2, -2}, {0x201B, 128, -2, 0},  {0x201C, 128, 0, 0},  {0x201D, 128, -2, 0},
      {0x201F, 128, -2, -2}, {0x2026, 128, 0, 0},   {0x2028, 128, -2, -2}, {0x2029, 64, -2, 0},  {0x2035, 256, -2, 0},
      {0x2038, 128, -2, 0},  {0x2039, 64, -2, -2},  {0x2057, 64, -2, -2},  {0x2058, 128, -2, 0}, {0x206A, 64, 0, 0},
      {0x206C, 64, -1, -2},  {0x3006, 64, -2, 0},   {0x3007, 64, -2, 0}};
  create();
  // Both rounds use the same handle, so the second also shows that the sets sent before the
  // initialisation did no harm.
  for (const bool initialised : {false, true}) {
    if (initialised) {
      ASSERT_EQ(initialise(), 0);
    }
    for (const Row &row : rows) {
      AnySet set{};
      set.head = {row.size, row.code};
      EXPECT_EQ(send(set), initialised ? row.after : row.before) << std::hex << row.code;
      // 64 becomes 128 and any other size becomes 64, so the size is wrong for every row. The
      // answer is then -2 in both rounds, even for codes that accept a zeroed set.
      set.head.byte_size = row.size == 64 ? 128 : 64;
      EXPECT_EQ(send(set), -2) << std::hex << row.code;
    }
  }
  AnySet unknown{};
  // 0x2008 is 8200 in the log line. An unknown code is reported there and answered with 0, and its
  // size of 1 is not held against it.
  unknown.head = {1, 0x2008};
  EXPECT_EQ(send(unknown), 0);
  EXPECT_TRUE(log.has("Invalid AlgType(8200), please check!"));
  EXPECT_EQ(itf()->UpdateAlgorithmInfo(itf(), nullptr), -2);
  // After all these sets the detector must still work.
  EXPECT_EQ(process(picture(0, 0)).obj_num, 1u);
}

TEST_F(Params, SizeFiltersAreCheckedAndReachTheDetector) {
  start();
  // The first entry alone has values; the rest are zero. There are 11, so that the count of 11 is
  // refused for the limit and not for lack of entries.
  zqyra_kmt_size_range_t ranges[11] = {{128, 5, 5, 6, 60, 0, {}}};
  auto set = PARAMETER_SET(size_filter, SIZE_FILTER);
  set.bbox_filter = ranges;
  // From 1 to 10 entries are allowed. The comma sets the count before the set is sent.
  for (const uint32_t count : {0u, 11u, 0xFFFFFFFFu}) EXPECT_EQ((set.num = count, send(set)), -2);
  set.num = 10;
  // The minimum is now above the maximum of 0. One such entry makes the whole set fail, and none
  // of the nine good ones may reach the detector.
  ranges[9].min_height = 1;
  EXPECT_EQ(send(set), -2);
  EXPECT_TRUE(detector.sizeFilter.empty());
  // Leaves out the bad entry at index 9, so the rest is accepted.
  set.num = 9;
  EXPECT_EQ(send(set), 0);
  ASSERT_EQ(detector.sizeFilter.size(), 9u);
  EXPECT_EQ(detector.sizeFilter[0].max_height, 60);
  // The set's own field is the counter. Camera 0 already has its filter, 1 to 3 find a place, and
  // the fifth camera gets -15.
  for (set.camera_id = 1; set.camera_id < 5; ++set.camera_id) EXPECT_EQ(send(set), set.camera_id < 4 ? 0 : -15);
}

TEST_F(Params, RegionsAreInTheHandlesCoordinates) {
  // 1024 is the right edge on the grid, and near the middle in pixels.
  zqyra_kmt_region_list_t area = rectangle(0, 0, 1024, 1024);
  for (const uint32_t grid : {0, 1}) {
    // Decides how the same numbers are read: in pixels the area ends at 1024, left of the second
    // object at 1500; on the grid it covers the whole picture. It has to be set before the handle
    // is created.
    caps.support_rel_coordinate = grid;
    startWithTwoObjects();
    ASSERT_EQ(setRegions(0, 0, &area), 0);
    for (uint32_t i = 0; i < 2; ++i) EXPECT_EQ(typesIn(picture(0, i)), grid ? (Types{1, 2}) : Types{1});
    destroy();
  }
}

TEST_F(Params, RegionsBelongToACameraAndAType) {
  startWithTwoObjects();
  zqyra_kmt_region_list_t left = rectangle(0, 0, 960, 1080), all = rectangle(0, 0, 1920, 1080);
  // Type 2 sets the detection region of one camera; camera 1 still reports both objects.
  ASSERT_EQ(setRegions(0, 2, &left), 0);
  EXPECT_EQ(typesIn(picture(0, 0)), Types{1});
  EXPECT_EQ(typesIn(picture(1, 0)), (Types{1, 2}));
  // Type 1 sets the mask and keeps the detection region. The left half is now both the one place
  // to look and masked, so nothing is left.
  ASSERT_EQ(setRegions(0, 1, nullptr, &left), 0);
  EXPECT_EQ(typesIn(picture(0, 1)), Types{});
  // The detection region grows to the whole picture while the mask stays, which leaves the object
  // on the right.
  ASSERT_EQ(setRegions(0, 2, &all), 0);
  EXPECT_EQ(typesIn(picture(0, 2)), Types{2});
  for (uint32_t type = 3; type <= 7; ++type) EXPECT_EQ(setRegions(0, type, &all), type < 7 ? 0 : -1);
  // Type 0 replaces both lists. The mask is null in this set, so the old one goes, and the object
  // on the left is found again.
  ASSERT_EQ(setRegions(0, 0, &left), 0);
  EXPECT_EQ(typesIn(picture(0, 3)), Types{1});

  // Camera 0 has one of four places, so 1 to 3 fit and 4 is refused.
  for (uint32_t camera = 1; camera <= 4; ++camera) EXPECT_EQ(setRegions(camera, 0, &all), camera < 4 ? 0 : -1);
  // Disabling a camera forgets its regions: when it sends pictures again, both objects are
  // reported.
  ASSERT_EQ(disableCamera(0), 0);
  EXPECT_EQ(setRegions(0xFFFFFFFF, 1, &left), -1);
  EXPECT_EQ(typesIn(picture(0, 4)), (Types{1, 2}));
  EXPECT_EQ(setRegions(4, 5, &all), 0);
}

TEST_F(Params, AFramesOwnRegionsReplaceItsCameras) {
  caps.max_channel_nr = 1;
  common += R"(, "extend_queue_len": 0)";
  startWithTwoObjects();
  zqyra_kmt_region_list_t left = rectangle(0, 0, 960, 1080);
  // Mask and detection region both cover the left half, so the camera's own settings let nothing
  // through. Whatever is found below is due to the frame's.
  ASSERT_EQ(setRegions(0, 1, nullptr, &left), 0);
  ASSERT_EQ(setRegions(0, 2, &left), 0);
  EXPECT_EQ(typesIn(picture(0, 0)), Types{});
  // Empty but present: it stands in for both of the camera's lists, so both objects come back. The
  // frame's lists are not merged with the camera's.
  zqyra_kmt_region_filter_t own{};
  zqyra_kmt_per_frame_cfg_t cfg{};
  cfg.type = ZQYRA_KMT_PER_FRAME_CFG_TYPE;
  cfg.region_filter = &own;
  Picture frame = picture(0, 1);
  frame.per_frame_cfg = &cfg;
  EXPECT_EQ(typesIn(frame), (Types{1, 2}));
  // The frame points to this structure, so the change counts for the next process() without a new
  // assignment.
  own.region_mask = &left;
  EXPECT_EQ(typesIn(frame), Types{2});

  // The frame can also take detection away for itself, and then its regions no longer matter.
  const zqyra_kmt_func_info_t noDetection{{}, ZQYRA_KMT_FUNC_SCENE_ANALYSIS};
  cfg.func_info = &noDetection;
  EXPECT_EQ(typesIn(frame), Types{});
}

// The lists are filled with random bytes, their counts included, so the code has to check each
// count against the room in the record before it uses it. The objects found are not compared, as
// there is no expected answer.
TEST_F(Params, RandomRegionsStayInsideTheirRecords) {
  caps.support_rel_coordinate = 1;
  start();
  // The fixed seed gives the same lists on every run, so a failure can be repeated.
  std::mt19937 random(1);
  const auto list = std::make_unique<zqyra_kmt_region_list_t>();
  for (uint32_t i = 0; i < 50; ++i) {
    std::generate_n(reinterpret_cast<uint8_t *>(list.get()), sizeof *list, [&] { return random(); });
    ASSERT_EQ(setRegions(0, i % 3, list.get(), list.get()), 0);
    Picture frame = picture(0, i);
    // Scales the regions to a very wide picture and to one a single pixel wide, in turn.
    frame.image_info.width = i % 2 ? 65536 : 1;
    process(frame);
  }
}

TEST_F(Params, ObjectsOutsideTheRegionsCanBeKeptAndFlagged) {
  detectorKeys += R"(, "saveOutRegionObj": 1)";
  startWithTwoObjects();
  zqyra_kmt_region_list_t left = rectangle(0, 0, 960, 1080);
  ASSERT_EQ(setRegions(0, 0, &left), 0);
  const zqyra_kmt_result_t &result = process(picture(0, 0));
  ASSERT_EQ(result.obj_num, 2u);
  // With saveOutRegionObj the object outside stays in the result and is marked: move is 0 for the
  // one on the left, inside the region, and 1 for the other.
  for (const uint32_t i : {0, 1}) EXPECT_EQ(attrOf<zqyra_kmt_attr_base_t>(result.obj_ptr[i], 0).move, i);
}

TEST_F(Params, ASceneRestartsTheDetectorWithTheLatestSensitivity) {
  start();
  auto sensitivity = PARAMETER_SET(sensitivity, ALG_SENSITIVITY);
  EXPECT_EQ((sensitivity.value = 101, send(sensitivity)), -2);
  // 100 is the highest value. It is kept for later and does not make a new detector, as the count
  // below shows.
  EXPECT_EQ((sensitivity.value = 100, send(sensitivity)), 0);
  EXPECT_EQ(detector.made.size(), 1u);
  auto scene = PARAMETER_SET(alg_scene, ALG_SCENE);
  scene.scene = 26;
  scene.sub_scene = 2;
  // The scene needs a new detector and its creation fails once. The handle must go on answering
  // frames, though without objects, until the same set is sent again and succeeds.
  detector.refuseCreations = 1;
  EXPECT_EQ(send(scene), -1);
  EXPECT_EQ(process(picture(0, 0)).obj_num, 0u);
  EXPECT_EQ(send(scene), 0);
  const ScriptedDetector::Made &made = detector.made.back();
  // The sensitivity was sent before the scene and has to survive both attempts.
  EXPECT_EQ((Types{made.scene, made.subScene, made.sensitivity}), (Types{26, 2, 100}));
  EXPECT_EQ(process(picture(0, 1)).obj_num, 1u);
}

TEST_F(Params, AnImageTypeHoldsOnlyOnceTheDetectorHasIt) {
  start();
  auto set = PARAMETER_SET(image_type, IMAGE_TYPE);
  const auto setType = [&](int32_t type) { return set.image_type = type, send(set); };
  // The detector already serves type 0, so no other is made.
  EXPECT_EQ(setType(0), 0);
  EXPECT_EQ(detector.made.size(), 1u);
  EXPECT_EQ(setType(4), -1);
  // The change to type 2 fails, so it must not be noted as served: type 0 has to be accepted
  // afterwards, and its frames detected.
  detector.refuseCreations = 1;
  EXPECT_EQ(setType(2), -1);
  EXPECT_EQ(setType(0), 0);
  EXPECT_EQ(process(picture(0, 0)).obj_num, 1u);
  EXPECT_EQ(setType(2), 0);
  Picture frame = picture(0, 1);
  // This frame still has type 0 while the detector now serves 2, so nothing is found until the
  // frame's type agrees.
  EXPECT_EQ(process(frame).obj_num, 0u);
  frame.image_type = 2;
  EXPECT_EQ(process(frame).obj_num, 1u);
}

// Whoever has chosen the detector's image type, a scene keeps it and an image type is compared with it.
TEST_F(Params, SetsKnowTheImageTypeThatIsServed) {
  // attach goes into the pipeline's entry and key into the common section. In the third row they
  // disagree and the entry's type 2 wins over 1. In the last row the served type is 3 although the
  // frames say 1, with light 1.
  const struct {
    const char *attach, *key;
    uint8_t imageType, light;  // of the frames
    uint32_t served;
  } cases[] = {
      {"", R"("alg_image_type": 2)", 2, 0, 2},
      {"", R"("multi_image_type": 4)", 2, 0, 2},
      {R"(, "instMode": 1, "imageType": 2, "funcType": 3, "subFuncType": 4)", R"("alg_image_type": 1)", 2, 0, 2},
      {R"(, "runmode": 1)", R"("alg_image_type": 2)", 2, 0, 2},
      {R"(, "runmode": 1)", R"("image_type_update_channel": 1)", 1, 1, 3}};
  // With room for one detector, the old one has to be released before its successor is made.
  detector.maxAlive = 1;
  for (const auto &row : cases) {
    SCOPED_TRACE(std::string(row.attach) + row.key);
    common = R"("use_alg_scene": 1, )" + std::string(row.key);
    pipeline = R"({"algName": "OPU_ALGID_OD_YRA_CNN")" + std::string(row.attach) + "}";
    start();
    const auto objectsIn = [&](uint32_t index, uint8_t imageType, int8_t light) {
      Picture frame = picture(0, index);
      frame.image_type = imageType;
      frame.light = light;
      return process(frame).obj_num;
    };
    auto scene = PARAMETER_SET(alg_scene, ALG_SCENE);
    auto type = PARAMETER_SET(image_type, IMAGE_TYPE);
    // The scene changes from 26 to 27 while the image type must stay as it was, even the first
    // time, when no frame has yet shown it.
    for (uint32_t i = 0; i < 2; ++i) {  // the first before there was a frame
      scene.scene = 26 + i;
      EXPECT_EQ(send(scene), 0);
      EXPECT_EQ(objectsIn(i, row.imageType, row.light), 1u);
      const ScriptedDetector::Made &made = detector.made.back();
      EXPECT_EQ((Types{made.scene, made.imageType}), (Types{26 + i, row.served}));
      // The attachment that names funcType brings its own pair, 3 and 4; the others end with 8 and
      // 1.
      EXPECT_EQ((Types{made.func, made.subFunc}),
                *row.attach && strstr(row.attach, "func") ? (Types{3, 4}) : (Types{8, 1}));
    }
    const size_t made = detector.made.size();
    // Sending the type that is already served must not cost a new detector, while type 0 below
    // makes exactly one.
    type.image_type = row.served;
    EXPECT_EQ(send(type), 0);
    EXPECT_EQ(detector.made.size(), made);
    type.image_type = 0;
    EXPECT_EQ(send(type), 0);
    EXPECT_EQ(detector.made.size(), made + 1);
    EXPECT_EQ(objectsIn(2, 0, row.light), 1u);
    destroy();
  }
}

// With a detector per camera, the first frame is what creates it. Sets sent earlier are answered
// with 0 and have to be kept until then.
TEST_F(Params, ADetectorThatIsYetToBeMadeTakesTheSetsOfBefore) {
  pipeline = perCamera("OD_YRA_CNN");
  detector.maxAlive = 1;
  start();
  auto scene = PARAMETER_SET(alg_scene, ALG_SCENE);
  auto type = PARAMETER_SET(image_type, IMAGE_TYPE);
  scene.scene = 26;
  type.image_type = 4;
  // Type 4 is refused right away, although there is no detector yet that could reject it.
  EXPECT_EQ(send(type), -1);
  type.image_type = 2;
  EXPECT_EQ(send(scene), 0);
  EXPECT_EQ(send(type), 0);
  Picture frame = picture(0, 0);
  frame.image_type = 2;
  EXPECT_EQ(process(frame).obj_num, 1u);
  EXPECT_EQ(detector.made.back().scene, 26u);
  // The other camera has none, and cannot change the first one's.
  scene.camera_id = type.camera_id = 1;
  type.image_type = 0;
  // The one detector allowed belongs to the first camera, so both sets fail, and that camera must
  // go on finding type 2.
  EXPECT_EQ(send(scene), -1);
  EXPECT_EQ(send(type), -1);
  frame.index = 1;
  EXPECT_EQ(process(frame).obj_num, 1u);
}

TEST_F(Params, ASizeFilterHoldsBeforeTheFirstFrameOfOneChosenType) {
  // With a single type chosen the detector exists after the initialisation, so the filter reaches
  // it without a frame.
  common += R"(, "multi_image_type": 1)";
  start();
  const zqyra_kmt_size_range_t range{128, 5, 5, 6, 60, 0, {}};
  auto set = PARAMETER_SET(size_filter, SIZE_FILTER);
  set.bbox_filter = &range;
  set.num = 1;
  EXPECT_EQ(send(set), 0);
  EXPECT_EQ(detector.sizeFilter.size(), 1u);
}

TEST_F(Params, FlushesNeedAKnownCameraAndTheirOption) {
  start();
  auto set = PARAMETER_SET(flush_cache, FLUSH_ALG_CACHE);
  // No picture has come from this camera yet, so there is nothing to flush.
  EXPECT_EQ(send(set), -15);
  process(picture(0, 0));
  for (set.option = 0; set.option < 4; ++set.option) EXPECT_EQ(send(set), 0);
  // The parentheses make this three equal commands. Four options are accepted, but one of them
  // does not reach the detector.
  EXPECT_EQ(detector.commands, Types(3, ZQYRA_ALG_CMD_FLUSH));
}

TEST_F(Params, AListGoesOnAfterAFailureAndAnswersForItsLastEntry) {
  start();
  zqyra_kmt_region_filter_t region{};
  zqyra_kmt_camera_info_t camera{};
  zqyra_kmt_detect_order_t order{};
  // The entries mix both prefixes, lower case and null names. The third has no data and the fourth
  // fails, as the shorter list below shows.
  const zqyra_kmt_alg_param_t entries[] = {
      {{}, "ZQYRA_KMT_ALGID_OD_YRA_CNN", &region, ZQYRA_KMT_PARAM_DETECT_REGION, {}},
      {{}, "OPU_ALGID_OD_YRA_CNN", &camera, ZQYRA_KMT_PARAM_CAMERA_INFO, {}},
      {{}, "OPU_ALGID_OD_YRA_CNN", nullptr, ZQYRA_KMT_PARAM_CAMERA_INFO, {}},
      {{}, "opu_algid_tba", &order, ZQYRA_KMT_PARAM_DETECT_ORDER, {}},
      {{}, nullptr, &order, ZQYRA_KMT_PARAM_DETECT_ORDER, {}},
      {{}, nullptr, &region, ZQYRA_KMT_PARAM_DETECT_REGION, {}}};
  auto set = PARAMETER_SET(multi_params, MULTIPLE_ALG_PARAMS);
  set.param_num = 6;
  EXPECT_EQ(send(set), -2);
  set.params = entries;
  // The last of the six entries succeeds, so the answer is 0 in spite of the failure in between.
  EXPECT_EQ(send(set), 0);
  EXPECT_EQ(detector.commands,
            (Types{ZQYRA_ALG_CMD_REGION_FILTER, ZQYRA_ALG_CMD_GET_REBUILD_INFO, ZQYRA_ALG_CMD_SET_RECTS}));
  // The list now ends with the entry that fails, and its -1 becomes the answer.
  set.param_num = 4;
  EXPECT_EQ(send(set), -1);
}

TEST_F(Params, ImageInformationHasAPlaceForEachCameraUntilItIsDisabled) {
  start();
  zqyra_kmt_image_info_t info{};
  auto set = PARAMETER_SET(set_image_info, IMAGE_INFO);
  set.pimage = &info;
  // The set points to info, so changing the camera there is enough. Four cameras have a place;
  // sending camera 2 again uses the one it has, and the fifth camera is refused.
  for (const uint32_t camera : {1, 2, 3, 4, 2, 5})
    EXPECT_EQ((info.image_info.camera_id = camera, send(set)), camera < 5 ? 0 : -2);
  process(picture(2, 0));
  for (const int32_t camera : {2, 3}) EXPECT_EQ(disableCamera(camera), 0);
  // Two cameras were disabled, so two new ones fit and the third does not.
  for (const uint32_t camera : {5, 6, 7})
    EXPECT_EQ((info.image_info.camera_id = camera, send(set)), camera < 7 ? 0 : -2);
}

TEST_F(Params, TheLastTypeMapThatLoadsHoldsForAll) {
  create();
  auto set = PARAMETER_SET(obj_convert, OBJ_CONVERT_FUNC);
  set.pro_app_type = "KMT";
  // Writes a map with a single pair and sends it. The answer is 0 even when the map does not load;
  // the function pointers in the set tell the difference.
  const auto load = [&](int key, int appKey) {
    const std::string path = writeFile(
        "map.json", R"({"ObjTypeMap": [{"Key": )" + std::to_string(key) +
                        R"(, "Type": "t", "Label": "l", "Alias": [{"AppType": "KMT", "AppLabel": "a", "AppKey": )" +
                        std::to_string(appKey) + "}]}]}");
    set.obj_map_file = path.c_str();
    EXPECT_EQ(send(set), 0);
  };
  load(3, 65535);
  // Kept apart, because the next load writes these fields again.
  const zqyra_kmt_obj_convert_fn toAlg = set.app_to_alg, toApp = set.alg_to_app;
  // 65535 and 3 convert into each other. 3 is no application type of this map and gives 0, while
  // 65536, beyond 16 bits, comes back unchanged.
  EXPECT_EQ((Types{toAlg(nullptr, 65535), toApp(nullptr, 3), toAlg(nullptr, 3), toAlg(nullptr, 65536)}),
            (Types{3, 65535, 0, 65536}));
  // Replaces the whole map, so 65535 no longer converts, even through the functions taken from the
  // first load.
  load(4, 9);
  // 70000 does not fit into 16 bits. The load fails and clears the set's pointer, but the map from
  // 9 to 4 stays in force.
  load(5, 70000);
  EXPECT_EQ(set.app_to_alg, nullptr);
  // The map belongs to the library and not to the handle, so it outlives the destruction; the last
  // stop is what drops it.
  destroy();
  EXPECT_EQ((Types{toAlg(nullptr, 65535), toAlg(nullptr, 9)}), (Types{0, 4}));
  ASSERT_EQ(ZQYRA_KMT_UnInit(), 0);
  EXPECT_EQ(toAlg(nullptr, 9), 0u);
}

}  // namespace
