// Game values as JSON, as data of the network state, and as arguments of a player's signal.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/value/value.h"
#include "vorexerror/result.h"

namespace vorex {

struct NetValue;
struct SignalValueProto;
namespace record {
struct Json;
}

/// The JSON text of a value, as SERIALIZE$ and SAVEJSON write it: without blanks, field names in lower case. Fails if
/// it would be longer than MAX_TEXT_BYTES, or nested so deeply that it couldn't be read back. What holds itself is null
/// there, as is what has no JSON form. An array's first index is the outermost.
Result<std::string> serialize(const GameValue& value);
/// The hint for such a failure.
inline constexpr std::string_view JSON_HINT =
    "A JSON text has at most 64 MiB, and 127 lists and objects inside each other. Keep a long chain of objects in one "
    "list, where each says the place of the next.";

/// The document of a value for other programs. Names in capitals become small ones if `small_names`, but for those that
/// came from JSON. An array's last index is the outermost, here and in to_net_value().
record::Json to_json(const GameValue& value, bool small_names);
/// Lists inside lists become an array of several dimensions if they are regular; the outermost is the first index.
GameValue from_json(const record::Json& document);
/// A whole JSON text; on failure the reason.
std::optional<std::string> parse_json(std::string_view text, GameValue& to);

/// What other participants see of a value; null for what can't be shared.
NetValue to_net_value(const GameValue& value);

GameValue from_signal(const SignalValueProto& argument);

}  // namespace vorex
