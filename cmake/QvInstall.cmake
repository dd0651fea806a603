# The libraries with their headers, and the package behind find_package(QvFoundation).
include(CMakePackageConfigHelpers)

# The headers ask the same of those who include them.
foreach(target QvMath QvPlatform QvFoundation)
  target_compile_features(${target} PUBLIC cxx_std_20)
endforeach()

install(TARGETS QvMath QvPlatform QvFoundation QvArchives EXPORT QvFoundationTargets
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
# Plug-ins lie beside the libraries, where the plug-in manager looks for them.
install(TARGETS QvFoundationPlugin QvSimNetworkOpenDDS LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
foreach(folder math platform library)
  install(DIRECTORY ${folder}/include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/QvFoundation)
endforeach()

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/QvFoundation)
install(EXPORT QvFoundationTargets NAMESPACE Qv:: DESTINATION ${package_folder})
configure_package_config_file(cmake/QvFoundationConfig.cmake.in ${CMAKE_BINARY_DIR}/QvFoundationConfig.cmake
  INSTALL_DESTINATION ${package_folder})
write_basic_package_version_file(${CMAKE_BINARY_DIR}/QvFoundationConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/QvFoundationConfig.cmake ${CMAKE_BINARY_DIR}/QvFoundationConfigVersion.cmake
  cmake/QvPlugin.cmake DESTINATION ${package_folder})

if(QV_TESTS)
  string(TOUPPER "${CMAKE_BUILD_TYPE}" build_type)
  add_test(NAME package COMMAND ${CMAKE_COMMAND} -DBUILD=${CMAKE_BINARY_DIR} -DSOURCE=${PROJECT_SOURCE_DIR}
    -DWORK=${CMAKE_BINARY_DIR}/package "-DFLAGS=${CMAKE_CXX_FLAGS_${build_type}}"
    -P ${PROJECT_SOURCE_DIR}/cmake/TestPackage.cmake)
endif()
