#include "sdk/core/osa/osa_mutex.h"

#include <errno.h>
#include <pthread.h>

#include <atomic>
#include <vector>

#include "sdk/core/heap.h"
#include "sdk/core/module_debug.h"
#include "sdk/core/stdout_redirect.h"

struct zqyra_osa_mutex_obj_s : yra::ModuleObject {
  pthread_mutex_t mutex;
  std::atomic<uint32_t> statFlag{0};  // counts while it is 1
  zqyra_osa_atomic_t locks = 0;
  zqyra_osa_atomic_t unlocks = 0;
};

namespace {

yra::Module<zqyra_osa_mutex_obj_s> module(nullptr, "ZQYRA_SDK_Osa_MutexPrintObjName");
yra::Mutex startMutex;

void setFlag(zqyra_osa_mutex_obj_s *mutex, const zqyra_sdk_debug_prm_s &request) {
  const yra::Where as{"ZQYRA_SDK_Osa_MutexDebugSetEn", __LINE__};
  LOG_INFO_AT(as, "Total Mutex cnt:%d\n", module.count());
  yra::setStatFlag(module, mutex, request);
}

void reset(zqyra_osa_mutex_obj_s *mutex) {
  const yra::Where as{"ZQYRA_SDK_Osa_MutexDebugReset", __LINE__};
  LOG_INFO_AT(as, "[Reset] Mutex cnt:%d\n", module.count());
  module.each(mutex, [](zqyra_osa_mutex_obj_s &m) {
    __atomic_store_n(&m.locks, 0, __ATOMIC_RELAXED);
    __atomic_store_n(&m.unlocks, 0, __ATOMIC_RELAXED);
  });
}

struct Row {
  uint32_t id;
  char name[128];
  uint32_t flag, locks, unlocks;
};

void print(zqyra_osa_mutex_obj_s *mutex, const char *path) {
  std::vector<Row> rows;
  module.each(mutex, [&](zqyra_osa_mutex_obj_s &m) {
    Row row{m.id, {}, m.statFlag, 0, 0};
    yra::copyName(row.name, m.name);
    if (row.flag == 1) {
      row.locks = ZQYRA_SDK_Osa_AtomicGet(&m.locks);
      row.unlocks = ZQYRA_SDK_Osa_AtomicGet(&m.unlocks);
    }
    rows.push_back(row);
  });

  const yra::StdoutRedirect redirect(path);
  LOG_TABLE(
      "|------------------------------------Osa Debug Start:mutex--------------------------------------------|\n");
  LOG_TABLE("Total Mutex cnt:%d\n", module.count());
  LOG_TABLE("|    Id|                        Name                                    |En|  Lock|UnLock|\n");
  LOG_TABLE("|------|----------------------------------------------------------------|--|------|------|\n");
  for (const Row &row : rows) {
    LOG_TABLE("|%6d|%-64s|%2d|%6d|%s%6d%s|\n", row.id, row.name, row.flag, row.locks,
              row.locks == row.unlocks ? "\033[m" : "\033[0;32;31m", row.unlocks, "\033[m");
  }
  LOG_TABLE("|------------------------------------Osa Debug End:mutex--------------------------------------------|\n");
}

}  // namespace

int ZQYRA_SDK_Osa_MutexInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_MutexDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_MutexCreate(zqyra_osa_mutex_obj_s **out, const zqyra_osa_mutex_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  auto *const mutex = yra::heapNew<zqyra_osa_mutex_obj_s>();
  if (!mutex) return FATAL_REPORT(-1);
  yra::copyName(mutex->name, prm->name);
  mutex->statFlag = prm->statFlag != 0;

  const int status = pthread_mutex_init(&mutex->mutex, nullptr);
  if (status != 0) {
    LOG_ERR("mutex create: %d  EBUSY[%d] EINVAL[%d] EAGAIN[%d] ENOMEM[%d] EPERM[%d]\r\n", status, EBUSY, EINVAL, EAGAIN,
            ENOMEM, EPERM);
    yra::heapDelete(mutex);
    return status;
  }
  module.add(mutex);
  *out = mutex;
  return 0;
}

int ZQYRA_SDK_Osa_MutexDelete(zqyra_osa_mutex_obj_s *mutex) {
  if (!mutex) return FATAL_REPORT(-1);
  // A held mutex answers EBUSY here, without the undefined destruction of a locked one.
  int status = pthread_mutex_trylock(&mutex->mutex);
  if (status == 0) {
    pthread_mutex_unlock(&mutex->mutex);
    status = pthread_mutex_destroy(&mutex->mutex);
  }
  if (status != 0) {
    LOG_ERR("delete %s failed by %d[EBUSY:%d EAGAIN:%d] lock[%d] unlock[%d]\n", mutex->name, status, EBUSY, EAGAIN,
            ZQYRA_SDK_Osa_AtomicGet(&mutex->locks), ZQYRA_SDK_Osa_AtomicGet(&mutex->unlocks));
    return FATAL_REPORT(status);
  }
  module.remove(mutex);
  yra::heapDelete(mutex);
  return 0;
}

int ZQYRA_SDK_Osa_MutexLock(zqyra_osa_mutex_obj_s *mutex) {
  if (!mutex) return FATAL_REPORT(-1);
  if (mutex->statFlag.load(std::memory_order_relaxed) == 1) ZQYRA_SDK_Osa_AtomicAdd(&mutex->locks);
  return pthread_mutex_lock(&mutex->mutex);
}

int ZQYRA_SDK_Osa_MutexUnlock(zqyra_osa_mutex_obj_s *mutex) {
  if (!mutex) return FATAL_REPORT(-1);
  if (mutex->statFlag.load(std::memory_order_relaxed) == 1) ZQYRA_SDK_Osa_AtomicAdd(&mutex->unlocks);
  return pthread_mutex_unlock(&mutex->mutex);
}

int ZQYRA_SDK_Osa_MutexDebug(zqyra_osa_mutex_obj_s *mutex, zqyra_sdk_debug_prm_s *request) {
  return yra::answerDebug(
      module, request, YRA_HERE, [&] { setFlag(mutex, *request); }, [&] { reset(mutex); },
      [&] { print(mutex, request->path); });
}

int ZQYRA_SDK_Osa_GlobalMutexLock(void) {
  startMutex.lock();
  return 0;
}

int ZQYRA_SDK_Osa_GlobalMutexUnlock(void) {
  startMutex.unlock();
  return 0;
}

int ZQYRA_SDK_Osa_AtomicCreate(zqyra_osa_atomic_t **out, const zqyra_osa_atomic_prm_s *prm) {
  if (!out || !prm || !prm->storage) return FATAL_REPORT(-1);
  __atomic_store_n(prm->storage, prm->initial, __ATOMIC_SEQ_CST);
  *out = prm->storage;
  return 0;
}

int ZQYRA_SDK_Osa_AtomicDestroy(zqyra_osa_atomic_t *counter) {
  return counter ? 0 : FATAL_REPORT(-1);
}

uint32_t ZQYRA_SDK_Osa_AtomicAdd(zqyra_osa_atomic_t *counter) {
  return counter ? __atomic_add_fetch(counter, 1, __ATOMIC_SEQ_CST) : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_AtomicDec(zqyra_osa_atomic_t *counter) {
  return counter ? __atomic_sub_fetch(counter, 1, __ATOMIC_SEQ_CST) : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_AtomicGet(zqyra_osa_atomic_t *counter) {
  return counter ? __atomic_load_n(counter, __ATOMIC_SEQ_CST) : FATAL_REPORT(0);
}
