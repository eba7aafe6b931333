// JavaScript's strings, and ours in UTF-8.
#pragma once
#include <js/TypeDecls.h>

#include <optional>
#include <string>
#include <string_view>

namespace vorex::javascript {

/// What is no UTF-8 is replaced. Null if there is no memory.
JSString* new_string(JSContext* js, std::string_view text);

/// Half a surrogate pair is replaced. Nothing if there is no memory.
std::optional<std::string> text_of(JSContext* js, JSString* string);

}  // namespace vorex::javascript
