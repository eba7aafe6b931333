// The server's log: a line at a time, from any thread. A log that can't be written, on a full disk, ends nothing.
#pragma once
#include <fmt/core.h>

#include <cstdio>
#include <string>
#include <utility>

namespace vorex {

inline void write_line(std::FILE* to, std::string line) {
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), to);
}

/// To standard output.
template <class... Values>
void say(fmt::format_string<Values...> line, Values&&... values) {
    write_line(stdout, fmt::format(line, std::forward<Values>(values)...));
}

/// To standard error.
template <class... Values>
void warn(fmt::format_string<Values...> line, Values&&... values) {
    write_line(stderr, fmt::format(line, std::forward<Values>(values)...));
}

}  // namespace vorex
