// "<folder>/node_info.<net>.json": what a net's pre-processing makes, and what its networks take and give.
#include "graph/src/utils/log.h"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include "algutils/include/kepo_matrix.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"
#include "graph/src/utils/File.h"
#include "graph/src/utils/Json.h"

namespace KEPO::GRV {

namespace {

using Json = json::Writer;

// The length is passed along, so the text needs no terminator; the key does.
void addText(Json &json, const char *key, std::string_view text) {
  json.Key(key);
  json.String(text.data(), static_cast<rapidjson::SizeType>(text.size()));
}

void addNumber(Json &json, const char *key, int64_t number) {
  json.Key(key);
  json.Int64(number);
}

// "1_3_224_224"
std::string joined(const int32_t *numbers, int32_t count) {
  std::string text;
  for (int32_t i = 0; i < count; ++i) text += (i == 0 ? "" : "_") + std::to_string(numbers[i]);
  return text;
}

// Nothing for a blob that the network doesn't have.
void addBlob(Json &json, const std::string &name, kepo_matrix_t matrix, int32_t json_type) {
  if (!matrix) return;
  json.Key(name.c_str());
  json.StartObject();
  // The type sits in the low four bits; the mask drops the rest, so 0x15 is looked up as 5.
  addText(json, "matrix_type", convertMatDtToStr(static_cast<int32_t>(KEPO_Matrix_Type(matrix) & 0xF)));
  // A negative type means that none is known, and is written as an empty text so that the key is
  // still there.
  addText(json, "json_data_type", json_type < 0 ? "" : convertMatDtToStr(json_type));
  addText(json, "sizes", joined(KEPO_Matrix_Sizes(matrix), KEPO_Matrix_Ndims(matrix)));
  addText(json, "steps", joined(KEPO_Matrix_Steps(matrix), KEPO_Matrix_Ndims(matrix)));
  json.EndObject();
}

// The node is asked for everything before the first key is written. A refused question makes the
// whole description fail, as dump_node_info then gives up.
int32_t describePreproc(Json &json, INode &node) {
  infer_name_type_t output{};
  int32_t scale_mode = 0;
  kepo_grv_reso_t reso{};
  GRV_CHECK_SOK(node.control(KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO, &output));
  GRV_CHECK_SOK(node.control(KEPO_GRV_NODE_PREPROC_GET_SCALE_MODE, &scale_mode));
  GRV_CHECK_SOK(node.control(KEPO_GRV_NODE_PREPROC_GET_OUTPUT_SIZE, &reso));
  addNumber(json, "fix_scale", scale_mode);
  addText(json, "dst_cs", convertCsToStr(output.value));
  addNumber(json, "reso_width", reso.width);
  addNumber(json, "reso_height", reso.height);
  return KEPO_GRV_SOK;
}

int32_t describeInference(Json &json, INode &node) {
  // The networks' types and matrices arrive as separate lists and are matched by blob name further
  // down, so their order need not agree.
  BlobRecords json_bottoms, bottoms, json_tops, tops;
  GRV_CHECK_SOK(json_bottoms.ask(node, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE));
  GRV_CHECK_SOK(bottoms.ask(node, NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_MARTIX));
  GRV_CHECK_SOK(json_tops.ask(node, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE));
  GRV_CHECK_SOK(tops.ask(node, NODE_CMD_INFER_GET_TOP_DATA_NAME_AND_MARTIX));
  // The node writes its texts straight into these arrays, which start out as zeros so that an
  // answer that writes nothing reads as empty.
  char engine[GRV_NODE_TEXT_SIZE] = {}, infer_type[GRV_NODE_TEXT_SIZE] = {}, version[GRV_NODE_NAME_SIZE] = {};
  uint64_t weight_size = 0;
  uint32_t batch = 0;
  GRV_CHECK_SOK(node.control(NODE_CMD_INFER_GET_INFER_NAME, engine));
  GRV_CHECK_SOK(node.control(NODE_CMD_INFER_GET_INFER_TYPE, infer_type));
  GRV_CHECK_SOK(node.control(NODE_CMD_INFER_GET_WEIGHT_SIZE, &weight_size));
  GRV_CHECK_SOK(node.control(NODE_CMD_INFER_GET_BATCH, &batch));
  GRV_CHECK_SOK(node.control(NODE_CMD_INFER_GET_INFER_VERSION, version));

  addText(json, "ai_sdk_version", textOf(version));
  addText(json, "cfg_version", node.m_graph->cfgVersion());
  addText(json, "engine", textOf(engine));
  addText(json, "infer_type", textOf(infer_type));
  addNumber(json, "weight_size", static_cast<int64_t>(weight_size));
  addNumber(json, "batch_size", batch);

  const auto &outputs = static_cast<const CInferenceNodeDef *>(node.m_node_def)->m_map_output_name;
  json.Key("top");
  json.StartObject();
  for (const std::string &top : node.m_top_name) {
    const auto names = outputs.find(top);
    // One json type can describe a top only if a single network output stands behind it. A top
    // made from 2 outputs, or one missing from the map, gets -1 and so an empty "json_data_type".
    const bool one_output = names != outputs.end() && names->second.size() == 1;
    addBlob(json, top, tops.matrixOf(top), one_output ? json_tops.valueOf(top) : -1);
  }
  json.EndObject();
  json.Key("bottom");
  json.StartObject();
  // A bottom for which the network reports no matrix is left out altogether.
  for (const std::string &bottom : node.m_bottom_name) {
    addBlob(json, bottom, bottoms.matrixOf(bottom), json_bottoms.valueOf(bottom));
  }
  json.EndObject();
  return KEPO_GRV_SOK;
}

}  // namespace

// The text is built in memory and written at the end, so a node that can't be described leaves no
// half-written file.
int32_t CSerialNet::dump_node_info() const {
  json::StringBuffer text;
  Json json(text);
  json.StartObject();
  // The steps are gone through once for each type, which gathers nodes of one type under one key
  // even when they are mixed in the net. Other types, the inserted ones among them, don't appear.
  for (const auto &[type, describe] :
       {std::pair(NodeTypePreproc, &describePreproc), std::pair(NodeTypeInference, &describeInference)}) {
    int count = 0;
    for (const Step &step : m_steps) {
      if (step.node->m_type != type) continue;
      // The group opens at the first node of its type, so a net without pre-processing has no
      // empty group for it. For two networks the count ends at 2, and the group is closed once
      // after the loop.
      if (count++ == 0) {
        json.Key(convertNodeTypeToString(type));
        json.StartObject();
      }
      json.Key(step.node->m_name.c_str());
      json.StartObject();
      if (describe(json, *step.node) != KEPO_GRV_SOK) return -1;
      json.EndObject();
    }
    if (count > 0) json.EndObject();
  }
  json.EndObject();
  // The net's name goes through fileNamePart, because it becomes part of a file name here and not
  // just a text in the file.
  return writeFile(m_dump_path + "/node_info." + fileNamePart(m_name) + ".json", text.GetString(), text.GetSize());
}

}  // namespace KEPO::GRV
