#include "vorexcore/eval/types.h"

#include <algorithm>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/places.h"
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

GameValue coerced(const GameValue& value, const std::string& type, const std::string& written, ExecContext& c);

/// What a field of a TYPE makes of a value that it is given.
GameValue for_field(const GameValue& value, const TypeField& field, ExecContext& c) {
    const auto one = [&](const GameValue& given) {
        if (field.type.kind != Kinds::USER) return converted(given, field.type);
        if (given.kind() == Kind::OBJECT) return coerced(given, field.type.name, field.type.name, c);
        c.report(Report::as_field_needs_object, {field.name, field.type.name, kind_name(given)});
        return GameValue::unset();
    };
    if (!field.shape) return one(value);
    const auto* array = value.get_if<Array>();
    if (!array) return value;
    std::vector<GameValue> elements = array->elements();
    for (GameValue& element : elements) {
        element = one(element);
        if (!element.is_set()) return element;
    }
    return make_array(std::move(elements), array->shape());
}

/// An instance of a TYPE with what an object has for its fields; what the type doesn't have is kept as it is.
GameValue coerced(const GameValue& value, const std::string& type, const std::string& written, ExecContext& c) {
    const TypeTable::Fields fields = c.program.types->find(type);
    const auto* source = value.get_if<Object>();
    if (!fields)
        c.report(Report::as_type_unknown, {written, written});
    else if (!source)
        c.report(Report::as_needs_object, {kind_name(value)});
    else if (!has_stack(c))
        c.report("AS", "An object that holds itself can't be given a type");
    if (!fields || !source || c.stopped()) return GameValue::unset();

    GameValue made = new_instance(type, c);
    for (auto& [key, held] : source->entries()) {
        const std::string name = upper_case(key);
        const auto field = std::ranges::find(*fields, name, &TypeField::name);
        GameValue fitting = field == fields->end() ? held : for_field(held, *field, c);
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
        if (!lists) {
            if (depth < sizes.size()) return refuse(c, Report::as_list_ends_early, {depth});
            values.insert(values.end(), list.begin(), list.end());
            return values.size() <= MAX_ARRAY_ELEMENTS || refuse(c, Report::as_not_rectangular, {});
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

GameValue typed_array(GameValue value, const DeclaredType& type, const std::string& written,
                      std::span<const Expr> dimensions, ExecContext& c) {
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
            c.report(Report::as_shape_differs, {joined(shape), written, joined(wanted)});
            return GameValue::unset();
        }
    }
    for (GameValue& element : elements) {
        if (type.kind == Kinds::USER && element.kind() != Kind::OBJECT) {
            c.report(Report::as_element_needs_object, {written, kind_name(element)});
            return GameValue::unset();
        }
        element = type.kind == Kinds::USER ? coerced(element, type.name, written, c) : converted(element, type);
        if (!element.is_set()) return element;
    }
    return make_array(std::move(elements), shape);
}

}  // namespace

DeclaredType::DeclaredType(std::string_view written) : kind(USER), name(upper_case(written)) {
    for (const auto& [known, its_kind] : builtin_types)
        if (known == name) kind = its_kind;
    if (kind != USER) name.clear();
}

GameValue default_of(const DeclaredType& type, ExecContext& c) {
    switch (type.kind) {
        case Kinds::FLOAT: return 0.0;
        case Kinds::STRING: return "";
        case Kinds::MUTATION: return GameValue::make<Mutation>(std::vector<Mutation::Point>());
        case Kinds::COORDINATE: return coordinate(0, 0);
        case Kinds::OBJECT: return make_object();
        case Kinds::USER:
            if (c.program.types->find(type.name)) return new_instance(type.name, c);
            c.report(Report::dim_type_unknown, {type.name, type.name, type.name});
            return make_object();
        default: return 0;
    }
}

GameValue new_instance(const std::string& type, ExecContext& c) {
    std::vector<std::string> in_progress;
    return instance(type, in_progress, c);
}

GameValue convert_to_type(GameValue value, const std::string& written, std::span<const Expr> dimensions,
                          ExecContext& c) {
    const DeclaredType type(written);
    if (value.kind() == Kind::ARRAY) return typed_array(std::move(value), type, written, dimensions, c);
    if (!dimensions.empty())
        c.report(Report::as_dimensions_need_array, {written, kind_name(value)});
    else if (type.kind != Kinds::USER)
        c.report(Report::as_builtin_needs_array, {written, kind_name(value)});
    else
        return coerced(value, type.name, written, c);
    return GameValue::unset();
}

}  // namespace vorex
