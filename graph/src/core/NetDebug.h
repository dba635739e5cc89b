// For whoever looks for a fault: matrices that a caller fills, and that replace a node's inputs at every run.
#pragma once

#include "graph/include/inner/node/Node.h"

namespace KEPO::GRV {

// Hands out a matrix like the node's own for each bottom that the records name, or for all. They stay the node's. A
// refusal changes nothing. 0 or -1.
int32_t control_get_debug_bottom_matrix(INode &node, grv_debug_bottom_list_t *pParam);
// Before the node runs. 0 or -1.
int32_t fill_debug_bottom_matrix(INode &node);
// Before the node goes.
void dropDebugBottoms(INode &node);

}  // namespace KEPO::GRV
