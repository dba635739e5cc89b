// Loading model containers, sound ones and damaged ones.
#include <gtest/gtest.h>

#include "graph/src/base/ZQModeParser.h"
#include "graph/src/utils/File.h"
#include "platform/novatek/network_records.h"
#include "sdk/core/env.h"
#include "tests/graph/support/model.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

using namespace KEPO::GRV;

namespace {

const std::string &kKey = kModelKey;

// The version 1.48 is the newest that the Versions test finds accepted, and "npu:1.2.3" is what
// Loads expects back as the engine version of a node with the engine "npu". DumpsItsSections
// compares this text byte for byte.
const std::string kVersion =
    R"({"version_cfg_file": "1.48.7", "version_engines": ["npu:1.2.3", "cpu:latest"], "version_alg": "V2"})";

// The node "net" has the name of a network in plain(): an Inference node without a network of its
// name is refused, as NodeDescriptions shows. The node "tool" comes first, so "net" is number 1 in
// the parsed list.
const std::string kNodes = R"([
  {"name": "tool", "type": "ToolConfig", "param": {"alg_name": "sample", "alg_version": "3"}},
  {"name": "net", "type": "Inference", "bottom": ["in"], "top": ["out"], "param": {
    "cnn_engine": "npu", "batchsize": 2, "map_input_name": ["in:data"], "map_output_name": ["out:prob"]}}])";

// Helpers that turn a load or a parse into one string, a fixed word for success or the log of the
// failure, so that a table of cases needs one expected text for each.
class ModelContainer : public testing::Test {
 protected:
  // Two networks, then the versions, then the nodes.
  static std::string plain() {
    // Gives four sections, which the tests address by number: 0 and 1 are the networks, 2 the
    // versions, 3 the nodes. The first network's 200000 bytes start at 1792, right behind the
    // header.
    return layOutModel({{"net", std::string(200000, 'n')}, {"more", "x"}}, kVersion, kNodes);
  }

  // Without a path the parser reads from memory. The key goes in as a C string and the container
  // with its size, since sealed bytes may hold zeros.
  static int32_t create(ZQModelParser &parser, const std::string &container, const std::string &key = kKey) {
    return parser.create(nullptr, container.data(), container.size(), key.c_str());
  }

  // "loaded", or what the log says.
  std::string loadSealed(const std::string &container, const std::string &key = kKey) {
    ZQModelParser parser;
    // Empties the log first, so that a failure is described by messages of this load alone.
    log_.take();
    if (create(parser, container, key) == 0) return "loaded";
    // Taken before parse() is tried, which may log more. A parser whose create() failed must
    // refuse to parse as well, and this is checked for each failing load.
    const std::string log = log_.take();
    IParser::NodeDefs node_defs;
    EXPECT_LT(parser.parse(node_defs, {}), 0);
    return log;
  }
  // Takes a copy, as sealing changes the bytes in place. Changes that a test made before this call
  // are sealed in, so the rule for the changed field is met, not the checksum that catches damage
  // done after sealing.
  std::string load(std::string container) {
    EXPECT_TRUE(sealModel(container, kKey));
    return loadSealed(container);
  }

  // "parsed", or what the log says.
  std::string parse(const std::string &version, const std::string &nodes) {
    // The container itself is sound, so create() has to succeed whatever the two texts hold: they
    // are judged by parse() only, and the log is emptied in between to return nothing else.
    std::string container = layOutModel({{"net", "n"}}, version, nodes);
    EXPECT_TRUE(sealModel(container, kKey));
    ZQModelParser parser;
    EXPECT_EQ(create(parser, container), 0);
    log_.take();
    IParser::NodeDefs node_defs;
    return parser.parse(node_defs, {}) == 0 ? "parsed" : log_.take();
  }

  DataTypes services_;  // a test that leaves memory taken fails
  // Holds what was logged since the last take(), which also empties it.
  AlgLogCapture log_;
};

}  // namespace

TEST_F(ModelContainer, Loads) {
  std::string container = plain();
  // The file gets the container as it is before the next line seals it in memory. Both ways of
  // loading must then give the same results, the file's length included.
  const std::string path = writeModel("sample.grv", container);
  ASSERT_TRUE(sealModel(container, kKey));

  for (const bool fromFile : {true, false}) {
    ZQModelParser parser;
    ASSERT_EQ(fromFile ? parser.create(path.c_str(), nullptr, 0, kKey.c_str()) : create(parser, container), 0)
        << log_.take();
    IParser::NodeDefs node_defs;
    ASSERT_EQ(parser.parse(node_defs, {}), 0) << log_.take();
    EXPECT_EQ(parser.fileLength(), container.size());
    EXPECT_EQ(parser.cfgVersion(), "1.48.7");
    EXPECT_EQ(parser.get_node_names(), (std::vector<std::string>{"tool", "net"}));
    ASSERT_EQ(node_defs.size(), 2u);

    // The definitions keep the order of the text. The cast is to a reference, so a node of another
    // class throws and fails the test.
    const auto &net = dynamic_cast<const CInferenceNodeDef &>(*node_defs[1]);
    EXPECT_EQ(net.m_engine_version, "1.2.3");
    // Must stop the test when it fails, since the next check reads 200000 bytes from the pointer.
    ASSERT_EQ(net.m_weight_size, 200000u);
    EXPECT_EQ(std::string(net.m_weight_data, net.m_weight_data + 200000), std::string(200000, 'n'));
    // A record lies directly in front of the weights: stepping back by one record from the data
    // finds it. It holds its own address.
    const auto *const head = reinterpret_cast<const grv_mem_extend_head_s *>(net.m_weight_data) - 1;
    EXPECT_EQ(head->guard, GRV_MEM_EXTEND_GUARD);
    EXPECT_EQ(head->virt, reinterpret_cast<uint64_t>(head));

    // Both releases must succeed without a message, and the weights must still be readable
    // afterwards while the parser and the definitions exist.
    log_.take();
    for (int engine = 0; engine < 2; ++engine) EXPECT_EQ(parser.releaseCnn(), 0);
    EXPECT_EQ(log_.take(), "");
    EXPECT_EQ(net.m_weight_data[0], 'n');
  }
}

// Each case changes one thing in the header of a fresh container, which is then sealed and loaded.
TEST_F(ModelContainer, HeaderRules) {
  struct Case {
    const char *what;
    void (*change)(model_header_t &header);
    const char *expected;
  };
  for (const Case &c : {
           // Only the first element names its type, which is enough to deduce the list's. The
           // version cases show its layout: in 0xFF0100FF the major is 0x01 and the minor 0x00,
           // and the outer bytes do not count, while 0x10300 has minor 3 and 0x20000 major 2.
           // Raising the section count from 4 to 5 uncovers an empty entry, region 4 counted from
           // 0.
           Case{"unchanged", [](model_header_t &) {}, "loaded"},
           {"magic", [](model_header_t &h) { h.magic ^= 1; }, "Eror: Model header Error"},
           {"header size", [](model_header_t &h) { h.header_size = 1793; }, "Eror: Model header Error"},
           {"free bits of the version", [](model_header_t &h) { h.version = 0xFF0100FF; }, "loaded"},
           {"minor", [](model_header_t &h) { h.version = 0x10300; }, "model minor: 3 should not be great than"},
           {"major", [](model_header_t &h) { h.version = 0x20000; }, "grv_packet major: 2, in grv major: 1"},
           {"17 sections", [](model_header_t &h) { h.num_sects = 17; }, "section num(17) should not be over than 16"},
           {"section of size 0", [](model_header_t &h) { ++h.num_sects; }, "section size(0) is illegal for region 4"},
           {"negative size", [](model_header_t &h) { h.sect_descs[3].size = -5; }, "section size(-5) is illegal"},
           {"total size", [](model_header_t &h) { ++h.total_size_lo; }, "model total size:0x"},
           {"total size, upper half", [](model_header_t &h) { h.total_size_hi = 1; }, "model total size:0x1"},
           {"bit 31 of an offset", [](model_header_t &h) { h.sect_descs[0].offset_lo |= 1u << 31; }, "loaded"},
           {"scrambling", [](model_header_t &h) { h.encrypt_type = 1; }, "only support encrypt mode: common type"},
           {"section type", [](model_header_t &h) { h.sect_descs[2].type = 3; }, "not support this SectType data: 3"},
           {"far offset", [](model_header_t &h) { h.sect_descs[2].offset_hi = ~0u; }, "is over than file size"},
           {"across the end", [](model_header_t &h) { ++h.sect_descs[3].size; }, "is over than file size"},
           {"huge section", [](model_header_t &h) { h.sect_descs[3].size = INT32_MAX; }, "read file 0x7fffffff bytes"},
           {"network's section", [](model_header_t &h) { h.sect_descs[0].size = 2047; }, "Cnn Sect size error"},
           {"one network twice", [](model_header_t &h) { h.sect_descs[h.num_sects++] = h.sect_descs[0]; },
            "model Crc32_or check fail"},
           {"extensions are not read",
            [](model_header_t &h) {
              // Becomes the fifth section. Its huge numbers do no harm to the load, as a section
              // of this type is passed over.
              h.sect_descs[h.num_sects++] = {MODEL_SECT_EXT, 1, INT32_MAX, 0xFFFF};
            },
            "loaded"},
           {"no sections", [](model_header_t &h) { h.num_sects = 0; }, "loaded"},
       }) {
    std::string container = plain();
    c.change(headerOf(container));
    const std::string result = load(container);
    EXPECT_NE(result.find(c.expected), std::string::npos) << c.what << ": " << result;
    // The search above would also accept a log that merely contains "loaded", so success and
    // failure are compared once more as a whole.
    EXPECT_EQ(result == "loaded", std::string(c.expected) == "loaded") << c.what;
  }
}

// Where a network's data lies is told by the record in its section, apart from the section's own
// place. The data may end exactly at the end of the file, not one byte later.
TEST_F(ModelContainer, NetworkRanges) {
  struct Case {
    uint64_t offset;
    uint64_t size;
    const char *expected;
  };
  const uint64_t length = plain().size();
  // With 10 bytes from length - 10 the range ends at the file's end and loads; 11 are too many.
  // UINT64_MAX + 2 and 2 + UINT64_MAX both wrap to 1, so a check that just added them would let
  // them pass. The whole file as data is within bounds, and the checksum is what refuses it.
  for (const Case &c : {Case{1792, 200000, "loaded"},
                        {1792, 0, "cnn_data_size is invalid: 0"},
                        {length - 10, 10, "loaded"},
                        {length - 10, 11, "exceeds file size"},
                        {UINT64_MAX, 2, "exceeds file size"},
                        {2, UINT64_MAX, "exceeds file size"},
                        {0, length, "model Crc32_or check fail"}}) {
    std::string container = plain();
    // Refers into the container's own bytes, so it holds only as long as the string is neither
    // resized nor replaced. load() works on a copy.
    auto &network = reinterpret_cast<model_cnn_desc_t &>(container[headerOf(container).sect_descs[0].offset()]);
    network.data_offset_lo = static_cast<uint32_t>(c.offset);
    network.data_offset_hi = static_cast<uint32_t>(c.offset >> 32);
    network.data_size_lo = static_cast<uint32_t>(c.size);
    network.data_size_hi = static_cast<uint32_t>(c.size >> 32);
    EXPECT_NE(load(container).find(c.expected), std::string::npos) << c.offset << " " << c.size;
  }
}

TEST_F(ModelContainer, DamagedBytes) {
  std::string sealed = plain();
  // The offsets are read while the container is still plain.
  const model_header_t header = headerOf(sealed);
  ASSERT_TRUE(sealModel(sealed, kKey));
  // Places on both sides of each border: inside the header, its last byte 1791, the first byte of
  // network data at 1792, the last of the 2048 bytes of section 0, and the start of the versions.
  for (const uint64_t at : {uint64_t{100}, uint64_t{1791}, uint64_t{1792}, header.sect_descs[0].offset() + 2047,
                            header.sect_descs[2].offset()}) {
    std::string damaged = sealed;
    damaged[at] ^= 4;
    EXPECT_NE(loadSealed(damaged).find("model Crc32_or check fail"), std::string::npos) << at;
  }
  // Cuts the file to nothing, to one byte, to just short of the header, to the header alone, and
  // by its last byte. Which message comes is left open, as different checks may be the first to
  // notice.
  for (const size_t size : {size_t{0}, size_t{1}, size_t{1791}, size_t{1792}, sealed.size() - 1}) {
    EXPECT_NE(loadSealed(sealed.substr(0, size)), "loaded") << size;
  }
}

TEST_F(ModelContainer, WrongKeys) {
  std::string sealed = plain();
  ASSERT_TRUE(sealModel(sealed, kKey));
  std::string key = kKey;
  // Changes one character and keeps the length, so the key is complete and only its content is
  // wrong.
  key[10] = 'Z';
  EXPECT_NE(loadSealed(sealed, key).find("the key may be wrong"), std::string::npos);
  // 80 characters of base64 carry 6 bits each, 480 bits or 60 bytes, 4 fewer than a key needs.
  const std::string log = loadSealed(sealed, kKey.substr(0, 80));
  EXPECT_NE(log.find("shorter than 64 bytes"), std::string::npos) << log;
  EXPECT_EQ(log.find("AAECAw"), std::string::npos);
}

TEST_F(ModelContainer, NothingToRead) {
  ZQModelParser parser;
  EXPECT_LT(parser.create(nullptr, nullptr, 0, kKey.c_str()), 0);
  EXPECT_NE(log_.take().find("input file handle is NULL  and  mem is NULL"), std::string::npos);
  EXPECT_LT(parser.create("/nowhere.grv", nullptr, 0, kKey.c_str()), 0);
  EXPECT_NE(log_.take().find("open model file(/nowhere.grv) fail"), std::string::npos);
  // On Linux fopen can open a folder for reading, yet the parser must report it like a file that
  // cannot be opened.
  EXPECT_LT(parser.create("/", nullptr, 0, kKey.c_str()), 0);
  EXPECT_NE(log_.take().find("open model file(/) fail"), std::string::npos);

  std::string sealed = plain();
  ASSERT_TRUE(sealModel(sealed, kKey));
  // The first network has its memory by then, so the refused load must give it back, or services_
  // fails the test.
  nvt_host::failCalls("hd_common_mem_alloc", 1, 2);  // the second network, on both memories
  EXPECT_NE(loadSealed(sealed).find("for cnn is failed"), std::string::npos);
}

TEST_F(ModelContainer, Versions) {
  struct Case {
    const char *version;
    const char *expected;
  };
  // 4294967297 is 2^32 + 1 and would pass as major 1 if cut to 32 bits; 4294967296 would become
  // minor 0. An engine needs one colon with text behind it. A version that is missing or no string
  // is let through.
  for (const Case &c : {
           Case{R"({"version_cfg_file": "1.49.0"})", "in model cfg minor: 49, in grv minor: 48"},
           {R"({"version_cfg_file": "2.0.0"})", "in model cfg major : 2, in grv major : 1"},
           {R"({"version_cfg_file": "4294967297.0.0"})", "cfg major not match"},
           {R"({"version_cfg_file": "1.4294967296.0"})", "cfg minor version is too high"},
           {R"({"version_cfg_file": "1.48."})", "must major.minor.patch"},
           {R"({"version_cfg_file": "1..0"})", "parsed"},
           {R"({"version_cfg_file": 1})", "parsed"},
           {R"({"version_engines": ["npu"]})", "have no version"},
           {R"({"version_engines": ["npu:"]})", "have no version"},
           {R"({"version_engines": ["a:b:c"]})", "have no version"},
           {R"({"version_engines": "npu:1"})", "have no version"},
           {R"({"version_engines": [7]})", "have no version"},
           {"[]", "parsed"},
           {"{", "in Model Version.json Parser error"},
       }) {
    EXPECT_NE(parse(c.version, "[]").find(c.expected), std::string::npos) << c.version;
  }
}

TEST_F(ModelContainer, NodeDescriptions) {
  struct Case {
    std::string nodes;
    const char *expected;
  };
  // Brackets nested 100000 deep must not exhaust the stack. Left open they are an error of syntax;
  // closed, they are a list whose first element has no type.
  const std::string deep(100000, '[');
  // In the case with the long fraction, 11 digits behind the point lower the exponent -2147483639
  // to -2147483650, below the least 32-bit integer, so the text is refused. The same characters
  // inside a string, even after an escaped quote, are no number and must parse. Two nodes may
  // share a name.
  for (const Case &c : {
           Case{"{}", "in Model Config.json Parser error"},
           {"[}", "in Model Config.json Parser error"},
           {"[1]", "have no type, node id:0"},
           {R"([{"type": "Split"}])", "creat NodeDef fail m_error_code:-1"},
           {R"([{"name": "a", "type": "DataConvert"}])", "this nodetype DataConvert is no support now\n"},
           {R"([{"name": "other", "type": "Inference"}])", "can't find node other in json file!"},
           {R"([{"name": "a", "type": "Split"}, {"name": "a", "type": "Transpose"}])", "parsed"},
           {"[0.00000000001e-2147483639]", "in Model Config.json Parser error :13"},
           {R"([{"name": "\"1e-2147483639", "type": "Split", "param": [1e-300, -2147483639]}])", "parsed"},
           {deep, "in Model Config.json Parser error"},
           {deep + std::string(100000, ']'), "have no type, node id:0"},
       }) {
    // Shows only the start of the text, as the nested ones have 100000 characters and more.
    EXPECT_NE(parse(kVersion, c.nodes).find(c.expected), std::string::npos) << c.nodes.substr(0, 80);
  }
}

TEST_F(ModelContainer, DumpsItsSections) {
  const std::string folder = testing::TempDir();
  // These settings belong to the whole process, so they are removed at the end, or later tests
  // would write files too.
  yra::env::set("ZQGRV_GRAPH_DUMP_MODLE_SWITCH", "1");
  yra::env::set("ZQGRV_DUMP_PATH", folder);
  std::string container = layOutModel({{"../a\nb", "blob"}}, kVersion, "[]");
  ASSERT_TRUE(sealModel(container, kKey));
  ZQModelParser parser;
  ASSERT_EQ(create(parser, container), 0);
  IParser::NodeDefs node_defs;
  EXPECT_EQ(parser.parse(node_defs, {}), 0);

  const auto content = [&](const std::string &name) {
    char text[4096];
    // No separator is put in, because TempDir() ends with one.
    const File file = openFile(folder + name, "rb");
    return file ? std::string(text, fread(text, 1, sizeof text, file.get())) : "no file";
  };
  EXPECT_EQ(content("model_version.json"), kVersion);
  EXPECT_EQ(content("net_config.json"), "[]");
  // The slash and the line break of the network's name become underscores, so the file stays in
  // the folder. The 4 matches the four bytes of "blob".
  EXPECT_EQ(content("model_.._a_b_4.bin"), "blob");

  yra::env::set("ZQGRV_DUMP_PATH", "/nowhere");
  // A dump that cannot be written makes the parse fail, though the same parser has just parsed
  // this model.
  EXPECT_EQ(parser.parse(node_defs, {}), -1);
  yra::env::unset("ZQGRV_GRAPH_DUMP_MODLE_SWITCH");
  yra::env::unset("ZQGRV_DUMP_PATH");
}

TEST(ModelPacker, RefusesWhatNoContainerHolds) {
  std::vector<ModelNetwork> many;
  // Names of 31 characters, the longest that pass here, and different in the last one only.
  for (int i = 0; i < 15; ++i) many.push_back({std::string(30, 'n') + static_cast<char>('a' + i), "x"});
  // An empty text takes no section: 15 networks and the nodes fill the 16 that a header allows.
  // With versions as well there would be 17, hence room for 14 networks.
  EXPECT_EQ(faultOfModel(many, "", kNodes), "");
  EXPECT_EQ(faultOfModel(many, kVersion, kNodes), "there is room for 14 networks");
  EXPECT_NE(faultOfModel({{std::string(32, 'n'), "x"}}, "", ""), "");
  EXPECT_NE(faultOfModel({{"n", "x"}, {"n", "y"}}, "", ""), "");
  EXPECT_NE(faultOfModel({{"n", ""}}, "", ""), "");
  EXPECT_NE(faultOfModel({}, "{", ""), "");
  EXPECT_NE(faultOfModel({}, "", "{}"), "");
}
