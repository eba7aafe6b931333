#include "vorexcore/server/api/answers.h"

#include <fmt/format.h>

#include "vorexrecord/json_members.h"

namespace vorex {

using Members = std::map<std::string, record::Json>;

const record::Json* body_member(const Request& request, std::string_view name) {
    return record::json_member(&request.json, name);
}

std::string body_text(const Request& request, std::string_view name) {
    const auto* text = body_member_as<std::string>(request, name);
    if (text && text->size() > 1024) throw HttpError(400, fmt::format("{} is too long", name));
    return text ? *text : "";
}

std::optional<std::uint64_t> body_whole_number(const Request& request, std::string_view name) {
    if (const auto* large = body_member_as<std::uint64_t>(request, name)) return *large;
    if (const auto* number = body_member_as<std::int64_t>(request, name); number && *number >= 0) return *number;
    return std::nullopt;
}

JsonValue::JsonValue(const std::vector<JsonValue>& list) {
    std::vector<record::Json> elements;
    for (const auto& element : list) elements.push_back(element.json);
    json = std::move(elements);
}

JsonValue::JsonValue(const JsonObject& object) {
    Members members;
    for (const auto& [name, value] : object) members.emplace(name, value.json);
    json = std::move(members);
}

Response object_response(const JsonObject& object, record::Layout layout) {
    return json_response(record::to_json(JsonValue(object).json, layout));
}

Response ok_response(JsonObject object) {
    object.emplace("ok", true);
    return object_response(object);
}

}  // namespace vorex
