/*
 * Turns SSD detections given by their corners into rows given by centre and size. The top gets its
 * size from the bottom, so provide_top is called from create when the bottom is already there, and
 * again from every run, where it checks the bottom and makes the top only if it is still lacking.
 * transform_ssd then fills the rows up to the end of the list and sets their number as the active
 * batch.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/detection/ResultTransformNode.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "graph/include/result_rows.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

// The values of a detection in the network's output. A negative image ends the list.
enum SsdField { SSD_IMAGE, SSD_LABEL, SSD_CONFIDENCE, SSD_X_MIN, SSD_Y_MIN, SSD_X_MAX, SSD_Y_MAX };

// Accepts only 1 x 1 x N x 7 floats; the 7 matches the values of SsdField, which transform_ssd
// uses as column indices.
int32_t checkSsdOutput(kepo_matrix_t bottomMat) {
  GRV_CHECK(KEPO_Matrix_Is_Valid(bottomMat));
  GRV_CHECK(KEPO_Matrix_Size(bottomMat, 0) == 1);
  GRV_CHECK(KEPO_Matrix_Size(bottomMat, 1) == 1);
  GRV_CHECK_TEXT(KEPO_Matrix_Size(bottomMat, 2) > 0, "h > 0");
  GRV_CHECK_TEXT(KEPO_Matrix_Size(bottomMat, 3) == 7, "w == 7");
  GRV_CHECK(isTensor(bottomMat, KEPO_MATRIX_32F, 4));
  return KEPO_GRV_SOK;
}

}  // namespace

CResultTransformNode::CResultTransformNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_trans_type(static_cast<const CResultTransformNodeDef *>(node_def)->m_trans_type),
      m_owned_mats(m_hMem) {}

int32_t CResultTransformNode::create() {
  if (m_trans_type != "ssd") {
    ALG_LOG_ERR("not support m_trans_type:%s\n", m_trans_type.c_str());
    return -1;
  }
  GRV_CHECK(m_bottom_name.size() == 1);
  GRV_CHECK(m_top_name.size() == 1);
  // A matrix that the caller brings is not there yet. Then the first run makes the top.
  const kepo_matrix_t bottomMat = find_matrix(m_bottom_name[0]);
  return bottomMat ? provide_top(bottomMat) : KEPO_GRV_SOK;
}

// Checks the bottom, and makes the top for it unless that is done.
int32_t CResultTransformNode::provide_top(kepo_matrix_t bottomMat) {
  if (checkSsdOutput(bottomMat) != KEPO_GRV_SOK) return -1;
  // The top keeps the row count of the first bottom, so a later bottom is only checked here, not
  // given a new top.
  if (m_results) return KEPO_GRV_SOK;
  m_results = m_owned_mats.createRows(KEPO_Matrix_Size(bottomMat, 2), GRV_RESULT_ROW_SIZE);
  m_host_mem_size = m_owned_mats.bytes();
  return publish_matrix(m_top_name[0], m_results);
}

int32_t CResultTransformNode::destroy() {
  // The matrix belongs to m_owned_mats, so the pointer is cleared before its owner destroys it.
  m_results = nullptr;
  GRV_CHECK_TEXT(m_owned_mats.destroy() == 0, "KEPO_GRV_SOK == ret");
  return KEPO_GRV_SOK;
}

int32_t CResultTransformNode::run() {
  GRV_CHECK_TEXT(transform_ssd() == KEPO_GRV_SOK, "s32Ret == KEPO_GRV_SOK");
  return KEPO_GRV_SOK;
}

int32_t CResultTransformNode::transform_ssd() {
  const kepo_matrix_t bottomMat = matrix_of(m_bottom_name[0]);
  if (provide_top(bottomMat) != KEPO_GRV_SOK) return -1;
  const auto records = yra::readView<float>(bottomMat);
  const auto rows = yra::writeView<kepo_grv_transform_result_t>(m_results);
  GRV_CHECK_TEXT(records && rows, "s32Ret == 0");
  // The loop writes up to one row per record. With a top made for 100 records, a bottom of 80
  // passes and one of 120 is refused.
  GRV_CHECK_TEXT(records.size(2) <= rows.rows(), "the bottom has grown since the top was made");

  int32_t count = 0;
  for (; count < records.size(2); ++count) {
    const auto field = [&](SsdField which) { return *records.at(0, 0, count, static_cast<int>(which)); };
    const auto image = yra::saturate<int32_t>(field(SSD_IMAGE));
    // Leaves before the row is written or counted: if the third record has image -1, count stays
    // 2.
    if (image < 0) break;
    kepo_grv_transform_result_t &row = *rows.row(count);
    // Corners 0.2 and 0.6 give a centre of 0.4 and, below, a width of 0.4.
    row.x = (field(SSD_X_MIN) + field(SSD_X_MAX)) * 0.5f;
    row.y = (field(SSD_Y_MIN) + field(SSD_Y_MAX)) * 0.5f;
    row.width = field(SSD_X_MAX) - field(SSD_X_MIN);
    row.height = field(SSD_Y_MAX) - field(SSD_Y_MIN);
    row.score = field(SSD_CONFIDENCE);
    row.image = image;
  }
  // Rows past count may still hold detections of an earlier run, so only the active batch tells
  // how many are valid.
  GRV_CHECK_TEXT(setActiveBatch(m_results, count) == 0, "s32Ret == 0");
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
