/*
 * Runs a text of classic BASIC on the test program. The text is parsed first, and only if that
 * succeeds is it built into code and run; otherwise the parse error's text is the answer.
 */
#include "tests/support/basic.h"

#include "vorexcore/eval/load.h"
#include "vorexcore/eval/own_names.h"

namespace vorex {
namespace {

void equip_for_basic(Program& program, Surroundings surroundings) {
    equip_engine(program, std::move(surroundings));
    equip_basic(program);
}

struct ParsedBasic : LoadedProgram {
    ParsedBasic(std::string given, Ways ways)
        : text(std::move(given)), parsed(parse_basic(classic::program, text)), ways(ways) {}

    LanguageKind language() const override { return LanguageKind::VorexBasic; }
    Run build(Program& program) const override {
        return [code = build_program(program, parsed.pair(), text, {}, ways)](ExecContext& context) {
            run_main(*code, context);
        };
    }

    // Must stay declared before `parsed`: members are initialised in this order, and the parser
    // reads this member because `given` has been moved from by then.
    const std::string text;
    const ParsedText parsed;
    const Ways ways;
};

}  // namespace

TestBasic::TestBasic(Side side, RoomConfig config) : TestProgram(equip_for_basic, side, std::move(config)) {}

std::string TestBasic::run(std::string text) {
    if (!text.ends_with('\n')) text += '\n';
    const auto loaded = std::make_shared<ParsedBasic>(std::move(text), assigns_plainly ? Ways::plain : Ways::fast);
    program.at_end([loaded] {});  // a trace quotes the text
    return loaded->parsed ? run(*loaded) : loaded->parsed.error().text;
}

}  // namespace vorex
