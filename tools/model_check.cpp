#include "tools/model_check.h"

#include "tools/load_check.h"
#include "tools/network_check.h"

namespace KEPO::GRV {

Verdict checkModel(const std::vector<ModelNetwork> &networks, const std::string &nodes, const std::string &container,
                   const std::string &key) {
  const Description description(nodes);
  if (std::string fault = faultOfNetworks(networks, description); !fault.empty()) return {fault, {}};

  return {faultOfLoading(container, key, areForStandIn(networks)), {}};
}

}  // namespace KEPO::GRV
