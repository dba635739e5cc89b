// Maps class names to functions that create model objects. The map starts with the constant table
// below, register_alg_creator adds to it, and createAlg looks a name up and runs the creator it
// finds, so a successful call gives a new object that the caller owns.
#define ALG_LOG_TAG "drov_od"
#include "models/src/set/factory.h"

#include <map>

#include "models/src/clip/clip_models.h"
#include "models/src/common/log.h"
#include "models/src/oc/oc_models.h"
#include "models/src/od/detr_models.h"
#include "models/src/od/yolo_models.h"
#include "models/src/os/OsBase.h"
#include "models/src/os/YoloSeg.h"

namespace yra::models {

namespace {

using Registry = std::map<std::string, AlgCreator>;

// Each instantiation is a plain function with the signature of AlgCreator; the conversion to the
// base class happens in its return.
template <class Class>
std::unique_ptr<AlgBase> make() {
  return std::make_unique<Class>();
}

constexpr std::pair<const char *, AlgCreator> kClasses[] = {
    {"YoloCommon", make<YoloCommon>},
    {"YoloMd", make<YoloMd>},
    {"YoloMMd", make<YoloMMd>},
    {"YoloWorld", make<YoloWorld>},
    {"YoloChange", make<YoloChange>},
    {"YoloOdMd", make<YoloOdMd>},
    {"ConceptDetr", make<ConceptDetr>},
    {"Detr", make<Detr>},
    {"OsSem", make<OsSem>},
    {"YoloSeg", make<YoloSeg>},
    {"OcCommon", make<OcCommon>},
    {"OcAttr", make<OcAttr>},
    {"OCRNN", make<OCRNN>},
    {"OcFeature", make<OcFeature>},
    {"ClipImage", make<ClipImage>},
    {"ClipText", make<ClipText>},
    {"OcFeaCls", make<OcFeaCls>},
};

void enter(Registry &registry, const std::string &name, AlgCreator creator) {
  DROV_LOG_WARN("registere name= %s func:%p\n", name.c_str(), reinterpret_cast<void *>(creator));
  // A later entry wins, also over one from the table, because the table goes in before a
  // registration can reach the map.
  registry[name] = creator;
}

// Filled at its first use, so that a program without models logs nothing; never destroyed.
Registry &registry() {
  // The initializer runs once even if several threads arrive together, and the released map stays
  // usable for code that runs at program exit.
  static Registry *const classes = [] {
    auto made = std::make_unique<Registry>();
    for (const auto &[name, creator] : kClasses) enter(*made, name, creator);
    return made.release();
  }();
  return *classes;
}

}  // namespace

void register_alg_creator(const std::string &name, AlgCreator creator) {
  enter(registry(), name, creator);
}

std::unique_ptr<AlgBase> createAlg(const std::string &name) {
  const auto found = registry().find(name);
  // A name registered with a null creator counts as unknown.
  if (found != registry().end() && found->second) return found->second();
  DROV_LOG_WARN("%s can not find instance for name %s\n", "factory", name.c_str());
  return nullptr;
}

}  // namespace yra::models
