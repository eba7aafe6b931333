// The files that games save.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "vorexcore/value/letters.h"
#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/vorexnet_db/rows.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/unix_time.h"

namespace vorex {

/// What a file's row holds.
struct FileRow {
    std::string content;
    std::optional<std::string> encoding;  // none: an older release saved it
    // For one in parts: their number, and what they hold together.
    std::optional<std::int64_t> parts, size;

    bool operator==(const FileRow&) const = default;
};

static void read(Columns& from, FileRow& to) {
    to = {from.text(), from.text_or_none(), from.next_or_none<std::int64_t>(), from.next_or_none<std::int64_t>()};
}

namespace {

constexpr std::string_view as_text = "text", as_base64 = "base64";

constexpr std::string_view total_size = "CAST(COALESCE(SUM(COALESCE(size, {length})), 0) AS {i64})";

/// Whoever saves waits for the transaction before theirs. So none carries more of a file than this, and what is larger
/// is kept in parts.
constexpr std::size_t longest_part = 1 << 19;

/// Stands in the row of such a file, for releases that know of no parts.
constexpr std::string_view in_parts = "(kept in parts by a newer vorexnet-server)";

/// Parts that belong to no file, or not yet, have one more of this number. So the next start finds what a crash has
/// left.
constexpr std::int64_t unowned = -1;

/// The number of a file's parts begins with the second in which they were made.
constexpr std::int64_t first_parts_of(std::int64_t second) { return second << 31; }
std::int64_t new_parts() {
    std::int64_t random = 0;
    for (const unsigned char byte : random_bytes(4)) random = random << 8 | byte;
    return first_parts_of(unix_time()) | random >> 1;
}

/// The beginning of a text that makes a part. No letter is cut in two.
std::string_view first_part(std::string_view text) {
    std::size_t end = std::min(text.size(), longest_part);
    while (end < text.size() && (text[end] & 0xC0) == 0x80) --end;
    return text.substr(0, end);
}

/// Refuses an operation that names nobody.
Result<> named(const FileOwner& owner, std::string_view operation) {
    if (!owner.player_id || !owner.player_id->empty()) return {};
    return Failure{fmt::format("player_{}: empty player_id{}", operation,
                               operation == "save" ? " — caller must supply the authenticated identity" : "")};
}

std::string_view side(const FileOwner& owner) { return owner.player_id ? "player" : "host"; }

/// Postgres takes neither a zero byte nor anything but UTF-8.
bool is_storable(std::string_view text) { return text.find('\0') == text.npos && valid_utf8(text) == text; }

}  // namespace

/// A content as the database takes it.
class EncodedFile {
public:
    EncodedFile(std::string_view content, FileLoader::Content kind)
        : is_text(kind == FileLoader::Content::text && is_storable(content)),
          content(content),
          base64(is_text ? "" : to_base64(content)) {}

    std::string_view text() const { return is_text ? content : base64; }
    std::string_view encoding() const { return is_text ? as_text : as_base64; }

private:
    const bool is_text;
    const std::string_view content;
    const std::string base64;
};

Result<StoreAnswer> ServerStore::ask_files(const FileOwner& owner, std::string_view what, std::string_view compare,
                                           std::string_view path) {
    if (!owner.player_id)
        return ask(fmt::format("SELECT {} FROM {{host_storage}} WHERE path {} $1", what, compare), {path});
    return ask(fmt::format("SELECT {} FROM {{player_storage}} WHERE path {} $1 AND player_id = $2", what, compare),
               {path, *owner.player_id});
}

// Saving

Result<> ServerStore::save_file(const FileOwner& owner, std::string_view path, std::string_view content,
                                std::optional<std::uint64_t> quota_bytes, Content kind) {
    TRY(named(owner, "save"));
    const auto place = TRY(normalize_storage_path(path));
    TRY(replace_file(owner, place, EncodedFile(content, kind), quota_bytes, nullptr));
    return {};
}

Result<> ServerStore::change_file(const FileOwner& owner, std::string_view path, const FileLoader::Change& change,
                                  std::optional<std::uint64_t> quota_bytes, Content kind) {
    TRY(named(owner, "save"));
    const auto place = TRY(normalize_storage_path(path));
    const auto turn = changing.get({owner.player_id, place});
    const std::lock_guard one_after_the_other(*turn);
    for (;;) {  // another server may still be faster
        std::optional<FileRow> before;
        const std::string after = TRY(change(TRY(find_file(owner, place, kind, before))));
        if (TRY(replace_file(owner, place, EncodedFile(after, kind), quota_bytes, &before))) return {};
    }
}

/// False: another one has been saved there since it was what is expected.
Result<bool> ServerStore::replace_file(const FileOwner& owner, std::string_view place, const EncodedFile& file,
                                       std::optional<std::uint64_t> quota_bytes,
                                       const std::optional<FileRow>* expected) {
    const bool is_large = file.text().size() > longest_part;
    if (is_large) TRY(check_quota(owner, place, file.text().size(), quota_bytes));  // before all the work
    const auto parts = is_large ? std::optional(TRY(write_parts(file.text()))) : std::nullopt;
    std::optional<std::int64_t> useless;
    bool is_expected = true;
    const auto saved = saves.commit(*this, [&]() -> Result<> {
        const std::string step = fmt::format("{}_save: ", side(owner));
        is_expected = !expected || TRY(find_row(owner, place)) == *expected;
        if (!is_expected) return {};
        TRY(check_quota(owner, place, file.text().size(), quota_bytes));
        useless =
            TRY(first<std::optional<std::int64_t>>(step, ask_files(owner, "parts", "=", place))).value_or(std::nullopt);
        if (useless) TRY(disown_parts(*useless));
        if (parts)
            TRY(done(step, ask("DELETE FROM {storage_parts} WHERE file = $1 AND number = $2", {*parts, unowned})));
        return done(step, write_row(owner, place, file, parts));
    });
    if (!saved || !is_expected) useless = parts;
    if (useless) remove_parts(*useless);
    TRY(saved);
    return is_expected;
}

Result<StoreAnswer> ServerStore::write_row(const FileOwner& owner, std::string_view place, const EncodedFile& file,
                                           const std::optional<std::int64_t>& parts) {
    constexpr std::string_view columns = "content, encoding, parts, size, updated_at";
    constexpr std::string_view replace =
        "DO UPDATE SET content = excluded.content, encoding = excluded.encoding, parts = excluded.parts, "
        "size = excluded.size, updated_at = excluded.updated_at";
    const std::string_view content = parts ? in_parts : file.text();
    const StoreParameter number = parts ? StoreParameter(*parts) : StoreParameter();
    const StoreParameter size = parts ? StoreParameter(std::int64_t(file.text().size())) : StoreParameter();
    if (!owner.player_id)
        return ask(fmt::format("INSERT INTO {{host_storage}} (path, {}) VALUES ($1, $2, $3, $4, $5, CURRENT_TIMESTAMP) "
                               "ON CONFLICT (path) {}",
                               columns, replace),
                   {place, content, file.encoding(), number, size});
    return ask(fmt::format("INSERT INTO {{player_storage}} (path, {}, player_id) "
                           "VALUES ($1, $2, $3, $4, $5, CURRENT_TIMESTAMP, $6) ON CONFLICT (player_id, path) {}",
                           columns, replace),
               {place, content, file.encoding(), number, size, *owner.player_id});
}

Result<> ServerStore::check_quota(const FileOwner& owner, std::string_view place, std::size_t size,
                                  std::optional<std::uint64_t> quota_bytes) {
    if (!quota_bytes) return {};
    const auto others =
        TRY(number(fmt::format("{}_storage size query: ", side(owner)), ask_files(owner, total_size, "<>", place)));
    const auto total = std::uint64_t(others) + size;
    if (total <= *quota_bytes) return {};
    return Failure{fmt::format("{} storage quota exceeded: write would push total to {} bytes (cap {} bytes)",
                               owner.player_id ? fmt::format("Player '{}'", *owner.player_id) : "Host", total,
                               *quota_bytes)};
}

// Parts

Result<> ServerStore::commit_part(const SharedCommits::Work& work) {
    const std::lock_guard one_after_the_other(large_files);
    return saves.commit(*this, work);
}

Result<std::int64_t> ServerStore::write_parts(std::string_view text) {
    const std::int64_t parts = new_parts();
    for (std::int64_t count = 0; !text.empty(); ++count) {
        const bool has_room = connections.has_room(text.size());
        const std::string_view part = first_part(text);
        text.remove_prefix(part.size());
        const auto written = commit_part([&]() -> Result<> {
            if (!has_room) return Failure{"the disk is full"};
            if (count == 0) TRY(disown_parts(parts));
            return done("save part: ", ask("INSERT INTO {storage_parts} (file, number, content) VALUES ($1, $2, $3)",
                                           {parts, count, part}));
        });
        if (written) continue;
        remove_parts(parts);
        return Failure{written.error()};
    }
    return parts;
}

Result<> ServerStore::disown_parts(std::int64_t parts) {
    return done("disown parts: ", ask("INSERT INTO {storage_parts} (file, number, content) VALUES ($1, $2, '') "
                                      "ON CONFLICT DO NOTHING",
                                      {parts, unowned}));
}

/// If nobody owns them: from the last to the one that says so. What fails is left to another start.
void ServerStore::remove_parts(std::int64_t parts) {
    for (bool is_left = true; is_left;) {
        const auto removed = commit_part([&]() -> Result<> {
            is_left = TRY(ask("DELETE FROM {storage_parts} WHERE file = $1 AND number > "
                              "(SELECT MAX(number) FROM {storage_parts} WHERE file = $1) - 8 AND "
                              "EXISTS (SELECT 1 FROM {storage_parts} WHERE file = $1 AND number = $2)",
                              {parts, unowned}))
                          .changed > 0;
            return {};
        });
        if (!removed) return;
    }
}

/// Only some connections are lent for this, so that nobody with a small file finds all of them busy.
Result<std::string> ServerStore::read_parts(std::int64_t parts) {
    large_reads.acquire();
    const std::unique_ptr<std::counting_semaphore<>, void (*)(std::counting_semaphore<>*)> lent(
        &large_reads, [](auto* all) { all->release(); });
    auto found = TRY(all<std::string>("load parts: ", ask("SELECT content FROM {storage_parts} "
                                                          "WHERE file = $1 AND number >= 0 ORDER BY number",
                                                          {parts})));
    std::string text;
    for (std::string& part : found) text += std::exchange(part, {});
    return text;
}

Result<> ServerStore::remove_unowned_parts() {
    // Another server may be at work on newer ones.
    constexpr std::int64_t day = 24 * 60 * 60;
    const auto found = TRY(all<std::int64_t>("find parts: ", ask("SELECT file FROM {storage_parts} "
                                                                 "WHERE number = $1 AND file < $2",
                                                                 {unowned, first_parts_of(unix_time() - day)})));
    for (const std::int64_t parts : found) remove_parts(parts);
    return {};
}

// Reading

Result<std::optional<std::string>> ServerStore::load_file(const FileOwner& owner, std::string_view path, Content kind) {
    TRY(named(owner, "load"));
    std::optional<FileRow> row;
    return find_file(owner, TRY(normalize_storage_path(path)), kind, row);
}

Result<std::optional<std::string>> ServerStore::find_file(const FileOwner& owner, std::string_view place, Content kind,
                                                          std::optional<FileRow>& row) {
    std::string text;
    for (std::optional<std::int64_t> missing;;) {
        row = TRY(find_row(owner, place));
        if (!row) return std::nullopt;
        if (!row->parts || row->content != in_parts) {
            text = row->content;
            break;
        }
        if (missing == row->parts) return Failure{fmt::format("{}_load: parts of the file are missing", side(owner))};
        text = TRY(read_parts(*row->parts));
        if (std::int64_t(text.size()) == row->size) break;
        missing = row->parts;  // since another save has just taken their place
    }
    const bool is_encoded = row->encoding ? *row->encoding == as_base64 : kind == Content::bytes;
    if (is_encoded)
        if (auto bytes = from_base64(text)) return std::move(*bytes);  // else an older release wrote a text
    return text;
}

Result<std::optional<FileRow>> ServerStore::find_row(const FileOwner& owner, std::string_view place) {
    return first<FileRow>(fmt::format("{}_load: ", side(owner)),
                          ask_files(owner, "content, encoding, parts, size", "=", place));
}

Result<bool> ServerStore::file_exists(const FileOwner& owner, std::string_view path) {
    TRY(named(owner, "exists"));
    const auto place = TRY(normalize_storage_path(path));
    return TRY(number(fmt::format("{}_exists: ", side(owner)), ask_files(owner, "COUNT(*)", "=", place))) > 0;
}

Result<std::uint64_t> ServerStore::storage_total_bytes(const FileOwner& owner) {
    TRY(named(owner, "storage_total_bytes"));
    const auto total = TRY(number(fmt::format("{}_storage_total_bytes: ", side(owner)),
                                  ask_files(owner, total_size, "<>", "")));  // every path is something
    return std::uint64_t(total);
}

Result<std::vector<std::string>> ServerStore::list_files(const FileOwner& owner, std::string_view prefix) {
    TRY(named(owner, "list"));
    // The pattern only narrows the search: it ignores case, and `%` and `_` in the prefix match anything.
    const auto paths = TRY(all<std::string>(fmt::format("{}_list query: ", side(owner)),
                                            ask_files(owner, "path", "LIKE", std::string(prefix) + '%')));
    std::vector<std::string> names;
    for (auto& path : paths) {
        if (!path.starts_with(prefix)) continue;
        auto name = path.substr(prefix.size());
        if (!name.empty() && name[0] != '.' && name.find('/') == name.npos) names.push_back(std::move(name));
    }
    std::sort(names.begin(), names.end());
    return names;
}

}  // namespace vorex
