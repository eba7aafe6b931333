#include "vorexcore/net/shared_fields.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "vorexcore/exec/shared_data.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/same.h"
#include "vorexrecord/json.h"

namespace vorex {

/// One for each value that any field ever holds, also those of a player who gets the memory of one who has left.
static std::uint64_t next_version() {
    static std::atomic<std::uint64_t> last = 0;
    return ++last;
}

SharedFields::SharedFields(std::span<const DataField> declared) {
    const GameValue zeros = initial_data(declared);
    for (const auto& [name, zero] : zeros.as<Object>().entries()) {
        const auto last = std::ranges::find(declared.rbegin(), declared.rend(), name, &DataField::name);
        fields.push_back({name, parse_field_type(last->type).value_or(FieldType::INTEGER), {zero, next_version()}});
    }
}

const SharedFields::Field* SharedFields::find(std::string_view name) const {
    const auto found = std::ranges::find_if(fields, [&](const Field& field) { return same_letters(field.name, name); });
    return found == fields.end() ? nullptr : &*found;
}

static GameValue shown(const GameValue& value) { return value.is_set() ? value : GameValue(0); }

GameValue SharedFields::get(std::string_view name, SharedReads* reader) const {
    const Field* const field = find(name);
    if (!field) return GameValue::unset();
    const Held held = look_at(*field);
    if (reader) reader->note(field, held.version, held.value);
    return shown(held.value);
}

std::vector<std::pair<std::string, GameValue>> SharedFields::all() const {
    std::vector<std::pair<std::string, GameValue>> all;
    const std::lock_guard hold(lock);
    for (const Field& field : fields) all.emplace_back(field.name, shown(field.held.value));
    return all;
}

GameValue shared_form(const GameValue& value, FieldType type) {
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

SharedFields::Set SharedFields::set(std::string_view name, const GameValue& value, const SharedWriter* writer) {
    const Field* field = find(name);
    if (!field) field = find(std::string(name) + '$');
    if (!field) return Set::undeclared;
    const GameValue given = shared_form(value, field->type);
    std::optional<Overtaken> result;

    for (;;) {
        const Held before = look_at(*field);
        const SharedRead* const read = writer ? writer->reads.find(field) : nullptr;
        if (!result && read && read->version != before.version) result = writer->when_overtaken();
        if (result == Overtaken::gives_way) return Set::gave_way;
        Held next{result == Overtaken::adds ? shared_form(added_anew(before.value, given, *read), field->type) : given};
        const bool is_new = !is_same_value(before.value, next.value);
        next.version = is_new ? next_version() : before.version;
        const std::uint64_t version = next.version;
        const GameValue stored = next.value;
        if (is_new) {
            const std::lock_guard hold(lock);
            if (read && result != Overtaken::stands && field->held.version != before.version) continue;
            std::swap(field->held, next);  // what was there dies after the lock is let go
        }
        if (writer) writer->reads.note(field, version, stored, true);
        return is_new ? Set::changed : Set::same;
    }
}

SharedFields::Moment SharedFields::now() const {
    Moment now;
    now.reserve(fields.size());
    const std::lock_guard hold(lock);
    for (const Field& field : fields) now.push_back(field.held);
    return now;
}

NetValue SharedFields::net_value(const Field& field, Held held) const {
    if (held.value.is_number() || !held.value.is_set()) return to_net_value(held.value);
    if (const Held now = look_at(field); now.version == held.version) held.written = now.written;
    if (!held.written) {
        auto text = std::make_shared<std::string>();
        const NetValue tree = to_net_value(held.value);
        record::write_json(*text, record::type_of<NetValue>, &tree);
        held.written = std::move(text);
        const std::lock_guard hold(lock);
        if (field.held.version == held.version) field.held.written = held.written;
    }
    return {record::Written{held.written}};
}

std::map<std::string, NetValue> SharedFields::net_values(Moment then) const {
    std::map<std::string, NetValue> values;
    for (std::size_t i = 0; i < fields.size(); ++i)
        values.emplace(fields[i].name, net_value(fields[i], std::move(then[i])));
    return values;
}

}  // namespace vorex
