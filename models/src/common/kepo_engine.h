// What the model classes ask of an engine: regions of interest, result blobs, plain inputs, and the YOLO nodes.
#pragma once

#include "models/include/drov_ox_model.h"

// A blob that has been announced for reading. Sizes and steps beyond its dimensions are 1.
struct kepo_data_t {
  const void *data;
  uint32_t data_type;
  int32_t ndims;
  uint32_t sizes[4];
  uint32_t steps[4];  // bytes
};

extern "C" {

// The rectangle, in pixels or (is_abs_corr 0) on the grid of 1024 by 1024, as the pre-processing node can cut it out.
int kepo_align_rect(kepo_engine_t hEngine, const char *pre_node_name, kepo_image_t image, const zqyra_rect_tag *rect,
                    KEPO_Rect_t *op_rect, int32_t is_abs_corr);
// Makes the first of the rectangles, if there is one, the image's region of interest.
int kepo_image_roi_set(kepo_engine_t hEngine, const char *pre_node_name, kepo_image_t *sync_image, int32_t roi_nr,
                       const zqyra_rect_tag *rect, int32_t is_abs_corr);
int kepo_image_destroy(kepo_image_t *kepo_image, int32_t num);

// Null, and logged, when the engine has no such result.
kepo_matrix_t kepo_engine_get_mat(kepo_engine_t hEngine, const char *name);
int kepo_operator_marix_data(kepo_engine_t hEngine, const char *bottom_name, kepo_data_t *data);
// Converts the active entries of out_mat, a result, into in_mat, an input, whose active entries they become.
int kepo_matrix_data_conver(void *utils_hdl, kepo_matrix_t in_mat, kepo_matrix_t out_mat);
int kepo_engine_input_memset(kepo_engine_t hEngine, const char *input_name);
int kepo_engine_hid_set(kepo_engine_t hEngine, const char *hid_in_name, const char *hid_out_name);

// A YOLO node is named like its result. The payload has a record for each node; cmd is KEPO_CMD_GET_MODEL_DET_PARAMS or
// KEPO_CMD_SET_MODEL_THRESH.
int kepo_yolo_det_params_operator(kepo_engine_t hEngine, const yra::models::Names *bottom_names, uint32_t cmd,
                                  void *prm);
// Gives each node its share of the objects.
int kepo_yolo_det_num_update(kepo_engine_t hEngine, const yra::models::Names *bottom_names,
                             const std::vector<float> *max_obj_scale, int32_t max_od_num);
int kepo_get_model_src_thresh(kepo_engine_t hEngine, const yra::models::Names *bottom_names,
                              std::vector<std::vector<float>> *src_thresh);

}  // extern "C"

struct kepo_grv_yolo_det_params_t;

namespace yra::models {

// A result of floats: batch, channels, rows, columns.
class FloatBlob : public kepo_data_t {
 public:
  FloatBlob() : kepo_data_t() {}

  // Refuses other element types, and a blob with fewer entries than this.
  int read(kepo_engine_t engine, const std::string &name, int32_t entries = 1);

  int32_t channels() const { return static_cast<int32_t>(sizes[1]); }
  int32_t height() const { return static_cast<int32_t>(sizes[2]); }
  int32_t width() const { return static_cast<int32_t>(sizes[3]); }
  size_t valuesPerEntry() const { return size_t{sizes[1]} * sizes[2] * sizes[3]; }

  const float *at(size_t entry, size_t channel = 0, size_t y = 0, size_t x = 0) const {
    const size_t offset = entry * steps[0] + channel * steps[1] + y * steps[2] + x * steps[3];
    return reinterpret_cast<const float *>(static_cast<const uint8_t *>(data) + offset);
  }
  // Whether the values of a row follow each other without gaps.
  bool hasDenseRows() const { return sizes[3] == 1 || steps[3] == sizeof(float); }

  // The values of an entry without gaps: channel by channel, row by row.
  void copyEntry(size_t entry, float *out) const;
  const float *copyEntry(size_t entry, std::vector<float> &scratch) const;
};

int getDetParams(kepo_engine_t hEngine, const std::string &node, kepo_grv_yolo_det_params_t &params);

// Over all entries, and of one.
uint64_t elementsOf(kepo_matrix_t matrix);
uint64_t bytesPerEntry(kepo_matrix_t matrix);
// A size that is 1 beyond the matrix's dimensions.
int32_t sizeOf(kepo_matrix_t matrix, int32_t dimension);

// Makes all entries active, announces a write and zeroes them. Their address, or null.
uint8_t *zeroMatrix(kepo_matrix_t matrix);

enum class Order { channelsFirst, channelsLast, other };
Order orderOf(kepo_matrix_t matrix);

}  // namespace yra::models
