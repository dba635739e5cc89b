// Entry points that look into a utility handle.
#include <cstdio>
#include <string>

#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/operation_vocabulary.h"

using algutils::platformOf;

namespace {

// Opening with "wb" empties an existing file, so a failed write does not keep the old content.
int writeFile(const char *path, const std::string &text) {
  FILE *const file = fopen(path, "wb");
  if (!file) {
    printf("Error: open %s\n", path);
    fflush(stdout);
    return -1;
  }
  const bool written = fwrite(text.data(), 1, text.size(), file) == text.size();
  // fclose stands first so that the file is closed even after a short write. Its result counts
  // too, since buffered data may fail only then.
  return fclose(file) == 0 && written ? 0 : -1;
}

}  // namespace

// True as soon as one dimension of one matrix has an active range smaller than, or shifted from,
// its full size. An empty list gives false.
bool Matrix_Has_Active(const kepo_matrix_t *matrices, int32_t num) {
  for (int32_t i = 0; i < num; ++i) {
    const int32_t *const sizes = KEPO_Matrix_Sizes(matrices[i]);
    const int32_t ndims = KEPO_Matrix_Ndims(matrices[i]);
    for (int32_t dimension = 0; dimension < ndims; ++dimension) {
      int32_t start = 0;
      int32_t length = 0;
      KEPO_Matrix_GetActiveRange(matrices[i], dimension, &start, &length);
      if (start != 0 || length != sizes[dimension]) return true;
    }
  }
  return false;
}

// opr may be null, which sums over all operations. unit may not, because fullUnitName reads its
// characters.
int ZQYRA_ALG_Utils_GetAccUnitRunStat(void *algutils_handle, const char *opr, const char *unit) {
  ALG_CHECK(algutils_handle != NULL);
  ALG_CHECK(unit != NULL);
  return platformOf(algutils_handle)->get_accunit_run_stat(opr, fullUnitName(unit));
}

int ZQYRA_ALG_Utils_SetTestMode(void *handle, uint32_t flag) {
  ALG_CHECK(handle != NULL);
  return platformOf(handle)->set_test_mode(flag);
}

int ZQYRA_ALG_Utils_SetStream(void *algutils_handle, void *stream) {
  ALG_CHECK(algutils_handle != NULL);
  ALG_CHECK(stream != NULL);
  return platformOf(algutils_handle)->set_stream(stream);
}

int ZQYRA_ALG_Utils_GetOptInfo(void *handle, const char *path) {
  ALG_CHECK(handle != NULL);
  // The string is built inside the guarded call, as growing it can throw.
  return algutils::guarded([&] {
    std::string text;
    const int status = platformOf(handle)->get_opt_info(text);
    // Empty text with status 0 is a success that neither creates a file nor prints.
    if (status != 0 || text.empty()) return status;
    if (path) return writeFile(path, text);
    fwrite(text.data(), 1, text.size(), stdout);
    return 0;
  });
}
