# cmake --install: the library, its header, a CMake package and a pkg-config file. Where the stand-in for the chip was
# built, it goes along as yra::nvt_host, for programs that run on a desk; --component library leaves it out.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(YRA_PACKAGE ${CMAKE_INSTALL_LIBDIR}/cmake/yra)
install(TARGETS yra EXPORT yra COMPONENT library INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES sdk/include/zqyra_kmt.h TYPE INCLUDE COMPONENT library)
install(EXPORT yra NAMESPACE yra:: FILE yraTargets.cmake DESTINATION ${YRA_PACKAGE} COMPONENT library)

write_basic_package_version_file(yraConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/yraConfig.cmake ${PROJECT_BINARY_DIR}/yraConfigVersion.cmake DESTINATION ${YRA_PACKAGE}
        COMPONENT library)

# The file finds the prefix from its own place, since --prefix may name another than the one configured.
file(RELATIVE_PATH up ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/yra.pc.in yra.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/yra.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig COMPONENT library)
