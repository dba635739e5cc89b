/*
 * Tries a container out by loading it with the library, from a file that exists only in memory.
 * tryLoading starts the library, lets loads() build a graph and, where networks can run, an engine
 * or a model with its class, and stops the library again. Standard output goes to a second memory
 * file meanwhile. What comes back is sorted into a fault of the model or an obstacle of this
 * machine.
 */
#include "tools/load_check.h"

#include <sys/mman.h>
#include <unistd.h>

#include <memory>

#include "algutils/include/kepo_owner.h"
#include "graph/include/inner/node/commands.h"
#include "graph/include/kepo_grv.h"
#include "graph/src/utils/File.h"
#include "models/include/drov_ox_model.h"
#include "models/include/zqyra_od_records.h"
#include "models/src/os/OsBase.h"
#include "platform/novatek/startup.h"
#include "sdk/core/file.h"
#include "sdk/core/load_fault.h"
#include "sdk/core/stdout_redirect.h"
#include "tools/program.h"

namespace KEPO::GRV {

namespace {

// A file without a name, for what takes a path.
class MemoryFile {
 public:
  // The path leads through the open descriptor, so it needs /proc and is good only while this
  // object lives.
  explicit MemoryFile(const char *label)
      : file_(yra::keepOffStreams(memfd_create(label, MFD_CLOEXEC))), path_("/proc/self/fd/" + std::to_string(file_)) {}
  ~MemoryFile() { close(file_); }
  MemoryFile(const MemoryFile &) = delete;
  MemoryFile &operator=(const MemoryFile &) = delete;

  const std::string &path() const { return path_; }

 private:
  // Must stay ahead of path_: members are initialised in the order of declaration, and path_ is
  // made from this number.
  const int file_;
  const std::string path_;
};

kepo_grv_platform_config_t thisPlatform() {
  kepo_grv_platform_config_t platform{};
  platform.struct_size = sizeof platform;
  platform.platform_type = PLATFORM_TYPE;
  return platform;
}

// With the class that reads the network's outputs. An application can have those only that segment.
bool loadsWithClass(const std::string &path, const std::string &key) {
  drov_ox_param_t param{};
  param.plat_config = thisPlatform();
  param.max_obj_num = DROV_OS_MAX_OBJ_NUM;
  const auto models = std::make_unique<drov_ox_models_t>();
  models->num = 1;
  // make_unique has zeroed the struct, so copying one byte less than the limit leaves a closing
  // zero. A longer path would be cut.
  path.copy(models->model_names[0], DROV_OX_PATH_SIZE - 1);
  if (drov_ox_models_create(models.get(), key.c_str(), &param) != 0) return false;
  // Asked before the models are destroyed, since it reads from them.
  const bool segments = yra::models::needSegmentation(models->models[0].alg) == 0;
  // Destroying comes first in the condition, so the models are released whatever the class does.
  return drov_ox_models_destroy(models.get()) == 0 && segments;
}

bool loads(const std::string &path, const std::string &key, bool networksRunHere) {
  yra::Owned<kepo_graph_t, KEPO_GRV_Graph_Destroy> graph;
  if (KEPO_GRV_Graph_Create(graph.slot(), path.c_str(), key.c_str()) != KEPO_GRV_SOK) return false;
  if (!networksRunHere) return true;

  // Only the count matters here: a model with a "Constants" node is tried with its class instead
  // of a bare engine.
  uint32_t classes = 0;
  if (KEPO_GRV_Graph_GetNodeNamesByType(graph, "Constants", nullptr, &classes) != KEPO_GRV_SOK) return false;
  if (classes > 0) return loadsWithClass(path, key);

  // Owners are released in reverse order: the engine goes before the context and the graph it was
  // made from.
  kepo_grv_platform_config_t platform = thisPlatform();
  yra::Owned<kepo_ctx_t, KEPO_GRV_Ctx_Destroy> context;
  yra::Owned<kepo_engine_t, KEPO_GRV_Engine_Destroy> engine;
  uint32_t unread = 0;
  return KEPO_GRV_Ctx_Create(context.slot(), &platform) == KEPO_GRV_SOK &&
         KEPO_GRV_Engine_Create(engine.slot(), graph, context) == KEPO_GRV_SOK &&
         KEPO_GRV_Node_Control(engine, nullptr, NODE_CMD_NET_CHECK_SIZES, &unread) == KEPO_GRV_SOK;
}

// The file that every start of the library locks.
bool isLockable() {
  // Gives the lock back at once, so that the start of the library can take it.
  const int lock = file_lock();
  if (lock >= 0) file_unlock(lock);
  return lock >= 0;
}

}  // namespace

Loading tryLoading(const std::string &container, const std::string &key, bool networksRunHere) {
  const MemoryFile model("model"), log("log");
  if (writeFile(model.path(), container.data(), container.size()) != 0) {
    return {{}, "a copy of the model needs memory and /proc"};
  }
  // A fault left from an earlier load would otherwise be reported for this model.
  yra::forgetLoadFault();
  bool mayStart = false, isStarted = false, isLoaded = false;
  {
    // Ends with the block, so standard output is back in place before the log is read.
    const yra::StdoutRedirect redirect(log.path().c_str());
    mayStart = isLockable();
    isStarted = mayStart && IT_SDK_Init() == 0;  // first, since the core's memory service takes blocks from the chip
    if (isStarted) {
      isLoaded = yra::tools::withCore([&] { return loads(model.path(), key, networksRunHere); });
      IT_SDK_DeInit();
    }
  }
  if (isLoaded) return {};
  if (!mayStart) return {{}, "/var/nova_file.lock can't be written"};
  if (const yra::LoadFault fault = yra::loadFault()) return {fault.text, {}};
  std::string text;
  // Comes before the test of isStarted, so that the log is shown for a failed start too.
  if (yra::tools::readFile(log.path(), text)) fputs(text.c_str(), stderr);
  if (!isStarted) return {{}, "the library can't start"};
  return {"the library can't load this model", {}};
}

}  // namespace KEPO::GRV
