# `cmake --install` gives the library, the headers, orva.pc and the CMake package with the target orva::orva.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS orva EXPORT orva INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY include/ TYPE INCLUDE)

set(package_directory ${CMAKE_INSTALL_LIBDIR}/cmake/orva)
install(EXPORT orva FILE orva-config.cmake NAMESPACE orva:: DESTINATION ${package_directory})
write_basic_package_version_file(orva-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/orva-config-version.cmake DESTINATION ${package_directory})

# orva.pc is written at install time, since `cmake --install --prefix` may name another prefix.
set(pc_libdir "\${prefix}")
set(pc_includedir "\${prefix}")
cmake_path(APPEND pc_libdir ${CMAKE_INSTALL_LIBDIR}) # an absolute one replaces the prefix
cmake_path(APPEND pc_includedir ${CMAKE_INSTALL_INCLUDEDIR})
install(CODE "
  get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}/\" ABSOLUTE)
  set(libdir [[${pc_libdir}]])
  set(includedir [[${pc_includedir}]])
  set(version ${PROJECT_VERSION})
  configure_file([[${CMAKE_CURRENT_LIST_DIR}/orva.pc.in]] [[${PROJECT_BINARY_DIR}/orva.pc]] @ONLY)")
install(FILES ${PROJECT_BINARY_DIR}/orva.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
