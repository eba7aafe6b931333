/*
 * Takes source text through parsing, declaring, resolving and compiling to a Basic2Program, either
 * a whole game or a snippet added to a copy of a running one. The order matters because each step
 * fills tables that later ones read: keywords and rewrite rules, then declarations, then
 * variables. These tables live in Symbols, which the finished program holds on to, so that a later
 * snippet can start from them. A snippet works on copies throughout, so one that fails leaves the
 * running program as it was.
 */
#include "vorexbasic/compile/load.h"

#include <algorithm>
#include <deque>

#include "vorexbasic/compile/compiler.h"
#include "vorexbasic/front/names.h"
#include "vorexbasic/front/resolve.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using ParsedSources = std::deque<ParsedSource>;

/// The TEXTBIND keywords and REWRITE rules of each file hold in all of them.
ParsedSources parse_sources(std::vector<SourceFile> files, Basic2Declarations& table) {
    for (const SourceFile& file : files) scan_textbind_lines(file.text, table.text_keywords);
    for (SourceFile& file : files) in_file(file.path, [&] { extract_text_blocks(file, table.text_keywords); });
    for (const SourceFile& file : files) in_file(file.path, [&] { table.rewrite_rules.read(file.text); });
    // A deque does not move its elements as it grows, so references to a parsed source stay valid.
    ParsedSources sources;
    for (SourceFile& file : files) sources.emplace_back(std::move(file), table.rewrite_rules);
    return sources;
}

/// Resolves the files and finds their variables. One that takes a name of the host's changes what lines mean that
/// begin with it, so they are then resolved once more.
ByName<Block> resolve_sources(const ParsedSources& sources, Symbols& symbols, const Surroundings& around) {
    Basic2Declarations& table = symbols.declarations;
    const auto resolve_all = [&] {
        ByName<Block> files;
        for (const ParsedSource& source : sources)
            files[source.file().path] = resolve_statements(source, table, around.path);
        return files;
    };
    ByName<Block> files = resolve_all();
    NameSet shadowing = collect_globals(files, around, table, symbols.globals);
    if (shadowing.empty()) return files;
    // This must come before the second pass, which depends on it. The variables found in the first
    // pass are kept and not collected again.
    table.shadowed.merge(shadowing);
    return resolve_all();
}

void declare_sources(const ParsedSources& sources, Basic2Declarations& table, Declarer declarer) {
    for (const ParsedSource& source : sources) declare_file(table, source, declarer);
    finish_declarations(table, declarer);
}

Surroundings surroundings_of(const SnippetContext& context, const Basic2Declarations& table) {
    Surroundings around{context.namespace_path, context.namespace_path, context.in_function,
                        NameSet(context.locals.begin(), context.locals.end())};
    // Goes outward and lets the outermost function decide. If A::go and A::go::inner are both
    // functions, the home is first A::go and then A.
    for (std::string_view path = around.path; !path.empty(); path = path_around(path))
        if (table.functions.contains(path)) around.home = path_around(path);
    return around;
}

CompiledSnippet compile_parsed(const Basic2Program& running, Symbols known, const ParsedSources& sources,
                               const SnippetContext& context, bool declares) {
    const auto symbols = std::make_shared<Symbols>(std::move(known));
    const auto program = std::make_shared<Basic2Program>(running);
    program->symbols = symbols;
    program->warnings.clear();
    if (declares) {
        declare_sources(sources, symbols->declarations, Declarer::push);
        program->messages = std::make_shared<const Messages>(program_messages(symbols->declarations));
    }
    const ByName<Block> files = resolve_sources(sources, *symbols, surroundings_of(context, symbols->declarations));
    Compiler compiler(*program, *symbols, files);
    const std::uint32_t function =
        compiler.compile_snippet(files.begin()->first, context.locals, context.namespace_path);
    compiler.compile_declared();
    // The snippet itself adds one function. With 40 before, 41 is no change to the program, but 42
    // is, as when the snippet holds a literal or is the first to name a host function.
    return {program, function,
            declares || program->functions.size() > running.functions.size() + 1 ||
                program->global_names.size() > running.global_names.size()};
}

/// The text with RETURN in front, if it is one command line and so may be an expression.
std::optional<SourceFile> as_returned_value(const ParsedSource& source) {
    std::vector<Pair> lines = source.lines();
    std::erase_if(lines, [](Pair line) { return line.rule() == rule::doc_comment; });
    if (lines.size() != 1 || lines[0].rule() != rule::command) return {};
    SourceFile file = source.file();
    // So hp + 1 becomes RETURN hp + 1. No line is added, so line numbers in errors still fit.
    file.text.insert(lines[0].begin(), "RETURN ");
    return file;
}

}  // namespace

std::shared_ptr<const Basic2Program> compile_program(const Basic2Declarations& host, const HostFiles& files,
                                                     const std::string& main_path) {
    const auto symbols = std::make_shared<Symbols>(Symbols{host});
    const ParsedSources sources = parse_sources(read_sources(files, main_path), symbols->declarations);
    declare_sources(sources, symbols->declarations, Declarer::program);
    const ByName<Block> resolved = resolve_sources(sources, *symbols, {});

    const auto program = std::make_shared<Basic2Program>();
    program->symbols = symbols;
    program->messages = std::make_shared<const Messages>(program_messages(symbols->declarations));
    Compiler compiler(*program, *symbols, resolved);
    compiler.compile_main(main_path);
    compiler.compile_declared();
    return program;
}

CompiledSnippet compile_snippet(const Basic2Program& running, SourceFile file, const SnippetContext& context) {
    Symbols symbols = *running.symbols;
    // Reads the rules into a throwaway set just to learn whether there are any. This has to come
    // before the file is moved away.
    const bool has_rules = in_file(file.path, [&] { return RewriteRules().read(file.text) > 0; });
    const ParsedSources sources = parse_sources({std::move(file)}, symbols.declarations);
    const bool declares = has_rules || std::ranges::any_of(sources[0].lines(), is_declaration);

    // A lone command line is tried as an expression first. Its error is kept, and is thrown only
    // if the statement reading fails too, with a code that suggests a mistaken expression.
    std::optional<VorexError> as_value;
    if (auto returned = context.evaluate ? as_returned_value(sources[0]) : std::nullopt) {
        try {
            ParsedSources value;
            value.emplace_back(std::move(*returned));
            // The symbols are copied here and moved only in the second try, so a failed first try
            // leaves nothing behind in them.
            return compile_parsed(running, symbols, value, context, declares);
        } catch (const VorexError& error) { as_value = error; }
    }
    try {
        return compile_parsed(running, std::move(symbols), sources, context, declares);
    } catch (const VorexError& error) {
        // It was meant as an expression, then.
        if (as_value && (error.code == "unknown-word" || error.code == "statement-does-nothing")) throw *as_value;
        throw;
    }
}

}  // namespace vorex::basic2
