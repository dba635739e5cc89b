// Runs the model of a container file on a picture, and prints the names, shapes and first values of its outputs.
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <limits>
#include <memory>
#include <sstream>
#include <string>
#include <type_traits>
#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/kepo_owner.h"
#include "algutils/include/numbers.h"
#include "graph/include/kepo_grv.h"
#include "platform/novatek/startup.h"
#include "sdk/core/core.h"
#include "sdk/core/utils_log.h"

namespace {

constexpr char kUsage[] =
    "run_model CONTAINER KEY PICTURE\n"
    "\n"
    "  CONTAINER  a model as pack_model writes it, whose inputs all take images\n"
    "  KEY        file with the model's key\n"
    "  PICTURE    binary PPM file (P6) with 8 bits a sample\n"
    "\n"
    "The outputs go to standard output, the library's log to standard error.\n";

constexpr int kValuesShown = 8;

// What went wrong; empty when nothing did. The reason is in the library's log.
using Failure = std::string;

Failure fail(const char *what, const char *name) {
  return Failure(what) + " " + name;
}

// The next number of a PPM file's header, or 0.
int headerNumber(std::istream &file) {
  while ((file >> std::ws).peek() == '#') file.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  // Stays 0 when the stream has failed before, so one bad number turns all later ones into 0.
  int number = 0;
  return file >> number ? number : 0;
}

// Null when the file is no whole picture.
yra::OwnedImage readPicture(const char *path) {
  constexpr int kLargestSide = 16384;
  yra::OwnedImage picture;
  std::ifstream file(path, std::ios::binary);
  if (file.get() != 'P' || file.get() != '6') return picture;
  const int width = headerNumber(file);
  const int height = headerNumber(file);
  // The check for 255 also catches a width or height that could not be read. Just one blank is
  // taken after it, since the samples start right there and may themselves look like blanks.
  if (headerNumber(file) != 255 || !isspace(file.get()) || width > kLargestSide || height > kLargestSide)
    return picture;

  if (KEPO_Image_Create(picture.slot(), width, height, KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_8U, nullptr, 0, 0) != 0) {
    return picture;
  }
  const yra::ImageView view = yra::openImage(picture, yra::Access::write);
  // Row by row, as the image's rows may lie further apart than 3 * width bytes. A short file fails
  // the stream, which the check below turns into null.
  for (int y = 0; view && y < height; ++y) file.read(view.planes[0].row<char>(y), 3 * width);
  if (!view || !file) picture.reset();
  return picture;
}

// Asks twice: first for the number of names alone, then for the names. The list holds pointers,
// not copies of the text.
std::vector<const char *> blobNames(kepo_graph_t graph, decltype(&KEPO_GRV_Graph_GetInputBlobNames) get) {
  uint32_t count = 0;
  get(graph, nullptr, &count);
  std::vector<const char *> names(count);
  if (count > 0) get(graph, names.data(), &count);
  return names;
}

template <class T>
double load(const uint8_t *element) {
  // Copied bytewise, because the element's address need not be aligned for T.
  T value;
  memcpy(&value, element, sizeof value);
  return yra::saturate<double>(value);
}

// Undoes the fixed-point scale that the type carries: a raw 12 with a Q value of 2 is 12 / 4 = 3.
// The table's order must follow the numbers of the base types.
double valueOf(const uint8_t *element, uint32_t type) {
  static constexpr double (*kLoad[])(const uint8_t *) = {// by base type
                                                         load<uint8_t>, load<int8_t>, load<uint16_t>, load<int16_t>,
                                                         load<int32_t>, load<float>,  load<double>,   load<yra::Half>};
  return std::ldexp(kLoad[KEPO_MATRIX_TYPE_BASE(type)](element), -KEPO_MATRIX_TYPE_QVAL(type));
}

// "name [1 x 2 x 3]: 0 1 2 3 4 5", of the entries that the run has filled, with the last dimension counting fastest.
bool printOutput(std::ostream &out, const char *name, kepo_matrix_t matrix) {
  int32_t start = 0, entries = 0;
  if (KEPO_Matrix_GetActiveRange(matrix, 0, &start, &entries) != 0) return false;
  const auto view = yra::readView<uint8_t>(matrix, yra::Extent::active);
  // An output without entries needs no view: it prints its shape and no values, and counts as
  // read.
  if (entries > 0 && !view) return false;

  // The first dimension counts the filled entries, not the rows that the matrix has room for.
  int64_t count = entries;
  out << name << " [" << entries;
  for (int d = 1; d < KEPO_Matrix_Ndims(matrix); ++d) {
    out << " x " << KEPO_Matrix_Size(matrix, d);
    count *= KEPO_Matrix_Size(matrix, d);
  }
  out << "]:";
  for (int i = 0; i < count && i < kValuesShown; ++i) {
    const uint8_t *element = view.data();
    // Splits the running number into one index per dimension, from the last to the first. In a 2 x
    // 3 matrix, number 4 gives column 4 % 3 = 1 and row 4 / 3 = 1. The steps are in bytes, so gaps
    // between rows are passed over.
    for (int d = view.ndims() - 1, rest = i; d >= 0; rest /= view.size(d--))
      element += rest % view.size(d) * view.step(d);
    out << ' ' << valueOf(element, view.type());
  }
  out << (count > kValuesShown ? " ...\n" : "\n");
  return true;
}

// Empty on success. Outputs are appended as they are read, so after a failure at a later one, out
// still holds those before it.
Failure runModel(const char *model_path, const char *key_path, const char *picture_path, std::ostream &out) {
  std::string key;
  // Takes the first word only, so a line break at the end of the file does not become part of the
  // key.
  if (!(std::ifstream(key_path) >> key)) return fail("cannot read a key from", key_path);
  const yra::OwnedImage picture = readPicture(picture_path);
  if (!picture) return fail("cannot read a binary PPM picture from", picture_path);

  kepo_grv_platform_config_t platform{};
  platform.struct_size = sizeof platform;
  platform.platform_type = PLATFORM_TYPE;
  kepo_ctx_t context = nullptr;
  if (KEPO_GRV_Ctx_Create(&context, &platform) != KEPO_GRV_SOK) return fail("cannot make a context for", model_path);
  const yra::Owned<kepo_ctx_t, KEPO_GRV_Ctx_Destroy> context_owner(context);

  kepo_graph_t graph = nullptr;
  if (KEPO_GRV_Graph_Create(&graph, model_path, key.c_str()) != KEPO_GRV_SOK)
    return fail("cannot load", model_path) + " with the key in " + key_path;
  const yra::Owned<kepo_graph_t, KEPO_GRV_Graph_Destroy> graph_owner(graph);

  kepo_engine_t engine = nullptr;
  if (KEPO_GRV_Engine_Create(&engine, graph, context) != KEPO_GRV_SOK) return fail("no engine for", model_path);
  // The owners let go in reverse order: the engine first, then the graph, which must outlive it,
  // then the context. The picture was made before them and goes last.
  const yra::Owned<kepo_engine_t, KEPO_GRV_Engine_Destroy> engine_owner(engine);

  // Every input gets this same picture.
  kepo_image_t image = picture.get();
  for (const char *const name : blobNames(graph, KEPO_GRV_Graph_GetInputBlobNames)) {
    if (KEPO_GRV_Engine_SetInputImg(engine, name, &image, 1) != KEPO_GRV_SOK)
      return fail("no picture fits input", name);
  }
  if (KEPO_GRV_Engine_Run(engine) != KEPO_GRV_SOK) return fail("cannot run", model_path);
  for (const char *const name : blobNames(graph, KEPO_GRV_Graph_GetOutputBlobNames)) {
    uint32_t type = 0;
    kepo_matrix_t result = nullptr;
    if (KEPO_GRV_Engine_GetResult(engine, name, &type, &result) != KEPO_GRV_SOK || !printOutput(out, name, result)) {
      return fail("cannot read output", name);
    }
  }
  return {};
}

}  // namespace

int main(int argc, char **argv) {
  if (argc != 4) {
    fputs(kUsage, stderr);
    return 2;
  }
  // The library logs to standard output, which is to carry the results alone.
  FILE *const out = fdopen(dup(STDOUT_FILENO), "w");
  // The duplicate has to be taken first: from here on, descriptor 1 leads to standard error.
  if (!out || dup2(STDERR_FILENO, STDOUT_FILENO) < 0) return 1;
  ZQYRA_SDK_Utils_LogGetState()->mask = 1 << ZQYRA_LOG_ERROR;  // else its start and stop take a hundred lines

  // Collected in memory, and written only when the library has been stopped.
  std::ostringstream outputs;
  // Holds until runModel's answer replaces it, and so covers a failure of either start.
  Failure failure = "cannot start the library";
  bool stopped = true;
  if (IT_SDK_Init() == 0) {  // the chip first: the core's memory service takes blocks from it
    if (ZQYRA_SDK_Init() == 0) {
      failure = runModel(argv[1], argv[2], argv[3], outputs);
      stopped = ZQYRA_SDK_DeInit() == 0;
    }
    // Runs even when the core did not start, since the chip did. The &= keeps an earlier failure
    // to stop.
    stopped &= IT_SDK_DeInit() == 0;
  }
  // A failure of the run itself takes precedence over one to stop.
  if (failure.empty() && !stopped) failure = "cannot stop the library";

  // Behind the log, where both go to one terminal.
  fflush(stdout);
  // fputs may only fill the buffer, so a failed write can first show at fclose. Such a failure
  // replaces any earlier message.
  if (fputs(outputs.str().c_str(), out) < 0 || fclose(out) != 0) failure = "cannot write the outputs";
  if (!failure.empty()) fprintf(stderr, "run_model: %s\n", failure.c_str());
  return failure.empty() ? 0 : 1;
}
