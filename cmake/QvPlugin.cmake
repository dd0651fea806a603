# qv_plugin(<name> <folder> <library>...): the plug-in <name>.qvp of all *.cpp in the folder. A new file needs no line.
# The library looks for plug-ins beside the program that loads them, and beside itself.
function(qv_plugin name folder)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  add_library(${name} MODULE ${sources})
  set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX ".qvp")
  target_link_libraries(${name} PRIVATE ${ARGN})
  target_link_options(${name} PRIVATE -Wl,-z,defs) # What is missing shows here, not when a host loads the plug-in.
endfunction()
