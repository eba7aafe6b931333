// IF, SELECT CASE, the loops, and what jumps, waits or stops.
#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/cases.h"
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/exec/waits.h"
#include "vorexcore/host/turns.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

using Context = ExecContext;

void nothing(const Stmt&, Context&) {}
void build_nothing(Pair, Stmt& made, Builder&) { made.run = nothing; }

void ask_debugger(const Stmt& s, Context& c) {
    if (c.program.debugger) c.program.debugger->asked_to_stop(c, s.at);
}
void build_debugger(Pair, Stmt& made, Builder&) { made.run = ask_debugger; }

/// A test behind other lines than its statement's first: what goes wrong with it goes wrong in its own line.
bool holds(const Expr& test, const SourcePosition& at, Context& c) {
    c.position = &at;
    return truthy(test.eval(c));
}

// ---- IF: args are the conditions, blocks their blocks and that of ELSE ----

struct Conditions : StmtDetail {
    std::vector<SourcePosition> places;
};

void choose_block(const Stmt& s, Context& c) {
    const auto& places = static_cast<const Conditions&>(*s.detail).places;
    std::size_t i = 0;
    while (i < s.args.size() && !holds(s.args[i], places[i], c)) ++i;
    if (i < s.blocks.size()) run_block(s.blocks[i], c);
}

void choose_by_one(const Stmt& s, Context& c) {
    if (truthy(s.args[0].eval(c))) return run_block(s.blocks[0], c);
    if (s.blocks.size() > 1) run_block(s.blocks[1], c);
}

void build_if(Pair pair, Stmt& made, Builder& b) {
    auto conditions = std::make_shared<Conditions>();
    const auto take = [&](Pair from) {
        for (Pair child : from.children())
            if (child.rule() == classic::expression) {
                made.args.push_back(b.expression(child));
                conditions->places.push_back(b.position(from));
            } else if (child.rule() == classic::block)
                made.blocks.push_back(b.block(child));
            else if (child.rule() == classic::inline_statement)
                made.blocks.push_back(b.single(child));
    };
    const Pair form = pair.child();
    take(form);
    for (Pair clause : form.children())
        if (clause.rule() == classic::elseif_clause || clause.rule() == classic::else_clause) take(clause);
    made.run = made.args.size() == 1 ? choose_by_one : choose_block;
    if (made.args.size() > 1) made.detail = std::move(conditions);
}

// ---- SELECT CASE ----

struct Cases : StmtDetail {
    std::vector<CaseItem> items;
    std::vector<std::size_t> blocks;     // the one that each item chooses
    std::vector<SourcePosition> places;  // of the CASE before each block but that of ELSE

    std::size_t choose(const GameValue& subject, Context& c) const {
        std::size_t i = 0;
        while (i < items.size() && !matches(i, subject, c)) ++i;
        return i < items.size() ? blocks[i] : places.size();
    }

private:
    bool matches(std::size_t i, const GameValue& subject, Context& c) const {
        if (items[i].form != CaseItem::literal) c.position = &places[blocks[i]];
        return items[i].matches(subject, c);
    }
};

template <bool are_literals>
void select_case(const Stmt& s, Context& c) {
    const auto& cases = static_cast<const Cases&>(*s.detail);
    const auto choose = [&](const GameValue& subject) { return cases.choose(subject, c); };
    const std::size_t chosen = are_literals ? look_at_value(s.args[0], c, choose) : choose(s.args[0].eval(c));
    if (chosen < s.blocks.size()) run_block(s.blocks[chosen], c);
}

void build_select_case(Pair pair, Stmt& made, Builder& b) {
    auto cases = std::make_shared<Cases>();
    for (Pair child : pair.children()) {
        if (child.rule() == classic::expression) made.args.push_back(b.expression(child));
        if (child.rule() == classic::case_clause) {
            for (CaseItem& item : case_items(child.find(classic::case_expr_list), b)) {
                cases->items.push_back(std::move(item));
                cases->blocks.push_back(cases->places.size());
            }
            cases->places.push_back(b.position(child));
        }
        if (child.rule() == classic::case_clause || child.rule() == classic::case_else_clause)
            made.blocks.push_back(b.block(child.find(classic::block)));
    }
    made.run = std::ranges::all_of(cases->items, &CaseItem::is_literal) ? select_case<true> : select_case<false>;
    made.detail = std::move(cases);
}

// ---- loops ----

/// A loop that only waits has a statement, too: it is by statements that a loop knows when to give others a turn.
Block waiting_block(Pair block, const Stmt& loop, Builder& b) {
    Block built = b.block(block);
    if (built.statements.empty()) built.statements.push_back({.run = nothing, .at = loop.at});
    return built;
}

void while_loop(const Stmt& s, Context& c) {
    const Looping loop(Context::EXIT_WHILE, c);
    while (holds(s.args[0], s.at, c)) {
        run_block(s.blocks[0], c);
        if (!goes_on(c)) break;
    }
}

void build_while(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    const bool outside = std::exchange(b.in_while, true);
    made.blocks.push_back(waiting_block(pair.find(classic::block), made, b));
    b.in_while = outside;
    made.run = while_loop;
}

// variant says which tests there are, and which of them end the loop when they hold.
// DO WHILE takes an EXIT WHILE, too, unless there is a WHILE around it.
enum DoTest : std::uint8_t { TOP = 1, TOP_UNTIL = 2, BOTTOM = 4, BOTTOM_UNTIL = 8, TAKES_EXIT_WHILE = 16 };

struct LoopEnd : StmtDetail {
    SourcePosition at;  // of the test behind LOOP
};

void do_loop(const Stmt& s, Context& c) {
    const SourcePosition& end = static_cast<const LoopEnd&>(*s.detail).at;
    const Looping loop(Context::EXIT_DO | (s.variant & TAKES_EXIT_WHILE ? std::uint32_t(Context::EXIT_WHILE) : 0), c);
    for (;;) {
        if (s.variant & TOP && holds(s.args.front(), s.at, c) == bool(s.variant & TOP_UNTIL)) break;
        run_block(s.blocks[0], c);
        if (!c.quiet() && c.should_stop()) break;
        if (s.variant & BOTTOM && holds(s.args.back(), end, c) == bool(s.variant & BOTTOM_UNTIL)) break;
        if (!goes_on(c)) break;
    }
}

void build_do(Pair pair, Stmt& made, Builder& b) {
    auto end = std::make_shared<LoopEnd>();
    for (Pair child : pair.children()) {
        switch (child.rule()) {
            case classic::do_while_cond: made.variant |= b.in_while ? TOP : TOP | TAKES_EXIT_WHILE; break;
            case classic::do_until_cond: made.variant |= TOP | TOP_UNTIL; break;
            case classic::loop_while_cond: made.variant |= BOTTOM; break;
            case classic::loop_until_cond: made.variant |= BOTTOM | BOTTOM_UNTIL; break;
            default: made.blocks.push_back(waiting_block(child, made, b)); continue;
        }
        if (made.variant & BOTTOM) end->at = b.position(child);
        made.args.push_back(b.expression(child.child()));
    }
    made.detail = std::move(end);
    made.run = do_loop;
}

/// args: the variable, start, end, and the step if it isn't 1.
void for_loop(const Stmt& s, Context& c) {
    const double start = to_f64(s.args[1].eval(c)), end = to_f64(s.args[2].eval(c));
    const double step = s.args.size() > 3 ? to_f64(s.args[3].eval(c)) : 1;
    const Looping loop(Context::EXIT_FOR, c);
    c.set_innermost(s.slot, *s.symbol, start);
    GameValue& counter = c.control.slots[s.slot];  // the block may change it
    const auto now = [&] { return counter.is_float() ? counter.as_float() : to_f64(c.read(s.slot, *s.symbol)); };
    for (double at = start; !(step >= 0 ? at > end : at < end); counter = at = now() + step) {
        run_block(s.blocks[0], c);
        if (!goes_on(c)) break;
    }
    if (s.variant) set_innermost(s.args[0], now(), c);  // a BYREF parameter
}

void build_for(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.args.insert(made.args.begin(), b.loop_variable(pair.child()));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.symbol = made.args[0].symbol;
    made.slot = made.args[0].slot;
    made.variant = b.is_by_reference(made.args[0]);
    made.run = for_loop;
}

/// args: the collection, the item's variable, and the key's if it is wanted.
void for_each(const Stmt& s, Context& c) {
    const GameValue collection = s.args[0].eval(c);
    const Looping loop(Context::EXIT_FOR, c);
    const auto visit = [&](auto make_key, GameValue item) {
        if (!c.quiet() && c.should_stop()) return false;
        if (s.args.size() > 2) set_innermost(s.args[2], make_key(), c);
        set_innermost(s.args[1], std::move(item), c);
        run_block(s.blocks[0], c);
        return goes_on(c);
    };
    if (const auto* array = collection.get_if<Array>()) {
        std::vector<GameValue> elements = array->elements();
        for (std::size_t i = 0; i < elements.size(); ++i)
            if (!visit([&] { return GameValue(i); }, std::move(elements[i]))) break;
    } else if (const auto* object = collection.get_if<Object>()) {
        for (const auto& [name, value] : object->entries())
            if (!visit([&] { return GameValue(name); }, value)) break;
    } else {
        c.report(Report::for_each_needs_collection, {kind_name(collection)});
    }
}

void build_for_each(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    std::vector<Expr> names;
    for (Pair child : pair.children())
        if (child.rule() == classic::ident) names.push_back(b.loop_variable(child));
    made.args.push_back(std::move(names.back()));
    if (names.size() > 1) made.args.push_back(std::move(names.front()));
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.run = for_each;
}

// ---- jumps ----

template <std::uint32_t flag>
void build_exit(Pair, Stmt& made, Builder&) {
    made.run = [](const Stmt&, Context& c) { c.control.flow |= flag; };
}

void build_goto(Pair pair, Stmt& made, Builder& b) {
    made.symbol = b.symbol(pair.child());
    made.run = [](const Stmt& s, Context& c) {
        c.control.jump_target = s.symbol;
        c.control.flow |= Context::JUMPING;
    };
}

void build_label(Pair pair, Stmt& made, Builder& b) {
    made.symbol = b.symbol(pair.child());
    made.run = nothing;
}

// ---- pacing and stopping ----

void build_end(Pair, Stmt& made, Builder&) {
    made.run = [](const Stmt&, Context& c) {
        c.reset_budget();
        if (!is_main(c)) return end_handler(c);
        c.halt();
        c.program.threads->stop();
        c.program.timers->stop();
        stop_turns(c.program);
    };
}

void build_boom(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.run = [](const Stmt& s, Context& c) {
        if (truthy(s.args[0].eval(c))) c.report(Report::boom, {s.args[1].eval(c)});
    };
}

/// The place in the whole text, where a file that is imported twice stands twice.
struct CooldownPlace : StmtDetail {
    explicit CooldownPlace(std::size_t offset) : offset(offset) {}
    const std::size_t offset;
};

/// args: ticks, and how many of them make a second.
void cooldown(const Stmt& s, Context& c) {
    const GameValue ticks = s.args[0].eval(c), rate = s.args.size() > 1 ? s.args[1].eval(c) : GameValue::unset();
    const std::string place = fmt::format("{}:{}:{}", s.at.file ? *s.at.file : "", s.at.line,
                                          static_cast<const CooldownPlace&>(*s.detail).offset);
    if (c.pace_due(place, cooldown_seconds(ticks, rate))) run_block(s.blocks[0], c);
}

void build_cooldown(Pair pair, Stmt& made, Builder& b) {
    made.args = b.expressions(pair);
    made.blocks.push_back(b.block(pair.find(classic::block)));
    made.detail = std::make_shared<CooldownPlace>(pair.begin());
    made.run = cooldown;
}

constexpr StatementRule rules[] = {
    {classic::comment_stmt, build_nothing, nullptr},
    {classic::if_stmt, build_if, nullptr},
    {classic::select_case_stmt, build_select_case, nullptr},
    {classic::while_stmt, build_while, nullptr},
    {classic::do_loop_stmt, build_do, nullptr},
    {classic::for_stmt, build_for, nullptr},
    {classic::for_each_stmt, build_for_each, nullptr},
    {classic::exit_for, build_exit<Context::EXIT_FOR>, nullptr},
    {classic::exit_do, build_exit<Context::EXIT_DO>, nullptr},
    {classic::exit_while, build_exit<Context::EXIT_WHILE>, nullptr},
    {classic::exit_sub, build_exit<Context::RETURNING>, nullptr},
    {classic::exit_function, build_exit<Context::RETURNING>, nullptr},
    {classic::goto_stmt, build_goto, nullptr},
    {classic::label_stmt, build_label, nullptr},
    {classic::end_stmt, build_end},
    {classic::boom_stmt, build_boom},
    {classic::cooldown_stmt, build_cooldown},
    {classic::sync_stmt, build_nothing},
    {classic::debugger_stmt, build_debugger},
    {classic::define_sub_stmt, build_nothing},
    {classic::declare_sub_stmt, build_nothing},
    {classic::define_function_stmt, build_nothing},
    {classic::declare_function_stmt, build_nothing},
};

}  // namespace

const std::span<const StatementRule> control_statements = rules;

}  // namespace vorex
