#include "vorexcore/eval/load.h"

#include <algorithm>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/multiplayer.h"
#include "vorexcore/eval/patterns.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/trace.h"
#include "vorexcore/eval/types.h"
#include "vorexerror/report.h"

namespace vorex {
namespace {

/// Names are a program's own, so each run builds its tree from what was parsed once.
class BasicProgram : public LoadedProgram, public std::enable_shared_from_this<BasicProgram> {
public:
    explicit BasicProgram(ProgramText source)
        : source(std::move(source)),
          parsed(classic_grammar().parse(classic::program, this->source.text)),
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
    const ParsedText parsed = classic_grammar().parse(classic::program, text);
    if (parsed || parsed.error().position < text.size()) return {};
    origins.push_back({*end.file, end.line});  // the parser stops behind the last line
    return format_parse_error(parsed.error().text, origins);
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
    return format_parse_error(error.text, origins);
}

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_basic(const std::filesystem::path& folder,
                                                        std::string_view main_file) {
    auto source = read_program(folder, main_file);
    if (!source) return Failure{import_error_text(source.error())};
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
                                          std::span<const SourceLine> origins) {
    if (!program.call_function) equip_basic(program);
    if (program.signals & Program::TRACED) describe_statements(program);
    Builder builder(program, text, origins);
    auto code = std::make_shared<const Code>(Code{builder.main(parsed)});
    program.at_end([code] {});  // running calls and threads hold pointers into the tree
    return code;
}

void run_main(const Code& code, ExecContext& context) {
    context.open_base();
    define_procedures(code.main, context);
    run_top_level(code.main, context);
}

}  // namespace vorex
