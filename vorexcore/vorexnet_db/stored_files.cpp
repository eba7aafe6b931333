#include "vorexcore/vorexnet_db/stored_files.h"

#include <fmt/format.h>

#include "vorexcore/vorexnet_db/names.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

class StoredFiles : public FileLoader {
public:
    StoredFiles(std::shared_ptr<ServerStore> store, Result<FileOwner> owner, std::optional<std::uint64_t> quota_bytes)
        : store(std::move(store)), owner(std::move(owner)), quota_bytes(quota_bytes) {}

    Result<std::optional<std::string>> find(std::string_view path, Content kind) override {
        TRY(clean_path(path));
        if (!may_be_saved(path)) return std::nullopt;
        return store->load_file(*owner, path, kind);
    }

    bool exists(std::string_view path) override {
        if (!clean_path(path) || !may_be_saved(path)) return false;
        // While the store can't tell, it may be there: who took it for missing would begin anew and save over it.
        const auto is_saved = store->file_exists(*owner, path);
        return !is_saved || *is_saved;
    }

    Result<> write(std::string_view path, std::string_view content, Content kind) override {
        if (!owner) return Failure{owner.error()};
        return store->save_file(*owner, path, content, quota_bytes, kind);
    }

    Result<> change(std::string_view path, Content kind, const Change& change) override {
        if (!owner) return Failure{owner.error()};
        return store->change_file(*owner, path, change, quota_bytes, kind);
    }

    Result<std::vector<std::string>> list(std::string_view requested) override {
        const auto trimmed = trim(requested);
        auto folder = trimmed == "/" ? "" : TRY(clean_path(trimmed));
        if (!folder.empty()) folder += '/';
        auto names = owner ? TRY(store->list_files(*owner, folder)) : std::vector<std::string>();
        if (names.empty()) return Failure{fmt::format("Nothing is saved in '{}'", requested)};
        return names;
    }

private:
    bool may_be_saved(std::string_view path) const { return owner && normalize_storage_path(path); }

    const std::shared_ptr<ServerStore> store;
    const Result<FileOwner> owner;
    const std::optional<std::uint64_t> quota_bytes;
};

}  // namespace

std::shared_ptr<FileLoader> make_stored_files(std::shared_ptr<ServerStore> store, Result<FileOwner> owner,
                                              std::optional<std::uint64_t> quota_bytes,
                                              std::vector<std::shared_ptr<FileLoader>> below) {
    below.insert(below.begin(), std::make_shared<StoredFiles>(std::move(store), std::move(owner), quota_bytes));
    return make_layered_loader(std::move(below));
}

}  // namespace vorex
