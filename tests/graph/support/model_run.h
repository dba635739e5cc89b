// Small model files for tests of nodes, run through the plain functions. Their networks hand each input on as an
// output, so that a test chooses what the nodes behind them get, and sees what those in front have written.
//
// The last run of every test is made once more at its end, and must allocate nothing then.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "algutils/include/kepo_owner.h"
#include "graph/include/inner/node/commands.h"
#include "graph/include/kepo_grv.h"
#include "platform/novatek/novatek_api.h"
#include "sdk/core/env.h"
#include "tests/graph/support/node_bench.h"

class ModelRun : public testing::Test {
 public:
  using Names = std::vector<std::string>;

  // An input of a network, and the output that repeats it. Both are named by their blobs.
  struct Port {
    std::string in, out;
    uint32_t channels, height, width;
    uint32_t format = NVT_PIXEL_FLOAT32;
  };
  struct Node {
    std::string name, json;
    std::string network;  // of an inference node
  };

  static Node node(const std::string &type, const std::string &name, const Names &bottom, const Names &top,
                   const std::string &param = "");
  static Node network(const std::string &name, const std::vector<Port> &ports, uint32_t batch = 2);
  // From the blob "picture" to the blob "input".
  static Node preproc(int width, int height, int scaleMode, const std::string &colorSpace = "rgbp");
  // An output that the test fills, through fill(blob).
  static Port given(const std::string &blob, uint32_t channels, uint32_t height = 1, uint32_t width = 1) {
    return {blob + "_in", blob, channels, height, width};
  }

 protected:
  ModelRun();
  void TearDown() override;

  // Ends the model before, and answers as the creation of graph and engine does.
  int32_t open(const std::vector<Node> &nodes);
  int32_t run();
  // What the nodes print of their parameters at the first run of a model. The functions open it and fill its inputs.
  template <class Open, class Fill>
  std::string printed(Open openModel, Fill fillInputs) {
    yra::env::set("ZQGRV_NODE_PRINT_PARAMS_SWITCH", "1");
    EXPECT_EQ(openModel(), 0);
    yra::env::unset("ZQGRV_NODE_PRINT_PARAMS_SWITCH");
    fillInputs();
    testing::internal::CaptureStdout();
    EXPECT_EQ(run(), 0);
    return testing::internal::GetCapturedStdout();
  }
  template <class T>
  int32_t control(const char *node, uint32_t command, T param) {
    ran_ = false;
    return KEPO_GRV_Node_Control(engine_, node, command, &param);
  }

  // The active entries of an input of the engine, for writing: so many, all with one value.
  yra::MatrixView<float> input(const std::string &blob, int batch, float value = 0);
  yra::MatrixView<float> fill(const std::string &blob, int batch, float value = 0) {
    return input(blob + "_in", batch, value);
  }
  // As many entries as the numbers make.
  void assign(const std::string &blob, const Numbers &numbers);

  // An NV12 picture of mid grey, which lives as long as the test.
  kepo_image_t picture(int width, int height, std::optional<KEPO_Rect_t> region = {});
  void setPictures(std::vector<kepo_image_t> pictures);

  kepo_matrix_t result(const std::string &blob, uint32_t type = NetResultTensor);
  Numbers numbers(const std::string &blob) { return numbersOf(result(blob)); }
  template <class Row>
  std::vector<Row> rows(const std::string &blob, uint32_t type) {
    const auto view = yra::readView<uint8_t>(result(blob, type), yra::Extent::active);
    std::vector<Row> all;
    for (int i = 0; i < view.rows(); ++i) all.push_back(yra::load<Row>(view.row(i)));
    return all;
  }

  // Whether a call has answered -1, and the log since the last look has this text.
  testing::AssertionResult refused(int32_t status, const std::string &text);

  DataTypes services_;
  AlgLogCapture log_;
  kepo_engine_t engine_ = nullptr;

 private:
  void close();

  const nvt_host::Usage idle_ = nvt_host::usage();
  kepo_ctx_t context_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  std::vector<yra::OwnedImage> pictures_;
  bool ran_ = false;
};

testing::AssertionResult near(const Numbers &actual, const Numbers &expected, float tolerance = 1e-5f);
