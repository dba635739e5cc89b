// The portable unit's own members: its scratch memory, and the operations that no unit carries out.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"

namespace {

// Whole pages, so that frames of nearly one size do not make the scratch grow again and again.
uint64_t roundUpToPage(uint64_t size) {
  constexpr uint64_t kPage = 4096;
  // A size of 5000 becomes 8192, while 4096 and 0 stay as they are. The min keeps the addition
  // from wrapping for sizes near the top of the range, which end at the highest multiple of a
  // page.
  return (std::min(size, UINT64_MAX - (kPage - 1)) + (kPage - 1)) & ~(kPage - 1);
}

int notSupported(const char *notice) {
  printf("%s", notice);
  return -1;
}

}  // namespace

int AlgUtilsACCUnit::update_kepo_buffer(uint64_t size) {
  const uint64_t rounded = roundUpToPage(size);
  if (scratch_buffer) {
    // A buffer that is large enough is kept, with its active range set to the pages asked for. The
    // scratch therefore does not shrink when requests do.
    if (rounded <= KEPO_Buffer_Size(scratch_buffer)) {
      KEPO_Buffer_SetActiveRange(scratch_buffer, 0, rounded);
      return 0;
    }
    // The old buffer is let go before the new one is created, so its contents are lost, and a
    // failed creation leaves no scratch at all.
    scratch_buffer.reset();
  }
  const int status = KEPO_Buffer_Create(scratch_buffer.slot(), rounded, nullptr, nullptr, 0);
  if (status != 0) {
    ALG_LOG_ERR("Buffer_Create failed.\n");
    return status;
  }
  // Needed just for a new buffer, since the branch that reuses one returns earlier.
  if (unitContext->mem_handle) KEPO_Buffer_AddMemHandle(scratch_buffer, unitContext->mem_handle);
  return 0;
}

uint8_t *AlgUtilsACCUnit::update_vector_buffer(uint64_t size) {
  const uint64_t rounded = roundUpToPage(size);
  if (rounded > scratch_vector.size()) {
    // Clearing first spares resize the copying of old bytes into the new memory. Growth thus
    // yields zeros, while a request that fits finds the old bytes. Pointers from earlier calls end
    // with growth.
    scratch_vector.clear();
    scratch_vector.resize(rounded);
  }
  return scratch_vector.data();
}

void *AlgUtilsACCUnit::scratchBytes(uint64_t size) {
  // A request for 0 bytes is raised to 1 and so gets a whole page, which keeps null as the sign of
  // failure. A later call may replace the buffer, so its pointer must not be kept across calls.
  if (update_kepo_buffer(std::max<uint64_t>(size, 1)) != 0) return nullptr;
  KEPO_Buffer_Discard(scratch_buffer);
  void *const memory = yra::openBuffer(scratch_buffer, yra::Access::readWrite);
  // A buffer takes all its memory at once. If this one stayed, every smaller request would fail with it.
  if (!memory) scratch_buffer.reset();
  return memory;
}

// The parameters have no names because none is read: the destination stays untouched, and callers
// have to rely on the status.
int AlgUtilsACCUnit::FFT2D(const kepo_matrix_t *, uint32_t, kepo_matrix_t *, zqyra_alg_utils_fft_param_tag *) {
  return notSupported("now not support!!!\n");
}

int AlgUtilsACCUnit::OpticalFlow_Farneback(const kepo_image_t *, uint32_t, const kepo_image_t *, kepo_matrix_t *,
                                           zqyra_alg_utils_opticalflow_farneback_parm_tag *) {
  return notSupported("now not support!!!\n");
}

int AlgUtilsACCUnit::GMM2_IVE(const kepo_matrix_t *, uint32_t, const kepo_matrix_t *, kepo_matrix_t *, kepo_matrix_t *,
                              kepo_matrix_t *, kepo_buffer_t *, zqyra_alg_utils_gmm2_ive_param_tag *) {
  return notSupported("now not support!!!\n");
}

int AlgUtilsACCUnit::ImageFeaturePointMatch(const kepo_image_t *, const kepo_image_t *, kepo_matrix_t *,
                                            zqyra_alg_utils_image_feature_point_match_param_tag *) {
  // This one fails without printing a notice.
  return -1;
}

int AlgUtilsACCUnit::kcf_create(void *, void *) {
  return notSupported("not support C accunit\n");
}

int AlgUtilsACCUnit::kcf_process(KcfTrackerHandle *, void *, void *, void *, int32_t, void *, int32_t) {
  return notSupported("not support C accunit\n");
}

// The handle is neither read nor released here.
int AlgUtilsACCUnit::kcf_destory(KcfTrackerHandle *) {
  return notSupported("not support C accunit\n");
}
