// What stands between an ONNX file and a container: wrapping it, and the packer's refusals.
#include <gtest/gtest.h>

#include "tools/network_check.h"
#include "tools/onnx.h"
#include "tools/onnx_blob.h"

namespace {

using namespace yra;

// Its outputs have four, three and two dimensions.
std::string threeOutputs(const onnx::Shape &input, const std::string &operation = "Relu") {
  // The mix turns three channels into two. With a picture of 4 x 6, "maps" is pooled to 2 x 2 x 3,
  // "/model/rows" becomes 2 x 24, and "list" 48. In both reshapes 0 keeps the batch, and -1 takes
  // whatever is left.
  onnx::Writer net;
  const auto mixed = net.mix(net.node(operation, {net.input({"images", input})}), {{1, 2, 3}, {4, 5, 6}}, {0, 0});
  net.output(net.pool("MaxPool", mixed, 2, 2), {"maps", {}});
  net.output(net.reshape(mixed, {0, 2, -1}), {"/model/rows", {}});
  net.output(net.reshape(mixed, {0, -1}), {"list", {}});
  return net.file();
}

// Puts names, sizes and order into one string, so that a single comparison covers them all.
std::string described(const std::vector<nvt_host::BlobTensor> &tensors) {
  std::ostringstream text;
  for (const auto &each : tensors)
    text << each.name << ' ' << each.channels << 'x' << each.height << 'x' << each.width << ';';
  return text.str();
}

TEST(WrapOnnx, ReadsNamesAndShapesFromTheNetwork) {
  // A batch of 2 is kept, while one that is left open, -1, is taken as 1. The shapes come out the
  // same for each, since the batch is no part of them.
  for (const int64_t batch : {1, 2, -1}) {
    nvt_host::Blob blob;
    ASSERT_EQ(onnx::wrap(threeOutputs({batch, 3, 4, 6}), 0, blob), "");
    EXPECT_EQ(blob.batch, batch == 2 ? 2u : 1u);
    EXPECT_EQ(described(blob.inputTensors), "images 3x4x6;");
    // Sizes are filled up with ones from behind: rows of 2 x 24 get the width 1, and the flat list
    // of 48 gets the height 1 as well.
    EXPECT_EQ(described(blob.outputTensors), "maps 2x2x3;/model/rows 2x24x1;list 48x1x1;");
  }
}

TEST(WrapOnnx, SaysInOneLineWhatItCannotUse) {
  const std::string good = threeOutputs({1, 3, 4, 6});
  // Each case spoils one thing. A batch of 2 passes in the test above, where maxBatch is 0, but
  // not together with a maxBatch of 4. The unknown operation is listed twice, because the message
  // has to hold both the general reason and the operation's name.
  const struct {
    std::string file;
    uint32_t maxBatch;
    const char *reason;
  } cases[] = {
      {"[net]\nwidth=4\n", 0, "no ONNX file"},
      {good.substr(0, good.size() / 2), 0, "no ONNX file"},
      {threeOutputs({1, 3, -1, -1}), 0, "images has no fixed size"},
      {threeOutputs({1, 3, 1 << 20, 1 << 20}), 0, "images is too large"},
      {threeOutputs({2, 3, 4, 6}), 4, "exported for one image"},
      {threeOutputs({1, 3, 4, 6}, "Levitate"), 0, "the stand-in cannot run this network: "},
      {threeOutputs({1, 3, 4, 6}, "Levitate"), 0, "Levitate"},
  };
  for (const auto &[file, maxBatch, reason] : cases) {
    nvt_host::Blob blob;
    const std::string fault = onnx::wrap(file, maxBatch, blob);
    EXPECT_NE(fault.find(reason), std::string::npos) << fault;
    EXPECT_EQ(fault.find('\n'), std::string::npos) << fault;
  }
}

TEST(WrapOnnx, ReadsDamagedFilesWithinTheirBounds) {
  const std::string good = threeOutputs({1, 3, 4, 6});
  // Each byte in turn is overwritten, and what the reader makes of it doesn't matter as long as it
  // returns. A file that is cut off before byte i must be refused, with the one exception below.
  for (size_t i = 0; i < good.size(); ++i) {
    std::string damaged = good;
    damaged[i] = '\xFF';
    onnx::readInterface(damaged);
    // The file ends with the version of its operations, which is not read.
    EXPECT_TRUE(i == good.size() - 4 || !onnx::readInterface(good.substr(0, i))) << i;
  }
}

TEST(Packer, NamesWhatDoesNotBelongTogether) {
  const std::string file = threeOutputs({1, 3, 4, 6});
  nvt_host::Blob blob;
  ASSERT_EQ(onnx::wrap(file, 0, blob), "");
  const std::string wrapped = nvt_host::writeBlob(blob);
  // Describes two nodes, "pre" and "net", of which only "net" runs a network, and asks what is
  // wrong with the networks given for them. The output "list" is always mapped, so a wrong second
  // name is found behind a good first one.
  const auto fault = [](const std::vector<KEPO::GRV::ModelNetwork> &networks, const std::string &input,
                        const std::string &output) {
    const KEPO::GRV::Description description(R"([7, {"name": "pre", "type": "Preproc"},
        {"name": "net", "type": "Inference", "param": {"map_input_name": [")" +
                                             input + R"("], "map_output_name": ["list", ")" + output + R"("]}}])");
    return faultOfNetworks(networks, description);
  };
  // In "in:images" the blob of the description stands before the colon and the network's own name
  // behind it. Without a colon one name serves as both.
  EXPECT_EQ(fault({{"net", wrapped}}, "in:images", "out:/model/rows"), "");
  // Names can be compared only for a wrapped network. Any other content passes, whatever the lists
  // ask for.
  EXPECT_EQ(fault({{"net", "a network of the chip"}}, "in:any", "out:any"), "");
  EXPECT_EQ(fault({{"pre", wrapped}}, "images", "maps"),
            "no Inference node is named \"pre\"; the description has: net");
  EXPECT_EQ(fault({}, "images", "maps"), "the Inference node \"net\" has no network");
  EXPECT_EQ(fault({{"net", file}}, "images", "maps"),
            "the network net is a bare ONNX file: wrap it with wrap_onnx first");
  EXPECT_EQ(fault({{"net", wrapped}}, "images", "maps:output0"),
            "the network net has no output \"output0\", which its node's map_output_name asks for; it has: maps, "
            "/model/rows, list");
  EXPECT_EQ(fault({{"net", wrapped}}, "in:data", "maps"),
            "the network net has no input \"data\", which its node's map_input_name asks for; it has: images");
}

}  // namespace
