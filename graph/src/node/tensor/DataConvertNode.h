// Fills the matrices that consumers hold of a blob, in their own element types and orders, from the producer's.
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CDataConvertNode : public INode {
 public:
  using INode::INode;

  int32_t create() override { return take_utils_handle(); }
  int32_t destroy() override;
  int32_t run() override;

 private:
  int32_t convert(const std::string &blob_name);

  BatchConverter m_converter;
};

}  // namespace KEPO::GRV
