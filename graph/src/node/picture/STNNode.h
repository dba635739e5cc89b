// The spatial transformer: warps each grey, NV12 or NV21 image of a batch by an affine map that a network has found.
//
// The bottom with 2 to 6 channels holds those parameters of the map (theta) that the definition leaves open, the other
// one the images. The top's matrix is that of the node which reads it, a network's input.
#pragma once

#include <array>

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CSTNNode : public INode {
 public:
  CSTNNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  // The 2 x 3 affine map between coordinates from -1 to 1, by rows. Its first row and column are the vertical ones.
  using Theta = std::array<float, 6>;

  // Views of the luma and chroma plane of every entry of the batch.
  struct Planes {
    int32_t create_matrix_from_yuv_matrix(kepo_matrix_t matrix, bool semi_planar);

    PlaneViews y, uv;
    int32_t rows = 0, cols = 0;  // of y
  };

  struct Inputs {
    kepo_matrix_t image = nullptr, theta = nullptr;
    bool semi_planar = false;
  };

  int32_t find_inputs(Inputs &inputs) const;
  int32_t fill_maps(kepo_matrix_t theta, int32_t batch);
  int32_t write_maps(int32_t entry, const Theta &p);
  int32_t warp(bool semi_planar, int32_t batch);
  int32_t set_input_cs(const infer_name_type_t &record);

  Theta m_theta{};
  std::array<bool, 6> m_theta_valid{};             // false: the theta input has it
  std::map<std::string, uint32_t> m_map_input_cs;  // zqyra_colorspace_e by blob
  OwnedMatrices m_owned_mats;
  std::vector<kepo_matrix_t> m_affine_mats, m_affine_mats_uv;
  Planes m_src, m_dst;
};

}  // namespace KEPO::GRV
