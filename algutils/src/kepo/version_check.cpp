/*
 * Compares the version banners of libraries with the ones a caller needs, and joins all banners
 * into one text. The constructor of VersionCheck does the whole work: it asks each library,
 * compares the first line of its answer, and adds the lines that the chain does not yet hold. The
 * exported functions keep their check in a static, so this happens at the first call only and the
 * banner pointer stays valid afterwards.
 */
#include "algutils/include/version_check.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>
#include <string_view>

#include "platform/novatek/startup.h"

namespace {

struct Version {
  std::string_view name;
  int32_t major = 0, minor = 0, patch = 0, revision = 0;
};

std::optional<Version> parse(std::string_view banner) {
  // For "[npu] V1.0.0.1532834" these become 1, 5, 7, 9, 11 and 13, so the name is the 3 characters
  // from 1. Each search starts behind the last hit, which enforces the order of the separators.
  size_t behind[6];  // each separator
  size_t at = 0;
  for (int i = 0; i < 6; ++i) {
    static constexpr std::string_view kSeparators[] = {"[", "]", " V", ".", ".", "."};
    at = banner.find(kSeparators[i], at);
    if (at == banner.npos) return std::nullopt;
    behind[i] = at += kSeparators[i].size();
  }
  Version version;
  version.name = banner.substr(behind[0], behind[1] - 1 - behind[0]);
  int32_t *const numbers[] = {&version.major, &version.minor, &version.patch, &version.revision};
  // Reading stops at the first character that is no digit. A number that is absent or too large
  // leaves its field at 0.
  for (int i = 0; i < 4; ++i)
    std::from_chars(banner.data() + behind[i + 2], banner.data() + banner.size(), *numbers[i]);
  return version;
}

// The patch counts only when the minor versions are equal, but the revision must suffice even
// under a newer minor version.
bool isEnough(const Version &actual, const Version &required) {
  return actual.name == required.name && actual.major == required.major && actual.minor >= required.minor &&
         actual.revision >= required.revision && (actual.minor > required.minor || actual.patch >= required.patch);
}

// 0, or -1 and reported.
int compare(const char *required, std::string_view actual) {
  const int length = static_cast<int>(actual.size());
  const auto needed = parse(required), found = parse(actual);
  if (!needed) {
    fprintf(stderr, "Invalid required string: %s\n", required);
  } else if (!found) {
    fprintf(stderr, "Invalid version string: %.*s\n", length, actual.data());
  } else if (!isEnough(*found, *needed)) {
    fprintf(stderr, "Check version failed.\nRequired: %s\nActual:   %.*s\n", required, length, actual.data());
  } else {
    return 0;
  }
  return -1;
}

std::string_view cutLine(std::string_view &text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  // The last line may have no newline; without the minimum, the removal would then go past the end
  // of the text.
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  return line;
}

void addNewLines(char *chain, size_t room, std::string_view more) {
  while (!more.empty()) {
    const std::string_view line = cutLine(more);
    bool known = false;
    for (std::string_view rest = chain; !known && !rest.empty();) known = cutLine(rest) == line;
    const size_t used = strlen(chain);
    // Room is needed for the newline, the line and the closing zero. A line that does not fit is
    // dropped whole, and a shorter one after it may still go in.
    if (known || used + 1 + line.size() >= room) continue;
    snprintf(chain + used, room - used, "\n%.*s", static_cast<int>(line.size()), line.data());
  }
}

}  // namespace

yra::VersionCheck::VersionCheck(const char *banner, std::initializer_list<RequiredLibrary> required) {
  snprintf(result_.chain, sizeof result_.chain, "%s", banner);
  for (const RequiredLibrary &library : required) {
    const char *text = "";
    const int32_t status = library.check(&text);
    std::string_view rest = text;
    // The combination stays nonzero after one failure, while the remaining libraries are still
    // checked and reported.
    result_.status |= compare(library.banner, cutLine(rest)) | status;
    addNewLines(result_.chain, sizeof result_.chain, text);
  }
}

int yra::VersionCheck::answer(const char **banner_out) const {
  if (!banner_out) return -1;
  *banner_out = result_.chain;
  return result_.status;
}

int vorpane_check_version(const char **banner_out) {
  static const yra::VersionCheck check(
      "[vorpane] V1.0.0.1539239",
      {{"[zqyra_utils] V2.0.0.1460821", zqyra_utils_check_version}, {"[npu] V1.0.0.1532834", npu_get_lib_version}});
  return check.answer(banner_out);
}

int zqyra_utils_check_version(const char **banner_out) {
  static const yra::VersionCheck check("[zqyra_utils] V2.0.0.1539371", {{"[npu] V1.0.0.1468723", npu_get_lib_version}});
  return check.answer(banner_out);
}
