#define ALG_LOG_TAG "drov_ox"
#include "models/src/common/base_io.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "models/src/common/log.h"
#include "sdk/core/build_info.h"

#define OBJECT_FORMAT                                                                                           \
  "rect_idx=%3d (%4d,%4d) (%4d,%4d), bold_type=%5d sub_type=%5d score=%6f anchorId=%2d cellId=%4d layerid=%d, " \
  "det_type=%d"
#define OBJECT_FIELDS(index, o)                                                                                      \
  index, o.rect.ul.x, o.rect.ul.y, o.rect.lr.x, o.rect.lr.y, o.bold_type, o.sub_type, o.score, o.anchorId, o.cellId, \
      o.layerid, o.det_type
#define INSTANCE_FORMAT "rect_idx=%3d (%4d,%4d) (%4d,%4d), obj_type=%5d sub_type=%5d score=%6f instance_id=%d"
#define INSTANCE_FIELDS(index, o) \
  index, o.rect.ul.x, o.rect.ul.y, o.rect.lr.x, o.rect.lr.y, o.obj_type, o.sub_type, o.score, o.instance_id

namespace {

constexpr int32_t kValuesPerLine = 16;
constexpr int32_t kFeatureSwitch = 10;

// Prints the records between a heading with the time and a closing line.
template <class Record, class Print>
int printRecords(const char *kind, const char *title, const Record *records, int32_t num, int32_t enable, Print print) {
  if (!enable) return 0;
  DROV_REQUIRE(records != NULL, title);
  printf(DROV_GREEN("[%s]---------------------%s[%s]----------------------\n"), kind, title, base_io_time_str());
  for (int32_t i = 0; i < num; ++i) print(i, records[i]);
  printf(DROV_GREEN("[%s]-----------------------------------------------------------\n"), kind);
  return 0;
}

template <class Rect>
void printRects(const char *label, const Rect *rects, int32_t num) {
  for (int32_t k = 0; rects && k < num; ++k) {
    const Rect &r = rects[k];
    printf(DROV_GREEN("[input]%s[%d]:(%d,%d)(%d,%d)\n"), label, k, r.ul.x, r.ul.y, r.lr.x, r.lr.y);
  }
}

void printInput(int32_t, const zqyra_od_input_v2_t &input) {
  if (input.pic_v2) print_pic_v2(input.pic_v2);
  printf(DROV_GREEN("[input]rect_num:%d\n"), input.rect_num);
  printRects("rect", input.rects, input.rect_num);
  printRects("rect_s32", input.rects_s32, input.rect_num);
}

// Only its upper left corner.
void printMask(const zqyra_alg_os_mask_t &mask) {
  printf(DROV_GREEN("[output]mask:width(%6d) height(%6d)  depth(%d)  stride(%d)\n"), mask.width, mask.height,
         mask.depth, mask.stride);
  for (int32_t y = 0; mask.data && y < std::min(mask.height, kValuesPerLine); ++y) {
    const uint8_t *const row = mask.data + int64_t{y} * mask.stride;
    for (int32_t x = 0; x < std::min(mask.width, kValuesPerLine); ++x) printf("%3d ", row[x]);
    printf("\n");
  }
}

void printSegmentation(int32_t, const zqyra_alg_os_output_t &output) {
  if (output.mask) printMask(*output.mask);
  printf(DROV_GREEN("[output]instance_num=%d\n"), output.num_instances);
  for (uint32_t k = 0; output.instances && k < output.num_instances; ++k) {
    printf(DROV_GREEN("[output]" INSTANCE_FORMAT "\n"), INSTANCE_FIELDS(k, output.instances[k]));
  }
}

void printDetections(int32_t image, const zqyra_od_output_v2_t &output) {
  printf(DROV_GREEN("[output]img_idx=%d, result_num=%d\n"), image, output.num);
  for (int32_t k = 0; output.objects && k < output.num; ++k) {
    const zqyra_od_obj_info_v2_t &object = output.objects[k];
    printf(object.det_type ? DROV_CYAN("[output]" OBJECT_FORMAT "\n") : DROV_GREEN("[output]" OBJECT_FORMAT "\n"),
           OBJECT_FIELDS(k, object));
  }
}

void printCandidates(int32_t image, const zqyra_alg_oc_input_t &input) {
  if (input.pic_v2) print_pic_v2(input.pic_v2);
  if (!input.metadata) return;
  printf(DROV_GREEN("[input]img_idx=%d, metadata_num=%d\n"), image, input.metadata->num);
  for (int32_t k = 0; input.metadata->objects && k < input.metadata->num; ++k) {
    const zqyra_alg_oc_object_t &o = input.metadata->objects[k];
    printf(DROV_GREEN("[input]id=%d (%4d,%4d) (%4d,%4d), type=%d sub_type=%d\n"), o.id, o.rect.ul.x, o.rect.ul.y,
           o.rect.lr.x, o.rect.lr.y, o.type, o.sub_type);
  }
}

void printAttribute(const zqyra_drov_oc_attr_t &attr) {
  printf(DROV_GREEN("[output]attr_type=%d bold_type=%d sub_type=%d conf=%f class_num=%d\n"), attr.attr_type,
         attr.bold_type, attr.sub_type, attr.conf, attr.class_num);
  for (int32_t j = 0; j < std::min<int32_t>(attr.class_num, DROV_OC_MAX_CLASSES); ++j) {
    printf(DROV_GREEN("[output]\tclass=%d type=%d sub_type=%d conf=%f\n"), j, attr.out_type[j], attr.out_sub_type[j],
           attr.out_conf[j]);
  }
}

void printFeature(const zqyra_drov_oc_feature_t &feature, bool withValues) {
  printf(DROV_GREEN("[output]feature:channels(%d) height(%d) width(%d)\n"), feature.channels, feature.height,
         feature.width);
  const int64_t count = withValues && feature.data ? int64_t{feature.channels} * feature.height * feature.width : 0;
  for (int64_t i = 0; i < count; ++i) {
    printf("%f%c", feature.data[i], (i + 1) % kValuesPerLine == 0 || i + 1 == count ? '\n' : ' ');
  }
}

bool logsInformation() {
  return ZQYRA_ALG_Log_GetModuleLevel(ALG_LOG_TAG) >= ZQYRA_ALG_LOG_INFO;
}

}  // namespace

const char *print_drov_ox_version(void) {
  static const auto banner = [] {
    std::array<char, 1024> text{};
    snprintf(text.data(), text.size(), "[%s]-V%d.%d.%d %s-%s\ngit-branch:%s, commit-id:%u\n[build_cmd]:%s", ALG_LOG_TAG,
             1, 0, 0, yra::kBuildDate, yra::kBuildTime, "main", yra::kSourceRevision, "cmake --build");
    return text;
  }();
  printf(DROV_YELLOW("************DROV_OX_VERSION**************\n"));
  printf(DROV_YELLOW("%s\n"), banner.data());
  printf(DROV_YELLOW("*****************************************\n"));
  return banner.data();
}

const char *base_io_time_str(void) {
  thread_local char text[64];
  timespec now{};
  tm local{};
  clock_gettime(CLOCK_REALTIME, &now);
  localtime_r(&now.tv_sec, &local);
  snprintf(text, sizeof text, "%02d-%02d-%02d %02d:%02d:%02d.%03ld.%03ld", local.tm_year + 1900, local.tm_mon + 1,
           local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, now.tv_nsec / 1000000, now.tv_nsec / 1000 % 1000);
  return text;
}

int print_pic_v2(const zqvis_pic_v2_tag *picture) {
  DROV_REQUIRE(picture != NULL, "print_pic_v2 picture is null");
  const zqvis_pic_v2_tag &p = *picture;
  const zqyra_image_info_tag &info = p.image_info;
  printf(DROV_GREEN("[pic_v2]index:%d, color_space:%d, width:%d, height:%d, stride:%d, uv_stride:%d, camera_id:%d\n"),
         p.index, info.color_space, info.width, info.height, info.stride, info.uv_stride, info.camera_id);
  printf(
      DROV_GREEN("[pic_v2]start_x:%d, start_y:%d, timestamp_low:%d, timestamp_hight:%d, fps:%d, crop:(%d,%d)(%d,%d)\n"),
      info.start_x, info.start_y, p.timestamp_low, p.timestamp_hight, p.fps, p.crop.ul.x, p.crop.ul.y, p.crop.lr.x,
      p.crop.lr.y);
  printf(DROV_GREEN("[pic_v2]add1add1:%p, add1add2:%p, add1add3:%p, add2add1:%p, add2add2:%p, add2add3:%p\n"),
         p.buffer_addr1[0], p.buffer_addr1[1], p.buffer_addr1[2], p.buffer_addr2[0], p.buffer_addr2[1],
         p.buffer_addr2[2]);
  return 0;
}

int base_io_grv_param(const drov_ox_param_t *param, int32_t enable) {
  if (!enable) return 0;
  DROV_REQUIRE(param != NULL, "base_io_grv_param param is null");
  yra::models::printParameters(__func__, *param);
  return 0;
}

int base_io_os_input(const zqyra_od_input_v2_t *inputs, int32_t num, int32_t enable) {
  return printRecords("input", __func__, inputs, num, enable, printInput);
}

int base_io_os_output(const zqyra_alg_os_output_t *outputs, int32_t num, int32_t enable) {
  return printRecords("output", __func__, outputs, num, enable, printSegmentation);
}

int base_io_od_inputv2(const zqyra_od_input_v2_t *inputs, int32_t num, int32_t enable) {
  return printRecords("input", "od_inputv2_info", inputs, num, enable, printInput);
}

int base_io_od_outputv2(const zqyra_od_output_v2_t *outputs, int32_t num, int32_t enable) {
  return printRecords("output", "od_outputv2_info", outputs, num, enable, printDetections);
}

int base_io_oc_input(const zqyra_alg_oc_input_t *inputs, int32_t num, int32_t enable) {
  return printRecords("input", __func__, inputs, num, enable, printCandidates);
}

int base_io_oc_output(const zqyra_drov_oc_output_vx_t *outputs, int32_t num, int32_t enable) {
  return printRecords("output", __func__, outputs, num, enable, [=](int32_t image, const auto &output) {
    printf(DROV_GREEN("[output]img_idx=%d, result_num=%d\n"), image, output.num);
    for (int32_t k = 0; output.objects && k < output.num; ++k) {
      const zqyra_drov_oc_obj_t &o = output.objects[k];
      printf(DROV_GREEN("[output]id=%d type=%d sub_type=%d conf=%f\n"), o.id, o.type, o.sub_type, o.conf);
      for (int32_t a = 0; o.attrs && a < o.attr_num; ++a) printAttribute(o.attrs[a]);
      for (int32_t f = 0; o.features && f < o.feature_num; ++f) printFeature(o.features[f], enable >= kFeatureSwitch);
    }
  });
}

int print_before_business_od(const drov_ox_output_entry_t *output, int32_t bs) {
  for (int32_t i = 0; i < bs && logsInformation(); ++i) {
    const auto &list = *static_cast<const zqyra_od_output_v2_t *>(output[i].output);
    DROV_LOG_INFO("[before_business]img_idx=%d, result_num=%d\n", i, list.num);
    for (int32_t k = 0; k < list.num; ++k) {
      DROV_LOG_INFO("[before_business]" OBJECT_FORMAT "\n", OBJECT_FIELDS(k, list.objects[k]));
    }
  }
  return 0;
}

int print_before_business_os(const drov_ox_output_entry_t *output, int32_t bs) {
  for (int32_t i = 0; i < bs && logsInformation(); ++i) {
    const auto &list = *static_cast<const zqyra_alg_os_output_t *>(output[i].output);
    DROV_LOG_INFO("[before_business]img_idx=%d, instance_num=%d\n", i, list.num_instances);
    for (uint32_t k = 0; k < list.num_instances; ++k) {
      DROV_LOG_INFO("[before_business]" INSTANCE_FORMAT "\n", INSTANCE_FIELDS(k, list.instances[k]));
      const zqyra_alg_polygon_t *const polygon = list.instances[k].polygon;
      for (uint32_t p = 0; polygon && p < polygon->point_num; ++p) {
        DROV_LOG_INFO("x:%d y:%d \n", polygon->points[p].x, polygon->points[p].y);
      }
    }
  }
  return 0;
}

namespace yra::models {

void printParameters(const char *title, const drov_ox_param_t &param) {
  const std::pair<const char *, uint32_t> fields[] = {{"scene_type", param.scene_type},
                                                      {"sub_scene_type", param.sub_scene_type},
                                                      {"image_type", param.image_type},
                                                      {"func_type", param.func_type},
                                                      {"sub_func_type", param.sub_func_type},
                                                      {"channels_enable", param.channels_enable},
                                                      {"channels", param.channels},
                                                      {"batch_size", param.batch_size},
                                                      {"platform_type", param.plat_config.platform_type},
                                                      {"sensity", param.sensity},
                                                      {"clip_mode", param.clip_mode},
                                                      {"max_obj_num", param.max_obj_num}};
  printf(DROV_GREEN("[param]---------------------%s----------------------\n"), title);
  for (const auto &[name, value] : fields) printf(DROV_GREEN("[param]\t%-22s|\t       %d\n"), name, value);
  printf(DROV_GREEN("[param]\t%-22s|\t       %s\n"), "p_model_path", param.p_model_path);
  printf(DROV_GREEN("[param]-------------------drov_ox_param_t_end---------------------\n"));
}

void printBanner(const char *module) {
  printf(DROV_YELLOW("--------------------------------%s--------------------------------\n"), module);
}

void printList(const char *label, const std::vector<int32_t> &values) {
  printf(DROV_YELLOW("\t%s(%zu)"), label, values.size());
  for (const int32_t value : values) printf(DROV_YELLOW("\t %d"), value);
  printf(DROV_YELLOW("\n"));
}

void printList(const char *label, const std::vector<float> &values) {
  printf(DROV_YELLOW("\t%s(%zu)"), label, values.size());
  for (const float value : values) printf(DROV_YELLOW("\t %f"), value);
  printf(DROV_YELLOW("\n"));
}

void printList(const char *label, const Names &names) {
  printf(DROV_YELLOW("\t%s:"), label);
  for (const std::string &name : names) printf(DROV_YELLOW("\t %s"), name.c_str());
  printf(DROV_YELLOW("\n"));
}

}  // namespace yra::models
