// For the constructors of node definitions. The log shows these lines as they are written in full.
#pragma once

#include "graph/src/utils/log.h"

#include "graph/src/core/NodeDef.h"

// Ends the constructor, and the definition is faulty, unless the condition holds. Its author reads the fault behind the
// member's name: GRV_REQUIRE(m_order.size() == 4, "param/order", "needs 4 values")
#define GRV_REQUIRE(condition, member, fault) GRV_REQUIRE_TEXT(condition, #condition, member, fault)
#define GRV_REQUIRE_TEXT(condition, text, member, fault) \
  do {                                                   \
    if (!(condition)) {                                  \
      ALG_LOG_ERR("%s\n", text);                         \
      refuse(member, fault);                             \
      return;                                            \
    }                                                    \
  } while (0)

// GRV_READ("param/nms", m_nms_all): a member that must be there.
#define GRV_READ(...)                                                                           \
  do {                                                                                          \
    if (!readRequired(__VA_ARGS__)) {                                                           \
      ALG_LOG_ERR("%s\n", "m_utilsFunc.get_value(CfgValue, " #__VA_ARGS__ ") == KEPO_GRV_SOK"); \
      return;                                                                                   \
    }                                                                                           \
  } while (0)
// One that may be missing, or of another kind: the variable then stays as it is.
#define GRV_READ_OPTIONAL(...) read(__VA_ARGS__)

namespace KEPO::GRV {

// "label1,2,3,\n" with a format for each value.
template <class Values>
void printNumbers(const char *label, const char *format, const Values &values) {
  printf("%s", label);
  for (const auto value : values) printf(format, value);
  printf("\n");
}

}  // namespace KEPO::GRV
