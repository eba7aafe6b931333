// Assignments, SWAP, PUSH, QUEUE and ERASE.
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/shared_records.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/eval/sums.h"
#include "vorexcore/eval/types.h"
#include "vorexcore/exec/reports.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

// args[0] is the place, args[1] the value.

// A value that failed, or that a stop cut short, is a placeholder: other threads must never find that in its place.
void assign_variable(const Stmt& s, ExecContext& c) {
    GameValue value = s.args[1].eval(c);
    if (!c.stopped()) c.assign(s.slot, *s.symbol, std::move(value));
}
void assign_text(const Stmt& s, ExecContext& c) {
    const GameValue& text = s.args[1].literal;
    const bool is_global = !c.control.slots[s.slot].is_set() && !s.symbol->in_base && !s.symbol->constant;
    if (!is_global || !s.symbol->global.replace_text(text)) c.assign(s.slot, *s.symbol, text);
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

bool exchange_element(const Expr& place, std::span<const std::int64_t> at, GameValue& value, const ExecContext& c) {
    const ValueInPlace in = variable_in_place(place, c);
    Array* array = get_if<Array>(in.get());
    return array && array->exchange(at, value);
}

void put_element(const Expr& place, GameValue& value, ExecContext& c) {
    if (c.stopped()) return;
    if (const IndicesAtHand at(place, c); at && exchange_element(place, at, value, c)) return;
    const Indices at(place.items, c);
    if (!c.stopped() && !exchange_element(place, at.whole_numbers(), value, c))
        store_element(place, at.values(), std::move(value), c);
}

// `variable.field = value` and `variable(index).field = value`, most often of an object.

/// The member of a name is a variable of a NAMESPACE.
bool is_dotted_variable(const Expr& member) {
    return member.qualified && member.qualified->stored.load(std::memory_order_relaxed);
}

bool put_field(const GameValue* into, const Expr& place, GameValue& value) {
    Object* object = get_if<Object>(into);
    if (!object) return false;
    {
        const Object::InPlace fields(*object);
        if (GameValue* there = fields.find(place.symbol->name, place.symbol->as_field)) {
            there->swap(value);
            return true;
        }
    }
    object->exchange_any_case(place.symbol->name, value);
    return true;
}

void put_member_of_variable(const Expr& place, GameValue& value, ExecContext& c) {
    if (c.stopped()) return;
    if (is_dotted_variable(place) || !put_field(variable_in_place(place.items[0], c).get(), place, value)) [[unlikely]]
        assign_to(place, std::move(value), c);
}

void put_member_of_element(const Expr& place, GameValue& value, ExecContext& c) {
    if (c.stopped()) return;
    const Expr& owner = place.items[0];
    if (is_function(*owner.symbol)) return assign_to(place, std::move(value), c);
    const auto put = [&](const GameValue* into) { return put_field(into, place, value); };
    if (const IndicesAtHand at(owner, c); at && look_at_element(owner, at, c, put)) return;
    const Indices at(owner.items, c);
    if (!c.stopped() && !look_at_element(owner, at.whole_numbers(), c, put))
        store_member_of_element(place, at.values(), std::move(value), c);
}

template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
void assign_by(const Stmt& s, ExecContext& c) {
    GameValue value = s.args[1].eval(c);
    put(s.args[0], value, c);
}

/// place = place + more
template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
void add_one_by(const Stmt& s, ExecContext& c) {
    const std::vector<Expr>& terms = s.args[1].items;
    const GameValue before = terms[0].eval(c), more = terms[1].eval(c);
    if (before.is_text()) return append_to(s.args[0], before, more, c);
    GameValue sum = operate(Op::Add, before, more, c);
    put(s.args[0], sum, c);
}

template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
void add_by(const Stmt& s, ExecContext& c) {
    Sum sum(s.args[1], c);
    if (sum.more.is_set())
        append_to(s.args[0], sum.first, sum.more, c);
    else
        put(s.args[0], sum.first, c);
}

/// Whether it is `ball.x = ball.x + ball.vx`, or has a minus, a variable or a number there.
bool changes_number(const Expr& place, const Expr& value) {
    if (value.kind != ExprKind::Binary || (value.op != Op::Add && value.op != Op::Sub)) return false;
    const Expr& by = value.items[1];
    const bool is_at_hand = by.kind == ExprKind::Number || by.kind == ExprKind::Var ||
                            (by.kind == ExprKind::MemberAccess && is_same_place(by.items[0], place.items[0]));
    return is_at_hand && is_same_place(place, value.items[0]);
}

/// Does that with one look at the owner. False, and nothing has changed, unless all are numbers that are there.
bool change_number(const GameValue* owner, const Expr& place, const Expr& value, const GameValue& given) {
    Object* object = get_if<Object>(owner);
    if (!object) return false;
    const Object::InPlace fields(*object);
    const auto find = [&](const Expr& field) { return fields.find(field.symbol->name, field.symbol->as_field); };
    GameValue* const number = find(place);
    const GameValue* const by = given.is_set() ? &given : find(value.items[1]);
    if (!number || !by || !number->is_number() || !by->is_number()) return false;
    GameValue changed = value.op == Op::Add ? add(*number, *by) : subtract(*number, *by);
    if (changed.is_float() && !std::isfinite(changed.as_float())) return false;
    number->swap(changed);
    return true;
}

void change_number_in_field(const Stmt& s, ExecContext& c) {
    const Expr &place = s.args[0], &owner = place.items[0], &value = s.args[1], &by = value.items[1];
    const bool is_field = by.kind == ExprKind::MemberAccess;
    if (is_dotted_variable(place) || (is_field && is_dotted_variable(by))) return add_to_place(s, c);
    const GameValue given = is_field ? GameValue::unset() : by.eval(c);
    const auto change = [&](const GameValue* there) { return change_number(there, place, value, given); };
    bool is_done = false;
    if (owner.kind == ExprKind::Var)
        is_done = change(variable_in_place(owner, c).get());
    else if (const IndicesAtHand at(owner, c); at && !is_function(*owner.symbol))
        is_done = look_at_element(owner, at, c, change);
    if (!is_done) add_to_place(s, c);
}

template <void (*put)(const Expr& place, GameValue& value, ExecContext&)>
auto assignment_by(const Expr& place, const Expr& value) {
    if (!adds_to(place, value)) return assign_by<put>;
    return value.kind == ExprKind::Binary && !is_sum(value.items[0]) ? add_one_by<put> : add_by<put>;
}

struct TypedAssignment : StmtDetail {
    explicit TypedAssignment(std::string_view type) : type(type) {}
    DeclaredType type;
    std::vector<Expr> dimensions;
};

GameValue value_of(const Stmt& s, ExecContext& c) { return s.args[1].eval(c); }
GameValue typed_value_of(const Stmt& s, ExecContext& c) {
    const auto& typed = static_cast<const TypedAssignment&>(*s.detail);
    return convert_to_type(value_of(s, c), typed.type, typed.dimensions, c);
}
void assign_typed(const Stmt& s, ExecContext& c) {
    GameValue value = typed_value_of(s, c);
    if (value.is_set()) assign_to(s.args[0], std::move(value), c);
}

// ---- ME, HOST and PLAYERS(k): a field that is changed from what it holds, which others may do at the same time ----

/// `HOST.hits = HOST.hits + 1`: a sum or difference that begins with the place.
bool adds_to_field(const Expr& place, const Expr& value) {
    const auto is_step = [](const Expr& step) { return step.op == Op::Add || step.op == Op::Sub; };
    const Expr* first = &value;
    while (first->kind == ExprKind::Chain ? std::ranges::all_of(std::span(first->items).subspan(1), is_step)
                                          : first->kind == ExprKind::Binary && is_step(*first))
        first = &first->items[0];
    return first != &value && shared_field(place) == &place && is_same_place(place, *first);
}

bool only_computes(const Builtin& builtin) {
    constexpr std::string_view categories[] = {"Math", "AI", "Bitwise", "String", "Functions"};
    return std::ranges::find(categories, builtin.category) != std::end(categories) && builtin.name != "POP" &&
           builtin.name != "DEQUEUE";
}

/// Nobody notices if it is worked out twice.
bool can_be_repeated(const Expr& e) {
    if (e.kind == ExprKind::AsyncCall || e.kind == ExprKind::Deref || e.kind == ExprKind::Fault) return false;
    if (e.kind == ExprKind::Index && e.items[0].kind == ExprKind::MemberAccess && !shared_field(e.items[0]))
        return false;  // perhaps a method
    if (e.kind != ExprKind::MemberAccess && e.symbol) {
        const Builtin* const builtin = e.symbol->builtin.load();
        if (is_function(*e.symbol) || (e.qualified && is_function(*e.qualified)) || e.symbol->name == "INKEY$")
            return false;
        if (builtin && !only_computes(*builtin)) return false;
    }
    return std::ranges::all_of(e.items, can_be_repeated);
}

/// Hands a value to `store` until it doesn't give way to what others have written meanwhile.
template <GameValue (*work_out)(const Stmt&, ExecContext&)>
void change_shared_field(const Stmt& s, ExecContext& c) {
    const Expr &place = s.args[0], &value = s.args[1];
    for (Attempts attempts(c);; attempts.begin_anew()) {
        const GameValue changed = work_out(s, c);
        if (!changed.is_set() || c.stopped()) return;
        const Overtaken result = adds_to_field(place, value)                        ? Overtaken::adds
                                 : can_be_repeated(place) && can_be_repeated(value) ? attempts.next()
                                                                                    : Overtaken::stands;
        if (store_changed(place, changed, result, c)) return;
    }
}

/// `timer = 3`: such a name still reads as what the engine has there.
void warn_of_engines_name(const Expr& place, const SourcePosition& at, Builder& b) {
    const bool is_engines = place.kind == ExprKind::Var && b.variable(place.symbol->name).kind == ExprKind::Pseudo;
    if (is_engines && b.program.slot == 0)  // the programs of all players have the same text
        warn("{}:{}: {} always reads as the engine's value: call the variable something else", at.file ? *at.file : "",
             at.line, place.symbol->name);
}

void build_assignment(Pair pair, Stmt& made, Builder& b) {
    Expr place = b.place(pair.child());
    warn_of_engines_name(place, made.at, b);
    Expr value = b.expression(pair.find(classic::expression));
    const bool plain = place.kind == ExprKind::Var && !place.qualified && !b.is_by_reference(place);
    const bool sum = adds_to(place, value);
    const Expr* const shared = shared_field(place);
    const bool changes_shared = shared && reads_shared_field(value, *shared);
    if (b.ways == Ways::plain)
        made.run = changes_shared ? change_shared_field<value_of> : assign_place;
    else if (place.kind == ExprKind::FuncCall && has_few_indices(place))
        made.run = assignment_by<put_element>(place, value);
    else if ((is_field_of_variable(place) || is_field_of_element(place)) && changes_number(place, value))
        made.run = change_number_in_field;
    else if (is_field_of_variable(place))
        made.run = assignment_by<put_member_of_variable>(place, value);
    else if (is_field_of_element(place))
        made.run = assignment_by<put_member_of_element>(place, value);
    else if (changes_shared)
        made.run = change_shared_field<value_of>;
    else if (!sum)
        made.run = !plain ? assign_place : value.kind == ExprKind::String ? assign_text : assign_variable;
    else
        made.run = plain && value.kind == ExprKind::Binary && value.items[0].kind == ExprKind::Var ? add_to_variable
                                                                                                   : add_to_place;
    if (const Pair clause = pair.find(classic::as_type_clause)) {
        auto typed = std::make_shared<TypedAssignment>(clause.child().trimmed());
        if (const Pair dimensions = clause.find(classic::as_type_dims))
            typed->dimensions = b.expressions(dimensions.child());
        made.detail = std::move(typed);
        made.run = changes_shared ? change_shared_field<typed_value_of> : assign_typed;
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
