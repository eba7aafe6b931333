/*
 * Builds JWTs by hand and compares what the validators make of them with the expected text. The
 * payload comes from claims(), signed_token() encodes and signs it, and check() turns the outcome
 * into one string, so that a case can spoil one part and leave the others intact. The later tests
 * cover tokens that the server issues itself, the right to buy, and simulation mode, where players
 * are named without a valid signature.
 */
#include "vorexcore/server/players/tokens.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

using namespace vorex;

namespace {

// The secret's text as written is the HMAC key, which is why signed_token() has the same text as
// its default key.
const JwtSettings settings("issuer", "audience", "c2VjcmV0");

// The signature covers both encoded parts and the dot between them. Another header or key still
// gives a well-formed token, so a refusal comes from the algorithm or the signature and not from
// the shape.
std::string signed_token(const std::string& claims, const std::string& header = R"({"alg":"HS256"})",
                         const std::string& key = "c2VjcmV0") {
    const auto content = to_base64(header, Base64::url) + '.' + to_base64(claims, Base64::url);
    return content + '.' + to_base64(hmac_sha256(key, content), Base64::url);
}

// What is passed as more lands just before the closing brace and so must begin with a comma.
// Nothing is checked for repetition, which lets a case add a second "sub". The expiry is in
// seconds from now and may be negative.
std::string claims(const std::string& more = "", const std::string& features = R"({"vorexnetMultiplayer":true})",
                   const std::string& who = R"("iss":"issuer","aud":"audience")", std::int64_t expires = 60) {
    return R"({"sub":"u1","username":"ann","iat":0,"exp":)" + std::to_string(time(nullptr) + expires) +
           R"(,"features":)" + features + "," + who + more + "}";
}

std::string check(const std::optional<std::string>& token, const JwtSettings& against = settings) {
    const auto found = validate_player_token(against, token, std::nullopt);
    return found ? "ok " + found->name : found.error();
}

TEST(Tokens, OfOthersAreCheckedByTheirRules) {
    const std::string bad = "INVALID_TOKEN: Token validation failed: ";
    const auto good = signed_token(claims());
    auto forged = good;
    // The header's 15 bytes take 20 characters and the dot one more, so index 30 lies in the
    // claims. The signature stays as it was and no longer fits them.
    forged[30] ^= 1;
    // An expiry 50 seconds ago still passes and one 70 seconds ago doesn't, so the clocks may
    // differ a little. A far-off "nbf" is not held against a token. The cases with empty features
    // show that audience, expiry and issuer are reported before a missing feature.
    const struct {
        std::optional<std::string> token;
        std::string result;
    } cases[] = {
        {good, "ok ann"},
        {signed_token(claims(R"(,"displayName":"Ann","nbf":99999999999,"email":null)")), "ok Ann"},
        {signed_token(claims(R"(,"displayName":"")")), "ok ann"},
        {signed_token(claims("", R"({"vorexnetMultiplayer":true})", R"("iss":["x","issuer"],"aud":["audience","y"])")),
         "ok ann"},
        {signed_token(claims("", "{\"vorexnetMultiplayer\":true}", R"("iss":"issuer","aud":"audience")", -50)),
         "ok ann"},

        {std::nullopt, "NOT_AUTHENTICATED: No token provided"},
        {"", bad},
        {"a.b", bad},
        {good + ".", bad},
        {forged, bad},
        {signed_token(claims(), R"({"alg":"none"})"), bad},
        {signed_token(claims(), R"({"alg":"HS512","typ":"JWT"})"), bad},
        {good.substr(0, good.rfind('.') + 1), bad},
        {signed_token(claims(), R"({"alg":"HS256"})", "secret"), bad},  // the decoded secret is not the key
        {signed_token(claims(R"(,"sub":"u2")")), bad},
        {signed_token(R"({"sub":"u1","username":"ann","iat":0,"exp":99999999999,"iss":"issuer","aud":"audience"})"),
         bad + "missing field `features`"},
        {signed_token(claims("", "{}", R"("iss":"issuer")")), bad + "missing field `aud`"},
        {signed_token(claims("", "{}", R"("iss":"issuer","aud":"audience")", -70)), "INVALID_TOKEN: Token expired"},
        {signed_token(claims("", "{}", R"("iss":"Issuer","aud":"audience")")), "INVALID_TOKEN: Invalid issuer"},
        {signed_token(claims("", "{}", R"("iss":"issuer","aud":["x"])")), "INVALID_TOKEN: Invalid audience"},
        {signed_token(claims("", R"({"premium":true})")), "NOT_AUTHORIZED: vorexnetMultiplayer feature not enabled"},
    };
    // Just the beginning is compared, so a case that expects bare bad accepts whatever reason
    // follows it.
    for (auto& [token, result] : cases) EXPECT_THAT(check(token), testing::StartsWith(result)) << *token;
    EXPECT_EQ(check(good, {"issuer", "audience", ""}), "SERVER_ERROR: JWT secret not configured");
}

TEST(Tokens, ThatTheServerSignsLetPlayersIn) {
    const JwtSettings local(std::string(local_issuer), std::string(local_audience), "secret");
    const UserRow user{7, "ann", "Ann", "", std::nullopt};
    // The name passed along has no say here: the signed display name "Ann" wins over both it and
    // the username, and the subject is made from the row's id, 7.
    const auto found = validate_player_token(local, issue_jwt("secret", user), "ignored");
    ASSERT_TRUE(found) << found.error();
    EXPECT_EQ(found->sub, "local:7");
    EXPECT_EQ(found->name, "Ann");
    EXPECT_FALSE(found->premium);
    EXPECT_TRUE(validate_iap_token(local, issue_jwt("secret", user), std::nullopt));
}

// An explicit "iap" decides, even against the multiplayer feature; without it that feature is
// enough, and with neither the purchase is refused.
TEST(Tokens, LetThoseBuyWhoMay) {
    const auto may_buy = [](const char* features) {
        return bool(validate_iap_token(settings, signed_token(claims("", features)), std::nullopt));
    };
    EXPECT_TRUE(may_buy(R"({"iap":true})"));
    EXPECT_TRUE(may_buy(R"({"vorexnetMultiplayer":true})"));
    EXPECT_FALSE(may_buy(R"({"vorexnetMultiplayer":true,"iap":false})"));
    EXPECT_EQ(validate_iap_token(settings, signed_token(claims("", "{}")), std::nullopt).error(),
              "NOT_AUTHORIZED: IAP scope not granted by this token");
}

// Each settings object numbers its own joins, named ones included: Ann is the first in tomorrow,
// so the nameless player after her is Player2. An empty name counts as none. A token that is JSON
// with a text name beats the name asked for, while a number as name is passed over.
TEST(Tokens, AreNotNeededInSimulationMode) {
    const auto join = [](const JwtSettings& simulation, auto token, auto name) {
        const auto found = *validate_player_token(simulation, token, name);
        return found.name + " " + found.sub;
    };
    const JwtSettings today("", "", "", true), tomorrow("", "", "", true);
    const std::optional<std::string> none;
    EXPECT_EQ(join(today, none, none), "Player1 sim_Player1");
    EXPECT_EQ(join(today, signed_token(claims()), ""), "Player2 sim_Player2");
    EXPECT_EQ(join(today, R"({"name":"Bob"})", "Ann"), "Bob sim_Bob");
    EXPECT_EQ(join(today, R"({"name":1})", "Ann"), "Ann sim_Ann");
    EXPECT_EQ(join(tomorrow, none, "Ann"), "Ann sim_Ann");
    EXPECT_EQ(join(tomorrow, none, none), "Player2 sim_Player2");
}

}  // namespace
