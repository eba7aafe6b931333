// Reading and writing records as JSON.
#pragma once
#include "vorexrecord/record.h"

namespace vorex::record {

/// Reads one document. On failure returns the reason with its position; `to` may then be partly filled.
std::optional<std::string> read_json(std::string_view text, const Type& type, void* to);
template <class T>
std::optional<std::string> read_json(std::string_view text, T& to) {
    return read_json(text, type_of<T>, &to);
}

enum class Layout { compact, indented };

/// Appends a value; numbers that aren't finite become null.
void write_json(std::string& out, const Type& type, const void* from, Layout layout = Layout::compact);
template <class T>
std::string to_json(const T& from, Layout layout = Layout::compact) {
    std::string out;
    write_json(out, type_of<T>, &from, layout);
    return out;
}

/// Writes a file, indented. Returns why it must not be saved if reading it would give something else or nothing.
std::optional<std::string> save_json(std::string& out, const Type& type, const void* from);
template <class T>
std::optional<std::string> save_json(std::string& out, const T& from) {
    return save_json(out, type_of<T>, &from);
}

void write_quoted(std::string& out, std::string_view text);
/// The fewest digits that read back to the same value, always with a fraction or an exponent. The value is finite.
void write_number(std::string& out, double value, bool single);

/// Any JSON value, as it came.
struct Json {
    UNION(Json, std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, std::vector<Json>,
          std::map<std::string, Json>)
};

}  // namespace vorex::record
