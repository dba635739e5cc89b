// The exported functions, the configuration file, and a handle's life.
#include <cstring>
#include <thread>

#include "sdk/core/env.h"
#include "sdk/handle/config.h"
#include "sdk/handle/grid.h"
#include "sdk/handle/obj_types.h"
#include "tests/sdk/handle/application.h"

namespace {

using namespace yra::opu;

using Library = Application;

// The members go in as bare JSON text, so the caller brings the quotes and commas; an empty string
// gives {"config": {}}. Each call writes the same case.json, so two configurations cannot be kept
// side by side.
std::string configWith(const std::string &members) {
  return writeFile("case.json", R"({"config": {)" + members + "}}");
}

// On return caps.cfg_file still points into path. Where the caller passes a temporary, that
// pointer is good for this one call, and the next capsOf has to set it anew.
int capsOf(const std::string &path, zqyra_kmt_caps_t &caps) {
  caps.cfg_file = path.c_str();
  return ZQYRA_KMT_GetCap(&caps);
}

// Follows the count of starts and the choice of file: a path set before the start comes first,
// then YRA_CFG_FILE, then the built-in path. The chip_id read back, 5 or 6, tells which file was
// used.
TEST(Start, IsCountedAndKeepsThePathUntilTheLastStop) {
  const LogCapture log;
  zqyra_kmt_caps_t caps{};
  // A stop without a start is no error.
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);
  EXPECT_EQ(ZQYRA_KMT_GetCap(&caps), -2);
  EXPECT_EQ(ZQYRA_KMT_SetCfgFile(""), -2);
  // The longest path is 1023 characters, which makes 1024 bytes with the terminator; one character
  // more is refused.
  EXPECT_EQ(ZQYRA_KMT_SetCfgFile(std::string(1024, 'x').c_str()), -2);
  EXPECT_EQ(ZQYRA_KMT_SetCfgFile(std::string(1023, 'x').c_str()), 0);
  // Replaces the path of 1023 characters accepted just above, since a later call before the start
  // overrides an earlier one.
  EXPECT_EQ(ZQYRA_KMT_SetCfgFile(configWith(R"("caps": {"chip_id": 5})").c_str()), 0);
  yra::env::set("YRA_CFG_FILE", writeFile("env.json", R"({"config": {"caps": {"chip_id": 6}}})"));

  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  // Once started, the call answers 0 but changes nothing: the reading below still finds chip_id 5
  // and not a missing file.
  EXPECT_EQ(ZQYRA_KMT_SetCfgFile("too late"), 0);
  // Two starts and one stop leave the count at one, so the path has to survive this stop. The
  // second stop, after the reading, ends the library and drops the path.
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);
  EXPECT_EQ(ZQYRA_KMT_GetCap(&caps), 0);
  EXPECT_EQ(caps.chip_id, 5u);
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);

  // A new start no longer knows the path of the last one, so the environment's file with chip_id 6
  // is read.
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  EXPECT_EQ(ZQYRA_KMT_GetCap(&caps), 0);
  EXPECT_EQ(caps.chip_id, 6u);
  // The variable is looked up again at the next reading and not kept from the start; without it
  // the built-in path is tried, which fails here.
  yra::env::unset("YRA_CFG_FILE");
  EXPECT_EQ(ZQYRA_KMT_GetCap(&caps), -2);
  EXPECT_TRUE(log.has("Open cfg file(/usr/lib/yra_model_cfg_cpu) failed"));
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);
}

TEST(Start, IsNotNeededForVersionAndRelations) {
  const LogCapture log;
  zqyra_kmt_version_t version{};
  // The caller states the size of its structure before the call; 519 is one byte short of the 520
  // that is accepted below.
  version.byte_size = 519;
  EXPECT_EQ(ZQYRA_KMT_GetVersion(&version), -2);
  EXPECT_EQ(ZQYRA_KMT_GetVersion(nullptr), -2);
  version.byte_size = 520;
  EXPECT_EQ(ZQYRA_KMT_GetVersion(&version), 0);
  EXPECT_STREQ(version.version, "1.0.0");
  EXPECT_NE(version.alg_package[0], 0);

  // One element more than the count of 2 that is passed, so the last 0 shows that nothing is
  // written past the count.
  std::array<uint32_t, 3> related{};
  EXPECT_EQ(ZQYRA_KMT_CheckRelations(nullptr, nullptr, 2, nullptr, related.data()), 0);
  EXPECT_EQ(related, (std::array<uint32_t, 3>{1, 1, 0}));
  // A count below one leaves nothing to write, so even a null output is accepted; with a count of
  // 1 the same null is refused.
  EXPECT_EQ(ZQYRA_KMT_CheckRelations(nullptr, nullptr, -1, nullptr, nullptr), 0);
  EXPECT_EQ(ZQYRA_KMT_CheckRelations(nullptr, nullptr, 1, nullptr, nullptr), -2);
}

// A stop is refused with -1 while a handle exists, and it must leave the count as it was. If the
// refusals were remembered, they could use up the two starts below, and the last create() would
// meet a stopped library.
TEST_F(Library, RefusedStopsDoNotUndoALaterStart) {
  create();
  EXPECT_EQ(ZQYRA_KMT_UnInit(), -1);
  EXPECT_EQ(ZQYRA_KMT_UnInit(), -1);
  destroy();
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  EXPECT_EQ(ZQYRA_KMT_UnInit(), 0);
  create();
}

TEST_F(Library, CapabilitiesHaveDefaultsAndBounds) {
  zqyra_kmt_caps_t got{};
  // A mark in a field that the reading has to leave alone; it is still 77 afterwards, whereas the
  // last byte of reserved_block is filled with 0xFF.
  got.reserved_word = 77;
  ASSERT_EQ(capsOf(configWith(R"("caps": {})"), got), 0);
  EXPECT_EQ((std::vector<int64_t>{got.byte_size, got.batch_size, got.max_channel_nr, got.max_rule_nr, got.max_alert_nr,
                                  got.pipeline_type, got.source_mode, got.schedule_mode, got.support_rel_coordinate}),
            (std::vector<int64_t>{1024, 16, 16, 20, 100, 16, 1, 3, 1}));
  EXPECT_EQ(got.reserved_word, 77u);
  EXPECT_EQ(got.reserved_block[511], 0xFF);

  zqyra_kmt_alg_caps_t algCaps{};
  // With a place to put them, the same call also reads the alg_caps section. algCaps must outlive
  // the call.
  got.alg_caps = &algCaps;
  // Values out of range are corrected and not refused: 4.9 is cut to 4, schedule_mode 4 becomes 2,
  // max_rule_nr 21 becomes 20, and -1 sets all 64 bits of func_mask. max_channel_nr is not named
  // and follows batch_size, so it is 4 here and was 16 above. Of the 17 channels listed the first
  // 16 are kept, hence 16 at index 15.
  ASSERT_EQ(capsOf(configWith(R"("caps": {"batch_size": 4.9, "schedule_mode": 4, "func_mask": -1, "max_rule_nr": 21,
                                          "support_rel_coordinate": false},
      "alg_caps": {"supported_channel_num": 20, "supported_channels": [1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17]})"),
                   got),
            0);
  EXPECT_EQ(
      (std::vector<int64_t>{got.batch_size, got.max_channel_nr, got.schedule_mode, got.max_rule_nr,
                            got.support_rel_coordinate, algCaps.supported_channel_num, algCaps.supported_channels[15]}),
      (std::vector<int64_t>{4, 4, 2, 20, 0, 16, 16}));
  EXPECT_EQ(got.func_mask, UINT64_MAX);
}

// Pairs each bad text with a piece of the log line it must cause. The code is -2 in every case, so
// the log is what tells one reason from another.
TEST_F(Library, DamagedFilesAreRefusedWithTheirLine) {
  // The 100000 open brackets are there for the nesting: the reader has to give up at some depth
  // and not run out of stack. In the alg_caps row the stated number, 2, disagrees with an array of
  // one.
  const std::pair<std::string, const char *> cases[] = {
      {"", "is not a valid json file"},
      {R"({"config": {"caps": {"batch_si)", "is not a valid json file"},
      {std::string(100000, '['), "is not a valid json file"},
      {"[1]", "no config section in it"},
      {R"({"config": {}})", "no caps section in config section"},
      {R"({"config": {"caps": {"batch_size": "4"}}})", "\"batch_size\" has the wrong type"},
      {R"({"config": {"caps": {}, "alg_caps": {"supported_channel_num": 2, "supported_channels": [1]}}})",
       "no array of 2"},
      {R"({"config": {"caps": {}, "common": {"pipeline_cfg_file": 3}}})", "\"pipeline_cfg_file\" has the wrong type"},
      {R"({"config": {"caps": {}, "common": {"extend_queue_len": -20}}})", "extend_queue_len(-20) is illegal"},
      {R"({"config": {"caps": {}, "algs": [3, {"alg_name": "tba", "output_attr_type": [[]]}]}})", "has the wrong type"},
  };
  for (const auto &[text, line] : cases) {
    // Without this a line from an earlier row could satisfy the check, as several rows share their
    // text.
    log.clear();
    // A named string, because caps.cfg_file points into it until the creation has returned.
    const std::string path = writeFile("case.json", text);
    caps.cfg_file = path.c_str();
    EXPECT_EQ(ZQYRA_KMT_CreateHandle(&handle, &caps), -2) << line;
    EXPECT_TRUE(log.has(line)) << line;
    // Stops the test at once, since going on would overwrite the pointer to a handle that nobody
    // could then destroy.
    ASSERT_EQ(handle, nullptr);
  }
  // A directory is no configuration file, even though the path exists.
  EXPECT_EQ(capsOf(".", caps), -2);
}

TEST_F(Library, SectionsGetTheirDefaultsOnlyWhenTheyAreNamed) {
  // The configuration starts zeroed on each call, so a field that the reader does not touch shows
  // as 0 and can be told from one that got a default.
  const auto read = [](const std::string &members) {
    auto cfg = std::make_unique<zqyra_opu_cfg_s>();
    EXPECT_EQ(ZQYRA_OPU_GetCfgs(configWith(members).c_str(), *cfg), 0);
    return cfg;
  };
  // With an empty config object the general fields still get values, and the configuration file
  // itself serves as the pipeline file. The detector's section is not named, so its batch_size
  // stays 0; below, where it is named, the default is 1.
  auto cfg = read("");
  EXPECT_EQ(cfg->threads_num, 4);
  EXPECT_STREQ(cfg->pipeline_cfg_file, "./handle_files/case.json");
  EXPECT_STREQ(cfg->platform_init_cfg_file, "");
  EXPECT_EQ(cfg->od_yra_cnn.batch_size, 0);

  cfg = read(R"("common": {"container_channels": 9, "image_type_update_channel": 3, "enable_cfg_self_adaption": 1},
      "algs": [{"alg_name": "od_yra_cnn", "is_output": 1, "gpu_id": 2}, {"alg_name": "od_yra_cnn", "is_output": 2},
               {"alg_name": "unknown"}, {"alg_name": "common", "debug": 1},
               {"alg_name": "tba", "output_attr_type": [3, 300, 5, 6, 7, 8, 9]}])");
  // container_channels 9 comes back as 1, and image_type_update_channel 3 arrives in
  // multil_alg_need_light_type. debug stays 0, because an entry of algs called "common" is not
  // taken for the common section.
  EXPECT_EQ((std::vector<int>{cfg->threads_num, cfg->container_channels, cfg->multil_alg_need_light_type, cfg->debug}),
            (std::vector<int>{2, 1, 3, 0}));
  // The second entry of the same name replaces the first as a whole: is_output is 2, and gpu_id is
  // back at 0 although the first entry had set 2.
  const OdYraCnnSection &od = cfg->od_yra_cnn;
  EXPECT_EQ((std::vector<int>{od.is_output, od.gpu_id, od.batch_size, od.saveOutRegionObj}),
            (std::vector<int>{2, 0, 1, -1}));
  EXPECT_STREQ(od.model_path, "./");
  EXPECT_STREQ(cfg->opu_cfg_file_path, "./handle_files/");
  // 300 is dropped and the values after it move up, so the five places hold 3, 5, 6, 7 and 8. The
  // 9 finds no place left.
  EXPECT_EQ(std::vector<int>(cfg->tba.output_attr_type, cfg->tba.output_attr_type + 5),
            (std::vector<int>{3, 5, 6, 7, 8}));
  EXPECT_EQ(cfg->tba.output_attr_num, 5);
}

// Some requests beyond the limits are refused with -2, others are brought into range and written
// back to the caller's structure.
TEST_F(Library, CreationRefusesOrCorrectsTheCapabilities) {
  const std::string path =
      configWith(R"("caps": {"max_channel_nr": 4, "pipeline_type": 304, "schedule_mode": 2, "func_mask": 6})");
  caps.cfg_file = path.c_str();
  // One change per entry, each enough for a refusal. Batch sizes run from 1 to 16, and 5 channels
  // are too many because the file allows 4, not because of a general limit.
  const std::function<void(zqyra_kmt_caps_t &)> damages[] = {
      [](auto &c) { c.batch_size = 0; },       [](auto &c) { c.batch_size = 17; },
      [](auto &c) { c.max_channel_nr = 0; },   [](auto &c) { c.max_channel_nr = 5; },
      [](auto &c) { c.byte_size = 1023; },     [](auto &c) { c.pipeline_type = 0x30; },
      [](auto &c) { c.pipeline_type = 0x20; }, [](auto &c) { c.pipeline_type = ZQYRA_KMT_PIPELINE_SCA; }};
  for (const auto &damage : damages) {
    // A fresh copy for each change, so that one damage does not carry over into the next case.
    zqyra_kmt_caps_t asked = caps;
    damage(asked);
    // The pointer starts with some address that is not null, so the check below shows that a
    // refused creation clears it.
    auto *made = reinterpret_cast<yra_handle_t *>(&asked);
    EXPECT_EQ(ZQYRA_KMT_CreateHandle(&made, &asked), -2) << &damage - damages;
    EXPECT_EQ(made, nullptr);
  }
  // 0 rules become 20 and 101 alerts become 100. The function mask keeps the bits that both sides
  // have: 3 is 011, the file's 6 is 110, which leaves 010, or 2.
  caps.max_rule_nr = 0;
  caps.max_alert_nr = 101;
  caps.source_mode = ZQYRA_KMT_SOURCE_PICTURE;
  caps.func_mask = 3;
  create();
  EXPECT_EQ((std::vector<uint64_t>{uint64_t(caps.max_rule_nr), uint64_t(caps.max_alert_nr), caps.schedule_mode,
                                   caps.source_mode, caps.func_mask, caps.caps_checked}),
            (std::vector<uint64_t>{20, 100, 2, 1, 2, 1}));
}

// Twenty threads compete for sixteen places, so exactly four pointers must stay null, whichever
// threads they belong to.
TEST_F(Library, HasSixteenHandlesHoweverManyThreadsAsk) {
  configure();
  std::array<yra_handle_t *, 20> handles{};
  std::vector<std::thread> threads;
  // Each thread writes to its own element and has its own copy of the capabilities, which is
  // mutable because the creation may write to it. The creation itself is then what the threads
  // share.
  for (yra_handle_t *&made : handles)
    threads.emplace_back([&made, asked = caps]() mutable { ZQYRA_KMT_CreateHandle(&made, &asked); });
  // The results may be read once all threads have ended, not before.
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(std::count(handles.begin(), handles.end(), nullptr), 4);
  for (yra_handle_t *const made : handles) {
    if (!made) continue;
    // The function pointer is taken out first, because the handle it is stored in is gone after
    // the first successful call.
    const auto destroyHandle = made->common_itf.DestoryHandle;
    zqyra_common_interface_t *const gone = &made->common_itf;
    EXPECT_EQ(destroyHandle(nullptr), -2);
    EXPECT_EQ(destroyHandle(gone), 0);
    // Destroying again answers 0 as well but leaves a line in the log, which gives 16 lines for
    // the 16 handles counted below.
    EXPECT_EQ(destroyHandle(gone), 0);
  }
  EXPECT_EQ(log.count("Destroy when uncreate!"), 16);
  // The places have to be free again after the destruction, or this creation would fail.
  create();
}

// The refusals do not share one code: frames give -100, the calls that change settings -91,
// results and version -2. None of them may spoil the handle, which is why the same picture is
// accepted after the initialisation.
TEST_F(Library, CallsBeforeTheInitialisationSetAreRefused) {
  create();
  uint32_t count = 0;
  zqyra_kmt_result_t **results = nullptr;
  zqyra_kmt_handle_version_t version{};
  const zqyra_kmt_rule_t rule{};
  EXPECT_EQ(feed({picture(0, 0)}), -100);
  EXPECT_EQ(handle->GetResults(handle, &count, &results), -2);
  EXPECT_EQ(itf()->SetEnable(itf(), 0), -91);
  EXPECT_EQ(itf()->UpdateRuleInfo(itf(), 1, &rule), -91);
  EXPECT_EQ(itf()->GetVersion(itf(), &version), -2);
  ASSERT_EQ(initialise(), 0);
  EXPECT_EQ(itf()->GetVersion(itf(), &version), 0);
  EXPECT_STREQ(version.sdk_version, "{sdk_version: [nt98539][1.0.0][000]}");
  EXPECT_EQ(version.feature_version, nullptr);
  EXPECT_EQ(process(picture(0, 0)).obj_num, 1u);
}

TEST_F(Library, AFailedInitialisationCanBeRepeatedAndASecondChangesNothing) {
  // These texts become part of the configuration, so they have to be complete before create().
  common += R"(, "container_channels": 2, "alg_sensitivity": 33)";
  detectorKeys += R"(, "preprocess_mode": 3)";
  caps.sub_solu_type = 0x4005;
  create();
  init.path_prefix = "/models";
  // This pipeline needs two detectors. The second creation fails, and the first detector must then
  // be released, so that none is alive and the handle still answers frames with -100.
  detector.maxAlive = 1;
  EXPECT_EQ(initialise(), -1);
  EXPECT_EQ(detector.alive, 0);
  EXPECT_EQ(feed({picture(0, 0)}), -100);

  detector.maxAlive = 2;
  // Two entries concern objects and the later one, 3, reaches the detector; the 50 for faces does
  // not touch that limit.
  const zqyra_kmt_max_num_t limits[] = {{64, ZQYRA_KMT_MAX_NUM_OBJECTS, 30, {}},
                                        {64, ZQYRA_KMT_MAX_NUM_OBJECTS, 3, {}},
                                        {64, ZQYRA_KMT_MAX_NUM_FACES, 50, {}}};
  init.max_obj_num = limits;
  init.max_obj_num_nr = 3;
  ASSERT_EQ(initialise(), 0);
  const ScriptedDetector::Made &made = detector.made.back();
  EXPECT_EQ(made.modelPath, "/models/model.grv");
  EXPECT_EQ((std::vector<uint32_t>{made.func, made.subFunc, made.sensitivity, made.maxObjects,
                                   made.platform.device_switch_set, made.platform.device_switch[1]}),
            (std::vector<uint32_t>{3, 5, 33, 3, 1, 1}));

  // A blank set, without prefix and limits. The second call answers 0 but must not apply it: the
  // results below are still cut to 3 objects.
  init = PARAMETER_SET(init, INIT);
  EXPECT_EQ(initialise(), 0);
  detector.objects.resize(20, detector.objects[0]);
  Results results;
  // The limit counts per result and is not shared by the two cameras: of 20 objects found, each
  // keeps 3.
  ASSERT_EQ(feed({picture(0, 0), picture(1, 0)}, &results), 0);
  ASSERT_EQ(results.size(), 2u);
  for (const zqyra_kmt_result_t *const result : results) EXPECT_EQ(result->obj_num, 3u);
  EXPECT_TRUE(log.has("object number lager than max(3)"));
}

// The creation accepts these configurations, and the initialisation has to find the fault.
// 2147483647 is the largest 32-bit signed value, so adding even one to that queue length would
// overflow.
TEST_F(Library, PipelinesAndSizesThatCannotBeBuiltFailTheInitialisation) {
  const std::string usual = common, detectorAlone = pipeline;
  const std::pair<std::string, std::string> cases[] = {
      {usual, R"({"algName": "nobody"})"},
      {usual, shared("OD_TEXT")},
      {usual + R"(, "pipeline_cfg_file": "missing")", detectorAlone},
      {usual + R"(, "extend_queue_len": 2147483647)", detectorAlone},
      {usual + R"(, "threads_num": -1)", detectorAlone},
  };
  for (const auto &row : cases) {
    std::tie(common, pipeline) = row;
    create();
    // The codes may differ from row to row, so the sign alone is checked.
    EXPECT_LT(initialise(), 0) << common << pipeline;
    // A handle whose initialisation failed must still be destroyed before the next row creates its
    // own.
    destroy();
  }
  EXPECT_TRUE(log.has("ZQYRA_SDK_Init_OD_TEXT_Desc is unimplemented, this is its weak symbol!"));
}

// Else every frame would come back empty or be refused.
TEST_F(Library, PipelinesThatCouldNeverFindAnObjectFailTheInitialisation) {
  const std::string usual = common, perFrame = R"(, "perframe_result_alg_mask": 48)", detectorAlone = pipeline,
                    second = detectorAlone + "," + perCamera("TBA"),
                    motion = perCamera("OD_YRA_CNN") + "," + shared("MOTION_DETECTION");
  const auto detectorWith = [](const std::string &members) {
    return R"({"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN", )" + members + "}";
  };
  // A row names the missing module, the text expected in the log and the function mask. The rows
  // come in near pairs that mark the border: resCount 31 fails and 30 works, multi_image_type 16
  // fails and 17 works.
  const struct {
    std::string common, pipeline;
    uint32_t absent;
    const char *named;  // null: it works
    // With detection alone asked for, the missing TBA module is not needed, so the same pipeline
    // that fails without this mask starts.
    uint64_t functions = 0;
  } cases[] = {
      {"", detectorWith(R"("resCount": 31)"), 0, "\"resCount\""},
      {"", detectorWith(R"("resCount": 31, "runmode": 1)"), 0, "\"resCount\""},
      {"", detectorWith(R"("resCount": 31, "runmode": 2)"), 0, nullptr},
      {"", detectorWith(R"("resCount": 30)"), 0, nullptr},
      {R"(, "multi_image_type": 16)", detectorAlone, 0, "multi_image_type"},
      {R"(, "multi_image_type": 16)", perCamera("OD_YRA_CNN"), 0, "multi_image_type"},
      {R"(, "multi_image_type": 17)", detectorAlone, 0, nullptr},
      {"", second, OPU_ALGID_TBA, "ZQYRA_KMT_ALGID_TBA has no module"},
      {"", second, 0, nullptr},
      {"", second, OPU_ALGID_TBA, nullptr, ZQYRA_KMT_FUNC_DETECTION},
      {"", detectorAlone + "," + shared("TBA"), OPU_ALGID_TBA, nullptr},
      {"", detectorAlone + "," + perCamera("OD_TEXT"), 0, nullptr},
      {"", motion, OPU_ALGID_MOTION_DETECTION, nullptr},
      {"", detectorAlone + "," + shared("MOTION_DETECTION"), OPU_ALGID_MOTION_DETECTION, nullptr},
      {"", shared("OT"), OPU_ALGID_OT, "no algorithm of the pipeline KMT_Alert has a module"},
  };
  for (const auto &row : cases) {
    common = usual + row.common;
    pipeline = row.pipeline;
    algorithms.absent = row.absent;
    caps.func_mask = row.functions;
    create();
    // Cleared after the creation, so the text looked for has to come from the initialisation.
    log.clear();
    EXPECT_EQ(initialise(), row.named ? -1 : 0) << common << pipeline;
    if (row.named) {
      EXPECT_TRUE(log.has(row.named)) << common << pipeline;
    } else {
      feed({picture(0, 0)});  // Motion detection without its module costs each camera one frame.
      Results results;
      feed({picture(0, 1)}, &results);
      ASSERT_EQ(results.size(), 1u) << common << pipeline;
      EXPECT_EQ(results[0]->obj_num, 1u) << common << pipeline;
    }
    destroy();
  }

  // Here the application finds them.
  common = usual + perFrame;
  // The same pipeline and missing module as in the last row, which failed; the mask added to the
  // common section is what lets it start.
  pipeline = shared("OT");
  algorithms.absent = OPU_ALGID_OT;
  start();
}

// Such a handle starts but finds nothing, so the warning must appear exactly when the object count
// is 0.
TEST_F(Library, AFunctionMaskWithoutTheDetectorIsWarnedOf) {
  for (const uint64_t functions : {uint64_t{2}, ZQYRA_KMT_FUNC_SCENE_ANALYSIS, ZQYRA_KMT_FUNC_DETECTION}) {
    caps.func_mask = functions;
    log.clear();
    start();
    const uint32_t objects = process(picture(0, 0)).obj_num;
    EXPECT_EQ(objects, functions == ZQYRA_KMT_FUNC_DETECTION ? 1 : 0);
    EXPECT_EQ(log.has("func_mask(0x"), objects == 0) << functions;
    // A frame may ask for detection itself, but that cannot add a function that the handle's mask
    // leaves out, so the count stays the same.
    const zqyra_kmt_func_info_t detection{{}, ZQYRA_KMT_FUNC_DETECTION};
    zqyra_kmt_per_frame_cfg_t own{};
    own.type = ZQYRA_KMT_PER_FRAME_CFG_TYPE;
    own.func_info = &detection;
    Picture frame = picture(0, 1);
    frame.per_frame_cfg = &own;
    EXPECT_EQ(process(frame).obj_num, objects);
    destroy();
  }
}

TEST_F(Library, TheLogWriterGetsTheLinesUntilTheLastStop) {
  create();
  // Static because a lambda that serves as a plain function pointer cannot capture, and atomic
  // because lines may come from other threads.
  static std::atomic<int> lines;
  lines = 0;
  // The writer returns 5 as if it had failed; the call that logs must still answer 0.
  const zqyra_kmt_log_cb_t failing{[](void *, int, const char *, va_list) { return ++lines, 5; }, nullptr};
  ASSERT_EQ(itf()->RegLogWrite(itf(), &failing), 0);
  EXPECT_EQ(itf()->UpdateVideoInfo(itf(), &caps), 0);
  EXPECT_EQ(lines, 1);
  destroy();
  ASSERT_EQ(ZQYRA_KMT_UnInit(), 0);
  // Set back after the stop, so that lines from the destruction do not count. What is left to
  // check is that the new start does not reach the old writer.
  lines = 0;
  ASSERT_EQ(ZQYRA_KMT_Init(), 0);
  EXPECT_EQ(lines, 0);
}

TEST_F(Library, ReportsAJobThatRunsForTooLong) {
  // In this mode feed() returns while the detector is still held; a call that waited for the
  // result would block here.
  caps.schedule_mode = ZQYRA_KMT_SCHEDULE_ASYNC;
  start();
  static std::atomic<uint32_t> elapsed;
  elapsed = 0;
  zqyra_kmt_except_cb_t watch{
      [](void *, zqyra_kmt_except_info_t *report) { return elapsed = report->elapsed_ms, 1; }, nullptr, 10, 20, {}};
  // The registration takes the address of a pointer to the record, hence this extra variable.
  zqyra_kmt_except_cb_t *const record = &watch;
  EXPECT_EQ(itf()->RegDebugCb(itf(), nullptr), -2);
  ASSERT_EQ(itf()->RegDebugCb(itf(), &record), 0);
  // Has to come before the frame, or the job could end before it has run for 20 ms.
  detector.hold();
  ASSERT_EQ(feed({picture(0, 0)}), 0);
  EXPECT_TRUE(eventually([] { return elapsed >= 20; }));
}

TEST(Grid, RoundsClampsAndNeverDividesByZero) {
  const LogCapture log;
  constexpr Extent kHd{1920, 1080};
  // The rectangle comes by value because the scaling changes it in place; the comma then returns
  // the changed copy as a box.
  const auto scaled = [](zqyra_rect_tag rect, Extent from, Extent to) {
    return ZQYRA_OPU_RectScale(rect, from, to), boxOf(rect);
  };
  // 959 * 1024 / 1920 is 511.5 and 539 * 1024 / 1080 is 511.1; both end at 511.
  EXPECT_EQ(scaled({{0, 0}, {959, 539}}, kHd, kGrid), (Box{0, 0, 511, 511}));
  EXPECT_EQ(scaled({{-5, -5}, {3000, 3000}}, kHd, kGrid), (Box{0, 0, 1023, 1023}));
  // The corner is first held to 1023, the last place on the grid: 1023 * 1920 / 1024 is 1918.1 and
  // 1023 * 1080 / 1024 is 1078.9, which give 1918 and 1079.
  EXPECT_EQ(scaled({{0, 0}, {1024, 1024}}, kGrid, kHd), (Box{0, 0, 1918, 1079}));
  // The second corner lies before the first. The result is still a box one pixel wide and high,
  // moved back to fit inside the picture.
  EXPECT_EQ(scaled({{1919, 1079}, {0, 0}}, kHd, kHd), (Box{1918, 1078, 1919, 1079}));
  // A width of 0 gives 0 and no division. The height still scales: 9 * 1024 / 10 is 921.6 and
  // rounds to 922.
  EXPECT_EQ(scaled({{5, 5}, {9, 9}}, {0, 10}, kGrid), (Box{0, 512, 0, 922}));
  // Points are not clamped as rectangles are: 1024 becomes 1080, one past the last row, and -1
  // stays negative.
  zqyra_point_tag point{-1, 1024};
  ZQYRA_OPU_PointAbsToRel(point, kGrid, kHd);
  EXPECT_EQ(boxOf({point, {}}), (Box{-1, 1080, 0, 0}));
}

TEST(Tables, ConvertTypesAndMasks) {
  // The second line holds values without a counterpart, among them a negative one and 211, just
  // past the last that converts; they give 0.
  const std::pair<int32_t, uint32_t> types[] = {{17, 3}, {5, 13}, {45, 52}, {210, 204},
                                                {62, 0}, {0, 0},  {-1, 0},  {211, 0}};
  for (const auto &[app, alg] : types) EXPECT_EQ(ZQYRA_OPU_ConvAppObjType(app), alg) << app;
  // The algorithms picked show as clear bits: 1, 2 and 4 to 7 for detection. In the next line bit
  // 8, named in the mask passed in, is the single clear one.
  EXPECT_EQ(ZQYRA_OPU_SetFuncMsk({}, ZQYRA_KMT_FUNC_DETECTION).words[0], ~uint64_t{0b11110110});
  EXPECT_EQ(ZQYRA_OPU_SetFuncMsk(AlgMask::only(8), ZQYRA_KMT_FUNC_SCENE_ANALYSIS).words[0], ~uint64_t{1 << 8});
}

}  // namespace
