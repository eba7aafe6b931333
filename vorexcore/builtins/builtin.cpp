#include "vorexcore/builtins/builtin.h"

#include <map>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

GameValue BuiltinCall::refuse(std::string_view message, std::optional<std::string_view> hint,
                              GameValue otherwise) const {
    context.report(builtin.name, message, hint);
    return otherwise;
}

GameValue BuiltinCall::refuse_size() const {
    return refuse("the result would be too large", "A text holds at most " + std::to_string(MAX_TEXT_BYTES >> 20) +
                                                       " MiB, an array " + std::to_string(MAX_ARRAY_ELEMENTS) +
                                                       " elements. Work on it in smaller parts.");
}

std::vector<std::string> Builtin::parameter_names() const {
    std::vector<std::string> names;
    for (std::string_view rest = parameters; !rest.empty();) {
        const auto comma = rest.find(',');
        names.emplace_back(trim(rest.substr(0, comma)));
        rest.remove_prefix(comma == rest.npos ? rest.size() : comma + 1);
    }
    return names;
}

void refuse_argument_count(const Builtin& builtin, ExecContext& context, std::size_t given) {
    auto names = builtin.parameter_names();
    for (std::string& name : names) name = upper_case(name);
    report_argument_count(context, builtin.name, names, given);
}

GameValue refuse_result(const Builtin& builtin, ExecContext& context, const GameValue& result) {
    context.report(builtin.name, Report::result_not_finite, {builtin.name, non_finite_name(result)});
    return 0.0;
}

std::span<const Builtin* const> all_builtins() {
    static const auto all = [] {
        std::vector<const Builtin*> rows;
        for (const auto family : {ai_builtins, bit_builtins, collision_builtins, core_builtins, file_builtins,
                                  input_builtins, map_builtins, math_builtins, resource_builtins, sprite_builtins,
                                  text_builtins, sound_builtins, song_builtins, instrument_builtins})
            for (const Builtin& builtin : family) rows.push_back(&builtin);
        return rows;
    }();
    return all;
}

const Builtin* find_builtin(std::string_view name) {
    static const auto by_name = [] {
        std::map<std::string_view, const Builtin*> names;
        for (const Builtin* builtin : all_builtins()) names.emplace(builtin->name, builtin);
        return names;
    }();
    const auto found = by_name.find(name);
    return found == by_name.end() ? nullptr : found->second;
}

std::string script_name(const Builtin& builtin) {
    const std::string_view plain = builtin.name.substr(0, builtin.name.find('$'));
    return lower_case(plain) + (plain != builtin.name && find_builtin(plain) ? "_str" : "");
}

void register_builtins(Program& program) {
    for (const PseudoVariable* variable : all_pseudo_variables())
        program.intern(variable->name)->pseudo = variable->read;
    for (const Builtin* builtin : all_builtins()) program.intern(builtin->name)->builtin = builtin;
}

}  // namespace vorex
