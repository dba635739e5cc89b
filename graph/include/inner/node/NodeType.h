// The kinds of nodes.
#pragma once

#include <cstdint>

namespace KEPO::GRV {

// Gives each kind of node a fixed 32-bit number: the kinds run from 0 to 23 without a gap, and the
// wildcard of queries lies far above them, so kinds can be added at the end.
enum NodeType : uint32_t {
  NodeTypeToolConfig = 0,
  NodeTypePreproc = 1,
  NodeTypeInference = 2,
  NodeTypeYolo = 3,
  NodeTypeResize = 4,
  NodeTypeConvert = 5,
  NodeTypeNorm = 6,
  NodeTypeMean = 7,
  NodeTypeConstants = 8,
  NodeTypeDataConvert = 9,
  NodeTypeTopN = 10,
  NodeTypeSplit = 11,
  NodeTypePermute = 12,
  NodeTypeFlatten = 13,
  NodeTypeSTN = 14,
  NodeTypeResultTransform = 15,
  NodeTypeCustom = 16,
  NodeTypeRegister = 17,
  NodeTypeTranspose = 18,
  NodeTypeProposal = 19,
  NodeTypeROIAlign = 20,
  NodeTypeAlgutils = 21,
  NodeTypeVLFusionHead = 22,
  NodeTypeDetr = 23,
  NodeTypeInvaild = 0xEFFF,  // in queries: any
};

}  // namespace KEPO::GRV
