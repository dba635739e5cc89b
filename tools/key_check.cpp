#include "tools/key_check.h"

#include <algorithm>
#include <map>

#include "algutils/include/colorspace.h"
#include "graph/src/utils/Datatype.h"
#include "graph/src/utils/Utils.h"

namespace KEPO::GRV {

namespace {

// What has become of a key, by node and path. Some readers take several kinds, one after the other.
std::map<std::pair<std::string, std::string>, bool> usableKeys(const std::vector<yra::KeyRead> &reads) {
  std::map<std::pair<std::string, std::string>, bool> keys;
  for (const yra::KeyRead &read : reads) {
    if (!read.node.empty()) keys[{read.node, read.path}] |= read.usable;
  }
  return keys;
}

const json::Value *find(const json::Value &node, const std::string &path) {
  return findJsonValue(node, ("/" + path).c_str());
}

// Whether one is the other with a letter changed, two swapped, or up to three more in one place.
bool areAlike(const std::string &a, const std::string &b) {
  const size_t shorter = std::min(a.size(), b.size());
  const size_t head = std::mismatch(a.begin(), a.begin() + shorter, b.begin()).first - a.begin();
  const size_t tail = std::mismatch(a.rbegin(), a.rbegin() + (shorter - head), b.rbegin()).first - a.rbegin();
  const std::string own = a.substr(head, a.size() - head - tail), other = b.substr(head, b.size() - head - tail);
  if (own.empty() || other.empty()) return own.size() + other.size() <= 3;
  const bool areSwapped = own.size() == 2 && own == std::string(other.rbegin(), other.rend());
  return areSwapped || (own.size() == 1 && other.size() == 1);
}

// Whether the node normalises its pictures. In place it does nothing. Networks take 4:2:0 pictures as bytes, which are
// not normalised, and gray ones as bytes or floats.
bool isNormalising(const std::vector<ModelNetwork> &networks, const Description &description, const json::Value &node) {
  std::vector<std::string> bottom, top;
  std::string colors;
  UtilsFunc().get_value(node, "bottom", bottom);
  UtilsFunc().get_value(node, "top", top);
  UtilsFunc().get_value(node, "param/color_space", colors);
  if (top.empty() || top == bottom) return false;
  const uint32_t colorSpace = convertStrToCs(colors);
  if (colorSpace == ZQYRA_COLORSPACE_GRAY) return !mayTakeBytes(networks, description, top[0]);
  return !yra::isZqyraYuv420(colorSpace);
}

// The library reads any list of up to three values, but two of them count as none.
std::string faultOfColours(const std::vector<ModelNetwork> &networks, const Description &description) {
  for (const json::Value *const node : description.nodesOf("Preproc")) {
    for (const char *const path : {"param/mean", "param/norm"}) {
      const json::Value *const value = find(*node, path);
      if (!value || !value->IsArray() || value->Size() != 2) continue;
      if (!isNormalising(networks, description, *node)) continue;
      return "the node \"" + Description::nameOf(*node) + "\": \"" + path + "\" needs one value or three";
    }
  }
  return {};
}

}  // namespace

std::string faultOfKeys(const std::vector<ModelNetwork> &networks, const Description &description,
                        const std::vector<yra::KeyRead> &reads) {
  for (const auto &[key, usable] : usableKeys(reads)) {
    const auto &[name, path] = key;
    const json::Value *const node = usable ? nullptr : description.nodeNamed(name);
    const json::Value *const value = node ? find(*node, path) : nullptr;
    if (!value || (value->IsArray() && value->Empty())) continue;
    return "the node \"" + name + "\": the library can't read its \"" + path + "\"" +
           (value->IsArray() ? "" : "; a list needs brackets, a text quotes, and a whole number no point");
  }
  return faultOfColours(networks, description);
}

std::vector<std::string> misspeltKeys(const Description &description, const std::vector<yra::KeyRead> &reads) {
  const auto keys = usableKeys(reads);
  std::vector<std::string> lines;
  for (const auto &[key, usable] : keys) {
    const auto &[name, path] = key;
    const json::Value *const node = usable ? nullptr : description.nodeNamed(name);
    if (!node || find(*node, path)) continue;
    const size_t start = path.rfind('/') + 1;
    const std::string folder = path.substr(0, start), wanted = path.substr(start);
    const json::Value *const members = folder.empty() ? node : find(*node, folder.substr(0, start - 1));
    if (!members || !members->IsObject()) continue;
    for (const auto &member : members->GetObject()) {
      const std::string there = member.name.GetString();
      if (member.value.IsObject() || keys.count({name, folder + there}) != 0 || !areAlike(there, wanted)) continue;
      lines.push_back("the node \"" + name + "\": nothing reads \"" + folder + there + "\"; is \"" + wanted +
                      "\" meant?");
    }
  }
  return lines;
}

}  // namespace KEPO::GRV
