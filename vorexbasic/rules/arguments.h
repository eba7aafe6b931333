// The arguments of a call that are gathered while it runs: with spreads, names and modifiers.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/code/program.h"
#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

using NamedArguments = std::map<std::string, Value, std::less<>>;

struct GatheredArguments {
    std::vector<Value> positional;
    NamedArguments named;

    /// `**value`: the parts of an array, a coordinate or a vector in order, the entries of a map by name.
    void spread(const Value& value);
    /// What a modifier gave. A later name replaces an earlier one.
    void merge(const Value& map);
};

/// The place of the parameter that a name fills; never the one that takes the rest. Fails if there is none.
std::size_t parameter_position(const Basic2Function& function, std::string_view name);
[[noreturn]] void refuse_second_argument(const Basic2Function& function, std::string_view name);

/// Puts what a modifier gave into the places of a call's parameters, but not over those that are `fixed`.
void apply_call_modifiers(const Basic2Function& function, const std::vector<bool>& fixed, const Value& map,
                          Value* places);

/// Deals out the `fixed` values of a BIND list and the call's own arguments, in the list's order.
std::vector<Value> remap_arguments(const Basic2Function& function, const std::vector<bool>& is_fixed, Value* fixed,
                                   std::vector<Value> given);

}  // namespace vorex::basic2
