# What everything built here has in common.

# The phone's plain char has no sign, and its results must not depend on fused operations.
add_compile_options(-Wall -Wextra -funsigned-char -ffp-contract=off)
if(CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
  add_compile_options(-march=x86-64-v2)
endif()

if(NOT PICTRAL_RELEASE AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  add_compile_options(-fno-semantic-interposition)
endif()

if(PICTRAL_SANITIZE STREQUAL "address")
  # vptr wants type information of classes that only companion libraries define.
  add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined -fno-sanitize=vptr)
elseif(PICTRAL_SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread -fno-omit-frame-pointer)
  add_link_options(-fsanitize=thread)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

# pictral_companion(name sources... [LIBS libraries...] [USES_PICTRAL] [USES_FILES])
#   name          lib<name>.so, opened by the library at run time
#   USES_PICTRAL  it calls or derives from what libPictral.so exports
#   USES_FILES    it opens files by the phone's paths
# Only what PICTRAL_COMPANION_API marks can be looked up in it.
function(pictral_companion name)
  cmake_parse_arguments(ARG "USES_PICTRAL;USES_FILES" "" "LIBS" ${ARGN})
  add_library(${name} SHARED ${ARG_UNPARSED_ARGUMENTS})
  set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET hidden VISIBILITY_INLINES_HIDDEN ON
                                           LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/companions)
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/include ${PROJECT_SOURCE_DIR}/companions)
  target_link_libraries(${name} PRIVATE platform Threads::Threads ${ARG_LIBS})
  if(ARG_USES_PICTRAL)
    target_link_libraries(${name} PRIVATE Pictral)
  endif()
  if(ARG_USES_FILES)
    target_link_libraries(${name} PRIVATE platform_files)
  endif()
  set_property(GLOBAL APPEND PROPERTY PICTRAL_COMPANIONS ${name})
endfunction()
