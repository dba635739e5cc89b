// What a network tells of its inputs and outputs, and the formats in which it takes and gives them.
#include <gtest/gtest.h>

#include "platform/host/device_memory.h"
#include "platform/host/nvt_host.h"
#include "platform/novatek/npu_net.h"
#include "tests/support/model_blob.h"
#include "tests/support/platform.h"

namespace {

using Numbers = std::vector<uint32_t>;

int open(NovaNpuNet &net, const ModelBlob &model) {
  const fyn_infer_cfg_t cfg{};
  return net.init(0, 0, 1, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg);
}

template <class T>
T *data(const NovaNpuNet &net, const char *name) {
  const uint64_t address = net->get_input_data(name, 0);
  return reinterpret_cast<T *>(address ? address : net->get_output_data(name, 0));
}

void flush(const void *address, uint32_t size) {
  EXPECT_EQ(IT_SDK_memFlush(1, const_cast<void *>(address), size), 0);
}

TEST(NpuBlobs, TellsShapesTypesAndSizes) {
  const Platform platform;
  nvt_host::Blob blob = lineNetwork();
  blob.inputTensors = {{"1_pic_Y", NVT_PIXEL_NV12, 3, 1080, 1920},
                       {"1_gray_Y", NVT_PIXEL_Y8, 1, 10, 30},
                       {"tensor", nvt_host::fixedPoint(8, 4), 3, 224, 224},
                       {"lstm_indicator", NVT_PIXEL_FLOAT32, 1, 1, 1}};
  blob.outputTensors = {{"conv_out", nvt_host::fixedPoint(16, 2), 2, 1, 2}, {"tensor", NVT_PIXEL_FLOAT32, 7, 1, 1}};
  const ModelBlob model(blob);
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);

  std::vector<std::string> names;
  net->get_input_name(names);
  EXPECT_EQ(names, (std::vector<std::string>{"pic", "gray", "tensor"}));
  net->get_output_name(names);
  EXPECT_EQ(names, (std::vector<std::string>{"conv_out", "tensor"}));

  const struct {
    const char *name;
    Numbers shape;
    uint32_t dtype;
    int32_t fractionBits;
  } blobs[] = {
      {"pic", {1, 1, 1080, 1920}, 4, 32}, {"gray", {1, 1, 10, 30}, 4, 0}, {"lstm_indicator", {1, 1, 1, 1}, 0, 0},
      {"conv_out", {1, 2, 1, 2}, 0, 0},   {"tensor", {1, 7, 1, 1}, 0, 0},  // the output hides the input of this name
  };
  for (const auto &expected : blobs) {
    Numbers shape, stride;
    uint32_t layout = 9, dtype = 9;
    int32_t fractionBits = 9;
    EXPECT_EQ(net->get_blob_shape(expected.name, shape), 0);
    EXPECT_EQ(net->get_blob_stride(expected.name, stride), 0);
    EXPECT_EQ(net->get_blob_layout(expected.name, &layout), 0);
    EXPECT_EQ(net->get_blob_dtype(expected.name, &dtype), 0);
    EXPECT_EQ(net->get_blob_qvalue(expected.name, &fractionBits), 0);
    EXPECT_EQ(shape, expected.shape) << expected.name;
    EXPECT_EQ(stride, expected.shape) << expected.name;
    EXPECT_EQ(layout, 0u) << expected.name;
    EXPECT_EQ(dtype, expected.dtype) << expected.name;
    EXPECT_EQ(fractionBits, expected.fractionBits) << expected.name;
  }
  for (const auto &[name, colorSpace] : {std::pair("pic", 12u), std::pair("gray", 3u), std::pair("tensor", 190u)}) {
    uint32_t told = 0;
    EXPECT_EQ(net->get_blob_cs(name, &told), 0);
    EXPECT_EQ(told, colorSpace) << name;
  }

  const uint32_t sizes = 3110400 + 320 + 602112 + 64 + 64 + 64;  // each a multiple of 64
  const uint32_t others = model.size() + 64 + 6 * 40 + 2 * 4096;
  uint32_t size = 0;
  EXPECT_EQ(net->get_meminfo(&size, 1), 0);
  EXPECT_EQ(size, sizes + others);
}

TEST(NpuBlobs, NamesLoseTheirPrefixAndSuffix) {
  const Platform platform;
  const struct {
    const char *vendor, *user;
  } cases[] = {{"1_data_Y", "data"}, {"data_Y", "data_Y"}, {"x__Y", ""}, {"conv_out", "conv_out"}, {"_Yab", "Y"}};
  for (const auto &[vendor, user] : cases) {
    nvt_host::Blob blob = lineNetwork();
    blob.outputTensors[0] = {vendor, NVT_PIXEL_FLOAT32, 2, 1, 2};
    const ModelBlob model(blob);
    NovaNpuNet net;
    ASSERT_EQ(open(net, model), 0);
    std::vector<std::string> names;
    net->get_output_name(names);
    EXPECT_EQ(names, std::vector<std::string>{user}) << vendor;
  }
}

TEST(NpuBlobs, UnknownNamesAndFormatsAreRefused) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  Numbers shape{5};
  uint32_t number = 5;
  int32_t fractionBits = 5;
  EXPECT_EQ(net->get_blob_shape("none", shape), -1);
  EXPECT_EQ(net->get_blob_layout("none", &number), -1);
  EXPECT_EQ(net->get_blob_dtype("none", &number), -1);
  EXPECT_EQ(net->get_blob_cs("out", &number), -1);
  EXPECT_EQ(net->get_blob_qvalue("none", &fractionBits), -1);
  EXPECT_EQ(net->get_input_data("out", 0), 0u);
  EXPECT_EQ(net->get_output_data("data", 1), 0u);
  EXPECT_EQ(net->fill_input_data(), -1);
  EXPECT_EQ(shape, Numbers{5});
  EXPECT_EQ(number, 5u);
  EXPECT_EQ(fractionBits, 5);

  for (const uint32_t format : {0xA20C0000u, 0u}) {
    nvt_host::Blob blob = lineNetwork();
    blob.inputTensors.push_back({"odd", format, 1, 1, 2});
    const ModelBlob odd(blob);
    EXPECT_NE(open(net, odd), 0);
  }
  nvt_host::Blob large = lineNetwork(64);
  large.inputTensors[0] = {"huge", NVT_PIXEL_FLOAT32, 1024, 1024, 1024};
  const ModelBlob huge(large);
  EXPECT_NE(open(net, huge), 0);
}

TEST(NpuBlobs, RunsUseTheMemoryOfACaller) {
  const Platform platform;
  const ModelBlob model(lineNetwork());
  nvt::Block input;
  ASSERT_EQ(input.allocate(64, "input"), 0);
  const nvt_host::Usage before = nvt_host::usage();
  {
    NovaNpuNet net;
    ASSERT_EQ(open(net, model), 0);
    EXPECT_EQ(net->set_input_data("data", input.memory().virt, 0), -1);
    EXPECT_EQ(net->set_input_data("none", input.memory().virt, input.memory().phys), -1);
    EXPECT_EQ(net->set_input_data("data", input.memory().virt, input.memory().phys), 0);
    static_cast<float *>(input.virt())[0] = 4;
    flush(input.virt(), 8);
    ASSERT_EQ(net->run_inference(1), 0);
    flush(data<float>(net, "out"), 16);
    EXPECT_EQ(data<float>(net, "out")[0], 9);
  }
  EXPECT_TRUE(nvt_host::usage() == before);
}

TEST(NpuBlobs, TransformsBetweenTheCpusFloatsAndTheNpusFixedPoint) {
  const Platform platform;
  nvt::Block floats, fixed;
  ASSERT_EQ(floats.allocate(8, "floats") + fixed.allocate(8, "fixed"), 0);
  const NovaNpuData floatData{0, floats.memory().virt, 8, 0, NVT_PIXEL_FLOAT32, 1, 0};
  const NovaNpuData fixedData{0, fixed.memory().virt, 8, 0, nvt_host::fixedPoint(32, 4), 2, 0};
  auto *const onCpu = static_cast<float *>(floats.virt());
  auto *const onNpu = reinterpret_cast<int32_t *>(nvt_host::deviceView(fixed.memory().phys, 8));
  const NovaNpuNet net;
  onCpu[0] = 1.5f;
  onCpu[1] = -2;
  ASSERT_EQ(net->transform(floatData, fixedData, 1), 0);
  EXPECT_EQ(onNpu[0], 24);
  EXPECT_EQ(onNpu[1], -32);

  onNpu[1] = 40;
  ASSERT_EQ(net->transform(fixedData, floatData, 0), 0);
  EXPECT_EQ(onCpu[1], 40 / 16.0f * 2);
  EXPECT_EQ(memcmp(nvt_host::deviceView(floats.memory().phys, 8), onCpu, 8), 0);
}

TEST(NpuBlobs, PicturesBecomeNumbers) {
  const Platform platform;
  nvt_host::Blob blob = lineNetwork();
  blob.description =
      "[net]\nwidth=2\nheight=2\nchannels=3\n"
      "[convolutional]\nfilters=3\nsize=1\nstride=1\npad=0\nactivation=linear\n";
  blob.weights = nvt_host::darknetWeights({0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1});  // leaves R, G, B as they are
  blob.inputTensors = {{"pic", NVT_PIXEL_NV12, 3, 2, 2}};
  blob.inputTensors[0].mean[0] = 100;
  blob.inputTensors[0].scale = 0.5f;
  blob.outputTensors = {{"rgb", NVT_PIXEL_FLOAT32, 3, 2, 2}};
  const ModelBlob model(blob);
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  const uint8_t picture[] = {100, 110, 120, 130, 128, 138};  // chroma: a little red
  memcpy(data<uint8_t>(net, "pic"), picture, sizeof picture);
  flush(data<uint8_t>(net, "pic"), sizeof picture);
  ASSERT_EQ(net->run_inference(1), 0);
  const float *const rgb = data<float>(net, "rgb");
  flush(rgb, 48);
  EXPECT_NEAR(rgb[0], (100 + 14.02 - 100) / 2, 1e-3);
  EXPECT_NEAR(rgb[3], (130 + 14.02 - 100) / 2, 1e-3);
  EXPECT_NEAR(rgb[4], (100 - 7.141) / 2, 1e-3);
  EXPECT_NEAR(rgb[11], 130 / 2.0, 1e-3);
}

// One field of an ONNX file: a text or a message, or a small number.
std::string field(int number, const std::string &content) {
  return std::string{static_cast<char>(number << 3 | 2), static_cast<char>(content.size())} + content;
}
std::string field(int number, int value) {
  return {static_cast<char>(number << 3), static_cast<char>(value)};
}

// Two inputs of 1 x 1 x 1 x 2 numbers and their difference.
std::string onnxDifference() {
  const auto tensor = [](const char *name) {
    std::string shape;
    for (const int size : {1, 1, 1, 2}) shape += field(1, field(1, size));
    return field(1, name) + field(2, field(1, field(1, 1) + field(2, shape)));
  };
  const std::string node = field(1, "a") + field(1, "b") + field(2, "c") + field(4, "Sub");
  const std::string graph =
      field(1, node) + field(2, "g") + field(11, tensor("a")) + field(11, tensor("b")) + field(12, tensor("c"));
  return field(1, 7) + field(7, graph) + field(8, field(2, 11));
}

TEST(NpuBlobs, OnnxNetworksTakeTheirInputsByName) {
  const Platform platform;
  nvt_host::Blob blob;
  blob.kind = nvt_host::BlobNetwork::Onnx;
  blob.description = onnxDifference();
  blob.inputTensors = {{"second", NVT_PIXEL_FLOAT32, 1, 1, 2, "b"}, {"a", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  blob.outputTensors = {{"c", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  const ModelBlob model(blob);
  NovaNpuNet net;
  ASSERT_EQ(open(net, model), 0);
  data<float>(net, "a")[1] = 5;
  data<float>(net, "second")[1] = 3;
  flush(data<float>(net, "a"), 8);
  flush(data<float>(net, "second"), 8);
  ASSERT_EQ(net->run_inference(1), 0);
  flush(data<float>(net, "c"), 8);
  EXPECT_EQ(data<float>(net, "c")[1], 2);
}

}  // namespace
