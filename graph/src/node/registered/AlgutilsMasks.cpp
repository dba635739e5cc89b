// "matmul_with_yoloseg", the operation of an "Algutils" node that gives each detection of a YOLO node its mask.
//
// The inputs are the detections, the prototypes (images, C, H, W), and for each layer a map of coefficients (images, C,
// h, w). A mask is the sum of the prototypes, weighted by the coefficients of the detection's cell: one row of H x W
// logits in the output. That of a small box is computed inside the box alone and is 0 around it.
#include "graph/src/utils/log.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/letterbox.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/node/SourcePicture.h"
#include "graph/src/node/registered/AlgutilsOperation.h"

namespace KEPO::GRV {

namespace {

using Detection = zqyra_alg_utils_yolopost_result_t;

enum Input { DETECTIONS, PROTOTYPES, FIRST_COEFFICIENTS };
constexpr int32_t kMostLayers = 5;
constexpr int32_t kRectsPerProduct = 32;

struct MaskProduct : algutils_handle_t {
  // A box so large that its whole mask is computed, by a matrix product.
  struct LargeBox {
    int32_t row;
    Detection detection;
  };

  int32_t control(Share &share) override;

  std::vector<int32_t> class_labels;  // those that get a mask; empty: all
  bool skip = false;
  bool output_is_given = false;         // a network's input, which stays whatever the number of detections
  std::vector<SourcePicture> pictures;  // one for each image of the prototypes
  uint32_t scale_mode = 0;

  int32_t channels = 0, height = 0, width = 0;  // of the prototypes
  PlaneViews trans_feature_mask_mat;            // each image's prototypes as C rows
  kepo_matrix_t tmp_yolo_seg_mat = nullptr;     // the coefficients of some large boxes
  kepo_matrix_t max_rect_mat = nullptr;         // their masks
  std::vector<float> coefficients;              // of a small box
  std::vector<LargeBox> large_boxes;
};

// The cells of the prototypes along one axis, from begin up to but not including end.
struct Span {
  int32_t begin, end;
};

// The cells that a box covers along one axis, and one more on each side. `placed` is where the letterbox has put the
// picture's region of interest.
Span cellsOf(float centre, float length, const SourcePicture::Side &side, Span placed, int32_t cells) {
  const auto cell = [&](float part) {
    const int64_t pixel = std::clamp(yra::saturate<int32_t>(part * side.size), 0, side.size - 1);
    return placed.begin + (pixel - side.region_begin) * (placed.end - placed.begin) / side.region_size;
  };
  return {static_cast<int32_t>(std::clamp<int64_t>(cell(centre - length / 2) - 1, 0, cells)),
          static_cast<int32_t>(std::clamp<int64_t>(cell(centre + length / 2) + 1, 0, cells))};
}

// The tensors of one run, all announced.
class MaskRun {
 public:
  MaskRun(const Share &share, MaskProduct &handle) : m_share(share), m_handle(handle) {}

  int32_t open();
  int32_t rows() const { return m_detections.rows(); }
  int32_t images() const { return m_images; }
  // Writes the mask of a small box, and notes a large one.
  void begin(int32_t row);
  int32_t finishLargeBoxes(int32_t image);

 private:
  int32_t layers() const { return m_share.input_num - FIRST_COEFFICIENTS; }
  int64_t maskSize() const { return int64_t{m_handle.height} * m_handle.width; }
  const float *firstCoefficient(const Detection &detection) const;
  void readCoefficients(const Detection &detection, float *coefficients) const;
  void writeSmallMask(const Detection &detection, Span x, Span y, float *mask);
  int32_t multiply(int32_t image, const MaskProduct::LargeBox *const *boxes, int32_t count);

  const Share &m_share;
  MaskProduct &m_handle;
  int32_t m_images = 0;
  yra::MatrixView<const uint8_t> m_detections;
  yra::MatrixView<const float> m_prototypes, m_coefficients[kMostLayers];
  yra::MatrixView<float> m_masks;
};

int32_t MaskRun::open() {
  const auto [act_start, images] = yra::activeRange(m_share.input_blob[PROTOTYPES], 0);
  GRV_CHECK(act_start == 0);
  m_images = images;
  for (int32_t b = 0; b < m_images; ++b) {
    const SourcePicture &picture = m_handle.pictures[b];
    ALG_LOG_INFO("i:%d orig_h:%d orig_w:%d\n", b, picture.y.size, picture.x.size);
    GRV_CHECK_TEXT(picture.x.size > 0 && picture.y.size > 0, "the size of a picture has not been told");
  }
  m_detections = yra::readView<uint8_t>(m_share.input_blob[DETECTIONS], yra::Extent::active);
  m_prototypes = yra::readView<float>(m_share.input_blob[PROTOTYPES]);
  m_masks = yra::writeView<float>(m_share.output_blob[0]);
  GRV_CHECK_TEXT(m_detections && m_prototypes && m_masks, "ret == 0");
  GRV_CHECK_TEXT(rows() <= m_masks.size(0), "the output has fewer rows than there are detections");
  for (int32_t layer = 0; layer < layers(); ++layer) {
    m_coefficients[layer] = yra::readView<float>(m_share.input_blob[FIRST_COEFFICIENTS + layer]);
    GRV_CHECK_TEXT(m_coefficients[layer], "ret == 0");
  }
  const PlaneViews::Shape planes{m_handle.channels, static_cast<int32_t>(maskSize()),
                                 static_cast<int32_t>(m_prototypes.step(1)), KEPO_MATRIX_32F};
  GRV_CHECK_TEXT(m_handle.trans_feature_mask_mat.show(m_share.input_blob[PROTOTYPES], 0, planes) == 0,
                 "create trans_feature_mask_mat failed");
  m_handle.large_boxes.clear();
  return KEPO_GRV_SOK;
}

// Null for a detection that names an image, a layer or a cell which is not there. Cells count the padding of rows.
const float *MaskRun::firstCoefficient(const Detection &detection) const {
  if (detection.image >= static_cast<uint32_t>(m_images) || detection.layer >= static_cast<uint32_t>(layers())) {
    return nullptr;
  }
  const yra::MatrixView<const float> &map = m_coefficients[detection.layer];
  const int64_t pitch = std::max<int64_t>(map.step(2) / map.step(3), map.size(3));
  const int64_t y = detection.cell / pitch, x = detection.cell % pitch;
  return y < map.size(2) && x < map.size(3) ? map.at(detection.image, 0, y, x) : nullptr;
}

void MaskRun::readCoefficients(const Detection &detection, float *coefficients) const {
  const float *const first = firstCoefficient(detection);
  const int64_t step = m_coefficients[detection.layer].step(1) / int64_t{sizeof(float)};
  for (int32_t c = 0; c < m_handle.channels; ++c) coefficients[c] = first[c * step];
}

void MaskRun::begin(int32_t row) {
  const auto detection = yra::load<Detection>(m_detections.row(row));
  const std::vector<int32_t> &labels = m_handle.class_labels;
  const bool wanted =
      labels.empty() || std::count(labels.begin(), labels.end(), static_cast<int32_t>(detection.class_id)) != 0;
  float *const mask = m_masks.at(row);
  if (!wanted || !firstCoefficient(detection)) {
    std::fill_n(mask, maskSize(), 0.0f);
    return;
  }
  const SourcePicture &picture = m_handle.pictures[detection.image];
  const int32_t width = m_handle.width, height = m_handle.height;
  const yra::Letterbox placed =
      yra::letterbox(m_handle.scale_mode, false, picture.x.region_size, picture.y.region_size, width, height);
  const Span x = cellsOf(detection.x, detection.width, picture.x, {placed.x, placed.x + placed.width}, width);
  const Span y = cellsOf(detection.y, detection.height, picture.y, {placed.y, placed.y + placed.height}, height);
  if (y.end - y.begin >= height / 2 || x.end - x.begin >= width / 2) {
    m_handle.large_boxes.push_back({row, detection});
  } else {
    writeSmallMask(detection, x, y, mask);
  }
}

void MaskRun::writeSmallMask(const Detection &detection, Span x, Span y, float *mask) {
  std::fill_n(mask, maskSize(), 0.0f);
  readCoefficients(detection, m_handle.coefficients.data());
  for (int32_t row = y.begin; row < y.end; ++row) {
    float *__restrict const sums = mask + int64_t{row} * m_handle.width;
    for (int32_t c = 0; c < m_handle.channels; ++c) {
      const float *__restrict const prototype = m_prototypes.at(detection.image, c, row);
      const float coefficient = m_handle.coefficients[c];
      for (int32_t col = x.begin; col < x.end; ++col) sums[col] += prototype[col] * coefficient;
    }
  }
}

int32_t MaskRun::finishLargeBoxes(int32_t image) {
  const MaskProduct::LargeBox *chunk[kRectsPerProduct];
  int32_t count = 0, all = 0;
  for (const MaskProduct::LargeBox &box : m_handle.large_boxes) {
    if (box.detection.image != static_cast<uint32_t>(image)) continue;
    chunk[count++] = &box;
    ++all;
    if (count == kRectsPerProduct && multiply(image, chunk, std::exchange(count, 0)) != KEPO_GRV_SOK) return -1;
  }
  ALG_LOG_INFO("batchId:%d alg_batch_num:%d\n", image, all);
  return count > 0 ? multiply(image, chunk, count) : KEPO_GRV_SOK;
}

int32_t MaskRun::multiply(int32_t image, const MaskProduct::LargeBox *const *boxes, int32_t count) {
  int32_t ret = setActiveBatch(m_handle.tmp_yolo_seg_mat, count);
  if (ret == 0) ret = setActiveBatch(m_handle.max_rect_mat, count);
  if (ret != 0) {
    ALG_LOG_ERR("tmp_yolo_seg_mat or max_rect_mat set active range faile, cur_rect_num:%d max_rect_num:%d ret:%d\n",
                count, kRectsPerProduct, ret);
    return -1;
  }
  const auto coefficients = yra::writeView<float>(m_handle.tmp_yolo_seg_mat);
  GRV_CHECK_TEXT(coefficients, "ret == 0");
  for (int32_t i = 0; i < count; ++i) readCoefficients(boxes[i]->detection, coefficients.row(i));

  zqyra_alg_utils_matrix_multiply_param_tag ctrl{};
  ctrl.alpha = 1;
  if (ZQYRA_ALG_Utils_MatrixMultiply(m_share.utils_handle, &m_handle.tmp_yolo_seg_mat, 1,
                                     m_handle.trans_feature_mask_mat.data() + image, 1, &m_handle.max_rect_mat,
                                     &ctrl) != 0) {
    ALG_LOG_ERR("rect_num :%d matrixmultiply faield\n", count);
    return -1;
  }
  const auto products = yra::readView<float>(m_handle.max_rect_mat);
  GRV_CHECK_TEXT(products, "ret == 0");
  for (int32_t i = 0; i < count; ++i) std::copy_n(products.row(i), maskSize(), m_masks.at(boxes[i]->row));
  return KEPO_GRV_SOK;
}

int32_t SEG_Parse(Share &share, MaskProduct &handle) {
  const std::optional<node_value_t> value = paramOf(share, "/class_label");
  if (!value) {
    ALG_LOG_INFO("get_param_value /class_label failed!!!!!!\n");
    return KEPO_GRV_SOK;
  }
  if (value->type != KEPO_ValueArrayInt) {
    ALG_LOG_ERR("get_param_value /class_label type failed!!!!!!, type is %d\n", value->type);
    return -1;
  }
  handle.class_labels.assign(value->data.ints, value->data.ints + value->count);
  for (uint32_t i = 0; i < value->count; ++i) ALG_LOG_INFO("labels[%d]:%d\n", i, handle.class_labels[i]);
  return KEPO_GRV_SOK;
}

// At create and before each run, since a producer may have put another matrix into its blob.
int32_t checkInputs(const Share &share, const MaskProduct &handle) {
  const kepo_matrix_t detections = share.input_blob[DETECTIONS], prototypes = share.input_blob[PROTOTYPES];
  GRV_CHECK_TEXT(isTensor(detections, KEPO_MATRIX_8U, 2) && KEPO_Matrix_Ndims(detections) == 2 &&
                     denseElements(detections, 1) >= int64_t{sizeof(Detection)},
                 "input 0 must be the top of a Yolo node");
  for (int32_t i = PROTOTYPES; i < share.input_num; ++i) {
    const kepo_matrix_t input = share.input_blob[i];
    GRV_CHECK_TEXT(KEPO_Matrix_Ndims(input) == 4, "feature_dims == 4");
    GRV_CHECK_TEXT(KEPO_Matrix_Size(input, 0) == countOf(handle.pictures),
                   "KEPO_Matrix_Size(p_shared->input_blob[i], 0) == batch_size");
    GRV_CHECK_TEXT(KEPO_Matrix_Size(input, 1) == handle.channels,
                   "feature_sizes[1] == KEPO_Matrix_Size(p_shared->input_blob[i], 1)");
    GRV_CHECK_TEXT(layoutOf(input) == Layout::channelsFirst,
                   "KEPO_Matrix_CheckStorageOrder(p_shared->input_blob[i], order_NCHW) == 1");
    GRV_CHECK(isTensor(input, KEPO_MATRIX_32F, 4));
  }
  GRV_CHECK(KEPO_Matrix_Size(prototypes, 2) == handle.height && KEPO_Matrix_Size(prototypes, 3) == handle.width);
  GRV_CHECK_TEXT(denseElements(prototypes, 2) > 0, "the rows of a prototype must follow each other");
  return KEPO_GRV_SOK;
}

void reportMemory(Share &share, MaskProduct &handle) {
  handle.reportMemory(share, bytesOf(handle.large_boxes) + bytesOf(handle.coefficients) + bytesOf(handle.pictures));
}

// An output with a row for each detection that the first input can hold. A failure leaves the old one.
int32_t SEG_ReCreate(Share &share, MaskProduct &handle) {
  if (handle.output_is_given) return KEPO_GRV_SOK;
  const int32_t rows = KEPO_Matrix_Size(share.input_blob[DETECTIONS], 0);
  handle.large_boxes.reserve(rows);
  OwnedMatrices &mats = handle.mats(share);
  const kepo_matrix_t dst_mat = mats.create({rows, int64_t{handle.height} * handle.width}, KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(dst_mat && setActiveBatch(dst_mat, 0) == 0, "create dst_mat failed");
  mats.drop(std::exchange(share.output_blob[0], dst_mat));
  reportMemory(share, handle);
  return KEPO_GRV_SOK;
}

int32_t SEG_Create(Share &share, MaskProduct &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  GRV_CHECK_TEXT(share.input_num > FIRST_COEFFICIENTS && share.input_num <= FIRST_COEFFICIENTS + kMostLayers,
                 "((p_shared->input_num > 2) && (p_shared->input_num < 8))");
  const kepo_matrix_t prototypes = share.input_blob[PROTOTYPES];
  GRV_CHECK_TEXT(KEPO_Matrix_Ndims(prototypes) == 4, "feature_dims == 4");
  handle.pictures.resize(KEPO_Matrix_Size(prototypes, 0));
  handle.channels = KEPO_Matrix_Size(prototypes, 1);
  handle.height = KEPO_Matrix_Size(prototypes, 2);
  handle.width = KEPO_Matrix_Size(prototypes, 3);
  if (checkInputs(share, handle) != KEPO_GRV_SOK) return -1;

  OwnedMatrices &mats = handle.mats(share);
  const int64_t mask_size = int64_t{handle.height} * handle.width;
  handle.max_rect_mat = mats.create({kRectsPerProduct, mask_size}, KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(handle.max_rect_mat, "create dst_mat failed");
  handle.tmp_yolo_seg_mat = mats.create({kRectsPerProduct, handle.channels}, KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(handle.tmp_yolo_seg_mat, "create tmp_yolo_seg_mat failed");
  handle.coefficients.resize(handle.channels);

  const kepo_matrix_t given = share.output_blob[0];
  if (!given) return SEG_ReCreate(share, handle);
  GRV_CHECK_TEXT(isTensor(given, KEPO_MATRIX_32F, 2) && denseElements(given, 1) == mask_size,
                 "each entry of the output must hold one mask of floats");
  handle.output_is_given = true;
  handle.large_boxes.reserve(KEPO_Matrix_Size(given, 0));
  reportMemory(share, handle);
  return KEPO_GRV_SOK;
}

int32_t SEG_Process(Share &share, MaskProduct &handle) {
  if (handle.skip) return setActiveBatch(share.output_blob[0], 0);
  MaskRun run(share, handle);
  if (checkInputs(share, handle) != KEPO_GRV_SOK || run.open() != KEPO_GRV_SOK) return -1;
  for (int32_t row = 0; row < run.rows(); ++row) run.begin(row);
  const auto large = static_cast<int32_t>(handle.large_boxes.size());
  ALG_LOG_INFO("length:%d seg_num:%d max_rect_index num:%d alg_obj_num:%d\n", run.rows(), run.rows(), large, large);
  for (int32_t image = 0; image < run.images() && large > 0; ++image) {
    if (run.finishLargeBoxes(image) != KEPO_GRV_SOK) return -1;
  }
  return setActiveBatch(share.output_blob[0], run.rows());
}

int32_t storePictures(const kepo_grv_preproc_info_t *pParam, MaskProduct &handle) {
  if (pParam->imgNum > handle.pictures.size()) {
    ALG_LOG_ERR("error pParam->imgNum : %d  should be less than batch_size: %d\n", pParam->imgNum,
                static_cast<int>(handle.pictures.size()));
    return -1;
  }
  GRV_CHECK_TEXT(pParam->pImage, "error pParam->pImage is null");
  for (uint32_t i = 0; i < pParam->imgNum; ++i) {
    const std::optional<SourcePicture> picture = SourcePicture::of(pParam->pImage[i]);
    GRV_CHECK_TEXT(picture, "ret == 0");
    handle.pictures[i] = *picture;
  }
  handle.scale_mode = pParam->fix_mode;
  return KEPO_GRV_SOK;
}

int32_t MaskProduct::control(Share &share) {
  GRV_CHECK_TEXT(share.control_param, "(NULL != (p_shared->control_param))");
  switch (share.cmd) {
    case yolo_set_rectify_params:
      return storePictures(static_cast<const kepo_grv_preproc_info_t *>(share.control_param), *this);
    case KEPO_GRV_NODE_ALGUTILS_SET_SKIP:
      skip = *static_cast<const uint32_t *>(share.control_param) != 0;
      return KEPO_GRV_SOK;
    case KEPO_GRV_NODE_INPUT_CHANGED:
      GRV_CHECK_TEXT(share.created && SEG_ReCreate(share, *this) == KEPO_GRV_SOK, "SEG_ReCreate failed");
      return KEPO_GRV_SOK;
    default:
      ALG_LOG_ERR("unsupport cmd : 0x%x\n", share.cmd);
      return -1;
  }
}

}  // namespace

constexpr AlgutilsOperation kMatmulWithYoloSeg = algutilsOperation<MaskProduct, SEG_Parse, SEG_Create, SEG_Process>(
    "matmul_with_yoloseg", "create matmul_with_yoloseg success!");

}  // namespace KEPO::GRV
