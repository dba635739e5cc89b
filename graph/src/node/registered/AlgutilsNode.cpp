// "Algutils": one utility operation on blobs. This file finds the operation and leads it through the life of a node.
#include "graph/src/utils/log.h"

#include "graph/src/node/registered/AlgutilsOperation.h"

namespace KEPO::GRV {

// Counts the null slots among the inputs, so a node with no inputs does not wait. With three
// inputs of which one is null it logs 2 and returns true. Create asks this before it runs the
// operation's own step, and an operation with other needs overrides it.
bool algutils_handle_t::waits(const Share &share) {
  const auto missing = static_cast<int32_t>(std::count(share.input_blob, share.input_blob + share.input_num, nullptr));
  ALG_LOG_INFO("AlgutilsNode input_blob Not NULL number %d\n", share.input_num - missing);
  return missing > 0;
}

int32_t algutils_handle_t::control(Share &) {
  ALG_LOG_WARN("algHandle type %s is not support control\n", NodeType.c_str());
  return KEPO_GRV_SOK;
}

namespace {

constexpr const AlgutilsOperation *kOperations[] = {
    &kSoftmax, &kTile, &kWeightsSum, &kProposalMapLevel, &kFeatureConcat, &kProposalBoxTopN, &kMatmulWithYoloSeg};

// Compares the text exactly, case included, and gives null for a name that is not in the list.
const AlgutilsOperation *operationNamed(std::string_view alg_type) {
  const auto found = std::find_if(std::begin(kOperations), std::end(kOperations),
                                  [=](const AlgutilsOperation *each) { return each->alg_type == alg_type; });
  return found == std::end(kOperations) ? nullptr : *found;
}

// A model with an unknown operation can be loaded and asked, but gets no engine.
int32_t AlgutilsNode_NodeParse(Share *share) {
  const std::optional<node_value_t> alg_type = paramOf(*share, "/alg_type");
  if (!alg_type || alg_type->type != KEPO_ValueString) return refuseParam("/alg_type");
  const AlgutilsOperation *const operation = operationNamed(alg_type->data.string);
  // An unknown name still gets a state of the base type, so that Create and Control have one to
  // work on; its null operation is what Create tests.
  std::unique_ptr<algutils_handle_t> handle = operation ? operation->make() : std::make_unique<algutils_handle_t>();
  handle->NodeType = alg_type->data.string;
  handle->operation = operation;
  ALG_LOG_INFO("algHandle->NodeType=%s\n", handle->NodeType.c_str());
  // The state is handed over only after the parse has succeeded. On a refusal the unique_ptr still
  // owns it and frees it.
  if (operation && operation->parse(*share, *handle) != KEPO_GRV_SOK) return -1;
  return keepState(*share, std::move(handle));
}

int32_t AlgutilsNode_dump_params(Share *) {
  return KEPO_GRV_SOK;
}

int32_t AlgutilsNode_Create(Share *share) {
  auto &handle = stateOf<algutils_handle_t>(*share);
  // Counts the calls that end up waiting too. WeightsSum::waits reads this same counter and raises
  // it further.
  ++handle.create_count;
  if (!handle.operation) return KEPO_GRV_SOK;
  // Waiting is reported as success but does not set created, so Process refuses to run until a
  // later Create gets through.
  if (handle.waits(*share)) {
    ALG_LOG_INFO("create AlgutilsNode failed \n");
    return KEPO_GRV_SOK;
  }
  GRV_CHECK_TEXT(handle.operation->create(*share, handle) == 0, "ret == 0");
  ALG_LOG_INFO("%s\n", handle.operation->created_text);
  share->created = 1;
  ALG_LOG_INFO(" create  AlgutilsNode end and success \n");
  return KEPO_GRV_SOK;
}

int32_t AlgutilsNode_Process(Share *share) {
  auto &handle = stateOf<algutils_handle_t>(*share);
  // created must be tested first: the operation may be null, and in that case Create returns
  // before it sets created.
  GRV_CHECK_TEXT(share->created && handle.operation->process(*share, handle) == 0, "ret == 0");
  return KEPO_GRV_SOK;
}

int32_t AlgutilsNode_Control(Share *share) {
  return stateOf<algutils_handle_t>(*share).control(*share);
}

constexpr graph_register_node_param_t kAlgutils = {
    "Algutils",   AlgutilsNode_NodeParse, AlgutilsNode_dump_params, AlgutilsNode_Create,
    destroyState, AlgutilsNode_Process,   AlgutilsNode_Control,     {}};

}  // namespace

}  // namespace KEPO::GRV

int32_t AlgutilsNode_Register(register_node_share_t *share, graph_register_node_param_t *param) {
  return KEPO::GRV::describeKind(share, param, KEPO::GRV::kAlgutils);
}
