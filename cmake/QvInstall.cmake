# The libraries with their headers, and the package behind find_package(QvFoundation).
include(CMakePackageConfigHelpers)

install(TARGETS QvMath QvPlatform QvFoundation EXPORT QvFoundationTargets
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
foreach(folder math platform library)
  install(DIRECTORY ${folder}/include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/QvFoundation)
endforeach()

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/QvFoundation)
install(EXPORT QvFoundationTargets NAMESPACE Qv:: DESTINATION ${package_folder})
configure_package_config_file(cmake/QvFoundationConfig.cmake.in ${CMAKE_BINARY_DIR}/QvFoundationConfig.cmake
  INSTALL_DESTINATION ${package_folder})
write_basic_package_version_file(${CMAKE_BINARY_DIR}/QvFoundationConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/QvFoundationConfig.cmake ${CMAKE_BINARY_DIR}/QvFoundationConfigVersion.cmake
  DESTINATION ${package_folder})
