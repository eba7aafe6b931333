// What the operator sets while the server runs: texts in the store under dotted names.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/server/start/options.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/result.h"

namespace vorex {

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

    /// Refuses what the setting can't hold, with a sentence for the operator.
    Result<> set(std::string_view key, std::string_view value);
    Result<> set_local_auth(bool enabled);
    /// Without a cap, or with one of 0, traffic is free.
    Result<> set_bandwidth_cap(std::optional<double> gb, std::optional<std::uint32_t> hours);

    Result<std::string> regenerate_jwt_secret();
    Result<> mark_setup_completed();

    Result<> set_admin_password(std::string_view password);
    bool verify_admin_password(std::string_view password) const;

private:
    Result<> set_or_delete(std::string_view key, const std::optional<std::string>& value);

    ServerStore& store;
};

}  // namespace vorex
