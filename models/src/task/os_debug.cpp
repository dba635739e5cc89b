// What a segmentation task does after a call because the debug commands or the environment ask for it.
#define ALG_LOG_TAG "drov_os"
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

#include "models/src/common/base_io.h"
#include "models/src/common/log.h"
#include "models/src/task/debug_commands.h"
#include "models/src/task/os_task.h"
#include "sdk/core/env.h"
#include "sdk/core/file.h"

using namespace yra::models;

namespace {

constexpr size_t kPathSize = 512;

// Guards the folder name and the frame count, which all tasks of the process share.
std::mutex dumpLock;
char dumpFolder[kPathSize];  // empty until it has been made
int32_t dumpedFrames = 0;

// The caller holds dumpLock. The name is the prefix with the local time behind it, so a later run
// does not mix its files with these unless it starts within the same second.
bool makeDumpFolder(const std::string &prefix) {
  const time_t now = time(nullptr);
  tm t{};
  localtime_r(&now, &t);
  snprintf(dumpFolder, sizeof dumpFolder, "%s_%02d-%02d-%02d-%02d-%02d-%02d", prefix.c_str(), t.tm_year + 1900,
           t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec);
  printf(DROV_YELLOW("[dump]drov_os_dump_path:%s\n"), dumpFolder);
  const int status = debug_mkdirs(dumpFolder);
  if (status == 0) return true;
  DROV_LOG_ERR("Failed to create dump directory: %s, error=%d", dumpFolder, status);
  // An empty name makes the next call try again, with a new time.
  dumpFolder[0] = 0;
  return false;
}

// Pictures of other colour spaces than these three leave an empty file.
void os_save_yuv(const std::string &folder, int32_t frame, const zqvis_pic_v2_tag &picture) {
  const zqyra_image_info_tag &info = picture.image_info;
  const bool isPlanar = info.color_space == ZQYRA_COLORSPACE_I420;
  const char *const ending = isPlanar                                    ? "i420"
                             : info.color_space == ZQYRA_COLORSPACE_NV12 ? "nv12"
                             : info.color_space == ZQYRA_COLORSPACE_NV21 ? "nv21"
                                                                         : nullptr;
  // A folder name has at most 511 characters, so this leaves room for the file name behind it.
  char path[2 * kPathSize];
  snprintf(path, sizeof path, "%s/%s_%06d_%dx%d.%s", folder.c_str(), "dump", frame, info.width, info.height,
           ending ? ending : "yuv");
  yra::File file(fopen(path, "wb"));
  if (!file) DROV_FAIL(, "yuv path:%s\n", path);

  const int planes = !ending ? 0 : isPlanar ? 3 : 2;
  // All planes are looked at before the first is written, so a missing one leaves an empty file
  // and not half a picture.
  for (int k = 0; k < planes; ++k) {
    if (!picture.buffer_addr1[k]) DROV_FAIL(, "image->buffer_addr1.addr%d is nullptr, no vir_addr!", k + 1);
  }
  // A uv_stride of 0 means that it follows from the luma stride. With a stride of 1920 and a
  // height of 1080, I420 has two chroma planes of 960 * 540 bytes and NV12 has one of 1920 * 540.
  const int64_t chromaStride = info.uv_stride ? info.uv_stride : isPlanar ? info.stride / 2 : info.stride;
  for (int k = 0; k < planes; ++k) {
    fwrite(picture.buffer_addr1[k], 1, k == 0 ? int64_t{info.stride} * info.height : chromaStride * (info.height / 2),
           file.get());
  }
  if (!yra::closeWritten(std::move(file))) DROV_FAIL(, "Failed to write file:%s\n", path);
}

}  // namespace

// Only for the user: the folders get a camera's pictures.
int debug_mkdir(const char *path) {
  DROV_REQUIRE(path != NULL, "debug_mkdir: path is null");
  if (mkdir(path, 0700) != 0) DROV_FAIL(DROV_FAILED, "mkdir path error");
  return 0;
}

// Makes the folders from the outside in by cutting the path at each separator for a moment: "/a/b"
// makes "/a" and then "/a/b". An empty path makes nothing and gives 0.
int debug_mkdirs(const char *muldir) {
  DROV_REQUIRE(muldir != NULL, "debug_mkdirs muldir is null");
  char str[kPathSize];
  snprintf(str, sizeof str, "%s", muldir);
  // Starting at 1 keeps a leading slash from being cut down to an empty path. The end of the
  // string counts as a separator, so the last folder is made too.
  for (size_t end = 1; str[end - 1]; ++end) {
    const char separator = str[end];
    if (separator != '/' && separator != '\\' && separator != 0) continue;
    str[end] = 0;
    if (access(str, F_OK) != 0) DROV_CALL(debug_mkdir(str));
    str[end] = separator;
  }
  return 0;
}

int os_input_dump(const zqyra_od_input_v2_t *inputs) {
  return guarded([=] {
    // The switch has merely to be there; its value is not looked at. Of a call with several
    // pictures, the first is dumped.
    if (!inputs || !inputs->pic_v2 || !yra::env::get("DROV_SEG_DUMP_SWITCH")) return 0;
    const std::string prefix = yra::env::get("DROV_SEG_DUMP_DIR").value_or("");
    if (prefix.empty()) return 0;
    std::unique_lock<std::mutex> guard(dumpLock);
    if (!dumpFolder[0] && !makeDumpFolder(prefix)) return int{DROV_FAILED};
    // The name and the number are taken under the lock and the file is written after it, so a slow
    // disk does not hold up other tasks.
    const std::string folder = dumpFolder;
    const int32_t frame = dumpedFrames++;
    guard.unlock();
    os_save_yuv(folder, frame, *inputs->pic_v2);
    return 0;
  });
}

// Runs after the model, so a changed setting, such as the region of interest, acts from the next
// call on. Null outputs stand for a failed call: the copy is refreshed, but nothing is shown and a
// wish for a profile stays for the next call.
int os_debug_param_copy(drov_os_handle_t *handle, drov_ox_model_t *model, const zqyra_od_input_v2_t *inputs,
                        const zqyra_alg_os_output_t *outputs, int32_t num) {
  drov_debug_param_t *const debug_param = handle ? handle->debug_param : nullptr;
  DROV_REQUIRE(debug_param != NULL, "os_debug_param_copy");
  osSettings.use([=](drov_debug_param_t &shared) {
    *debug_param = shared;
    if (outputs) shared.model_param.profile_e = 0;
  });
  if (!outputs) return 0;
  base_io_grv_param(handle->p_grv_param, debug_param->param_e);
  base_io_os_input(inputs, num, debug_param->input_e);
  base_io_os_output(outputs, num, debug_param->output_e);
  inspectModel(*model, debug_param->model_param);
  // The status is left out of the result: a dump that fails does not fail the call.
  os_input_dump(inputs);
  return 0;
}
