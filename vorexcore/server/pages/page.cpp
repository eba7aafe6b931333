/*
 * Builds whole HTML pages from a shared frame and a page's own body and script, and escapes text
 * for them. html_page_response asks shared_page for the text; if it isn't there yet, filled puts
 * the slots into the body, and then that body into the frame. Callers escape their slot values
 * themselves, with html_escape or script_literal.
 */
#include "vorexcore/server/pages/page.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <stdexcept>
#include <vector>

extern const std::string_view page_frame_html, page_style_css, page_common_js;

namespace vorex {

// From "a__VOREXNET_BASE__b" it copies "a", looks up BASE, appends its value and goes on with "b".
// An unknown name throws, so a forgotten slot never reaches a reader.
static std::string filled(std::string_view text, const std::vector<PageSlot>& slots) {
    constexpr std::string_view opening = "__VOREXNET_", closing = "__";
    std::string page;
    for (std::size_t start; (start = text.find(opening)) != text.npos;) {
        page += text.substr(0, start);
        text.remove_prefix(start + opening.size());
        const auto name = text.substr(0, text.find(closing));
        const auto slot = std::ranges::find(slots, name, &PageSlot::name);
        if (slot == slots.end()) throw std::logic_error("nothing is given for the slot " + std::string(name));
        page += slot->value;
        text.remove_prefix(name.size() + closing.size());
    }
    return page += text;
}

/// All that a page shows tells who gets the same, so they share one text, which is made once.
static std::shared_ptr<const std::string> shared_page(std::string_view base_path, const Page& page,
                                                      std::initializer_list<PageSlot> slots) {
    static std::mutex mutex;
    static std::map<std::vector<std::string>, std::shared_ptr<const std::string>> made;
    constexpr std::size_t most = 64;  // a game can be renamed again and again
    // Neither the slots' names nor the script are part of the key, so one body must come with the
    // same script and the same order of slots each time.
    std::vector<std::string> shown{std::string(page.body), std::string(base_path), std::string(page.title)};
    for (const auto& slot : slots) shown.emplace_back(slot.value);

    const std::lock_guard lock(mutex);
    // Emptied before the lookup, as clearing later would leave `text` dangling. Responses already
    // given out keep their page through their own pointer.
    if (made.size() > most) made.clear();
    auto& text = made[shown];
    // Empty for a new key, but also when filling threw the last time, so a later request tries
    // again.
    if (text) return text;
    const std::string base = html_escape(base_path);
    std::vector<PageSlot> own(slots);
    own.push_back({"BASE", base});
    return text = std::make_shared<const std::string>(filled(page_frame_html, {{"BASE", base},
                                                                               {"TITLE", html_escape(page.title)},
                                                                               {"STYLE", page_style_css},
                                                                               {"BODY", filled(page.body, own)},
                                                                               {"COMMON", page_common_js},
                                                                               {"SCRIPT", page.script}}));
}

Response html_page_response(std::string_view base_path, const Page& page, std::initializer_list<PageSlot> slots) {
    return {.type = "text/html; charset=utf-8",
            .headers = {{"cache-control", "no-store"}},  // what it shows depends on who asks, and when
            .page = shared_page(base_path, page, slots)};
}

// Goes through the input once and not through its own output, so "&lt;" becomes "&amp;lt;" and
// shows as it was typed.
std::string html_escape(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            case '"': escaped += "&quot;"; break;
            case '\'': escaped += "&#39;"; break;
            default: escaped += c;
        }
    }
    return escaped;
}

std::string script_literal(std::string_view text) {
    std::string quoted, literal;
    record::write_quoted(quoted, text);
    for (const char& c : quoted) literal += c == '<' ? "\\u003c" : std::string_view(&c, 1);
    return literal;
}

}  // namespace vorex
