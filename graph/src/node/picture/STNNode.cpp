#include "graph/src/utils/log.h"

#include "graph/src/node/picture/STNNode.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

constexpr uint32_t MAX_STN_ALG_BATCH_NUM = 128;
constexpr double kLeastFixedTheta = -1e-12;  // below: not given
constexpr float kQ12 = 1.0f / 4096;
constexpr double kSemiPlanarBorder = 128;

}  // namespace

CSTNNode::CSTNNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace), m_owned_mats(m_hMem) {}

int32_t CSTNNode::create() {
  if (m_batch_size > MAX_STN_ALG_BATCH_NUM) {
    ALG_LOG_ERR("m_batch_size:%d > MAX_STN_ALG_BATCH_NUM(%d)\n", m_batch_size, MAX_STN_ALG_BATCH_NUM);
    return -1;
  }
  GRV_CHECK(m_bottom_name.size() == 2);
  GRV_CHECK(m_top_name.size() == 1);
  for (uint32_t b = 0; b < m_batch_size; ++b) {
    for (auto *const maps : {&m_affine_mats, &m_affine_mats_uv}) {
      maps->push_back(m_owned_mats.create({2, 3}, KEPO_MATRIX_32F));
      GRV_CHECK_TEXT(maps->back(), "KEPO_GRV_SOK == ret");
    }
  }
  for (size_t k = 0; k < m_theta.size(); ++k) {
    m_theta[k] = static_cast<const CSTNNodeDef *>(m_node_def)->m_theta[k];
    m_theta_valid[k] = m_theta[k] >= kLeastFixedTheta;
  }
  return take_utils_handle();
}

int32_t CSTNNode::destroy() {
  m_src = {};
  m_dst = {};
  m_affine_mats.clear();
  m_affine_mats_uv.clear();
  GRV_CHECK_TEXT(m_owned_mats.destroy() == 0, "KEPO_GRV_SOK == ret");
  m_hUtils = nullptr;
  return KEPO_GRV_SOK;
}

int32_t CSTNNode::run() {
  const int32_t batch = get_bottom_batch();
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  GRV_CHECK_TEXT(batch <= countOf(m_affine_mats), "batch <= m_batch_size");
  Inputs inputs;
  if (find_inputs(inputs) != KEPO_GRV_SOK) return -1;
  const kepo_matrix_t topMatrix = matrix_of(m_top_name[0]);
  GRV_CHECK_TEXT(topMatrix, "s32Ret == 0");
  if (!isOneOf(KEPO_Matrix_Type(topMatrix), {KEPO_MATRIX_8U, KEPO_MATRIX_32F})) {
    ALG_LOG_ERR("topMatrixType:%d != MATRIX_8U(%d)\n", KEPO_Matrix_Type(topMatrix), KEPO_MATRIX_8U);
    return -1;
  }
  GRV_CHECK(batch <= KEPO_Matrix_Size(topMatrix, 0));
  if (m_src.create_matrix_from_yuv_matrix(inputs.image, inputs.semi_planar) != KEPO_GRV_SOK ||
      m_dst.create_matrix_from_yuv_matrix(topMatrix, inputs.semi_planar) != KEPO_GRV_SOK ||
      fill_maps(inputs.theta, batch) != KEPO_GRV_SOK) {
    return -1;
  }
  GRV_CHECK_TEXT(yra::readView<uint8_t>(inputs.image) && yra::writeView<uint8_t>(topMatrix), "s32Ret == 0");
  GRV_CHECK_TEXT(warp(inputs.semi_planar, batch) >= 0, "ALG_Utils_WarpAffine error !!!!");
  GRV_CHECK_TEXT(setActiveBatch(topMatrix, batch) == 0, "s32Ret == 0");
  return KEPO_GRV_SOK;
}

int32_t CSTNNode::find_inputs(Inputs &inputs) const {
  for (const std::string &bottom : m_bottom_name) {
    const kepo_matrix_t matrix = matrix_of(bottom);
    GRV_CHECK_TEXT(matrix, "s32Ret == 0");
    const int32_t channels = KEPO_Matrix_Size(matrix, 1);
    if (channels >= 2 && channels <= 6) {
      inputs.theta = matrix;
      continue;
    }
    const auto cs = m_map_input_cs.find(bottom);
    inputs.image = matrix;
    inputs.semi_planar =
        cs != m_map_input_cs.end() && isOneOf(cs->second, {ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_NV21});
  }
  GRV_CHECK_TEXT(inputs.image, "bottomMatrix_gray is null.");
  GRV_CHECK_TEXT(inputs.theta, "bottomMatrix_theta is null.");
  return KEPO_GRV_SOK;
}

int32_t CSTNNode::Planes::create_matrix_from_yuv_matrix(kepo_matrix_t matrix, bool semi_planar) {
  GRV_CHECK(KEPO_Matrix_Ndims(matrix) == 4);
  GRV_CHECK_TEXT(denseElements(matrix, 3) > 0, "the pixels of a row must follow each other");
  const uint32_t type = KEPO_Matrix_Type(matrix);
  GRV_CHECK(!semi_planar || type == KEPO_MATRIX_8U);
  const int32_t all_rows = KEPO_Matrix_Size(matrix, 2), step = KEPO_Matrix_Stepi(matrix, 2);
  rows = semi_planar ? all_rows / 3 * 2 : all_rows;
  cols = KEPO_Matrix_Size(matrix, 3);
  int32_t s32Ret = y.show(matrix, 0, {rows, cols, step, type});
  if (s32Ret == 0 && semi_planar) s32Ret = uv.show(matrix, rows, {rows / 2, cols / 2, step, KEPO_MATRIX_8UC2});
  GRV_CHECK(s32Ret == 0);
  return KEPO_GRV_SOK;
}

int32_t CSTNNode::fill_maps(kepo_matrix_t theta, int32_t batch) {
  const bool is_q12 = isTensor(theta, KEPO_MATRIX_32S_Q12, 2);
  const auto open_parameters = std::count(m_theta_valid.begin(), m_theta_valid.end(), false);
  GRV_CHECK(open_parameters == 0 || is_q12 || isTensor(theta, KEPO_MATRIX_32F, 2));
  GRV_CHECK(open_parameters <= KEPO_Matrix_Size(theta, 1));
  const auto floats = yra::readView<float>(theta);
  const auto fixed = yra::readView<int32_t>(theta);
  GRV_CHECK_TEXT(floats && fixed, "s32Ret == 0");
  const auto given = [&](int32_t b, int32_t j) { return is_q12 ? *fixed.at(b, j) * kQ12 : *floats.at(b, j); };

  for (int32_t b = 0; b < batch; ++b) {
    Theta p = m_theta;
    int32_t channel = 0;
    for (size_t k = 0; k < p.size(); ++k) {
      if (!m_theta_valid[k]) p[k] = given(b, channel++);
    }
    if (write_maps(b, p) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// From a pixel of the output to its place in the source. Chroma has half the pixels, so only the shifts differ.
int32_t CSTNNode::write_maps(int32_t entry, const Theta &p) {
  const auto luma = yra::writeView<float>(m_affine_mats[entry]);
  const auto chroma = yra::writeView<float>(m_affine_mats_uv[entry]);
  GRV_CHECK_TEXT(luma && chroma, "s32Ret == 0");
  const auto Win = static_cast<float>(m_src.cols), Hin = static_cast<float>(m_src.rows);
  const auto Wout = static_cast<float>(m_dst.cols), Hout = static_cast<float>(m_dst.rows);
  float map[] = {Win * p[4] / Wout, p[3] * Win / Hout, static_cast<float>((p[5] + 1.0 - p[3] - p[4]) * 0.5 * Win),
                 Hin * p[1] / Wout, p[0] * Hin / Hout, static_cast<float>((p[2] + 1.0 - p[0] - p[1]) * 0.5 * Hin)};
  std::copy(std::begin(map), std::end(map), luma.data());
  map[2] /= 2;
  map[5] /= 2;
  std::copy(std::begin(map), std::end(map), chroma.data());
  return KEPO_GRV_SOK;
}

int32_t CSTNNode::warp(bool semi_planar, int32_t batch) {
  zqyra_alg_utils_warp_param_tag ctrl{};
  ctrl.flags = uint32_t{ZQYRA_ALG_UTILS_WARP_INVERSE_MAP} | ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR;
  ctrl.borderType = ZQYRA_ALG_UTILS_BORDER_CONSTANT;
  ctrl.borderValue[0] = semi_planar ? kSemiPlanarBorder : 0;
  const int status =
      ZQYRA_ALG_Utils_WarpAffine(m_hUtils, m_src.y.data(), batch, m_affine_mats.data(), m_dst.y.data(), &ctrl);
  if (status < 0 || !semi_planar) return status;
  ctrl.borderValue[1] = kSemiPlanarBorder;
  return ZQYRA_ALG_Utils_WarpAffine(m_hUtils, m_src.uv.data(), batch, m_affine_mats_uv.data(), m_dst.uv.data(), &ctrl);
}

int32_t CSTNNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  if (command != GRV_NODE_SET_INPUT_CS_BY_NAME) return INode::control(command, param);
  return set_input_cs(*static_cast<const infer_name_type_t *>(param));
}

int32_t CSTNNode::set_input_cs(const infer_name_type_t &record) {
  const auto cs = static_cast<uint32_t>(record.value);
  if (cs > KEPO_YRA_COLORSPACE_NR && (cs < 100 || cs > 125)) {
    ALG_LOG_ERR("GRV_NODE_SET_INPUT_CS_BY_NAME failed cs :%d >= %d\n", record.value, KEPO_YRA_COLORSPACE_NR);
    return -1;
  }
  m_map_input_cs[std::string(textOf(record.name))] = kepoCsToZqyraCs(cs);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
