// Which tokens count: what option, variable and stored setting say about that.
#pragma once
#include <memory>

#include "vorexcore/server/players/tokens.h"
#include "vorexerror/result.h"

namespace vorex {

struct ServerState;

/// Of the hosting service's tokens.
constexpr const char *default_issuer = "vorexbasic-mondrel", *default_audience = "vorexbasic-client";

/// Settles what players' tokens are checked against, for connections made from now on. Run again whenever one of these
/// settings was changed. Without a secret `state.jwt` is left empty, which is setup mode; after a failure, as it was.
Result<> rebuild_authenticator(ServerState& state);

/// The secret, issuer and audience in force, also in simulation mode, where the door asks for none. Empty without a
/// secret.
std::shared_ptr<const JwtSettings> signed_token_settings(const ServerState& state);

}  // namespace vorex
