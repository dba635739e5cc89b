// Packs networks, their versions and a description of the nodes into a model container.
#include <unistd.h>

#include "tools/model_check.h"
#include "tools/program.h"
#include "tools/replace_file.h"

using namespace yra::tools;

namespace {

constexpr char kUsage[] =
    "pack_model -k KEY -v VERSIONS -c NODES [-n NAME=NETWORK]... CONTAINER\n"
    "\n"
    "  KEY        file with the model's key, 64 bytes as base64: head -c 64 /dev/urandom | base64 -w 0 > KEY\n"
    "  VERSIONS   JSON file: \"version_cfg_file\", \"version_engines\", \"version_alg\"\n"
    "  NODES      JSON file: the array of nodes\n"
    "  NETWORK    file with a network as the NPU takes it (on a desk: as wrap_onnx writes it),\n"
    "             and the NAME of the Inference node that runs it\n";

}  // namespace

// Exits with 2 for a wrong call or an unreadable file, with 1 for a later failure. The container
// is built and checked in memory, so a fault found there leaves an older file untouched.
int main(int argc, char **argv) {
  std::string key, versions, nodes;
  std::vector<KEPO::GRV::ModelNetwork> networks;
  bool good = true;
  for (int option; good && (option = getopt(argc, argv, "k:v:c:n:")) != -1;) {
    const std::string value = optarg ? optarg : "";
    if (option == 'n') {
      // Splits at the first sign only: "a=b=c" is the network a from the file "b=c". Without a
      // sign, the test below fails before the path is cut out.
      const size_t equals = value.find('=');
      networks.push_back({value.substr(0, equals), {}});
      good = equals != std::string::npos && readFile(value.substr(equals + 1), networks.back().blob);
    } else {
      good = option != '?' && readFile(value, option == 'k' ? key : option == 'v' ? versions : nodes);
    }
  }
  // An empty file counts as a missing option, and exactly one argument must remain for the
  // container.
  if (!good || optind + 1 != argc || key.empty() || versions.empty() || nodes.empty()) {
    fputs(kUsage, stderr);
    return 2;
  }
  const std::string fault = KEPO::GRV::faultOfModel(networks, versions, nodes);
  if (!fault.empty()) return fail(fault);

  std::string container = KEPO::GRV::layOutModel(networks, versions, nodes);
  // Sealing changes the container in place and needs the library running, for its sums.
  if (!withCore([&] { return KEPO::GRV::sealModel(container, key); })) {
    return fail("cannot seal the container: the key must be 64 bytes as base64, on one line");
  }
  // Checks the sealed bytes, just as they will be written. Doubts are only printed; a fault keeps
  // the file from being written.
  const KEPO::GRV::Verdict verdict = KEPO::GRV::checkModel(networks, nodes, container, key);
  for (const std::string &doubt : verdict.doubts) fprintf(stderr, "warning: %s\n", doubt.c_str());
  if (!verdict.fault.empty()) return fail(verdict.fault);
  const std::string path = argv[optind];
  return replaceFile(path, container) ? 0 : fail("cannot write " + path);
}
