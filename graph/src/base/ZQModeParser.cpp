/*
 * Loads a model container into memory and makes node definitions of its JSON. create reads the
 * header and then section by section through a Loader, which descrambles each part and keeps two
 * running checksums; they are compared at the end, and a failure drops what was loaded. parse
 * comes after a successful create: it works on the stored texts, takes in the versions first and
 * then appends a definition for each node to the caller's list. The networks stay in blocks of
 * their own, which inference definitions are given by name, address and size.
 */
#include "graph/src/utils/log.h"

#include "graph/src/base/ZQModeParser.h"

#include <rapidjson/document.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/utils/Env.h"
#include "graph/src/utils/File.h"
#include "platform/novatek/network_records.h"
#include "sdk/core/load_fault.h"
#include "sdk/core/memory/utils_mem.h"

namespace KEPO::GRV {

namespace {

using ull = unsigned long long;

// One that is too large must not come out as a small one.
int versionNumber(const std::string &text) {
  // A plain cast would make 1 of "4294967297"; this gives 2147483647. Text without leading digits
  // gives 0.
  return static_cast<int>(std::clamp<long long>(strtoll(text.c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
}

// Follows the line that tells what makes no sense. A sound container that is descrambled with a wrong key makes none.
int32_t doubtKey() {
  constexpr char kDoubt[] = "the key may be wrong, or the model file is damaged";
  ALG_LOG_ERR("%s\n", kDoubt);
  yra::noteLoadFault("%s", kDoubt);
  return -1;
}

int32_t notRead(uint64_t offset, uint64_t size) {
  ALG_LOG_ERR("read file 0x%llx bytes from offset(0x%llx) failed\n", ull{size}, ull{offset});
  return -1;
}

}  // namespace

// Puts a head in front of the network and returns the address behind it. free_mem_cnn steps back
// by one head to learn what to free, so only addresses from here may go there.
CnnBlob alloc_mem_cnn(zqyra_utils_mem_hndl_s *memory, uint64_t length) {
  const uint64_t size = length + sizeof(grv_mem_extend_head_s);
  zqyra_utils_mem_blk_s block{};
  block.size = static_cast<int32_t>(size);
  block.align = 64;
  block.platformKind = 1;
  block.memType = ZQYRA_SDK_MEMORY_TYPE_HW_HOST;
  strcpy(block.name, "grv_cnn");
  // The tests stand before the call, so the size that was cut down above is not used for an
  // allocation. The length is tested by itself too, because adding the head could wrap a huge one
  // round to a small size.
  if (length > INT32_MAX || size > INT32_MAX || ZQYRA_SDK_Utils_Mem_Alloc(memory, &block) < 0) {
    ALG_LOG_ERR("alloc mem(size:%d) for cnn is failed\n", static_cast<int32_t>(size));
    // Empty, so the caller's test for a blob fails.
    return CnnBlob(nullptr, {memory});
  }
  auto *const head = static_cast<grv_mem_extend_head_s *>(block.virt);
  // The block's own addresses are kept, as the caller gets neither of them.
  head->virt = reinterpret_cast<uint64_t>(block.virt);
  head->phys = block.phys;
  head->guard = GRV_MEM_EXTEND_GUARD;
  return CnnBlob(reinterpret_cast<uint8_t *>(head + 1), {memory});
}

int32_t free_mem_cnn(zqyra_utils_mem_hndl_s *memory, uint8_t *data) {
  GRV_CHECK_TEXT(data, "free cnn addr is NULL");
  const auto *const head = reinterpret_cast<grv_mem_extend_head_s *>(data) - 1;
  // Tested before the addresses in the head are used: if something has written over the head, they
  // can't be relied on.
  GRV_CHECK_TEXT(head->guard == GRV_MEM_EXTEND_GUARD, "free cnn addr is polluted");
  return ZQYRA_SDK_Utils_Mem_FreeExt(memory, reinterpret_cast<void *>(head->virt), head->phys,
                                     ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
}

// "1.48.3" and "1.0.0" pass. "1.49.0" is too new, "2.0.0" has another major, and "1.48" lacks a
// part. The patch number has to be there but isn't compared.
int32_t check_cfg_version(const std::string &version) {
  constexpr int kMajor = 1;
  constexpr int kMinor = 48;
  const std::vector<std::string> parts = splitFields(version, '.');
  if (parts.size() < 3) {
    ALG_LOG_ERR("cfg version format error. must major.minor.patch \n");
    return -1;
  }
  const int major = versionNumber(parts[0]);
  const int minor = versionNumber(parts[1]);
  if (major != kMajor) {
    ALG_LOG_ERR("Error: cfg major not match. in model cfg major : %d, in grv major : %d\n", major, kMajor);
    return -1;
  }
  if (minor > kMinor) {
    ALG_LOG_ERR("Error: cfg minor version is too high. in model cfg minor: %d, in grv minor: %d\n", minor, kMinor);
    return -1;
  }
  return 0;
}

// Reads the parts of a container one after the other, descrambles them and sums them up.
class ZQModelParser::Loader {
 public:
  explicit Loader(const char *key) : key_(key) {}
  ~Loader() {
    // Still null when open failed before it was created.
    if (utils_) ZQYRA_ALG_Utils_Destroy(utils_);
  }
  Loader(const Loader &) = delete;
  Loader &operator=(const Loader &) = delete;

  int32_t open(const char *model_file, const void *mem, uint64_t len);
  int32_t readHeader();
  // Before memory is taken for a part. Parts may overlap, but together they are no longer than the file.
  int32_t admitPart(uint64_t offset, uint64_t size);
  int32_t readPart(uint64_t offset, uint64_t size, void *buffer);
  // Makes sense only after the last part, since both sums grow with each one.
  int32_t checkSums() const { return crc_or_ == header.crc_or && crc_en_ == header.crc_en ? 0 : refuse(); }

  ModelSource source;
  // Without a value until readHeader has run.
  model_header_t header;
  zqyra_utils_mem_hndl_s *memory = nullptr;

 private:
  // The crc goes in as the sum so far and comes out with the data added, so a long part can be
  // summed in blocks.
  int32_t sumUp(const void *data, uint64_t size, uint32_t &crc) const {
    if (ZQYRA_ALG_Utils_CRC32_u64(utils_, data, size, &crc) == 0) return 0;
    ALG_LOG_ERR("grv_crc32_calc_sec  iSize(%llu) failed\n", ull{size});
    return -1;
  }
  int32_t refuse() const;

  const ModelKey key_;
  void *utils_ = nullptr;
  uint32_t crc_en_ = 0;
  uint32_t crc_or_ = 0;
  // The header and the parts admitted so far, in bytes.
  uint64_t length_ = 0;
};

// The checksum tool needs the memory handle, so the handle comes first. The destructor cleans up
// after a failure at any later step.
int32_t ZQModelParser::Loader::open(const char *model_file, const void *mem, uint64_t len) {
  if (const int32_t status = ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&memory)) {
    ALG_LOG_ERR("get global memory handle failed\n");
    return status;
  }
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  zqyra_alg_utils_create_param_tag param{};
  param.platform_config = &platform;
  param.name = "tmp_crc";
  param.mem_handle = memory;
  if (ZQYRA_ALG_Utils_Create(&utils_, &param) < 0) {
    ALG_LOG_ERR("ALG_Utils_Create failed.\n");
    return -1;
  }
  // A file name takes precedence; mem and len count only without one.
  if (!model_file) {
    source.openMemory(mem, len);
  } else if (const int32_t status = source.openFile(model_file); status != 0 || source.size() == 0) {
    if (status == 0) ALG_LOG_ERR("file size is illegal\n");
    ALG_LOG_ERR("open model file(%s) fail\n", model_file);
    yra::noteLoadFault("the model file %s cannot be opened", model_file);
    return -1;
  }
  // Tested after the source, so that a file that can't be opened is reported as such even when the
  // key is too short as well.
  if (!key_.complete()) {
    ALG_LOG_ERR("the key is shorter than %d bytes\n", static_cast<int>(kModelKeySize));
    yra::noteLoadFault("the key is shorter than %d bytes", static_cast<int>(kModelKeySize));
    return -1;
  }
  return 0;
}

int32_t ZQModelParser::Loader::readHeader() {
  if (source.readFileSize(0, sizeof header, &header) != 0) {
    ALG_LOG_ERR("read head failed\n");
    return -1;
  }
  if (check_model_header(header) != 0) return -1;
  if (header.totalSize() > source.size()) {
    ALG_LOG_ERR("model total size:0x%llx is over than file size(%llu)\n", ull{header.totalSize()}, ull{source.size()});
    return -1;
  }
  // The sums were formed with both of their fields at 0, which is done on a copy because checkSums
  // still needs the values in header.
  model_header_t summed = header;
  summed.crc_en = 0;
  summed.crc_or = 0;
  if (sumUp(&summed, sizeof summed, crc_en_) != 0) return -1;
  // The header itself is not scrambled, so both sums start out the same and part only with the
  // first section.
  crc_or_ = crc_en_;
  length_ = sizeof header;
  if (header.encrypt_type == 0) return 0;
  ALG_LOG_ERR("only support encrypt mode: common type\n");
  return -1;
}

int32_t ZQModelParser::Loader::admitPart(uint64_t offset, uint64_t size) {
  // Also bounds the size by that of the file. The length so far is within it as well, so the sum
  // below can't wrap.
  if (source.checkRange(offset, size) != 0) return notRead(offset, size);
  length_ += size;
  // In a file of 10000 bytes, the header's 1792, a descriptor of 2048 and a network of 6000 make
  // 9840. A further part of 200 is refused, even if its own range lies within the file.
  return length_ <= source.size() ? 0 : refuse();
}

int32_t ZQModelParser::Loader::readPart(uint64_t offset, uint64_t size, void *buffer) {
  constexpr uint64_t kBlock = 128 * 1024;  // still in the cache when it is summed up again
  // 300000 bytes go as two blocks of 131072 and one of 37856.
  for (uint64_t done = 0; done < size; done += kBlock) {
    uint8_t *const block = static_cast<uint8_t *>(buffer) + done;
    const uint64_t count = std::min(kBlock, size - done);
    if (source.readFileSize(offset + done, count, block) != 0) return notRead(offset, size);
    // This sum is of the bytes as they stand in the file, so it has to come before they are
    // descrambled in place; the other one comes after.
    if (sumUp(block, count, crc_en_) != 0) return -1;
    key_.grv_model_decrypt(block, count, offset + done);
    if (sumUp(block, count, crc_or_) != 0) return -1;
  }
  return 0;
}

// Serves both a wrong checksum and parts that are too long together. In the second case the sums
// that it logs cover only the parts read until then.
int32_t ZQModelParser::Loader::refuse() const {
  ALG_LOG_ERR("Error: model Crc32_or check fail. crc_or: %x, now: %x, crc_en: %x, now: %x, modelLen:%lld, now:%lld\n",
              header.crc_or, crc_or_, header.crc_en, crc_en_, static_cast<long long>(source.size()),
              static_cast<long long>(length_));
  ALG_LOG_ERR("model total size:0x%llx\n", ull{header.totalSize()});
  return doubtKey();
}

ZQModelParser::ZQModelParser() = default;
ZQModelParser::~ZQModelParser() = default;

int32_t ZQModelParser::create(const char *model_file, const void *mem, uint64_t len, const char *key) {
  // Kept, because parse answers with it when the load has failed.
  m_status = load(model_file, mem, len, key);
  if (m_status != 0) destroy();
  return m_status;
}

int32_t ZQModelParser::destroy() {
  m_version_sections.clear();
  m_net_config_sections.clear();
  // m_cnn_sections holds bare addresses into these blocks, so neither list is kept without the
  // other here. What parse has filled stays.
  m_networks.clear();
  m_cnn_sections.clear();
  return 0;
}

int32_t ZQModelParser::releaseCnn() {
  if (m_networks.empty()) ALG_LOG_WARN("GRV Model parser already have been released\n");
  // Empties only the list of names, addresses and sizes. The blocks belong to m_networks and are
  // not freed here. Without networks there is a warning, but the answer is still 0.
  m_cnn_sections.clear();
  return 0;
}

int32_t ZQModelParser::load(const char *model_file, const void *mem, uint64_t len, const char *key) {
  // Lives as long as the load, so the key is wiped and the checksum tool destroyed on each way
  // out.
  Loader loader(key);
  if (const int32_t status = loader.open(model_file, mem, len)) return status;
  if (loader.readHeader() != 0) {
    yra::noteLoadFault("%s is damaged, no model file, or made for another version",
                       model_file ? model_file : "the model");
    return -1;
  }
  m_file_length = loader.source.size();
  // The order of the descriptors is part of the checksum: each section is summed in turn, and a
  // network directly after its own descriptor. Reading them in another order would give other
  // sums.
  for (uint32_t i = 0; i < loader.header.num_sects; ++i) {
    if (loadSection(loader, loader.header.sect_descs[i]) != 0) return -1;
  }
  // Until here nothing has been confirmed by a checksum, which is why offsets and sizes are tested
  // as they come.
  return loader.checkSums();
}

int32_t ZQModelParser::loadSection(Loader &loader, const model_sect_desc_t &section) {
  // At least 1, as check_model_header has made sure.
  const auto size = static_cast<uint32_t>(section.size);
  // Left out before admitPart, so such a section counts neither for the length nor for the sums.
  if (section.type == MODEL_SECT_EXT) {
    ALG_LOG_INFO("have ext message\n");
    return 0;
  }
  if (loader.admitPart(section.offset(), size) != 0) return -1;
  switch (section.type) {
    case MODEL_SECT_CNN: {
      model_cnn_desc_t descriptor;
      // The part is read straight into the descriptor on the stack, so its size has to match
      // exactly.
      if (size != sizeof descriptor) {
        ALG_LOG_ERR("Cnn Sect size error\n");
        return -1;
      }
      if (loader.readPart(section.offset(), size, &descriptor) != 0) return -1;
      // readPart has descrambled the descriptor in place, so its offsets and name can be used now.
      return loadNetwork(loader, descriptor);
    }
    case MODEL_SECT_VERSION:
    case MODEL_SECT_NET_CONFIG: {
      Text text{yra::heapArray<char>(size), size};
      if (!text.text) {
        ALG_LOG_ERR("alloc bytes(%llu) failed\n", ull{size});
        return notRead(section.offset(), size);
      }
      if (loader.readPart(section.offset(), size, text.text.get()) != 0) return -1;
      auto &sections = section.type == MODEL_SECT_VERSION ? m_version_sections : m_net_config_sections;
      sections.push_back(std::move(text));
      return 0;
    }
    // Unlike MODEL_SECT_EXT, an unknown kind makes the whole load fail.
    default:
      ALG_LOG_WARN("moder parser not support this SectType data: %d\n", section.type);
      return -1;
  }
}

int32_t ZQModelParser::loadNetwork(Loader &loader, const model_cnn_desc_t &descriptor) {
  const uint64_t offset = descriptor.dataOffset();
  const uint64_t size = descriptor.dataSize();
  // Asked before admitPart, although that tests the range again: a descriptor descrambled with a
  // wrong key holds nonsense, and this way the message points to the key.
  if (size == 0 || !loader.source.holds(offset, size)) {
    ALG_LOG_ERR(
        "cnn_data_size is invalid: %llu, or cnn_data_offset(%llu) + cnn_data_size(%llu) exceeds file size(%llu)\n",
        ull{size}, ull{offset}, ull{size}, ull{loader.source.size()});
    return doubtKey();
  }
  if (loader.admitPart(offset, size) != 0) return -1;
  CnnBlob blob = alloc_mem_cnn(loader.memory, size);
  if (!blob) return notRead(offset, size);
  if (loader.readPart(offset, size, blob.get()) != 0) return -1;
  // A name that fills all 32 bytes has no terminator; strnlen stops at the end of the field.
  const std::string name(descriptor.name, strnlen(descriptor.name, sizeof descriptor.name));
  // The address is taken before the blob is moved. It stays valid afterwards, as moving the owner,
  // or growing m_networks, doesn't move the block.
  m_cnn_sections.push_back({name, blob.get(), size});
  m_networks.push_back(std::move(blob));
  return 0;
}

int32_t ZQModelParser::parse(NodeDefs &node_defs, const RegisterMap &registered) {
  if (m_status != 0) {
    ALG_LOG_ERR("load model fail : %d\n", m_status);
    return m_status;
  }
  if (get_env_int("ZQGRV_ENV") != 0) {
    const std::string line(69, '#');
    printf("\n\n\n%s\n", line.c_str());
    print_all_env();
    printf("%s\n\n\n", line.c_str());
  }
  // A dump that was asked for and can't be written makes the parse fail.
  if (get_env_graph_dump_model_switch() > 0 && dumpSections() != 0) return -1;
  // The versions have to come before the nodes, because inference definitions are given
  // m_engine_versions, which is filled here.
  for (const Text &section : m_version_sections) {
    if (parseVersion(section) != 0) return -1;
  }
  for (const Text &section : m_net_config_sections) {
    // Each document has an allocation of its own, so its nodes stay where they are when the vector
    // grows for the next section.
    m_net_configs.push_back(std::make_unique<json::Document>());
    json::Document &nodes = *m_net_configs.back();
    const int error = parseJson(section.text.get(), section.size, nodes);
    // Besides broken JSON this refuses any that is not a list, since the loop below needs Size()
    // and an index.
    if (error != 0 || !nodes.IsArray()) {
      ALG_LOG_ERR("in Model Config.json Parser error :%d, size:%lld\n", error, static_cast<long long>(section.size));
      return -1;
    }
    // The number in the messages starts again at 0 with each section.
    for (rapidjson::SizeType i = 0; i < nodes.Size(); ++i) {
      if (parseNode(nodes[i], static_cast<int32_t>(i), node_defs, registered) != 0) return -1;
    }
  }
  return 0;
}

int32_t ZQModelParser::dumpSections() const {
  const std::string folder = get_env_dump_path() + "/";
  const auto writeTexts = [&](const char *name, const std::vector<Text> &sections) {
    return std::all_of(sections.begin(), sections.end(), [&](const Text &section) {
      // The last byte of a section is left out. No section is empty, so the difference can't wrap.
      return writeFile(folder + name, section.text.get(), section.size - 1) == 0;
    });
  };
  const auto writeNetwork = [&](const CnnSection &network) {
    // The size is part of the name: a network of 4096 bytes ends in "_4096.bin", which keeps
    // networks of equal name but different size apart.
    const std::string name = "model_" + fileNamePart(network.name) + "_" + std::to_string(network.size) + ".bin";
    return writeFile(folder + name, network.data, network.size) == 0;
  };
  GRV_CHECK_TEXT(writeTexts("model_version.json", m_version_sections), "open file fail");
  if (writeTexts("net_config.json", m_net_config_sections) &&
      std::all_of(m_cnn_sections.begin(), m_cnn_sections.end(), writeNetwork)) {
    return 0;
  }
  printf("open file fail\n");
  return -1;
}

int32_t ZQModelParser::parseVersion(const Text &section) {
  json::Document version;
  if (const int error = parseJson(section.text.get(), section.size, version)) {
    ALG_LOG_ERR("in Model Version.json Parser error : %d\n", error);
    return -1;
  }
  // A missing version is logged and let pass; only one that is there and doesn't fit makes the
  // parse fail.
  if (UtilsFunc().get_value(version, "version_cfg_file", m_cfg_version) != KEPO_GRV_SOK) {
    ALG_LOG_ERR("Warror: Have no 'version_cfg_file' key \n");
  } else if (check_cfg_version(m_cfg_version) != 0) {
    ALG_LOG_ERR("Cfg Version check fail\n");
    yra::noteLoadFault("the versions: this library can't read \"version_cfg_file\" %s", m_cfg_version.c_str());
    return -1;
  }
  // The engines' versions may be missing too. If they are there, they have to be well formed.
  if (!UtilsFunc().has_member(version, "version_engines")) {
    ALG_LOG_ERR("Warror: Have no 'version_engines' key \n");
    return 0;
  }
  return parseEngineVersions(version["version_engines"]);
}

int32_t ZQModelParser::parseEngineVersions(const json::Value &engines) {
  bool good = engines.IsArray();
  for (rapidjson::SizeType i = 0; good && i < engines.Size(); ++i) {
    // What isn't a string becomes an empty text, which can't have two parts and so fails like
    // "npu" or "a:b:c". "npu:1.0.0" is stored as "1.0.0" under "npu".
    const std::vector<std::string> parts = splitFields(engines[i].IsString() ? engines[i].GetString() : "", ':');
    good = parts.size() == 2;
    // A later entry for the same engine replaces the earlier one. An empty list is accepted and
    // adds nothing.
    if (good) m_engine_versions[parts[0]] = parts[1];
  }
  if (good) return 0;
  ALG_LOG_ERR("Warror: 'version_engines' value error, have no version \n");
  yra::noteLoadFault("the versions: \"version_engines\" needs texts such as \"npu:1.0.0\"");
  return -1;
}

int32_t ZQModelParser::parseNode(const json::Value &node, int32_t id, NodeDefs &node_defs,
                                 const RegisterMap &registered) {
  std::string type;
  const bool typed = UtilsFunc().get_value(node, "type", type) == KEPO_GRV_SOK;
  ALG_LOG_INFO("IN ModeParser parse: %s \n", type.c_str());
  if (!typed) {
    ALG_LOG_ERR("in Model Config.json have no type, node id:%d\n", id);
    yra::noteLoadFault("node %d of the description has no \"type\"", id);
    return -1;
  }
  std::unique_ptr<INodeDef> node_def = CreatNodeDef(type, node, registered);
  // Null stands for a type that CreatNodeDef doesn't know, which has been noted there.
  if (!node_def) {
    ALG_LOG_ERR("creat NodeDef fail");
    return -1;
  }
  // The object exists even if its constructor met an error, so the code has to be asked for
  // separately.
  if (node_def->m_error_code < 0) {
    ALG_LOG_ERR("creat NodeDef fail m_error_code:%d", node_def->m_error_code);
    if (node_def->m_name.empty()) yra::noteLoadFault("node %d of the description has no \"name\"", id);
    return -1;
  }
  m_node_names.push_back(node_def->m_name);
  // The address is taken before the definition moves into the caller's list. It is only borrowed,
  // and valid as long as the caller keeps the definition.
  m_node_map.emplace(node_def->m_name, node_def.get());
  node_defs.push_back(std::move(node_def));
  return 0;
}

namespace {

// For definitions that need nothing but their node. The inference and registered ones take more
// and are built directly in the switch.
template <class Definition>
std::unique_ptr<INodeDef> make(const json::Value &node) {
  return std::make_unique<Definition>(node);
}

}  // namespace

std::unique_ptr<INodeDef> ZQModelParser::CreatNodeDef(const std::string &type, const json::Value &node,
                                                      const RegisterMap &registered) const {
  switch (findNodeType(type)) {
    case NodeTypeToolConfig:
      return make<CCnnProfileNodeDef>(node);
    case NodeTypePreproc:
      return make<CPreprocNodeDef>(node);
    case NodeTypeInference:
      // Besides the node it gets the loaded networks and the engines' versions, so both have to be
      // filled by now.
      return std::make_unique<CInferenceNodeDef>(node, m_cnn_sections, m_engine_versions);
    case NodeTypeYolo:
      return make<CYoloPostNodeDef>(node);
    case NodeTypeResize:
      return make<CResizeNodeDef>(node);
    case NodeTypeConvert:
      return make<CConvertNodeDef>(node);
    case NodeTypeNorm:
      return make<CNormNodeDef>(node);
    case NodeTypeMean:
      return make<CMeanNodeDef>(node);
    case NodeTypeConstants:
      return make<CConstantsNodeDef>(node);
    case NodeTypeSplit:
      return make<CSplitNodeDef>(node);
    case NodeTypePermute:
      return make<CPermuteNodeDef>(node);
    case NodeTypeFlatten:
      return make<CFlattenNodeDef>(node);
    case NodeTypeSTN:
      return make<CSTNNodeDef>(node);
    case NodeTypeResultTransform:
      return make<CResultTransformNodeDef>(node);
    case NodeTypeCustom:
      return make<CCustomNodeDef>(node);
    case NodeTypeTranspose:
      return make<CTransposeNodeDef>(node);
    case NodeTypeVLFusionHead:
      return make<CVLFusionHeadNodeDef>(node);
    case NodeTypeDetr:
      return make<CDetrNodeDef>(node);
    // These five kinds share one definition class, which gets the caller's registered entries
    // along with the node.
    case NodeTypeTopN:
    case NodeTypeRegister:
    case NodeTypeProposal:
    case NodeTypeROIAlign:
    case NodeTypeAlgutils:
      return std::make_unique<CRegisterNodeDef>(node, registered);
    default:
      ALG_LOG_ERR("this nodetype %s is no support now\n", type.c_str());
      yra::noteLoadFault("no node can have the \"type\" \"%s\"", type.c_str());
      return nullptr;
  }
}

}  // namespace KEPO::GRV
