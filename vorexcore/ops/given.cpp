/*
 * Answers what refusals ask about a set of operands, be they the arguments of a call or the fields
 * of a record. The constructor condenses the operands into two bitsets indexed by name, one for
 * what is given and one for what says something; questions about content look the value up again
 * through value(). passes() puts the conditions of the refusals to this object and turns the first
 * that holds into a Failure. It keeps a span and a reference, so operands and program must outlive
 * it, and its bits don't follow later changes to the operands.
 */
#include "vorexcore/ops/given.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/exec/program.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite.h"

namespace vorex::ops {
namespace {

// Silence is a false yes-or-no, an empty list where names are expected, or an empty OBJECT for a
// record that declares no fields. A number 0 or an empty text still says something.
bool says_something(const OpParam& parameter, const GameValue& value) {
    if (parameter.kind == ParamKind::TrueFalse) return truthy(value);
    if (const auto* names = value.get_if<Array>(); names && parameter.kind == ParamKind::TextOrTexts)
        return names->size() > 0;
    if (const auto* values = value.get_if<Object>(); values && parameter.record && fields_of(parameter).empty())
        return values->size() > 0;
    return true;
}

}  // namespace

Given::Given(std::span<const Operand> operands, std::span<const OpParam> parameters, const Program& program)
    : operands(operands), program(program) {
    for (const Operand& operand : operands) {
        const auto name = static_cast<std::size_t>(operand.name);
        present[name] = true;
        saying[name] = says_something(parameters[operand.index], operand.given);
    }
}

const GameValue& Given::value(Name name) const {
    // Static, so that the reference returned for a missing name stays valid after the call.
    static const GameValue unset = GameValue::unset();
    const auto found = std::ranges::find(operands, name, &Operand::name);
    return found == operands.end() ? unset : found->given;
}

int Given::count(Names names) const {
    return static_cast<int>(std::ranges::count_if(names, [this](Name name) { return (*this)[name]; }));
}

std::size_t Given::given_of(Names names) const {
    return std::ranges::count_if(names, [this](Name name) { return at_all(name); });
}

// With id and shader given, given_beside_id() is 2 - 1 = 1, the same as the count inside, so
// {shader} is alone; one more operand from outside the group makes mixes() true instead. The names
// must not include id or repeat themselves, or the two counts no longer compare.
bool Given::alone(Names names) const {
    const std::size_t inside = given_of(names);
    return inside > 0 && inside == given_beside_id();
}

bool Given::mixes(Names names) const {
    const std::size_t inside = given_of(names);
    return inside > 0 && inside < given_beside_id();
}

bool Given::word(Name name, std::initializer_list<std::string_view> words) const {
    return is(name, ParamKind::Text) &&
           std::ranges::any_of(words, [&](std::string_view word) { return same_letters(word, value(name).text()); });
}

bool Given::pair(Name name) const {
    const auto* coordinate = value(name).get_if<Coordinate>();
    return coordinate && coordinate->parts.size() == 2;
}

bool Given::empty(Name name) const {
    const auto* list = value(name).get_if<Array>();
    return list && list->size() == 0;
}

// An empty list passes as well, since all_of holds when there are no elements; empty() tells that
// case apart.
bool Given::numbers(Name name) const {
    const auto* list = value(name).get_if<Array>();
    return list && std::ranges::all_of(list->elements(), &GameValue::is_number);
}

bool Given::shape(Name name) const {
    const auto* shape = value(name).get_if<Mutation>();
    return shape && shape->name && is_engine_shape_name(*shape->name);
}

bool Given::tilemap(Name name) const {
    return is(name, ParamKind::Text) && program.graphics->maps.tilemap(value(name).text());
}

Result<> Given::passes(std::span<const Refusal> refusals, std::string_view operation) const {
    for (const Refusal& refusal : refusals) {
        // The order of the refusals matters: a call that several of them would refuse gets the
        // message of the earliest.
        if (!refusal.when(*this)) continue;
        const GameValue& about = value(refusal.about);
        return Failure{fmt::format(fmt::runtime(refusal.message), fmt::arg("op", operation),
                                   fmt::arg("text", about.is_text() ? lower_case(about.text()) : ""),
                                   fmt::arg("kind", value_kind_text(about)))};
    }
    return {};
}

}  // namespace vorex::ops
