// Player tokens: signed by the hosting service or by this server, checked by this server.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/result.h"

namespace vorex {

/// What tokens are checked against. The bytes of the secret are the key; they are not decoded for it.
struct JwtSettings {
    std::string issuer, audience, secret;
    bool simulation = false;  // everybody is let in under the name they give
    bool is_local = false;    // the server is its players' authority
    mutable std::atomic<std::uint32_t> simulated_players = 0;
};

/// The issuer and audience of the tokens that the server signs itself.
constexpr std::string_view local_issuer = "vorexserver-local", local_audience = "vorexserver-client";
constexpr std::int64_t token_lifetime = 7 * 24 * 60 * 60;  // seconds

/// The name under which a player is known everywhere: in tokens, storage and purchases.
std::string local_user_id(std::int64_t id);
std::string issue_jwt(std::string_view secret, const UserRow& user);

/// What a token says if it is signed with the secret, hasn't expired, and has the issuer and audience that are asked
/// for, which are left out.
Result<JwtClaims> verify_token(const JwtSettings& settings, std::string_view token);

/// The name is what a simulated player asks to be called. A failure begins with a word for programs and a colon:
/// "INVALID_TOKEN: Token expired".
Result<PlayerIdentity> validate_player_token(const JwtSettings& settings, const std::optional<std::string>& token,
                                             const std::optional<std::string>& name);
/// The same for somebody who wants to buy.
Result<PlayerIdentity> validate_iap_token(const JwtSettings& settings, const std::optional<std::string>& token,
                                          const std::optional<std::string>& name);

}  // namespace vorex
