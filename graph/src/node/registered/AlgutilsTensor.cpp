// The operations of an "Algutils" node on whole tensors: "softmax", "tile" and "weights_sum".
#include "graph/src/utils/log.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/node/registered/AlgutilsOperation.h"

namespace KEPO::GRV {

namespace {

// Makes the output, unless a node behind has brought its matrix.
int32_t makeOutputLikeInput(Share &share, NodeState &state, uint32_t type) {
  // The caller chooses the type: softmax asks for floats whatever its input is, while the weighted
  // sum takes the type of its first input.
  if (!share.output_blob[0]) share.output_blob[0] = state.mats(share).createLike(share.input_blob[0], type);
  GRV_CHECK_TEXT(share.output_blob[0], "s32Ret == 0");
  return KEPO_GRV_SOK;
}

// Gives the output as many active entries as the inputs have.
int32_t update_result(const Share &share) {
  // A negative batch means failure. Both Process steps that use this call it before computing, so
  // a failure here ends the run before the result is touched.
  const int32_t batch = get_bottom_batch(share);
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  GRV_CHECK_TEXT(setActiveBatch(share.output_blob[0], batch) == 0, "s32Ret == 0");
  return KEPO_GRV_SOK;
}

// The softmax runs over all dimensions from the axis on.
struct Softmax : algutils_handle_t {
  int32_t axis = 0;
};

int32_t SOFTMAX_Parse(Share &share, Softmax &handle) {
  return requireInt(share, "/axis", handle.axis);
}

int32_t SOFTMAX_Create(Share &share, Softmax &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  GRV_CHECK_TEXT(share.input_num == 1, "p_shared->input_num == 1");
  // Checked here and not in the parse, because it needs the input's number of dimensions. A
  // negative axis is refused and not counted from the end: with four dimensions, 0 to 3 are
  // allowed.
  GRV_CHECK_TEXT(handle.axis >= 0 && handle.axis < KEPO_Matrix_Ndims(share.input_blob[0]), "axis < ndim && axis >= 0");
  if (makeOutputLikeInput(share, handle, KEPO_MATRIX_32F) != KEPO_GRV_SOK) return -1;
  handle.reportMemory(share);
  return KEPO_GRV_SOK;
}

int32_t SOFTMAX_Process(Share &share, Softmax &handle) {
  if (update_result(share) != KEPO_GRV_SOK) return -1;
  const int status = ZQYRA_ALG_Utils_Approximate_SoftMax(share.utils_handle, share.input_blob, 1, share.output_blob,
                                                         handle.axis, ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF);
  if (status >= 0) return KEPO_GRV_SOK;
  ALG_LOG_ERR("ALG_Utils_Approximate_SoftMax failed %d!!!!!\n", status);
  return -1;
}

// Repeats the input along dimension 0. The output is a network's input, and the node makes its own input after it.
struct Tile : algutils_handle_t {
  // Looks at the outputs instead of the inputs, because TILE_Create works backwards and derives
  // the input's shape from the output's.
  bool waits(const Share &share) override {
    const auto missing = std::count(share.output_blob, share.output_blob + share.output_num, nullptr);
    ALG_LOG_INFO("AlgutilsNode output_blob Not NULL number %d\n", share.output_num - static_cast<int32_t>(missing));
    return missing > 0;
  }

  int32_t axis = 0;
  int32_t tiles = 0;
};

int32_t TILE_Parse(Share &share, Tile &handle) {
  return requireInt(share, "/axis", handle.axis) == KEPO_GRV_SOK ? requireInt(share, "/tiles", handle.tiles) : -1;
}

int32_t TILE_Create(Share &share, Tile &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  GRV_CHECK_TEXT(share.input_num == 1, "p_shared->input_num == 1");
  // Process lays whole copies of the input end to end, which repeats only the outermost dimension.
  GRV_CHECK_TEXT(handle.axis == 0, "(tile_Handle->axis == 0)");
  // Both Create and Process divide by tiles, so it must not be zero.
  GRV_CHECK_TEXT(handle.tiles > 0, "(tile_Handle->tiles > 0)");
  // An input that is already there is kept. Whether its type and size fit the output is checked in
  // Process.
  if (share.input_blob[0]) return KEPO_GRV_SOK;

  const kepo_matrix_t outMat = share.output_blob[0];
  GRV_CHECK(KEPO_Matrix_Is_Valid(outMat));
  const int32_t ndims = KEPO_Matrix_Ndims(outMat);
  int32_t sizes[KEPO_MATRIX_MAX_DIMS] = {};
  std::copy_n(KEPO_Matrix_Sizes(outMat), ndims, sizes);
  // With 3 tiles an output of 6 entries gives an input of 2, while one of 7 is refused, because
  // the division would lose an entry.
  GRV_CHECK_TEXT(sizes[0] % handle.tiles == 0, "the output's size 0 must be a multiple of tiles");
  sizes[0] /= handle.tiles;
  // Fills the input slot of the share, with the output's type and its other sizes unchanged.
  share.input_blob[0] = handle.mats(share).create(ndims, sizes, KEPO_Matrix_Type(outMat));
  GRV_CHECK_TEXT(share.input_blob[0], "s32Ret == 0");
  handle.reportMemory(share);
  return KEPO_GRV_SOK;
}

// The last entry of a part of a larger matrix may end before its step does.
bool holdsWholeSteps(kepo_matrix_t matrix) {
  return static_cast<uint64_t>(KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(matrix))) >= bytesOf(matrix);
}

int32_t TILE_Process(Share &share, Tile &handle) {
  const kepo_matrix_t inputMat = share.input_blob[0], outMat = share.output_blob[0];
  GRV_CHECK(KEPO_Matrix_Is_Valid(inputMat));
  GRV_CHECK(KEPO_Matrix_Is_Valid(outMat));
  GRV_CHECK_TEXT(KEPO_Matrix_Type(inputMat) == KEPO_Matrix_Type(outMat), "type_in == type_out");
  GRV_CHECK_TEXT(KEPO_Matrix_Ndims(inputMat) == KEPO_Matrix_Ndims(outMat), "ndims_in == ndims_out");
  const uint64_t bytes = bytesOf(inputMat);
  // Both parts are needed. With 3 tiles, 600 bytes of output match 200 of input; 601 would also
  // give 200 when divided, and only the remainder shows the mismatch. Dividing also avoids a
  // product that could overflow.
  GRV_CHECK_TEXT(bytesOf(outMat) % handle.tiles == 0 && bytesOf(outMat) / handle.tiles == bytes,
                 "sizes_in[0] * steps_in[0] * tile_Handle->tiles == sizes_out[0] * steps_out[0]");
  // The copies below go by whole steps, so a buffer that ends before its last step would be
  // overrun.
  GRV_CHECK(holdsWholeSteps(inputMat) && holdsWholeSteps(outMat));

  // Viewed as bytes, because the copy does not depend on the element type; the types were compared
  // above.
  const auto input = yra::readView<uint8_t>(inputMat);
  const auto output = yra::writeView<uint8_t>(outMat);
  GRV_CHECK_TEXT(input && output, "ret == OSA_SOK");
  // Copy number `tile` starts at tile * bytes: with 200 bytes each, at 0, 200 and 400.
  for (int32_t tile = 0; tile < handle.tiles; ++tile) memmove(output.data() + tile * bytes, input.data(), bytes);
  return KEPO_GRV_SOK;
}

// The sum of the inputs, element by element, each times its weight.
struct WeightsSum : algutils_handle_t {
  static constexpr int32_t kMostInputs = 32;

  // For two passes of the net, a network behind the node may bring the output's matrix.
  bool waits(const Share &share) override {
    // Missing inputs come first, and such a wait does not raise the counter a second time.
    if (algutils_handle_t::waits(share)) return true;
    // Create has already added 1 before asking. Counting from 0 with all inputs present, the first
    // call sees 1 and leaves 2, the second sees 3 and leaves 4, and the third sees 5 and goes on
    // to make the output. Earlier waits for inputs count as well and shorten this. A wrong number
    // of outputs does not wait, so that WS_Create can refuse it.
    if (share.output_num != 1 || share.output_blob[0] || create_count > 3) return false;
    ++create_count;
    return true;
  }

  // One weight for each input, in the order of the inputs. Surplus weights are accepted and play
  // no part.
  std::vector<float> m_algutils_weights;
};

int32_t WS_Parse(Share &share, WeightsSum &handle) {
  const auto weights = floatsParam(share, "/weights");
  if (!weights) return refuseParam("/weights");
  handle.m_algutils_weights = *weights;
  return KEPO_GRV_SOK;
}

int32_t WS_Create(Share &share, WeightsSum &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  GRV_CHECK_TEXT(share.input_num > 0, "p_shared->input_num > 0");
  GRV_CHECK_TEXT(share.input_num <= WeightsSum::kMostInputs, "p_shared->input_num <= 32");
  // The library call gets only a bare pointer and the number of inputs, so a list that is too
  // short has to be caught here.
  GRV_CHECK_TEXT(share.input_num <= countOf(handle.m_algutils_weights), "weights needs a value for each input");
  for (int32_t i = 0; i < share.input_num; ++i) {
    ALG_LOG_INFO("weights_sum  m_algutils_weights[%d]:%f\n", i, handle.m_algutils_weights[i]);
  }
  if (makeOutputLikeInput(share, handle, KEPO_Matrix_Type(share.input_blob[0])) != KEPO_GRV_SOK) return -1;
  handle.reportMemory(share, bytesOf(handle.m_algutils_weights));
  return KEPO_GRV_SOK;
}

int32_t WS_Process(Share &share, WeightsSum &handle) {
  // Must succeed before the sum is started, since it also sets how many entries of the output are
  // active.
  if (update_result(share) != KEPO_GRV_SOK) return -1;
  zqyra_alg_utils_weighted_sum_param_tag ctrl{};
  const int status = ZQYRA_ALG_Utils_WeightedSum(share.utils_handle, share.input_blob, share.input_num,
                                                 share.output_blob[0], handle.m_algutils_weights.data(), &ctrl);
  GRV_CHECK_TEXT(status >= 0, "ALG_Utils_WeightedSum failed!!!!");
  return KEPO_GRV_SOK;
}

}  // namespace

// The extern declaration in the included header gives this constant external linkage. Without it a
// constexpr variable would be private to this file, and the list of operations could not refer to
// it.
constexpr AlgutilsOperation kSoftmax =
    algutilsOperation<Softmax, SOFTMAX_Parse, SOFTMAX_Create, SOFTMAX_Process>("softmax", "create softmax success!");
constexpr AlgutilsOperation kTile =
    algutilsOperation<Tile, TILE_Parse, TILE_Create, TILE_Process>("tile", "create tile sucess");
constexpr AlgutilsOperation kWeightsSum =
    algutilsOperation<WeightsSum, WS_Parse, WS_Create, WS_Process>("weights_sum", "create weights_sum sucess");

}  // namespace KEPO::GRV
