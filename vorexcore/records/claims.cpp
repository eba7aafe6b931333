#include "vorexcore/records/claims.h"

namespace vorex {

using namespace record;

TABLE(TokenHeader, FIELD(alg), FIELD(typ, defaulted));
TABLE(AuthFeatures, FIELD(premium, defaulted), FIELD(vorexnetMultiplayer, defaulted), FIELD(iap),
      FIELD_AS("*", extra, others))
    .as(Form::only_object);
TABLE(JwtClaims, FIELD(sub), FIELD(username), FIELD(email), FIELD(displayName), FIELD(features), FIELD(testRoomId),
      FIELD(iat), FIELD(exp), FIELD(iss), FIELD(aud));

}  // namespace vorex
