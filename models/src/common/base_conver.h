// Conversions between the records that tasks and models exchange. Null pointers and counts below 1 are refused.
#pragma once

#include "models/include/drov_ox_model.h"

extern "C" {

// ---- Create records and the values in them

// The selector tells the record: "od" a zqyra_od_algorithm_info_t, "oc" a zqyra_alg_oc_create_t, "os" a
// zqyra_alg_os_create_t, "clip" a zqyra_drov_clip_create_t.
int base_conver_alg_param_to_grv(const void *pParam, const char *selector, drov_ox_param_t *grv_param);

// The number if it is in range, else the default.
uint32_t base_cap_get_batch_size(uint32_t batch_size);
uint32_t base_cap_get_camera_num(uint32_t channels);
uint32_t base_cap_get_max_det_num(uint32_t max_det_num);

// From the application's numbering to the models'; 0 for what has no number there.
uint32_t base_conver_pubimgtype(uint32_t image_type);
uint32_t base_conver_pubtype_to_algtype(uint32_t src_type);

// ---- Pictures, inputs and outputs, `num` of each. Inputs and outputs keep the memory that they point to.

int base_conver_picv2topicv1(zqyra_pic_tag *dst_picv1, const zqvis_pic_v2_tag *src_picv2, int32_t num);
int base_conver_picv1tov2(zqvis_pic_v2_tag *dst_picv2, const zqyra_pic_tag *src_picv1, int32_t num);
// Also sets the source's size field.
int base_conver_picv2toodinputv2(zqyra_od_input_v2_t *dst_input, zqvis_pic_v2_tag *src_picv2, int32_t num);
int base_conver_picv1toodinputv2(zqyra_od_input_v2_t *dst_input, const zqyra_pic_tag *src_picv1, int32_t num);
int base_conver_odinputv2topicv1(zqyra_pic_tag *dst_picv1, const zqyra_od_input_v2_t *src_input, int32_t num);
// The rectangles are shared afterwards.
int base_conver_copy_odinputv2(zqyra_od_input_v2_t *dst_input, const zqyra_od_input_v2_t *src_input, int32_t num);
int base_conver_copy_odoutputv2(zqyra_od_output_v2_t *dst, const zqyra_od_output_v2_t *src, int32_t num,
                                int32_t max_od_num);
// Of the first objects only: up to max_od_num, and up to 100.
int base_conver_outputv2toresult(zqyra_od_result_v1_t *dst, const zqyra_od_output_v2_t *src, int32_t num,
                                 int32_t max_od_num);
int base_conver_resulttooutputv2(zqyra_od_output_v2_t *dst, const zqyra_od_result_v1_t *src, int32_t num,
                                 int32_t max_od_num);

// ---- Regions of interest

// 1 when the rectangle has an area and lies in the picture.
int base_conver_rect_check(const zqyra_rect_tag *rect, int32_t width, int32_t height);
// In pixels. *roi_nr becomes 1 for a region that passes that check, else 0.
int base_conver_debug_roi(const drov_debug_roi_t *roi, int32_t width, int32_t height, zqyra_rect_tag *rect,
                          int32_t *roi_nr);
// The same for the first region of the list that holds for the channel.
int resert_roi_rect(const zqyra_alg_roi_list_t *list, int32_t width, int32_t height, uint32_t channel,
                    zqyra_rect_tag *rect, int32_t *enable);
int base_conver_rect_to_1024(const zqyra_rect_tag *rect, int32_t width, int32_t height, zqyra_rect_tag *out);
int base_conver_rect_from_1024(const zqyra_rect_tag *rect, int32_t width, int32_t height, zqyra_rect_tag *out);
// The bounding box on the grid of 1024 by 1024; all of the grid for fewer than three points. -1 for null.
int base_conver_poly_to_rect(const zqyra_alg_polygon_t *polygon, zqyra_rect_tag *rect);

}  // extern "C"
