#include "vorexcore/exec/roles.h"

#include <algorithm>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/letters.h"

namespace vorex {

Side side_of(const Program& program) {
    if (!program.net) return Side::SINGLE;
    if (program.has_slot && program.slot == 0) return Side::HOST;
    return program.server_side ? Side::PLAYER : Side::CLIENT;
}

std::string_view name_of(Side side) {
    switch (side) {
        case Side::SINGLE: return "SINGLE";
        case Side::HOST: return "HOST";
        case Side::PLAYER: return "PLAYER";
        case Side::CLIENT: return "CLIENT";
    }
    return "";
}

bool refuse_on_client(ExecContext& context, std::string_view statement, Report why) {
    if (!context.program.net || context.program.server_side) return false;
    context.report(statement, why);
    return true;
}

bool refuse_on_server(ExecContext& context, std::string_view statement, Report why) {
    if (!context.program.net || !context.program.server_side) return false;
    context.report(statement, why);
    return true;
}

bool refuse_file_writing(ExecContext& context, std::string_view statement) {
    return refuse_on_client(context, statement, Report::file_io_on_client);
}

Guard Guard::parse(std::span<const std::string_view> words, bool fails) {
    Guard guard{.fails = fails};
    const auto fault = [&](Report report, std::string word) {
        guard.fault = report;
        guard.faulty_word = std::move(word);
        return guard;
    };
    for (const auto given : words) {
        const std::string word = upper_case(given);
        if (word == "ONCE") {
            if (guard.once) return fault(Report::guard_flag_twice, word);
            guard.once = true;
            continue;
        }
        const Side sides[] = {Side::SINGLE, Side::HOST, Side::PLAYER, Side::CLIENT};
        const auto side = std::ranges::find(sides, word, name_of);
        if (side == std::end(sides)) return fault(Report::guard_flag_unknown, word);
        if (std::ranges::count(guard.sides, *side)) return fault(Report::guard_flag_twice, word);
        guard.sides.push_back(*side);
    }
    return guard;
}

bool Guard::admits(Side side) const { return sides.empty() || std::ranges::count(sides, side); }

std::string Guard::sides_text() const {
    std::string text;
    for (const Side side : sides) (text += text.empty() ? "" : ", ") += name_of(side);
    return text;
}

/// Reports under the name what stands against it; `unsatisfied` says in which words.
static Admission check(ExecContext& context, std::string_view statement, const Guard* guard, Report unsatisfied,
                       std::string_view name, const auto& make_lock) {
    if (!guard) return {true};
    if (guard->fault) {
        context.report(statement, *guard->fault, {guard->faulty_word});
    } else if (guard->admits(side_of(context.program))) {
        return {true, guard->once ? Once{make_lock(), guard->fails} : Once()};
    } else if (guard->fails) {
        context.report(statement, unsatisfied, {guard->sides_text(), name});
    }
    return {};
}

Admission check_guard(ExecContext& context, std::string_view statement, const Guard* guard) {
    return check(context, statement, guard, Report::guard_not_satisfied, "",
                 [] { return std::make_shared<std::atomic<bool>>(false); });
}

Admission check_call_guard(ExecContext& context, std::string_view name, const Guard* guard) {
    return check(context, "CALL", guard, Report::guard_not_satisfied_call, name,
                 [&] { return context.program.once_lock(name); });
}

}  // namespace vorex
