// Networks as users run them: through the plain functions, on the stand-in's NPU.
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "algutils/include/fyn_inference.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"
#include "tests/support/model_blob.h"

namespace {

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;
using Numbers = std::vector<float>;

// The name "lines" set here comes back in the message "lines net->init failed" that
// RefusesWhatItCannotOpen looks for, so the two have to change together.
kepo_grv_platform_config_t platformConfig() {
  kepo_grv_platform_config_t config{};
  config.struct_size = sizeof config;
  strcpy(config.engine_graph_name, "lines");
  return config;
}

// The default batch of 4 is passed for models built for one image as well, since open() never
// gives another. The engine gets the address of cfg, so a test has to finish its changes to cfg
// before this call.
fyn::IInference *create(const ModelBlob &model, const fyn_infer_cfg_t &cfg, uint32_t batch = 4) {
  return FYN_CreateInferEngine_u64("npu", 0, 0, batch, 0, 0, nullptr, model.data(), model.size(), 0, nullptr, &cfg);
}

// Image i of a batch gets i, i + 0.5 and the offset on both.
int fill(kepo_matrix_t input, int batch, float offset) {
  // The matrix is written through a view rather than a bare pointer, and a matrix that gives no
  // view ends in -1, which the tests assert against.
  const auto view = yra::writeView<float>(input);
  if (!view) return -1;
  for (int i = 0; i < batch; ++i) {
    *view.at(i, 0, 0, 0) = offset + i;
    *view.at(i, 0, 0, 1) = offset + i + 0.5f;
  }
  return 0;
}

// What the line network makes of it: 2 x + 1 and -x.
Numbers expected(int batch, float offset) {
  // The order is image, then channel, then the two columns, just as read() collects them, so whole
  // vectors can be compared. For one image with offset 5, a = 5 and b = 5.5 give 11, 12, -5, -5.5.
  Numbers numbers;
  for (int i = 0; i < batch; ++i) {
    const float a = offset + i, b = a + 0.5f;
    for (const float number : {2 * a + 1, 2 * b + 1, -a, -b}) numbers.push_back(number);
  }
  return numbers;
}

// The active images.
Numbers read(kepo_matrix_t output) {
  Numbers numbers;
  // With the active extent, size(0) is the number of images that the last run left active, not the
  // capacity of the matrix. Comparing with expected() therefore checks the batch size too: three
  // images must give 12 numbers. Without a view the result stays empty, which no expected batch
  // equals.
  const auto view = yra::readView<float>(output, yra::Extent::active);
  if (!view) return numbers;
  for (int n = 0; n < view.size(0); ++n) {
    // Two neighbouring floats are copied for each channel, and at() finds every channel anew, so
    // gaps between channels or images do no harm. The 2 is the width of the line network's output.
    for (int c = 0; c < view.size(1); ++c) numbers.insert(numbers.end(), view.at(n, c, 0, 0), view.at(n, c, 0, 0) + 2);
  }
  return numbers;
}

// Owns the utility handle for the whole test and at most one engine at a time. A test changes cfg_
// first, then calls open() or create(), then uses input_ and output_, which come from the engine
// and are not destroyed here.
class Engine : public testing::Test {
 protected:
  Engine() {
    zqyra_alg_utils_create_param_tag param{};
    param.platform_config = &platform_;
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&utils_, &param), 0);
    // Both param and cfg_ point to the member platform_ and not to a local, so the pointer kept in
    // cfg_ stays good for every engine that the test creates.
    cfg_.platform_config = &platform_;
    cfg_.algutils_handle = utils_;
  }
  // The engine goes first because its configuration carries the utility handle. Tests that
  // destroyed their engine themselves, or never got one, leave engine_ null, and that null is
  // passed on here.
  ~Engine() override {
    FYN_DestroyInferEngine(engine_);
    EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(utils_), 0);
  }

  // A failing ASSERT leaves only this function, not the test that called it. The model is a local
  // of the test and gone before the fixture destroys the engine, so destruction must not depend on
  // it.
  void open(const ModelBlob &model) {
    engine_ = create(model, cfg_);
    ASSERT_TRUE(engine_);
    input_ = FYN_GetInputMatrix(engine_, "data");
    output_ = FYN_GetOutputMatrix(engine_, "out");
    ASSERT_TRUE(input_ && output_);
  }

  // Declared first, so it is constructed before the other members and outlives them.
  const DataTypes services_;
  AlgLogCapture log_;
  const kepo_grv_platform_config_t platform_ = platformConfig();
  fyn_infer_cfg_t cfg_{};
  void *utils_ = nullptr;
  fyn::IInference *engine_ = nullptr;
  kepo_matrix_t input_ = nullptr;
  kepo_matrix_t output_ = nullptr;
};

// Every run reads what was written last and its results are seen, whatever batch was active before.
TEST_F(Engine, ComputesBatchesInTheNetworksOwnMatrices) {
  // The batches shrink, repeat and grow again, so a size left over from the run before would show.
  // The offset of 10 * run gives every run its own numbers: results of run 1 cannot pass for those
  // of run 2.
  const ModelBlob dynamic(lineNetwork(4)), fixed(lineNetwork());
  for (const auto &[model, batches] :
       {std::pair(&dynamic, std::vector<int>{4, 1, 1, 4, 3, 4}), std::pair(&fixed, std::vector<int>{1, 1})}) {
    open(*model);
    for (size_t run = 0; run < batches.size(); ++run) {
      SCOPED_TRACE(run);
      ASSERT_EQ(fill(input_, batches[run], 10 * run), 0);
      ASSERT_EQ(FYN_RunInference(engine_, batches[run]), 0);
      EXPECT_EQ(read(output_), expected(batches[run], 10 * run));
    }
    // The exchange leaves engine_ null, so neither the next round nor the destructor can destroy
    // this engine a second time.
    FYN_DestroyInferEngine(std::exchange(engine_, nullptr));
  }
}

// A reader may have narrowed the output and read it, so that its other images count as seen.
TEST_F(Engine, TheWholeBatchOfARunIsNew) {
  const ModelBlob model(lineNetwork(4));
  open(model);
  for (float offset : {0, 100}) {
    ASSERT_EQ(fill(input_, 4, offset), 0);
    ASSERT_EQ(FYN_RunInference(engine_, 4), 0);
    EXPECT_EQ(read(output_), expected(4, offset));
    // Dimension 0 is narrowed to fewer than the four images. The next round must read 16 numbers
    // again; a run that left the range alone would give fewer.
    EXPECT_EQ(KEPO_Matrix_SetActiveRange(output_, 0, 0, 1), 0);
  }
}

// Destroys its matrix at the end of the scope. Copying is deleted because two owners would destroy
// the same handle twice, and the conversion lets an object be passed wherever the plain functions
// take a handle.
class OwnMatrix {
 public:
  OwnMatrix(std::vector<int> sizes, uint32_t type, const int *steps = nullptr) {
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, sizes.size(), sizes.data(), steps, type, nullptr, nullptr, 0), 0);
  }
  ~OwnMatrix() { EXPECT_EQ(KEPO_Matrix_Destroy(matrix_), 0); }
  OwnMatrix(const OwnMatrix &) = delete;
  OwnMatrix &operator=(const OwnMatrix &) = delete;
  operator kepo_matrix_t() const { return matrix_; }

 private:
  kepo_matrix_t matrix_ = nullptr;
};

TEST_F(Engine, ConvertsFromAndToTheCallersMatrices) {
  const ModelBlob model(lineNetwork(4));
  open(model);
  // Only the number of images may differ from the network's: 8 for this input and 6 for the result
  // below, while the network takes 4.
  const OwnMatrix alike({4, 1, 1, 2}, KEPO_MATRIX_32F), larger({8, 1, 1, 2}, KEPO_MATRIX_32F);
  const OwnMatrix bytes({4, 1, 1, 2}, KEPO_MATRIX_8U), result({6, 2, 1, 2}, KEPO_MATRIX_32F);
  // This matrix stays set to the end of the test and is destroyed before the fixture's engine, so
  // destroying the engine must not touch it.
  ASSERT_EQ(FYN_SetOutputMatrix(engine_, "out", result), 0);
  EXPECT_EQ(FYN_GetOutputMatrix(engine_, "out"), result);

  // Without the casts the braces would form a list of OwnMatrix copies, which the deleted copy
  // constructor forbids.
  for (kepo_matrix_t const matrix : {kepo_matrix_t(alike), kepo_matrix_t(larger)}) {
    ASSERT_EQ(FYN_SetInputMatrix(engine_, "data", matrix), 0);
    EXPECT_EQ(FYN_GetInputMatrix(engine_, "data"), matrix);
    // The batch serves as the offset too, so each round expects different numbers. The result has
    // room for six images, yet read() must find just as many as were run.
    for (const int batch : {4, 1, 3}) {
      ASSERT_EQ(fill(matrix, batch, batch), 0);
      ASSERT_EQ(FYN_RunInference(engine_, batch), 0) << log_.take();
      EXPECT_EQ(read(result), expected(batch, batch));
    }
  }

  ASSERT_EQ(FYN_SetInputMatrix(engine_, "data", bytes), 0);
  const auto view = yra::writeView<uint8_t>(bytes);
  *view.at(0, 0, 0, 0) = 3;
  *view.at(0, 0, 0, 1) = 200;
  ASSERT_EQ(FYN_RunInference(engine_, 1), 0) << log_.take();
  // 2 * 3 + 1 = 7 and 2 * 200 + 1 = 401, then the negated values. 200 lies above 127, so bytes
  // taken as signed would come out as -56 and be noticed.
  EXPECT_EQ(read(result), (Numbers{7, 401, -3, -200}));

  // The engine's own matrix again.
  ASSERT_EQ(FYN_SetInputMatrix(engine_, "data", input_), 0);
  // The output is still the caller's, so the engine's own input now works together with a foreign
  // result.
  ASSERT_EQ(fill(input_, 1, 5), 0);
  ASSERT_EQ(FYN_RunInference(engine_, 1), 0);
  EXPECT_EQ(read(result), expected(1, 5));
}

TEST_F(Engine, RefusesMatricesThatDoNotFit) {
  const ModelBlob model(lineNetwork(4));
  // One has three columns where the network has two. The other holds the same eight elements as
  // the network's input but has two dimensions instead of four.
  const OwnMatrix wide({4, 1, 1, 3}, KEPO_MATRIX_32F), flat({4, 2}, KEPO_MATRIX_32F);
  // create() is used instead of open(), which would already ask for both matrices. So the first
  // refusal below comes before the input was asked for by name, and the later ones after it.
  engine_ = create(model, cfg_);
  ASSERT_TRUE(engine_);
  log_.take();
  EXPECT_EQ(FYN_SetInputMatrix(engine_, "data", wide), -1);
  EXPECT_NE(log_.take().find("???? : set_input_matrix failed!!!! input_matrix find name:data failed\n"),
            std::string::npos);
  ASSERT_TRUE(FYN_GetInputMatrix(engine_, "data"));
  for (kepo_matrix_t const matrix : {kepo_matrix_t(wide), kepo_matrix_t(flat), kepo_matrix_t(nullptr)}) {
    EXPECT_EQ(FYN_SetInputMatrix(engine_, "data", matrix), -1);
  }
  EXPECT_EQ(FYN_SetOutputMatrix(engine_, "out", wide), -1);
  // A full batch still runs, so the refused matrices have not replaced the engine's own.
  EXPECT_EQ(FYN_RunInference(engine_, 4), 0);
}

TEST_F(Engine, ABatchThatItCannotRunLeavesTheLastResults) {
  const ModelBlob model(lineNetwork(4));
  open(model);
  ASSERT_EQ(fill(input_, 4, 0), 0);
  // Four images are filled but only two are run, so the results to be kept are two images, eight
  // numbers.
  ASSERT_EQ(FYN_RunInference(engine_, 2), 0);
  // One more than the network's four, none, and a negative count.
  for (const int batch : {5, 0, -1}) {
    CaptureStdout();
    EXPECT_EQ(FYN_RunInference(engine_, batch), -1);
    EXPECT_NE(GetCapturedStdout().find("run_inference input num=" + std::to_string(batch)), std::string::npos);
    // Reading also checks that the refused batch did not change the active range, as five or no
    // images would give another length.
    EXPECT_EQ(read(output_), expected(2, 0)) << batch;
  }
}

TEST_F(Engine, AnInputAndAnOutputOfOneNameKeepTheirShapes) {
  nvt_host::Blob blob = lineNetwork();
  // The blob has to be renamed before the ModelBlob is built from it. The one name then stands for
  // an input with one channel and an output with two, and dimension 1 tells which of them was
  // found.
  strcpy(blob.outputTensors[0].name, "data");
  const ModelBlob model(blob);
  engine_ = create(model, cfg_);
  EXPECT_EQ(KEPO_Matrix_Size(FYN_GetInputMatrix(engine_, "data"), 1), 1);
  EXPECT_EQ(KEPO_Matrix_Size(FYN_GetOutputMatrix(engine_, "data"), 1), 2);
}

TEST_F(Engine, WithoutAUtilityHandleNothingIsConverted) {
  const ModelBlob model(lineNetwork());
  // This must come before open(), because the engine gets its configuration when it is created.
  cfg_.algutils_handle = nullptr;
  open(model);
  const OwnMatrix own({1, 1, 1, 2}, KEPO_MATRIX_32F);
  ASSERT_EQ(FYN_SetInputMatrix(engine_, "data", own), 0);
  log_.take();
  // The matrix has the element type and shape of the network's input and setting it succeeds. Only
  // the run needs the handle, so the missing handle is reported here.
  EXPECT_EQ(FYN_RunInference(engine_, 1), -1);
  EXPECT_NE(log_.take().find("algutils_handle is null, please fill the algutils_handle param\n"), std::string::npos);
}

TEST_F(Engine, KnowsItsBlobsByName) {
  const ModelBlob model(lineNetwork());
  open(model);
  EXPECT_EQ(FYN_GetInputMatrix(engine_, "data"), input_);
  log_.take();
  CaptureStdout();
  EXPECT_EQ(FYN_GetOutputMatrix(engine_, "data"), nullptr);
  // The names go to the standard output while the line that introduces them goes to the log, so
  // both are captured. The list holds the input's name as well as the output's.
  EXPECT_EQ(GetCapturedStdout(), "  data\n  out\n");
  EXPECT_NE(log_.take().find("data is not the output name, name list :\n"), std::string::npos);
  EXPECT_EQ(FYN_GetInputMatrix(engine_, nullptr), nullptr);
}

// Each round makes one call of the simulated NPU fail, one step later than the round before,
// during creation or during the run. The loop ends with the first round in which no call failed,
// because then every step has had its turn.
TEST_F(Engine, AFailingStepLeavesNothingBehindAndIsTold) {
  const ModelBlob model(lineNetwork(2));
  // Taken after the fixture created the utility handle, so whatever that uses belongs to the
  // baseline.
  const nvt_host::Usage before = nvt_host::usage();
  bool isOver = false;
  for (uint32_t step = 0; !isOver; ++step) {
    SCOPED_TRACE(step);
    // Ends the test if failures never stop being counted.
    ASSERT_LT(step, 200u);
    nvt_host::reset();
    // Even steps answer -7 and odd ones 7, so a check for negative answers alone would miss every
    // second failure.
    nvt_host::failCalls(nullptr, step, 1, step % 2 ? 7 : -7);
    engine_ = create(model, cfg_);
    // Both directions count: a failed creation must have given everything back, and an engine that
    // exists must hold something.
    EXPECT_EQ(nvt_host::usage() == before, !engine_);
    if (engine_) {
      input_ = FYN_GetInputMatrix(engine_, "data");
      output_ = FYN_GetOutputMatrix(engine_, "out");
      const bool hasRun = fill(input_, 2, step) == 0 && FYN_RunInference(engine_, 2) == 0;
      const Numbers result = hasRun ? read(output_) : Numbers();
      // A run may fail, leaving the result empty, but one that reports success must have the right
      // numbers.
      EXPECT_EQ(result, result.empty() ? result : expected(2, step));
      isOver = nvt_host::failedCalls() == 0;
      EXPECT_TRUE(!isOver || !result.empty());
    }
    // Clears the planned failure so that it cannot strike the destruction below. failedCalls() has
    // been read by then.
    nvt_host::reset();
    FYN_DestroyInferEngine(std::exchange(engine_, nullptr));
    EXPECT_TRUE(nvt_host::usage() == before);
  }
}

TEST_F(Engine, ARunAllocatesNothing) {
  const ModelBlob model(lineNetwork(4));
  open(model);
  const OwnMatrix bytes({4, 1, 1, 2}, KEPO_MATRIX_8U);
  ZQYRA_ALG_Log_SetModuleLevel("Vorpane", 0);
  for (kepo_matrix_t const input : {input_, kepo_matrix_t(bytes)}) {
    EXPECT_EQ(FYN_SetInputMatrix(engine_, "data", input), 0);
    EXPECT_EQ(KEPO_Matrix_Write(input), 0);
    // The first run with a new input is not counted, so it may still allocate what later runs use
    // again. The two inputs are the engine's own and one whose bytes need conversion.
    EXPECT_EQ(FYN_RunInference(engine_, 4), 0);
    // With the network's step failing, the second run ends in -1 and the count covers the engine's
    // own work only.
    nvt_host::failCalls("vendor_ai3_net_proc");  // the stand-in's own work does allocate
    const int before = allocationCount();
    EXPECT_EQ(FYN_RunInference(engine_, 4), -1);
    EXPECT_EQ(allocationCount(), before);
  }
  // Only EXPECTs stand above, so this line is reached even after a failed check. An ASSERT there
  // could leave the level at 0 for the tests that follow.
  ZQYRA_ALG_Log_SetModuleLevel("Vorpane", 3);
}

TEST_F(Engine, RefusesWhatItCannotOpen) {
  const ModelBlob model(lineNetwork()), garbage(std::string(400, 0));
  const auto refuses = [&](const char *text, const char *name, const ModelBlob &blob, uint64_t size,
                           const fyn_infer_cfg_t *cfg) {
    SCOPED_TRACE(text);
    log_.take();
    CaptureStdout();
    EXPECT_EQ(FYN_CreateInferEngine_u64(name, 0, 0, 1, 0, 0, nullptr, blob.data(), size, 0, nullptr, cfg), nullptr);
    // The messages are spread over standard output and log, so both are joined before the search.
    const std::string all = GetCapturedStdout() + log_.take();
    EXPECT_NE(all.find(text), std::string::npos) << all;
    EXPECT_NE(all.find("createInfernceEngine failed!!!!!!\n"), std::string::npos);
  };
  refuses("pInference is null~~~~~~~~~~~~~!!!\n", "zqcnn", model, model.size(), &cfg_);
  refuses("pInference is null~~~~~~~~~~~~~!!!\n", nullptr, model, model.size(), &cfg_);
  refuses("pInference is null~~~~~~~~~~~~~!!!\n", "npu", model, model.size(), nullptr);
  // 4294967296 is one more than 32 bits can hold. The blob is far smaller than this claimed size,
  // so the refusal has to come before the data is read.
  refuses("IInference: npu not support weights_size: 4294967296.\n", "npu", model, uint64_t{1} << 32, &cfg_);
  refuses("lines net->init failed\n", "npu", garbage, garbage.size(), &cfg_);
  fyn_infer_cfg_t unknownOutput = cfg_;
  unknownOutput.outputDatatype = 2;
  refuses("outputDatatype is 2 not support!\n", "npu", model, model.size(), &unknownOutput);
}

TEST_F(Engine, OffersWhatTheNpuCan) {
  const ModelBlob model(lineNetwork());
  open(model);
  NpuCaps caps;
  // Filled with ones beforehand, so that a zero in data_order shows that the call wrote it. size
  // starts at 1 below for the same reason.
  memset(&caps, 0xFF, sizeof caps);
  FYN_GetCaps(engine_, &caps);
  EXPECT_EQ(caps.data_order, 0u);

  uint64_t size64 = 0;
  uint32_t size = 1;
  EXPECT_EQ(FYN_get_meminfo_u64(engine_, &size64, FYN_MEMORY_DEVICE), -1);
  EXPECT_EQ(FYN_get_meminfo(engine_, &size, FYN_MEMORY_HOST), 0);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(FYN_get_meminfo(engine_, &size, FYN_MEMORY_DEVICE), 0);
  // The engine needs more device memory than the model alone takes up.
  EXPECT_GT(size, model.size());
  EXPECT_EQ(FYN_get_meminfo(engine_, nullptr, FYN_MEMORY_DEVICE), -1);

  const char record[64] = {};
  // All these calls are made once, in this order, while the list is built; the loop only compares
  // their answers.
  for (const int answer :
       {FYN_FillInputData(engine_, "data", record, 8), FYN_SetInputShape(engine_, "data", record, 1),
        FYN_SetBlobDim0Diff(engine_, "out"), FYN_Op5(engine_, "data", 0, 0), FYN_Op8(engine_, "data", 0),
        FYN_Op20(engine_, "data", &size, nullptr, 0, 0), FYN_Op20(engine_, "data", &size, record, 0, 0)}) {
    EXPECT_EQ(answer, -1);
  }
  EXPECT_EQ(FYN_Op9(engine_, 0, 0), 0);
  EXPECT_EQ(FYN_Op11(engine_, "data", 0, 0), nullptr);
  EXPECT_EQ(FYN_RunInference(nullptr, 1), -1);
}

}  // namespace
