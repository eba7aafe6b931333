// Compressed WebSocket messages: permessage-deflate (RFC 7692). Each is compressed by itself, so one for many players
// is compressed once.
#pragma once
#include <string>
#include <string_view>

namespace vorex::websocket {

/// Adds the payload's compressed form to the buffer, if that takes less than `most` bytes.
bool deflate_into(std::string& buffer, std::string_view payload, std::size_t most);

enum class Inflated { whole, damaged, too_large };
/// Brings back a payload, and gives up as soon as it grows beyond the limit.
Inflated inflate_into(std::string& payload, std::string compressed, std::size_t limit);

}  // namespace vorex::websocket
