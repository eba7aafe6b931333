// Evaluating expressions: each kind of node has a function here.
#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/one_look.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/paths.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/eval/shared_records.h"
#include "vorexcore/eval/variables.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

// ---- names and literals ----

PassedValue literal(const Expr& e, ExecContext&) { return e.literal; }
PassedValue variable(const Expr& e, ExecContext& c) {
    if (const double number = float_at_hand(e, c); !std::isnan(number)) return number;
    GameValue value = read_variable(e, c);
    if (value.kind() == Kind::MUTATION) [[unlikely]]
        value = live_shape(std::move(value), e.symbol->name, c);
    if (value.is_integer() && value.as_integer() == 0 && !e.symbol->stored.load(std::memory_order_relaxed)) [[unlikely]]
        return call_without_brackets(e, c);
    return value;
}
/// Once for each name, whichever player's program comes to it: such a line may run in every frame.
[[gnu::cold, gnu::noinline]] void warn_of_unset_title(const std::string& name, const SourcePosition& at) {
    static std::mutex lock;
    static std::set<std::string> warned;
    const std::lock_guard hold(lock);
    if (warned.insert(name).second)
        warn("{}:{}: {} names nothing: no value was stored there. A name of its own stands in quotes: \"{}\".",
             at.file ? *at.file : "", at.line, name, lower_case(name));
}
PassedValue title(const Expr& e, ExecContext& c) {
    GameValue value = variable(e, c);
    const Function* function = (e.qualified && is_callable(*e.qualified) ? *e.qualified : *e.symbol).function;
    const bool was_called = function && function->gives_value && function->parameters == 0;
    if (value.is_integer() && !was_called && !e.symbol->stored.load(std::memory_order_relaxed) && !is_set(e, c))
        warn_of_unset_title(e.symbol->name, c.where());
    return value;
}
PassedValue variable_by_name(const Expr& e, ExecContext& c) { return c.read_by_name(e.symbol->name); }
PassedValue pseudo_variable(const Expr& e, ExecContext& c) { return e.symbol->pseudo(c); }
PassedValue fault(const Expr& e, ExecContext& c) {
    c.report("", e.literal.text());
    return 0;
}

// ---- operators ----

PassedValue negative(const Expr& e, ExecContext& c) { return negate(e.items[0].eval(c)); }
PassedValue opposite(const Expr& e, ExecContext& c) { return !truthy(e.items[0].eval(c)); }
PassedValue both(const Expr& e, ExecContext& c) { return truthy(e.items[0].eval(c)) && truthy(e.items[1].eval(c)); }
PassedValue either(const Expr& e, ExecContext& c) { return truthy(e.items[0].eval(c)) || truthy(e.items[1].eval(c)); }

/// `ball.x < 0 OR ball.x > 320`: the place is looked at once.
template <PassedValue (*at_length)(const Expr&, ExecContext&)>
PassedValue compared_twice(const Expr& e, ExecContext& c) {
    const Expr &first = e.items[0], &second = e.items[1], &place = first.items[0];
    const Expr& name = place.kind == ExprKind::MemberAccess ? place.items[0] : place;
    if (is_function(*name.symbol)) return at_length(e, c);
    return look_at_value(place, c, [&](const GameValue& value) {
        const bool one = holds(first.op, value, first.items[1].literal);
        return one == (e.op == Op::Or) ? one : holds(second.op, value, second.items[1].literal);
    });
}

bool compares_twice(const Expr& e) {
    const auto compares = [](const Expr& side) {
        return side.kind == ExprKind::Binary && is_comparison(side.op) && side.items[1].kind <= ExprKind::String;
    };
    if (!compares(e.items[0]) || !compares(e.items[1])) return false;
    const Expr& place = e.items[0].items[0];
    // An index that calls something, such as DEQUEUE(cards), may be another one the second time.
    const bool only_reads = place.kind == ExprKind::Var || is_field_of_variable(place) ||
                            (may_be_element(place) && place.count > 0) ||
                            (is_field_of_element(place) && place.items[0].count > 0);
    return only_reads && is_same_place(place, e.items[1].items[0]);
}

template <Op op>
PassedValue binary(const Expr& e, ExecContext& c) {
    const Expr &left = e.items[0], &right = e.items[1];
    const GameValue* b = at_hand(right, c);
    // A variable on the left is copied unless the right side is at hand: what that calls may change it.
    const GameValue* a = b || left.kind != ExprKind::Var ? at_hand(left, c) : nullptr;
    const GameValue first = a ? GameValue() : left.eval(c);
    const GameValue second = b ? GameValue() : right.eval(c);
    return operate(op, a ? *a : first, b ? *b : second, c);
}

/// Between two parts that are worked out anyway.
template <Op op>
PassedValue between_parts(const Expr& e, ExecContext& c) {
    const GameValue left = e.items[0].eval(c), right = e.items[1].eval(c);
    return operate(op, left, right, c);
}

/// With a number on the right, as in `n * 2`.
template <Op op>
PassedValue with_number(const Expr& e, ExecContext& c) {
    const GameValue left = e.items[0].eval(c);
    const GameValue& right = e.items[1].literal;
    if (counts_as_float(op, left)) return operate_on_floats(op, left.number(), right.as_float(), c);
    return operate_slowly(op, left, right, c);
}

/// Between variables and numbers, as in `x + speed`.
template <Op op>
PassedValue between_names(const Expr& e, ExecContext& c) {
    const GameValue *left = at_hand(e.items[0], c), *right = at_hand(e.items[1], c);
    if (left && right) return operate(op, *left, *right, c);
    const double a = float_at_hand(e.items[0], c), b = float_at_hand(e.items[1], c);
    return std::isnan(a) || std::isnan(b) ? binary<op>(e, c) : operate_on_floats(op, a, b, c);
}

/// `mood$ = "calm"` and `mood$ <> "calm"`
template <Op op>
PassedValue same_as_text(const Expr& e, ExecContext& c) {
    const GameValue& text = e.items[1].literal;
    const auto same = [&](const GameValue& value) { return equals(value, text); };
    return look_at_value(e.items[0], c, same) == (op == Op::Eq);
}

template <Op... ops>
void choose_binary(Expr& e) {
    const auto is_name = [](const Expr& side) { return side.kind == ExprKind::Var || side.kind == ExprKind::Number; };
    const bool left = is_name(e.items[0]), right = is_name(e.items[1]);
    const bool number = e.items[1].kind == ExprKind::Number && e.items[1].literal.is_float();
    ((e.op == ops ? void(e.run = left && right     ? between_names<ops>
                                 : number          ? with_number<ops>
                                 : !left && !right ? between_parts<ops>
                                                   : binary<ops>)
                  : void()),
     ...);
    if (needs_one_look(e)) e.run = with_one_look;
    if (e.items[1].kind != ExprKind::String) return;
    if (e.op == Op::Eq) e.run = same_as_text<Op::Eq>;
    if (e.op == Op::Ne) e.run = same_as_text<Op::Ne>;
}

PassedValue chain(const Expr& e, ExecContext& c) {
    GameValue result = e.items[0].eval(c);
    for (const Expr& step : std::span(e.items).subspan(1)) {
        const Expr& right = step.items[0];
        switch (step.op) {
            case Op::And: result = truthy(result) && truthy(right.eval(c)); break;
            case Op::Or: result = truthy(result) || truthy(right.eval(c)); break;
            default: result = operate_slowly(step.op, result, right.eval(c), c);
        }
    }
    return result;
}

// ---- shapes and containers ----

Components components(std::span<const Expr> parts, ExecContext& c) {
    Components place(parts.size());
    for (std::size_t i = 0; i < parts.size(); ++i) place[i] = to_f64(parts[i].eval(c));
    return place;
}

PassedValue coordinate_literal(const Expr& e, ExecContext& c) { return coordinate(components(e.items, c)); }

PassedValue range_literal(const Expr& e, ExecContext& c) {
    const std::span<const Expr> parts = e.items;
    Components start = components(parts.first(e.count), c), end = components(parts.subspan(e.count), c);
    if (start.size() != end.size()) {
        c.report(Report::range_dimensions, {start.size(), end.size()});
        return 0;
    }
    return GameValue::make<Range>(std::move(start), std::move(end));
}

PassedValue mutation_literal(const Expr& e, ExecContext& c) {
    std::vector<Point> points;
    points.reserve(e.items.size());
    const auto add = [&](const GameValue& value) {
        if (const auto* at = value.get_if<Coordinate>())
            points.push_back({at->parts.at(0), at->parts.at(1)});
        else
            points.push_back({to_f64(value), 0});
    };
    for (const Expr& item : e.items) {
        const GameValue value = item.eval(c);
        if (const auto* list = value.get_if<Array>())
            std::ranges::for_each(list->elements(), add);
        else
            add(value);
    }
    return GameValue::make<Mutation>(std::move(points));
}

PassedValue object_literal(const Expr& e, ExecContext& c) {
    GameValue made = make_object();
    for (std::size_t i = 0; i < e.items.size(); ++i) made.as<Object>().set(upper_case(e.keys[i]), e.items[i].eval(c));
    return made;
}

PassedValue array_literal(const Expr& e, ExecContext& c) { return make_list(eval_all(e.items, c)); }

// ---- members and indices ----

GameValue member_of(const GameValue& object, const Expr& access, ExecContext& c) {
    const std::string& name = access.symbol->name;
    switch (object.kind()) {
        case Kind::OBJECT: {
            GameValue field = object.as<Object>().get_any_case(name);
            return field.is_set() ? field : GameValue();
        }
        case Kind::ARRAY: return 0;
        case Kind::COORDINATE: {
            if (const auto axis = axis_of(name)) return object.as<Coordinate>().parts.at(*axis);
            c.report(Report::coordinate_property_unknown, {name});
            return 0;
        }
        default: break;
    }
    if (is_nothing(object))
        c.report(Report::member_of_nothing, {name});  // says no more where the object's own fault was reported
    else
        c.report(Report::member_of_other_kind, {name, kind_name(object)});
    return 0;
}

PassedValue member(const Expr& e, ExecContext& c) {
    GameValue dotted = dotted_variable(e);
    return dotted.is_set() ? dotted : member_of(e.items[0].eval(c), e, c);
}

/// Unset if it is no object, or has no such field.
[[gnu::always_inline]] inline GameValue field_in(const GameValue* owner, const Expr& access) {
    Object* object = get_if<Object>(owner);
    if (!object) return GameValue::unset();
    const Object::InPlace fields(*object);
    const GameValue* field = fields.find(access.symbol->name, access.symbol->as_field);
    return field ? *field : GameValue::unset();
}

/// `variable.field`, most often of an object.
PassedValue member_of_variable(const Expr& e, ExecContext& c) {
    if (e.qualified && e.qualified->stored.load(std::memory_order_relaxed)) return member(e, c);
    GameValue field = field_in(variable_in_place(e.items[0], c).get(), e);
    if (!field.is_set()) [[unlikely]]
        field = member_of(e.items[0].eval(c), e, c);
    return field;
}

[[gnu::noinline]] GameValue member_of_evaluated_element(const Expr& e, ExecContext& c) {
    const Expr& owner = e.items[0];
    const Indices at(owner.items, c);
    const auto read = [&](const GameValue* there) { return field_in(there, e); };
    GameValue field = look_at_element(owner, at.whole_numbers(), c, read);
    return field.is_set() ? field : member_of(element_slowly(owner, at.values(), c), e, c);
}

/// `variable(index).field`, most often of an object in a list.
PassedValue member_of_element(const Expr& e, ExecContext& c) {
    const Expr& owner = e.items[0];
    if (is_function(*owner.symbol)) return member(e, c);
    if (const IndicesAtHand at(owner, c); at) {
        const auto read = [&](const GameValue* there) { return field_in(there, e); };
        GameValue field = look_at_element(owner, at, c, read);
        if (field.is_set()) [[likely]]
            return field;
    }
    return member_of_evaluated_element(e, c);
}

/// (...) behind anything but a name: an element or field, a method's call, or the call of a function in a NAMESPACE.
PassedValue indexed(const Expr& e, ExecContext& c) {
    const Expr& object = e.items[0];
    const std::span<const Expr> arguments = std::span(e.items).subspan(1);
    if (object.kind == ExprKind::Deref)
        return call_by_text(name_behind(object.items[0], c), space_of(object.items[0]), arguments, c);
    if (object.kind != ExprKind::MemberAccess) {
        const GameValue from = object.eval(c);
        return choose(from, eval_all(arguments, c), object, c);
    }
    if (object.qualified && is_callable(*object.qualified)) return call_symbol(*object.qualified, arguments, c);
    if (shared_field(object) == &object) {
        const GameValue from = look_at_shared_field(object, c);
        return deep_copy(choose(from, eval_all(arguments, c), object, c));
    }
    GameValue from = dotted_variable(object);
    if (!from.is_set()) {
        const GameValue owner = object.items[0].eval(c);
        if (const Function* method = find_method(owner, object.symbol->name, c))
            return call(*method, arguments, owner, c);
        from = member_of(owner, object, c);
    }
    return choose(from, eval_all(arguments, c), object, c);
}

}  // namespace

std::vector<GameValue> eval_all(std::span<const Expr> expressions, ExecContext& context) {
    std::vector<GameValue> values;
    values.reserve(expressions.size());
    for (const Expr& expression : expressions) values.push_back(expression.eval(context));
    return values;
}

GameValue choose(const GameValue& from, std::span<const GameValue> indices, const Expr& what, ExecContext& context,
                 bool called) {
    if (const auto* object = from.get_if<Object>()) {
        GameValue field = indices.size() == 1 ? object->get_any_case(upper_case(display(indices[0]))) : GameValue();
        return field.is_set() ? field : GameValue();
    }
    if (const auto* array = from.get_if<Array>()) {
        const std::vector<std::int64_t> at = whole_numbers(indices);
        const Shape shape = array->shape();
        GameValue found = at.size() < shape.size() ? array->slice(at) : array->get(at);
        if (found.is_set()) return found;
        if (at.size() >= shape.size())
            refuse_index(name_of(what), at, shape, context);
        else if (called)
            context.report("ARRAY",
                           fmt::format("Partial index ({}) out of bounds for array '{}' with shape ({})", joined(at),
                                       name_of(what), joined(shape)),
                           worded(Report::partial_index_out_of_bounds, {"", ""}).tip);
        else
            context.report(Report::partial_index_out_of_bounds, {joined(at), joined(shape)});
        return 0;
    }
    if (is_nothing(from))
        context.report(Report::index_of_nothing, {joined(indices)});
    else
        context.report(Report::index_of_other_kind, {joined(indices), kind_name(from)});
    return 0;
}

Expr member_node(Expr object, Symbol& member, Program& program) {
    Expr made;
    made.kind = ExprKind::MemberAccess;
    made.symbol = &member;
    if (is_name(object)) made.qualified = program.intern(object.symbol->name + "." + member.name);
    made.items.push_back(std::move(object));
    choose_evaluator(made);
    return made;
}

Expr title_node(Expr expression) {
    if (expression.kind == ExprKind::Var) expression.run = title;
    return expression;
}

Expr fault_node(std::string message) {
    Expr made;
    made.kind = ExprKind::Fault;
    made.literal = std::move(message);
    choose_evaluator(made);
    return made;
}

void choose_evaluator(Expr& e) {
    constexpr std::uint16_t highest = 1000;
    for (const Expr& item : e.items) e.height = std::max<std::uint16_t>(e.height, item.height + 1);
    if (e.height > highest) {
        e = fault_node("This expression is nested too deeply");
        e.height = highest;  // and so is all that holds it
    }
    switch (e.kind) {
        case ExprKind::Number:
        case ExprKind::String: e.run = literal; break;
        case ExprKind::Var: e.run = variable; break;
        case ExprKind::Named: e.run = variable_by_name; break;
        case ExprKind::Pseudo: e.run = pseudo_variable; break;
        case ExprKind::Deref: e.run = read_behind; break;
        case ExprKind::Range: e.run = range_literal; break;
        case ExprKind::Coordinate: e.run = coordinate_literal; break;
        case ExprKind::Mutation: e.run = mutation_literal; break;
        case ExprKind::FuncCall:
            e.run = may_be_element(e) ? element_or_call : call_by_name;
            e.count = count_at_hand(e.items);
            break;
        case ExprKind::AsyncCall: e.run = call_async; break;
        case ExprKind::MemberAccess:
            e.run = is_field_of_variable(e) ? member_of_variable : is_field_of_element(e) ? member_of_element : member;
            break;
        case ExprKind::Index: e.run = indexed; break;
        case ExprKind::ObjectLiteral: e.run = object_literal; break;
        case ExprKind::ArrayLiteral: e.run = array_literal; break;
        case ExprKind::Unary: e.run = e.op == Op::Not ? opposite : negative; break;
        case ExprKind::Chain: e.run = chain; break;
        case ExprKind::Fault: e.run = fault; break;
        case ExprKind::Binary:
            if (e.op == Op::And) e.run = compares_twice(e) ? compared_twice<both> : both;
            if (e.op == Op::Or) e.run = compares_twice(e) ? compared_twice<either> : either;
            choose_binary<Op::Add, Op::Sub, Op::Mul, Op::Div, Op::IntDiv, Op::Mod, Op::Pow, Op::Eq, Op::Ne, Op::Lt,
                          Op::Le, Op::Gt, Op::Ge>(e);
            break;
    }
    choose_for_shared_record(e);
}

}  // namespace vorex
