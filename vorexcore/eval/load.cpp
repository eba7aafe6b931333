#include "vorexcore/eval/load.h"

#include <algorithm>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/multiplayer.h"
#include "vorexcore/eval/own_names.h"
#include "vorexcore/eval/patterns.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/trace.h"
#include "vorexcore/eval/types.h"
#include "vorexcore/exec/events.h"
#include "vorexerror/ascii.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

/// Names are a program's own, so each run builds its tree from what was parsed once.
class BasicProgram : public LoadedProgram, public std::enable_shared_from_this<BasicProgram> {
public:
    explicit BasicProgram(ProgramText source)
        : source(std::move(source)),
          parsed(parse_basic(classic::program, this->source.text)),
          block(parsed ? find_vorexnet_block(parsed.pair()) : std::nullopt) {}

    LanguageKind language() const override { return LanguageKind::VorexBasic; }
    const VorexnetBlock* vorexnet_block() const override { return block ? &*block : nullptr; }
    Run build(Program& program) const override {
        program.at_end([keep = shared_from_this()] {});  // reports name its files
        const auto code = build_program(program, parsed.pair(), source.text, source.lines);
        return [code](ExecContext& context) { run_main(*code, context); };
    }

    const ProgramText source;
    const ParsedText parsed;
    const std::optional<VorexnetBlock> block;
};

/// The line where the innermost block begins that is open at a place, or 0. The grammar reads the statements that are
/// whole; what it stops at is the first line of one that isn't, or a line that only such a block can hold.
std::uint32_t open_block_line(std::string_view text, std::uint32_t place) {
    constexpr std::string_view openings[] = {
        "AFTERCOLLISION", "BEGIN",   "BEHAVIOR", "COOLDOWN", "DATA", "DO",  "FOR",  "FUNCTION", "IF",    "NAMESPACE",
        "ONCOLLISION",    "PATTERN", "SELECT",   "SHADER",   "SQL",  "SUB", "TYPE", "VOREXNET", "WHILE", "WITH"};
    constexpr std::string_view endings[] = {"END", "NEXT", "WEND", "LOOP"};
    constexpr std::size_t most_read = std::size_t(1) << 23;  // after each stop all that follows is read anew
    constexpr std::string_view blanks = " \t\r\n";
    const std::size_t last_line = text.substr(0, place).rfind('\n') + 1;
    std::vector<std::uint32_t> open{0};
    LineCounter lines(text);
    std::size_t at = 0;
    for (std::size_t read = 0; read < most_read; read += text.size() - at) {
        at = std::min(text.find_first_not_of(blanks, at), text.size());
        if (const ParsedText whole = classic_grammar().parse(classic::block, text.substr(at))) at += whole.pair().end();
        at = std::min(text.find_first_not_of(blanks, at), text.size());
        if (at >= last_line) return open.back();
        const std::string word = capital_letters(text.substr(at, text.find_first_of(blanks, at) - at));
        if (std::ranges::count(openings, word)) open.push_back(lines.line(static_cast<std::uint32_t>(at)));
        if (word == "SQL") return open.back();  // whatever follows is its text
        if (std::ranges::count(endings, word) && open.size() > 1) open.pop_back();
        at = std::min(text.find('\n', at), text.size());
    }
    return 0;
}

/// The report for a file that leaves a block open, judged by its own lines alone.
std::optional<std::string> open_block_report(const ProgramText& source, const SourceLine& end) {
    std::vector<std::string_view> own(end.line);  // its IMPORT lines stay empty
    std::string_view rest = source.text;
    for (const SourceLine& line : source.lines) {
        const std::string_view written = rest.substr(0, rest.find('\n'));
        if (line.file == end.file && line.line <= end.line) own[line.line - 1] = written;
        rest.remove_prefix(written.size() + 1);
    }
    std::string text;
    std::vector<LineOrigin> origins;
    for (const std::string_view line : own) {
        (text += line) += '\n';
        origins.push_back({*end.file, static_cast<std::uint32_t>(origins.size() + 1)});
    }
    const ParsedText parsed = parse_basic(classic::program, text);
    if (parsed || parsed.error().position < text.size()) return {};
    origins.push_back({*end.file, end.line});  // the parser stops behind the last line
    return format_parse_error(parsed.error().text, origins,
                              {*end.file, open_block_line(text, parsed.error().position)});
}

/// A block that one file leaves open swallows the files behind it, so that the parser fails far from the fault.
std::string parse_report(const ProgramText& source, const SyntaxError& error) {
    const auto not_reached =
        std::span(source.lines).subspan(std::min<std::size_t>(error.line - 1, source.lines.size()));
    for (const SourceLine& end : source.ends)
        if (std::ranges::find(not_reached, end.file, &SourceLine::file) == not_reached.end())
            if (auto report = open_block_report(source, end)) return std::move(*report);
    std::vector<LineOrigin> origins;
    for (const SourceLine& line : source.lines) origins.push_back({*line.file, line.line});
    if (!origins.empty()) origins.push_back(origins.back());
    const std::uint32_t open = open_block_line(source.text, error.position);
    return format_parse_error(error.text, origins, open ? origins[open - 1] : LineOrigin());
}

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_basic(const std::filesystem::path& folder,
                                                        std::string_view main_file) {
    auto source = read_program(folder, main_file);
    if (!source) return Failure{source.error()};
    auto loaded = std::make_shared<const BasicProgram>(*std::move(source));
    if (loaded->parsed) return loaded;
    return Failure{parse_report(loaded->source, loaded->parsed.error())};
}

void equip_basic(Program& program) {
    program.call_function = call_with_values;
    program.store_place = store;
    program.load_steps = load_steps;
    program.types = std::make_shared<TypeTable>();
    program.main_names.slot(program.intern("THISSPRITE"));  // where a pattern's step keeps it for all that it calls
}

std::shared_ptr<const Code> build_program(Program& program, Pair parsed, std::string_view text,
                                          std::span<const SourceLine> origins, Ways ways) {
    if (!program.call_function) equip_basic(program);
    if (program.signals & Program::TRACED) describe_statements(program);
    Builder builder(program, text, origins);
    builder.ways = ways;
    auto code = std::make_shared<const Code>(Code{builder.main(parsed)});
    program.at_end([code] {});  // running calls and threads hold pointers into the tree
    return code;
}

void run_main(const Code& code, ExecContext& context) {
    context.open_base();
    define_procedures(code.main, context);
    context.program.events->begin();
    run_top_level(code.main, context);
}

}  // namespace vorex
