// Between the versions of pictures, detection inputs and detection outputs.
#define ALG_LOG_TAG "drov_od"
#include <algorithm>

#include "algutils/include/numbers.h"
#include "models/src/common/base_conver.h"
#include "models/src/common/log.h"

#define REQUIRE_RECORDS(function, dst, src)                                    \
  DROV_REQUIRE_TEXT(dst, "(" #dst " != NULL)", #function " " #dst " is null"); \
  DROV_REQUIRE_TEXT(src, "(" #src " != NULL)", #function " " #src " is null"); \
  DROV_REQUIRE(num > 0, #function " num<=0")

namespace {

constexpr int32_t kMaxV1Objects = 100;

template <class To, class From>
void copySharedFields(To &to, const From &from) {
  to.image_info = from.image_info;
  to.index = from.index;
  to.timestamp_low = from.timestamp_low;
  to.timestamp_hight = from.timestamp_hight;
  to.private_data = from.private_data;
}

void convert(zqyra_pic_tag &to, const zqvis_pic_v2_tag &from) {
  copySharedFields(to, from);
  to.buffer_addr1 = {from.buffer_addr1[0], from.buffer_addr1[1], from.buffer_addr1[2]};
  to.buffer_addr2 = {from.buffer_addr2[0], from.buffer_addr2[1], from.buffer_addr2[2]};
}

// The size field stays as it is.
void convert(zqvis_pic_v2_tag &to, const zqyra_pic_tag &from) {
  const auto copyPlanes = [](void *(&planes)[4], const zqyra_pic_addr_tag &addresses) {
    planes[0] = addresses.addr1;
    planes[1] = addresses.addr2;
    planes[2] = addresses.addr3;
  };
  const uint32_t size = to.size;
  to = {};
  to.size = size;
  copySharedFields(to, from);
  copyPlanes(to.buffer_addr1, from.buffer_addr1);
  copyPlanes(to.buffer_addr2, from.buffer_addr2);
}

void finishInput(zqyra_od_input_v2_t &input) {
  input.size = sizeof input;
  input.rect_num = 0;
  input.pic_v2->size = sizeof(zqvis_pic_v2_tag);
}

// Between the versions of an object, either way.
template <class To, class From>
void copyObject(To &to, const From &from) {
  const auto copy = [](auto &field, auto value) { field = yra::saturate<std::decay_t<decltype(field)>>(value); };
  to.rect = from.rect;
  to.score = from.score;
  copy(to.bold_type, from.bold_type);
  copy(to.cellId, from.cellId);
  copy(to.layerid, from.layerid);
  copy(to.anchorId, from.anchorId);
  copy(to.det_type, from.det_type);
  copy(to.sub_type, from.sub_type);
  copy(to.detmode, from.detmode);
  copy(to.word_after_score, from.word_after_score);
  copy(to.words_after_sub_type[0], from.words_after_sub_type[0]);
  copy(to.words_after_sub_type[1], from.words_after_sub_type[1]);
}

int32_t objectsToCopy(int64_t present, int32_t limit) {
  return static_cast<int32_t>(std::clamp<int64_t>(std::min<int64_t>(present, limit), 0, kMaxV1Objects));
}

}  // namespace

int base_conver_picv2topicv1(zqyra_pic_tag *dst_picv1, const zqvis_pic_v2_tag *src_picv2, int32_t num) {
  REQUIRE_RECORDS(base_conver_picv2topicv1, dst_picv1, src_picv2);
  for (int32_t i = 0; i < num; ++i) convert(dst_picv1[i], src_picv2[i]);
  return 0;
}

int base_conver_picv1tov2(zqvis_pic_v2_tag *dst_picv2, const zqyra_pic_tag *src_picv1, int32_t num) {
  REQUIRE_RECORDS(base_conver_picv1tov2, dst_picv2, src_picv1);
  for (int32_t i = 0; i < num; ++i) convert(dst_picv2[i], src_picv1[i]);
  return 0;
}

int base_conver_picv2toodinputv2(zqyra_od_input_v2_t *dst_input, zqvis_pic_v2_tag *src_picv2, int32_t num) {
  REQUIRE_RECORDS(base_conver_picv2toodinputv2, dst_input, src_picv2);
  for (int32_t i = 0; i < num; ++i) {
    DROV_REQUIRE(dst_input[i].pic_v2 != NULL, "base_conver_picv2toodinputv2 pic_v2 is null");
    src_picv2[i].size = sizeof(zqvis_pic_v2_tag);
    *dst_input[i].pic_v2 = src_picv2[i];
    finishInput(dst_input[i]);
  }
  return 0;
}

int base_conver_picv1toodinputv2(zqyra_od_input_v2_t *dst_input, const zqyra_pic_tag *src_picv1, int32_t num) {
  REQUIRE_RECORDS(base_conver_picv1toodinputv2, dst_input, src_picv1);
  for (int32_t i = 0; i < num; ++i) {
    DROV_REQUIRE(dst_input[i].pic_v2 != NULL, "base_conver_picv1toodinputv2 pic_v2 is null");
    convert(*dst_input[i].pic_v2, src_picv1[i]);
    finishInput(dst_input[i]);
  }
  return 0;
}

int base_conver_odinputv2topicv1(zqyra_pic_tag *dst_picv1, const zqyra_od_input_v2_t *src_input, int32_t num) {
  REQUIRE_RECORDS(base_conver_odinputv2topicv1, dst_picv1, src_input);
  for (int32_t i = 0; i < num; ++i) DROV_CALL(base_conver_picv2topicv1(&dst_picv1[i], src_input[i].pic_v2, 1));
  return 0;
}

int base_conver_copy_odinputv2(zqyra_od_input_v2_t *dst_input, const zqyra_od_input_v2_t *src_input, int32_t num) {
  REQUIRE_RECORDS(base_conver_copy_odinputv2, dst_input, src_input);
  for (int32_t i = 0; i < num; ++i) {
    zqyra_od_input_v2_t &to = dst_input[i];
    const zqyra_od_input_v2_t from = src_input[i];
    DROV_CALL(base_conver_picv2toodinputv2(&to, from.pic_v2, 1));
    to.size = from.size;
    to.rects = from.rects;
    to.rect_words = from.rect_words;
    to.rect_num = from.rect_num;
    to.rects_s32 = from.rects_s32;
  }
  return 0;
}

int base_conver_copy_odoutputv2(zqyra_od_output_v2_t *dst, const zqyra_od_output_v2_t *src, int32_t num,
                                int32_t max_od_num) {
  REQUIRE_RECORDS(base_conver_copy_odoutputv2, dst, src);
  for (int32_t idx = 0; idx < num; ++idx) {
    const int32_t result_num = src[idx].num;
    DROV_REQUIRE(result_num >= 0 && result_num <= max_od_num,
                 "base_conver_copy_odoutputv2 result_num <= max_od_num error");
    DROV_REQUIRE(dst[idx].objects != NULL, "utils_set_od_detmode dst[idx].objects is null ");
    DROV_REQUIRE(src[idx].objects != NULL, "utils_set_od_detmode src[idx].objects is null ");
    dst[idx].num = result_num;
    std::copy_n(src[idx].objects, result_num, dst[idx].objects);
    dst[idx].objects[0].size = sizeof(zqyra_od_obj_info_v2_t);
    dst[idx].objects[0].struct_type = ZQYRA_ALG_STRUCT_OBJECT;
    dst[idx].extension = src[idx].extension;
  }
  return 0;
}

int base_conver_outputv2toresult(zqyra_od_result_v1_t *dst, const zqyra_od_output_v2_t *src, int32_t num,
                                 int32_t max_od_num) {
  REQUIRE_RECORDS(base_conver_outputv2toresult, dst, src);
  for (int32_t idx = 0; idx < num; ++idx) {
    const int32_t count = objectsToCopy(src[idx].num, max_od_num);
    DROV_REQUIRE(count == 0 || src[idx].objects != NULL, "base_conver_outputv2toresult objects is null");
    dst[idx].num = count;
    for (int32_t k = 0; k < count; ++k) copyObject(dst[idx].objects[k] = {}, src[idx].objects[k]);
  }
  return 0;
}

int base_conver_resulttooutputv2(zqyra_od_output_v2_t *dst, const zqyra_od_result_v1_t *src, int32_t num,
                                 int32_t max_od_num) {
  REQUIRE_RECORDS(base_conver_resulttooutputv2, dst, src);
  for (int32_t idx = 0; idx < num; ++idx) {
    const int32_t count = objectsToCopy(src[idx].num, max_od_num);
    DROV_REQUIRE(count == 0 || dst[idx].objects != NULL, "base_conver_resulttooutputv2 objects is null");
    dst[idx].num = count;
    for (int32_t k = 0; k < count; ++k) copyObject(dst[idx].objects[k], src[idx].objects[k]);
  }
  return 0;
}
