#include "vorexbasic/lower/flow.h"

#include <numeric>

namespace vorex::basic2 {

Flow::Flow(const Basic2Program& program, std::uint32_t entry, std::uint32_t end, Folds folds)
    : code(program.code.begin() + entry, program.code.begin() + end), dropped(code.size()), is_target(code.size() + 1) {
    for (Instr& instruction : code)
        if (std::uint32_t* target = instruction.target()) *target -= entry;
    while (code[body].op == Op::Defaults || code[body].op == Op::Require || code[body].op == Op::JumpIfPresent)
        body = code[body].op == Op::JumpIfPresent ? code[body].b : body + 1;
    if (folds == Folds::on) {
        join_conditions();
        shorten_jumps();
    }
    is_target[body] = true;
    for (std::size_t at = 0; at < code.size(); ++at)
        if (const std::uint32_t* target = code[at].target(); target && !dropped[at]) is_target[*target] = true;
}

// AND and OR end in `Truth, Jump, Integer`. Where a test follows, each side jumps to where that test would lead.
// Going backwards, an inner one finds the outer one's test in place.
void Flow::join_conditions() {
    std::vector<std::uint32_t> arrivals(code.size() + 1), leads_to(code.size() + 1);
    std::iota(leads_to.begin(), leads_to.end(), 0);
    for (Instr& instruction : code)
        if (const std::uint32_t* target = instruction.target()) ++arrivals[*target];

    for (std::size_t test = code.size() - 1; test >= 3; --test) {
        const Instr &jump = code[test - 2], &decided = code[test - 1];
        if (dropped[test] || (code[test].op != Op::JumpIfFalse && code[test].op != Op::JumpIfTrue)) continue;
        if (code[test - 3].op != Op::Truth || jump.op != Op::Jump || decided.op != Op::Integer) continue;
        if (jump.a != test || arrivals[test] != 1 || arrivals[test - 2] != 0) continue;
        const bool taken = (decided.number != 0) == (code[test].op == Op::JumpIfTrue);
        leads_to[test - 1] = taken ? leads_to[code[test].a] : test + 1;
        code[test - 3] = code[test];
        dropped[test - 2] = dropped[test - 1] = dropped[test] = true;
    }
    for (Instr& instruction : code)
        if (std::uint32_t* target = instruction.target()) *target = leads_to[*target];
}

std::uint32_t Flow::first_kept(std::uint32_t from) const {
    while (from < code.size() && dropped[from]) ++from;
    return from;
}

// The last branch of an IF jumps to what follows anyway, and the others often to the end of a loop.
void Flow::shorten_jumps() {
    for (std::uint32_t at = code.size(); at-- > 0;) {
        if (dropped[at] || code[at].op != Op::Jump || code[at].a <= at) continue;
        const std::uint32_t landing = first_kept(code[at].a);
        if (landing == first_kept(at + 1)) {
            dropped[at] = true;
        } else if (landing < code.size() && code[landing].op == Op::Jump && code[landing].a <= at) {
            code[at].a = code[landing].a;
        }
    }
}

}  // namespace vorex::basic2
