// Web requests of games.
#pragma once
#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>

#include "vorexcore/value/value.h"

namespace vorex {

class Object;

struct FetchOutcome {
    std::uint16_t status = 0;  // 0: no answer came, and the text says why
    std::string text;
};

struct FetchRequest {
    std::string_view url, method;
    GameValue body = GameValue::unset();  // lists and objects are sent as JSON
    const Object* headers = nullptr;
    bool small_names = false;  // the body's names in capitals are sent in small letters
};

/// Asks and waits for the answer: at most 30 seconds, and no longer than until a stop. Only http and https are spoken.
FetchOutcome http_fetch(const FetchRequest& request, const std::stop_token& stop);

}  // namespace vorex
