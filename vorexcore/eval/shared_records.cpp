#include "vorexcore/eval/shared_records.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/exec/roles.h"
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

GameValue element(const Expr& e, ExecContext& c) {
    if (is_callable(*e.symbol) || (e.qualified && is_callable(*e.qualified))) return call_by_name(e, c);
    const std::vector<GameValue> indices = eval_all(e.items, c);
    if (slot_of(e))
        if (const auto slot = parse_integer(display(indices[0]))) return read_player(c, *slot);
    return choose(e.symbol->pseudo(c), indices, e, c);
}

/// PLAYERS(k).field. An empty slot is no fault: a player may leave right after the program has looked.
GameValue field_of_player(const Expr& e, ExecContext& c) {
    const GameValue player = e.items[0].eval(c);
    const auto* fields = player.get_if<Object>();
    const std::string& name = e.symbol->name;
    GameValue field = fields ? fields->get_any_case(name) : field_of_nobody(c.program, name);
    return field.is_set() ? field : GameValue();
}

/// HOST.field, without a copy of all the others.
GameValue field_of_host(const Expr& e, ExecContext& c) {
    const GameValue fields = c.program.net ? c.program.net->host_data() : c.program.host_data;
    const GameValue field = fields.as<Object>().get_any_case(e.symbol->name);
    return !field.is_set() ? GameValue() : c.program.net ? deep_copy(field) : field;
}

}  // namespace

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

GameValue pseudo_container(const Symbol& name, ExecContext& c) {
    if (!c.program.net) return name.pseudo(c);
    if (name.pseudo == read_host) {
        if (side_of(c.program) != Side::HOST)
            c.report(Report::host_set_by_other);
        else
            c.report("HOST assignment", "A field of HOST DATA can only be assigned as a whole",
                     "Change it in a variable and assign that, e.g. `all = HOST.all : all(2) = 5 : HOST.all = all`.");
        return GameValue::unset();
    }
    const bool is_me = name.pseudo == read_me;
    if (!is_me && name.pseudo != read_players) return name.pseudo(c);
    c.report(is_me ? "ME assignment" : "PLAYERS() assignment", "A field of PLAYER DATA can only be assigned as a whole",
             "Change it in a variable and assign that, e.g. `bag = ME.bag : bag(2) = 5 : ME.bag = bag`.");
    return GameValue::unset();
}

void choose_for_shared_record(Expr& e) {
    if (e.kind == ExprKind::FuncCall)
        for (const auto read : {read_me, read_players, read_host, read_vorexnet})
            if (e.symbol->pseudo == read) e.run = element;
    if (e.kind != ExprKind::MemberAccess) return;
    if (slot_of(e.items[0])) e.run = field_of_player;
    if (names(e.items[0], read_host)) e.run = field_of_host;
    if (names(e.items[0], read_players) && e.symbol->name == "COUNT")
        e.run = [](const Expr&, ExecContext& c) -> GameValue { return count_players(c.program); };
}

}  // namespace vorex
