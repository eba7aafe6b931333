// What an operation or a behaviour command takes: its parameters, their kinds and their docs. All of it is constant.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "vorexcore/syntax/names.h"
#include "vorexcore/value/value.h"

namespace vorex::ops {

enum class ParamKind : std::uint8_t {
    Number,
    Text,
    Coordinate,
    NumberOrCoordinate,
    PointsOrMutation,  // a list of coordinates, or a shape
    TrueFalse,         // an INTEGER
    Mutation,
    List,
    TextOrTexts,
    Vector,    // a RANGE from one (x, y) to another
    Range,     // a RANGE between two numbers, or a list of two
    Function,  // the name under which it is registered
    Value
};

class Given;
struct RecordSpec;

/// A parameter, an option, or a field of a record.
struct OpParam {
    std::string_view name;
    ParamKind kind;
    std::string_view doc;
    bool required = false;
    std::span<const std::string_view> words = {};  // the texts that it may be, in any letter case; none: any
    const RecordSpec* record = nullptr;            // what it is; with the kind List, what each element is
    Name slot = find_name(name);                   // how the statement knows it
};

/// Arguments that don't go together, though each is of its kind.
struct Refusal {
    bool (*when)(const Given&);
    /// May hold {op}, the operation's name; and of the argument `about`, {text} in small letters and {kind}.
    std::string_view message;
    Name about = Name::none;
};

struct Signature {
    std::string_view name;  // "set_sprite"
    std::string_view doc;
    std::span<const OpParam> parameters = {};  // at most 64: those that may be given by position, then the options
    std::size_t positional = 0;                // how many may be given by position
    std::span<const Refusal> refusals = {};    // the first that holds counts

    std::span<const OpParam> positional_parameters() const { return parameters.first(positional); }
    std::span<const OpParam> options() const { return parameters.subspan(positional); }
    /// The index in `parameters` of exactly that name. It searches: ask once, not at every call.
    std::optional<std::size_t> find(std::string_view parameter) const;
};

/// The fields of the record that a parameter takes; none if it takes no record, or one with any keys.
std::span<const OpParam> fields_of(const OpParam& parameter);

/// "a number", "True or False": what a parameter must be.
std::string_view op_kind_text(ParamKind kind);
/// "a list", "an object": what a value is.
std::string_view value_kind_text(const GameValue& value);
/// Whether the value is of that kind. Nothing is converted.
bool fits(ParamKind kind, const GameValue& value);

}  // namespace vorex::ops
