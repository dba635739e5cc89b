// Debugging of the picture library: pictures handed to a callback under a name, and the times of functions. Without a
// prefix and with the switch at 0, as at the start, it does nothing. All of it may be used by several threads at once.
#pragma once

#include <cstdint>
#include <string>

#include "sdk/include/zqyra_kmt.h"

// What ZQYRA_ImageDebug sets.
enum : int32_t {
  ZQYRA_IMAGE_DEBUG_PROFILE = 0,  // uint32_t: a function's times are printed at every so many calls; 0: never
  ZQYRA_IMAGE_DEBUG_PREFIX = 1,   // the text itself, of names of pictures; it stays the caller's. Null: no pictures
  ZQYRA_IMAGE_DEBUG_PARAM2 = 2,   // int32_t, as the next two: for the host's own use
  ZQYRA_IMAGE_DEBUG_PARAM3 = 3,
  ZQYRA_IMAGE_DEBUG_PARAM4 = 4,
};

// How a picture is given to ImageDebug_SaveResult.
enum : uint32_t {
  ZQYRA_IMAGE_DEBUG_PICTURE = 0,
  ZQYRA_IMAGE_DEBUG_FLOATS = 1,  // with floats in its first plane, one for each sample and without gaps
};

extern "C" {

// For pictures as they are it is called twice, with 1 and with 0; for floats once, with 1 and an 8-bit picture that
// lives only as long as the call.
typedef void (*zqyra_image_debug_save_fn)(zqyra_pic_tag *picture, const char *name, int flag);

int ZQYRA_ImageDebug(int32_t cmd, void *arg);
uint32_t ImageDebug_GetProfileSwitch(void);
const char *ImageDebug_GetSavePrefix(void);
int32_t ImageDebug_GetParam2(void);
int32_t ImageDebug_GetParam3(void);
int32_t ImageDebug_GetParam4(void);

void ImageDebug_SetSaveCallback(zqyra_image_debug_save_fn callback);
// Hands the picture on as "prefix_name". Floats are spread over 0 to 255.
int ImageDebug_SaveResult(const char *name, void *data, uint32_t kind);

}  // extern "C"

// Adds the time until the end of its scope to those of the function.
class CFunctionProfile {
 public:
  explicit CFunctionProfile(const char *name);
  ~CFunctionProfile();
  CFunctionProfile(const CFunctionProfile &) = delete;
  CFunctionProfile &operator=(const CFunctionProfile &) = delete;

 private:
  int64_t start_;  // milliseconds
  std::string name_;
};
