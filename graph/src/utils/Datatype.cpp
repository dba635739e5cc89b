/*
 * Translates texts, matrix type codes, inference type codes and colour space codes into each other
 * by linear search through constant tables. Lookups by text and by code go through find, which
 * takes the first row that matches, so the order of rows decides where a code stands in more than
 * one. The public functions turn a missing row into their own invalid value. Nothing is changed at
 * run time, so calls may come in any order.
 */
#include "graph/src/utils/log.h"

#include "graph/src/utils/Datatype.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "algutils/include/colorspace.h"
#include "algutils/include/fyn_inference.h"

namespace KEPO::GRV {

namespace {

// The result points into the table itself, so its distance from the table's start is the row's
// index; findNodeType relies on that.
template <class Row, size_t N, class Match>
const Row *find(const Row (&table)[N], Match match) {
  const Row *const row = std::find_if(std::begin(table), std::end(table), match);
  return row == std::end(table) ? nullptr : row;
}

// A name with its code. The other case is another spelling; null where there is none.
struct Name {
  const char *lower;
  const char *upper;
  int32_t code;
};

template <size_t N>
const Name *findText(const Name (&table)[N], const std::string &text) {
  // The null test must stay in front of the second comparison, since a std::string may not be
  // compared with a null pointer. Mixed case such as "Fp32" matches neither spelling.
  return find(table, [&](const Name &name) { return text == name.lower || (name.upper && text == name.upper); });
}

// A name's position is its code, so the order must be that of the NodeType enumerators.
constexpr const char *NodeTypeStr[] = {
    "ToolConfig", "Preproc",     "Inference", "Yolo",     "Resize",   "Convert",  "Norm",         "Mean",
    "Constants",  "DataConvert", "TopN",      "Split",    "Permute",  "Flatten",  "STN",          "ResultTransform",
    "Custom",     "Register",    "Transpose", "Proposal", "RoiAlign", "Algutils", "VLFusionHead", "Detr",
};
// Guards the length only: a forgotten name stops the build, two swapped names do not.
static_assert(std::size(NodeTypeStr) == NodeTypeDetr + 1);

// KEPO_MATRIX_16S stands in two rows. "mix" is read as that code, but the code is written back as
// "int16", because that row comes first.
constexpr Name kElementTypes[] = {
    {"uint8", "UINT8", KEPO_MATRIX_8U},
    {"int8", "INT8", KEPO_MATRIX_8S},
    {"uint16", "UINT16", KEPO_MATRIX_16U},
    {"int16", "INT16", KEPO_MATRIX_16S},
    {"int32", "INT32", KEPO_MATRIX_32S},
    {"fp32", "FP32", KEPO_MATRIX_32F},
    {"fp64", "FP64", KEPO_MATRIX_64F},
    {"fp16", "FP16", KEPO_MATRIX_16F},
    {"int32_q12", "INT32_Q12", KEPO_MATRIX_32S_Q12},
    {"mix", "MIX", KEPO_MATRIX_16S},
};

constexpr uint32_t kElementBytes[] = {1, 1, 2, 2, 4, 4, 8, 2};  // by base type

struct TypeCodes {
  int32_t matrix;
  uint32_t infer;
};
// Searched in both directions. No code is repeated on either side, so a type listed here survives
// the way there and back.
constexpr TypeCodes kInferTypes[] = {
    {KEPO_MATRIX_32F, FYN_DT_FLOAT32}, {KEPO_MATRIX_16F, FYN_DT_FLOAT16}, {KEPO_MATRIX_8S, FYN_DT_INT8},
    {KEPO_MATRIX_32S, FYN_DT_INT32},   {KEPO_MATRIX_8U, FYN_DT_UINT8},    {KEPO_MATRIX_32S_Q12, FYN_DT_INT32_Q12},
    {KEPO_MATRIX_16S, FYN_DT_INT16},
};

// The colour spaces that a graph knows, with the pictures' codes. The first row of one has the name that it is shown
// by.
constexpr Name kColorSpaces[] = {
    {"i420", "I420", ZQYRA_COLORSPACE_I420},   {"y", "Y", ZQYRA_COLORSPACE_GRAY},
    {"gray", "GRAY", ZQYRA_COLORSPACE_GRAY},   {"nv12", "NV12", ZQYRA_COLORSPACE_NV12},
    {"nv21", "NV21", ZQYRA_COLORSPACE_NV21},   {"rgb", "RGB", ZQYRA_COLORSPACE_RGB24},
    {"rgbp", "RGBP", ZQYRA_COLORSPACE_RGB24P}, {"bgr", "BGR", ZQYRA_COLORSPACE_BGR24},
    {"bgrp", "BGRP", ZQYRA_COLORSPACE_BGR24P}, {"argb", "ARGB", ZQYRA_COLORSPACE_ARGB},
    {"rgba", "RGBA", ZQYRA_COLORSPACE_RGBA},   {"bgra", "BGRA", ZQYRA_COLORSPACE_BGRA},
};

// Also decides which spaces the graph accepts at all: both converters between images' and
// pictures' codes fail for a space without a row.
const Name *findColorSpace(uint32_t zqyra_cs) {
  return find(kColorSpaces, [=](const Name &each) { return static_cast<uint32_t>(each.code) == zqyra_cs; });
}

// These codes belong to this table alone: "default" is 7 here but 10 in kDevices, where 7 is
// "dvpp".
constexpr Name kInferDevices[] = {
    {"x86", "X86", 0},    {"gpu", "GPU", 1},         {"dsp", nullptr, 4}, {"npu", nullptr, 5},
    {"npu1", nullptr, 6}, {"default", "DEFAULT", 7}, {"", nullptr, 7},
};
constexpr Name kDevices[] = {
    {"x86", "X86", 0},   {"gpu", "GPU", 1}, {"ocl", "OCL", 2},          {"fpga", "FPGA", 3},
    {"dsp", "DSP", 4},   {"vgs", "VGS", 5}, {"arm", "ARM", 6},          {"dvpp", "DVPP", 7},
    {"divp", "DIVP", 8}, {"vp", "VP", 9},   {"default", "DEFAULT", 10}, {"", nullptr, 10},
};

template <size_t N>
int32_t deviceCode(const Name (&devices)[N], const std::string &text, yra::Where where) {
  // An unknown text ends in 0, which is also the code of "x86" in both tables, so only the warning
  // tells the two apart.
  if (const Name *const name = findText(devices, text)) return name->code;
  ALG_LOG_WARN_AT(where, "Invalid run_device: %s\n", text.c_str());
  return 0;
}

bool isScaleMode(int32_t scale) {
  if (scale >= 0 && scale <= 3) return true;
  printf("ERROR: invalid scale %d.\n", scale);
  return false;
}

}  // namespace

NodeType findNodeType(const std::string &text) {
  // Example: "Yolo" is found at the fourth entry, and the pointer difference 3 is its node type.
  const char *const *const name = find(NodeTypeStr, [&](const char *each) { return text == each; });
  return name ? static_cast<NodeType>(name - NodeTypeStr) : NodeTypeInvaild;
}

NodeType convertStringToNodeType(const std::string &text) {
  const NodeType type = findNodeType(text);
  if (type == NodeTypeInvaild) ALG_LOG_WARN("this nodetype %s is no support now \n", text.c_str());
  return type;
}

const char *convertNodeTypeToString(int32_t type) {
  // The lower bound matters because the type is signed. The upper one stays inside the array
  // thanks to the static_assert above.
  return type >= 0 && type <= int32_t{NodeTypeDetr} ? NodeTypeStr[type] : nullptr;
}

int32_t convertStrToMatDt(const std::string &text) {
  if (const Name *const name = findText(kElementTypes, text)) return name->code;
  ALG_LOG_ERR("Invalid datatype: %s\n", text.c_str());
  return -1;
}

std::string convertMatDtToStr(int32_t type) {
  // Handled apart because the table has no row for it; convertStrToMatDt therefore does not take
  // "8uc4" back.
  if (type == KEPO_MATRIX_8UC4) return "8uc4";
  if (const Name *const name = find(kElementTypes, [=](const Name &each) { return each.code == type; })) {
    return name->lower;
  }
  ALG_LOG_ERR("Invalid datatype: %d\n", type);
  return {};
}

int32_t GetMatDtSize(int32_t type) {
  // Only the base counts here, so channels and fixed-point bits do not change the result. As the
  // base is unsigned, one comparison covers the whole range.
  const uint32_t base = KEPO_MATRIX_TYPE_BASE(type);
  if (base < std::size(kElementBytes)) return static_cast<int32_t>(kElementBytes[base]);
  ALG_LOG_ERR("Unsupported data type: %d\n", type);
  return -1;
}

size_t getKepoDataTypeSize(uint32_t base) {
  // Expects a code already reduced with KEPO_MATRIX_TYPE_BASE; a full type with further bits set
  // would miss the table.
  if (base < std::size(kElementBytes)) return kElementBytes[base];
  ALG_LOG_ERR("Unsupported save datatype %d\n", base);
  return 0;
}

uint32_t syncMatDtToInferDt(int32_t type) {
  // The whole code is compared first, which keeps KEPO_MATRIX_32S_Q12 apart from plain
  // KEPO_MATRIX_32S.
  if (const TypeCodes *const row = find(kInferTypes, [=](const TypeCodes &each) { return each.matrix == type; })) {
    return row->infer;
  }
  // Other types with a 16S base, such as fixed-point ones, are sent as plain 16-bit integers.
  // Their fraction bits are not in the result, and inferDtToSyncMatDt gives plain KEPO_MATRIX_16S
  // back.
  if (KEPO_MATRIX_TYPE_BASE(type) == KEPO_MATRIX_16S) return FYN_DT_INT16;
  ALG_LOG_ERR("Unsupported data type: %d.\n", type);
  return FYN_DT_UNSUPPORTED;
}

int32_t inferDtToSyncMatDt(uint32_t infer_type) {
  const TypeCodes *const row = find(kInferTypes, [=](const TypeCodes &each) { return each.infer == infer_type; });
  if (row) return row->matrix;
  ALG_LOG_ERR("Unsupported data type: %d.\n", infer_type);
  return -1;
}

int32_t syncMatDtToYoloPostDt(int32_t type) {
  switch (type) {
    case KEPO_MATRIX_32F:
      return 0;
    case KEPO_MATRIX_16F:
      return 1;
    case KEPO_MATRIX_32S_Q12:
      return 2;
    default:
      ALG_LOG_ERR("Unsupported data type: %d.\n", type);
      return -1;
  }
}

uint32_t convertStrToCs(const std::string &text) {
  if (const Name *const name = findText(kColorSpaces, text)) return name->code;
  ALG_LOG_ERR("Invalid cs string:%s\n", text.c_str());
  return GRV_COLORSPACE_NONE;
}

const char *convertCsToStr(int32_t kepo_cs) {
  if (const Name *const name = findColorSpace(yra::kepoColorSpace(kepo_cs).code)) return name->lower;
  ALG_LOG_ERR("Invalid cs string:%d\n", kepo_cs);
  return "unknown";
}

uint32_t kepoCsToZqyraCs(uint32_t kepo_cs) {
  const auto code = static_cast<int32_t>(kepo_cs);
  // Two steps: the image code becomes a picture code, which counts only if kColorSpaces has it.
  if (const Name *const name = findColorSpace(yra::kepoColorSpace(code).code)) return name->code;
  printf("ERROR: invalid color space %d.\n", code);
  return GRV_COLORSPACE_NONE;
}

uint32_t zqyraCsToKepoCs(uint32_t zqyra_cs) {
  // The table is merely the gate here; the resulting code comes from yra::colorSpace.
  if (findColorSpace(zqyra_cs)) return yra::colorSpace(zqyra_cs).publicCode;
  printf("ERROR: invalid color space %d.\n", static_cast<int32_t>(zqyra_cs));
  return KEPO_YRA_COLORSPACE_NR;
}

int32_t convertStrToMemType(const std::string &text) {
  if (text == "host" || text == "HOST") return 0;
  return text == "device" || text == "DEVICE" ? 1 : 2;
}

int32_t convertStrToInferDevices(const std::string &text) {
  return deviceCode(kInferDevices, text, YRA_HERE);
}
int32_t convertStrToDevices(const std::string &text) {
  return deviceCode(kDevices, text, YRA_HERE);
}

int32_t kepoScaleToGrvScale(int32_t scale) {
  return isScaleMode(scale) ? scale : -1;
}
int32_t grvScaleToKepoScale(int32_t scale) {
  return isScaleMode(scale) ? scale : 4;
}

std::string int_to_string(int64_t value) {
  return std::to_string(value);
}

}  // namespace KEPO::GRV
