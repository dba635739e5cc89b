// A static object that is never destroyed. An application may call the library while its process exits, from an exit
// handler, a destructor or another thread, so every table that needs a destructor is held in one of these:
//
//   static yra::Immortal<std::map<std::string, Factory *>> factories;
//   factories->emplace(name, factory);
#pragma once

#include <new>
#include <utility>

namespace yra {

template <class T>
class Immortal {
 public:
  template <class... Args>
  explicit Immortal(Args &&...args) {
    new (storage_) T(std::forward<Args>(args)...);
  }
  Immortal(const Immortal &) = delete;
  Immortal &operator=(const Immortal &) = delete;

  T &operator*() { return *std::launder(reinterpret_cast<T *>(storage_)); }
  const T &operator*() const { return *std::launder(reinterpret_cast<const T *>(storage_)); }
  T *operator->() { return &**this; }
  const T *operator->() const { return &**this; }

 private:
  alignas(T) unsigned char storage_[sizeof(T)];
};

}  // namespace yra
