// Functions that every language calls. Each is a row: its name, its parameters, what runs it.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

class ExecContext;
class Program;
struct Builtin;

/// A value as text; one that is a text isn't copied.
class Shown {
public:
    explicit Shown(const GameValue& value)
        : made(value.is_text() ? "" : display(value)), text(value.is_text() ? value.text() : made) {}
    Shown(const Shown&) = delete;
    operator std::string_view() const { return text; }
    std::string_view operator*() const { return text; }
    const std::string_view* operator->() const { return &text; }

private:
    const std::string made;
    const std::string_view text;
};

/// What a function sees of one call. A function without optional parameters always gets all of its arguments.
struct BuiltinCall {
    ExecContext& context;
    std::span<const GameValue> arguments;
    const Builtin& builtin;

    const GameValue& operator[](std::size_t index) const { return arguments[index]; }
    std::size_t count() const { return arguments.size(); }
    double number(std::size_t index) const { return to_f64(arguments[index]); }
    std::int64_t integer(std::size_t index) const { return to_i64(arguments[index]); }
    Shown text(std::size_t index) const { return Shown(arguments[index]); }

    /// Reports a fault under the function's name, which stops the program, and hands back what the call still gives.
    GameValue refuse(std::string_view message, std::optional<std::string_view> hint, GameValue otherwise = 0) const;
    /// The result would be larger than texts and arrays may be.
    GameValue refuse_size() const;
};

struct Builtin {
    enum Trait : std::uint8_t {
        YES_NO = 1,     // script languages get the result as a truth value
        OWN_COUNT = 2,  // checks the number of its arguments itself; so does every function with ? or ... parameters
        NOT_IN_SCRIPTS = 4,  // something else bears this name in Python, Luau and JavaScript
        NOT_IN_BASIC2 = 8,
        COUNTS_ALL = 16  // without arguments it gives a number, and no YES_NO
    };

    std::string_view name;        // in capitals
    std::string_view parameters;  // "text, start, length?, more..."
    GameValue (*run)(const BuiltinCall&);
    std::string_view gives;     // what it gives, in one sentence
    std::string_view category;  // its chapter in help texts
    std::uint8_t traits = 0;
    /// How many arguments it takes, or -1 when it checks that itself.
    int arity =
        traits & OWN_COUNT || parameters.find('?') != parameters.npos || parameters.find("...") != parameters.npos ? -1
        : parameters.empty()                                                                                       ? 0
                             : 1 + static_cast<int>(std::ranges::count(parameters, ','));

    bool takes(std::size_t given) const { return arity < 0 || static_cast<std::size_t>(arity) == given; }
    std::vector<std::string> parameter_names() const;  // as written
};

/// Reports a call with too many or too few arguments. A caller that evaluates them itself asks takes() before.
void refuse_argument_count(const Builtin& builtin, ExecContext& context, std::size_t given);
/// Reports a result that isn't finite and gives 0.0 in its place.
GameValue refuse_result(const Builtin& builtin, ExecContext& context, const GameValue& result);

/// The one way to call a builtin.
inline GameValue call_builtin(const Builtin& builtin, std::span<const GameValue> arguments, ExecContext& context) {
    if (!builtin.takes(arguments.size())) [[unlikely]] {
        refuse_argument_count(builtin, context, arguments.size());
        return 0;
    }
    GameValue result = builtin.run({context, arguments, builtin});
    if (result.is_float() ? !std::isfinite(result.as_float()) : !result.is_integer() && has_non_finite(result))
        [[unlikely]]
        return refuse_result(builtin, context, result);
    return result;
}

/// All of them, family by family.
std::span<const Builtin* const> all_builtins();
/// By its name in capitals, or null.
const Builtin* find_builtin(std::string_view name);
/// The name under which script languages offer it: LEFT$ is left; FIXED$ is fixed_str, since there is FIXED, too.
std::string script_name(const Builtin& builtin);

/// Gives a new program all builtins and the names that are read like variables.
void register_builtins(Program& program);

}  // namespace vorex
