// Runs one picture operation between the pre-processing and a network. The only one is "PlateGrayEdge", the strength of
// the edges. Both matrices are networks' inputs; the net tells the bottom's colour space.
#pragma once

#include "graph/include/inner/node/Node.h"

namespace KEPO::GRV {

class CCustomNode : public INode {
 public:
  CCustomNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override { return 0; }
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  enum CustomType { PLATE_GRAY_EDGE, UNKNOWN };

  int32_t plate_gray_edge(int32_t batch);
  int32_t set_input_cs(const infer_name_type_t &record);

  const CustomType m_custom_type;
  std::map<std::string, uint32_t> m_map_input_cs;  // kepo_yra_colorspace_e of each bottom
};

}  // namespace KEPO::GRV
