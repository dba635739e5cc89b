// Work for the end of a thread. A thread_local object with a destructor would do, but the C library ends the process
// when it has no memory to register one. This registration can fail:
//
//   thread_local yra::ThreadEnd cleanUp;
//   if (!cleanUp.call([](void *block) { free(block); }, block)) return -1;
#pragma once

namespace yra {

// Only for thread_local objects.
class ThreadEnd {
 public:
  // Has the function run when the calling thread ends, behind the destructors of its objects; not when the process
  // exits. While a call is pending, a further one changes nothing. False when the system refuses.
  bool call(void (*function)(void *), void *argument = nullptr);

 private:
  static void runAll(void *first);

  void (*function_)(void *) = nullptr;
  void *argument_ = nullptr;
  ThreadEnd *next_ = nullptr;
};

}  // namespace yra
