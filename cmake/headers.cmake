# Compiles all headers in one file, so that no name comes to mean two things and any module can use any above it.
# The modules that embed a script engine are left out: only they have the flags for its headers.
file(GLOB_RECURSE headers CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/vorex*/*.h)
list(FILTER headers INCLUDE REGEX "^vorex")
list(FILTER headers EXCLUDE REGEX "^vorexcore/(python|lua|javascript)/")
list(TRANSFORM headers REPLACE "(.+)" "#include \"\\1\"\n")
string(JOIN "" text ${headers})
file(CONFIGURE OUTPUT all_headers.cpp CONTENT "${text}")
add_library(all-headers OBJECT ${CMAKE_BINARY_DIR}/all_headers.cpp)
target_link_libraries(all-headers PRIVATE project_options vorexgrammar)
