// The two ways in which the library prints into a file that a debug command has named.
//
// A command takes a StdoutRedirect, before any lock. Only one thread at a time has one, and the table that it prints
// may take it through many locks. So what prints beside the commands, on a frame's way or under a lock that it doesn't
// know, must never wait for that: it takes a LogToFile.
#pragma once

#include <cstdio>
#include <mutex>

namespace yra {

// While one of these lives, the process's standard output goes to the end of a file, and so does what the calling
// thread logs, also with an application's log writer. With a null path, or when the file can't be opened, it stays
// where it is. Parts of the command may have one, too: inside the command's, it changes nothing. When the output is
// back, an error tells of a file that could not take all of it, as on a full disk.
class StdoutRedirect {
 public:
  explicit StdoutRedirect(const char *path);  // the path must live as long
  ~StdoutRedirect();
  StdoutRedirect(const StdoutRedirect &) = delete;
  StdoutRedirect &operator=(const StdoutRedirect &) = delete;

  // False when this one has not moved the output.
  bool active() const { return active_; }

  // Whether the calling thread has moved the output.
  static bool inThisThread();

  // While one of these lives, an output that the calling thread has moved is back where it was.
  class Pause {
   public:
    Pause();
    ~Pause();
    Pause(const Pause &) = delete;
    Pause &operator=(const Pause &) = delete;

   private:
    int file_ = -1;
  };

 private:
  std::unique_lock<std::recursive_mutex> turn_;
  bool active_ = false;
  int saved_ = -1;          // the output as it was; none when that was closed
  bool wasMarked_ = false;  // The output has its error mark where it was, which is the application's.
  bool isCut_ = false;      // The file has not taken all.
  const char *path_;
};

// While one of these lives, what the calling thread logs goes to the end of a file instead of to the console, and to an
// application's log writer as well. With a null path, or when the file can't be opened, it only goes where it always
// does.
class LogToFile {
 public:
  explicit LogToFile(const char *path);
  ~LogToFile();
  LogToFile(const LogToFile &) = delete;
  LogToFile &operator=(const LogToFile &) = delete;

  // Null when the thread has none.
  static FILE *ofThisThread();

 private:
  FILE *file_ = nullptr;
  FILE *outer_ = nullptr;
  char buffer_[8192];  // so that the lines of a table stay together
};

}  // namespace yra
