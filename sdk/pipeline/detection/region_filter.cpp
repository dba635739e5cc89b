/*
 * Gives a verdict on a box in two steps. The detector's type is first turned into the result type
 * through a table built at compile time, then the filter entries are searched from last to first
 * and the first that fits decides. That entry tests only the centre of the box, against its detect
 * polygons and then its mask polygons. No state changes between calls, so they may come in any
 * order.
 */
#include "sdk/pipeline/detection/region_filter.h"

#include <algorithm>
#include <array>

namespace {

// Must be at least the largest detector type in the pairs below, as it sizes the lookup array. A
// larger one would index past the end during constant evaluation, which does not compile.
constexpr uint32_t kHighestTableType = 204;
constexpr uint32_t kHighestOwnType = 65535;

struct TypePair {
  uint8_t detector;
  uint8_t result;
};

constexpr TypePair kTypePairs[] = {
    {1, 1},     {2, 2},     {3, 17},    {4, 8},     {6, 6},     {7, 20},    {8, 21},    {9, 22},    {10, 23},
    {11, 27},   {12, 28},   {13, 5},    {14, 24},   {15, 3},    {16, 4},    {17, 29},   {18, 30},   {19, 31},
    {20, 34},   {21, 32},   {22, 33},   {23, 38},   {24, 62},   {25, 39},   {26, 40},   {27, 41},   {28, 42},
    {29, 43},   {30, 44},   {31, 52},   {32, 46},   {33, 47},   {34, 48},   {35, 49},   {36, 50},   {37, 63},
    {38, 64},   {39, 68},   {40, 65},   {41, 66},   {42, 67},   {45, 71},   {46, 72},   {47, 73},   {48, 74},
    {49, 77},   {51, 80},   {52, 45},   {54, 82},   {55, 83},   {56, 85},   {57, 86},   {70, 87},   {72, 88},
    {76, 91},   {80, 92},   {81, 106},  {82, 107},  {90, 110},  {91, 111},  {93, 112},  {94, 113},  {96, 118},
    {108, 131}, {113, 119}, {116, 138}, {118, 140}, {119, 139}, {121, 141}, {122, 145}, {148, 156}, {149, 157},
    {192, 199}, {203, 209}, {204, 210}};

// Spreads the pairs into an array indexed by detector type, so that a lookup is one access. Types
// without a pair stay 0: 3 gives 17, 5 gives 0.
constexpr auto kResultTypes = [] {
  std::array<uint8_t, kHighestTableType + 1> types{};
  for (const TypePair &pair : kTypePairs) types[pair.detector] = pair.result;
  return types;
}();

int32_t polygonsOf(const zqyra_kmt_region_list_t *list) {
  return list ? std::clamp(list->polygon_num, 0, ZQYRA_KMT_MAX_POLYGONS) : 0;
}

bool inAnyPolygon(const zqyra_kmt_region_list_t *list, zqyra_point_tag point) {
  for (int32_t i = 0; i < polygonsOf(list); ++i) {
    if (ZQYRA_SDK_PtInPolygon(&list->polygons[i], &point)) return true;
  }
  return false;
}

}  // namespace

uint32_t yra::pipeline::resultObjectType(uint32_t detectorType) {
  if (detectorType > kHighestOwnType) return detectorType;
  return detectorType <= kHighestTableType ? kResultTypes[detectorType] : 0;
}

// Counts the edges that a ray from the point to the right crosses.
int ZQYRA_SDK_PtInPolygon(const zqyra_kmt_polygon_t *polygon, const zqyra_point_tag *point) {
  if (!polygon || !point || polygon->point_num < 1) return 0;
  const int32_t count = std::min(polygon->point_num, ZQYRA_KMT_MAX_POLYGON_POINTS);
  bool inside = false;
  for (int32_t i = 0, j = count - 1; i < count; j = i++) {
    const zqyra_point_tag a = polygon->points[i], b = polygon->points[j];
    // An edge counts only when one end is at or above the point's y and the other below. A corner
    // shared by two edges is thus not counted twice in passing, and level edges drop out, so the
    // divisor below is never 0.
    if ((a.y >= point->y) == (b.y >= point->y)) continue;
    // For an edge from (0,0) to (10,10) and the point (3,4), the crossing is at x = 4. As 3 <= 4,
    // the ray meets the edge and the state flips.
    const double crossing = a.x + static_cast<double>(b.x - a.x) * (point->y - a.y) / (b.y - a.y);
    if (point->x <= crossing) inside = !inside;
  }
  return inside;
}

int ZQYRA_SDK_CheckRectInRegion(const zqyra_kmt_region_filter_t *entry, const zqyra_rect_tag *rect) {
  if (!entry || !rect || polygonsOf(entry->region_detect) + polygonsOf(entry->region_mask) == 0) return 0;
  const zqyra_point_tag centre{static_cast<int16_t>((rect->ul.x + rect->lr.x) >> 1),
                               static_cast<int16_t>((rect->ul.y + rect->lr.y) >> 1)};
  if (centre.x <= 0 || centre.y <= 0) return 1;
  // Without detect polygons the whole picture counts as wanted. The masks are asked last, so a
  // mask wins where it overlaps a detect region.
  if (polygonsOf(entry->region_detect) > 0 && !inAnyPolygon(entry->region_detect, centre)) return 1;
  return inAnyPolygon(entry->region_mask, centre);
}

int ZQYRA_SDK_RegionFilterByType(const zqyra_sdk_region_table_s *table, const zqyra_rect_tag *rect, uint32_t type) {
  if (!table) return 0;
  const uint32_t resultType = yra::pipeline::resultObjectType(type);
  const int32_t count = std::clamp<int32_t>(static_cast<int32_t>(table->count), 0, ZQYRA_SDK_MAX_REGION_FILTERS);
  // Going backwards lets a later entry override an earlier one. The first fit ends the search even
  // if it has no polygons, and then the box is kept. A type that maps to 0 can only meet entries
  // for all types.
  for (int32_t i = count - 1; i >= 0; --i) {
    const zqyra_kmt_region_filter_t &entry = table->entries[i];
    if (entry.filter_type == 0 || entry.filter_type == resultType) return ZQYRA_SDK_CheckRectInRegion(&entry, rect);
  }
  return 0;
}
