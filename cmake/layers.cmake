# yra_layer(name SOURCES pattern... [EXCLUDE regex] [INCLUDES folder...] [LIBS library...])
# An object library of all sources that the patterns find, folders below them included. Object libraries keep the tables
# and registrations that fill themselves while the program loads; a static library would drop them.
function(yra_layer name)
  cmake_parse_arguments(ARG "" "EXCLUDE" "SOURCES;INCLUDES;LIBS" ${ARGN})
  list(TRANSFORM ARG_SOURCES PREPEND ${PROJECT_SOURCE_DIR}/)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${ARG_SOURCES})
  if(ARG_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX ${ARG_EXCLUDE})
  endif()
  if(NOT sources)
    return()
  endif()
  add_library(yra_${name} OBJECT ${sources})
  target_include_directories(yra_${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_include_directories(yra_${name} SYSTEM PRIVATE ${ARG_INCLUDES})
  target_link_libraries(yra_${name} PRIVATE ${ARG_LIBS})
  set_property(GLOBAL APPEND PROPERTY YRA_LAYERS yra_${name})
  set_property(GLOBAL APPEND PROPERTY YRA_LAYER_LIBS ${ARG_LIBS})
endfunction()

# yra: the shared library, which exports the functions of sdk/include/zqyra_kmt.h and nothing else.
# yra_internal: for tests and tools, every plain function of every layer and no stand-in for the chip.
function(yra_library)
  get_property(layers GLOBAL PROPERTY YRA_LAYERS)
  get_property(libs GLOBAL PROPERTY YRA_LAYER_LIBS)
  list(REMOVE_DUPLICATES libs)
  set(objects)
  foreach(layer IN LISTS layers)
    list(APPEND objects $<TARGET_OBJECTS:${layer}>)
  endforeach()

  add_library(yra SHARED ${objects})
  add_library(yra::yra ALIAS yra)
  set_target_properties(yra PROPERTIES LINKER_LANGUAGE CXX VERSION ${PROJECT_VERSION}
                        SOVERSION ${PROJECT_VERSION_MAJOR} LINK_DEPENDS ${PROJECT_SOURCE_DIR}/sdk/exports.map)
  target_include_directories(yra INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/sdk/include>)
  # Once loaded it stays: the environment and the ends of threads point into it.
  target_link_options(yra PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/sdk/exports.map -Wl,-z,nodelete)
  if(NOT YRA_SANITIZE MATCHES "fuzzer")
    target_link_options(yra PRIVATE -Wl,--no-undefined)  # The vendor's functions are weak.
  endif()
  target_link_libraries(yra PRIVATE ${libs})

  add_library(yra_internal INTERFACE)
  target_sources(yra_internal INTERFACE ${objects})
  target_include_directories(yra_internal INTERFACE ${PROJECT_SOURCE_DIR})
  target_link_libraries(yra_internal INTERFACE ${libs})
endfunction()

# For a program that runs the sample model: builds it, and defines YRA_SAMPLE as its folder.
function(yra_runs_sample target)
  add_dependencies(${target} sample)
  target_compile_definitions(${target} PRIVATE YRA_SAMPLE="${YRA_SAMPLE}")
endfunction()
