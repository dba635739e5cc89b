// Start and stop of the chip's services, and the two image engines' own.
#include "platform/host/call.h"
#include "platform/novatek/novatek_api.h"

using namespace nvt_host;

int vendor_common_get(uint32_t item, void *value) {
  const Call call(__func__, Service::None);
  if (call.fault) return call.fault;
  if (item != NVT_COMMON_FREE_PID) return refuse(__func__, "item %u", item);
  *static_cast<uint32_t *>(value) = chip().freePid;
  return 0;
}

// The flags must hold the number that vendor_common_get tells, together with the init flag. Wrong
// ones are refused before the call is counted, so they spend no armed fault.
int hd_common_init(uint32_t flags) {
  if (flags != (chip().freePid | NVT_COMMON_INIT_FLAG)) return refuse(__func__, "flags 0x%x", flags);
  return startService(__func__, Service::Common);
}

// Refused until memory and both image engines have been stopped.
int hd_common_uninit(void) {
  return stopService(__func__, Service::Common);
}

int hd_gfx_init(void) {
  return startService(__func__, Service::Gfx);
}

int hd_gfx_uninit(void) {
  return stopService(__func__, Service::Gfx);
}

int vendor_ive_init(void) {
  return startService(__func__, Service::Ive);
}

int vendor_ive_uninit(void) {
  return stopService(__func__, Service::Ive);
}
