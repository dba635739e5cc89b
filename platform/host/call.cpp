#include "platform/host/call.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/host/device_memory.h"
#include "platform/host/npu.h"

namespace nvt_host {

namespace {

constexpr int kRefused = -22;
constexpr int kServices = 6;
// The service on which each one stands.
constexpr Service kBelow[kServices] = {Service::None,   Service::None,   Service::Common,
                                       Service::Memory, Service::Common, Service::Common};

struct Fault {
  uint32_t skip = 0;
  uint32_t times = 0;
  int result = 0;
};

struct Calls {
  uint32_t count = 0;
  Fault fault;
};

std::mutex mutex;
std::map<std::string, Calls, std::less<>> callsByName;  // under "" those of all functions
// Counts only the faults that were armed; what refuse turns down is not among them.
uint32_t failed = 0;
const char *lastFailed = "";
Chip theChip;

// Services are those of a process: a forked one has none.
struct Services {
  pid_t owner = 0;
  bool up[kServices] = {};
} services;

// To be called with the mutex held. After a fork the process number differs, so the child starts
// with all services down.
bool *servicesUp() {
  if (services.owner != getpid()) services = {getpid(), {}};
  return services.up;
}

// With skip 2, times 1 and result -1, two calls pass, the third gets -1 and later ones pass again.
int passFault(Fault &fault) {
  if (fault.times == 0) return 0;
  if (fault.skip > 0) {
    --fault.skip;
    return 0;
  }
  --fault.times;
  return fault.result;
}

// Allocates only at the first call of a name, so that tests can watch what a caller allocates.
Calls &callsOf(std::string_view name) {
  const auto known = callsByName.find(name);
  return known != callsByName.end() ? known->second : callsByName[std::string(name)];
}

// Each call counts twice, under "" and under its own name. A fault armed for all functions goes
// first, and while it strikes, the function's own is neither skipped nor used up.
int countCall(const char *function) {
  std::lock_guard<std::mutex> guard(mutex);
  int result = 0;
  for (const char *name : {"", function}) {
    Calls &counted = callsOf(name);
    ++counted.count;
    if (result == 0) result = passFault(counted.fault);
  }
  failed += result != 0;
  if (result != 0) lastFailed = function;
  return result;
}

bool isUp(Service service) {
  std::lock_guard<std::mutex> guard(mutex);
  return service == Service::None || servicesUp()[static_cast<int>(service)];
}

thread_local int depth = 0;

int enter(const char *function, Service needed) {
  // Raised even for a call that fails, since the destructor lowers it in any case.
  ++depth;
  const int fault = countCall(function);
  if (fault != 0) return fault;
  return isUp(needed) ? 0 : refuse(function, "its service is not started");
}

}  // namespace

Call::Call(const char *function, Service needed) : fault(enter(function, needed)) {}

Call::~Call() {
  --depth;
}

bool insideCall() {
  return depth > 0;
}

int refuse(const char *function, const char *why, ...) {
  char text[256];
  va_list args;
  va_start(args, why);
  vsnprintf(text, sizeof text, why, args);
  va_end(args);
  fprintf(stderr, "[nvt_host] %s: %s\n", function, text);
  return kRefused;
}

int startService(const char *function, Service service) {
  const Call call(function, kBelow[static_cast<int>(service)]);
  if (call.fault) return call.fault;
  if (isUp(service)) return refuse(function, "is started already");
  std::lock_guard<std::mutex> guard(mutex);
  servicesUp()[static_cast<int>(service)] = true;
  return 0;
}

int stopService(const char *function, Service service) {
  const Call call(function, service);
  if (call.fault) return call.fault;
  // A service stays up while another stands on it: Common cannot stop before Memory, Gfx and Ive
  // have.
  for (int above = 0; above < kServices; ++above) {
    if (kBelow[above] == service && isUp(static_cast<Service>(above))) return refuse(function, "is still in use");
  }
  std::lock_guard<std::mutex> guard(mutex);
  servicesUp()[static_cast<int>(service)] = false;
  return 0;
}

const Chip &chip() {
  return theChip;
}

void setChip(const Chip &chip) {
  theChip = chip;
}

void failCalls(const char *function, uint32_t skip, uint32_t times, int result) {
  std::lock_guard<std::mutex> guard(mutex);
  callsOf(function ? function : "").fault = {skip, times, result};
}

const char *lastFailedCall() {
  std::lock_guard<std::mutex> guard(mutex);
  return lastFailed;
}

uint32_t failedCalls() {
  std::lock_guard<std::mutex> guard(mutex);
  return failed;
}

uint32_t calls(const char *function) {
  std::lock_guard<std::mutex> guard(mutex);
  return callsOf(function ? function : "").count;
}

// Drops the armed faults along with the counts, but leaves the services as they are.
void reset() {
  std::lock_guard<std::mutex> guard(mutex);
  callsByName.clear();
  failed = 0;
}

Usage usage() {
  Usage usage{};
  // Starts at 1, because None always passes as up and would be counted.
  for (int service = 1; service < kServices; ++service) usage.services += isUp(static_cast<Service>(service));
  usage.blocks = blocksTaken();
  usage.mappings = mappingsTaken();
  usage.networks = networksOpen();
  usage.operations = operationsOpen();
  return usage;
}

}  // namespace nvt_host
