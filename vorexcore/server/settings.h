// What the operator sets while the server runs: texts in the store under dotted names.
#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/numbers.h"
#include "vorexerror/result.h"

namespace vorex {

constexpr std::string_view setting_names[] = {
    "admin.password_hash",
    "bandwidth.cap_gb",
    "bandwidth.cap_hours",
    "jwt.audience",
    "jwt.issuer",
    "jwt.secret",
    "local_auth.enabled",
    "server.bind_addr",
    "server.max_players",
    "setup.completed_at",
    "storage.host_quota_mb",
    "storage.player_quota_mb",
    "stripe.secret_key",
    "stripe.webhook_secret",
};

/// One of those names. A misspelt one doesn't compile, where the store would only say that it isn't set.
class SettingName {
public:
    consteval SettingName(const char* name) : name(name) {
        if (std::ranges::find(setting_names, this->name) == std::end(setting_names)) throw "there is no such setting";
    }
    constexpr operator std::string_view() const { return name; }

private:
    std::string_view name;
};

struct SettingValue {
    SettingName name;
    std::string value;
};
using SettingValues = std::vector<SettingValue>;

/// Refuses the first value that its setting can't hold, with a sentence for the operator.
Result<> check_settings(const SettingValues& values);

/// 32 random bytes as text.
std::string new_jwt_secret();
/// What "admin.password_hash" holds. Slow.
Result<std::string> hash_admin_password(std::string_view password);

/// For one thread and one piece of work.
class Settings {
public:
    explicit Settings(ServerStore& store) : store(store) {}

    /// Nothing when the setting is empty or can't be read.
    std::optional<std::string> text(SettingName name) const;
    /// Nothing, too, for what is no number above 0.
    template <class Number>
    std::optional<Number> number(SettingName name) const {
        const auto value = text(name);
        const auto found = value ? parse_number<Number>(*value) : std::nullopt;
        return found && *found > 0 ? found : std::nullopt;
    }
    bool local_auth_enabled() const;
    /// Fails if the store has, for one of the settings that were asked for so far.
    Result<> all_were_read() const { return reading; }

    /// Checks the values, then stores all of them or none, without the white space around them.
    Result<> set_all(const SettingValues& values);
    Result<> set(SettingName name, std::string_view value) { return set_all({{name, std::string(value)}}); }
    /// Without a cap, or with one of 0, traffic is free.
    Result<> set_bandwidth_cap(std::optional<double> gb, std::optional<std::uint32_t> hours);

private:
    Result<> set_or_delete(SettingName name, const std::optional<std::string>& value);

    ServerStore& store;
    mutable Result<> reading;
};

}  // namespace vorex
