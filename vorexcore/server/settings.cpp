#include "vorexcore/server/settings.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <charconv>

#include "vorexcore/vorexnet_db/passwords.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/trim.h"

namespace vorex {

namespace {

using Check = Result<> (*)(std::string_view value);

Result<> jwt_secret(std::string_view value) {
    if (value.empty()) return Failure{"JWT secret cannot be empty"};
    const auto bytes = TRY(from_base64(value).in("JWT secret is not valid base64: "));
    if (bytes.size() >= 16) return {};
    return Failure{
        fmt::format("JWT secret too short: {} bytes after base64 decode (minimum 16 / 128 bits)", bytes.size())};
}

Result<> address(std::string_view value) {
    if (value.empty()) return Failure{"bind address cannot be empty"};
    const auto colon = value.rfind(':');
    if (colon == value.npos) return Failure{"bind address must be host:port"};
    const auto port = value.substr(colon + 1);
    if (parse_number<std::uint16_t>(port)) return {};
    return Failure{fmt::format("invalid port in bind address: {}", port)};
}

Result<> max_players(std::string_view value) {
    const auto number = parse_number<std::uint8_t>(value);
    if (number && *number >= 2 && *number <= 64) return {};
    return Failure{fmt::format("max_players out of range (got {}, expected 2..=64)", value)};
}

/// A secret is quoted only so far as shows which of the vendor's keys it is.
std::string_view beginning(std::string_view secret) { return secret.substr(0, 6); }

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

constexpr std::pair<std::string_view, Check> checks[] = {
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

/// The fewest digits that read back the same, never with an exponent.
std::string plain(double number) {
    char text[400];
    return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed).ptr};
}

/// In UTC, with as many digits of a second as are exact.
std::string now() {
    using namespace std::chrono;
    const auto nanos = duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count();
    auto text = fmt::format("{:%Y-%m-%dT%H:%M:%S}", fmt::gmtime(std::time_t(nanos / 1'000'000'000)));
    if (const auto rest = nanos % 1'000'000'000) {
        auto digits = fmt::format(".{:09}", rest);
        while (digits.ends_with("000")) digits.resize(digits.size() - 3);
        text += digits;
    }
    return text + "+00:00";
}

}  // namespace

std::optional<std::string> Settings::text(std::string_view key) const {
    auto value = store.setting_get(key);
    return value && *value && !(*value)->empty() ? std::move(*value) : std::nullopt;
}

bool Settings::local_auth_enabled() const {
    auto value = text("local_auth.enabled").value_or("");
    for (char& letter : value) letter = char(letter | 0x20);  // digits stay as they are
    return value == "1" || value == "true";
}

Result<> Settings::set(std::string_view key, std::string_view value) {
    value = trim(value);
    for (auto& [checked, check] : checks)
        if (checked == key) TRY(check(value));
    return store.setting_set(key, value);
}

Result<> Settings::set_local_auth(bool enabled) { return store.setting_set("local_auth.enabled", enabled ? "1" : "0"); }

Result<> Settings::set_or_delete(std::string_view key, const std::optional<std::string>& value) {
    return value ? store.setting_set(key, *value) : store.setting_delete(key);
}

Result<> Settings::set_bandwidth_cap(std::optional<double> gb, std::optional<std::uint32_t> hours) {
    TRY(set_or_delete("bandwidth.cap_gb", gb && *gb > 0 ? std::optional(plain(*gb)) : std::nullopt));
    return set_or_delete("bandwidth.cap_hours", hours && *hours ? std::optional(std::to_string(*hours)) : std::nullopt);
}

Result<std::string> Settings::regenerate_jwt_secret() {
    const auto secret = to_base64(random_bytes(32));
    TRY(store.setting_set("jwt.secret", secret));
    return secret;
}

Result<> Settings::mark_setup_completed() { return store.setting_set("setup.completed_at", now()); }

Result<> Settings::set_admin_password(std::string_view password) {
    if (password.size() < 8) return Failure{"admin password must be at least 8 characters"};
    return store.setting_set("admin.password_hash", TRY(hash_password(password)));
}

bool Settings::verify_admin_password(std::string_view password) const {
    const auto hash = text("admin.password_hash");
    return hash && verify_password(password, *hash);
}

}  // namespace vorex
