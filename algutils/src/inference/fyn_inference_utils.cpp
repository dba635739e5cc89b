#include <cstdio>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "algutils/src/inference/InferenceUtils.h"
#include "algutils/src/inference/fyn_inference_matrix.h"

namespace fyn {

namespace {

int attach(InferMatrixEntry &entry, kepo_matrix_t matrix) {
  if (check_matrix_sizes(matrix, entry.matrix) != 0) return -1;
  entry.user_matrix = matrix == entry.matrix ? nullptr : matrix;
  return 0;
}

int activate(yra::Where where, kepo_matrix_t matrix, int batch) {
  if (batch < 0 || KEPO_Matrix_SetActiveRange(matrix, 0, 0, batch) == 0) return 0;
  ALG_LOG_ERR_AT(where, "???? : Matrix_SetActiveRange failed!!!!\n");
  return -1;
}

// What check_matrix_diff tells of a caller's matrix and the blob's.
int compare(yra::Where where, const InferMatrixEntry &entry) {
  const int diff = check_matrix_diff(entry.user_matrix, entry.matrix);
  if (diff < 0) ALG_LOG_ERR_AT(where, "???? :  check_matrix_diff failed!!!!\n");
  return diff;
}

}  // namespace

int InferenceUtils::set_input_matrix(const std::string &name, kepo_matrix_t matrix) {
  const auto entry = input_matrices_.find(name);
  if (entry != input_matrices_.end()) return attach(entry->second, matrix);
  ALG_LOG_ERR("???? : set_input_matrix failed!!!! input_matrix find name:%s failed\n", name.c_str());
  return -1;
}

int InferenceUtils::set_output_matrix(const std::string &name, kepo_matrix_t matrix) {
  const auto entry = output_matrices_.find(name);
  return entry != output_matrices_.end() ? attach(entry->second, matrix) : -1;
}

int InferenceUtils::set_blob_dim0_diff(const std::string &name) {
  dim0_diff_.insert(name);
  return 0;
}

void InferenceUtils::print_matrix_capm() const {
  printf("========== InferenceUtilsMatrixCapm list ===========\n");
  printf("support_set_input :%d\n", capm_.support_set_input);
  printf("support_set_output:%d\n", capm_.support_set_output);
  printf("====================================================\n");
}

int InferenceUtils::set_in_matrix_map(int batch, Mark mark) const {
  for (const auto &[name, entry] : input_matrices_) {
    if (entry.user_matrix) {
      if (activate(YRA_HERE, entry.user_matrix, batch) != 0 || compare(YRA_HERE, entry) < 0 ||
          activate(YRA_HERE, entry.matrix, batch) != 0) {
        return -1;
      }
      if (data_convert(entry.user_matrix, entry.matrix) != 0) {
        ALG_LOG_ERR("???? :  data_convert failed!!!!\n");
        return -1;
      }
    }
    if (mark && mark(entry.matrix) != 0) return -1;
  }
  return 0;
}

int InferenceUtils::set_out_matrix_map(int batch, Mark mark) const {
  for (const auto &[name, entry] : output_matrices_) {
    if (entry.user_matrix) {
      const int entries = entriesOf(name, batch);
      if (activate(YRA_HERE, entry.user_matrix, entries) != 0) return -1;
      const int diff = compare(YRA_HERE, entry);
      if (diff < 0) return -1;
      if (capm_.support_set_output && diff == 1) {
        ALG_LOG_ERR("???? :  set_output_data failed!!!!\n");
        return -1;
      }
      if (activate(YRA_HERE, entry.matrix, entries) != 0) return -1;
    }
    if (mark && mark(entry.matrix) != 0) return -1;
  }
  return 0;
}

int InferenceUtils::out_matrix_map_post_proc(int batch) const {
  for (const auto &[name, entry] : output_matrices_) {
    if (activate(YRA_HERE, entry.matrix, entriesOf(name, batch)) != 0) return -1;
    if (!entry.user_matrix || data_convert(entry.matrix, entry.user_matrix) == 0) continue;
    ALG_LOG_ERR("???? : data_convert failed!!!!\n");
    return -1;
  }
  return 0;
}

int InferenceUtils::data_convert(kepo_matrix_t src, kepo_matrix_t dst) const {
  if (!algutils_handle_) {
    ALG_LOG_ERR("algutils_handle is null, please fill the algutils_handle param\n");
    return -1;
  }
  if (ZQYRA_ALG_Utils_DataTypeConvert(algutils_handle_, &src, 1, &dst) != 0) {
    ALG_LOG_ERR("data_convert error\n");
    return -1;
  }
  return 0;
}

}  // namespace fyn
