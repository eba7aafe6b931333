#include "vorexcore/javascript/texts.h"

#include <js/CharacterEncoding.h>
#include <js/GCAPI.h>
#include <js/String.h>
#include <mozilla/Utf8.h>

#include "vorexcore/value/letters.h"

namespace vorex::javascript {

JSString* new_string(JSContext* js, std::string_view text) {
    if (text.empty()) return JS_GetEmptyString(js);
    if (!mozilla::IsUtf8(mozilla::Span(text.data(), text.size()))) return new_string(js, valid_utf8(text));
    return JS_NewStringCopyUTF8N(js, JS::UTF8Chars(text.data(), text.size()));
}

std::optional<std::string> text_of(JSContext* js, JSString* string) {
    JSLinearString* const linear = JS_EnsureLinearString(js, string);
    if (!linear) return {};
    std::string text(JS::GetDeflatedUTF8StringLength(linear), '\0');
    JS::DeflateStringToUTF8Buffer(linear, mozilla::Span(text.data(), text.size()));
    return text;
}

}  // namespace vorex::javascript
