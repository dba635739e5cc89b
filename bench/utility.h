// What the benches of operations share: the started library with a utility handle, and OpenCV's matrices as ours.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <opencv2/core.hpp>

#include "algutils/include/kepo_owner.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "platform/novatek/startup.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"

// A call that fails measures nothing, so it ends the program.
inline void must(int status, int line = __builtin_LINE()) {
  if (status == 0) return;
  fprintf(stderr, "the call in line %d failed with %d\n", line, status);
  exit(1);
}

// Starts what matrices need, and holds OpenCV to one thread.
inline void startServices() {
  cv::setNumThreads(0);
  must(IT_SDK_Init());
  must(ZQYRA_SDK_Utils_Mem_Init());
  must(ZQYRA_SDK_Osa_MutexInit());
  must(ZQYRA_SDK_Utils_RbTreeInit());
  must(ZQYRA_SDK_Utils_Mem_Postinit());
}

// The same, and answers a handle of the portable unit.
inline void *startPortableUnit() {
  startServices();
  kepo_grv_platform_config_t config{};
  const zqyra_alg_utils_create_param_tag param{&config, "bench", nullptr, 0, 0, {}};
  void *handle = nullptr;
  must(ZQYRA_ALG_Utils_Create(&handle, &param));
  return handle;
}

// Over the same memory. OpenCV has the same type codes for one channel.
inline yra::OwnedMatrix over(const cv::Mat &mat) {
  yra::OwnedMatrix matrix;
  must(KEPO_Matrix_Create(matrix.slot(), mat.rows, mat.cols, 0, KEPO_MATRIX_MAKETYPE(mat.depth(), mat.channels()),
                          mat.data, nullptr, KEPO_BUFFER_F_PTR));
  return matrix;
}

inline cv::Mat noise(int rows, int cols, int type) {
  cv::Mat mat(rows, cols, type);
  cv::randu(mat, 0, 256);
  return mat;
}
