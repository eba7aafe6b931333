#include "vorexcore/eval/places.h"

#include <algorithm>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/paths.h"
#include "vorexcore/eval/shared_records.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/appending.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

namespace {

// ---- variables ----

/// The caller's variable behind a BYREF parameter, or null.
const Expr* variable_behind(const Expr& name, const Frame& frame) {
    const Function* function = frame.function;
    if (!frame.arguments || static_cast<std::size_t>(name.slot) >= function->parameters ||
        !function->by_reference[static_cast<std::size_t>(name.slot)])
        return nullptr;
    const Expr& argument = frame.arguments[name.slot];
    return argument.kind == ExprKind::Var ? &argument : nullptr;
}

/// What is stored into a BYREF parameter goes on to the caller's variable, unless that is a constant.
void assign(const Expr& variable, GameValue value, ExecContext& c, bool minds_constant_behind = false) {
    const Expr* name = &variable;
    const Frame* frame = c.control.frame;
    if (c.refuse_constant(*name->symbol, *frame)) return;
    while (const Expr* behind = variable_behind(*name, *frame)) {
        if (minds_constant_behind && c.refuse_constant(*behind->symbol, *frame->caller)) return;
        frame->slots[name->slot] = value;
        name = behind;
        frame = frame->caller;
        if (c.is_constant(*name->symbol, *frame)) return;
    }
    GameValue& local = frame->slots[name->slot];
    if (local.is_set()) {
        local = std::move(value);
        return;
    }
    // In a NAMESPACE a new name of the top level becomes its own, and from then on means that, as it does when read.
    Symbol* own = name->qualified;
    if (own && (own->global.is_set() || (frame == &c.control.base && !c.has_outer(*name->symbol)))) {
        own->stored = true;
        if (!c.refuse_constant(*own, *frame)) own->global.store(std::move(value));
        return;
    }
    c.assign_outer(frame->slots, name->slot, *name->symbol, std::move(value));
}

// ---- containers ----

std::string key_of(const GameValue& index) { return upper_case(display(index)); }

/// What parentheses choose from, and their indices.
struct Element {
    explicit Element(const Expr& place) {
        if (place.kind == ExprKind::Index) {
            container = &place.items[0];
            indices = std::span(place.items).subspan(1);
            return;
        }
        variable.kind = ExprKind::Var;  // of NAME(...)
        variable.slot = place.slot;
        variable.symbol = place.symbol;
        variable.qualified = place.qualified;
        choose_evaluator(variable);
        container = &variable;
        indices = place.items;
    }
    Element(const Element&) = delete;

    Expr variable;
    const Expr* container;
    std::span<const Expr> indices;
};

/// What reports call a place that is stored into.
std::string target_name(const Expr& place) {
    if (place.kind == ExprKind::MemberAccess) return target_name(place.items[0]) + "." + place.symbol->name;
    return is_name(place) ? place.symbol->name : "<array>";
}

/// A name, also one with its NAMESPACE in front.
bool is_variable(const Expr& place) {
    return is_name(place) || (place.kind == ExprKind::MemberAccess && dotted_variable(place).is_set());
}

/// What a field holds, or a new object if it holds nothing.
GameValue container_in_field(const GameValue& owner, const std::string& name) {
    Object* object = owner.get_if<Object>();
    if (!object) return GameValue::unset();
    GameValue held = object->get_any_case(name);
    if (!held.is_set()) object->set_any_case(name, held = make_object());
    return held;
}

/// An element or field; with fewer indices than it has dimensions, a part of the array, where `parts` will do.
GameValue container_in(const GameValue& from, const std::vector<GameValue>& indices, const Expr& what, bool parts,
                       ExecContext& c) {
    const Array* array = from.get_if<Array>();
    if (!array) return indices.size() == 1 ? container_in_field(from, key_of(indices[0])) : GameValue::unset();
    const std::vector<std::int64_t> at = whole_numbers(indices);
    const bool is_part = parts && at.size() < array->rank();
    GameValue found = is_part ? array->slice(at) : array->get(at);
    if (!found.is_set()) refuse_index(is_part ? "<array>" : target_name(what), at, array->shape(), c);
    return found;
}

/// The value that something is to be stored into. An object is made where nothing is yet; another kind of value stays
/// unless a variable holds it.
GameValue container_at(const Expr& place, ExecContext& c) {
    switch (place.kind) {
        case ExprKind::MemberAccess: {
            GameValue dotted = dotted_variable(place);
            return dotted.is_set() ? dotted : container_in_field(container_at(place.items[0], c), place.symbol->name);
        }
        case ExprKind::FuncCall:
        case ExprKind::Index: {
            const Element element(place);
            const GameValue from = container_at(*element.container, c);
            return container_in(from, eval_all(element.indices, c), *element.container, true, c);
        }
        case ExprKind::Deref: return container_at(place_behind(place, c), c);
        default: {
            if (place.symbol && place.symbol->pseudo) return pseudo_container(*place.symbol, c);
            GameValue held = place.eval(c);
            if (held.kind() == Kind::ARRAY || held.kind() == Kind::OBJECT) return held;
            GameValue made = make_object();
            store(place, made, c);
            return made;
        }
    }
}

/// A coordinate never changes, so there is another one with that axis set. Unset if it is none, or has no such axis.
GameValue with_axis(const GameValue& held, const std::string& member, const GameValue& value) {
    const auto* old = held.get_if<Coordinate>();
    const auto axis = axis_of(member);
    if (!old || !axis) return GameValue::unset();
    Components parts(std::max(old->parts.size(), *axis + 1));
    std::ranges::copy(old->parts, parts.begin());
    parts[*axis] = to_f64(value);
    return coordinate(std::move(parts));
}

void store_member_of(const Element& element, const std::vector<GameValue>& indices, const std::string& name,
                     GameValue value, ExecContext& c) {
    const GameValue from = container_at(*element.container, c);
    const GameValue into = container_in(from, indices, *element.container, false, c);
    if (c.stopped()) return;
    if (Object* object = into.get_if<Object>()) return object->set_any_case(name, std::move(value));
    if (from.kind() == Kind::ARRAY && into.is_set())
        c.report(Report::member_set_on_element,
                 {name, target_name(*element.container), joined(whole_numbers(indices)), kind_name(into)});
    else if (into.is_set())
        c.report(Report::member_set_on_key, {name, target_name(*element.container), joined(indices), kind_name(into)});
}

void store_member(const Expr& place, GameValue value, ExecContext& c) {
    const Expr& owner = place.items[0];
    const std::string& name = place.symbol->name;
    if (store_shared_field(owner, name, value, c)) return;
    if (store_in_shared_field(place, c, [&](const Expr& part) { store(part, value, c); })) return;
    if (dotted_variable(place).is_set()) {
        if (!c.refuse_constant(*place.qualified, *c.control.frame)) place.qualified->global.store(std::move(value));
        return;
    }
    if (owner.kind == ExprKind::FuncCall || owner.kind == ExprKind::Index) {
        const Element element(owner);
        return store_member_of(element, eval_all(element.indices, c), name, std::move(value), c);
    }
    if (owner.kind == ExprKind::Deref)
        return store(member_node(place_behind(owner, c), *place.symbol, c.program), std::move(value), c);

    const bool in_variable = is_variable(owner);
    const GameValue outer = in_variable ? GameValue() : container_at(owner.items[0], c);
    const GameValue held = !in_variable                             ? container_in_field(outer, owner.symbol->name)
                           : is_name(owner) && owner.symbol->pseudo ? container_at(owner, c)
                                                                    : owner.eval(c);
    if (Object* object = held.get_if<Object>()) return object->set_any_case(name, std::move(value));
    GameValue moved = with_axis(held, name, value);
    if (in_variable)
        store(owner, moved.is_set() ? std::move(moved) : make_object({{name, std::move(value)}}), c);
    else if (moved.is_set())
        outer.as<Object>().set_any_case(owner.symbol->name, std::move(moved));
}

/// `MID$(a$, 1, 1) = "J"`, and `SPRITEX(1) = 50` while there is a sprite 1. Otherwise, one index may mean a list
/// without a DIM.
bool stores_into_function(const Expr& name, const std::vector<GameValue>& indices, const ExecContext& c) {
    const Builtin* builtin = name.kind == ExprKind::Var ? name.symbol->builtin.load() : nullptr;
    if (!builtin || holds_container(name, c)) return false;
    if (indices.size() != 1) return !indices.empty();
    return builtin->category == "Sprites" && c.program.world->is_enabled(static_cast<SpriteId>(to_i64(indices[0])));
}

void store_element_of(const Expr& container, const std::vector<GameValue>& indices, GameValue value, ExecContext& c) {
    if (container.kind == ExprKind::Deref)
        return store_element_of(place_behind(container, c), indices, std::move(value), c);
    if (stores_into_function(container, indices, c))
        return c.report(
            "", container.symbol->name + " is a function: nothing can be stored in it",
            "`MOVE SPRITE` moves a sprite, and `LEFT$(a$, 3) + \"J\" + MID$(a$, 5)` changes a letter. For an "
            "array of that name, write `DIM` first.");
    const GameValue into = container_at(container, c);
    if (c.stopped()) return;
    if (Object* object = into.get_if<Object>(); object && indices.size() == 1)
        return object->set_any_case(key_of(indices[0]), std::move(value));
    Array* array = into.get_if<Array>();
    if (!array && indices.size() > 1) return c.report(Report::index_of_nothing, {joined(indices)});
    const std::vector<std::int64_t> at = whole_numbers(indices);
    if (!array || array->set(at, std::move(value))) return;
    if (is_variable(container)) return refuse_index(target_name(container), at, array->shape(), c);
    const bool is_field = container.kind == ExprKind::MemberAccess;
    c.report(Report::index_out_of_bounds_plain, {is_field ? container.symbol->name : "<nested array>", joined(at)},
             at.size() > array->rank() ? 1 : 0);
}

// ---- texts that grow where they lie: false, and nothing has changed, where the sum must be stored as usual ----

/// Every variable that assign() would store into holds the text.
bool grow_variable(const Expr& variable, const GameValue& before, const GameValue& more, ExecContext& c) {
    const Expr* name = &variable;
    const Frame* frame = c.control.frame;
    std::uint32_t places = 1;
    for (;; ++places, frame = frame->caller) {
        if (c.is_constant(*name->symbol, *frame)) return false;
        const Expr* behind = variable_behind(*name, *frame);
        if (!behind) break;
        if (!is_same_text(frame->slots[name->slot], before)) return false;
        name = behind;
    }
    const auto grow = [&](GameValue& there) { return append_if_same(there, before, more, places); };
    if (GameValue& local = frame->slots[name->slot]; local.is_set()) return grow(local);
    Symbol& outer = name->qualified && name->qualified->global.is_set() ? *name->qualified : *name->symbol;
    return !c.is_constant(outer, *frame) && outer.global.with(grow);
}

/// Evaluating it once more does no harm: it calls nothing, and names no record that players share.
bool is_only_read(const Expr& e) {
    if (e.kind == ExprKind::AsyncCall || e.kind == ExprKind::Deref || e.kind == ExprKind::Fault) return false;
    if (e.kind != ExprKind::MemberAccess && e.symbol && e.symbol->pseudo) return false;
    if (e.kind == ExprKind::FuncCall && (is_callable(*e.symbol) || (e.qualified && is_callable(*e.qualified))))
        return false;
    return std::ranges::all_of(e.items, is_only_read);
}

bool grow_member(const Expr& place, const GameValue& before, const GameValue& more, ExecContext& c) {
    if (dotted_variable(place).is_set())
        return !c.is_constant(*place.qualified, *c.control.frame) &&
               place.qualified->global.with([&](GameValue& there) { return append_if_same(there, before, more); });
    if (!is_only_read(place.items[0])) return false;
    const GameValue owner = is_name(place.items[0]) ? place.items[0].eval(c) : container_at(place.items[0], c);
    Object* object = owner.get_if<Object>();
    return object && object->append_any_case(place.symbol->name, before, more);
}

bool grow_element(const Expr& container, const std::vector<GameValue>& indices, const GameValue& before,
                  const GameValue& more, ExecContext& c) {
    if (c.stopped() || !is_only_read(container)) return false;
    const GameValue into = container_at(container, c);
    if (Array* array = into.get_if<Array>()) return array->append_at(whole_numbers(indices), before, more);
    Object* object = into.get_if<Object>();
    return object && indices.size() == 1 && object->append_any_case(key_of(indices[0]), before, more);
}

}  // namespace

void append_to(const Expr& place, const GameValue& before, const GameValue& more, ExecContext& c) {
    if (c.stopped()) return;
    if (place.kind == ExprKind::FuncCall || place.kind == ExprKind::Index) {
        const Element element(place);
        const std::vector<GameValue> indices = eval_all(element.indices, c);
        if (!grow_element(*element.container, indices, before, more, c))
            store_element(place, indices, operate(Op::Add, before, more, c), c);
        return;
    }
    if (place.kind == ExprKind::Var && grow_variable(place, before, more, c)) return;
    if (place.kind == ExprKind::MemberAccess && grow_member(place, before, more, c)) return;
    assign_to(place, operate(Op::Add, before, more, c), c);
}

void store(const Expr& place, GameValue value, ExecContext& c) {
    if (c.stopped()) return;
    switch (place.kind) {
        case ExprKind::Var: return assign(place, std::move(value), c);
        case ExprKind::Named: return c.assign_by_name(place.symbol->name, std::move(value));
        case ExprKind::MemberAccess: return store_member(place, std::move(value), c);
        case ExprKind::FuncCall:
        case ExprKind::Index: return store_element(place, eval_all(Element(place).indices, c), std::move(value), c);
        case ExprKind::Deref: return store(place_behind(place, c), std::move(value), c);
        default: place.eval(c);  // says what is wrong
    }
}

void store_element(const Expr& place, const std::vector<GameValue>& indices, GameValue value, ExecContext& c) {
    if (c.stopped()) return;
    if (store_in_shared_field(place, c, [&](const Expr& part) { store_element(part, indices, value, c); })) return;
    store_element_of(*Element(place).container, indices, std::move(value), c);
}

void store_member_of_element(const Expr& place, const std::vector<GameValue>& indices, GameValue value,
                             ExecContext& c) {
    store_member_of(Element(place.items[0]), indices, place.symbol->name, std::move(value), c);
}

void assign_to(const Expr& place, GameValue value, ExecContext& c) {
    if (c.stopped()) return;
    if (place.kind == ExprKind::Var) return assign(place, std::move(value), c, true);
    store(place, std::move(value), c);
}

bool is_same_place(const Expr& one, const Expr& other) {
    if (one.symbol != other.symbol) return false;
    if (one.symbol && one.symbol->pseudo && is_name(one) && is_name(other)) return true;  // ME, HOST
    if (one.kind != other.kind) return false;
    if (one.kind == ExprKind::Number) return equals(one.literal, other.literal);
    const bool has_parts = one.kind == ExprKind::MemberAccess || one.kind == ExprKind::FuncCall;
    return has_parts ? std::ranges::equal(one.items, other.items, is_same_place) : one.kind == ExprKind::Var;
}

void define(const Expr& variable, GameValue value, ExecContext& c) {
    if (c.refuse_constant(*variable.symbol, *c.control.frame)) return;
    GameValue& local = c.control.slots[variable.slot];
    if (c.control.slots == c.control.base.slots) {
        local = GameValue::unset();  // a loop's variable would hide it
        assign(variable, std::move(value), c);
    } else if (variable_behind(variable, *c.control.frame)) {
        assign(variable, std::move(value), c);
    } else {
        local = std::move(value);
    }
}

void set_innermost(const Expr& variable, GameValue value, ExecContext& c) {
    if (variable_behind(variable, *c.control.frame)) return assign(variable, std::move(value), c);
    c.set_innermost(variable.slot, *variable.symbol, std::move(value));
}

// ---- for reports ----

std::string name_of(const Expr& place) {
    switch (place.kind) {
        case ExprKind::Var:
        case ExprKind::Named:
        case ExprKind::Pseudo:
        case ExprKind::FuncCall: return place.symbol->name;
        case ExprKind::MemberAccess: return name_of(place.items[0]) + "." + place.symbol->name;
        case ExprKind::Index: return name_of(place.items[0]);
        default: return "<array>";
    }
}

std::string joined(std::span<const GameValue> values) {
    std::string text;
    for (const GameValue& value : values) {
        if (!text.empty()) text += ", ";
        display(text, value);
    }
    return text;
}

std::vector<std::int64_t> whole_numbers(std::span<const GameValue> indices) {
    std::vector<std::int64_t> all;
    all.reserve(indices.size());
    for (const GameValue& index : indices) all.push_back(to_i64(index));
    return all;
}

void refuse_index(std::string_view array, const std::vector<std::int64_t>& at, const Shape& shape, ExecContext& c) {
    std::string bounds;
    for (const std::size_t size : shape)
        (bounds += bounds.empty() ? "0-" : ", 0-") += std::to_string(size ? size - 1 : 0);
    c.report(Report::index_out_of_bounds, {array, joined(at), bounds}, at.size() > shape.size() ? 1 : 0);
}

}  // namespace vorex
