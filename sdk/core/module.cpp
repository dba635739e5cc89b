/*
 * Counts the starts and stops of a module and keeps its live objects in a doubly linked list. The
 * gate orders starts and stops, while the module lock guards the list; leave() takes the second
 * inside the first, so nothing that runs under the module lock may call enter(), leave() or
 * users().
 */
#include "sdk/core/module.h"

#include <mutex>

#include "sdk/core/module_start.h"
#include "sdk/core/osa/osa_mutex.h"

namespace yra {

ModuleChange ModuleBase::enter() {
  std::lock_guard<Mutex> gate(gate_);
  // Also taken after a stop that found live objects: the count is 0 but the module still runs, so
  // the next start makes it 1 and keeps the list.
  if (started()) return {ModuleChange::Joined, ++refCnt_, 0, {}};
  if (lockName_) {
    zqyra_osa_mutex_prm_s prm{};
    copyName(prm.name, lockName_);
    prm.statFlag = 1;
    const int status = ZQYRA_SDK_Osa_MutexCreate(&namedLock_, &prm);
    if (status != 0) return {ModuleChange::NotStarted, 0, status, {}};
  }
  first_ = last_ = nullptr;
  count_ = 0;
  nextId_ = 0;
  refCnt_ = 1;
  // Set last, so that whoever sees started() true finds the lock and the empty list ready.
  started_ = true;
  return {ModuleChange::Started, 1, 0, {}};
}

ModuleChange ModuleBase::leave() {
  std::lock_guard<Mutex> gate(gate_);
  if (refCnt_ == 0) return {started() ? ModuleChange::NoUsers : ModuleChange::NotStarted, 0, 0, {}};
  if (--refCnt_ > 0) return {ModuleChange::Left, refCnt_, 0, {}};

  ModuleChange change{ModuleChange::Stopped, 0, 0, {}};
  {
    std::lock_guard<ModuleBase> guard(*this);
    for (const ModuleObject *object = first_; object; object = object->next) change.alive.emplace_back(object->name);
  }
  if (!change.alive.empty()) {
    change.kind = ModuleChange::ObjectsAlive;
    return change;
  }
  started_ = false;
  if (namedLock_) change.status = ZQYRA_SDK_Osa_MutexDelete(namedLock_);
  namedLock_ = nullptr;
  return change;
}

uint32_t ModuleBase::users() {
  std::lock_guard<Mutex> gate(gate_);
  return refCnt_;
}

int ModuleBase::start(Where where) {
  return startModule(*this, where);
}

int ModuleBase::stop(Where where) {
  return stopModule(*this, where);
}

bool ModuleBase::requireStarted(Where where) const {
  if (started()) return true;
  LOG_WARN_AT(where, " Call ZQYRA_SDK_Init First And ZQYRA_SDK_Deinit when destroy!!\n");
  return FATAL_REPORT_AT(where, false);
}

void ModuleBase::lock() {
  if (lockName_) {
    // The named lock exists only between start and stop, so such a module must be started before
    // its list is used.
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
  // Ids are not reused until the module starts afresh, and appending at the end keeps the list in
  // order of creation.
  object->id = nextId_++;
  object->previous = last_;
  object->next = nullptr;
  (last_ ? last_->next : first_) = object;
  last_ = object;
  ++count_;
}

// The object must be in the list, as this is not checked; its own links keep their old values.
void ModuleBase::remove(ModuleObject *object) {
  std::lock_guard<ModuleBase> guard(*this);
  (object->previous ? object->previous->next : first_) = object->next;
  (object->next ? object->next->previous : last_) = object->previous;
  --count_;
}

}  // namespace yra
