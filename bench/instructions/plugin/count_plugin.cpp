// A plugin for qemu-aarch64 7.2 that counts the instructions each thread of the guest executes, and tells the guest
// when it asks (mark.h). With the argument "profile=on" it also prints where they went.
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <map>
#include <unordered_map>

#include "mark.h"

// Debian ships no header for the emulator's plugin interface. This is the part of version 1 that is used here.
extern "C" {
struct qemu_plugin_tb;
struct qemu_plugin_insn;
void qemu_plugin_register_vcpu_tb_trans_cb(uint64_t id, void (*)(uint64_t id, qemu_plugin_tb *));
void qemu_plugin_register_vcpu_tb_exec_cb(qemu_plugin_tb *, void (*)(unsigned cpu, void *data), int flags, void *data);
void qemu_plugin_register_vcpu_syscall_cb(uint64_t id,
                                          void (*)(uint64_t id, unsigned cpu, int64_t number, uint64_t, uint64_t,
                                                   uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t));
size_t qemu_plugin_tb_n_insns(const qemu_plugin_tb *);
qemu_plugin_insn *qemu_plugin_tb_get_insn(const qemu_plugin_tb *, size_t index);
uint64_t qemu_plugin_insn_vaddr(const qemu_plugin_insn *);
void *qemu_plugin_insn_haddr(const qemu_plugin_insn *);
const char *qemu_plugin_insn_symbol(const qemu_plugin_insn *);

int qemu_plugin_version = 1;
int qemu_plugin_install(uint64_t id, const void *info, int argc, char **argv);
}

namespace {

constexpr int64_t kGuestGetpid = 172;

// Instructions that run straight through. The emulator may run a block until the process ends, so none is freed.
struct Block {
  uint64_t length;
  const char *function;
};

bool profiling = false;
uintptr_t guestBase = 0;  // where the guest's address 0 lies in the emulator
thread_local uint64_t executed = 0;
thread_local std::unordered_map<const char *, uint64_t> executedIn;

void onExecute(unsigned, void *data) {
  const Block &block = *static_cast<const Block *>(data);
  executed += block.length;
  if (profiling) executedIn[block.function] += block.length;
}

void onTranslate(uint64_t, qemu_plugin_tb *tb) {
  const qemu_plugin_insn *first = qemu_plugin_tb_get_insn(tb, 0);
  guestBase = reinterpret_cast<uintptr_t>(qemu_plugin_insn_haddr(first)) - qemu_plugin_insn_vaddr(first);
  const char *function = profiling ? qemu_plugin_insn_symbol(first) : nullptr;
  auto *block = new Block{qemu_plugin_tb_n_insns(tb), function ? function : "(shared libraries)"};
  qemu_plugin_register_vcpu_tb_exec_cb(tb, onExecute, 0, block);
}

// Every function with at least a fiftieth of the count.
void printProfile() {
  std::multimap<uint64_t, const char *, std::greater<>> byCount;
  for (const auto &[function, count] : executedIn) byCount.emplace(count, function);
  for (const auto &[count, function] : byCount) {
    if (count * 50 >= executed) fprintf(stderr, "    %5.1f %%  %s\n", 100.0 * count / executed, function);
  }
}

void onSystemCall(uint64_t, unsigned, int64_t number, uint64_t mark, uint64_t address, uint64_t, uint64_t, uint64_t,
                  uint64_t, uint64_t, uint64_t) {
  if (number != kGuestGetpid || mark != kCountMark) return;
  if (address != 0) {
    memcpy(reinterpret_cast<void *>(guestBase + address), &executed, sizeof executed);
    if (profiling) printProfile();
  }
  executed = 0;
  executedIn.clear();
}

}  // namespace

int qemu_plugin_install(uint64_t id, const void *, int argc, char **argv) {
  profiling = argc > 0 && strcmp(argv[0], "profile=on") == 0;
  qemu_plugin_register_vcpu_tb_trans_cb(id, onTranslate);
  qemu_plugin_register_vcpu_syscall_cb(id, onSystemCall);
  return 0;
}
