# Cross build with Debian's compiler; programs run under qemu's user-mode emulator.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_C_COMPILER aarch64-linux-gnu-gcc)
set(CMAKE_CXX_COMPILER aarch64-linux-gnu-g++)
set(CMAKE_CROSSCOMPILING_EMULATOR qemu-aarch64)
if(YRA_SANITIZE)
  # The sanitiser's runtime lies with the cross compiler, beside a C library that must not meet the programs' own.
  file(CREATE_LINK /usr/aarch64-linux-gnu/lib/libasan.so.8 ${CMAKE_BINARY_DIR}/libasan.so.8 SYMBOLIC)
  list(APPEND CMAKE_CROSSCOMPILING_EMULATOR -E LD_LIBRARY_PATH=${CMAKE_BINARY_DIR})
endif()
