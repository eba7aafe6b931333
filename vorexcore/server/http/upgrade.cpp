// The handshake that turns an HTTP connection into a WebSocket.
#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/http/http.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"

#include <algorithm>

namespace vorex {
namespace {

/// Whether one of the words between commas is this one.
bool has_word(std::string_view list, std::string_view word) {
    while (!list.empty()) {
        const auto part = list.substr(0, list.find(','));
        list.remove_prefix(std::min(part.size() + 1, list.size()));
        if (same_letters(trimmed(part), word)) return true;
    }
    return false;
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
    return upgrade;
}

std::optional<std::string> Conversation::End::fault() const {
    if (!error.empty()) return error;
    if (!ending.code || ending.by_client) return std::nullopt;
    if (ending.code == websocket::too_large) return "a message is too large";
    return ending.code == websocket::invalid_text ? "a text is no UTF-8" : "a frame breaks the WebSocket protocol";
}

}  // namespace vorex
