// What runs one graph on one platform.
#pragma once

#include <cstdint>
#include <memory>

#include "graph/include/inner/node/Node.h"
#include "graph/include/kepo_grv.h"

namespace KEPO::GRV {

class CEngine;

// What the handle of an engine points to.
class Engine {
 public:
  Engine();
  ~Engine();
  Engine(const Engine &) = delete;
  Engine &operator=(const Engine &) = delete;

  // Once. The graph must outlive the engine; the context is copied.
  int32_t create(IGraph *graph, Context *ctx, NodeFactory factory = ConstructNode);
  int32_t destroy();

  enum : uint32_t { MAGIC = 0xBBAA1122, DEAD = 0x4455EEDD };
  bool isValid() const { return m_magic == MAGIC; }
  CEngine *operator->() const { return m_engine.get(); }

 private:
  uint32_t m_magic = MAGIC;
  std::unique_ptr<CEngine> m_engine;
};

}  // namespace KEPO::GRV
