// One statement, every language: a row of a table says its name, who may run it and what runs it.
//
// A family of statements has a file here and a line in families.h. Classic BASIC needs no more than labels in its
// grammar, which docs/grammar.md explains; other languages call the same rows through operation.h.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/host/operand.h"

namespace vorex {

class Call;

/// Where a statement is refused in a multiplayer game: all but `any` on the server.
enum class Role : std::uint8_t { any, screen, load, audio, polygon, purchase };
/// What a program without sound does with it.
enum class Needs : std::uint8_t { nothing, audio, audio_quietly };

struct Statement {
    std::string_view name;       // "PLAYMP3": its reports bear this name
    std::string_view operation;  // "playmp3": what grammar labels and scripts call; several rows may share one
    void (*run)(Call&);
    Role role = Role::any;
    Needs needs = Needs::nothing;
    const char* unbuffered = "that statement";  // how a MEMORYBUFFER block refuses it; null: it may run there
    bool eager = false;                         // evaluates every argument before the first is converted
    std::span<const Name> only = {};            // among rows that share an operation: runs when nothing else is given
    bool alone = false;                         // and no other row of the operation knows these arguments
};

struct Pixel {
    std::int32_t x = 0, y = 0;
};
struct PixelRange {
    std::int32_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
};

/// What a handler sees of one call. An argument is evaluated when it is first asked for, once, after the role check.
/// What isn't given has the value that the handler names. An argument that fails, or is cut short by a stop, ends
/// the handler there: its placeholder is never stored or sent.
class Call {
public:
    using Evaluated = std::vector<GameValue>;  // what the arguments gave so far, by their index
    Call(ExecContext& context, const Statement& statement, std::span<const Operand> operands, Evaluated& evaluated)
        : context(context), program(context.program), statement(statement), operands(operands), evaluated(evaluated) {}

    bool given(Name name) const { return find(name) != nullptr; }  // evaluates nothing
    /// It is an expression or a variable in the text of a classic program, and not a value that was handed over.
    bool is_written(Name name) const;
    /// Its value is known without running anything of the program.
    bool is_constant(Name name) const;
    std::optional<GameValue> value(Name name);
    std::string text(Name name, std::string_view otherwise = "");
    double number(Name name, double otherwise = 0);               // reads texts, too
    std::int64_t integer(Name name, std::int64_t otherwise = 0);  // the same
    std::uint32_t unsigned32(Name name, std::uint32_t otherwise = 0);
    std::int32_t signed32(Name name, std::int32_t otherwise = 0);
    float float32(Name name, float otherwise = 0);
    std::optional<float> optional_float32(Name name);
    bool flag(Name name, bool otherwise = false);                     // ON and OFF are words
    std::optional<std::string> word(Name name);                       // a keyword or text, in small letters
    std::vector<GameValue> list(Name name);                           // a list, or the numbers of a coordinate or range
    std::vector<std::pair<std::string, GameValue>> pairs(Name name);  // @name = value, or an object's fields
    std::vector<Call> records(Name name);                             // a record, or a list of them

    /// How the program named a variable or an element, as "ROCKS(3)", and what it holds. Scripts give no name.
    std::pair<std::string, GameValue> variable(Name name);
    /// The global that it names, set or not; null if it is anything but a plain variable.
    Symbol* global(Name name) const;
    /// Into the variable or element that the program named; a script gets the value back.
    void store(Name name, GameValue value);

    // These report what is no such thing, under the statement's name or another, and give nothing.
    std::optional<Point> point(Name name, std::string_view reporter = {});  // a coordinate, or two numbers
    std::optional<Pixel> pixel(Name name);
    std::optional<PixelRange> range(Name name);
    /// An index of the palette, or 0xAARRGGBB after SET PALETTE OFF.
    std::optional<std::int64_t> color(Name name);
    /// The number of a sprite that the program may change.
    std::optional<SpriteId> own_sprite(Name name);
    /// The same, and the sprite is there.
    std::optional<SpriteId> enabled_sprite(Name name);
    /// The name of an image that is there. "" passes.
    std::optional<std::string> image(Name name);

    /// Reports a fault under the statement's name, or another, and answers false.
    bool refuse(std::string_view message, std::optional<std::string_view> hint = {}, std::string_view name = {});
    bool refuse(Report report, ReportValues values = {}, std::size_t tip = 0);

    const Operand* find(Name name) const;
    GameValue of(const Operand& operand);
    void evaluate_all();

    ExecContext& context;
    Program& program;
    const Statement& statement;
    std::span<const Operand> operands;
    GameValue result = GameValue::unset();  // what a script gets back

private:
    Call record(const Operand& record);
    void evaluate_all(std::span<const Operand> some);

    Evaluated& evaluated;
    std::shared_ptr<const std::vector<Operand>> fields;  // of an object that a script gave as a record
};

/// Checks role and sound, then runs the handler. Answers what it gives back to a script.
GameValue run_statement(const Statement& statement, std::span<const Operand> operands, ExecContext& context);

/// All rows, family by family.
std::vector<const Statement*> all_statements();
/// The row that a grammar's run= label means: by its own name, with _ for blanks, else by its operation. Null if there
/// is none.
const Statement* find_statement(std::string_view operation);

}  // namespace vorex
