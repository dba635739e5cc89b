// The NPU as a device: start and stop, what it tells of itself and of blobs, and how busy it was.
#include <atomic>
#include <cstring>

#include "platform/host/call.h"
#include "platform/host/device_memory.h"
#include "platform/host/npu.h"
#include "platform/novatek/novatek_api.h"

namespace nvt_host {
namespace {

using Clock = std::chrono::steady_clock;

// Nanoseconds of work since the last vendor_ai3_dev_perf_begin. Atomic, so that runs can add to it
// while another thread reads or clears it.
std::atomic<Clock::rep> busy{0};
std::atomic<Clock::time_point> countedSince{Clock::time_point()};

}  // namespace

void addBusyTime(std::chrono::nanoseconds time) {
  busy += time.count();
}

}  // namespace nvt_host

using namespace nvt_host;

int vendor_ai3_dev_init(const nvt_ai_dev_config_s *) {
  return startService(__func__, Service::Npu);
}

int vendor_ai3_dev_uninit(void) {
  // A network counts until it is closed, even when it is stopped, so stopping alone does not let
  // the service go down.
  if (networksOpen() + operationsOpen() > 0) return refuse(__func__, "networks or operations are still open");
  return stopService(__func__, Service::Npu);
}

int vendor_ai3_dev_set(uint32_t item, const void *value) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  // Accepted without effect; the value is not read.
  if (item == NVT_AI_OPTION_23 || item == NVT_AI_OPTION_24) return 0;
  if (item != NVT_AI_SHADOW_BUFFER) return refuse(__func__, "item %u", item);
  const auto &shadow = *static_cast<const nvt_ai_shadow_s *>(value);
  // The size must equal the chip's exactly, not just suffice, and deviceView must find all of it
  // in one taken block.
  const bool usable = shadow.valid == 1 && shadow.memory.size == chip().shadowBuffer &&
                      deviceView(shadow.memory.phys, shadow.memory.size);
  return usable ? 0 : refuse(__func__, "this is no shadow buffer");
}

int vendor_ai3_dev_get(uint32_t item, void *value) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  switch (item) {
    case NVT_AI_SHADOW_BUFFER:
      static_cast<nvt_ai_shadow_s *>(value)->memory.size = chip().shadowBuffer;
      return 0;
    case NVT_AI_VERSION:
      *static_cast<nvt_ai_version_s *>(value) = {"host", "host", "host"};
      return 0;
    case NVT_AI_MODEL_INFO:
    case NVT_AI_IO_COUNT:
    case NVT_AI_IO_INFO:
      // value carries the question as well as the answer: the blob's memory record is read from it
      // before the answer overwrites it.
      return queryModel(__func__, item, value);
  }
  return refuse(__func__, "item %u", item);
}

int vendor_ai3_dev_perf_begin(uint32_t) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  busy = 0;
  countedSince = Clock::now();
  return 0;
}

int vendor_ai3_dev_perf_end(uint32_t, nvt_ai_util_s *util) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto passed = (Clock::now() - countedSince.load()).count();
  util->count = 1;
  strcpy(util->entries[0].name, "NPU");
  util->entries[0].timeUs = static_cast<uint32_t>(busy / 1000);
  // In hundredths of a percent: with a clock that ticks in nanoseconds, 0.25 s of work in 1 s
  // gives 250000000 * 10000 / 1000000000 = 2500. Testing passed avoids a division by zero when no
  // tick lies between the two calls.
  util->entries[0].util = static_cast<uint32_t>(passed > 0 ? busy * 10000 / passed : 0);
  return 0;
}
