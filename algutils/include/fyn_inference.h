// Inference engines. An engine holds one network and is made by name; "npu" runs it on the chip.
//
// A network reads its inputs from, and writes its outputs to, matrices of the engine. Whoever touches their elements
// announces it as with any matrix, and the engine announces what the chip does:
//
//   kepo_matrix_t input = FYN_GetInputMatrix(engine, "data");
//   ... KEPO_Matrix_Write(input), fill it ...
//   FYN_RunInference(engine, batch);
//   ... KEPO_Matrix_Read(output), use it ...
//
// One thread at a time uses an engine. Functions that an engine does not offer answer -1 or null.
#pragma once

#include "algutils/include/kepo_types.h"
#include "platform/novatek/network_records.h"

namespace fyn {
class IInference;
}

enum fyn_data_type_e : uint32_t {
  FYN_DT_FLOAT32 = 0,
  FYN_DT_FLOAT16 = 1,
  FYN_DT_INT8 = 2,
  FYN_DT_INT32 = 3,
  FYN_DT_UINT8 = 4,
  FYN_DT_INT32_Q12 = 5,  // 12 fraction bits
  FYN_DT_INT16 = 6,      // with the blob's fraction bits
  FYN_DT_UNSUPPORTED = 7,
};

enum fyn_layout_e : uint32_t { FYN_LAYOUT_NCHW = 0, FYN_LAYOUT_NHWC = 1 };

enum fyn_memory_e : uint32_t { FYN_MEMORY_HOST = 0, FYN_MEMORY_DEVICE = 1 };

struct fyn_engine_version_t {
  uint32_t reserved;           // stays as it is
  uint32_t major_minor_patch;  // 8 bits each of major and minor, 16 of patch
  const char *buf;             // lives as long as the library
};

// The answer of FYN_GetInferEngineVersion when models of any version will do.
constexpr uint32_t FYN_VERSION_UNCHECKED = 0xAAAAAAAA;

extern "C" {

// Opens a network from a blob in platform memory that stays the caller's. The record must be given; the file, the
// reserved words, the data type and the kind of network are for other engines. Null: the failure is in the log and
// nothing is left open.
fyn::IInference *FYN_CreateInferEngine_u64(const char *engine_name, uint32_t dev_type, uint32_t dev_id,
                                           uint32_t batch_size, uint64_t reserved0, uint64_t reserved1,
                                           const char *weights_file, const void *weights_data, uint64_t weights_size,
                                           uint32_t infer_dtype, const char *net_type, const fyn_infer_cfg_t *cfg);
fyn::IInference *FYN_CreateInferEngine(const char *engine_name, uint32_t dev_type, uint32_t dev_id, uint32_t batch_size,
                                       uint64_t reserved0, uint64_t reserved1, const char *weights_file,
                                       const void *weights_data, uint32_t weights_size, uint32_t infer_dtype,
                                       const char *net_type, const fyn_infer_cfg_t *cfg);
// Takes the engine's matrices along. Null does nothing.
void FYN_DestroyInferEngine(fyn::IInference *engine);

// Runs the first images of the batch. 0, or a negative code: the outputs are then undefined.
int FYN_RunInference(fyn::IInference *engine, int batch);

// The matrix that the network uses for a blob, made at the first request: the engine's own, or the one that was set.
kepo_matrix_t FYN_GetInputMatrix(fyn::IInference *engine, const char *name);
kepo_matrix_t FYN_GetOutputMatrix(fyn::IInference *engine, const char *name);
// Has each run convert from or to a matrix of the caller's, which must outlive the engine or its successor. The
// engine's matrix must have been asked for; all dimensions but the batch must be alike.
int FYN_SetInputMatrix(fyn::IInference *engine, const char *name, kepo_matrix_t matrix);
int FYN_SetOutputMatrix(fyn::IInference *engine, const char *name, kepo_matrix_t matrix);

void FYN_GetCaps(fyn::IInference *engine, NpuCaps *caps);
// Bytes that the network takes, by fyn_memory_e.
int FYN_get_meminfo(fyn::IInference *engine, uint32_t *size, uint32_t type);
int FYN_get_meminfo_u64(fyn::IInference *engine, uint64_t *size, uint32_t type);

// For engines other than "npu".
int FYN_FillInputData(fyn::IInference *engine, const char *name, const void *data, uint32_t size);
int FYN_SetInputShape(fyn::IInference *engine, const char *name, const void *shape, uint32_t count);
int FYN_SetBlobDim0Diff(fyn::IInference *engine, const char *name);

// Operations that are each engine's own business.
void *FYN_Op4(fyn::IInference *engine, const char *name, uint32_t a);
int FYN_Op5(fyn::IInference *engine, const char *name, uint64_t a, uint32_t b);
void *FYN_Op6(fyn::IInference *engine, const char *name, uint32_t a);
int FYN_Op8(fyn::IInference *engine, const char *name, uint64_t a);
int FYN_Op9(fyn::IInference *engine, uint64_t a, uint64_t b);
int FYN_Op10(fyn::IInference *engine, const char *name, uint64_t a, uint32_t b);
void *FYN_Op11(fyn::IInference *engine, const char *name, uint32_t a, uint32_t b);
void FYN_Op12(fyn::IInference *engine, uint64_t a);
void *FYN_Op13(fyn::IInference *engine);
void *FYN_Op17(fyn::IInference *engine, const char *name, uint32_t a, uint32_t b);
int FYN_Op18(fyn::IInference *engine, const char *name, uint64_t a, uint32_t b);
int FYN_Op19(fyn::IInference *engine, const char *name, uint64_t a, uint32_t b, uint32_t c);
int FYN_Op20(fyn::IInference *engine, const char *name, void *p, const void *record, uint32_t a, uint32_t b);

// 0 or FYN_VERSION_UNCHECKED with the record filled, else -1.
uint32_t FYN_GetInferEngineVersion(const char *engine_name, fyn_engine_version_t *version);
int FYN_GetPlatformVersion(void);
int FYN_ReturnOne(void);
// Writes the names of at most max engines and answers how many. They live as long as the library.
int FYN_GetInferEngineNames(const char **names, int max);
int getInferEngineNames(const char **names, int max);

// Between data types of the inference layer and element types of matrices; -1 and FYN_DT_UNSUPPORTED for those without
// a counterpart. The fraction bits count for FYN_DT_INT16 only.
int dt_infer2matrix(uint32_t infer_type, uint8_t fraction_bits);
uint32_t dt_matrix2infer(uint32_t matrix_type);

}  // extern "C"
