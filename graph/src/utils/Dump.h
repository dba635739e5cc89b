// Blobs as files, for whoever looks for a fault, and what the nodes of a net have cost.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "algutils/include/kepo_types.h"

namespace KEPO::GRV {

class CWorkspace;

enum dump_format_e : uint32_t {
  DUMP_TEXT = 0,         // and all other values: a line for each row
  DUMP_TEXT_STRIDE = 1,  // with what stands between the rows
  DUMP_BINARY = 2,       // the whole buffer; of images a dump that can be loaded again
  DUMP_BINARY_DENSE = 3,
  DUMP_TEXT_COLUMN = 4,  // a line for each value
  DUMP_BINARY_AND_TEXT = 5,
};

// "<folder>/[<tag>.]Output_<index>.<blob>..." or Input_. Nothing for a bad handle.
void dump_node_blob(const std::string &dump_path, uint32_t index, const std::string &blob_name, kepo_matrix_t matrix,
                    uint32_t format, bool output, const std::string &tag);
void dump_node_blob(const std::string &dump_path, uint32_t index, const std::string &blob_name, kepo_image_t image,
                    uint32_t format, bool output, const std::string &tag);

// The name is completed with the sizes and the element type.
void dump_matrix(const std::string &prefix, kepo_matrix_t matrix, uint32_t format);
void dump_image(const std::string &prefix, kepo_image_t image, uint32_t format);

// 0, or -1 with the reason in the log.
int32_t dump_bin(const std::string &path, const void *data, uint64_t size);
int32_t dump_bin_nostride(const std::string &path, kepo_matrix_t matrix);
int32_t load_bin(const std::string &path, void *data, uint64_t size);  // the file must have this size
int32_t dump_float_txt(const std::string &path, const float *values, int32_t bytes);

// The blobs' buffers to or from "<i>_<blob>.bin" in the working folder.
int32_t dump_file(const std::vector<std::string> &blob_names, CWorkspace &workspace);
int32_t load_file(const std::vector<std::string> &blob_names, CWorkspace &workspace);

struct NodeProfile {
  std::string name;
  uint64_t latency_us;
  uint64_t cpu_ns;
  uint64_t host_bytes;
  uint64_t dev_bytes;
};

// "<folder>/profile.<net>.json" with the latest profile.
int32_t dump_profile_result(const std::string &dump_path, const std::string &net_name,
                            const std::vector<NodeProfile> &nodes);
// The same file with all profiles but the first, in an array. The counter starts at 0 and is the caller's to keep.
int32_t dump_profile_result_not_cover(const std::string &dump_path, const std::string &net_name,
                                      const std::vector<NodeProfile> &nodes, uint32_t &file_count, uint32_t run_batch);

}  // namespace KEPO::GRV
