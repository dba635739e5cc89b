// Which keys of a model's description the library reads. Only a program that packs models asks for this, for a key that
// is misspelt or of another kind counts as absent, and loading goes on without a word:
//
//   std::vector<KeyRead> reads;
//   keyReads = &reads;
//   load();
//   keyReads = nullptr;
#pragma once

#include <string>
#include <vector>

namespace yra {

struct KeyRead {
  std::string node;
  std::string path;  // such as "param/classes/num"
  bool usable;       // false: there is none, or this reader wants another kind
};

inline std::vector<KeyRead> *keyReads = nullptr;

// The path may begin with a slash.
inline void noteKeyRead(const char *node, const char *path, bool usable) {
  if (keyReads) keyReads->push_back({node, path + (path[0] == '/'), usable});
}

}  // namespace yra
