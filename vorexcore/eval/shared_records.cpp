#include "vorexcore/eval/shared_records.h"

#include <algorithm>
#include <ctime>

#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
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

bool is_shared_field(const Expr& e) {
    return e.kind == ExprKind::MemberAccess &&
           (slot_of(e.items[0]) || names(e.items[0], read_me) || names(e.items[0], read_host));
}

/// ME, HOST or PLAYERS(slot).
struct Owner {
    Owner(const Expr& owner, ExecContext& c) {
        if (const Expr* number = slot_of(owner))
            record = SharedRecord::player, slot = to_i64(number->eval(c));
        else if (names(owner, read_host))
            record = SharedRecord::host;
    }
    SharedRecord record = SharedRecord::me;
    std::int64_t slot = 0;
};

/// PLAYERS(k).field. An empty slot is no fault: a player may leave right after the program has looked.
PassedValue field_of_player(const Expr& e, ExecContext& c) {
    const Expr& owner = e.items[0];
    if (owner.kind == ExprKind::FuncCall &&
        (is_callable(*owner.symbol) || (owner.qualified && is_callable(*owner.qualified)))) {
        const GameValue given = owner.eval(c);
        const auto* fields = given.get_if<Object>();
        const GameValue field = fields ? fields->get_any_case(e.symbol->name) : GameValue::unset();
        return field.is_set() ? field : GameValue();
    }
    GameValue field = read_field(c, SharedRecord::player, to_i64(slot_of(owner)->eval(c)), e.symbol->name);
    if (!field.is_set()) field = field_of_nobody(c.program, e.symbol->name);
    return field.is_set() ? field : GameValue();
}

template <SharedRecord record>
PassedValue own_field(const Expr& e, ExecContext& c) {
    const GameValue field = read_field(c, record, 0, e.symbol->name);
    return field.is_set() ? field : GameValue();
}

// ---- writing ----

bool assign_field(const Owner& owner, const Expr& field, const GameValue& value, Overtaken result, ExecContext& c) {
    return assign_net_field(c, owner.record, owner.slot, field.symbol->name, value, [&] { return result; });
}

/// HOST.board(x, y) = value, or HOST.boss.hp: changes a copy of the field and stores that.
class PartOfField {
public:
    /// Works out the indices on the way to the part.
    PartOfField(const Expr& place, const Expr& field, ExecContext& c)
        : field(field), owner(field.items[0], c), in_copy(place), part(&in_copy), c(c) {
        while (!is_shared_field(*part)) {
            part = &part->items[0];
            if (part->kind != ExprKind::Index) continue;
            for (Expr& index : std::span(part->items).subspan(1)) index = literal(index.eval(c));
        }
    }

    bool store(const std::function<void(const Expr&)>& put, Overtaken result) {
        GameValue held = read_field(c, owner.record, owner.slot, name());
        const GameValue copy = held.is_set() ? make_object({{name(), std::move(held)}}) : make_object();
        part->items[0] = literal(copy);
        put(in_copy);
        const GameValue changed = copy.as<Object>().get_any_case(name());
        return c.stopped() || assign_field(owner, field, changed.is_set() ? changed : GameValue(), result, c);
    }

    /// Whatever others have written beside the part stays.
    void replace(const std::function<void(const Expr&)>& put) {
        Attempts attempts(c);
        while (!store(put, attempts.next())) attempts.begin_anew();
    }

private:
    static Expr literal(GameValue value) {
        Expr made{.literal = std::move(value)};
        choose_evaluator(made);
        return made;
    }
    const std::string& name() const { return field.symbol->name; }

    const Expr& field;
    const Owner owner;
    Expr in_copy, *part;
    ExecContext& c;
};

/// POP(HOST.list) and DEQUEUE: what they leave is the field's new value.
PassedValue take_from_field(const Expr& e, ExecContext& c) {
    if (e.symbol->function.load() || e.symbol->hosted || (e.qualified && is_callable(*e.qualified)))
        return call_by_name(e, c);
    for (Attempts attempts(c);; attempts.begin_anew()) {
        const GameValue list = e.items[0].eval(c);
        if (c.stopped()) return 0;
        GameValue taken = call_builtin(*e.symbol->builtin.load(), std::span(&list, 1), c);
        if (store_changed(e.items[0], list, attempts.next(), c)) return taken;
    }
}

}  // namespace

Attempts::Attempts(ExecContext& c) : reads(c.shared_reads) {
    if (reads.in_statement) outer = std::exchange(reads, {});
    reads.begin_statement();
}

Attempts::~Attempts() {
    reads.in_statement = false;
    if (!outer) return;
    outer->go_on_after(reads);
    reads = *std::move(outer);
}

Overtaken Attempts::next() {
    if (++count <= 3) return Overtaken::gives_way;
    // On a busy machine a thread may stand still for longer than that, which is no reason to give up.
    timespec work{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &work);
    const auto now = std::chrono::seconds(work.tv_sec) + std::chrono::nanoseconds(work.tv_nsec);
    if (count == 4) work_before = now;
    return now - work_before < std::chrono::milliseconds(50) ? Overtaken::gives_way : Overtaken::stands;
}

GameValue look_at_shared_field(const Expr& field, ExecContext& c) {
    const Expr& owner = field.items[0];
    if (slot_of(owner)) return field.eval(c);
    const GameValue value = look_at_field(c, Owner(owner, c).record, 0, field.symbol->name);
    return value.is_set() ? value : GameValue();
}

bool reads_shared_field(const Expr& expression, const Expr& field) {
    return (is_shared_field(expression) && expression.symbol == field.symbol) ||
           std::ranges::any_of(expression.items, [&](const Expr& part) { return reads_shared_field(part, field); });
}

bool store_shared_field(const Expr& owner, const std::string& field, const GameValue& value, ExecContext& c) {
    if (!slot_of(owner) && !names(owner, read_me) && !names(owner, read_host)) return false;
    const Owner record(owner, c);
    assign_net_field(c, record.record, record.slot, field, value);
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
    PartOfField(place, *field, c).replace(put);
    return true;
}

bool store_changed(const Expr& place, const GameValue& value, Overtaken result, ExecContext& c) {
    const Expr& field = *shared_field(place);
    if (&field == &place) return assign_field(Owner(field.items[0], c), field, value, result, c);
    PartOfField part(place, field, c);
    const bool is_element = place.kind == ExprKind::Index;
    const auto indices = is_element ? eval_all(std::span(place.items).subspan(1), c) : std::vector<GameValue>();
    const auto put = [&](const Expr& in_copy) {
        is_element ? store_element(in_copy, indices, value, c) : store(in_copy, value, c);
    };
    if (result == Overtaken::stands) return part.replace(put), true;
    return part.store(put, result);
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
    if (names(e.items[0], read_me)) e.run = own_field<SharedRecord::me>;
    if (names(e.items[0], read_host)) e.run = own_field<SharedRecord::host>;
    if (names(e.items[0], read_players) && e.symbol->name == "COUNT")
        e.run = [](const Expr&, ExecContext& c) -> PassedValue { return count_players(c.program); };
}

}  // namespace vorex
