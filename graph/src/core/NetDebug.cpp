/*
 * Lets a caller put its own data in place of a node's inputs. A request is checked against the
 * node's bottoms, then a matrix of the same shape and type is made for each one asked for, kept in
 * the node's m_debug_bottoms and handed out in the caller's records. From then on the net has
 * those matrices converted into the node's real inputs before the node runs, which overwrites what
 * earlier nodes left there. The matrices must be dropped before their node goes.
 */
#include "graph/src/utils/log.h"

#include "graph/src/core/NetDebug.h"

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/kepo_grv.h"
#include "graph/src/core/NetRecords.h"

#define DEBUG_BOTTOM "GRV_NODE_GET_DEBUG_BOTTOM_MATRIX "

namespace KEPO::GRV {

namespace {

using Names = std::vector<std::string>;

// A slot that still holds a matrix refuses the request, because the answer clears the whole
// record. The caller must make sure that i is below list.num.
int32_t checkSlots(const grv_debug_bottom_list_t &list, uint32_t i) {
  for (uint32_t k = 0; k < std::size(list.infos[i].matrix); ++k) {
    if (!list.infos[i].matrix[k]) continue;
    ALG_LOG_ERR(DEBUG_BOTTOM "failed pParam->num:%u infos[%u].matrix[%u] is not null should be clear !!!\n", list.num,
                i, k);
    return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t allBottoms(const INode &node, const grv_debug_bottom_list_t &list, Names &bottoms) {
  bottoms = node.m_bottom_name;
  ALG_LOG_INFO(DEBUG_BOTTOM "get all bottom bottom_name.size():%lu\n", bottoms.size());
  // This check must come before the slots are read, since the loop goes through as many records as
  // there are bottoms. With 3 bottoms and num 2, the third record would lie beyond the list.
  if (list.num < bottoms.size()) {
    ALG_LOG_ERR(DEBUG_BOTTOM "failed pParam->num:%u should more than  m_bottom_name num:%lu\n", list.num,
                bottoms.size());
    return -1;
  }
  for (uint32_t i = 0; i < bottoms.size(); ++i) {
    if (checkSlots(list, i) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// Names are copied out of the records, which are cleared later when the answer is written. A wrong
// name refuses the whole request, even after good ones.
int32_t namedBottoms(const INode &node, const grv_debug_bottom_list_t &list, uint32_t name_cnt, Names &bottoms) {
  const size_t count = node.m_bottom_name.size();
  if (name_cnt > count) {
    ALG_LOG_ERR(DEBUG_BOTTOM "failed name_cnt:%d should not more than  m_bottom_name num:%lu\n",
                static_cast<int>(name_cnt), count);
    return -1;
  }
  for (uint32_t i = 0; i < name_cnt; ++i) {
    if (checkSlots(list, i) != KEPO_GRV_SOK) return -1;
    const std::string &name = bottoms.emplace_back(textOf(list.infos[i].name));
    ALG_LOG_INFO(DEBUG_BOTTOM "name_cnt:%u  bottom_name.size():%lu [%u]:%s\n", name_cnt, count, i, name.c_str());
    if (contains(node.m_bottom_name, name)) continue;
    ALG_LOG_ERR(DEBUG_BOTTOM "failed name:%s is not correct\n", name.c_str());
    return -1;
  }
  return KEPO_GRV_SOK;
}

// All or none: a matrix that its caller never got would overwrite the node's input all the same.
int32_t addDebugBottoms(INode &node, const Names &bottoms) {
  std::map<std::string, yra::OwnedMatrix> made;
  for (const std::string &bottom : bottoms) {
    // A bottom that was asked for before keeps its matrix, so the handle given out earlier stays
    // valid and its contents remain.
    if (node.m_debug_bottoms.count(bottom) != 0) continue;
    kepo_matrix_t own = nullptr;
    int32_t s32Ret = node.m_workspace->get_buffer_matrix(bottom, node.m_name, own);
    GRV_CHECK(s32Ret == 0);
    yra::OwnedMatrix twin;
    // The twin takes the steps as well as the sizes, so its rows are laid out like those of the
    // node's own matrix.
    s32Ret = KEPO_Matrix_Create2(twin.slot(), KEPO_Matrix_Ndims(own), KEPO_Matrix_Sizes(own), KEPO_Matrix_Steps(own),
                                 KEPO_Matrix_Type(own), nullptr, nullptr, KEPO_BUFFER_F_READ_KEEP);
    GRV_CHECK(s32Ret == 0);
    GRV_CHECK_TEXT(KEPO_Matrix_AddMemHandle(twin, node.m_hMem) == 0, "s32Ret == 0");
    made[bottom] = std::move(twin);
  }
  // New matrices reach the node only here. An early return above drops them with the local map and
  // leaves the node's debug inputs unchanged.
  node.m_debug_bottoms.merge(made);
  return KEPO_GRV_SOK;
}

// The node's other rows stay as they are: its matrix may be a caller's.
int32_t convertActiveRows(void *utils_handle, kepo_matrix_t debug, kepo_matrix_t own) {
  const std::optional<ActiveBatch> rows = activeBatch(own);
  if (!rows) return -1;
  // With no active rows there is nothing to convert, and that is a success.
  if (rows->length == 0) return KEPO_GRV_SOK;
  if (KEPO_Matrix_SetActiveRange(debug, 0, rows->start, rows->length) != 0) return -1;
  // Rows 0 and 1 of 4 are converted in place through the active range. If the active rows are 2
  // and 3, the views below are needed.
  if (rows->start == 0) return ZQYRA_ALG_Utils_DataTypeConvert(utils_handle, &debug, 1, &own);

  yra::OwnedMatrix from, to;  // the conversion refuses rows that begin elsewhere
  const bool viewed = viewBatch(from, debug, *rows) == 0 && viewBatch(to, own, *rows) == 0;
  return viewed ? ZQYRA_ALG_Utils_DataTypeConvert(utils_handle, from.slot(), 1, to.slot()) : -1;
}

}  // namespace

int32_t control_get_debug_bottom_matrix(INode &node, grv_debug_bottom_list_t *pParam) {
  GRV_CHECK_TEXT(pParam, DEBUG_BOTTOM "failed param is null");
  GRV_CHECK_TEXT(node.m_type != NodeTypePreproc, DEBUG_BOTTOM "failed error node_type:Preproc is not support ");
  GRV_CHECK_TEXT(pParam->infos, DEBUG_BOTTOM "failed infos is null");
  GRV_CHECK_TEXT(pParam->num != 0, DEBUG_BOTTOM "failed num is == 0");

  // Counting stops at the first empty name: "a", "", "b" gives 1, and "b" is ignored. If the very
  // first name is empty, the request is for all bottoms.
  uint32_t name_cnt = 0;
  while (name_cnt < pParam->num && pParam->infos[name_cnt].name[0]) ++name_cnt;
  Names bottoms;
  const int32_t status =
      name_cnt == 0 ? allBottoms(node, *pParam, bottoms) : namedBottoms(node, *pParam, name_cnt, bottoms);
  if (status != KEPO_GRV_SOK || addDebugBottoms(node, bottoms) != KEPO_GRV_SOK) return -1;

  // num changes from the room in the list to the number of records answered: 5 records with 2
  // names come back as 2, and the other 3 stay untouched. A name given twice gets the same matrix
  // in both records.
  pParam->num = static_cast<uint32_t>(bottoms.size());
  for (uint32_t i = 0; i < pParam->num; ++i) {
    grv_debug_bottom_t &record = pParam->infos[i] = {};
    setText(record.name, bottoms[i]);
    record.matrix[0] = node.m_debug_bottoms.at(bottoms[i]);  // a network, too, has one input for each bottom
  }
  return KEPO_GRV_SOK;
}

int32_t fill_debug_bottom_matrix(INode &node) {
  // The node's own matrix is asked for anew each time, as it may have been exchanged since the
  // last run. Without debug bottoms this does nothing.
  for (const auto &[bottom, debug] : node.m_debug_bottoms) {
    kepo_matrix_t own = nullptr;
    const int32_t s32Ret = node.m_workspace->get_buffer_matrix(bottom, node.m_name, own);
    GRV_CHECK(s32Ret == 0);
    ALG_LOG_INFO("fill_debug_bottom_matrix dataCVT name:%s\n", bottom.c_str());
    GRV_CHECK_TEXT(convertActiveRows(node.m_workspace->utilsHandle(), debug, own) == 0, "data Convert error");
  }
  return KEPO_GRV_SOK;
}

// Handles that a caller still has from the request must not be used after this, as the matrices
// belonged to the node.
void dropDebugBottoms(INode &node) {
  node.m_debug_bottoms.clear();
}

}  // namespace KEPO::GRV
