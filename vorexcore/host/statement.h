// One statement, every language: a row of a table says its name, who may run it and what runs it.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

class Call;

/// Where a statement is refused in a multiplayer game.
enum class Role : std::uint8_t { any, screen, load, audio, polygon, purchase };
/// What a program without sound does with it.
enum class Needs : std::uint8_t { nothing, audio, audio_quietly };

struct Statement {
    std::string_view name;       // "PLAYMP3": its reports bear this name
    std::string_view operation;  // "playmp3": what grammar labels and scripts call; several rows may share one
    void (*run)(Call&);
    Role role = Role::any;
    Needs needs = Needs::nothing;
    bool in_memorybuffer = false;     // allowed while a MEMORYBUFFER block is recorded
    bool eager = false;               // evaluates every argument before the first is converted
    std::span<const Name> only = {};  // among rows that share an operation: runs when nothing else is given
};

/// What a handler sees of one call. An argument is evaluated when it is first asked for, once, after the role check.
class Call {
public:
    Call(ExecContext& context, const Statement& statement, std::span<const Operand> operands)
        : context(context), program(context.program), statement(statement), operands(operands) {}

    bool given(Name name) const { return find(name) != nullptr; }  // evaluates nothing
    std::optional<GameValue> value(Name name);
    std::string text(Name name, std::string_view otherwise = "");
    double number(Name name, double otherwise = 0);
    std::int64_t integer(Name name, std::int64_t otherwise = 0);
    bool flag(Name name, bool otherwise = false);                     // ON and OFF are words
    std::optional<std::string> word(Name name);                       // a keyword or text, in small letters
    std::vector<GameValue> list(Name name);                           // a list, or the numbers of a coordinate or range
    std::vector<std::pair<std::string, GameValue>> pairs(Name name);  // @name = value, or an object's fields
    std::vector<Call> records(Name name);                             // a record, or a list of them

    /// Reports a fault under the statement's name, or another, and answers false.
    bool refuse(std::string_view message, std::optional<std::string_view> hint = {}, std::string_view name = {});

    const Operand* find(Name name) const;
    const GameValue& of(const Operand& operand);
    void settle();

    ExecContext& context;
    Program& program;
    const Statement& statement;
    std::span<const Operand> operands;
    GameValue result = GameValue::unset();  // what a script gets back

private:
    std::vector<std::pair<const Operand*, GameValue>> evaluated;
    std::vector<std::shared_ptr<std::vector<Operand>>> kept;  // fields of a script's records
};

/// Checks role and sound, then runs the handler.
void run(const Statement& statement, std::span<const Operand> operands, ExecContext& context);

/// The row of an operation, or null.
const Statement* find_statement(std::string_view operation);

}  // namespace vorex
