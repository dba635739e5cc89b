// The operations of an "Algutils" node, of which its "alg_type" names one. An operation is a state and the functions on
// it; a new one needs its file, its name below, and a place in the list of AlgutilsNode.cpp.
#pragma once

#include <string>

#include "graph/src/node/registered/NodeState.h"

namespace KEPO::GRV {

struct AlgutilsOperation;

// The base of an operation's state. It is made by NodeParse.
struct algutils_handle_t : NodeState {
  // Whether create must be put off. Most operations need all their inputs.
  virtual bool waits(const Share &share);
  virtual int32_t control(Share &share);

  std::string NodeType;                          // the "alg_type"
  const AlgutilsOperation *operation = nullptr;  // null: there is none of that name
};

struct AlgutilsOperation {
  using Step = int32_t (*)(Share &, algutils_handle_t &);

  const char *alg_type;
  const char *created_text;
  std::unique_ptr<algutils_handle_t> (*make)();
  Step parse, create, process;
};

template <class Handle>
using StepOn = int32_t (*)(Share &, Handle &);

template <class Handle, StepOn<Handle> Parse, StepOn<Handle> Create, StepOn<Handle> Process>
constexpr AlgutilsOperation algutilsOperation(const char *alg_type, const char *created_text) {
  return {alg_type,
          created_text,
          []() -> std::unique_ptr<algutils_handle_t> { return std::make_unique<Handle>(); },
          [](Share &share, algutils_handle_t &handle) { return Parse(share, static_cast<Handle &>(handle)); },
          [](Share &share, algutils_handle_t &handle) { return Create(share, static_cast<Handle &>(handle)); },
          [](Share &share, algutils_handle_t &handle) { return Process(share, static_cast<Handle &>(handle)); }};
}

extern const AlgutilsOperation kSoftmax, kTile, kWeightsSum;                         // AlgutilsTensor.cpp
extern const AlgutilsOperation kProposalMapLevel, kFeatureConcat, kProposalBoxTopN;  // AlgutilsPyramid.cpp
extern const AlgutilsOperation kMatmulWithYoloSeg;                                   // AlgutilsMasks.cpp

}  // namespace KEPO::GRV
