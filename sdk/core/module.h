// What every module of the core has: a counted start and stop, a lock, and the list of its live objects, which is
// shown in debug tables and in the report of a stop that finds objects still alive.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "sdk/core/sync.h"
#include "sdk/core/utils_log.h"

struct zqyra_osa_mutex_obj_s;

namespace yra {

// The part of an object that its module sees. Objects derive from it.
struct ModuleObject {
  ModuleObject *previous = nullptr;
  ModuleObject *next = nullptr;
  uint32_t id = 0;
  char name[128] = {};
};

// Copies a name and ends it; what is too long is cut.
template <size_t N>
void copyName(char (&to)[N], const char *from) {
  size_t i = 0;
  for (; from && i + 1 < N && from[i]; ++i) to[i] = from[i];
  to[i] = 0;
}

// What a start or stop has come to.
struct ModuleChange {
  enum Kind { Started, Joined, NotStarted, NoUsers, Left, ObjectsAlive, Stopped } kind;
  uint32_t users;                  // after the change
  int status = 0;                  // of making or deleting the module lock
  std::vector<std::string> alive;  // ObjectsAlive: their names
};

class ModuleBase {
 public:
  // The lock's name, and the function in whose name a stop lists the objects left. Without a lock's name the module
  // lock is a plain one: for the mutex module, which cannot stand on its own objects.
  constexpr ModuleBase(const char *lockName, const char *leakFunction)
      : lockName_(lockName), leakFunction_(leakFunction) {}

  // Counted. Only the first start and the last stop do something; a stop that finds live objects names them,
  // answers -1 and leaves the module running.
  int start(Where where);
  int stop(Where where);
  // The same without a log line, for modules that word theirs in their own way.
  ModuleChange enter();
  ModuleChange leave();

  bool started() const { return started_.load(std::memory_order_acquire); }
  // Tells the caller of a create function to start the core first.
  bool requireStarted(Where where) const;

  // Starts without their stop.
  uint32_t users();
  uint32_t count() const { return count_.load(std::memory_order_relaxed); }
  const char *leakFunction() const { return leakFunction_; }

  void lock();
  void unlock();

 protected:
  void add(ModuleObject *object);
  void remove(ModuleObject *object);

  ModuleObject *first_ = nullptr;

 private:
  const char *const lockName_;
  const char *const leakFunction_;
  Mutex gate_;  // orders starts and stops
  Mutex plainLock_;
  zqyra_osa_mutex_obj_s *namedLock_ = nullptr;
  ModuleObject *last_ = nullptr;
  std::atomic<bool> started_{false};
  std::atomic<uint32_t> count_{0};
  uint32_t nextId_ = 0;
  uint32_t refCnt_ = 0;
};

template <class Object>
class Module : public ModuleBase {
 public:
  using ModuleBase::ModuleBase;

  // Lists the object and gives it the next id.
  void add(Object *object) { ModuleBase::add(object); }
  void remove(Object *object) { ModuleBase::remove(object); }

  // Calls f for every live object in order of creation, under the module lock. Log nothing in it: copy what a table
  // shows and print it afterwards.
  template <class F>
  void each(F f) {
    std::lock_guard<ModuleBase> guard(*this);
    for (ModuleObject *object = first_; object; object = object->next) f(*static_cast<Object *>(object));
  }

  // The same for one object, or for all when it is null. An address at which no live object stands is passed over, so
  // it may come from outside as a number.
  template <class F>
  void each(const Object *one, F f) {
    each([&](Object &object) {
      if (!one || &object == one) f(object);
    });
  }
};

}  // namespace yra
