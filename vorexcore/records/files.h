// What the server sends and reads: files.
#pragma once
#include "vorexrecord/json.h"

namespace vorex {

/// Always `HS256` and `JWT` as written; a token that names another algorithm is refused before its
/// signature is looked at.
struct TokenHeader {
    RECORD(TokenHeader)
    std::string alg, typ;
};

/// Without `iap`, `vorexnetMultiplayer` decides whether the player may buy.
struct AuthFeatures {
    RECORD(AuthFeatures)
    bool premium = false, vorexnetMultiplayer = false;
    std::optional<bool> iap;
    std::map<std::string, record::Json> extra;
};

/// In a token, `iss` and `aud` must be there; each may also be a list of texts that holds the
/// expected one.
struct JwtClaims {
    RECORD(JwtClaims)
    std::string sub, username;
    std::optional<std::string> email, displayName;
    AuthFeatures features;
    std::optional<std::string> testRoomId;
    int64_t iat = 0, exp = 0;
    std::optional<std::string> iss, aud;
};

/// What a checked token says of a player: `name` is `displayName`, or `username` where that is
/// missing or empty.
struct PlayerIdentity {
    std::string sub, name;
    std::optional<std::string> test_room_id;
    bool premium = false;
};

enum class ProductType : uint8_t { Consumable, NonConsumable };
NAMES(ProductType, "consumable", "nonconsumable");

/// `amount` counts the currency's smallest unit.
struct Price {
    RECORD(Price)
    uint64_t amount = 0;
    std::string currency;
};

struct IapProduct {
    RECORD(IapProduct)
    std::string id;
    ProductType productType = ProductType::NonConsumable;
    std::string name;
    std::optional<std::string> description;
    Price price;
    std::optional<std::string> appleProductId, googleProductId, stripePriceId;
};

struct ProviderMapping {
    RECORD(ProviderMapping)
    std::optional<std::string> ios, android, web, desktop;
};

struct IapServerConfig {
    RECORD(IapServerConfig)
    std::string endpoint;
    std::optional<std::string> token;
};

/// The server keeps only `products`.
struct IapConfig {
    RECORD(IapConfig)
    uint32_t version = 1;
    std::vector<IapProduct> products;
    ProviderMapping providers;
    std::optional<IapServerConfig> iapServer;
};

/// One for each product, in the catalogue's order, made for one player: `price` is ready to show,
/// and only what is not consumable can be `owned`.
struct CatalogEntry {
    std::string id, name, description, price;
    bool owned = false;
};

enum class FieldType : uint8_t { INTEGER, FLOAT, STRING, BOOLEAN };
NAMES(FieldType, "integer", "float", "string", "boolean");

/// `mouse` streams the mouse buttons too.
struct Stream {
    RECORD(Stream)
    bool keyboard = false, mouse = false, mouseButtons = false;
};

/// The project settings file; `playerData` and `hostData` keep their members in ascending byte
/// order of the names.
struct File {
    RECORD(File)
    std::optional<uint64_t> maxPlayers, tickRate;
    bool particles = false;
    Stream stream;
    std::map<std::string, record::Json> playerData, hostData;
};

/// A member of `playerData` or `hostData` declared: its name in upper case, with `$` added for a
/// STRING, and the type's text in upper case as written (`int` gives INT).
struct DataField {
    std::string name, type;
};

/// `nonce` (12 bytes) and `checksum` (the SHA-256 of the file, 32 bytes) are Base64.
struct FileEntry {
    RECORD(FileEntry)
    std::string virtualPath;
    uint64_t originalSize = 0, compressedSize = 0, dataOffset = 0;
    uint8_t compressionType = 0;
    uint64_t chunkSize = 1048576;
    uint32_t chunkCount = 0;
    std::string nonce, checksum;
};

/// A name given twice, under either spelling, is reported as `gameName`; `created` is UTC, as in
/// 2026-01-31T08:05:09.007Z.
struct VorexCartManifest {
    RECORD(VorexCartManifest)
    std::string gameId;
    std::vector<FileEntry> files;
    std::optional<std::string> name, author, authorEmail, authorUrl, description, version;
    std::optional<std::string> orientation, engineVersion;
    std::string created;
    uint32_t manifestVersion = 0;
};

}  // namespace vorex
