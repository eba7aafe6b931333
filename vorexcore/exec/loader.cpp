#include "vorexcore/exec/loader.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <set>

#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

std::string system_text(int error) { return std::error_code(error, std::generic_category()).message(); }

class File {
public:
    explicit File(int descriptor) : descriptor(descriptor) {}
    ~File() { close(); }
    File(const File&) = delete;
    explicit operator bool() const { return descriptor >= 0; }

    /// 0 or the system's error.
    int read(std::string& out, std::size_t most) const {
        struct stat status {};
        if (fstat(descriptor, &status) != 0) return errno;
        if (S_ISDIR(status.st_mode)) return EISDIR;
        if (!S_ISREG(status.st_mode)) return EINVAL;  // a pipe would wait for ever
        // The last byte shows that the end has come.
        out.resize(std::min(static_cast<std::size_t>(status.st_size) + 1, most));
        for (std::size_t at = 0; at < most;) {
            if (at == out.size()) out.resize(at + 1);  // it has grown meanwhile
            const ssize_t count = ::read(descriptor, out.data() + at, out.size() - at);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) return errno;
            if (count == 0) {
                out.resize(at);
                return 0;
            }
            at += static_cast<std::size_t>(count);
        }
        return 0;
    }
    int write_all(std::string_view content) const {
        while (!content.empty()) {
            const ssize_t count = ::write(descriptor, content.data(), content.size());
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) return errno;
            content.remove_prefix(static_cast<std::size_t>(count));
        }
        return 0;
    }
    /// Waits until no other open file of any process has the lock; it ends with this one.
    int lock() const {
        while (::flock(descriptor, LOCK_EX) != 0)
            if (errno != EINTR) return errno;
        return 0;
    }
    int close() {
        const int closed = descriptor >= 0 ? ::close(descriptor) : 0;
        descriptor = -1;
        return closed == 0 ? 0 : errno;
    }

private:
    int descriptor;
};

class FolderLoader : public FileLoader {
public:
    explicit FolderLoader(const fs::path& folder) {
        std::error_code error;
        root = fs::weakly_canonical(folder, error);
        if (error) root = fs::absolute(folder).lexically_normal();
    }

    Result<std::optional<std::string>> find(std::string_view path, Content) override {
        return find_start(path, std::string::npos);
    }

    Result<std::optional<std::string>> find_start(std::string_view path, std::size_t bytes) override {
        const fs::path file = TRY(inside(path));
        std::string content;
        const File opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        const int error = opened ? opened.read(content, bytes) : errno;
        if (!opened && (error == ENOENT || error == ENOTDIR)) return std::optional<std::string>();
        if (error) return Failure{fmt::format("Cannot read '{}': {}", path, system_text(error))};
        return std::optional(std::move(content));
    }

    bool exists(std::string_view path) override {
        const auto file = inside(path);
        std::error_code error;
        return file && fs::is_regular_file(*file, error);
    }

    Result<> write(std::string_view path, std::string_view content, Content) override {
        const fs::path file = TRY(inside(path));
        std::error_code failed;
        fs::create_directories(file.parent_path(), failed);
        if (failed) return Failure{fmt::format("Cannot create directory for '{}': {}", path, failed.message())};
        if (const int error = replace(file, content))
            return Failure{fmt::format("Cannot write '{}': {}", path, system_text(error))};
        return {};
    }

    Result<> change(std::string_view path, Content kind, const Change& change) override {
        std::error_code ignored;  // opening tells
        fs::create_directories(root, ignored);
        const File folder(::open(root.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (const int error = folder ? folder.lock() : errno)
            return Failure{fmt::format("Cannot write '{}': {}", path, system_text(error))};
        return write(path, TRY(change(TRY(find(path, kind)))), kind);
    }

    Result<std::vector<std::string>> list(std::string_view requested) override {
        const std::string_view path = trim(requested);
        const bool whole = path.empty() || path == "/";
        const fs::path folder = whole ? root : TRY(inside(path));
        std::error_code error;
        if (!fs::exists(folder, error)) return Failure{fmt::format("Directory '{}' does not exist", path)};
        if (!fs::is_directory(folder, error)) return Failure{fmt::format("'{}' is not a directory", path)};
        std::set<std::string> names;
        fs::directory_iterator entry(folder, error);
        for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
            std::error_code unreadable;
            const std::string name = entry->path().filename();
            if (!name.starts_with('.') && fs::is_regular_file(entry->symlink_status(unreadable))) names.insert(name);
        }
        if (error) return Failure{fmt::format("Cannot list '{}': {}", path, error.message())};
        return std::vector<std::string>(names.begin(), names.end());
    }

private:
    Result<fs::path> inside(std::string_view path) const {
        const std::string clean = TRY(clean_path(path));
        std::error_code error;
        const fs::path file = fs::weakly_canonical(root / clean, error);
        if (error) return Failure{fmt::format("Cannot resolve path '{}': {}", path, error.message())};
        if (std::ranges::mismatch(root, file).in1 != root.end())
            return Failure{fmt::format("Access denied: path '{}' is outside the game directory", path)};
        return file;
    }

    /// A reader sees the old file or the new one, and so does whoever starts after a crash.
    static int replace(const fs::path& file, std::string_view content) {
        std::string temporary = file.parent_path() / ".saving-XXXXXX";
        File opened(::mkostemp(temporary.data(), O_CLOEXEC));
        if (!opened) return errno;
        int error = opened.write_all(content);
        struct stat before {};
        const mode_t mode = ::stat(file.c_str(), &before) == 0 ? before.st_mode & 07777 : 0644;
        ::chmod(temporary.c_str(), mode);
        if (const int closed = opened.close(); !error) error = closed;
        if (!error && std::rename(temporary.c_str(), file.c_str()) != 0) error = errno;
        if (error) ::unlink(temporary.c_str());
        return error;
    }

    fs::path root;
};

class LayeredLoader : public FileLoader {
public:
    explicit LayeredLoader(std::vector<std::shared_ptr<FileLoader>> layers) : layers(std::move(layers)) {}

    Result<std::optional<std::string>> find(std::string_view path, Content kind) override {
        return find_from(0, path, kind);
    }
    Result<std::optional<std::string>> find_start(std::string_view path, std::size_t bytes) override {
        for (const auto& layer : layers)
            if (auto found = TRY(layer->find_start(path, bytes))) return found;
        return std::nullopt;
    }
    bool exists(std::string_view path) override {
        return std::ranges::any_of(layers, [&](auto& layer) { return layer->exists(path); });
    }
    bool is_save(std::string_view path) override { return layers.front()->exists(path); }
    Result<> write(std::string_view path, std::string_view content, Content kind) override {
        return layers.front()->write(path, content, kind);
    }
    Result<> change(std::string_view path, Content kind, const Change& change) override {
        return layers.front()->change(path, kind, [&](std::optional<std::string> content) -> Result<std::string> {
            if (!content) content = TRY(find_from(1, path, kind));
            return change(std::move(content));
        });
    }
    Result<std::vector<std::string>> list(std::string_view folder) override {
        // It may be in one layer only; where it is nowhere, the last one says so.
        std::set<std::string> names;
        Result<std::vector<std::string>> last;
        bool is_found = false;
        for (const auto& layer : layers) {
            last = layer->list(folder);
            if (!last) continue;
            names.insert(last->begin(), last->end());
            is_found = true;
        }
        if (!is_found) return last;
        return std::vector<std::string>(names.begin(), names.end());
    }

private:
    Result<std::optional<std::string>> find_from(std::size_t first, std::string_view path, Content kind) {
        for (std::size_t i = first; i < layers.size(); ++i)
            if (auto found = TRY(layers[i]->find(path, kind))) return found;
        return std::nullopt;
    }

    const std::vector<std::shared_ptr<FileLoader>> layers;
};

}  // namespace

static Result<std::string> content_of(std::string_view path, std::optional<std::string> found) {
    if (!found) return Failure{fmt::format("Cannot read '{}': {}", path, system_text(ENOENT))};
    return std::move(*found);
}

Result<std::string> FileLoader::read(std::string_view path, Content kind) {
    return content_of(path, TRY(find(path, kind)));
}

Result<std::string> FileLoader::read_start(std::string_view path, std::size_t bytes) {
    return content_of(path, TRY(find_start(path, bytes)));
}

Result<std::optional<std::string>> FileLoader::find_start(std::string_view path, std::size_t bytes) {
    auto found = TRY(find(path, Content::bytes));
    if (found && found->size() > bytes) found = found->substr(0, bytes);
    return found;
}

Result<std::string> FileLoader::read_text(std::string_view path) {
    std::string content = TRY(read(path, Content::text));
    if (valid_utf8(content) != content)
        return Failure{fmt::format("Cannot read '{}': stream did not contain valid UTF-8", path)};
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // some editors put it in front of each text
    if (content.starts_with(byte_order_mark)) content.erase(0, byte_order_mark.size());
    return content;
}

Result<std::string> clean_path(std::string_view path) {
    if (const std::size_t end = path.find('\0'); end != path.npos)
        return Failure{fmt::format("Invalid path: {}", path.substr(0, end))};
    if (path.starts_with('/') || path.starts_with('\\'))
        return Failure{fmt::format("Absolute paths not allowed: {}", path)};
    std::string clean;
    for (std::size_t at = 0; at <= path.size();) {
        const std::size_t end = std::min(path.find_first_of("/\\", at), path.size());
        const std::string_view name = path.substr(at, end - at);
        at = end + 1;
        if (name.empty() || name == ".") continue;
        if (name == "..") return Failure{fmt::format("Path traversal not allowed: {}", path)};
        (clean += clean.empty() ? "" : "/") += name;
    }
    return clean;
}

std::shared_ptr<FileLoader> make_folder_loader(const fs::path& folder) {
    return std::make_shared<FolderLoader>(folder);
}

std::shared_ptr<FileLoader> make_layered_loader(std::vector<std::shared_ptr<FileLoader>> layers) {
    return std::make_shared<LayeredLoader>(std::move(layers));
}

}  // namespace vorex
