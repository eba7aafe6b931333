// How the files of sounds and videos travel to a player.
#pragma once
#include <string>
#include <string_view>

namespace vorex {

/// What follows the last dot of a file's name, in small letters. A name that only begins with a dot has none.
std::string file_ending(std::string_view path);
/// "data:audio/wav;base64," and the text.
std::string data_url(std::string_view media_type, std::string_view base64);
/// The key under which a client keeps these bytes.
std::string content_hash(std::string_view bytes);

}  // namespace vorex
