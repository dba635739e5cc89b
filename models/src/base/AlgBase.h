// The base of all model classes. The model set calls Create once, Forward for each chunk of a batch, Control on
// request, and Destroy before it deletes the object, also after a Create that failed. All may throw when there is no
// memory.
#pragma once

#include <optional>

#include "models/include/drov_ox_model.h"
#include "models/src/common/kepo_param.h"
#include "models/src/common/placement.h"

namespace yra::models {

using Inputs = drov_ox_input_t *;
using Outputs = drov_ox_output_entry_t *;

template <class Record>
Record &recordOf(const drov_ox_output_entry_t &entry) {
  return *static_cast<Record *>(entry.output);
}

// How the region of interest grows before it is cut out; see utils_pad_rect.
struct Padding {
  int32_t mode = 0;
  float w_scale = 0, h_scale = 0;
};

class AlgBase {
 public:
  virtual ~AlgBase() = default;
  AlgBase(const AlgBase &) = delete;
  AlgBase &operator=(const AlgBase &) = delete;

  int Create(const std::string &alg_type, const std::string &node_name, drov_ox_model_t *model);
  int Forward(Inputs input, Outputs output, int32_t bs);
  virtual int Control(uint32_t cmd, void *prm);
  virtual int Destroy();
  virtual int Show() const = 0;

  // What the parameters are read from.
  void *get_kepo_handle() const;

 protected:
  explicit AlgBase(const char *log_tag) : log_tag_(log_tag) {}

  // The two steps of Create. The second one calls takeBlock.
  virtual int parse_alg_param() = 0;
  virtual int setUp() = 0;
  // The steps of Forward around the engine's run. Without a PreProcess of its own, a class binds the pictures.
  virtual int PreProcess(Inputs input, int32_t bs);
  virtual int PostProcess(Inputs input, Outputs output, int32_t bs) = 0;
  virtual int BusinessLogic(Inputs, Outputs, int32_t) { return 0; }

  // ---- For Create

  int read(std::initializer_list<Parameter> table) const;
  // Bottoms, tops, the number of classes and their two lists of types.
  int readBlobsAndClasses();
  int needPictureInput() const;
  int needTypes() const;

  struct Block {
    int32_t rects = 100;       // of each input
    bool backgrounds = false;  // a second picture and image for each input
    uint64_t leastSize = 0;
  };
  // Takes the object's memory, and lays the model's images, inputs and output entries into it.
  int takeBlock(const Block &block);
  int makeUtilsHandle(const char *name);
  // The path of a file beside the model.
  std::string sideFile(const char *name) const;

  // ---- For Forward

  // Makes the pictures, with their regions of interest, the engine's first input; the backgrounds its second.
  int bindPictures(Inputs input, int32_t bs, const Padding *padding = nullptr);
  int bindBackgrounds(Inputs input, int32_t bs);
  // Copies so many bytes into an entry of a plain input that has been opened for writing.
  int openInput(kepo_matrix_t matrix, int32_t bs) const;
  int fillInput(kepo_matrix_t matrix, int32_t entry, const void *bytes, uint64_t size) const;
  // Of the first picture of the last run.
  int placePicture(int32_t gridWidth, int32_t gridHeight, Placement &placement) const;
  bool hasTypes(int64_t classIndex) const;

  // ---- For Control and Show

  // The commands about detection heads and object types; empty for all others.
  std::optional<int> controlHeads(uint32_t cmd, void *prm) const;
  void showNames(const char *module) const;
  void showLists() const;

  kepo_engine_t engine() const { return grv_model_->hEngine; }

  zqyra_utils_mem_hndl_s *p_mem_handle_ = nullptr;
  void *p_sys_mem_ = nullptr;
  void *utils_handle_ = nullptr;
  std::string node_name_, alg_type_;
  Names bottom_names_, top_names_;
  std::vector<int32_t> obj_type_;  // of each class; a negative type drops it
  int32_t class_num_ = 0;
  std::vector<int32_t> sub_type_;
  drov_ox_model_t *grv_model_ = nullptr;
  const char *const log_tag_;

 private:
  int bindImage(const drov_ox_input_t &input, const zqvis_pic_v2_tag *pic_v2, kepo_image_t *image) const;
};

}  // namespace yra::models
