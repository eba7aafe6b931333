// What the handlers of the JSON interface share: the members of a request, and answers built member by member.
#pragma once
#include <concepts>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/server/http/http.h"
#include "vorexerror/result.h"

namespace vorex {

constexpr std::string_view not_authenticated = "Not authenticated";

/// Of the request's JSON body. None when it is missing or null, or the body is no object.
const record::Json* body_member(const Request& request, std::string_view name);
/// None, too, when it holds another type.
template <class T>
const T* body_member_as(const Request& request, std::string_view name) {
    const record::Json* member = body_member(request, name);
    return member ? member->value.get_if<T>() : nullptr;
}
/// A name, password or secret. Empty when it is missing or no text. Throws beyond 1 KB: comparing letters and their
/// accents can take minutes.
std::string body_text(const Request& request, std::string_view name);
/// Nothing unless it is written in digits alone.
std::optional<std::uint64_t> body_whole_number(const Request& request, std::string_view name);

/// The value; a failure becomes the answer, with that status.
template <class T>
T or_refuse(int status, Result<T> result) {
    if (!result) throw HttpError(status, result.error());
    return std::move(*result);
}

/// Whatever may stand in an answer. What is absent becomes null.
struct JsonValue {
    JsonValue() = default;
    JsonValue(bool truth) : json(truth) {}
    JsonValue(double number) : json(number) {}
    JsonValue(std::integral auto number) : json(std::int64_t(number)) {}
    JsonValue(std::string text) : json(std::move(text)) {}
    JsonValue(const char* text) : json(std::string(text)) {}
    JsonValue(const std::vector<JsonValue>& list);
    JsonValue(const std::map<std::string, JsonValue>& object);
    template <class T>
    JsonValue(const std::optional<T>& maybe) : json(maybe ? JsonValue(*maybe).json : record::Json()) {}

    record::Json json;
};
using JsonObject = std::map<std::string, JsonValue>;

/// Its members come in the order of their names.
Response object_response(const JsonObject& object, record::Layout layout = record::Layout::compact);
/// The same with `"ok": true` among them.
Response ok_response(JsonObject object = {});

}  // namespace vorex
