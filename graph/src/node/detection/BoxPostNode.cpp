/*
 * Turns the outputs of a network into one matrix of box rows for a whole batch. create makes two
 * result matrices; run decodes into the group's matrix, appends those rows to the published top
 * and maps each box from the region the network saw to its full picture. The pictures must have
 * been stored before a run. Changing the maximum number of detections replaces both matrices and
 * tells the listeners, which hold on to the top.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/detection/BoxPostNode.h"

#include <cstdio>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/records/network.h"
#include "graph/include/kepo_grv.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

// The scale limit is itself allowed and the align limit is not: store_pictures accepts 0 to 3 and
// 0 to 2.
constexpr uint32_t kLastScaleMode = 3;
constexpr uint32_t kAlignModes = 3;

using BoxRow = zqyra_alg_utils_detr_result_t;
// rectify reads a row as BoxRow whichever of these records it holds, and picks the picture by
// image, so that field must have the same offset in all three.
static_assert(offsetof(BoxRow, image) == offsetof(zqyra_alg_utils_yolopost_result_t, image));
static_assert(offsetof(BoxRow, image) == offsetof(zqyra_alg_utils_vl_fusion_head_result_t, image));

}  // namespace

// A group size of -1 stands for none given and becomes 1; create refuses other negative values.
// m_bottoms gets its final size here, so run only fills it.
CBoxPostNode::CBoxPostNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace,
                           int32_t max_object_num, int32_t batch_group_size)
    : INode(node_def, graph, context, workspace),
      m_max_det_num(max_object_num),
      m_bottoms(m_bottom_name.size()),
      m_owned_mats(m_hMem),
      m_batch_group_size(batch_group_size == -1 ? 1 : batch_group_size) {}

int32_t CBoxPostNode::create() {
  GRV_CHECK_MEMBER(m_top_name.size() == 1, "m_top_name.size() == 1", "top", "must name one blob");
  GRV_CHECK_TEXT(std::count(m_bottom_name.begin(), m_bottom_name.end(), m_top_name[0]) == 0,
                 "detections can't take the place of what they are made from");
  GRV_CHECK_MEMBER(m_max_det_num > 0, "m_max_det_num > 0", "param/max_object_num", "must be at least 1");
  GRV_CHECK(m_batch_group_size >= 0);
  if (take_utils_handle() != KEPO_GRV_SOK) return -1;
  GRV_CHECK_TEXT(init_params() == KEPO_GRV_SOK, "KEPO_GRV_SOK == ret");
  // Room for the largest batch is reserved before count_memory, which counts capacity;
  // store_pictures never needs more.
  m_pictures.reserve(m_batch_size);
  count_memory();
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::destroy() {
  // These are only handles to matrices that m_owned_mats owns, so they are cleared before the
  // matrices go.
  m_results = {};
  GRV_CHECK_TEXT(m_owned_mats.destroy() == 0, "KEPO_GRV_SOK == ret");
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::check_classes(int32_t classes, float nms_all) {
  GRV_CHECK(classes >= 1);
  GRV_CHECK(nms_all >= 0.0f);
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::init_workspace(int64_t row_size) {
  // Must be set first, since make_results reads it, also when a later change of the maximum makes
  // the matrices anew.
  m_alg_result_size = row_size;
  return make_results(m_max_det_num);
}

// A failure leaves the matrices as they are. After a success the caller drops those that were there before.
int32_t CBoxPostNode::make_results(int64_t max_det_num) {
  // Room for the worst case: 100 objects in each of 4 images need 400 rows. The product is 64 bits
  // wide, and createRows refuses one that is too large.
  const int64_t rows = max_det_num * m_batch_size;
  const ResultMatrices made{m_owned_mats.createRows(rows, m_alg_result_size),
                            m_owned_mats.createRows(rows, m_alg_result_size)};
  // Only of_group needs a test, because publish_matrix refuses a null top. If either step fails,
  // whatever was made is dropped and m_results still names the old pair.
  if (!made.of_group || publish_matrix(m_top_name[0], made.top) != KEPO_GRV_SOK) {
    drop(made);
    ALG_LOG_ERR("%s\n", "s32Ret == 0");
    return -1;
  }
  m_results = made;
  return KEPO_GRV_SOK;
}

void CBoxPostNode::drop(ResultMatrices results) {
  m_owned_mats.drop(results.of_group);
  m_owned_mats.drop(results.top);
}

// The sizes must multiply to at least as many elements as there are values, since all values are
// copied.
kepo_matrix_t CBoxPostNode::make_floats(std::initializer_list<int64_t> sizes, const std::vector<float> &values) {
  const kepo_matrix_t matrix = m_owned_mats.create(sizes, KEPO_MATRIX_32F);
  float *const data = matrix ? yra::writeView<float>(matrix).data() : nullptr;
  if (!data) return nullptr;
  std::copy(values.begin(), values.end(), data);
  return matrix;
}

// Fills a short list up with the common value: {0.5, 0.6} for 4 classes and 0.45 becomes {0.5,
// 0.6, 0.45, 0.45}. An empty list stays empty, and a longer one is not cut.
std::vector<float> CBoxPostNode::overlaps_of(std::vector<float> given, int32_t classes, float nms_all) {
  if (!given.empty() && given.size() < static_cast<size_t>(classes)) given.resize(classes, nms_all);
  return given;
}

void CBoxPostNode::count_memory() {
  m_host_mem_size = m_owned_mats.hostBytes() + m_list_bytes + bytesOf(m_pictures);
  m_dev_mem_size = m_owned_mats.deviceBytes();
}

// group_size reads m_pictures[0], so run must not get that far without a picture.
int32_t CBoxPostNode::check_run() const {
  GRV_CHECK_TEXT(!m_pictures.empty(), "please call control api with cmd set_rectify_params first");
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::run() {
  const int32_t batch = get_bottom_batch();
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  if (check_run() != KEPO_GRV_SOK) return -1;
  GRV_CHECK(static_cast<uint32_t>(batch) <= m_batch_size);
  // Testing the last image is enough: if it has a picture, so do those before it.
  if (batch > 0 && !picture_of(batch - 1)) return -1;
  // Listeners that failed to follow an earlier change are told again before any result is written.
  GRV_CHECK_TEXT(!m_listeners_lag || notify_listeners() == KEPO_GRV_SOK, "KEPO_GRV_SOK == s32Ret");
  if (m_print_params) print_runtime_params();
  for (size_t i = 0; i < m_bottoms.size(); ++i) {
    m_bottoms[i] = matrix_of(m_bottom_name[i]);
    GRV_CHECK_TEXT(m_bottoms[i], "s32Ret == 0");
  }

  const int32_t size = group_size(batch);
  int32_t count = 0;
  // A batch of 4 is decoded either at once as {0, 4} or one by one from {0, 1} to {3, 1}. A batch
  // of 0 skips the loop and leaves the top with no active row.
  for (int32_t start = 0; start < batch; start += size) {
    // Each call reuses of_group, so its rows must be appended before the next group is decoded.
    GRV_CHECK_TEXT(decode({start, size}, m_results.of_group) == 0, "s32Ret == 0");
    if (append_rows(count) != KEPO_GRV_SOK) return -1;
  }
  if (m_type != NodeTypeYolo) ALG_LOG_INFO("detect_num:%d\n", count);
  GRV_CHECK_TEXT(setActiveBatch(m_results.top, count) == 0, "s32Ret == 0");
  return KEPO_GRV_SOK;
}

// The kernel undoes one letterbox in a call. Stretched pictures have none.
int32_t CBoxPostNode::group_size(int32_t batch) const {
  const auto likeTheFirst = [&first = m_pictures[0]](const SourcePicture &picture) {
    return picture.x.region_size == first.x.region_size && picture.y.region_size == first.y.region_size;
  };
  // Only the sizes of the regions matter here, not their positions, which rectify handles picture
  // by picture. Regions of 1920 by 1080 and 1280 by 720 in one batch force groups of 1, unless the
  // scale mode is 0.
  return m_scale_mode == 0 || std::all_of(m_pictures.begin(), m_pictures.end(), likeTheFirst) ? batch : 1;
}

// Appends the rows of the last group to the `count` rows that the top has, and moves them into their pictures.
int32_t CBoxPostNode::append_rows(int32_t &count) {
  const auto found = yra::readView<uint8_t>(m_results.of_group, yra::Extent::active);
  const auto top = yra::writeView<uint8_t>(m_results.top);
  GRV_CHECK_TEXT(found && top, "s32Ret == 0");
  // Cuts off what the top can't hold: with 380 of 400 rows used and 30 found, 20 are copied and a
  // warning is logged.
  const int32_t rows = std::min(found.rows(), top.rows() - count);
  if (rows < found.rows()) {
    ALG_LOG_WARN("Never should not come here(detect num:%d, max:%d)\n", count + found.rows(), top.rows());
  }
  // Copies the rows as one block, which relies on both matrices being dense with the same row
  // size, as make_results creates them.
  memcpy(top.row(count), found.data(), rows * m_alg_result_size);
  for (const int32_t end = count + rows; count < end; ++count) {
    if (rectify(top.row(count)) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// A single stored picture serves every image of the batch; otherwise the image number is the
// index.
const SourcePicture *CBoxPostNode::picture_of(uint32_t image) const {
  if (m_pictures.size() == 1) return &m_pictures[0];
  if (image < m_pictures.size()) return &m_pictures[image];
  ALG_LOG_ERR("image %u is not among the %zu of the rectify parameters\n", image, m_pictures.size());
  return nullptr;
}

int32_t CBoxPostNode::rectify(void *row) const {
  BoxRow box;
  // The row is plain bytes, so it is copied out and back instead of being accessed through a cast
  // pointer. Bytes behind a BoxRow stay as they are.
  memcpy(&box, row, sizeof box);
  const SourcePicture *const picture = picture_of(box.image);
  if (!picture) return -1;
  if (!picture->isCropped()) return KEPO_GRV_SOK;
  // For a picture 1000 wide with a region of 500 from 200 on, an x of 0.5 becomes (200 + 250) /
  // 1000 = 0.45 and a width of 0.2 becomes 0.1.
  box.x = picture->x.position(box.x);
  box.y = picture->y.position(box.y);
  box.width = picture->x.length(box.width);
  box.height = picture->y.length(box.height);
  memcpy(row, &box, sizeof box);
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  switch (command) {
    case KEPO_GRV_NODE_SET_NET_INPUT_SIZE: {
      const auto &reso = *static_cast<const kepo_grv_reso_t *>(param);
      m_net_size = {reso.width, reso.height};
      return KEPO_GRV_SOK;
    }
    case KEPO_GRV_NODE_ADD_LISTENER: {
      const auto &listener = *static_cast<const kepo_grv_listener_t *>(param);
      GRV_CHECK_NOT_NULL(listener.node);
      // The record is copied but its node is not owned, so the node must stay alive as long as it
      // may be notified. It is not told of the current top here.
      m_listeners.push_back(listener);
      return KEPO_GRV_SOK;
    }
    default:
      return INode::control(command, param);
  }
}

int32_t CBoxPostNode::store_pictures(const kepo_grv_preproc_info_t *pParam) {
  if (pParam->fix_mode > kLastScaleMode) {
    ALG_LOG_ERR("unsupport pParam->fix_mode : %d\n", pParam->fix_mode);
    return -1;
  }
  if (pParam->correct_align_size >= kAlignModes) {
    ALG_LOG_ERR("correct_align_size(%d) should be less than %d\n", pParam->correct_align_size, kAlignModes);
    return -1;
  }
  if (pParam->imgNum == 0 || pParam->imgNum > m_batch_size) {
    ALG_LOG_ERR("error pParam->imgNum : %d  shold less than %d and more than zero\n", pParam->imgNum, m_batch_size);
    return -1;
  }
  GRV_CHECK_TEXT(pParam->pImage, "error pParam->pImage is null");
  // Every picture is tried before the old list is cleared, so a refused request changes nothing
  // and the optionals dereferenced below hold values.
  GRV_CHECK_TEXT(std::all_of(pParam->pImage, pParam->pImage + pParam->imgNum, SourcePicture::of), "((ret) == (0))");

  m_pictures.clear();
  for (uint32_t i = 0; i < pParam->imgNum; ++i) m_pictures.push_back(*SourcePicture::of(pParam->pImage[i]));
  m_scale_mode = pParam->fix_mode;
  m_correct_align_size = static_cast<int32_t>(pParam->correct_align_size);
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::update_thresh(const kepo_grv_thresh_params_t *pParam, int32_t classes, kepo_matrix_t thresh) {
  GRV_CHECK_NOT_NULL(pParam->thresh);
  GRV_CHECK_TEXT(pParam->classNum == static_cast<uint32_t>(classes),
                 "((pParam->classNum) == ((kepo_uint32_t)m_stParam.alg_utils_cfg.classes))");
  const auto values = yra::updateView<float>(thresh);
  GRV_CHECK_TEXT(values, "s32Ret == 0");
  // Overwrites the thresholds in place; the matrix must have room for one float per class.
  std::copy_n(pParam->thresh, classes, values.data());
  return KEPO_GRV_SOK;
}

int32_t CBoxPostNode::update_max_det_num(uint32_t max_det_num) {
  GRV_CHECK_TEXT(max_det_num != 0, "max detect obj num must be over than 0");
  if (max_det_num == static_cast<uint32_t>(m_max_det_num)) {
    ALG_LOG_WARN("set the same max_obj_num:%d\n", m_max_det_num);
    return KEPO_GRV_SOK;
  }
  // The range is tested first because reinit_workspace takes a signed 32-bit number.
  GRV_CHECK_TEXT(max_det_num <= INT32_MAX && reinit_workspace(max_det_num) == KEPO_GRV_SOK, "ret == 0");
  return KEPO_GRV_SOK;
}

// When a listener cannot follow, all go back to the old top, which is therefore kept until the end.
int32_t CBoxPostNode::reinit_workspace(int32_t max_det_num) {
  // Holds the pair to be dropped at the end: the old one after a success, or the new one after the
  // swap below.
  ResultMatrices spare = m_results;
  if (make_results(max_det_num) != KEPO_GRV_SOK) return -1;
  const int32_t s32Ret = notify_listeners();
  if (s32Ret == KEPO_GRV_SOK) {
    m_max_det_num = max_det_num;
  } else {
    std::swap(m_results, spare);
    publish_matrix(m_top_name[0], m_results.top);
    // The result is not needed here: a listener that fails again sets m_listeners_lag, and the
    // next run retries.
    notify_listeners();
  }
  drop(spare);
  count_memory();
  GRV_CHECK(KEPO_GRV_SOK == s32Ret);
  return KEPO_GRV_SOK;
}

// All listeners are told, also behind one that fails: none may keep a top that is about to be destroyed.
int32_t CBoxPostNode::notify_listeners() {
  char *const top = const_cast<char *>(m_top_name[0].c_str());
  // Cleared first, so that the flag reflects this round alone.
  m_listeners_lag = false;
  for (const kepo_grv_listener_t &listener : m_listeners) {
    if (listener.command != KEPO_GRV_NODE_INPUT_CHANGED) continue;
    if (guarded([&] { return listener.node->control(listener.command, top); }) != KEPO_GRV_SOK) m_listeners_lag = true;
  }
  return m_listeners_lag ? -1 : KEPO_GRV_SOK;
}

void CBoxPostNode::print_overlaps(const std::vector<float> &overlaps) {
  for (size_t i = 0; i < std::min<size_t>(overlaps.size(), 3); ++i) {
    printf(" nms[%d]:%f", static_cast<int>(i), overlaps[i]);
  }
  printf("\n");
}

}  // namespace KEPO::GRV
