// Platform memory. A block has a CPU view and a device view. A third copy holds what both had when they last met, which
// tells the lines that the CPU has changed since.
#include "platform/host/device_memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/host/call.h"
#include "platform/novatek/novatek_api.h"

namespace nvt_host {
namespace {

constexpr uint32_t kLine = 64;
constexpr uint32_t kPage = 4096;
constexpr uint8_t kUnset = 0xCD;  // fresh memory holds neither zeros nor plausible numbers

struct Free {
  void operator()(uint8_t *memory) const { free(memory); }
};
using View = std::unique_ptr<uint8_t[], Free>;

// Of exactly this size, so that the address sanitiser sees the first byte behind it. Not filled yet.
View makeView(uint32_t size) {
  void *memory = nullptr;
  if (posix_memalign(&memory, kPage, size) != 0) return nullptr;
  return View(static_cast<uint8_t *>(memory));
}

// The map owns the block and the block its views, so erasing it ends every address handed out for
// it. Fields up to the mappings are set by position in takeBlock, so their order matters there.
struct Block {
  std::string name;
  uint32_t ddr = 0;
  uint32_t size = 0;
  View device;
  View cpu;  // the cached mapping; a block of the common pool has none
  View met;
  std::vector<uint8_t *> mappings;                                       // uncached ones, into the device view
  std::unique_ptr<std::mutex> meeting = std::make_unique<std::mutex>();  // threads may flush one block at once
  bool deviceFilled = false;                                             // and `met` with it
};

std::mutex mutex;
std::map<uint64_t, Block> blocks;  // by physical address
// Never used twice, and above 32 bits: an address that is stale or cut finds nothing.
uint64_t nextPhys = uint64_t(1) << 32;

// Put off until the device's side is first used, so that a block which only the CPU knows costs one copy, as on the
// chip.
uint8_t *deviceSide(Block &block) {
  if (!std::exchange(block.deviceFilled, true)) {
    memset(block.device.get(), kUnset, block.size);
    if (block.met) memset(block.met.get(), kUnset, block.size);
  }
  return block.device.get();
}

uint64_t takenOn(uint32_t ddr) {
  uint64_t taken = 0;
  for (const auto &[phys, block] : blocks) taken += block.ddr == ddr ? block.size : 0;
  return taken;
}

// A physical address, or 0.
uint64_t takeBlock(const char *function, const char *name, uint32_t size, uint32_t ddr, bool cached) {
  std::lock_guard<std::mutex> guard(mutex);
  if (size == 0 || ddr >= chip().ddrs) return refuse(function, "size %u on DDR %u", size, ddr), 0;
  // A full DDR gives 0 without a message, unlike a wrong size or number.
  if (takenOn(ddr) + size > chip().ddrBytes) return 0;

  Block block{name, ddr, size, makeView(size), nullptr, nullptr, {}};
  if (cached) {
    block.cpu = makeView(size);
    block.met = makeView(size);
  }
  if (!block.device || (cached && (!block.cpu || !block.met))) return 0;
  if (cached) memset(block.cpu.get(), kUnset, size);
  const uint64_t phys = nextPhys;
  // Keeps addresses on page bounds and more than a page free behind each block, so that running
  // over one never lands in the next. Sizes 1 and 4095 move on by 8192 bytes, 4096 by 12288.
  nextPhys += (uint64_t(size) / kPage + 2) * kPage;
  blocks.emplace(phys, std::move(block));
  return phys;
}

// Compares as integers, since pointers into different allocations have no order. The lower bound
// is tested first, or the subtraction would wrap.
bool within(const uint8_t *start, uint32_t length, const void *address) {
  const auto from = reinterpret_cast<uintptr_t>(start), at = reinterpret_cast<uintptr_t>(address);
  return start && at >= from && at - from < length;
}

// Points into the map, whose entries do not move when others come or go; it holds until its own
// block is erased.
struct Place {
  Block *block = nullptr;
  uint64_t phys = 0;
  uint32_t offset = 0;
  bool cached = false;
};

Place findVirtual(const void *virt) {
  for (auto &[phys, block] : blocks) {
    for (const View *view : {&block.cpu, &block.device}) {
      if (!within(view->get(), block.size, virt)) continue;
      const auto offset = static_cast<uint32_t>(static_cast<const uint8_t *>(virt) - view->get());
      const bool cached = view == &block.cpu;
      // The device view counts only while it is mapped, as its addresses are given to callers only
      // by mmap.
      if (cached || !block.mappings.empty()) return {&block, phys + offset, offset, cached};
    }
  }
  return {};
}

// Steps back from the first block behind the address to the last one that starts at or before it.
// The whole span must fit: at offset 90 of 100 bytes, 10 fit and 11 do not. A size of 0 passes.
Place findPhysical(uint64_t phys, uint64_t size) {
  auto next = blocks.upper_bound(phys);
  if (next == blocks.begin()) return {};
  auto &[start, block] = *--next;
  const uint64_t offset = phys - start;
  if (offset >= block.size || size > block.size - offset) return {};
  return {&block, phys, static_cast<uint32_t>(offset), false};
}

// A line that the CPU has changed goes to the device, any other is taken from it.
void meet(Block &block, uint32_t from, uint32_t to) {
  std::lock_guard<std::mutex> guard(*block.meeting);
  uint8_t line[kLine];
  for (uint32_t at = from / kLine * kLine; at < to; at += kLine) {
    const size_t length = std::min(kLine, block.size - at);
    uint8_t *const met = &block.met[at], *const device = &block.device[at], *const cpu = &block.cpu[at];
    // Works on a copy, so that device and met get the same bytes.
    memcpy(line, cpu, length);
    if (memcmp(line, met, length) != 0) {
      memcpy(device, line, length);
      memcpy(met, line, length);
    } else if (memcmp(device, met, length) != 0) {
      memcpy(met, device, length);
      memcpy(cpu, device, length);
    }
  }
}

}  // namespace

// Null if the span leaves its block. The lock ends with the call, so the block must stay taken
// while the pointer is in use.
uint8_t *deviceView(uint64_t phys, uint64_t size) {
  std::lock_guard<std::mutex> guard(mutex);
  const Place place = findPhysical(phys, size);
  return place.block ? deviceSide(*place.block) + place.offset : nullptr;
}

uint32_t blocksTaken() {
  std::lock_guard<std::mutex> guard(mutex);
  return static_cast<uint32_t>(blocks.size());
}

uint32_t mappingsTaken() {
  std::lock_guard<std::mutex> guard(mutex);
  size_t mappings = 0;
  for (const auto &[phys, block] : blocks) mappings += block.mappings.size();
  return static_cast<uint32_t>(mappings);
}

}  // namespace nvt_host

using namespace nvt_host;

int hd_common_mem_init(const nvt_mem_config_s *config) {
  // With a freePid of 0 a configuration must be given, with any other it must be null.
  if ((config == nullptr) != (chip().freePid != 0)) return refuse(__func__, "the first process configures the memory");
  return startService(__func__, Service::Memory);
}

int hd_common_mem_uninit(void) {
  {
    std::lock_guard<std::mutex> guard(mutex);
    if (!blocks.empty()) {
      // Addresses only grow, so the first block is the oldest one left.
      return refuse(__func__, "%zu blocks are still taken, the first one by \"%s\"", blocks.size(),
                    blocks.begin()->second.name.c_str());
    }
  }
  return stopService(__func__, Service::Memory);
}

int hd_common_mem_alloc(const char *name, uint64_t *phys, void **virt, uint32_t size, uint32_t ddr) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  const uint64_t taken = takeBlock(__func__, name, size, ddr, true);
  if (taken == 0) return -1;
  // Taken again here, since takeBlock locks for itself.
  std::lock_guard<std::mutex> guard(mutex);
  *phys = taken;
  *virt = blocks[taken].cpu.get();
  return 0;
}

int hd_common_mem_free(uint64_t phys, void *virt) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  std::lock_guard<std::mutex> guard(mutex);
  const auto block = blocks.find(phys);
  // Both addresses must be the ones that the allocation gave; one further inside the block finds
  // nothing.
  if (block == blocks.end() || block->second.cpu.get() != virt) return refuse(__func__, "no allocation at %p", virt);
  if (!block->second.mappings.empty()) return refuse(__func__, "%s is still mapped", block->second.name.c_str());
  blocks.erase(block);
  return 0;
}

uint64_t hd_common_mem_get_block(uint32_t pool, uint32_t size, uint32_t ddr) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return NVT_INVALID_BLOCK;
  if (pool != NVT_POOL_COMMON) return refuse(__func__, "pool %u", pool), NVT_INVALID_BLOCK;
  const uint64_t phys = takeBlock(__func__, "common pool", size, ddr, false);
  // The number is the page of the address, exact because blocks start on pages. The very first
  // address, 4294967296, gives 1048576.
  return phys != 0 ? phys / kPage : NVT_INVALID_BLOCK;
}

uint64_t hd_common_mem_blk2pa(uint64_t block) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return 0;
  // Asks for a single byte just to learn whether the page is taken.
  return deviceView(block * kPage, 1) ? block * kPage : 0;
}

int hd_common_mem_release_block(uint64_t block) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  std::lock_guard<std::mutex> guard(mutex);
  const auto found = blocks.find(block * kPage);
  // A block with a CPU view came from hd_common_mem_alloc and goes back through
  // hd_common_mem_free.
  if (found == blocks.end() || found->second.cpu) return refuse(__func__, "no block of the pool");
  if (!found->second.mappings.empty()) return refuse(__func__, "the block is still mapped");
  blocks.erase(found);
  return 0;
}

void *hd_common_mem_mmap(uint32_t, uint64_t phys, uint32_t size) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return nullptr;
  std::lock_guard<std::mutex> guard(mutex);
  const Place place = findPhysical(phys, size);
  // findPhysical lets a size of 0 through, so it is refused here.
  if (!place.block || size == 0) return refuse(__func__, "nothing is taken at this address"), nullptr;
  uint8_t *const mapped = deviceSide(*place.block) + place.offset;
  // Noted once per call, so an address mapped twice has to be unmapped twice before its block can
  // go.
  place.block->mappings.push_back(mapped);
  return mapped;
}

int hd_common_mem_munmap(void *virt, uint32_t) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  std::lock_guard<std::mutex> guard(mutex);
  const Place place = findVirtual(virt);
  if (place.block) {
    std::vector<uint8_t *> &mappings = place.block->mappings;
    // Only the exact address that mmap gave will do, and one entry goes per call. The size is not
    // looked at.
    const auto mapping = std::find(mappings.begin(), mappings.end(), virt);
    if (mapping != mappings.end()) return mappings.erase(mapping), 0;
  }
  return refuse(__func__, "no mapping at %p", virt);
}

int hd_common_mem_flush_cache(void *virt, uint32_t size) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  Place place;
  {
    std::lock_guard<std::mutex> guard(mutex);
    place = findVirtual(virt);
    // Still under the common lock, because meet relies on the filling and holds only the block's
    // own.
    if (place.block) deviceSide(*place.block);
  }
  if (!place.block || size > place.block->size - place.offset) {
    return refuse(__func__, "%u bytes at %p lie in no block", size, virt);
  }
  // Copies outside the common lock, so that flushes of different blocks do not wait for each
  // other. The block must not be freed meanwhile. An uncached mapping is the device view itself
  // and needs no copy.
  if (place.cached) meet(*place.block, place.offset, place.offset + size);
  return 0;
}

int hd_common_mem_get(uint32_t query, void *record) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  if (query != NVT_MEM_VIRT_INFO) return refuse(__func__, "query %u", query);
  auto *const where = static_cast<nvt_mem_virt_s *>(record);
  std::lock_guard<std::mutex> guard(mutex);
  const Place place = findVirtual(reinterpret_cast<const void *>(where->virt));
  // An unknown address is answered with -1 and no message.
  if (!place.block) return -1;
  where->phys = place.phys;
  where->cached = place.cached;
  return 0;
}

int vendor_common_mem_get(uint32_t item, void *record) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  // The highest number, not the count: two DDRs give 1.
  if (item == NVT_MEM_MAX_DDR) return *static_cast<uint32_t *>(record) = chip().ddrs - 1, 0;
  if (item != NVT_MEM_PHYS_TO_BLOCK) return refuse(__func__, "item %u", item);
  auto *const block = static_cast<nvt_mem_block_s *>(record);
  std::lock_guard<std::mutex> guard(mutex);
  const Place place = findPhysical(block->phys, 1);
  if (!place.block) return refuse(__func__, "no block at this address");
  // Goes back to the start of the block, so that each address inside gives the same number: 5000
  // bytes into the block at 4294967296 it is still 1048576.
  block->block = (place.phys - place.offset) / kPage;
  return 0;
}

int vendor_common_get_ddrid(uint32_t pool, uint32_t, uint32_t *ddr) {
  const Call call(__func__, Service::Memory);
  if (call.fault) return call.fault;
  if (pool != NVT_POOL_COMMON && pool != NVT_POOL_PRIVATE) return refuse(__func__, "pool %u", pool);
  *ddr = chip().preferredDdr;
  return 0;
}
