// Matrices as files: their elements one after the other, without the gaps between rows, and a description in text.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/SyncMatrix.h"
#include "sdk/core/file.h"

extern "C" {

int save_matrix_bin(kepo_matrix_t matrix, const char *path);
void save_matrix_info(kepo_matrix_t matrix, FILE *stream);

}  // extern "C"

namespace yra {

// Null, and logged, when it cannot be opened.
File openFile(Where where, const char *path, const char *mode);
// 0, or -1 and logged, when not all that was written has arrived.
int finish(Where where, File file, const char *path);

typedef char FileName[1024];
// False when it is too long.
__attribute__((format(printf, 2, 3))) bool formatName(FileName &name, const char *format, ...);
// Makes "<filename>.info", whose name it gives. Null, and logged, when it cannot.
File openInfoFile(Where where, const char *filename, FileName &name);

// Calls visit(address, number of elements) until it answers false, in the order of the indices and with as many
// elements at once as lie together.
template <class Visit>
bool visitElements(const MatrixWindow &window, Visit visit) {
  int outer = window.ndims;
  int64_t count = 1;
  const int64_t element_size = SyncMatrix::element_size(window.type);
  while (outer > 0 && window.steps[outer - 1] == count * element_size) count *= window.sizes[--outer];
  int32_t index[KEPO_MATRIX_MAX_DIMS] = {};
  do {
    int64_t offset = 0;
    for (int d = 0; d < outer; ++d) offset += index[d] * window.steps[d];
    if (!visit(window.data + offset, count)) return false;
  } while (outer > 0 && matrix_index_next(index, window.sizes, outer));
  return true;
}

}  // namespace yra
