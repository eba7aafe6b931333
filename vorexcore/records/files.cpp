#include "vorexcore/records/files.h"

#include <cmath>

#include "vorexrecord/binary.h"
#include "vorexrecord/json_reader.h"

namespace vorex {

using namespace record;

static bool compression(JsonReader& in, void* to) {
    static constexpr auto names = values("none", "zstd", "0", "1");
    JsonReader::Token found;
    std::size_t place = 0;
    if (!in.token(found)) return false;
    if (found.kind == Kind::text) {
        auto lower = found.text;
        for (char& c : lower) c = char(std::tolower(static_cast<unsigned char>(c)));
        for (auto& name : names)
            if (name.name == lower) found.text = lower;
        if (!in.named(found.text, names, place)) return false;
    } else if (found.kind != Kind::integer) {
        return in.mismatch(found, "a string or integer representing compression type");
    } else {
        place = found.text == "1";
    }
    return *static_cast<uint8_t*>(to) = place % 2, true;
}

TABLE(TokenHeader, FIELD(alg), FIELD(typ, defaulted));
TABLE(AuthFeatures, FIELD(premium, defaulted), FIELD(vorexnetMultiplayer, defaulted), FIELD(iap),
      FIELD_AS("*", extra, others))
    .as(Form::only_object);
TABLE(JwtClaims, FIELD(sub), FIELD(username), FIELD(email), FIELD(displayName), FIELD(features), FIELD(testRoomId),
      FIELD(iat), FIELD(exp), FIELD(iss), FIELD(aud));
TABLE(Price, FIELD(amount), FIELD(currency));
TABLE(IapProduct, FIELD(id), FIELD(productType, defaulted), FIELD(name), FIELD(description, defaulted), FIELD(price),
      FIELD(appleProductId, defaulted), FIELD(googleProductId, defaulted), FIELD(stripePriceId, defaulted));
TABLE(ProviderMapping, FIELD(ios, defaulted), FIELD(android, defaulted), FIELD(web, defaulted),
      FIELD(desktop, defaulted));
TABLE(IapServerConfig, FIELD(endpoint), FIELD(token, defaulted));
TABLE(IapConfig, FIELD(version, defaulted), FIELD(products), FIELD(providers, defaulted), FIELD(iapServer, defaulted));
TABLE(Stream, FIELD(keyboard, defaulted), FIELD(mouse, defaulted), FIELD(mouseButtons, defaulted)).refusing_unknown();
TABLE(File, FIELD(maxPlayers), FIELD(tickRate), FIELD(particles, defaulted), FIELD(stream, defaulted),
      FIELD(playerData, defaulted), FIELD(hostData, defaulted))
    .refusing_unknown();
TABLE(FileEntry, FIELD(virtualPath), FIELD(originalSize), FIELD(compressedSize), FIELD(dataOffset),
      FIELD(compressionType, defaulted, compression), FIELD(chunkSize, defaulted), FIELD(chunkCount), FIELD(nonce),
      FIELD(checksum))
    .as(Form::only_object);
TABLE(VorexCartManifest, FIELD(gameId), FIELD(files), FIELD_AS("gameName", name, defaulted | read_only),
      FIELD(name, omit | defaulted), FIELD(author, omit | defaulted), FIELD(authorEmail, omit | write_only),
      FIELD(authorUrl, omit | write_only), FIELD(description, omit | defaulted), FIELD(version, omit | defaulted),
      FIELD(orientation, omit | defaulted), FIELD(engineVersion, omit | defaulted), FIELD(created, write_only),
      FIELD(manifestVersion, defaulted | read_only))
    .as(Form::only_object);

}  // namespace vorex
