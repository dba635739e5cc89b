/*
 * Sets up the DETR kernel from the node's definition and runs it on the three bottoms of a group
 * of images. init_params fills m_config and its matrices before init_workspace makes the result.
 * Each decode then refreshes the fields that depend on the pictures through set_group and calls
 * the kernel. control changes the pictures, the thresholds or the row limit, and passes other
 * commands to CBoxPostNode.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/detection/DetrNode.h"

#include <cstdio>

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/result_rows.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

const CDetrNodeDef &definitionOf(const INodeDef *node_def) {
  return *static_cast<const CDetrNodeDef *>(node_def);
}

}  // namespace

// The base is built before m_def, so its arguments must come from definitionOf. m_def is a
// reference, so the definition has to outlive the node.
CDetrNode::CDetrNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : CBoxPostNode(node_def, graph, context, workspace, definitionOf(node_def).m_max_obj_num,
                   definitionOf(node_def).m_batch_group_size),
      m_def(definitionOf(node_def)) {}

int32_t CDetrNode::init_params() {
  GRV_CHECK(m_bottom_name.size() == 3);
  GRV_CHECK_TEXT(init_config_params() == KEPO_GRV_SOK, "s32Ret == 0");
  printf("max_batch_size:%d max_od_object_num:%d m_alg_result_size:%d\n", m_batch_size, m_max_det_num,
         GRV_RESULT_ROW_SIZE);
  return init_workspace(GRV_RESULT_ROW_SIZE);
}

int32_t CDetrNode::init_config_params() {
  // This must come first, since the lines below read the classes and nms_all that it stores.
  if (init_config(m_config, m_def.m_class_num, m_def.m_nms_all) != KEPO_GRV_SOK) return -1;
  // A longer list is kept whole: with 3 classes, 5 thresholds give a matrix of 1 x 5, and 2 are
  // refused.
  GRV_CHECK_TEXT(countOf(m_def.m_thresh) >= m_config.classes, "m_thresh.size() >= m_class_num");
  m_config.thresh = make_floats({1, countOf(m_def.m_thresh)}, m_def.m_thresh);
  if (!m_config.thresh) return -1;
  const std::vector<float> overlaps = overlaps_of(m_def.m_nms_thresh, m_config.classes, m_config.nms_all);
  // Without limits nms_class stays null, which print_runtime_params tests.
  if (overlaps.empty()) return KEPO_GRV_SOK;
  m_config.nms_class = make_floats({countOf(overlaps)}, overlaps);
  return m_config.nms_class ? KEPO_GRV_SOK : -1;
}

int32_t CDetrNode::decode(Group group, kepo_matrix_t result) {
  set_group(m_config, group, m_net_size);
  return ZQYRA_ALG_Utils_Detr(m_hUtils, &m_config, m_bottoms[0], m_bottoms[1], m_bottoms[2], result);
}

void CDetrNode::print_runtime_params() const {
  // Reads the matrix instead of the definition, because update_thresh is given the matrix.
  const auto values = yra::readView<float>(m_config.thresh);
  const auto thresh = [&](size_t i) { return shown(values.data(), values.cols(), i); };
  printf("***************Detr(%s) runtime params**************\n", m_name.c_str());
  printf(
      "Detr config : obj thresh[0]:%f [1]:%f [2]:%f maxObjectNum:%d nms_all:%f net_w:%d net_h:%d orig_w:%d orig_h:%d "
      "correct_align_size:%d",
      thresh(0), thresh(1), thresh(2), m_max_det_num, m_config.nms_all, m_config.net_width, m_config.net_height,
      m_config.orig_width, m_config.orig_height, m_correct_align_size);
  if (m_config.nms_class) print_overlaps(m_def.m_nms_thresh);
  printf("****************************************************\n");
}

int32_t CDetrNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  switch (command) {
    case set_rectify_params:
      return store_pictures(static_cast<const kepo_grv_preproc_info_t *>(param));
    case KEPO_GRV_NODE_DETR_UPDATE_THRESH:
      return update_thresh(static_cast<const kepo_grv_thresh_params_t *>(param), m_config.classes, m_config.thresh);
    case KEPO_GRV_NODE_DETR_UPDATE_MAX_DET_NUM:
      return update_max_det_num(*static_cast<const uint32_t *>(param));
    default:
      return CBoxPostNode::control(command, param);
  }
}

}  // namespace KEPO::GRV
