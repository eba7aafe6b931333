// All that reads what others made. Damaged input tries each row in a test, and fuzz/ searches one for as long as you
// like.
#pragma once
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorex {

using Inputs = std::vector<std::string>;

struct Reader {
    const char* name;
    Inputs (*good)();
    std::string_view bytes;                                                 // of its notation, see `Damage`
    bool (*read)(std::string input, const std::filesystem::path& scratch);  // false: refused
    int tries;
};

extern const std::span<const Reader> readers;

}  // namespace vorex
