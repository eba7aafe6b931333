// How a program reaches its files: by names inside its game, and nothing outside.
#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// Files of a game by path, with `/` or `\` between names. Failures are ready for the game's author to read. Any thread
/// may call it; it may take long, so call it inside channel_blocking().
class FileLoader {
public:
    /// A store may keep texts and bytes differently, but each can be read as the other.
    enum class Content : std::uint8_t { text, bytes };
    using Change = std::function<Result<std::string>(std::optional<std::string> content)>;

    virtual ~FileLoader() = default;
    /// Nothing if there is no such file; a file that can't be read is a failure.
    virtual Result<std::optional<std::string>> find(std::string_view path, Content kind) = 0;
    /// The same for those who need no more than the first bytes of a file that may be large.
    virtual Result<std::optional<std::string>> find_start(std::string_view path, std::size_t bytes);
    /// Also where nobody can tell at the moment, so that whoever relies on it hears from find() why.
    virtual bool exists(std::string_view path) = 0;
    /// What it reads there was saved while the game ran, so that anybody may have had a hand in it.
    virtual bool is_save(std::string_view) { return false; }
    /// In place of what was there, which stays whole if this fails.
    virtual Result<> write(std::string_view path, std::string_view content, Content kind) = 0;
    /// Writes what `change` makes of what find() gives. Others who change the file wait meanwhile, so that nothing of
    /// theirs is lost. `change` may be called more than once, on any thread.
    virtual Result<> change(std::string_view path, Content kind, const Change& change) = 0;
    /// The files in a folder, in ascending byte order, without folders and names that begin with a dot.
    virtual Result<std::vector<std::string>> list(std::string_view folder) = 0;

    /// A file that must be there.
    Result<std::string> read(std::string_view path, Content kind = Content::bytes);
    Result<std::string> read_start(std::string_view path, std::size_t bytes);
    /// The same for one that must be a text.
    Result<std::string> read_text(std::string_view path);
};

/// The names in a relative path, with `/` between them. What leads out of the game is refused.
Result<std::string> clean_path(std::string_view path);

/// Reads and writes one folder. Links are followed only as long as they stay inside it.
std::shared_ptr<FileLoader> make_folder_loader(const std::filesystem::path& folder);

/// Writes to the first of them. Each hides files of the same name in the next.
std::shared_ptr<FileLoader> make_layered_loader(std::vector<std::shared_ptr<FileLoader>> layers);

}  // namespace vorex
