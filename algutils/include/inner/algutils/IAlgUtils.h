// What a utility handle and its accelerator units have in common: a slot for every utility operation, and the methods
// that run what a slot holds.
#pragma once

#include <cstdint>
#include <string>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/include/zqyra_alg_utils_types.h"

class IAlgUtils;

// Member functions to run, by the names of the operations; null until the operation is bound.
struct OperationSlots {
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) int(IAlgUtils::*NAME) PARAMETERS = nullptr;
#include "algutils/include/inner/algutils/operations.def"
};

// Op ids run from 0 to 98.
constexpr int kOpIdCount = 99;

class IAlgUtils {
 public:
  virtual ~IAlgUtils() = default;

  virtual int get_opt_info(std::string &out) = 0;
  virtual int set_test_mode(uint32_t flag) = 0;
  virtual int test_algutils(int i) = 0;
  virtual int set_stream(void *stream);

  // One method for each operation. A slot that is empty, or that holds the method itself, has no implementation: the
  // call fails with -1. On a unit these run its kernel without choosing a unit or counting the call.
#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS) int NAME PARAMETERS;
#include "algutils/include/inner/algutils/operations.def"

  uint8_t supportedOps[kOpIdCount] = {};
  OperationSlots operationSlots;
};
