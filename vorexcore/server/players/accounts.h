// The players' accounts of a server that signs their tokens itself.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/result.h"

namespace vorex {

/// Gives the new account's id, or what is wrong with one of the texts.
Result<std::int64_t> create_user(ServerStore& store, std::string_view username, std::string_view display_name,
                                 std::string_view password);
Result<> set_user_password(ServerStore& store, std::int64_t id, std::string_view password);
/// Nothing, whatever was wrong.
std::optional<UserRow> verify_user_login(ServerStore& store, std::string_view username, std::string_view password);

}  // namespace vorex
