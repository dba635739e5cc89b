// "Proposal": the regions that the first stage of a two-stage detector proposes. The inputs are its scores and its box
// deltas in either order, and perhaps the images' sizes and scales. The first output has a row of image, x1, y1, x2, y2
// for each region, a second one their scores.
#include "graph/src/utils/log.h"

#include <cstdio>

#include "algutils/include/kepo_access.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/core/NodeDefRead.h"
#include "graph/src/node/registered/NodeState.h"

namespace KEPO::GRV {

namespace {

constexpr int32_t kMostInputs = 3;
constexpr int32_t kRegionValues = 5;
// Until this call of create, somebody may bring the image information.
constexpr int32_t kCallThatWaitsNoMore = 5;
constexpr int32_t kNoInput = -1;

// param points into ratio and scale, so the two lists must not change or move once it is filled.
// The state stays at one address on the heap, and handing over its unique_ptr keeps those pointers
// good.
struct Proposal : NodeState {
  zqyra_alg_utils_proposal_param_tag param{};
  std::vector<float> ratio, scale;
  // Positions in input_blob, not matrices, because CRegisterNode may put other matrices into the
  // slots before a run.
  int32_t score_input = kNoInput, deltas_input = kNoInput, im_info_input = kNoInput;
  kepo_matrix_t own_im_info = nullptr;
  // The operation writes its regions here, and copyRegions carries them to the first output.
  kepo_matrix_t result = nullptr;
  yra::Owned<ProposalHandle *, ZQYRA_ALG_Proposal_Destroy> handle;
};

// Reads a list of ratios or scales, which may be written as integers.
int32_t readFactors(const Share &share, const char *key, std::vector<float> &factors) {
  // Integers are tried first, so 1, 2 become 1.0 and 2.0. An empty list also ends here and gives
  // no factors, without an error.
  if (const auto ints = intsParam(share, key)) {
    factors.assign(ints->begin(), ints->end());
  } else if (const auto floats = floatsParam(share, key)) {
    factors = *floats;
  } else {
    // Skips the leading slash of the key, so "/ratio" is logged as "ratio".
    ALG_LOG_ERR("has no param %s!\n", key + 1);
    return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t ProposalNode_NodeParse(Share *share) {
  auto state = std::make_unique<Proposal>();
  if (readFactors(*share, "/ratio", state->ratio) != 0 || readFactors(*share, "/scale", state->scale) != 0) return -1;
  // A missing key, a wrong type, zero and negative numbers all give the default: a "/feat_stride"
  // of 0 becomes 16. The parameters read below without it keep whatever number was written.
  const auto positive = [=](const char *key, int32_t otherwise) {
    const int32_t value = intParam(*share, key).value_or(0);
    return value >= 1 ? value : otherwise;
  };
  zqyra_alg_utils_proposal_param_tag &param = state->param;
  param.ratio_size = static_cast<uint32_t>(state->ratio.size());
  param.scale_size = static_cast<uint32_t>(state->scale.size());
  // Must come after both lists are read, since filling a vector can move its data.
  param.ratio = state->ratio.data();
  param.scale = state->scale.data();
  param.feat_stride = positive("/feat_stride", 16);
  param.pre_nms_topn = positive("/pre_nms_topn", 6000);
  param.post_nms_topn = positive("/post_nms_topn", 300);
  param.nms_thresh = floatParam(*share, "/nms_thresh").value_or(0.7f);
  param.base_size = intParam(*share, "/base_size").value_or(8);
  param.min_size = intParam(*share, "/min_size").value_or(16);
  param.only_positive = intParam(*share, "/only_positive").value_or(0);
  // Counts just the lists, as there are no matrices yet. Create replaces this with the full sum.
  setMeminfo(share->meminfo, bytesOf(state->ratio) + bytesOf(state->scale), 0);
  return keepState(*share, std::move(state));
}

int32_t ProposalNode_dump_params(Share *share) {
  // There is nothing to print before parsing or after destroyState.
  if (!share->private_data) return KEPO_GRV_SOK;
  const Proposal &state = stateOf<Proposal>(*share);
  printf("feat_stride\t:%d\n", state.param.feat_stride);
  printf("base_size\t:%d\n", state.param.base_size);
  printf("min_size\t:%d\n", state.param.min_size);
  printf("pre_nms_topn\t:%d\n", state.param.pre_nms_topn);
  printf("post_nms_topn\t:%d\n", state.param.post_nms_topn);
  printf("nms_thresh\t:%f\n", state.param.nms_thresh);
  printf("only_positive\t:%d\n", state.param.only_positive);
  printNumbers("ratio\t\t:", "%0.2f,", state.ratio);
  printNumbers("scale:\t\t:", "%0.2f,", state.scale);
  return KEPO_GRV_SOK;
}

// The first two inputs that are there are the maps, and the larger one has the deltas. What is left is the image
// information, or the place for it.
int32_t assignRoles(const Share &share, Proposal &state) {
  // With slots A, B, null the maps are 0 and 1 and the image information belongs in 2; with null,
  // A, B it belongs in 0. With only A and B, im_info_input stays kNoInput.
  std::vector<int32_t> maps;
  for (int32_t i = 0; i < std::min(share.input_num, kMostInputs); ++i) {
    if (share.input_blob[i] && maps.size() < 2) {
      maps.push_back(i);
    } else {
      state.im_info_input = i;
    }
  }
  GRV_CHECK_TEXT(maps.size() == 2, "Proposal cant find score and box,check bottom!");
  const auto bytesOfImage = [&](int32_t i) { return KEPO_Matrix_Stepi(share.input_blob[i], 0); };
  // Each anchor has four deltas but usually one or two scores, so nine anchors give 36 channels
  // against 18. The bool serves as an index below: when true, the scores are maps[1] and the
  // deltas maps[0]. Maps of equal size count as scores first.
  const bool deltas_first = bytesOfImage(maps[0]) > bytesOfImage(maps[1]);
  state.score_input = maps[deltas_first];
  state.deltas_input = maps[!deltas_first];

  const kepo_matrix_t score = share.input_blob[state.score_input];
  GRV_CHECK(KEPO_Matrix_Ndims(score) == 4);
  // makeImageInfo multiplies these sizes by the stride, and ZQYRA_ALG_Proposal_Create receives
  // them in param, so the roles must be settled before either.
  state.param.bottom_item_w = KEPO_Matrix_Size(score, 3);
  state.param.bottom_item_h = KEPO_Matrix_Size(score, 2);
  return KEPO_GRV_SOK;
}

// Every image is what the score map covers, and not scaled. A caller who knows better may write into the blob.
int32_t makeImageInfo(Share &share, Proposal &state) {
  state.own_im_info = state.mats(share).create({share.batch_size, 4, 1, 1}, KEPO_MATRIX_32F);
  const auto info = state.own_im_info ? yra::writeView<float>(state.own_im_info) : yra::MatrixView<float>();
  if (!info) {
    ALG_LOG_ERR("create Proposal node im_info failed! batch %d sz [%d %d %d %d]\n", share.batch_size, share.batch_size,
                4, 1, 1);
    return KEPO_BAD_PARAMETER;
  }
  const auto stride = static_cast<float>(state.param.feat_stride);
  // Height, width and two scales. A score map 38 high and 50 wide with a stride of 16 gives 608,
  // 800, 1, 1.
  const float values[] = {state.param.bottom_item_h * stride, state.param.bottom_item_w * stride, 1, 1};
  for (int32_t b = 0; b < info.size(0); ++b) std::copy_n(values, 4, info.at(b));
  // In the slot the matrix is seen by CRegisterNode, which publishes it to the workspace under the
  // input's name. Without a slot it stays in own_im_info, where Process finds it.
  if (state.im_info_input != kNoInput) share.input_blob[state.im_info_input] = state.own_im_info;
  return KEPO_GRV_SOK;
}

int32_t makeOutputs(Share &share, Proposal &state) {
  OwnedMatrices &mats = state.mats(share);
  // Room for the most regions that each image may keep: a batch of 2 with 300 each needs 600 rows.
  // The product is formed in 64 bits so that it cannot overflow an int32_t.
  const int64_t rows = int64_t{share.batch_size} * state.param.post_nms_topn;
  const int32_t values[] = {kRegionValues, 1};
  // The first output is made even when output_num is 0, for which CRegisterNode still provides one
  // slot. Outputs after the second are left alone.
  for (int32_t j = 0; j < std::clamp(share.output_num, 1, 2); ++j) {
    kepo_matrix_t &output = share.output_blob[j];
    if (!output) output = mats.create({rows, values[j], 1, 1}, KEPO_MATRIX_32F);
    GRV_CHECK_TEXT(output, "create Proposal matrix failed!!!");
    // Also checks a matrix that somebody else brought, which may have more columns than are
    // written but not fewer.
    GRV_CHECK(isTensor(output, KEPO_MATRIX_32F, 2) && KEPO_Matrix_Size(output, 1) >= values[j]);
  }
  // A matrix of the node's own with exactly five columns, so the operation need not deal with the
  // shape of the output.
  state.result = mats.create({rows, kRegionValues}, KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(state.result, "create Proposal matrix failed!!!");
  return KEPO_GRV_SOK;
}

int32_t ProposalNode_Create(Share *share) {
  Proposal &state = stateOf<Proposal>(*share);
  // The number is compared first, so the count does not read beyond the slots that exist.
  const bool has_all =
      share->input_num >= kMostInputs && std::count(share->input_blob, share->input_blob + kMostInputs, nullptr) == 0;
  // A return without setting created makes CRegisterNode::create call again. With an input
  // missing, calls 1 to 4 wait and the fifth goes on without it; with all three present the first
  // call already goes on.
  if (++state.create_count < kCallThatWaitsNoMore && !has_all) return KEPO_GRV_SOK;

  if (assignRoles(*share, state) != KEPO_GRV_SOK) return -1;
  if (const int32_t status = has_all ? KEPO_GRV_SOK : makeImageInfo(*share, state)) return status;
  if (makeOutputs(*share, state) != KEPO_GRV_SOK) return -1;
  // Comes after assignRoles, which completes param with the size of the map.
  GRV_CHECK_TEXT(ZQYRA_ALG_Proposal_Create(share->utils_handle, state.handle.slot(), state.param) == 0,
                 "ALG_Proposal_Create failed!");
  const uint64_t lists = bytesOf(state.ratio) + bytesOf(state.scale);
  // Lists, matrices and the operation's own memory are all reported in the first number, and the
  // second stays 0.
  setMeminfo(share->meminfo, lists + state.mats(*share).bytes() + ZQYRA_ALG_Proposal_GetMemSize(state.handle), 0);
  share->created = 1;
  return KEPO_GRV_SOK;
}

// Copies as many regions as the first output holds, which may be a network's input.
int32_t copyRegions(kepo_matrix_t result, kepo_matrix_t top_roi, kepo_matrix_t top_score) {
  const auto found = yra::readView<float>(result, yra::Extent::active);
  const auto regions = yra::writeView<float>(top_roi);
  GRV_CHECK_TEXT(found && regions, "s32Ret == 0");
  // With 120 regions found and 300 rows in the output, 120 are copied; with 400 found, the last
  // 100 are dropped.
  const int32_t count = std::min(found.rows(), regions.size(0));
  for (int32_t r = 0; r < count; ++r) {
    // Writes value by value through the view, because the output's rows may be wider than five
    // values.
    for (int32_t i = 0; i < kRegionValues; ++i) *regions.at(r, i) = found.row(r)[i];
  }
  // Both outputs get the same active count, so a reader sees no rows left from an earlier run and
  // each score keeps its region. A missing second output is passed over.
  for (const kepo_matrix_t top : {top_roi, top_score}) {
    if (const int32_t status = top ? setActiveBatch(top, count) : 0) {
      ALG_LOG_ERR("Matrix_SetActiveRange :%p failed %d!!!!\n", static_cast<void *>(top), status);
      return -1;
    }
  }
  return KEPO_GRV_SOK;
}

int32_t ProposalNode_Process(Share *share) {
  const Proposal &state = stateOf<Proposal>(*share);
  if (share->print_switch) {
    ProposalNode_dump_params(share);
    printf("bottom_item_w\t:%d\n", state.param.bottom_item_w);
    printf("bottom_item_h\t:%d\n", state.param.bottom_item_h);
  }
  const kepo_matrix_t *const inputs = share->input_blob;
  // The slot is read anew on each run, so image information that arrived after create is used.
  const kepo_matrix_t im_info = state.im_info_input != kNoInput ? inputs[state.im_info_input] : state.own_im_info;
  // The operation gets this output directly, so unlike the regions the scores need no copy, only
  // their active count.
  const kepo_matrix_t top_score = share->output_num > 1 ? share->output_blob[1] : nullptr;
  const int status = ZQYRA_ALG_Proposal_Process(share->utils_handle, state.handle, inputs[state.score_input],
                                                inputs[state.deltas_input], im_info, state.result, top_score);
  if (status < 0) {
    ALG_LOG_ERR("ALG_Utils_Proposal failed %d!!!!\n", status);
    return -1;
  }
  return copyRegions(state.result, share->output_blob[0], top_score);
}

// Destruction needs no function of this kind: destroyState deletes through NodeState's virtual
// destructor, which also frees the lists and the operation's handle.
constexpr graph_register_node_param_t kProposal = {"Proposal",
                                                   ProposalNode_NodeParse,
                                                   ProposalNode_dump_params,
                                                   ProposalNode_Create,
                                                   destroyState,
                                                   ProposalNode_Process,
                                                   nullptr,
                                                   {}};

}  // namespace

}  // namespace KEPO::GRV

int32_t ProposalNode_Register(register_node_share_t *share, graph_register_node_param_t *param) {
  return KEPO::GRV::describeKind(share, param, KEPO::GRV::kProposal);
}
