// Names and codes: node kinds, element types, colour spaces, devices and kinds of memory. Texts are compared exactly.
// What a table lacks gives its invalid value, and unless the comment says otherwise a line in the log.
#pragma once

#include <cstdint>
#include <string>

#include "algutils/include/kepo_types.h"
#include "graph/include/inner/node/NodeType.h"

namespace KEPO::GRV {

NodeType convertStringToNodeType(const std::string &text);
NodeType findNodeType(const std::string &text);     // logs nothing
const char *convertNodeTypeToString(int32_t type);  // null for other values, without a line

// Element types of matrices (kepo_matrix_type_e); -1 or an empty text.
int32_t convertStrToMatDt(const std::string &text);
std::string convertMatDtToStr(int32_t type);
int32_t GetMatDtSize(int32_t type);         // bytes of one channel; -1
size_t getKepoDataTypeSize(uint32_t base);  // 0
// To and from fyn_data_type_e; FYN_DT_UNSUPPORTED and -1.
uint32_t syncMatDtToInferDt(int32_t type);
int32_t inferDtToSyncMatDt(uint32_t infer_type);
// Input type of the YOLO decoding; -1.
int32_t syncMatDtToYoloPostDt(int32_t type);

// In pictures' codes (zqyra_colorspace_e), this one stands for a plain tensor.
enum : uint32_t { GRV_COLORSPACE_NONE = 188 };

uint32_t convertStrToCs(const std::string &text);  // pictures' code; GRV_COLORSPACE_NONE
const char *convertCsToStr(int32_t kepo_cs);       // images' code (kepo_yra_colorspace_e); "unknown"
// Between images' and pictures' codes; GRV_COLORSPACE_NONE and KEPO_YRA_COLORSPACE_NR.
uint32_t kepoCsToZqyraCs(uint32_t kepo_cs);
uint32_t zqyraCsToKepoCs(uint32_t zqyra_cs);

int32_t convertStrToMemType(const std::string &text);       // 0 host, 1 device, 2 other texts, without a line
int32_t convertStrToInferDevices(const std::string &text);  // 7: the default device
int32_t convertStrToDevices(const std::string &text);       // 10: the default device

// Scale modes are 0 to 3 on both sides; else -1 and 4.
int32_t kepoScaleToGrvScale(int32_t scale);
int32_t grvScaleToKepoScale(int32_t scale);

std::string int_to_string(int64_t value);

}  // namespace KEPO::GRV
