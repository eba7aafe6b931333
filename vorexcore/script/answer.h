// What a call of the engine comes to, in terms that every language can turn into its own.
#pragma once
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "vorexcore/value/value.h"
#include "vorexerror/result.h"

namespace vorex::script {

/// An error for the language to raise. The game may catch it; nothing has been reported.
struct Refusal {
    enum Kind : std::uint8_t {
        type,          // an argument is missing, or no such thing
        value,         // it is of the right kind, and still won't do
        index,         // there is nothing at that place
        missing_file,  // there is no such file
        system,        // a file can't be read or written, no handle is free
        recursion,     // the thread's stack is used up
        halted         // the thread or its program was stopped: unwind, and report nothing
    };
    Kind kind;
    std::string text;
};

/// A value, nothing, or a refusal.
struct Answer {
    Answer() = default;
    template <std::convertible_to<GameValue> Value>
    Answer(Value&& value) : value(std::forward<Value>(value)) {}
    Answer(Refusal refusal) : refusal(std::move(refusal)) {}
    /// So that TRY works in what gives an Answer.
    Answer(Failure failure) : refusal({Refusal::type, std::move(failure.text)}) {}

    GameValue value = GameValue::unset();  // unset: nothing
    std::optional<Refusal> refusal;
};

/// What the value of an answer stands for.
enum class Gives : std::uint8_t {
    value,
    yes_no,    // 1 or 0, for the language's true and false
    bytes,     // a text that need not be UTF-8
    rows,      // a value whose records keep the spelling of their keys
    made,      // only good for passing back: keep it in something that the game can't look into
    grid,      // the same, with the members of grids.h
    shape,     // its points are for a new OwnShape, see shapes.h
    database,  // the handle for the helpers call_sql and close_database
    block      // what Caller::close_block wants; 0: the body must not run
};

}  // namespace vorex::script
