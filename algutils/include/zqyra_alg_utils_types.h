// Every record and enumeration of the utility operations, by family.
#pragma once

#include "algutils/include/records/common.h"
#include "algutils/include/records/feature.h"
#include "algutils/include/records/filter.h"
#include "algutils/include/records/geometry.h"
#include "algutils/include/records/network.h"
#include "algutils/include/records/tensor.h"
