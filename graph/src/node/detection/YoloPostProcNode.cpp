/*
 * Builds the configuration of the yolo post-process operation from a node description, checks it
 * against the network's heads, and passes each group of pictures to that operation. Set-up has a
 * fixed order: config and thresholds, then the anchors of each bottom, then the base class's
 * workspace, whose row size depends on the config. The config and the layer list hold bare
 * pointers into vectors of the node, so after set-up those vectors may be overwritten in place but
 * not resized. control() edits the same config that decode() passes on, so a change counts from
 * the next decode. A run also needs its pictures stored through control() beforehand.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/detection/YoloPostProcNode.h"

#include <cstdio>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/yolo_channels.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"
#include "sdk/core/load_fault.h"

namespace KEPO::GRV {

namespace {

using Row = zqyra_alg_utils_yolopost_result_t;
using PolygonRow = zqyra_alg_utils_yolopost_poly_result_t;

// The texts are what "param/yolo_type" may hold. A new type also needs a decision in read_config
// about its coords, in rectify about its angle and in init_params about its row.
constexpr NamedCode kProcTypes[] = {
    {"v2", ZQYRA_ALG_UTILS_YOLOPOST_YoloV2},
    {"v3", ZQYRA_ALG_UTILS_YOLOPOST_YoloV3},
    {"v2_gaussian", ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian},
    {"v3_gaussian", ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian},
    {"v4", ZQYRA_ALG_UTILS_YOLOPOST_YoloV4},
    {"v5", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5},
    {"v5_rot180", ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180},
    {"poly", ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly},
    {"v7", ZQYRA_ALG_UTILS_YOLOPOST_YoloV7},
    {"x", ZQYRA_ALG_UTILS_YOLOPOST_YoloX},
    {"v8", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8},
    {"v10", ZQYRA_ALG_UTILS_YOLOPOST_YoloV10},
    {"v3_softmax", ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Softmax},
    {"v8_obb", ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB},
    {"v26", ZQYRA_ALG_UTILS_YOLOPOST_YoloV26},
};
constexpr NamedCode kInputProtocols[] = {
    {"", YOLOPOST_INPUT_GENERAL}, {"general", YOLOPOST_INPUT_GENERAL}, {"pico", YOLOPOST_INPUT_PICO}};
constexpr NamedCode kActivations[] = {{"logistic", ZQYRA_ALG_UTILS_YOLOPOST_ACT_LOGISTIC},
                                      {"smooth_logistic", ZQYRA_ALG_UTILS_YOLOPOST_ACT_SMOOTH_LOGISTIC}};
constexpr NamedCode kOptModes[] = {
    {"", YOLOPOST_OPT_COMMON}, {"common", YOLOPOST_OPT_COMMON}, {"nms-near", YOLOPOST_OPT_NMS_NEAR}};

// Looks the text up and writes its code. On a miss it logs the text under "what", records the
// fault under "member", the place in the description, and returns the result of noteFault, which
// read_config takes as failure when it isn't 0. The table comes by reference so that its length is
// part of its type.
template <size_t N>
int32_t readCode(const NamedCode (&table)[N], const char *what, const CYoloPostNodeDef &def, const char *member,
                 const std::string &text, uint32_t &code) {
  if (findCode(table, text, code)) return KEPO_GRV_SOK;
  ALG_LOG_ERR("Unknown %s (%s)\n", what, text.c_str());
  return def.noteFault(member, "is unknown");
}

// A "pico" network decodes by itself and takes its limits as an input: groups of these rows, with a value for each
// class.
enum RpnRow { RPN_OVERLAP, RPN_THRESH, RPN_FIRST_ONES, RPN_SECOND_ONES, RPN_ROWS };

// No view, and a line in the log, when the network has no such input.
yra::MatrixView<float> openRpnData(CWorkspace &workspace, int32_t classes) {
  kepo_matrix_t rpn_data = nullptr;
  if (workspace.get_attr_matrix("rpn_data", rpn_data) != KEPO_GRV_SOK) return {};
  // Type and number of dimensions are settled first, because the next check asks for the size of
  // dimension 1 and the view then treats the elements as floats.
  if (!isTensor(rpn_data, KEPO_MATRIX_32F, 2)) {
    ALG_LOG_ERR("rpn_data must hold rows of floats\n");
    return {};
  }
  // Column c belongs to class c. fillRpnRows asks for a value for each column, and its callers
  // index lists of one value per class, so a wider matrix would read past their ends.
  if (KEPO_Matrix_Size(rpn_data, 1) != classes) {
    ALG_LOG_ERR("rpn data input class num %d must be same as net config class num %d\n", KEPO_Matrix_Size(rpn_data, 1),
                classes);
    return {};
  }
  return yra::updateView<float>(rpn_data);
}

// Writes one kind of row in each group of RPN_ROWS rows. With 8 rows there are 2 groups, and
// RPN_THRESH, which is 1, reaches rows 1 and 5. The division rounds down, so with 10 rows the last
// two stay untouched.
template <class ValueOfClass>
void fillRpnRows(const yra::MatrixView<float> &rpn_data, RpnRow row, ValueOfClass value) {
  for (int32_t group = 0; group < rpn_data.size(0) / RPN_ROWS; ++group) {
    for (int32_t c = 0; c < rpn_data.size(1); ++c) *rpn_data.at(group * RPN_ROWS + row, c) = value(c);
  }
}

// The cast is unchecked: whoever creates the node must pair it with a CYoloPostNodeDef. It's a
// free function because the constructor needs the definition for its base class, before m_def is
// bound.
const CYoloPostNodeDef &definitionOf(const INodeDef *node_def) {
  return *static_cast<const CYoloPostNodeDef *>(node_def);
}

}  // namespace

// m_def is a reference, not a copy, so the definition has to outlive the node.
CYoloPostProcNode::CYoloPostProcNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : CBoxPostNode(node_def, graph, context, workspace, definitionOf(node_def).m_max_obj_num,
                   definitionOf(node_def).m_batch_group_size),
      m_def(definitionOf(node_def)) {}

// The config comes first because the layers and the row size rely on it. The layer step appends to
// its lists, so this is meant to run once for a node.
int32_t CYoloPostProcNode::init_params() {
  m_layer_num = static_cast<int32_t>(m_bottom_name.size());
  GRV_CHECK_MEMBER(m_layer_num > 0, "m_layer_num > 0", "bottom", "must name the network's heads");
  GRV_CHECK_TEXT(init_config_params() == KEPO_GRV_SOK, "s32Ret == 0");
  GRV_CHECK_TEXT(init_layer_params() == KEPO_GRV_SOK, "s32Ret == 0");
  // get_det_params hands out pointers into this copy. Filling it here gives it its full size, so
  // that the byte count below holds for both.
  m_shown_params = m_params;
  // The factor 2 covers m_params and its shown copy. The layer pointers and the overlaps exist
  // once.
  m_list_bytes = 2 * (bytesOf(m_params.thresh) + bytesOf(m_params.numboxes) + bytesOf(m_params.anchors)) +
                 bytesOf(m_layer_anchors) + bytesOf(m_nms_thresh);
  // The size of a row depends on the type, and the user channels follow it as floats: 3 of them
  // add 12 bytes.
  const size_t head = m_config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly ? sizeof(PolygonRow) : sizeof(Row);
  return init_workspace(head + m_config.user_data_chn_num * sizeof(float));
}

// Static and free of node state, so that faultOfHead can run it on a bare description with a
// config of its own. The chain stops at the first text that isn't known, so one fault is recorded
// rather than several.
int32_t CYoloPostProcNode::read_config(const CYoloPostNodeDef &def, zqyra_alg_utils_yolopost_config_tag &config) {
  if (readCode(kProcTypes, "proc_type", def, "param/yolo_type", def.m_str_proc_type, config.proc_type) != 0 ||
      readCode(kInputProtocols, "input_protocol", def, "param/input_protocol", def.m_input_protocol,
               config.input_protocol) != 0 ||
      readCode(kActivations, "ActivateType", def, "param/activate_type", def.m_str_activate_type,
               config.activate_type) != 0 ||
      readCode(kOptModes, "opt_mode", def, "param/opt_mode", def.m_opt_mode, config.opt_mode) != 0) {
    return -1;
  }
  // init_config gives one result for two possible causes. The class number is looked at again to
  // tell which: below 1 it is to blame, otherwise the overlap is.
  if (init_config(config, def.m_class_num, def.m_nms_all) != 0) {
    return def.noteFault(def.m_class_num < 1 ? "param/classes/num" : "param/nms", "is too small");
  }
  // The types listed here carry 8 coordinates for a box, the others 4. The channel checks in
  // faultOfHead receive this config, so a wrong number here would refuse good networks.
  const bool eight_coords =
      isOneOf(config.proc_type, {ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian, ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian,
                                 ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly});
  config.coords = eight_coords ? 8 : 4;
  // init_params multiplies this by the size of a float as an unsigned number, where a negative
  // count would wrap to a huge row.
  config.user_data_chn_num = std::max(def.m_user_data_chn_num, 0);
  return KEPO_GRV_SOK;
}

int32_t CYoloPostProcNode::init_config_params() {
  if (read_config(m_def, m_config) != KEPO_GRV_SOK) return -1;
  GRV_CHECK_MEMBER(isOneOf(m_def.m_multi_objects, {0, 1}), "multi_objects == 0 || multi_objects == 1",
                   "param/multi_objects", "must be 0 or 1");
  // A forced size needs both numbers; a width without a height is ignored. As the two are set
  // together, decode() can test the width alone.
  if (m_def.m_net_w > 0 && m_def.m_net_h > 0) {
    m_force_net_w = m_def.m_net_w;
    m_force_net_h = m_def.m_net_h;
    ALG_LOG_INFO("m_force_net_w:%d m_force_net_h:%d\n", m_force_net_w, m_force_net_h);
  }
  // A copy, so that set_thresh can change the node's thresholds and leave the description as it
  // was loaded.
  m_params.thresh = m_def.m_thresh;
  m_nms_thresh = overlaps_of(m_def.m_nms_thresh, m_config.classes, m_config.nms_all);

  m_config.multi_objects = m_def.m_multi_objects;
  // The config borrows the storage of these vectors. Assigning a longer list to either one later
  // could move it and leave the pointer dangling, which is why set_thresh copies into place.
  m_config.thresh = m_params.thresh.data();
  // An explicit null stands for "no overlaps by class", since data() of an empty vector need not
  // be null.
  m_config.nms_class = m_nms_thresh.empty() ? nullptr : m_nms_thresh.data();
  // Comes last because init_rpn_data reads the thresholds and overlaps set above.
  return is_pico() ? init_rpn_data() : KEPO_GRV_SOK;
}

int32_t CYoloPostProcNode::init_rpn_data() {
  const auto rpn_data = openRpnData(*m_workspace, m_config.classes);
  if (!rpn_data) return -1;
  // The overlap of a class can only tighten the common one: with nms_all at 0.45, a class at 0.6
  // gets 0.45 and a class at 0.3 keeps 0.3.
  fillRpnRows(rpn_data, RPN_OVERLAP, [&](int32_t c) {
    return m_nms_thresh.empty() ? m_config.nms_all : std::min(m_nms_thresh[c], m_config.nms_all);
  });
  fillRpnRows(rpn_data, RPN_THRESH, [&](int32_t c) { return m_params.thresh[c]; });
  for (const RpnRow row : {RPN_FIRST_ONES, RPN_SECOND_ONES}) fillRpnRows(rpn_data, row, [](int32_t) { return 1.0f; });
  return KEPO_GRV_SOK;
}

int32_t CYoloPostProcNode::init_layer_params() {
  // Makes m_anchors[i] valid for each bottom below. More lists than bottoms are accepted, and the
  // surplus is ignored.
  GRV_CHECK_MEMBER(m_def.m_anchors.size() >= m_bottom_name.size(), "anchors/boxes needs a list for each bottom",
                   "param/anchors/boxes", "needs a list for each bottom");
  for (int32_t i = 0; i < m_layer_num; ++i) {
    const std::vector<float> &given = m_def.m_anchors[i];
    // Two numbers make a box and an odd one at the end is dropped: a list of 7 gives 3 boxes, and
    // only its first 6 numbers are copied.
    const size_t numboxes = given.size() / 2;
    GRV_CHECK_MEMBER(numboxes >= 1, "numboxes >= 1", "param/anchors/boxes", "needs two numbers in each list");
    m_params.numboxes.push_back(static_cast<uint32_t>(numboxes));
    m_params.anchors.insert(m_params.anchors.end(), given.begin(), given.begin() + 2 * numboxes);
    const kepo_matrix_t nodeMatrix = matrix_of(m_bottom_name[i]);
    GRV_CHECK_TEXT(nodeMatrix, "s32Ret == 0");
    GRV_CHECK(KEPO_Matrix_Ndims(nodeMatrix) == 4);
  }
  // The pointers are taken in a second pass because each insert above may move the vector. With 3
  // boxes in each of two layers, the first starts at 0 and the second at 6.
  float *anchors = m_params.anchors.data();
  for (const uint32_t numboxes : m_params.numboxes) {
    m_layer_anchors.push_back(anchors);
    anchors += 2 * numboxes;
  }
  return KEPO_GRV_SOK;
}

// Compares the description with the actual channel counts of the heads and reports the first head
// that doesn't fit. "pico" networks are let through both here and in faultOfHead.
int32_t CYoloPostProcNode::check_sizes() {
  if (!is_pico() && !yra::canReadUserChannels(m_config)) {
    return m_def.noteFault("param/user_data_chn_num", "must be 0 with this \"yolo_type\"");
  }
  // Dimension 1 of a head holds its channels. The first head's count goes along with each one,
  // because anchor-free types need the heads to agree.
  const auto channels = [this](size_t head) { return KEPO_Matrix_Size(matrix_of(m_bottom_name[head]), 1); };
  for (size_t i = 0; i < m_bottom_name.size(); ++i) {
    const std::string fault = faultOfHead(m_def, i, channels(i), channels(0));
    if (fault.empty()) continue;
    yra::noteLoadFault("%s", fault.c_str());
    return -1;
  }
  return KEPO_GRV_SOK;
}

std::string CYoloPostProcNode::faultOfHead(const CYoloPostNodeDef &def, size_t head, int32_t channels, int32_t first) {
  zqyra_alg_utils_yolopost_config_tag config{};
  // A head without a list of anchors counts as 0 boxes, which the next line passes over;
  // init_layer_params reports that case by itself.
  const uint32_t boxes = head < def.m_anchors.size() ? def.m_anchors[head].size() / 2 : 0;
  // No text is returned when read_config fails, because it has already noted a fault of its own.
  if (read_config(def, config) != KEPO_GRV_SOK || config.input_protocol == YOLOPOST_INPUT_PICO || boxes == 0) return {};
  if (yra::hasYoloChannels(config, channels, boxes) && yra::hasDegreeChannels(config, channels, boxes) &&
      yra::hasDistributions(config, channels, yra::yoloBins(config, first))) {
    return {};
  }
  const std::string node = "the node \"" + def.m_name + "\" has the ", number = std::to_string(channels);
  // Unequal heads get a message that names both bottoms. In the remaining cases the class number
  // is named as what doesn't match the channels.
  if (yra::isAnchorFree(config) && channels != first) {
    return node + "bottom \"" + def.m_bottom[head] + "\" of " + number + " channels, but \"" + def.m_bottom[0] +
           "\" has " + std::to_string(first);
  }
  return node + "classes/num " + std::to_string(def.m_class_num) + ", which does not suit the " + number +
         " channels of \"" + def.m_bottom[head] + "\"";
}

// The pictures arrive through control() with yolo_set_rectify_params, which the pre-processing
// node sends to its listeners after it has processed a batch.
int32_t CYoloPostProcNode::check_run() const {
  GRV_CHECK_TEXT(!m_pictures.empty(), "please call control api with cmd yolo_set_rectify_params first");
  GRV_CHECK_TEXT(m_config.proc_type != ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 || m_scale_mode != 0,
                 "YoloV5_Rot180 only support fix_scale!!!!!! please check your json's preproc node's param "
                 "<fixed_scale> , can't be 0 !!!");
  return KEPO_GRV_SOK;
}

// The bottoms, the layer anchors and the box counts go to the operation as parallel arrays, so
// entry i of each must belong to the same head. The sizes in the config are set anew for each
// group, with a forced network size taking the place of the network's own.
int32_t CYoloPostProcNode::decode(Group group, kepo_matrix_t result) {
  for (const kepo_matrix_t nodeMatrix : m_bottoms) GRV_CHECK(KEPO_Matrix_Ndims(nodeMatrix) == 4);
  set_group(m_config, group, m_force_net_w != 0 ? Size{m_force_net_w, m_force_net_h} : m_net_size);
  return ZQYRA_ALG_Utils_YoloPostProcess(m_hUtils, &m_config, m_bottoms.data(), m_layer_anchors.data(), m_layer_num,
                                         m_params.numboxes.data(), result);
}

// Maps one row back to its source picture. Polygon rows have a layout of their own and are handled
// here; the others go to the base class.
int32_t CYoloPostProcNode::rectify(void *row) const {
  if (m_config.proc_type != ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly) {
    const bool rotated =
        isOneOf(m_config.proc_type, {ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180, ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB});
    // For types without rotation the angle is cleared before the base class sees the row, so that
    // no leftover value reaches it or the caller.
    if (!rotated) static_cast<Row *>(row)->angle = 0;
    return CBoxPostNode::rectify(row);
  }
  PolygonRow &polygon = *static_cast<PolygonRow *>(row);
  const SourcePicture *const picture = picture_of(polygon.image);
  // The row's image number must lead to a stored picture, as the positions can't be mapped without
  // one.
  if (!picture) return -1;
  // Without a crop the points are left as the operation wrote them.
  if (!picture->isCropped()) return KEPO_GRV_SOK;
  for (auto &point : polygon.points) point = {picture->x.position(point.x), picture->y.position(point.y)};
  return KEPO_GRV_SOK;
}

void CYoloPostProcNode::print_runtime_params() const {
  // The line below prints three thresholds, however many classes there are, so shown gets the
  // length of the list along with the place.
  const auto thresh = [this](size_t i) { return shown(m_params.thresh.data(), m_params.thresh.size(), i); };
  printf("***************yolopost(%s) runtime params**************\n", m_name.c_str());
  printf("m_use_algutils_flag:1\n");
  printf(
      "yolo config : proc_type:%d obj thresh[0]:%f [1]:%f [2]:%f maxObjectNum:%d multi_objects:%d nms_all:%f net_w:%d "
      "net_h:%d orig_w:%d orig_h:%d correct_align_size:%d",
      m_config.proc_type, thresh(0), thresh(1), thresh(2), m_max_det_num, m_config.multi_objects, m_config.nms_all,
      m_config.net_width, m_config.net_height, m_config.orig_width, m_config.orig_height, m_correct_align_size);
  print_overlaps(m_def.m_nms_thresh);
  for (int32_t layer = 0; layer < m_layer_num; ++layer) {
    const uint32_t numboxes = m_params.numboxes[layer];
    // Three pairs are printed even for a layer of one box, which has only 2 numbers; the length
    // passed here is that of this layer alone.
    const auto anchor = [&](size_t i) { return shown(m_layer_anchors[layer], 2 * numboxes, i); };
    printf("yolo layer[%d] : classes:%d numboxes:%d %s (%f,%f) (%f,%f) (%f,%f)\n", layer, m_config.classes, numboxes,
           m_bottom_name[layer].c_str(), anchor(0), anchor(1), anchor(2), anchor(3), anchor(4), anchor(5));
  }
  printf("****************************************************\n");
}

// The command alone decides what param is cast to, so the caller must pass the matching record.
// Commands not listed go on to the base class.
int32_t CYoloPostProcNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  switch (command) {
    case yolo_set_rectify_params:
      return store_pictures(static_cast<const kepo_grv_preproc_info_t *>(param));
    case KEPO_GRV_NODE_YOLO_GET_DET_PARAMS:
      return get_det_params(*static_cast<kepo_grv_yolo_det_params_t *>(param));
    case KEPO_GRV_NODE_YOLO_UPDATE_THRESH:
      return set_thresh(static_cast<const kepo_grv_thresh_params_t *>(param));
    case KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM:
      return set_max_det_num(*static_cast<const uint32_t *>(param));
    case KEPO_GRV_NODE_YOLO_SET_ACTIVE_CLASS_NUM:
      return set_active_class_num(*static_cast<const uint32_t *>(param));
    case KEPO_GRV_NODE_YOLO_SET_OPT_MODE:
      return set_opt_mode(*static_cast<const uint32_t *>(param));
    default:
      return CBoxPostNode::control(command, param);
  }
}

// Refreshes the copy and lends pointers into it. Writing through them doesn't reach the operation,
// and the next call overwrites what they show. They belong to the node and must not be freed.
int32_t CYoloPostProcNode::get_det_params(kepo_grv_yolo_det_params_t &params) {
  m_shown_params = m_params;
  params.layer_num = m_layer_num;
  params.max_det_num = m_max_det_num;
  params.coords = m_config.coords;
  params.classes = m_config.classes;
  params.thresh = m_shown_params.thresh.data();
  params.numboxes = m_shown_params.numboxes.data();
  params.anchors = m_shown_params.anchors.data();
  params.activate_type = m_config.activate_type;
  return KEPO_GRV_SOK;
}

// The class count must match exactly, because that many values are copied over the node's list.
int32_t CYoloPostProcNode::set_thresh(const kepo_grv_thresh_params_t *pParam) {
  GRV_CHECK_NOT_NULL(pParam->thresh);
  GRV_CHECK_TEXT(pParam->classNum == static_cast<uint32_t>(m_config.classes),
                 "((pParam->classNum) == ((kepo_uint32_t)m_stParam.alg_utils_yolo_cfg.classes))");
  // The matrix is written before the node's own list. If it can't be opened, the call ends with
  // both still holding the old values.
  if (is_pico()) {
    const auto rpn_data = openRpnData(*m_workspace, m_config.classes);
    if (!rpn_data) return -1;
    ALG_LOG_WARN("Update thresh(%f-->%f) for all classes\n", m_params.thresh[0], pParam->thresh[0]);
    fillRpnRows(rpn_data, RPN_THRESH, [=](int32_t c) { return pParam->thresh[c]; });
  }
  // Copied into the existing storage, since m_config.thresh points there.
  std::copy_n(pParam->thresh, pParam->classNum, m_params.thresh.begin());
  return KEPO_GRV_SOK;
}

int32_t CYoloPostProcNode::set_max_det_num(uint32_t max_det_num) {
  GRV_CHECK_TEXT(max_det_num != 0, "yolo max detect obj num must be over than 0");
  // A "pico" network keeps the number it was set up with. Asking for that same number is still
  // accepted, so a caller may repeat it without an error.
  if (is_pico() && max_det_num != static_cast<uint32_t>(m_max_det_num)) {
    ALG_LOG_ERR("pico yolo not support set max_obj_num:%d\n", max_det_num);
    return -1;
  }
  return update_max_det_num(max_det_num);
}

// The limit is the smaller of the number of overlaps in the description and the number of classes:
// 3 overlaps and 10 classes allow 1 to 3.
int32_t CYoloPostProcNode::set_active_class_num(uint32_t classes) {
  const auto max_class_num = static_cast<uint32_t>(std::min<size_t>(m_def.m_nms_thresh.size(), m_config.classes));
  if (classes == 0 || classes > max_class_num) {
    ALG_LOG_ERR("yolo max detect obj num must be over than 0  &&  <= max_class_num:%d\n", max_class_num);
    return -1;
  }
  if (is_pico()) {
    ALG_LOG_ERR("pico yolo not support set active_class_num:%d\n", classes);
    return -1;
  }
  m_config.active_class_num = static_cast<int32_t>(classes);
  return KEPO_GRV_SOK;
}

int32_t CYoloPostProcNode::set_opt_mode(uint32_t mode) {
  // A single comparison is enough only while YOLOPOST_OPT_NMS_NEAR has the highest code of the
  // modes. A new mode above it has to move this limit.
  if (mode > YOLOPOST_OPT_NMS_NEAR) {
    ALG_LOG_ERR("not support opt_mode:%d\n", mode);
    return -1;
  }
  m_config.opt_mode = mode;
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
