// Packs networks, their versions and a description of the nodes into a model container.
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "graph/src/utils/File.h"
#include "sdk/core/core.h"
#include "sdk/core/utils_log.h"
#include "tools/model_writer.h"

namespace {

constexpr char kUsage[] =
    "pack_model -k KEY -v VERSIONS -c NODES [-n NAME=NETWORK]... CONTAINER\n"
    "\n"
    "  KEY        file with the model's key, 64 bytes as base64: head -c 64 /dev/urandom | base64 -w 0 > KEY\n"
    "  VERSIONS   JSON file: \"version_cfg_file\", \"version_engines\", \"version_alg\"\n"
    "  NODES      JSON file: the array of nodes\n"
    "  NETWORK    file with a network as the NPU takes it, and the NAME of the node that runs it\n";

bool read(const std::string &path, std::string &content) {
  std::ifstream file(path, std::ios::binary);
  content.clear();
  for (char block[65536]; file.read(block, sizeof block).gcount() > 0;) content.append(block, file.gcount());
  if (file.eof()) return true;
  fprintf(stderr, "cannot read %s\n", path.c_str());
  return false;
}

// The sums are the library's, which complains without its memory service.
bool seal(std::string &container, const std::string &key) {
  ZQYRA_SDK_Utils_LogGetState()->mask = 1 << ZQYRA_LOG_ERROR;
  if (ZQYRA_SDK_Init() != 0) return false;
  const bool sealed = KEPO::GRV::sealModel(container, key);
  return ZQYRA_SDK_DeInit() == 0 && sealed;
}

}  // namespace

int main(int argc, char **argv) {
  std::string key, versions, nodes;
  std::vector<KEPO::GRV::ModelNetwork> networks;
  bool good = true;
  for (int option; good && (option = getopt(argc, argv, "k:v:c:n:")) != -1;) {
    const std::string value = optarg ? optarg : "";
    if (option == 'n') {
      const size_t equals = value.find('=');
      networks.push_back({value.substr(0, equals), {}});
      good = equals != std::string::npos && read(value.substr(equals + 1), networks.back().blob);
    } else {
      good = option != '?' && read(value, option == 'k' ? key : option == 'v' ? versions : nodes);
    }
  }
  if (!good || optind + 1 != argc || key.empty() || versions.empty() || nodes.empty()) {
    fputs(kUsage, stderr);
    return 2;
  }
  if (const std::string fault = KEPO::GRV::faultOfModel(networks, versions, nodes); !fault.empty()) {
    fprintf(stderr, "%s\n", fault.c_str());
    return 1;
  }
  std::string container = KEPO::GRV::layOutModel(networks, versions, nodes);
  if (!seal(container, key)) {
    fprintf(stderr, "cannot seal the container: the key must be 64 bytes as base64, on one line\n");
    return 1;
  }
  if (KEPO::GRV::writeFile(argv[optind], container.data(), container.size()) == 0) return 0;
  fprintf(stderr, "cannot write %s\n", argv[optind]);
  return 1;
}
