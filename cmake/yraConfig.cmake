# find_package(yra) gives yra::yra, and yra::nvt_host where the stand-in for the chip is installed too.
include(${CMAKE_CURRENT_LIST_DIR}/yraTargets.cmake)
include(${CMAKE_CURRENT_LIST_DIR}/yraStandIn.cmake OPTIONAL)
