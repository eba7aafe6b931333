// What a player's token says.
#pragma once
#include "vorexrecord/json.h"

namespace vorex {

/// Written as `HS256` and `JWT`. A token that names another algorithm is refused before its signature is looked at.
struct TokenHeader {
    RECORD(TokenHeader)
    std::string alg, typ;
};

/// Without `iap`, `vorexnetMultiplayer` decides whether the player may buy.
struct AuthFeatures {
    RECORD(AuthFeatures)
    bool premium = false, vorexnetMultiplayer = false;
    std::optional<bool> iap;
    std::map<std::string, record::Json> extra;  // features that only others know
};

struct JwtClaims {
    RECORD(JwtClaims)
    std::string sub, username;
    std::optional<std::string> email, displayName;
    AuthFeatures features;
    std::optional<std::string> testRoomId;
    int64_t iat = 0, exp = 0;
    std::optional<std::string> iss, aud;
};

/// What a checked token says of a player. The name is the display name, or the user name where there is none.
struct PlayerIdentity {
    std::string sub, name;
    bool premium = false;
};

}  // namespace vorex
