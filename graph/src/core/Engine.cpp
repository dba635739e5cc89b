#include "graph/src/utils/log.h"

#include "graph/src/core/EngineImpl.h"

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"
#include "graph/src/utils/Env.h"

#define CHECK_NODE_FOUND(port) GRV_CHECK_TEXT(port, "node_name != \"\"")

namespace KEPO::GRV {

namespace {

NetResultType resultTypeOf(const INodeDef &producer) {
  switch (producer.m_type) {
    case NodeTypeYolo:
      return static_cast<const CYoloPostNodeDef &>(producer).m_str_proc_type == "poly" ? NetResultYoloPoly
                                                                                       : NetResultYolo;
    case NodeTypeTopN:
      return NetResultTopN;
    case NodeTypeResultTransform:
      return NetResultTransform;
    case NodeTypeVLFusionHead:
      return NetResultVLFusionHead;
    case NodeTypeDetr:
      return NetResultDetr;
    default:
      return NetResultTensor;
  }
}

}  // namespace

Engine::Engine() = default;

Engine::~Engine() {
  destroy();
  *const_cast<volatile uint32_t *>(&m_magic) = DEAD;  // a handle that is used once more shall be refused
}

int32_t Engine::create(IGraph *graph, Context *ctx, NodeFactory factory) {
  GRV_CHECK(NULL != graph);
  GRV_CHECK(NULL != ctx);
  ctx->activate();
  m_engine = std::make_unique<CEngine>();
  if (const int32_t level = get_env_log_print_level(); level >= 1 && level <= 6) {
    ZQYRA_ALG_Log_SetModuleLevel(ALG_LOG_TAG, static_cast<uint32_t>(level));
  }
  const int32_t status = m_engine->create(graph, ctx, factory);
  GRV_CHECK(status == KEPO_GRV_SOK);
  return KEPO_GRV_SOK;
}

int32_t Engine::destroy() {
  if (m_engine) GRV_CHECK_SOK(m_engine->destroy());
  m_engine.reset();
  return KEPO_GRV_SOK;
}

CEngine::CEngine() = default;
CEngine::~CEngine() = default;

int32_t CEngine::create(IGraph *graph, Context *context, NodeFactory factory) {
  if (!graph || !context) {
    ALG_LOG_ERR("param graph(%p) or ctx(%p) is null", static_cast<void *>(graph), static_cast<void *>(context));
    return -1;
  }
  GRV_CHECK_TEXT(graph->getRef() == 0, "one graph only support one engine now");

  kepo_grv_platform_config_t config = context->m_platform_config;
  memset(config.engine_graph_name, 0, sizeof config.engine_graph_name);
  setText(config.engine_graph_name, graph->get_graph_name());
  const int32_t ret = KEPO_GRV_Ctx_Create(&m_context, &config);
  GRV_CHECK(ret == 0);

  m_pWs = std::make_unique<CWorkspace>(graph->get_graph_name(), m_context);
  GRV_CHECK_TEXT(m_pWs->status() == 0, "(NULL != (m_pWs))");
  m_pNet = CreateNet(graph, m_context, m_pWs.get(), factory);
  GRV_CHECK_NOT_NULL(m_pNet);
  m_batch_size = m_pNet->batch();

  graph->releaseCnn();
  graph->addRef();
  m_graph = graph;
  m_inputs = findPorts(true);
  m_outputs = findPorts(false);
  return KEPO_GRV_SOK;
}

// Of an engine that is made or half made. Nodes look at the context until they are gone.
int32_t CEngine::destroy() {
  if (m_context) m_context->activate();
  m_pNet.reset();
  m_pWs.reset();
  if (m_context) {
    const int32_t ret = KEPO_GRV_Ctx_Destroy(m_context);
    GRV_CHECK(ret == 0);
    m_context = nullptr;
  }
  if (m_graph) m_graph->releaseRef();
  m_graph = nullptr;
  return KEPO_GRV_SOK;
}

// For every blob that a node reads, or writes.
CEngine::Ports CEngine::findPorts(bool inputs) const {
  Ports ports;
  for (const INodeDef *const definition : m_graph->nodeDefs()) {
    for (const std::string &blob : inputs ? definition->m_bottom : definition->m_top) {
      const std::string exact = m_graph->get_node_name_by_blob(blob, inputs, true);
      if (exact.empty()) continue;
      Port &port = ports[blob];
      port.blob = blob;
      port.exact = exact;
      port.node = m_graph->get_node_name_by_blob(blob, inputs, false);
      port.outer = port.transposed() ? blob + m_graph->transpose_suffix : blob;
      port.open = contains(inputs ? m_graph->inputBlobNames() : m_graph->outputBlobNames(), blob);
      if (!inputs || definition->m_name == exact || definition->m_type != NodeTypeInference) continue;
      const Buffer &buffer = *m_pWs->find_buffer(blob);
      if (buffer.matrixOf(definition->m_name) == buffer.matrixOf({})) port.networks.push_back(definition->m_name);
    }
  }
  return ports;
}

const CEngine::Port *CEngine::find(const Ports &ports, std::string_view blob_name) {
  const auto found = ports.find(blob_name);
  return found == ports.end() ? nullptr : &found->second;
}

const CEngine::Port *CEngine::findOpen(const Ports &ports, const char *blob_name) {
  const Port *const port = find(ports, blob_name);
  if (port && port->open) return port;
  ALG_LOG_ERR("error:%s is not input blob name\n", blob_name);
  return nullptr;
}

int32_t CEngine::set_input(const char *blob_name, kepo_matrix_t in_data) {
  m_context->activate();
  const Port *const port = find(m_inputs, blob_name);
  CHECK_NODE_FOUND(port);
  GRV_CHECK_NOT_NULL(in_data);
  const auto m_cur_batch_size = static_cast<uint32_t>(KEPO_Matrix_Size(in_data, 0));
  GRV_CHECK(((m_cur_batch_size) <= (m_batch_size)));
  infer_set_input_matrix_t record{};
  GRV_CHECK_TEXT(port->blob.size() < sizeof record.blob_name, "blob name is too long!");
  setText(record.blob_name, port->blob);
  record.matrix = in_data;

  const auto bind = [&, where = YRA_HERE](const std::string &blob, const std::string &node) {
    const int32_t s32Ret = m_pNet->control(node.c_str(), NODE_CMD_INFER_SET_INPUT_MATRIX, &record);
    if (s32Ret != KEPO_GRV_SOK) {
      ALG_LOG_ERR_AT(where, "%s\n", "KEPO_GRV_SOK == s32Ret");
      return -1;
    }
    return m_pWs->set_buffer_matrix(blob, node, in_data);
  };
  if (bind(port->blob, port->exact) != KEPO_GRV_SOK) return -1;
  for (const std::string &network : port->networks) {
    if (bind(port->blob, network) != KEPO_GRV_SOK) return -1;
  }
  // Last: a transpose node that has been told stops converting for good, also if a network then refuses.
  return port->transposed() ? bind(port->outer, port->node) : KEPO_GRV_SOK;
}

int32_t CEngine::set_input(const char *blob_name, const kepo_image_t *images, int32_t num) {
  m_context->activate();
  const Port *const port = findOpen(m_inputs, blob_name);
  if (!port) return -1;
  GRV_CHECK(((num) > (0)));
  return m_pWs->set_buffer_image(port->blob, port->exact, images, static_cast<size_t>(num));
}

int32_t CEngine::get_input(const char *blob_name, kepo_matrix_t &matrix) {
  const Port *const port = findOpen(m_inputs, blob_name);
  if (!port) return -1;
  const int32_t s32Ret = m_pWs->get_buffer_matrix(port->outer, port->node, matrix);
  GRV_CHECK(s32Ret == 0);
  kepo_matrix_t secondary = nullptr;
  return m_pWs->get_buffer_secondary_matrix(port->blob, port->node, secondary) == KEPO_GRV_SOK ? -1 : KEPO_GRV_SOK;
}

int32_t CEngine::get_all_input(const char *blob_name, kepo_matrix_t *matrices, uint32_t &num) {
  const Port *const port = findOpen(m_inputs, blob_name);
  if (!port) return -1;
  const int32_t s32Ret = m_pWs->get_buffer_matrix(port->blob, port->node, matrices[0]);
  GRV_CHECK(s32Ret == 0);
  kepo_matrix_t secondary = nullptr;
  if (m_pWs->get_buffer_secondary_matrix(port->blob, port->node, secondary) != KEPO_GRV_SOK) {
    num = 1;
    return KEPO_GRV_SOK;
  }
  if (num < 2) {
    ALG_LOG_ERR("*num:%d is < 2\n", static_cast<int>(num));
    return -1;
  }
  matrices[1] = secondary;
  num = 2;
  return KEPO_GRV_SOK;
}

int32_t CEngine::get_input(const char *blob_name, kepo_image_t *images, uint32_t &num) {
  const Port *const port = find(m_inputs, blob_name);
  CHECK_NODE_FOUND(port);
  std::vector<kepo_image_t> input;
  const int32_t s32Ret = m_pWs->get_buffer_image(port->blob, port->node, input);
  GRV_CHECK(s32Ret == 0);
  GRV_CHECK_TEXT(num > 0, "(*num) > 0");
  const auto count = static_cast<uint32_t>(std::min<size_t>(input.size(), num));
  for (uint32_t i = 0; i < count; ++i) {
    images[i] = input[i];
    if (KEPO_Image_Is_Valid(images[i]) != 1) return -1;
  }
  num = count;
  return KEPO_GRV_SOK;
}

int32_t CEngine::get_output(const char *blob_name, uint32_t &type, kepo_matrix_t &matrix) {
  m_context->activate();
  const Port *const port = findOpen(m_outputs, blob_name);
  if (!port) return -1;
  if (!m_pNet->stages().readable(port->blob)) {
    ALG_LOG_INFO("blobname:%s has not been runed !!!\n", blob_name);
    return -1;
  }
  const int32_t s32Ret = m_pWs->get_buffer_matrix(port->outer, port->node, matrix);
  GRV_CHECK(s32Ret == 0);
  const INodeDef *const nodeDef = m_graph->get_node_def(port->exact);
  GRV_CHECK_NOT_NULL(nodeDef);
  type = port->transposed() ? NetResultTensor : resultTypeOf(*nodeDef);
  return KEPO_GRV_SOK;
}

int32_t CEngine::run() {
  m_context->activate();
  return m_pNet->run();
}

int32_t CEngine::control(const char *node_name, uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  m_context->activate();
  return m_pNet->control(node_name, command, param);
}

int32_t CEngine::stageRunConfig(const char *input_blob_name, int32_t reset) {
  m_pNet->setStage(input_blob_name, reset != 0);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
