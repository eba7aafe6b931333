// What the operator sets while the server runs: texts in the store under dotted names.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/server/start/options.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/result.h"

namespace vorex {

using SettingValues = std::vector<std::pair<std::string_view, std::string>>;  // by key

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
    std::optional<std::string> text(std::string_view key) const;
    /// Nothing, too, for what is no number above 0.
    template <class Number>
    std::optional<Number> number(std::string_view key) const {
        const auto value = text(key);
        const auto found = value ? parse_number<Number>(*value) : std::nullopt;
        return found && *found > 0 ? found : std::nullopt;
    }
    bool local_auth_enabled() const;
    /// Fails if the store has, for one of the settings that were asked for so far.
    Result<> all_were_read() const { return reading; }

    /// Checks the values, then stores all of them or none, without the white space around them.
    Result<> set_all(const SettingValues& values);
    Result<> set(std::string_view key, std::string_view value) { return set_all({{key, std::string(value)}}); }
    /// Without a cap, or with one of 0, traffic is free.
    Result<> set_bandwidth_cap(std::optional<double> gb, std::optional<std::uint32_t> hours);

private:
    Result<> set_or_delete(std::string_view key, const std::optional<std::string>& value);

    ServerStore& store;
    mutable Result<> reading;
};

}  // namespace vorex
