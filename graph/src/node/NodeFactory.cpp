// Which class runs which kind of node.
#include "graph/src/utils/log.h"

#include <algorithm>
#include <iterator>

#include "graph/src/core/NodeDef.h"
#include "graph/src/node/InferenceNode.h"
#include "graph/src/node/detection/DetrNode.h"
#include "graph/src/node/detection/ResultTransformNode.h"
#include "graph/src/node/detection/VLFusionHeadNode.h"
#include "graph/src/node/detection/YoloPostProcNode.h"
#include "graph/src/node/picture/CustomNode.h"
#include "graph/src/node/picture/PreprocNode.h"
#include "graph/src/node/picture/STNNode.h"
#include "graph/src/node/registered/RegisterNode.h"
#include "graph/src/node/tensor/DataConvertNode.h"
#include "graph/src/node/tensor/FlattenNode.h"
#include "graph/src/node/tensor/PermuteNode.h"
#include "graph/src/node/tensor/SplitNode.h"
#include "graph/src/node/tensor/TransposeNode.h"

namespace KEPO::GRV {

namespace {

// Gives each node class a plain function with the signature of ConstructNode, since a
// constructor's address can't be taken for the table.
template <class Node>
std::unique_ptr<INode> make(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace) {
  return std::make_unique<Node>(node_def, graph, context, workspace);
}

// The pointer type follows the declaration of ConstructNode: if that changes, the table stops
// compiling until make matches it.
struct Kind {
  NodeType type;
  decltype(&ConstructNode) construct;
};

// Several types share CRegisterNode, which can still tell them apart by the m_type that INode
// takes from the definition. A type without a row here can't be constructed.
constexpr Kind kKinds[] = {
    {NodeTypePreproc, make<CPreprocNode>},
    {NodeTypeInference, make<CInferenceNode>},
    {NodeTypeYolo, make<CYoloPostProcNode>},
    {NodeTypeDataConvert, make<CDataConvertNode>},
    {NodeTypeTopN, make<CRegisterNode>},
    {NodeTypeSplit, make<CSplitNode>},
    {NodeTypePermute, make<CPermuteNode>},
    {NodeTypeFlatten, make<CFlattenNode>},
    {NodeTypeSTN, make<CSTNNode>},
    {NodeTypeResultTransform, make<CResultTransformNode>},
    {NodeTypeCustom, make<CCustomNode>},
    {NodeTypeRegister, make<CRegisterNode>},
    {NodeTypeTranspose, make<CTransposeNode>},
    {NodeTypeProposal, make<CRegisterNode>},
    {NodeTypeROIAlign, make<CRegisterNode>},
    {NodeTypeAlgutils, make<CRegisterNode>},
    {NodeTypeVLFusionHead, make<CVLFusionHeadNode>},
    {NodeTypeDetr, make<CDetrNode>},
};

}  // namespace

// Only the constructor runs here; create is left to the caller. Null means that the type has no
// row or that the constructor reported a failure.
std::unique_ptr<INode> ConstructNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace) {
  const NodeType type = node_def->m_type;
  const auto kind =
      std::find_if(std::begin(kKinds), std::end(kKinds), [=](const Kind &each) { return each.type == type; });
  if (kind == std::end(kKinds)) {
    ALG_LOG_ERR("Unsupported node type:%d\n", type);
    return nullptr;
  }
  std::unique_ptr<INode> node = kind->construct(node_def, graph, context, workspace);
  // A constructor can't return a code, so it leaves one in m_status; a node with a code other than
  // 0 is destroyed on return. The move is needed because the conditional expression would
  // otherwise try to copy the unique_ptr.
  return node->m_status == 0 ? std::move(node) : nullptr;
}

}  // namespace KEPO::GRV
