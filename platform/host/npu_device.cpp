// The NPU as a device: start and stop, its shadow buffer, and how busy it was.
#include "platform/host/call.h"
#include "platform/host/device_memory.h"
#include "platform/host/npu.h"
#include "platform/novatek/novatek_api.h"

namespace nvt_host {

uint32_t networksOpen() {
  return 0;
}
uint32_t operationsOpen() {
  return 0;
}

}  // namespace nvt_host

using namespace nvt_host;

int vendor_ai3_dev_init(const nvt_ai_dev_config_s *) {
  return startService(__func__, Service::Npu);
}

int vendor_ai3_dev_uninit(void) {
  if (networksOpen() + operationsOpen() > 0) return refuse(__func__, "networks or operations are still open");
  return stopService(__func__, Service::Npu);
}

int vendor_ai3_dev_set(uint32_t item, const void *value) {
  if (const int fault = enter(__func__, Service::Npu)) return fault;
  if (item == NVT_AI_OPTION_23 || item == NVT_AI_OPTION_24) return 0;
  if (item != NVT_AI_SHADOW_BUFFER) return refuse(__func__, "item %u", item);
  const auto &shadow = *static_cast<const nvt_ai_shadow_s *>(value);
  const bool usable = shadow.valid == 1 && shadow.memory.size == chip().shadowBuffer &&
                      deviceView(shadow.memory.phys, shadow.memory.size);
  return usable ? 0 : refuse(__func__, "this is no shadow buffer");
}

int vendor_ai3_dev_get(uint32_t item, void *value) {
  if (const int fault = enter(__func__, Service::Npu)) return fault;
  if (item != NVT_AI_SHADOW_BUFFER) return refuse(__func__, "item %u", item);
  static_cast<nvt_ai_shadow_s *>(value)->memory.size = chip().shadowBuffer;
  return 0;
}
