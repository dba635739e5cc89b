// The chip vendor's functions and records, as far as this library uses them.
//
// The functions lie in the host process, not in a library of ours. They are declared weak: one that the process lacks
// is a null pointer, and NVT_CALL says so and answers -1 in its place. Where nothing else is said, 0 is success. The
// records cross to the vendor's side, so their sizes and offsets are fixed. They are zeroed before they are filled.
#pragma once

#include <cstddef>
#include <cstdint>

#define NVT_API __attribute__((weak, visibility("default")))
#define NVT_FIXED(record, field, offset) static_assert(offsetof(record, field) == (offset))

// A stretch of platform memory.
struct nvt_mem_s {
  uint64_t phys;
  uint64_t virt;
  uint32_t size;
  uint32_t reserved;
};
static_assert(sizeof(nvt_mem_s) == 24);

// --- Common services and memory

enum nvt_common_item_e : uint32_t { NVT_COMMON_FREE_PID = 0 };
enum nvt_mem_pool_e : uint32_t { NVT_POOL_COMMON = 1, NVT_POOL_PRIVATE = 38 };
enum nvt_mem_query_e : uint32_t { NVT_MEM_VIRT_INFO = 2 };
enum nvt_mem_item_e : uint32_t { NVT_MEM_PHYS_TO_BLOCK = 7, NVT_MEM_MAX_DDR = 8 };
enum nvt_mem_map_e : uint32_t { NVT_MAP_RANGE = 0, NVT_MAP_BLOCK = 1 };

constexpr uint32_t NVT_COMMON_INIT_FLAG = 1u << 31;
constexpr uint64_t NVT_INVALID_BLOCK = UINT64_MAX;

struct nvt_mem_config_s {
  uint32_t words[1024];
};
static_assert(sizeof(nvt_mem_config_s) == 4096);

struct nvt_mem_virt_s {
  uint64_t virt;  // in
  uint64_t phys;
  uint32_t cached;
  uint32_t reserved;
};
static_assert(sizeof(nvt_mem_virt_s) == 24);
NVT_FIXED(nvt_mem_virt_s, cached, 16);

struct nvt_mem_block_s {
  uint64_t phys;  // in
  uint64_t block;
};
static_assert(sizeof(nvt_mem_block_s) == 16);

extern "C" {

NVT_API int vendor_common_get(uint32_t item, void *value);
NVT_API int hd_common_init(uint32_t flags);
NVT_API int hd_common_uninit(void);

NVT_API int hd_common_mem_init(const nvt_mem_config_s *config);  // null: another process has configured the memory
NVT_API int hd_common_mem_uninit(void);
// A private allocation, mapped cached.
NVT_API int hd_common_mem_alloc(const char *name, uint64_t *phys, void **virt, uint32_t size, uint32_t ddr);
NVT_API int hd_common_mem_free(uint64_t phys, void *virt);
// A block of the common pool: its handle (NVT_INVALID_BLOCK: none), its physical address (0: none), its mapping.
NVT_API uint64_t hd_common_mem_get_block(uint32_t pool, uint32_t size, uint32_t ddr);
NVT_API uint64_t hd_common_mem_blk2pa(uint64_t block);
NVT_API int hd_common_mem_release_block(uint64_t block);
NVT_API void *hd_common_mem_mmap(uint32_t mapping, uint64_t phys, uint32_t size);  // null: failed
NVT_API int hd_common_mem_munmap(void *virt, uint32_t size);
// Brings what the CPU wrote to the engines and what the engines wrote to the CPU.
NVT_API int hd_common_mem_flush_cache(void *virt, uint32_t size);
NVT_API int hd_common_mem_get(uint32_t query, void *record);
NVT_API int vendor_common_mem_get(uint32_t item, void *record);
NVT_API int vendor_common_get_ddrid(uint32_t pool, uint32_t chip, uint32_t *ddr);

}  // extern "C"

// --- Image engines

enum nvt_pixel_format_e : uint32_t {
  NVT_PIXEL_Y8 = 0x51080400,
  NVT_PIXEL_NV12 = 0x520C0420,
  NVT_PIXEL_UV8 = 0x51100044,  // the interleaved chroma plane alone
  NVT_PIXEL_FLOAT32 = 0xA3200000,
};

// Bits of one element of a format; those of a picture are the mean of its planes.
constexpr uint32_t nvtBitWidth(uint32_t format) {
  return format >> 16 & 0xFF;
}

// Fraction bits of a fixed-point format.
constexpr int32_t nvtFractionBits(uint32_t format) {
  return static_cast<int8_t>(format & 0xFF);
}

struct nvt_gfx_image_s {
  uint32_t width;
  uint32_t height;
  uint32_t format;
  uint32_t reserved0;
  uint64_t phys[3];
  uint32_t lineOffset[3];
  uint32_t reserved1[17];
};
static_assert(sizeof(nvt_gfx_image_s) == 120);
NVT_FIXED(nvt_gfx_image_s, phys, 16);
NVT_FIXED(nvt_gfx_image_s, lineOffset, 40);

struct nvt_gfx_copy_s {
  nvt_gfx_image_s src;
  nvt_gfx_image_s dst;
  int32_t srcX, srcY, srcWidth, srcHeight;  // all 0: the whole picture
  int32_t dstX, dstY;
  uint32_t reserved;
  uint32_t alpha;
};
static_assert(sizeof(nvt_gfx_copy_s) == 272);
NVT_FIXED(nvt_gfx_copy_s, dst, 120);
NVT_FIXED(nvt_gfx_copy_s, srcX, 240);
NVT_FIXED(nvt_gfx_copy_s, dstX, 256);
NVT_FIXED(nvt_gfx_copy_s, alpha, 268);

struct nvt_ive_image_s {
  uint32_t type;
  uint32_t reserved0;
  uint64_t phys;
  uint64_t virt;
  uint32_t width;  // bytes
  uint32_t height;
  uint32_t stride;
  uint32_t reserved1;
};
static_assert(sizeof(nvt_ive_image_s) == 40);
NVT_FIXED(nvt_ive_image_s, phys, 8);
NVT_FIXED(nvt_ive_image_s, width, 24);

struct nvt_ive_dma_s {
  uint8_t mode;
  uint8_t reserved0;
  uint16_t horizontal;
  uint16_t vertical;
  uint8_t reserved1[42];
};
static_assert(sizeof(nvt_ive_dma_s) == 48);
NVT_FIXED(nvt_ive_dma_s, horizontal, 2);
NVT_FIXED(nvt_ive_dma_s, vertical, 4);

// The 5 x 5 element mask without its last element.
struct nvt_ive_morph_s {
  uint8_t mask[24];
};
static_assert(sizeof(nvt_ive_morph_s) == 24);

extern "C" {

NVT_API int hd_gfx_init(void);
NVT_API int hd_gfx_uninit(void);
NVT_API int vendor_gfx_copy_no_flush_eng2(const nvt_gfx_copy_s *copy);

NVT_API int vendor_ive_init(void);
NVT_API int vendor_ive_uninit(void);
NVT_API int NVT_IVE_DMA(uint32_t *handle, const nvt_ive_image_s *src, const nvt_ive_image_s *dst,
                        const nvt_ive_dma_s *control, uint32_t instant);
NVT_API int NVT_IVE_Dilate(uint32_t *handle, const nvt_ive_image_s *src, const nvt_ive_image_s *dst,
                           const nvt_ive_morph_s *control, uint32_t instant);
NVT_API int NVT_IVE_Erode(uint32_t *handle, const nvt_ive_image_s *src, const nvt_ive_image_s *dst,
                          const nvt_ive_morph_s *control, uint32_t instant);

}  // extern "C"

// --- NPU: device and networks

enum nvt_ai_dev_item_e : uint32_t {
  NVT_AI_VERSION = 0,     // nvt_ai_version_s
  NVT_AI_MODEL_INFO = 1,  // nvt_ai_model_info_s
  NVT_AI_IO_COUNT = 2,    // nvt_ai_io_s: fills the counts
  NVT_AI_IO_INFO = 3,     // nvt_ai_io_s: fills the arrays
  NVT_AI_OPTION_23 = 23,
  NVT_AI_OPTION_24 = 24,
  NVT_AI_SHADOW_BUFFER = 25,  // nvt_ai_shadow_s
};

// Besides these, the identifiers of the network's buffers (nvt_ai_open_result_s) are parameters, with an nvt_ai_buf_s.
enum nvt_ai_net_item_e : uint32_t {
  NVT_AI_BATCH_N_IMM = 17,  // u32: the batch of the next run
  NVT_AI_JOB_PRI = 20,      // u32
  NVT_AI_CORE_MASK = 21,    // u32
};

struct nvt_ai_dev_config_s {
  uint32_t words[130];
};
static_assert(sizeof(nvt_ai_dev_config_s) == 520);

struct nvt_ai_shadow_s {
  uint32_t valid;
  uint32_t reserved;
  nvt_mem_s memory;
};
static_assert(sizeof(nvt_ai_shadow_s) == 32);

struct nvt_ai_version_s {
  char vendorAi[32];
  char kflow[32];
  char kdrv[32];
};
static_assert(sizeof(nvt_ai_version_s) == 96);

struct nvt_ai_buf_info_s {
  uint32_t format;
  uint32_t reserved[9];
};
static_assert(sizeof(nvt_ai_buf_info_s) == 40);

struct nvt_ai_io_s {
  nvt_mem_s model;
  uint32_t inputBuffers;
  uint32_t outputBuffers;
  uint64_t inputInfo;   // address of an array of nvt_ai_buf_info_s
  uint64_t outputInfo;  // the same
};
static_assert(sizeof(nvt_ai_io_s) == 48);
NVT_FIXED(nvt_ai_io_s, inputInfo, 32);

struct nvt_ai_model_info_s {
  nvt_mem_s model;
  uint32_t reserved0[4];
  uint32_t ioWorkSize;
  uint32_t reserved1[5];
  uint32_t readOnlySize;
  uint32_t reserved2[39];
  uint32_t flags;  // nvt_ai_open_flag_e
  uint32_t reserved3[33];
};
static_assert(sizeof(nvt_ai_model_info_s) == 360);
NVT_FIXED(nvt_ai_model_info_s, ioWorkSize, 40);
NVT_FIXED(nvt_ai_model_info_s, readOnlySize, 64);
NVT_FIXED(nvt_ai_model_info_s, flags, 224);

enum nvt_ai_open_flag_e : uint32_t {
  NVT_AI_FLOAT_INPUT = 0x1000,   // data inputs are handed over as 32-bit floats
  NVT_AI_FLOAT_OUTPUT = 0x2000,  // the same for outputs
  NVT_AI_PERF_TIME = 0x12,
  NVT_AI_CTRL_DEBUG = 0x7,
};

struct nvt_ai_open_config_s {
  nvt_mem_s model;
  nvt_mem_s ioWork;
  nvt_mem_s readOnly;
  uint32_t reserved0[36];
  uint32_t flags;  // nvt_ai_open_flag_e
  uint32_t reserved1;
  uint64_t engine;  // from vendor_ai_cpu1_get_engine
  uint32_t reserved2[16];
  uint32_t engineSlot;
  uint32_t reserved3[125];
};
static_assert(sizeof(nvt_ai_open_config_s) == 800);
NVT_FIXED(nvt_ai_open_config_s, flags, 216);
NVT_FIXED(nvt_ai_open_config_s, engine, 224);
NVT_FIXED(nvt_ai_open_config_s, engineSlot, 296);

struct nvt_ai_open_result_s {
  uint32_t reserved0[3];
  uint32_t inputs;
  uint32_t outputs;
  uint32_t reserved1;
  // Arrays of u32 parameter identifiers, owned by the vendor: of input i, batch b at i x (maximum batch) + b; of
  // output j at j.
  uint64_t inputIds;
  uint64_t outputIds;
  uint32_t reserved2[32];
};
static_assert(sizeof(nvt_ai_open_result_s) == 168);
NVT_FIXED(nvt_ai_open_result_s, inputs, 12);
NVT_FIXED(nvt_ai_open_result_s, inputIds, 24);

struct nvt_ai_dynamic_batch_s {
  uint32_t inputs;
  uint32_t reserved;
  uint32_t maxBatch;
};
static_assert(sizeof(nvt_ai_dynamic_batch_s) == 12);

constexpr uint32_t NVT_AI_BUF_SIGNATURE = 0x46554241;  // "ABUF"

// One input or output of a network, or one plane for the pre-processing engine.
struct nvt_ai_buf_s {
  uint32_t signature;
  uint32_t reserved0;
  uint64_t phys;
  uint64_t virt;
  uint32_t size;
  uint32_t exactSize;
  uint32_t format;
  uint32_t width;
  uint32_t height;
  uint32_t channels;
  uint32_t batch;
  uint32_t reserved1;
  uint64_t lineOffset;
  uint32_t reserved2[8];
  char layout[8];
  const char *name;  // owned by the vendor
  uint32_t reserved3[34];
};
static_assert(sizeof(nvt_ai_buf_s) == 248);
NVT_FIXED(nvt_ai_buf_s, format, 32);
NVT_FIXED(nvt_ai_buf_s, lineOffset, 56);
NVT_FIXED(nvt_ai_buf_s, layout, 96);
NVT_FIXED(nvt_ai_buf_s, name, 104);

constexpr uint32_t NVT_AI_UTIL_ENTRIES = 32;

struct nvt_ai_util_s {
  uint32_t count;
  struct {
    char name[8];
    uint32_t timeUs;
    uint32_t util;  // hundredths of a percent
  } entries[NVT_AI_UTIL_ENTRIES];
};
static_assert(sizeof(nvt_ai_util_s) == 516);

extern "C" {

NVT_API int vendor_ai3_dev_init(const nvt_ai_dev_config_s *config);
NVT_API int vendor_ai3_dev_uninit(void);
NVT_API int vendor_ai3_dev_set(uint32_t item, const void *value);
NVT_API int vendor_ai3_dev_get(uint32_t item, void *value);
NVT_API int vendor_ai3_dev_perf_begin(uint32_t mode);
NVT_API int vendor_ai3_dev_perf_end(uint32_t mode, nvt_ai_util_s *util);

NVT_API int vendor_ai3_net_open(uint32_t *net, const nvt_ai_open_config_s *config, nvt_ai_open_result_s *result);
NVT_API int vendor_ai3_net_start(uint32_t net);
NVT_API int vendor_ai3_net_set(uint32_t net, uint32_t item, const void *value);
NVT_API int vendor_ai3_net_get(uint32_t net, uint32_t item, void *value);
NVT_API int vendor_ai3_net_proc(uint32_t net);
NVT_API int vendor_ai3_net_stop(uint32_t net);
NVT_API int vendor_ai3_net_close(uint32_t net);
// Null for a network of fixed batch. The record is the vendor's.
NVT_API const nvt_ai_dynamic_batch_s *vendor_ais_get_auto_dybatch_info_head(uint32_t net);
NVT_API uint64_t vendor_ai_cpu1_get_engine(uint32_t *slot);
NVT_API int vendor_ai_cpu_util_float2fixed(const void *src, void *dst, uint32_t dstFormat, uint32_t count,
                                           uint32_t zero, float scale);
NVT_API int vendor_ai_cpu_util_fixed2float(const void *src, uint32_t srcFormat, void *dst, uint32_t count,
                                           uint32_t zero, float scale);

}  // extern "C"

// --- NPU: pre-processing operations

struct nvt_ai_op_mem_s {
  uint64_t reserved;
  nvt_mem_s work;
};
static_assert(sizeof(nvt_ai_op_mem_s) == 32);

// The luma or only plane, then the chroma plane of an NV12 picture.
struct nvt_ai_op_picture_s {
  nvt_ai_buf_s planes[2];
};
static_assert(sizeof(nvt_ai_op_picture_s) == 496);

struct nvt_ai_op_param_s {
  uint32_t width;
  uint32_t height;
  uint32_t reserved[82];
};
static_assert(sizeof(nvt_ai_op_param_s) == 336);

extern "C" {

NVT_API int vendor_ai3_op_eval_preprocess(nvt_ai_op_mem_s *need);  // sets the size
NVT_API int vendor_ai3_op_init_preprocess(uint32_t *op, const nvt_ai_op_mem_s *work);
NVT_API int vendor_ai3_op_do_preprocess(uint32_t op, const nvt_ai_op_picture_s *src, const nvt_ai_op_picture_s *dst,
                                        const nvt_ai_op_param_s *param);
NVT_API int vendor_ai3_op_uninit_preprocess(uint32_t op);

}  // extern "C"

#undef NVT_API
#undef NVT_FIXED

namespace nvt {

template <class T>
struct Same {
  using type = T;
};

void reportMissing(const char *function);

template <class R, class... P>
R callOr(typename Same<R>::type missing, const char *name, R (*function)(P...), typename Same<P>::type... args) {
  if (function) return function(args...);
  reportMissing(name);
  return missing;
}

}  // namespace nvt

// Calls a vendor function. One that the process lacks is named in the log and answers -1, or the value given.
#define NVT_CALL(function, ...) NVT_CALL_OR(-1, function, ##__VA_ARGS__)
#define NVT_CALL_OR(missing, function, ...) ::nvt::callOr(missing, #function, function, ##__VA_ARGS__)
