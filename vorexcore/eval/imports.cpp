#include "vorexcore/eval/imports.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/exec/loader.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

// Where every file imports another one twice, no circle is needed to fill the memory, or to read for ever.
constexpr std::size_t deepest = 100, most_files = 10'000, longest = std::size_t(1) << 24;

bool is_import(std::string_view line) { return upper_case(line.substr(0, 7)) == "IMPORT "; }

Result<std::string_view> imported_name(std::string_view line) {
    const std::string_view rest = trim(line.substr(6));
    const std::size_t end = rest.starts_with('"') ? rest.find('"', 1) : rest.npos;
    if (end == rest.npos) return Failure{"IMPORT requires a quoted filename: " + std::string(line)};
    return rest.substr(1, end - 1);
}

class Expansion {
public:
    explicit Expansion(const fs::path& folder) : folder(folder), loader(make_folder_loader(folder)) {}

    Result<> add(const std::string& path) {
        std::error_code error;
        fs::path real = fs::weakly_canonical(folder / path, error);
        if (std::ranges::count(open, real)) return Failure{"Circular import detected: " + path};
        if (open.size() == deepest) return Failure{"Too many imports inside each other, the last of " + path};
        if (++files_read > most_files) return too_long;
        open.push_back(std::move(real));
        const std::string content = TRY(loader->read_text(path));
        const std::string* const file = &*made.files.insert(path).first;
        std::uint32_t number = 0;
        for (std::string_view rest = content; !rest.empty();) {
            const std::size_t end = std::min(rest.find('\n'), rest.size());
            std::string_view line = rest.substr(0, end);
            if (end < rest.size() && line.ends_with('\r')) line.remove_suffix(1);
            rest.remove_prefix(std::min(end + 1, rest.size()));
            ++number;
            if (const std::string_view statement = trim(line); is_import(statement)) {
                const Result<> added = import(path, statement);
                if (!added && failed.line == 0) failed = {file, number};
                TRY(added);
                continue;
            }
            if (made.text.size() + line.size() > longest) return too_long;
            (made.text += line) += '\n';
            made.lines.push_back({file, number});
        }
        if (std::ranges::find(made.ends, file, &SourceLine::file) == made.ends.end())
            made.ends.push_back({file, number});
        open.pop_back();
        return {};
    }

    ProgramText made;
    SourceLine failed{nullptr, 0};  // the innermost IMPORT that can't be followed

private:
    Result<> import(const std::string& importer, std::string_view statement) {
        return add(TRY(find(importer, TRY(imported_name(statement)))));
    }

    /// What a name in a file means: a path from that file's folder, with or without .bas, as any system writes it.
    Result<std::string> find(const std::string& importer, std::string_view name) const {
        std::string slashed(name);
        std::ranges::replace(slashed, '\\', '/');
        fs::path path = (fs::path(importer).parent_path() / slashed).lexically_normal();
        if (!path.has_extension()) path += ".bas";
        const std::string first = path.generic_string();
        if (!clean_path(first))
            return Failure{"Cannot read '" + std::string(name) + "': it is outside the game's folder"};
        for (const std::string& candidate : {first, first + ".bas"})
            if (loader->exists(candidate)) return candidate;
        return Failure{"Import file not found: " + std::string(name) + " (tried " + first + ")"};
    }

    const Failure too_long{"The program is too long with all that it imports"};
    const fs::path folder;
    const std::shared_ptr<FileLoader> loader;
    std::size_t files_read = 0;
    std::vector<fs::path> open;  // the files around the one that is read, by their real paths
};

}  // namespace

Result<ProgramText> read_program(const fs::path& folder, std::string_view main_file) {
    Expansion expansion(folder);
    if (const auto added = expansion.add(std::string(main_file)); !added) {
        const auto& [file, line] = expansion.failed;
        return Failure{import_error_text(added.error()) + (line ? fmt::format(" (`{}` line {})", *file, line) : "")};
    }
    return std::move(expansion.made);
}

}  // namespace vorex
