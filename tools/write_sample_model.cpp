// Writes the sample model and its key into a folder.
#include "tools/program.h"
#include "tools/sample_model.h"

int main(int argc, char **argv) {
  if (argc != 2) {
    fputs(
        "write_sample_model FOLDER\n\n  Writes sample.grv, which outlines red, green and blue shapes, and "
        "sample.key.\n",
        stderr);
    return 2;
  }
  const std::string folder = argv[1];
  if (yra::tools::withCore([&] { return !yra::sample::writeSampleModel(folder).empty(); })) return 0;
  return yra::tools::fail("cannot write the sample model into " + folder);
}
