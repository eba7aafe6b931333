/*
 * Checks the operator's settings and reads and writes them in the store. A table ties setting
 * names to check functions, and set_all runs those over the whole batch before it writes anything.
 * Reading is lenient: a failure looks like an unset setting and is remembered for all_were_read,
 * so callers who must tell the two apart ask that afterwards.
 */
#include "vorexcore/server/settings.h"

#include <fmt/format.h>

#include "vorexcore/value/value.h"
#include "vorexcore/vorexnet_db/passwords.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"
#include "vorexrecord/utf8.h"

namespace vorex {

namespace {

using Check = Result<> (*)(std::string_view value);

// The minimum is measured on the decoded bytes: 16 of them take 24 characters of padded base64.
Result<> jwt_secret(std::string_view value) {
    if (value.empty()) return Failure{"JWT secret cannot be empty"};
    const auto bytes = TRY(from_base64(value).in("JWT secret is not valid base64: "));
    if (bytes.size() >= 16) return {};
    return Failure{
        fmt::format("JWT secret too short: {} bytes after base64 decode (minimum 16 / 128 bits)", bytes.size())};
}

Result<> address(std::string_view value) {
    if (value.empty()) return Failure{"bind address cannot be empty"};
    // The last colon is taken, since an IPv6 host has colons of its own. The host part isn't
    // checked, so ":8080" passes.
    const auto colon = value.rfind(':');
    if (colon == value.npos) return Failure{"bind address must be host:port"};
    const auto port = value.substr(colon + 1);
    // The 16-bit type sets the range, so 70000 is refused like a port that is no number.
    if (parse_number<std::uint16_t>(port)) return {};
    return Failure{fmt::format("invalid port in bind address: {}", port)};
}

Result<> max_players(std::string_view value) {
    // A value such as 300 doesn't fit the type and yields no number, which is why the message
    // quotes the text and not the number.
    const auto number = parse_number<std::uint8_t>(value);
    if (number && *number >= 2 && *number <= 64) return {};
    return Failure{fmt::format("max_players out of range (got {}, expected 2..=64)", value)};
}

/// A secret is quoted only so far as shows which of the vendor's keys it is.
std::string_view beginning(std::string_view secret) {
    // At most six bytes get into the message: a key that begins with "pk_test_" is quoted as
    // "pk_tes".
    return secret.substr(0, record::utf8_length(secret.substr(0, 6)));
}

Result<> stripe_key(std::string_view value) {
    if (value.empty()) return Failure{"Stripe secret key cannot be empty"};
    if (value.starts_with("sk_")) return {};
    return Failure{
        fmt::format("Stripe secret keys start with sk_test_ or sk_live_ (got `{}`). Did you paste the "
                    "publishable key (pk_...) instead?",
                    beginning(value))};
}

Result<> stripe_webhook_secret(std::string_view value) {
    if (value.empty()) return Failure{"Stripe webhook secret cannot be empty"};
    if (value.starts_with("whsec_")) return {};
    return Failure{
        fmt::format("Stripe webhook secrets start with whsec_ (got `{}`). Copy the signing secret of the "
                    "webhook endpoint, not the API key.",
                    beginning(value))};
}

// Settings that aren't listed here are stored without a check.
constexpr struct {
    SettingName name;
    Check check;
} checks[] = {
    {"jwt.secret", jwt_secret},
    {"jwt.issuer",
     [](auto value) -> Result<> { return value.empty() ? Failure{"issuer cannot be empty"} : Result<>(); }},
    {"jwt.audience",
     [](auto value) -> Result<> { return value.empty() ? Failure{"audience cannot be empty"} : Result<>(); }},
    {"server.bind_addr", address},
    {"server.max_players", max_players},
    {"stripe.secret_key", stripe_key},
    {"stripe.webhook_secret", stripe_webhook_secret},
};

}  // namespace

// Trims just as set_all does when it stores, so that what is checked is what gets written. The
// first failure in the order of the values ends the search.
Result<> check_settings(const SettingValues& values) {
    for (const auto& [name, value] : values)
        for (const auto& [checked, check] : checks)
            if (std::string_view(checked) == name) TRY(check(trim(value)));
    return {};
}

std::string new_jwt_secret() { return to_base64(random_bytes(32)); }

Result<std::string> hash_admin_password(std::string_view password) {
    // Refused before hashing, which is the slow part.
    if (password.size() < 8) return Failure{"admin password must be at least 8 characters"};
    return hash_password(password);
}

std::optional<std::string> Settings::text(SettingName name) const {
    // After one failed read this object asks the store nothing more, and each later setting looks
    // unset. A new attempt needs a new Settings.
    if (!reading) return std::nullopt;  // a store that is away takes its time over each question
    auto value = store.setting_get(name);
    if (!value) reading = Failure{value.error()};
    // Three cases end up as nothing: the read failed, the setting doesn't exist, or it holds an
    // empty text.
    return value && *value && !(*value)->empty() ? std::move(*value) : std::nullopt;
}

bool Settings::local_auth_enabled() const {
    // A setting that can't be read counts as off.
    const auto value = text("local_auth.enabled").value_or("");
    return value == "1" || is_word(value, "true");
}

Result<> Settings::set_all(const SettingValues& values) {
    // Outside the transaction, so a bad value is refused before the store is touched.
    TRY(check_settings(values));
    return store.together([&]() -> Result<> {
        for (const auto& [name, value] : values) TRY(store.setting_set(name, trim(value)));
        return {};
    });
}

Result<> Settings::set_or_delete(SettingName name, const std::optional<std::string>& value) {
    return value ? store.setting_set(name, *value) : store.setting_delete(name);
}

Result<> Settings::set_bandwidth_cap(std::optional<double> gb, std::optional<std::uint32_t> hours) {
    // A cap of 0 or less becomes no value, which deletes the stored setting instead of writing
    // "0". The hours are treated alike.
    const auto cap = gb && *gb > 0 ? std::optional(display(*gb)) : std::nullopt;
    const auto window = hours && *hours ? std::optional(std::to_string(*hours)) : std::nullopt;
    // Cap and window are written together, so that a failure at the second doesn't leave a new cap
    // with an old window.
    return store.together([&]() -> Result<> {
        TRY(set_or_delete("bandwidth.cap_gb", cap).in("db write cap_gb: "));
        return set_or_delete("bandwidth.cap_hours", window).in("db write cap_hours: ");
    });
}

}  // namespace vorex
