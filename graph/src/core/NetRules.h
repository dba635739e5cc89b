// What decides a net's batch, and which of its nodes a run executes. None of it knows nodes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace KEPO::GRV {

// The platform's batch, else the model's, else 1; 0 and less are none. Nothing when the platform asks for more than the
// model allows.
std::optional<uint32_t> netBatch(int32_t model_batch, int32_t platform_batch);

// Break points cut a net into ranges of nodes. One run executes one range, and the next run the next.
struct RunRanges {
  std::vector<std::string> break_points;  // in the nodes' order; none: runs are whole
  std::vector<uint32_t> run_range_starts;
  std::vector<uint32_t> run_range_ends;
  uint32_t run_range_index = 0;

  bool holds(uint32_t node) const {
    return break_points.empty() ||
           (run_range_starts[run_range_index] <= node && node < run_range_ends[run_range_index]);
  }
  void advance() {
    if (++run_range_index >= run_range_starts.size()) run_range_index = 0;
  }
};

// A range ends before each node that is named among the break points.
RunRanges runRanges(const std::vector<std::string> &node_names, const std::vector<std::string> &break_points);

// A stage run computes only what depends on fresh blobs.
struct Stages {
  using Names = std::vector<std::string>;
  enum Status : uint32_t { MISSING = 0, FRESH = 1, KEPT = 2 };

  bool stage_run_switch = false;
  bool stage_reset = false;       // the next run ends by forgetting all blobs
  bool stage_reset_done = false;  // the last one did
  std::unordered_map<std::string, Status> blob_status;

  Status statusOf(const std::string &blob) const;
  bool anyFresh(const Names &blobs) const;
  // Whether a node runs: when no bottom is missing and one is fresh. Its tops are marked accordingly.
  bool admit(const Names &bottoms, const Names &tops);
  void endRun();
  // Whether a caller may read this output.
  bool readable(const std::string &blob) const {
    return !stage_run_switch || stage_reset_done || statusOf(blob) != MISSING;
  }
};

}  // namespace KEPO::GRV
