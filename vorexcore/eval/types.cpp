#include "vorexcore/eval/types.h"

#include <algorithm>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using Kinds = DeclaredType::Kind;

constexpr std::pair<std::string_view, Kinds> builtin_types[] = {
    {"INTEGER", Kinds::INTEGER},  {"LONG", Kinds::INTEGER},          {"FLOAT", Kinds::FLOAT},
    {"DOUBLE", Kinds::FLOAT},     {"SINGLE", Kinds::FLOAT},          {"STRING", Kinds::STRING},
    {"BOOL", Kinds::BOOLEAN},     {"BOOLEAN", Kinds::BOOLEAN},       {"MUTATION", Kinds::MUTATION},
    {"COORD", Kinds::COORDINATE}, {"COORDINATE", Kinds::COORDINATE}, {"OBJECT", Kinds::OBJECT},
    {"VARIANT", Kinds::OBJECT},
};

GameValue converted(const GameValue& value, const DeclaredType& type) {
    switch (type.kind) {
        case Kinds::INTEGER: return to_i64(value);
        case Kinds::FLOAT: return to_f64(value);
        case Kinds::STRING: return value.is_text() ? value : display(value);
        case Kinds::BOOLEAN: return truthy(value);
        default: return value;
    }
}

/// What values of a type take, counted in elements of an array. Types inside types multiply it.
class Weighing {
public:
    static constexpr double too_much = MAX_ARRAY_ELEMENTS + 1;

    explicit Weighing(const TypeTable& types) : types(types) {}

    double of(const DeclaredType& type) {
        constexpr double object = 8, field = 3;
        constexpr std::size_t deepest = 100;
        if (type.kind != Kinds::USER && type.kind != Kinds::OBJECT) return 1;
        const TypeTable::Fields fields = types.find(type.name);
        if (!fields || std::ranges::count(in_progress, type.name)) return object;
        if (in_progress.size() == deepest) return too_much;
        in_progress.push_back(type.name);
        double weight = object;
        for (auto each = fields->begin(); each != fields->end() && weight < too_much; ++each) {
            const std::size_t count = each->shape ? *element_count(*each->shape) : 1;
            weight += field + of(each->type) * double(std::max<std::size_t>(count, 1));  // one is made in any case
        }
        in_progress.pop_back();
        return weight;
    }

private:
    const TypeTable& types;
    std::vector<std::string_view> in_progress;
};

GameValue instance(const std::string& type, std::vector<std::string>& in_progress, ExecContext& c) {
    GameValue made = make_object({}, type);
    const TypeTable::Fields fields = c.program.types->find(type);
    // A type that holds itself has an empty one inside.
    if (!fields || std::ranges::find(in_progress, type) != in_progress.end()) return made;
    in_progress.push_back(type);
    for (const TypeField& field : *fields) {
        GameValue value;
        if (field.type.kind != Kinds::USER) {
            value = default_of(field.type, c);
        } else if (c.program.types->find(field.type.name)) {
            value = instance(field.type.name, in_progress, c);
        } else {
            const std::string& name = field.type.name;
            c.report(Report::field_type_unknown, {field.name, name, name, name});
            value = make_object();
        }
        if (field.shape) value = make_filled_array(*field.shape, value);
        made.as<Object>().set(field.name, std::move(value));
    }
    in_progress.pop_back();
    return made;
}

/// An object with all fields of its type.
GameValue new_instance(const DeclaredType& type, std::string_view statement, ExecContext& c) {
    std::vector<std::string> in_progress;
    return has_room(type, 1, statement, c) ? instance(type.name, in_progress, c) : make_object();
}

GameValue coerced(const GameValue& value, const DeclaredType& type, std::size_t& count, ExecContext& c);

/// JSON has no coordinates: each is written as a list of numbers, and an array of them has one dimension more. Gives
/// the value as it is unless it has that form for an array of this rank; 0 stands for a single coordinate.
GameValue with_coordinates(const GameValue& value, std::size_t rank) {
    const auto* array = value.get_if<Array>();
    if (!array) return value;
    Shape shape = array->shape();
    const std::vector<GameValue> numbers = array->elements();
    if (shape.size() != rank + 1 || numbers.empty() || numbers.size() != element_count(shape) ||
        !std::ranges::all_of(numbers, &GameValue::is_number))
        return value;
    std::vector<GameValue> places;
    for (auto number = numbers.begin(); number != numbers.end();) {
        Components place(shape.back());
        for (double& part : place) part = number++->number();
        places.push_back(coordinate(std::move(place)));
    }
    shape.pop_back();
    return rank == 0 ? places[0] : make_array(std::move(places), std::move(shape));
}

/// What a field of a TYPE makes of a value that it is given.
GameValue for_field(const GameValue& value, const TypeField& field, std::size_t& count, ExecContext& c) {
    const auto one = [&](const GameValue& given) {
        if (field.type.kind == Kinds::COORDINATE) return with_coordinates(given, 0);
        if (field.type.kind != Kinds::USER) return converted(given, field.type);
        if (given.kind() == Kind::OBJECT) return coerced(given, field.type, count, c);
        c.report(Report::as_field_needs_object, {field.name, field.type.name, kind_name(given)});
        return GameValue::unset();
    };
    if (!field.shape) return one(value);
    const GameValue all = field.type.kind == Kinds::COORDINATE ? with_coordinates(value, field.shape->size()) : value;
    const auto* array = all.get_if<Array>();
    if (!array) return value;
    std::vector<GameValue> elements = array->elements();
    for (GameValue& element : elements) {
        element = one(element);
        if (!element.is_set()) return element;
    }
    return make_array(std::move(elements), array->shape());
}

/// An instance of a TYPE with what an object has for its fields; what the type doesn't have is kept as it is.
/// `count` goes up with each: an object that is held twice becomes two, which doubles at every level.
GameValue coerced(const GameValue& value, const DeclaredType& type, std::size_t& count, ExecContext& c) {
    const TypeTable::Fields fields = c.program.types->find(type.name);
    const auto* source = value.get_if<Object>();
    if (!fields)
        c.report(Report::as_type_unknown, {type.name, type.name});
    else if (!source)
        c.report(Report::as_needs_object, {kind_name(value)});
    else if (!has_stack(c))
        c.report("AS", "An object that holds itself can't be given a type");
    else if (++count > MAX_ARRAY_ELEMENTS / 32)
        c.report("AS", "There are too many objects to give them all a type");
    if (!fields || !source || c.stopped()) return GameValue::unset();

    GameValue made = new_instance(type, "AS", c);
    for (auto& [key, held] : source->entries()) {
        const std::string name = upper_case(key);
        const auto field = std::ranges::find(*fields, name, &TypeField::name);
        GameValue fitting = field == fields->end() ? held : for_field(held, *field, count, c);
        if (!fitting.is_set()) return fitting;
        made.as<Object>().set(field == fields->end() ? key : name, std::move(fitting));
    }
    return made;
}

/// Lists inside lists, taken apart: how long the lists of each level are, and the values in reading order.
struct Rows {
    Shape sizes;
    std::vector<GameValue> values;

    bool take(const std::vector<GameValue>& list, std::size_t depth, ExecContext& c) {
        constexpr std::size_t deepest = 64;  // a list may hold itself
        const auto is_list = [](const GameValue& value) { return value.kind() == Kind::ARRAY; };
        const auto lists = static_cast<std::size_t>(std::ranges::count_if(list, is_list));
        if (lists && lists != list.size()) return refuse(c, Report::as_list_mixed, {depth});
        if (sizes.size() < depth)
            sizes.push_back(list.size());
        else if (sizes[depth - 1] != list.size())
            return refuse(c, Report::as_list_uneven, {depth, list.size(), sizes[depth - 1]});
        if (!element_count(sizes)) {  // a few lists that hold each other many times are enough for that
            c.report("AS", "An array holds at most " + std::to_string(MAX_ARRAY_ELEMENTS) + " elements");
            return false;
        }
        if (!lists) {
            if (depth < sizes.size()) return refuse(c, Report::as_list_ends_early, {depth});
            values.insert(values.end(), list.begin(), list.end());
            return true;
        }
        if (depth == deepest) return refuse(c, Report::as_not_rectangular, {});
        return std::ranges::all_of(
            list, [&](const GameValue& inner) { return take(inner.as<Array>().elements(), depth + 1, c); });
    }

private:
    static bool refuse(ExecContext& c, Report report, ReportValues values) {
        c.report(report, values);
        return false;
    }
};

GameValue typed_array(GameValue value, const DeclaredType& type, std::span<const Expr> dimensions, ExecContext& c) {
    std::vector<GameValue> elements = value.as<Array>().elements();
    if (value.as<Array>().rank() == 1 &&
        std::ranges::any_of(elements, [](const GameValue& element) { return element.kind() == Kind::ARRAY; })) {
        Rows rows;
        if (!rows.take(elements, 1, c)) return GameValue::unset();
        value = make_array_of_rows(std::move(rows.values), rows.sizes);
        if (!value.is_set()) {
            c.report(Report::as_not_rectangular);
            return value;
        }
        elements = value.as<Array>().elements();
    }
    const Shape shape = value.as<Array>().shape();
    if (!dimensions.empty()) {
        Shape wanted;
        for (const Expr& dimension : dimensions) {
            const std::int64_t size = to_i64(dimension.eval(c));
            if (size < 0) {
                c.report(Report::as_dimension_negative, {size});
                return GameValue::unset();
            }
            wanted.push_back(static_cast<std::size_t>(size));
        }
        if (wanted != shape) {
            c.report(Report::as_shape_differs, {joined(shape), type.name, joined(wanted)});
            return GameValue::unset();
        }
    }
    std::size_t count = 0;
    for (GameValue& element : elements) {
        if (type.kind == Kinds::USER && element.kind() != Kind::OBJECT) {
            c.report(Report::as_element_needs_object, {type.name, kind_name(element)});
            return GameValue::unset();
        }
        element = type.kind == Kinds::USER ? coerced(element, type, count, c) : converted(element, type);
        if (!element.is_set()) return element;
    }
    return make_array(std::move(elements), shape);
}

}  // namespace

DeclaredType::DeclaredType(std::string_view written) : kind(USER), name(upper_case(written)) {
    for (const auto& [known, its_kind] : builtin_types)
        if (known == name) kind = its_kind;
}

GameValue default_of(const DeclaredType& type, ExecContext& c) {
    switch (type.kind) {
        case Kinds::FLOAT: return 0.0;
        case Kinds::STRING: return "";
        case Kinds::MUTATION: return GameValue::make<Mutation>(std::vector<Point>());
        case Kinds::COORDINATE: return coordinate(0, 0);
        case Kinds::OBJECT: return make_object();
        case Kinds::USER:
            if (c.program.types->find(type.name)) return new_instance(type, "DIM", c);
            c.report(Report::dim_type_unknown, {type.name, type.name, type.name});
            return make_object();
        default: return 0;
    }
}

bool has_room(const DeclaredType& type, std::size_t count, std::string_view statement, ExecContext& c) {
    if (Weighing(*c.program.types).of(type) * double(count) < Weighing::too_much) return true;
    c.report(statement,
             "there is no room for " + std::to_string(count) + " of '" + type.name + "' with all that it holds",
             "Make the arrays smaller, also those inside the TYPE, or put fewer types inside each other.");
    return false;
}

GameValue convert_to_type(GameValue value, const DeclaredType& type, std::span<const Expr> dimensions, ExecContext& c) {
    if (value.kind() == Kind::ARRAY) return typed_array(std::move(value), type, dimensions, c);
    std::size_t count = 0;
    if (!dimensions.empty())
        c.report(Report::as_dimensions_need_array, {type.name, kind_name(value)});
    else if (type.kind != Kinds::USER)
        c.report(Report::as_builtin_needs_array, {type.name, kind_name(value)});
    else
        return coerced(value, type, count, c);
    return GameValue::unset();
}

}  // namespace vorex
