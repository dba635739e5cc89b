#define ALG_LOG_TAG "drov_od"
#include "models/src/od/yolo_models.h"

#include <fstream>

#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"
#include "models/src/od/od_feature.h"

namespace yra::models {

int YoloWithControls::Control(uint32_t cmd, void *prm) {
  if (cmd == KEPO_CMD_GET_FEATURE_SIZE && tellsFeatureSize())
    return od_feat_size_calc(static_cast<zqyra_od_get_feature_size_t *>(prm), engine(), det_names_);
  if (cmd == KEPO_CMD_GET_SRC_THRESH) return layers_.answerSourceThresholds(log_tag_, prm);
  if (cmd == KEPO_CMD_HIDX_RESET) return resetHiddenState(static_cast<const zqyra_alg_flush_t *>(prm));
  const std::optional<int> status = controlHeads(cmd, prm);
  return status ? *status : OdBase::Control(cmd, prm);
}

int YoloCommon::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  DROV_CALL(kepo_yolo_det_num_update(engine(), &bottom_names_, &layers_.max_num_scale, maxObjects()));
  return takeBlock({maxObjects()});
}

int YoloCommon::resetHiddenState(const zqyra_alg_flush_t *) {
  DROV_LOG_INFO("flush OK");
  return 0;
}

int YoloChange::setUp() {
  DROV_NEED(grv_model_->preproc_names.size() >= 2, "Preproc");  // one for each picture
  DROV_NEED(grv_model_->input_names.size() >= 2, "input_names[1]");
  return takeBlock({maxObjects(), true});
}

int YoloChange::PreProcess(Inputs input, int32_t bs) {
  ALG_CHECK_STATUS(bindPictures(input, bs));
  return bindBackgrounds(input, bs);
}

int YoloWorld::parse_alg_param() {
  ALG_CHECK_STATUS(readBlobsAndClasses());
  layers_.setSingle();
  int32_t class_base = 0;
  std::vector<int32_t> obj_index;
  read({ignoreCheckRow(),
        {"/param/class_base", &class_base, "/param/class_base not set, default set class_base=0"},
        {"/param/classes/obj_index", &obj_index, ""}});
  ALG_CHECK_STATUS(checkClassCount());
  ALG_CHECK_STATUS(needYoloResults(log_tag_, engine(), bottom_names_));
  DROV_CALL(kepo_get_model_src_thresh(engine(), &bottom_names_, &layers_.src_thresh));
  DROV_CALL_TEXT(renameClasses(obj_index, class_base), "YoloWorld::ModidiedClassName_()");
  return Show();
}

int YoloWorld::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  DROV_CALL(kepo_yolo_det_num_update(engine(), &bottom_names_, &layers_.max_num_scale, maxObjects()));
  ALG_CHECK_STATUS(takeBlock({maxObjects()}));
  return readFeatures();
}

int YoloWorld::readFeatures() const {
  const std::string path = sideFile("text_feature.bin");
  printf("Read Feature_path: %s \n", path.c_str());
  kepo_matrix_t feature_mat = nullptr;
  uint8_t *data = nullptr;
  ALG_CHECK_STATUS(openFeatureInput(feature_mat, data));
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  if (!file) DROV_FAIL(DROV_FAILED, "file: %s not found or not suit this sys, plasee check it!\n", path.c_str());
  const int64_t size = file.tellg();
  if (size < 0) DROV_FAIL(DROV_FAILED, " featureBin's input_size < 0, please checkit\n");
  if (!data) DROV_FAIL(DROV_FAILED, "feature_mat is NULL!!!!\n");
  if (static_cast<uint64_t>(size) > bytesPerEntry(feature_mat) * sizeOf(feature_mat, 0))
    DROV_FAIL(DROV_FAILED, "file: %s is larger than the model's input\n", path.c_str());
  if (!file.seekg(0).read(reinterpret_cast<char *>(data), size)) {
    DROV_FAIL(DROV_FAILED, "Failed to read feature file: expected %d bytes, but read %zu bytes\n",
              static_cast<int>(size), static_cast<size_t>(file.gcount()));
  }
  return closeFeatureInput(feature_mat);
}

int YoloRecurrent::parse_alg_param() {
  ALG_CHECK_STATUS(OdBase::parse_alg_param());
  layers_.detmode[0] = kNeedsHiddenState;
  read({{"/param/hid_in", &hidden_.hid_in_names}, {"/param/hid_out", &hidden_.hid_out_names}});
  return hidden_.check(log_tag_, engine());
}

int YoloRecurrent::setUpWith(const char *utilsName) {
  ALG_CHECK_STATUS(needPictureInput());
  ALG_CHECK_STATUS(takeBlock({maxObjects()}));
  return makeUtilsHandle(utilsName);
}

int YoloMd::PreProcess(Inputs input, int32_t bs) {
  ALG_CHECK_STATUS(bindPictures(input, bs));
  return hidden_.feed(log_tag_, utils_handle_, grv_model_, hid_frame_cnt_, bs);
}

int YoloMd::PostProcess(Inputs input, Outputs output, int32_t bs) {
  return yolo_base_post(input, output, bs, hid_frame_cnt_.isWarm(), true);
}

int YoloMd::resetHiddenState(const zqyra_alg_flush_t *) {
  hid_frame_cnt_.restart(log_tag_, "Control");
  return 0;
}

int YoloMMd::setUp() {
  ALG_CHECK_STATUS(setUpWith("yolo_mmd"));
  DROV_CALL(Create_feature_Buffer());
  return 0;
}

int YoloMMd::Create_feature_Buffer() {
  slots_.resize(grv_model_->grv_param->batch_size);
  for (Slot &slot : slots_) {
    for (const std::string &name : hidden_.hid_in_names) {
      kepo_matrix_t input = nullptr;
      DROV_CALL(KEPO_GRV_Engine_GetInput(engine(), name.c_str(), &input));
      OwnedMatrix &memory = slot.memory.emplace_back();
      DROV_CALL(KEPO_Matrix_Create2(memory.slot(), KEPO_Matrix_Ndims(input), KEPO_Matrix_Sizes(input), nullptr,
                                    KEPO_Matrix_Type(input), nullptr, nullptr, 0));
      DROV_CALL(KEPO_Matrix_AddMemHandle(memory, p_mem_handle_));
      DROV_CALL(KEPO_Matrix_Write(memory));
    }
  }
  return 0;
}

int YoloMMd::Destroy() {
  slots_.clear();
  return YoloRecurrent::Destroy();
}

// Without a camera: the first free one.
YoloMMd::Slot *YoloMMd::slotOf(std::optional<int32_t> camera) {
  const auto found =
      std::find_if(slots_.begin(), slots_.end(), [&](const Slot &slot) { return slot.camera == camera; });
  return found == slots_.end() ? nullptr : &*found;
}

int YoloMMd::register_cameraid(int32_t camera) {
  current_ = slotOf(camera);
  if (!current_) current_ = slotOf(std::nullopt);
  if (!current_) DROV_FAIL(DROV_FAILED, "cameraId is Full,please check if delete camearaid correctly\n");
  current_->camera = camera;
  return 0;
}

int YoloMMd::resetHiddenState(const zqyra_alg_flush_t *alg_flush) {
  DROV_REQUIRE(alg_flush != NULL, "Control prm is null");
  DROV_REQUIRE_TEXT(alg_flush->option_type == 0, "alg_flush->option_type == 0", "only support flush opt_type==0");
  if (Slot *const slot = slotOf(alg_flush->channel_id)) {
    slot->camera.reset();
    slot->frames.reset();
  } else {
    DROV_LOG_WARN("camid:%d not found in alg's mem, please check it\n", alg_flush->channel_id);
  }
  printf(DROV_YELLOW("[%s][%s]hidx memset\n"), log_tag_, "Control");
  return 0;
}

int YoloMMd::clear_feature() {
  for (const OwnedMatrix &m : current_->memory) {
    if (!zeroMatrix(m)) DROV_FAIL(DROV_UNKNOWN, "KEPO_Matrix_Ptr2 hid hid_mat  failed\n");
    printf("cid: %d, has size %d %d %d %d %d\n", static_cast<int>(current_ - slots_.data()), sizeOf(m, 0), sizeOf(m, 1),
           sizeOf(m, 2), sizeOf(m, 3), KEPO_Matrix_Type(m));
  }
  return 0;
}

int YoloMMd::feature_intoModel() {
  for (size_t i = 0; i < current_->memory.size(); ++i) {
    kepo_matrix_t input = nullptr;
    DROV_CALL(KEPO_GRV_Engine_GetInput(engine(), hidden_.hid_in_names[i].c_str(), &input));
    DROV_CALL(kepo_matrix_data_conver(utils_handle_, input, current_->memory[i]));
  }
  return hidden_.activate(log_tag_, engine(), 1);
}

int YoloMMd::feature_fromModel() {
  for (size_t i = 0; i < current_->memory.size(); ++i) {
    const kepo_matrix_t output = kepo_engine_get_mat(engine(), hidden_.hid_out_names[i].c_str());
    DROV_CALL(kepo_matrix_data_conver(utils_handle_, current_->memory[i], output));
  }
  return 0;
}

int YoloMMd::PreProcess(Inputs input, int32_t bs) {
  if (bs != 1) DROV_FAIL(DROV_FAILED, "ONLY support bs==1\n");
  ALG_CHECK_STATUS(bindPictures(input, bs));
  DROV_CALL(register_cameraid(input[0].pic_v2->image_info.camera_id));
  if (current_->frames.isAtStart()) DROV_CALL(clear_feature());
  DROV_CALL(feature_intoModel());
  current_->frames.advance(log_tag_);
  return 0;
}

int YoloMMd::PostProcess(Inputs input, Outputs output, int32_t bs) {
  DROV_CALL_TEXT(yolo_base_post(input, output, bs, current_->frames.isWarm(), false),
                 "yolo_base_post_video(input, output, bs)");
  DROV_CALL_TEXT(feature_fromModel(), "feature_fromModel(cid_matchList[input[0].pic_v2->image_info.camera_id])");
  return 0;
}

}  // namespace yra::models
