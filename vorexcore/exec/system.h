// What a program tells the server that runs it.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace vorex {

class Storefront;

/// A fault of the game, as the server logs it and its author reads it.
struct ProgramError {
    std::string message;                   // the engine's words
    std::optional<std::string> statement;  // none when it was reported without a name
    std::string report;                    // Markdown for the author
    std::optional<std::string> file;
    std::uint64_t line = 0, column = 0;  // line 0: nowhere
    std::optional<std::string> hint;
};

/// Takes what any thread of the program sends, in that order. Nothing may wait in it.
class SystemChannel {
public:
    virtual ~SystemChannel() = default;
    virtual void send(const ProgramError& error) = 0;
    /// The program has ended: 1 after an error, else the code that it gave.
    virtual void send_end(std::uint32_t code) = 0;
    /// What answers the purchase statements, if anything does.
    virtual Storefront* storefront() { return nullptr; }
};

}  // namespace vorex
