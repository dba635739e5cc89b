#define ALG_LOG_TAG "drov_os"
#include "models/src/os/YoloSeg.h"

#include "models/src/common/base_io.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"

namespace yra::models {

int elevator_segment_postprocess(zqyra_alg_os_output_t *output, const drov_ox_input_t *input) {
  DROV_REQUIRE(output != NULL, "elevator_segment_postprocess output is null");
  DROV_REQUIRE(output->num_instances <= DROV_OD_MAX_DETECT_NUM,
               "elevator_segment_postprocess instances num is more than DROV_OD_MAX_DETECT_NUM\n");
  zqyra_alg_os_instance_t *const first = output->instances, *const end = first + output->num_instances;
  const auto *const rule = std::find_if(first, end, [](const auto &instance) { return instance.obj_type == 0; });
  if (rule == end || rule->polygon->point_num == 0) {
    DROV_LOG_WARN("results have no rule region!");
    output->num_instances = 0;
    return 0;
  }
  const int32_t width = input->pic_v2->image_info.width, height = input->pic_v2->image_info.height;
  Polygon region = *rule->polygon, rect{};
  for (const auto *instance = first; instance != end; ++instance) {
    DROV_CALL(utils_polygon2rectrotated(instance->polygon, &rect, ZQYRA_AXIS_COORDINATE_NORM_NO, width, height));
    DROV_CALL(utils_combine2polygon(&region, &rect, &region, ZQYRA_AXIS_COORDINATE_NORM_NO, width, height));
  }
  DROV_CALL(utils_polygon2rectrotated(&region, first->polygon, ZQYRA_AXIS_COORDINATE_NORM_NO, width, height));
  first->obj_type = 0;
  output->num_instances = 1;
  return 0;
}

// What is missing is judged by setUp, which knows what is needed.
int YoloSeg::parse_alg_param() {
  DROV_LOGGED(OsBase::parse_alg_param(), "OsBase::parse_alg_param()");
  read({{"/param/max_od_num", &max_od_num_},
        {"/param/business_logic", &business_logic_,
         "/param/business_logic please check grv json config default set business_logic_=0"}});
  layers_.read(log_tag_, get_kepo_handle(), node_name_, bottom_names_.size());
  read({{"/param/detect", &det_names_}, {"/param/masksc", &masksc_}, {"/param/maskkp", &maskkp_}});
  return 0;
}

int YoloSeg::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  ALG_CHECK_STATUS(needTypes());
  DROV_NEED_TEXT(!(business_logic_ & 1) || std::count(obj_type_.begin(), obj_type_.end(), 0) > 0,
                 "/param/classes/obj_type", "\"business_logic\" 1 drops all objects without one of type 0");
  ALG_CHECK_STATUS(layers_.check(log_tag_, bottom_names_.size()));
  DROV_NEED(max_od_num_ >= 1, "/param/max_od_num");
  if (max_od_num_ > kMaxInstances) {
    DROV_LOG_ERR("[drov_od] inner_tmp_obj is not enough: %d[%d], please increase it!\n", max_od_num_, kMaxInstances);
    return refuseModel(ALG_LOG_TAG, __LINE__, "/param/max_od_num", "it must be at most 200");
  }
  DROV_NEED(!masksc_.empty(), "/param/masksc");
  DROV_NEED(!maskkp_.empty(), "/param/maskkp");
  ALG_CHECK_STATUS(measureHeads());
  ALG_CHECK_STATUS(needYoloResults(log_tag_, engine(), bottom_names_));
  // Only a question for the thresholds needs nodes that are named like their results.
  const int status = kepo_get_model_src_thresh(engine(), &bottom_names_, &layers_.src_thresh);
  if (status == DROV_REFUSED) return status;
  if (status != 0) layers_.src_thresh.clear();

  ALG_CHECK_STATUS(takeBlock({max_od_num_}));
  ALG_CHECK_STATUS(makeUtilsHandle("yolo_md"));
  outliner_.emplace(utils_handle_, p_mem_handle_);
  return 0;
}

// The coefficients of all heads' cells follow each other in one blob.
int YoloSeg::measureHeads() {
  DROV_NEED(!det_names_.empty(), "/param/detect");
  first_cells_ = {0};
  for (const std::string &name : det_names_) {
    const kepo_matrix_t head = kepo_engine_get_mat(engine(), name.c_str());
    DROV_NEED(head, "/param/detect");
    first_cells_.push_back(first_cells_.back() + int64_t{sizeOf(head, 2)} * sizeOf(head, 3));
  }
  FloatBlob coefficients, prototypes;
  ALG_CHECK_STATUS(readMaskBlobs(coefficients, prototypes));
  DROV_NEED_TEXT(coefficients.height() == first_cells_.back(), "/param/masksc",
                 "its height must be the number of all heads' cells");
  DROV_NEED(MaskOutliner::takesGrid(prototypes.width(), prototypes.height()), "/param/maskkp");
  coefficients_.resize(coefficients.channels());
  return 0;
}

int YoloSeg::readMaskBlobs(FloatBlob &coefficients, FloatBlob &prototypes) const {
  DROV_NEED(coefficients.read(engine(), masksc_[0]) == 0, "/param/masksc");
  DROV_NEED(prototypes.read(engine(), maskkp_[0]) == 0 && prototypes.hasDenseRows(), "/param/maskkp");
  DROV_NEED_TEXT(coefficients.channels() == prototypes.channels(), "/param/maskkp",
                 "needs a plane for each coefficient");
  return 0;
}

int YoloSeg::Destroy() {
  outliner_.reset();
  return OsBase::Destroy();
}

int YoloSeg::Control(uint32_t cmd, void *prm) {
  if (cmd == ZQYRA_ALG_CMD_BBOX_FILTER) {
    setSizeFilter(static_cast<const zqyra_alg_bbox_filter_t *>(prm));
    return 0;
  }
  if (cmd == KEPO_CMD_GET_SRC_THRESH) return layers_.answerSourceThresholds(log_tag_, prm);
  const std::optional<int> status = controlHeads(cmd, prm);
  return status ? *status : OsBase::Control(cmd, prm);
}

void YoloSeg::setSizeFilter(const zqyra_alg_bbox_filter_t *filter) {
  if (!filter || filter->num > filter_entries_.size() || (filter->num > 0 && !filter->entries)) {
    DROV_LOG_ERR("bbox_filter is NULL or num is invalid\n");
    return;
  }
  std::copy_n(filter->entries, filter->num, filter_entries_.begin());
  bbox_filter = {0, filter_entries_.data(), filter->num, filter->camera_id};
}

bool YoloSeg::passesSizeFilter(const zqyra_rect_tag &box, const zqyra_image_info_tag &picture) const {
  if (bbox_filter.camera_id != -1 && static_cast<uint32_t>(bbox_filter.camera_id) != picture.camera_id) return true;
  const auto [ul, lr] = toGrid(box, picture.width, picture.height);
  const auto extent = [](int32_t first, int32_t last) { return std::min(last, kGrid - 1) - std::max(first, 0) + 1; };
  const int32_t width = extent(ul.x, lr.x), height = extent(ul.y, lr.y);
  printf(DROV_YELLOW("rect wh: [%d,%d]\n"), width, height);
  bool accepted = false, rejected = false;
  for (uint32_t i = 0; i < bbox_filter.num; ++i) {
    const zqyra_alg_bbox_filter_entry_t &e = bbox_filter.entries[i];
    if (e.off) continue;
    printf(DROV_YELLOW("rect fliter min[%4d,%4d], max[%4d,%4d]\n"), e.min_width, e.min_height, e.max_width,
           e.max_height);
    const bool fits = width >= e.min_width && width <= e.max_width && height >= e.min_height && height <= e.max_height;
    (fits ? accepted : rejected) = true;
  }
  if (accepted || !rejected) return true;
  DROV_LOG_WARN("target: [[%d, %d],[%d, %d]]is size flitered\n", box.ul.x, box.ul.y, box.lr.x, box.lr.y);
  return false;
}

int YoloSeg::yolo_base_post(Inputs input, zqyra_od_output_v2_t &detections) {
  detections.objects = objects_.data();
  const drov_ox_output_entry_t entry{"od", &detections};
  const YoloDecoder decoder{log_tag_, engine(), bottom_names_, layers_, obj_type_, sub_type_, max_od_num_};
  return decoder.decode(input, &entry, 1);
}

// False when the blob has no such cell.
bool YoloSeg::get_cof_from_mat_new(const FloatBlob &blob, const zqyra_od_obj_info_v2_t &object) {
  const int64_t column = first_cells_[object.layerid] + object.cellId;
  if (object.cellId < 0 || column >= blob.height()) return false;
  for (size_t c = 0; c < coefficients_.size(); ++c) coefficients_[c] = *blob.at(0, c, column);
  return true;
}

void YoloSeg::addInstance(const zqyra_od_obj_info_v2_t &object, const Polygon &polygon, zqyra_alg_os_output_t &result) {
  const uint32_t index = result.num_instances++;
  zqyra_alg_os_instance_t &instance = storage_.instances[index] = {};
  instance.rect = object.rect;
  instance.obj_type = object.bold_type;
  instance.sub_type = object.sub_type;
  instance.score = object.score;
  instance.polygon = &(storage_.polygons[index] = polygon);
}

int YoloSeg::PostProcess(Inputs input, Outputs output, int32_t bs) {
  DROV_REQUIRE_TEXT(bs == 1, "bs == 1", "only support batch size 1!\n");
  auto &result = recordOf<zqyra_alg_os_output_t>(output[0]);
  result.size = sizeof result;
  result.instances = storage_.instances;
  result.num_instances = 0;

  zqyra_od_output_v2_t detections{};
  DROV_CALL(yolo_base_post(input, detections));
  FloatBlob coefficients, prototypes;
  ALG_CHECK_STATUS(readMaskBlobs(coefficients, prototypes));
  Placement placement;
  ALG_CHECK_STATUS(placePicture(prototypes.width(), prototypes.height(), placement));
  DROV_LOG_WARN("Seg Target Num: %d, bs: %d\n", detections.num, 0);

  const zqyra_image_info_tag &picture = input[0].pic_v2->image_info;
  for (int32_t k = 0; k < detections.num; ++k) {
    const zqyra_od_obj_info_v2_t &object = objects_[k];
    const zqyra_rect_tag &box = object.rect;
    DROV_LOG_WARN("Seg Target Rect(%2d), Box:[%4d, %4d, %4d, %4d]\n", k, box.ul.x, box.ul.y, box.lr.x, box.lr.y);
    if (static_cast<size_t>(object.layerid) >= det_names_.size()) {
      DROV_FAIL(DROV_FAILED, "obj: %d, layerId: %d big than max, plaesa check it\n", k, object.layerid);
    }
    if (!passesSizeFilter(box, picture) || !get_cof_from_mat_new(coefficients, object)) continue;
    Polygon outline;
    DROV_CALL(outliner_->closing_morphology_delete_vertex(coefficients_.data(), prototypes, placement, box, outline));
    const Polygon polygon = repairOutline(outline, picture.width, picture.height);
    if (polygon.point_num >= 3) addInstance(object, polygon, result);
  }
  return 0;
}

int YoloSeg::BusinessLogic(Inputs input, Outputs output, int32_t bs) {
  print_before_business_os(output, bs);
  for (int32_t i = 0; i < bs && (business_logic_ & 1); ++i) {
    DROV_CALL(elevator_segment_postprocess(&recordOf<zqyra_alg_os_output_t>(output[i]), input));
  }
  return 0;
}

}  // namespace yra::models
