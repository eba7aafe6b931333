#include "vorexcore/builtins/fetch.h"

#include <unicode/unistr.h>

#include "vorexchannel/wait.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexrecord/json.h"
#include "vorexweb/client.h"

namespace vorex {

namespace {

/// Answers come in the letters that their Content-Type names, or else in UTF-8.
std::string decoded(std::string body, std::string_view content_type) {
    const std::string type = lower_case(content_type);
    if (const auto at = type.find("charset="); at != type.npos) {
        std::string charset = type.substr(at + 8, type.find(';', at) - at - 8);
        std::erase(charset, '"');
        if (charset != "utf-8" && !charset.empty()) {
            const icu::UnicodeString text(body.data(), static_cast<std::int32_t>(body.size()), charset.c_str());
            if (!text.isEmpty()) {
                body.clear();
                return text.toUTF8String(body);
            }
        }
    }
    return valid_utf8(body);
}

}  // namespace

FetchOutcome http_fetch(const FetchRequest& request, const std::stop_token& stop) {
    web::Request sent{.url = std::string(request.url),
                      .method = std::string(request.method),
                      .redirects = web::Request::to_any,
                      .is_stopped = [&] { return stop.stop_requested(); }};
    if (request.body.kind() == Kind::ARRAY || request.body.kind() == Kind::OBJECT) {
        sent.body = record::to_json(to_json(request.body, request.small_names));
        sent.headers.emplace_back("content-type", "application/json");
    } else if (request.body.is_set()) {
        sent.body = display(request.body);
    }
    if (request.headers)
        for (const auto& [name, value] : request.headers->entries()) sent.headers.emplace_back(name, display(value));

    web::Answer answer = channel_blocking([&] { return web::send(sent); });
    if (!answer.fault) return {answer.status, decoded(std::move(answer.body), answer.content_type)};
    const auto& [kind, text] = *answer.fault;
    if (kind == web::Fault::not_sent) return {0, text};
    if (kind == web::Fault::no_answer) return {0, "fetch failed: " + text};
    const std::string reason = kind == web::Fault::too_large ? "the answer is larger than 32 MiB" : text;
    return {answer.status, "(response received but body decode failed: " + reason + ")"};
}

}  // namespace vorex
