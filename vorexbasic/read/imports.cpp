/*
 * Follows imports breadth first from the main file, so sources come out in the order they are
 * discovered. Each text taken from the host is scanned line by line with a tokenizer rather than
 * parsed, and each path found is resolved against the folder of the file that names it. A path
 * enters the set of known ones before it is read, so files that import each other end the search
 * instead of looping.
 */
#include "vorexbasic/read/imports.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "vorexbasic/read/line_tokens.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

struct Import {
    std::uint32_t line;
    std::string written;
};

std::vector<Import> scan_imports(std::string_view text) {
    std::vector<Import> imports;
    if (!mentions(text, "import")) return imports;
    LineTokenizer tokenizer;
    std::uint32_t number = 0;
    for (const std::string_view line : split_lines(text)) {
        ++number;
        const auto [tokens, doc_comment, complete] = tokenizer.read(line);
        // An IMPORT inside a bracket or text still open from an earlier line is not complete,
        // which is why the tokenizer must read each line in order.
        if (!complete || tokens.size() != 2 || !tokens[0].is("import")) continue;
        if (const auto path = tokens[1].text; tokens[1].kind == LineToken::quoted && path.size() >= 2)
            imports.push_back({number, std::string(path.substr(1, path.size() - 2))});
    }
    return imports;
}

}  // namespace

std::optional<std::string> join_import_path(std::string_view importing_file, std::string_view written) {
    if (written.starts_with('/') || written.starts_with('\\')) return {};
    // Without a separator `find_last_of` gives npos, and adding 1 wraps to 0, so the folder is
    // empty.
    std::string joined(importing_file.substr(0, importing_file.find_last_of("/\\") + 1));
    joined += written;
    std::ranges::replace(joined, '\\', '/');
    if (joined.starts_with('/') || joined.find(':') != joined.npos) return {};

    std::vector<std::string_view> parts;
    for (std::size_t begin = 0, end; begin <= joined.size(); begin = end + 1) {
        end = std::min(joined.find('/', begin), joined.size());
        const auto part = std::string_view(joined).substr(begin, end - begin);
        if (part == "..") {
            // `maps/../lib/util` drops `maps` and gives `lib/util.vorex`, while a `..` with
            // nothing left to drop would leave the game's folder.
            if (parts.empty()) return {};
            parts.pop_back();
        } else if (!part.empty() && part != ".") {
            parts.push_back(part);
        }
    }
    if (parts.empty()) return {};
    return fmt::format("{}{}", fmt::join(parts, "/"), parts.back().find('.') == joined.npos ? ".vorex" : "");
}

std::vector<SourceFile> read_sources(const HostFiles& files, const std::string& main_path) {
    std::vector<SourceFile> sources;
    in_file(main_path, [&] {
        auto text = files(main_path);
        if (!text) fail_at(0, "file-not-read", {{"path", main_path}, {"reason", text.error()}});
        sources.push_back({main_path, std::move(*text)});
    });

    std::set<std::string> known{main_path};
    for (std::size_t next = 0; next < sources.size(); ++next) {
        // A copy, because `push_back` below may move the elements of `sources`; the loop counts by
        // index for the same reason.
        const std::string importing = sources[next].path;
        in_file(importing, [&] {
            for (const auto& [line, written] : scan_imports(sources[next].text)) {
                const auto path = join_import_path(importing, written);
                if (!path)
                    fail_at(line, "import-not-found",
                            {{"path", written}, {"reason", "it is outside the game's folder"}});
                if (small_letters(*path).ends_with(".bas")) fail_at(line, "import-older-language", {{"path", written}});
                if (!known.insert(*path).second) continue;
                auto text = files(*path);
                if (!text) fail_at(line, "import-not-found", {{"path", written}, {"reason", text.error()}});
                sources.push_back({*path, std::move(*text)});
            }
        });
    }
    return sources;
}

}  // namespace vorex::basic2
