// What engines share: the matrices of a network's blobs, those that callers have set in their place, and the passes
// around a run that announce accesses to the first and convert from and to the second.
#pragma once

#include <map>
#include <set>
#include <string>

#include "algutils/include/kepo_owner.h"

namespace fyn {

struct InferMatrixEntry {
  yra::OwnedMatrix matrix;    // over the blob's memory
  kepo_matrix_t user_matrix;  // the caller's, or null
};
using InferMatrixMap = std::map<std::string, InferMatrixEntry>;  // by blob name

// Whether an engine can take over a caller's matrix without a copy.
struct InferenceUtilsMatrixCapm {
  uint32_t support_set_input = 0;
  uint32_t support_set_output = 0;
};

class InferenceUtils {
 public:
  ~InferenceUtils() = default;
  InferenceUtils(const InferenceUtils &) = delete;
  InferenceUtils &operator=(const InferenceUtils &) = delete;

  // Converts data types; not owned.
  void set_algutils_handle(void *handle) { algutils_handle_ = handle; }
  void *get_algutils_handle() const { return algutils_handle_; }

  // The blob's matrix must have been made, and all sizes but the batch be its own.
  int set_input_matrix(const std::string &name, kepo_matrix_t matrix);
  int set_output_matrix(const std::string &name, kepo_matrix_t matrix);
  // For an output whose first dimension is not the batch.
  int set_blob_dim0_diff(const std::string &name);

  void print_matrix_capm() const;

 protected:
  // Announces an access to a matrix; 0, or it must not happen.
  using Mark = int (*)(kepo_matrix_t);

  InferenceUtils() = default;

  // Before a run, and after it. 0 or -1. A negative batch leaves the active ranges as they are; a null mark is skipped.
  int set_in_matrix_map(int batch, Mark mark) const;
  int set_out_matrix_map(int batch, Mark mark) const;
  int out_matrix_map_post_proc(int batch) const;
  // Destroys the matrices over blobs.
  static void release_matrix_map(InferMatrixMap &matrices) { matrices.clear(); }

  InferMatrixMap input_matrices_;
  InferMatrixMap output_matrices_;
  InferenceUtilsMatrixCapm capm_;

 private:
  // How many entries of an output a run writes; negative: that is not up to the batch.
  int entriesOf(const std::string &output, int batch) const { return dim0_diff_.count(output) ? -1 : batch; }
  int data_convert(kepo_matrix_t src, kepo_matrix_t dst) const;

  std::set<std::string> dim0_diff_;
  void *algutils_handle_ = nullptr;
};

}  // namespace fyn
