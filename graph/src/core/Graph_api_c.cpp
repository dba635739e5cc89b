// The plain functions of graphs.
#include "graph/src/utils/log.h"

#include <algorithm>

#include "graph/src/core/Graph.h"
#include "graph/src/utils/Env.h"

using namespace KEPO::GRV;

namespace {

// Answers a question for names: their number, or as many as the caller has room for.
int32_t answer(const IGraph::Names &all, const char **names, uint32_t *num) {
  // With names null this gives the full count, so a caller can ask for the size first. Otherwise
  // *num is the room on entry and the number stored on return: of 5 names, room for 3 gives 3 and
  // room for 8 gives 5. A shortened list is still a success.
  const auto count = static_cast<uint32_t>(all.size());
  if (!names) {
    *num = count;
    return KEPO_GRV_SOK;
  }
  if (*num == 0) return -1;
  *num = std::min(*num, count);
  // The pointers lead into the strings of the given list, which must outlive the caller's use of
  // them.
  std::transform(all.begin(), all.begin() + *num, names, [](const std::string &name) { return name.c_str(); });
  return KEPO_GRV_SOK;
}

}  // namespace

int32_t KEPO_GRV_Graph_Create_inner(kepo_graph_t *graph, const char *model_file, const char *key, const void *mem,
                                    uint64_t len, graph_register_node_param_t *nodes, uint32_t num) {
  // Either a file name or a block of memory with a length is needed. With a file name, mem and len
  // are not looked at here but still handed on.
  if (!model_file && (!mem || len == 0)) {
    ALG_LOG_ERR("model_file is null and mem:%p == null or size:%d == 0\n", mem, static_cast<int>(len));
    return -1;
  }
  const char *versions = nullptr;
  if (const int32_t status = zqgrv_check_version(&versions); status < 0) {
    ALG_LOG_ERR("version check failed\n");
    return status;
  }
  // Failures up to this point leave *graph as it was; later ones leave it null.
  if (!graph || !key || !*key) return -1;
  *graph = nullptr;
  return guarded([=] {
    // Owned here until release, so a failed load, or one cut short while printing, leaves no graph
    // behind.
    auto created = std::make_unique<IGraph>();
    if (created->create(model_file, key, mem, len, nodes, num) != KEPO_GRV_SOK) return -1;
    if (get_env_graph_print_params_switch() != 0) created->print();
    *graph = created.release();
    return int{KEPO_GRV_SOK};
  });
}

int32_t KEPO_GRV_Graph_Create(kepo_graph_t *graph, const char *model_file, const char *key) {
  return KEPO_GRV_Graph_Create_inner(graph, model_file, key, nullptr, 0, nullptr, 0);
}

int32_t KEPO_GRV_Graph_CreateFromMem(kepo_graph_t *graph, const void *mem, uint32_t len, const char *key) {
  return KEPO_GRV_Graph_Create_inner(graph, nullptr, key, mem, len, nullptr, 0);
}

int32_t KEPO_GRV_Graph_CreateFromMem64(kepo_graph_t *graph, const void *mem, uint64_t len, const char *key) {
  return KEPO_GRV_Graph_Create_inner(graph, nullptr, key, mem, len, nullptr, 0);
}

int32_t KEPO_GRV_Graph_CreateWithNodes(kepo_graph_t *graph, const char *model_file, const char *key,
                                       graph_register_node_param_t *nodes, uint32_t num) {
  return KEPO_GRV_Graph_Create_inner(graph, model_file, key, nullptr, 0, nodes, num);
}

int32_t KEPO_GRV_Graph_Destroy(kepo_graph_t graph) {
  if (!graph) return -1;
  // destroy is tried only on a block that carries the mark of a live graph, and it refuses while
  // engines count as users. In both cases the handle is not freed.
  if (!IGraph::valid(graph) || graph->destroy() != KEPO_GRV_SOK) {
    ALG_LOG_ERR("Destroy graph(%p) failed, maybe it has been destroyed\n", static_cast<void *>(graph));
    return -1;
  }
  delete graph;
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Graph_SetOpt(kepo_graph_t graph, int32_t opt) {
  if (!graph) return -1;
  if (opt >= KEPO_GRV_GRAPH_OPT_MAX) {
    ALG_LOG_ERR("graph setopt param opt:%d is >= maxvalue:%d\n", opt, KEPO_GRV_GRAPH_OPT_MAX);
    return -1;
  }
  return guarded([=] {
    // Options pile up in the order of the calls; a repeated one is stored again.
    graph->m_options.push_back(opt);
    return int{KEPO_GRV_SOK};
  });
}

// The names belong to the graph and must not be used after it is destroyed.
int32_t KEPO_GRV_Graph_GetInputBlobNames(kepo_graph_t graph, const char **names, uint32_t *num) {
  return graph && num ? answer(graph->inputBlobNames(), names, num) : -1;
}

int32_t KEPO_GRV_Graph_GetOutputBlobNames(kepo_graph_t graph, const char **names, uint32_t *num) {
  return graph && num ? answer(graph->outputBlobNames(), names, num) : -1;
}

int32_t KEPO_GRV_Graph_GetNodeNamesByType(kepo_graph_t graph, const char *type_name, const char **names,
                                          uint32_t *num) {
  // The lack of room is tested here although answer tests it too, because a refused call must not
  // replace the list that an earlier answer points into.
  if (!graph || !num || !type_name || (names && *num == 0)) return -1;
  return guarded([=] {
    // Kept in the graph so that the pointers outlast this call. The next call for any type
    // replaces the list, and pointers from the one before are then stale.
    graph->m_names_by_type = graph->get_node_names_by_type(type_name);
    return answer(graph->m_names_by_type, names, num);
  });
}

int32_t KEPO_GRV_Graph_GetNodeValue(kepo_graph_t graph, const char *node_name, const char *value_key,
                                    node_value_t *value) {
  if (!graph || !node_name || !value_key || !value) return -1;
  const int32_t status =
      guarded(KEPO_GRV_NO_MEMORY, [=] { return graph->get_node_value(node_name, value_key, value); });
  if (status != KEPO_GRV_SOK) ALG_LOG_WARN("get node value fail, don't worry~\n");
  return status;
}
