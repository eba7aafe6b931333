#include "vorexcore/net/shared_fields.h"

#include <cmath>

#include "vorexcore/exec/shared_data.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"

namespace vorex {

SharedFields::SharedFields(std::span<const DataField> fields) : object(initial_data(fields)) {
    for (const DataField& field : fields)
        types.insert_or_assign(field.name, parse_field_type(field.type).value_or(FieldType::INTEGER));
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

SharedFields::Set SharedFields::set(std::string_view name, const GameValue& value) {
    auto field = types.find(upper_case(name));
    if (field == types.end()) field = types.find(upper_case(name) + "$");
    if (field == types.end()) return Set::undeclared;
    GameValue stored = shared_form(value, field->second);
    const bool is_null = !stored.is_set();
    if (is_null) stored = 0;

    Object& data = object.as<Object>();
    std::lock_guard hold(lock);
    const GameValue before = data.get(field->first);
    const bool was_null = nulls.contains(field->first);
    // A text and the number that it says are equal, but not the same.
    if (is_null == was_null && before.kind() == stored.kind() && equals(before, stored)) return Set::same;
    is_null ? void(nulls.insert(field->first)) : void(nulls.erase(field->first));
    data.set(field->first, std::move(stored));
    return Set::changed;
}

std::map<std::string, NetValue> SharedFields::net_values() const {
    NetValue all = to_net_value(object);
    auto& fields = *all.value.get_if<std::map<std::string, NetValue>>();
    std::lock_guard hold(lock);
    for (const auto& name : nulls)
        if (const auto* number = fields[name].value.get_if<std::int64_t>(); number && !*number)
            fields[name] = {std::monostate()};
    return std::move(fields);
}

}  // namespace vorex
