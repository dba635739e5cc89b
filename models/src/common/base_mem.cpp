#define ALG_LOG_TAG "drov_ox"
#include "models/src/common/base_mem.h"

#include "algutils/include/zqyra_alg_utils.h"
#include "models/src/common/log.h"

using yra::models::Arena;

namespace {

// Null `out`: nothing is written.
void carveInputs(zqyra_od_input_v2_t **out, uint32_t n, uint32_t objects, uint64_t &cursor) {
  Arena arena(cursor);
  auto *const inputs = arena.take<zqyra_od_input_v2_t>(n);
  if (out) *out = inputs;
  for (uint32_t i = 0; i < n; ++i) {
    zqyra_od_input_v2_t unused;
    zqyra_od_input_v2_t &input = out ? inputs[i] : unused;
    input.pic_v2 = arena.take<zqvis_pic_v2_tag>();
    input.rects = arena.append<zqyra_rect_tag>(objects);
    input.rect_words = arena.append<uint32_t>(objects);
    input.rects_s32 = arena.append<KEPO_Rect_t>(objects);
  }
  cursor = arena.cursor();
}

void carveOutputs(zqyra_od_output_v2_t **out, uint32_t n, uint32_t objects, uint64_t &cursor) {
  Arena arena(cursor);
  auto *const outputs = arena.take<zqyra_od_output_v2_t>(n);
  if (out) *out = outputs;
  for (uint32_t i = 0; i < n; ++i) {
    auto *const area = arena.append<zqyra_od_obj_info_v2_t>(objects);
    if (out) outputs[i].objects = area;
  }
  cursor = arena.cursor();
}

void carveClassification(Arena &arena, const zqyra_drov_oc_output_vx_mem_t &layout, zqyra_drov_oc_obj_t &object) {
  object.feature_num = static_cast<int32_t>(layout.feature_num);
  if (layout.attr_num > 0) object.attrs = arena.take<zqyra_drov_oc_attr_t>(layout.attr_num);
  if (layout.feature_num > 0) object.features = arena.take<zqyra_drov_oc_feature_t>(layout.feature_num);
  for (uint32_t k = 0; k < layout.feature_num; ++k) {
    object.features[k].data = reinterpret_cast<float *>(arena.take<uint8_t>(layout.feature_size[k]));
  }
}

}  // namespace

void *create_mem_handle_and_malloc(zqyra_utils_mem_hndl_s **handle, const char *name, uint64_t size) {
  if (!handle || !name) return nullptr;
  zqyra_utils_mem_prm_s prm{};
  prm.treeMode = 1;
  snprintf(prm.name, sizeof prm.name, "%s", name);
  prm.memType = ZQYRA_SDK_MEMORY_TYPE_ANY;
  zqyra_utils_mem_hndl_s *made = nullptr;
  if (ZQYRA_SDK_Utils_Mem_Create(&made, &prm) != 0) {
    DROV_FAIL(nullptr, "%s(%d): ZQYRA_SDK_Utils_Mem_Create malloc fail\n", "base_mem", __LINE__);
  }
  void *const block = ZQYRA_SDK_Utils_Mem_CallocCpu(made, size);
  if (!block) {
    ZQYRA_SDK_Utils_Mem_Delete(made);
    DROV_FAIL(nullptr, "%s(%d): ZQYRA_SDK_Utils_Mem_CallocCpu malloc fail\n", "base_mem", __LINE__);
  }
  *handle = made;
  return block;
}

int base_mem_destroy(zqyra_utils_mem_hndl_s *h_mem_handle, void *p_sys_mem) {
  DROV_CALL(ZQYRA_SDK_Utils_Mem_FreeCpu(h_mem_handle, p_sys_mem));
  DROV_CALL(ZQYRA_SDK_Utils_Mem_Delete(h_mem_handle));
  return 0;
}

int base_mem_check(uint64_t end_of_use, const void *p_sys_mem, const char *name, uint64_t size) {
  const uint64_t used = end_of_use - reinterpret_cast<uintptr_t>(p_sys_mem);
  const auto shownUse = static_cast<int32_t>(used), shownSize = static_cast<int32_t>(size);
  printf("\033[1m\033[40;33m[%s]alloc memsize:%d, use_memsize:%d ok!\033[0m\n", name, shownSize, shownUse);
  if (used > size)
    DROV_FAIL(DROV_FAILED, "[%s] out of memory use_memsize(%d) > malloc(%d)\n", name, shownUse, shownSize);
  return 0;
}

void *base_mem_calloc_cpu(zqyra_utils_mem_hndl_s *hndl, uint64_t size) {
  return ZQYRA_SDK_Utils_Mem_CallocCpu(hndl, size);
}

int base_mem_free_cpu(zqyra_utils_mem_hndl_s *hndl, void *ptr) {
  DROV_CALL(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, ptr));
  return 0;
}

int base_mem_alg_utils_create(void **pp_handle, zqyra_utils_mem_hndl_s *mem_handle,
                              const kepo_grv_platform_config_t *platform, const char *name) {
  zqyra_alg_utils_create_param_tag create_param{};
  create_param.platform_config = platform;
  create_param.name = name;
  create_param.mem_handle = mem_handle;
  DROV_CALL(ZQYRA_ALG_Utils_Create(pp_handle, &create_param));
  return 0;
}

int base_mem_alg_utils_destory(void *handle) {
  if (handle) DROV_CALL(ZQYRA_ALG_Utils_Destroy(handle));
  return 0;
}

int base_mem_alloc_od_inputv2(zqyra_od_input_v2_t **out, uint32_t n, uint32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(out != NULL && cursor != NULL, "base_mem_alloc_od_inputv2 argument is null");
  carveInputs(out, n, max_obj_num, *cursor);
  return 0;
}

int base_mem_calc_od_inputv2(uint32_t n, uint32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(cursor != NULL, "base_mem_calc_od_inputv2 cursor is null");
  carveInputs(nullptr, n, max_obj_num, *cursor);
  return 0;
}

int base_mem_alloc_od_outputv2(zqyra_od_output_v2_t **out, uint32_t n, uint32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(out != NULL && cursor != NULL, "base_mem_alloc_od_outputv2 argument is null");
  carveOutputs(out, n, max_obj_num, *cursor);
  return 0;
}

int base_mem_calc_od_outputv2(uint32_t n, uint32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(cursor != NULL, "base_mem_calc_od_outputv2 cursor is null");
  carveOutputs(nullptr, n, max_obj_num, *cursor);
  return 0;
}

int base_mem_alloc_pair_record(base_mem_pair_record_t **out, uint64_t *cursor) {
  DROV_REQUIRE(out != NULL && cursor != NULL, "base_mem_alloc_pair_record argument is null");
  Arena arena(*cursor);
  base_mem_pair_record_t *const record = *out = arena.take<base_mem_pair_record_t>();
  record->area = arena.take<uint8_t>(96);
  record->first = arena.take<uint64_t>();
  record->second = arena.take<uint64_t>();
  *cursor = arena.cursor();
  return 0;
}

int base_mem_alloc_oc_input(zqyra_alg_oc_input_t **out, int32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(out != NULL && cursor != NULL, "base_mem_alloc_oc_input argument is null");
  DROV_REQUIRE(max_obj_num > 0, "base_mem_alloc_oc_input max_obj_num must >0");
  Arena arena(*cursor);
  zqyra_alg_oc_input_t *const input = *out = arena.take<zqyra_alg_oc_input_t>();
  input->metadata = arena.append<zqyra_alg_oc_metadata_t>();
  input->metadata->objects = arena.append<zqyra_alg_oc_object_t>(max_obj_num);
  *cursor = arena.cursor();
  return 0;
}

int base_mem_alloc_oc_outputvx(zqyra_drov_oc_output_vx_t **out, const zqyra_drov_oc_output_vx_mem_t *layout,
                               int32_t max_obj_num, uint64_t *cursor) {
  DROV_REQUIRE(out != NULL && layout != NULL && cursor != NULL, "base_mem_alloc_oc_outputvx argument is null");
  DROV_REQUIRE(max_obj_num > 0, "base_mem_alloc_oc_outputvx max_obj_num must >0");
  DROV_REQUIRE(layout->feature_num <= DROV_OC_MAX_FEATURES, "base_mem_alloc_oc_outputvx too many features");
  Arena arena(*cursor);
  zqyra_drov_oc_output_vx_t *const output = *out = arena.take<zqyra_drov_oc_output_vx_t>();
  output->objects = arena.append<zqyra_drov_oc_obj_t>(max_obj_num);
  for (int32_t i = 0; i < max_obj_num; ++i) carveClassification(arena, *layout, output->objects[i]);
  *cursor = arena.cursor();
  return 0;
}
