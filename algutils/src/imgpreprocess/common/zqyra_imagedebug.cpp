// Keeps the debug settings of the process, times functions and hands pictures to a save callback.
// Settings come in through a command call and a callback setter, and are read back as atomics. A
// profile object adds its lifetime to its function's totals when it is destroyed; these are
// printed whenever the count reaches a multiple of the profile setting, and once more at exit.
// Pictures go out only while both a prefix and a callback are set.
#define ALG_LOG_TAG "vorpane"
#include <sys/time.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <map>
#include <mutex>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_debug.h"
#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "sdk/core/sync.h"

namespace {

// Each field is atomic by itself, but no two of them change together.
struct Settings {
  std::atomic<uint32_t> profile{0};
  std::atomic<const char *> prefix{nullptr};
  std::atomic<int32_t> params[3]{{190}, {4}, {-1}};
  std::atomic<zqyra_image_debug_save_fn> save{nullptr};
};
Settings settings;

struct Times {
  int32_t count = 0;
  int64_t total = 0;
  uint64_t min = 99999999;
  uint64_t max = 0;

  void add(int64_t cost) {
    ++count;
    total += cost;
    min = std::min<uint64_t>(min, cost);
    max = std::max<uint64_t>(max, cost);
  }
};

// Needs a count of at least 1, which add ensures. The average is cut to whole milliseconds: a
// total of 7 over 2 calls gives 3.
void print(const std::string &name, const Times &times) {
  const auto total = static_cast<unsigned long long>(times.total);
  ALG_LOG_INFO("Function: %s total:%lld count:%d\tavg: %lld\tmin:%lld\tmax:%lld\n", name.c_str(), total, times.count,
               total / times.count, static_cast<unsigned long long>(times.min),
               static_cast<unsigned long long>(times.max));
}

// The times of all functions. They are printed when the process ends, but never freed: a scope may end later still.
class Statistics {
 public:
  static Statistics &get() {
    static Statistics *const all = new Statistics;
    return *all;
  }

  // Returns a copy made under the lock, so the caller can print it without holding the lock.
  Times add(const std::string &name, int64_t cost) {
    const std::lock_guard<yra::Mutex> guard(lock_);
    Times &times = functions_[name];
    times.add(cost);
    return times;
  }

  void printAll() {
    if (settings.profile == 0) return;
    std::map<std::string, Times> functions;
    {
      const std::lock_guard<yra::Mutex> guard(lock_);
      functions = functions_;
    }
    for (const auto &[name, times] : functions) print(name, times);
  }

 private:
  Statistics() {
    // Registered on first use, when the first profile scope ends; without one nothing is printed
    // at exit.
    atexit([] { get().printAll(); });
  }

  yra::Mutex lock_;
  std::map<std::string, Times> functions_;
};

int64_t getTimeInMillis() {
  timeval now{};
  if (gettimeofday(&now, nullptr) != 0) printf("ERROR: gettimeofday failed in %s(%d)", __func__, 232);
  // Cut to milliseconds: 2 s and 345678 us give 2345, so a shorter call may count as 0.
  return int64_t{now.tv_sec} * 1000 + now.tv_usec / 1000;
}

// The lowest value becomes 0, the highest 255.
void spread(const float *values, int64_t count, uint8_t *out) {
  const auto [min, max] = std::minmax_element(values, values + count);
  // Equal values get factor 0, which avoids dividing by zero and turns them all into 0. For -1 to
  // 3 the factor is 63.75, so 1 becomes 127.5 before saturate.
  const float low = *min, factor = *max > low ? 255 / (*max - low) : 0;
  for (int64_t i = 0; i < count; ++i) out[i] = yra::saturate<uint8_t>((values[i] - low) * factor);
}

int saveFloats(const zqyra_pic_tag &data, const char *name) {
  const zqyra_image_info_tag &info = data.image_info;
  yra::OwnedPicture copy;
  if (ZQYRA_ImageCreateEmpty(&copy.picture, info.width, info.height, info.color_space, 0) != 0) return -1;
  if (!data.buffer_addr1.addr1) {
    ALG_LOG_ERR("Error, in_data is NULL. \n");
    return -1;
  }
  const int64_t count = int64_t{info.width} * info.height * Image_Channel(&data);
  // One byte is written for each float, so the count must fit the copy.
  if (count > Image_CalSize(info.color_space, info.width, info.height)) return -1;  // chroma has fewer samples
  spread(static_cast<const float *>(data.buffer_addr1.addr1), count,
         static_cast<uint8_t *>(copy.picture.buffer_addr1.addr1));
  if (const auto save = settings.save.load()) save(&copy.picture, name, 1);
  return 0;
}

}  // namespace

int ZQYRA_ImageDebug(int32_t cmd, void *arg) {
  if (cmd < ZQYRA_IMAGE_DEBUG_PROFILE || cmd > ZQYRA_IMAGE_DEBUG_PARAM4) {
    ALG_LOG_ERR("invalid cmd:%d\n", cmd);
    return -1;
  }
  if (cmd == ZQYRA_IMAGE_DEBUG_PREFIX) {
    // Taken before the null check, since null is valid here and turns saving off. Only the pointer
    // is kept: the string must outlive its use.
    settings.prefix = static_cast<const char *>(arg);
    return 0;
  }
  if (!arg) return -1;
  if (cmd == ZQYRA_IMAGE_DEBUG_PROFILE) {
    settings.profile = *static_cast<const uint32_t *>(arg);
  } else {
    settings.params[cmd - ZQYRA_IMAGE_DEBUG_PARAM2] = *static_cast<const int32_t *>(arg);
  }
  return 0;
}

uint32_t ImageDebug_GetProfileSwitch(void) {
  return settings.profile;
}
const char *ImageDebug_GetSavePrefix(void) {
  return settings.prefix;
}
int32_t ImageDebug_GetParam2(void) {
  return settings.params[0];
}
int32_t ImageDebug_GetParam3(void) {
  return settings.params[1];
}
int32_t ImageDebug_GetParam4(void) {
  return settings.params[2];
}

void ImageDebug_SetSaveCallback(zqyra_image_debug_save_fn callback) {
  settings.save = callback;
}

int ImageDebug_SaveResult(const char *name, void *data, uint32_t kind) {
  const char *const prefix = settings.prefix;
  if (!prefix) return 0;
  if (!name || !data) {
    ALG_LOG_ERR("Error, name or image is NULL. name:%p, image:%p\n", name, data);
    return -1;
  }
  char fullName[1024];
  // Prefix "run" and name "resize" give "run_resize"; longer results are cut to 1023 characters.
  snprintf(fullName, sizeof fullName, "%s_%s", prefix, name);
  auto *const picture = static_cast<zqyra_pic_tag *>(data);
  if (kind == ZQYRA_IMAGE_DEBUG_FLOATS) return saveFloats(*picture, fullName);
  // Loaded once, so that a callback cleared meanwhile cannot become null between test and call.
  const auto save = settings.save.load();
  if (kind == ZQYRA_IMAGE_DEBUG_PICTURE && save) {
    save(picture, fullName, 1);
    save(picture, fullName, 0);
  }
  return 0;
}

CFunctionProfile::CFunctionProfile(const char *name) : start_(getTimeInMillis()), name_(name) {}

CFunctionProfile::~CFunctionProfile() {
  // The map and its strings may throw when memory runs out; an exception leaving a destructor
  // would end the process.
  try {
    const Times times = Statistics::get().add(name_, getTimeInMillis() - start_);
    const uint32_t period = settings.profile;
    // With a period of 100 it prints at calls 100, 200 and so on. Testing for 0 first keeps the
    // remainder from dividing by zero.
    if (period != 0 && times.count % int64_t{period} == 0) print(name_, times);
  } catch (const std::exception &exception) {
    ALG_LOG_ERR("Standard exception: %s\n", exception.what());
  }
}
