// A font for tests.
#pragma once
#include <initializer_list>
#include <string>
#include <utility>

namespace vorex {

/// A TrueType file of measures alone, 1000 units to the size: lines are 1200 apart, "0" is 500 wide, "1" 250, and every
/// other character 700.
inline std::string small_font() {
    const auto words = [](std::initializer_list<int> numbers) {
        std::string bytes;
        for (const int number : numbers) bytes += {char(number >> 8), char(number)};
        return bytes;
    };
    const std::pair<std::string, std::string> tables[] = {
        {"cmap", words({0, 1, 3, 1, 0, 12, 6, 14, 0, '0', 2, 1, 2, 0})},
        {"glyf", words({0, 0})},
        {"head", words({1, 0, 0, 0, 0, 0, 0x5F0F, 0x3CF5, 0, 1000}) + std::string(36, 0)},
        {"hhea", words({1, 0, 900, -200, 100}) + std::string(24, 0) + words({3})},
        {"hmtx", words({700, 0, 500, 0, 250, 0})},
        {"loca", words({0, 0, 0, 0})},
        {"maxp", words({1, 0, 3}) + std::string(26, 0)},
    };
    std::string directory = words({1, 0, std::size(tables), 0, 0, 0}), content;
    for (const auto& [tag, table] : tables) {
        directory += tag + words({0, 0, 0, int(12 + 16 * std::size(tables) + content.size()), 0, int(table.size())});
        content += table;
    }
    return directory + content;
}

}  // namespace vorex
