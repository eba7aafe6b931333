#include "vorexcore/eval/shared_records.h"

#include <algorithm>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/exec/shared_turn.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/player_objects.h"
#include "vorexcore/value/object.h"

namespace vorex {
namespace {

bool names(const Expr& name, GameValue (*read)(ExecContext&)) {
    const bool is_name = name.kind == ExprKind::Var || name.kind == ExprKind::Named || name.kind == ExprKind::Pseudo;
    return is_name && name.symbol->pseudo == read;
}

/// The k of PLAYERS(k); null for anything else.
const Expr* slot_of(const Expr& e) {
    if (e.kind == ExprKind::FuncCall && e.symbol->pseudo == read_players && e.items.size() == 1) return &e.items[0];
    return e.kind == ExprKind::Index && e.items.size() == 2 && names(e.items[0], read_players) ? &e.items[1] : nullptr;
}

PassedValue element(const Expr& e, ExecContext& c) {
    if (is_callable(*e.symbol) || (e.qualified && is_callable(*e.qualified))) return call_by_name(e, c);
    const std::vector<GameValue> indices = eval_all(e.items, c);
    if (slot_of(e))
        if (const auto slot = parse_integer(display(indices[0]))) return find_player(c, *slot);
    return choose(e.symbol->pseudo(c), indices, e, c);
}

/// PLAYERS(k).field. An empty slot is no fault: a player may leave right after the program has looked.
PassedValue field_of_player(const Expr& e, ExecContext& c) {
    const GameValue player = e.items[0].eval(c);
    const auto* fields = player.get_if<Object>();
    const std::string& name = e.symbol->name;
    GameValue field = fields ? fields->get_any_case(name) : field_of_nobody(c.program, name);
    return field.is_set() ? field : GameValue();
}

bool is_shared_field(const Expr& e) {
    return e.kind == ExprKind::MemberAccess &&
           (slot_of(e.items[0]) || names(e.items[0], read_me) || names(e.items[0], read_host));
}

/// POP(HOST.list) and DEQUEUE: what they leave is the field's new value.
PassedValue take_from_field(const Expr& e, ExecContext& c) {
    if (e.symbol->function.load() || e.symbol->hosted || (e.qualified && is_callable(*e.qualified)))
        return call_by_name(e, c);
    const SharedTurn turn;
    const GameValue list = e.items[0].eval(c);
    if (c.stopped()) return 0;
    GameValue taken = call_builtin(*e.symbol->builtin.load(), std::span(&list, 1), c);
    store(e.items[0], list, c);
    return taken;
}

/// HOST.field, without a copy of all the others.
PassedValue field_of_host(const Expr& e, ExecContext& c) {
    const GameValue field = host_fields(c.program).as<Object>().get_any_case(e.symbol->name);
    return !field.is_set() ? GameValue() : c.program.net ? deep_copy(field) : field;
}

}  // namespace

bool reads_shared_field(const Expr& expression, const Expr& field) {
    return (is_shared_field(expression) && expression.symbol == field.symbol) ||
           std::ranges::any_of(expression.items, [&](const Expr& part) { return reads_shared_field(part, field); });
}

bool store_shared_field(const Expr& owner, const std::string& field, const GameValue& value, ExecContext& c) {
    if (const Expr* slot = slot_of(owner))
        assign_net_field(c, SharedRecord::player, to_i64(slot->eval(c)), field, value);
    else if (names(owner, read_me))
        assign_net_field(c, SharedRecord::me, 0, field, value);
    else if (names(owner, read_host))
        assign_net_field(c, SharedRecord::host, 0, field, value);
    else
        return false;
    return true;
}

const Expr* shared_field(const Expr& place) {
    const Expr* e = &place;
    while (!is_shared_field(*e)) {
        if (e->kind != ExprKind::MemberAccess && e->kind != ExprKind::Index) return nullptr;
        e = &e->items[0];
    }
    return e;
}

bool store_in_shared_field(const Expr& place, ExecContext& c, const std::function<void(const Expr&)>& put) {
    const Expr* const field = shared_field(place);
    if (!field || field == &place) return false;
    const SharedTurn turn;
    const Expr &record = field->items[0], *const slot = slot_of(record);
    const GameValue copy = slot ? read_player(c, to_i64(slot->eval(c))) : record.symbol->pseudo(c);
    const Object* fields = copy.get_if<Object>();
    if (!fields || c.stopped()) return true;  // nobody has that slot

    Expr in_copy = place, *part = &in_copy;
    while (!is_shared_field(*part)) part = &part->items[0];
    part->items[0] = {.literal = copy};
    choose_evaluator(part->items[0]);
    put(in_copy);
    const GameValue changed = fields->get_any_case(field->symbol->name);
    store_shared_field(record, field->symbol->name, changed.is_set() ? changed : GameValue(), c);
    return true;
}

GameValue pseudo_container(const Symbol& name, ExecContext& c) {
    if (!c.program.net || name.pseudo == read_vorexnet) return name.pseudo(c);
    c.report(name.name + " assignment", "Only a field of it can be assigned",
             "Name the field, e.g. `ME.score = 5` or `HOST.wave = 2`.");
    return GameValue::unset();
}

void choose_for_shared_record(Expr& e) {
    if (e.kind == ExprKind::FuncCall)
        for (const auto read : {read_me, read_players, read_host, read_vorexnet})
            if (e.symbol->pseudo == read) e.run = element;
    if (e.kind == ExprKind::FuncCall && e.items.size() == 1 && shared_field(e.items[0]) &&
        (e.symbol->name == "POP" || e.symbol->name == "DEQUEUE"))
        e.run = take_from_field;
    if (e.kind != ExprKind::MemberAccess) return;
    if (slot_of(e.items[0])) e.run = field_of_player;
    if (names(e.items[0], read_host)) e.run = field_of_host;
    if (names(e.items[0], read_players) && e.symbol->name == "COUNT")
        e.run = [](const Expr&, ExecContext& c) -> PassedValue { return count_players(c.program); };
}

}  // namespace vorex
