/*
 * Builds a pipeline from a JSON file by attaching the listed algorithms to the caller's container
 * in file order. The path comes from the caller or the environment, and the first pipeline of the
 * wanted name that gets at least one algorithm attached ends the search. Each entry is resolved to
 * an id, read into an Entry, completed by the caller's InitAlgFunc and attached; only then are the
 * mask, settings and instance tables updated. An entry without a usable algorithm is passed over,
 * while a bad value or a failed attachment fails the whole call.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/pipeline_cfg.h"

#include <algorithm>
#include <optional>

#include "sdk/core/env.h"
#include "sdk/core/module.h"
#include "sdk/pipeline/json_members.h"

using namespace yra::pipeline;
using yra::Json;

namespace {

using CreateInfo = zqyra_sdk_pipeline_create_info_s;

// A frame has at least its picture in two forms. Results that do not fit beside them would keep an algorithm from ever
// running.
constexpr uint32_t kMostResults = ZQYRA_SDK_METABUF_MAX_DATA - 2;

// The values of "instMode". 0 and 2 are treated alike; a number other than these three writes no
// instance record.
enum : int32_t { kWholeInstance = 0, kPartialInstance = 1, kOtherWholeInstance = 2 };

// An element of "alg".
struct Entry {
  zqyra_sdk_alg_attach_s attach{0, 0, 0, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}};
  uint32_t resCount = 0;
  const char *prevAlgName = "";
  uint32_t skipFrames = 0;
  uint32_t skipFramesBegin = 0;
  int32_t instMode = kWholeInstance;
  uint32_t maxObjNum = 0;
  const char *partModelPath = "";
  // Empty when the file is silent, so that the table's row keeps its own value. The three types
  // below start as -1 instead, and that is written.
  std::optional<uint32_t> funcType, subFuncType, localFeat;
  int32_t imageType = -1;
  int32_t sceneType = -1;
  int32_t subSceneType = -1;
  std::vector<zqyra_sdk_alg_device_s> devices;
};

void readDevices(JsonMembers &members, std::vector<zqyra_sdk_alg_device_s> &devices) {
  for (const Json &pair : members.array("hardwareDevice")) {
    const std::vector<Json> &items = pair.items();
    // Each element must be a pair of int32, such as [0, 3]. The first bad one ends the reading,
    // and its key makes the entry fail. Negative numbers pass and wrap in the cast: -1 becomes
    // 4294967295.
    const bool good = pair.isArray() && items.size() == 2 && items[0].int32() && items[1].int32();
    if (!members.check("hardwareDevice", good)) return;
    devices.push_back({1, static_cast<uint32_t>(*items[0].int32()), static_cast<uint32_t>(*items[1].int32())});
  }
}

// Null, or the key of a value that is of no use.
const char *readEntry(const Json &object, Entry &entry) {
  JsonMembers members(object);
  // An entry without an integer "noAttach" is refused here, although algorithmOf takes a missing
  // one as 0 and lets it through.
  members.check("noAttach", object["noAttach"].int64().has_value());
  members.read("resCount", entry.resCount, 0, ZQYRA_SDK_METABUF_MAX_DATA);
  members.readText("prevAlgName", entry.prevAlgName);
  members.read("linkmode", entry.attach.linkmode, ZQYRA_SDK_LINKMODE_SINGLE, ZQYRA_SDK_LINKMODE_PARALLEL);
  members.read("runmode", entry.attach.runmode, 0);
  members.read("batchSize", entry.attach.batchSize, 0);
  members.read("minSize", entry.attach.minSize, 0);
  members.read("cpuId", entry.attach.cpuId, -1, ZQYRA_SDK_ANY_CPU);
  members.read("skipFrames", entry.skipFrames);
  members.read("skipFramesBegin", entry.skipFramesBegin);
  members.read("instMode", entry.instMode);
  members.read("maxObjNum", entry.maxObjNum);
  members.readText("partModelPath", entry.partModelPath, sizeof(zqyra_sdk_alg_cap_s::partModelPath) - 1);
  members.read("funcType", entry.funcType);
  members.read("subFuncType", entry.subFuncType);
  members.read("localFeat", entry.localFeat);
  members.read("imageType", entry.imageType);
  members.read("sceneType", entry.sceneType);
  members.read("subSceneType", entry.subSceneType);
  readDevices(members, entry.devices);
  return members.badKey();
}

void writeCapability(zqyra_sdk_alg_cap_s &record, const Entry &entry, uint32_t depth) {
  record.skipFrames = entry.skipFrames;
  record.skipFramesBegin = entry.skipFramesBegin;
  if (entry.partModelPath[0]) yra::copyName(record.partModelPath, entry.partModelPath);
  record.maxObjNum = entry.maxObjNum;
  record.algDepth = depth;
}

void addPartialInstance(zqyra_sdk_part_algs_s &table, uint32_t algId, const Entry &entry, uint32_t depth) {
  // This refusal and the next only warn, so the algorithm stays attached but gets no row here.
  if (entry.attach.runmode != 0) {
    LOG_WARN("Alg id(%d) runMode(%d), can't support PART instMode.\n", algId, entry.attach.runmode);
    return;
  }
  if (table.count == ZQYRA_SDK_PIPELINE_TABLE_ROWS) {
    LOG_WARN("Alg id(%d): no room for more than %d entries with \"instMode\" 1.\n", algId, table.count);
    return;
  }
  // Rows fill in file order and an algorithm listed twice gets two, so a row's position says
  // nothing about its algId, unlike in algCaps.
  zqyra_sdk_part_alg_s &record = table.records[table.count++];
  record.algId = algId;
  record.skipFrames = entry.skipFrames;
  record.skipFramesBegin = entry.skipFramesBegin;
  record.funcType = entry.funcType.value_or(record.funcType);
  record.subFuncType = entry.subFuncType.value_or(record.subFuncType);
  record.batchSize = entry.attach.batchSize;
  record.imageType = entry.imageType;
  if (entry.partModelPath[0]) yra::copyName(record.partModelPath, entry.partModelPath);
  record.localFeat = entry.localFeat.value_or(record.localFeat);
  record.sceneType = entry.sceneType;
  record.subSceneType = entry.subSceneType;
  record.algDepth = depth;
  for (const zqyra_sdk_alg_device_s &device : entry.devices) {
    if (record.deviceNum >= std::size(record.devices)) {
      LOG_WARN("Alg id(%d): no room for more than %d of \"hardwareDevice\".\n", algId, record.deviceNum);
      return;
    }
    record.devices[record.deviceNum++] = device;
  }
}

// Attaches the entries of one pipeline.
class PipelineReader {
 public:
  PipelineReader(const CreateInfo &info, int position) : info_(info), position_(position) {}

  // How many were attached, or -1.
  int attachAll(const std::vector<Json> &entries) {
    // An empty optional is unequal to any value, so an entry without a linkmode counts as not
    // parallel.
    const auto opensLink = [](const Json &entry) { return entry["linkmode"].int64() != ZQYRA_SDK_LINKMODE_PARALLEL; };
    // The first entry counts whatever its linkmode. The modes single, single, parallel, single
    // give 1 + 2 = 3, and attach() then hands out the depths 3, 2, 2, 1.
    if (!entries.empty()) depth_ = 1 + std::count_if(entries.begin() + 1, entries.end(), opensLink);
    int attached = 0;
    for (index_ = 0; index_ < static_cast<int>(entries.size()); ++index_) {
      const Json &object = entries[index_];
      const uint32_t algId = algorithmOf(object);
      // Comes before readEntry, so a bad value in an entry that is passed over does not fail the
      // pipeline.
      if (algId == 0) continue;
      Entry entry;
      // Ends the whole pipeline. Nothing here detaches the algorithms of earlier entries.
      if (const char *const key = readEntry(object, entry)) return refuseKey(key, YRA_HERE);
      if (attach(algId, object["algName"].text(), entry) != 0) return -1;
      ++attached;
    }
    return attached;
  }

 private:
  // The caller passes its own place, so the log names the check that failed. The fixed -1 lets
  // callers return this call directly.
  int refuseKey(const char *key, yra::Where where) const {
    LOG_ERR_AT(where, "pipeline[%d] algArray[%d] has an invalid \"%s\"!\n", position_, index_, key);
    return -1;
  }

  // 0 for an entry that is passed over.
  uint32_t algorithmOf(const Json &object) const {
    const char *const name = object["algName"].text();
    if (!object.find("algName")) {
      LOG_WARN("pipeline[%d] algArray[%d] without algName!\n", position_, index_);
      return 0;
    }
    if (!name || !name[0]) {
      LOG_WARN("pipeline[%d] algArray[%d] get algName failed!\n", position_, index_);
      return 0;
    }
    if (object["noAttach"].int64().value_or(0) != 0) return 0;
    uint32_t algId = 0;
    // 0 stands for an entry passed over, so an id of 0 is refused as well. The single mask word
    // covers ids up to 63, and the three words of AlgMskExt those up to 255.
    if (info_.GetAlgIDFunc(name, &algId) == 0 && algId >= 1 && algId < (info_.AlgMskExt ? 256 : 64)) return algId;
    LOG_WARN("pipeline[%d] algArray[%d] get algID(%d) failed, with algName(%s)!\n", position_, index_, algId, name);
    return 0;
  }

  int attach(uint32_t algId, const char *name, const Entry &entry) {
    const bool hasRow = algId < ZQYRA_SDK_PIPELINE_TABLE_ROWS;
    zqyra_sdk_alg_attach_s *const settings = info_.algSettings && hasRow ? &info_.algSettings[algId] : nullptr;
    zqyra_sdk_alg_attach_s how = entry.attach;
    // A previous algorithm whose name can't be resolved becomes 0 without a message.
    if (entry.prevAlgName[0] && info_.GetAlgIDFunc(entry.prevAlgName, &how.prevId) != 0) how.prevId = 0;
    // Takes the caller's preset, so it must come before the row is overwritten below.
    if (how.batchSize == 0 && settings) how.batchSize = settings->batchSize;
    zqyra_sdk_alg_desc_s desc{};
    desc.algId = algId;
    desc.resCount = entry.resCount;
    yra::copyName(desc.name, name);
    // desc starts zeroed, so Process is null until this call, and the limit on resCount can only
    // be tested after it.
    info_.InitAlgFunc(algId, &desc);
    const bool countsFirst = !(how.runmode & (ZQYRA_SDK_RUNMODE_DIFF_INOUT | ZQYRA_SDK_RUNMODE_UNIFIED_POST));
    if (desc.Process && countsFirst && desc.resCount > kMostResults) return refuseKey("resCount", YRA_HERE);
    // The mask, settings and depth come after this, so they describe only algorithms the container
    // has taken. For id 130 the mask word is AlgMskExt[130 / 64 - 1], which is AlgMskExt[1], and
    // the bit cleared is 130 % 64 = 2.
    REQUIRE(info_.Container->Alg_Attach(info_.Container, &desc, &how) == 0);

    (algId < 64 ? *info_.AlgMsk : info_.AlgMskExt[algId / 64 - 1]) &= ~(uint64_t{1} << algId % 64);
    if (settings) *settings = how;
    // Must come before the record is written, which takes this entry's own depth. A parallel entry
    // keeps the depth of the one before it.
    if (index_ > 0 && how.linkmode == ZQYRA_SDK_LINKMODE_SINGLE) --depth_;
    writeInstanceRecord(algId, entry);
    LOG_WARN(
        "attach alg:%02d, resCount:%d, linkmode:%d, prevId:%d, runmode:%d, cpuId:%d, skip_frames:%d, "
        "skip_frames_begin:%d, name:%s, algDepth:%d\n",
        algId, desc.resCount, how.linkmode, how.prevId, how.runmode, how.cpuId, entry.skipFrames, entry.skipFramesBegin,
        name, depth_);
    return 0;
  }

  void writeInstanceRecord(uint32_t algId, const Entry &entry) const {
    if (entry.instMode == kPartialInstance && info_.partAlgs && info_.partAlgs->records) {
      addPartialInstance(*info_.partAlgs, algId, entry, depth_);
    }
    const uint32_t runmode = entry.attach.runmode;
    // Wider than the partial case, which needs a runmode of 0: here the multi-camera bit is
    // accepted too.
    const bool whole = (entry.instMode == kWholeInstance || entry.instMode == kOtherWholeInstance) &&
                       (runmode == 0 || (runmode & ZQYRA_SDK_RUNMODE_MULTI_CAM));
    if (whole && info_.algCaps && algId < ZQYRA_SDK_PIPELINE_TABLE_ROWS) {
      writeCapability(info_.algCaps[algId], entry, depth_);
    }
  }

  const CreateInfo &info_;
  const int position_;  // of the pipeline in the file
  int index_ = 0;       // of the entry in the pipeline
  uint32_t depth_ = 0;
};

// The members of an object or an array; 1 for any other value but null.
size_t sizeOf(const Json &value) {
  return value.isArray() || value.isObject() ? value.items().size() : !value.isNull();
}

// No algorithm can be bound to a device, so all that the section does is to mark the record's groups as unbound.
void ZQYRA_SDK_GetStaticHeterogenousCfg(const Json &section, zqyra_sdk_heterogenous_s &record) {
  size_t count = sizeOf(section);
  if (count == 0) {
    LOG_WARN("Have no heterogenous cfg!\n");
    return;
  }
  if (count > ZQYRA_SDK_CONTAINER_MAX_CAMERAS) {
    LOG_WARN("cameraNum(%d) if outof range! set cameraNum = ZQYRA_SDK_CONTAINER_MAX_CAMERAS.\n",
             static_cast<int>(count));
    count = ZQYRA_SDK_CONTAINER_MAX_CAMERAS;
  }
  // Done for a section with any content at all, whereas the second group is set only if an element
  // has a non-empty "algBindDev".
  std::fill(std::begin(record.first), std::end(record.first), 0xFFFFFFFF);
  bool found = false;
  // A plain value such as 5 is counted as 1 by sizeOf without being a list, so the real number of
  // items limits the loop too.
  for (size_t i = 0; i < std::min(count, section.items().size()); ++i) {
    const bool hasMembers = sizeOf(section.items()[i]["algBindDev"]) > 0;
    if (!hasMembers) LOG_WARN("heterogenous[%d] have no member!\n", static_cast<int>(i));
    found |= hasMembers;
  }
  if (found) {
    std::fill(std::begin(record.second), std::end(record.second), 0xFFFFFFFF);
  } else {
    LOG_WARN("Get no heterogenous cfg!\n");
  }
}

int attachPipeline(const std::vector<Json> &pipelines, const char *path, const CreateInfo &info) {
  *info.AlgMsk = ~uint64_t{0};
  // A set bit means not attached, and attach() clears it. This runs before the search, so a name
  // that is not found leaves the masks all ones.
  if (info.AlgMskExt) std::fill_n(info.AlgMskExt, 3, ~uint64_t{0});
  // Only the count is reset. The rows keep their contents, from which addPartialInstance takes
  // some values that the file leaves out.
  if (info.partAlgs) info.partAlgs->count = 0;
  for (int i = 0; i < static_cast<int>(pipelines.size()); ++i) {
    const char *const name = pipelines[i]["pipelineName"].text();
    if (!name || strcmp(name, info.pPipelineName) != 0) continue;
    LOG_WARN("Create pipeline, name:%s\n", name);
    const Json &entries = pipelines[i]["alg"];
    if (!entries.isArray() && !entries.isNull()) return REFUSE("pipeline[%d] has an invalid \"alg\"!\n", i);
    const int attached = PipelineReader(info, i).attachAll(entries.items());
    if (attached < 0) return -1;
    // A pipeline of the right name with nothing attached does not end the search; a later one of
    // the same name may still serve.
    if (attached == 0) continue;
    if (info.heterogenous && info.heterogenous->enable == 1) {
      ZQYRA_SDK_GetStaticHeterogenousCfg(pipelines[i]["heterogenous"], *info.heterogenous);
    }
    return 0;
  }
  return REFUSE("Get pipeline cfg failed, cfgFile(%s), pCreateInfo->pPipelineName(%s)\n", path, info.pPipelineName);
}

int readPipelineFile(const char *path, const CreateInfo &info) {
  Json file;
  std::string why;
  const Json::Load loaded = file.load(path, &why);
  if (loaded == Json::Load::kNoFile) return REFUSE("Open cfg file failed, path:%s\n", path);
  if (loaded == Json::Load::kNotJson) {
    LOG_ERR("pipeline file %s is not a valid json file, parse it with exception:\n %s\n", path, why.c_str());
  }
  const Json *const pipelines = file.find("pipeline");
  if (!pipelines) return REFUSE("No elements named pipeline\n");
  if (!pipelines->isArray() || pipelines->items().empty()) return REFUSE("Find none pipeline nodes\n");
  return attachPipeline(pipelines->items(), path, info);
}

int readFileOfEnvironment(const CreateInfo &info) {
  const std::optional<std::string> path = yra::env::get("YRA_PIPELINE_CFG_FILE");
  if (!path) return REFUSE("Can't getenv:YRA_PIPELINE_CFG_FILE\n");
  LOG_WARN("tmpCfgFile path:%s\n", path->c_str());
  return readPipelineFile(path->c_str(), info);
}

}  // namespace

int ZQYRA_SDK_CreatePipelineByCfg(const char *path, const CreateInfo *info) {
  // Only these are required. AlgMskExt, algSettings, algCaps, partAlgs and heterogenous may be
  // null: what they would receive is then not written, and without AlgMskExt ids from 64 up are
  // passed over.
  if (!info || !info->pPipelineName || !info->Container || !info->InitAlgFunc || !info->GetAlgIDFunc || !info->AlgMsk) {
    return REFUSE(
        "Parameter is NULL. Please check CreateInfo, Container, PipelineName, AlgMsk, InitAlgFunc, GetAlgIDFunc.\n");
  }
  if (!path) return guarded([&] { return readFileOfEnvironment(*info); });
  LOG_WARN("pCfgFile path:%s\n", path);
  return guarded([&] { return readPipelineFile(path, *info); });
}
