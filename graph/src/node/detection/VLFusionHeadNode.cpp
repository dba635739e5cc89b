/*
 * Prepares and calls the kernel that joins box regressions, centerness and token logits of five
 * levels into detections. At creation the score method, the thresholds and one anchor grid per
 * level are made; the grids depend on the map sizes, so the box regressions must exist by then.
 * The tokens that form the classes arrive later through control, which builds a new pair of
 * matrices and exchanges it for the old one. decode passes all of this to the kernel for a group
 * of images.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/detection/VLFusionHeadNode.h"

#include <cstdio>
#include <numeric>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/result_rows.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

constexpr NamedCode kScoreMethods[] = {
    {"MEAN", ZQYRA_ALG_UTILS_VL_SCORE_MEAN},
    {"MAX", ZQYRA_ALG_UTILS_VL_SCORE_MAX},
    {"POWER", ZQYRA_ALG_UTILS_VL_SCORE_POWER},
    {"SUM", ZQYRA_ALG_UTILS_VL_SCORE_SUM},
    {"INDEX_SELECT", ZQYRA_ALG_UTILS_VL_SCORE_INDEX_SELECT},
    {"NONZERO", ZQYRA_ALG_UTILS_VL_SCORE_NONZERO},
    {"POWER2", ZQYRA_ALG_UTILS_VL_SCORE_POWER2},
};

// Each level has twice the stride of the one before, and one square anchor around each cell.
constexpr int32_t kFinestStride = 8;
// An anchor's side in cells: at stride 8 it spans 64 pixels.
constexpr int32_t kCellsOfAnAnchor = 8;

// Writes the planes x1, y1, x2, y2 of the anchors of a map that is so wide.
void fillAnchorGrid(const yra::MatrixView<float> &grid, int32_t width, int32_t stride, const float (&corners)[4]) {
  // Cells run row by row, so x planes (even) shift with the column and y planes (odd) with the
  // row. With width 4, stride 8 and corners -28, -28, 35, 35, cell 6 is column 2, row 1 and gets
  // -12, -20, 51, 43.
  for (int32_t plane = 0; plane < 4; ++plane) {
    for (int32_t cell = 0; cell < grid.cols(); ++cell) {
      const int64_t place = plane % 2 == 0 ? cell % width : cell / width;
      grid.row(plane)[cell] = corners[plane] + static_cast<float>(place * stride);
    }
  }
}

// The phrases of each class, which stay in the caller's memory.
struct ClassTokens {
  struct Phrase {
    const int32_t *tokens;
    int32_t length;
  };

  // Collects and checks the phrases without copying tokens, so write must run while the caller's
  // memory is still valid.
  int32_t read(const kepo_grv_vlfusion_class_token_param_t &param, int64_t most_classes);
  int32_t write(kepo_matrix_t key_list, kepo_matrix_t token_table) const;

  std::map<int32_t, std::vector<Phrase>> classes;
  // Both maxima start at 1, so the table has no empty dimension even when no phrase is given.
  int64_t most_phrases = 1;
  int64_t longest_phrase = 1;
};

int32_t ClassTokens::read(const kepo_grv_vlfusion_class_token_param_t &param, int64_t most_classes) {
  GRV_CHECK(param.count < 1 || param.entries != NULL);
  for (int32_t i = 0; i < param.count; ++i) {
    const kepo_grv_vlfusion_class_token_entry_t &entry = param.entries[i];
    // The upper bound is included: with most_classes 80 the keys 0 to 80 pass, matching the
    // table's 81 rows.
    GRV_CHECK(entry.class_key >= 0 && entry.class_key <= most_classes);
    GRV_CHECK(entry.list_num == 0 || (entry.list_num > 0 && entry.list_length != NULL && entry.list != NULL));
    for (int32_t j = 0; j < entry.list_num; ++j) {
      const Phrase phrase{entry.list[j], entry.list_length[j]};
      GRV_CHECK(phrase.length == 0 || (phrase.length > 0 && phrase.tokens != NULL));
      // Entries with the same key add up: two phrases and then one more for key 3 make three
      // phrases in its row. An entry without phrases never gets here, so its key is not listed.
      std::vector<Phrase> &phrases = classes[entry.class_key];
      phrases.push_back(phrase);
      most_phrases = std::max(most_phrases, countOf(phrases));
      longest_phrase = std::max<int64_t>(longest_phrase, phrase.length);
    }
  }
  // The key list has room for most_classes keys, one less than the range of keys allows.
  GRV_CHECK(countOf(classes) <= most_classes);
  return KEPO_GRV_SOK;
}

// Needs matrices sized from the maxima that read found, since the copies below check no bounds.
int32_t ClassTokens::write(kepo_matrix_t key_list, kepo_matrix_t token_table) const {
  const auto keys = yra::writeView<int32_t>(key_list), table = yra::writeView<int32_t>(token_table);
  if (!keys || !table) return -1;
  // Marks all places first, so shorter phrases end properly: with a longest phrase of 3, the
  // tokens 5, 9 become 5, 9, END. A phrase of full length has no marker after it.
  std::fill(table.data(), table.at(table.size(0)), ZQYRA_ALG_UTILS_VL_TOKEN_END);
  int32_t count = 0;
  for (const auto &[key, phrases] : classes) {
    *keys.at(count++) = key;
    // The table is indexed by the key itself, while the key list is packed in ascending order of
    // the keys.
    for (int32_t j = 0; j < countOf(phrases); ++j) std::copy_n(phrases[j].tokens, phrases[j].length, table.at(key, j));
  }
  // Only the keys written count as active; the rest of the list is unset.
  return setActiveBatch(key_list, count);
}

const CVLFusionHeadNodeDef &definitionOf(const INodeDef *node_def) {
  return *static_cast<const CVLFusionHeadNodeDef *>(node_def);
}

}  // namespace

// m_def is not yet set while the base is built, so the base's arguments go through definitionOf.
CVLFusionHeadNode::CVLFusionHeadNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : CBoxPostNode(node_def, graph, context, workspace, definitionOf(node_def).m_max_obj_num,
                   definitionOf(node_def).m_batch_group_size),
      m_def(definitionOf(node_def)) {}

int32_t CVLFusionHeadNode::init_params() {
  // The bottoms come in three sets of equal length, so 15 names give 5 levels.
  m_layer_num = static_cast<int32_t>(m_bottom_name.size() / 3);
  GRV_CHECK(m_layer_num > 0);
  GRV_CHECK_TEXT(m_layer_num == kLevels, "m_layer_num == 5");
  GRV_CHECK_TEXT(init_config_params() == KEPO_GRV_SOK, "s32Ret == 0");
  GRV_CHECK_TEXT(init_layer_params() == KEPO_GRV_SOK, "s32Ret == 0");
  printf("max_batch_size:%d max_od_object_num:%d m_alg_result_size:%d\n", m_batch_size, m_max_det_num,
         GRV_RESULT_ROW_SIZE);
  return init_workspace(GRV_RESULT_ROW_SIZE);
}

int32_t CVLFusionHeadNode::init_config_params() {
  if (!findCode(kScoreMethods, m_def.m_score_agg, m_config.score_cvt_method)) {
    ALG_LOG_ERR("Unknown score_agg (%s)\n", m_def.m_score_agg.c_str());
    return -1;
  }
  m_config.pre_nms_top_n = m_def.m_pre_nms_top_n;
  m_config.disable_minus_one = m_def.m_disable_minus_one;
  // init_thresholds reads the classes and nms_all that init_config stores, so it runs second.
  return init_config(m_config, m_def.m_class_num, m_def.m_nms_all) == KEPO_GRV_SOK ? init_thresholds() : -1;
}

// A second row of thresholds holds for the attributes of a class, and is never below the first.
int32_t CVLFusionHeadNode::init_thresholds() {
  const std::vector<float> &thresh = m_def.m_thresh, &minimum_attr_thresh = m_def.m_minimum_attr_thresh;
  GRV_CHECK_TEXT(countOf(thresh) >= m_config.classes, "m_thresh.size() >= m_class_num");
  GRV_CHECK(minimum_attr_thresh.empty() || minimum_attr_thresh.size() >= thresh.size());
  std::vector<float> rows = thresh;
  if (!minimum_attr_thresh.empty()) {
    // Thresholds 0.3, 0.5 with attribute minimums 0.2, 0.6 append 0.3, 0.6.
    for (size_t i = 0; i < thresh.size(); ++i) rows.push_back(std::max(minimum_attr_thresh[i], thresh[i]));
  }
  // The number of rows follows from the lengths: 4 values over 2 thresholds make 2 x 2, and
  // without attribute minimums there is one row.
  m_config.thresh = make_floats({countOf(rows) / countOf(thresh), countOf(thresh)}, rows);
  if (!m_config.thresh) return -1;
  const std::vector<float> overlaps = overlaps_of(m_def.m_nms_thresh, m_config.classes, m_config.nms_all);
  if (overlaps.empty()) return KEPO_GRV_SOK;
  m_config.nms_class = make_floats({1, countOf(overlaps)}, overlaps);
  return m_config.nms_class ? KEPO_GRV_SOK : -1;
}

int32_t CVLFusionHeadNode::init_layer_params() {
  for (int32_t level = 0; level < kLevels; ++level) {
    // Stores into m_bottoms by index, so it must already have its entries; generate_anchors reads
    // the sizes from there.
    const kepo_matrix_t nodeMatrix = m_bottoms[level] = matrix_of(m_bottom_name[level]);
    GRV_CHECK_TEXT(nodeMatrix, "s32Ret == 0");
    GRV_CHECK(KEPO_Matrix_Ndims(nodeMatrix) == 4);
  }
  return generate_anchors();
}

// The levels may come in any order: the highest map has the finest stride.
int32_t CVLFusionHeadNode::generate_anchors() {
  const auto height = [this](int32_t level) { return KEPO_Matrix_Size(m_bottoms[level], 2); };
  int32_t order[kLevels];
  std::iota(order, order + kLevels, 0);
  // Heights 25, 100, 50, 13, 7 give the order 1, 0... only after sorting by height, so strides
  // follow size and not position; equal heights keep the order of the bottoms.
  std::stable_sort(order, order + kLevels, [&](int32_t a, int32_t b) { return height(a) > height(b); });

  for (int32_t k = 0; k < kLevels; ++k) {
    const int32_t level = order[k], stride = kFinestStride << k, width = KEPO_Matrix_Size(m_bottoms[level], 3);
    // For stride 8 the centre is 3.5 and half is 31.5, so the corners are -28 and 35; for stride
    // 16 they are -56 and 71. Both ends count as pixels, hence the minus one.
    const float centre = (stride - 1) / 2.0f, half = (kCellsOfAnAnchor * stride - 1) / 2.0f;
    const float corners[] = {centre - half, centre - half, centre + half, centre + half};
    printf("anchor[%d] : %f %f %f %f\n", k, corners[0], corners[1], corners[2], corners[3]);

    // Stored under the bottom's own level, not the sorted place k, so that grids and box
    // regressions match in decode. The product is taken in 64 bits to avoid overflow.
    m_anchor_grids[level] = m_owned_mats.create({4, int64_t{height(level)} * width}, KEPO_MATRIX_32F);
    if (!m_anchor_grids[level]) return -1;
    const auto grid = yra::writeView<float>(m_anchor_grids[level]);
    if (!grid) return -1;
    fillAnchorGrid(grid, width, stride, corners);
  }
  return KEPO_GRV_SOK;
}

int32_t CVLFusionHeadNode::decode(Group group, kepo_matrix_t result) {
  const kepo_matrix_t *const box_regression = m_bottoms.data();
  // Centerness fills bottoms 5 to 9. When it is off the kernel gets null, but the logits still
  // begin at bottom 10.
  const kepo_matrix_t *const centerness = m_def.m_enable_centerness ? box_regression + kLevels : nullptr;
  const kepo_matrix_t *const logits = box_regression + 2 * kLevels;
  set_group(m_config, group, m_net_size);
  return ZQYRA_ALG_Utils_VL_Fusion_Head(m_hUtils, &m_config, logits, nullptr, box_regression, centerness,
                                        m_anchor_grids, kLevels, result);
}

void CVLFusionHeadNode::print_runtime_params() const {
  const auto values = yra::readView<float>(m_config.thresh);
  // The limit is the number of columns, so only the first row is shown, never the attribute
  // thresholds.
  const auto thresh = [&](size_t i) { return shown(values.data(), values.cols(), i); };
  printf("***************VL_fusion_head(%s) runtime params**************\n", m_name.c_str());
  printf(
      "VF_fusion_head config : score_cvt_method:%d obj thresh[0]:%f [1]:%f [2]:%f maxObjectNum:%d pre_nms_top_n:%d "
      "nms_all:%f net_w:%d net_h:%d orig_w:%d orig_h:%d correct_align_size:%d",
      m_config.score_cvt_method, thresh(0), thresh(1), thresh(2), m_max_det_num, m_config.pre_nms_top_n,
      m_config.nms_all, m_config.net_width, m_config.net_height, m_config.orig_width, m_config.orig_height,
      m_correct_align_size);
  if (m_config.nms_class) print_overlaps(m_def.m_nms_thresh);
  printf("****************************************************\n");
}

int32_t CVLFusionHeadNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  switch (command) {
    case KEPO_GRV_NODE_VLFUSION_SET_RECTIFY_PARAMS:
      return store_pictures(static_cast<const kepo_grv_preproc_info_t *>(param));
    case KEPO_GRV_NODE_VLFUSION_UPDATE_THRESH:
      return update_thresh(static_cast<const kepo_grv_thresh_params_t *>(param), m_config.classes, m_config.thresh);
    case KEPO_GRV_NODE_VLFUSION_UPDATE_MAX_DET_NUM:
      return update_max_det_num(*static_cast<const uint32_t *>(param));
    case KEPO_GRV_NODE_VLFUSION_SET_CLASS_TOKEN_INDEX:
      return set_class_tokens(*static_cast<const kepo_grv_vlfusion_class_token_param_t *>(param));
    default:
      return CBoxPostNode::control(command, param);
  }
}

// A refusal leaves the classes as they were. The table has one row more, since keys may count from 0 or from 1.
int32_t CVLFusionHeadNode::set_class_tokens(const kepo_grv_vlfusion_class_token_param_t &param) {
  // Takes the longer of the class count and the list of IoU limits, so keys may go beyond the
  // configured classes.
  const int64_t most_classes = std::max<int64_t>(countOf(m_def.m_nms_thresh), m_config.classes);
  ClassTokens tokens;
  if (tokens.read(param, most_classes) != KEPO_GRV_SOK) return -1;

  // The new pair is built beside the one in use, so that a failure while creating or writing it
  // changes nothing.
  kepo_matrix_t spare[] = {
      m_owned_mats.create({most_classes}, KEPO_MATRIX_32S),
      m_owned_mats.create({most_classes + 1, tokens.most_phrases, tokens.longest_phrase}, KEPO_MATRIX_32S)};
  const int32_t s32Ret = spare[0] && spare[1] ? tokens.write(spare[0], spare[1]) : -1;
  if (s32Ret == 0) {
    // After the swap spare holds the former pair, and after a failure the unfinished one, so the
    // loop below drops the right matrices either way. On the first success the former pair is
    // null.
    std::swap(m_token_index, spare);
    m_config.token_index = m_token_index;
  }
  for (const kepo_matrix_t matrix : spare) m_owned_mats.drop(matrix);
  count_memory();
  GRV_CHECK(s32Ret == 0);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
