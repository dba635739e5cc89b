/*
 * Keeps a registry of named commands and runs them from words. ZQYRA_SDK_DebugRt looks up the
 * handler for the first word; the core's own handlers mostly build a request from constants and
 * send it through ZQYRA_SDK_Debug to the debug function of its layer. One lock guards the registry
 * and is released before a handler runs. ZQYRA_SDK_DebugCmdInit has to come before commands are
 * registered, removed or run.
 */
#include "sdk/core/debug_cmd.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "sdk/core/build_info.h"
#include "sdk/core/core.h"
#include "sdk/core/heap.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/core/osa/osa_thr.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/core/utils/utils.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "sdk/core/utils_log.h"

namespace {

// Taken from the struct, so that both change together. A name may fill all 32 bytes and then has
// no terminator there.
constexpr size_t kNameLength = sizeof zqyra_sdk_debugcmd_s::name;

constexpr char kHelp[] =
    " help     [log_file]\n"
    " thread   [log_file]            : thread   info \n"
    " thread cfg <type> <tid> <data> : config thread, if <type> is 'cpu', can set thread's cpu affinity, <data> means "
    "cpuid; if <type> is 'pri', can set thread's priority, <data> means priority.<tid> is thread id\n"
    " que      [log_file]            : data que info\n"
    " msgq     [log_file]            : msg  que info\n"
    " mutex    [log_file]            : about lock\n"
    " mem      [log_file]            : mem malloc/free info\n"
    " membt    [log_file]            : print backtrace of malloc\n"
    " sys      [log_file]            : show system info\n"
    " loglevel <level_value>         : 8(dbg) 4(info) 2(warn) 1(err), used by bit or, `-1` print all, `0` print "
    "nothing "
    "\n"
    " maps     [log_file]            : show map of mem info\n";

// Both exist while the core is started; the lock guards the tree. The tree's keys are the addresses of copies of the
// names, its values the handlers.
std::atomic<zqyra_osa_mutex_obj_s *> lock{nullptr};
zqyra_utils_rbtree_s *commands = nullptr;

// A name as far as it counts, ended also where the caller's is not.
struct Name {
  // One byte longer than the field and filled with zeros, so even a name of 32 characters ends. A
  // longer word is cut: 40 characters are looked up by their first 32. Null gives the empty name.
  char text[kNameLength + 1] = {};
  explicit Name(const char *from) {
    if (from) memcpy(text, from, strnlen(from, kNameLength));
  }
};

const char *nameOf(const zqyra_utils_rbtree_node_s *node) {
  return reinterpret_cast<const char *>(node->key);
}

zqyra_sdk_debugcmd_fn handlerOf(const zqyra_utils_rbtree_node_s *node) {
  return reinterpret_cast<zqyra_sdk_debugcmd_fn>(node->value);
}

void *printable(zqyra_sdk_debugcmd_fn handler) {
  return reinterpret_cast<void *>(handler);
}

// The following are called under the lock.

template <class F>
void eachCommand(F f) {
  // f may free the text behind the key, as ZQYRA_SDK_DebugCmdUnInit does, but must not erase the
  // node, because the step to the next one starts from it.
  for (auto *node = ZQYRA_SDK_Utils_RbTreeFirst(commands); node; node = ZQYRA_SDK_Utils_RbTreeNext(commands, node)) {
    f(node);
  }
}

// Compares with all nodes, since the tree is keyed by the addresses of the names and can't search
// by their text. At most one matches: ZQYRA_SDK_DebugCmdReg inserts a name only after this has
// found none.
zqyra_utils_rbtree_node_s *find(const Name &name) {
  zqyra_utils_rbtree_node_s *found = nullptr;
  eachCommand([&](zqyra_utils_rbtree_node_s *node) {
    if (strcmp(nameOf(node), name.text) == 0) found = node;
  });
  return found;
}

bool insert(const Name &name, zqyra_sdk_debugcmd_fn handler) {
  yra::HeapArray<char> copy = yra::heapArray<char>(sizeof name.text);
  if (!copy) return false;
  memcpy(copy.get(), name.text, sizeof name.text);
  const int64_t key = reinterpret_cast<int64_t>(copy.get());
  if (ZQYRA_SDK_Utils_RbTreeInsert(commands, key, printable(handler)) != 0) return false;
  // From here the tree's key is the only hold on the copy, and ZQYRA_SDK_DebugCmdUnReg or
  // ZQYRA_SDK_DebugCmdUnInit has to free it. On the failing paths above, the copy is still owned
  // here and goes by itself.
  copy.release();
  return true;
}

bool requireStarted(yra::Where where) {
  if (lock) return true;
  LOG_ERR_AT(where, "Call ZQYRA_SDK_Init first!\n");
  return false;
}

// Copies the names under the lock and prints them after it is released, so slow output doesn't
// block the registry. The vector may throw for want of memory; ZQYRA_SDK_DebugRt catches that.
void printHelp(const char *path) {
  std::vector<Name> names;
  {
    const yra::OsaLock guard(lock);
    eachCommand([&](const zqyra_utils_rbtree_node_s *node) { names.emplace_back(nameOf(node)); });
  }
  // Comes before the redirect, so this line still goes to the usual output and tells where the
  // rest is going.
  printf("logfile:%s\n", path ? path : "");
  const yra::StdoutRedirect redirect(path);
  printf("please enter(Compiled @ %s %s svn:%d)\n", yra::kBuildDate, yra::kBuildTime, yra::kSourceRevision);
  printf("%sSuppored cmd list:\n", kHelp);
  int index = 0;
  for (const Name &name : names) printf("Cmd_%2d: %s \n", index++, name.text);
}

const char *pathOf(int argc, char **argv) {
  return argc >= 2 ? argv[1] : nullptr;
}

// The command that hands one request to a module, with these argument words.
template <uint32_t Layer, uint32_t SubModule, uint32_t Command, uint32_t... Words>
int request(int argc, char **argv) {
  // The extra 0 keeps the array from being empty when a command has no words; argCount leaves it
  // out. "membt" gives {1, 0} with a count of 1, "que" gives {0} with a count of 0.
  uint32_t words[] = {Words..., 0};
  zqyra_sdk_debug_prm_s prm{};
  prm.cmd = Command;
  prm.args = words;
  prm.argCount = sizeof...(Words);
  prm.layer = Layer;
  prm.subModule = SubModule;
  prm.path = pathOf(argc, argv);
  return ZQYRA_SDK_Debug(&prm);
}

// Goes through a signed 64-bit number, so "-1" becomes 0xffffffff, the log level that prints all.
// Text without leading digits gives 0.
uint32_t number(const char *text) {
  return static_cast<uint32_t>(strtoll(text, nullptr, 10));
}

int configureThread(std::string_view type, uint32_t tid, uint32_t data) {
  // The first word is 1 for the processor and 0 for the priority. "thread cfg cpu 1234 2" gives
  // {1, 2}, with the object pointing at 1234, a parameter that lives only as long as this call.
  uint32_t words[] = {type == "cpu", data};
  zqyra_sdk_debug_prm_s prm{};
  prm.cmd = ZQYRA_SDK_DEBUG_THR_CFG;
  prm.args = words;
  prm.argCount = 2;
  prm.layer = ZQYRA_SDK_LAYER_OSA;
  prm.subModule = ZQYRA_SDK_OSA_THR;
  prm.object = &tid;
  return ZQYRA_SDK_Debug(&prm);
}

int threadCommand(int argc, char **argv) {
  // One or two words print the threads, the second being the log file. The configuring form has
  // exactly five; anything else gets the help and -1.
  if (argc <= 2) return request<ZQYRA_SDK_LAYER_OSA, ZQYRA_SDK_OSA_THR, ZQYRA_SDK_DEBUG_PRINT>(argc, argv);
  // The search for null words has to stay ahead of strcmp and the string views below, which can't
  // take null.
  if (argc == 5 && std::count(argv, argv + argc, nullptr) == 0 && strcmp(argv[1], "cfg") == 0) {
    const std::string_view type = argv[2];
    if (type == "pri" || type == "cpu") return configureThread(type, number(argv[3]), number(argv[4]));
  }
  printHelp(nullptr);
  return -1;
}

int mapsCommand(int argc, char **argv) {
  ZQYRA_SDK_Osa_System_DumpMaps(pathOf(argc, argv));
  return 0;
}

int helpCommand(int argc, char **argv) {
  printHelp(pathOf(argc, argv));
  return 0;
}

constexpr uint32_t kOsa = ZQYRA_SDK_LAYER_OSA;
constexpr uint32_t kUtils = ZQYRA_SDK_LAYER_UTILS;
constexpr uint32_t kPrint = ZQYRA_SDK_DEBUG_PRINT;

// ZQYRA_SDK_DebugCmdInit registers these in a loop, so a new row is enough to add a command. Names
// must differ: a second handler under one name is refused, and that fails the whole start. "mem"
// and "membt" send the same request except for its one word, 0 or 1.
constexpr zqyra_sdk_debugcmd_s kCoreCommands[] = {
    {"thread", threadCommand},
    {"que", request<kOsa, ZQYRA_SDK_OSA_QUE, kPrint>},
    {"msgq", request<kOsa, ZQYRA_SDK_OSA_MSGQ, kPrint>},
    {"mutex", request<kOsa, ZQYRA_SDK_OSA_MUTEX, kPrint>},
    {"mem", request<kUtils, ZQYRA_SDK_UTILS_MEM, kPrint, 0>},
    {"threadpool", request<kOsa, ZQYRA_SDK_OSA_THRPOOL, kPrint>},
    {"arena", request<kUtils, ZQYRA_SDK_UTILS_ARENA, ZQYRA_UTILS_ARENA_DEBUG_ALL>},
    {"arenapool", request<kUtils, ZQYRA_SDK_UTILS_ARENAPOOL, ZQYRA_UTILS_ARENAPOOL_DEBUG_TABLE>},
    {"membt", request<kUtils, ZQYRA_SDK_UTILS_MEM, kPrint, 1>},
    {"sys", request<ZQYRA_SDK_LAYER_SYSTEM, 5, kPrint>},
    {"loglevel", ZQYRA_SDK_DebugCmd_LogLevel},
    {"maps", mapsCommand},
    {"help", helpCommand},
};

}  // namespace

int ZQYRA_SDK_DebugCmdInit(void) {
  zqyra_utils_rbtree_prm_s tree{};
  tree.mode = 1;
  yra::copyName(tree.name, "core_cmdmap");
  zqyra_osa_mutex_prm_s mutex{};
  yra::copyName(mutex.name, "core_mutex");
  mutex.statFlag = 1;
  if (ZQYRA_SDK_Utils_RbTreeCreate(&commands, &tree) != 0) return FATAL_REPORT(-1);
  zqyra_osa_mutex_obj_s *made = nullptr;
  if (ZQYRA_SDK_Osa_MutexCreate(&made, &mutex) != 0) {
    ZQYRA_SDK_Utils_RbTreeDelete(commands);
    return FATAL_REPORT(-1);
  }
  // Set once the tree exists and before the loop, because ZQYRA_SDK_DebugCmdReg takes a null lock
  // as a core that isn't started and refuses.
  lock = made;
  for (const zqyra_sdk_debugcmd_s &command : kCoreCommands) {
    if (ZQYRA_SDK_DebugCmdReg(&command) == 0) continue;
    // The lock is set by now, so this takes back the commands registered so far together with the
    // tree and the lock.
    ZQYRA_SDK_DebugCmdUnInit();
    return FATAL_REPORT(-1);
  }
  return 0;
}

int ZQYRA_SDK_DebugCmdUnInit(void) {
  if (!lock) return 0;
  ZQYRA_SDK_Osa_MutexLock(lock);
  // The tree holds the names only as integer keys, so they are freed here, while its nodes can
  // still be walked.
  eachCommand([](const zqyra_utils_rbtree_node_s *node) { ZQYRA_SDK_MemFree(reinterpret_cast<void *>(node->key)); });
  const int treeStatus = ZQYRA_SDK_Utils_RbTreeDelete(commands);
  commands = nullptr;
  ZQYRA_SDK_Osa_MutexUnlock(lock);
  const int lockStatus = ZQYRA_SDK_Osa_MutexDelete(lock);
  lock = nullptr;
  // Both deletions have been tried by now, so a failure of the tree doesn't keep the lock alive.
  return treeStatus == 0 && lockStatus == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_DebugCmdReg(const zqyra_sdk_debugcmd_s *cmd) {
  if (!requireStarted(YRA_HERE)) return -1;
  if (!cmd) return FATAL_REPORT(-1);
  const Name name(cmd->name);
  if (!name.text[0] || !cmd->handler) {
    LOG_WARN("Invalid cmd:%s func:%p\n", name.text, printable(cmd->handler));
    return -1;
  }

  // These carry the outcome out of the locked part, so that the logging happens without the lock.
  // Neither is set when the insertion failed. Registering the same pair again counts as success.
  zqyra_sdk_debugcmd_fn present = nullptr;
  bool inserted = false;
  {
    const yra::OsaLock guard(lock);
    if (const zqyra_utils_rbtree_node_s *const node = find(name)) {
      present = handlerOf(node);
    } else {
      inserted = insert(name, cmd->handler);
    }
  }
  if (inserted) {
    LOG_WARN("Reg debug cmd:%s --> func:%p\n", name.text, printable(cmd->handler));
    return 0;
  }
  if (!present) return FATAL_REPORT(-1);
  if (present == cmd->handler) {
    LOG_WARN(" cmd:%s already bind to func:%p\n", name.text, printable(present));
    return 0;
  }
  LOG_WARN(" cmd:%s already bind to func:%p and not same to the reging func: %p!\n", name.text, printable(present),
           printable(cmd->handler));
  return -1;
}

int ZQYRA_SDK_DebugCmdUnReg(const char *cmdName) {
  if (!requireStarted(YRA_HERE)) return -1;
  const Name name(cmdName);
  if (!name.text[0]) {
    LOG_WARN("Invalid debug name:%s \n", name.text);
    return -1;
  }
  yra::HeapArray<char> copy;
  {
    const yra::OsaLock guard(lock);
    if (zqyra_utils_rbtree_node_s *const node = find(name)) {
      // Takes the name over before the node is erased, since the key can't be read afterwards. It
      // is freed on return, outside the lock.
      copy.reset(reinterpret_cast<char *>(node->key));
      ZQYRA_SDK_Utils_RbTreeErase(commands, node);
    }
  }
  if (!copy) {
    LOG_WARN(" cmd:%s need reg before unreg!\n", name.text);
    return -1;
  }
  LOG_WARN(" unreg cmd of %s!\n", name.text);
  return 0;
}

int ZQYRA_SDK_DebugRt(int argc, char **argv) try {
  if (!requireStarted(YRA_HERE)) return -1;
  if (argc > 0 && !argv) return FATAL_REPORT(-1);
  LOG_INFO("Cmd:\n");
  for (int i = 0; i < argc; ++i) printf(" %s ", argv[i] ? argv[i] : "");
  printf("\n");

  // Without words the name is empty and finds nothing, because ZQYRA_SDK_DebugCmdReg refuses empty
  // names. The call then ends in the help.
  const Name name(argc > 0 ? argv[0] : nullptr);
  zqyra_sdk_debugcmd_fn handler = nullptr;
  {
    // Held for the lookup only. The handler runs without it, since "help" takes the same lock and
    // other handlers may register or remove commands.
    const yra::OsaLock guard(lock);
    if (const zqyra_utils_rbtree_node_s *const node = find(name)) handler = handlerOf(node);
  }
  if (!handler) {
    LOG_WARN("invalid cmd!\n");
    printHelp(pathOf(argc, argv));
    return -1;
  }
  LOG_WARN(" Get cmd:%s func:%p\n", name.text, printable(handler));
  return handler(argc, argv);
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Debug(zqyra_sdk_debug_prm_s *request) {
  if (!request) return FATAL_REPORT(-1);
  switch (request->layer) {
    case ZQYRA_SDK_LAYER_ALL:
      // Its answer can be dropped: for a request that isn't null it is 0. The result is that of
      // the utils layer.
      ZQYRA_SDK_Osa_Debug(request);
      return ZQYRA_SDK_Utils_Debug(request);
    case ZQYRA_SDK_LAYER_OSA:
      return ZQYRA_SDK_Osa_Debug(request);
    case ZQYRA_SDK_LAYER_UTILS:
      return ZQYRA_SDK_Utils_Debug(request);
    case ZQYRA_SDK_LAYER_SYSTEM:
      return ZQYRA_SDK_Osa_System_Debug(request);
    default:
      LOG_ERR("Invalid cmd:)x%x\n", request->cmd);
      return -1;
  }
}

int ZQYRA_SDK_DebugCmd_LogLevel(int argc, char **argv) {
  if (argc < 2 || !argv[1]) {
    LOG_ERR("argc[%d] must be 2!\n", argc);
    return -1;
  }
  // The levels are bits: "6" is 4 and 2, so info and warnings.
  uint32_t mask = number(argv[1]);
  printf("setloglevel to:0x%x\n", mask);
  const zqyra_utils_log_ctrl_s control{ZQYRA_LOG_CTRL_MASK, &mask};
  return ZQYRA_SDK_Utils_Log2File_init(&control);
}
