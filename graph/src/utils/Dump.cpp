/*
 * Writes matrices, images and raw bytes to files, as binary or as text, and reads raw bytes back.
 * Node blobs get a name prefix and go on to dump_image or dump_matrix; an image is split into its
 * matrices unless it is saved as binary. dump_matrix opens the matrix, lays it out as a TextView,
 * completes the file name and picks a writer: printRows for text, writeDense for binary without
 * gaps. dump_file and load_file share one loop and thereby their file names, so the blobs must be
 * listed in the same order for both.
 */
#include "graph/src/utils/log.h"

#include "graph/src/utils/Dump.h"

#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/utils/Datatype.h"
#include "graph/src/utils/File.h"

namespace KEPO::GRV {

namespace {

constexpr int kDims = KEPO_MATRIX_MAX_DIMS;

using yra::load;

template <class T>
void printFixed(FILE *file, const uint8_t *at, double unit) {
  // Example: the raw value 6144 with 12 fraction bits has the unit 1/4096 and is printed as
  // 1.500000. Without fraction bits the unit is 1. The float holds integers exactly only up to
  // 2^24, so larger 32-bit values may be rounded.
  fprintf(file, "%-12f", static_cast<float>(load<T>(at)) * unit);
}

// Element types by base code: how files call them, and how a value is printed. A fixed-point value comes with its unit.
struct ElementType {
  const char *text;
  void (*print)(FILE *file, const uint8_t *at, double unit);  // null: not as text
};
// Indexed by base code, so entries without a printer must keep their place.
constexpr ElementType kElementTypes[] = {
    {"8U", [](FILE *file, const uint8_t *at, double) { fprintf(file, "%-3u", *at); }},
    {"8S", [](FILE *file, const uint8_t *at, double) { fprintf(file, "%-4d", load<int8_t>(at)); }},
    {"16U", nullptr},
    {"16S", printFixed<int16_t>},
    {"32S", printFixed<int32_t>},
    {"32F", [](FILE *file, const uint8_t *at, double) { fprintf(file, "%-12f", load<float>(at)); }},
    {"64F", [](FILE *file, const uint8_t *at, double) { fprintf(file, "%-12f", load<double>(at)); }},
    {"16F", nullptr},
};

const ElementType &elementType(uint32_t type) {
  // Gives an unknown type a text for the file name and no printer, so callers need no null check
  // on the entry itself.
  static constexpr ElementType none = {"None", nullptr};
  const uint32_t base = KEPO_MATRIX_TYPE_BASE(type);
  return base < std::size(kElementTypes) ? kElementTypes[base] : none;
}

// A matrix seen with five dimensions, its own ones last, and the part of each that a text shows.
struct TextView {
  yra::MatrixWindow matrix;
  // Size of the whole buffer, which printRows uses as its limit.
  uint64_t bytes;
  int first;  // the matrix's first dimension
  int64_t sizes[kDims];
  int64_t steps[kDims];
  int64_t begin[kDims];
  int64_t end[kDims];
};

TextView viewOf(kepo_matrix_t handle, const yra::MatrixWindow &matrix, int32_t start, int32_t length) {
  // Example: a matrix of 4 x 8 has first = 3 and the sizes 1, 1, 1, 4, 8.
  TextView view{matrix, KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(handle)), kDims - matrix.ndims, {}, {}, {}, {}};
  for (int d = 0; d < kDims; ++d) {
    const bool own = d >= view.first;
    view.sizes[d] = own ? matrix.sizes[d - view.first] : 1;
    // Added dimensions run over index 0 only, so their step never moves the offset. They repeat
    // the outermost real step because dump_matrix refuses a view with a step of zero.
    view.steps[d] = matrix.steps[own ? d - view.first : 0];
    // Only the outermost real dimension is narrowed to the active range; the others are shown in
    // full.
    view.begin[d] = d == view.first ? start : 0;
    view.end[d] = d == view.first ? start + length : view.sizes[d];
  }
  return view;
}

// Rows and columns with what stands behind them, up to the next plane and row.
void showPadding(TextView &view) {
  for (const int d : {3, 4}) {
    // Example: with a row step of 64 bytes and an element step of 4, each row shows 16 columns,
    // even if the matrix has 10. The outermost real dimension is left alone, as there is no larger
    // step to divide. Steps must not be zero, which dump_matrix has checked.
    if (d > view.first) view.end[d] = view.steps[d - 1] / view.steps[d];
  }
}

// Calls itself once for each index of the outer dimensions, adding up the byte offset, and prints
// values at the innermost. The type must have a printer, which dumpText makes sure of.
void printRows(FILE *file, const TextView &view, int dimension, int64_t offset, const char *separator) {
  const ElementType &type = elementType(view.matrix.type);
  const double unit = std::ldexp(1.0, -KEPO_MATRIX_TYPE_QVAL(view.matrix.type));
  const int64_t size = static_cast<int64_t>(getKepoDataTypeSize(KEPO_MATRIX_TYPE_BASE(view.matrix.type)));
  for (int64_t i = view.begin[dimension]; i < view.end[dimension]; ++i) {
    const int64_t at = offset + i * view.steps[dimension];
    if (dimension < kDims - 1) {
      printRows(file, view, dimension + 1, at, separator);
      continue;
    }
    // Padding after the last row need not be part of the buffer. Example: two rows of 10 four-byte
    // values with a row step of 64 may take 104 bytes; showPadding asks for 16 columns, and the
    // second row ends at offset 104 after its tenth value.
    if (static_cast<uint64_t>(at + size * view.matrix.channels) > view.bytes) break;  // nothing behind the last row
    for (int channel = 0; channel < view.matrix.channels; ++channel) {
      type.print(file, view.matrix.data + at + channel * size, unit);
      fputs(separator, file);
    }
  }
  // Ends a row. With the separator of the column format, which has a line break itself, this
  // leaves an empty line between rows.
  if (dimension == kDims - 1) fputc('\n', file);
}

void dumpText(const std::string &path, const TextView &view, const char *separator) {
  File file = openFile(path, "w");
  if (!file) {
    ALG_LOG_ERR("Failed to open file:%s\n", path.c_str());
  } else if (!elementType(view.matrix.type).print) {
    ALG_LOG_ERR("Unsupported save datatype %d\n", view.matrix.type);
  } else {
    printRows(file.get(), view, 0, 0, separator);
    finishFile(std::move(file), path);
  }
}

bool writeDense(FILE *file, const yra::MatrixWindow &matrix, int dimension, const uint8_t *data, int64_t elementSize) {
  const bool row = dimension == matrix.ndims - 1;
  const int64_t size = matrix.sizes[dimension];
  // Without gaps between its elements a row goes out in one call. Otherwise the loop below writes
  // single elements and so leaves the gaps out.
  if (row && matrix.steps[dimension] == elementSize) return fwrite(data, elementSize, size, file) == size_t(size);
  for (int64_t i = 0; i < size; ++i, data += matrix.steps[dimension]) {
    // The innermost dimension writes an element, the outer ones descend. The first failure ends
    // the whole recursion.
    if (row ? fwrite(data, elementSize, 1, file) != 1 : !writeDense(file, matrix, dimension + 1, data, elementSize)) {
      return false;
    }
  }
  return true;
}

std::string blobPrefix(const std::string &dump_path, uint32_t index, const std::string &blob_name, bool output,
                       const std::string &tag) {
  // Example: folder "d", tag "t", output 2 and blob "a/b" give "d/t.Output_2.a_b". Only the blob's
  // name is cleaned, so slashes in the folder keep their meaning.
  return dump_path + "/" + (tag.empty() ? "" : tag + ".") + (output ? "Output_" : "Input_") + int_to_string(index) +
         "." + fileNamePart(blob_name);
}

}  // namespace

void dump_node_blob(const std::string &dump_path, uint32_t index, const std::string &blob_name, kepo_matrix_t matrix,
                    uint32_t format, bool output, const std::string &tag) {
  if (KEPO_Matrix_Is_Valid(matrix)) dump_matrix(blobPrefix(dump_path, index, blob_name, output, tag), matrix, format);
}

void dump_node_blob(const std::string &dump_path, uint32_t index, const std::string &blob_name, kepo_image_t image,
                    uint32_t format, bool output, const std::string &tag) {
  if (KEPO_Image_Is_Valid(image)) dump_image(blobPrefix(dump_path, index, blob_name, output, tag), image, format);
}

void dump_image(const std::string &prefix, kepo_image_t image, uint32_t format) {
  if (format == DUMP_BINARY) {
    KEPO_Image_SaveBinary(image, prefix.c_str());
    return;
  }
  // Each matrix of the image gets its own file, told apart by ".0", ".1" and so on after the
  // prefix.
  for (int i = 0; i < KEPO_Image_MatrixNumber(image); ++i) {
    dump_matrix(prefix + "." + int_to_string(i), KEPO_Image_Matrix(image, i), format);
  }
}

void dump_matrix(const std::string &prefix, kepo_matrix_t matrix, uint32_t format) {
  const yra::MatrixWindow window = yra::openMatrix(matrix, yra::Access::read, yra::Extent::whole);
  if (!window.data) return;
  int32_t start = 0;
  int32_t length = 0;
  if (const int status = KEPO_Matrix_GetActiveRange(matrix, 0, &start, &length)) {
    ALG_LOG_ERR("dump data(%s), get active range fail!!! ret:%d \n", prefix.c_str(), status);
    return;
  }
  if (length < 1) {
    ALG_LOG_WARN("dump data(%s), get active range fail!!! start:%d length:%d\n", prefix.c_str(), start, length);
    return;
  }

  TextView view = viewOf(matrix, window, start, length);
  // A step of zero would make showPadding divide by zero.
  if (std::count(view.steps, view.steps + kDims, 0) != 0) return;
  std::string name = prefix + ".";
  // Names have four sizes, or five for a matrix of five dimensions. Example: a 3 x 8 float matrix
  // ends in "1_1_3_8_32F". These are full sizes, even where the text shows just the active range.
  for (int d = window.ndims == kDims ? 0 : 1; d < kDims; ++d) name += int_to_string(view.sizes[d]) + "_";
  name += elementType(window.type).text;
  switch (format) {
    case DUMP_BINARY:
      dump_bin(name + ".bin", window.data, view.bytes);
      return;
    case DUMP_BINARY_DENSE:
      dump_bin_nostride(name + "_nostride.bin", matrix);
      return;
    case DUMP_TEXT_STRIDE:
      showPadding(view);
      dumpText(name + "_stride.txt", view, " ");
      return;
    case DUMP_TEXT_COLUMN:
      dumpText(name + "_col.txt", view, " \n");
      return;
    case DUMP_BINARY_AND_TEXT:
      dump_bin_nostride(name + "_nostride.bin", matrix);
      // Goes on to the text below, so this format leaves two files.
      break;
    default:
      break;
  }
  dumpText(name + ".txt", view, " ");
}

// Also handed to eachBuffer by dump_file, so its parameters and the 0 for success must fit that
// loop.
int32_t dump_bin(const std::string &path, const void *data, uint64_t size) {
  const int32_t fp = writeFile(path, data, size);
  GRV_CHECK_TEXT(fp == 0, "(NULL != (fp))");
  return 0;
}

int32_t dump_bin_nostride(const std::string &path, kepo_matrix_t matrix) {
  File fp = openFile(path, "wb");
  GRV_CHECK_NOT_NULL(fp);
  const yra::MatrixWindow window = yra::openMatrix(matrix, yra::Access::read, yra::Extent::whole);
  if (!window.data) {
    ALG_LOG_ERR("cur_ptr is null\n");
    return -1;
  }
  const int32_t element_size = KEPO_Matrix_ElementSize(matrix);
  if (!writeDense(fp.get(), window, 0, window.data, element_size))
    ALG_LOG_ERR("fwrite failed with element_size=%d\n", element_size);
  return finishFile(std::move(fp), path);
}

int32_t load_bin(const std::string &path, void *data, uint64_t size) {
  const File fp = openFile(path, "rb");
  GRV_CHECK_NOT_NULL(fp);
  // Cleared so that the message below prints 0 rather than an undefined size when fstat fails.
  struct stat file {};
  // Checked before reading, so a file of another size leaves the caller's memory untouched.
  if (fstat(fileno(fp.get()), &file) != 0 || static_cast<uint64_t>(file.st_size) != size) {
    ALG_LOG_ERR("Please Check input file! bufferSize:%d fileSize:%d\n", static_cast<int32_t>(size),
                static_cast<int32_t>(file.st_size));
    return -1;
  }
  return fread(data, 1, size, fp.get()) == size ? 0 : -1;
}

namespace {

// Hands each blob's bytes to a function, with the name of its file.
template <class Use>
int32_t eachBuffer(yra::Where where, const std::vector<std::string> &blob_names, CWorkspace &workspace,
                   yra::Access access, Use use) {
  for (size_t i = 0; i < blob_names.size(); ++i) {
    kepo_matrix_t matrix = nullptr;
    const int32_t s32Ret = workspace.get_buffer_matrix(blob_names[i], "", matrix);
    GRV_CHECK(s32Ret == 0);
    kepo_buffer_t buffer = KEPO_Matrix_GetBuffer(matrix);
    // The index keeps names apart that become equal once fileNamePart has replaced characters.
    const std::string file = int_to_string(static_cast<int64_t>(i)) + "_" + fileNamePart(blob_names[i]) + ".bin";
    void *const pData = yra::openBuffer(buffer, access);
    if (!pData) {
      ALG_LOG_ERR_AT(where, "%s\n", "(NULL != (pData))");
      return -1;
    }
    // A failure stops the loop; the blobs before it have already been handled.
    if (use(file, pData, KEPO_Buffer_Size(buffer)) != 0) return -1;
  }
  return 0;
}

}  // namespace

int32_t dump_file(const std::vector<std::string> &blob_names, CWorkspace &workspace) {
  return eachBuffer(YRA_HERE, blob_names, workspace, yra::Access::read, dump_bin);
}

int32_t load_file(const std::vector<std::string> &blob_names, CWorkspace &workspace) {
  // Drops load_bin's result and reports success, so that a missing file or one of the wrong size
  // does not keep the later blobs from being loaded.
  const auto load = [](const std::string &file, void *data, uint64_t size) {
    load_bin(file, data, size);  // a blob without a file keeps its content
    return 0;
  };
  return eachBuffer(YRA_HERE, blob_names, workspace, yra::Access::write, load);
}

int32_t dump_float_txt(const std::string &path, const float *values, int32_t bytes) {
  std::ofstream file(path);
  // The size is in bytes: 10 bytes give two lines, and the rest is left out.
  for (int32_t i = 0; i < bytes / 4; ++i) file << values[i] << '\n';
  return 0;
}

}  // namespace KEPO::GRV
