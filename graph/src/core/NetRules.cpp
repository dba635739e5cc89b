/*
 * Settles a net's batch, cuts its nodes into ranges, and keeps the blob states by which a stage
 * run picks its nodes. Stages::admit has to be asked in the order of the run, since the tops it
 * marks decide about the nodes that read them. Stages::endRun then ages or forgets these marks.
 */
#include "graph/src/core/NetRules.h"

#include <algorithm>

namespace KEPO::GRV {

std::optional<uint32_t> netBatch(int32_t model_batch, int32_t platform_batch) {
  if (platform_batch <= 0) return std::max(model_batch, 1);
  // A model batch of 0 sets no limit. Model 4 and platform 8 give nothing; model 8 and platform 4
  // give 4.
  if (model_batch > 0 && model_batch < platform_batch) return std::nullopt;
  return platform_batch;
}

RunRanges runRanges(const std::vector<std::string> &node_names, const std::vector<std::string> &break_points) {
  RunRanges ranges;
  ranges.run_range_starts.push_back(0);
  for (uint32_t i = 0; i < node_names.size(); ++i) {
    if (std::find(break_points.begin(), break_points.end(), node_names[i]) == break_points.end()) continue;
    ranges.break_points.push_back(node_names[i]);
    // Ends are exclusive: nodes a, b, c cut at b give starts 0, 1 and ends 1, 3.
    ranges.run_range_ends.push_back(i);
    ranges.run_range_starts.push_back(i);
  }
  ranges.run_range_ends.push_back(static_cast<uint32_t>(node_names.size()));
  return ranges;
}

Stages::Status Stages::statusOf(const std::string &blob) const {
  const auto found = blob_status.find(blob);
  return found == blob_status.end() ? MISSING : found->second;
}

bool Stages::anyFresh(const Names &blobs) const {
  return std::any_of(blobs.begin(), blobs.end(), [&](const std::string &blob) { return statusOf(blob) == FRESH; });
}

bool Stages::admit(const Names &bottoms, const Names &tops) {
  const auto missing = [&](const std::string &blob) { return statusOf(blob) == MISSING; };
  // Leaves before the tops are marked, so they keep their earlier status.
  if (std::any_of(bottoms.begin(), bottoms.end(), missing)) return false;
  const bool fresh = anyFresh(bottoms);
  for (const std::string &top : tops) blob_status[top] = fresh ? FRESH : KEPT;
  return fresh;
}

void Stages::endRun() {
  for (auto &[blob, status] : blob_status) {
    if (status != MISSING) status = stage_reset ? MISSING : KEPT;
  }
  stage_reset_done = stage_reset;
  stage_reset = false;
}

}  // namespace KEPO::GRV
