/*
 * Collects the arguments of a call and matches them with the parameters of its function. Spreads
 * and modifiers fill a positional list and a map of names; names are then turned into parameter
 * places, and the values of a BIND list are merged with those of the call. A name without a place,
 * a place that is already fixed and a surplus argument each fail.
 */
#include "vorexbasic/rules/arguments.h"

#include <algorithm>

#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/containers.h"

namespace vorex::basic2 {

void GatheredArguments::spread(const Value& value) {
    const auto add = [&](std::span<const Value> more) {
        if (positional.size() + more.size() > longest_array) fail("array-too-long", {{"count", more.size()}});
        positional.insert(positional.end(), more.begin(), more.end());
    };
    if (value.is(Kind::map)) return merge(value);
    if (value.is(Kind::array)) return add(array_of(value).values());
    if (value.is(Kind::vector)) return add(parts_of(value));
    if (value.is_coordinate()) return add(coordinate_components(value));
    refuse(value, "cannot-spread");
}

void GatheredArguments::merge(const Value& map) {
    if (!map.is(Kind::map)) refuse(map, "modifier-needs-map");
    for (const auto& [key, value] : map_of(map).entries()) named[std::string(text_of(key))] = value;
}

std::size_t parameter_position(const Basic2Function& function, std::string_view name) {
    const std::size_t place = std::ranges::find(function.parameters, name) - function.parameters.begin();
    // A name that isn't found gives the size of the list as its place, which is no valid index.
    if (place == function.parameters.size() || place == function.rest_index)
        fail("unknown-parameter", {{"name", function.name}, {"param", name}});
    return place;
}

void refuse_second_argument(const Basic2Function& function, std::string_view name) {
    fail("argument-given-twice", {{"name", function.name}, {"param", name}});
}

void apply_call_modifiers(const Basic2Function& function, const std::vector<bool>& fixed, const Value& map,
                          Value* places) {
    if (!map.is(Kind::map)) refuse(map, "modifier-needs-map");
    for (const auto* entry : map_of(map).sorted()) {
        const std::size_t place = parameter_position(function, text_of(entry->key));
        // The list of fixed places may be shorter than the parameters; places past its end count
        // as free.
        if (place < fixed.size() && fixed[place]) refuse_second_argument(function, text_of(entry->key));
        places[place] = entry->value;
    }
}

std::vector<Value> remap_arguments(const Basic2Function& function, const std::vector<bool>& is_fixed, Value* fixed,
                                   std::vector<Value> given) {
    const std::size_t open = std::ranges::count(is_fixed, false);
    if (given.size() > open)
        fail("too-many-arguments", {{"name", function.name}, {"count", open}, {"given", given.size()}});
    // Open places without an argument are marked absent, so the result has one value for each
    // place of the list.
    given.resize(open, Value::absent());

    std::vector<Value> all;
    Value* next_given = given.data();
    // With places fixed, open, open, a fixed 7 and a given 1, the result is 7, 1, absent. The
    // fixed values are moved out of the caller's storage.
    for (const bool takes_fixed : is_fixed) all.push_back(std::move(takes_fixed ? *fixed++ : *next_given++));
    return all;
}

}  // namespace vorex::basic2
