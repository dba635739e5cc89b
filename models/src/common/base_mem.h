// The memory of a task or a model: one block from a memory handle of its own, with records carved out of it.
#pragma once

#include <cstdint>

#include "models/include/model_inputs.h"
#include "models/include/model_outputs.h"
#include "sdk/core/memory/utils_mem.h"

namespace yra::models {

// Hands out the areas of a block one after another, and never touches them. The same code that lays a block out tells
// its size, when it runs over an arena at address 0.
class Arena {
 public:
  static constexpr uint64_t kAlignment = 32;

  explicit Arena(uint64_t cursor = 0) : cursor_(cursor) {}
  explicit Arena(void *block) : cursor_(reinterpret_cast<uintptr_t>(block)) {}

  // From the next boundary on.
  template <class T>
  T *take(uint64_t count = 1) {
    cursor_ = (cursor_ + kAlignment - 1) / kAlignment * kAlignment;
    return append<T>(count);
  }
  // Directly behind the last area.
  template <class T>
  T *append(uint64_t count = 1) {
    T *const area = reinterpret_cast<T *>(cursor_);
    cursor_ += count * sizeof(T);
    return area;
  }

  uint64_t cursor() const { return cursor_; }

 private:
  uint64_t cursor_;
};

}  // namespace yra::models

// Three small areas behind a head.
struct base_mem_pair_record_t {
  uint64_t reserved0;
  uint8_t *area;  // 96 bytes
  uint64_t *first;
  uint64_t reserved1[6];
  uint64_t *second;
  uint64_t reserved2[14];
};
static_assert(sizeof(base_mem_pair_record_t) == 24 * 8);

extern "C" {

// Makes a memory handle and takes a zero-filled block from it. Null: neither was made.
void *create_mem_handle_and_malloc(zqyra_utils_mem_hndl_s **handle, const char *name, uint64_t size);
int base_mem_destroy(zqyra_utils_mem_hndl_s *h_mem_handle, void *p_sys_mem);
// -1 when the use of a block, which ends at this address, exceeds its size.
int base_mem_check(uint64_t end_of_use, const void *p_sys_mem, const char *name, uint64_t size);
void *base_mem_calloc_cpu(zqyra_utils_mem_hndl_s *hndl, uint64_t size);
int base_mem_free_cpu(zqyra_utils_mem_hndl_s *hndl, void *ptr);

// A handle for utility operations, which takes its memory from the memory handle.
int base_mem_alg_utils_create(void **pp_handle, zqyra_utils_mem_hndl_s *mem_handle,
                              const kepo_grv_platform_config_t *platform, const char *name);
int base_mem_alg_utils_destory(void *handle);

// Records with all that they point to, carved out at the cursor, which moves on. The end of the block is the caller's
// to test. The calc functions only move the cursor, and as far.
int base_mem_alloc_od_inputv2(zqyra_od_input_v2_t **out, uint32_t n, uint32_t max_obj_num, uint64_t *cursor);
int base_mem_calc_od_inputv2(uint32_t n, uint32_t max_obj_num, uint64_t *cursor);
int base_mem_alloc_od_outputv2(zqyra_od_output_v2_t **out, uint32_t n, uint32_t max_obj_num, uint64_t *cursor);
int base_mem_calc_od_outputv2(uint32_t n, uint32_t max_obj_num, uint64_t *cursor);
int base_mem_alloc_pair_record(base_mem_pair_record_t **out, uint64_t *cursor);
int base_mem_alloc_oc_input(zqyra_alg_oc_input_t **out, int32_t max_obj_num, uint64_t *cursor);
int base_mem_alloc_oc_outputvx(zqyra_drov_oc_output_vx_t **out, const zqyra_drov_oc_output_vx_mem_t *layout,
                               int32_t max_obj_num, uint64_t *cursor);

}  // extern "C"
