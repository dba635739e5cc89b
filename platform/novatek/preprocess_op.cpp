/*
 * Keeps a table from thread id to that thread's pre-processing operation on the chip and the work
 * buffer that goes with it. Get_Op_ProcId looks the caller up and, on a miss, first clears away
 * the operations of ended threads and then opens a new one. Del_Op_ProcId takes entries out of the
 * table and releases them. The table is touched only under gstOpWorkBuf_mutex, while the calls
 * that open, close, allocate and free run without it. The last stop in startup.cpp releases all
 * operations before it stops the NPU and the memory service.
 */
#include "platform/novatek/preprocess_op.h"

#include <errno.h>
#include <signal.h>
#include <unistd.h>

#include <map>
#include <mutex>
#include <optional>

#include "platform/novatek/block.h"
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/print.h"
#include "sdk/core/immortal.h"
#include "sdk/core/sync.h"

namespace {

struct OpWorkBuf {
  void *virt;
  uint64_t phys;
  uint32_t size;
  int32_t proc_id_;
  int32_t pid;
};

using Ops = std::map<uint32_t, OpWorkBuf>;  // by thread id

yra::Immortal<Ops> gstOpWorkBuf_map;
yra::Mutex gstOpWorkBuf_mutex;

// Moves the matching entries into a map of their own, so that the caller can release them without
// the mutex and no other thread finds them meanwhile. The nodes themselves move, so nothing is
// allocated.
template <class Which>
Ops takeOut(Which which) {
  std::lock_guard<yra::Mutex> guard(gstOpWorkBuf_mutex);
  Ops taken;
  for (auto op = gstOpWorkBuf_map->begin(); op != gstOpWorkBuf_map->end();) {
    // extract invalidates op, so its successor is fetched first.
    const auto next = std::next(op);
    if (which(*op)) taken.insert(gstOpWorkBuf_map->extract(op));
    op = next;
  }
  return taken;
}

// Asks the kernel itself, since /proc may be that of other processes, or missing.
bool hasEnded(const Ops::value_type &op) {
  // Signal 0 delivers nothing and only tests whether the thread exists in that process. Another
  // error, such as EPERM, leaves the operation in the table.
  return tgkill(op.second.pid, static_cast<pid_t>(op.first), 0) != 0 && errno == ESRCH;
}

int freeWorkBuffer(const OpWorkBuf &op) {
  const int status = IT_SDK_memFree(op.phys, op.virt, op.size);
  if (status == 0) return 0;
  NVT_ERROR_IN("Del_Op_ProcId", "IT_SDK_memFree op_work_buf size=%d failed, proc_id=%d , ret=%d\n\n", op.size,
               op.proc_id_, status);
  return -1;
}

int closeOp(const OpWorkBuf &op) {
  const int status = NVT_CALL(vendor_ai3_op_uninit_preprocess, op.proc_id_);
  if (status == 0) return 0;
  NVT_ERROR_IN("Del_Op_ProcId", "vendor_ai3_op_uninit_preprocess proc_id=%d failed, ret=%d\n\n", op.proc_id_, status);
  return -1;
}

// Releases every operation taken out of the table. One that does not close goes back into it, and the others are
// released all the same.
int release(Ops taken, const char *how) {
  int result = 0;
  for (auto next = taken.begin(); next != taken.end();) {
    const auto op = next++;
    // A copy, since work is still read after the entry has been erased.
    const auto [tid, work] = *op;
    const bool ours = work.pid == getpid();  // a forked process finds its parent's operations in the table
    // The operation is closed before its buffer is freed, as it may use the buffer until then.
    if (ours && closeOp(work) != 0) {
      result = -1;
      continue;
    }
    // Once closed, the entry must not return to the table, even if freeing the buffer fails, or a
    // later release would close the operation a second time. An inherited entry is dropped here
    // with nothing closed or freed.
    taken.erase(op);
    if (ours && freeWorkBuffer(work) != 0) {
      result = -1;
      continue;
    }
    if (Environment::get_npu_print_level() >= 4) {
      NVT_PRINT_IN("Del_Op_ProcId", Info, "%srelease gstOpWorkBuf_map: tid(%d)-proc_id(%d) sucess!!\r\n\n", how, tid,
                   work.proc_id_);
    }
  }
  std::lock_guard<yra::Mutex> guard(gstOpWorkBuf_mutex);
  // Only entries that failed to close are still in taken.
  gstOpWorkBuf_map->merge(taken);
  return result;
}

std::optional<int32_t> findOwn() {
  std::lock_guard<yra::Mutex> guard(gstOpWorkBuf_mutex);
  const auto op = gstOpWorkBuf_map->find(gettid());
  return op == gstOpWorkBuf_map->end() ? std::nullopt : std::optional<int32_t>(op->second.proc_id_);
}

int releaseOwn(uint32_t procId) {
  const std::optional<int32_t> own = findOwn();
  if (!own) {
    NVT_ERROR_IN("Del_Op_ProcId", "Now tid=%d not in gstOpWorkBuf_map, Invalid Param!!!\n\n", gettid());
    return -1;
  }
  if (static_cast<uint32_t>(*own) != procId) {
    NVT_ERROR_IN("Del_Op_ProcId", "op_wkbuf.proc_id_=%d unequal Procid=%d, Invalid Param!!!\n\n", *own, procId);
    return -1;
  }
  // If another thread has released everything since findOwn, the taken map is empty and the result
  // is 0.
  return release(takeOut([tid = uint32_t(gettid())](const auto &op) { return op.first == tid; }), "");
}

// The entry comes first: once the operation is open, nothing fails any more.
int32_t openOwn() try {
  Ops own;
  OpWorkBuf &op = own[gettid()];
  nvt_ai_op_mem_s memory{};
  // This first call yields the size of the work buffer; the init call below then receives the
  // buffer itself.
  int status = NVT_CALL(vendor_ai3_op_eval_preprocess, &memory);
  if (status != 0) {
    NVT_ERROR_IN("Get_Op_ProcId", "vendor_ai3_op_eval_preprocess failed, ret=%d\n\n", status);
    return -1;
  }
  nvt::Block work;
  if (work.allocate(memory.work.size, "op_work_buf") != 0) {
    NVT_ERROR_IN("Get_Op_ProcId", "IT_SDK_memAlloc op_work_buf failed, size=%d\n\n", memory.work.size);
    return -1;
  }
  memory = {0, work.memory()};
  uint32_t procId = 0;
  status = NVT_CALL(vendor_ai3_op_init_preprocess, &procId, &memory);
  if (status != 0) {
    NVT_ERROR_IN("Get_Op_ProcId", "vendor_ai3_op_init_preprocess failed, ret=%d\n\n", status);
    return -1;
  }
  op = {work.virt(), work.memory().phys, work.memory().size, static_cast<int32_t>(procId), getpid()};
  // The buffer now belongs to the table entry, and freeWorkBuffer gives it back later.
  work.detach();
  std::lock_guard<yra::Mutex> guard(gstOpWorkBuf_mutex);
  gstOpWorkBuf_map->merge(own);
  return static_cast<int32_t>(procId);
} catch (const std::bad_alloc &) {
  NVT_ERROR_IN("Get_Op_ProcId", "no memory for gstOpWorkBuf_map\n\n");
  return -1;
}

}  // namespace

int32_t Get_Op_ProcId(void) {
  // Once a thread has its operation, a call ends here after one lookup, so the sweep for ended
  // threads runs only when a new one is opened.
  if (const std::optional<int32_t> own = findOwn()) return *own;

  // What an ended thread's operation cannot release must not keep this one from opening its own.
  const int status = Del_Op_ProcId(NVT_OP_RELEASE_ENDED);
  if (status != 0) NVT_ERROR("Del_Op_ProcId 0xff00 failed, ret=%d\n\n", status);

  const int32_t procId = openOwn();
  if (procId >= 0) NVT_INFO("Get_Op_ProcId gstOpWorkBuf_map: tid=%d, proc_id=%d\n\n", gettid(), procId);
  return procId;
}

// The two release codes are tested first, so 65280 and 65535 are never compared with an operation
// number. With any other key a thread can release only its own operation.
int Del_Op_ProcId(uint32_t key) {
  if (key == NVT_OP_RELEASE_ALL) return release(takeOut([](const auto &) { return true; }), "0xffff ");
  if (key == NVT_OP_RELEASE_ENDED) return release(takeOut(hasEnded), "0xff00 ");
  return releaseOwn(key);
}
