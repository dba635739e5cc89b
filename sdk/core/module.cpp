#include "sdk/core/module.h"

#include <mutex>
#include <string>
#include <vector>

#include "sdk/core/osa_mutex.h"

namespace yra {

int ModuleBase::start(Where where) {
  std::unique_lock<Mutex> gate(gate_);
  if (started()) {
    const uint32_t users = ++refCnt_;
    gate.unlock();
    LOG_INFO_AT(where, "Module refCnt:%d\n", users);
    return 0;
  }
  if (lockName_) {
    zqyra_osa_mutex_prm_s prm{};
    copyName(prm.name, lockName_);
    prm.statFlag = 1;
    const int status = ZQYRA_SDK_Osa_MutexCreate(&namedLock_, &prm);
    if (status != 0) return status;
  }
  first_ = last_ = nullptr;
  count_ = 0;
  nextId_ = 0;
  refCnt_ = 1;
  started_ = true;
  gate.unlock();
  LOG_INFO_AT(where, "Moduel inited!\n");
  return 0;
}

int ModuleBase::stop(Where where) {
  std::unique_lock<Mutex> gate(gate_);
  if (refCnt_ == 0) {
    gate.unlock();
    LOG_WARN_AT(where, "invalid refCnt:%d\n", 0);
    return 0;
  }
  if (--refCnt_ > 0) {
    const uint32_t users = refCnt_;
    gate.unlock();
    LOG_WARN_AT(where, "pModule->refCnt:%u\n", users);
    return 0;
  }

  std::vector<std::string> alive;
  lock();
  for (const ModuleObject *object = first_; object; object = object->next) alive.emplace_back(object->name);
  unlock();
  if (!alive.empty()) {
    gate.unlock();
    LOG_ERR_AT(where, " res leak,pls check...\n");
    for (const std::string &name : alive) {
      LOG_WARN_AT((Where{leakFunction_, __LINE__}), " obj name:%s\n", name.c_str());
    }
    return -1;
  }

  started_ = false;
  zqyra_osa_mutex_obj_s *const namedLock = namedLock_;
  namedLock_ = nullptr;
  const int status = namedLock ? ZQYRA_SDK_Osa_MutexDelete(namedLock) : 0;
  gate.unlock();
  LOG_INFO_AT(where, "pModule->refCnt:%u\n", 0u);
  if (status != 0) {
    LOG_ERR_AT(where, "Module mutext destroy failed:%d\n", status);
    return status;
  }
  LOG_INFO_AT(where, "Module Deinited!\n");
  return 0;
}

bool ModuleBase::requireStarted(Where where) const {
  if (started()) return true;
  LOG_WARN_AT(where, " Call ZQYRA_SDK_Init First And ZQYRA_SDK_Deinit when destroy!!\n");
  return FATAL_REPORT_AT(where, false);
}

void ModuleBase::lock() {
  if (lockName_) {
    ZQYRA_SDK_Osa_MutexLock(namedLock_);
  } else {
    plainLock_.lock();
  }
}

void ModuleBase::unlock() {
  if (lockName_) {
    ZQYRA_SDK_Osa_MutexUnlock(namedLock_);
  } else {
    plainLock_.unlock();
  }
}

void ModuleBase::add(ModuleObject *object) {
  std::lock_guard<ModuleBase> guard(*this);
  object->id = nextId_++;
  object->previous = last_;
  object->next = nullptr;
  (last_ ? last_->next : first_) = object;
  last_ = object;
  ++count_;
}

void ModuleBase::remove(ModuleObject *object) {
  std::lock_guard<ModuleBase> guard(*this);
  (object->previous ? object->previous->next : first_) = object->next;
  (object->next ? object->next->previous : last_) = object->previous;
  --count_;
}

}  // namespace yra
