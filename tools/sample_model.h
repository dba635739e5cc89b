// The sample model, which tests, benches and the demo share: instance segmentation with weights chosen by hand. It
// finds red, green and blue shapes of any outline wherever they lie, and has the form of a trained YOLOv8 network:
// three heads, mask coefficients and prototypes.
//
// What it takes for a shape: a colour whose channel is at least 90 of 255 above both others, on a background that has
// no such colour. The network sees the picture at 320 x 320. At that scale a shape should be 16 pixels thick, and 16
// pixels away from the next of its colour, else the two count as one: 96 pixels in a picture of 1920 x 1080.
#pragma once

#include <cstdint>
#include <string>

namespace yra::sample {

// In the order of the network's classes. An object's sub-type is the index here.
struct ShapeClass {
  const char *name;
  int32_t objectType;
};
inline constexpr ShapeClass kClasses[] = {{"red", 1}, {"green", 2}, {"blue", 6}};

// The container in the clear, for sealModel. The scale mode is the pre-processing's "fixed_scale": 0 stretches.
std::string layOutSampleModel(int scaleMode = 1);

// Writes sample.grv, and a new random key as sample.key, into a folder that exists. Gives the model's path, or an empty
// text. The core's memory service should run.
std::string writeSampleModel(const std::string &folder, int scaleMode = 1);

}  // namespace yra::sample
