#define ALG_LOG_TAG "drov_od"
#include "models/src/od/detr_models.h"

#include <cmath>
#include <fstream>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "models/src/common/base_io.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"

namespace yra::models {

namespace {

template <class Box>
float iou(const Box &a, const Box &b) {
  const float shared = std::max(0.0f, std::min(a.x2, b.x2) - std::max(a.x1, b.x1)) *
                       std::max(0.0f, std::min(a.y2, b.y2) - std::max(a.y1, b.y1));
  const float both = (a.x2 - a.x1) * (a.y2 - a.y1) + (b.x2 - b.x1) * (b.y2 - b.y1) - shared;
  return both > 0 ? shared / both : 0;
}

}  // namespace

Parameter QueryDetector::nmsRow() {
  return {"/param/classes/do_nms", &do_nms_, "/param/classes/do_nms not set, default set do_nms=1"};
}

int QueryDetector::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  DROV_NEED(!score_thresh_.empty(), "/param/classes/activation_thresh");
  DROV_NEED(!do_nms_ || !nms_thresh_.empty(), "/param/classes/nms_thresh");
  DROV_NEED(grv_model_->output_names.size() >= 2, "output_names[1]");
  DROV_NEED(grv_model_->width > 0 && grv_model_->height > 0, "net input size");
  FloatBlob logits, boxes;
  ALG_CHECK_STATUS(readOutputs(logits, boxes));
  return takeBlock({maxObjects()});
}

int QueryDetector::readOutputs(FloatBlob &logits, FloatBlob &boxes) const {
  const Names &names = grv_model_->output_names;
  DROV_REQUIRE_TEXT(logits.read(engine(), names[0]) == 0 && boxes.read(engine(), names[1]) == 0,
                    "status == KEPO_GRV_SOK", "the outputs cannot be read");
  DROV_REQUIRE(boxes.valuesPerEntry() >= size_t{4} * logits.channels(), "each query needs a box");
  return 0;
}

void QueryDetector::collect(const float *logits, const float *boxes, int32_t queries, int32_t classes, int32_t active) {
  const auto width = static_cast<float>(grv_model_->width), height = static_cast<float>(grv_model_->height);
  const auto low = [](float value) { return value > 0 ? value : 0; };
  const auto high = [](float value, float size) { return size - 1 > value ? value : size - 1; };
  candidates_.clear();
  candidates_.reserve(queries);
  for (int32_t q = 0; q < queries; ++q, logits += classes, boxes += 4) {
    const auto best = static_cast<int32_t>(std::max_element(logits, logits + active) - logits);
    const float sigmoid = 1 / (1 + std::exp(-logits[best])), score = do_score_scale_ ? std::sqrt(sigmoid) : sigmoid;
    if (!(score >= score_thresh_[0]) || !hasTypes(best)) continue;
    const float cx = boxes[0], cy = boxes[1], w = boxes[2], h = boxes[3];
    if (fullscreen_filter_ && w >= fullscreen_filter_threshold_ && h >= fullscreen_filter_threshold_) {
      DROV_LOG_INFO("Filter out object with (network input size) width: %f, height: %f\n", w, h);
      continue;
    }
    candidates_.push_back({low((cx - w / 2) * width), low((cy - h / 2) * height), high((cx + w / 2) * width, width),
                           high((cy + h / 2) * height, height), score, best});
  }
  std::sort(candidates_.begin(), candidates_.end(),
            [](const Candidate &a, const Candidate &b) { return a.score > b.score; });
}

// Non-maximum suppression over all classes together.
void QueryDetector::suppress() {
  auto end = candidates_.end();
  for (auto kept = candidates_.begin(); kept != end; ++kept) {
    end = std::remove_if(kept + 1, end, [&](const Candidate &other) { return iou(*kept, other) > nms_thresh_[0]; });
  }
  candidates_.erase(end, candidates_.end());
}

int QueryDetector::PostDecode(Inputs input, Outputs output, int32_t bs) {
  DROV_CALL(output_clear_by_type(output, bs));
  DROV_REQUIRE_TEXT(bs == 1, "bs == 1", "Batch size must be 1 for Detr.!\n");
  auto &list = recordOf<zqyra_od_output_v2_t>(output[0]);
  DROV_REQUIRE(list.objects != NULL, "objects is null");
  FloatBlob logits, boxes;
  ALG_CHECK_STATUS(readOutputs(logits, boxes));
  const int32_t queries = logits.channels(), classes = logits.height();
  if (refusesRegions_ && input[0].roi_nr > 1) DROV_FAIL(0, "roi_nr > 1, not support now");
  Placement placement;
  ALG_CHECK_STATUS(placePicture(grv_model_->width, grv_model_->height, placement));

  const int32_t active = active_class_num > 0 ? std::min(active_class_num, classes) : classes;
  collect(logits.copyEntry(0, logits_), boxes.copyEntry(0, boxes_), queries, classes, active);
  if (do_nms_) suppress();
  const auto corner = [&](float x, float y) {
    return zqyra_point_tag{placement.x.pixelOf(saturate<int16_t>(x)), placement.y.pixelOf(saturate<int16_t>(y))};
  };
  for (const Candidate &candidate : candidates_) {
    if (list.num >= maxObjects()) break;
    zqyra_od_obj_info_v2_t &object = list.objects[list.num++];
    object.rect = {corner(candidate.x1, candidate.y1), corner(candidate.x2, candidate.y2)};
    object.score = candidate.score;
    object.bold_type = obj_type_[candidate.index];
    object.sub_type = sub_type_[candidate.index];
  }
  return 0;
}

int QueryDetector::PostProcess(Inputs input, Outputs output, int32_t bs) {
  return PostDecode(input, output, bs);
}

int Detr::parse_alg_param() {
  ALG_CHECK_STATUS(readBlobsAndClasses());
  ALG_CHECK_STATUS(read({{"/param/classes/activation_thresh", &score_thresh_},
                         {"/param/classes/nms_thresh", &nms_thresh_},
                         businessLogicRow(),
                         ignoreCheckRow(),
                         nmsRow()}));
  layers_.setSingle();
  layers_.src_thresh = {score_thresh_};
  ALG_CHECK_STATUS(checkClassCount());
  return Show();
}

int Detr::Show() const {
  printBanner("drov_od");
  printf(DROV_YELLOW("\tnode_name      :   %s\n"), node_name_.c_str());
  printf(DROV_YELLOW("\talg_name       :   %s\n"), alg_type_.c_str());
  printf(DROV_YELLOW("\tbusiness_logic :   %d\n"), business_logic_);
  printf(DROV_YELLOW("\tmax_od_num     :   %d\n"), maxObjects());
  printf(DROV_YELLOW("\tdo_nms_        :   %d\n"), do_nms_);
  printList("bold_type", obj_type_);
  printList("sub_type", sub_type_);
  printList("score_thresh", score_thresh_);
  printList("nms_thresh", nms_thresh_);
  return 0;
}

int ConceptDetr::parse_alg_param() {
  do_score_scale_ = fullscreen_filter_ = 1;
  refusesRegions_ = true;
  int32_t class_base = 0;
  std::vector<int32_t> obj_index;
  ALG_CHECK_STATUS(
      read({{"/param/classes/num", &class_num_},
            {"/param/classes/activation_thresh", &score_thresh_},
            {"/param/classes/nms_thresh", &nms_thresh_},
            {"/param/classes/obj_type", &obj_type_, "/param/classes/obj_type not set, clear obj_type_"},
            {"/param/classes/sub_type", &sub_type_, "/param/classes/sub_type not set, clear sub_type_"},
            {"/param/classes/do_score_scale", &do_score_scale_,
             "/param/classes/do_score_scale not set, default set do_score_scale=1"},
            nmsRow(),
            {"/param/classes/fullscreen_filter", &fullscreen_filter_,
             "/param/classes/fullscreen_filter not set, default set fullscreen_filter=1"},
            {"/param/classes/fullscreen_filter_threshold", &fullscreen_filter_threshold_,
             "/param/classes/fullscreen_filter_threshold not set, default set fullscreen_filter_threshold=0.9"},
            ignoreCheckRow(),
            {"/param/class_base", &class_base, "/param/class_base not set, default set class_base=0"},
            {"/param/classes/obj_index", &obj_index, ""}}));
  ALG_CHECK_STATUS(checkClassCount());
  ALG_CHECK_STATUS(keepFirstThresholds());
  layers_.setSingle();
  layers_.src_thresh = {score_thresh_};
  DROV_CALL_TEXT(renameClasses(obj_index, class_base), "ConceptDetr::ModifyClassNames_()");
  return Show();
}

int ConceptDetr::keepFirstThresholds() {
  if (score_thresh_.empty()) DROV_FAIL(DROV_FAILED, "activation_thresh is empty, Please check.\n");
  if (score_thresh_.size() > 1) DROV_LOG_WARN("activation_thresh size > 1, only use the first one\n");
  score_thresh_.resize(1);
  if (!do_nms_) return 0;
  if (nms_thresh_.empty()) DROV_FAIL(DROV_FAILED, "do_nms is set, but nms_thresh is empty, Please check.\n");
  if (nms_thresh_.size() > 1) DROV_LOG_WARN("nms_thresh size > 1, only use the first one\n");
  nms_thresh_.resize(1);
  return 0;
}

int ConceptDetr::setUp() {
  ALG_CHECK_STATUS(QueryDetector::setUp());
  kepo_matrix_t feature_mat = nullptr;
  uint8_t *ptr = nullptr;
  ALG_CHECK_STATUS(openFeatureInput(feature_mat, ptr));
  const int32_t ndims = KEPO_Matrix_Ndims(feature_mat);
  if (ndims < 2 || ndims > 4) DROV_FAIL(DROV_FAILED, "Unrecognize ndims: %d, not support!\n", ndims);
  const int32_t rows = sizeOf(feature_mat, ndims - 2), length = sizeOf(feature_mat, ndims - 1);
  if (class_num_ != rows)
    DROV_LOG_WARN("class_num_ is %d, but modle supoprt input_feature_batch  is %d, please check it!\n", class_num_,
                  rows);
  class_num_ = rows;
  DROV_REQUIRE_TEXT(ptr, "ptr != NULL", "feature_mat_ is NULL!!!!\n");
  DROV_REQUIRE(KEPO_Matrix_Type(feature_mat) == KEPO_MATRIX_32F, "input type must be KEPO_MATRIX_32F");

  ALG_CHECK_STATUS(loadPrompts());
  takeTypesFromPrompts();
  DROV_CALL(prompt_manager_.copy_prompt_features(reinterpret_cast<float *>(ptr), rows, length));
  return closeFeatureInput(feature_mat);
}

int ConceptDetr::loadPrompts() {
  const std::string path = sideFile("prompt_manager.json");
  if (!std::ifstream(path))
    DROV_FAIL(DROV_FAILED, "Prompt json file %s does not exist, please check it!\n", path.c_str());
  printf(DROV_GREEN("Found prompt_manager.json: %s, will creating prompt_manager.\n"), path.c_str());
  DROV_CALL(prompt_manager_.parse_prompt_config(path));
  DROV_CALL_TEXT(prompt_manager_.autoCheck(), "prompt_manager_->autoCheck()");
  const auto count = static_cast<int32_t>(prompt_manager_.prompts().size());
  if (count > class_num_) {
    DROV_LOG_WARN("Feature counts of prompt_manager is %d, but support class_num_ is %d, will truncate it to %d.\n",
                  count, class_num_, class_num_);
    prompt_manager_.truncate(class_num_);
  }
  return 0;
}

void ConceptDetr::takeTypesFromPrompts() {
  active_class_num = static_cast<int32_t>(prompt_manager_.prompts().size());
  obj_type_.assign(class_num_, 0);
  sub_type_.assign(class_num_, 0);
  for (int32_t i = 0; i < active_class_num; ++i) {
    obj_type_[i] = prompt_manager_.prompts()[i].key;
    sub_type_[i] = prompt_manager_.prompts()[i].attr_key;
    printf(DROV_YELLOW("Index: %d, obj_type[%d]: %d, sub_type[%d]: %d\n"), i, i, obj_type_[i], i, sub_type_[i]);
  }
}

}  // namespace yra::models
