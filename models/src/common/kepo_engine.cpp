#define ALG_LOG_TAG "drov_ox"
#include "models/src/common/kepo_engine.h"

#include <algorithm>
#include <cstring>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/node/commands.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"

using namespace yra::models;

namespace {

constexpr uint32_t kNoResultType = 0xFFFF;

}  // namespace

int kepo_align_rect(kepo_engine_t hEngine, const char *pre_node_name, kepo_image_t image, const zqyra_rect_tag *rect,
                    KEPO_Rect_t *op_rect, int32_t is_abs_corr) {
  DROV_REQUIRE(rect != NULL && op_rect != NULL, "kepo_align_rect rect is null");
  const int width = KEPO_Image_Width(image), height = KEPO_Image_Height(image);
  const auto [ul, lr] = is_abs_corr == 1 ? *rect : fromGrid(*rect, width, height);
  const KEPO_Rect_t pixels{{ul.x, ul.y}, {lr.x, lr.y}};
  kepo_grv_align_rect_t request{1, KEPO_GRV_ALIGN_DOWN, &image, &pixels, op_rect, {}};
  const int status = KEPO_GRV_Node_Control(hEngine, pre_node_name, KEPO_GRV_NODE_PREPROC_ALIGN_RECT, &request);
  if (status != KEPO_GRV_SOK) {
    printf("error align rect1024[%hd_%hd_%hd_%hd] rect[%hd_%hd_%hd_%hd] in image[%d_%d] cs:%d failed\n\n", rect->ul.x,
           rect->ul.y, rect->lr.x, rect->lr.y, ul.x, ul.y, lr.x, lr.y, width, height, KEPO_Image_ColorSpace(image));
  }
  return status;
}

int kepo_image_roi_set(kepo_engine_t hEngine, const char *pre_node_name, kepo_image_t *sync_image, int32_t roi_nr,
                       const zqyra_rect_tag *rect, int32_t is_abs_corr) {
  if (roi_nr <= 0) return 0;
  DROV_REQUIRE(sync_image != NULL, "kepo_image_roi_set sync_image is null");
  KEPO_Rect_t op_rect{};
  DROV_CALL(kepo_align_rect(hEngine, pre_node_name, sync_image[0], rect, &op_rect, is_abs_corr));
  DROV_CALL(KEPO_Image_SetROI(sync_image[0], &op_rect));
  return 0;
}

int kepo_image_destroy(kepo_image_t *kepo_image, int32_t num) {
  for (int32_t i = 0; kepo_image && i < num; ++i) {
    if (kepo_image[i]) DROV_CALL(KEPO_Image_Destroy(kepo_image[i]));
    kepo_image[i] = nullptr;
  }
  return 0;
}

kepo_matrix_t kepo_engine_get_mat(kepo_engine_t hEngine, const char *name) {
  uint32_t type = kNoResultType;
  kepo_matrix_t matrix = nullptr;
  const int status = KEPO_GRV_Engine_GetResult(hEngine, name, &type, &matrix);
  if (status != KEPO_GRV_SOK) DROV_FAIL(nullptr, "kepo_engine_get_mat(%s) return error! code:%d\n", name, status);
  return matrix;
}

int kepo_operator_marix_data(kepo_engine_t hEngine, const char *bottom_name, kepo_data_t *data) {
  DROV_REQUIRE(data != NULL, "kepo_operator_marix_data data is null");
  uint32_t type = kNoResultType;
  kepo_matrix_t p_out_mat = nullptr;
  DROV_CALL(KEPO_GRV_Engine_GetResult(hEngine, bottom_name, &type, &p_out_mat));
  DROV_CALL(KEPO_Matrix_Read(p_out_mat));
  *data = {KEPO_Matrix_Ptr2(p_out_mat, nullptr),
           KEPO_Matrix_Type(p_out_mat),
           KEPO_Matrix_Ndims(p_out_mat),
           {1, 1, 1, 1},
           {1, 1, 1, 1}};
  DROV_REQUIRE(data->data != NULL, "the blob has no memory");
  for (int32_t d = 0; d < std::min(data->ndims, 4); ++d) {
    data->sizes[d] = KEPO_Matrix_Size(p_out_mat, d);
    data->steps[d] = KEPO_Matrix_Stepi(p_out_mat, d);
    DROV_LOG_INFO("[PostProcess]outputname:%s, size[%d]=%d, step[%d]=%d \n", bottom_name, d, data->sizes[d], d,
                  data->steps[d]);
  }
  return 0;
}

int kepo_matrix_data_conver(void *utils_hdl, kepo_matrix_t in_mat, kepo_matrix_t out_mat) {
  DROV_REQUIRE(KEPO_Matrix_Is_Valid(in_mat) && KEPO_Matrix_Is_Valid(out_mat), "matrix is invalid");
  DROV_REQUIRE_TEXT(elementsOf(in_mat) == elementsOf(out_mat), "(in_buf_sizes == out_buf_sizes)",
                    "input ouput size not equ");
  DROV_REQUIRE_TEXT(sizeOf(in_mat, 0) == sizeOf(out_mat, 0), "(sizes[0] == sizes_out[0])", "input ouput size not equ");
  DROV_CALL(KEPO_Matrix_SetActiveRange(in_mat, 0, 0, yra::activeRange(out_mat, 0).length));
  DROV_CALL(KEPO_Matrix_Write(in_mat));
  DROV_CALL(KEPO_Matrix_Read(out_mat));
  DROV_CALL(ZQYRA_ALG_Utils_DataTypeConvert(utils_hdl, &out_mat, 1, &in_mat));
  return 0;
}

int kepo_engine_input_memset(kepo_engine_t hEngine, const char *input_name) {
  kepo_matrix_t matrix = nullptr;
  if (KEPO_GRV_Engine_GetInput(hEngine, input_name, &matrix) != KEPO_GRV_SOK)
    DROV_FAIL(DROV_UNKNOWN, "KEPO_GRV_Engine_GetInput hid failed\n");
  if (!zeroMatrix(matrix)) DROV_FAIL(DROV_UNKNOWN, "KEPO_Matrix_Ptr2 hid hid_mat  failed\n");
  printf(DROV_YELLOW("%s has size %d %d %d %d %d\n"), input_name, sizeOf(matrix, 0), sizeOf(matrix, 1),
         sizeOf(matrix, 2), sizeOf(matrix, 3), KEPO_Matrix_Type(matrix));
  return 0;
}

int kepo_engine_hid_set(kepo_engine_t hEngine, const char *hid_in_name, const char *hid_out_name) {
  uint32_t type = kNoResultType;
  kepo_matrix_t matrix = nullptr;
  DROV_CALL(KEPO_GRV_Engine_GetResult(hEngine, hid_out_name, &type, &matrix));
  DROV_CALL(KEPO_GRV_Engine_SetInput(hEngine, hid_in_name, matrix));
  return 0;
}

int kepo_yolo_det_params_operator(kepo_engine_t hEngine, const Names *bottom_names, uint32_t cmd, void *prm) {
  DROV_REQUIRE(bottom_names != NULL && prm != NULL, "kepo_yolo_det_params_operator argument is null");
  if (cmd != KEPO_CMD_GET_MODEL_DET_PARAMS && cmd != KEPO_CMD_SET_MODEL_THRESH)
    DROV_FAIL(DROV_UNSUPPORTED, "%s cmd:%d not support\n", __func__, cmd);
  for (size_t i = 0; i < bottom_names->size(); ++i) {
    const std::string &node = (*bottom_names)[i];
    if (cmd == KEPO_CMD_GET_MODEL_DET_PARAMS) {
      ALG_CHECK_STATUS(getDetParams(hEngine, node, static_cast<kepo_grv_yolo_det_params_t *>(prm)[i]));
    } else {
      auto *const thresh = static_cast<kepo_grv_thresh_params_t *>(prm) + i;
      DROV_CALL(KEPO_GRV_Node_Control(hEngine, node.c_str(), KEPO_GRV_NODE_YOLO_UPDATE_THRESH, thresh));
    }
  }
  return 0;
}

int kepo_yolo_det_num_update(kepo_engine_t hEngine, const Names *bottom_names, const std::vector<float> *max_obj_scale,
                             int32_t max_od_num) {
  DROV_REQUIRE(bottom_names != NULL && max_obj_scale != NULL, "kepo_yolo_det_num_update argument is null");
  DROV_REQUIRE_TEXT(bottom_names->size() == max_obj_scale->size(), "(bottom_names.size() == max_obj_scale.size())",
                    "output_names.size() !=  max_obj_scale.size() error");
  for (size_t i = 0; i < bottom_names->size(); ++i) {
    const std::string &node = (*bottom_names)[i];
    auto count = yra::saturate<uint32_t>(static_cast<float>(max_od_num) * (*max_obj_scale)[i]);
    kepo_grv_yolo_det_params_t params{};
    ALG_CHECK_STATUS(getDetParams(hEngine, node, params));
    if (params.max_det_num == count) continue;
    DROV_CALL(KEPO_GRV_Node_Control(hEngine, node.c_str(), KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, &count));
  }
  return 0;
}

int kepo_get_model_src_thresh(kepo_engine_t hEngine, const Names *bottom_names,
                              std::vector<std::vector<float>> *src_thresh) {
  DROV_REQUIRE(bottom_names != NULL && src_thresh != NULL, "kepo_get_model_src_thresh argument is null");
  src_thresh->clear();
  return guarded([&] {
    for (const std::string &node : *bottom_names) {
      kepo_grv_yolo_det_params_t params{};
      ALG_CHECK_STATUS(getDetParams(hEngine, node, params));
      src_thresh->emplace_back(params.thresh, params.thresh + params.classes);
    }
    return 0;
  });
}

namespace yra::models {

int FloatBlob::read(kepo_engine_t engine, const std::string &name, int32_t entries) {
  ALG_CHECK_STATUS(kepo_operator_marix_data(engine, name.c_str(), this));
  DROV_REQUIRE(data_type == KEPO_MATRIX_32F, "data_type != KEPO_MATRIX_32F");
  DROV_REQUIRE(entries <= static_cast<int32_t>(sizes[0]), "process num > engine batch error");
  return 0;
}

void FloatBlob::copyEntry(size_t entry, float *out) const {
  for (size_t channel = 0; channel < sizes[1]; ++channel) {
    for (size_t y = 0; y < sizes[2]; ++y) {
      for (size_t x = 0; x < sizes[3]; ++x) *out++ = *at(entry, channel, y, x);
    }
  }
}

const float *FloatBlob::copyEntry(size_t entry, std::vector<float> &scratch) const {
  scratch.resize(valuesPerEntry());
  copyEntry(entry, scratch.data());
  return scratch.data();
}

int getDetParams(kepo_engine_t hEngine, const std::string &node, kepo_grv_yolo_det_params_t &params) {
  DROV_CALL(KEPO_GRV_Node_Control(hEngine, node.c_str(), KEPO_GRV_NODE_YOLO_GET_DET_PARAMS, &params));
  return 0;
}

int32_t sizeOf(kepo_matrix_t matrix, int32_t dimension) {
  return dimension < KEPO_Matrix_Ndims(matrix) ? KEPO_Matrix_Size(matrix, dimension) : 1;
}

uint64_t elementsOf(kepo_matrix_t matrix) {
  uint64_t count = 1;
  for (int32_t d = 0; d < KEPO_Matrix_Ndims(matrix); ++d) count *= KEPO_Matrix_Size(matrix, d);
  return count;
}

uint64_t bytesPerEntry(kepo_matrix_t matrix) {
  return elementsOf(matrix) / sizeOf(matrix, 0) * KEPO_Matrix_ElementSize(matrix);
}

uint8_t *zeroMatrix(kepo_matrix_t matrix) {
  if (KEPO_Matrix_SetActiveRange(matrix, 0, 0, sizeOf(matrix, 0)) != 0) return nullptr;
  const MatrixView<uint8_t> view = writeView<uint8_t>(matrix);
  if (!view) return nullptr;
  int64_t bytes = KEPO_Matrix_ElementSize(matrix);  // up to the end of the last element, gaps included
  for (int d = 0; d < view.ndims(); ++d) bytes += (view.size(d) - 1) * view.step(d);
  memset(view.data(), 0, bytes);
  return view.data();
}

Order orderOf(kepo_matrix_t matrix) {
  static constexpr int32_t kFirst[KEPO_MATRIX_MAX_DIMS] = {0, 1, 2, 3, 4}, kLast[] = {0, 2, 3, 1};
  if (KEPO_Matrix_CheckStorageOrder(matrix, kFirst)) return Order::channelsFirst;
  return KEPO_Matrix_Ndims(matrix) == 4 && KEPO_Matrix_CheckStorageOrder(matrix, kLast) ? Order::channelsLast
                                                                                        : Order::other;
}

}  // namespace yra::models
