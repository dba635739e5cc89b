// The pipeline file and the object-type map file.
#include <algorithm>
#include <fstream>

#include "sdk/core/env.h"
#include "sdk/pipeline/objtype_map.h"
#include "sdk/pipeline/pipeline_cfg.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {
namespace {

// The texts have ' for ".
std::string writeJson(std::string text) {
  // Every apostrophe is turned into a quote, so no text can contain a real one.
  std::replace(text.begin(), text.end(), '\'', '"');
  const std::string path = testing::TempDir() + "pipeline_file.json";
  // The temporary stream is closed at the end of this statement, so the file is complete when the
  // path is returned. Each call overwrites the same file.
  std::ofstream(path) << text;
  return path;
}

// Algorithm n is called "An". The container only notes what is attached.
class PipelineFile : public testing::Test {
 protected:
  PipelineFile() {
    attached.clear();
    // A lambda stored in a function pointer cannot capture, which is why attached is static and
    // has to be emptied for every test. The id is noted before 13 is refused.
    container.Alg_Attach = [](zqyra_sdk_container_s *, const zqyra_sdk_alg_desc_s *desc,
                              const zqyra_sdk_alg_attach_s *) {
      attached.push_back(desc->algId);
      return desc->algId == 13 ? -1 : 0;
    };
  }

  // Takes the number after the A, so A200 is 200. Other names, the empty one included, give -2.
  static int idOf(const char *name, uint32_t *algId) { return name[0] == 'A' ? (*algId = atoi(name + 1), 0) : -2; }
  int read(const std::string &text) { return ZQYRA_SDK_CreatePipelineByCfg(writeJson(text).c_str(), &info); }
  int readEntries(const std::string &entries) {
    return read("{'pipeline':[{'pipelineName':'P','alg':[" + entries + "]}]}");
  }

  static inline Ids attached;
  LogCapture log;
  zqyra_sdk_container_s container{};
  // One bit for each id: the first word covers 0 to 63, and the other three, passed separately as
  // mask + 1, cover 64 to 255.
  uint64_t mask[4] = {};
  zqyra_sdk_alg_attach_s settings[17] = {};
  std::vector<zqyra_sdk_alg_cap_s> caps{17};
  std::vector<zqyra_sdk_part_alg_s> records{17};
  // The count starts at 5 to show that reading sets it anew.
  zqyra_sdk_part_algs_s parts{5, records.data()};
  zqyra_sdk_pipeline_create_info_s info{"P",      &container,  [](uint32_t, zqyra_sdk_alg_desc_s *) { return 0; },
                                        idOf,     mask,        mask + 1,
                                        settings, caps.data(), &parts,
                                        nullptr};
};

TEST_F(PipelineFile, FillsTheTablesOfTheFirstPipelineThatAttachesAnything) {
  // The file gives A2 no batch size, so this preset has to survive, whereas the missing cpuId
  // becomes kNone.
  settings[2].batchSize = 6;
  // Q has another name, the second pipeline has no list, and the third holds one entry not to be
  // attached, one that is no object and one without a name. The search therefore goes on to the
  // fourth and ends there, so the last A9 is not attached.
  ASSERT_EQ(read(R"({'pipeline': [{'pipelineName': 'Q', 'alg': [{'algName': 'A9'}]}, {'pipelineName': 'P'},
      {'pipelineName': 'P', 'alg': [{'algName': 'A9', 'noAttach': 1}, 5, {'algName': ''}]},
      {'pipelineName': 'P', 'alg': [
        {'algName': 'A1', 'skipFrames': 2, 'maxObjNum': 30, 'partModelPath': 'm', 'cpuId': 1},
        {'algName': 'A2', 'linkmode': 1},
        {'algName': 'A3', 'linkmode': 1, 'prevAlgName': 'A2', 'minSize': 2},
        {'algName': 'A4', 'instMode': 1, 'funcType': 3, 'sceneType': 26, 'hardwareDevice': [[4, 5]]}]},
      {'pipelineName': 'P', 'alg': [{'algName': 'A9'}]}]})"),
            0);
  EXPECT_EQ(attached, (Ids{1, 2, 3, 4}));
  // Attached algorithms have their bit cleared: 0x1E is bits 1 to 4.
  EXPECT_EQ(mask[0], ~uint64_t{0x1E});
  // The first four are indexed by algorithm id, but A4 has instMode 1 and is described in records
  // instead, so caps[4] stays 0.
  EXPECT_EQ((Ids{caps[1].algDepth, caps[2].algDepth, caps[3].algDepth, caps[4].algDepth, records[0].algDepth}),
            (Ids{2, 2, 2, 0, 1}));
  EXPECT_EQ((Ids{caps[1].skipFrames, caps[1].maxObjNum, settings[1].cpuId}), (Ids{2, 30, 1}));
  EXPECT_STREQ(caps[1].partModelPath, "m");
  EXPECT_EQ((Ids{settings[2].batchSize, settings[2].cpuId, settings[3].prevId, settings[3].minSize}),
            (Ids{6, kNone, 2, 2}));
  const zqyra_sdk_part_alg_s &part = records[0];
  EXPECT_EQ((Ids{parts.count, part.algId, part.funcType, part.deviceNum, part.devices[0].second}),
            (Ids{1, 4, 3, 1, 5}));
  // Numbers missing from the file become -1.
  EXPECT_EQ((std::vector{part.sceneType, part.subSceneType, part.imageType}), (std::vector{26, -1, -1}));
}

TEST_F(PipelineFile, WhatHasNoRoomInATableIsLeftOut) {
  // A200 is beyond the 17 entries of settings and caps, and A5 combines instMode 1 with a runmode
  // that does not allow it. Both are attached all the same, without a record.
  std::string entries = "{'algName':'A200'},{'algName':'A5','instMode':1,'runmode':1},";
  for (int i = 0; i < 18; ++i)
    entries += "{'algName':'A1','instMode':1,'hardwareDevice':[[1,1],[1,1],[1,1],[1,1],[1,1],[1,1]]},";
  EXPECT_EQ(readEntries(entries + "{'algName':'unknown'}"), 0);
  // A200, A5 and the 18 entries for A1 make 20; the unknown name is skipped. One of the 18 finds
  // no record, and the sixth device of each is dropped.
  EXPECT_EQ(attached.size(), 20u);
  // Id 200 is bit 8 of the fourth word, as 200 - 192 = 8.
  EXPECT_EQ(mask[3], ~(uint64_t{1} << 8));
  EXPECT_EQ((Ids{parts.count, records[0].algId, records[16].deviceNum}), (Ids{17, 1, 5}));
  EXPECT_TRUE(log.has("can't support PART instMode") && log.has("with algName(unknown)"));
  // Ids from 64 up need this second mask, so A64 cannot be noted without it and the call fails.
  info.AlgMskExt = nullptr;
  EXPECT_EQ(readEntries("{'algName':'A64'}"), -1);
}

TEST_F(PipelineFile, BadValuesAreNamed) {
  // Each value breaks one rule: 33 and 2 are out of range, 4294967296 is one more than 32 bits
  // hold, [[1]] lacks the second number of its pair, and 1024 characters are too long for the
  // path.
  const std::pair<std::string, std::string> members[] = {{"resCount", "33"},
                                                         {"noAttach", "'yes'"},
                                                         {"linkmode", "2"},
                                                         {"runmode", "'1'"},
                                                         {"batchSize", "-1"},
                                                         {"cpuId", "1e300"},
                                                         {"prevAlgName", "[]"},
                                                         {"hardwareDevice", "[[1]]"},
                                                         {"hardwareDevice", "{}"},
                                                         {"imageType", "4294967296"},
                                                         {"partModelPath", "'" + std::string(1024, 'x') + "'"}};
  for (const auto &[key, value] : members) {
    // Without this, a message from an earlier row could satisfy the check.
    log.clear();
    EXPECT_EQ(readEntries("{'algName':'A1','" + key + "':" + value + "}"), -1) << key;
    EXPECT_TRUE(log.has("invalid \"" + key)) << key;
  }
  const std::pair<const char *, const char *> files[] = {
      {"{'pipeline': [", "is not a valid json file"},
      {"[]", "No elements named pipeline"},
      {"{'pipeline': 3}", "Find none pipeline nodes"},
      {"{'pipeline': [7, {'pipelineName': 1}]}", "Get pipeline cfg failed"},
      {"{'pipeline': [{'pipelineName': 'P', 'alg': {}}]}", "invalid \"alg\""}};
  for (const auto &[text, line] : files) {
    EXPECT_EQ(read(text), -1) << text;
    EXPECT_TRUE(log.has(line)) << text;
  }
  // A bad value is found before its algorithm is attached.
  EXPECT_TRUE(attached.empty());
  EXPECT_EQ(readEntries("{'algName':'A1'},{'algName':'A13'},{'algName':'A2'}"), -1);
  // A1 keeps its cleared bit although the call fails. The refused A13 does not get one, and
  // neither does A2 after it.
  EXPECT_EQ(mask[0], ~uint64_t{2});
}

TEST_F(PipelineFile, ThePathMayComeFromTheEnvironment) {
  // A null path needs the variable, which is not set yet; a directory cannot be read as a file.
  EXPECT_EQ(ZQYRA_SDK_CreatePipelineByCfg(nullptr, &info), -1);
  EXPECT_EQ(ZQYRA_SDK_CreatePipelineByCfg("/", &info), -1);
  zqyra_sdk_heterogenous_s binding{1, {}, {}};
  info.heterogenous = &binding;
  yra::env::set("YRA_PIPELINE_CFG_FILE",
                writeJson("{'pipeline':[{'pipelineName':'P','alg':[{'algName':'A1'}],'heterogenous':[{}]}]}"));
  EXPECT_EQ(ZQYRA_SDK_CreatePipelineByCfg(nullptr, &info), 0);
  // The variable belongs to the whole process and would reach later tests. The check before it is
  // an EXPECT, so this line runs even if reading fails.
  yra::env::unset("YRA_PIPELINE_CFG_FILE");
  // The empty object names no binding, so the arrays are filled with defaults, kNone in first and
  // 0 in second.
  EXPECT_EQ((Ids{binding.first[7], binding.second[7]}), (Ids{kNone, 0}));
}

class TypeMapFile : public testing::Test {
 protected:
  // The two tables are inverses: toAlg is indexed by the application's key and toApp by the
  // algorithm's.
  int read(const std::string &text) {
    return ZQYRA_SDK_ParseAppObjMapJson(writeJson(text).c_str(), toAlg.data(), toApp.data(), &pairs, "KMT");
  }
  int readPair(const std::string &key, const std::string &appKey) {
    return read("{'ObjTypeMap':[{'Key':" + key + ",'Alias':[{'AppType':'KMT','AppKey':" + appKey + "}]}]}");
  }

  LogCapture log;
  Ids toAlg = Ids(ZQYRA_SDK_OBJ_MAP_KEYS), toApp = toAlg;
  // Starts at 99 so that a count that was not written is noticed.
  uint32_t pairs = 99;
};

TEST_F(TypeMapFile, TakesTheFirstAliasOfTheApplicationsType) {
  // The type is compared as a prefix: KM is too short, KMT2 begins with KMT and is taken, and the
  // exact KMT after it comes too late. Hence 65535 is mapped while 5 and 6 stay 0.
  ASSERT_EQ(read(R"({'ObjTypeMap': [
      {'Key': 1, 'Type': 't', 'Label': 'l', 'Alias': [{'AppType': 'KM', 'AppKey': 5}, {'AppType': 'KMT2', 'AppKey': 65535},
                                                      {'AppType': 'KMT', 'AppKey': 6}]},
      {'Key': 2, 'Label': 'lone', 'Alias': []}, {'Key': 3, 'Alias': 4},
      {'Key': 70000, 'Alias': [{'AppType': 'KMT', 'AppKey': 70000}]}]})"),
            0);
  EXPECT_EQ((Ids{pairs, toApp[1], toAlg[65535], toAlg[5], toAlg[6]}), (Ids{2, 65535, 1, 0, 0}));
  // Entries are numbered from 0, so iObjMap:2 is the one with key 3. Neither entry makes the file
  // fail.
  EXPECT_TRUE(log.has("No relative app obj to alg type 2/lone") && log.has("iObjMap:2 has an invalid \"Alias\""));
}

TEST_F(TypeMapFile, RefusesFilesWithoutAValidPair) {
  // Keys must be numbers from 0 to 65535, and the message names the member that is wrong.
  const char *const cases[][3] = {{"5", "70000", "AppKey"}, {"65536", "5", "Key"}, {"-1", "5", "Key"},
                                  {"5", "-1", "AppKey"},    {"'5'", "5", "Key"},   {"5", "null", "AppKey"}};
  for (const auto &[key, appKey, named] : cases) {
    log.clear();
    EXPECT_EQ(readPair(key, appKey), -2) << key << " " << appKey;
    EXPECT_TRUE(log.has(std::string("invalid \"") + named)) << key << " " << appKey;
  }
  // Both tables started out as zeros, and equality shows that no half of a refused pair was
  // written.
  EXPECT_EQ(toAlg, toApp);
  EXPECT_EQ(read("{"), -2);
  // Valid JSON without the map is told apart by -1; an unreadable file, an empty map and a missing
  // table all give -2.
  EXPECT_EQ(read("[1]"), -1);
  EXPECT_EQ(read("{'ObjTypeMap': []}"), -2);
  EXPECT_EQ(ZQYRA_SDK_ParseAppObjMapJson("no such file", toAlg.data(), toApp.data(), &pairs, ""), -2);
  EXPECT_EQ(ZQYRA_SDK_ParseAppObjMapJson("", toAlg.data(), nullptr, &pairs, ""), -2);
}

}  // namespace
}  // namespace pipeline_test
