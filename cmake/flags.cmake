# Flags that hold for all code, and the sanitiser builds.
set(YRA_SANITIZE "" CACHE STRING "Sanitisers of this build, as -fsanitize takes them: address,undefined or thread")

set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O3 -g")
set(CMAKE_C_FLAGS_RELWITHDEBINFO "-O3 -g")
# The same flags without a build type. One set here would be unknown to the installation of a project around this one.
if(NOT CMAKE_BUILD_TYPE AND NOT CMAKE_CONFIGURATION_TYPES)
  string(APPEND CMAKE_CXX_FLAGS " ${CMAKE_CXX_FLAGS_RELWITHDEBINFO}")
  string(APPEND CMAKE_C_FLAGS " ${CMAKE_C_FLAGS_RELWITHDEBINFO}")
endif()

# A product and a sum are fused only where the code calls std::fma.
# Nobody asks arithmetic for errno or exception flags; with them, hardly a loop over floats vectorises.
# Names and paths are cut to their fields on purpose, so truncation is no warning.
add_compile_options(-ffp-contract=off -fno-math-errno -fno-trapping-math
                    -Wall -Wextra -Wshadow -Wno-format-truncation)

# A sanitiser needs line numbers only; tracking the variables too would take most of its build time.
if(YRA_SANITIZE)
  add_compile_options(-fsanitize=${YRA_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -O1 -g1)
  add_link_options(-fsanitize=${YRA_SANITIZE})
endif()
# Clang only builds the fuzz targets: GCC has the say on warnings, and RapidJSON adds offsets to null pointers.
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  add_compile_options(-w -fno-sanitize=pointer-overflow)
endif()

if(CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64" AND NOT CMAKE_CROSSCOMPILING)
  include(CheckCXXSourceRuns)
  check_cxx_source_runs("
    int main() {
      return __builtin_cpu_supports(\"avx2\") && __builtin_cpu_supports(\"fma\") && __builtin_cpu_supports(\"bmi2\") ? 0 : 1;
    }" YRA_MACHINE_RUNS_X86_64_V3)
  if(YRA_MACHINE_RUNS_X86_64_V3)
    add_compile_options(-march=x86-64-v3)
  endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()
