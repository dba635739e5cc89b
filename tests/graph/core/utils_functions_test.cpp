// The plain functions that need no graph.
#include <gtest/gtest.h>

#include <cstdlib>

#include "graph/include/kepo_grv.h"
#include "sdk/core/env.h"
#include "tests/graph/support/model.h"
#include "tests/support/alg_log_capture.h"

using namespace KEPO::GRV;

namespace {

// Checks what can be learnt from a model file, a JSON file, a model path and the version banner
// without building a graph. The fixture writes one small model of four nodes, and its helpers put
// a single question to that file and pass on the status or a text. Most tests pair a good call
// with neighbours that just miss, and look in the captured log for the reason of a refusal. The
// later tests need no model: they write their own JSON files or compose paths, and values handed
// out by the library are given back before the next read.
class ModelQuestions : public testing::Test {
 protected:
  // Gives the JSON text found, or "refused" for any status but 0. The buffer holds 256 bytes, so
  // len must not be larger.
  std::string text(const char *node, const char *pointer, uint32_t len = 256) {
    char buffer[256] = "untouched";
    const int32_t status = KEPO_GRV_Utils_GetNodeJsonStr(path_.c_str(), kModelKey.c_str(), node, pointer, buffer, len);
    if (status == 0) return buffer;
    // A refusal has to leave the caller's buffer as it was, even when only the length was too
    // small.
    EXPECT_STREQ(buffer, "untouched");
    return "refused";
  }

  // After a 0 the value may own memory, so the caller passes it to KEPO_GRV_Utils_FreeNodeValue
  // before using it again.
  int32_t value(const char *node, const char *key, node_value_t *value) {
    return KEPO_GRV_Utils_GetNodeValue(path_.c_str(), kModelKey.c_str(), node, key, value);
  }

  // The nodes differ in what can be asked of them: "const" has parameters, "bare" has the same
  // type but none, and "split" and "new" are of other types.
  const std::string path_ = writeModel("questions.grv", layOutModel({}, R"({"version_alg": "V2.1"})", R"([
      {"name": "split", "type": "Split"},
      {"name": "new", "type": "OfTomorrow"},
      {"name": "const", "type": "Constants", "param": {"alg_type": "det", "size": [3, 4], "names": ["a", "bc"]}},
      {"name": "bare", "type": "Constants"}])"));
  AlgLogCapture log_;
};

}  // namespace

TEST_F(ModelQuestions, AlgVersion) {
  char version[5] = "old";
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(path_.c_str(), kModelKey.c_str(), version, 5), 0);
  EXPECT_STREQ(version, "V2.1");
  // "V2.1" takes 5 bytes with its end, so 4 are refused. Unlike the JSON text above, the buffer is
  // then emptied instead of left alone.
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(path_.c_str(), kModelKey.c_str(), version, 4), -1);
  EXPECT_STREQ(version, "");
  EXPECT_NE(log_.take().find("version string length is 5 while buffer only has 4 bytes"), std::string::npos);
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(path_.c_str(), kModelKey.c_str(), version, 0), -1);
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(path_.c_str(), "", version, 5), -1);
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(nullptr, kModelKey.c_str(), version, 5), -1);
  const std::string empty = writeModel("empty.grv", layOutModel({}, "", ""));
  // Drops the messages of the refusals above, so that the search below sees only what the file
  // without sections caused.
  log_.take();
  EXPECT_EQ(KEPO_GRV_Utils_GetAlgVersion(empty.c_str(), kModelKey.c_str(), version, 5), -1);
  EXPECT_NE(log_.take().find("pHeader->num_sects:0 <= 0 || > 100\n"), std::string::npos);
}

TEST_F(ModelQuestions, DamagedFiles) {
  // One way to damage a header, with the outcome for each of the two readers, since they don't
  // depend on the same fields.
  struct Case {
    void (*change)(model_header_t &header);
    const char *version;  // what the log says; null: answered
    const char *nodes;
  };
  for (const Case &c : {
           // Section 0 holds the version and section 1 the nodes. A wrong total size therefore
           // stops only the node reader, and with num_sects at 1 the version is still found.
           // Swapping the two types lets each reader find the other's text: the version reader
           // gets an array without its key, the node reader an object where it wants an array.
           Case{[](model_header_t &h) { h.magic = 0; }, "model header check failed", "model header check failed"},
           {[](model_header_t &h) { ++h.total_size_lo; }, nullptr, "model header check failed"},
           {[](model_header_t &h) { h.sect_descs[0].type = 4; }, "can't find version desc", nullptr},
           {[](model_header_t &h) { h.num_sects = 1; }, nullptr, "can't find node desc"},
           {[](model_header_t &h) { h.sect_descs[0].size = h.sect_descs[1].size = INT32_MAX; },
            "sect_descs[0].size:2147483647 <= 0 || > 1073741824", "pHeader sect_descs[1].size:2147483647 <= 0"},
           {[](model_header_t &h) { h.sect_descs[0].offset_hi = h.sect_descs[1].offset_hi = ~0u; },
            "fread version section size error", "fread node section size error"},
           {[](model_header_t &h) { std::swap(h.sect_descs[0].type, h.sect_descs[1].type); },
            "Have no 'version_alg' key", "in Model node.json Parser error"},
       }) {
    // Built anew for each case, so that damages don't add up.
    std::string container = layOutModel({}, R"({"version_alg": "V2"})", "[]");
    c.change(headerOf(container));
    const std::string path = writeModel("damaged_questions.grv", container);
    const auto expect = [&](int32_t status, const char *line) {
      const std::string log = log_.take();
      EXPECT_EQ(status, line ? -1 : 0) << log;
      // For an answered call the search is for "", which is found in any log, so only the status
      // counts.
      EXPECT_NE(log.find(line ? line : ""), std::string::npos) << log;
    };
    char version[8];
    node_value_t found;
    expect(KEPO_GRV_Utils_GetAlgVersion(path.c_str(), kModelKey.c_str(), version, sizeof version), c.version);
    // The node list is empty, yet asking for "nobody" gives 0 when the file is good. A -1 thus
    // comes from the damage and not from the missing node.
    expect(KEPO_GRV_Utils_GetNodeValue(path.c_str(), kModelKey.c_str(), "nobody", "/size", &found), c.nodes);
  }
}

TEST_F(ModelQuestions, Values) {
  node_value_t found{};
  EXPECT_EQ(value("const", "/alg_type", &found), 0);
  EXPECT_STREQ(found.data.string, "det");
  EXPECT_EQ(KEPO_GRV_Utils_FreeNodeValue(&found), 0);
  EXPECT_EQ(value("const", "/names", &found), 0);
  ASSERT_EQ(found.count, 2u);
  EXPECT_STREQ(found.data.strings[1], "bc");
  EXPECT_EQ(KEPO_GRV_Utils_FreeNodeValue(&found), 0);
  EXPECT_EQ(value("const", "/size", &found), 0);
  EXPECT_EQ(found.data.ints[1], 4);
  EXPECT_EQ(KEPO_GRV_Utils_FreeNodeValue(&found), 0);

  // A missing key in a node that has parameters is an error, while a missing node or one of
  // another type gives 0 with a null address. Callers must look at the address as well as the
  // status.
  EXPECT_EQ(value("const", "/missing", &found), -1);
  for (const char *const node : {"nobody", "split", "new"}) {
    EXPECT_EQ(value(node, "/size", &found), 0) << node;
    EXPECT_EQ(found.data.address, nullptr) << node;
  }
  const std::string broken = writeModel("broken.grv", layOutModel({}, "", "[{"));
  EXPECT_EQ(KEPO_GRV_Utils_GetNodeValue(broken.c_str(), kModelKey.c_str(), "const", "/size", &found), -1);
}

TEST_F(ModelQuestions, Texts) {
  EXPECT_EQ(text("const", "/"), R"({"alg_type":"det","size":[3,4],"names":["a","bc"]})");
  // "[3,4]" has 5 characters and needs a sixth byte for its end, so 6 is the smallest length that
  // works.
  EXPECT_EQ(text("const", "/size", 6), "[3,4]");
  EXPECT_EQ(text("const", "/size", 5), "refused");
  EXPECT_EQ(text("const", "/size/1"), "4");
  EXPECT_EQ(text("bare", "/"), "null");
  // "size" fails because a JSON pointer has to begin with a slash.
  for (const char *const pointer : {"/missing", "size"}) EXPECT_EQ(text("const", pointer), "refused") << pointer;
  for (const char *const node : {"nobody", "split"}) EXPECT_EQ(text(node, "/"), "refused") << node;
}

TEST_F(ModelQuestions, DeepParameters) {
  // Arrays nested 200000 deep: a parser or writer that calls itself for each level could run out
  // of stack here. The call has to come back with -1.
  const std::string nodes = R"([{"name": "deep", "type": "Constants", "param": )" + std::string(200000, '[') +
                            std::string(200000, ']') + "}]";
  const std::string path = writeModel("deep.grv", layOutModel({}, "", nodes));
  char buffer[16];
  EXPECT_EQ(KEPO_GRV_Utils_GetNodeJsonStr(path.c_str(), kModelKey.c_str(), "deep", "/", buffer, sizeof buffer), -1);
}

TEST(JsonFile, Reads) {
  AlgLogCapture log;
  const std::string path = testing::TempDir() + "params.json";
  const std::string text = R"({"param": {"classes": {"num": 3}, "words": ["x", "yz"], "thresh": [0.5, 1]}})";
  ASSERT_EQ(writeFile(path, text.data(), text.size()), 0);
  kepo_grv_json_param_t param{path.c_str(), {}};
  kepo_grv_json_t json = nullptr;
  // A reserved entry that isn't 0 makes the call fail, and the log names its index.
  param.reserved[7] = 1;
  EXPECT_EQ(KEPO_GRV_Utils_JsonCreate(&json, &param), -1);
  EXPECT_NE(log.take().find("reserved size:30 [7] != 0\n"), std::string::npos);
  param.reserved[7] = 0;
  ASSERT_EQ(KEPO_GRV_Utils_JsonCreate(&json, &param), 0);

  node_value_t value{};
  EXPECT_EQ(KEPO_GRV_Utils_JsonRead(json, "/param/classes/num", &value), 0);
  EXPECT_EQ(value.data.i32, 3);
  EXPECT_EQ(KEPO_GRV_Utils_JsonRead(json, "param/classes/num", &value), -1);
  EXPECT_NE(log.take().find("get json value failed with key(param/classes/num)\n"), std::string::npos);
  // The strings are freed after each round, so the second one only works if every read hands out
  // new copies.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(KEPO_GRV_Utils_JsonRead(json, "/param/words", &value), 0);
    EXPECT_STREQ(value.data.strings[1], "yz");
    for (uint32_t k = 0; k < value.count; ++k) free(const_cast<char *>(value.data.strings[k]));
  }
  EXPECT_EQ(KEPO_GRV_Utils_JsonDestroy(json), 0);
  EXPECT_EQ(KEPO_GRV_Utils_JsonDestroy(nullptr), 0);
}

TEST(JsonFile, Refusals) {
  AlgLogCapture log;
  const std::string path = testing::TempDir() + "bad.json";
  const kepo_grv_json_param_t param{path.c_str(), {}};
  kepo_grv_json_t json = nullptr;
  // Both an empty file and a second value after the first are refused, and the handle stays null.
  for (const auto &[text, expected] :
       {std::pair<std::string, const char *>{"", "file size is null\n"}, {"{} {}", "Parser error : 2\n"}}) {
    ASSERT_EQ(writeFile(path, text.data(), text.size()), 0);
    EXPECT_EQ(KEPO_GRV_Utils_JsonCreate(&json, &param), -1);
    EXPECT_NE(log.take().find(expected), std::string::npos) << text;
    EXPECT_EQ(json, nullptr);
  }
}

TEST(ModelPath, Names) {
  struct Case {
    int32_t platform;
    uint32_t batch;
    uint32_t len;
    const char *expected;  // null: refused, and nothing written
    int32_t status;
  };
  AlgLogCapture log;
  // The first path has 29 characters, yet 30 bytes are refused and 31 accepted: the length must
  // exceed the text by 2. A shorter one gets len - 2 characters and the end, so 30 leaves 28
  // characters, up to ".gr". A length of 1 leaves just the end.
  for (const Case &c : {Case{92, 1, 64, "/models/det_nt98539_npu-1.grv", 0},
                        {92, 1, 31, "/models/det_nt98539_npu-1.grv", 0},
                        {92, 1, 30, "/models/det_nt98539_npu-1.gr", -1},
                        {92, 16, 32, "/models/det_nt98539_npu-16.grv", 0},
                        {92, 16, 31, "/models/det_nt98539_npu-16.gr", -1},
                        {92, 1, 1, "", -1},
                        {92, 1, 0, nullptr, -1},
                        {1, 1, 64, "/models/det_x86_npu-1.grv", 0},
                        {200, 1, 64, nullptr, -1},
                        {10, 1, 64, nullptr, -1}}) {
    kepo_grv_platform_config_t config{};
    config.platform_type = c.platform;
    config.batch_size = c.batch;
    char path[64] = "untouched";
    EXPECT_EQ(KEPO_GRV_Utils_GetModelPath("/models", "det", path, c.len, &config), c.status) << c.platform;
    EXPECT_STREQ(path, c.expected ? c.expected : "untouched");
  }
  EXPECT_NE(log.take().find("platform 9 is not supported, PLATFORM_TYPE:92, engine_number:1"), std::string::npos);

  // The variable's value takes the place of the chip's name in the path. It belongs to the whole
  // process, so it is removed again below.
  yra::env::set("GRV_CUSTOM_DYNASTY", "custom");
  kepo_grv_platform_config_t config{};
  config.platform_type = 92;
  char path[64];
  EXPECT_EQ(KEPO_GRV_Utils_GetModelPath("/models", "det", path, 64, &config), 0);
  // The batch size was left at 0 and goes into the name as it is.
  EXPECT_STREQ(path, "/models/det_custom_npu-0.grv");
  yra::env::unset("GRV_CUSTOM_DYNASTY");
}

TEST(Versions, OfAllThatIsNeeded) {
  const char *banner = nullptr;
  EXPECT_EQ(zqgrv_check_version(&banner), 0);
  // Found at 0 means that the banner starts with this text; what follows "V1." is left open.
  EXPECT_EQ(std::string(banner).find("[zqgrv] V2.2.0.1538781\n[vorpane] V1."), 0u) << banner;
}
