/*
 * Signs player tokens with HMAC-SHA256 and turns the ones that clients bring into player
 * identities. Both validating functions go through one path: simulation first, then the signature,
 * expiry, issuer and audience, and last the feature that the caller asks for. The claims are
 * parsed after the signature has matched, so nothing in them is acted on before that. Tokens
 * issued here carry the local issuer and audience, so they pass only under settings that name the
 * same two.
 */
#include "vorexcore/server/players/tokens.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/records/claims.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/unix_time.h"
#include "vorexrecord/utf8.h"

namespace vorex {

/// The claims as others may write them: issuer and audience can be lists.
struct TokenClaims {
    RECORD(TokenClaims)
    std::string sub, username;
    std::optional<std::string> email, displayName;
    // A token without features leaves this at its defaults, and the caller's feature test then
    // decides on those.
    AuthFeatures features;
    std::optional<std::string> testRoomId;
    std::int64_t iat = 0, exp = 0;
    // Kept as raw JSON because either may be a text or a list; names() sorts that out later.
    record::Json iss, aud;
};
TABLE(TokenClaims, FIELD(sub), FIELD(username), FIELD(email), FIELD(displayName), FIELD(features), FIELD(testRoomId),
      FIELD(iat), FIELD(exp), FIELD(iss), FIELD(aud));

namespace {

// Looks into lists by calling itself for each element, so "a" matches both "a" and ["b", "a"]. An
// empty list, a number or null matches nothing.
bool names(const record::Json& claim, const std::string& expected) {
    if (auto* text = claim.value.get_if<std::string>()) return *text == expected;
    auto* list = claim.value.get_if<std::vector<record::Json>>();
    return list && std::any_of(list->begin(), list->end(), [&](auto& one) { return names(one, expected); });
}

/// Reads one part of a token.
template <class Record>
Result<Record> part(std::string_view text) {
    const auto json = TRY(from_base64(text, Base64::url));
    // Checked before parsing, so that the JSON reader gets nothing but UTF-8.
    if (!record::is_utf8(json)) return Failure{"not all of it is text"};
    Record found;
    if (auto fault = record::read_json(json, found)) return Failure{std::move(*fault)};
    return found;
}

// Splits at the first and last dot: in "aa.bb.cc" these are 2 and 5, which leaves "bb" as the
// claims. One dot makes both positions equal, and a fourth part leaves a dot in the middle; both
// are refused.
Result<TokenClaims> verified(const JwtSettings& settings, std::string_view token) {
    const auto first = token.find('.'), last = token.rfind('.');
    if (first == token.npos || first == last || token.substr(first + 1, last - first - 1).find('.') != token.npos)
        return Failure{"a token has three parts"};
    const auto header = TRY(part<TokenHeader>(token.substr(0, first)));
    // The algorithm is fixed here and not chosen by the token, so a header that names another one,
    // or none, fails.
    if (header.alg != "HS256") return Failure{"it is not signed with HS256"};
    const auto signature = TRY(from_base64(token.substr(last + 1), Base64::url));
    // The signature covers header and claims with the dot between them, exactly as they were sent.
    // Encoding them anew could give other bytes and another signature.
    if (!same_secret(signature, hmac_sha256(settings.secret, token.substr(0, last))))
        return Failure{"its signature is wrong"};
    return part<TokenClaims>(token.substr(first + 1, last - first - 1));
}

/// The same name has the same id, today and after a restart, so that its files are found again.
PlayerIdentity simulation_identity(const JwtSettings& settings, const std::optional<std::string>& token,
                                   const std::optional<std::string>& name) {
    // In a simulation the token may be plain JSON without a signature. A text under "name" in it
    // wins over the separate name; a token that can't be read is passed over without a failure.
    std::string called = name.value_or("");
    std::map<std::string, record::Json> given;
    if (token && record::is_utf8(*token) && !record::read_json(*token, given))
        if (auto* text = given["name"].value.get_if<std::string>()) called = *text;
    // If two named players came before, the first one without a name becomes "Player3" with the id
    // "sim_Player3".
    const auto number = ++settings.simulated_players;  // those with a name count, too
    if (called.empty()) called = fmt::format("Player{}", number);
    return {.sub = "sim_" + called, .name = called};
}

// The order decides which failure a client sees: a missing token is reported before a missing
// secret, and a missing feature only for a token that is otherwise valid.
Result<PlayerIdentity> identity(const JwtSettings& settings, const std::optional<std::string>& token,
                                const std::optional<std::string>& name, bool (*may)(const AuthFeatures&),
                                const char* refusal) {
    if (settings.simulation) return simulation_identity(settings, token, name);
    if (!token) return Failure{"NOT_AUTHENTICATED: No token provided"};
    if (settings.secret.empty()) return Failure{"SERVER_ERROR: JWT secret not configured"};
    const auto claims = TRY(verify_token(settings, *token).in("INVALID_TOKEN: "));
    if (!may(claims.features)) return Failure{refusal};
    // An empty display name counts as none, so the username takes its place.
    const auto display_name = claims.displayName.value_or("");
    return PlayerIdentity{claims.sub, display_name.empty() ? claims.username : display_name, claims.features.premium};
}

}  // namespace

std::string local_user_id(std::int64_t id) { return fmt::format("local:{}", id); }

std::string issue_jwt(std::string_view secret, const UserRow& user) {
    JwtClaims claims{.sub = local_user_id(user.id), .username = user.username};
    claims.displayName = user.display_name;
    claims.features = {.vorexnetMultiplayer = true, .iap = true};
    // The comma runs left to right, so iat is set before exp is derived from it: an iat of 1000
    // gives an exp of 605800.
    claims.iat = unix_time(), claims.exp = claims.iat + token_lifetime;
    claims.iss = local_issuer, claims.aud = local_audience;
    const auto encoded = [](const auto& record) { return to_base64(record::to_json(record), Base64::url); };
    // This exact text is both signed and sent; the signature must be made from it and not from a
    // second encoding.
    const auto content = encoded(TokenHeader{"HS256", "JWT"}) + '.' + encoded(claims);
    return content + '.' + to_base64(hmac_sha256(secret, content), Base64::url);
}

Result<JwtClaims> verify_token(const JwtSettings& settings, std::string_view token) {
    const auto claims = TRY(verified(settings, token).in("Token validation failed: "));
    constexpr int leeway = 60;
    // Allows for clocks that differ by a minute: with an exp of 1000 the token still passes at
    // 1060 and is refused at 1061.
    if (claims.exp < unix_time() - leeway) return Failure{"Token expired"};
    if (!names(claims.iss, settings.issuer)) return Failure{"Invalid issuer"};
    if (!names(claims.aud, settings.audience)) return Failure{"Invalid audience"};
    return JwtClaims{claims.sub,      claims.username,   claims.email, claims.displayName,
                     claims.features, claims.testRoomId, claims.iat,   claims.exp};
}

Result<PlayerIdentity> validate_player_token(const JwtSettings& settings, const std::optional<std::string>& token,
                                             const std::optional<std::string>& name) {
    return identity(
        settings, token, name, [](const AuthFeatures& features) { return features.vorexnetMultiplayer; },
        "NOT_AUTHORIZED: vorexnetMultiplayer feature not enabled");
}

// A token that says nothing about iap is judged by its multiplayer feature, while an explicit
// false refuses the purchase even if multiplayer is granted.
Result<PlayerIdentity> validate_iap_token(const JwtSettings& settings, const std::optional<std::string>& token,
                                          const std::optional<std::string>& name) {
    return identity(
        settings, token, name,
        [](const AuthFeatures& features) { return features.iap.value_or(features.vorexnetMultiplayer); },
        "NOT_AUTHORIZED: IAP scope not granted by this token");
}

}  // namespace vorex
