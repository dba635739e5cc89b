// What the handle hands to the algorithms beyond the detector, and what it makes of their outputs.
#include <cstring>

#include "sdk/handle/params/camera_request.h"
#include "tests/sdk/handle/application.h"

namespace {

using namespace yra::opu;

using Words = std::vector<uint32_t>;
using Object = zqyra_kmt_obj_info_t;

// The list only points to the caller's array, so the array has to live as long as the list is in
// use. It can still be changed between frames, which several tests rely on.
template <class T, size_t N>
RecordList<T> listOf(T (&records)[N]) {
  return {0, N, records};
}

// Reads a block as 32-bit words, so index 2 is the word at byte 8, just behind a leading 8-byte
// pointer.
uint32_t wordOf(const void *block, int index) {
  return static_cast<const uint32_t *>(block)[index];
}

// Gives the first entry of that type, or null if the frame has none. T is not checked against the
// type, so the caller has to name the matching one.
template <class T>
const T *entryOf(const zqyra_sdk_metabuf_s &frame, uint32_t type) {
  for (uint32_t i = 0; i < frame.numData; ++i)
    if (frame.data[i].type == type) return static_cast<const T *>(frame.data[i].pData);
  return nullptr;
}

class Analysis : public Application {
 protected:
  // Notes every command, but flushes and news of the video, as {algorithm, size, type, command}.
  void recordCommands() {
    // The scene analysis gets a fifth word, the sub-command, because many of its commands can be
    // told apart only with it. Entries of the other algorithms have four.
    algorithms.onControl = [this](uint32_t id, const AlgControl &control) {
      if (control.size == 12 || control.cmd == 1025 || control.cmd == 14) return;
      commands.push_back({id, control.size, control.type, control.cmd});
      if (id == OPU_ALGID_TBA) commands.back().push_back(control.subCmd);
    };
  }

  std::vector<Words> commands;
};

// Sends each kind of set to the scene analysis and compares size, command and sub-command of what
// arrives. The first set also makes the instance for camera 0, and the later ones must go to that
// same one, so the number alive stays 1.
TEST_F(Analysis, SetsReachTheSceneAnalysisInTheirOwnForm) {
  pipeline = perCamera("TBA");
  algs = R"({"alg_name": "tba", "use_heatmap": 1})";
  start();
  recordCommands();
  zqyra_kmt_calibration_t block{};
  const Picture baseMap = picture(0, 0);
  auto query = PARAMETER_SET(rt_obj_in_region, RT_OBJ_IN_REGION);
  // No instance exists yet that could answer, and the query returns 1. The same query is sent
  // again further down, where it returns 0 and arrives as a command.
  EXPECT_EQ(send(query), 1);

  // Takes the set by value, so filling it leaves the caller's object alone. Unless exactly one
  // command arrived, the result is empty and matches no expectation, so a lost command fails just
  // like a doubled one.
  const auto sent = [&](auto set, auto fill) {
    fill(set);
    commands.clear();
    EXPECT_EQ(send(set), 0) << std::hex << set.head.AlgType;
    EXPECT_EQ(algorithms.alive[OPU_ALGID_TBA], 1);
    return commands.size() == 1 ? Words{commands[0][1], commands[0][3], commands[0][4]} : Words{};
  };
  const auto asItIs = [](auto &) {};
  const auto withBlock = [&](auto &set) { set.block = &block; };
  EXPECT_EQ(sent(PARAMETER_SET(camera_block, CALIBRATE), withBlock), (Words{0, 1024, 8}));
  EXPECT_EQ(sent(PARAMETER_SET(test_calibrate, TEST_CALIBRATE), asItIs), (Words{0, 0, 10}));
  EXPECT_EQ(sent(PARAMETER_SET(heatmap_output, HEATMAP_OUTPUT), asItIs), (Words{0, 1027, 11}));
  EXPECT_EQ(sent(PARAMETER_SET(active_db, ACTIVE_DB), [&](auto &set) { set.db_info = &block, set.db_num = 1; }),
            (Words{32, 1051, 29}));
  EXPECT_EQ(sent(PARAMETER_SET(camera_block, QBIC_HANDLE), withBlock), (Words{32, 1045, 0}));
  EXPECT_EQ(sent(PARAMETER_SET(base_map, BASE_MAP_INFO), [&](auto &set) { set.pic = &baseMap; }), (Words{0, 1043, 23}));
  EXPECT_EQ(sent(PARAMETER_SET(sot_obj_id, SOT_OBJ_ID), asItIs), (Words{0, 28, 22}));
  EXPECT_EQ(sent(PARAMETER_SET(calibrate_rect, CALIBRATE_RECT), [&](auto &set) { set.pcalibrate_rect = &block; }),
            (Words{0, 1038, 19}));
  EXPECT_EQ(sent(PARAMETER_SET(verify_calibrate_rect, VERIFY_CALIBRATE_RECT), asItIs), (Words{0, 1039, 20}));
  EXPECT_EQ(sent(query, asItIs), (Words{0, 1040, 21}));
  EXPECT_EQ(sent(PARAMETER_SET(preset_info, PRESET_INFO), asItIs), (Words{0, 1042, 24}));
  EXPECT_EQ(sent(PARAMETER_SET(accurate_mode, ACCURATE_MODE), asItIs), (Words{32, 0, 25}));
  EXPECT_EQ(sent(PARAMETER_SET(camera_block, FEATURE_EXTRACT_HANDLE), withBlock), (Words{32, 1049, 28}));

  // Camera 0 already has its instance, so the set has to name camera 1 to need a new one. Its
  // refused creation must come back as -1.
  algorithms.refuseCreations = 1;
  auto mode = PARAMETER_SET(accurate_mode, ACCURATE_MODE);
  mode.camera_id = 1;
  EXPECT_EQ(send(mode), -1);
}

// Compares whole payloads word by word. In each expected row the first word is the algorithm's id
// and the rest is its payload, so a set that goes to two algorithms gives two rows.
TEST_F(Analysis, SetsReachTheOtherAlgorithmsInTheirOwnForm) {
  // The bytes of each one's payload, in words.
  const std::map<uint32_t, uint32_t> sizes = {{OPU_ALGID_FAOA, 6},       {OPU_ALGID_OT_YRA_CNN, 8},
                                              {OPU_ALGID_OD_CNN_MOV, 8}, {OPU_ALGID_MOTION_DETECTION, 8},
                                              {OPU_ALGID_RVFUSION, 8},   {OPU_ALGID_OBJECT_MEASURE, 4}};
  pipeline = shared("MOTION_DETECTION");
  for (const char *const name : {"FAOA", "OT_YRA_CNN", "OD_CNN_MOV", "RVFUSION", "OBJECT_MEASURE"})
    pipeline += "," + perCamera(name);
  start();
  // The first frame makes the instances for camera 0; without them the sets would be kept back and
  // no payload would arrive.
  process(picture(0, 0));

  Words settings;  // what the payload points to
  algorithms.onControl = [&](uint32_t id, const AlgControl &control) {
    commands.push_back({id});
    for (uint32_t i = 0; i < sizes.at(id); ++i) commands.back().push_back(wordOf(&control, i));
    // Position of the pointer in the noted row, counted with the id in front. It takes up two
    // words there, so it is put together with memcpy.
    const uint32_t at = sizes.at(id) == 8 ? 5 : 3;
    const uint32_t *block;
    memcpy(&block, &commands.back()[at], sizeof block);
    // The block is copied during the call, while it is sure to exist. 588 words are 2352 bytes,
    // the size that the block states in its own first word.
    if (id == OPU_ALGID_FAOA && commands.back()[1] != 0) settings.assign(block, block + 588);
    if (id == OPU_ALGID_OT_YRA_CNN || id == OPU_ALGID_OD_CNN_MOV) settings.insert(settings.end(), block, block + 5);
    // Addresses of real blocks differ from run to run, so they are replaced by 0. If no settings
    // were copied, the two words stay, and the made-up pointers of this test can be compared.
    if (!settings.empty()) commands.back()[at] = commands.back()[at + 1] = 0;
  };
  const auto sent = [&](auto &set) {
    commands.clear();
    settings.clear();
    EXPECT_EQ(send(set), 0) << std::hex << set.head.AlgType;
    return commands;
  };
  using Payloads = std::vector<Words>;

  auto background = PARAMETER_SET(rebuild_background, REBUILD_BACKGROUND);
  EXPECT_EQ(sent(background), (Payloads{{7, 0, 0, 0, 0, 0, 0, 0, 0}, {3, 0, 0, 0, 0, 1, 0}}));

  auto fusion = PARAMETER_SET(rv_fusion, RV_FUSION);
  // A number that is never followed as a pointer. Its low half 9 and its high half 7 must arrive
  // as two neighbouring words, which shows that all 64 bits are passed on.
  fusion.value = reinterpret_cast<void *>(0x700000009);
  // The caller's commands 1, 3 and 4 reach the algorithm as 2, 1 and 3. Command 2 has no
  // counterpart and is answered with -2.
  for (const auto &[command, becomes] : {std::pair{1, 2u}, {3, 1}, {4, 3}}) {
    fusion.command = command;
    EXPECT_EQ(sent(fusion), (Payloads{{12, 32, 0, becomes, 0, 9, 7, 0, 0}}));
  }
  fusion.command = 2;
  EXPECT_EQ(send(fusion), -2);

  for (const uint32_t code : {0x3006, 0x3007}) {
    auto block = parameterSet<zqyra_kmt_camera_block_t>(code);
    block.block = reinterpret_cast<void *>(0x700000009);
    EXPECT_EQ(sent(block), (Payloads{{15, code, 0, 9, 7}}));
  }

  auto sensitivity = PARAMETER_SET(sensitivity, ALG_SENSITIVITY);
  sensitivity.value = 70;
  EXPECT_EQ(sent(sensitivity), (Payloads{{5, 0, 0, 1028, 0, 0, 0, 0, 0}, {6, 0, 0, 4, 0, 0, 0, 0, 0}}));
  // Two blocks of five words, one from each algorithm. Both carry the 70 in their third word but
  // differ in the second.
  EXPECT_EQ(settings, (Words{128, 1028, 70, 0, 0, 128, 0, 70, 0, 0}));

  auto list = PARAMETER_SET(multi_params, MULTIPLE_ALG_PARAMS);
  int32_t value = 79;
  zqyra_kmt_region_list_t detect = rectangle(1, 2, 3, 4), mask = rectangle(5, 6, 7, 8);
  zqyra_kmt_region_filter_t region{};
  region.region_detect = &detect;
  region.region_mask = &mask;
  zqyra_kmt_alg_param_t entry{{}, "ZQYRA_KMT_ALGID_FAOA", &value, ZQYRA_KMT_PARAM_SENSITIVITY, {}};
  list.params = &entry;
  list.param_num = 1;
  const Payloads toFaoa{{3, 1026, 0, 0, 0, 3, 0}};
  EXPECT_EQ(sent(list), toFaoa);
  // The sensitivity of 79 arrives as 7, where rounding to the nearest ten would have given 8.
  EXPECT_EQ((Words{settings[0], settings[2], settings[516], settings[517]}), (Words{2352, 0, 1, 7}));
  // The same list entry is used again for regions. Word 516, which was 1 with the sensitivity,
  // must be back to 0, so nothing is left over from the set before.
  entry.param = &region;
  entry.param_type = ZQYRA_KMT_PARAM_DETECT_REGION;
  EXPECT_EQ(sent(list), toFaoa);
  // Each point is one word with x in the low half and y in the high half: 0x20001 is the corner
  // (1, 2) of the detection area and 0x60005 the corner (5, 6) of the mask. The 4 in front of each
  // is its number of points.
  EXPECT_EQ((Words{settings[2], settings[4], settings[5], settings[35], settings[36], settings[37], settings[516]}),
            (Words{6, 4, 0x20001, 1, 4, 0x60005, 0}));
}

// Counts the living instances by id, where the first number belongs to id 1. With two cameras, an
// algorithm made per camera shows 2 and a shared one 1. Motion detection, id 7, shows 2 although
// it is listed as shared. Disabling camera 5 turns each 2 into 1 and leaves the rest alone.
TEST_F(Analysis, EachAlgorithmIsMadeForItsChannelOrItsCameraAndGoesWithIt) {
  pipeline = shared("MOTION_DETECTION");
  for (const char *const name : {"OD", "VPD", "VPR", "TR_KMT", "COMMON_VOTE", "CBIR_P"}) pipeline += "," + shared(name);
  for (const char *const name : {"OT", "FAOA", "OT_YRA_CNN", "OD_CNN_MOV", "TBA", "RVFUSION", "OBJECT_MEASURE"})
    pipeline += "," + perCamera(name);
  caps.max_channel_nr = 2;
  start();
  const auto instances = [&] {
    Words counts;
    for (uint32_t id = 1; id < OPU_ALGID_COUNT; ++id) counts.push_back(algorithms.alive[id]);
    return counts;
  };
  ASSERT_EQ(feed({picture(5, 0), picture(6, 0)}), 0);
  EXPECT_EQ(instances(), (Words{1, 2, 2, 0, 2, 2, 2, 2, 0, 1, 1, 2, 1, 1, 2, 1}));
  ASSERT_EQ(disableCamera(5), 0);
  EXPECT_EQ(instances(), (Words{1, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1, 1, 1}));

  // The second name is empty and must be left out of the handle's list, so "third" moves up to
  // index 1.
  zqyra_feature_version_t names[3] = {{{}, "first"}, {}, {{}, "third"}};
  algorithms.onControl = [&](uint32_t, const AlgControl &control) {
    *static_cast<zqyra_feature_version_array_t *>(control.param) = {128, names, 3, {}};
  };
  zqyra_kmt_handle_version_t version{};
  ASSERT_EQ(itf()->GetVersion(itf(), &version), 0);
  ASSERT_EQ(version.feature_version->entry_num, 2);
  EXPECT_STREQ(version.feature_version->entries[1].name, "third");
}

// The failed deletion is reported once, and the next call succeeds. With room for a single
// channel, camera 6 gets its object only if camera 5 has really given up its place.
TEST_F(Analysis, ACameraCanBeDisabledAgainAfterItsInstanceHasEndedBadly) {
  pipeline = perCamera("OD_YRA_CNN") + "," + shared("MOTION_DETECTION");
  caps.max_channel_nr = 1;
  start();
  process(picture(5, 0));
  algorithms.deletionStatus = -1;
  EXPECT_EQ(disableCamera(5), -1);
  EXPECT_EQ(disableCamera(5), 0);
  EXPECT_EQ(process(picture(6, 0)).obj_num, 1u);
}

// Both cameras have instances, and the flush names camera 6. Each algorithm must see it once, with
// that camera's number, and the detector must get a single flush although it has served both
// cameras.
TEST_F(Analysis, AFlushReachesTheInstancesOfItsCameraAlone) {
  pipeline = R"({"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN", "instMode": 1},)" + shared("MOTION_DETECTION") + "," +
             perCamera("OT_YRA_CNN");
  start();
  ASSERT_EQ(feed({picture(5, 0), picture(6, 0)}), 0);
  // recordCommands would not do here, because it leaves out the 12-byte controls by which flushes
  // arrive.
  algorithms.onControl = [&](uint32_t id, const AlgControl &control) {
    commands.push_back({id, control.size, control.type, control.cmd});
  };
  detector.commands.clear();
  auto set = PARAMETER_SET(flush_cache, FLUSH_ALG_CACHE);
  set.camera_id = 6;
  EXPECT_EQ(send(set), 0);
  EXPECT_EQ(commands, (std::vector<Words>{{OPU_ALGID_MOTION_DETECTION, 12, 1, 6}, {OPU_ALGID_OT_YRA_CNN, 12, 1, 6}}));
  EXPECT_EQ(detector.commands, Words{ZQYRA_ALG_CMD_FLUSH});
}

// Sets for a camera that has not sent a frame yet return 0 and are kept. With the first frame they
// reach the new instances, partly as commands and partly in the data for their creation.
TEST_F(Analysis, SetsForACameraWithoutInstancesWaitForItsFirstFrame) {
  pipeline = perCamera("OT_YRA_CNN") + "," + perCamera("TBA");
  algs = R"({"alg_name": "tba", "use_heatmap": 1})";
  start();
  recordCommands();
  TbaCreate made{};
  algorithms.onCreate = [&](uint32_t id, const CreateInfo &info) {
    if (id == OPU_ALGID_TBA) made = info.tba;
  };
  auto solution = PARAMETER_SET(solution_func, SOLUTION_FUNC_CONF);
  solution.solu_func = 0x1000;
  solution.enable = 1;
  // The comma puts the type into the set before the same set is sent, so three different solutions
  // are kept.
  for (const int32_t type : {1, 16, -1}) EXPECT_EQ((solution.func_type = type, send(solution)), 0);
  auto callback = PARAMETER_SET(trans_data_cb, TRANS_DATA_CALLBACK);
  callback.callback = [](void *, void *) { return 0; };
  EXPECT_EQ(send(callback), 0);
  auto heatMap = PARAMETER_SET(heatmap_output, HEATMAP_OUTPUT);
  heatMap.skip = 9;
  EXPECT_EQ(send(heatMap), 0);
  EXPECT_TRUE(commands.empty());

  process(picture(0, 0));
  // Although three solutions were set, each algorithm gets one command of type 5, followed by one
  // of type 6 for the callback. The heat map's skip of 9 causes no command of its own and is found
  // in the creation data instead.
  EXPECT_EQ(commands, (std::vector<Words>{{5, 24, 5, 0}, {8, 32, 5, 0, 0}, {5, 24, 6, 1039}, {8, 32, 6, 0, 0}}));
  EXPECT_EQ((Words{uint32_t(made.heatMapSkip), made.solutionsEnabled, uint32_t(made.attrTypes[0]), made.fps}),
            (Words{9, 2, 44, 25}));

  // A later set is not undone when the camera's size changes and the kept ones go out again.
  solution.func_type = 1;
  solution.enable = 0;
  EXPECT_EQ(send(solution), 0);
  // Replaced only after the set was sent, so the list holds just what goes out again with the
  // smaller picture. Word 4 of the parameter is the enable flag, and both algorithms must get the
  // later 0, not the 1 from before.
  Words enables;
  algorithms.onControl = [&](uint32_t, const AlgControl &control) {
    if (control.type == 5) enables.push_back(wordOf(control.param, 4));
  };
  Picture smaller = picture(0, 1);
  smaller.image_info.width = 640;
  process(smaller);
  EXPECT_EQ(enables, (Words{0, 0}));
}

// Gives five rules in one call and notes which ids reach each algorithm. Rule 3 goes to the scene
// analysis and rule 2 to the other; rules 1, 4 and 5 reach neither. The claimed 1000 functions of
// rule 3 do not keep it from being passed on.
TEST_F(Analysis, RulesAreSortedByTheirAlgorithm) {
  pipeline = perCamera("FAOA") + "," + perCamera("TBA");
  start();
  zqyra_kmt_rule_func_t line{292, 0x10001, {}, 0, 0, {}}, left{296, 0x10003, {}, 0x800, 0, {}},
      foreign{64, 0x20001, {}, 0, 0, {}};
  const auto rule = [](uint32_t id, uint32_t base, zqyra_kmt_rule_func_t *function, int32_t count = 1) {
    return zqyra_kmt_rule_t{224, id, base, 0, nullptr, count, {function}, 0, 3, 0, nullptr, {}};
  };
  Words toTba, toFaoa;
  algorithms.onControl = [&](uint32_t id, const AlgControl &control) {
    // The two lists are laid out differently. The scene analysis has the pointer to the rules
    // first and their number in word 2; the other has the number in word 0 and the pointer in the
    // second 8 bytes.
    const void *const list = id == OPU_ALGID_TBA ? control.param : reinterpret_cast<const FaoaControl &>(control).param;
    const auto *const rules = static_cast<const zqyra_kmt_rule_t *const *>(list)[id == OPU_ALGID_TBA ? 0 : 1];
    Words &ids = (id == OPU_ALGID_TBA ? toTba : toFaoa) = {};
    for (uint32_t i = 0; i < wordOf(list, id == OPU_ALGID_TBA ? 2 : 0); ++i) ids.push_back(rules[i].rule_id);
  };
  const zqyra_kmt_rule_t rules[] = {rule(1, 0, &foreign), rule(2, 1, &left), rule(3, 8, &line, 1000), rule(4, 2, &line),
                                    rule(5, 0, &line)};
  EXPECT_EQ(itf()->UpdateRuleInfo(itf(), 5, rules), 0);
  EXPECT_EQ(toTba, Words{3});
  EXPECT_EQ(toFaoa, Words{2});

  // Neither of these costs a place for camera 0.
  EXPECT_EQ(itf()->UpdateRuleInfo(itf(), 0, rules + 5), 0);
  // The only rule given belongs to neither algorithm. An empty list must still be sent, so that
  // rule 3 does not stay in force.
  EXPECT_EQ(itf()->UpdateRuleInfo(itf(), 1, rules), 0);
  EXPECT_EQ(toTba, Words{});
  EXPECT_EQ(algorithms.alive[OPU_ALGID_TBA], 1);
}

// Gives a frame more of everything than there is room for and compares what the algorithm sees: 3
// of 6 rules, 1 of 3 functions and 128 of 200 radar objects. The corner at x = 960 arrives as 512,
// on a scale where 1024 stands for a width of 1920.
TEST_F(Analysis, AFramesMessagesAreCopiedAndCutToTheirRoom) {
  pipeline = shared("OD_YRA_CNN") + "," + perCamera("RVFUSION") + "," + perCamera("TBA");
  caps.source_mode = ZQYRA_KMT_SOURCE_PICTURE;
  caps.max_channel_nr = 1;
  caps.max_rule_nr = 2;
  common += R"(, "extend_queue_len": 0)";
  start();
  zqyra_kmt_rule_shape_t shape{};
  // Only the third function is usable. The empty one and the one that claims 513 bytes are passed
  // over, so the copied rule has 0x10002 in first place.
  zqyra_kmt_rule_func_t empty{}, oversized{513, 0x10001, {}, 0, 0, {}}, good{sizeof good, 0x10002, {}, 0, 0, {}};
  // Each rule claims 99 functions but brings three. The copy counts what it really took over and
  // not the claim.
  std::vector<zqyra_kmt_rule_t> rules(6, {224, 9, 1, 0, &shape, 99, {&empty, &oversized, &good}, 0, 0, 0, nullptr, {}});
  rules[0].base_info_type = 2;
  rules[1].base_info = nullptr;
  const zqyra_kmt_rule_info_t ruleInfo{128, 0, rules.data(), 6};
  const std::vector<zqyra_kmt_radar_obj_t> echoes(200);
  const zqyra_kmt_radar_objs_t radarList{{}, 0, 200, echoes.data()};
  const zqyra_kmt_radar_info_t radar{{}, ZQYRA_KMT_RADAR_HAS_OBJECTS, 0, 0, {}, &radarList};
  const zqyra_kmt_ext_value_t value{0, 77, 0};
  const zqyra_kmt_ext_info_t ext{{}, &value};
  zqyra_kmt_region_list_t area = rectangle(0, 0, 960, 540);
  zqyra_kmt_region_filter_t region{};
  region.region_detect = &area;
  const zqyra_kmt_per_frame_cfg_t cfg{128, 2,    nullptr, &radar,    nullptr, 0, 0, &region,
                                      {},  &ext, {},      &ruleInfo, nullptr, 0, {}};

  Words seen;
  // The values are read out during the call because the frame's messages are only lent to the
  // algorithm for that time.
  algorithms.onFrame = [&](uint32_t, const zqyra_sdk_metabuf_s &frame) {
    const auto &given = *entryOf<zqyra_opu_alg_comm_s>(frame, ZQYRA_SDK_DATA_ALG_COMMON);
    const zqyra_kmt_rule_t &first = given.rule_cfg->rules[0];
    seen = {given.mode,
            given.rule_cfg->rule_num,
            uint32_t(first.function_num),
            first.function_info_ptr[0]->func_type,
            static_cast<const RadarData *>(given.radar)->count,
            uint32_t(given.ext_value),
            uint32_t(given.region_filter->region_detect->polygons[0].points[2].x)};
  };
  // More frames than the pools have records.
  for (uint32_t i = 0; i < 10; ++i) {
    Picture frame = picture(0, i);
    frame.per_frame_cfg = &cfg;
    process(frame);
  }
  EXPECT_EQ(seen, (Words{8, 3, 1, 0x10002, 128, 77, 512}));
}

// Objects that come along with the frame replace those of the detector, first as a detection list
// and then as a tracking result. Both bring more than the limit of 100, and three frames in a row
// must give the same cut list.
TEST_F(Analysis, ObjectsFoundElsewhereTakeTheDetectorsPlace) {
  caps.support_rel_coordinate = 1;
  caps.max_channel_nr = 1;
  common += R"(, "perframe_result_alg_mask": 48, "extend_queue_len": 0)";
  start();
  const std::vector<Object> objects(150, {216, 8, {{0, 0}, {512, 512}}, 17, 0, 50, 4, {}, 0, {}});
  const zqyra_kmt_alg_result_t other{0, 4, nullptr, 0},
      detections{0, ZQYRA_KMT_ALG_RESULT_DETECTION, objects.data(), 150};
  // The empty place and the entry of another type come first, so the search has to pass over both
  // to find the detections.
  const zqyra_kmt_alg_result_t *const list[] = {nullptr, &other, &detections};
  zqyra_kmt_per_frame_cfg_t cfg{};
  cfg.type = 2;
  cfg.alg_result = list;
  cfg.alg_result_num = 3;
  Picture frame = picture(0, 0);
  frame.per_frame_cfg = &cfg;
  const auto summary = [&] {
    const zqyra_kmt_result_t &result = process(frame);
    const Object &last = result.obj_ptr[result.obj_num - 1];
    return Words{result.obj_num, last.obj_id, last.type, last.state, uint32_t(last.conf), uint32_t(last.rect.lr.x)};
  };
  for (int i = 0; i < 3; ++i) EXPECT_EQ(summary(), (Words{100, 8, 17, 0, 50, 512}));

  // The tracks start 8 bytes behind the address given in ot_result, so the test builds that head
  // in front of them. One track more than 100 checks the cut.
  struct Block {
    uint64_t head;
    zqyra_kmt_tracked_obj_t tracks[101];
  };
  const auto block = std::make_unique<Block>();
  std::fill_n(block->tracks, 101, zqyra_kmt_tracked_obj_t{5, {{0, 0}, {256, 256}}, 25, 31, 3, 0, {}});
  cfg.alg_result = nullptr;
  cfg.ot_result = block.get();
  cfg.ot_num = 101;
  // The track's fields come back in the result's order: id 31, type 5, state 3 and confidence 25.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(summary(), (Words{100, 31, 5, 3, 25, 256}));
  // With type 1 the tracks that came along are not used, although still attached, and the
  // detector's single object is back.
  cfg.type = 1;
  EXPECT_EQ(summary()[0], 1u);
}

// Each algorithm reports one object, whose id is the algorithm's own.
class Outputs : public Analysis {
 protected:
  Outputs() {
    od->count = mov->count = 1;
    od->objects[0].obj_id = OPU_ALGID_OD;
    mov->objects[0].obj_id = OPU_ALGID_OD_CNN_MOV;
    track.id = OPU_ALGID_OT_YRA_CNN;
    track.type = 1;
    track.rect = {{0, 0}, {960, 540}};
    // The table holds pointers to the members below, so a test changes an algorithm's output by
    // changing the member, even between two frames. Lists that a test adds must live until its
    // last frame.
    algorithms.outputs = {{OPU_ALGID_OD, {kDataOd, od.get()}},
                          {OPU_ALGID_OD_CNN_MOV, {kDataOdMov, mov.get()}},
                          {OPU_ALGID_OT_YRA_CNN, {ZQYRA_SDK_DATA_OT_YRA_CNN, &tracks}},
                          {OPU_ALGID_TBA, {kDataTba, &tba}}};
  }

  // Starts the handle as its last step, so capabilities and further keys have to be set before the
  // call. It adds to common but replaces pipeline and algs.
  void startWithAlerts(const std::string &tbaKeys) {
    pipeline = perCamera("OT_YRA_CNN") + "," + perCamera("TBA");
    algs = R"({"alg_name": "tba", )" + tbaKeys + "}";
    common += R"(, "extend_queue_len": 0)";
    caps.max_channel_nr = 1;
    start();
  }

  // std::copy returns the end of what it wrote, and the distance from the start is the number of
  // objects. Null entries are counted too, which one test uses on purpose. All alerts point to the
  // same rule and the same three functions of the fixture.
  zqyra_kmt_alert_info_t alertOf(std::vector<Object *> objects) {
    zqyra_kmt_alert_info_t alert{};
    alert.obj_nr = std::copy(objects.begin(), objects.end(), alert.obj_info) - alert.obj_info;
    alert.rule_info = &rule;
    alert.function_num = 3;
    for (int i = 0; i < 3; ++i) alert.function_info_ptr[i] = &functions[i].head;
    return alert;
  }

  const std::unique_ptr<OdOutput> od = std::make_unique<OdOutput>();
  const std::unique_ptr<MovOutput> mov = std::make_unique<MovOutput>();
  Track track{};
  Track *trackPointers[1] = {&track};
  TrackList tracks = listOf(trackPointers);
  Object tbaTracks[1] = {{216, OPU_ALGID_TBA, {}, 8, 0, 0, 0, {}, 0, {}}};
  SceneAnalysisOutput tba{{}, nullptr, listOf(tbaTracks), nullptr, nullptr, nullptr};

  zqyra_kmt_rule_fence_t fence{268, {2, {}}, {3, {}}, {}};
  zqyra_kmt_rule_t rule{224, 12, ZQYRA_KMT_RULE_FENCE, 0, &fence, 0, {}, 0, 0, 0, nullptr, {}};
  RuleFuncInfo functions[3] = {};
  Object tracked{216, OPU_ALGID_OT_YRA_CNN, {{0, 0}, {512, 512}}, 2, 0, 90, 0, {}, 0, {}};
  Object stranger{216, 99, {{0, 0}, {256, 256}}, 2, 0, 90, 0, {}, 0, {}};
};

// Each row runs a new handle with several algorithms that offer an object, and the id tells whose
// was chosen. An expected 0 stands for the detector. The detector's own is_output wins over that
// of "od", and with a tracker in the pipeline the tracked object goes out for "od", unless the
// scene analysis is told to give its own.
TEST_F(Outputs, TheConfigurationChoosesWhoseObjectsGoOut) {
  const std::string all = shared("OD") + "," + shared("OD_YRA_CNN") + "," + perCamera("OD_CNN_MOV");
  const std::string allTracked = all + "," + perCamera("OT_YRA_CNN") + "," + perCamera("TBA");
  const struct {
    std::string pipeline, algs;
    int detectorIsOutput;
    uint32_t id;
  } cases[] = {{all, R"({"alg_name": "od", "is_output": 1})", 0, OPU_ALGID_OD},
               {all, R"({"alg_name": "od", "is_output": 1})", 1, 0},
               {all, R"({"alg_name": "od_cnn_mov", "is_output": 1})", 0, OPU_ALGID_OD_CNN_MOV},
               {allTracked, "", 1, 0},
               {allTracked, R"({"alg_name": "od", "is_output": 1})", 0, OPU_ALGID_OT_YRA_CNN},
               {allTracked, R"({"alg_name": "tba", "output_obj_from_tba": 1})", 0, OPU_ALGID_TBA},
               {allTracked, R"({"alg_name": "od_cnn_mov", "is_output_with_ot": 1})", 0, OPU_ALGID_OT_YRA_CNN}};
  for (const auto &row : cases) {
    pipeline = row.pipeline;
    algs = row.algs;
    detectorKeys = R"("is_output": )" + std::to_string(row.detectorIsOutput);
    start();
    const zqyra_kmt_result_t &result = process(picture(0, 0));
    ASSERT_EQ(result.obj_num, 1u) << algs;
    EXPECT_EQ(result.obj_ptr[0].obj_id, row.id) << algs;
    // Only the last row, with is_output_with_ot, hands the moving objects out beside the tracked
    // one, as a scene entry of type 49. The comparison of addresses picks out that row.
    ASSERT_EQ(result.scene_info_ptr != nullptr, &row == std::end(cases) - 1);
    if (result.scene_info_ptr) {
      const auto &moving = *reinterpret_cast<const zqyra_kmt_scene_objects_t *>(result.scene_info_ptr->entries[0]);
      EXPECT_EQ((Words{moving.head.type, moving.obj_num, moving.obj_ptr[0].obj_id}),
                (Words{49, 1, OPU_ALGID_OD_CNN_MOV}));
    }
    // The next row starts a new handle, so the one of this row has to go first.
    destroy();
  }
}

// The later algorithms name an object by its id, and what they found is attached to the tracked
// object in a fixed order of types. Output for an id that is not tracked, like plate 77, must
// leave no trace.
TEST_F(Outputs, LaterAlgorithmsAddAttributesByObjectId) {
  pipeline = perCamera("OT_YRA_CNN") + "," + shared("VPR") + "," + perCamera("RVFUSION") + "," + shared("TR_KMT") +
             "," + shared("COMMON_VOTE") + "," + perCamera("OBJECT_MEASURE") + "," + shared("CBIR_P");
  caps.max_channel_nr = 1;
  common += R"(, "extend_queue_len": 0)";
  PlateOutput plates[2] = {{77, 1, {}, {}, {}}, {track.id, 2, {}, {}, {}}};
  FusionOutput fusion[2] = {{0, track.id, {}, {}, 0, {}}, {0, track.id, {4}, {}, 1, {}}};
  TextOutput texts[1] = {{0, track.id, 10, 2, {}, {'x'}, {}}};
  // The second candidate is the better one with 95, and its text "ok" must replace the 'x' that
  // the text recognition gave.
  VoteCandidate candidates[2] = {{0, 1, 1, {'n'}}, {1, 95, 2, {'o', 'k'}}};
  VoteOutput votes[1] = {{track.id, listOf(candidates)}};
  zqyra_kmt_attr_measure_t measures[1] = {{{}, {}, track.id, {}}};
  FeatureOutput features[2] = {{track.id, 2, 4, "abc", {}}, {track.id, 1, 4, "abc", {}}};
  // The outputs below keep pointers to these lists, so the tuple has to live as long as frames are
  // processed.
  auto lists =
      std::tuple(listOf(plates), listOf(fusion), listOf(texts), listOf(votes), listOf(measures), listOf(features));
  algorithms.outputs.insert({{OPU_ALGID_VPR, {kDataPlates, &std::get<0>(lists)}},
                             {OPU_ALGID_RVFUSION, {kDataRvFusion, &std::get<1>(lists)}},
                             {OPU_ALGID_TR_KMT, {kDataText, &std::get<2>(lists)}},
                             {OPU_ALGID_COMMON_VOTE, {kDataVote, &std::get<3>(lists)}},
                             {OPU_ALGID_OBJECT_MEASURE, {kDataMeasure, &std::get<4>(lists)}},
                             {OPU_ALGID_CBIR_P, {kDataCbir, &std::get<5>(lists)}}});
  start();
  const auto typesOf = [](const Object &object) {
    Words types;
    for (uint32_t i = 0; i < object.attr_num; ++i) types.push_back(object.attr_data[i]->type);
    return types;
  };
  // Each frame takes two plates, 20 over ten frames. This works with the small pool only if the
  // attributes go back once a result is done with.
  for (uint32_t i = 0; i < 10; ++i) {
    const Object &object = process(picture(0, i)).obj_ptr[0];
    ASSERT_EQ(typesOf(object), (Words{59, 53, 53, 135, 91, 66, 44}));
    const auto &text = attrOf<zqyra_kmt_attr_text_t>(object, 4);
    EXPECT_EQ((Words{text.score, text.text_size, text.text[0], text.text[1]}), (Words{95, 4, 'o', 'k'}));
    EXPECT_STREQ(static_cast<const char *>(attrOf<zqyra_kmt_attr_feature_t>(object, 6).feature), "abc");
  }

  // The pool has seven plates, and no release could bring more while the caller waits for this frame.
  plates[0] = plates[1] = {track.id, 1000, {}, {}, {}};
  const Words types = typesOf(process(picture(0, 10)).obj_ptr[0]);
  EXPECT_EQ(std::count(types.begin(), types.end(), 53), 7);
}

// With this policy each object of an alert becomes an alert of its own, and an alert without
// objects stays one. The null object is passed over, so the three alerts would give 1 + 1 + 1 + 2
// = 5, which is cut to the limit of 4 with a message.
TEST_F(Outputs, WithPolicy0EachObjectHasAnAlertAndACopyOfTheRule) {
  uint8_t entries[3 * 256] = {};
  // The last byte of the three entries of 256 bytes is marked, to show that the copy reaches the
  // very end.
  entries[767] = 5;
  functions[0].head = {292, 0x10001, {}, 1, 0, nullptr};
  // The function states a size of 292 bytes, so byte 291 is its last and byte 292 lies just
  // behind. The copy must have the first mark and not the second.
  functions[0].bytes[291] = functions[0].bytes[292] = 1;
  functions[1].head = {256, 0x10097, {}, 0, 3, entries};
  functions[2].head = {256, 0x19999, {}, 0, 0, nullptr};
  zqyra_kmt_alert_info_t alerts[] = {alertOf({&tracked, nullptr, &stranger}), alertOf({}),
                                     alertOf({&stranger, &stranger})};
  tba.alerts = listOf(alerts);
  common += R"(, "debug": 1)";
  startWithAlerts(R"("alert_obj_policy": 0)");
  process(picture(0, 0));
  debug({"opu", "print", "alert", "on"});

  const zqyra_kmt_result_t &result = process(picture(0, 1));
  ASSERT_EQ(result.alert_num, 4u);
  EXPECT_TRUE(log.has("current alert num lager than caps(4)!"));
  const zqyra_kmt_alert_info_t *const out = result.alert_info_ptr;
  EXPECT_EQ((Words{out[0].obj_nr, out[1].obj_nr, out[2].obj_nr, out[1].obj_info[0]->obj_id}), (Words{1, 1, 0, 99}));
  EXPECT_EQ(boxOf(out[0].obj_info[0]->rect), (Box{0, 0, 960, 540}));
  // The alert's object with the id of a tracked one shares that object's attribute instead of
  // getting its own copy. The stranger has no partner in the result and ends up without
  // attributes.
  EXPECT_EQ(out[0].obj_info[0]->attr_data[0], result.obj_ptr[0].attr_data[0]);
  EXPECT_EQ(result.obj_ptr[0].type, 2u);
  EXPECT_EQ(out[1].obj_info[0]->attr_num, 0u);

  const zqyra_kmt_rule_t &copy = *out[1].rule_info;
  EXPECT_NE(&copy, out[0].rule_info);
  ASSERT_EQ((Words{copy.rule_id, uint32_t(copy.function_num)}), (Words{12, 3}));
  EXPECT_EQ(static_cast<const zqyra_kmt_rule_fence_t *>(copy.base_info)->belowline.point_num, 3);
  const auto *const line = reinterpret_cast<const uint8_t *>(copy.function_info_ptr[0]);
  // The third function has a type that is not taken over, so its place in the copy keeps a type of
  // 0, while the number of functions stays 3.
  EXPECT_EQ((Words{line[291], line[292], copy.function_info_ptr[2]->func_type}), (Words{1, 0, 0}));
  // The entries must be a copy too, at another address, because the algorithm's own memory may
  // change after the frame.
  EXPECT_NE(copy.function_info_ptr[1]->entries, entries);
  EXPECT_EQ(static_cast<const uint8_t *>(copy.function_info_ptr[1]->entries)[767], 5);
  EXPECT_TRUE(log.has("|      1 |         12 |            AlertLine |                 -->  |       1 |"));
}

// With this policy objects are kept once and alerts point to them: two alerts with three mentions
// need only two objects. Running 600 frames shows that each shared object goes back to its pool
// once, neither lost nor given back twice.
TEST_F(Outputs, WithPolicy1AlertsShareTheirObjectsAndEachGoesBackOnce) {
  const zqyra_point_tag points[] = {{960, 540}, {480, 270}};
  const zqyra_kmt_wide_point_t sizes[] = {{1920, 1080}, {15, 15}};
  track.trajectoryPoints = points;
  track.trajectorySizes = sizes;
  track.trajectoryNum = 2;
  char feature[] = "abc", hits[128] = {};
  zqyra_kmt_qbic_result_t found{64, 1, hits, {}};
  zqyra_kmt_attr_feature_t featureAttr{{128, 44}, 0, 0, feature, 4, nullptr, {}, {}};
  zqyra_kmt_attr_qbic_t qbic{{16, 46}, &found};
  // Type 196 is not in the list of output_attr_type and is dropped. The object therefore has five
  // attributes: the shared one, three copies and the trajectory.
  zqyra_kmt_attr_cargo_t cargo{{128, 190}, 3, {}}, withoutPool{{128, 196}, 3, {}};
  tracked.attr_num = 4;
  std::copy_n(std::array{&featureAttr.head, &qbic.head, &withoutPool.head, &cargo.head}.begin(), 4, tracked.attr_data);
  Object *extras[] = {&stranger, &tracked};
  zqyra_kmt_alert_info_t alerts[] = {alertOf({&tracked}), alertOf({})};
  alerts[1].obj_nr_ext = 2;
  alerts[1].obj_info_ext = extras;
  tba.alerts = listOf(alerts);
  uint8_t cells[6] = {1, 2, 3, 4, 5, 6};
  zqyra_kmt_heat_map_t heatMap{{}, 3, 2, cells, {}};
  tba.heatMap = &heatMap;
  caps.support_rel_coordinate = 1;
  startWithAlerts(R"("alert_obj_policy": 1, "use_heatmap": 1, "output_attr_type": [44, 46, 137, 190])");

  for (uint32_t i = 0; i < 600; ++i) {
    // From frame 501 on there are two entries instead of one. By then the records have been used
    // many times, so an old number left in one of them would show.
    found.entry_num = 1 + (i > 500);
    const zqyra_kmt_result_t &result = process(picture(0, i));
    const zqyra_kmt_alert_info_t *const out = result.alert_info_ptr;
    ASSERT_EQ((Words{result.alert_num, result.ext_obj_num, out[0].obj_nr_ext, out[1].obj_nr_ext}), (Words{2, 2, 1, 2}));
    const Object &object = *out[0].obj_info_ext[0];
    ASSERT_EQ(&object, out[1].obj_info_ext[1]);
    ASSERT_EQ(object.attr_num, 5u);
    ASSERT_STREQ(static_cast<const char *>(attrOf<zqyra_kmt_attr_feature_t>(object, 1).feature), "abc");
    ASSERT_EQ(attrOf<zqyra_kmt_attr_qbic_t>(object, 2).result->entry_num, found.entry_num);
    const auto &way = attrOf<zqyra_kmt_attr_trajectory_t>(object, 4);
    // The trajectory comes out on the scale of 1024: x = 480 of 1920 becomes 256, the full height
    // of 1080 becomes 1024, and a width of 15 becomes 8.
    ASSERT_EQ((Box{int(way.point_num), way.center_point[1].x, way.size[0].y, way.size[1].x}), (Box{2, 256, 1024, 8}));
    ASSERT_EQ(reinterpret_cast<const zqyra_kmt_heat_map_t *>(result.scene_info_ptr->entries[0])->map[5], 6);
    log.clear();
  }
  // 65536 times 65536 is 2^32, which is 0 in 32 bits, while the map still has six cells. Such a
  // heat map has to be left out, and the frame must still succeed.
  heatMap.width = heatMap.height = 65536;
  EXPECT_EQ(process(picture(0, 600)).scene_info_ptr->entry_num, 0u);
}

// Alerts of the two algorithms are joined in one result, the scene analysis first. Both mention an
// object with the same id, which must become one shared object, so three alerts have two objects.
TEST_F(Outputs, AlertsOfBothAlgorithmsCarryFiltersAndTheSceneAnalysissTrajectories) {
  zqyra_point_tag points[] = {{512, 256}, {1024, 1024}};
  zqyra_kmt_wide_point_t sizes[] = {{512, 256}, {1024, 1024}};
  // The trajectory is given on the scale of 1024 and must come out in pixels: (512, 256) becomes
  // (960, 270), and 1024 becomes 1920 across and 1080 down.
  zqyra_kmt_attr_trajectory_t way{{128, 137}, points, sizes, 2, {}};
  tbaTracks[0].attr_num = 1;
  tbaTracks[0].attr_data[0] = &way.head;
  zqyra_kmt_attr_alarm_filter_t filter{{128, 171}, 1, 0.5f, 2, 3, 4, 5, {}};
  Object found{216, OPU_ALGID_TBA, {{0, 0}, {512, 512}}, 8, 0, 90, 0, {}, 1, {&filter.head}};
  zqyra_kmt_alert_info_t ofTba[] = {alertOf({&found})}, ofFaoa[] = {alertOf({&stranger}), alertOf({&found})};
  tba.alerts = listOf(ofTba);
  // This algorithm gives its alerts in the first list of the output, while the scene analysis uses
  // the one named alerts.
  SceneAnalysisOutput faoa{listOf(ofFaoa), nullptr, {}, nullptr, nullptr, nullptr};
  algorithms.outputs[OPU_ALGID_FAOA] = {kDataFaoa, &faoa};
  pipeline = perCamera("OT_YRA_CNN") + "," + perCamera("TBA") + "," + perCamera("FAOA");
  algs = R"({"alg_name": "tba", "alert_obj_policy": 1, "output_obj_from_tba": 1, "output_attr_type": [137, 171]})";
  start();

  for (uint32_t i = 0; i < 20; ++i) {
    const zqyra_kmt_result_t &result = process(picture(0, i));
    ASSERT_EQ((Words{result.alert_num, result.ext_obj_num}), (Words{3, 2}));
    const zqyra_kmt_alert_info_t *const out = result.alert_info_ptr;
    const Object &object = *out[0].obj_info_ext[0];
    EXPECT_EQ(out[2].obj_info_ext[0], &object);
    EXPECT_EQ(out[1].obj_info_ext[0]->obj_id, 99u);
    // Behind the attribute that it shares with the result's object.
    ASSERT_EQ(object.attr_num, 3u);
    const auto &copy = attrOf<zqyra_kmt_attr_alarm_filter_t>(object, 1);
    // Comparing all bytes covers the head and the reserved fields as well as the values.
    EXPECT_EQ(memcmp(&copy, &filter, sizeof filter), 0);
    const auto &trajectory = attrOf<zqyra_kmt_attr_trajectory_t>(object, 2);
    ASSERT_EQ(trajectory.point_num, 2u);
    EXPECT_EQ(
        (Box{trajectory.center_point[0].x, trajectory.center_point[0].y, trajectory.size[1].x, trajectory.size[1].y}),
        (Box{960, 270, 1920, 1080}));
  }
}

}  // namespace
