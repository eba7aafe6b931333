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

bool is_well_formed(JSString* string) {
    if (JS::StringHasLatin1Chars(string)) return true;
    const JS::AutoCheckCannotGC no_collection;
    const std::u16string_view units(JS::GetTwoByteLinearStringChars(no_collection, JS_ASSERT_STRING_IS_LINEAR(string)),
                                    JS::GetStringLength(string));
    bool after_first_half = false;
    for (const char16_t unit : units) {
        if (after_first_half != ((unit & 0xFC00) == 0xDC00)) return false;
        after_first_half = (unit & 0xFC00) == 0xD800;
    }
    return !after_first_half;
}

}  // namespace vorex::javascript
