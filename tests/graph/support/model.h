// Sealed containers for tests.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "graph/src/utils/File.h"
#include "tools/model_writer.h"

inline const std::string kModelKey =  // the bytes 0 to 63
    "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8gISIjJCUmJygpKissLS4vMDEyMzQ1Njc4OTo7PD0+Pw==";

// Writes a container into the test's folder and returns its path.
inline std::string writeModel(const std::string &name, std::string container) {
  EXPECT_TRUE(KEPO::GRV::sealModel(container, kModelKey));
  const std::string path = testing::TempDir() + name;
  EXPECT_EQ(KEPO::GRV::writeFile(path, container.data(), container.size()), 0);
  return path;
}
