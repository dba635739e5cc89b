/*
 * Runs one neural network as a node of the graph. The constructor only translates the definition
 * into settings; create then checks the engine version, opens the network and publishes the
 * engine's input, attribute and output matrices in the workspace, where other nodes find them.
 * After that, run starts the engine on the current batch and adjusts the batch of the outputs. The
 * name maps of the definition link the blob names of the graph to the port names of the network,
 * and control answers questions and changes settings through the tables filled along the way.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/InferenceNode.h"

#include <algorithm>
#include <cstdlib>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/NodeSupport.h"
#include "sdk/core/load_fault.h"
#include "sdk/core/memory/utils_mem.h"

namespace KEPO::GRV {

namespace {

// The value 7 is a placeholder for a device left open; init_platform_params turns it into the CPU
// type before the engine is created.
enum : uint32_t { ZQYRA_ALG_DEV_TYPE_CPU = 0, kDefaultDevice = 7 };

constexpr int32_t kDefaultTimeSteps = 1024;
constexpr int32_t kDefaultRoiFrames = 300;

// Texts beyond the last blob belong to none and are passed over.
int32_t readTypes(const INodeDef &def, const char *member, const std::vector<std::string> &blobs,
                  const std::vector<std::string> &texts, std::map<std::string, int32_t> &types, const char *repeated) {
  // Texts and blobs are paired by position. With three blobs and two texts, the third blob gets no
  // entry in types, and that is not an error.
  for (size_t i = 0; i < std::min(blobs.size(), texts.size()); ++i) {
    const int32_t dt = convertStrToMatDt(texts[i]);
    if (dt < 0) {
      ALG_LOG_ERR("dt >= 0\n");
      return def.noteFault(member, "has an unknown type");
    }
    // A blob that is listed twice keeps the type it got first. The repetition is only logged, and
    // reading goes on.
    if (!types.emplace(blobs[i], dt).second) ALG_LOG_ERR("%s\n", repeated);
  }
  return KEPO_GRV_SOK;
}

// Checks the element type of an output, and tells of its shape.
int32_t describeOutput(const std::string &top, kepo_matrix_t matrix) {
  const int32_t ndims = KEPO_Matrix_Ndims(matrix);
  // Shapes outside 2 to 4 dimensions are accepted without a look at their type, since there is no
  // log format for them.
  if (ndims < 2 || ndims > 4) return KEPO_GRV_SOK;
  const auto dtType = static_cast<int32_t>(KEPO_Matrix_Type(matrix));
  GRV_CHECK(dtType >= 0);
  const int32_t dtSize = GetMatDtSize(dtType);
  // The size is used as a divisor for the strides below, so zero must not get past this point.
  GRV_CHECK(dtSize >= 1);
  const int32_t *const size = KEPO_Matrix_Sizes(matrix);
  const int32_t *const step = KEPO_Matrix_Steps(matrix);
  if (ndims == 2) {
    ALG_LOG_INFO("create_output_matrixs blobName :%s dimmm n:%d c:%d dataType:%d\n", top.c_str(), size[0], size[1],
                 dtType);
    return KEPO_GRV_SOK;
  }
  if (ndims == 3) {
    ALG_LOG_INFO("create_output_matrixs blobName :%s dimmm n:%d c:%d h:%d dataType:%d\n", top.c_str(), size[0], size[1],
                 size[2], dtType);
    return KEPO_GRV_SOK;
  }
  struct {
    const char *layout = "";
    int32_t n = 0, c = 0, h = 0, w = 0, w_stride = 0, h_stride = 0, c_stride = 0;
  } shape;
  const Layout layout = layoutOf(matrix);
  if (layout == Layout::channelsFirst) {
    // Steps are in bytes, and dividing each by the next smaller one gives strides in elements. For
    // 1x3x224x224 with 4-byte elements and no padding, the steps are 602112, 200704, 896 and 4, so
    // w_stride is 896 / 4 = 224, h_stride is 200704 / 896 = 224 and c_stride is 602112 / 200704 =
    // 3.
    shape = {"nchw", size[0], size[1], size[2], size[3], step[2] / dtSize, step[1] / step[2], step[0] / step[1]};
  } else if (layout == Layout::channelsLast) {
    // The sizes keep the order n, c, h, w here too, and only the steps show that the channels lie
    // innermost. For 1x3x224x224 with 1-byte elements, step[3] is 3, step[2] is 672 and step[0] is
    // 150528, which again gives 224, 224 and 3. With a layout of neither kind, zeros and an empty
    // layout name are logged.
    shape = {"nhwc", size[0], size[1], size[2], size[3], step[2] / step[3], step[0] / step[2], step[3] / dtSize};
  }
  ALG_LOG_INFO(
      "create_output_matrixs blobName :%s dimmm n:%d c:%d h:%d w:%d w_stride:%d h_stride:%d c_stride:%d layout:%s "
      "dataType:%d\n",
      top.c_str(), shape.n, shape.c, shape.h, shape.w, shape.w_stride, shape.h_stride, shape.c_stride, shape.layout,
      dtType);
  return KEPO_GRV_SOK;
}

// How the entries of the node's tables go into the records of a list.
bool asValue(infer_name_type_t &record, int32_t value) {
  record.value = value;
  return true;
}
bool asMatrix(infer_name_type_t &record, kepo_matrix_t matrix) {
  record.matrix = matrix;
  return true;
}
bool asElementType(infer_name_type_t &record, kepo_matrix_t matrix) {
  return asValue(record, static_cast<int32_t>(KEPO_Matrix_Type(matrix)));
}
bool asTensorFlag(infer_name_type_t &record, uint32_t color_space) {
  // The value becomes 1 for an input without a colour space, which is plain tensor data, and 0 for
  // a picture.
  return asValue(record, color_space == GRV_COLORSPACE_NONE);
}
bool asPictureSize(infer_name_type_t &record, kepo_grv_reso_t reso) {
  // An input starts with the size 0x0 and keeps it until create_intput_matrixs finds a picture in
  // it, so this size means that there is nothing to report.
  if (reso.width == 0 && reso.height == 0) return false;
  record.reso = reso;
  return true;
}

template <class Table, class Fill>
int32_t answerList(void *param, const char *command_name, const Table &table, Fill fill) {
  // The caller has to pass an infer_name_type_list_t for these commands, as the untyped pointer
  // cannot be checked.
  auto &list = *static_cast<infer_name_type_list_t *>(param);
  if (fillList(list, table, fill)) return KEPO_GRV_SOK;
  ALG_LOG_ERR("%s failed pParam->num:%d should more than  netinput_num:%lu\n", command_name, list.num, table.size());
  return -1;
}

// An ONNX file begins with its first field, a small version number, as Protocol Buffers write it.
bool looksLikeOnnx(const uint8_t *network, uint64_t size) {
  constexpr uint8_t kFirstField = 0x08, kLargestVersion = 31;
  // The bytes 08 09 pass as version 9, while 08 20 fails because 32 is above the limit. This is
  // only a guess from two bytes, and it does no more than choose the wording of the fault note.
  return network && size >= 2 && network[0] == kFirstField && network[1] >= 1 && network[1] <= kLargestVersion;
}

void noteRefusedNetwork(const std::string &node, const CInferenceNodeDef &def) {
  yra::noteLoadFault("the network of the node \"%s\" %s", node.c_str(),
                     looksLikeOnnx(def.m_weight_data, def.m_weight_size)
                         ? "is a bare ONNX file: convert it for the NPU, or on a desk wrap it with wrap_onnx"
                         : "could not be opened on the NPU");
}

void noteUnmappedBlob(const std::string &node, const char *side, const std::string &blob) {
  yra::noteLoadFault("the node \"%s\": \"param/map_%s_name\" lacks its blob \"%s\"", node.c_str(), side, blob.c_str());
}

void noteMissingPort(const std::string &node, const char *side, const std::string &name) {
  yra::noteLoadFault("the network of the node \"%s\" has no %s \"%s\", which map_%s_name asks for", node.c_str(), side,
                     name.c_str(), side);
}

}  // namespace

// The definition has to be a CInferenceNodeDef, as the cast does not check it. m_def refers to it
// and m_input_names points into its strings, so it must outlive the node.
CInferenceNode::CInferenceNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_def(*static_cast<const CInferenceNodeDef *>(node_def)),
      m_inferName(m_def.m_cnn_engin),
      m_devType(convertStrToInferDevices(m_def.m_run_device)) {
  const int32_t infer_type = m_def.m_infer_type.empty() ? -1 : convertStrToMatDt(m_def.m_infer_type);
  // An empty or unknown type leaves m_infer_data_type at its initial value; init_platform_params
  // replaces FYN_DT_UNSUPPORTED later.
  if (infer_type >= 0) m_infer_data_type = syncMatDtToInferDt(infer_type);
  m_stInferCfg.platform_config = &context->m_platform_config;
  set_net_type();
  if (set_input_data_type() != KEPO_GRV_SOK || set_output_data_type() != KEPO_GRV_SOK) {
    m_status = -1;
    return;
  }
  // Every input begins as plain tensor data without a picture size. A colour space comes in later
  // through control.
  for (const std::string &bottom : m_bottom_name) {
    m_map_input_cs[bottom] = GRV_COLORSPACE_NONE;
    m_input_reso[bottom] = {};
  }
  for (const std::string &top : m_top_name) {
    const auto named = m_def.m_top_mem_type.find(top);
    // Access is a set of bits, so the memory type is turned into a single bit: type 2 gives 4.
    // Outputs without a named type get ACCESS_DEFAULT, which init_platform_params resolves.
    m_top_access[top] = named != m_def.m_top_mem_type.end() ? 1u << convertStrToMemType(named->second) : ACCESS_DEFAULT;
  }
  for (const auto &[blob, names] : m_def.m_map_input_name) m_input_names[blob] = names[0].c_str();
  for (const auto &[bottom, value] : m_def.m_bottom_no_check) {
    if (value == "1") m_bottom_no_check.insert(bottom);
  }
}

CInferenceNode::~CInferenceNode() {
  // The class name is spelled out because a destructor does not dispatch to an override in a
  // derived class anyway.
  CInferenceNode::destroy();
}

// Passes the network kind and its limit on to the engine settings. A limit below 1 is replaced
// with a warning instead of failing, so an "lstm" with m_recurrent_tmax 0 runs with 1024 time
// steps. Other kinds than the three named here leave m_net_type as it was.
void CInferenceNode::set_net_type() {
  if (m_def.m_net_type == "lstm") {
    m_net_type = "lstm";
    m_stInferCfg.time_steps = m_def.m_recurrent_tmax;
    if (m_def.m_recurrent_tmax >= 1) return;
    ALG_LOG_WARN("when m_net_type is lstm, TimeStep:%d should be > 0, use default %d\n", m_def.m_recurrent_tmax,
                 kDefaultTimeSteps);
    m_stInferCfg.time_steps = kDefaultTimeSteps;
  } else if (m_def.m_net_type == "roi") {
    // The engine is given another name for this kind than the one used in the definition.
    m_net_type = "frcnn";
    m_stInferCfg.max_roi_frame_cnt = m_def.m_max_roi_frame_cnt;
    if (m_def.m_max_roi_frame_cnt >= 1) return;
    ALG_LOG_WARN("when m_net_type is roi, max_roi_frame_cnt:%d should be > 0, use default %d\n",
                 m_def.m_max_roi_frame_cnt, kDefaultRoiFrames);
    m_stInferCfg.max_roi_frame_cnt = kDefaultRoiFrames;
  } else if (m_def.m_net_type == "llm") {
    m_net_type = "llm";
    m_stInferCfg.is_llm = 1;
  }
}

int32_t CInferenceNode::set_input_data_type() {
  return readTypes(m_def, "bottom_data_type", m_bottom_name, m_def.m_bottom_data_type, m_bottom_data_type,
                   "0 == m_bottom_data_type.count(name)");
}

int32_t CInferenceNode::set_output_data_type() {
  return readTypes(m_def, "top_data_type", m_top_name, m_def.m_top_data_type, m_top_data_type,
                   "0 == m_top_data_type.count(name)");
}

// The order matters: init_platform_params settles device, data type and access bits, the engine is
// created from them, and init_workspace can ask for matrices only once the engine exists. A
// failure leaves the method at once, and what was made so far is released by destroy.
int32_t CInferenceNode::create() {
  GRV_CHECK_MEMBER(check_version() == KEPO_GRV_SOK, "KEPO_GRV_SOK == ret", "param/cnn_engine",
                   "names none of the \"version_engines\" that this library has");
  GRV_CHECK_TEXT(init_platform_params() == KEPO_GRV_SOK, "KEPO_GRV_SOK == ret");

  // Only the type of the first output decides this setting, and only on the listed platforms. The
  // later outputs are not looked at.
  const auto first_type = m_top_name.empty() ? m_top_data_type.end() : m_top_data_type.find(m_top_name[0]);
  m_stInferCfg.outputDatatype = first_type != m_top_data_type.end() && first_type->second == KEPO_MATRIX_32S_Q12 &&
                                isOneOf(m_platform_type, {6, 8, 9, 22, 23, 26});
  m_stInferCfg.model_priority = m_def.m_model_priority;
  m_stInferCfg.algutils_handle = m_workspace->utilsHandle();
  // A node with a batch leader keeps the batch size it already has instead of the one in its
  // definition.
  if (!m_batch_leader) m_batch_size = m_def.m_batch_size;
  m_inferEngine =
      FYN_CreateInferEngine_u64(m_inferName.c_str(), m_devType, 0, m_batch_size, 0, 0, nullptr, m_def.m_weight_data,
                                m_def.m_weight_size, m_infer_data_type, m_net_type, &m_stInferCfg);
  // The reason is noted before the check, because the check leaves the method.
  if (!m_inferEngine) noteRefusedNetwork(m_name, m_def);
  GRV_CHECK_NOT_NULL(m_inferEngine);
  for (const std::string &name : m_def.m_blobname_dim0_diff) FYN_SetBlobDim0Diff(m_inferEngine, name.c_str());

  NpuCaps caps{};
  FYN_GetCaps(m_inferEngine, &caps);
  // An unfamiliar data order is only a warning, and creation goes on.
  if (caps.data_order > FYN_LAYOUT_NHWC) {
    ALG_LOG_WARN("platform don't support this data order:%d! Please check FYN_GetCaps() func \n", caps.data_order);
  }
  GRV_CHECK_TEXT(init_workspace() == KEPO_GRV_SOK, "KEPO_GRV_SOK == ret");
  // Memory sizes are for information, so a failed query does not make create fail.
  read_meminfo();
  return KEPO_GRV_SOK;
}

// Compares the version wanted by the definition with that of the library: the major numbers must
// be equal and the wanted minor number may not be larger. With a library at 2.5, "2.4.7" passes,
// while "2.6.0" and "1.5.0" fail. The patch number has to be present but is not compared.
int32_t CInferenceNode::check_version() const {
  fyn_engine_version_t library{};
  const uint32_t status = FYN_GetInferEngineVersion(m_inferName.c_str(), &library);
  const std::string &wanted = m_def.m_engine_version;
  // These are prefix tests, so "latest-x" counts as "latest". They come before the status check,
  // which lets such a definition pass even if the library could not tell its version.
  if (wanted.rfind("latest", 0) == 0 || wanted.rfind("0.0.0", 0) == 0 || status == FYN_VERSION_UNCHECKED) {
    return KEPO_GRV_SOK;
  }
  if (status != 0) {
    ALG_LOG_ERR("Get platform Version fail.\n");
    return static_cast<int32_t>(status);
  }
  const std::vector<std::string> parts = splitFields(wanted, '.');
  if (parts.size() < 3) {
    ALG_LOG_ERR("cfg version format error. must major.minor.patch,only has size %ld \n", parts.size());
    return -1;
  }
  // Text that is not a number reads as 0, so "x.1.0" asks for major version 0.
  const long major = strtol(parts[0].c_str(), nullptr, 10);
  const long minor = strtol(parts[1].c_str(), nullptr, 10);
  // The version is packed with the major number from bit 24 and the minor number in bits 16 to 23:
  // 0x02050300 gives 2 and 5.
  const long library_major = library.major_minor_patch >> 24;
  const long library_minor = library.major_minor_patch >> 16 & 0xFF;
  if (major != library_major) {
    ALG_LOG_ERR("grv model major version (%ld) != lib major version (%ld)!\n", major, library_major);
    return -1;
  }
  if (minor > library_minor) {
    ALG_LOG_ERR(
        "grv model inference node model(%s) minor version (%ld) should not be greater than lib minor version (%ld)!\n",
        m_inferName.c_str(), minor, library_minor);
    return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::init_platform_params() {
  m_platform_type = m_context->m_platform_config.platform_type;
  if (m_devType == kDefaultDevice) m_devType = ZQYRA_ALG_DEV_TYPE_CPU;
  // Only these two engine names and the CPU device type get past the checks, so the code after
  // them need not handle others.
  GRV_CHECK_TEXT(m_inferName == "npu" || m_inferName == "zqcnn",
                 "(((0 == m_inferName.compare(\"npu\")) || (0 == m_inferName.compare(\"zqcnn\"))) == (1))");
  GRV_CHECK(((m_devType) == (ZQYRA_ALG_DEV_TYPE_CPU)));
  if (m_infer_data_type == FYN_DT_UNSUPPORTED) m_infer_data_type = FYN_DT_INT8;
  // An "npu" engine needs its inputs reachable from both sides, the other one only from the CPU.
  // take_matrix and can_share both go by these bits.
  m_input_access = m_inferName == "npu" ? ACCESS_CPU | ACCESS_DEVICE : ACCESS_CPU;
  for (auto &[top, access] : m_top_access) {
    if (access & ACCESS_DEFAULT) access = ACCESS_CPU;
  }
  return KEPO_GRV_SOK;
}

// The first failure stops the work, and matrices published before it stay in the workspace.
int32_t CInferenceNode::init_workspace() {
  for (const std::string &bottom : m_bottom_name) {
    GRV_CHECK_TEXT(create_intput_matrixs(bottom) == KEPO_GRV_SOK, "ret == KEPO_GRV_SOK");
  }
  for (const std::string &attr_name : m_def.m_attr) {
    GRV_CHECK_TEXT(create_attr_matrixs(attr_name) == KEPO_GRV_SOK, "ret == KEPO_GRV_SOK");
  }
  for (const std::string &top : m_top_name) {
    GRV_CHECK_TEXT(create_output_matrixs(top) == KEPO_GRV_SOK, "ret == KEPO_GRV_SOK");
  }
  return KEPO_GRV_SOK;
}

// Serves bottoms and attributes alike, so an attribute also needs its entry in m_map_input_name.
// Each blob has to map to exactly one port of the network.
int32_t CInferenceNode::find_input(const std::string &blob_name, kepo_matrix_t &syncMatrix) const {
  const auto names = m_def.m_map_input_name.find(blob_name);
  if (names == m_def.m_map_input_name.end()) {
    noteUnmappedBlob(m_name, "input", blob_name);
    ALG_LOG_ERR("Can't found blob name:%s! Please check config!\n", blob_name.c_str());
    ALG_LOG_ERR("s32Ret == 0\n");
    return -1;
  }
  const std::vector<std::string> &blobNameVec = names->second;
  GRV_CHECK(blobNameVec.size() == 1);
  syncMatrix = FYN_GetInputMatrix(m_inferEngine, blobNameVec[0].c_str());
  if (!syncMatrix) noteMissingPort(m_name, "input", blobNameVec[0]);
  GRV_CHECK(syncMatrix != NULL);
  return KEPO_GRV_SOK;
}

// Makes a matrix of the engine fit for the workspace.
int32_t CInferenceNode::take_matrix(kepo_matrix_t syncMatrix, uint32_t access) const {
  const int32_t s32Ret = KEPO_Matrix_AddMemHandle(syncMatrix, m_hMem);
  GRV_CHECK(s32Ret == 0);
  // An address is asked for only on the side whose access bit is set. A missing one fails here,
  // during creation, and not when the data is first used.
  GRV_CHECK_TEXT(!(access & ACCESS_CPU) || KEPO_Matrix_Ptr2(syncMatrix, nullptr), "pDataPtr != NULL");
  GRV_CHECK_TEXT(!(access & ACCESS_DEVICE) || KEPO_Matrix_Ptr2_HW(syncMatrix, nullptr), "pDataPtr_HW != NULL");
  return KEPO_GRV_SOK;
}

// Gives the size of the picture that an input expects, or 0x0 when the matrix is not
// four-dimensional or has an unknown layout.
kepo_grv_reso_t CInferenceNode::picture_size(kepo_matrix_t matrix, uint32_t color_space) const {
  if (KEPO_Matrix_Ndims(matrix) != 4 || layoutOf(matrix) == Layout::other) return {};
  const bool gray_as_yuv =
      color_space == ZQYRA_COLORSPACE_GRAY && isOneOf(m_platform_type, {12, 24, 29, 36, 38, 39, 40, 57, 68});
  // With chroma rows below the luma rows, the matrix is half as high again as the picture: 1620
  // rows stand for 1620 * 2 / 3 = 1080. On the listed platforms a gray input is laid out in the
  // same way. Multiplying first matters, as 2 / 3 alone would be 0 in whole numbers.
  const int64_t rows = KEPO_Matrix_Size(matrix, 2);
  return {static_cast<uint16_t>(KEPO_Matrix_Size(matrix, 3)),
          static_cast<uint16_t>(hasChromaRows(color_space) || gray_as_yuv ? rows * 2 / 3 : rows)};
}

// Tells whether the engine could read the matrix of the previous node directly. Type, sizes and
// steps have to match exactly: with the same width but row steps of 640 and 672 bytes, the engine
// would read the rows from wrong places. The memory must also be reachable from each side that
// m_input_access asks for.
bool CInferenceNode::can_share(kepo_matrix_t upstream, kepo_matrix_t own) const {
  if (!upstream || KEPO_Matrix_Type(upstream) != KEPO_Matrix_Type(own)) return false;
  if (KEPO_Matrix_Ndims(upstream) != 4 || KEPO_Matrix_Ndims(own) != 4) return false;
  const auto alike = [=](auto numbers) { return std::equal(numbers(own), numbers(own) + 4, numbers(upstream)); };
  return alike(KEPO_Matrix_Sizes) && alike(KEPO_Matrix_Steps) &&
         (!(m_input_access & ACCESS_CPU) || KEPO_Matrix_Has_Ptr(upstream) == 1) &&
         (!(m_input_access & ACCESS_DEVICE) || KEPO_Matrix_Has_Ptr_HW(upstream) == 1);
}

int32_t CInferenceNode::create_intput_matrixs(const std::string &bottom) {
  kepo_matrix_t matrix = nullptr;
  if (find_input(bottom, matrix) != KEPO_GRV_SOK || take_matrix(matrix, m_input_access) != KEPO_GRV_SOK) return -1;
  // The colour space is read here, so it has to be set before creation if it is to affect the
  // picture size.
  const uint32_t color_space = m_map_input_cs[bottom];
  const kepo_grv_reso_t reso = picture_size(matrix, color_space);
  if (bottom == m_bottom_name[0]) m_net_reso = reso;
  if (color_space != GRV_COLORSPACE_NONE) m_input_reso[bottom] = reso;

  const Buffer *const buffer = buffer_of(bottom);
  GRV_CHECK_TEXT(buffer, "0 == s32Ret");
  const kepo_matrix_t upstream = buffer->matrixOf({});
  // The engine is asked to take the upstream matrix only if can_share agrees. If that works, the
  // node adds no entry to the buffer. Otherwise its own matrix is published under its name, as a
  // separate place for the input data.
  if (!can_share(upstream, matrix) || FYN_SetInputMatrix(m_inferEngine, m_input_names[bottom], upstream) < 0) {
    const int32_t s32Ret = m_workspace->set_buffer_matrix(bottom, m_name, matrix);
    GRV_CHECK(s32Ret == KEPO_GRV_SOK);
  }
  // The engine's original matrix is remembered even when the upstream one is shared, so the type
  // and matrix lists of control describe this one.
  m_input_mats[bottom] = matrix;
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::create_attr_matrixs(const std::string &attr_name) {
  kepo_matrix_t matrix = nullptr;
  if (find_input(attr_name, matrix) != KEPO_GRV_SOK) return -1;
  // An attribute goes into the attribute table of the workspace and has no buffer. Unlike bottoms
  // and tops, it does not pass through take_matrix.
  const int32_t s32Ret = m_workspace->set_attr_matrix(attr_name, matrix);
  GRV_CHECK(s32Ret == KEPO_GRV_SOK);
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::create_output_matrixs(const std::string &top) {
  const auto names = m_def.m_map_output_name.find(top);
  if (names == m_def.m_map_output_name.end()) {
    noteUnmappedBlob(m_name, "output", top);
    ALG_LOG_ERR("Can't found blob name! Please check config!\n");
    ALG_LOG_ERR("s32Ret == 0\n");
    return -1;
  }
  // Only the first port name of the list is used for an output.
  const kepo_matrix_t syncMatrix = FYN_GetOutputMatrix(m_inferEngine, names->second[0].c_str());
  if (!syncMatrix) noteMissingPort(m_name, "output", names->second[0]);
  GRV_CHECK(syncMatrix != NULL);
  if (take_matrix(syncMatrix, m_top_access[top]) != KEPO_GRV_SOK) return -1;
  if (describeOutput(top, syncMatrix) != KEPO_GRV_SOK) return -1;
  const int32_t s32Ret = m_workspace->set_buffer_matrix(top, m_name, syncMatrix);
  GRV_CHECK(s32Ret == KEPO_GRV_SOK);
  const auto bufferSize = static_cast<uint32_t>(KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(syncMatrix)));
  // The buffer must be exactly as large as the matrix, so a matrix that covers only part of a
  // larger buffer is refused.
  GRV_CHECK_TEXT(bufferSize == static_cast<uint32_t>(bytesOf(syncMatrix)),
                 "((bufferSize) == (KEPO_Matrix_Size(syncMatrix, 0) * KEPO_Matrix_Stepi(syncMatrix, 0)))");
  m_output_mats[top] = syncMatrix;
  return KEPO_GRV_SOK;
}

void CInferenceNode::read_meminfo() {
  // Tries one pair of queries, for host and device memory. One success is enough, and the side
  // that failed counts as 0. The type of the zeros passed in sets the width of the numbers that
  // the query writes.
  const auto ask = [this](auto get, auto host, auto device) {
    const int host_status = get(m_inferEngine, &host, FYN_MEMORY_HOST);
    const int device_status = get(m_inferEngine, &device, FYN_MEMORY_DEVICE);
    if (host_status != 0 && device_status != 0) return false;
    m_host_mem_size = host;
    m_dev_mem_size = device;
    return true;
  };
  // The 64-bit query comes first and the 32-bit one is the fallback. If both fail, the stored
  // sizes stay unchanged.
  if (ask(FYN_get_meminfo_u64, uint64_t{0}, uint64_t{0}) || ask(FYN_get_meminfo, 0u, 0u)) return;
  ALG_LOG_WARN("FYN_get_meminfo INFERENCE_MEM failed!!!\n");
}

int32_t CInferenceNode::destroy() {
  // These tables hold matrices obtained from the engine, so they are emptied before it goes. The
  // handles are set to null after release, so that a second call, as from the destructor, does not
  // release the same thing twice.
  m_input_mats.clear();
  m_output_mats.clear();
  FYN_DestroyInferEngine(m_inferEngine);
  m_inferEngine = nullptr;
  if (m_stInferCfg.plat_priv) {
    // The engine was given these settings at creation, so their private part is freed only after
    // the engine is gone.
    GRV_CHECK(0 == ZQYRA_SDK_Utils_Mem_FreeCpu(m_hMem, (void *)m_stInferCfg.plat_priv));
    m_stInferCfg.plat_priv = nullptr;
  }
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::run() {
  const int32_t batch = get_bottom_batch();
  // A negative batch is the failure sign of get_bottom_batch; 0 is passed on to the engine.
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  GRV_CHECK_TEXT(FYN_RunInference(m_inferEngine, batch) >= 0, "Run inference Failed.");
  return update_output(batch);
}

int32_t CInferenceNode::update_output(int32_t batch) {
  // The engines of these platforms do not tell how many entries they have written.
  const bool whole_batch = (isOneOf(m_platform_type, {0, 1}) && m_inferName != "zqcnn") ||
                           isOneOf(m_platform_type, {24, 32, 36, 37, 38, 39, 40, 47, 49, 54, 61, 69, 72, 80});
  for (const auto &[top, own] : m_output_mats) {
    kepo_matrix_t published = nullptr;
    int32_t s32Ret = m_workspace->get_buffer_matrix(top, m_name, published);
    GRV_CHECK(s32Ret == 0);
    // For the platforms above, the batch that went in is taken as the batch that came out and set
    // on the published matrix. For the others, the engine's own matrix supplies the count.
    s32Ret = whole_batch ? setActiveBatch(published, batch) : followBatch(own, own);
    GRV_CHECK(s32Ret == 0);
  }
  return KEPO_GRV_SOK;
}

// What param points to depends on the command, and each case casts it without a check, so the
// caller has to match the two. Null is refused for every command, even for those that go on to
// fail.
int32_t CInferenceNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
// Makes one case for each command that returns a table as a list. The macro turns the command into
// text as well, so that the log can name it.
#define ANSWER_LIST(command_name, table, fill) \
  case command_name:                           \
    return answerList(param, #command_name, table, fill)
  switch (command) {
    ANSWER_LIST(GRV_NODE_INFER_GET_INPUTS_NAME_AND_RESO, m_input_reso, asPictureSize);
    ANSWER_LIST(NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE, m_input_mats, asElementType);
    ANSWER_LIST(NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE, m_bottom_data_type, asValue);
    ANSWER_LIST(NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE, m_top_data_type, asValue);
    ANSWER_LIST(NODE_CMD_INFER_GET_INPUT_CS_BY_NAME, m_map_input_cs, asTensorFlag);
    ANSWER_LIST(NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_MARTIX, m_input_mats, asMatrix);
    ANSWER_LIST(NODE_CMD_INFER_GET_TOP_DATA_NAME_AND_MARTIX, m_output_mats, asMatrix);
    case KEPO_GRV_NODE_INFER_GET_NET_RESO:
      return answer(param, m_net_reso);
    case KEPO_GRV_NODE_INFER_GET_INPUT_CS:
      GRV_CHECK(!m_bottom_name.empty());
      return answer(param, zqyraCsToKepoCs(m_map_input_cs[m_bottom_name[0]]));
    case KEPO_GRV_NODE_INFER_SET_INPUT_CS:
      return set_first_input_cs(*static_cast<const uint32_t *>(param));
    case GRV_NODE_SET_INPUT_CS_BY_NAME:
      return set_input_cs_by_name(*static_cast<const infer_name_type_t *>(param));
    case KEPO_GRV_NODE_INFER_GET_CUDA_STREAM:
      ALG_LOG_WARN("unsupport get cuda stream, cmd : 0x%x\n", command);
      return -1;
    case KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH:
      return get_input_depth(static_cast<uint32_t *>(param));
    case KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE:
      return set_input_shapes(*static_cast<const infer_shape_list_t *>(param));
    case NODE_CMD_INFER_SET_INPUT_MATRIX:
      return set_input_matrix(*static_cast<const infer_set_input_matrix_t *>(param));
    case NODE_CMD_INFER_GET_INFER_NAME:
      return answerText(param, GRV_NODE_TEXT_SIZE, m_inferName);
    case NODE_CMD_INFER_GET_INFER_TYPE:
      return answerText(param, GRV_NODE_TEXT_SIZE, m_def.m_infer_type);
    case NODE_CMD_INFER_GET_INFER_VERSION:
      return answerText(param, GRV_NODE_NAME_SIZE, m_def.m_engine_version);
    case NODE_CMD_INFER_GET_WEIGHT_SIZE:
      return answer(param, m_def.m_weight_size);
    case NODE_CMD_INFER_GET_BATCH:
      return answer(param, m_batch_size);
    case KEPO_GRV_NODE_GET_MEMINFO:
      return get_meminfo(param);
    default:
      ALG_LOG_ERR("unsupport cmd : 0x%x\n", command);
      return -1;
  }
#undef ANSWER_LIST
}

int32_t CInferenceNode::set_first_input_cs(uint32_t kepo_cs) {
  GRV_CHECK(!m_bottom_name.empty());
  const uint32_t zqyra_cs = kepoCsToZqyraCs(kepo_cs);
  GRV_CHECK_TEXT(zqyra_cs != GRV_COLORSPACE_NONE, "zqyra_cs != ZQYRA_COLORSPACE_NR");
  // Only the table changes here. The sizes in m_input_reso and m_net_reso were worked out in
  // create_intput_matrixs and are not computed again.
  m_map_input_cs[m_bottom_name[0]] = zqyra_cs;
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::set_input_cs_by_name(const infer_name_type_t &record) {
  const auto kepo_cs = static_cast<uint32_t>(record.value);
  // Accepted are values up to KEPO_YRA_COLORSPACE_NR and those from 100 to 125. A negative value
  // becomes a huge unsigned one, so -1 is refused by the upper limit.
  if ((kepo_cs > KEPO_YRA_COLORSPACE_NR && kepo_cs < 100) || kepo_cs > 125) {
    ALG_LOG_ERR("GRV_NODE_SET_INPUT_CS_BY_NAME failed cs :%d >= %d\n", record.value, KEPO_YRA_COLORSPACE_NR);
    return -1;
  }
  const std::string name(textOf(record.name));
  const auto entry = m_map_input_cs.find(name);
  if (entry == m_map_input_cs.end()) {
    ALG_LOG_ERR("[%s] GRV_NODE_SET_INPUT_CS_BY_NAME failed can't match %s in m_map_input_cs\n", m_name.c_str(),
                name.c_str());
    return -1;
  }
  // In contrast to set_first_input_cs, a result of GRV_COLORSPACE_NONE is stored too; the input
  // then counts as plain tensor data again.
  entry->second = kepoCsToZqyraCs(kepo_cs);
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::get_input_depth(uint32_t *words) const {
  for (const std::string &bottom : m_bottom_name) {
    const auto input = m_input_mats.find(bottom);
    GRV_CHECK_TEXT(input != m_input_mats.end(), "(NULL != (syncMatrix))");
    // The first five-dimensional input decides, and its size at position 2 is the depth. Inputs
    // before it are passed over, but each needs a matrix, so the question fails before create has
    // run.
    if (KEPO_Matrix_Ndims(input->second) == 5) return answer(words, KEPO_Matrix_Size(input->second, 2));
  }
  // Without a five-dimensional input the depth is 1, given as the first of four words.
  constexpr uint32_t flat[] = {1, 0, 0, 0};
  return answer(words, flat);
}

int32_t CInferenceNode::set_input_shapes(const infer_shape_list_t &list) {
  GRV_CHECK_TEXT(list.num != 0, "inference node control KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE failed, pParam->num == 0");
  GRV_CHECK_NOT_NULL(list.shape);
  // The shapes are applied one by one. If the second of three fails, the first stays set in the
  // engine and the third is not tried.
  for (uint32_t i = 0; i < list.num; ++i) {
    const infer_shape_t &shape = list.shape[i];
    GRV_CHECK_NOT_NULL(shape.name);
    const auto name = m_input_names.find(shape.name);
    if (name == m_input_names.end()) {
      ALG_LOG_ERR(
          "inference node control KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE failed, pParam->shape[%d].name:%s is not in the "
          "map\n",
          i, shape.name);
      return -1;
    }
    if (const int ret = FYN_SetInputShape(m_inferEngine, name->second, shape.shape, shape.count)) {
      ALG_LOG_ERR("FYN_SetInputShape failed, ret:0x%0x\n", ret);
      return -1;
    }
  }
  return KEPO_GRV_SOK;
}

int32_t CInferenceNode::set_input_matrix(const infer_set_input_matrix_t &input) {
  const std::string_view blob_name = textOf(input.blob_name);
  // The names come from m_map_input_name, so the port of an attribute can be set here as well as
  // that of a bottom.
  const auto name = m_input_names.find(blob_name);
  if (name == m_input_names.end()) {
    ALG_LOG_ERR(
        "inference node control NODE_CMD_INFER_SET_INPUT_MATRIX failed, pParam->blob_name:%s is not in the map\n",
        std::string(blob_name).c_str());
    return -1;
  }
  // The matrix goes straight to the engine. Neither the workspace nor m_input_mats is changed, so
  // the lists of control go on showing the matrix found at creation.
  if (const int ret = FYN_SetInputMatrix(m_inferEngine, name->second, input.matrix)) {
    ALG_LOG_ERR("FYN_SetInputMatrix failed, ret:0x%0x\n", ret);
    return -1;
  }
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
