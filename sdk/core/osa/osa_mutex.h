// Named mutexes that count their use and appear in the "mutex" table, and atomic counters in the caller's storage.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_mutex_obj_s zqyra_osa_mutex_obj_s;

struct zqyra_osa_mutex_prm_s {
  char name[128];
  uint32_t statFlag;  // other than 0: count locks and unlocks
};

int ZQYRA_SDK_Osa_MutexInit(void);
int ZQYRA_SDK_Osa_MutexDeInit(void);
int ZQYRA_SDK_Osa_MutexCreate(zqyra_osa_mutex_obj_s **out, const zqyra_osa_mutex_prm_s *prm);
int ZQYRA_SDK_Osa_MutexDelete(zqyra_osa_mutex_obj_s *mutex);
int ZQYRA_SDK_Osa_MutexLock(zqyra_osa_mutex_obj_s *mutex);
int ZQYRA_SDK_Osa_MutexUnlock(zqyra_osa_mutex_obj_s *mutex);
int ZQYRA_SDK_Osa_MutexDebug(zqyra_osa_mutex_obj_s *mutex, zqyra_sdk_debug_prm_s *request);

// One process-wide lock, held by the library's exported initialisation while it runs.
int ZQYRA_SDK_Osa_GlobalMutexLock(void);
int ZQYRA_SDK_Osa_GlobalMutexUnlock(void);

// A counter's handle is the address of its storage, which must outlive it.
typedef uint32_t zqyra_osa_atomic_t;

struct zqyra_osa_atomic_prm_s {
  uint32_t initial;
  uint32_t reserved[3];
  zqyra_osa_atomic_t *storage;
};

int ZQYRA_SDK_Osa_AtomicCreate(zqyra_osa_atomic_t **out, const zqyra_osa_atomic_prm_s *prm);
int ZQYRA_SDK_Osa_AtomicDestroy(zqyra_osa_atomic_t *counter);
// Each returns the value after the change.
uint32_t ZQYRA_SDK_Osa_AtomicAdd(zqyra_osa_atomic_t *counter);
uint32_t ZQYRA_SDK_Osa_AtomicDec(zqyra_osa_atomic_t *counter);
uint32_t ZQYRA_SDK_Osa_AtomicGet(zqyra_osa_atomic_t *counter);

}  // extern "C"

namespace yra {

// Holds a named mutex for a scope.
class OsaLock {
 public:
  explicit OsaLock(zqyra_osa_mutex_obj_s *mutex) : mutex_(mutex) { ZQYRA_SDK_Osa_MutexLock(mutex_); }
  ~OsaLock() { ZQYRA_SDK_Osa_MutexUnlock(mutex_); }
  OsaLock(const OsaLock &) = delete;
  OsaLock &operator=(const OsaLock &) = delete;

 private:
  zqyra_osa_mutex_obj_s *const mutex_;
};

}  // namespace yra
