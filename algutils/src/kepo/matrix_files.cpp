#include "algutils/src/kepo/matrix_files.h"

#include <cstdarg>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/plain_functions.h"

yra::File yra::openFile(Where where, const char *path, const char *mode) {
  File file(fopen(path, mode));
  if (!file) ALG_LOG_ERR_AT(where, "Failed to open file %s\n", path);
  return file;
}

int yra::finish(Where where, File file, const char *path) {
  if (closeWritten(std::move(file))) return 0;
  ALG_LOG_ERR_AT(where, "Failed to write file %s\n", path);
  return -1;
}

bool yra::formatName(FileName &name, const char *format, ...) {
  va_list args;
  va_start(args, format);
  const int length = vsnprintf(name, sizeof name, format, args);
  va_end(args);
  return length >= 0 && length <= 1022;
}

yra::File yra::openInfoFile(Where where, const char *filename, FileName &name) {
  if (formatName(name, "%s.info", filename)) return openFile(where, name, "we");
  ALG_LOG_WARN_AT(where, "File name is too long to generate info file.\n");
  return nullptr;
}

int save_matrix_bin(kepo_matrix_t matrix, const char *path) {
  yra::File file = yra::openFile(YRA_HERE, path, "wbe");
  if (!file) return -1;
  const yra::MatrixWindow window = yra::openMatrix(matrix, yra::Access::read, yra::Extent::whole);
  if (!window.data) return -1;
  const size_t element_size = matrix->element_size();
  const bool written = yra::visitElements(window, [&](const uint8_t *data, size_t count) {
    return fwrite(data, element_size, count, file.get()) == count;
  });
  if (!written) ALG_LOG_ERR("fwrite failed with element_size=%d\n", matrix->element_size());
  return yra::finish(YRA_HERE, std::move(file), path);
}

void save_matrix_info(kepo_matrix_t matrix, FILE *stream) {
  static constexpr const char *kBaseTypes[] = {"8U", "8S", "16U", "16S", "32S", "32F", "64F", "16F"};
  const int last = matrix->ndim() - 1;
  fputs("Matrix sizes = [", stream);
  for (int d = 0; d <= last; ++d) {
    const int start = matrix->active_start(d);
    fprintf(stream, "%d(start:%d,end:%d)%s", matrix->size(d), start, start + matrix->active_length(d) - 1,
            d < last ? ", " : "]\n");
  }
  fputs("Step sizes = [", stream);
  for (int d = 0; d <= last; ++d) fprintf(stream, "%d%s", matrix->stepi(d), d < last ? ", " : " ]\n");
  const uint32_t type = matrix->type();
  fprintf(stream, "data_type = 0x%x (base_type = %s, q_value = %d, channel = %d)\n", type,
          kBaseTypes[KEPO_MATRIX_TYPE_BASE(type)], KEPO_MATRIX_TYPE_QVAL(type), KEPO_MATRIX_TYPE_CHANNEL(type));
}

int KEPO_Matrix_SaveBinary(kepo_matrix_t mat, const char *filename) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(mat));
  ALG_CHECK_TEXT(filename != nullptr, "filename != NULL");
  ALG_CHECK_STATUS(save_matrix_bin(mat, filename));
  yra::FileName name;
  yra::File file = yra::openInfoFile(YRA_HERE, filename, name);
  if (!file) return -1;
  save_matrix_info(mat, file.get());
  return yra::finish(YRA_HERE, std::move(file), name);
}

int KEPO_Matrix_LoadBinary(kepo_matrix_t mat, const char *filename) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(mat));
  ALG_CHECK_TEXT(filename != nullptr, "filename != NULL");
  const yra::File file = yra::openFile(YRA_HERE, filename, "rbe");
  if (!file) return -1;
  const yra::MatrixWindow window = yra::openMatrix(mat, yra::Access::write, yra::Extent::whole);
  if (!window.data) return -1;
  const size_t element_size = mat->element_size();
  const bool complete = yra::visitElements(
      window, [&](uint8_t *data, size_t count) { return fread(data, element_size, count, file.get()) == count; });
  if (complete) return 0;
  ALG_LOG_ERR("fread failed with element_size=%d\n", mat->element_size());
  return -1;
}
