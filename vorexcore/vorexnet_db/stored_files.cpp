#include "vorexcore/vorexnet_db/stored_files.h"

#include <algorithm>
#include <set>

#include "vorexcore/vorexnet_db/names.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

class StoredFiles : public FileLoader {
public:
    StoredFiles(std::shared_ptr<ServerStore> store, Result<FileOwner> owner, std::optional<std::uint64_t> quota_bytes,
                std::vector<std::shared_ptr<FileLoader>> below)
        : store(std::move(store)), owner(std::move(owner)), quota_bytes(quota_bytes), below(std::move(below)) {}

    Result<std::optional<std::string>> find(std::string_view path, Content kind) override {
        TRY(clean_path(path));
        if (may_be_saved(path)) {
            auto saved = TRY(store->load_file(*owner, path));
            if (saved && kind == Content::bytes)
                if (auto bytes = from_base64(*saved)) saved = std::move(*bytes);  // else it was saved as text
            if (saved) return saved;
        }
        for (const auto& files : below)
            if (auto found = TRY(files->find(path, kind))) return found;
        return std::nullopt;
    }

    bool exists(std::string_view path) override {
        if (!clean_path(path)) return false;
        if (may_be_saved(path))
            if (const auto saved = store->file_exists(*owner, path); saved && *saved) return true;
        return std::any_of(below.begin(), below.end(), [&](auto& files) { return files->exists(path); });
    }

    Result<> write(std::string_view path, std::string_view content, Content kind) override {
        if (!owner) return Failure{owner.error()};
        return kind == Content::bytes ? store->save_file_bytes(*owner, path, content, quota_bytes)
                                      : store->save_file(*owner, path, content, quota_bytes);
    }

    Result<std::vector<std::string>> list(std::string_view requested) override {
        const auto trimmed = trim(requested);
        auto folder = trimmed == "/" ? "" : TRY(clean_path(trimmed));
        if (!folder.empty()) folder += '/';
        std::set<std::string> names;
        if (owner) {
            auto saved = TRY(store->list_files(*owner, folder));
            names.insert(saved.begin(), saved.end());
        }
        // A folder may be in one place only; where it is nowhere, the last one says so.
        Result<std::vector<std::string>> last;
        bool is_found = !names.empty();
        for (const auto& files : below) {
            last = files->list(requested);
            if (!last) continue;
            names.insert(last->begin(), last->end());
            is_found = true;
        }
        if (!is_found) return last;
        return std::vector<std::string>(names.begin(), names.end());
    }

private:
    bool may_be_saved(std::string_view path) const { return owner && normalize_storage_path(path); }

    const std::shared_ptr<ServerStore> store;
    const Result<FileOwner> owner;
    const std::optional<std::uint64_t> quota_bytes;
    const std::vector<std::shared_ptr<FileLoader>> below;
};

}  // namespace

std::shared_ptr<FileLoader> make_stored_files(std::shared_ptr<ServerStore> store, Result<FileOwner> owner,
                                              std::optional<std::uint64_t> quota_bytes,
                                              std::vector<std::shared_ptr<FileLoader>> below) {
    return std::make_shared<StoredFiles>(std::move(store), std::move(owner), quota_bytes, std::move(below));
}

}  // namespace vorex
