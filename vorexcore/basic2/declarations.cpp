#include "vorexcore/basic2/declarations.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/front/names.h"

extern const std::string_view basic2_host_file, basic2_definitions_file, basic2_instruments_file;

namespace vorex::basic2 {
namespace {

// Builtins come last: they take the names that are left.
const Family* const families[] = {&basics_family,      &files_family,    &operations_family, &blocks_family,
                                  &helpers_family,     &timers_family,   &mutations_family,  &players_family,
                                  &behaviors_family,   &patterns_family, &tilemaps_family,   &songs_family,
                                  &instruments_family, &builtins_family};

void attach(Engine& engine, const NativeRow& row) {
    if (row.sort == NativeRow::option)
        return engine.attach_option(row.name, row.key.empty() ? name_after_last_dot(row.name) : row.key);
    const auto native = [&](Value (*run)(HostCall&)) { return Native{run, &row, row.sort == NativeRow::in_game}; };
    engine.attach(row.name, native(row.run), native(row.set), native(row.part), native(row.set_part));
}

/// Takes the functions that the row stands for from those that are still without code.
void join(Engine& engine, const NativeRow& row, std::vector<std::string>& declared) {
    const bool is_namespace = row.sort == NativeRow::options;
    const std::string prefix = std::string(row.name) + '.';
    const auto joined = std::erase_if(declared, [&](const std::string& name) {
        if (!is_namespace) return name == row.name;
        if (name.starts_with(prefix)) engine.attach_option(name, basic2_safe_identifier(name_after_last_dot(name)));
        return name.starts_with(prefix);
    });
    if (!joined) fail("unknown-name", {{"name", row.name}});
    if (!is_namespace) attach(engine, row);
}

std::unique_ptr<Engine> put_together() {
    auto engine = std::make_unique<Engine>();
    std::vector<std::string> declared = engine->declare_host_source(
        fmt::format("{}{}{}", basic2_host_file, basic2_definitions_file, basic2_instruments_file));
    for (const Family* family : families) {
        for (const NativeRow& row : family->rows) join(*engine, row, declared);
        if (family->compose) family->compose(*engine);
    }
    if (!declared.empty()) fail("host-function-unattached", {{"name", declared.front()}});
    return engine;
}

}  // namespace

const Engine& game_language() {
    static const std::unique_ptr<const Engine> engine = put_together();
    return *engine;
}

bool is_keyword(std::string_view name) {
    constexpr std::string_view keywords[] = {
        "import", "namespace", "type",      "function",    "async", "end",   "return", "local", "atomic",
        "const",  "if",        "then",      "else",        "while", "do",    "loop",   "break", "continue",
        "bind",   "blockbind", "scopebind", "handlerbind", "allow", "gives", "as",     "self",  "and",
        "or",     "not",       "mod",       "to",          "true",  "false", "null"};
    return std::ranges::count(keywords, name);
}

std::string basic2_safe_identifier(std::string_view name) {
    if (name == "end") return "finish";
    if (name == "to") return "target";
    if (name == "loop") return "looping";
    return std::string(name) + (is_keyword(name) ? "_" : "");
}

}  // namespace vorex::basic2
