// PRINT, len, and what FOR steps through.
#include <algorithm>

#include "vorexbasic/rules/operators.h"
#include "vorexbasic/value/cells.h"
#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/pictures/console.h"

namespace vorex::basic2 {
namespace {

Value print(HostCall& call) {
    const Value &values = call[0], &rate = call[1], &words = call[2], &same_line = call[3];
    ExecContext& context = context_of(call);
    if (context.drawing.memory_buffer) {
        context.report(Report::memorybuffer_statement, {"PRINT"});
        return {};
    }
    PrintStyle style{.newline = !same_line.is_true(), .words = words.is_true()};
    if (rate.is_number()) style.rate = std::clamp<std::int64_t>(truncated(rate.number()), 0, UINT32_MAX);
    print_lines(context, joined_with_spaces(array_of(values).values()), style);
    return {};
}

Value len(HostCall& call) {
    const Value& value = call[0];
    if (value.is(Kind::array)) return array_of(value).size;
    if (value.is(Kind::text)) return character_count(value);
    if (value.is(Kind::map)) return map_of(value).count();
    call.refuse_argument(0, "an array, a map or a string");
}

Value each(HostCall& call) {
    const Value &source = call[0], &given = call[1];
    if (!given.is(Kind::integer) && !(given.is(Kind::real) && source.is(Kind::range))) return source;
    const std::int64_t step = given.is(Kind::integer) ? given.integer() : truncated(given.number());
    // `/` gives a float, also of whole numbers.
    if (given.is(Kind::real) && given.real() != static_cast<double>(step))
        fail("step-has-fraction", {{"step", value_to_text(given)}});
    if (step == 0) fail("step-is-zero");
    const std::uint64_t stride = step < 0 ? -static_cast<std::uint64_t>(step) : step;
    if (!source.is(Kind::range) || stride == 1) return source;
    return new_iterator(source.first.integer, source.second.integer, stride);
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    {"print", in_game, print}, {"printing.rate", option}, {"printing.words", option}, {"printing.same_line", option},
    {"len", plain, len},       {"each", plain, each},     {"counting.step", option},
};

}  // namespace

const Family basics_family{rows};

}  // namespace vorex::basic2
