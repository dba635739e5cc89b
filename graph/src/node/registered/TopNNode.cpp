// "TopN": the largest values of each image. The channels of all inputs are divided into splits, and each split gives
// rows of kepo_grv_topn_result_t: all in one output, or each in its own.
#include "graph/src/utils/log.h"

#include <numeric>

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/result_rows.h"
#include "graph/src/node/registered/NodeState.h"

namespace KEPO::GRV {

namespace {

constexpr int32_t MAX_SPLIT_NUM = 100;
constexpr int32_t TOPN_MAX_INPUT_NUM = 10;

// The three lists run in parallel: entry i of each belongs to split i. NodeParse fills them as
// given, checkSplits brings them to one length, and Process hands their data pointers to the
// kernel together with that single length.
struct TopN : NodeState {
  struct Output {
    yra::MatrixView<kepo_grv_topn_result_t> rows;
    // Rows written so far, which is also the index of the next free row and, at the end, the
    // active batch of the output.
    int32_t count;
  };

  std::vector<uint32_t> m_split_num;  // the splits' shares of the channels
  std::vector<uint32_t> m_top_num;
  std::vector<float> m_threshold;   // may be empty
  kepo_matrix_t m_found = nullptr;  // the kernel's result
  std::vector<Output> m_outputs;    // of the current run
};

// Only top_num is required. The other two may be absent, but one that is present and can't be read
// as a list is refused rather than treated as absent. Lengths are not compared here; checkSplits
// does that at creation, when the number of outputs is at hand too.
int32_t TopNNode_NodeParse(Share *share) {
  const auto top_num = intsParam(*share, "/top_num");
  if (!top_num) {
    ALG_LOG_ERR("get_param_value /top_num failed!!!!!!  value.value.array:%p\n", static_cast<void *>(nullptr));
    return -1;
  }
  const auto split_num = intsParam(*share, "/split_num");
  if (!split_num && paramOf(*share, "/split_num")) return refuseParam("/split_num");
  const auto threshold = floatsParam(*share, "/threshold");
  if (!threshold && paramOf(*share, "/threshold")) return refuseParam("/threshold");

  auto state = std::make_unique<TopN>();
  state->m_top_num.assign(top_num->begin(), top_num->end());
  if (split_num) state->m_split_num.assign(split_num->begin(), split_num->end());
  if (threshold) state->m_threshold = *threshold;
  return keepState(*share, std::move(state));
}

// Must succeed before the sizes below are computed or the kernel runs, since both take the lists
// to be of equal length. It may also change the state, by filling in missing shares.
int32_t checkSplits(TopN &state, int32_t output_num) {
  const size_t splits = state.m_top_num.size();
  if (splits == 0) {
    ALG_LOG_ERR("m_top_num.size():%lu <=0\n", splits);
    return -1;
  }
  if (!state.m_threshold.empty() && state.m_threshold.size() != splits) {
    ALG_LOG_ERR("m_top_num.size():%lu != m_threshold.size():%lu\n", splits, state.m_threshold.size());
    return -1;
  }
  // Without split_num each split gets the same share: a top_num of {5, 3, 2} leads to {1, 1, 1}.
  if (state.m_split_num.empty()) {
    ALG_LOG_INFO("m_top_num.size():%lu  m_split_num.size() is 0, now expand to m_top_num.size():%lu\n", splits, splits);
    state.m_split_num.assign(splits, 1);
  }
  if (state.m_split_num.size() != splits) {
    ALG_LOG_ERR("m_top_num.size():%lu != m_split_num.size():%lu\n", splits, state.m_split_num.size());
    return -1;
  }
  // With several outputs, output j belongs to split j, so Create can index top_num by output and
  // writeOutputs can index the outputs by split.
  GRV_CHECK_TEXT(output_num == 1 || static_cast<size_t>(output_num) == splits,
                 "(p_shared->output_num == 1) || ((kepo_uint32_t)p_shared->output_num == "
                 "algHandle->m_split_num.size())");
  if (splits > MAX_SPLIT_NUM) {
    ALG_LOG_ERR("m_top_num.size():%lu  > MAX_SPLIT_NUM:%d\n", splits, MAX_SPLIT_NUM);
    return -1;
  }
  // The upper bound matters because the numbers are unsigned: a -1 stored as uint32_t reads
  // 4294967295 and would pass a test for being above 0 alone.
  const auto isCount = [](uint32_t number) { return number >= 1 && number <= INT32_MAX; };
  for (const auto *const list : {&state.m_top_num, &state.m_split_num}) {
    GRV_CHECK_TEXT(std::all_of(list->begin(), list->end(), isCount), "top_num and split_num must be above 0");
  }
  return KEPO_GRV_SOK;
}

// Allocates for the full batch and the full top_num, so that runs need no new matrices. With
// top_num {5, 3} and a batch of 4, a single output gets (5 + 3) * 4 = 32 rows, while two outputs
// get 20 and 12.
int32_t TopNNode_Create(Share *share) {
  TopN &state = stateOf<TopN>(*share);
  if (checkSplits(state, share->output_num) != KEPO_GRV_SOK) return -1;
  const std::vector<uint32_t> &top_num = state.m_top_num;
  // The sum is taken in 64 bits, so that large entries can't overflow before the check below sees
  // them.
  const int64_t all = std::accumulate(top_num.begin(), top_num.end(), int64_t{0});
  GRV_CHECK_TEXT(all <= INT32_MAX, "s32Ret == 0");

  OwnedMatrices &mats = state.mats(*share);
  for (int32_t j = 0; j < share->output_num; ++j) {
    const int64_t rows_of_image = share->output_num == 1 ? all : top_num[j];
    share->output_blob[j] = mats.createRows(rows_of_image * share->batch_size, GRV_RESULT_ROW_SIZE);
    GRV_CHECK_TEXT(share->output_blob[j], "s32Ret == 0");
  }
  // The kernel's matrix has one row per image and split, each wide enough for the largest top_num.
  // For {5, 3} and a batch of 4 that makes 2 * 4 = 8 rows, each with a header and 5 pairs of index
  // and value, although the second split uses 3 at most.
  const int64_t most = *std::max_element(top_num.begin(), top_num.end());
  state.m_found = mats.createRows(countOf(top_num) * share->batch_size,
                                  sizeof(topn_result_row) + most * (sizeof(int32_t) + sizeof(float)));
  GRV_CHECK_TEXT(state.m_found, "Matrix_Create failed");
  state.m_outputs.resize(share->output_num);
  setMeminfo(share->meminfo, mats.bytes(), 0);
  share->created = 1;
  return KEPO_GRV_SOK;
}

// Packs the values of one image and split directly behind what the output already holds. Nothing
// here compares count with the output's rows: the room comes from Create, which reserves top_num
// rows for each image and split.
int32_t appendRows(kepo_matrix_t found, int32_t image, int32_t split, TopN::Output &output) {
  uint32_t count = 0;
  float *values = nullptr;
  int32_t *indices = nullptr;
  GRV_CHECK_TEXT(ZQYRA_ALG_Utils_TopN_result(found, image, split, &count, &values, &indices) == 0,
                 "ALG_Utils_TopN_result failed.");
  for (uint32_t k = 0; k < count; ++k) *output.rows.row(output.count++) = {image, split, indices[k], values[k], {}};
  return KEPO_GRV_SOK;
}

int32_t writeOutputs(const Share &share, TopN &state, int32_t batch) {
  GRV_CHECK_TEXT(KEPO_Matrix_Read(state.m_found) == 0, "s32Ret == 0");
  for (int32_t j = 0; j < share.output_num; ++j) {
    state.m_outputs[j] = {yra::writeView<kepo_grv_topn_result_t>(share.output_blob[j]), 0};
    GRV_CHECK_TEXT(state.m_outputs[j].rows, "s32Ret == 0");
  }
  // The image is the outer loop, so a shared output is ordered by image and then by split: (0, 0),
  // (0, 1), (1, 0), (1, 1) for two of each.
  for (int32_t image = 0; image < batch; ++image) {
    for (int32_t split = 0; split < countOf(state.m_top_num); ++split) {
      TopN::Output &output = state.m_outputs[share.output_num == 1 ? 0 : split];
      if (appendRows(state.m_found, image, split, output) != KEPO_GRV_SOK) return -1;
    }
  }
  // A split may yield fewer values than its top_num. Readers learn the real number from the active
  // batch: if 20 of 32 rows were filled, it becomes 20, and old rows behind them don't count.
  for (int32_t j = 0; j < share.output_num; ++j) {
    GRV_CHECK_TEXT(setActiveBatch(share.output_blob[j], state.m_outputs[j].count) == 0, "s32Ret == 0");
  }
  return KEPO_GRV_SOK;
}

int32_t TopNNode_Process(Share *share) {
  TopN &state = stateOf<TopN>(*share);
  const int32_t batch = get_bottom_batch(*share);
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  if (share->input_num > TOPN_MAX_INPUT_NUM) {
    ALG_LOG_ERR("input num:%d is > TOPN_MAX_INPUT_NUM:%d\n", share->input_num, TOPN_MAX_INPUT_NUM);
    return -1;
  }
  // The kernel's result has rows for the net's batch, so it refuses more images than the outputs hold.
  const int status = ZQYRA_ALG_Utils_TopN_process(
      share->utils_handle, share->input_blob, share->input_num, static_cast<uint32_t>(state.m_top_num.size()),
      state.m_split_num.data(), state.m_top_num.data(), state.m_threshold.empty() ? nullptr : state.m_threshold.data(),
      state.m_found);
  // Only a negative status is a failure; a positive one passes.
  GRV_CHECK_TEXT(status >= 0, "ALG_Utils_TopN_process failed!!!!");
  return writeOutputs(*share, state, batch);
}

constexpr graph_register_node_param_t kTopN = {"TopN",       TopNNode_NodeParse, nullptr, TopNNode_Create,
                                               destroyState, TopNNode_Process,   nullptr, {}};

}  // namespace

}  // namespace KEPO::GRV

int32_t TopNNode_Register(register_node_share_t *share, graph_register_node_param_t *param) {
  return KEPO::GRV::describeKind(share, param, KEPO::GRV::kTopN);
}
