#define ALG_LOG_TAG log_tag_
#include "models/src/base/AlgBase.h"

#include <sys/stat.h>

#include <utility>

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/node/commands.h"
#include "models/src/common/base_conver.h"
#include "models/src/common/base_io.h"
#include "models/src/common/base_mem.h"
#include "models/src/common/geometry.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"

namespace yra::models {

int AlgBase::Create(const std::string &alg_type, const std::string &node_name, drov_ox_model_t *model) {
  alg_type_ = alg_type;
  node_name_ = node_name;
  grv_model_ = model;
  DROV_CALL(parse_alg_param());
  return setUp();
}

int AlgBase::Forward(Inputs input, Outputs output, int32_t bs) {
  DROV_REQUIRE(input != NULL && output != NULL && bs > 0, "Forward has no input or output");
  DROV_CALL(PreProcess(input, bs));
  for (int32_t i = 0; i < bs; ++i) DROV_REQUIRE(output[i].output != NULL, "output record is null");
  DROV_CALL(KEPO_GRV_Engine_Run(grv_model_->hEngine));
  DROV_CALL(PostProcess(input, output, bs));
  DROV_CALL(BusinessLogic(input, output, bs));
  return 0;
}

int AlgBase::PreProcess(Inputs input, int32_t bs) {
  return bindPictures(input, bs);
}

int AlgBase::Control(uint32_t cmd, void *) {
  DROV_FAIL(0, "%s unsupport cmd(%d)\n", "Control", cmd);
}

int AlgBase::Destroy() {
  DROV_LOG_WARN("[%s]\n", "Destroy");
  if (!p_sys_mem_) return 0;
  drov_ox_model_t &model = *grv_model_;
  DROV_CALL(kepo_image_destroy(model.sync_image, model.batch_size));
  DROV_CALL(kepo_image_destroy(model.refer_image, model.batch_size));
  DROV_CALL(base_mem_alg_utils_destory(utils_handle_));
  utils_handle_ = nullptr;
  model.sync_image = model.refer_image = nullptr;
  model.input = nullptr;
  model.output = nullptr;
  void *const block = std::exchange(p_sys_mem_, nullptr);
  return DROV_LOGGED(base_mem_destroy(p_mem_handle_, block), "base_mem_destroy(p_mem_handle_, p_sys_mem_)");
}

void *AlgBase::get_kepo_handle() const {
  if (node_name_ == kJsonNode) return grv_model_->hJson;
  return grv_model_->hGraph;
}

int AlgBase::read(std::initializer_list<Parameter> table) const {
  return readParameters(log_tag_, get_kepo_handle(), node_name_.c_str(), table);
}

int AlgBase::readBlobsAndClasses() {
  return read({{"/param/bottom", &bottom_names_},
               {"/param/top", &top_names_},
               {"/param/classes/num", &class_num_},
               {"/param/classes/obj_type", &obj_type_},
               {"/param/classes/sub_type", &sub_type_}});
}

int AlgBase::needPictureInput() const {
  DROV_NEED(!grv_model_->preproc_names.empty(), "Preproc");
  return 0;
}

int AlgBase::needTypes() const {
  DROV_NEED(!bottom_names_.empty(), "/param/bottom");
  DROV_NEED(!obj_type_.empty(), "/param/classes/obj_type");
  DROV_NEED(!sub_type_.empty(), "/param/classes/sub_type");
  return 0;
}

bool AlgBase::hasTypes(int64_t classIndex) const {
  return classIndex >= 0 && static_cast<size_t>(classIndex) < std::min(obj_type_.size(), sub_type_.size());
}

int AlgBase::takeBlock(const Block &block) {
  constexpr uint64_t kReserve = 1024;  // also what the alignment of the block's start takes
  const uint32_t batch = grv_model_->batch_size;
  const int32_t rects = std::clamp<int32_t>(block.rects, 1, DROV_OD_MAX_DETECT_NUM);
  const auto layOut = [&](Arena arena, drov_ox_model_t &model, bool hasMemory) {
    model.sync_image = arena.take<kepo_image_t>(batch);
    if (block.backgrounds) model.refer_image = arena.take<kepo_image_t>(batch);
    model.input = arena.take<drov_ox_input_t>(batch);
    for (uint32_t i = 0; i < batch; ++i) {
      drov_ox_input_t input{};
      input.pic_v2 = arena.take<zqvis_pic_v2_tag>();
      if (block.backgrounds) input.pic_v2_bg = arena.take<zqvis_pic_v2_tag>();
      input.roi_rect = arena.take<zqyra_rect_tag>(rects);
      if (hasMemory) model.input[i] = input;
    }
    model.output = arena.take<drov_ox_output_entry_t>(batch);
    return arena.cursor();
  };
  drov_ox_model_t unused{};
  const uint64_t size = std::max(layOut(Arena(), unused, false) + kReserve, block.leastSize);
  p_sys_mem_ = create_mem_handle_and_malloc(&p_mem_handle_, alg_type_.c_str(), size);
  DROV_REQUIRE_TEXT(p_sys_mem_, "p_sys_mem_ != NULL", "create_mem_handle_and_malloc malloc fail!\n");
  const uint64_t end = layOut(Arena(p_sys_mem_), *grv_model_, true);
  DROV_CALL(base_mem_check(end, p_sys_mem_, alg_type_.c_str(), size));
  return 0;
}

int AlgBase::makeUtilsHandle(const char *name) {
  DROV_CALL(base_mem_alg_utils_create(&utils_handle_, p_mem_handle_, &grv_model_->grv_param->plat_config, name));
  return 0;
}

std::string AlgBase::sideFile(const char *name) const {
  std::string folder = grv_model_->grv_param->p_model_path;
  struct stat about {};
  if (stat(folder.c_str(), &about) == 0 && !S_ISDIR(about.st_mode)) folder.erase(folder.rfind('/') + 1);
  if (!folder.empty() && folder.back() != '/') folder += '/';
  return folder + name;
}

int AlgBase::bindImage(const drov_ox_input_t &input, const zqvis_pic_v2_tag *pic_v2, kepo_image_t *image) const {
  zqyra_pic_tag pic{};
  DROV_CALL(base_conver_picv2topicv1(&pic, pic_v2, 1));
  DROV_CALL(KEPO_Image_SmartCreate_FromZqyraPicImg(image, &pic, KEPO_BUFFER_F_READ_KEEP));
  DROV_CALL(kepo_image_roi_set(engine(), grv_model_->preproc_names[0].c_str(), image, input.roi_nr, input.roi_rect, 1));
  return 0;
}

int AlgBase::bindPictures(Inputs input, int32_t bs, const Padding *padding) {
  const drov_ox_model_t &model = *grv_model_;
  DROV_REQUIRE(static_cast<uint32_t>(bs) <= model.batch_size, "process num > engine batch error");
  for (int32_t i = 0; i < bs; ++i) {
    if (padding && input[i].roi_nr > 0 && input[i].roi_rect && input[i].pic_v2) {
      zqyra_rect_tag &rect = input[i].roi_rect[0];
      const zqyra_image_info_tag &info = input[i].pic_v2->image_info;
      DROV_LOG_INFO("ori rect[(%d,%d),(%d,%d)]\n", rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y);
      DROV_CALL(
          utils_pad_rect(padding->mode, &rect, &rect, info.width, info.height, padding->w_scale, padding->h_scale));
      DROV_LOG_INFO("pad rect[(%d,%d),(%d,%d)]\n", rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y);
    }
    ALG_CHECK_STATUS(bindImage(input[i], input[i].pic_v2, &model.sync_image[i]));
  }
  DROV_CALL(KEPO_GRV_Engine_SetInputImg(model.hEngine, model.input_names[0].c_str(), model.sync_image, bs));
  return 0;
}

int AlgBase::bindBackgrounds(Inputs input, int32_t bs) {
  const drov_ox_model_t &model = *grv_model_;
  for (int32_t i = 0; i < bs; ++i) ALG_CHECK_STATUS(bindImage(input[i], input[i].pic_v2_bg, &model.refer_image[i]));
  DROV_CALL(KEPO_GRV_Engine_SetInputImg(model.hEngine, model.input_names[1].c_str(), model.refer_image, bs));
  return 0;
}

int AlgBase::openInput(kepo_matrix_t matrix, int32_t bs) const {
  DROV_REQUIRE(bs <= sizeOf(matrix, 0) && static_cast<uint32_t>(bs) <= grv_model_->batch_size,
               "process num > engine batch error");
  DROV_CALL(KEPO_Matrix_SetActiveRange(matrix, 0, 0, bs));
  DROV_CALL(KEPO_Matrix_Write(matrix));
  return 0;
}

int AlgBase::fillInput(kepo_matrix_t matrix, int32_t entry, const void *bytes, uint64_t size) const {
  const int32_t index[KEPO_MATRIX_MAX_DIMS] = {entry};
  void *const place = KEPO_Matrix_Ptr2(matrix, index);
  DROV_CALL(ZQYRA_SDK_Utils_Mem_CopyExt(p_mem_handle_, bytes, place, size, ZQYRA_SDK_COPY_DIRECT_HTOH,
                                        ZQYRA_SDK_MEMORY_TYPE_HOST_CPU));
  return 0;
}

int AlgBase::placePicture(int32_t gridWidth, int32_t gridHeight, Placement &placement) const {
  uint32_t mode = 0;
  KEPO_Rect_t region{};
  const char *const node = grv_model_->preproc_names[0].c_str();
  DROV_CALL(KEPO_GRV_Node_Control(engine(), node, KEPO_GRV_NODE_PREPROC_GET_SCALE_MODE, &mode));
  DROV_CALL(KEPO_Image_GetROI(grv_model_->sync_image[0], &region));
  placement = Placement(region, mode, gridWidth, gridHeight);
  return 0;
}

std::optional<int> AlgBase::controlHeads(uint32_t cmd, void *prm) const {
  switch (cmd) {
    case KEPO_CMD_GET_MULTI_DET_NUM:
      DROV_REQUIRE(prm != NULL, "Control prm is null");
      *static_cast<int32_t *>(prm) = static_cast<int32_t>(bottom_names_.size());
      return 0;
    case KEPO_CMD_GET_MODEL_DET_PARAMS:
    case KEPO_CMD_SET_MODEL_THRESH:
      DROV_CALL(kepo_yolo_det_params_operator(engine(), &bottom_names_, cmd, prm));
      return 0;
    case KEPO_CMD_GET_OBJ_TYPE:
      DROV_REQUIRE(prm != NULL, "Control prm is null");
      std::copy(obj_type_.begin(), obj_type_.end(), static_cast<int32_t *>(prm));
      return 0;
    default:
      return std::nullopt;
  }
}

void AlgBase::showNames(const char *module) const {
  printBanner(module);
  printf(DROV_YELLOW("\tnode_name:%s\n"), node_name_.c_str());
  printf(DROV_YELLOW("\talg_name:%s\n"), alg_type_.c_str());
}

void AlgBase::showLists() const {
  printList("bold_type", obj_type_);
  printList("sub_type", sub_type_);
  printList("bottom_name", bottom_names_);
  printList("top_name", top_names_);
}

}  // namespace yra::models
