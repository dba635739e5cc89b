/*
 * Builds a container as one string: a header, then network blobs and sections on multiples of 64
 * bytes. faultOfModel judges the parts, layOutModel joins them in the clear, and sealModel sums
 * and scrambles the result in place. The header is a view into the string, so it has to be fetched
 * anew whenever the string has grown.
 */
#include "tools/model_writer.h"

#include <rapidjson/document.h>

#include <cstring>
#include <set>
#include <stdexcept>

#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/utils/Utils.h"

namespace KEPO::GRV {

namespace {

uint32_t low(uint64_t value) {
  return static_cast<uint32_t>(value);
}
uint32_t high(uint64_t value) {
  return static_cast<uint32_t>(value >> 32);
}

// Puts a section at the end, on a multiple of 64 bytes, and names it in the header.
void append(std::string &container, uint32_t type, const std::string &content) {
  // Rounds up: 100 bytes become 128, while 128 stay 128.
  container.resize((container.size() + 63) / 64 * 64);
  const uint64_t offset = container.size();
  container += content;
  // Taken after the content is added, since growing may move the string's memory.
  model_header_t &header = headerOf(container);
  if (header.num_sects == MODEL_MAX_SECTS) throw std::length_error("too many sections");
  // The offset is split at bit 31, unlike the descriptor's offsets, which are split at bit 32:
  // 0x80000040 becomes 0x40 and 1.
  header.sect_descs[header.num_sects++] = {type, low(offset & 0x7FFFFFFF), static_cast<int32_t>(content.size()),
                                           low(offset >> 31)};
}

struct Range {
  uint64_t offset;
  uint64_t size;
};

bool holds(const std::string &container, Range range) {
  // The size is tested first so that the subtraction can't wrap, and offset + size, which could
  // overflow, is never formed.
  return range.size <= container.size() && range.offset <= container.size() - range.size;
}

class Sum {
 public:
  Sum() {
    // Static, because the parameters carry only a pointer to it.
    static const kepo_grv_platform_config_t platform{};
    zqyra_alg_utils_create_param_tag param{};
    param.platform_config = &platform;
    ZQYRA_ALG_Utils_Create(&utils_, &param);
  }
  ~Sum() { ZQYRA_ALG_Utils_Destroy(utils_); }
  Sum(const Sum &) = delete;
  Sum &operator=(const Sum &) = delete;

  // A part that is not wholly there is left out: no reader comes that far.
  bool add(const std::string &container, Range part) {
    if (part.size == 0 || !holds(container, part)) return true;
    return ZQYRA_ALG_Utils_CRC32_u64(utils_, container.data() + part.offset, part.size, &value) == 0;
  }

  // Carried from one part to the next, so the order of the parts changes the result.
  uint32_t value = 0;

 private:
  void *utils_ = nullptr;
};

// What the sums cover behind the header, in this order.
std::vector<Range> partsOf(std::string &container) {
  // Has to run before scrambling, as the networks' descriptors lie behind the header and are read
  // here in the clear.
  const model_header_t &header = headerOf(container);
  std::vector<Range> parts;
  // A header changed on purpose may claim more sections than its table holds.
  for (uint32_t i = 0; i < std::min<uint32_t>(header.num_sects, MODEL_MAX_SECTS); ++i) {
    const model_sect_desc_t &section = header.sect_descs[i];
    if (section.type == MODEL_SECT_EXT) continue;
    parts.push_back({section.offset(), static_cast<uint64_t>(section.size)});
    model_cnn_desc_t network;
    if (section.type != MODEL_SECT_CNN || !holds(container, {section.offset(), sizeof network})) continue;
    // Copied out, since nothing ensures that the section's offset suits the struct's alignment.
    memcpy(&network, container.data() + section.offset(), sizeof network);
    // The blob is summed after its descriptor, although layOutModel puts it in front.
    parts.push_back({network.dataOffset(), network.dataSize()});
  }
  return parts;
}

bool sumUp(const std::string &container, const std::vector<Range> &parts, uint32_t &value) {
  Sum sum;
  bool summed = sum.add(container, {0, sizeof(model_header_t)});
  for (const Range &part : parts) summed = summed && sum.add(container, part);
  value = sum.value;
  return summed;
}

}  // namespace

model_header_t &headerOf(std::string &container) {
  // The string must already hold a whole header.
  return *reinterpret_cast<model_header_t *>(container.data());
}

std::string faultOfModel(const std::vector<ModelNetwork> &networks, const std::string &version,
                         const std::string &net_config) {
  // Each text that is present takes one section: with versions but no nodes, the room is one less
  // than the maximum.
  const size_t room = MODEL_MAX_SECTS - !version.empty() - !net_config.empty();
  if (networks.size() > room) return "there is room for " + std::to_string(room) + " networks";
  std::set<std::string> names;
  for (const auto &[name, blob] : networks) {
    // A name as long as the field would leave no place for the closing zero.
    if (name.size() >= sizeof(model_cnn_desc_t::name)) return "the name " + name + " has more than 31 characters";
    if (!names.insert(name).second) return "two networks are named " + name;
    if (blob.empty()) return "the network " + name + " is empty";
  }
  json::Document json;
  if (!version.empty() && parseJson(version.data(), version.size(), json) != 0) return "the versions are no JSON";
  if (!net_config.empty() && (parseJson(net_config.data(), net_config.size(), json) != 0 || !json.IsArray())) {
    return "the nodes are no JSON array";
  }
  return {};
}

std::string layOutModel(const std::vector<ModelNetwork> &networks, const std::string &version,
                        const std::string &net_config) {
  // Zeroed, so the count of sections starts at 0 and append can raise it.
  std::string container(sizeof(model_header_t), 0);
  headerOf(container).magic = MODEL_MAGIC;
  headerOf(container).version = MODEL_VERSION_MAJOR << 16 | MODEL_VERSION_MINOR << 8;
  headerOf(container).header_size = sizeof(model_header_t);
  for (const ModelNetwork &network : networks) {
    model_cnn_desc_t descriptor{};
    strncpy(descriptor.name, network.name.c_str(), sizeof descriptor.name - 1);
    container.resize((container.size() + 63) / 64 * 64);
    // Taken after the padding and before the blob is added, when the size is just where the blob
    // will start.
    descriptor.data_offset_lo = low(container.size());
    descriptor.data_offset_hi = high(container.size());
    descriptor.data_size_lo = low(network.blob.size());
    descriptor.data_size_hi = high(network.blob.size());
    container += network.blob;
    append(container, MODEL_SECT_CNN, std::string(reinterpret_cast<const char *>(&descriptor), sizeof descriptor));
  }
  // The closing zero counts in the section's size.
  if (!version.empty()) append(container, MODEL_SECT_VERSION, version + '\0');
  if (!net_config.empty()) append(container, MODEL_SECT_NET_CONFIG, net_config + '\0');
  // Comes last, so that the total covers the sections just added.
  headerOf(container).total_size_lo = low(container.size());
  headerOf(container).total_size_hi = high(container.size());
  return container;
}

bool sealModel(std::string &container, const std::string &key) {
  // A key that is incomplete leaves the container as it was.
  const ModelKey model_key(key.c_str());
  if (!model_key.complete()) return false;
  const std::vector<Range> parts = partsOf(container);
  uint32_t crc_or = 0;
  uint32_t crc_en = 0;
  // Both sums cover the header, so these fields must be zero until the second sum is done.
  headerOf(container).crc_or = headerOf(container).crc_en = 0;
  if (!sumUp(container, parts, crc_or)) return false;
  constexpr size_t body = sizeof(model_header_t);
  // Works in place on all behind the header, which stays in the clear. The last argument is where
  // those bytes begin in the container.
  model_key.grv_model_decrypt(container.data() + body, container.size() - body, body);
  // The same ranges again, now over scrambled bytes: crc_or is the sum before scrambling, crc_en
  // the one after.
  if (!sumUp(container, parts, crc_en)) return false;
  headerOf(container).crc_or = crc_or;
  headerOf(container).crc_en = crc_en;
  return true;
}

}  // namespace KEPO::GRV
