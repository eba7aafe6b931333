#include "vorexcore/eval/formula.h"

#include <limits>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using Saved = saved::Expr;

// Files name the operators in the order of the tree.
static_assert(int(BinOp::Add) == int(Op::Add) && int(BinOp::Or) == int(Op::Or));

// ---- from a file ----

/// Makes the nodes that the builder would have made of the same text. Slots are given out later.
struct Loader {
    Program& program;

    Expr load(const Saved& from) const {
        Expr made = from.value.visit(*this);
        choose_evaluator(made);
        return made;
    }
    Expr with(Expr made, const std::vector<Saved>& items) const {
        for (const Saved& item : items) made.items.push_back(load(item));
        return made;
    }
    Expr with(Expr made, const Saved& item) const {
        made.items.push_back(load(item));
        return made;
    }
    Expr named(ExprKind kind, std::string_view name) const {
        return {.kind = kind, .slot = 0, .symbol = program.intern(upper_case(name))};
    }

    Expr operator()(const Saved::Number& from) const { return {.literal = from.value}; }
    Expr operator()(const Saved::String& from) const { return {.kind = ExprKind::String, .literal = from.value}; }
    Expr operator()(const Saved::Var& from) const {
        Expr made = named(ExprKind::Var, from.value);
        if (made.symbol->pseudo) made.kind = ExprKind::Pseudo;
        return made;
    }
    Expr operator()(const Saved::Deref& from) const { return with({ExprKind::Deref}, *from.value); }
    Expr operator()(const Saved::Range& from) const {
        const auto count = static_cast<std::uint16_t>(from.start.size());
        return with(with({.kind = ExprKind::Range, .count = count}, from.start), from.end);
    }
    Expr operator()(const Saved::Coordinate& from) const { return with({ExprKind::Coordinate}, from.components); }
    Expr operator()(const Saved::Mutation& from) const { return with({ExprKind::Mutation}, from.points); }
    Expr operator()(const Saved::FuncCall& from) const { return with(named(ExprKind::FuncCall, from.name), from.args); }
    Expr operator()(const Saved::AsyncCall& from) const {
        return with(named(ExprKind::AsyncCall, from.name), from.args);
    }
    Expr operator()(const Saved::MemberAccess& from) const {
        Expr made =
            with({.kind = ExprKind::MemberAccess, .symbol = program.intern(upper_case(from.member))}, *from.object);
        if (const auto* space = from.object->value.get_if<Saved::Var>())  // it may be a name in a NAMESPACE
            made.qualified = program.intern(upper_case(space->value + "." + from.member));
        return made;
    }
    Expr operator()(const Saved::Index& from) const { return with(with({ExprKind::Index}, *from.object), from.args); }
    Expr operator()(const Saved::ObjectLiteral& from) const {
        Expr made{ExprKind::ObjectLiteral};
        for (const auto& [key, value] : from.pairs) {
            made.keys.push_back(key);
            made.items.push_back(load(value));
        }
        return made;
    }
    Expr operator()(const Saved::ArrayLiteral& from) const { return with({ExprKind::ArrayLiteral}, from.elements); }
    Expr operator()(const Saved::Unary& from) const {
        return with({ExprKind::Unary, from.op == UnaryOp::Neg ? Op::Neg : Op::Not}, *from.expr);
    }
    Expr operator()(const Saved::Binary& from) const {
        return with(with({ExprKind::Binary, static_cast<Op>(from.op)}, *from.left), *from.right);
    }
};

// ---- into a file ----

Saved save(const Expr& e, int depth) {
    constexpr int deeper_than_files = 200;
    const auto item = [&](std::size_t i) { return save(e.items[i], depth + 1); };
    const auto items = [&](std::size_t from = 0, std::size_t to = std::numeric_limits<std::size_t>::max()) {
        std::vector<Saved> all;
        for (std::size_t i = from; i < std::min(to, e.items.size()); ++i) all.push_back(item(i));
        return all;
    };
    switch (depth < deeper_than_files ? e.kind : ExprKind::Fault) {
        case ExprKind::Number: return Saved::Number{e.literal.number()};
        case ExprKind::String: return Saved::String{std::string(e.literal.text())};
        case ExprKind::Var:
        case ExprKind::Named:
        case ExprKind::Pseudo: return Saved::Var{e.symbol->name};
        case ExprKind::Deref: return Saved::Deref{item(0)};
        case ExprKind::Range: return Saved::Range{items(0, e.count), items(e.count)};
        case ExprKind::Coordinate: return Saved::Coordinate{items()};
        case ExprKind::Mutation: return Saved::Mutation{items()};
        case ExprKind::FuncCall: return Saved::FuncCall{e.symbol->name, items()};
        case ExprKind::AsyncCall: return Saved::AsyncCall{e.symbol->name, items()};
        case ExprKind::MemberAccess: return Saved::MemberAccess{item(0), e.symbol->name};
        case ExprKind::Index: return Saved::Index{item(0), items(1)};
        case ExprKind::ObjectLiteral: {
            Saved::ObjectLiteral made;
            for (std::size_t i = 0; i < e.items.size(); ++i) made.pairs.push_back({e.keys[i], item(i)});
            return made;
        }
        case ExprKind::ArrayLiteral: return Saved::ArrayLiteral{items()};
        case ExprKind::Unary: return Saved::Unary{e.op == Op::Neg ? UnaryOp::Neg : UnaryOp::Not, item(0)};
        case ExprKind::Binary: return Saved::Binary{static_cast<BinOp>(e.op), item(0), item(1)};
        case ExprKind::Chain: {
            if (depth + std::ssize(e.items) > deeper_than_files) break;
            Saved made = item(0);
            for (const Expr& step : std::span(e.items).subspan(1))
                made = Saved::Binary{static_cast<BinOp>(step.op), std::move(made), save(step.items[0], depth + 1)};
            return made;
        }
        case ExprKind::Fault: break;
    }
    return Saved::Number{std::numeric_limits<double>::quiet_NaN()};  // no file takes that, so the saving is refused
}

template <class Look>
void visit_all(const Expr& expression, Look look) {
    for (std::vector<const Expr*> open{&expression}; !open.empty();) {
        const Expr& next = *open.back();
        open.pop_back();
        look(next);
        for (const Expr& item : next.items) open.push_back(&item);
    }
}

/// The name that stands before parentheses: a function's or a method's, or that of a list. A function's name alone
/// calls it, too. Null for all else.
Symbol* called(const Expr& e) {
    if (e.kind == ExprKind::Var && is_callable(*e.symbol)) return e.symbol;
    if (e.kind == ExprKind::FuncCall || e.kind == ExprKind::AsyncCall) return e.symbol;
    return e.kind == ExprKind::Index && e.items[0].kind == ExprKind::MemberAccess ? e.items[0].symbol : nullptr;
}

/// A built-in function that only works something out.
bool is_harmless(const Symbol& name) {
    const Builtin* builtin = name.builtin.load();
    if (name.function.load() || name.hosted) return false;
    return name.pseudo || (builtin && builtin->name != "FETCH" && builtin->category != "File I/O");
}

void give_slots(Expr& expression, Names& names) {
    for (std::vector<Expr*> open{&expression}; !open.empty();) {
        Expr& next = *open.back();
        open.pop_back();
        if (next.slot >= 0) next.slot = names.slot(next.symbol);
        for (Expr& item : next.items) open.push_back(&item);
    }
}

}  // namespace

Formula::Formula(Expr expression, SourcePosition at, Program& program) : this_sprite(*program.intern("THISSPRITE")) {
    function.name = program.intern("PATTERN");
    function.own_slot = function.names.slot(function.name);
    function.defined_at = at;
    give_slots(expression, function.names);
    Stmt& gives = function.body.statements.emplace_back();
    gives.at = at;
    gives.args.push_back(std::move(expression));
    gives.run = [](const Stmt& s, ExecContext& c) { c.control.returned = s.args[0].eval(c); };
}

Formula::Formula(const saved::Expr& expression, SourcePosition at, Program& program)
    : Formula(Loader{program}.load(expression), at, program) {}

GameValue Formula::value(ExecContext& context) const { return call_with_values(context, function, {}, {}); }

GameValue Formula::value(ExecContext& context, SpriteId sprite) const {
    if (this_sprite.base_slot < 0) return call_with_values(context, function, {}, {.this_sprite = sprite});
    // A turn asks outside any call: in the thread's base scope.
    context.set_innermost(this_sprite.base_slot, this_sprite, sprite);
    GameValue result = value(context);
    context.set_innermost(this_sprite.base_slot, this_sprite, GameValue::unset());
    return result;
}

void Formula::vouch() const {
    visit_all(function.body.statements[0].args[0], [](const Expr& e) {
        if (Symbol* name = called(e)) name->in_patterns = true;
    });
}

const Symbol* Formula::foreign_call() const {
    const Symbol* found = nullptr;
    visit_all(function.body.statements[0].args[0], [&](const Expr& e) {
        if (const Symbol* name = called(e); name && !name->in_patterns && !is_harmless(*name)) found = name;
    });
    return found;
}

std::optional<saved::Expr> Formula::saved() const { return save(function.body.statements[0].args[0], 0); }

}  // namespace vorex
