// Whether the libraries that a library needs are new enough. Each has a banner, "[name]
// V<major>.<minor>.<patch>.<build>", and a check function, which asks the libraries below in turn. A check runs at its
// first call and never again.
//
//   int graph_check_version(const char **banner_out) {
//     static const yra::VersionCheck check("[graph] V2.2.0.77", {{"[vorpane] V1.0.0.5", vorpane_check_version}});
//     return check.answer(banner_out);
//   }
#pragma once

#include <cstdint>
#include <initializer_list>

extern "C" {

// 0 when the library and all that it needs passed, else negative. *banner_out becomes the library's banner, and below
// it those of the libraries that it needs; the text lives until the process ends.
typedef int (*version_check_fn)(const char **banner_out);

int vorpane_check_version(const char **banner_out);
int zqyra_utils_check_version(const char **banner_out);

}  // extern "C"

namespace yra {

struct RequiredLibrary {
  const char *banner;  // the oldest that will do
  version_check_fn check;
};

class VersionCheck {
 public:
  // Runs the check and reports what fails on standard error. It takes no memory, so its result is one to keep.
  VersionCheck(const char *banner, std::initializer_list<RequiredLibrary> required);

  int answer(const char **banner_out) const;

 private:
  struct version_check_result {
    int32_t status = 0;
    char chain[1024] = {};  // a banner a line; those that find no room are left out
  };

  version_check_result result_;
};

}  // namespace yra
