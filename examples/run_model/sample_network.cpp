// Writes the sample's network to standard output, as the chip's stand-in takes it. On the chip, this file comes from
// the vendor's converter.
#include <iostream>

#include "platform/host/blob.h"

int main() {
  nvt_host::Blob blob;
  blob.description =
      "[net]\nwidth=2\nheight=2\nchannels=3\n"
      "[convolutional]\nfilters=2\nsize=1\nstride=1\npad=0\nactivation=linear\n"
      "[avgpool]\n";
  blob.weights = nvt_host::darknetWeights({
      10, 0,     // the biases
      1, 2, 4,   // R + 2 G + 4 B
      1, 0, -1,  // R - B
  });
  blob.inputTensors = {{"rgb", NVT_PIXEL_FLOAT32, 3, 2, 2}};
  blob.outputTensors = {{"pool", NVT_PIXEL_FLOAT32, 2, 1, 1}, {"conv", NVT_PIXEL_FLOAT32, 2, 2, 2, "conv_0"}};
  return std::cout << nvt_host::writeBlob(blob) << std::flush ? 0 : 1;
}
