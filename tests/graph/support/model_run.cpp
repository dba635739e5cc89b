/*
 * Builds a small model from node descriptions, writes it to a temporary file, and opens graph and
 * engine from that through the public functions. Tests then fill inputs, run the engine and read
 * results. run() sets ran_ when it succeeds, and the functions here that change an input clear it.
 * close() repeats the last run only while the flag is set, and expects the repetition to allocate
 * nothing. TearDown() finally checks that the platform's usage is back where it was before the
 * context was made.
 */
#include "tests/graph/support/model_run.h"

#include "platform/host/blob.h"
#include "platform/novatek/preprocess_op.h"
#include "tests/graph/support/allocations.h"
#include "tests/graph/support/model.h"
#include "tools/onnx.h"

namespace {

std::string listed(const ModelRun::Names &names) {
  std::string text;
  for (const std::string &name : names) text += (text.empty() ? "\"" : ", \"") + name + "\"";
  return "[" + text + "]";
}

}  // namespace

ModelRun::Node ModelRun::node(const std::string &type, const std::string &name, const Names &bottom, const Names &top,
                              const std::string &param) {
  return {name,
          R"({"type": ")" + type + R"(", "name": ")" + name + R"(", "bottom": )" + listed(bottom) + R"(, "top": )" +
              listed(top) + R"(, "param": {)" + param + "}}",
          ""};
}

// Wires each input straight to an output of the same shape. Blob names serve as the network's own
// names too, so both map lists repeat bottom and top. The shape has a batch of 1; the real one
// goes into maxBatch and "batchsize".
ModelRun::Node ModelRun::network(const std::string &name, const std::vector<Port> &ports, uint32_t batch) {
  yra::onnx::Writer writer;
  nvt_host::Blob blob;
  blob.kind = nvt_host::BlobNetwork::Onnx;
  blob.maxBatch = batch;
  Names bottom, top;
  for (const auto &[in, out, channels, height, width, format] : ports) {
    const yra::onnx::Shape shape{1, channels, height, width};
    writer.output(writer.input({in, shape}), {out, shape});
    blob.inputTensors.emplace_back(in.c_str(), format, channels, height, width);
    blob.outputTensors.emplace_back(out.c_str(), NVT_PIXEL_FLOAT32, channels, height, width, out.c_str());
    bottom.push_back(in);
    top.push_back(out);
  }
  blob.description = writer.file();
  Node made = node("Inference", name, bottom, top,
                   R"("cnn_engine": "npu", "batchsize": )" + std::to_string(batch) + R"(, "map_input_name": )" +
                       listed(bottom) + R"(, "map_output_name": )" + listed(top));
  made.network = nvt_host::writeBlob(blob);
  return made;
}

ModelRun::Node ModelRun::preproc(int width, int height, int scaleMode, const std::string &colorSpace) {
  return node("Preproc", "prepare", {"picture"}, {"input"},
              R"("csc_mode": "jpeg", "resize_mode": "billier", "fill_color": [0, 0, 0], "color_space": ")" +
                  colorSpace + R"(", "resize_width": )" + std::to_string(width) + R"(, "resize_height": )" +
                  std::to_string(height) + R"(, "fixed_scale": )" + std::to_string(scaleMode));
}

ModelRun::ModelRun() {
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  EXPECT_EQ(KEPO_GRV_Ctx_Create(&context_, &platform), 0);
}

// close() comes first because its repeated run may fail as well, and the log is printed for that
// too. Pictures and context must be released before the comparison with idle_, which was taken
// without them.
void ModelRun::TearDown() {
  close();
  if (HasFailure()) std::cout << log_.take();
  pictures_.clear();
  EXPECT_EQ(KEPO_GRV_Ctx_Destroy(context_), 0);
  EXPECT_EQ(Del_Op_ProcId(NVT_OP_RELEASE_ALL), 0);
  EXPECT_TRUE(nvt_host::usage() == idle_);
}

void ModelRun::close() {
  if (ran_) {
    const auto warm = allocations();
    const int32_t status = run();
    EXPECT_EQ(allocations(), warm);
    // Checked only now, so that a failure's message is not built between the two counts.
    EXPECT_EQ(status, 0);
  }
  EXPECT_TRUE(!engine_ || KEPO_GRV_Engine_Destroy(engine_) == 0);
  EXPECT_TRUE(!graph_ || KEPO_GRV_Graph_Destroy(graph_) == 0);
  engine_ = nullptr;
  graph_ = nullptr;
  // The repeated run has set ran_ again; left so, the next close() would run a null engine.
  ran_ = false;
}

int32_t ModelRun::open(const std::vector<Node> &nodes) {
  close();
  std::vector<KEPO::GRV::ModelNetwork> networks;
  std::string description;
  for (const Node &each : nodes) {
    // The opening bracket comes with the first node, so the list of nodes must not be empty.
    description += (description.empty() ? "[" : ",\n") + each.json;
    if (!each.network.empty()) networks.push_back({each.name, each.network});
  }
  // The process number keeps test processes that run at the same time from sharing one file.
  const std::string path =
      writeModel("nodes_" + std::to_string(getpid()) + ".grv",
                 KEPO::GRV::layOutModel(networks, R"({"version_cfg_file": "1.48.0", "version_engines": ["npu:1.0.0"]})",
                                        description + "]"));
  const int32_t status = KEPO_GRV_Graph_Create(&graph_, path.c_str(), kModelKey.c_str());
  remove(path.c_str());
  return status == 0 ? KEPO_GRV_Engine_Create(&engine_, graph_, context_) : status;
}

int32_t ModelRun::run() {
  const int32_t status = KEPO_GRV_Engine_Run(engine_);
  ran_ = status == 0;
  return status;
}

yra::MatrixView<float> ModelRun::input(const std::string &blob, int batch, float value) {
  ran_ = false;
  kepo_matrix_t matrix = nullptr;
  EXPECT_EQ(KEPO_GRV_Engine_GetInput(engine_, blob.c_str(), &matrix), 0) << blob;
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix, 0, 0, batch), 0) << blob;
  const auto view = yra::writeView<float>(matrix, yra::Extent::active);
  std::fill(view.data(), view.at(view.size(0)), value);
  return view;
}

void ModelRun::assign(const std::string &blob, const Numbers &numbers) {
  // This first fill() only serves to learn the size of an entry: a step of 12 bytes is 3 floats,
  // so 6 numbers make 2 entries, and the second fill() activates those.
  const size_t ofEntry = fill(blob, 1).step(0) / sizeof(float);
  ASSERT_EQ(numbers.size() % ofEntry, 0u) << blob;
  std::copy(numbers.begin(), numbers.end(), fill(blob, static_cast<int>(numbers.size() / ofEntry)).data());
}

kepo_image_t ModelRun::picture(int width, int height, std::optional<KEPO_Rect_t> region) {
  yra::OwnedImage &image = pictures_.emplace_back();
  EXPECT_EQ(KEPO_Image_Create(image.slot(), width, height, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0),
            0);
  const yra::ImageView view = yra::openImage(image, yra::Access::write);
  // Both NV12 planes have width bytes to a row, as U and V take turns in the second: an 8x4
  // picture has 4 rows of 8 and then 2 rows of 8.
  for (const yra::ImagePlane &plane : {view.planes[0], view.planes[1]}) {
    for (int y = 0; y < plane.rows; ++y) std::fill_n(plane.row(y), width, 128);
  }
  EXPECT_TRUE(!region || KEPO_Image_SetROI(image, &*region) == 0);
  return image;
}

void ModelRun::setPictures(std::vector<kepo_image_t> pictures) {
  ran_ = false;
  EXPECT_EQ(KEPO_GRV_Engine_SetInputImg(engine_, "picture", pictures.data(), pictures.size()), 0);
}

kepo_matrix_t ModelRun::result(const std::string &blob, uint32_t type) {
  // Starts as a value that differs from the types asked for, so a call that leaves it unwritten
  // fails the comparison.
  uint32_t told = UINT32_MAX;
  kepo_matrix_t matrix = nullptr;
  EXPECT_EQ(KEPO_GRV_Engine_GetResult(engine_, blob.c_str(), &told, &matrix), 0) << blob;
  EXPECT_EQ(told, type) << blob;
  return matrix;
}

testing::AssertionResult ModelRun::refused(int32_t status, const std::string &text) {
  const std::string lines = log_.take();
  if (status == -1 && lines.find(text) != std::string::npos) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "status " << status << ", wanted \"" << text << "\" in:\n" << lines;
}

testing::AssertionResult near(const Numbers &actual, const Numbers &expected, float tolerance) {
  const auto close = [=](float a, float b) { return std::abs(a - b) <= tolerance; };
  // Lists of different lengths are not near, and neither is a NaN to anything, since its
  // comparison is false. With a tolerance of 1e-5, 1.0 and 1.00002 count as different.
  if (std::equal(actual.begin(), actual.end(), expected.begin(), expected.end(), close)) {
    return testing::AssertionSuccess();
  }
  std::ostringstream text;
  for (const Numbers *const numbers : {&actual, &expected}) {
    text << (numbers == &actual ? "\n     got:" : "\nexpected:");
    for (const float number : *numbers) text << ' ' << number;
  }
  return testing::AssertionFailure() << text.str();
}
