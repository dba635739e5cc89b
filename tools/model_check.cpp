/*
 * Joins the separate checks into one verdict. Networks are compared with nodes first, and a fault
 * there saves the trial load. Later faults fill the verdict only while it has none, whereas doubts
 * gather beside them.
 */
#include "tools/model_check.h"

#include "sdk/core/stdout_redirect.h"
#include "tools/class_check.h"
#include "tools/key_check.h"
#include "tools/load_check.h"
#include "tools/network_check.h"

namespace KEPO::GRV {

Verdict checkModel(const std::vector<ModelNetwork> &networks, const std::string &nodes, const std::string &container,
                   const std::string &key) {
  const Description description(nodes);
  if (std::string fault = faultOfNetworks(networks, description); !fault.empty()) return {fault, {}};

  std::vector<yra::KeyRead> reads;
  // Loading notes its key reads through this pointer. It is cleared right after, because it points
  // to a local list.
  yra::keyReads = &reads;
  const Loading loading = tryLoading(container, key, areForStandIn(networks));
  yra::keyReads = nullptr;

  // A key that counts as absent may be what keeps the model from loading.
  Verdict verdict{faultOfKeys(networks, description, reads), misspeltKeys(description, reads)};
  if (verdict.fault.empty()) verdict.fault = loading.fault;
  if (!loading.obstacle.empty()) verdict.doubts.push_back("loading was not tried: " + loading.obstacle);
  const yra::StdoutRedirect quiet("/dev/null");  // nodes tell of their defaults whenever they are read
  // A fault found here still goes out with the doubts gathered so far; the heads are then not
  // looked at.
  if (verdict.fault.empty()) verdict.fault = faultOfClasses(description);
  if (!verdict.fault.empty()) return verdict;
  for (std::string &line : doubtfulHeads(description, shapesOf(networks, description))) {
    verdict.doubts.push_back(std::move(line));
  }
  return verdict;
}

}  // namespace KEPO::GRV
