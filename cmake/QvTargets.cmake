# The few shapes that all targets of this project have. Sources are found by folder: a new file needs no line here.
include(${CMAKE_CURRENT_LIST_DIR}/QvPlugin.cmake)

# qv_tests(<program> <folder> <library>...): one test program of all *.cpp in the folder, run by ctest under its name.
function(qv_tests program folder)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  if(NOT QV_TESTS OR NOT sources)
    return()
  endif()
  add_executable(${program} ${sources})
  target_include_directories(${program} PRIVATE ${folder} ${PROJECT_SOURCE_DIR}/platform/tests) # RecordedLog.h ...
  target_link_libraries(${program} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
  # Tests call their helpers as they like: each source stays alone where others are read together.
  set_target_properties(${program} PROPERTIES UNITY_BUILD OFF)
  add_test(NAME ${program} COMMAND ${program})
  set_tests_properties(${program} PROPERTIES TIMEOUT 600)
endfunction()
