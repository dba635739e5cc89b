// The three ways in which the ARM unit scores float features by their cosine. They add a pair's products in different
// orders, so their scores may differ in the last bits.
#pragma once

#include "algutils/src/algutils/common/matching/matching.h"

namespace yra::matching {

// Reads both sides where they lie. A dot product is four lane sums, added as (0 + 1) + (2 + 3).
void scoreRowsInPlace(const Pairing &pairing);

// For lengths that are a multiple of 4. Groups of 3 to 8 queries meet groups of 8 base rows in element order; all other
// pairs are scored in place.
void scorePackedQueries(const Pairing &pairing, float *work);
uint64_t packedQueryFloats(int queries, int length);

// Panels of 16 queries meet the base rows in element order; the remaining queries are scored in place.
void scoreQueryPanels(const Pairing &pairing, float *work);
uint64_t queryPanelFloats(const Pairing &pairing);

}  // namespace yra::matching
