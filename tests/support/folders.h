// Where tests and benchmarks find what they work with. No path ends in a slash.
#pragma once
#include <string>

namespace vorex {

std::string source_folder();   // the project's root
std::string program_folder();  // vorexnet-server, play-alone and the others of this build
/// The packages of tests/package.json. With it as NODE_PATH, `require` finds them.
std::string npm_folder();

}  // namespace vorex
