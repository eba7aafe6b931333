// Assignments, SWAP, PUSH, QUEUE and ERASE.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/eval/sums.h"
#include "vorexcore/eval/types.h"
#include "vorexcore/exec/reports.h"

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

void add_to_variable(const Stmt& s, ExecContext& c) {
    const Expr& more = s.args[1].items[1];
    const double before = float_at_hand(s.args[0], c);
    if (!std::isnan(before)) {
        if (const double sum = before + float_at_hand(more, c); std::isfinite(sum))
            return c.assign(s.slot, *s.symbol, sum);
        const GameValue by = more.eval(c);
        GameValue sum = by.is_number() ? operate_on_floats(Op::Add, before, by.number(), c)
                                       : operate_slowly(Op::Add, before, by, c);
        if (!c.stopped()) c.assign(s.slot, *s.symbol, std::move(sum));
        return;
    }
    GameValue& local = c.control.slots[s.slot];
    const GameValue* text = local.is_text() && !s.symbol->constant ? at_hand(more, c) : nullptr;
    if (!text || !append_in_place(local, *text)) add_to_place(s, c);
}

void put_element(const Expr& place, GameValue& value, ExecContext& c) {
    if (c.stopped()) return;
    if (GameValue* there = element_of_own_list(place, c)) return there->swap(value);
    const Indices at(place.items, c);
    if (c.stopped()) return;
    const bool stored = look_at_variable(place, c, [&](const GameValue& into) {
        Array* array = into.get_if<Array>();
        return array && array->exchange(at.whole_numbers(), value);
    });
    if (!stored) store_element(place, at.values(), std::move(value), c);
}

// `variable.field = value` and `variable(index).field = value`, most often of an object.

bool put_field(const GameValue& into, const Expr& place, GameValue& value) {
    Object* object = into.get_if<Object>();
    return object && (object->exchange_any_case(place.symbol->name, value), true);
}

void put_member_of_variable(const Expr& place, GameValue& value, ExecContext& c) {
    const bool is_dotted = place.qualified && place.qualified->stored.load(std::memory_order_relaxed);
    const auto put = [&](const GameValue& into) { return put_field(into, place, value); };
    if (!c.stopped() && (is_dotted || !look_at_variable(place.items[0], c, put))) assign_to(place, std::move(value), c);
}

void put_member_of_element(const Expr& place, GameValue& value, ExecContext& c) {
    const Expr& owner = place.items[0];
    if (c.stopped() || is_function(*owner.symbol)) return assign_to(place, std::move(value), c);
    const Indices at(owner.items, c);
    bool stored = c.stopped();
    if (!stored) look_at_element(owner, at, c, [&](const GameValue& into) { stored = put_field(into, place, value); });
    if (!stored) store_member_of_element(place, at.values(), std::move(value), c);
}

template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
void assign_by(const Stmt& s, ExecContext& c) {
    GameValue value = s.args[1].eval(c);
    put(s.args[0], value, c);
}

template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
void add_by(const Stmt& s, ExecContext& c) {
    Sum sum(s.args[1], c);
    if (sum.more.is_set())
        append_to(s.args[0], sum.first, sum.more, c);
    else
        put(s.args[0], sum.first, c);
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
    if (place.kind == ExprKind::FuncCall && !place.items.empty() && place.items.size() <= Indices::most)
        made.run = sum ? add_by<put_element> : assign_by<put_element>;
    else if (is_field_of_variable(place))
        made.run = sum ? add_by<put_member_of_variable> : assign_by<put_member_of_variable>;
    else if (is_field_of_element(place))
        made.run = sum ? add_by<put_member_of_element> : assign_by<put_member_of_element>;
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
