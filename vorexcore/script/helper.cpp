#include "vorexcore/script/helper.h"

#include <fmt/format.h>

#include "vorexcore/exec/reports.h"
#include "vorexcore/value/array.h"

namespace vorex::script {

GameValue HelperCall::operator[](std::string_view parameter) const {
    for (const Operand& operand : arguments.operands)
        if (arguments.parameter_of(operand).name == parameter) return operand.given;
    return GameValue::unset();
}

std::optional<GameValue> HelperCall::optional(std::string_view parameter) const {
    GameValue value = (*this)[parameter];
    return value.is_set() ? std::optional(std::move(value)) : std::nullopt;
}

std::string HelperCall::text(std::string_view parameter, std::string_view otherwise) const {
    return optional_text(parameter).value_or(std::string(otherwise));
}

std::optional<std::string> HelperCall::optional_text(std::string_view parameter) const {
    const auto value = optional(parameter);
    return value ? std::optional(display(*value)) : std::nullopt;
}

bool HelperCall::flag(std::string_view parameter, bool otherwise) const {
    const auto value = optional(parameter);
    return value ? truthy(*value) : otherwise;
}

std::vector<GameValue> HelperCall::list(std::string_view parameter) const {
    const GameValue value = (*this)[parameter];
    if (const auto* array = value.get_if<Array>()) return array->elements();
    return value.is_set() ? std::vector{value} : std::vector<GameValue>();
}

std::vector<std::string> HelperCall::texts(std::string_view parameter) const {
    std::vector<std::string> all;
    for (const GameValue& value : list(parameter)) all.push_back(display(value));
    return all;
}

Result<std::vector<Object::Field>> HelperCall::fields(std::string_view parameter) const {
    const GameValue value = (*this)[parameter];
    if (const auto* object = value.get_if<Object>()) return object->entries();
    if (list(parameter).empty()) return {};
    return Failure{fmt::format("{} is a dict of names to values", parameter)};
}

bool HelperCall::may_run(std::string_view statement) const {
    if (context.drawing.memory_buffer) context.report(Report::memorybuffer_statement, {statement});
    return !context.drawing.memory_buffer;
}

}  // namespace vorex::script
