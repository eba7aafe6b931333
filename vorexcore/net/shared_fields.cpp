#include "vorexcore/net/shared_fields.h"

#include <cmath>

#include "vorexcore/exec/shared_data.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {

SharedFields::SharedFields(std::span<const DataField> declared) : object(initial_data(declared)) {
    for (const DataField& field : declared)
        fields[field.name] = {parse_field_type(field.type).value_or(FieldType::INTEGER),
                              object.as<Object>().get(field.name)};
}

/// What the field holds from now on; unset for what can't be shared.
static GameValue shared_form(const GameValue& value, FieldType type) {
    switch (value.kind()) {
        case Kind::ARRAY:
        case Kind::OBJECT:
        case Kind::COORDINATE: return deep_copy(value);
        case Kind::RANGE:
        case Kind::MUTATION:
        case Kind::PROMISE:
        case Kind::UNSET: return GameValue::unset();
        case Kind::FLOAT:
            if (!std::isfinite(value.as_float())) return GameValue::unset();
            break;
        case Kind::STRING:
        case Kind::INTEGER: break;
    }
    switch (type) {
        case FieldType::INTEGER: return to_i64(value);
        case FieldType::FLOAT: {
            const double number = to_f64(value);
            return std::isfinite(number) ? GameValue(number) : GameValue::unset();
        }
        case FieldType::STRING: return display(value);
        case FieldType::BOOLEAN: return truthy(value);
    }
    return GameValue::unset();
}

/// A text and the number that it says are equal, but not the same.
static bool is_same(const GameValue& one, const GameValue& other) {
    return one.kind() == other.kind() && (!one.is_set() || equals(one, other));
}

SharedFields::Set SharedFields::set(std::string_view name, const GameValue& value) {
    auto field = fields.find(upper_case(name));
    if (field == fields.end()) field = fields.find(upper_case(name) + "$");
    if (field == fields.end()) return Set::undeclared;
    GameValue stored = shared_form(value, field->second.type);
    GameValue shown = stored.is_set() ? deep_copy(stored) : GameValue(0);

    const GameValue held = object;  // an object that is held only once takes itself for alone, and doesn't lock
    Object& data = held.as<Object>();
    std::lock_guard hold(lock);
    GameValue& assigned = field->second.assigned;
    if (is_same(assigned, stored) && is_same(data.get(field->first), shown)) return Set::same;
    assigned.swap(stored);
    data.set(field->first, std::move(shown));
    return Set::changed;
}

std::map<std::string, NetValue> SharedFields::net_values() const {
    NetValue all = to_net_value(GameValue(object));  // held once more, as in `set`
    auto& values = *all.value.get_if<std::map<std::string, NetValue>>();
    std::lock_guard hold(lock);
    for (const auto& [name, field] : fields)
        if (const auto* number = values[name].value.get_if<std::int64_t>();
            number && !*number && !field.assigned.is_set())
            values[name] = {std::monostate()};
    return std::move(values);
}

}  // namespace vorex
