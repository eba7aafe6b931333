// A page is the .html and the .js file of its name, served in one piece with the frame, the style and the script that
// all pages share. The files of this folder are part of the program: play.html is `page_play_html`.
#pragma once
#include <initializer_list>
#include <string>
#include <string_view>

#include "vorexcore/server/http/http.h"

namespace vorex {

struct Page {
    std::string_view title;  // plain text
    std::string_view body;   // what stands in <body>, with slots
    std::string_view script = {};
};

/// `__VOREXNET_NAME__` is the slot called NAME. Its value is put in as it is, and not searched for slots.
struct PageSlot {
    std::string_view name, value;
};

/// The slot BASE, the path under which the server is published, is always there.
Response html_page_response(std::string_view base_path, const Page& page, std::initializer_list<PageSlot> slots = {});

/// A text for a slot in markup or in an attribute.
std::string html_escape(std::string_view text);
/// A text for a slot in a script: a JSON string that can't end the script.
std::string script_literal(std::string_view text);

}  // namespace vorex
