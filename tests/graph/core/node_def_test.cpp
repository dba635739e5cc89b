// Definitions of nodes, made from their descriptions.
#include <gtest/gtest.h>
#include <rapidjson/document.h>

#include <cstring>
#include <list>

#include "graph/src/core/NodeDef.h"
#include "tests/support/alg_log_capture.h"

using namespace KEPO::GRV;

namespace {

// The name must equal that of the nodes below, "n", for an Inference node to find its weights. The
// size 7 comes back as m_weight_size and as 0x7 in the printed text.
const std::vector<CnnSection> kNetworks = {{"n", reinterpret_cast<const uint8_t *>("weights"), 7}};
// Looked up by the cnn_engine of the node.
const std::map<std::string, std::string> kEngines = {{"npu", "1.2.3"}};

using Make = std::unique_ptr<INodeDef> (*)(const json::Value &node);

// Gives each constructor the same plain signature, so that the table of kinds can point to it.
template <class Definition>
std::unique_ptr<INodeDef> make(const json::Value &node) {
  return std::make_unique<Definition>(node);
}
// This kind also needs the weights and the engine versions, so the template doesn't fit it.
std::unique_ptr<INodeDef> makeInference(const json::Value &node) {
  return std::make_unique<CInferenceNodeDef>(node, kNetworks, kEngines);
}

// A kind with the least that its "param" must have.
struct Kind {
  const char *type;
  Make make;
  const char *param;
};
// Keep each entry minimal: RequiredKeys takes out every member in turn and expects a refusal, so
// an optional key in here would fail that test. Optional keys belong in the changes that a test
// hands to define.
const Kind kKinds[] = {
    {"ToolConfig", make<CCnnProfileNodeDef>, R"({"alg_name": "a", "alg_version": "1"})"},
    {"Preproc", make<CPreprocNodeDef>,
     R"({"resize_mode": "area", "fixed_scale": 0, "fill_color": [1, 2], "csc_mode": "jpeg", "color_space": "rgb",
         "resize_width": 4, "resize_height": 3})"},
    {"Resize", make<CResizeNodeDef>,
     R"({"resize_mode": "area", "fixed_scale": 1, "fill_color": [], "resize_width": 4, "resize_height": 3})"},
    {"Convert", make<CConvertNodeDef>, R"({"csc_mode": "jpeg", "color_space": "rgb"})"},
    {"Mean", make<CMeanNodeDef>, R"({"mean": [1, 2.5]})"},
    {"Norm", make<CNormNodeDef>, R"({"norm": [1]})"},
    {"Permute", make<CPermuteNodeDef>, R"({"order": [0, 3, 1, 2]})"},
    {"Flatten", make<CFlattenNodeDef>, R"({"axis": 1, "end_axis": 3})"},
    {"ResultTransform", make<CResultTransformNodeDef>, R"({"trans_type": "ssd"})"},
    {"Custom", make<CCustomNodeDef>, R"({"custom_type": "PlateGrayEdge"})"},
    {"Inference", makeInference,
     R"({"cnn_engine": "npu", "batchsize": 2, "map_input_name": ["in:data"], "map_output_name": ["out:prob"]})"},
    {"Yolo", make<CYoloPostNodeDef>,
     R"({"yolo_type": "v8", "nms": 0.5, "activate_type": "logistic", "multi_objects": 0, "batch_group_size": 1,
         "max_object_num": 10, "classes": {"num": 2, "activation_thresh": [0.5, 0.6]},
         "anchors": {"num": 2, "boxes": [[1, 2], [3, 4]]}})"},
    {"Detr", make<CDetrNodeDef>,
     R"({"nms": 1, "batch_group_size": 1, "max_object_num": 10, "classes": {"num": 3, "activation_thresh": [0.5]}})"},
    {"VLFusionHead", make<CVLFusionHeadNodeDef>,
     R"({"nms": 1, "batch_group_size": 1, "max_object_num": 10, "pre_nms_top_n": 5, "disable_minus_one": 0,
         "score_agg": "MEAN", "classes": {"num": 3, "activation_thresh": [0.5]}})"},
};

// Every definition is made from the minimal description of its kind, which define parses, alters
// and passes to the kind's constructor. The constructor doesn't throw on bad input but sets
// m_error_code, so tests read that first and then the parsed fields or the printed text. The
// fixture keeps the JSON documents until the test ends.
class NodeDefinitions : public testing::Test {
 protected:
  // A node of a kind, with a part of its parameters replaced or added.
  std::unique_ptr<INodeDef> define(const char *type, const char *changes = "{}") {
    // The type must be one of the table's, as nothing else ends the search.
    const Kind *kind = kKinds;
    while (strcmp(kind->type, type) != 0) ++kind;
    documents_.emplace_back();
    json::Document &node = documents_.back();
    node.Parse((std::string(R"({"name": "n", "type": ")") + type + R"(", "param": )" + kind->param + "}").c_str());
    // Sharing the allocator lets merge move values from one document into the other without
    // copying, and they live as long as the node does.
    json::Document change(&node.GetAllocator());
    EXPECT_FALSE(change.Parse(changes).HasParseError()) << changes;
    merge(node["param"], change, node.GetAllocator());
    return kind->make(node);
  }

  // Objects are merged member by member, while all else, arrays too, is replaced whole. So
  // {"classes": {"num": 3}} on Yolo changes the number and keeps its two thresholds. Values are
  // moved, which leaves the source hollow: a change can be merged only once.
  static void merge(json::Value &to, json::Value &from, json::Document::AllocatorType &allocator) {
    for (auto &member : from.GetObject()) {
      const auto found = to.FindMember(member.name);
      if (found == to.MemberEnd()) {
        to.AddMember(member.name, member.value, allocator);
      } else if (member.value.IsObject()) {
        merge(found->value, member.value, allocator);
      } else {
        found->value = member.value;
      }
    }
  }

  // Takes each member out in turn, those of members too.
  void expectAllRequired(const Kind &kind, json::Document &node, json::Value &object) {
    // Renaming a member instead of removing it keeps the count and the order, so the index stays
    // good. Inner members are tried while the outer ones are intact, so each refusal has just one
    // cause. Arrays are not entered.
    for (rapidjson::SizeType i = 0; i < object.MemberCount(); ++i) {
      auto member = object.MemberBegin() + i;
      if (member->value.IsObject()) expectAllRequired(kind, node, member->value);
      // A copy, because the name in the document is about to be overwritten.
      const std::string name = member->name.GetString();
      member->name.SetString("gone");
      EXPECT_EQ(kind.make(node)->m_error_code, -1) << kind.type << " without " << name;
      // The local string dies at the end of this round, so the document needs its own copy. The
      // literal "gone" could be referenced as it is.
      member->name.SetString(name.c_str(), node.GetAllocator());
    }
  }

  // A list never moves its elements, so a reference to an earlier document holds when a test
  // defines further nodes.
  std::list<json::Document> documents_;
  AlgLogCapture log_;
};

}  // namespace

TEST_F(NodeDefinitions, RequiredKeys) {
  for (const Kind &kind : kKinds) {
    json::Document node;
    node.Parse((std::string(R"({"name": "n", "type": ")") + kind.type + R"(", "param": )" + kind.param + "}").c_str());
    ASSERT_FALSE(node.HasParseError()) << kind.type;
    // The untouched description must pass first, or the refusals that follow would prove nothing.
    EXPECT_EQ(kind.make(node)->m_error_code, 0) << kind.type << log_.take();
    // Starts at the node itself, so "name", "type" and "param" are tried as well as the
    // parameters.
    expectAllRequired(kind, node, node);
  }
  // Passing checks never take the log, so it still holds the messages of all kinds. A refusal
  // quotes the failed condition from the source, key included.
  EXPECT_NE(
      log_.take().find(R"(m_utilsFunc.get_value(CfgValue, "param/fill_color", m_aFillColorRGB, size) == KEPO_GRV_SOK)"),
      std::string::npos);
}

TEST_F(NodeDefinitions, Refusals) {
  struct Case {
    const char *type;
    const char *changes;
  };
  // Each case spoils one thing in a description that is otherwise accepted. Lists are too long or
  // too short: four fill colors for three places, three numbers for an order of four. Entries lack
  // their name, as "4,3,8,8" does, or their value, as "in" does. Class counts are negative, too
  // large, or don't match, as with three classes for Yolo's two thresholds.
  for (const Case &c : {Case{"Preproc", R"({"fill_color": [1, 2, 3, 4]})"},
                        {"Permute", R"({"order": [0, 2, 3]})"},
                        {"Mean", R"({"mean": [1, 2, 3, 4]})"},
                        {"Inference", R"({"batchsize": -1})"},
                        {"Inference", R"({"dynamic_shape": [{"max": ["4,3,8,8"]}]})"},
                        {"Inference", R"({"dynamic_shape": [{"min": ["in:4"]}]})"},
                        {"Inference", R"({"bottom_no_check": ["in"]})"},
                        {"Yolo", R"({"classes": {"num": 3}})"},
                        {"Yolo", R"({"classes": {"num": -1}})"},
                        {"VLFusionHead", R"({"classes": {"num": 2000000000}})"},
                        {"Inference", R"({"dynamic_shape": [{"max": ["in:,"]}]})"},
                        {"Detr", R"({"classes": {"num": -1}})"}}) {
    EXPECT_EQ(define(c.type, c.changes)->m_error_code, -1) << c.type << c.changes;
  }
}

TEST_F(NodeDefinitions, Preproc) {
  const auto node_def = define("Preproc", R"({"mean": [1, 2], "norm": [1, 2, 3, 4]})");
  // Casting to a reference throws if the definition is of another kind, so the test fails right
  // here.
  const auto &preproc = dynamic_cast<CPreprocNodeDef &>(*node_def);
  // The description gives two of three colors; the last one stays 0.
  EXPECT_EQ(preproc.m_aFillColorRGB[1], 2);
  EXPECT_EQ(preproc.m_aFillColorRGB[2], 0);
  EXPECT_EQ(preproc.m_mean_size, 2u);
  EXPECT_EQ(preproc.m_norm_size, 3u);  // too many: as if there were none
  EXPECT_EQ(preproc.m_norm[0], 1);
}

TEST_F(NodeDefinitions, Inference) {
  // Only "map_output_name" replaces something that the minimal description has; the other keys are
  // added to it.
  const auto node_def = define("Inference", R"({
      "dynamic_shape": [{"max": ["in:4,3,8,8"]}], "map_output_name": ["out:o1", "same", "out:o2:x"],
      "blobname_dim0_diff": ["out", "nothing"], "bottom_no_check": ["in:0", "in:1"], "top_mem_type": ["out:host"]})");
  const auto &inference = dynamic_cast<CInferenceNodeDef &>(*node_def);
  EXPECT_EQ(inference.m_error_code, 0);
  EXPECT_EQ(inference.m_weight_size, 7u);
  EXPECT_EQ(inference.m_engine_version, "1.2.3");
  // The first number of the largest shape, 4, wins over the "batchsize" of 2.
  EXPECT_EQ(inference.m_batch_size, 4);
  // Only the first colon separates, so "out:o2:x" adds "o2:x" to the names of out. An entry
  // without a colon stands for itself.
  const CInferenceNodeDef::NameMap outputs = {{"out", {"o1", "o2:x"}}, {"same", {"same"}}};
  EXPECT_EQ(inference.m_map_output_name, outputs);
  // The blob's name is translated to the network's first name for it. A blob that isn't mapped is
  // dropped without an error.
  EXPECT_EQ(inference.m_blobname_dim0_diff, std::vector<std::string>{"o1"});
  // Of two entries for the same blob the later one wins, and the log tells of the clash.
  EXPECT_EQ(inference.m_bottom_no_check.at("in"), "1");
  EXPECT_NE(log_.take().find("item in is already existed\n"), std::string::npos);
}

TEST_F(NodeDefinitions, Thresholds) {
  // A single threshold is spread over all classes, here three, and this goes for both lists.
  const auto detr = define("Detr", R"({"classes": {"nms_thresh": [0.4]}})");
  EXPECT_EQ(dynamic_cast<CDetrNodeDef &>(*detr).m_thresh, std::vector<float>(3, 0.5f));
  EXPECT_EQ(dynamic_cast<CDetrNodeDef &>(*detr).m_nms_thresh, std::vector<float>(3, 0.4f));
  // Yolo keeps its one value as it is, although it has two classes.
  const auto yolo = define("Yolo", R"({"classes": {"nms_thresh": [0.4]}})");
  EXPECT_EQ(dynamic_cast<CYoloPostNodeDef &>(*yolo).m_nms_thresh, std::vector<float>(1, 0.4f));
  // No classes at all are accepted, unlike a negative number, and the thresholds are then empty.
  const auto none = define("VLFusionHead", R"({"classes": {"num": 0}})");
  EXPECT_EQ(none->m_error_code, 0);
  EXPECT_TRUE(dynamic_cast<CVLFusionHeadNodeDef &>(*none).m_thresh.empty());
}

TEST_F(NodeDefinitions, YoloActivation) {
  // "default" is no activation of its own; the type of the network decides what it stands for.
  for (const auto &[type, activation] : {std::pair{"v8", "logistic"}, {"v5_rot180", "smooth_logistic"}}) {
    const auto yolo =
        define("Yolo", (std::string(R"({"activate_type": "default", "yolo_type": ")") + type + "\"}").c_str());
    EXPECT_EQ(dynamic_cast<CYoloPostNodeDef &>(*yolo).m_str_activate_type, activation);
  }
}

TEST_F(NodeDefinitions, Printed) {
  // The text is the end of what the node prints, compared byte by byte, so spacing and spelling
  // count. Two cases for Resize show that the fill color appears with a scale mode of 1 and not
  // with 0.
  const struct {
    const char *type, *changes, *text;
  } cases[] = {
      {"ToolConfig", "{}", "****************n**************\nm_type\t\t:ToolConfig\nalgName\t\t:a\n"},
      {"Preproc", R"({"mean": [1, 2.5], "norm": [0.5]})",
       "run device\t:\nresize mode\t:area\nscale mode\t:0\nfill color\t:1,2,0\ncsc mode\t:jpeg\nis_cvt_first\t:0\n"
       "mean value\t:1.00,2.50,\nnorm value\t:0.500000,\ncolorspace\t:rgb\nresize width\t:4\nresize height\t:3\n"},
      {"Resize", "{}", "resize height\t:3\nresize mode\t:area\nscale mode\t:1\nfill color: 0,0,0\n"},
      {"Resize", R"({"fixed_scale": 0})", "resize mode\t:area\nscale mode\t:0\n"},
      {"Convert", "{}", "cscMode\t\t:jpeg\ncolorspace\t:rgb\n"},
      {"Mean", "{}", "mean value\t:1.00,2.50,\n"},
      {"Norm", "{}", "norm value\t:1.000000,\n"},
      {"Permute", "{}", "order nums\t: 4\norder\t\t:0312\n"},
      {"Flatten", "{}", "axis\t\t: 1\nend_axis\t: 3\n"},
      {"ResultTransform", "{}", "trans_type\t: ssd\n\n"},
      {"Custom", "{}", "custom_type\t: PlateGrayEdge\n\n"},
      {"Inference", R"({"infer_type": "int8", "top_mem_type": ["out:host"]})",
       "wetght size\t:0x7\nbatch size\t:2\ninfer datatype\t:int8\nmap input name\t:in -> data,  \n"
       "map output name\t:out -> prob,  \noutput mem type\t:out >> host,  \n"},
      {"Yolo", "{}",
       "run device\t:\nyolo type\t:v8\nactiva type\t:logistic\nmulti objs\t:0\nnms all\t\t:0.50\nclass num\t:2\n"
       "max obj num\t:10\nbatch group size:1\nlayer num\t:2\nthresh\t\t:0.50,0.60,\nnms class\t:\n"
       "anchors\t\t:1.00, 2.00, \n\t\t 3.00, 4.00, \n"},
      {"Detr", R"({"classes": {"nms_thresh": [0.25]}})",
       "class num\t:3\nmax obj num\t:10\nbatch group size:1\nthresh\t\t:0.50,0.50,0.50,\nnms class\t:0.25, 0.25, 0.25, "
       "\n"},
      {"VLFusionHead", R"({"classes": {"minimum_attr_thresh": [0.75]}})",
       "score_agg\t:MEAN\ndisable_minus_one\t:0\nnms all\t\t:1.00\nclass num\t:3\nmax obj num\t:10\nbatch group "
       "size:1\n"
       "pre_nms_top_n\t:5\nthresh\t\t:0.50,0.50,0.50,\nnms class\t:\nminimum_attr_thresh\t:0.75, 0.75, 0.75, \n"},
  };
  for (const auto &[type, changes, expected] : cases) {
    // Made before the capture starts, so nothing that a constructor might print gets into the
    // text.
    const auto node_def = define(type, changes);
    testing::internal::CaptureStdout();
    node_def->dump_params();
    node_def->dump_kind_params();
    const std::string text = testing::internal::GetCapturedStdout();
    // Only as much of the end is compared as is expected, which leaves out the part common to all
    // nodes. If less was printed than expected, the start is 0 and the whole text is compared.
    const size_t start = text.size() - std::min(text.size(), strlen(expected));
    EXPECT_EQ(text.substr(start), expected) << text;
  }
}

namespace {

// The registered functions are plain pointers and can't reach the test's locals, hence a global.
// The test sets it back to 0 before it counts.
int destroyed = 0;

// Reads "/size" and keeps it.
int32_t parseSize(register_node_share_t *share) {
  node_value_t size{};
  // The path starts at "param", so it finds the 7 of "size" there. On failure it returns before
  // anything is allocated, and private_data stays as it was.
  if (share->get_param_value(share->node_def, "/size", &size) != 0) return -1;
  // From here on the share owns the number, until freeSize deletes it.
  share->private_data = new int32_t(size.data.i32);
  return 0;
}
int32_t freeSize(register_node_share_t *share) {
  // Deleting a null pointer does nothing, so this also works when nothing was kept. Clearing the
  // pointer makes a second call harmless to the memory, though it would still be counted.
  delete static_cast<int32_t *>(share->private_data);
  share->private_data = nullptr;
  ++destroyed;
  return 0;
}

RegisterMap registered() {
  // All functions but the two set below stay null.
  graph_register_node_param_t param{};
  strcpy(param.name, "mine");
  param.NodeParse = parseSize;
  param.destroy = freeSize;
  // The key is what a node's "register_name" is looked up by.
  return {{param.name, param}};
}

}  // namespace

TEST_F(NodeDefinitions, RegisteredFunctions) {
  json::Document node;
  node.Parse(R"({"name": "n", "type": "Register", "bottom": ["a", "b"], "top": ["c"],
                 "param": {"register_name": "mine", "size": 7}})");
  destroyed = 0;
  {
    // The map is a temporary that is gone after this line, while destroy is called at the end of
    // the block. The definition therefore has to keep its own copy of what it needs.
    CRegisterNodeDef node_def(node, registered());
    ASSERT_EQ(node_def.m_error_code, 0);
    EXPECT_EQ(*static_cast<int32_t *>(node_def.m_register_node_share.private_data), 7);
    // The lengths of "bottom" and "top".
    EXPECT_EQ(node_def.m_register_node_share.input_num, 2);
    EXPECT_EQ(node_def.m_register_node_share.output_num, 1);
  }
  EXPECT_EQ(destroyed, 1);  // no engine has taken it over

  // Three ways to be refused: nothing is registered under the name, the node's own parser fails
  // for want of "size", and no name is given. The removals add up, so the last node lacks both
  // keys.
  EXPECT_EQ(CRegisterNodeDef(node, {}).m_error_code, -1);
  node["param"].RemoveMember("size");
  EXPECT_EQ(CRegisterNodeDef(node, registered()).m_error_code, -1);
  node["param"].RemoveMember("register_name");
  EXPECT_EQ(CRegisterNodeDef(node, registered()).m_error_code, -1);
}
