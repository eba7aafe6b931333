# How every module, program, test and benchmark of the project is built.
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

add_library(project_options INTERFACE)
target_include_directories(project_options INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_options(project_options INTERFACE -Wall -Wextra -Werror -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # g++ 12 gives false alarms inside strings, vectors, optionals and variants when it optimises. The presets with clang
  # and its sanitizers find the real ones.
  target_compile_options(project_options INTERFACE -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread
    -Wno-array-bounds -Wno-free-nonheap-object -Wno-maybe-uninitialized -Wno-nonnull)
endif()
target_compile_definitions(project_options INTERFACE $<$<CONFIG:Debug>:_GLIBCXX_ASSERTIONS>)
target_link_libraries(project_options INTERFACE Threads::Threads)

# The .cpp files of the current folder and of those below it, but for folders that have a CMakeLists.txt of their own.
function(vorex_sources result)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  file(GLOB others ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(other ${others})
    get_filename_component(other ${other} DIRECTORY)
    file(GLOB_RECURSE theirs ${other}/*.cpp)
    list(REMOVE_ITEM sources ${theirs})
  endforeach()
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# Reading headers is most of the compile time, so those that nearly every file needs and that rarely change are
# compiled once. Each set stands in cmake/precompiled/. The `clang` preset does without, and so finds a missing include.
function(vorex_precompiled set)
  file(CONFIGURE OUTPUT precompiled_${set}.cpp CONTENT "")
  add_library(precompiled-${set} OBJECT EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/precompiled_${set}.cpp)
  target_link_libraries(precompiled-${set} PRIVATE project_options ${ARGN})
  target_compile_options(precompiled-${set} PRIVATE -pthread)
  target_precompile_headers(precompiled-${set} PRIVATE ${CMAKE_SOURCE_DIR}/cmake/precompiled/${set}.h)
endfunction()
function(vorex_use_precompiled target set)
  if(set AND NOT CMAKE_DISABLE_PRECOMPILE_HEADERS)
    target_compile_options(${target} PRIVATE -pthread)  # some libraries ask for it, and both sides must agree
    target_precompile_headers(${target} REUSE_FROM precompiled-${set})
  endif()
endfunction()
vorex_precompiled(standard)
vorex_precompiled(records)

# A library of the folder's files. Its CMakeLists.txt may set PRECOMPILED to another set, or to none.
#   vorex_module(vorexrecord USES vorexerror fmt)
function(vorex_module name)
  cmake_parse_arguments(module "" "" "USES" ${ARGN})
  vorex_sources(sources)
  add_library(${name} STATIC ${sources})
  target_link_libraries(${name} PUBLIC project_options ${module_USES})
  vorex_use_precompiled(${name} "${PRECOMPILED}")
endfunction()

# Turns a file into an array of bytes that the program carries with it:
#   vorex_embed(vorexgrammar classic.peg classic_grammar)
# gives `extern const std::string_view classic_grammar;` a definition.
function(vorex_embed target file symbol)
  set(source ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  set(output ${CMAKE_CURRENT_BINARY_DIR}/${symbol}.cpp)
  add_custom_command(OUTPUT ${output}
    COMMAND ${CMAKE_COMMAND} -DSOURCE=${source} -DOUTPUT=${output} -DSYMBOL=${symbol} -P ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
    DEPENDS ${source} ${CMAKE_SOURCE_DIR}/cmake/embed.cmake)
  target_sources(${target} PRIVATE ${output})
endfunction()

# Embeds a grammar, and writes a header that names its rules, each enumerator being its rule's number. That happens while
# configuring, so it stands before anything that includes it compiles, and is touched only when a rule comes or goes.
function(vorex_grammar target name namespace)
  vorex_embed(${target} ${name}.peg ${name}_grammar_file)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${name}.peg)
  file(READ ${name}.peg grammar)
  string(REGEX MATCHALL "\n[A-Za-z0-9_]+ \\(" rules "${grammar}")
  list(TRANSFORM rules REPLACE "\n(.+) \\(" "    \\1,\n")
  string(JOIN "" rules ${rules})
  string(REPLACE " float," " float_," rules "${rules}")  # a word of C++
  file(CONFIGURE OUTPUT ${name}_rules.h @ONLY CONTENT
    "#pragma once\n#include <cstdint>\n\nnamespace ${namespace} {\nenum Rule : std::int16_t {\n${rules}};\n}\n")
endfunction()
