// Creates, runs and releases segmentation tasks. Creating one puts its handle and records into one
// block of memory, loads the model and then allocates room for the results, whose size depends on
// that model. Processing cuts the pictures into chunks that fit the model, and leaves masks or
// instances in that room; the caller's outputs point into it, so they hold until the next call on
// the task or its release. The debug settings are copied after a run and act on the next one.
// Nothing here locks a task, so its calls must not overlap.
#define ALG_LOG_TAG "drov_os"
#include "models/src/task/os_task.h"

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <new>

#include "models/src/common/base_conver.h"
#include "models/src/common/base_io.h"
#include "models/src/common/base_mem.h"
#include "models/src/common/log.h"
#include "models/src/os/YoloSeg.h"
#include "models/src/set/model_files.h"
#include "models/src/task/debug_commands.h"
#include "sdk/core/env.h"
#include "sdk/core/load_fault.h"

using namespace yra::models;

namespace {

// The most that the masks of a call may take. A task takes only what its model needs of this.
constexpr uint64_t kMaskReserve = 32 << 20;
// The most that rounding a start address up to the arena's alignment can cost. It is added to each
// allocation that an Arena is laid over.
constexpr uint64_t kAlignmentLoss = Arena::kAlignment - 1;

// The layout of a task's block. The members are initialised in the order of their declaration, and
// that order is the order in memory, so moving a member moves its area. The guard word lies behind
// the four records, where a write that runs past them can be noticed.
struct Areas {
  drov_os_handle_t *handle;
  drov_ox_models_t *models;
  drov_ox_param_t *param;
  drov_debug_param_t *debug;
  uint32_t *guard;
  zqyra_alg_os_mask_t *mask;
  // Takes no bytes: it marks where the areas end.
  uint8_t *end;

  explicit Areas(Arena arena)
      : handle(arena.take<drov_os_handle_t>()),
        models(arena.take<drov_ox_models_t>()),
        param(arena.take<drov_ox_param_t>()),
        debug(arena.take<drov_debug_param_t>()),
        guard(arena.take<uint32_t>()),
        mask(arena.take<zqyra_alg_os_mask_t>()),
        end(arena.take<uint8_t>(0)) {}
};

// Lays the areas over an arena without memory, so that the end address is itself the size. A new
// area in Areas is thus counted without a change here.
uint64_t useSize() {
  return reinterpret_cast<uintptr_t>(Areas(Arena()).end);
}

// Null for what is no task's handle.
drov_os_handle_t *taskOf(void *handle) {
  uint32_t magic = 0;
  // The magic number has to stay the first member of the handle. It is copied out as bytes, since
  // the pointer may not be a task at all; a handle that is not null must still have four readable
  // bytes.
  if (handle) memcpy(&magic, handle, sizeof magic);
  return magic == DROV_OS_HANDLE_MAGIC ? static_cast<drov_os_handle_t *>(handle) : nullptr;
}

// A key from the environment goes before the one in the file beside the model, and an empty one
// counts as none. Without a key, the noted fault tells a model file that cannot be read from a
// missing key.
int readKey(const char *modelFile, std::string &key) {
  key = yra::env::get("DROV_OS_KEY").value_or("");
  if (key.empty()) key = keyBeside(modelFile).value_or("");
  if (!key.empty()) return 0;
  if (access(modelFile, R_OK) != 0) {  // Beside a misspelt path there is no key either.
    yra::noteLoadFault("the model file %s cannot be opened", modelFile);
  } else {
    yra::noteLoadFault("no model key: set DROV_OS_KEY, or write it into %s", siblingOf(modelFile, ".key").c_str());
  }
  return DROV_REFUSED;
}

// A model that fails does not keep the command from the others.
void tellModels(drov_ox_models_t &models, uint32_t cmd, void *param, const char *message) {
  for (int32_t i = 0; i < models.num; ++i) {
    if (drov_ox_model_control(&models.models[i], cmd, param) == 0) continue;
    logRefusal(ALG_LOG_TAG, __LINE__, "drov_ox_model_control(model, cmd, (void *)param)==ZQYRA_OK", message);
  }
}

// Each step needs the one before: the model file is chosen by the converted parameters, and the
// key is looked for beside the chosen file.
int loadModels(drov_os_handle_t *p_os_handle, const zqyra_alg_os_create_t *prm) {
  DROV_CALL_TEXT(base_conver_alg_param_to_grv(prm, "os", p_os_handle->p_grv_param),
                 "base_conver_alg_param_to_grv((const void*)prm, \"os\", p_os_handle->p_grv_param)");
  DROV_CALL(os_select_model(p_os_handle->p_grv_param, p_os_handle->p_models));
  std::string g_os_key;
  ALG_CHECK_STATUS(readKey(p_os_handle->p_models->model_names[0], g_os_key));
  DROV_CALL_TEXT(drov_ox_models_create(p_os_handle->p_models, g_os_key.c_str(), p_os_handle->p_grv_param),
                 "drov_ox_models_create(p_os_handle->p_models, g_os_key, p_os_handle->p_grv_param)");
  return 0;
}

// Needs a loaded model, since the size of a mask comes from it. It sets task.results and the
// mask's data pointer, which is also where instances go.
int prepareResults(drov_os_handle_t &task) {
  const AlgBase *const alg = task.p_models->models[0].alg;
  ALG_CHECK_STATUS(needSegmentation(alg));
  zqyra_alg_os_mask_t &mask = *task.selfdata;
  tellModels(*task.p_models, KEPO_COM_GET_MASK_INFO, &mask, "os_control_get_mask_info failed");
  // One byte per pixel, so 640 x 640 takes 409600 bytes. Multiplying in 64 bits keeps large sizes
  // from wrapping, and the cap keeps the sum below small enough.
  const uint64_t pixels = std::min(uint64_t{1} * mask.width * mask.height, kMaskReserve);
  // The masks get their own memory below, but are counted here as if they followed the areas. That
  // way a full batch is measured against the reserve, whatever number of pictures will come.
  const uint64_t end =
      reinterpret_cast<uintptr_t>(task.p_sys_mem) + useSize() + kAlignmentLoss + DROV_OX_MAX_BATCH_SIZE * pixels;
  DROV_CALL_TEXT(base_mem_check(end, task.p_sys_mem, ALG_LOG_TAG, useSize() + kMaskReserve),
                 "base_mem_check(buf_tmp_use, p_sys_mem, ALG_MODULE_NAME, mem_size)");
  // Not zeroed, since results are written before they are read: pages for pictures that never come stay untouched.
  const uint64_t perPicture = dynamic_cast<const YoloSeg *>(alg) ? sizeof(InstanceStorage) : pixels;
  task.results = ZQYRA_SDK_Utils_Mem_AllocCpu(task.hMem, DROV_OX_MAX_BATCH_SIZE * perPicture + kAlignmentLoss);
  DROV_REQUIRE(task.results != NULL, "no memory for the results");
  // Rounds the start up to the alignment, which the extra bytes allow for. task.results keeps the
  // address as allocated, because that is the one to free.
  mask.data = Arena(task.results).take<uint8_t>();
  return 0;
}

// Also clears up a task that was only partly made: no alg means that no model was loaded, and null
// results that none were allocated. If destroying the models fails, the magic number is still
// there and the release can be tried again.
int release(drov_os_handle_t *p_os_handle) {
  if (p_os_handle->p_models->models[0].alg) DROV_CALL(drov_ox_models_destroy(p_os_handle->p_models));
  p_os_handle->magic_param = 0;
  if (p_os_handle->results) DROV_CALL(base_mem_free_cpu(p_os_handle->hMem, p_os_handle->results));
  // Has to be last: the handle lies inside this block and must not be touched afterwards.
  DROV_CALL(base_mem_destroy(p_os_handle->hMem, p_os_handle->p_sys_mem));
  return 0;
}

// Allocates nothing itself: it points the mask of each output at its own slice of the task's
// results. With 640 x 640 masks, picture 2 starts at byte 819200. The caller has to supply a mask
// record for each output.
int alloc_mask_data(zqyra_alg_os_output_t *output, int32_t num, const zqyra_alg_os_mask_t &description) {
  DROV_REQUIRE(num <= DROV_OX_MAX_BATCH_SIZE, "num > DROV_OX_MAX_BATCH_SIZE");
  for (int32_t i = 0; i < num; ++i) {
    DROV_REQUIRE(output[i].mask != NULL, "alloc_mask_data mask is null");
    output[i].mask->data = description.data + int64_t{i} * description.width * description.height;
  }
  return 0;
}

// The model's next picture overwrites its instances. A model that has instances has no masks, so they take their place.
void keepInstances(const drov_os_handle_t &task, int32_t picture, zqyra_alg_os_output_t &output) {
  if (output.num_instances == 0) return;
  InstanceStorage &storage = reinterpret_cast<InstanceStorage *>(task.selfdata->data)[picture];
  for (uint32_t k = 0; k < output.num_instances; ++k) {
    storage.instances[k] = output.instances[k];
    // The copied instance still points to the model's polygon, so the polygon is copied as well
    // and the pointer is turned to the copy.
    storage.instances[k].polygon = &(storage.polygons[k] = *output.instances[k].polygon);
  }
  output.instances = storage.instances;
}

// Seven pictures with a chunk of 3 run as 0 to 2, 3 to 5 and 6 alone. A chunk that fails ends the
// call, and the outputs of the chunks before it stay filled.
int runChunks(drov_os_handle_t &task, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output, int32_t num,
              uint32_t largestChunk) {
  DROV_CALL(alloc_mask_data(output, num, *task.selfdata));
  drov_ox_model_t *const model = &task.p_models->models[0];
  // Must come out above 0, or the loop below would not move on.
  const auto chunk = static_cast<int32_t>(std::min(model->batch_size, largestChunk));
  for (int32_t first = 0; first < num; first += chunk) {
    drov_ox_inout_t in_out{input, output, static_cast<uint32_t>(first), std::min(first + chunk, num), task.debug_param,
                           0};
    DROV_CALL(drov_ox_model_process(model, &in_out, drov_ox_model_os_init));
    // Counts on drov_ox_model_process having moved start past the pictures it finished. The
    // instances have to be saved before the next chunk runs.
    for (uint32_t i = first; i < in_out.start; ++i) keepInstances(task, i, output[i]);
  }
  return 0;
}

int drov_os_process(drov_os_handle_t &task, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output,
                    int32_t num, uint32_t largestChunk) {
  // Read before the run, because os_debug_param_copy overwrites the record.
  const bool isTimed = task.debug_param->time_e != 0;
  const auto begin = std::chrono::steady_clock::now();
  const int status = runChunks(task, input, output, num, largestChunk);
  // Called after a failure too, so that changed settings still reach the task; the null output
  // tells it to show nothing.
  os_debug_param_copy(&task, &task.p_models->models[0], input, status == 0 ? output : nullptr, num);
  if (status == 0 && isTimed) {
    // Includes the time spent on debug output above. The printed figure is the mean for one
    // picture.
    const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - begin;
    printf("%s :\t\tcost = %.3f ms\n", "[OS-TIME] drov_os_process ", elapsed.count() / num);
  }
  return status;
}

// Over all tasks, and only for the log.
int32_t countPictures(int32_t num) {
  static std::atomic<int32_t> count{0};
  // Runs before num has been checked, so a negative one counts as 0. Adding in 64 bits cannot
  // overflow, and past 0x40000000 the count starts again at 0.
  const int64_t sum = int64_t{count} + std::max(num, 0);
  return count = sum > 0x40000000 ? 0 : static_cast<int32_t>(sum);
}

int os_control_get_alg_version(zqyra_alg_version_s *alg_version) {
  DROV_REQUIRE(alg_version != NULL, "os_control_get_alg_version alg_version is  null");
  alg_version->version = print_drov_ox_version();
  return 0;
}

// The handle comes from taskOf, so null here also stands for a pointer that is no task.
int os_control_set_bbox_filiter(drov_os_handle_t *p_od_handle, void *param) {
  DROV_REQUIRE(p_od_handle != NULL, "os_control_set_bbox_filiter p_od_handle is null ");
  DROV_REQUIRE(param != NULL, "os_control_set_bbox_filiter param is null ");
  tellModels(*p_od_handle->p_models, ZQYRA_ALG_CMD_BBOX_FILTER, param, "os_control_set_bbox_filiter failed");
  return 0;
}

int reported(const char *handler, int status) {
  if (status != 0) DROV_LOG_ERR("[DROV_OX]FUNC CALL %s return error code:%d\n", handler, status);
  return status;
}

}  // namespace

int ZQYRA_ALG_OS_Init(void) {
  return 0;
}

int ZQYRA_ALG_OS_DeInit(void) {
  printf("call %s success\n", __func__);
  return 0;
}

// Writes *ppHandle on success alone; after a failure the caller's pointer is as it was and there
// is nothing to release.
int ZQYRA_ALG_OS_Create(void **ppHandle, const zqyra_alg_os_create_t *prm) {
  DROV_REQUIRE(ppHandle != NULL, "ZQYRA_ALG_OS_Create ppHandle is null");
  DROV_REQUIRE(prm != NULL, "ZQYRA_ALG_OS_Create prm is null");
  // Room for the areas alone. The line printed below also counts the mask reserve, which is a
  // limit and is not allocated here.
  const uint64_t size = useSize() + kAlignmentLoss;
  printf(DROV_YELLOW("[%s] %s total mem size(%d) = use_size(%d) + rev_size(%d)\n"), ALG_LOG_TAG,
         "ZQYRA_ALG_OS_CalcMemSize", static_cast<int>(useSize() + kMaskReserve), static_cast<int>(useSize()),
         static_cast<int>(kMaskReserve));
  zqyra_utils_mem_hndl_s *hMem = nullptr;
  void *const p_sys_mem = create_mem_handle_and_malloc(&hMem, ALG_LOG_TAG, size);
  DROV_REQUIRE_TEXT(p_sys_mem, "p_sys_mem != NULL", "create_mem_handle_and_malloc malloc fail!\n");

  // The areas may start some bytes into the block, so the handle keeps p_sys_mem as well: that is
  // the address to free.
  const Areas areas{Arena(p_sys_mem)};
  drov_os_handle_t *const task = areas.handle;
  *task = {
      DROV_OS_HANDLE_MAGIC, p_sys_mem,   size,   hMem, areas.param, areas.debug, new (areas.models) drov_ox_models_t{},
      areas.mask,           areas.guard, nullptr};
  // Drops what an earlier load noted, so that a failure below is not explained with an old reason.
  yra::forgetLoadFault();
  const int status = guarded([&] {
    ALG_CHECK_STATUS(loadModels(task, prm));
    return prepareResults(*task);
  });
  if (status != 0) {
    // The task is gone after this. The status of the release is dropped in favour of the one from
    // loading, which tells the caller more.
    release(task);
    return endLoading(ALG_LOG_TAG, status);
  }
  *task->p_mem_check_magic = DROV_OS_HANDLE_MAGIC;
  *ppHandle = task;
  return 0;
}

int ZQYRA_ALG_OS_Release(void *pHandle) {
  DROV_REQUIRE(pHandle != NULL, "ZQYRA_ALG_OS_Release handle is null ");
  DROV_REQUIRE(taskOf(pHandle), "ZQYRA_ALG_OS_Release please check pHandle maybe wrong handle or memory is trampled");
  // The handle is invalid after a success. A failure is passed on without the success message.
  ALG_CHECK_STATUS(release(taskOf(pHandle)));
  printf("[%s] ZQYRA_ALG_OS_Release Success\n", ALG_LOG_TAG);
  return 0;
}

// Given to drov_ox_model_process to fill the model's slots for one chunk. With start 4 and end 6,
// pictures 4 and 5 go into slots 0 and 1, and their results to outputs 4 and 5.
int drov_ox_model_os_init(drov_ox_model_t *model, drov_ox_inout_t *in_out) {
  // start is unsigned and end is not, so both are widened before the subtraction.
  const int64_t bs = int64_t{in_out->end} - in_out->start;
  DROV_REQUIRE(bs <= model->batch_size, "bs<= batch_size error");
  // Without debug settings, a zeroed region is passed on.
  const drov_debug_roi_t roi = in_out->debug_param ? in_out->debug_param->roi : drov_debug_roi_t{};
  for (int64_t j = 0; j < bs; ++j) {
    const zqvis_pic_v2_tag *const pic_v2 = in_out->input[in_out->start + j].pic_v2;
    DROV_REQUIRE(pic_v2 != NULL, "drov_ox_model_os_init pic_v2 is null");
    drov_ox_input_t &slot = model->input[j];
    *slot.pic_v2 = *pic_v2;
    // Done for each picture with its own size, as the pictures of a chunk may differ.
    DROV_CALL(
        base_conver_debug_roi(&roi, pic_v2->image_info.width, pic_v2->image_info.height, slot.roi_rect, &slot.roi_nr));
    model->output[j] =
        drov_ox_output_entry_t{"os", static_cast<zqyra_alg_os_output_t *>(in_out->output) + in_out->start + j};
  }
  return 0;
}

// The shared way in for processing. largestChunk limits how many pictures go to the model at once,
// while num is still bounded by DROV_OX_MAX_BATCH_SIZE, because the task's results have room for
// that many.
int yra::models::processPictures(void *pHandle, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output,
                                 int32_t num, uint32_t largestChunk) {
  const int32_t count = countPictures(num);
  DROV_LOG_INFO("***************************ZQYRA_ALG_OS_Process START(%6d)*********************************\n", count);
  DROV_REQUIRE(pHandle != NULL, "ZQYRA_ALG_OS_Process handle is null ");
  DROV_REQUIRE(input != NULL, "ZQYRA_ALG_OS_Process input is null");
  DROV_REQUIRE(output != NULL, "ZQYRA_ALG_OS_Process output is null");
  DROV_REQUIRE(num > 0 && num <= DROV_OX_MAX_BATCH_SIZE, "ZQYRA_ALG_OS_Process num is wrong");
  drov_os_handle_t *const task = taskOf(pHandle);
  DROV_REQUIRE(task != NULL,
               "ZQYRA_ALG_OS_Process please check process pHandle maybe wrong handle or memory is trampled");
  DROV_CALL(drov_os_process(*task, input, output, num, largestChunk));
  // Looks at the guard word after the run. If it was overwritten, the call fails although the
  // outputs have been filled, since the records before it can no longer be relied on.
  DROV_REQUIRE(*task->p_mem_check_magic == DROV_OS_HANDLE_MAGIC, "ZQYRA_ALG_OS_Process maybe memory is trampled");
  DROV_LOG_INFO("***************************ZQYRA_ALG_OS_Process END(%6d)*********************************\n", count);
  return 0;
}

int ZQYRA_ALG_OS_Process(void *pHandle, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output, int32_t num) {
  // Sets no limit of its own, so the model's batch size decides the chunk.
  return processPictures(pHandle, input, output, num, DROV_OX_MAX_BATCH_SIZE);
}

// The bbox filter is the one command here that looks at pHandle; the others work without a task.
int ZQYRA_ALG_OS_Control(void *pHandle, uint32_t cmd, void *prm) {
  switch (cmd) {
    case ZQYRA_ALG_CMD_GET_VERSION:
      return reported("os_control_get_alg_version",
                      os_control_get_alg_version(static_cast<zqyra_alg_version_s *>(prm)));
    case ZQYRA_ALG_CMD_FLUSH:
      return 0;
    case ZQYRA_ALG_CMD_REG_DEBUG_CMD:
      return reported("os_control_debug_regfunc",
                      registerDebugCommand(ALG_LOG_TAG, os_debug_cmd, static_cast<zqyra_alg_debugcmd_reg_t *>(prm)));
    case ZQYRA_ALG_CMD_BBOX_FILTER:
      return reported("os_control_set_bbox_filiter", os_control_set_bbox_filiter(taskOf(pHandle), prm));
    default:
      DROV_FAIL(DROV_UNKNOWN, "%s unsupport cmd(%d)\n", __func__, cmd);
  }
}
