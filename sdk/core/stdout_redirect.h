#pragma once

namespace yra {

// While one of these lives, the process's standard output goes to the end of a file. With a null path, or when the
// file can't be opened, it stays where it is. One thread at a time redirects: take no lock that another thread may
// hold while it prints a table.
class StdoutRedirect {
 public:
  explicit StdoutRedirect(const char *path);
  ~StdoutRedirect();
  StdoutRedirect(const StdoutRedirect &) = delete;
  StdoutRedirect &operator=(const StdoutRedirect &) = delete;

  // False when the output stays where it is.
  bool active() const { return saved_ >= 0; }

 private:
  int saved_ = -1;
};

}  // namespace yra
