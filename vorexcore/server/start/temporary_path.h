// Files and folders that are gone when the server ends.
#pragma once
#include <filesystem>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// Lies in the system's temporary folder under a name that nobody can guess, and is deleted with this object.
class TemporaryPath {
public:
    static Result<TemporaryPath> make_file(std::string_view beginning, std::string_view ending);
    static Result<TemporaryPath> make_folder(std::string_view beginning);

    TemporaryPath(TemporaryPath&& other) noexcept : place(std::move(other.place)) { other.place.clear(); }
    TemporaryPath& operator=(TemporaryPath&& other) noexcept {
        place.swap(other.place);
        return *this;
    }
    ~TemporaryPath();

    const std::filesystem::path& path() const { return place; }

private:
    explicit TemporaryPath(std::filesystem::path place) : place(std::move(place)) {}
    std::filesystem::path place;
};

}  // namespace vorex
