/*
 * Creates accounts, changes passwords and checks logins against the store. Both ways of setting a
 * password go through hashed, so the store is handed a hash and not the password. Names are
 * trimmed on creation and again at login, so stray spaces around them don't matter.
 */
#include "vorexcore/server/players/accounts.h"

#include "vorexcore/server/http/http.h"
#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/vorexnet_db/passwords.h"
#include "vorexerror/trim.h"

namespace vorex {

static Result<std::string> hashed(std::string_view password) {
    if (password.size() < 8) return Failure{"password must be at least 8 characters"};
    return hash_password(password);
}

Result<std::int64_t> create_user(ServerStore& store, std::string_view username, std::string_view display_name,
                                 std::string_view password) {
    username = trim(username), display_name = trim(display_name);
    if (username.empty()) return Failure{"username must not be empty"};
    if (name_key(username) == "host") return Failure{"\"Host\" is reserved for the slot-0 headless host"};
    if (display_name.empty()) return Failure{"display name must not be empty"};
    // If the password is too short or hashing fails, TRY returns from here and nothing is
    // inserted.
    return store.insert_user(username, display_name, TRY(hashed(password)));
}

Result<> set_user_password(ServerStore& store, std::int64_t id, std::string_view password) {
    return store.update_password(id, TRY(hashed(password)));
}

std::optional<UserRow> verify_user_login(ServerStore& store, std::string_view username, std::string_view password) {
    static const std::string nobodys = [] {
        const auto made = hash_password("");
        return made ? *made : std::string();
    }();
    const auto user = store.fetch_user_for_auth(trim(username));
    // A failed read and an unknown name look the same from here on.
    const bool is_known = user && *user;
    // It is always checked against some hash, or the time of the answer would tell which names exist.
    const bool is_right = verify_password(password, is_known ? (*user)->password_hash : nobodys);
    // `nobodys` is the hash of an empty password, which anyone can match, so a match counts only
    // together with a known user.
    return is_known && is_right ? std::optional<UserRow>(**user) : std::nullopt;
}

}  // namespace vorex
