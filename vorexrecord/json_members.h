// Looking into a JSON value of which only a few members matter.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "vorexrecord/json.h"

namespace vorex::record {

/// None when it is missing or null, or when there is no object to look in.
inline const Json* json_member(const Json* object, std::string_view name) {
    const auto* members = object ? object->value.get_if<std::map<std::string, Json>>() : nullptr;
    if (!members) return nullptr;
    const auto found = members->find(std::string(name));
    return found == members->end() || found->second.value.get_if<std::monostate>() ? nullptr : &found->second;
}

/// Nothing, too, when it holds another type.
template <class T>
std::optional<T> json_member_as(const Json* object, std::string_view name) {
    const Json* member = json_member(object, name);
    const T* value = member ? member->value.get_if<T>() : nullptr;
    return value ? std::optional(*value) : std::nullopt;
}

}  // namespace vorex::record
