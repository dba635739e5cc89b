// Debug requests to containers, which pass them on to their links.
#include "sdk/pipeline/log.h"

#include "sdk/core/stdout_redirect.h"
#include "sdk/pipeline/container/container_priv.h"
#include "sdk/pipeline/debug_request.h"
#include "sdk/pipeline/pipeline_debug.h"

using namespace yra::pipeline;

namespace {

using Request = zqyra_sdk_debug_prm_s;

int printTitle(const Container &container) {
  if (container.linkCount == 0) return REFUSE("Container not ready!\n");
  LOG_TABLE("Container:%s algCnt:%d linkThreadCnt:%d\n", container.name, container.algCount.load(),
            container.linkCount.load());
  return 0;
}

// The last link's status.
int askLinks(Container &container, const Request &request) {
  int status = 0;
  for (const LinkNode &node : container.links()) status = ZQYRA_BaseLink_Debug(*node.link, request);
  return status;
}

int ZQYRA_Container_DebugDrawPipeline(Container &container, const Request &request) {
  if (printTitle(container) != 0) return -1;
  for (const LinkNode &node : container.links()) {
    LOG_TABLE("|%4s|%-64s|%-8s|%-7s|\n", "id", "name", "linkmode", "runmode");
    LOG_TABLE("|%s|\n", std::string(86, '-').c_str());
    LOG_TABLE("|%4d|%-64s|%-8s|0x%-5x|\n", uint32_t{node.id}, node.link->name(),
              node.linkmode == ZQYRA_SDK_LINKMODE_PARALLEL ? "Parallel" : "Single", node.runmode);
    ZQYRA_BaseLink_Debug(*node.link, request);
  }
  printf("|--%s \n", hostLinkName(*container.hostLink));

  printBanner("DataFlow Start");
  askLinks(container, request);
  printf("|--%s \n", hostLinkName(*container.hostLink));
  printBanner("DataFlow End");

  uint32_t report = kCameras;
  Request cameras = request;
  cameras.args = &report;
  printBanner("Alg CamInfo");
  const int status = askLinks(container, cameras);
  printBanner("Alg CamInfo End");
  return status;
}

int ZQYRA_Container_DebugLink(Container &container, const Request &request) {
  const bool hostOnly = request.cmd == ZQYRA_SDK_DEBUG_PRINT && valueOf(request) == kToggleTiming;
  if (hostOnly && container.linkCount > 0) return ZQYRA_SDK_HostLink_Debug(container.hostLink.get(), &request);
  if (printTitle(container) != 0) return -1;
  const int status = askLinks(container, request);
  return status | ZQYRA_SDK_HostLink_Debug(container.hostLink.get(), &request);
}

int switchTimingMarks(Container &container, const Request &request) {
  const int status = ZQYRA_Container_DebugLink(container, request);
  container.debugTime = valueOf(request) != 0;
  return status;
}

int debugAlgorithms(Container &container, const Request &request) {
  if (algorithmOf(request) == kAllAlgorithms) return askLinks(container, request);
  if (const LinkNode *const node = ZQYRA_Container_FindLink(container, algorithmOf(request))) {
    return ZQYRA_BaseLink_Debug(*node->link, request);
  }
  LOG_TABLE("alg id:%d is not exist\n", algorithmOf(request));
  return 0;
}

struct Action {
  const char *startTitle;
  const char *endTitle;
  int (*run)(Container &container, const Request &request);
};

constexpr Action kDraw{"Container Debug Start:pl df", "Container Debug End", ZQYRA_Container_DebugDrawPipeline};
constexpr Action kListChannels{"Container ChlList Start:pl data", "Container ChlList End", ZQYRA_Container_DebugLink};
constexpr Action kAskLinks{"Container Debug Start:pl cmd", "Container Debug End", ZQYRA_Container_DebugLink};
constexpr Action kSwitchMarks{"Container Debug Start:pl cmd", "Container Debug End", switchTimingMarks};
constexpr Action kSwitchTracer{"Thread tracer Debug", "Thread tracer Debug End", ZQYRA_Container_DebugLink};
constexpr Action kDebugAlgorithms{"Container Debug Start:alg debug", "Container Debug End", debugAlgorithms};

// Null for a report that does not exist.
const Action *actionOf(const Request &request) {
  if (request.cmd == ZQYRA_SDK_DEBUG_SET_FLAG)
    return request.subModule == kThreadTracer ? &kSwitchTracer : &kSwitchMarks;
  switch (valueOf(request)) {
    case kTopology:
      return &kDraw;
    case kChannels:
      return &kListChannels;
    case kCommands:
    case kToggleTiming:
    case kTimingInterval:
      return &kAskLinks;
    case kAlgorithms:
      return &kDebugAlgorithms;
    default:
      return nullptr;
  }
}

int visit(const Action &action, const Request &request) {
  const yra::StdoutRedirect redirect(request.path);
  const LiveContainers containers;
  const void *const only = &action == &kDebugAlgorithms ? nullptr : request.object;
  printBanner(action.startTitle);
  if (&action == &kDraw) {
    LOG_TABLE("Container cnt:%d,  container therad and data info,pls see : thread/que/msgq/... \n",
              static_cast<int>(containers.all().size()));
  }
  int status = 0;
  for (Container *container : containers.all()) {
    if (!only || only == &container->slots) status |= action.run(*container, request);
  }
  printBanner(action.endTitle);
  return status;
}

}  // namespace

int ZQYRA_SDK_Container_Debug(const Request *request) {
  REQUIRE(request);
  if (request->cmd > ZQYRA_SDK_DEBUG_PRINT) return REFUSE("Invalid cmd:0x%x\n", request->cmd);
  if (request->cmd == ZQYRA_SDK_DEBUG_RESET) return 0;
  if (const Action *const action = actionOf(*request)) return guarded([&] { return visit(*action, *request); });
  LOG_WARN("Invalid param\n");
  return 0;
}

int ZQYRA_SDK_Container_Debug_Wrap(const Request *request) {
  REQUIRE(request);
  if (request->layer == kContainerLayer) return ZQYRA_SDK_Container_Debug(request);
  if (request->layer != kLinkManagerLayer) return REFUSE("Invalid cmd:)x%x\n", request->cmd);
  return ZQYRA_SDK_Link_Debug(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(request->object)), request);
}
