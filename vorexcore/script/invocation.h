// One call of a function of the `vorex` module: convert, run, look for a stop.
//
//     Invocation call(caller, entry);
//     for (each argument by position) call.add(read(argument, call.expected(), call.intake));
//     for (each option) {
//         const Invocation::Option option = call.option(name);
//         call.set(option, read(value, option.expected, call.intake));
//     }
//     Answer answer = call.run();
//
// Stop reading once `call.intake.failed()`. An unset value counts as not given. The language's engine stays held all
// the while: it is lent through the thread's WaitingHook, in real waits only.
#pragma once
#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "vorexcore/ops/op_args.h"
#include "vorexcore/script/caller.h"
#include "vorexcore/script/entries.h"
#include "vorexcore/script/intake.h"

namespace vorex::script {

class Invocation {
public:
    Invocation(Caller& caller, const Entry& entry);

    /// What the next value by position should be.
    Expected expected() const;
    /// A parameter that may be given by position is still without a value.
    bool wants_positional() const;
    void add(GameValue value);

    struct Option {
        std::string_view name;
        std::optional<std::size_t> index;  // none: there is no such thing, which `run` will say
        Expected expected = {};
    };
    /// A `_` at the end of the name never matters. It searches; what it finds holds for every call of this entry.
    Option option(std::string_view name) const;
    void set(const Option& option, GameValue value);

    /// Once. If the intake has given up without a refusal, don't call it. After a stop, whether it came before or from
    /// the work itself, the answer is always Refusal::halted.
    Answer run();

    Intake intake;

private:
    Expected expected_at(std::size_t index) const;
    std::span<const GameValue> unnamed() const;
    Answer run_builtin();
    Answer run_operation();
    Answer run_helper();

    Caller& caller;
    const Entry& entry;
    std::size_t by_position = 0;
    std::optional<ops::OpArgs> named;  // of what has a signature
    // A builtin's arguments, or those of a helper beyond its signature. Most calls have few.
    std::array<GameValue, 4> few;
    std::vector<GameValue> many;
    std::size_t unnamed_count = 0;
};

/// The whole call for a language that has game values at hand, such as Vorex BASIC 2.
Answer invoke(Caller& caller, const Entry& entry, std::span<const GameValue> positional,
              std::span<const std::pair<std::string_view, GameValue>> options = {});

}  // namespace vorex::script
