/*
 * Turns OBJECTs passed as options into operands with parts, one part for each field given.
 * read_records() visits the arguments whose parameter has a record; RecordReader takes a single
 * record or a list of them, matches keys to fields, applies the refusals of that record and then
 * descends into fields that are records themselves. Operands are rewritten in place, so a failure
 * can leave some of them converted, and the arguments can't be used for another attempt.
 */
#include "vorexcore/ops/records.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/ops/given.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexerror/ascii.h"

namespace vorex::ops {
namespace {

/// No record takes itself as a field, so the depth is that of the tables whatever the values hold.
class RecordReader {
public:
    RecordReader(std::string_view operation, const Program& program) : operation(operation), program(program) {}

    /// The operand of a parameter or field that takes a record, or a list of them.
    Result<> read(Operand& operand, const OpParam& parameter) {
        if (parameter.kind != ParamKind::List) return read_one(operand, parameter);
        // The list moves out of the operand before its elements become parts, so that the operand
        // ends up with parts and no value of its own.
        const GameValue list = std::exchange(operand.given, {});
        operand.form = Operand::list;
        for (GameValue& element : list.as<Array>().elements()) {
            Operand& record = operand.parts.emplace_back();
            record.given = std::move(element);
            // Calls read_one() and not read(), because the parameter is still of kind List and
            // read() would take the single record for another list.
            TRY(read_one(record, parameter));
        }
        return {};
    }

private:
    Result<> read_one(Operand& operand, const OpParam& parameter) {
        const RecordSpec& spec = *parameter.record;
        // A text T becomes an OBJECT with one entry, the first field's name with T as its value,
        // and then passes through the same checks as a written-out record.
        if (spec.text_is_first_field && operand.given.is_text())
            operand.given = make_object({{std::string(spec.fields.front().name), operand.given}});
        const auto* object = operand.given.get_if<Object>();
        if (!object) return refusal(spec.not_a_record, parameter, operand.given);
        // The operand keeps its OBJECT and its form, since there are no fields to match the keys
        // against.
        if (spec.fields.empty()) return {};

        for (auto& [key, value] : object->entries()) {
            const auto is_key = [&key](const OpParam& field) { return same_letters(field.name, key); };
            const auto field = std::ranges::find_if(spec.fields, is_key);
            // Tested before the value is looked at, so an unknown key is refused even if its value
            // is unset.
            if (field == spec.fields.end()) return refusal(spec.unknown_field, parameter, value, key);
            // Keys that differ just in letter case name the same field, and the first one with a
            // set value wins: entries A: 1 and a: 2, in that order, keep 1.
            if (!value.is_set() || std::ranges::count(operand.parts, field->slot, &Operand::name) > 0) continue;
            Operand& part = operand.parts.emplace_back();
            part.name = field->slot;
            part.index = static_cast<std::uint32_t>(field - spec.fields.begin());
            part.given = std::move(value);
        }
        operand.form = Operand::record;
        operand.given = {};
        // Parts were added in the order of the OBJECT's entries; from here on they stand in the
        // order of the fields, as the operands of a call do.
        std::ranges::sort(operand.parts, {}, &Operand::index);

        // A field that takes a list of records has a refusal for what is no list.
        TRY(Given(operand.parts, spec.fields, program).passes(spec.refusals, operation));
        // Nested records wait until the refusals above have passed, because read() takes the value
        // of a List field for an Array without a test.
        for (Operand& part : operand.parts)
            if (const OpParam& field = spec.fields[part.index]; field.record) TRY(read(part, field));
        return {};
    }

    // Offers the same named arguments to both kinds of message, and each message uses those it
    // mentions. The key stays blank when the value as a whole was the problem.
    Failure refusal(std::string_view message, const OpParam& parameter, const GameValue& value,
                    std::string_view key = {}) const {
        std::vector<std::string_view> fields;
        for (const OpParam& field : fields_of(parameter)) fields.push_back(field.name);
        return {fmt::format(fmt::runtime(message), fmt::arg("op", operation), fmt::arg("option", parameter.name),
                            fmt::arg("kind", value_kind_text(value)), fmt::arg("field", key),
                            fmt::arg("fields", fmt::to_string(fmt::join(fields, ", "))))};
    }

    const std::string_view operation;
    const Program& program;
};

}  // namespace

// Empty both for a parameter without a record and for a record that takes any keys; callers that
// must tell these apart look at parameter.record as well.
std::span<const OpParam> fields_of(const OpParam& parameter) {
    return parameter.record ? parameter.record->fields : std::span<const OpParam>();
}

Result<> read_records(OpArgs& arguments, const Program& program) {
    for (Operand& operand : arguments.operands)
        if (const OpParam& parameter = arguments.parameter_of(operand); parameter.record)
            TRY(RecordReader(arguments.signature.name, program).read(operand, parameter));
    return {};
}

}  // namespace vorex::ops
