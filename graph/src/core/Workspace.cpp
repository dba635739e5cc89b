/*
 * Keeps the data that the nodes of one graph hand to each other. Each blob name leads to a buffer,
 * whose entries are told apart by node name and hold a matrix, a secondary matrix or a list of
 * images. A buffer has to be made with init_buffer before a setter can fill it, and the matrix and
 * image getters fail until a setter has done so. Attribute matrices live in a table of their own,
 * without buffers. The constructor has no return value, so it reports failure by leaving -1 in
 * m_status.
 */
#include "graph/src/utils/log.h"

#include "graph/include/inner/core/Workspace.h"

#include <algorithm>
#include <cstdio>

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/utils/Dump.h"
#include "sdk/core/memory/utils_mem.h"

namespace KEPO::GRV {

CWorkspace::CWorkspace(const std::string &graph_name, Context *context) {
  const std::string name = "##" + graph_name;
  zqyra_utils_mem_prm_s memory{};
  memory.treeMode = 1;
  memory.memType = ZQYRA_SDK_MEMORY_TYPE_ANY;
  snprintf(memory.name, sizeof memory.name, "%s", name.c_str());
  // The memory handle has to exist first, because the utils are created on top of it. When this
  // step fails the utils are not tried at all, and the null handle tells the destructor to skip
  // the deletion.
  if (ZQYRA_SDK_Utils_Mem_Create(&m_hMem, &memory) != 0) {
    ALG_LOG_ERR("SDK_Utils_Mem_Create failed\n");
    m_hMem = nullptr;
    m_status = -1;
    return;
  }
  zqyra_alg_utils_create_param_tag utils{};
  utils.platform_config = &context->m_platform_config;
  utils.name = name.c_str();
  utils.mem_handle = m_hMem;
  if (ZQYRA_ALG_Utils_Create(&m_hUtils, &utils) < 0) {
    ALG_LOG_ERR("ALG_Utils_Create failed.\n");
    m_hUtils = nullptr;
    m_status = -1;
  }
}

CWorkspace::~CWorkspace() {
  // The utils were given m_hMem at creation, so they go before the memory they work with.
  if (m_hUtils) ZQYRA_ALG_Utils_Destroy(m_hUtils);
  if (m_hMem) ZQYRA_SDK_Utils_Mem_Delete(m_hMem);
}

int32_t CWorkspace::init_buffer(const std::string &blob_name) {
  // The lookup itself adds an empty slot for a new name, which is then filled below. A name that
  // already has a buffer keeps it with its entries, and the call still counts as a success, so
  // asking for the same blob twice does no harm.
  std::unique_ptr<Buffer> &buffer = m_buffers[blob_name];
  if (buffer) {
    ALG_LOG_WARN("Buffer for %s is already exist.\n", blob_name.c_str());
    return KEPO_GRV_SOK;
  }
  buffer = std::make_unique<Buffer>(blob_name);
  ALG_LOG_INFO("add buffer %s\n", blob_name.c_str());
  return KEPO_GRV_SOK;
}

// Answers null without logging, for callers such as dumpSide to whom a missing buffer is no error.
// get_buffer does the same search and logs the miss.
Buffer *CWorkspace::find_buffer(const std::string &blob_name) {
  const auto found = m_buffers.find(blob_name);
  return found == m_buffers.end() ? nullptr : found->second.get();
}

Buffer *CWorkspace::get_buffer(const std::string &blob_name) {
  Buffer *const buffer = find_buffer(blob_name);
  if (!buffer) ALG_LOG_ERR("Buffer for %s does not exist.\n", blob_name.c_str());
  return buffer;
}

namespace {

Buffer::Entry *entryOf(Buffer &buffer, const std::string &node_name) {
  const auto found = std::find_if(buffer.entries.begin(), buffer.entries.end(),
                                  [&](const Buffer::Entry &each) { return each.node_name == node_name; });
  return found == buffer.entries.end() ? nullptr : &*found;
}

// Returns the entry of the node, adding one when there is none. New entries go to the end, so the
// entry that was set first stays at the front, where set_buffer_secondary_matrix looks for it when
// no node is named.
Buffer::Entry &entryFor(Buffer &buffer, const std::string &node_name) {
  if (Buffer::Entry *const entry = entryOf(buffer, node_name)) return *entry;
  Buffer::Entry entry;
  entry.node_name = node_name;
  return buffer.entries.emplace_back(std::move(entry));
}

}  // namespace

int32_t CWorkspace::set_buffer_matrix(const std::string &blob_name, const std::string &node_name,
                                      kepo_matrix_t matrix) {
  if (KEPO_Matrix_Is_Valid(matrix) != 1) return -1;
  Buffer *const buf = get_buffer(blob_name);
  GRV_CHECK_NOT_NULL(buf);
  // Only the matrix of the entry changes: its images and secondary matrix stay, and a matrix that
  // was there before is replaced without being released here.
  entryFor(*buf, node_name).matrix = matrix;
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::set_buffer_image(const std::string &blob_name, const std::string &node_name,
                                     const kepo_image_t *images, size_t num) {
  GRV_CHECK_TEXT(num > 0, "image.size() > 0");
  // All images are checked before the buffer is touched, so one invalid image among several leaves
  // the earlier list as it was.
  if (std::any_of(images, images + num, [](kepo_image_t each) { return KEPO_Image_Is_Valid(each) != 1; })) return -1;
  Buffer *const buf = get_buffer(blob_name);
  GRV_CHECK_NOT_NULL(buf);
  Buffer::Entry *const present = entryOf(*buf, node_name);
  // An entry without images was made by set_buffer_matrix, and it may not turn into an image
  // entry. For example, after set_buffer_matrix("data", "n", m), a call of
  // set_buffer_image("data", "n", ...) ends here with -1.
  if (present && present->images.empty()) {
    ALG_LOG_ERR(
        "error: set_image fail; m_images size is 0!\n maybe grv_json preproc node has same bottom and top name, user "
        "except skip image preprocess, now can't call api KEPO_GRV_Engine_SetInputImg! please use "
        "KEPO_GRV_Engine_SetInput instead!\n");
    return -1;
  }
  if (present) {
    // The new list replaces the old one as a whole: setting 2 images over 4 leaves 2.
    present->images.assign(images, images + num);
  } else {
    // The list comes first: an entry without images would stand for a matrix from then on.
    std::vector<kepo_image_t> list(images, images + num);
    entryFor(*buf, node_name).images = std::move(list);
  }
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::set_buffer_secondary_matrix(const std::string &blob_name, const std::string &node_name,
                                                kepo_matrix_t matrix) {
  Buffer *const buf = get_buffer(blob_name);
  GRV_CHECK_NOT_NULL(buf);
  // An empty node name means the first entry of the buffer. In a buffer without entries it falls
  // through to the search by name, finds nothing and ends in the error below. No entry is created
  // here, so the main matrix or the images have to be set before the secondary matrix.
  const bool first = node_name.empty() && !buf->entries.empty();
  Buffer::Entry *const entry = first ? &buf->entries.front() : entryOf(*buf, node_name);
  if (!entry) {
    ALG_LOG_ERR("can't find producer %s\n", node_name.c_str());
    return -1;
  }
  entry->secondary = matrix;
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::get_buffer_matrix(const std::string &blob_name, const std::string &node_name,
                                      kepo_matrix_t &matrix) {
  const Buffer *const buf = get_buffer(blob_name);
  GRV_CHECK_NOT_NULL(buf);
  const kepo_matrix_t found = buf->matrixOf(node_name);
  if (!found) {
    ALG_LOG_ERR("m_mats is empty, please call set_matrix first (node_name:%s)\n", node_name.c_str());
    return -1;
  }
  // The caller's variable is written only on success, so after -1 it still holds its former value.
  matrix = found;
  return KEPO_GRV_SOK;
}

// Hands out the list inside the buffer, not a copy, so a later set_buffer_image for the same entry
// changes what the caller sees. The overload below copies the list instead.
const std::vector<kepo_image_t> *CWorkspace::get_buffer_image(const std::string &blob_name,
                                                              const std::string &node_name) {
  const Buffer *const buf = get_buffer(blob_name);
  const std::vector<kepo_image_t> *const found = buf ? buf->imagesOf(node_name) : nullptr;
  if (!found) ALG_LOG_ERR("%s\n", buf ? "m_images is empty, please call set_image first" : "(NULL != (buf))");
  return found;
}

int32_t CWorkspace::get_buffer_image(const std::string &blob_name, const std::string &node_name,
                                     std::vector<kepo_image_t> &images) {
  const std::vector<kepo_image_t> *const found = get_buffer_image(blob_name, node_name);
  if (!found) return -1;
  images = *found;
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::get_buffer_secondary_matrix(const std::string &blob_name, const std::string &node_name,
                                                kepo_matrix_t &matrix) {
  const Buffer *const buf = get_buffer(blob_name);
  GRV_CHECK_NOT_NULL(buf);
  const kepo_matrix_t found = buf->secondaryOf(node_name);
  // A missing secondary matrix gives -1 without a log line, since an entry need not have one.
  if (!found) return -1;
  matrix = found;
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::get_buffer_info(const std::string &blob_name, buffer_info_t *info) {
  const Buffer *const buffer = get_buffer(blob_name);
  if (!buffer) {
    ALG_LOG_ERR("get_buffer_info %s 's buff is null\n", blob_name.c_str());
    return -1;
  }
  GRV_CHECK_TEXT(info, "get_buffer_info param error pInfois null");
  *info = {blob_name, {}, {}};
  // Both lists grow together, so the same position in node_names and matrices belongs to one
  // entry. Entries that hold only images are left out, which means that an image blob gives empty
  // lists and still succeeds.
  for (const Buffer::Entry &entry : buffer->entries) {
    if (!entry.matrix) continue;
    info->node_names.push_back(entry.node_name);
    info->matrices.push_back(entry.matrix);
  }
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::set_attr_matrix(const std::string &attr_name, kepo_matrix_t matrix) {
  if (KEPO_Matrix_Is_Valid(matrix) != 1) return -1;
  // Attributes are keyed by their name alone, with no node name, so a second call with the same
  // name replaces the matrix for everyone who reads it.
  m_attr_matrices[attr_name] = matrix;
  return KEPO_GRV_SOK;
}

int32_t CWorkspace::get_attr_matrix(const std::string &attr_name, kepo_matrix_t &matrix) {
  const auto found = m_attr_matrices.find(attr_name);
  if (found == m_attr_matrices.end()) {
    ALG_LOG_ERR("get_attr_matrix %s failed\n", attr_name.c_str());
    return -1;
  }
  matrix = found->second;
  return KEPO_GRV_SOK;
}

namespace {

void dumpSide(CWorkspace &workspace, const INode &node, bool output, const std::string &dump_path, uint32_t index,
              uint32_t format, const std::string &suffix, const std::string &tag) {
  // A state of -1 turns the dump of this side off, 1 adds the suffix to the blob names, and other
  // values use the names unchanged.
  const int32_t name_state = output ? node.m_output_name_state : node.m_input_name_state;
  if (name_state == -1) return;
  for (const std::string &blob : output ? node.m_top_name : node.m_bottom_name) {
    const std::string name = name_state == 1 ? blob + suffix : blob;
    const Buffer *const buffer = workspace.find_buffer(name);
    kepo_matrix_t matrix = nullptr;
    std::vector<kepo_image_t> images;
    // Only an input can be dumped as images, and only when its buffer has no matrices. If the
    // images cannot be found either, the list stays empty and the loop does nothing.
    if (!output && !(buffer && buffer->hasMatrices())) {
      workspace.get_buffer_image(name, node.m_name, images);
      for (uint32_t i = 0; i < images.size(); ++i) {
        // The image number goes above the lowest four bits of the index: index 2 with image 3
        // gives 2 | 48 = 50. The numbers stay distinct as long as index is below 16.
        dump_node_blob(dump_path, index | i << 4, name, images[i], format, output, tag);
      }
    } else if (workspace.get_buffer_matrix(name, node.m_name, matrix) == KEPO_GRV_SOK) {
      dump_node_blob(dump_path, index, name, matrix, format, output, tag);
      // The buffer cannot be null here, because get_buffer_matrix has just succeeded for the same
      // name.
      if (const kepo_matrix_t secondary = buffer->secondaryOf(node.m_name)) {
        dump_node_blob(dump_path, index, name, secondary, format, output, tag);
      }
    }
  }
}

}  // namespace

void CWorkspace::dump_node_bottoms(const INode &node, const std::string &dump_path, uint32_t index, uint32_t format,
                                   const std::string &suffix, const std::string &tag) {
  dumpSide(*this, node, false, dump_path, index, format, suffix, tag);
}

void CWorkspace::dump_node_tops(const INode &node, const std::string &dump_path, uint32_t index, uint32_t format,
                                const std::string &suffix, const std::string &tag) {
  dumpSide(*this, node, true, dump_path, index, format, suffix, tag);
}

}  // namespace KEPO::GRV
