// Panoramas all around the axis of a fisheye lens, in one strip or in two of half a turn each, and their rotation.
#include <algorithm>

#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/fisheye_lens.h"

namespace yra::dewarp {
namespace {

constexpr int32_t kTurn = 360 * kDegree;
constexpr int32_t kElevations = 77 * kDegree;  // from the rim of the image circle to 13 degrees off its axis

struct Panorama {
  int strips;
  bool rimAtTop;         // Else it is at the bottom, and the azimuth falls from left to right.
  int32_t firstAzimuth;  // of the upper strip; that of the lower one lies opposite
};

void fillRow(Entry *row, int width, const FisheyeLens &lens, int32_t elevation, int32_t azimuth, int32_t step) {
  const int64_t reach = lens.reach(timesCosineOfElevation(tangentOfElevation(elevation).value(), elevation));
  for (int x = 0; x < width; ++x, azimuth += step) {
    if (azimuth < 0) azimuth += kTurn;
    row[x] = lens.entry(lens.place(FisheyeLens::offset(cosine(azimuth).value(), sine(azimuth).value(), reach)));
  }
}

int fill(const DewarpMapHandle &handle, const Area &area, const Lens &param, const Panorama &panorama) {
  const Map map = updateMap(handle);
  if (!map) return -1;
  const FisheyeLens lens(handle, param);
  const int stripRows = area.height / panorama.strips, sign = panorama.rimAtTop ? 1 : -1;
  const int32_t firstElevation = panorama.rimAtTop ? kHorizon : kHorizon + kElevations;
  const int32_t down = sign * stepOver(kElevations, stripRows);
  const int32_t across = sign * stepOver(kTurn / panorama.strips, area.width);
  for (int y = 0; y < area.height; ++y) {
    const bool lower = y >= stripRows;
    fillRow(area.row(map, y), area.width, lens, firstElevation + (lower ? y - stripRows : y) * down,
            panorama.firstAzimuth + (lower ? kTurn / 2 : 0), across);
  }
  return 0;
}

// Moves a row to the right, or with a negative shift to the left. What comes in is what leaves the other row.
void shiftIn(Entry *row, const Entry *other, int width, int shift) {
  if (shift > 0) {
    std::copy_backward(row, row + width - shift, row + width);
    std::copy_n(other + width - shift, shift, row);
  } else if (shift < 0) {
    std::copy_n(other, -shift, std::copy(row - shift, row + width, row));
  }
}

// A rotation counts in 1/1024 degree.
constexpr int64_t kHalfRotation = 180 * 1024;

}  // namespace

int GetPanoramaTopRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens) {
  return fill(handle, Area(rect), lens, {1, true, 0});
}

int GetPanoramaBottomRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens) {
  return fill(handle, Area(rect), lens, {1, false, 180 * kDegree});
}

int GetDoublePanoramaTopRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens) {
  return fill(handle, Area(rect), lens, {2, true, 0});
}

int GetDoublePanoramaBottomRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens) {
  return fill(handle, Area(rect), lens, {2, false, 90 * kDegree});
}

int RotatePanoramaMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Rotation &rotation) {
  const Area area(rect);
  const Map map = updateMap(handle);
  if (!map) return -1;
  const int shift = area.width * static_cast<int64_t>(rotation.degree * 1024) / (2 * kHalfRotation);
  for (int y = 0; y < area.height; ++y) {
    Entry *const row = area.row(map, y);
    std::rotate(row, row + area.width - shift, row + area.width);
  }
  return 0;
}

int RotateDoublePanoramaMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Rotation &rotation) {
  const Area area(rect);
  if (area.empty()) return 0;
  const Map map = updateMap(handle);
  Entry *const saved = handle.accunit->scratch<Entry>(area.width);
  if (!map || !saved) return -1;
  auto angle = static_cast<int64_t>(rotation.degree * 1024);
  if (angle > kHalfRotation) angle -= 2 * kHalfRotation;
  const int shift = angle * area.width / kHalfRotation, stripRows = area.height / 2;

  // An odd last row has no partner above, and takes from the first row of its own strip.
  if (area.height % 2 != 0) {
    std::copy_n(area.row(map, stripRows), area.width, saved);
    shiftIn(area.row(map, area.height - 1), saved, area.width, shift);
  }
  for (int y = 0; y < stripRows; ++y) {
    Entry *const upper = area.row(map, y), *const lower = area.row(map, y + stripRows);
    std::copy_n(upper, area.width, saved);
    shiftIn(upper, lower, area.width, shift);
    shiftIn(lower, saved, area.width, shift);
  }
  return 0;
}

}  // namespace yra::dewarp
