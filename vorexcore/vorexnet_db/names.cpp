#include "vorexcore/vorexnet_db/names.h"

#include <fmt/format.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "vorexcore/value/letters.h"

namespace vorex {

Result<std::string> normalize_storage_path(std::string_view path) {
    std::string rest(trim(path));
    if (rest.empty()) return Failure{"Storage path is empty"};
    std::replace(rest.begin(), rest.end(), '\\', '/');
    if (rest.starts_with('/')) return Failure{fmt::format("Storage path \"{}\" must be relative", path)};

    std::string normal;
    for (std::size_t from = 0, to; from < rest.size(); from = to + 1) {
        to = std::min(rest.find('/', from), rest.size());
        const auto name = std::string_view(rest).substr(from, to - from);
        if (name.empty() || name == ".") continue;
        if (name == "..")
            return Failure{fmt::format("Storage path \"{}\" attempts a parent-directory traversal", path)};
        if (!normal.empty()) normal += '/';
        normal += name;
    }
    if (normal.empty()) return Failure{fmt::format("Storage path \"{}\" is empty after normalization", path)};
    return normal;
}

std::string name_key(std::string_view username) { return composed(folded_case(composed(username))); }

Result<> validate_table_prefix(std::string_view prefix) {
    constexpr std::size_t most = 32;
    if (prefix.size() > most)
        return Failure{fmt::format("table prefix is too long ({} bytes; max {})", prefix.size(), most)};
    const bool plain = std::all_of(prefix.begin(), prefix.end(), [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    });
    if (plain) return {};
    return Failure{fmt::format("table prefix \"{}\" must contain only ASCII letters, digits, and underscore", prefix)};
}

bool is_sqlite_name(std::string_view path) { return path == ":memory:" || path.starts_with("file:"); }

std::string absolute_sqlite_name(const std::string& name) {
    if (!is_sqlite_name(name)) return (std::filesystem::current_path() / name).lexically_normal();
    const std::string rest = name.substr(name.find(':') + 1);
    if (name == ":memory:" || rest.starts_with(":memory:") || rest.starts_with('/')) return name;
    std::string address = "file:";
    for (const char letter : (std::filesystem::current_path() / "").string())
        address += letter == '%' || letter == '?' || letter == '#' ? fmt::format("%{:02X}", int(letter))
                                                                   : std::string(1, letter);
    return address + rest;
}

std::string default_db_path() {
    const char* home = std::getenv("HOME");
    if (!home) {
        const passwd* user = getpwuid(getuid());
        home = user ? user->pw_dir : nullptr;
    }
    return home ? std::string(home) + "/.config/vorexbasic/vorexnet.db" : "vorexnet.db";
}

}  // namespace vorex
