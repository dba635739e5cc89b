/*
 * Checks the layout of one input picture against its colour space and runs the gray-edge operation
 * on it, writing to the first top. The colour space isn't read from the matrix: control() must set
 * it by the bottom's name before the first run, or the input check refuses the picture. create()
 * admits only the one known type and a fixed number of blobs, which lets run() use the first names
 * without looking again.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/picture/CustomNode.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

namespace {

// Logged when isAcceptedInput refuses a picture. It spells out the same rule, so the two must
// change together.
constexpr char kAcceptedInputs[] =
    "(((3 == bottomLength) || (4 == bottomLength)) && ((KEPO_YRA_COLORSPACE_BGRP == preproc_dst_cs) || "
    "(KEPO_YRA_COLORSPACE_RGBP == preproc_dst_cs) || (KEPO_YRA_COLORSPACE_RGB == preproc_dst_cs)) && "
    "((KEPO_MATRIX_32F == bottomType) || (KEPO_MATRIX_8U == bottomType))) || ((1 == bottomLength) && "
    "((KEPO_YRA_COLORSPACE_Y == preproc_dst_cs) || (KEPO_YRA_COLORSPACE_YUV420SP == preproc_dst_cs) || "
    "(KEPO_YRA_COLORSPACE_YUV420SP_VU == preproc_dst_cs)) && (KEPO_MATRIX_8U == bottomType)) || ((1 == bottomLength) "
    "&& (KEPO_YRA_COLORSPACE_ARGB == preproc_dst_cs) && (KEPO_MATRIX_8UC4 == bottomType)) || ((1 == bottomLength) && "
    "(KEPO_YRA_COLORSPACE_RGB == preproc_dst_cs) && (KEPO_MATRIX_8UC3 == bottomType))";

// Tells whether channel count, colour space and element type fit together. Three or four channels
// mean separate planes of bytes or floats, so RGB with 3 channels of 8U passes.
bool isAcceptedInput(int32_t channels, uint32_t cs, uint32_t type) {
  if (channels == 3 || channels == 4) {
    return isOneOf(cs, {KEPO_YRA_COLORSPACE_RGB, KEPO_YRA_COLORSPACE_RGBP, KEPO_YRA_COLORSPACE_BGRP}) &&
           isOneOf(type, {KEPO_MATRIX_8U, KEPO_MATRIX_32F});
  }
  // With one channel the colours are packed into the element: RGB needs 8UC3 and ARGB 8UC4. Gray
  // and the two YUV layouts need plain bytes.
  if (channels != 1) return false;
  if (cs == KEPO_YRA_COLORSPACE_ARGB) return type == KEPO_MATRIX_8UC4;
  if (cs == KEPO_YRA_COLORSPACE_RGB) return type == KEPO_MATRIX_8UC3;
  return type == KEPO_MATRIX_8U &&
         isOneOf(cs, {KEPO_YRA_COLORSPACE_Y, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_YRA_COLORSPACE_YUV420SP_VU});
}

}  // namespace

// Each bottom starts with KEPO_YRA_COLORSPACE_NR, which isAcceptedInput doesn't list. The entries
// also serve set_input_cs as the list of valid names.
CCustomNode::CCustomNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_custom_type(static_cast<const CCustomNodeDef *>(node_def)->m_custom_type == "PlateGrayEdge" ? PLATE_GRAY_EDGE
                                                                                                    : UNKNOWN) {
  for (const std::string &bottom : m_bottom_name) m_map_input_cs[bottom] = KEPO_YRA_COLORSPACE_NR;
}

int32_t CCustomNode::create() {
  if (m_custom_type != PLATE_GRAY_EDGE) {
    ALG_LOG_ERR("Unsupport custom node type:%d\n", m_custom_type);
    return -1;
  }
  GRV_CHECK(m_bottom_name.size() == 1);
  GRV_CHECK((m_top_name.size() == 1) || (m_top_name.size() == 2));
  return take_utils_handle();
}

int32_t CCustomNode::run() {
  const int32_t batch = get_bottom_batch();
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  return m_custom_type == PLATE_GRAY_EDGE ? plate_gray_edge(batch) : -1;
}

// The input is checked in full before the output's batch is changed, so a refused picture leaves
// the output as it was.
int32_t CCustomNode::plate_gray_edge(int32_t batch) {
  zqyra_alg_utils_plate_gray_edge_param_tag ctrl{};
  ctrl.src_cs = m_map_input_cs[m_bottom_name[0]];
  const kepo_matrix_t bottomMatrix = matrix_of(m_bottom_name[0]);
  GRV_CHECK(KEPO_Matrix_Is_Valid(bottomMatrix));
  const int32_t bottomLength = yra::activeRange(bottomMatrix, 1).length;
  GRV_CHECK_TEXT(isAcceptedInput(bottomLength, ctrl.src_cs, KEPO_Matrix_Type(bottomMatrix)), kAcceptedInputs);

  const kepo_matrix_t topMatrix = matrix_of(m_top_name[0]);
  GRV_CHECK(KEPO_Matrix_Is_Valid(topMatrix));
  const int32_t topLength = yra::activeRange(topMatrix, 1).length;
  // A one-channel output may have any element type here, but four channels must be floats.
  GRV_CHECK_TEXT(topLength == 1 || (topLength == 4 && KEPO_Matrix_Type(topMatrix) == KEPO_MATRIX_32F),
                 "(0 == s32Ret) && ((1 == topLength) || ((4 == topLength) && (KEPO_MATRIX_32F == topType)))");

  GRV_CHECK_TEXT(setActiveBatch(topMatrix, batch) == 0, "s32Ret == 0");
  // When bottom and top are the same matrix with four channels, the operation gets no source and
  // works on the output alone.
  const bool in_place = bottomMatrix == topMatrix && bottomLength == 4;
  const int32_t s32Ret = ZQYRA_ALG_Utils_PlateGrayEdge(m_hUtils, in_place ? nullptr : bottomMatrix, topMatrix, &ctrl);
  GRV_CHECK(0 == s32Ret);
  return KEPO_GRV_SOK;
}

int32_t CCustomNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  if (command != GRV_NODE_SET_INPUT_CS_BY_NAME) return INode::control(command, param);
  return set_input_cs(*static_cast<const infer_name_type_t *>(param));
}

int32_t CCustomNode::set_input_cs(const infer_name_type_t &record) {
  const auto cs = static_cast<uint32_t>(record.value);
  // Besides the codes up to KEPO_YRA_COLORSPACE_NR, 100 to 126 are accepted. The cast to unsigned
  // turns a negative value into a huge one, which fails here too.
  if (cs > KEPO_YRA_COLORSPACE_NR && (cs < 100 || cs > 126)) {
    ALG_LOG_ERR("GRV_NODE_SET_INPUT_CS_BY_NAME failed cs :%d > %d\n", record.value, KEPO_YRA_COLORSPACE_NR);
    return -1;
  }
  const std::string name(textOf(record.name));
  const auto entry = m_map_input_cs.find(name);
  // An unknown name is an error and isn't added, so a misspelt one can't go unnoticed.
  if (entry == m_map_input_cs.end()) {
    ALG_LOG_ERR("GRV_NODE_SET_INPUT_CS_BY_NAME failed can't match %s in m_map_input_cs\n", name.c_str());
    return -1;
  }
  entry->second = cs;
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
