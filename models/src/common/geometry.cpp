// Rectangles, lists of detections and class tables. The polygons are in geometry_polygon.cpp.
#define ALG_LOG_TAG "_common-od"
#include "models/src/common/geometry.h"

#include <algorithm>
#include <cstring>

#include "algutils/include/numbers.h"
#include "models/src/common/base_conver.h"
#include "models/src/common/log.h"

using yra::saturate;

namespace {

zqyra_rect_tag rescaled(const zqyra_rect_tag &rect, KEPO_Point_t to, KEPO_Point_t from) {
  const auto scale = [](int64_t value, int32_t times, int32_t by) {
    return saturate<int16_t>(by ? value * times / by : 0);
  };
  return {{scale(rect.ul.x, to.x, from.x), scale(rect.ul.y, to.y, from.y)},
          {scale(rect.lr.x, to.x, from.x), scale(rect.lr.y, to.y, from.y)}};
}

// The corners without their fractions, cut at the borders that each of them faces.
zqyra_rect_tag cutToPicture(float left, float top, float right, float bottom, int32_t width, int32_t height) {
  const auto first = [](float value) { return std::max<int16_t>(0, saturate<int16_t>(value)); };
  const auto last = [](float value, int64_t size) {
    return std::min(saturate<int16_t>(size - 1), saturate<int16_t>(value));
  };
  return {{first(left), first(top)}, {last(right, width), last(bottom, height)}};
}

}  // namespace

zqyra_rect_tag yra::models::fromGrid(const zqyra_rect_tag &rect, int32_t width, int32_t height, int32_t grid) {
  return rescaled(rect, {width, height}, {grid, grid});
}

zqyra_rect_tag yra::models::toGrid(const zqyra_rect_tag &rect, int32_t width, int32_t height) {
  return rescaled(rect, {kGrid, kGrid}, {width, height});
}

int32_t utils_zqyra_rect_area(const zqyra_rect_tag *rect) {
  DROV_REQUIRE(rect != NULL, "utils_zqyra_rect_area rect is null");
  DROV_REQUIRE(rect->lr.x >= rect->ul.x && rect->lr.y >= rect->ul.y, "utils_zqyra_rect_area rect not correct");
  return saturate<int32_t>(int64_t{rect->lr.x - rect->ul.x} * (rect->lr.y - rect->ul.y));
}

int expand_rect(const zqyra_rect_tag *src, zqyra_rect_tag *dst, int32_t width, int32_t height, float ex, float ey) {
  DROV_REQUIRE(src != NULL && dst != NULL, "utils_expand_rect rect is null");
  const auto [ul, lr] = *src;
  const float dx = (lr.x - ul.x + 1) * ex, dy = (lr.y - ul.y + 1) * ey;
  *dst = cutToPicture(ul.x - dx, ul.y - dy, lr.x + dx, lr.y + dy, width, height);
  if (utils_zqyra_rect_area(dst) > 0) return 0;
  printf("[drov_utils] error %s, input rect[(%d, %d),(%d, %d)->expand(%f,%f) max_img(%d,%d)roi[(%d, %d),(%d,%d)]]\n",
         "utils_expand_rect", ul.x, ul.y, lr.x, lr.y, ex, ey, width, height, dst->ul.x, dst->ul.y, dst->lr.x,
         dst->lr.y);
  return DROV_FAILED;
}

int utils_pad_rect(int32_t mode, const zqyra_rect_tag *src, zqyra_rect_tag *dst, int32_t width, int32_t height,
                   float sx, float sy) {
  DROV_REQUIRE(src != NULL && dst != NULL, "utils_pad_rect rect is null");
  if (mode != 0 && mode != 1) DROV_FAIL(0, "not support mode(%d)\n", mode);
  if (mode == 0) {
    *dst = *src;
    return 0;
  }
  const auto [ul, lr] = *src;
  const float w = sx * (lr.x - ul.x + 1), h = sy * (lr.y - ul.y + 1);
  const int sumX = ul.x + lr.x, sumY = ul.y + lr.y;
  const zqyra_rect_tag padded = cutToPicture((sumX - w + 1) * 0.5f, (sumY - h + 1) * 0.5f, (sumX + w - 1) * 0.5f,
                                             (sumY + h - 1) * 0.5f, width, height);
  *dst = utils_zqyra_rect_area(&padded) < 0 ? *src : padded;
  return 0;
}

float rect_overlap_ratio(const zqyra_rect_tag *a, const zqyra_rect_tag *b, uint32_t mode) {
  if (!a || !b) return 0;
  const int64_t width = std::min(a->lr.x, b->lr.x) - std::max(a->ul.x, b->ul.x);
  const int64_t height = std::min(a->lr.y, b->lr.y) - std::max(a->ul.y, b->ul.y);
  if (width <= 0 || height <= 0) return 0;  // also where one of them has no area
  const int64_t shared = width * height, first = utils_zqyra_rect_area(a), second = utils_zqyra_rect_area(b);
  if (mode > DROV_OVERLAP_CONTAINED || (mode == DROV_OVERLAP_CONTAINED && shared != second)) return 0;
  const int64_t divisors[] = {first + second - shared, first, second, std::min(first, second),
                              std::max(first, second), first};
  return static_cast<float>(shared) / static_cast<float>(divisors[mode]);
}

int utils_merge_object_match_flag(const zqyra_od_output_v2_t *output, const drov_merge_info_t *info, int32_t *flags) {
  DROV_REQUIRE(output != NULL && info != NULL && flags != NULL, "utils_merge_object_match_flag argument is null");
  const auto match = [&](int32_t first, int32_t second) {
    const zqyra_od_obj_info_v2_t &a = output->objects[first], &b = output->objects[second];
    if (static_cast<uint32_t>(a.bold_type) != info->type1 || static_cast<uint32_t>(b.bold_type) != info->type2) return;
    if (rect_overlap_ratio(&a.rect, &b.rect, info->mode) > info->thresh) flags[second] = 1;
  };
  for (int32_t i = 0; i < output->num; ++i) {
    for (int32_t j = i + 1; j < output->num; ++j) {
      match(i, j);
      match(j, i);
    }
  }
  return 0;
}

int person_motor_merge(zqyra_od_output_v2_t *output, const drov_merge_info_t *info) {
  DROV_REQUIRE(output != NULL, "person_motor_merge output is null");
  DROV_REQUIRE(output->num <= DROV_OD_MAX_DETECT_NUM,
               "person_motor_merge detect num is more than DROV_OD_MAX_DETECT_NUM");
  int32_t flags[DROV_OD_MAX_DETECT_NUM] = {};
  DROV_CALL(utils_merge_object_match_flag(output, info, flags));
  int32_t kept = 0;
  for (int32_t i = 0; i < output->num; ++i) {
    if (!flags[i]) drov_utils_copy_obj_info_v2(&output->objects[kept++], &output->objects[i]);
  }
  DROV_LOG_INFO("before merge obj num:%d, after merge obj num:%d\n", output->num, kept);
  output->num = kept;
  return 0;
}

int drov_utils_copy_obj_info_v2(zqyra_od_obj_info_v2_t *dst, const zqyra_od_obj_info_v2_t *src) {
  DROV_REQUIRE(dst != NULL && src != NULL, "drov_utils_copy_obj_info_v2 object is null");
  memmove(dst, src, offsetof(zqyra_od_obj_info_v2_t, reserved) + 16);
  return 0;
}

int32_t utils_get_max_cls_with_stride(const float *scores, const uint32_t dims[4], float *out, uint32_t stride) {
  if (!scores || !dims || !out) DROV_FAIL(DROV_FAILED, "utils_get_max_cls_with_stride error!\n");
  const size_t rows = size_t{std::max(dims[1], 1u)} * std::max(dims[2], 1u), length = std::max(dims[3], 1u);
  for (size_t row = 0; row < rows; ++row) memmove(out + row * length, scores + row * stride, length * sizeof(float));
  return static_cast<int32_t>(std::max_element(out, out + rows * length) - out);
}

int utils_map_alg_classes_to_index(int32_t class_code, int32_t enum_type, int32_t *index) {
  static constexpr int32_t kCodesByIndex[][6] = {{1, 2, 17, 6, 5, 8}, {1, 2, 3, 6, 13, 4}};
  DROV_REQUIRE(index != NULL, "utils_map_alg_classes_to_index index is null");
  if (enum_type != 0 && enum_type != 1) {
    printf("OD : not support enum_type: %d\n", enum_type);
    return DROV_NO_ENUM_TYPE;
  }
  const auto &codes = kCodesByIndex[enum_type];
  const int32_t *const found = std::find(std::begin(codes), std::end(codes), class_code);
  *index = found == std::end(codes) ? -1 : static_cast<int32_t>(found - codes);
  if (*index >= 0) return 0;
  printf("OD : undefined class\n");
  return DROV_NO_CLASS;
}

int32_t utils_find_class_index_by_obj_pub_type(uint32_t pub_type, const int32_t *bold_types, int32_t class_num) {
  DROV_REQUIRE(class_num > 0 && bold_types != NULL, "utils_find_class_index_by_obj_pub_type has no classes");
  const auto bold_type = static_cast<int32_t>(base_conver_pubtype_to_algtype(pub_type));
  DROV_REQUIRE(bold_type != 0, "utils_find_class_index_by_obj_pub_type src obj_type is error please check input");
  const int32_t *const found = std::find(bold_types, bold_types + class_num, bold_type);
  return found == bold_types + class_num ? -1 : static_cast<int32_t>(found - bold_types);
}
