// The server's life, from its command line to its end.
#pragma once
#include <span>
#include <string_view>

#include "vorexcore/purchases/backend.h"
#include "vorexerror/result.h"

namespace vorex {

/// Serves the game until its host program ends or the server is asked to stop. A failure is the line for the operator.
/// Only tests give Stripe another address: whoever could set it from outside would be sent the key.
Result<> run_server(std::span<const char* const> arguments, std::string_view stripe_url = stripe_api_url);

}  // namespace vorex
