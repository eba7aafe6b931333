#include "vorexcore/vorexnet_db/passwords.h"

#include <argon2.h>

#include <algorithm>
#include <vector>

#include "vorexcore/value/letters.h"
#include "vorexcrypto/crypto.h"

namespace vorex {

Result<std::string> hash_password(std::string_view typed) {
    const std::string password = composed(typed);
    constexpr unsigned passes = 2, kibibytes = 19456, lanes = 1;
    constexpr std::size_t salt_size = 16, hash_size = 32;
    const auto salt = random_bytes(salt_size);
    std::string hash(argon2_encodedlen(passes, kibibytes, lanes, salt_size, hash_size, Argon2_id), '\0');
    const int state = argon2id_hash_encoded(passes, kibibytes, lanes, password.data(), password.size(), salt.data(),
                                            salt_size, hash_size, hash.data(), hash.size());
    if (state != ARGON2_OK) return Failure{std::string("argon2 hash: ") + argon2_error_message(state)};
    hash.resize(hash.find('\0'));
    return hash;
}

bool verify_password(std::string_view typed, const std::string& hash) {
    // Older releases have hashed what the keyboard of that day had sent.
    std::vector<std::string> forms;
    for (std::string form : {composed(typed), decomposed(typed), std::string(typed)})
        if (std::ranges::find(forms, form) == forms.end()) forms.push_back(std::move(form));
    for (const auto type : {Argon2_id, Argon2_i, Argon2_d})
        if (hash.starts_with(std::string("$") + argon2_type2string(type, 0) + "$"))
            return std::ranges::any_of(forms, [&](const std::string& password) {
                return argon2_verify(hash.c_str(), password.data(), password.size(), type) == ARGON2_OK;
            });
    return false;
}

}  // namespace vorex
