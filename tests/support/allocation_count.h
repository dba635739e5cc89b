// How often C++ code of this program has allocated memory.
#pragma once

int allocationCount();
