// A model file of any class, loaded through the model set. As in the tests of nodes, its network hands inputs on as
// outputs, so that a test chooses what the class gets to decode.
#pragma once

#include <fstream>
#include <list>

#include "models/include/drov_ox_model.h"
#include "platform/host/blob.h"
#include "tests/graph/support/model.h"
#include "tests/graph/support/model_run.h"
#include "tools/onnx.h"

using Ints = std::vector<int>;

inline Ints cornersOf(const zqyra_rect_tag &rect) {
  return {rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y};
}

inline std::string replaced(std::string text, const std::string &from, const std::string &to) {
  const size_t at = text.find(from);
  EXPECT_NE(at, std::string::npos) << from;
  return text.replace(at, from.size(), to);
}

class WrappedModel : public ModelRun {
 protected:
  static inline const Port kPicture{"input", "seen", 3, 32, 32};

  WrappedModel() {
    param_.plat_config.platform_type = PLATFORM_TYPE;
    param_.max_obj_num = 10;
    param_.batch_size = 2;
    snprintf(param_.p_model_path, sizeof param_.p_model_path, "%s", path_.c_str());
  }
  void TearDown() override {
    unload();
    for (const std::string &file : files_) remove(file.c_str());
    ModelRun::TearDown();
  }

  // A YOLOv8 node over a head of 4 x 4 cells with two classes, whose thresholds are 0.5 and 0.6.
  static Node yolo(const std::string &name = "boxes", const std::string &head = "head") {
    return node("Yolo", name, {head}, {name},
                R"("yolo_type": "v8", "nms": 1.0, "activate_type": "default", "multi_objects": 0, "batch_group_size": 1,
                   "max_object_num": 20, "anchors": {"num": 1, "boxes": [[3.0, 4.0]]},
                   "classes": {"num": 2, "activation_thresh": [0.5, 0.6], "nms_thresh": [0.9, 0.9]})");
  }
  // A square that reaches so many cells, of 8 pixels, from the centre of one.
  static void put(const yra::MatrixView<float> &head, int image, int row, int col, int classId, float reach = 1,
                  float logit = 2) {
    for (int side = 0; side < 4; ++side) *head.at(image, side, row, col) = reach;
    *head.at(image, 4 + classId, row, col) = logit;
  }
  // A network whose "hid_out" is its "hid_in" plus 1.
  static Node counter() {
    yra::onnx::Writer writer;
    writer.output(writer.mix(writer.input({"hid_in", {1, 1, 1, 1}}), {{1}}, {1}), {"hid_out", {1, 1, 1, 1}});
    nvt_host::Blob blob;
    blob.kind = nvt_host::BlobNetwork::Onnx;
    blob.maxBatch = 2;
    blob.inputTensors.emplace_back("hid_in", NVT_PIXEL_FLOAT32, 1, 1, 1);
    blob.outputTensors.emplace_back("hid_out", NVT_PIXEL_FLOAT32, 1, 1, 1, "hid_out");
    blob.description = writer.file();
    Node made =
        node("Inference", "counter", {"hid_in"}, {"hid_out"},
             R"("cnn_engine": "npu", "batchsize": 2, "map_input_name": ["hid_in"], "map_output_name": ["hid_out"])");
    made.network = nvt_host::writeBlob(blob);
    return made;
  }

  void write(const std::vector<Node> &nodes, const std::string &type, const std::string &parameters) {
    std::vector<KEPO::GRV::ModelNetwork> networks;
    std::string description = "[";
    for (const Node &each : nodes) {
      description += each.json + ",\n";
      if (!each.network.empty()) networks.push_back({each.name, each.network});
    }
    description +=
        R"({"name": "drov_ox", "type": "Constants", "param": {"version": "1.0.0.0000001",
            "top": ["out"], "alg_type": ")" +
        type + "\", " + parameters + "}}]";
    files_.push_back(
        writeModel("wrapped.grv",
                   KEPO::GRV::layOutModel(
                       networks, R"({"version_cfg_file": "1.48.0", "version_engines": ["npu:1.0.0"]})", description)));
  }
  int load(const std::vector<Node> &nodes, const std::string &type, const std::string &parameters) {
    unload();
    write(nodes, type, parameters);
    const int status = drov_ox_model_create(&model_, path_.c_str(), kModelKey.c_str(), &param_);
    engine_ = model_.hEngine;
    return status;
  }
  void unload() {
    EXPECT_TRUE(!model_.alg || drov_ox_model_destroy(&model_) == 0);
    engine_ = nullptr;
  }
  void writeBeside(const std::string &name, const std::string &content) {
    std::ofstream(files_.emplace_back(testing::TempDir() + name), std::ios::binary) << content;
  }

  // An RGB picture whose left half has one brightness and whose right half another.
  zqvis_pic_v2_tag rgb(uint32_t width, uint32_t height, uint8_t left = 0, uint8_t right = 0) {
    std::vector<uint8_t> &pixels = pixels_.emplace_back(3 * width * height);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = i / 3 % width < width / 2 ? left : right;
    zqvis_pic_v2_tag made{};
    made.image_info = {width, height, 3 * width, 3, ZQYRA_COLORSPACE_RGB24, 0, 0, 0, 0, 0};
    made.buffer_addr1[0] = pixels.data();
    return made;
  }
  void setRegion(int entry, zqyra_rect_tag rect) {
    model_.input[entry].roi_rect[0] = rect;
    model_.input[entry].roi_nr = 1;
  }
  template <class Record>
  int forward(const char *kind, Record *records, int bs = 1) {
    for (int i = 0; i < bs; ++i) {
      snprintf(model_.output[i].name, sizeof model_.output[i].name, "%s", kind);
      model_.output[i].output = &records[i];
    }
    return drov_ox_model_forward(model_.alg, model_.input, model_.output, bs);
  }
  bool logged(const std::string &text) { return log_.take().find(text) != std::string::npos; }

  const std::string path_ = testing::TempDir() + "wrapped.grv";
  drov_ox_param_t param_{};
  drov_ox_model_t model_{};

 private:
  std::list<std::vector<uint8_t>> pixels_;
  std::vector<std::string> files_;
};
