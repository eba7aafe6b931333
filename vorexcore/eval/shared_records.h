// ME, PLAYERS and HOST as places. In a multiplayer game they read as copies, so what is stored into a field has to go
// to the game's state.
#pragma once
#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

/// The field of one of these that the place is, or is a part of; null for any other place.
const Expr* shared_field(const Expr& place);
/// What the field holds, where that can be without copying all of it: only to look at.
GameValue look_at_shared_field(const Expr& field, ExecContext& context);
/// Whether the expression reads that field in any record of the same kind.
bool reads_shared_field(const Expr& expression, const Expr& field);
/// `owner.field = value`. False: the owner is none of these, and nothing has happened.
bool store_shared_field(const Expr& owner, const std::string& field, const GameValue& value, ExecContext& context);

/// For a part of a field: `put` stores into the same part of a copy, which then replaces the field as any new value
/// does. False: it is no such part, and nothing has happened.
bool store_in_shared_field(const Expr& place, ExecContext& context, const std::function<void(const Expr& part)>& put);

/// Stores what a statement has worked out from the field: the place is one, or a part of one. False: it gave way to
/// what others have written there meanwhile.
bool store_changed(const Expr& place, const GameValue& value, Overtaken result, ExecContext& context);
/// A statement, or a part of one, that changes a field from what it reads there. Others may write the field again and
/// again, so what gives way to them is worked out anew only a few times, or until that has taken this thread 50 ms of
/// work.
class Attempts {
public:
    explicit Attempts(ExecContext& context);
    Attempts(const Attempts&) = delete;
    ~Attempts();
    Overtaken next();
    void begin_anew() { reads.begin_statement(); }

private:
    SharedReads& reads;
    std::optional<SharedReads> outer;  // of the statement that this one has interrupted
    std::chrono::nanoseconds work_before{0};
    int count = 0;
};

/// What a pseudo-variable holds, as something to store into. Where that would be lost, it is reported and unset.
GameValue pseudo_container(const Symbol& name, ExecContext& context);

/// Lets NAME(...) choose a field of these; PLAYERS(k) and PLAYERS.COUNT do so without copying every player.
void choose_for_shared_record(Expr& expression);

}  // namespace vorex
