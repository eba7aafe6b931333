// Files for a test to work on.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <system_error>

namespace vorex {

/// The path of a new, empty folder that no other test has. The folder goes with this object.
struct ScratchFolder : std::filesystem::path {
    ScratchFolder() {
        std::string name = std::filesystem::temp_directory_path() / "vorex-test-XXXXXX";
        if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
        assign(name);
    }
    ScratchFolder(const ScratchFolder&) = delete;
    ~ScratchFolder() { std::filesystem::remove_all(*this); }
};

/// Empty if there is no such file.
inline std::string file_content(const std::filesystem::path& file) {
    std::ostringstream content;
    content << std::ifstream(file, std::ios::binary).rdbuf();
    return content.str();
}

/// Makes the folders on its way, too.
inline void put_file(const std::filesystem::path& file, std::string_view content) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << content;
}

}  // namespace vorex
