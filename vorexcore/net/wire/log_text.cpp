#include "vorexcore/net/wire/log_text.h"

#include <fmt/format.h>

#include "vorexrecord/utf8.h"

namespace vorex {

std::string log_text(std::string_view text, std::size_t most) {
    const bool cut = text.size() > most;
    if (cut) {
        text = text.substr(0, most);
        while (!text.empty() && (text.back() & 0xC0) == 0x80) text.remove_suffix(1);
        if (!text.empty() && text.back() & 0x80) text.remove_suffix(1);
    }
    const bool readable = record::is_utf8(text);
    std::string shown;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        // U+0080 to U+009F steer terminals, too.
        const bool steers = byte == 0xC2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xA0;
        if (byte == '\n')
            shown += "\\n";
        else if (byte < 32 || byte == 127 || (byte >= 128 && !readable) || steers)
            fmt::format_to(std::back_inserter(shown), "\\x{:02x}", byte);
        else
            shown += text[i];
        if (steers && readable) fmt::format_to(std::back_inserter(shown), "\\x{:02x}", text[++i] & 0xFF);
    }
    return cut ? shown + "…" : shown;
}

std::string log_optional(const std::optional<std::string>& text) {
    return text ? fmt::format("Some(\"{}\")", log_text(*text)) : "None";
}

}  // namespace vorex
