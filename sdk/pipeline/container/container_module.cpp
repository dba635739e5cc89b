// What all containers of the process share: the modules that they stand on, their list, and the ids of their links.
#include "sdk/pipeline/log.h"

#include <bitset>

#include "sdk/core/module_start.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/pipeline/container/container_priv.h"
#include "sdk/pipeline/metabuf_tracer.h"
#include "sdk/pipeline/pipeline_debug.h"

using namespace yra::pipeline;

namespace {

yra::Mutex processLock;  // guards the ids, and the module's start and stop
std::bitset<ZQYRA_SDK_LINK_MAX> usedLinkIds;
yra::Module<Container> module("Module_Container", "ZQYRA_SDK_Container_printObjName");

struct Service {
  int (*start)();
  int (*stop)();
  const char *stopName;
};

constexpr Service kServices[] = {
    {ZQYRA_SDK_Utils_MetaBufInit, ZQYRA_SDK_Utils_MetaBufDeInit, "ZQYRA_SDK_Utils_MetaBufDeInit()"},
    {ZQYRA_SDK_Utils_MetabufDebug_Init, ZQYRA_SDK_Utils_MetabufDebugDeInit, "ZQYRA_SDK_Utils_MetabufDebugDeInit()"},
    {ZQYRA_SDK_Link_Init, ZQYRA_SDK_Link_DeInit, "ZQYRA_SDK_Link_DeInit()"},
    {ZQYRA_SDK_Container_CmdInit, ZQYRA_SDK_Container_CmdDeInit, "ZQYRA_SDK_Container_CmdDeInit()"},
};

// Stops the first so many, each whatever the others answer.
int stopServices(size_t count, yra::Where where) {
  int result = 0;
  for (size_t i = 0; i < count; ++i) {
    const int status = kServices[i].stop();
    if (status != 0) LOG_ERR_AT(where, "%s return error! code:%d\n", kServices[i].stopName, status);
    if (result == 0) result = status;
  }
  return result;
}

// Under the process lock.
int startFirst(yra::Where where) {
  size_t started = 0;
  while (started < std::size(kServices) && kServices[started].start() == 0) ++started;
  if (started == std::size(kServices) && yra::startModule(module, where) == 0) return 0;
  stopServices(started, where);
  return FATAL_REPORT_AT(where, -1);
}

}  // namespace

// The module holds the core once, but stops it outside the process lock: that waits for the console's thread, whose
// command may be waiting for the lock.
int ZQYRA_SDK_Container_Init(void) {
  std::unique_lock<yra::Mutex> guard(processLock);
  if (module.started()) return yra::startModule(module, YRA_HERE);
  guard.unlock();
  REQUIRE(ZQYRA_SDK_Init() == 0);
  guard.lock();
  const bool first = !module.started();
  const int status = first ? startFirst(YRA_HERE) : yra::startModule(module, YRA_HERE);
  guard.unlock();
  if (!first || status != 0) ZQYRA_SDK_DeInit();
  return status;
}

int ZQYRA_SDK_Container_DeInit(void) {
  std::unique_lock<yra::Mutex> guard(processLock);
  const bool wasStarted = module.started();
  int status = yra::stopModule(module, YRA_HERE);
  if (!wasStarted || module.started()) return status;
  status |= stopServices(std::size(kServices), YRA_HERE);
  LOG_INFO("Module Link Deinited!\n");
  guard.unlock();
  return status | ZQYRA_SDK_DeInit();
}

int ZQYRA_SDK_Container_CheckVersion(uint32_t version) {
  const auto part = [](uint32_t whole, uint32_t place) { return whole >> (24 - 8 * place) & 0xFF; };
  constexpr uint32_t kOwn = ZQYRA_SDK_CONTAINER_VERSION;
  if (part(version, 0) != part(kOwn, 0)) {
    return REFUSE(
        "Check version compatibility failed! %d.%d.%d != %d.%d.%d, please map newer header file version of core,and "
        "fill zqyra_sdk_container_init_s::version ! \n",
        part(version, 0), part(version, 1), part(version, 2), part(kOwn, 0), part(kOwn, 1), part(kOwn, 2));
  }
  LOG_WARN("App version%d.%d.%d  Core Version %d.%d.%d ! \n", part(version, 0), part(version, 1), part(version, 2),
           part(kOwn, 0), part(kOwn, 1), part(kOwn, 2));
  return 0;
}

namespace yra::pipeline {

bool LinkId::ZQYRA_Container_allocLinkId() {
  std::unique_lock<Mutex> guard(processLock);
  for (uint32_t id = 0; id < ZQYRA_SDK_LINK_MAX; ++id) {
    if (usedLinkIds[id]) continue;
    usedLinkIds[id] = true;
    id_ = id;
    return true;
  }
  guard.unlock();
  LOG_ERR("No linkId can be used!\n");
  return false;
}

LinkId::~LinkId() {
  if (id_ == ZQYRA_SDK_LINK_NONE) return;
  const std::lock_guard<Mutex> guard(processLock);
  usedLinkIds[id_] = false;
}

void enlist(Container &container) {
  const std::lock_guard<Mutex> guard(processLock);
  module.add(&container);
}

void delist(Container &container) {
  {
    const std::lock_guard<Mutex> guard(processLock);
    module.remove(&container);
  }
  while (container.visitors > 0) ZQYRA_SDK_Osa_Msleep(1);
}

LiveContainers::LiveContainers() {
  const std::lock_guard<Mutex> guard(processLock);
  if (!module.started()) return;
  module.each([&](Container &container) { containers_.push_back(&container); });
  for (Container *container : containers_) ++container->visitors;
}

LiveContainers::~LiveContainers() {
  for (Container *container : containers_) --container->visitors;
}

std::unique_lock<Mutex> holdModules() {
  return std::unique_lock<Mutex>(processLock);
}

}  // namespace yra::pipeline
