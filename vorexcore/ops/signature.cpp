/*
 * Judges whether a value suits the kind that a parameter declares, and words both sides of a
 * mismatch. fits() goes by the value's own kind and looks inside lists and ranges where the
 * parameter's kind asks for more. op_kind_text() says what was wanted and value_kind_text() what
 * came instead. None of these functions keeps any state.
 */
#include "vorexcore/ops/signature.h"

#include <algorithm>

#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"

namespace vorex::ops {
namespace {

// Both ends must have that many components: a range from (1, 2) to (3, 4) has 2, a range from 1 to
// 5 has 1.
bool is_range_of(const GameValue& value, std::size_t components) {
    const auto* range = value.get_if<Range>();
    return range && range->start.size() == components && range->end.size() == components;
}

// An empty list passes, since all_of holds for no elements. A value that is no list fails.
bool is_list_of(const GameValue& value, bool (GameValue::*is)() const) {
    const auto* list = value.get_if<Array>();
    return list && std::ranges::all_of(list->elements(), is);
}

}  // namespace

std::optional<std::size_t> Signature::find(std::string_view parameter) const {
    const auto found = std::ranges::find(parameters, parameter, &OpParam::name);
    if (found == parameters.end()) return {};
    // The distance from the first parameter: among x, y and z, "z" gives 2.
    return found - parameters.begin();
}

std::string_view op_kind_text(ParamKind kind) {
    switch (kind) {
        case ParamKind::Number: return "a number";
        // Leaves the switch for the return at the end, so that every path through the function
        // gives a text.
        case ParamKind::Text: break;
        case ParamKind::Coordinate: return "a coordinate";
        case ParamKind::NumberOrCoordinate: return "a number or a coordinate";
        case ParamKind::PointsOrMutation: return "a list of points or a MUTATION";
        case ParamKind::TrueFalse: return "True or False";
        case ParamKind::Mutation: return "a MUTATION";
        case ParamKind::List: return "a list";
        case ParamKind::TextOrTexts: return "text or a list of texts";
        case ParamKind::Vector: return "a vector ((x1, y1), (x2, y2))";
        case ParamKind::Range: return "a range [start, end]";
        case ParamKind::Function: return "a function";
        case ParamKind::Value: return "a value";
    }
    return "text";
}

std::string_view value_kind_text(const GameValue& value) {
    switch (value.kind()) {
        case Kind::STRING: return "text";
        case Kind::INTEGER:
        case Kind::FLOAT: return "a number";
        case Kind::RANGE: return "a range";
        case Kind::ARRAY: return "a list";
        case Kind::MUTATION: return "a MUTATION";
        case Kind::COORDINATE: return "a coordinate";
        case Kind::OBJECT: return "an object";
        case Kind::PROMISE: return "a promise";
        case Kind::UNSET: break;
    }
    return "nothing";
}

bool fits(ParamKind kind, const GameValue& value) {
    switch (kind) {
        case ParamKind::Number: return value.is_number();
        case ParamKind::Text:
        case ParamKind::Function: return value.is_text();
        case ParamKind::Coordinate: return value.kind() == Kind::COORDINATE;
        case ParamKind::NumberOrCoordinate: return value.is_number() || value.kind() == Kind::COORDINATE;
        case ParamKind::PointsOrMutation: return value.kind() == Kind::ARRAY || value.kind() == Kind::MUTATION;
        // Any integer passes, not just 0 and 1; a float doesn't.
        case ParamKind::TrueFalse: return value.is_integer();
        case ParamKind::Mutation: return value.kind() == Kind::MUTATION;
        case ParamKind::List: return value.kind() == Kind::ARRAY;
        case ParamKind::TextOrTexts: return value.is_text() || is_list_of(value, &GameValue::is_text);
        case ParamKind::Vector: return is_range_of(value, 2);
        case ParamKind::Range:
            // A list is settled here and doesn't reach the range test: [1, 5] fits, but [1, 5, 9]
            // and an empty list don't.
            if (const auto* list = value.get_if<Array>())
                return list->size() == 2 && is_list_of(value, &GameValue::is_number);
            return is_range_of(value, 1);
        // Takes everything, an unset value included.
        case ParamKind::Value: break;
    }
    return true;
}

}  // namespace vorex::ops
