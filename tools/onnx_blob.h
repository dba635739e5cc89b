// Makes of an ONNX file a network that the chip's stand-in runs.
#pragma once

#include <string>

#include "platform/host/blob.h"

namespace yra::onnx {

// Inputs and outputs keep their names and hold floats. The inputs' shapes are read from the file; the outputs' come
// from one run on the stand-in, which also shows that it can. With a maximum batch above 0 the network takes any number
// of images up to that. Gives why the file cannot be used, or an empty text.
std::string wrap(std::string file, uint32_t maxBatch, nvt_host::Blob &blob);

}  // namespace yra::onnx
