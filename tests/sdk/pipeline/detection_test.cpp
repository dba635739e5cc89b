// The detection algorithm over a detector that the tests script, and its filters.
#include <array>

#include "sdk/core/core.h"
#include "sdk/pipeline/detection/image_type.h"
#include "sdk/pipeline/detection/od_module.h"
#include "sdk/pipeline/detection/region_filter.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/fake_detector.h"

namespace pipeline_test {
namespace {

using Result = zqyra_sdk_od_yra_cnn_result_s;

// The box has the point as its centre and spans twice half, so the default is 20 by 20. The casts
// are needed because int16_t arithmetic yields int, which braces refuse to narrow.
zqyra_rect_tag around(int16_t x, int16_t y, int16_t half = 10) {
  return {{static_cast<int16_t>(x - half), static_cast<int16_t>(y - half)},
          {static_cast<int16_t>(x + half), static_cast<int16_t>(y + half)}};
}

// One region of four corners, running round the square from (from, from). Callers pass its address
// to a table, so the returned list has to be kept in a variable.
zqyra_kmt_region_list_t square(int16_t from, int16_t to) {
  return {1, {{4, {{from, from}, {to, from}, {to, to}, {from, to}}}}};
}

TEST(Regions, PointsOnEdgesFollowTheEvenOddRule) {
  // Points on an edge belong to one side only: (5, 5) on the slanted edge counts as inside, (0, 5)
  // on the left edge as outside.
  zqyra_kmt_polygon_t triangle{3, {{0, 0}, {10, 0}, {0, 10}}};
  const std::pair<zqyra_point_tag, int> cases[] = {{{2, 2}, 1}, {{8, 8}, 0}, {{5, 5}, 1}, {{0, 5}, 0}};
  for (const auto &[point, inside] : cases) EXPECT_EQ(ZQYRA_SDK_PtInPolygon(&triangle, &point), inside) << point.x;
  // A count of 0 or less gives no polygon. INT32_MAX must be cut to what the struct holds; the
  // points after the third are zero, so they repeat the corner (0, 0) and (2, 2) stays inside.
  for (int32_t count : {0, -1, INT32_MAX}) {
    triangle.point_num = count;
    EXPECT_EQ(ZQYRA_SDK_PtInPolygon(&triangle, &cases[0].first), count > 0);
  }
}

TEST(Regions, TheLastEntryForTheTypeDecides) {
  zqyra_kmt_region_list_t large = square(-50, 100), small = square(40, 60), none{};
  // All four entries are in use. The entry for type 0 serves every object type until a later entry
  // matches; that one then replaces it as a whole, its detect and mask regions together.
  zqyra_sdk_region_table_s table{0, 4, {}};
  const auto set = [&](int i, uint32_t type, zqyra_kmt_region_list_t *detect, zqyra_kmt_region_list_t *mask) {
    table.entries[i].filter_type = type;
    table.entries[i].region_detect = detect;
    table.entries[i].region_mask = mask;
  };
  set(0, 0, &large, &small);
  set(1, 17, nullptr, &small);
  set(2, 70000, &none, &none);
  set(3, 5, &small, nullptr);
  // Object types are translated first: 3 finds the entry for 17 and 13 the one for 5, while 5 and
  // 205 fall back to the entry for 0. For type 1, 20 is accepted, 50 is masked and 200 is beyond
  // the large square. Type 3 passes at 200 because its entry has no detect region, and 70000
  // passes at 0 because empty lists restrict nothing.
  const struct {
    uint32_t type;
    int16_t x;
    int outside;
  } cases[] = {{1, 20, 0},    {1, 50, 1}, {1, 200, 1}, {1, 0, 1},   {3, 200, 0}, {3, 50, 1},
               {70000, 0, 0}, {5, 20, 0}, {13, 20, 1}, {13, 50, 0}, {205, 20, 0}};
  for (const auto &row : cases) {
    // The y of 50 lies within both squares, so x alone decides.
    const zqyra_rect_tag box = around(row.x, 50);
    EXPECT_EQ(ZQYRA_SDK_RegionFilterByType(&table, &box, row.type), row.outside) << row.type << " at " << row.x;
  }
}

// Calls the algorithm as a link would.
class Detection : public testing::Test {
 protected:
  // The descriptor has to be filled before ModuleInit can be called through it. Creation is left
  // to the tests, which change info first.
  Detection() {
    ZQYRA_SDK_Init();
    ZQYRA_SDK_Init_OD_YRA_CNN_Desc(&alg);
    EXPECT_EQ(alg.ModuleInit(), 0);
    info.modelPath = "model";
    info.platformConfig.batch_size = 2;
  }
  // The handle is null if a test made no instance or has deleted it, and Delete is then skipped.
  // The fake's counts are read after DeInit, so a detector or a start left over by a test fails
  // that test.
  ~Detection() override {
    releaseAll();
    EXPECT_EQ(handle ? alg.Delete(handle) : 0, 0);
    EXPECT_EQ(alg.DeInit(), 0);
    EXPECT_EQ(detector.alive + detector.starts, 0);
    EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  }

  int create() { return alg.Create(&handle, &info); }

  // A frame with the picture, which is of that algorithm image type.
  Frame &addFrame(uint32_t imageType = 0) {
    // The position also becomes the picture's index, by which the find callbacks tell pictures
    // apart. There are 16 frames and 16 pictures, so no more can be added until releaseAll.
    const uint32_t i = list.numBufs;
    pictures[i].index = i;
    // The two numberings differ: algorithm type 1 is picture type 3, and algorithm type 3 is
    // picture type 1 with light set. A value above 3 would read past the array.
    pictures[i].image_type = std::array<uint8_t, 4>{0, 3, 2, 1}[imageType];
    pictures[i].light = imageType == 3;
    // Slots 1 and 2 are left for what a test adds, and slot 3 is for the result.
    frames[i].numData = 4;
    frames[i].data[0] = {ZQYRA_SDK_DATA_FRAME_V2, 0, &pictures[i], nullptr, nullptr};
    yra::pipeline::append(list, &frames[i]);
    return frames[i];
  }
  // The 3 is the slot the result is put in, and result() reads the same one.
  int process() { return alg.Process(handle, 3, &list, nullptr); }
  // Null if the frame got no result, so types() may be called only for frames that were served.
  const Result *result(uint32_t i) { return static_cast<Result *>(frames[i].data[3].pData); }
  Ids types(uint32_t i) {
    Ids found;
    for (uint32_t k = 0; k < result(i)->count; ++k) found.push_back(result(i)->objects[k].type);
    return found;
  }
  // Numbering starts again at 0 afterwards, so the next addFrame reuses frames[0].
  void releaseAll() {
    for (Frame *frame : list) yra::pipeline::releaseData(*frame), yra::pipeline::clearFrame(*frame);
    list.numBufs = 0;
  }
  int control(uint32_t cmd, void *param) {
    zqyra_sdk_alg_od_control_s record{sizeof record, ZQYRA_SDK_OD_CONTROL_COMMAND, cmd, 0, param};
    return alg.Control(handle, &record);
  }

  LogCapture log;
  FakeDetector detector;
  zqyra_sdk_alg_desc_s alg{};
  zqyra_sdk_od_yra_cnn_create_s info{};
  void *handle = nullptr;
  // The list and data[0] hold pointers into this vector and the pictures, so the vector must not
  // grow.
  std::vector<Frame> frames{16};
  zqvis_pic_v2_tag pictures[16] = {};
  FrameList list{};
};

TEST_F(Detection, TheDetectorIsToldModelAndScene) {
  // The detector is told 100, the upper limit, instead of 250.
  info.maxDetNum = 250;
  // Image type 1 reaches the detector as imagelight 3, the same translation that addFrame makes
  // for pictures.
  info.imageType = info.sceneValid = 1;
  info.sceneType = 26, info.funcType = 3, info.subScene = 4, info.skipFrames = 2;
  detector.onCreate = [](const zqyra_od_algorithm_info_t &told) {
    EXPECT_STREQ(told.weight_path, "model");
    EXPECT_EQ((Ids{told.max_det_num, told.platform_config_ptr->batch_size, told.scene->scene, told.scene->func,
                   told.scene->sub_scene, told.scene->imagelight}),
              (Ids{100, 2, 26, 3, 4, 3}));
    return 0;
  };
  Ids commands;
  // Creation sends a single command, 1037, and succeeds although the detector answers it with -2.
  detector.onControl = [&](uint32_t cmd, void *) { return commands.push_back(cmd), -2; };
  ASSERT_EQ(create(), 0);
  EXPECT_EQ(commands, Ids{1037});
  EXPECT_STREQ(info.name, "od_cnn_0");
}

TEST_F(Detection, EveryPictureOfABatchKeepsItsOwnOutlinesThoughOneFails) {
  info.outputInstanceSeg = 1;
  ASSERT_EQ(create(), 0);
  detector.find = [](const zqvis_pic_v2_tag &picture, FakeDetector::Objects &out) {
    // x tells the picture and y the object: the last object of picture 5 has its lower right
    // corner at (510, 109). An outline buffer shared between pictures would show another picture's
    // x.
    for (int i = 0; i < 100; ++i) out.add(around(100 * picture.index, i), 1, 0.9f);
    return picture.index == 2 ? -15 : 0;
  };
  for (int i = 0; i < 16; ++i) addFrame();  // more than the record asks results for
  // The failure of picture 2 is returned, yet the frames before and after it are still filled.
  EXPECT_EQ(process(), -15);
  for (uint32_t i = 0; i < 16; ++i) {
    ASSERT_EQ(result(i)->count, i == 2 ? 0u : 100u);
    // The failed frame has a result with no objects, so there is no objects[99] to look at.
    if (i == 2) continue;
    const auto *const outline = static_cast<zqyra_alg_polygon_attr_t *>(result(i)->objects[99].attrs->attrs[0]);
    EXPECT_EQ(outline->polygon->points[2].x, static_cast<int>(100 * i + 10));
    EXPECT_EQ(outline->polygon->points[2].y, 109);
  }
}

TEST_F(Detection, ObjectsAreFilteredByScoreSizeAndRegion) {
  // The threshold is in percent and both limits are inclusive: 0.49 is dropped and 0.5 kept, a
  // width of 20 kept and 18 dropped. Type 6 is exempt from the minimum size, as its box of 2 by 2
  // stays.
  info.confThreshold = 50, info.minWidth = info.minHeight = 20, info.saveOutRegionObj = 1;
  ASSERT_EQ(create(), 0);
  detector.find = [](const zqvis_pic_v2_tag &, FakeDetector::Objects &out) {
    out.add(around(50, 50), 1, 0.49f);
    out.add(around(50, 50), 2, 0.5f);
    out.add(around(50, 50, 9), 3, 1);
    out.add(around(50, 50, 1), 6, 1);
    out.add(around(500, 50), 4, 1);
    return 0;
  };
  zqyra_kmt_region_list_t area = square(0, 100);
  zqyra_sdk_region_table_s table{0, 1, {}};
  // The filter type stays 0, so the area applies to all the objects.
  table.entries[0].region_detect = &area;
  zqyra_opu_alg_comm_s common{};
  common.mode = ZQYRA_OPU_FRAME_MODE_PICTURE;
  for (int i = 0; i < 2; ++i) addFrame().data[1] = {ZQYRA_SDK_DATA_REGION_FILTER, 0, &table, nullptr, nullptr};
  // Picture mode is set for the second frame only, which shows that it overrides saveOutRegionObj:
  // type 4 at x 500 is kept and marked in frame 0 but dropped from frame 1.
  frames[1].data[2] = {ZQYRA_SDK_DATA_ALG_COMMON, 0, &common, nullptr, nullptr};
  ASSERT_EQ(process(), 0);
  EXPECT_EQ(types(0), (Ids{2, 6, 4}));
  EXPECT_EQ((Ids{result(0)->objects[1].outsideRegion, result(0)->objects[2].outsideRegion}), (Ids{0, 1}));
  EXPECT_EQ(types(1), (Ids{2, 6}));
  EXPECT_EQ(result(0)->objects[0].attrs, nullptr);
  EXPECT_FALSE(log.has("ERROR"));
}

TEST_F(Detection, TypesMayFollowTheDetectionModeAndOtherMetadataIsSorted) {
  info.detMode = info.outputInstanceSeg = 1;
  ASSERT_EQ(create(), 0);
  // The pair reaches the algorithm in two ways: as the whole metadata of the fifth object, which
  // fills boxPair, and as an extra member of the sixth object's attribute list, which is left out
  // with one warning.
  zqyra_alg_box_pair_t pair{0, ZQYRA_ALG_STRUCT_BOX_PAIR, {{1, 2, 3}, {4, 5, 6}}};
  detector.find = [&](const zqvis_pic_v2_tag &, FakeDetector::Objects &out) {
    for (int32_t mode : {7, 8, 9, 5}) out.add(around(50, 50), 77, 1).detmode = mode;
    out.add(around(50, 50), 77, 1).metadata = &pair;
    auto *const attributes = static_cast<zqyra_alg_attr_list_t *>(out.add(around(50, 50), 77, 1).metadata);
    attributes->attrs[attributes->count++] = &pair;
    return 0;
  };
  addFrame();
  ASSERT_EQ(process(), 0);
  // The reported 77 is ignored. Modes 7 and 8 give type 3, 9 gives 1, 5 gives 2, and the two
  // objects without a mode give 0.
  EXPECT_EQ(types(0), (Ids{3, 3, 1, 2, 0, 0}));
  EXPECT_EQ(result(0)->objects[4].boxPair[1][2], 6u);
  EXPECT_EQ(result(0)->objects[5].attrs->count, 1u);
  EXPECT_EQ(log.count("[ZQYRA_OPU] WARN  (ZQYRA_SDK_ALG_OD_YRA_CNN_V1_GetMetadata"), 1);
}

TEST_F(Detection, AFrameOfAnotherImageTypeIsServedByItsAlternateOrNotAtAll) {
  info.imageType = 2, info.usePicExt = 1;
  ASSERT_EQ(create(), 0);
  detector.find = [](const zqvis_pic_v2_tag &picture, FakeDetector::Objects &out) {
    return out.add(around(50, 50), picture.index, 1), 0;
  };
  for (uint32_t type : {0, 3, 2, 2}) addFrame(type);
  // Frame 0 is of the wrong type but has a type 2 picture as its alternate, and the found type 2
  // proves that this picture was searched. Frame 1 has no alternate, and frame 3 no longer carries
  // a V2 frame. Neither makes process() fail.
  pictures[0].pic_ext = &pictures[2];
  frames[3].data[0].type = ZQYRA_SDK_DATA_FRAME;
  EXPECT_EQ(alg.Process(handle, 32, &list, nullptr), -1);
  ASSERT_EQ(process(), 0);
  EXPECT_EQ(types(0), Ids{2});
  EXPECT_TRUE(!result(1) && result(2) && !result(3));
}

// Whether the detector has a picture that an earlier algorithm added, or the frame's alternate.
TEST_F(Detection, ObjectsAreInTheFramesCoordinatesWhateverPictureTheyWereFoundIn) {
  info.usePicExt = info.outputInstanceSeg = 1;
  ASSERT_EQ(create(), 0);
  detector.find = [](const zqvis_pic_v2_tag &picture, FakeDetector::Objects &out) {
    out.add({{100, 90}, {300, 239}}, picture.index, 1);
    return out.add(around(20, 20), picture.index, 1), 0;
  };
  // The area is in frame coordinates. The first box is centred on (400, 247) after scaling and
  // lies inside; unscaled, its centre (200, 164) would be outside. The second box is centred on
  // (40, 30) and is dropped.
  zqyra_kmt_region_list_t area{1, {{4, {{380, 220}, {420, 220}, {420, 270}, {380, 270}}}}};
  zqyra_sdk_region_table_s table{0, 1, {}};
  table.entries[0].region_detect = &area;
  zqvis_pic_v2_tag smaller{};
  smaller.index = 7;
  smaller.image_info.width = 320;
  smaller.image_info.height = 240;
  for (const uint32_t type : {0, 1}) {
    addFrame(type).data[2] = {ZQYRA_SDK_DATA_REGION_FILTER, 0, &table, nullptr, nullptr};
    pictures[type].image_info.width = 640;
    pictures[type].image_info.height = 360;
  }
  frames[0].data[1] = {ZQYRA_SDK_DATA_FRAME_V2, 0, &smaller, nullptr, nullptr};
  pictures[1].pic_ext = &smaller;
  ASSERT_EQ(process(), 0);
  for (const uint32_t i : {0, 1}) {
    ASSERT_EQ(types(i), Ids{7});
    const auto &object = result(i)->objects[0];
    const auto &outline = *static_cast<zqyra_alg_polygon_attr_t *>(object.attrs->attrs[0]);
    // From 320 by 240 to 640 by 360, x doubles and y grows by 1.5, so 90 becomes 135 and 239
    // becomes 358.5, rounded to 359. The box, the outline's box and its opposite corners must
    // agree.
    for (const zqyra_rect_tag &rect :
         {object.rect, outline.rect, {outline.polygon->points[0], outline.polygon->points[2]}})
      EXPECT_EQ((std::array<int, 4>{rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y}), (std::array{200, 135, 600, 359}));
  }
}

TEST_F(Detection, SeveralDetectorsAreMadeAllOrNone) {
  info.multiImageType = 0b0101, info.outputInstanceSeg = 1;
  // Bits 0 and 2 ask for detectors of types 0 and 2. When type 2 fails, the one for type 0 exists
  // already and must be taken down again.
  for (uint32_t failing : {0, 2}) {
    detector.onCreate = [=](const zqyra_od_algorithm_info_t &told) { return told.image_type == failing ? -15 : 0; };
    EXPECT_EQ(create(), -1);
    EXPECT_EQ(detector.alive, 0);
  }
  detector.onCreate = nullptr;
  ASSERT_EQ(create(), 0);
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_RESTART, &info), 0);  // No frame has chosen a detector yet.
  // One was made before type 2 failed and two by the successful create, so the restart made none.
  EXPECT_EQ(detector.created, 3);
  for (uint32_t type : {2, 1, 0}) addFrame(type);
  EXPECT_EQ(process(), -1);
  EXPECT_TRUE(result(0) && !result(1) && result(2));

  Ids flushed;
  detector.onControl = [&](uint32_t, void *param) {
    return flushed.push_back(static_cast<zqyra_alg_flush_t *>(param)->channel_id), 0;
  };
  // The record is just three words, its size of 12 bytes, the kind and the channel, and the flush
  // goes to both detectors.
  Ids shortRecord{12, ZQYRA_SDK_OD_CONTROL_FLUSH, 7};
  EXPECT_EQ(alg.Control(handle, shortRecord.data()), 0);
  EXPECT_EQ(flushed, (Ids{7, 7}));
}

TEST_F(Detection, AFailedRestartCanBeRepeated) {
  // With one detector allowed at a time, a restart has to delete the old one before it makes the
  // new one. An invalid image type is refused before that, so the old detector survives.
  detector.maxAlive = 1;
  ASSERT_EQ(create(), 0);
  info.imageType = 4;
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_RESTART, &info), -1);
  EXPECT_EQ(detector.alive, 1);
  info.imageType = 1;
  detector.onCreate = [](auto &) { return -1; };
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_RESTART, &info), -1);
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_FLUSH_DATA, nullptr), -1);
  addFrame(0);
  // Without a detector the frame still gets a result, an empty one, and the error is returned.
  EXPECT_EQ(process(), -2);
  EXPECT_EQ(result(0)->count, 0u);
  releaseAll();

  detector.onCreate = nullptr;
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_RESTART, &info), 0);
  zqyra_alg_scene_t scene{};
  scene.sub_scene = 9;
  detector.onControl = [&](uint32_t, void *param) {
    auto &answer = *static_cast<zqyra_sdk_od_rebuild_s *>(param);
    answer.scene = &scene;
    answer.rebuild_flag = 2;
    return 0;
  };
  zqyra_sdk_od_rebuild_s rebuild{};
  EXPECT_EQ(control(ZQYRA_SDK_OD_CMD_REBUILD, &rebuild), 0);
  addFrame(1);
  EXPECT_EQ(process(), 0);
  EXPECT_EQ((Ids{result(0)->imageType, result(0)->subScene}), (Ids{1, 9}));
  // Create, the successful restart and the rebuild made one each; the failed restarts do not
  // count.
  EXPECT_EQ(detector.created, 3);
}

TEST_F(Detection, CommandsBecomeTheDetectors) {
  ASSERT_EQ(create(), 0);
  uint32_t sent = 0;
  detector.onControl = [&](uint32_t cmd, void *) { return sent = cmd, -9; };
  // A 0 in becomes means that nothing is sent and the answer is 0. Otherwise the detector's -9
  // comes back. Without a payload, commands 2 and 9 still return -9, while 4 and 8 are refused
  // with different codes.
  const struct {
    uint32_t cmd, becomes;
    int withoutPayload;
  } cases[] = {{1, 1034, 0}, {2, 7, -9},   {3, 0, 0},     {4, 26, -1},   {5, 1037, 0},
               {6, 1025, 0}, {7, 1024, 0}, {8, 1033, -2}, {9, 1027, -9}, {10, 0, 0}};
  for (const auto &row : cases) {
    uint64_t payload[16] = {};
    sent = 0;
    EXPECT_EQ(control(row.cmd, payload), row.becomes ? -9 : 0) << row.cmd;
    EXPECT_EQ(sent, row.becomes);
    EXPECT_EQ(control(row.cmd, nullptr), row.withoutPayload) << row.cmd;
  }
}

TEST_F(Detection, AFrameWaitsForAResultAndResultsOutliveTheirInstance) {
  ASSERT_EQ(create(), 0);
  // Sixteen results use up the instance's supply, so the next Process has to wait.
  for (int i = 0; i < 16; ++i) addFrame();
  ASSERT_EQ(process(), 0);
  Frame late = frames[0];
  FrameList alone = yra::pipeline::listOf(&late);
  std::thread waiter([&] { alg.Process(handle, 3, &alone, nullptr); });
  // An ASSERT would leave the test with the thread still joinable, and destroying it would end the
  // program. The log line shows that the wait has begun before results are released.
  EXPECT_TRUE(eventually([&] { return log.has("ODResultQue is empty!"); }));
  releaseAll();
  waiter.join();
  // The late frame still holds its result here and gives it back after the instance is gone. The
  // exchange keeps the destructor from deleting twice.
  EXPECT_EQ(alg.Delete(std::exchange(handle, nullptr)), 0);
  EXPECT_EQ(detector.alive, 0);
  yra::pipeline::releaseData(late);
}

TEST_F(Detection, AFailedStartDoesNotCount) {
  ASSERT_EQ(alg.DeInit(), 0);
  detector.initStatus = -4;
  EXPECT_EQ(alg.ModuleInit(), -4);
  // A second attempt must reach the detector again rather than pass as already started. The last
  // one succeeds, which balances the DeInit in the destructor.
  EXPECT_EQ(alg.ModuleInit(), -4);
  detector.initStatus = 0;
  EXPECT_EQ(alg.ModuleInit(), 0);
}

class DetectionInALink : public Pipeline, public testing::WithParamInterface<uint32_t> {};

TEST_P(DetectionInALink, AppendsItsResultAndAllocatesNothing) {
  FakeDetector detector;
  detector.find = [](const zqvis_pic_v2_tag &, FakeDetector::Objects &out) { return out.add(around(50, 50), 1, 1), 0; };
  zqyra_sdk_alg_desc_s desc{};
  desc.algId = 4;
  ZQYRA_SDK_Init_OD_YRA_CNN_Desc(&desc);
  ASSERT_EQ(attach(desc, {kSingle, 0, GetParam(), ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}}), 0);
  zqyra_sdk_od_yra_cnn_create_s info{};
  info.outputInstanceSeg = 1;
  zqyra_sdk_chl_info_s chl = request({{4, 0}});
  chl.req[0].param = &info;
  ASSERT_EQ(container->Addchannel(container, &chl), 0);
  const zqyra_utils_log_write_fn silence = [](uint32_t, uint32_t, const char *, va_list) { return 0; };
  ZQYRA_SDK_Utils_LogRegister(&silence);  // The capture allocates.

  // Atomic because frames come out on a link's thread while the test polls.
  std::atomic<int> outlined{0};
  onOutput = [&](Frame &frame) {
    const auto *const result = static_cast<Result *>(yra::pipeline::findData(frame, ZQYRA_SDK_DATA_OD_YRA_CNN));
    outlined += frame.data[0].type == ZQYRA_SDK_DATA_FRAME_V2 && result && result->objects[0].attrs;
  };
  zqvis_pic_v2_tag picture{};
  auto group = frames(Ids(100, 0));
  for (auto &frame : group) frame.data[0] = {ZQYRA_SDK_DATA_FRAME_V2, 0, &picture};
  // Counted after all setup and compared once the hundredth frame is out, so allocations on the
  // links' threads are included.
  const int before = allocationCount();
  ASSERT_EQ(put(group), 0);
  ASSERT_TRUE(eventually([&] { return outlined == 100; }));
  EXPECT_EQ(allocationCount(), before);
  // The detector is local to this test, so the links that use it have to go before it does.
  destroy();
}

INSTANTIATE_TEST_SUITE_P(RunModes, DetectionInALink, testing::Values(0, kMultiCam, kDiffInout));

}  // namespace
}  // namespace pipeline_test
