// "RoiAlign": a patch of a fixed size out of a feature map for each region of a list. The operation knows only floats,
// so the node keeps copies of inputs and of an output that have another type.
#include "graph/src/utils/log.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/node/registered/NodeState.h"

namespace KEPO::GRV {

namespace {

constexpr int32_t kInputs = 2;
// Until this call of create, a network behind the node may bring the output's matrix.
constexpr int32_t kCallThatMakesTheOutput = 6;

// float_dst is set in create, and only when the output has another type. Process takes it as the
// sign that a conversion must follow the operation.
struct RoiAlign : NodeState {
  zqyra_alg_utils_roialign_param_tag param{};
  kepo_matrix_t float_dst = nullptr;  // null: the output itself holds floats
  BatchConverter converter;
};

struct Inputs {
  kepo_matrix_t features, regions;
};

// A region has four values, or five with its image. A feature map with so many channels must come first.
std::optional<Inputs> rolesOf(const Share &share) {
  // The second input is tried first. With features of 4 channels in slot 0 and regions of 5 values
  // in slot 1, slot 1 is rightly taken for the regions; in the other order the features would be
  // mistaken for them.
  for (const int32_t i : {1, 0}) {
    const int32_t values = yra::activeRange(share.input_blob[i], 1).length;
    if (values == 4 || values == 5) return Inputs{share.input_blob[1 - i], share.input_blob[i]};
  }
  ALG_LOG_ERR("no input is a list of regions, with 4 or 5 values each\n");
  return std::nullopt;
}

int32_t RoiAlignNode_NodeParse(Share *share) {
  auto state = std::make_unique<RoiAlign>();
  zqyra_alg_utils_roialign_param_tag &param = state->param;
  // The default of 0 fails the next check, so a missing key, a wrong type and a size below 1 are
  // refused alike.
  param.pooled_w = intParam(*share, "/pooled_w").value_or(0);
  if (param.pooled_w <= 0) return refuseParam("/pooled_w");
  param.pooled_h = intParam(*share, "/pooled_h").value_or(0);
  if (param.pooled_h <= 0) return refuseParam("/pooled_h");
  // The default is negative so that a missing key is refused below, while a given 0 is accepted.
  param.spatial_scale = floatParam(*share, "/spatial_scale").value_or(-1);
  if (param.spatial_scale < 0) return refuseParam("/spatial_scale");
  param.sampling_ratio = intParam(*share, "/sampling_ratio").value_or(0);
  // A refusal above returns before this, so the half-filled state is freed and private_data stays
  // null.
  return keepState(*share, std::move(state));
}

int32_t RoiAlignNode_dump_params(Share *share) {
  if (!share->private_data) return KEPO_GRV_SOK;
  const zqyra_alg_utils_roialign_param_tag &param = stateOf<RoiAlign>(*share).param;
  ALG_LOG_INFO("feature_batch\t:%d\n", 0);
  ALG_LOG_INFO("roi_max_num\t:%d\n", 0);
  ALG_LOG_INFO("pooled_w\t:%d\n", param.pooled_w);
  ALG_LOG_INFO("pooled_h\t:%d\n", param.pooled_h);
  ALG_LOG_INFO("spatial_scale\t:%f\n", param.spatial_scale);
  ALG_LOG_INFO("sampling_ratio\t:%d\n", param.sampling_ratio);
  return KEPO_GRV_SOK;
}

int32_t makeOutput(Share &share, RoiAlign &state) {
  const std::optional<Inputs> inputs = rolesOf(share);
  if (!inputs) return -1;
  // One patch for each row that the region list can hold, not just for the active ones, so that a
  // later run with more regions still fits. Regions of [100, 5], 256 channels and a 7 by 7 patch
  // give [100, 256, 7, 7]. Set in the slot, the matrix is published by CRegisterNode.
  share.output_blob[0] =
      state.mats(share).create({KEPO_Matrix_Size(inputs->regions, 0), KEPO_Matrix_Size(inputs->features, 1),
                                state.param.pooled_h, state.param.pooled_w},
                               KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(share.output_blob[0], "create RoiAlign matrix failed!!!");
  return KEPO_GRV_SOK;
}

// Puts a matrix of floats in the place of one of another type.
int32_t replaceByFloats(OwnedMatrices &mats, const char *role, kepo_matrix_t &matrix) {
  // Changes the reference it is given. For an input that is the record's slot, so the copy gets
  // published under this node's name; for the output it is a local variable.
  if (KEPO_Matrix_Type(matrix) == KEPO_MATRIX_32F) return KEPO_GRV_SOK;
  matrix = mats.createLike(matrix, KEPO_MATRIX_32F);
  if (matrix) return KEPO_GRV_SOK;
  ALG_LOG_ERR("RoiAlign create %s float mat error %d!\n", role, -1);
  return -1;
}

int32_t RoiAlignNode_Create(Share *share) {
  RoiAlign &state = stateOf<RoiAlign>(*share);
  const bool has_inputs = share->input_num >= kInputs && share->input_blob[0] && share->input_blob[1];
  // The count comes first in the condition so that it rises on every call. Calls 1 to 5 leave an
  // empty output alone, and the sixth makes it if both inputs are there.
  if (++state.create_count >= kCallThatMakesTheOutput && has_inputs && !share->output_blob[0]) {
    if (makeOutput(*share, state) != KEPO_GRV_SOK) return -1;
  }
  // Not an error: created stays 0, so CRegisterNode::create tries again on its next call.
  if (!has_inputs || !share->output_blob[0]) {
    ALG_LOG_INFO("@@@@@@@@@@@@@@@@@ not finish roi_align!\n");
    return KEPO_GRV_SOK;
  }
  ALG_LOG_INFO("@@@@@@@@@@@@@@@@@  finish roi_align!\n");

  // The net sees to it that copies of inputs are filled before each run.
  OwnedMatrices &mats = state.mats(*share);
  // A copy of the handle, so that output_blob[0] keeps the matrix that the reader of the output
  // expects, whatever its type.
  kepo_matrix_t dst = share->output_blob[0];
  if (replaceByFloats(mats, "dst", dst) != KEPO_GRV_SOK ||
      replaceByFloats(mats, "src0", share->input_blob[0]) != KEPO_GRV_SOK ||
      replaceByFloats(mats, "src1", share->input_blob[1]) != KEPO_GRV_SOK) {
    return -1;
  }
  // The handles differ only if replaceByFloats made a new matrix.
  if (dst != share->output_blob[0]) state.float_dst = dst;
  // Must follow the calls that make matrices, or their bytes would be missing from the sum.
  state.reportMemory(*share);
  share->created = 1;
  return KEPO_GRV_SOK;
}

// Fractions are dropped here, where the general conversion rounds.
int32_t convertToQ12(kepo_matrix_t floats, kepo_matrix_t output) {
  GRV_CHECK(isTensor(output, KEPO_MATRIX_32S_Q12, 4) && KEPO_Matrix_Ndims(output) == 4);
  const auto from = yra::readView<float>(floats, yra::Extent::active);
  const auto to = yra::writeView<int32_t>(output);
  if (!from || !to) return -1;
  // The source is read straight through in the order n, c, y, x, so its active entries must lie
  // without gaps. The output is addressed by index and may have padding.
  const float *value = from.data();
  for (int32_t n = 0; n < from.size(0); ++n) {
    for (int32_t c = 0; c < from.size(1); ++c) {
      for (int32_t y = 0; y < from.size(2); ++y) {
        // Q12 keeps 12 bits of fraction, so 1.5 becomes 6144 and 0.0003, which is 1.2288 steps,
        // becomes 1. The product is a double, which holds every int32_t exactly; inputs from
        // 524288 up exceed that type and need the saturation.
        for (int32_t x = 0; x < from.size(3); ++x) *to.at(n, c, y, x) = yra::saturate<int32_t>(*value++ * 4096.0);
      }
    }
  }
  return KEPO_GRV_SOK;
}

int32_t convertOutput(const Share &share, RoiAlign &state) {
  const kepo_matrix_t output = share.output_blob[0];
  // The operation set the number of active patches on float_dst alone, so the output has to take
  // it over.
  if (followBatch(output, state.float_dst) != 0) {
    ALG_LOG_ERR("Matrix_SetActiveRange failed!!!! dst dim0 :%p\n", static_cast<void *>(output));
    return -1;
  }
  // Q12 goes its own way because the converter would round.
  if (KEPO_Matrix_Type(output) == KEPO_MATRIX_32S_Q12) {
    GRV_CHECK_TEXT(convertToQ12(state.float_dst, output) == KEPO_GRV_SOK, "data Convert error int32_q12");
  } else {
    GRV_CHECK_TEXT(state.converter.convert(share.utils_handle, state.float_dst, output) == 0, "data Convert error");
  }
  return KEPO_GRV_SOK;
}

int32_t RoiAlignNode_Process(Share *share) {
  RoiAlign &state = stateOf<RoiAlign>(*share);
  if (share->print_switch) RoiAlignNode_dump_params(share);
  if (share->input_num != kInputs) {
    ALG_LOG_ERR("input num:%d error,it must be %d\n", share->input_num, kInputs);
    return -1;
  }
  // Roles are found again on each run, as the slots may hold other matrices than at create.
  const std::optional<Inputs> inputs = rolesOf(*share);
  if (!inputs) return -1;
  const kepo_matrix_t dst = state.float_dst ? state.float_dst : share->output_blob[0];
  GRV_CHECK_TEXT(dst, "@@@@@@@@@@@@not get output_blob!!!");
  if (state.float_dst) ALG_LOG_INFO("get active n %d\n", yra::activeRange(inputs->regions, 0).length);

  // The operation makes a row active for each region.
  const kepo_matrix_t src[] = {inputs->features, inputs->regions};
  // The operation expects the features before the regions, whatever order the inputs have. Here
  // any status but 0 is a failure, and the output is then not converted.
  if (const int status = ZQYRA_ALG_Utils_RoiAlign(share->utils_handle, src, dst, &state.param)) {
    ALG_LOG_ERR("grv ALG_Utils_RoiAlign failed %d!!!!\n", status);
    return -1;
  }
  return state.float_dst ? convertOutput(*share, state) : KEPO_GRV_SOK;
}

constexpr graph_register_node_param_t kRoiAlign = {"RoiAlign",
                                                   RoiAlignNode_NodeParse,
                                                   RoiAlignNode_dump_params,
                                                   RoiAlignNode_Create,
                                                   destroyState,
                                                   RoiAlignNode_Process,
                                                   nullptr,
                                                   {}};

}  // namespace

}  // namespace KEPO::GRV

int32_t RoiAlignNode_Register(register_node_share_t *share, graph_register_node_param_t *param) {
  return KEPO::GRV::describeKind(share, param, KEPO::GRV::kRoiAlign);
}
