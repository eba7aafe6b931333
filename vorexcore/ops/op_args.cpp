/*
 * Gathers the values of a call into operands sorted by parameter, and postpones complaints until
 * check(). Positional values come in through add() and named ones through set() or set_named();
 * all of them are stored by put(), which marks the parameter's bit in filled. Misuse that can't be
 * stored is remembered in by_position and misnamed. Positional values have to be added first,
 * because add() doesn't ask whether its parameter is already filled.
 */
#include "vorexcore/ops/op_args.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexerror/ascii.h"

namespace vorex::ops {
namespace {

Result<> check_word(const Signature& signature, const OpParam& parameter, const std::string& given) {
    if (std::ranges::any_of(parameter.words, [&](std::string_view word) { return same_letters(word, given); }))
        return {};
    return Failure{fmt::format("{}(): {} is one of \"{}\", not {:?}", signature.name, parameter.name,
                               fmt::join(parameter.words, "\", \""), given)};
}

}  // namespace

// An unset value uses up its position but doesn't raise by_position, so trailing unset values
// don't count towards the limit: 5, unset, unset leaves by_position at 1. A set value beyond the
// limit is dropped here, yet by_position records it and check() refuses the call.
void OpArgs::add(GameValue value) {
    const std::size_t index = next_index++;
    if (!value.is_set()) return;
    by_position = next_index;
    if (index < signature.positional) put(index, std::move(value));
}

void OpArgs::set(std::size_t parameter, GameValue value) {
    if (!value.is_set()) return;
    if (!given(parameter)) return put(parameter, std::move(value));
    // The first value stays in place, and just the first complaint about a name is kept. A
    // parameter below by_position was reached by position, which picks the wording.
    if (misnamed.empty())
        misnamed = fmt::format("{}() got {:?} {}", signature.name, signature.parameters[parameter].name,
                               parameter < by_position ? "both by position and by name" : "twice");
}

void OpArgs::set_named(std::string_view name, GameValue value) {
    if (const auto parameter = signature.find(name)) return set(*parameter, std::move(value));
    if (misnamed.empty()) misnamed = fmt::format("{}() has no parameter called {:?}", signature.name, name);
}

void OpArgs::put(std::size_t parameter, GameValue&& value) {
    constexpr std::size_t usual_count = 8;
    if (operands.empty()) operands.reserve(std::min(signature.parameters.size(), usual_count));
    Operand& added = operands.emplace_back();
    added.name = signature.parameters[parameter].slot;
    added.index = static_cast<std::uint32_t>(parameter);
    added.given = std::move(value);
    // The parameter's own bit must still be clear, so whatever survives the shift belongs to a
    // later one. With 0 and 4 filled, adding 2 gives 10001 >> 2 = 100 in binary, and the rotation
    // moves the new operand from the end to between them.
    if (filled >> parameter != 0) {  // a later parameter came first
        const auto last = operands.end() - 1;
        std::rotate(std::ranges::upper_bound(operands.begin(), last, added.index, {}, &Operand::index), last,
                    operands.end());
    }
    // One 64-bit word holds the marks, so a signature can have at most 64 parameters.
    filled |= std::uint64_t(1) << parameter;
}

Result<> OpArgs::check() const {
    if (by_position > signature.positional)
        return Failure{fmt::format("{}() takes at most {} positional argument{} ({} given)", signature.name,
                                   signature.positional, signature.positional == 1 ? "" : "s", by_position)};
    if (!misnamed.empty()) return Failure{misnamed};
    // Missing arguments are looked for among the positional parameters alone; a required flag on a
    // later parameter has no effect here.
    for (std::size_t index = 0; index < signature.positional; ++index)
        if (const OpParam& parameter = signature.parameters[index]; parameter.required && !given(index))
            return Failure{fmt::format("{}() is missing its {:?} argument ({})", signature.name, parameter.name,
                                       op_kind_text(parameter.kind))};
    for (const Operand& operand : operands) {
        const OpParam& parameter = parameter_of(operand);
        if (!fits(parameter.kind, operand.given))
            return Failure{fmt::format("{}(): {} must be {}, not {}", signature.name, parameter.name,
                                       op_kind_text(parameter.kind), value_kind_text(operand.given))};
        // Comes after the kind check, so that text() is read from a value that fits the parameter.
        if (!parameter.words.empty()) TRY(check_word(signature, parameter, operand.given.text()));
    }
    return {};
}

}  // namespace vorex::ops
