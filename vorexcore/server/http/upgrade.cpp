// The handshake that turns an HTTP connection into a WebSocket.
#include <algorithm>
#include <set>

#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/http/http.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"

namespace vorex {
namespace {

/// Takes off the next part, up to this sign, and gives it without the spaces around it.
std::string_view take_part(std::string_view& rest, char sign) {
    const auto part = rest.substr(0, rest.find(sign));
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    return trimmed(part);
}

/// Whether one of the words between commas is this one.
bool has_word(std::string_view list, std::string_view word) {
    while (!list.empty())
        if (same_letters(take_part(list, ','), word)) return true;
    return false;
}

bool is_window(std::string_view bits) {
    return bits.size() == 1 ? bits == "8" || bits == "9" : bits.size() == 2 && bits >= "10" && bits <= "15";
}

/// Whether a client asks for nothing but what a message that is compressed once for everyone can give: the largest
/// window, and no reference to the message before.
bool can_meet(std::string_view parameters) {
    std::set<std::string_view> seen;
    while (!parameters.empty()) {
        std::string_view value = take_part(parameters, ';');
        const bool has_value = value.find('=') != value.npos;
        const std::string_view name = take_part(value, '=');
        value = trimmed(value);
        if (value.size() > 1 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);

        const bool is_met = name == "server_no_context_takeover"   ? !has_value
                            : name == "client_no_context_takeover" ? !has_value
                            : name == "client_max_window_bits"     ? !has_value || is_window(value)
                            : name == "server_max_window_bits"     ? value == "15"
                                                                   : false;
        if (!is_met || !seen.insert(name).second) return false;
    }
    return true;
}

/// The answer to the first offer of compression (RFC 7692) that can be met, or nothing.
std::string accept_compression(std::string_view offers) {
    while (!offers.empty()) {
        std::string_view parameters = take_part(offers, ',');
        if (take_part(parameters, ';') != "permessage-deflate" || !can_meet(parameters)) continue;
        std::string answer = "permessage-deflate; server_no_context_takeover; client_no_context_takeover";
        // Whoever limits the server's window must be told of it.
        if (parameters.find("server_max_window_bits") != parameters.npos) answer += "; server_max_window_bits=15";
        return answer;
    }
    return {};
}

}  // namespace

std::shared_ptr<Upgrade> accept_upgrade(const Request& request) {
    const auto header = [&](std::string_view name) { return request.header(name).value_or(std::string_view()); };
    if (request.method != "GET") throw HttpError(405, "Request method must be `GET`");
    if (!has_word(header("connection"), "upgrade")) throw HttpError(400, "Connection header did not include 'upgrade'");
    if (!has_word(header("upgrade"), "websocket")) throw HttpError(400, "`Upgrade` header did not include 'websocket'");
    if (header("sec-websocket-version") != "13")
        throw HttpError(400, "`Sec-WebSocket-Version` header did not include '13'");
    const auto key = request.header("sec-websocket-key");
    if (!key) throw HttpError(400, "`Sec-WebSocket-Key` header missing");

    auto upgrade = std::make_shared<Upgrade>();
    upgrade->accept = to_base64(sha1(std::string(*key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"));
    for (const auto& [name, offers] : request.headers)
        if (same_letters(name, "sec-websocket-extensions") && upgrade->extension.empty())
            upgrade->extension = accept_compression(offers);
    return upgrade;
}

std::optional<std::string> Conversation::End::fault() const {
    if (!error.empty()) return error;
    if (!ending.code || ending.by_client) return std::nullopt;
    if (ending.code == websocket::too_large) return "a message is too large";
    return ending.code == websocket::invalid_text ? "a text is no UTF-8" : "a frame breaks the WebSocket protocol";
}

}  // namespace vorex
