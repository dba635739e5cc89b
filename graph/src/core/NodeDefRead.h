// For the constructors of node definitions. The log shows these lines as they are written in full.
#pragma once

#include "graph/src/utils/log.h"

#include "graph/src/core/NodeDef.h"

// Ends the constructor, and the definition is faulty, unless the condition holds.
#define GRV_REQUIRE(condition) GRV_REQUIRE_TEXT(condition, #condition)
#define GRV_REQUIRE_TEXT(condition, text) \
  do {                                    \
    if (!(condition)) {                   \
      ALG_LOG_ERR("%s\n", text);          \
      m_error_code = -1;                  \
      return;                             \
    }                                     \
  } while (0)

// GRV_READ("param/nms", m_nms_all): a member that must be there.
#define GRV_READ(...)                                                            \
  GRV_REQUIRE_TEXT(m_utilsFunc.get_value(CfgValue, __VA_ARGS__) == KEPO_GRV_SOK, \
                   "m_utilsFunc.get_value(CfgValue, " #__VA_ARGS__ ") == KEPO_GRV_SOK")
// One that may be missing, or of another kind: the variable then stays as it is.
#define GRV_READ_OPTIONAL(...) m_utilsFunc.get_value(CfgValue, __VA_ARGS__)

namespace KEPO::GRV {

// "label1,2,3,\n" with a format for each value.
template <class Values>
void printNumbers(const char *label, const char *format, const Values &values) {
  printf("%s", label);
  for (const auto value : values) printf(format, value);
  printf("\n");
}

}  // namespace KEPO::GRV
