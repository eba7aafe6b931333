// What the refusals of the tables may ask about the arguments of a call, or about the fields of a record.
#pragma once
#include <bitset>
#include <initializer_list>
#include <span>
#include <string_view>

#include "vorexcore/host/operand.h"
#include "vorexcore/ops/signature.h"
#include "vorexerror/result.h"

namespace vorex {
class Program;
}

namespace vorex::ops {

class Given {
public:
    using Names = std::initializer_list<Name>;

    /// The `index` of each operand is that of its parameter.
    Given(std::span<const Operand> operands, std::span<const OpParam> parameters, const Program& program);

    /// It is given and says something: yes, if it is a yes or no; not nothing, if it holds values or names.
    bool operator[](Name name) const { return saying[static_cast<std::size_t>(name)]; }
    /// It is given, whatever it says.
    bool at_all(Name name) const { return present[static_cast<std::size_t>(name)]; }
    /// Unset if it isn't given.
    const GameValue& value(Name name) const;

    /// How many of them say something.
    int count(Names names) const;
    /// Some of them are given, and beside `id` nothing else.
    bool alone(Names names) const;
    /// Some of them are given, and beside `id` something else.
    bool mixes(Names names) const;

    // Each is false for what isn't given.
    bool is(Name name, ParamKind kind) const { return at_all(name) && fits(kind, value(name)); }
    bool no(Name name) const { return is(name, ParamKind::TrueFalse) && value(name).as_integer() == 0; }
    bool word(Name name, std::initializer_list<std::string_view> words) const;
    bool pair(Name name) const;     // a coordinate of two components
    bool empty(Name name) const;    // a list without elements
    bool numbers(Name name) const;  // a list of numbers
    bool shape(Name name) const;    // one that the world keeps, not a bare list of points
    bool tilemap(Name name) const;  // the name of a TILEMAP

    /// The first of the refusals that holds, in the name of an operation or command.
    Result<> passes(std::span<const Refusal> refusals, std::string_view operation) const;

private:
    std::size_t given_of(Names names) const;
    std::size_t given_beside_id() const { return operands.size() - at_all(Name::id); }

    std::span<const Operand> operands;
    const Program& program;
    std::bitset<std::size(name_texts)> present, saying;
};

// The usual conditions.

template <Name one, Name other>
bool both(const Given& given) {
    return given[one] && given[other];
}
template <Name one, Name needed>
bool without(const Given& given) {
    return given[one] && !given[needed];
}
template <Name name>
bool no_pair(const Given& given) {
    return given[name] && !given.pair(name);
}
template <Name name>
bool no_shape(const Given& given) {
    return given[name] && !given.shape(name);
}
template <Name name, ParamKind kind>
bool other_than(const Given& given) {
    return given.at_all(name) && !given.is(name, kind);
}
template <Name... names>
bool mixed(const Given& given) {
    return given.mixes({names...});
}
template <Name... names>
bool none_of(const Given& given) {
    return (!given[names] && ...);
}

}  // namespace vorex::ops
