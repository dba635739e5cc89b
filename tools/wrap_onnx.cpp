// Wraps an ONNX file for the chip's stand-in, and prints the names and shapes that a description of nodes needs.
#include <unistd.h>

#include <cstdlib>

#include "graph/src/utils/File.h"
#include "tools/onnx_blob.h"
#include "tools/program.h"

namespace {

// Reads the whole ONNX file into memory, has yra::onnx::wrap fill a blob from it, writes the
// blob's bytes to NETWORK and then lists its tensors. Bad arguments end with status 2 before a
// file is opened.
constexpr char kUsage[] =
    "wrap_onnx [-b BATCH] ONNX NETWORK\n"
    "\n"
    "  BATCH      the most images in one run, 1 to 128; without it the batch is fixed as in the file\n"
    "  ONNX       a trained network whose inputs have a fixed size\n"
    "  NETWORK    file to write, for pack_model's -n\n";

void print(const char *side, const std::vector<nvt_host::BlobTensor> &tensors) {
  for (const nvt_host::BlobTensor &tensor : tensors) {
    printf("%s %s: %u x %u x %u\n", side, tensor.name, tensor.channels, tensor.height, tensor.width);
  }
}

}  // namespace

int main(int argc, char **argv) {
  // Stays 0 without -b, and wrap gets that 0; the option itself cannot give it, as 1 is the least
  // it accepts.
  long maxBatch = 0;
  bool good = true;
  for (int option; good && (option = getopt(argc, argv, "b:")) != -1;) {
    char *end = nullptr;
    // The order matters: an unknown option stops before optarg is read, and end is looked at only
    // after strtol has set it. So "8" passes, while "8x" fails on the leftover x and "200" on the
    // range.
    good = option == 'b' && (maxBatch = strtol(optarg, &end, 10)) >= 1 && maxBatch <= 128 && *end == 0;
  }
  if (!good || optind + 2 != argc) {
    fputs(kUsage, stderr);
    return 2;
  }
  const std::string from = argv[optind], to = argv[optind + 1];
  std::string file;
  if (!yra::tools::readFile(from, file)) return 1;
  nvt_host::Blob blob;
  const std::string fault = yra::onnx::wrap(std::move(file), static_cast<uint32_t>(maxBatch), blob);
  if (!fault.empty()) return yra::tools::fail(from + ": " + fault);

  const std::string bytes = nvt_host::writeBlob(blob);
  if (KEPO::GRV::writeFile(to, bytes.data(), bytes.size()) != 0) return yra::tools::fail("cannot write " + to);
  // Reached only once the network is written, so a failed run lists no shapes.
  print("input ", blob.inputTensors);
  print("output", blob.outputTensors);
  return 0;
}
