// The entry point of the detections of YOLO networks.
#include <cmath>

#include "algutils/src/algutils/entry.h"

