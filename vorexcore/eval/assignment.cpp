// Assignments, SWAP, PUSH, QUEUE and ERASE.
#include <array>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/eval/sums.h"
#include "vorexcore/eval/types.h"

namespace vorex {
namespace {

// args[0] is the place, args[1] the value.

// A value that failed, or that a stop cut short, is a placeholder: other threads must never find that in its place.
void assign_variable(const Stmt& s, ExecContext& c) {
    GameValue value = s.args[1].eval(c);
    if (!c.stopped()) c.assign(s.slot, *s.symbol, std::move(value));
}
void assign_place(const Stmt& s, ExecContext& c) { assign_to(s.args[0], s.args[1].eval(c), c); }

/// place = place + more + ...: a text grows where it lies, or one that a loop builds would be copied each time.
[[gnu::noinline]] void add_to_place(const Stmt& s, ExecContext& c) {
    Sum sum(s.args[1], c);
    if (sum.more.is_set())
        append_to(s.args[0], sum.first, sum.more, c);
    else
        assign_to(s.args[0], std::move(sum.first), c);
}

[[gnu::noinline]] void add_to_float(const Stmt& s, ExecContext& c) {
    const double before = c.control.slots[s.slot].as_float();
    const GameValue more = s.args[1].items[1].eval(c);
    GameValue sum = more.is_number() ? operate_on_floats(Op::Add, before, more.number(), c)
                                     : operate_slowly(Op::Add, before, more, c);
    if (!c.stopped()) c.assign(s.slot, *s.symbol, std::move(sum));
}

void add_to_variable(const Stmt& s, ExecContext& c) {
    GameValue& local = c.control.slots[s.slot];
    const GameValue* more = at_hand(s.args[1].items[1], c);
    if (more && !s.symbol->constant.load(std::memory_order_relaxed)) {
        if (local.is_float() && more->is_float())
            if (const double sum = local.as_float() + more->as_float(); std::isfinite(sum)) return void(local = sum);
        if (local.is_text() && append_in_place(local, *more)) return;
    }
    return local.is_float() ? add_to_float(s, c) : add_to_place(s, c);
}

[[gnu::noinline]] void assign_any_element(const Expr& place, GameValue& value, ExecContext& c) {
    std::array<std::int64_t, 4> at;
    const std::size_t count = place.items.size();
    GameValue only;  // the index, where it is one: an object wants it as it is
    if (count == 1) {
        const GameValue* index = at_hand(place.items[0], c);
        at[0] = to_i64(index ? * index : only = place.items[0].eval(c));
        if (index) only = *index;
    } else {
        for (std::size_t i = 0; i < count; ++i) at[i] = eval_index(place.items[i], c);
    }
    if (c.stopped()) return;
    const bool stored = look_at_variable(place, c, [&](const GameValue& into) {
        Array* array = into.get_if<Array>();
        return array && array->exchange(std::span(at.data(), count), value);
    });
    if (stored) return;
    std::vector<GameValue> indices(at.begin(), at.begin() + count);
    if (count == 1) indices[0] = std::move(only);
    store_element(place, indices, std::move(value), c);
}

[[gnu::always_inline]] inline void put_element(const Expr& place, GameValue& value, ExecContext& c) {
    if (c.stopped()) return;
    // Most often a list of the running call, and an index that is at hand.
    Array* array = c.control.slots[place.slot].get_if<Array>();
    if (const GameValue* index = array && place.items.size() == 1 ? at_hand(place.items[0], c) : nullptr)
        if (const std::int64_t at = to_i64(*index); array->exchange(std::span(&at, 1), value)) return;
    assign_any_element(place, value, c);
}

void assign_element(const Stmt& s, ExecContext& c) {
    GameValue value = s.args[1].eval(c);
    put_element(s.args[0], value, c);
}

void add_to_element(const Stmt& s, ExecContext& c) {
    Sum sum(s.args[1], c);
    if (sum.more.is_set())
        append_to(s.args[0], sum.first, sum.more, c);
    else
        put_element(s.args[0], sum.first, c);
}

struct TypedAssignment : StmtDetail {
    explicit TypedAssignment(std::string_view type) : type(type) {}
    DeclaredType type;
    std::vector<Expr> dimensions;
};

void assign_typed(const Stmt& s, ExecContext& c) {
    const auto& typed = static_cast<const TypedAssignment&>(*s.detail);
    GameValue value = convert_to_type(s.args[1].eval(c), typed.type, typed.dimensions, c);
    if (value.is_set()) assign_to(s.args[0], std::move(value), c);
}

void build_assignment(Pair pair, Stmt& made, Builder& b) {
    Expr place = b.place(pair.child());
    Expr value = b.expression(pair.find(classic::expression));
    const bool plain = place.kind == ExprKind::Var && !place.qualified && !b.is_by_reference(place);
    const bool sum = adds_to(place, value);
    if (place.kind == ExprKind::FuncCall && !place.items.empty() && place.items.size() <= 4)
        made.run = sum ? add_to_element : assign_element;
    else if (!sum)
        made.run = plain ? assign_variable : assign_place;
    else
        made.run = plain && value.kind == ExprKind::Binary && value.items[0].kind == ExprKind::Var ? add_to_variable
                                                                                                   : add_to_place;
    if (const Pair clause = pair.find(classic::as_type_clause)) {
        auto typed = std::make_shared<TypedAssignment>(clause.child().trimmed());
        if (const Pair dimensions = clause.find(classic::as_type_dims))
            typed->dimensions = b.expressions(dimensions.child());
        made.detail = std::move(typed);
        made.run = assign_typed;
    }
    made.symbol = place.symbol;
    made.slot = place.slot;
    made.args.push_back(std::move(place));
    made.args.push_back(std::move(value));
}

void build_targets(Pair pair, Stmt& made, Builder& b) {
    for (Pair child : pair.children())
        made.args.push_back(child.rule() == classic::ident ? b.target(child) : b.expression(child));
}

void build_swap(Pair pair, Stmt& made, Builder& b) {
    build_targets(pair, made, b);
    made.run = [](const Stmt& s, ExecContext& c) {
        GameValue first = s.args[0].eval(c);
        store(s.args[0], s.args[1].eval(c), c);
        store(s.args[1], std::move(first), c);
    };
}

void build_erase(Pair pair, Stmt& made, Builder& b) {
    build_targets(pair, made, b);
    made.run = [](const Stmt& s, ExecContext& c) {
        for (const Expr& variable : s.args) store(variable, 0, c);
    };
}

/// PUSH and QUEUE both add to the end; what takes away differs.
void append(const Stmt& s, ExecContext& c, const char* statement) {
    GameValue value = s.args[1].eval(c);
    const GameValue list = s.args[0].eval(c);
    if (c.stopped()) return;
    Array* array = list.get_if<Array>();
    if (!array) return store(s.args[0], make_list({std::move(value)}), c);
    if (array->rank() > 1)
        c.report(statement, Report::push_needs_list, {name_of(s.args[0]), array->rank(), statement});
    else if (!array->push(std::move(value)) && !array->is_view())
        c.report(statement, "'" + name_of(s.args[0]) + "' can't take more elements");
}

void build_push(Pair pair, Stmt& made, Builder& b) {
    build_targets(pair, made, b);
    made.run = [](const Stmt& s, ExecContext& c) { append(s, c, "PUSH"); };
}
void build_queue(Pair pair, Stmt& made, Builder& b) {
    build_targets(pair, made, b);
    made.run = [](const Stmt& s, ExecContext& c) { append(s, c, "QUEUE"); };
}

constexpr StatementRule rules[] = {
    {classic::assignment, build_assignment, nullptr}, {classic::swap_stmt, build_swap, nullptr},
    {classic::erase_stmt, build_erase, nullptr},      {classic::push_stmt, build_push, nullptr},
    {classic::queue_stmt, build_queue, nullptr},
};

}  // namespace

const std::span<const StatementRule> assignment_statements = rules;

}  // namespace vorex
