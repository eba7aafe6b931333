#include "vorexcore/server/start/temporary_path.h"

#include <fmt/format.h>
#include <stdlib.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace vorex {

namespace fs = std::filesystem;

/// The server changes its folder while it starts, so the name must not depend on it.
static Result<std::string> pattern(std::string_view beginning, std::string_view ending) {
    std::error_code fault;
    const auto folder = fs::temp_directory_path(fault);
    if (fault) return Failure{fault.message()};
    return (fs::absolute(folder) / fmt::format("{}XXXXXX{}", beginning, ending)).string();
}

Result<TemporaryPath> TemporaryPath::make_file(std::string_view beginning, std::string_view ending) {
    auto name = TRY(pattern(beginning, ending));
    const int file = mkstemps(name.data(), int(ending.size()));
    if (file < 0) return Failure{std::strerror(errno)};
    close(file);
    return TemporaryPath(name);
}

Result<TemporaryPath> TemporaryPath::make_folder(std::string_view beginning) {
    auto name = TRY(pattern(beginning, ""));
    if (!mkdtemp(name.data())) return Failure{std::strerror(errno)};
    return TemporaryPath(name);
}

TemporaryPath::~TemporaryPath() {
    std::error_code ignored;
    if (!place.empty()) fs::remove_all(place, ignored);
}

}  // namespace vorex
