// Values on their way out of the engine. The walk and its limits stand here; a language only makes its own values.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/script/answer.h"
#include "vorexcore/value/shapes.h"

namespace vorex::script {

struct Dialect;

/// Works on a stack of the language's values. Each function answers false when the language has raised an error of its
/// own, for lack of memory. The stack never grows higher than values lie deep.
class ValueWriter {
public:
    // Each pushes one value.
    virtual bool integer(std::int64_t value) = 0;
    virtual bool number(double value) = 0;
    virtual bool text(std::string_view value) = 0;
    virtual bool coordinate(const Components& place) = 0;
    virtual bool range(const Range& range) = 0;
    virtual bool shape(const Mutation& shape) = 0;
    virtual bool list(std::size_t length) = 0;
    virtual bool record() = 0;

    // Each pops a value into the list or the record beneath it. Elements come in their order, counted from 0.
    virtual bool element(std::size_t index) = 0;
    virtual bool field(std::string_view key) = 0;

protected:
    ~ValueWriter() = default;
};

struct Written {
    bool done = false;
    std::optional<Refusal> refusal;  // not done and no refusal: the writer has failed
};

/// Pushes the value: arrays as lists in lists, the first dimension outside, and records with the keys of `script_key`,
/// unless it `gives` rows. When it isn't done, what it has pushed so far is the caller's to drop.
Written write_value(const GameValue& value, ValueWriter& writer, const Dialect& dialect, Gives gives = Gives::value);

/// How scripts read the name of a field: in small letters and without `$`.
std::string script_key(std::string_view name);

}  // namespace vorex::script
